// The membership's rules without effects: its way to the router, its roster, changes of properties, and messages.
#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>

#include "zar/portal/plugin/joinstate.h"
#include "zar/portal/plugin/messages.h"
#include "zar/portal/plugin/propertychanges.h"
#include "zar/portal/plugin/roster.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

// ---- the way to the router

using State = ZarPortalMembershipState;
using Event = ZarPortalJoinEvent;

/// The number of the next state and a letter for each action; "-" when the event is refused.
std::string outcome(ZarPortalJoinState now, Event event) {
  // Timer: arm, long, stop. Leave portal, router. Drop signalling, end media. Joined, enabled, failed, disabled, left.
  constexpr std::string_view kLetters = "alspr_xJEFDL";
  const auto step = ZarPortalJoinStepOn(now, event);
  if (!step) return "-";
  std::string text = std::to_string(static_cast<int>(step->next.state));
  for (const auto action : step->actions) text += kLetters.at(static_cast<std::size_t>(action));
  return text;
}

TEST(JoinState, EveryEventInEveryState) {
  const ZarPortalJoinState states[] = {{State::Idle},
                                       {State::InRoomNoMedia},
                                       {State::Joining},
                                       {State::Joined},
                                       {State::EnablingMedia},
                                       {State::InRoomWithMedia, true},
                                       {State::DisablingMedia, true},
                                       {State::Dead}};
  // clang-format off
  const std::pair<Event, Texts> rows[] = {
    //                          idle   in room  joining  joined   enabling media      disabling dead
    {Event::Join,             {"2J",  "2J",    "-",     "-",     "-",     "-",       "-",      "-"}},
    {Event::GetReflector,     {"3_a", "3_a",   "-",     "-",     "-",     "-",       "-",      "-"}},
    {Event::StartMedia,       {"-",   "-",     "3a",    "4a",    "-",     "-",       "-",      "-"}},
    {Event::StopMedia,        {"0",   "2pxD",  "2pxD",  "2pxD",  "2pxD",  "7pr",     "2xD",    "-"}},
    {Event::Leave,            {"0L",  "0pL",   "0pxFL", "0pxFL", "0pxFL", "0prxDL",  "0pxDL",  "-"}},
    {Event::PortalAccepted,   {"-",   "-",     "4a",    "-",     "-",     "-",       "-",      "-"}},
    {Event::PortalRefused,    {"-",   "-",     "2pxF",  "2pxF",  "-",     "-",       "-",      "-"}},
    {Event::WrongPin,         {"-",   "-",     "0pxF",  "0pxF",  "-",     "-",       "-",      "-"}},
    {Event::Alerting,         {"-",   "-",     "4l",    "4l",    "-",     "-",       "-",      "-"}},
    {Event::RouterDiscovered, {"-",   "-",     "4l",    "4l",    "-",     "-",       "-",      "-"}},
    {Event::JoinRequested,    {"-",   "-",     "5_a",   "5_a",   "5_a",   "-",       "-",      "-"}},
    {Event::MemberJoined,     {"-",   "-",     "-",     "-",     "6sE",   "-",       "-",      "-"}},
    {Event::Retry,            {"-",   "-",     "4_a",   "4_a",   "4_a",   "4_a",     "-",      "-"}},
    {Event::Ended,            {"-",   "-",     "2pxF",  "2pxF",  "2pxF",  "2pxD",    "2xD",    "-"}},
    {Event::Die,              {"9x",  "9x",    "9x",    "9x",    "9x",    "9x",      "9x",     "-"}},
  };
  // clang-format on
  for (const auto& [event, expected] : rows) {
    Texts found;
    for (const auto& state : states) found.push_back(outcome(state, event));
    EXPECT_EQ(found, expected) << "event " << static_cast<int>(event);
  }
}

TEST(JoinState, ARoomWithMediaHearsOfARetryOnlyWhenItFails) {
  auto state = ZarPortalJoinStepOn({State::EnablingMedia}, Event::MemberJoined)->next;
  for (const Event event : {Event::Retry, Event::JoinRequested}) state = ZarPortalJoinStepOn(state, event)->next;
  EXPECT_EQ(outcome(state, Event::MemberJoined), "6s");
  EXPECT_EQ(outcome(state, Event::Ended), "2pxD");
  EXPECT_EQ(ZarPortalJoinStepOn(state, Event::Ended)->next, ZarPortalJoinState{State::InRoomNoMedia});
}

// ---- the roster

ZarPortalParticipant listed(const std::string& address, const std::string& userId, const char* type = "None",
                            const char* clearance = "None") {
  return ZarPortalParticipantRead(
      {.ParticipantUri = address, .UserId = userId, .ClientType = type, .Clearance = clearance});
}

ZarRosterEntry entry(const std::string& address, const std::string& name) {
  return {.participantId = address, .displayText = name, .sources = {{.type = ZAR_SOURCETYPE_InteractiveVideo}}};
}

/// What a room makes of the reports.
struct View {
  void take(const ZarPortalRosterReport& report) {
    for (const auto& one : report.added) people.push_back(one.id + ' ' + one.displayName + (one.local ? " own" : ""));
    for (const auto& one : report.removed)
      EXPECT_EQ(std::erase_if(people, [&](const auto& line) { return line.starts_with(one.id + ' '); }), 1u);
    for (const auto* entries : {&report.addedEntries, &report.updatedEntries}) {
      for (const auto& one : *entries) cameras[one.participantId] = one.sources.at(0).cameraControl;
    }
    if (report.selected) selected = *report.selected;
    std::ranges::sort(people);
  }

  Texts people, selected;
  std::map<std::string, std::optional<ZarCameraControlCapabilities>> cameras;
};

TEST(Roster, ReadsTheUserIdByTheKindOfClient) {
  using Clearance = ZarParticipantClearance;
  const std::pair<ZarPortalParticipant, ZarPortalParticipant> rows[] = {
      {listed("at", "x:7:42"), {"User_42", "7", "at", "", false, false, false, Clearance::Member}},
      {listed("at", "x:7:8:42", "None", "Operator"),
       {"User_42", "7:8", "at", "", false, false, false, Clearance::Moderator}},
      {listed("at", "7", "Control", "Owner"), {"User_at", "7", "at", "", false, false, false, Clearance::Owner}},
      {listed("at", "x:7:0", "Guest", "Admin"), {"Guest_7", "7", "at", "", true}},
      {listed("at", "x:7:0", "Legacy"), {"Guest_7", "7", "at", "", false, true}},
      {listed("at", "", "Legacy"), {"Guest_at", "", "at", "", false, true}},
  };
  for (const auto& [read, expected] : rows) EXPECT_EQ(read, expected) << expected.id;
}

TEST(Roster, EveryOrderGivesTheSameParticipants) {
  const ZarCameraControlCapabilities camera{.id = "front"};
  for (const bool byAddress : {false, true}) {
    const std::string ann = byAddress ? "a" : "User_1", gil = byAddress ? "g" : "Guest_9";
    std::array<int, 5> order{};
    std::iota(order.begin(), order.end(), 0);
    do {
      SCOPED_TRACE(testing::PrintToString(order));
      ZarPortalRoster roster(byAddress);
      roster.setOwnAddress("a");
      View view;
      for (const int step : order) {
        if (step == 0) view.take(roster.list({listed("a", "x:7:1"), listed("r", "x:5:0", "Recorder")}));
        if (step == 1) view.take(roster.list({listed("g", "x:9:0", "Guest")}));
        if (step == 2) view.take(roster.set({entry("a", "Ann"), entry("g", "Gil"), entry("r", "Recorder")}));
        if (step == 3) view.take(roster.select({"g", "r", "a"}));
        if (step == 4) view.take(roster.setCameras({{"g", camera}}));
      }
      ASSERT_THAT(view.people, testing::UnorderedElementsAre(ann + " Ann own", gil + " Gil"));
      ASSERT_THAT(view.selected, ElementsAre(gil, ann));
      ASSERT_EQ(view.cameras[gil], camera);
      ASSERT_FALSE(view.cameras[ann]);

      view.take(roster.clear());
      ASSERT_THAT(view.people, IsEmpty());
      ASSERT_THAT(view.selected, IsEmpty());
    } while (std::ranges::next_permutation(order).found);
  }
}

TEST(Roster, OneWhoWentWhilePendingNeverAppears) {
  const std::function<void(ZarPortalRoster&)> goings[] = {
      [](auto& roster) { roster.modify({}, {}, {{.participantId = "b"}}); }, [](auto& roster) { roster.set({}); },
      [](auto& roster) { roster.clear(); }};
  for (const auto& go : goings) {
    ZarPortalRoster roster(false);
    EXPECT_THAT(roster.modify({entry("b", "Bob")}, {}, {}).added, IsEmpty());
    go(roster);
    EXPECT_THAT(roster.list({listed("b", "x:8:2")}).added, IsEmpty());
  }
}

TEST(Roster, OneWhoComesBackIsSeenWithoutBeingListedAgain) {
  ZarPortalRoster roster(false);
  View view;
  view.take(roster.list({listed("b", "x:8:2")}));
  view.take(roster.setCameras({{"b", {.id = "front"}}}));
  for (int i = 0; i < 2; ++i) {
    view.take(roster.modify({entry("b", "Bob")}, {}, {}));
    EXPECT_THAT(view.people, ElementsAre("User_2 Bob"));
    EXPECT_TRUE(std::exchange(view.cameras["User_2"], {}));
    view.take(roster.modify({}, {}, {{.participantId = "b"}}));
    EXPECT_THAT(view.people, IsEmpty());
  }
}

TEST(Roster, OneWhoIsHiddenIsSoFromTheStart) {
  ZarPortalRoster roster(false);
  roster.modify({{.participantId = "b", .flags = {.hidden = true}}}, {}, {});
  EXPECT_TRUE(roster.list({listed("b", "x:8:2")}).added.at(0).flags.hidden);
}

TEST(Roster, ASecondEndpointOfTheOwnAccountChangesNothing) {
  ZarPortalRoster roster(true);
  roster.setOwnAddress("a");
  View view;
  view.take(roster.list({listed("a", "x:7:1"), listed("a2", "x:8:1")}));
  view.take(roster.set({entry("a", "Ann"), entry("a2", "Ann's phone")}));
  view.take(roster.modify({}, {}, {{.participantId = "a2"}}));
  EXPECT_THAT(view.people, ElementsAre("a Ann own"));

  view.take(roster.modify({entry("a3", "Ann's tablet")}, {}, {}));
  view.take(roster.listUnlisted());
  view.take(roster.list({listed("a3", "x:9:1")}));
  EXPECT_THAT(view.people, ElementsAre("a Ann own"));
}

TEST(Roster, OneWhoseListingWasLostIsKnownByTheAddress) {
  for (const bool byAddress : {false, true}) {
    ZarPortalRoster roster(byAddress);
    View view;
    view.take(roster.list({listed("r", "x:5:0", "Recorder")}));
    view.take(roster.set({entry("a", "Ann"), entry("r", "Recorder")}));
    EXPECT_THAT(view.people, IsEmpty());
    view.take(roster.listUnlisted());
    EXPECT_EQ(view.people, byAddress ? Texts{"a Ann"} : Texts{});
    const auto late = roster.list({listed("a", "x:7:1")});
    EXPECT_EQ(late.updated.size(), byAddress ? 1u : 0u);
    view.take(late);
    EXPECT_EQ(view.people.size(), 1u);
    EXPECT_EQ(roster.participants().size(), 1u);
    view.take(roster.set({}));
    EXPECT_THAT(view.people, IsEmpty());
  }
}

TEST(Roster, WhoHangsUpOnOneOfTwoDevicesIsStillThereOnTheOther) {
  ZarPortalRoster roster(true);
  View view;
  view.take(roster.list({listed("a", "x:7:1")}));
  view.take(roster.set({entry("a", "Ann")}));
  view.take(roster.list({listed("a2", "x:8:1")}));
  view.take(roster.modify({entry("a2", "Ann's phone")}, {}, {}));
  EXPECT_THAT(view.people, ElementsAre("a2 Ann's phone"));
  view.take(roster.modify({}, {}, {{.participantId = "a2"}}));
  EXPECT_THAT(view.people, ElementsAre("a Ann"));
  ASSERT_TRUE(roster.find("User_1"));
  EXPECT_EQ(roster.find("User_1")->portalUserId, "7");
  view.take(roster.modify({}, {}, {{.participantId = "a"}}));
  EXPECT_THAT(view.people, IsEmpty());
}

TEST(Roster, WhoeverComesToAFormerAddressOfSomebodyElseHidesNobody) {
  ZarPortalRoster roster(true);
  View view;
  for (const std::string address : {"a", "b"}) {  // Ann moves from one to the other
    view.take(roster.list({listed(address, "x:7:1")}));
    view.take(roster.modify({entry(address, "Ann")}, {}, {}));
    if (address == "a") view.take(roster.modify({}, {}, {{.participantId = address}}));
  }
  view.take(roster.modify({entry("a", "Bob")}, {}, {}));
  EXPECT_THAT(view.people, ElementsAre("b Ann"));
  view.take(roster.list({listed("a", "x:8:2")}));
  EXPECT_THAT(view.people, ElementsAre("a Bob", "b Ann"));
}

// ---- changes of properties

TEST(PropertyChanges, ArePlannedInTheOrderOfSending) {
  using enum ZarPortalChangeKind;
  using enum ZarRoomPermission;
  const auto mutes = [](ZarRoomSourceKind kind, ZarRoomPermission everybody) {
    ZarRoomProfiles profiles;
    profiles.defaults[kind] = everybody;
    for (const auto& [user, value] : {std::pair("a", Enabled), {"b", Disabled}, {"c", Enabled}})
      ZarRoomProfilesSetValue(profiles, user, kind, value);
    return profiles;
  };
  const struct {
    ZarRoomProperties known, wanted;
    std::vector<ZarPortalChange> plan;
  } rows[] = {
      {{.membersOnly = true, .recording = true}, {.membersOnly = true, .recording = true}, {}},
      {{}, {.membersOnly = true, .recordingPaused = true}, {}},
      {{.membersOnly = false, .recording = true},
       {.membersOnly = true, .recording = false, .roomPin = ""},
       {{StopRecording}, {Lock}, {RemovePin}}},
      {{.membersOnly = true},
       {.membersOnly = false, .recording = true, .roomPin = "12"},
       {{Unlock}, {SetPin, "", "12"}, {StartRecording}}},
      {{.recording = true}, {.recordingPaused = true}, {{PauseRecording}}},
      {{.recording = true, .recordingPaused = true}, {.recordingPaused = false}, {{ResumeRecording}}},
      {{},
       {.profiles = mutes(kZarRoomInteractiveAudio, Disabled)},
       {{MuteAllAudio}, {UnmuteAudio, "c"}, {UnmuteAudio, "a"}}},
      {{}, {.profiles = mutes(kZarRoomInteractiveVideo, Enabled)}, {{UnmuteAllVideo}, {MuteVideo, "b"}}},
      {{},
       {.profiles = mutes(kZarRoomInteractiveVideo, NotSet)},
       {{UnmuteVideo, "c"}, {UnmuteVideo, "a"}, {MuteVideo, "b"}}},
  };
  for (const auto& row : rows) EXPECT_EQ(ZarPortalPlanChanges(row.known, row.wanted), row.plan) << &row - rows;
}

// ---- messages

TEST(Messages, AModerationThatIsUnclearIsNone) {
  const auto moderation = [](const std::string& body) { return R"({"category":"moderation","body":{)" + body + "}}"; };
  const auto authorization = [](const std::string& body) {
    return R"({"category":"moderationAuthorization","body":{"action":"SetModeratorPin",)" + body + "}}";
  };
  const Texts rows = {
      "",
      "[]",
      R"({"category":"moderation")",
      R"({"category":"moderation","body":"mute"})",
      R"({"category":"other","body":{"entity":"camera","action":"mute"}})",
      moderation(R"("action":"mute")"),
      moderation(R"("entity":"speaker","action":"mute")"),
      moderation(R"("entity":"camera","action":"StartLecture")"),
      moderation(R"("entity":"camera","action":"mute","participant":["User_1"])"),
      moderation(R"("entity":"LectureMode","action":"SetPresenter")"),
      moderation(R"("entity":"LectureMode","action":"StartLecture","participant":"User_1")"),
      authorization(R"("role":"owner","authorizationType":"passCode","authorizationValue":"1")"),
      authorization(R"("role":"moderator","authorizationType":"token","authorizationValue":"1")"),
      authorization(R"("role":"moderator","authorizationType":"passCode","authorizationValue":"")"),
  };
  for (const auto& text : rows) EXPECT_FALSE(ZarPortalModerationRead(text)) << text;
}

TEST(Messages, TheSpecialChatForms) {
  const std::string special = "SpecialMessage::msgClass:MSGCLASS_HUNTER:msgType:MSGTYPE_PRIVATE:msgExtraData:",
                    unlimited = "SpecialMessage::msgClass:MSGCLASS_HUNTER;msgType:MSGTYPE_PRIVATE;text";
  const std::pair<std::string, ZarPortalChatText> rows[] = {
      {"plain", {{}, "plain", true}},
      {special, {{}, special, true}},
      {unlimited, {{}, unlimited, false}},
      {special + "User_1:messageBody:a:messageBody:b", {"User_1", "a:messageBody:b", false}},
      {special + "scip:bob;transport=TLS:messageBody:hi", {"scip:bob;transport=TLS", "hi", false}},
      {special + "User_1:other", {"User_1", ":other", false}},
      {special + "User_1", {"User_1", "", false}},
  };
  for (const auto& [text, expected] : rows) EXPECT_EQ(ZarPortalChatTextRead(text), expected) << text;
}

}  // namespace
