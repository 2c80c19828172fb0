// A call between two endpoints over real signalling, ICE and SRTP.
#include "zar/client/scip/scipcall.h"

#include <gmock/gmock.h>

#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "tests/kit/wait.h"
#include "tests/zar/client/kit/person.h"
#include "zar/scip/scipservice.h"

namespace {

using namespace testing;

struct Party {
  explicit Party(const std::string& name)
      : person({.name = name,
                .environment = {.clock = clock},
                .addresses = {{{ZarUdpTransportConstruct(engine), "127.0.0.1", 0, nullptr}, 0}},
                .secure = true}) {
    const auto transports = std::make_shared<ZarTransportManager>();
    const auto tcp = ZarTcpTransportConstruct(engine);
    transports->registerTransport(tcp);
    service = ZarScipServiceConstruct("scip:" + name, clock, transports);
    socket =
        ZarScipServiceAddListener(*service, ZarScipUriParse("scip:" + name).value(), {tcp, "127.0.0.1", 0, nullptr});
    ZarServiceStart(*service);
    ZarScipSignalingConnectionLogin(ZarServiceGetSignalingConnection(*service));
  }

  ~Party() {
    ZarServiceStop(*service);
    const std::weak_ptr<ZarCall> last = std::exchange(call, nullptr);
    test::waitFor([&] { return last.expired(); });
  }

  ZarScipSessionListener open(const std::shared_ptr<ZarScipSession>& session) {
    ZarCallCallbacks callbacks;
    person.listen(callbacks);
    callbacks.ended = [this](ZarCallEndReason reason) { endReason = reason; };
    ZarScipSessionSetDisplayText(*session, person.setUp.name);
    const auto signalling = ZarScipCallSignallingConstruct(session);
    call = ZarCallConstruct(person.endpoint, signalling, callbacks);
    return signalling->sessionListener();
  }

  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct();
  test::Person person;
  std::atomic<std::optional<ZarCallEndReason>> endReason;
  std::shared_ptr<ZarScipService> service;
  std::shared_ptr<ZarSocket> socket;
  std::shared_ptr<ZarCall> call;
};

TEST(ScipCall, ASourceSharedLaterIsOfferedShownAndSeenUntilTheEnd) {
  Party ann("ann"), bob("bob");
  ZarServiceSetListener(*bob.service, [&](const auto& session, bool) {
    const ZarScipSessionListener listener = bob.open(session);
    ZarScipSessionSetListener(*session, listener);
    ZarCallPrepareMedia(*bob.call, bob.person.connections);
    ZarScipSessionSendAccept(*session);
    listener.accepted();
    return ZarScipResultCode::Ok;
  });

  const auto session = ZarServiceCreateSession(
      *ann.service, "scip:127.0.0.1:" + std::to_string(bob.socket->localAddress().port) + ";transport=TCP");
  ASSERT_TRUE(session);
  const ZarScipSessionListener listener = ann.open(session);
  ASSERT_TRUE(ZarCallPrepareMedia(*ann.call, ann.person.connections));
  ASSERT_TRUE(ZarScipSessionSendInitiate(*session, listener));
  ann.person.share(std::bind_front(ZarCallCreateLocalSource, std::ref(*ann.call)), "camera");

  ASSERT_TRUE(test::waitFor([&] { return bob.person.remote("ann camera") != nullptr; }));
  ASSERT_TRUE(ZarRemoteSourceShow(*bob.person.remote("ann camera"), {}));
  int tick = 0;
  EXPECT_TRUE(test::waitFor([&] {
    ann.person.capture(++tick);
    return bob.person.countPictures("ann camera") > 3;
  }));

  ZarScipSessionSendTerminate(*session);
  ASSERT_TRUE(test::waitFor([&] { return ann.endReason.load() && bob.endReason.load(); }));
  EXPECT_EQ(ann.endReason.load(), ZarCallEndReason::Ended);
  EXPECT_EQ(bob.endReason.load(), ZarCallEndReason::ParticipantEnded);
  EXPECT_THAT(bob.person.takeEvents(), ElementsAre("+ann", "+ann camera", "-ann camera", "-ann"));
}

}  // namespace
