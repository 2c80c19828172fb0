// What a room makes of its meeting: people, devices, moderation and modes.
#include <random>

#include "platform/synthetic/video.h"
#include "tests/zar/deriduzuviz/meeting/scriptedservice.h"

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
      heard.add((joined ? "host " : "no host ") + DarodParticipantGetId(*host));
    };
    room.onRecorderInCall = [this](bool is) { heard.add(is ? "recorder" : "no recorder"); };
    room.onMessageReceived = [this](const Participant& sender, const ZarChatMessage& message) {
      heard.add((sender ? DarodParticipantGetId(*sender) : "somebody") + ": " + message.text);
    };
    room.onConnectionPropertiesChanged = [this](const DarodRoomConnectionProperties& now) {
      heard.add("properties " + now.roomName + (now.isRoomLocked ? " locked" : ""));
    };
  }
  ~RoomTest() override { connector = nullptr; }

  DarodParticipantEvents listener(Journal& journal) {
    return {[&journal](const Participant& who) { journal.add("+" + DarodParticipantGetId(*who)); },
            [&journal](const Participant& who) { journal.add("-" + DarodParticipantGetId(*who)); },
            [this](const std::vector<Participant>& selected) {
              std::string ids;
              for (const auto& who : selected) ids += DarodParticipantGetId(*who);
              dynamic.add(ids);
            }};
  }

  void comes(const std::string& id, ZarParticipantFlags flags = {}, bool hasCamera = false) {
    const auto ssrc = static_cast<std::uint32_t>(id[0]);
    ZarRosterEntry entry{.participantId = id, .flags = flags};
    if (hasCamera)
      entry.sources.push_back(
          {.id = "camera " + id, .type = ZAR_SOURCETYPE_InteractiveVideo, .streams = {{ssrc, {}, 1}}});
    script->room()->participantsChanged({{.id = id, .userId = "User_" + id, .local = id == "me"}}, {}, {});
    script->room()->rosterChanged({entry}, {}, {});
  }
  void leaves(const std::string& id) { script->room()->participantsChanged({}, {}, {{.id = id}}); }

  void selectCamera() {
    VirezIzidiziraRegisterLocalCameraEventListener(*connector, {.onAdded =
                                                                    [this](const auto& camera) {
                                                                      VirezIzidiziraSelectLocalCamera(*connector,
                                                                                                      camera);
                                                                      heard.add("camera");
                                                                    },
                                                                .onRemoved = {},
                                                                .onSelected = {},
                                                                .onStateUpdated = {}});
    ASSERT_TRUE(heard.await("camera"));
  }
  bool offersCamera() {
    const std::lock_guard guard(script->lock);
    return script->offer.sources && !script->offer.sources->empty();
  }

  Journal people, dynamic, heard;
};

TEST_F(RoomTest, TheDynamicListIsTheServersAsPeopleComeSpeakAndLeave) {
  setup.view.remoteParticipants = 4;
  construct();
  VirezIzidiziraRegisterParticipantEventListener(*connector, listener(people));
  join();
  std::mt19937 random(7);
  std::string order;  // one letter for each, the latest speaker first
  for (int turn = 0; turn < 100; ++turn) {
    const char who = static_cast<char>('A' + random() % 5);
    if (std::erase(order, who) == 0) {
      comes({who});
      order += who;
    } else if (random() % 3 == 0) {
      leaves({who});
    } else {
      order.insert(order.begin(), who);
    }
    std::vector<std::string> ids;
    for (const char id : order) ids.push_back({id});
    script->room()->selectedParticipantsChanged(ids);
    ASSERT_TRUE(waitFor([&] { return !dynamic.lines().empty() && dynamic.lines().back() == order.substr(0, 4); }))
        << order << " in turn " << turn;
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
  ASSERT_TRUE(people.await("-B"));
  // A participant's flags come after the participant.
  EXPECT_THAT(people.lines(), ElementsAre("+me", "+A", "+B", "+R", "-R", "+H", "-H", "-B"));

  Journal later;
  VirezIzidiziraRegisterParticipantEventListener(*connector, listener(later));
  leaves("R");
  ASSERT_TRUE(heard.await("no recorder"));
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.await(disconnected()));
  EXPECT_THAT(later.lines(), ElementsAre("+A"));
  EXPECT_THAT(heard.lines(), ElementsAre("host B", "recorder", "no host B", "no recorder"));
}

TEST_F(RoomTest, ARemoteCameraIsAskedForAtItsSizeAndRemovedBeforeTheEnd) {
  construct();
  VirezIzidiziraRegisterRemoteCameraEventListener(*connector,
                                                  {[this](const auto& camera, const auto&) {
                                                     EXPECT_TRUE(VirezIzidiziraRegisterRemoteCameraFrameListener(
                                                         *connector, [](auto&&...) {}, camera, 640, 360, 33ms));
                                                   },
                                                   [this](const auto&, const auto&) { told.add("camera removed"); }});
  join();
  comes("A", {}, true);
  EXPECT_TRUE(script->requests.await("show camera A at 360"));
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.await(disconnected()));
  EXPECT_THAT(told.lines(), ElementsAre("connected", "camera removed", disconnected()));
}

TEST_F(RoomTest, ACameraSelectedDuringTheJoinIsSentUntilAModeratorMutesIt) {
  script->set("startMedia", Reaction::Ignore);
  ASSERT_TRUE(connect());
  ASSERT_TRUE(script->requests.await("startMedia"));
  selectCamera();
  script->room()->mediaEnabled();
  ASSERT_TRUE(waitFor([&] { return offersCamera(); }));

  script->room()->appMessage("", R"({"category":"moderation","body":{"entity":"camera","action":"mute"}})");
  ASSERT_TRUE(waitFor([&] { return !offersCamera(); }));
  VirezIzidiziraSetCameraPrivacy(*connector, false);
  settle();
  EXPECT_FALSE(offersCamera()) << "the mute is a hard one";
  VirezIzidiziraSetCameraPrivacy(*connector, true);
  script->room()->appMessage("", R"({"category":"moderation","body":{"entity":"camera","action":"unmute"}})");
  settle();
  EXPECT_TRUE(VirezIzidiziraSetCameraPrivacy(*connector, false));
  EXPECT_TRUE(waitFor([&] { return offersCamera(); }));
}

TEST_F(RoomTest, TheLobbySendsNoCameraAndOnlyThePresenterShares) {
  script->properties = {.name = "Hall", .lectureMode = true};
  construct();
  std::shared_ptr<DarodVirtualVideoSource> board;
  VirezIzidiziraRegisterVirtualVideoSourceEventListener(*connector,
                                                        {[&](const auto& source) { board = source; }, {}, {}});
  ASSERT_TRUE(VirezIzidiziraCreateVirtualVideoSource(*connector, DarodVirtualVideoSourceType::Share, "board", "Board"));
  selectCamera();
  join();
  comes("me");
  comes("A");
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
  EXPECT_THAT(heard.lines(), ElementsAre("camera", "properties Hall", "properties Hall locked"));
}

TEST_F(RoomTest, ChatComesWithItsSenderUnlessItIsFilteredOut) {
  join();
  comes("A");
  for (const auto& [sender, text] : {std::pair("A", "hello"), std::pair("A", "msgClass:OTHER"), std::pair("Z", "bye")})
    script->room()->chatMessage({.sender = {.id = sender}, .text = text});
  ASSERT_TRUE(heard.await("somebody: bye"));
  EXPECT_THAT(heard.lines(), ElementsAre("A: hello", "somebody: bye"));
}

TEST_F(RoomTest, TheTenantsLimitHoldsUntilTheApplicationSetsItsOwn) {
  script->tenant = {{"maxRecvBandWidth", "700000"}};
  join();
  const auto offered = [&](std::uint32_t rate) {
    return waitFor([&] {
      const std::lock_guard guard(script->lock);
      return script->offer.bandwidth == rate;
    });
  };
  EXPECT_TRUE(offered(700'000));
  VirezIzidiziraSetMaxReceiveBitRate(*connector, 900'000);
  EXPECT_TRUE(offered(900'000));
}

}  // namespace
}  // namespace test
