// Calls that reach somebody who has signed in over XMPP.
#include <gmock/gmock.h>

#include "base/bytes/base64.h"
#include "tests/kit/journal.h"
#include "tests/zar/deriduzuviz/meeting/person.h"
#include "tests/zar/xmpp/kit/stanzaswitch.h"
#include "zar/deriduzuviz/calls.h"
#include "zar/deriduzuviz/endpoint/call.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/session/jinglesession.h"

namespace test {
namespace {

const std::string kAnn = "ann_acme@localhost/desk", kBob = "bob_acme@localhost/desk";

/// The door takes calls, but makes none.
class Caller : public Person, public ZarXmppStreamListener, public std::enable_shared_from_this<Caller> {
 public:
  explicit Caller(std::shared_ptr<ZarXmppStream> given)
      : Person(880), stream(std::move(given)), sessions({.stream = stream, .clock = clock, .displayName = "Bob"}) {
    ZarCodecPlugInTableSetDefaults(ZarUserMediaEndpointGetCodecPlugIns(*media), clock);
  }

  void call() {
    const auto session = sessions.create(kAnn);
    DarodEndpoint& endpoint = *connector->core->endpoint;
    current = DarodCallConstruct(connector->core->endpoint, media, session, false, [this] { heard.note("ended"); });
    const auto addresses =
        DarodTransportGetMediaAddresses(connector->core->transport, {}, {}, {{.name = "lo", .address = "127.0.0.1"}});
    EXPECT_TRUE(ZarCallPrepareMedia(
        DarodCallGetMediaCall(*current),
        VorizUzavCreateRoomMediaConnections(addresses, DarodEndpointGetAudioVideoCodecPreference(endpoint), {}, true)));
    EXPECT_TRUE(session->initiate());
  }

  const std::shared_ptr<ZarXmppStream> stream;
  const std::shared_ptr<ZarUserMediaEndpoint> media = ZarUserMediaEndpointConstruct({.environment = {.clock = clock}});
  ZarJingleSessions sessions;
  std::shared_ptr<DarodCall> current;
  Journal heard;

 private:
  void openCompleted(ZarLogInResult) override { heard.note("open"); }
  void closed(ZarLogOutReason) override {}
  bool requestReceived(const ZarXmppIq& request) override { return sessions.receive(request); }
};

class Calls : public testing::Test {
 protected:
  Calls() {
    VirezIzidiziraInitialize();
    bob = std::make_shared<Caller>(server.connect(kBob));
    bob->stream->open(bob);
    EXPECT_TRUE(bob->heard.gets("open"));

    // She stays on her way to a room, as nobody here has any.
    VirezIzidiziraSetup setup;
    setup.services.byScheme = {{kVorizUzavXmppScheme, [this](const ZarPortalSettings& settings, const auto&) {
                                  return VorizUzavXmppServiceCreate({.stream = server.connect(kAnn),
                                                                     .clock = settings.system.clock,
                                                                     .displayName = "Ann",
                                                                     .isSecure = true});
                                }}};
    ann = std::make_unique<Person>(440, std::move(setup));
    const std::string token = ZarBase64Encode(ZarAsBytes(std::string_view("token\0ann@acme\0", 15)));
    EXPECT_TRUE(VirezIzidiziraConnect(*ann->connector, "ws://localhost", token, "Ann", "lounge",
                                      {[] {}, [](auto) {}, [](auto) {}}));
    server.settle();
    EXPECT_TRUE(waitFor([&] {
      const std::lock_guard guard(ann->connector->core->lock);
      return ann->connector->core->state() == VirezIzidiziraState::FindingResource;
    }));
  }
  ~Calls() override {
    bob->current = nullptr;
    bob->connector = nullptr;
    ann = nullptr;
    VirezIzidiziraUninitialize();
  }

  void listen() {
    VirezIzidiziraRegisterCallEventListener(
        *ann->connector, {[this](const auto& id, const auto& name) { told.note("called by " + name + " at " + id); },
                          [this](const auto& id) { told.note("ended " + id); }});
  }

  StanzaSwitch server;
  std::shared_ptr<Caller> bob;
  std::unique_ptr<Person> ann;
  Journal told;
};

TEST_F(Calls, AreDeclinedWhereNobodyListensOrWants) {
  bob->call();
  EXPECT_TRUE(bob->heard.gets("ended"));
  listen();
  bob->call();
  ASSERT_TRUE(told.gets("called by Bob at " + kBob));
  EXPECT_FALSE(VirezIzidiziraEndCall(*ann->connector, "nobody"));
  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, kBob));
  EXPECT_TRUE(bob->heard.gets("ended", 2));
  EXPECT_TRUE(told.gets("ended " + kBob));
  server.settle();
  const auto all = server.journal();
  EXPECT_EQ(std::ranges::count_if(all, [](const auto& line) { return line.find("<decline") != line.npos; }), 2);
}

TEST_F(Calls, AreAnsweredOnceAcceptedAndEndForBoth) {
  listen();
  bob->call();
  ASSERT_TRUE(told.gets("called by Bob at " + kBob));
  ASSERT_TRUE(VirezIzidiziraAcceptCall(*ann->connector, kBob));
  EXPECT_FALSE(VirezIzidiziraAcceptCall(*ann->connector, kBob));
  EXPECT_TRUE(waitFor([&] { return DarodCallGetState(*bob->current) == DarodCallState::Entered; }));
  EXPECT_TRUE(VirezIzidiziraEndCall(*ann->connector, kBob));
  EXPECT_TRUE(bob->heard.gets("ended"));
  EXPECT_TRUE(told.gets("ended " + kBob));
}

}  // namespace
}  // namespace test
