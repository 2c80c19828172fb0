// Calls that reach somebody who has signed in over XMPP.
#include <gmock/gmock.h>

#include "base/bytes/base64.h"
#include "base/zarnet/sockets.h"
#include "loopback/meetingrooms/meetingrooms.h"
#include "tests/zar/deriduzuviz/meeting/caller.h"
#include "tests/zar/xmpp/kit/stanzaswitch.h"
#include "zar/deriduzuviz/calls.h"
#include "zar/xmpp/plugin/xmppservice.h"

namespace test {
namespace {

using namespace std::chrono_literals;

const std::string kAnn = "ann_acme@localhost/desk", kBob = "bob_acme@localhost/desk", kEve = "eve_acme@localhost/desk";

/// A service of rooms that hasn't answered yet.
struct SilentRoomService final : ZarXmppStreamListener {
  void openCompleted(ZarLogInResult) override {}
  void closed(ZarLogOutReason) override {}
  bool requestReceived(const ZarXmppIq&) override { return true; }
};

const std::string kDeclined = "ended " + std::to_string(static_cast<int>(ZarCallEndReason::ParticipantRejected)),
                  kHungUp = "ended " + std::to_string(static_cast<int>(ZarCallEndReason::ParticipantEnded));

class Calls : public testing::Test {
 protected:
  Calls() {
    VirezIzidiziraInitialize();
    roomStream->open(silentRoomService);
    bob = Caller::make(server.connect(kBob), "Bob", 880, 2);
    VirezIzidiziraSetup setup;
    setup.services.byScheme = {{kVorizUzavXmppScheme, [this](const ZarPortalSettings& settings, const auto&) {
                                  return VorizUzavXmppServiceCreate({.stream = server.connect(kAnn),
                                                                     .clock = settings.system.clock,
                                                                     .displayName = "Ann",
                                                                     .isSecure = true});
                                }}};
    ann = std::make_unique<Filmed>(440, 1, std::move(setup));
  }
  ~Calls() override {
    bob->leave();
    ann = nullptr;
    VirezIzidiziraUninitialize();
  }

  /// Signs Ann in. Without a service of rooms her connect stays in the state `FindingResource`.
  void signIn(VirezIzidiziraState until = VirezIzidiziraState::FindingResource) {
    const std::string token = ZarBase64Encode(ZarAsBytes(std::string_view("token\0ann@acme\0", 15)));
    EXPECT_TRUE(VirezIzidiziraConnect(*ann->connector, "ws://localhost", token, "Ann", "lounge",
                                      {[] {}, [](auto) {}, [](auto) {}}));
    server.settle();
    EXPECT_TRUE(waitFor(
        [&] {
          const std::lock_guard guard(ann->connector->core->lock);
          return ann->connector->core->state() == until;
        },
        30s));
  }

  void listen() {
    VirezIzidiziraRegisterCallEventListener(*ann->connector,
                                            {[this](const auto& id, const DarodCaller& caller) {
                                               told.note(id + ": " + caller.name + " " + caller.address);
                                             },
                                             [this](const auto& id) { told.note(id + " ended"); }});
  }

  StanzaSwitch server;
  const std::shared_ptr<SilentRoomService> silentRoomService = std::make_shared<SilentRoomService>();
  const std::shared_ptr<ZarXmppStream> roomStream = server.connect("muc.localhost");
  std::shared_ptr<Caller> bob;
  std::unique_ptr<Filmed> ann;
  Journal told;
};

TEST_F(Calls, AreDeclinedWhereNobodyListensOrWants) {
  signIn();
  bob->call(kAnn);
  EXPECT_TRUE(bob->heard.gets(kDeclined));
  listen();
  bob->call(kAnn);
  ASSERT_TRUE(told.gets("1: Bob " + kBob));
  bob->call(kAnn);
  ASSERT_TRUE(told.gets("2: Bob " + kBob)) << "a second call while the first still rings";
  EXPECT_FALSE(VirezIzidiziraEndCall(*ann->connector, "nobody"));
  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, "1"));
  EXPECT_TRUE(bob->heard.gets(kDeclined, 2));
  EXPECT_TRUE(told.gets("1 ended"));
  EXPECT_EQ(told.count("2 ended"), 0);
  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, "2"));
  EXPECT_TRUE(bob->heard.gets(kDeclined, 3));
  bob->call(kAnn);
  ASSERT_TRUE(told.gets("3: Bob " + kBob));
  server.end(kAnn, ZarLogOutReason::ConnectionLost);
  EXPECT_TRUE(told.gets("3 ended"));
}

TEST_F(Calls, AreHeardAndSeenBothWaysOnceAcceptedAndEndForBoth) {
  signIn();
  listen();
  bob->call(kAnn);
  ASSERT_TRUE(told.gets("1: Bob " + kBob));
  ASSERT_TRUE(VirezIzidiziraAcceptCall(*ann->connector, "1"));
  EXPECT_FALSE(VirezIzidiziraAcceptCall(*ann->connector, "1"));
  EXPECT_TRUE(ann->hears(880));
  EXPECT_TRUE(bob->hears(440));
  EXPECT_TRUE(ann->sees(2));
  EXPECT_TRUE(bob->sees(1));

  const auto lines = server.journal();
  const auto answer =
      std::ranges::find_if(lines, [](const auto& line) { return line.find("session-accept") != line.npos; });
  ASSERT_NE(answer, lines.end());
  for (const auto& interface : DarodEndpointGetMediaNetworkInterfaces_(true))
    EXPECT_THAT(*answer, testing::HasSubstr('"' + interface.address + '"')) << "only the server is on this computer";

  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, "1"));
  EXPECT_TRUE(bob->heard.gets(kHungUp));
  EXPECT_TRUE(told.gets("1 ended"));
}

TEST_F(Calls, ReachWhoIsInAMeetingWhileOthersAreDeclined) {
  const auto clock = std::make_shared<ovra5::TimerService>();
  const ZarLocalAddress local{{ZarUdpTransportConstruct(ZarSocketEngineConstruct()), "127.0.0.1", 0, nullptr}, 0};
  const loopback::MeetingRooms rooms({.stream = server.connect("muc.localhost"), .clock = clock, .media = {local}});
  signIn(VirezIzidiziraState::Connected);
  listen();
  bob->call(kAnn);
  ASSERT_TRUE(told.gets("1: Bob " + kBob));
  ASSERT_TRUE(VirezIzidiziraAcceptCall(*ann->connector, "1"));
  EXPECT_TRUE(ann->hears(880));

  const auto eve = Caller::make(server.connect(kEve), "Eve", 660, 3);
  eve->call(kAnn);
  ASSERT_TRUE(told.gets("2: Eve " + kEve));
  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, "2"));
  EXPECT_TRUE(eve->heard.gets(kDeclined));
  eve->leave();

  EXPECT_TRUE(bob->hears(440));
  EXPECT_EQ(rooms.occupants("lounge_acme@muc.localhost").size(), 1u);
  EXPECT_TRUE(VirezIzidiziraDisconnect(*ann->connector));
  EXPECT_TRUE(bob->heard.gets(kHungUp));
  EXPECT_TRUE(told.gets("1 ended"));
}

TEST_F(Calls, ThatComeDuringTheSignOutAreNotTaken) {
  const auto calls = DarodCallsConstruct();
  static_cast<void>(DarodCallsRegisterListener(*calls, {.onCalled = [](auto&&...) {}}));
  const auto eve = Caller::make(server.connect(kEve), "Eve", 660, 3);
  eve->call(kBob);
  ASSERT_TRUE(bob->heard.gets("rings"));
  const DarodCallUser user{.endpoint = bob->connector->core->endpoint, .mediaEndpoint = bob->media};
  ASSERT_TRUE(DarodCallsTake(*calls, user, bob->rings));
  DarodCallsEndFor(*calls, user.mediaEndpoint);
  EXPECT_TRUE(eve->heard.gets(kDeclined));

  eve->call(kBob);
  ASSERT_TRUE(bob->heard.gets("rings", 2));
  EXPECT_FALSE(DarodCallsTake(*calls, user, bob->rings));
  eve->leave();
}

}  // namespace
}  // namespace test
