// A meeting over an XMPP server, one of whose members is at home and changes from one network to another.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sched.h>

#include <thread>

#include "base/bytes/base64.h"
#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/meetingrooms/meetingrooms.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/kit/home.h"
#include "tests/kit/journal.h"
#include "tests/meeting/forwarder.h"
#include "tests/zar/deriduzuviz/meeting/person.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/stream/connect.h"

namespace test {
namespace {

using namespace std::chrono_literals;

std::string tokenOf(const std::string& name) {
  const std::string fields = std::string("secret") + '\0' + name + "@acme" + '\0';
  return ZarBase64Encode(ZarAsBytes(fields));
}

/// The server's only name means another host at home.
std::shared_ptr<ZarSignalingService> serviceByNumber(const ZarPortalSettings& settings, const VorizUzavLogin& login) {
  ZarXmppServer server = ZarXmppServerParse(settings.portal).value();
  server.tcp = settings.system.tcp;
  server.tls.serverName = loopback::XmppServer::kHost;
  const std::string account = login.displayName + "_acme@" + loopback::XmppServer::kHost;
  return VorizUzavXmppServiceCreate(
      {.stream = ZarXmppClientStreamConstruct(server, {account, login.credentials.secret, "desk"}),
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

  std::unique_ptr<Person> join(const std::string& name, double pitch) {
    VirezIzidiziraSetup setup;
    setup.services.byScheme[kVorizUzavXmppScheme] = serviceByNumber;
    auto person = std::make_unique<Person>(pitch, std::move(setup));
    EXPECT_TRUE(VirezIzidiziraConnect(
        *person->connector, "xmpp://10.77.0.1:" + std::to_string(door.port()), tokenOf(name), name, "cave",
        {[this, name] { told.note(name + " connected"); }, [this, name](auto) { told.note(name + " failed"); },
         [this, name](auto) { told.note(name + " disconnected"); }}));
    EXPECT_TRUE(told.gets(name + " connected")) << server.log();
    return person;
  }

  Home home;
  Journal told;
  loopback::Authority authority;
  loopback::XmppServer server{authority, {.accounts = {{"ann_acme", tokenOf("ann")}, {"bob_acme", tokenOf("bob")}}}};
  Forwarder door{server.ports().xmpp};
  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct();
  loopback::MeetingRooms rooms{
      {.stream = ZarXmppComponentStreamConstruct(
           {.host = "127.0.0.1", .port = server.ports().component, .tcp = ZarTcpTransportConstruct(engine)},
           "muc.localhost", server.componentSecret()),
       .clock = std::make_shared<ovra5::TimerService>(),
       .media = {{{ZarUdpTransportConstruct(engine), "10.77.0.1", 0, nullptr}, 0}}}};
  std::unique_ptr<Person> ann, bob;
};

TEST_F(XmppMeeting, IsHeardAgainSoonAfterAChangeOfNetwork) {
  constexpr double kAnn = 440, kBob = 880, kAudible = -40;
  const std::string wiFi = "1", cable = "2";
  home.plugIn(wiFi);
  bob = join("bob", kBob);
  // Threads stay in the network of the one that has started them.
  std::thread([&] {
    ASSERT_EQ(setns(open(home.network().c_str(), O_RDONLY | O_CLOEXEC), CLONE_NEWNET), 0);
    ann = join("ann", kAnn);
  }).join();
  ASSERT_TRUE(ann && ann->hears(kBob) && bob->hears(kAnn));

  home.plugIn(cable);
  home.pullOut(wiFi);
  std::this_thread::sleep_for(4s);
  EXPECT_GT(ann->speaker->heard(1s).toneLevel(kBob), kAudible);
  EXPECT_GT(bob->speaker->heard(1s).toneLevel(kAnn), kAudible);
  EXPECT_THAT(told.lines(), testing::ElementsAre("bob connected", "ann connected"));
}

}  // namespace
}  // namespace test
