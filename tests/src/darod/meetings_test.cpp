#include <atomic>
#include <future>
#include <thread>

#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

using State = ConferenceAttempt::State;
using Event = ConferenceAttempt::Event;
using Step = ConferenceAttempt::Step;

TEST(ConferenceAttemptTest, EndsInEveryStateWhateverHappens) {
  struct Case {
    State from;
    Event event;
    Step step;
  };
  using enum ConferenceAttempt::Action;
  for (const Case& c : std::initializer_list<Case>{
           {State::Connecting, Event::Connected, {State::Connected, {Report}}},
           {State::Connecting, Event::Failed, {State::Over, {Report}}},
           {State::Connecting, Event::Leave, {State::Cancelled, {Cancel}}},
           {State::Cancelled, Event::Connected, {State::Unwanted, {Leave}}},
           {State::Cancelled, Event::Leave, {State::Cancelled}},
           {State::Cancelled, Event::Failed, {State::Over}},
           {State::Cancelled, Event::Disconnected, {State::Over}},
           {State::Unwanted, Event::Leave, {State::Unwanted, {Leave}}},
           {State::Unwanted, Event::Disconnected, {State::Over}},
           {State::Connected, Event::Leave, {State::Leaving, {Leave}}},
           {State::Connected, Event::Disconnected, {State::Over, {Report}}},
           {State::Leaving, Event::Leave, {State::Leaving}},
           {State::Leaving, Event::LeaveRefused, {State::Connected}},
           {State::Leaving, Event::Disconnected, {State::Over, {Report}}},
           {State::Over, Event::LeaveRefused, {State::Over}},
           {State::Over, Event::Disconnected, {State::Over}},
       }) {
    EXPECT_EQ(ConferenceAttempt::stepOn(c.from, c.event), c.step)
        << static_cast<int>(c.from) << " " << static_cast<int>(c.event);
  }
}

class MeetingsTest : public AdapterTest {
 protected:
  /// A way to leave a meeting: how it gets into its state, and all that the application hears from then to the end.
  struct Way {
    const char* name;
    std::function<void()> reach;
    std::vector<std::string> events;
  };

  /// A connection that is still being made stands still until kJoining is released.
  std::vector<Way> ways() {
    const auto connect = [this] {
      conference.hold(simulation::Conference::kJoining);
      ASSERT_TRUE(adapter->conferenceConnect(room()));
    };
    return {
        {"connected",
         [this] {
           ASSERT_TRUE(joinMeeting());
           EXPECT_FALSE(adapter->conferenceConnect(room()));
         },
         {"connected 0", "disconnected 0"}},
        {"connecting", connect, {}},
        {"cancelled, and about to fail",
         [this, connect] {
           conference.failNextConnect(VirezIzidiziraFailReason::NoResponse);
           connect();
           adapter->conferenceDisconnect();
         },
         {}},
        {"failed",
         [this] {
           const long before = events.count("failed 999");
           conference.failNextConnect(VirezIzidiziraFailReason::ResourceFull);
           ASSERT_TRUE(adapter->conferenceConnect(room()));
           ASSERT_TRUE(events.gets("failed 999", before + 1));
         },
         {"failed 999"}},
        {"lost",
         [this] {
           ASSERT_TRUE(joinMeeting());
           conference.dropConnection(VirezIzidiziraDisconnectReason::ConnectionLost);
         },
         {"connected 0", "disconnected 1"}},
    };
  }

  bool waitUntilFree() {
    return test::waitFor([&] { return conference.connections() == 0 && isFree; }) && settle();
  }

  MeetingsTest() {
    adapter->rxIsFreeToConnect().subscribe(lifetime, [this](bool now) { isFree = now; });
  }
  ~MeetingsTest() override { adapter->stop(); }

  std::atomic<bool> isFree{false};
};

TEST_F(MeetingsTest, TwentyInARowEachLeftInAnotherState) {
  noteConnection();
  ASSERT_TRUE(adapter->start(16));
  conference.join("ada", "Ada");
  const auto all = ways();
  for (std::size_t i = 0; i < 20; ++i) {
    const Way& way = all[i % all.size()];
    SCOPED_TRACE(std::to_string(i) + " " + way.name);
    events.take();
    way.reach();
    adapter->conferenceDisconnect();
    adapter->conferenceDisconnect();
    conference.release(simulation::Conference::kJoining);
    ASSERT_TRUE(waitUntilFree());
    EXPECT_EQ(events.lines(), way.events);
    EXPECT_FALSE(adapter->getRemoteParticipant("ada"));
  }
}

TEST_F(MeetingsTest, NothingIsHeardAfterAStopInAnyState) {
  noteConnection();
  noteErrors();
  note("joined", adapter->rxRemoteParticipantJoined());
  note("left", adapter->rxRemoteParticipantLeft());
  note("camera", adapter->rxLocalCameraAdded());
  conference.join("ada", "Ada");
  for (const Way& way : ways()) {
    SCOPED_TRACE(way.name);
    ASSERT_TRUE(adapter->start(16));
    way.reach();
    adapter->stop();
    const auto heard = events.lines();
    conference.plugIn(Kind::Camera, way.name, "late");
    conference.release(simulation::Conference::kJoining);
    ASSERT_TRUE(test::waitFor([&] { return conference.connectors() == 0; }) && settle());
    EXPECT_EQ(events.lines(), heard);
  }
}

TEST_F(MeetingsTest, ARefusedLeaveCanBeRepeated) {
  const std::string disconnect = "VirezIzidiziraDisconnect";
  noteConnection();
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(joinMeeting());
  conference.refuse(disconnect);
  adapter->conferenceDisconnect();
  EXPECT_EQ(conference.connections(), 1);
  adapter->conferenceDisconnect();
  ASSERT_TRUE(waitUntilFree());

  // The same when the adapter itself disconnects, after a join that was cancelled too late.
  conference.hold(simulation::Conference::kJoining);
  conference.refuse("VirezIzidiziraCancelConnect");
  ASSERT_TRUE(adapter->conferenceConnect(room()));
  adapter->conferenceDisconnect();
  conference.refuse(disconnect);
  conference.release(simulation::Conference::kJoining);
  ASSERT_TRUE(waitForCall(disconnect, 3));
  adapter->conferenceDisconnect();
  EXPECT_TRUE(waitUntilFree());
  EXPECT_THAT(events.lines(), testing::ElementsAre("connected 0", "disconnected 0"));
}

TEST_F(MeetingsTest, ReasonsThatTheApplicationDoesNotKnowAreOne) {
  noteConnection();
  ASSERT_TRUE(adapter->start(16));
  for (const auto& [reason, code] : {std::pair(6, "6"), {7, "999"}, {-1, "999"}}) {
    events.take();
    ASSERT_TRUE(joinMeeting());
    conference.dropConnection(static_cast<VirezIzidiziraDisconnectReason>(reason));
    ASSERT_TRUE(waitUntilFree());
    ASSERT_TRUE(joinMeeting());
    conference.failConnection(static_cast<VirezIzidiziraFailReason>(reason));
    ASSERT_TRUE(waitUntilFree());
    EXPECT_THAT(events.lines(), testing::ElementsAre("connected 0", std::string("disconnected ") + code, "connected 0",
                                                     std::string("failed ") + code));
  }
}

// If the adapter stayed busy, a wait for the next meeting would never end.
TEST_F(MeetingsTest, IsFreeAgainWhateverWasRefusedMeanwhile) {
  std::atomic<bool> isOver{false};
  ASSERT_TRUE(adapter->start(16));
  auto impatient = std::async(std::launch::async, [&] {
    while (!isOver) adapter->conferenceConnect(room());
  });
  for (int i = 0; i < 300; ++i) {
    adapter->conferenceConnect(room());
    if (i % 3) std::this_thread::yield();
    adapter->conferenceDisconnect();
  }
  isOver = true;
  impatient.get();
  EXPECT_TRUE(test::waitFor([&] {
    adapter->conferenceDisconnect();
    return conference.connections() == 0 && isFree;
  }));

  // Nor does a meeting outlive the run in which it was joined.
  noteConnection();
  ASSERT_TRUE(joinMeeting());
  adapter->stop();
  ASSERT_TRUE(adapter->start(16));
  EXPECT_TRUE(isFree);
  conference.reset();  // forgets the calls so far
  adapter->conferenceDisconnect();
  EXPECT_EQ(conference.count("VirezIzidiziraDisconnect"), 0);
}

TEST_F(MeetingsTest, RequestsAreCompleteAndReachTheirOperation) {
  noteConnection();
  DarodConferenceConnectParams all;
  all.host = "host";
  all.displayName = "name";
  all.userName = "user";
  all.roomId = "id";
  all.roomKey = "key";
  all.resourceId = "resource";
  all.roomPin = "1";  // secrets are told apart by their length
  all.password = "22";
  all.token = "333";
  EXPECT_FALSE(adapter->conferenceConnect(all));
  ASSERT_TRUE(adapter->start(16));

  using Type = DarodConferenceConnectType;
  using P = DarodConferenceConnectParams;
  struct Case {
    Type type;
    const char* call;
    std::vector<std::string P::*> needed;
  };
  for (const Case& c : std::initializer_list<Case>{
           {Type::Connect,
            "VirezIzidiziraConnect host *** name resource",
            {&P::host, &P::token, &P::displayName, &P::resourceId}},
           {Type::AsGuest,
            "VirezIzidiziraConnectToRoomAsGuest host name key *",
            {&P::host, &P::displayName, &P::roomKey}},
           {Type::WithId,
            "VirezIzidiziraConnectToRoomWithId host user ** id *",
            {&P::userName, &P::password, &P::roomId}},
           {Type::WithKey,
            "VirezIzidiziraConnectToRoomWithKey host user ** key *",
            {&P::userName, &P::password, &P::roomKey}},
           {Type::WithTokenAndId,
            "VirezIzidiziraConnectToRoomWithTokenAndId host user *** id *",
            {&P::userName, &P::token, &P::roomId}},
           {Type::WithTokenAndKey,
            "VirezIzidiziraConnectToRoomWithTokenAndKey host user *** key *",
            {&P::userName, &P::token, &P::roomKey}},
       }) {
    SCOPED_TRACE(c.call);
    const int connectsBefore = conference.count("VirezIzidiziraConnect");
    auto params = all;
    params.connectType = c.type;
    params.isLobbyConnect = true;
    for (const auto member : c.needed) {
      auto incomplete = params;
      (incomplete.*member).clear();
      EXPECT_FALSE(adapter->conferenceConnect(incomplete));
    }
    EXPECT_EQ(conference.count("VirezIzidiziraConnect"), connectsBefore);
    const long before = events.count("connected by lobby 0");
    EXPECT_TRUE(adapter->conferenceConnect(params));
    EXPECT_THAT(conference.calls(), testing::Contains(c.call).Times(1));
    EXPECT_TRUE(events.gets("connected by lobby 0", before + 1));
    adapter->conferenceDisconnect();
    EXPECT_TRUE(test::waitFor([&] { return conference.connections() == 0; }));
  }
  all.connectType = static_cast<Type>(6);
  EXPECT_FALSE(adapter->conferenceConnect(all));
  EXPECT_EQ(events.count("connected 0"), 0);
}

TEST_F(MeetingsTest, WhoeverIsNotReportedAsGoneLeavesWithTheMeeting) {
  noteConnection();
  note("myself", adapter->rxLocalParticipantJoined());
  note("joined", adapter->rxRemoteParticipantJoined());
  note("left", adapter->rxRemoteParticipantLeft());
  note("camera added", adapter->rxRemoteCameraAdded());
  note("camera removed", adapter->rxRemoteCameraRemoved());
  adapter->rxDynamicParticipants().subscribe(lifetime, [this](const auto& people) {
    std::string list = "dynamic";
    for (const auto& person : people) list += " " + person->key;
    events.note(list);
  });
  ASSERT_TRUE(adapter->start(16));
  conference.join("ada", "Ada");
  conference.join("bob", "Bob");
  conference.setCamera("ada", true);
  conference.setDynamicParticipants({"bob", "stranger", "ada"});
  for (const bool isReported : {true, false}) {
    SCOPED_TRACE(isReported);
    conference.setDeparturesReported(isReported);
    ASSERT_TRUE(joinMeeting());
    EXPECT_EQ(adapter->getRemoteParticipant("ada")->name, "Ada");
    EXPECT_FALSE(adapter->getRemoteParticipant("simulated:ada;1"));
    adapter->conferenceDisconnect();
    EXPECT_TRUE(events.gets("disconnected 0", isReported ? 1 : 2));
    EXPECT_FALSE(adapter->getRemoteParticipant("ada"));
  }
  const std::vector<std::string> meeting = {"joined ada",      "joined bob",  "camera added ada/camera",
                                            "dynamic bob ada", "connected 0", "camera removed ada/camera",
                                            "left ada",        "left bob",    "dynamic",
                                            "disconnected 0"};
  std::vector<std::string> expected = {"dynamic"};
  for (const char* myself : {"myself myself-1", "myself myself-3"}) {
    expected.push_back(myself);
    expected.insert(expected.end(), meeting.begin(), meeting.end());
  }
  EXPECT_EQ(events.lines(), expected);
}

}  // namespace
}  // namespace ovra5::core::conference
