// What a room makes of its meeting: people, devices, moderation and modes.
#include <random>
#include <set>

#include "platform/synthetic/video.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/deriduzuviz/meeting/scriptedservice.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/deriduzuviz/meeting/room_impl.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using Participant = std::shared_ptr<DarodParticipant>;

class RoomTest : public ScriptedConnector {
 protected:
  RoomTest() {
    setup.managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>());
    DarodRoomEvents& room = setup.roomEvents.emplace();
    room.onConferenceHostStatusChanged = [this](const Participant& host, bool joined) {
      heard.note((joined ? "host " : "no host ") + DarodParticipantGetId(*host));
    };
    room.onRecorderInCall = [this](bool is) { heard.note(is ? "recorder" : "no recorder"); };
    room.onMessageReceived = [this](const Participant& sender, const ZarChatMessage& message) {
      heard.note((sender ? DarodParticipantGetId(*sender) : "somebody") + ": " + message.text);
    };
    room.onMessageAcknowledged = [this](const ZarChatMessage& own) { heard.note("arrived: " + own.text); };
    room.onMessageRead = [this](const Participant& reader, std::int64_t id) {
      heard.note(DarodParticipantGetId(*reader) + " has read " + std::to_string(id));
    };
    room.onMessageTypingIndication = [this](const Participant& who, ZarChatActivity activity) {
      heard.note(DarodParticipantGetId(*who) + " does " + std::to_string(static_cast<int>(activity)));
    };
    room.onSetSubject = [this](const std::string& subject) { heard.note("subject " + subject); };
    room.onModerationResult = [this](const Participant& whom, const DarodRoomModerationOutcome& outcome) {
      heard.note("outcome " + std::to_string(static_cast<int>(outcome.result)) +
                 (whom ? " of " + DarodParticipantGetId(*whom) : ""));
    };
    room.onDeleteResult = [this](auto result) { heard.note("deleted " + std::to_string(static_cast<int>(result))); };
    room.onInviteResult = [this](const std::string& whom, auto result) {
      heard.note("invited " + whom + ' ' + std::to_string(static_cast<int>(result)));
    };
    room.onFavoriteResult = [this](bool added, auto result) {
      heard.note((added ? "favorite " : "no favorite ") + std::to_string(static_cast<int>(result)));
    };
    room.onConnectionPropertiesChanged = [this](const DarodRoomConnectionProperties& now) {
      heard.note("properties " + now.roomName + (now.isRoomLocked ? " locked" : ""));
    };
  }
  ~RoomTest() override { connector = nullptr; }

  DarodParticipantEvents listener(Journal& journal) {
    return {[&journal](const Participant& who) { journal.note("+" + DarodParticipantGetId(*who)); },
            [&journal](const Participant& who) { journal.note("-" + DarodParticipantGetId(*who)); },
            [this](const std::vector<Participant>& selected) {
              std::string ids;
              for (const auto& who : selected) ids += DarodParticipantGetId(*who);
              dynamic.note(ids);
            }};
  }

  static ZarRosterEntry entryOf(const std::string& id, ZarParticipantFlags flags, bool hasCamera) {
    const auto ssrc = static_cast<std::uint32_t>(id[0]);
    ZarRosterEntry entry{.participantId = id, .flags = flags};
    if (hasCamera)
      entry.sources.push_back(
          {.id = "camera " + id, .type = ZAR_SOURCETYPE_InteractiveVideo, .streams = {{ssrc, {}, 1}}});
    return entry;
  }
  void comes(const std::string& id, ZarParticipantFlags flags = {}, bool hasCamera = false) {
    script->room()->participantsChanged({{.id = id, .userId = "User_" + id, .local = id == "me", .flags = flags}}, {},
                                        {});
    script->room()->rosterChanged({entryOf(id, flags, hasCamera)}, {}, {});
  }
  void leaves(const std::string& id) { script->room()->participantsChanged({}, {}, {{.id = id}}); }

  void selectCamera() {
    const auto select = [this](const auto& found) {
      VirezIzidiziraSelectLocalCamera(*connector, camera = found);
      heard.note("camera");
    };
    VirezIzidiziraRegisterLocalCameraEventListener(*connector, {select, {}, {}, {}});
    ASSERT_TRUE(heard.gets("camera"));
  }
  DarodRoom& room() { return *connector->core->attempt->room; }
  bool offersCamera() {
    const std::lock_guard guard(script->lock);
    return script->offer.sources && !script->offer.sources->empty();
  }

  Journal people, dynamic, heard;
  std::shared_ptr<DarodLocalCamera> camera;
};

TEST_F(RoomTest, TheDynamicListAndTheStatisticsAreTheServersAsPeopleComeSpeakAndLeave) {
  setup.view.remoteParticipants = 4;  // at a time, whoever of them all the application chooses
  construct();
  VirezIzidiziraRegisterParticipantEventListener(*connector, listener(people));
  join();
  const auto inStatistics = [&] {
    std::string ids;
    for (const auto& record : DarodRoomGetStats(room()).selectedParticipantsStats) ids += record.id;
    return ids;
  };
  std::mt19937 random(7);
  std::string order;  // one letter for each, the latest speaker first
  for (int turn = 0; turn < 100; ++turn) {
    const char who = static_cast<char>('A' + random() % 5);
    if (std::erase(order, who) == 0) {
      comes({who}, {}, true);
      order += who;
    } else if (random() % 3 == 0) {
      leaves({who});
    } else {
      order.insert(order.begin(), who);
    }
    std::vector<std::string> ids;
    for (const char id : order) ids.push_back({id});
    script->room()->selectedParticipantsChanged(ids);
    ASSERT_TRUE(waitFor([&] { return !dynamic.lines().empty() && dynamic.lines().back() == order; }))
        << order << " in turn " << turn;
    ASSERT_TRUE(waitFor([&] { return inStatistics() == order; })) << order << " in turn " << turn;
  }
}

TEST_F(RoomTest, TheApplicationHearsOfPeopleButNotOfRecordersOrTheHidden) {
  construct();
  VirezIzidiziraReportLocalParticipantOnJoined(*connector, true);
  VirezIzidiziraRegisterParticipantEventListener(*connector, listener(people));
  join();
  script->room()->ownerKnown("User_B");
  for (const char* id : {"me", "A", "B"}) comes(id);
  comes("R", {.recording = true});
  comes("H", {.hidden = true});
  leaves("B");
  for (const bool hidden : {false, true})
    script->room()->rosterChanged({}, {{.participantId = "H", .flags = {.hidden = hidden}}}, {});
  ASSERT_TRUE(people.gets("-H"));
  EXPECT_THAT(people.lines(), ElementsAre("+me", "+A", "+B", "-B", "+H", "-H"));

  Journal later;
  VirezIzidiziraRegisterParticipantEventListener(*connector, listener(later));
  leaves("R");
  ASSERT_TRUE(heard.gets("no recorder"));
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.gets(disconnected()));
  EXPECT_THAT(later.lines(), ElementsAre("+A"));
  EXPECT_THAT(heard.lines(), ElementsAre("host B", "recorder", "no host B", "no recorder"));
}

TEST_F(RoomTest, WhoBeginsToRecordStaysAndWhoIsHiddenNoMoreBringsTheCamera) {
  construct();
  VirezIzidiziraRegisterParticipantEventListener(*connector, listener(people));
  VirezIzidiziraRegisterRemoteCameraEventListener(*connector,
                                                  {.onAdded = [this](const auto&, const Participant& whose) {
                                                    people.note("camera of " + DarodParticipantGetId(*whose));
                                                  }});
  join();
  const auto change = [&](const char* id, ZarParticipantFlags flags) {
    script->room()->rosterChanged({}, {entryOf(id, flags, true)}, {});
  };
  comes("A", {}, true);
  change("A", {.recording = true});
  ASSERT_TRUE(heard.gets("recorder"));
  change("A", {});
  ASSERT_TRUE(heard.gets("no recorder"));
  EXPECT_THAT(people.lines(), ElementsAre("+A", "camera of A"));

  comes("H", {.hidden = true}, true);
  change("H", {});
  ASSERT_TRUE(people.gets("+H"));
  leaves("H");
  ASSERT_TRUE(people.gets("-H"));
  const auto lines = people.lines();
  EXPECT_NE(std::find(std::ranges::find(lines, "+H"), lines.end(), "camera of H"), lines.end())
      << testing::PrintToString(lines);
}

TEST_F(RoomTest, WhoTakesTheNameThatAHostHasLeftIsNone) {
  join();
  const auto room = script->room();
  const ZarMembershipParticipant bob{.id = "room/Bob", .userId = "bob@x"};
  room->ownerKnown("room/Bob");
  room->participantsChanged({bob}, {}, {});
  room->participantsChanged({}, {}, {bob});
  room->participantsChanged({{.id = "room/Bob", .userId = "mal@y"}}, {}, {});
  room->ownerKnown("room/Ann");
  room->participantsChanged({{.id = "room/Ann"}}, {}, {});
  ASSERT_TRUE(heard.gets("host room/Ann"));
  EXPECT_THAT(heard.lines(), ElementsAre("host room/Bob", "no host room/Bob", "host room/Ann"));
}

TEST_F(RoomTest, ARemoteCameraIsAskedForAtItsSizeAndRemovedBeforeTheEnd) {
  construct();
  VirezIzidiziraRegisterRemoteCameraEventListener(*connector,
                                                  {[this](const auto& camera, const auto&) {
                                                     EXPECT_TRUE(VirezIzidiziraRegisterRemoteCameraFrameListener(
                                                         *connector, [](auto&&...) {}, camera, 640, 360, 33ms));
                                                     told.note("camera");
                                                   },
                                                   [this](const auto&, const auto&) { told.note("camera removed"); }});
  script->set("startMedia", Reaction::Ignore);
  ASSERT_TRUE(connect());
  ASSERT_TRUE(script->requests.gets("startMedia"));
  {
    const auto held = holdWorker();  // the camera overtakes the news that the media is there
    script->room()->mediaEnabled();
    comes("A", {}, true);
    ASSERT_TRUE(told.gets("camera"));
  }
  EXPECT_TRUE(script->requests.gets("show camera A at 360"));
  ASSERT_TRUE(told.gets("connected"));
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.gets(disconnected()));
  EXPECT_THAT(told.lines(), ElementsAre("camera", "connected", "camera removed", disconnected()));
}

TEST_F(RoomTest, ACameraSelectedDuringTheJoinIsSentUntilAModeratorMutesIt) {
  script->set("startMedia", Reaction::Ignore);
  ASSERT_TRUE(connect());
  ASSERT_TRUE(script->requests.gets("startMedia"));
  selectCamera();
  script->room()->mediaEnabled();
  ASSERT_TRUE(waitFor([&] { return offersCamera(); }));

  script->room()->appMessage("", R"({"category":"moderation","body":{"entity":"camera","action":"mute"}})");
  ASSERT_TRUE(waitFor([&] { return !offersCamera(); }));
  VirezIzidiziraSetCameraPrivacy(*connector, false);
  settle();
  EXPECT_FALSE(offersCamera()) << "the user can't lift a moderator's hard mute";
  VirezIzidiziraSetCameraPrivacy(*connector, true);
  script->room()->appMessage("", R"({"category":"moderation","body":{"entity":"camera","action":"unmute"}})");
  settle();
  EXPECT_TRUE(VirezIzidiziraSetCameraPrivacy(*connector, false));
  EXPECT_TRUE(waitFor([&] { return offersCamera(); }));
}

TEST_F(RoomTest, AModeratorMutesAndUnmutesTheSound) {
  join();
  for (const std::string action : {"mute", "unmute"}) {
    script->room()->appMessage(
        "", R"({"category":"moderation","body":{"entity":"microphone","action":")" + action + R"("}})");
    settle();
    EXPECT_EQ(DarodFarEndIsPaused(DarodFarEndOf(*room().remoteSpeaker)), action == "mute");
  }
}

TEST_F(RoomTest, ASlotIsAskedForAgainOnlyAtAnotherSizeOrAfterItWasHidden) {
  join();
  const auto manager = room().resourceManager();
  const auto wish = [&](std::uint32_t height, std::chrono::seconds pause = 1s) {
    ZarResourceManagerUpdateVideoSinkConstraints(
        *manager, {.sink = {.number = 0}, .maxWidth = height * 16 / 9, .maxHeight = height, .minFrameInterval = 33ms});
    ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(*manager);
    advance(pause);
  };
  for (const std::uint32_t height : {360, 270, 180}) wish(height);
  room().hideSlot(0);
  wish(225);
  ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*connector, R"({"enableAutoReconnect":true})"));
  script->room()->mediaDisabled(ZarRoomMediaDisableReason::SignalingConnectionLost);
  settle();
  advance(5s);
  wish(226);
  EXPECT_THAT(script->requests.lines("slot"),
              ElementsAre("slot 0 at 360", "slot 0 at 180", "slot 0 off", "slot 0 at 225", "slot 0 at 226"));

  room().worker->post([&] { DarodRoomSetShowThrottle(room(), DarodRoomShowThrottle::Kind::Timed); });
  settle();
  const auto before = script->requests.lines("slot").size();
  for (const std::uint32_t height : {360, 359, 358}) wish(height);
  wish(357, 0s);
  room().showSlotWithoutParameters(0);
  advance(1s);
  auto timed = script->requests.lines("slot");
  timed.erase(timed.begin(), timed.begin() + static_cast<std::ptrdiff_t>(before));
  EXPECT_THAT(timed, ElementsAre("slot 0 at 360", "slot 0 at 359", "slot 0 at 358", "slot 0"));
}

TEST_F(RoomTest, AViewMayComeDuringTheMeetingAndGiveWayToAnother) {
  setup.makeRenderer = [this](const DarodEndpointView& view) {
    const std::string name = "view " + std::to_string(view.id);
    return DarodLocalRendererConstructVirtual(name, name,
                                              {.onSelectedParticipants = [this, name](const auto& who, auto&) {
                                                std::string line = name;
                                                for (const auto& one : who) line += ' ' + DarodParticipantGetId(*one);
                                                people.note(line);
                                              }});
  };
  setup.view.remoteParticipants = 1;
  join();
  for (const char* id : {"A", "B"}) comes(id, {}, true);
  script->room()->selectedParticipantsChanged({"A", "B"});
  settle();
  const auto slotsInUse = [&] {
    settle();
    std::set<char> slots;
    for (const std::string& line : script->requests.lines("slot")) {
      slots.insert(line[5]);
      if (line.ends_with("off")) slots.erase(line[5]);
    }
    return slots.size();
  };
  const auto setView = [&](std::uintptr_t id, std::uint32_t places) {
    ASSERT_TRUE(DarodEndpointSetDefaultView_(*connector->core->endpoint, {.id = id, .remoteParticipants = places}));
  };
  setView(1, 1);
  ASSERT_TRUE(people.gets("view 1 A"));
  EXPECT_EQ(slotsInUse(), 1u);
  setView(2, 2);
  ASSERT_TRUE(people.gets("view 2 A B"));
  EXPECT_EQ(slotsInUse(), 2u);

  connector->core->worker->post([this] { room().isLowBw = true; });
  setView(3, 2);
  ASSERT_TRUE(people.gets("view 3 A B")) << "the new number is reported, though the same participants are shown";
  settle();
  const auto last = DarodEndpointGetDefaultRenderer_(*connector->core->endpoint);
  EXPECT_EQ(DarodLocalRendererGetSettings(*last).dynamicSlotCount, 0u) << "on a poor link";
  setView(0, 0);
  DarodLocalRendererImplProcessDynamicChange(*last, 0, 0, 0, 33ms, true);
  EXPECT_EQ(slotsInUse(), 0u);
}

TEST_F(RoomTest, AViewServesTheNextMeetingToo) {
  setup.view = {.id = 1, .remoteParticipants = 1};
  setup.makeRenderer = [](const auto&) { return DarodLocalRendererConstructVirtual("view", "view", {}); };
  for (const long meeting : {1, 2}) {
    join();
    comes("A", {}, true);
    script->room()->selectedParticipantsChanged({"A"});
    EXPECT_TRUE(script->requests.gets("slot 0", meeting));
    VirezIzidiziraDisconnect(*connector);
    ASSERT_TRUE(told.gets(disconnected(), meeting));
  }
}

TEST_F(RoomTest, ASoftMuteThatIsLiftedDuringAReconnectionIsOver) {
  construct();
  selectCamera();
  join();
  ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*connector, R"({"enableAutoReconnect":true})"));
  ASSERT_TRUE(waitFor([&] { return offersCamera(); }));
  script->room()->appMessage(
      "", R"({"category":"moderation","body":{"entity":"camera","action":"mute","properties":"canUnmute"}})");
  ASSERT_TRUE(waitFor([&] { return !offersCamera(); }));

  script->room()->mediaDisabled(ZarRoomMediaDisableReason::SignalingConnectionLost);
  settle();
  VirezIzidiziraSetCameraPrivacy(*connector, false);
  advance(5s);
  EXPECT_TRUE(waitFor([&] { return offersCamera(); }));
}

TEST_F(RoomTest, DroppedInAFramesCallbackTheConnectorStillTakesLeave) {
  construct();
  selectCamera();
  join();
  std::atomic<bool> mayDrop = false;
  const auto drop = [&](auto&&...) {
    if (!mayDrop.exchange(false)) return;
    connector = nullptr;
    told.note("dropped");
  };
  ASSERT_TRUE(VirezIzidiziraRegisterLocalCameraFrameListener(*connector, drop, camera, 640, 360, 33ms));
  mayDrop = true;
  ASSERT_TRUE(told.gets("dropped"));
  for (const char* step : {"leave", "logOut", "stop"}) EXPECT_TRUE(script->requests.gets(step));
}

TEST_F(RoomTest, TheLobbySendsNoCameraAndOnlyThePresenterShares) {
  script->properties = {.name = "Hall", .lectureMode = true};
  construct();
  std::shared_ptr<DarodVirtualVideoSource> board;
  VirezIzidiziraRegisterVirtualVideoSourceEventListener(*connector,
                                                        {[&](const auto& source) { board = source; }, {}, {}});
  ASSERT_TRUE(VirezIzidiziraCreateVirtualVideoSource(*connector, DarodVirtualVideoSourceType::Share, "board", "Board"));
  VirezIzidiziraRegisterLocalCameraEventListener(*connector, {});
  ASSERT_TRUE(waitFor([&] { return VirezIzidiziraSelectDefaultCamera(*connector); })) << "there is none at first";
  VirezIzidiziraSelectLocalCamera(*connector, nullptr);
  EXPECT_TRUE(VirezIzidiziraSelectDefaultCamera(*connector));
  join();
  for (const char* id : {"me", "A", "10me"}) comes(id);
  settle();
  EXPECT_FALSE(offersCamera());

  const auto present = [&](const std::string& id) {
    {
      const std::lock_guard guard(script->lock);
      script->presenter = id;
    }
    script->room()->propertiesChanged({.name = "Hall", .membersOnly = true, .lectureMode = true, .presenter = id});
    script->room()->presenterChanged();
    settle();
  };
  present("A");
  EXPECT_TRUE(waitFor([&] { return offersCamera(); }));
  EXPECT_FALSE(VirezIzidiziraSelectVirtualSourceWindowShare(*connector, board));
  present("me");
  EXPECT_TRUE(VirezIzidiziraSelectVirtualSourceWindowShare(*connector, board));
  EXPECT_THAT(heard.lines(), ElementsAre("properties Hall", "properties Hall locked"));

  VirezIzidiziraSelectVirtualSourceWindowShare(*connector, nullptr);
  present("A");
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.gets(disconnected()));
  EXPECT_TRUE(VirezIzidiziraSelectVirtualSourceWindowShare(*connector, board)) << "the lecture is over";
}

TEST_F(RoomTest, TheModeForAPoorLinkEndsWithItsOptionAndWithTheMeeting) {
  join();
  const auto setOption = [&](const std::string& value) {
    ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*connector, R"({"disableVideoOnLowBw":)" + value + '}'));
    settle();
  };
  const auto beginMode = [&] {  // no packet flows here, so there is nothing to measure
    setOption("true");
    connector->core->worker->post([this] { room().isLowBw = true; });
  };
  beginMode();
  setOption("false");
  EXPECT_EQ(script->requests.count("audio 3"), 2);
  beginMode();
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.gets(disconnected()));
  EXPECT_EQ(script->requests.count("audio 3"), 3);
}

TEST_F(RoomTest, ChatComesWithItsSenderUnlessItIsFilteredOut) {
  join();
  comes("A");
  for (const auto& [sender, text] : {std::pair("A", "hello"), std::pair("A", "msgClass:OTHER"), std::pair("Z", "bye")})
    script->room()->chatMessage({.sender = {.id = sender}, .text = text});
  ASSERT_TRUE(heard.gets("somebody: bye"));
  EXPECT_THAT(heard.lines(), ElementsAre("A: hello", "somebody: bye"));
}

TEST_F(RoomTest, WhatHappensBesideTheTextIsToldOfThoseWhoAreThere) {
  join();
  comes("A");
  const auto room = script->room();
  room->chatMessage({.sender = {.id = "me"}, .own = true, .text = "SpecialMessage::msgClass:OTHER::messageBody:up"});
  for (const char* who : {"Z", "A"}) {
    room->messageRead(who, 7);
    room->chatActivity(who, ZarChatActivity::Composing);
  }
  room->subjectChanged("Plans");
  ASSERT_TRUE(heard.gets("subject Plans"));
  EXPECT_THAT(heard.lines(), ElementsAre("arrived: up", "A has read 7", "A does 2", "subject Plans"));
}

TEST_F(RoomTest, RaisedHandsAreDismissedOneAfterTheOther) {
  script->properties = {.name = "Hall", .lectureMode = true};
  construct();
  std::map<std::string, Participant> people;
  VirezIzidiziraRegisterParticipantEventListener(
      *connector, {[&](const Participant& who) { people[DarodParticipantGetId(*who)] = who; }, {}, {}});
  join();
  for (const char* who : {"A", "B", "C", "D"}) comes(who);
  settle();
  const auto dismiss = [&](const std::string& who) {
    connector->core->worker->post([&, who] { DarodRoomDismissRaisedHand(room(), people.at(who)); });
    settle();
  };
  const auto answer = [&](const std::string& status) {
    script->room()->appMessage(
        "", R"({"category":"result","body":{"action":"DismissRaisedHand","status":")" + status + R"("}})");
    settle();
  };
  const auto asked = [&] { return script->requests.lines("app"); };
  const auto request = [](const std::string& who) {
    return R"(app {"category":"moderation","body":{"participant":"User_)" + who +
           R"(","entity":"LectureMode","action":"DismissRaisedHand","properties":"canUnmute"}})";
  };

  for (const char* who : {"A", "B", "C"}) dismiss(who);
  EXPECT_THAT(asked(), ElementsAre(request("A")));
  answer("ok");
  EXPECT_THAT(asked(), ElementsAre(request("A"), request("B")));
  answer("unauthorized");
  EXPECT_EQ(asked().size(), 2) << "after a refusal the other requests aren't sent";
  script->set("app", Reaction::Refuse);
  dismiss("C");
  script->set("app", Reaction::Succeed);
  dismiss("D");
  EXPECT_EQ(asked().back(), request("D"));
  EXPECT_THAT(heard.lines("outcome"), ElementsAre("outcome 0", "outcome 2"));
}

TEST_F(RoomTest, WhatBecameOfARequestIsToldWithWhomItWasAbout) {
  join();
  const auto room = script->room();
  room->participantsChanged({{.id = "room/Al", .userId = "joann@x"},
                             {.id = "room/Ann", .userId = "ann@x"},
                             {.id = "room/Anna", .userId = "anna@x"}},
                            {}, {});
  for (const std::string whom : {"room/Anna", "room/Ann", "room/An", "ann@x", "anna@"})
    room->appMessage("",
                     R"({"category":"result","body":{"participant":")" + whom + R"(","action":"mute","status":"ok"}})");
  ASSERT_TRUE(heard.gets("outcome 0 of room/Anna", 2));
  EXPECT_THAT(heard.lines("outcome"), ElementsAre("outcome 0 of room/Anna", "outcome 0 of room/Ann", "outcome 0",
                                                  "outcome 0 of room/Ann", "outcome 0 of room/Anna"));

  const StackLog log;
  room->deleteResult(ZarRoomDeleteResult::OutOfResources);
  room->inviteResult("bob", ZarRoomInviteResult::RoomFull);
  using enum ZarRoomChangeResult;
  for (const auto result : {Ok, NotOwner, NotAcceptable, MiscRemoteError}) room->favoriteResult(result == Ok, result);
  ASSERT_TRUE(heard.gets("no favorite 7"));
  EXPECT_THAT(heard.lines("deleted"), ElementsAre("deleted 3"));
  EXPECT_THAT(heard.lines("invited"), ElementsAre("invited bob 7"));
  EXPECT_THAT(heard.lines("no favorite"), ElementsAre("no favorite 6", "no favorite 4", "no favorite 7"));
  EXPECT_THAT(log.text(), testing::HasSubstr("DAROD_ROOMDELETERESULT_OutOfResources"));
}

TEST_F(RoomTest, TheApplicationsLimitHoldsOverTheTenantsUntilItIsLifted) {
  const auto offered = [&](std::uint32_t rate) {
    return waitFor([&] {
      const std::lock_guard guard(script->lock);
      return script->offer.bandwidth == rate;
    });
  };
  const std::pair<ZarProperties, std::uint32_t> kTenants[] = {
      {{{"maxRecvBandWidth", "700000"}, {"maxSendBandWidth", "600000"}}, 700'000}, {{}, 100'000'000}};
  for (const auto& [tenant, limit] : kTenants) {
    script->tenant = tenant;
    join();
    EXPECT_TRUE(offered(limit));
    EXPECT_EQ(ZarClientMediaSessionGetMaxSendBandwidth(ZarRoomGetMediaSession(*room().media)),
              tenant.empty() ? limit : 600'000);
    VirezIzidiziraSetMaxReceiveBitRate(*connector, 900'000);
    EXPECT_TRUE(offered(900'000));
    VirezIzidiziraSetMaxReceiveBitRate(*connector, kDarodNoBitRateLimit);
    EXPECT_TRUE(offered(limit));
    VirezIzidiziraDisconnect(*connector);
    settle();
  }
}

}  // namespace
}  // namespace test
