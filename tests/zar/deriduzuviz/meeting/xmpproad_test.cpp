// The road of those who have only a host and a token, to a real server and its own rooms, which know no media.
#include <gmock/gmock.h>

#include <future>

#include "base/timer/timerservice.h"
#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/kit/accountjournal.h"
#include "tests/zar/xmpp/stream/recorder.h"
#include "zar/deriduzuviz/meeting/setup.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/stream/connect.h"

namespace test {
namespace {

using Fail = VirezIzidiziraFailReason;

std::string tokenOf(const std::string& name, const std::string& secret = "secret") {
  return loopback::tenantTokenOf(name + "@acme", secret);
}

class XmppRoad : public testing::Test {
 protected:
  XmppRoad() {
    VirezIzidiziraInitialize();
    ovra5::tls::trustAlso(authority.file());
    connector = VirezIzidiziraConstruct({.clock = clock});

    const auto tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
    other = ZarXmppComponentStreamConstruct({.host = "127.0.0.1", .port = server.ports().component, .tcp = tcp},
                                            "muc.localhost", server.componentSecret());
    EXPECT_EQ(openStream(other).second, "open 0");
    const auto stream = ZarXmppClientStreamConstruct({.host = "localhost", .port = server.ports().wss, .tcp = tcp},
                                                     {"bob_acme@localhost", ZarSecretText(tokenOf("bob")), "desk"});
    bob = VorizUzavXmppServiceCreate({.stream = stream, .clock = clock, .displayName = "Bob", .isSecure = true});
    bob->setListener(bobHears);
    bob->logIn();
    EXPECT_EQ(bobHears->await("login"), "login 0") << server.log();
  }
  ~XmppRoad() override {
    bob->stop();
    connector = nullptr;
    ovra5::tls::trustAlso("");
    VirezIzidiziraUninitialize();
  }

  /// Creates a room that Bob owns, with him in it.
  std::shared_ptr<ZarRoomMembership> openRoom(const std::string& name) {
    auto room = bob->findOrCreateMembership(name + "_acme@rooms.localhost");
    room->setListener(bobHears);
    bobHears->take();
    EXPECT_TRUE(room->join({}));
    EXPECT_TRUE(bobHears->gets("entered"));
    EXPECT_EQ(bobHears->await("properties").substr(0, 10), "properties");
    return room;
  }

  std::optional<Fail> connect(const std::string& host, const std::string& token, const std::string& room) {
    const auto ended = std::make_shared<std::promise<std::optional<Fail>>>();
    EXPECT_TRUE(VirezIzidiziraConnect(
        *connector, host, token, "Ann", room,
        {[] {}, [ended](Fail reason) { ended->set_value(reason); }, [ended](auto) { ended->set_value({}); }}));
    return ended->get_future().get();
  }

  loopback::Authority authority;
  loopback::XmppServer server{authority, {.accounts = {{"ann_acme", tokenOf("ann")}, {"bob_acme", tokenOf("bob")}}}};
  const std::string secure = "localhost:" + std::to_string(server.ports().wss);
  const std::shared_ptr<ovra5::TimerService> clock = std::make_shared<ovra5::TimerService>();
  std::shared_ptr<ZarXmppStream> other;  ///< where rooms are sought first, and there are none
  const std::shared_ptr<AccountJournal> bobHears = std::make_shared<AccountJournal>();
  std::shared_ptr<VorizUzavXmppService> bob;
  std::shared_ptr<VirezIzidizira> connector;
};

TEST_F(XmppRoad, LeadsIntoTheRoomOverEachOfTheServersDoors) {
  const auto room = openRoom("cave");
  const auto [wss, ws, xmpp, component] = server.ports();
  long visits = 0;
  for (const std::string& host : {secure, "wss://localhost:" + std::to_string(wss),
                                  "ws://localhost:" + std::to_string(ws), "xmpp://localhost:" + std::to_string(xmpp)}) {
    EXPECT_EQ(connect(host, tokenOf("ann"), "cave"), Fail::InvalidResourceId) << "these rooms have no conference";
    EXPECT_TRUE(bobHears->gets("went cave_acme@rooms.localhost/Ann", ++visits)) << host << server.log();
  }
}

TEST_F(XmppRoad, SaysWhyItEnded) {
  Journal told;
  const auto changed = [&](ZarRoomChangeResult result) {
    told.note("change " + std::to_string(static_cast<int>(result)));
  };
  const auto safe = openRoom("safe");
  ASSERT_TRUE(safe->setProperties({.passwordProtected = true, .roomPin = "1234"}, changed));
  ASSERT_TRUE(told.gets("change 0"));
  const auto club = openRoom("club");
  ASSERT_TRUE(club->setClearances({{"ann_acme@localhost", ZarRoomClearance::Outcast}}, {}, changed));
  ASSERT_TRUE(told.gets("change 0", 2));

  EXPECT_EQ(connect(secure, tokenOf("ann", "wrong"), "cave"), Fail::ConnectionFailed);
  EXPECT_EQ(connect("http://localhost", tokenOf("ann"), "cave"), Fail::ConnectionFailed);
  EXPECT_EQ(connect(secure, tokenOf("ann"), "safe"), Fail::InvalidResourceId);
  EXPECT_EQ(connect(secure, tokenOf("ann"), "big room"), Fail::InvalidResourceId) << "an address can't contain a blank";
  EXPECT_EQ(connect(secure, tokenOf("ann"), "club"), Fail::Banned);
  EXPECT_EQ(bobHears->lines("came").size(), 1) << "only himself";
  ovra5::tls::trustAlso("");
  EXPECT_EQ(connect(secure, tokenOf("ann"), "cave"), Fail::MiscError) << "the server's certificate isn't trusted";
}

}  // namespace
}  // namespace test
