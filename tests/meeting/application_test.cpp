// What one application hears, from its first call to its last. It is in this process, the others in their own.
#include <fstream>
#include <future>

#include <boost/make_shared.hpp>

#include "base/tls/trust.h"
#include "ktlite/ktclient.h"
#include "tests/kit/blackhole.h"
#include "tests/kit/sockets.h"
#include "tests/kit/xserver.h"
#include "tests/meeting/attendees.h"
#include "tests/src/ktclientimpl/application.h"

// The getaddrinfo below answers for this name itself and passes other names on to the system.
constexpr char kSilentHost[] = "two.test";

/// In place of the C library's, for the whole program.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* host, const char* service, const addrinfo* hints,
                                                          addrinfo** found) {
  // A caller may pass no host, and a string_view made from null is undefined, so the null check
  // comes first.
  if (host && std::string_view(host) == kSilentHost) return test::findSilentHost(service, hints, found);
  return test::systemGetaddrinfo(host, service, hints, found);
}

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;
using test::eventually;
using testing::HasSubstr;

// Ada turns callbacks into lines of text, which the tests then wait for or search. She is both a
// client and a device sink, but hears of devices only after setDeviceEventSink.
struct Ada : test::Participant, IDeviceEventSink {
  void onJoinConferenceFailed(const KtErrorInfo_tag& error) override { hear("not joined: " + error.description); }
  void onCameraListChanged() override { hear("cameras"); }
};

// The constructor creates the client without starting it. Calling startLogic is left to the tests,
// because one of them checks what happens without it.
class OneApplication : public testing::Test, public test::MeetingSetup {
 protected:
  OneApplication() {
    ovra5::tls::trustAlso(MeetingSetup::service.authorityFile());
    setenv("KTLITE_SYNTHETIC_DEVICES", test::kModestDevices, true);
    ovra5::KtClient::initialize(log_.path().c_str(), KT_LOG_DEBUG, "none", 1, 1 << 30, 1, KT_PLATFORM_DEFAULT);
    client = ovra5::KtClient::createInstance();
    client->setClientEventSink(ada);
    // The handler holds its own reference to ada, so it doesn't depend on the fixture's member.
    client->getVideoSubscriber()->connectRendererAddedSignal([ada = ada](const auto& view) {
      ada->hear(view->isContent() ? "share of " + view->getDisplayName() : "view");
    });
  }
  ~OneApplication() override {
    client->stopLogic();
    // Left to itself, the member would be released only after this body, and so after finalize.
    client.reset();
    ovra5::KtClient::finalize();
  }

  bool hears(const std::string& event) {
    return eventually([&] { return ada->heard(event); });
  }
  // The record is cleared first, so a "ready" from an earlier round can't satisfy the wait. The
  // result of joining isn't awaited here. A failed ASSERT_TRUE ends only this method, not the test
  // that called it.
  void approach() {
    ada->clear();
    client->beginSession(service.meetingUrl().c_str(), service.invite("room-1").c_str(), "1.0");
    ASSERT_TRUE(hears("ready"));
    client->joinConference("Ada", {});
  }
  void enter() {
    approach();
    ASSERT_TRUE(hears("joined")) << testing::PrintToString(ada->all());
  }
  // The directory gives its files in no particular order, so the text is good for searching but
  // not for comparing the order of events.
  std::string logText() const {
    std::string text;
    for (const auto& file : std::filesystem::directory_iterator(log_.path())) text += test::readFile(file.path());
    return text;
  }

  const boost::shared_ptr<Ada> ada = boost::make_shared<Ada>();
  boost::shared_ptr<ovra5::KtClient> client;

 private:
  // As a member it exists before the constructor's body passes its path to initialize, and it
  // outlasts the destructor's body with finalize.
  const test::ScratchFolder log_;
};

TEST_F(OneApplication, ReachesASignallingServiceOfWhichOneAddressIsSilent) {
  const auto port = test::portOf(signalling.address());
  // A URL has one port for all addresses of its host, so the silent address needs the same port as
  // the real service.
  const test::BlackHole silent(port);
  service.meetings().with([&](loopback::State& state) {
    state.conferenceAddress = "ws://" + std::string(kSilentHost) + ":" + std::to_string(port) + "/";
  });
  client->startLogic();
  enter();
}

TEST_F(OneApplication, SeesNoShareAgainWhenItLeaves) {
  client->startLogic();
  // This must follow startLogic: an area set earlier is not kept, as
  // IsToldAtOnceWhatItHasForgotten shows.
  client->getVideoSubscriber()->setLayoutArea({0, 0, 640, 360});
  auto& ben = join("Ben");
  ben.tell("share board");
  ben.tell("draw 1");
  for (int i = 0; i < 8; ++i) {
    enter();
    ASSERT_TRUE(hears("share of Ben"));
    // Ada has seen the share by now. Clearing the record here limits the check below to what
    // arrives while leaving, up to "left".
    ada->clear();
    client->leaveConferenceSync();
    ASSERT_TRUE(hears("left"));
    EXPECT_FALSE(ada->heard("share of Ben")) << "round " << i;
  }
}

TEST_F(OneApplication, SeesARunningShareAlsoWhenTheServiceMustConfirmIt) {
  client->startLogic();
  client->getVideoSubscriber()->setLayoutArea({0, 0, 640, 360});
  // A double negative: false turns the check on.
  client->getVideoSubscriber()->setShareStateCheckDisabled(false);
  auto& ben = join("Ben");
  ben.tell("share board");
  ben.tell("draw 1");
  enter();
  EXPECT_TRUE(hears("share of Ben"));
}

TEST_F(OneApplication, HearsTheEndOfItsShareWhateverEndsIt) {
  // Gives the latest sharing event, or an empty string if there was none. It doesn't wait, so the
  // expectations below also require that the event has arrived by the time the client's call
  // returns.
  const auto last = [&] {
    std::string state;
    for (const auto& event : ada->all())
      if (event.starts_with("sharing")) state = event;
    return state;
  };
  const test::XServer display(320, 180);
  for (int i = 0; i < 8; ++i) {
    client->startLogic();
    ASSERT_TRUE(eventually([&] { return !client->getWindowsAndDesktops()->desktops.empty(); }));
    enter();
    if (i % 2 == 0) {
      client->shareSysDesktop(client->getWindowsAndDesktops()->desktops[0].id, false);
      EXPECT_EQ(last(), "sharing 1 false");
    } else {
      client->shareImageData(640, 360);
      client->shareImageData(640, 360);
      EXPECT_EQ(last(), "sharing 2 true");
    }
    // The pause grows from 0 ms in round 0 to 210 ms in round 7, so the stop meets the share at
    // different ages.
    std::this_thread::sleep_for(i * 30ms);
    client->stopLogic();
    EXPECT_EQ(last(), "sharing 0 false") << "round " << i;
    EXPECT_FALSE(ada->heard("error")) << testing::PrintToString(ada->all());
  }
  // The logic is stopped here, so the record must still end with the event from the last round.
  client->shareImageData(640, 360);
  EXPECT_EQ(last(), "sharing 0 false") << "there is nothing that could share";
}

TEST_F(OneApplication, HearsWhatHasEndedItsMeeting) {
  // Both lambdas look things up when called, because every round takes a new seat. They throw if
  // the seat or its router member is missing.
  const auto seat = [this] { return conferencing.seats("room-1").at(0); };
  const auto member = [&] { return conferencing.routerMember(seat()).value(); };
  const std::tuple<const char*, std::function<void()>, const char*> kEnds[] = {
      {"the router removes it", [&] { conferencing.router().remove(member()); }, "left 20006/3/1110500"},
      {"the router takes back the session",
       [&] { conferencing.router().remove(member(), ZarCmcpLeaveReason::SessionTerminated); }, "left 20006/3/1110200"},
      {"the router ends the session", [&] { conferencing.router().terminate(member()); }, "left 20006/3/1110200"},
      {"the portal asks it to leave", [&] { conferencing.portal().remove(seat().endpoint); }, "left 20006/3/1110500"},
  };
  client->startLogic();
  for (const auto& [name, end, ending] : kEnds) {
    SCOPED_TRACE(name);
    enter();
    end();
    EXPECT_TRUE(hears(ending)) << testing::PrintToString(ada->all());
    // The old seat must be gone before the next round, or seat() could pick it instead of the new
    // one.
    EXPECT_TRUE(eventually([&] { return conferencing.seats("room-1").empty(); }));
  }
}

TEST_F(OneApplication, IsToldAtOnceWhatItHasForgotten) {
  // startLogic is left out on purpose: the session still becomes ready, but joining must be
  // refused.
  approach();
  const auto begin = steady_clock::now();
  EXPECT_TRUE(hears("not joined: The logic isn't started"));
  EXPECT_LT(steady_clock::now() - begin, 20s);

  // Here the area is set before startLogic, and the log must then complain that none has been set.
  client->getVideoSubscriber()->setLayoutArea({0, 0, 640, 360});
  client->startLogic();
  enter();
  const auto complaint = HasSubstr("No layout area has been set");
  EXPECT_TRUE(eventually([&] { return testing::Value(logText(), complaint); }));
}

TEST_F(OneApplication, LeavesInTimeAlthoughAHandlerHangsAndTheServiceIsSilent) {
  // If an assertion returns early, destroying the promise also makes the future ready, so the
  // handler doesn't hang on into the fixture's destructor.
  std::promise<void> end;
  ada->reactWith([until = end.get_future().share()](const std::string& event) {
    if (event == "cameras") until.wait();
  });
  client->setDeviceEventSink(ada);
  client->startLogic();
  ASSERT_TRUE(hears("cameras"));
  enter();
  signalling.stall(true);
  const auto begin = steady_clock::now();
  client->leaveConferenceSync();
  EXPECT_LT(steady_clock::now() - begin, 10s);
  // The time is already measured. Only now may the service answer and the handler return, and
  // "left" may arrive as late as this.
  signalling.stall(false);
  end.set_value();
  EXPECT_TRUE(hears("left"));
}

/// The settings lie beside the program, so this one has a folder of its own.
TEST_F(OneApplication, IsNeverLimitedWhenTheSettingsSaySo) {
  const test::ScratchFolder folder;
  std::filesystem::copy_file(ATTENDEE_PROGRAM, folder / "attendee");
  // A load in percent reaches neither 101 nor -1, so neither threshold is crossed. The temporary
  // stream closes at the end of the statement, before the program starts.
  std::ofstream(folder / "libdovan-conference-limitter.json") << R"({
    "limitterOptions": [{"maxSendBitRateKbps": 9000, "maxReceiveBitRateKbps": 9000, "maxLocalCameraFrameRate": 30}],
    "systemCpuUsage": {"averageWindowSize": 1,
      "higherThreshold": {"value": 101, "interval": {"trigger": 0, "update": 0}},
      "lowerThreshold": {"value": -1, "interval": {"trigger": 0, "update": 0}}}})";
  const test::ScratchFolder log;
  // ATTENDEE_SEES_LOAD keeps the program out of a mount namespace of its own, where it couldn't
  // find its own path and thus the settings beside it.
  test::Process attendee({folder / "attendee", log.path()}, {"KTLITE_SYNTHETIC_DEVICES=1", "ATTENDEE_SEES_LOAD=1"});
  // The attendee knows no such command, so this changes nothing, but the answer shows that it has
  // started.
  attendee.write("look\n");
  EXPECT_TRUE(attendee.readLine(test::kPatience));
  // The end of input ends the attendee's loop. Waiting for its exit before reading makes sure the
  // log is complete.
  attendee.closeInput();
  EXPECT_EQ(attendee.wait(test::kPatience), 0);
  std::string text;
  for (const auto& file : std::filesystem::directory_iterator(log.path())) text += test::readFile(file.path());
  EXPECT_TRUE(testing::Value(text, HasSubstr("Higher Threshold Value : 101")));
}

}  // namespace
