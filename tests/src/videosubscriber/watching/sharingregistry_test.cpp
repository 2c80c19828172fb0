#include "src/videosubscriber/watching/sharingregistry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/videosubscriber/watching/publishlistrequests.h"

namespace ovra5::core::conference {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Text = std::string;
using Share = SharingRegistry::Share;
using Kind = SharingVideo::Kind;

SharingVideo video(const Text& id, Kind kind = Kind::RemoteWindowShare) {
  return {kind, id, "participant:" + id + ";1"};
}
Share share(const Text& id, bool isSelf = false, SharingType type = SharingType::Application) {
  return {id, id, type, isSelf};
}
Share startedShare(const Text& id) {
  Share result = share(id);
  result.isFromStartSharing = true;
  return result;
}

/// "own"/"not own", "+id", "-id", "?" for what may no longer agree and "!" for a change of the view.
std::vector<Text> describe(const SharingRegistry::Events& events) {
  std::vector<Text> result;
  for (const SharingEvent& each : events) {
    switch (each.type) {
      case SharingEvent::Type::OwnShare:
        result.push_back(each.share.isSelf ? "own" : "not own");
        break;
      case SharingEvent::Type::Started:
        result.push_back("+" + each.share.participantId);
        break;
      case SharingEvent::Type::Stopped:
        result.push_back("-" + each.share.participantId);
        break;
      case SharingEvent::Type::Recheck:
        result.push_back("?");
        break;
      case SharingEvent::Type::Changed:
        result.push_back("!");
        break;
    }
  }
  return result;
}

/// The videos in their order: each one in turn is taken away.
std::vector<Text> order(SharingRegistry registry) {
  std::vector<Text> ids;
  while (const SharingVideo* front = registry.front()) {
    ids.push_back(front->participantId);
    registry.removeSharingVideo(Text(front->participantId));
  }
  return ids;
}

TEST(SharingRegistry, TheNewestVideoComesFirst) {
  SharingRegistry registry;
  EXPECT_THAT(describe(registry.addSharingVideo(video("a"))), ElementsAre("?", "!"));
  EXPECT_THAT(describe(registry.addSharingVideo(video("b"))), ElementsAre("?", "!"));
  EXPECT_THAT(describe(registry.addSharingVideo(video("b", Kind::LocalMonitor))),
              IsEmpty());  // whatever it is, it is shown already
  EXPECT_EQ(registry.front()->kind, Kind::RemoteWindowShare);
  EXPECT_THAT(describe(registry.addSharingVideo(video("a"))), ElementsAre("?", "!"));
  EXPECT_THAT(order(registry), ElementsAre("a", "b"));
  EXPECT_THAT(describe(registry.removeSharingVideo("b")), ElementsAre("?"));  // it wasn't the one in view
  EXPECT_THAT(describe(registry.removeSharingVideo("a")), ElementsAre("?", "!"));
  EXPECT_THAT(describe(registry.removeSharingVideo("a")), IsEmpty());

  registry.addSharingVideo(video("me", Kind::LocalWindowShare));
  registry.addSharingVideo(video("a"));
  EXPECT_THAT(describe(registry.removeLocalSharingVideo()), ElementsAre("?"));
  EXPECT_THAT(order(registry), ElementsAre("a"));
}

TEST(SharingRegistry, TheFirstListSortsTheVideosItNames) {
  SharingRegistry registry;
  for (const char* id : {"b", "x", "a"}) registry.addSharingVideo(video(id));
  registry.applyCurrentPublishList({share("a"), share("b"), share("c")});
  EXPECT_THAT(order(registry), ElementsAre("x", "a", "b"));

  registry.addSharingVideo(video("c"));  // was announced in that list, and takes its place there
  registry.addSharingVideo(video("y"));
  EXPECT_THAT(order(registry), ElementsAre("y", "x", "a", "b", "c"));
  registry.removeSharingVideo("b");
  registry.addSharingVideo(video("b"));  // shared anew, so it is the first
  EXPECT_THAT(order(registry), ElementsAre("b", "y", "x", "a", "c"));
  registry.removeSharingVideo("a");
  registry.applyCurrentPublishList({share("c"), share("a")});
  EXPECT_THAT(order(registry), ElementsAre("b", "y", "x", "c"));

  registry.forgetAnnouncements();
  EXPECT_FALSE(registry.hasPublishList());
  registry.applyCurrentPublishList({share("c"), share("x")});
  EXPECT_THAT(order(registry), ElementsAre("b", "y", "c", "x"));
}

TEST(SharingRegistry, TellsWhatHasChanged) {
  SharingRegistry registry;
  EXPECT_THAT(describe(registry.onSharingStarted(share("a"))), ElementsAre("not own", "+a", "!"));
  EXPECT_THAT(describe(registry.onSharingStarted(share("me", true))), ElementsAre("own", "+me", "!"));
  EXPECT_THAT(describe(registry.onSharingStarted(share("a"))),
              ElementsAre("not own", "+a", "!"));  // one share for each participant
  EXPECT_THAT(describe(registry.onSharingStopped("a")), ElementsAre("own", "-a", "!"));
  EXPECT_THAT(describe(registry.onSharingStopped("a")), IsEmpty());
  EXPECT_THAT(describe(registry.onSharingStopped("me")), ElementsAre("not own", "-me", "!"));

  // The own share that has just ended, and one whose pictures come later.
  EXPECT_THAT(describe(registry.applyCurrentPublishList({share("me", true), share("a")})),
              ElementsAre("not own", "+a", "!"));
  registry.addSharingVideo(video("a"));
  registry.addSharingVideo(video("b"));
  EXPECT_THAT(describe(registry.applyCurrentPublishList({share("b"), share("a")})), ElementsAre("not own", "+b", "!"));
  // The share is still announced though its video has ended: the old one is over, and a new one has begun.
  registry.removeSharingVideo("a");
  EXPECT_THAT(describe(registry.applyCurrentPublishList({share("b"), share("a")})),
              ElementsAre("-a", "not own", "+a", "!"));
  registry.removeSharingVideo("b");
  EXPECT_THAT(describe(registry.applyCurrentPublishList({share("a")})), ElementsAre("-b", "not own", "!"));
  EXPECT_THAT(describe(registry.applyCurrentPublishList({})), ElementsAre("-a", "not own", "!"));
}

TEST(SharingRegistry, ConfirmsWhatMayBeShown) {
  SharingRegistry registry;
  EXPECT_FALSE(registry.isConfirmed("a"));
  registry.addSharingVideo(video("a"));
  EXPECT_FALSE(registry.isConfirmed("a"));  // not announced
  registry.onSharingStarted(share("a"));
  EXPECT_TRUE(registry.isConfirmed("a"));
  registry.onSharingStopped("a");
  EXPECT_FALSE(registry.isConfirmed("a"));

  registry.onSharingStarted(share("b"));
  EXPECT_FALSE(registry.isConfirmed("b"));  // no pictures
  registry.addSharingVideo(video("b"));
  EXPECT_TRUE(registry.isConfirmed("b"));
  registry.applyCurrentPublishList({share("b", false, SharingType::ExApplication), share("a")});
  EXPECT_FALSE(registry.isConfirmed("b"));  // an outside application shows it
  EXPECT_TRUE(registry.isConfirmed("a"));
}

TEST(SharingRegistry, KnowsWhetherBothSidesAgree) {
  SharingRegistry registry;
  EXPECT_EQ(registry.pattern(), SharingRegistry::Pattern::NeitherExists);
  EXPECT_TRUE(registry.isConsistent());
  registry.addSharingVideo(video("a"));
  EXPECT_EQ(registry.pattern(), SharingRegistry::Pattern::OnlyOneExists);
  EXPECT_FALSE(registry.isConsistent());
  registry.onSharingStarted(share("b"));
  EXPECT_EQ(registry.pattern(), SharingRegistry::Pattern::DifferentSharers);
  EXPECT_FALSE(registry.isConsistent());
  registry.addSharingVideo(video("b"));
  EXPECT_EQ(registry.pattern(), SharingRegistry::Pattern::SameSharer);
  EXPECT_TRUE(registry.isConsistent());

  const auto nameOf = [](const Text& id) { return id == "a" ? std::optional<Text>("Alice") : std::nullopt; };
  registry.addSharingVideo(video("stranger"));
  const auto list = registry.buildPublishList(nameOf);
  ASSERT_EQ(list.size(), 2u);
  EXPECT_EQ(list[0].participantId, "b");
  EXPECT_EQ(list[1].displayName, "Alice");
}

TEST(SharingRegistry, AnnouncesAgainWhoseVideoHadGone) {
  SharingRegistry registry;
  for (const char* id : {"a", "b"}) registry.addSharingVideo(video(id));
  registry.applyCurrentPublishList({share("a")});
  registry.onSharingStarted(startedShare("b"));
  for (const char* id : {"a", "b"}) registry.removeSharingVideo(id);
  EXPECT_THAT(describe(registry.reannounce()), ElementsAre("+a"));  // b was already reported when it started
  EXPECT_THAT(describe(registry.reannounce()), IsEmpty());
}

TEST(PublishListRequests, AskTenTimesAndThenGiveUp) {
  using enum PublishListRequests::Action;
  PublishListRequests requests;
  requests.begin();
  std::vector<int> sent;
  int tick = 0;
  for (auto action = Wait; action != Stop && tick < 1000;) {
    ++tick;
    action = requests.tick([] { return false; });
    if (action == Send) sent.push_back(tick);
  }
  EXPECT_THAT(sent, ElementsAre(1, 16, 31, 46, 61, 76, 91, 106, 121, 136));
  EXPECT_EQ(tick, 137);

  requests.begin();
  EXPECT_EQ(requests.tick([] { return false; }), Send);
  EXPECT_EQ(requests.tick([] { return false; }), Wait);
  EXPECT_EQ(requests.tick([] { return true; }), Agreed);
}

}  // namespace
}  // namespace ovra5::core::conference
