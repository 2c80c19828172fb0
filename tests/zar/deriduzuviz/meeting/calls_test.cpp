// Calls that reach somebody who has signed in over XMPP.
#include <gmock/gmock.h>

#include "base/bytes/base64.h"
#include "base/zarnet/sockets.h"
#include "loopback/meetingrooms/meetingrooms.h"
#include "platform/synthetic/picture.h"
#include "platform/synthetic/video.h"
#include "tests/kit/journal.h"
#include "tests/zar/deriduzuviz/meeting/person.h"
#include "tests/zar/xmpp/kit/stanzaswitch.h"
#include "zar/deriduzuviz/calls.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/endpoint/call.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/session/jinglesession.h"

namespace test {
namespace {

using namespace std::chrono_literals;

const std::string kAnn = "ann_acme@localhost/desk", kBob = "bob_acme@localhost/desk", kEve = "eve_acme@localhost/desk";

/// With a camera, and eyes for that of the other.
class Filmed : public Person {
 public:
  Filmed(double pitch, std::uint32_t picture, VirezIzidiziraSetup setup = {})
      : Person(pitch, withCamera(std::move(setup), picture)) {
    VirezIzidiziraRegisterLocalCameraEventListener(
        *connector, {selecting<DarodLocalCamera>(VirezIzidiziraSelectLocalCamera), {}, {}, {}});
    const auto look = [seen = seen](const auto&, const auto&, const DarodVideoFrame& frame) {
      if (const auto label = ZarPictureRead(frame.frame)) seen->note("picture " + std::to_string(label->picture));
    };
    VirezIzidiziraRegisterRemoteCameraEventListener(
        *connector, {[weak = std::weak_ptr(connector), look](const auto& camera, const auto&) {
          // The door gives pictures only to who is in a meeting.
          if (const auto alive = weak.lock())
            DarodEndpointRegisterRemoteFrameListener<DarodRemoteCamera>(*alive->core->endpoint, look, camera, 320, 180,
                                                                        33ms);
        }});
  }

  testing::AssertionResult sees(std::uint32_t picture) const {
    return seen->gets("picture " + std::to_string(picture), 10);
  }

 private:
  static VirezIzidiziraSetup withCamera(VirezIzidiziraSetup setup, std::uint32_t picture) {
    setup.managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>(
        ZarSyntheticCameraSettings{"camera", "camera", picture, ZarSyntheticCameraCapabilities(180)}));
    return setup;
  }

  const std::shared_ptr<Journal> seen = std::make_shared<Journal>();
};

/// The door takes calls, but makes none.
class Caller : public Filmed, public ZarXmppStreamListener, public std::enable_shared_from_this<Caller> {
 public:
  Caller(std::shared_ptr<ZarXmppStream> given, const std::string& name, double pitch, std::uint32_t picture)
      : Filmed(pitch, picture),
        stream(std::move(given)),
        sessions({.stream = stream, .clock = clock, .displayName = name, .arrived = [this](const auto& session) {
                    rings = session;
                    heard.note("rings");
                  }}) {
    ZarCodecPlugInTableSetDefaults(ZarUserMediaEndpointGetCodecPlugIns(*media), clock);
  }
  static std::shared_ptr<Caller> make(StanzaSwitch& server, const std::string& address, const std::string& name,
                                      double pitch, std::uint32_t picture) {
    const auto caller = std::make_shared<Caller>(server.connect(address), name, pitch, picture);
    caller->stream->open(caller);
    EXPECT_TRUE(caller->heard.gets("open"));
    return caller;
  }

  void call(const std::string& whom = kAnn) {
    const auto session = sessions.create(whom);
    calls.push_back(DarodCallConstruct(connector->core->endpoint, media, session, false, [this](auto reason) {
      heard.note("ended " + std::to_string(static_cast<int>(reason)));
    }));
    EXPECT_TRUE(DarodCallPrepareMedia(*calls.back(), [this] {
      const auto addresses =
          DarodTransportGetMediaAddresses(connector->core->transport, {}, {}, {{.name = "lo", .address = "127.0.0.1"}});
      return VorizUzavCreateRoomMediaConnections(
          addresses, DarodEndpointGetAudioVideoCodecPreference(*connector->core->endpoint), {}, true);
    }));
    EXPECT_TRUE(session->initiate());
  }
  void leave() {
    calls.clear();
    connector = nullptr;
  }

  const std::shared_ptr<ZarXmppStream> stream;
  const std::shared_ptr<ZarUserMediaEndpoint> media = ZarUserMediaEndpointConstruct({.environment = {.clock = clock}});
  Journal heard;
  std::shared_ptr<ZarIncomingCall> rings;
  ZarJingleSessions sessions;
  std::vector<std::shared_ptr<DarodCall>> calls;

 private:
  void openCompleted(ZarLogInResult) override { heard.note("open"); }
  void closed(ZarLogOutReason) override {}
  bool requestReceived(const ZarXmppIq& request) override { return sessions.receive(request); }
};

/// A service of rooms that hasn't answered yet.
struct Pensive final : ZarXmppStreamListener {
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
    roomStream->open(pensive);
    bob = Caller::make(server, kBob, "Bob", 880, 2);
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

  /// Until there are rooms she stays on her way to one.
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
  const std::shared_ptr<Pensive> pensive = std::make_shared<Pensive>();
  const std::shared_ptr<ZarXmppStream> roomStream = server.connect("muc.localhost");
  std::shared_ptr<Caller> bob;
  std::unique_ptr<Filmed> ann;
  Journal told;
};

TEST_F(Calls, AreDeclinedWhereNobodyListensOrWants) {
  signIn();
  bob->call();
  EXPECT_TRUE(bob->heard.gets(kDeclined));
  listen();
  bob->call();
  ASSERT_TRUE(told.gets("1: Bob " + kBob));
  bob->call();
  ASSERT_TRUE(told.gets("2: Bob " + kBob)) << "while he still rings";
  EXPECT_FALSE(VirezIzidiziraEndCall(*ann->connector, "nobody"));
  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, "1"));
  EXPECT_TRUE(bob->heard.gets(kDeclined, 2));
  EXPECT_TRUE(told.gets("1 ended"));
  EXPECT_EQ(told.count("2 ended"), 0);
  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, "2"));
  EXPECT_TRUE(bob->heard.gets(kDeclined, 3));
}

TEST_F(Calls, AreHeardAndSeenBothWaysOnceAcceptedAndEndForBoth) {
  signIn();
  listen();
  bob->call();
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
  bob->call();
  ASSERT_TRUE(told.gets("1: Bob " + kBob));
  ASSERT_TRUE(VirezIzidiziraAcceptCall(*ann->connector, "1"));
  EXPECT_TRUE(ann->hears(880));

  const auto eve = Caller::make(server, kEve, "Eve", 660, 3);
  eve->call();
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
  const auto eve = Caller::make(server, kEve, "Eve", 660, 3);
  eve->call(kBob);
  ASSERT_TRUE(bob->heard.gets("rings"));
  const DarodCallUser user{.endpoint = bob->connector->core->endpoint, .core = bob->media};
  ASSERT_TRUE(DarodCallsTake(*calls, user, bob->rings));
  DarodCallsEndFor(*calls, user.core);
  EXPECT_TRUE(eve->heard.gets(kDeclined));

  eve->call(kBob);
  ASSERT_TRUE(bob->heard.gets("rings", 2));
  EXPECT_FALSE(DarodCallsTake(*calls, user, bob->rings));
  eve->leave();
}

}  // namespace
}  // namespace test
