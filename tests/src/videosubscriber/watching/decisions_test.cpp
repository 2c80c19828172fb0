// The rules of the watchers, without anybody who carries them out.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include <boost/make_shared.hpp>

#include "src/videosubscriber/watching/participantorder.h"
#include "src/videosubscriber/watching/remoteviewplan.h"
#include "src/videosubscriber/watching/selfview.h"
#include "src/videosubscriber/watching/sharingdecision.h"

namespace ovra5::core::conference {
namespace {

using Text = std::string;

/// One letter for each participant.
ParticipantOrder people(const Text& letters) {
  ParticipantOrder order;
  for (const char each : letters) {
    order.push_back(boost::make_shared<Participant>("participant:" + Text(1, each) + ";1", "", ""));
  }
  return order;
}
Text letters(const ParticipantOrder& order) {
  Text result;
  for (const auto& each : order) result += each->key;
  return result;
}

TEST(ParticipantOrder, KeepsThePlacesThatAreShown) {
  const struct {
    const char* what;
    Text previous, current;
    std::size_t maxViewCount;
    Text arranged, withActiveSpeaker;
  } cases[] = {
      {"the first order", "", "BAC", 9, "BAC", "BAC"},
      {"everybody has left", "AB", "", 9, "", ""},
      {"room for nobody", "ABC", "CBA", 0, "CBA", "CBA"},
      {"room for one", "ABC", "CBA", 1, "CBA", "CBA"},
      {"only one was there", "A", "CBA", 3, "CBA", "CBA"},
      {"a newcomer speaks", "ABCDE", "GBDACE", 3, "ABGDEC", "GBADEC"},
      {"who waited takes the place of who left", "ABCD", "DAC", 3, "ADC", "DAC"},
      {"another one speaks", "ABC", "BCA", 2, "ABC", "BAC"},
      {"a newcomer is silent", "AB", "ABC", 3, "ABC", "ABC"},
      {"places close up", "ABCD", "AD", 4, "AD", "AD"},
      {"fewer places", "ABCD", "ABCD", 2, "ABCD", "ABCD"},
      {"the lowest ranked one makes room", "ABCD", "DCBA", 3, "DBCA", "DBCA"},
      {"and waits where the speaker did", "ABCD", "CABD", 2, "ACBD", "CABD"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    EXPECT_EQ(letters(arrangeParticipants(people(c.previous), people(c.current), false, c.maxViewCount)), c.arranged);
    EXPECT_EQ(letters(arrangeParticipants(people(c.previous), people(c.current), true, c.maxViewCount)),
              c.withActiveSpeaker);
  }
}

TEST(ParticipantOrder, LosesNobodyAndKeepsShownOnesInPlace) {
  std::mt19937 random(1);
  const auto some = [&] {
    Text all = "ABCDEFGHIJ";
    std::shuffle(all.begin(), all.end(), random);
    return all.substr(0, random() % (all.size() + 1));
  };
  for (int i = 0; i < 20000; ++i) {
    const Text previous = some(), current = some();
    const std::size_t places = random() % 8;
    const bool isActiveSpeakerMode = random() % 2;
    SCOPED_TRACE(previous + " " + current + " " + std::to_string(places) + (isActiveSpeakerMode ? " speaker" : ""));
    const Text arranged = letters(arrangeParticipants(people(previous), people(current), isActiveSpeakerMode, places));
    ASSERT_TRUE(std::is_permutation(arranged.begin(), arranged.end(), current.begin(), current.end()));
    if (current.empty() || places < 2 || previous.size() < 2) continue;
    ASSERT_LT(arranged.find(current[0]), isActiveSpeakerMode ? 1 : places);
    // The same ranking again changes nothing.
    ASSERT_EQ(letters(arrangeParticipants(people(arranged), people(current), isActiveSpeakerMode, places)), arranged);
  }
}

TEST(RemoteViewPlan, ChoosesWhoIsShown) {
  const struct {
    const char* what;
    Text order;
    std::size_t maxViewCount;
    Text withCamera, selected;
    OccupantKind occupant;
    Text plan;
  } cases[] = {
      {"the first ones with a camera", "ABCD", 2, "BCD", "", OccupantKind::None, "BC"},
      {"no room", "ABCD", 0, "ABCD", "B", OccupantKind::None, ""},
      {"the selected one comes first", "ABCD", 3, "ABCD", "B", OccupantKind::None, "BAC"},
      {"and takes the only place", "ABCD", 1, "ABCD", "B", OccupantKind::None, "B"},
      {"also without a camera", "ABCD", 2, "ACD", "B", OccupantKind::None, "BA"},
      {"somebody in the main area", "ABCD", 3, "ABCD", "B", OccupantKind::RemoteCamera, "D"},
      {"the self view in the main area", "ABCD", 3, "ABCD", "B", OccupantKind::LocalCamera, ""},
      {"a share in the main area", "ABCD", 3, "ABCD", "B", OccupantKind::Sharing, ""},
  };
  for (const auto& c : cases) {
    RemoteViewInputs inputs{people(c.order), c.maxViewCount, {}, {}, c.occupant, {}};
    for (const char key : c.withCamera) inputs.withCamera.insert(Text(1, key));
    if (!c.selected.empty()) inputs.selected = people(c.selected)[0];
    if (c.occupant == OccupantKind::RemoteCamera) inputs.occupant = people("D")[0];
    EXPECT_EQ(letters(planRemoteViews(inputs)), c.plan) << c.what;
  }
}

TEST(SelfView, FollowsItsConditions) {
  using enum SelfViewDecision;
  const struct {
    bool isInConference, isRendered, hasCamera;
    OccupantKind occupant;
    SelfViewDecision decision;
  } cases[] = {
      {true, true, true, OccupantKind::None, Show},         {true, true, true, OccupantKind::LocalCamera, Show},
      {true, true, true, OccupantKind::RemoteCamera, Stop}, {true, true, true, OccupantKind::Sharing, Stop},
      {false, true, true, OccupantKind::None, Stop},        {true, false, true, OccupantKind::None, Stop},
      {true, true, false, OccupantKind::None, Keep},        {true, false, false, OccupantKind::None, Stop},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(decideSelfView(c.isInConference, c.isRendered, c.hasCamera, c.occupant), c.decision);
  }
  EXPECT_EQ(FrameAspectRatio(), FrameAspectRatio{1.7785});
  EXPECT_NE(FrameAspectRatio(), FrameAspectRatio{1.78});
  EXPECT_EQ(FrameAspectRatio().toRatio(), std::pair(1777u, 1000u));
  EXPECT_EQ(FrameAspectRatio{4.0 / 3}.toRatio(), std::pair(1333u, 1000u));
  EXPECT_EQ(FrameAspectRatio{1e12}.toRatio().first, UINT32_MAX);  // 1 pixel high
}

TEST(SharingDecision, ChoosesTheShareToShow) {
  using enum SharingDecision;
  using Kind = SharingVideo::Kind;
  const SharingVideo alice{Kind::RemoteWindowShare, "alice", ""}, window{Kind::LocalWindowShare, "me", ""},
      monitor{Kind::LocalMonitor, "me", ""}, images{Kind::VirtualWindowShare, "me", ""};
  const ShownShare shown{"alice", Kind::RemoteWindowShare}, other{"bob", Kind::RemoteWindowShare},
      hidden{"bob", Kind::RemoteWindowShare, false}, ended{"alice", Kind::RemoteWindowShare, true, true};
  const auto occupied = [&](std::optional<SharingVideo> front, OccupantKind kind) {
    return SharingInputs{front, true, kind, false};
  };
  const struct {
    const char* what;
    SharingInputs inputs;
    std::optional<ShownShare> shown;
    SharingDecision decision;
  } cases[] = {
      {"nobody shares", {}, std::nullopt, Keep},
      {"nobody shares any more", {}, shown, Drop},
      {"the first share", {alice}, std::nullopt, Replace},
      {"the same share", {alice}, shown, Keep},
      {"the same share, begun anew", {alice}, ended, Replace},
      {"a newer share", {alice}, other, Replace},
      {"not announced yet", {alice, false}, other, Drop},
      {"an own window", {window}, std::nullopt, Replace},
      {"an own monitor", {monitor}, other, Drop},
      {"an own monitor that is to be seen", {monitor, true, OccupantKind::None, true}, other, Replace},
      {"own images", {images, true, OccupantKind::None, true}, std::nullopt, Keep},
      {"a camera in the main area", occupied(alice, OccupantKind::RemoteCamera), shown, Drop},
      {"a camera there, and the share not drawn", occupied(alice, OccupantKind::LocalCamera), hidden, Keep},
      {"a camera there from the beginning", occupied(alice, OccupantKind::RemoteCamera), std::nullopt, Keep},
      {"the share itself there", occupied(alice, OccupantKind::Sharing), shown, Keep},
      {"another share there", occupied(alice, OccupantKind::Sharing), other, Drop},
  };
  for (const auto& c : cases) EXPECT_EQ(decideSharing(c.inputs, c.shown), c.decision) << c.what;
}

}  // namespace
}  // namespace ovra5::core::conference
