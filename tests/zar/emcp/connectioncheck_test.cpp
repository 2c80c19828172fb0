#include "zar/emcp/connectioncheck.h"

#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "loopback/authority/authority.h"
#include "loopback/endpointmanager/endpointmanager.h"
#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"

using namespace std::chrono_literals;
using Result = ZarCsEmcpConnectionCheckResult;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct ConnectionCheck : testing::Test {
  std::shared_ptr<ZarCsEmcpConnectionCheck> construct(const ZarCsNetwork& network) {
    return ZarCsEmcpConnectionCheckConstruct("endpoint", network, [this](bool success, const Result& result) {
      std::string words = (success ? "good " : "bad ") + std::to_string(static_cast<int>(result.resultCode));
      if (result.connectFailed) words += " connect";
      if (result.certificateFailed && result.verifyResult != 0) words += " certificate";
      if (result.hostNameFailed) words += " name";
      if (result.versionIncompatible) words += " version " + result.remoteVersion;
      if (result.remoteIdMismatch) words += " id " + result.remoteSenderId;
      const std::lock_guard guard(lock);
      reports.push_back(words);
    });
  }
  std::vector<std::string> told() {
    const std::lock_guard guard(lock);
    return std::exchange(reports, {});
  }

  std::mutex lock;
  std::vector<std::string> reports;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::FakeTransport> fake = std::make_shared<test::FakeTransport>();
};

std::string reply(const std::string& body, int id = 1) {
  return "<EmcpMessage><Version>1.6.9</Version><SenderId>m</SenderId><MessageId>" + std::to_string(id) +
         "</MessageId>" + body + "</EmcpMessage>";
}

}  // namespace

TEST_F(ConnectionCheck, JudgesARealManager) {
  loopback::Authority authority, stranger;
  struct Case {
    loopback::Credentials identity;
    const char *version, *remoteId, *report;
  };
  const auto good = authority.issue();
  for (const Case& c : {Case{good, "1.6.2", "manager", "good 9"}, Case{good, "1.7.0", "", "bad 9 version 1.7.0"},
                        Case{good, "1.6.2", "another", "bad 9 id manager"},
                        Case{authority.issue({"elsewhere.example"}), "1.6.2", "", "bad 0 connect name"},
                        Case{stranger.issue(), "1.6.2", "", "bad 0 connect certificate"}}) {
    loopback::EndpointManager manager(
        {.tls = {{.certificateFile = c.identity.certificateFile, .privateKeyFile = c.identity.keyFile}}});
    manager.setConduct({.version = c.version});
    const auto check = construct({clock, ZarTcpTransportConstruct(ZarSocketEngineConstruct())});
    ASSERT_TRUE(
        ZarCsEmcpConnectionCheckStart(*check, c.remoteId, manager.address(), {{.authorityFile = authority.file()}}));
    std::vector<std::string> first;
    EXPECT_TRUE(test::waitFor([&] { return !(first = told()).empty(); }));
    EXPECT_THAT(first, ElementsAre(c.report));
    manager.cut();
    clock->advance(1min);
    EXPECT_THAT(told(), IsEmpty());
  }
}

TEST_F(ConnectionCheck, ReportsOnceWhateverIsSaid) {
  const std::string acknowledgement = "<Acknowledgement><ConnCheck/></Acknowledgement>";
  const std::pair<std::string, const char*> cases[] = {
      {reply(acknowledgement), "good 9"},
      {"<", "bad 4"},
      {reply(acknowledgement, 2), "bad 6"},
      {reply("<MessageError>SysError</MessageError>"), "bad 7"},
      {reply("<Acknowledgement><Exit/></Acknowledgement>"), "bad 8"},
      {"", "bad 2"},
  };
  for (const auto& [said, report] : cases) {
    const auto check = construct({clock, fake});
    ASSERT_TRUE(ZarCsEmcpConnectionCheckStart(*check, "", "manager.example:1", std::nullopt));
    EXPECT_FALSE(ZarCsEmcpConnectionCheckStart(*check, "", "manager.example:1", std::nullopt));
    const auto stream = fake->made().back();
    stream->succeed();
    EXPECT_THAT(stream->packets,
                ElementsAre(testing::HasSubstr(
                    "<SenderId>endpoint</SenderId><MessageId>1</MessageId><Notification><ConnCheck>")));
    stream->packet(said);
    stream->breakOff();
    clock->advance(1min);
    EXPECT_THAT(told(), ElementsAre(report));
  }
}

TEST_F(ConnectionCheck, HasFiveSecondsForEverythingUnlessItIsStopped) {
  const std::vector checks{construct({clock, fake}), construct({clock, fake}), construct({clock, fake})};
  EXPECT_FALSE(ZarCsEmcpConnectionCheckStart(*checks[0], "", "", std::nullopt));
  for (const auto& check : checks)
    ASSERT_TRUE(ZarCsEmcpConnectionCheckStart(*check, "", "manager.example:1", std::nullopt));
  clock->advance(3s);
  fake->made()[1]->succeed();
  ZarCsEmcpConnectionCheckStop(*checks[2]);
  EXPECT_TRUE(fake->made()[2]->closed);
  clock->advance(1999ms);
  EXPECT_THAT(told(), IsEmpty());
  clock->advance(1ms);
  EXPECT_THAT(told(), ElementsAre("bad 3 connect", "bad 3"));
}

TEST_F(ConnectionCheck, MayBeDroppedFromItsCallbackAndFromOutside) {
  const loopback::EndpointManager manager({});
  const ZarCsNetwork network{ovra5::TimerService::instance(), ZarTcpTransportConstruct(ZarSocketEngineConstruct())};
  for (int round = 0; round < 100; ++round) {
    const bool dropsItself = round % 2;
    std::shared_ptr<ZarCsEmcpConnectionCheck> check;
    std::atomic<bool> isGone = false;
    std::unique_lock starting(lock);
    check = ZarCsEmcpConnectionCheckConstruct("endpoint", network, [&, dropsItself](bool, const Result&) {
      EXPECT_FALSE(isGone);
      if (!dropsItself) return;
      const std::lock_guard started(lock);
      check = nullptr;
      isGone = true;
    });
    ZarCsEmcpConnectionCheckStart(*check, "", manager.address(), std::nullopt);
    starting.unlock();
    if (dropsItself) {
      ASSERT_TRUE(test::waitFor([&] { return isGone.load(); }));
    } else {
      std::this_thread::sleep_for(round * 10us);
      check = nullptr;
      isGone = true;
    }
  }
}
