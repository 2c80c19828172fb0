// A process may end at any time, without the order that the interface asks for. Each case is a process of its own; the
// meeting service stays in this one and keeps its client busy to the last.
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <thread>

#include "tests/simulation/extras/extras.h"
#include "tests/src/ktclientimpl/fixture.h"

namespace {

using ovra5::KtClient;
using std::chrono::milliseconds;

boost::shared_ptr<KtClient> globalClient;
/// As the member of a static object that makes its client itself.
boost::shared_ptr<KtClient>& ownClient() {
  static auto client = KtClient::createInstance();
  return client;
}
bool isVisitor = false;

/// Keeps the process alive for a moment after the library's statics are destroyed, so that threads that still use them
/// would crash.
__attribute__((destructor)) void linger() {
  if (isVisitor) std::this_thread::sleep_for(milliseconds(300));
}

/// Tells the processes that it starts how to get into its meeting, where something happens all the time.
struct Host {
  Host() {
    service.meetings().with([&](loopback::State& state) { state.conferenceAddress = signalling.secureAddress(); });
    setenv("VISIT_URL", service.meetingUrl().c_str(), 1);
    setenv("VISIT_AUTHORITY", service.authorityFile().c_str(), 1);
    setenv("VISIT_INVITATION", service.invite("room-1").c_str(), 1);
    extras.join("ada", "Ada");
    ada = std::jthread([this](const std::stop_token& end) {
      for (int step = 0; !end.stop_requested(); ++step) {
        extras.write("ada", "hello");
        extras.setCamera("ada", step % 10 < 7);
        std::this_thread::sleep_for(milliseconds(10));
      }
    });
  }
  ~Host() { unsetenv("VISIT_URL"); }

  bool hasSeenOff() const {
    return std::ranges::any_of(signalling.received(),
                               [](const auto& text) { return text.find("RemoveFromConference") != text.npos; });
  }

  loopback::Service service;
  loopback::Signalling signalling{service.meetings(), service.tls()};
  simulation::Extras extras{service.meetings(), signalling, "room-1"};
  std::jthread ada;
};

using End = void (*)(boost::shared_ptr<KtClient>& client, test::Application& application);

[[noreturn]] void visit(End end) {
  isVisitor = true;
  ovra5::tls::trustAlso(std::getenv("VISIT_AUTHORITY"));
  KtClient::initialize(nullptr, KT_LOG_INFO, "none", 1, 1 << 20, 1, KT_PLATFORM_DEFAULT);
  auto client = std::exchange(ownClient(), nullptr);
  const auto application = boost::make_shared<test::Application>();
  client->setClientEventSink(application);
  client->startLogic();
  client->getVideoSubscriber()->setLayoutArea({0, 0, 320, 180});
  client->getVideoSubscriber()->connectRendererAddedSignal([=](const auto&) { application->hear("view"); });
  client->startStatisticsInfo(10);
  client->beginSession(std::getenv("VISIT_URL"), std::getenv("VISIT_INVITATION"), "1.0");
  if (!application->waitFor("ready")) std::_Exit(1);
  client->joinConference("Bob", {});
  if (!application->waitFor("view")) std::_Exit(1);
  for (int i = 0; i < 5; ++i) client->getCountryCodesListRequest("en");
  end(client, *application);
  std::exit(0);
}

struct Case {
  const char* name;
  End end;
  bool takesLeave = false;  ///< the service hears of it
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

const Case kCases[] = {
    {"InAMeeting", [](auto&, auto&) {}},
    {"WithTheClientInAStaticObject", [](auto& client, auto&) { globalClient = std::move(client); }},
    {"WithTheClientInTheObjectThatMadeIt", [](auto& client, auto&) { ownClient() = std::move(client); }, true},
    {"AfterAForkedChildThatFoundNoProgram",
     [](auto& client, auto&) {
       ownClient() = std::move(client);
       const pid_t child = fork();
       if (child == 0) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
         _exit(0);  // the sanitizer may wait for ever for a lock that a thread of the parent held
#endif
         alarm(20);
         std::exit(0);
       }
       int status = 0;
       if (waitpid(child, &status, 0) != child || status != 0) std::_Exit(1);
     },
     true},
    {"FinalizedBeforeTheClientIsReleased",
     [](auto& client, auto&) {
       KtClient::finalize();
       client->sendMessage("still here");
       client.reset();
     }},
    {"FromAHandler",
     [](auto& client, auto& application) {
       application.reactWith([](const std::string& event) {
         if (event.starts_with("left")) std::exit(0);
       });
       client->leaveConferenceAsync();
       std::this_thread::sleep_for(std::chrono::seconds(60));
       std::_Exit(1);
     }},
};

using ProcessEndTest = testing::TestWithParam<Case>;

TEST_P(ProcessEndTest, NothingCrashes) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the other process runs this test again, from its beginning
  const auto host = std::getenv("VISIT_URL") ? nullptr : std::make_unique<Host>();
  EXPECT_EXIT(visit(GetParam().end), testing::ExitedWithCode(0), "");
  EXPECT_TRUE(host->hasSeenOff() || !GetParam().takesLeave);
}
INSTANTIATE_TEST_SUITE_P(All, ProcessEndTest, testing::ValuesIn(kCases), testing::PrintToStringParamName());

}  // namespace
