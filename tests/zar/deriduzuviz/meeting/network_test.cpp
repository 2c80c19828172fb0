// A meeting and a call over an XMPP server, where somebody is at home and changes from one network to another.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sched.h>

#include <thread>

#include "base/bytes/base64.h"
#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/meetingrooms/meetingrooms.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/kit/homenetwork.h"
#include "tests/meeting/forwarder.h"
#include "tests/zar/deriduzuviz/meeting/caller.h"
#include "zar/deriduzuviz/calls.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/stream/connect.h"

namespace test {
namespace {

using namespace std::chrono_literals;

std::string tokenOf(const std::string& name) {
  const std::string fields = std::string("secret") + '\0' + name + "@acme" + '\0';
  return ZarBase64Encode(ZarAsBytes(fields));
}

std::string accountOf(const std::string& name) { return name + "_acme@" + loopback::XmppServer::kHost; }

/// Connects to the server by its number, since at home its only name means another host.
std::shared_ptr<ZarXmppStream> streamByNumber(const std::string& address, std::shared_ptr<ZarTransport> tcp,
                                              const std::string& name, ZarSecretText token) {
  ZarXmppServer server = ZarXmppServerParse(address).value();
  server.tcp = std::move(tcp);
  server.tls.serverName = loopback::XmppServer::kHost;
  return ZarXmppClientStreamConstruct(server, {accountOf(name), std::move(token), "desk"});
}

std::shared_ptr<ZarSignalingService> serviceByNumber(const ZarPortalSettings& settings, const VorizUzavLogin& login) {
  return VorizUzavXmppServiceCreate(
      {.stream = streamByNumber(settings.portal, settings.system.tcp, login.displayName, login.credentials.secret),
       .clock = settings.system.clock,
       .displayName = login.displayName,
       .isSecure = true});
}

class XmppMeeting : public testing::Test {
 protected:
  XmppMeeting() {
    VirezIzidiziraInitialize();
    ovra5::tls::trustAlso(authority.file());
  }
  ~XmppMeeting() override {
    ann.reset();
    bob.reset();
    ovra5::tls::trustAlso("");
    VirezIzidiziraUninitialize();
  }

  /// Runs `act` on a thread in the home's network. Threads that it starts stay there too.
  void atHome(const std::function<void()>& act) {
    std::thread([&] {
      ASSERT_EQ(setns(open(home.network().c_str(), O_RDONLY | O_CLOEXEC), CLONE_NEWNET), 0);
      act();
    }).join();
  }

  /// From one network to the other, between which there is a moment with both.
  void move() {
    home.plugIn("2");
    home.pullOut("1");
    std::this_thread::sleep_for(4s);
  }

  std::unique_ptr<Person> join(const std::string& name, double pitch) {
    VirezIzidiziraSetup setup;
    setup.services.byScheme[kVorizUzavXmppScheme] = serviceByNumber;
    auto person = std::make_unique<Person>(pitch, std::move(setup));
    EXPECT_TRUE(VirezIzidiziraConnect(
        *person->connector, address, tokenOf(name), name, "cave",
        {[this, name] { told.note(name + " connected"); }, [this, name](auto) { told.note(name + " failed"); },
         [this, name](auto) { told.note(name + " disconnected"); }}));
    EXPECT_TRUE(told.gets(name + " connected")) << server.log();
    return person;
  }

  HomeNetwork home;
  Journal told;
  loopback::Authority authority;
  loopback::XmppServer server{authority, {.accounts = {{"ann_acme", tokenOf("ann")}, {"bob_acme", tokenOf("bob")}}}};
  Forwarder door{server.ports().xmpp};
  const std::string address = "xmpp://10.77.0.1:" + std::to_string(door.port());
  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct();
  loopback::MeetingRooms rooms{
      {.stream = ZarXmppComponentStreamConstruct(
           {.host = "127.0.0.1", .port = server.ports().component, .tcp = ZarTcpTransportConstruct(engine)},
           "muc.localhost", server.componentSecret()),
       .clock = std::make_shared<ovra5::TimerService>(),
       .media = {{{ZarUdpTransportConstruct(engine), "10.77.0.1", 0, nullptr}, 0}}}};
  std::unique_ptr<Person> ann, bob;

  static constexpr double kAnn = 440, kBob = 880, kAudible = -40;
};

TEST_F(XmppMeeting, IsHeardAgainSoonAfterAChangeOfNetwork) {
  home.plugIn("1");
  bob = join("bob", kBob);
  atHome([&] { ann = join("ann", kAnn); });
  ASSERT_TRUE(ann && ann->hears(kBob) && bob->hears(kAnn));

  move();
  EXPECT_GT(ann->speaker->heard(1s).toneLevel(kBob), kAudible);
  EXPECT_GT(bob->speaker->heard(1s).toneLevel(kAnn), kAudible);
  EXPECT_THAT(told.lines(), testing::ElementsAre("bob connected", "ann connected"));
}

TEST_F(XmppMeeting, SoundComesBackInACallToo) {
  home.plugIn("1");
  atHome([&] { ann = join("ann", kAnn); });
  ASSERT_TRUE(ann);
  VirezIzidiziraRegisterCallEventListener(*ann->connector, {[this](const auto& id, const auto&) { told.note(id); },
                                                            [this](const auto& id) { told.note(id + " ended"); }});
  const auto caller = Caller::make(
      streamByNumber(address, ZarTcpTransportConstruct(engine), "bob", ZarSecretText(tokenOf("bob"))), "Bob", kBob, 1);
  caller->call(accountOf("ann") + "/desk", "10.77.0.1");
  ASSERT_TRUE(told.gets("1"));
  atHome([&] { EXPECT_TRUE(VirezIzidiziraAcceptCall(*ann->connector, "1")); });
  EXPECT_TRUE(ann->hears(kBob) && caller->hears(kAnn));

  move();
  EXPECT_TRUE(ann->hears(kBob) && caller->hears(kAnn));
  EXPECT_EQ(told.count("1 ended"), 0);
  caller->leave();
}

}  // namespace
}  // namespace test
