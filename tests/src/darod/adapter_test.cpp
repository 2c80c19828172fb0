/*
 * Checks that the adapter can be started, stopped and destroyed at awkward moments without leaving
 * a connector or listener in the stack or calling back afterwards. The fixture supplies `adapter`,
 * the simulated `conference` and the subscription `lifetime`; the tests steer the stack through
 * `conference`, making operations refuse or block by name and counting their calls. Work goes on
 * in other threads, so most outcomes are awaited with `waitFor` instead of being checked at once.
 * The last test combines these situations under load.
 */
#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "tests/kit/files.h"
#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class LifecycleTest : public AdapterTest {};

// A second start must fail without adding a connector, and a second stop must do nothing. What was
// watched outlives both the stop and a start that failed.
TEST_F(LifecycleTest, StartsOnceAndAgain) {
  EXPECT_TRUE(adapter->start(16));
  EXPECT_FALSE(adapter->start(16));
  EXPECT_EQ(conference.connectors(), 1);
  adapter->changeLocalCameraFrameResolution(64, 36);
  adapter->watchLocalCamera();
  adapter->stop();
  adapter->stop();
  // The connector may go a little after `stop` has returned, hence the wait.
  EXPECT_TRUE(test::waitFor([&] { return conference.connectors() == 0; }));
  // Makes the next start fail inside the stack. The start after it has to succeed, so a failed one
  // must not leave the adapter marked as started.
  conference.refuse("VirezIzidiziraConstruct");
  EXPECT_FALSE(adapter->start(16));
  // The camera is still watched, as before the stop.
  adapter->rxLocalCameraFrame().subscribe(lifetime, [this](const auto&) { events.note("frame"); });
  EXPECT_TRUE(startWithDevices());
  EXPECT_TRUE(events.gets("frame"));
}

TEST_F(LifecycleTest, StackLogIsReadableByThisUserAloneAndGoesWithTheStack) {
  const test::ScratchFolder folder;
  // Set before the start, which is when the log file is created. The variable belongs to the whole
  // process, so it is removed again at the end of the test.
  setenv("TMPDIR", folder.path().c_str(), 1);
  EXPECT_TRUE(adapter->start(16));
  // Relies on the log being the one entry in the scratch folder.
  const auto file = std::filesystem::directory_iterator(folder.path())->path();
  using std::filesystem::perms;
  // Compares all permission bits, so a right for the group or others fails the test too.
  EXPECT_EQ(std::filesystem::status(file).permissions(), perms::owner_read | perms::owner_write);
  std::ofstream(file) << "a line";
  adapter->stop();
  EXPECT_TRUE(test::waitFor([&] { return !std::filesystem::exists(file); }));
  const test::LogCapture log;
  // Names a folder that nothing has created, so no log file can be made there. The adapter must
  // start all the same and only write a line about it.
  setenv("TMPDIR", (folder / "gone").c_str(), 1);
  RxDeridUzuviz other(rxcpp::observe_on_event_loop());
  EXPECT_TRUE(other.start(16));
  EXPECT_TRUE(waitForLine(log, "RxDeridUzuviz::start() : cannot get a tmp file path"));
  unsetenv("TMPDIR");
}

// The application stops the adapter from within whatever it is told.
TEST_F(LifecycleTest, StopsDuringAnyCallback) {
  using Adapter = RxDeridUzuviz;
  struct Case {
    const char* name;
    // Subscribes to the streams a case needs and arranges for the given function to be called from
    // within the callback under test.
    std::function<void(Adapter&, std::function<void()>)> listen;
  };
  // Turns a pointer to a stream method into a listener that stops on whatever item arrives.
  // `stream` is captured by value because the listener runs long after this call has returned.
  const auto to = [this](auto stream) {
    return [this, stream](Adapter& a, std::function<void()> stop) {
      (a.*stream)().subscribe(lifetime, [stop](const auto&) { stop(); });
    };
  };
  const std::vector<Case> cases = {
      {"camera added", to(&Adapter::rxLocalCameraAdded)},
      {"microphone added", to(&Adapter::rxLocalMicrophoneAdded)},
      {"participant joined", to(&Adapter::rxRemoteParticipantJoined)},
      {"remote camera added", to(&Adapter::rxRemoteCameraAdded)},
      {"connected", to(&Adapter::rxConnected)},
      {"energy", to(&Adapter::rxLocalMicrophoneAudioEnergy)},
      {"local frame", to(&Adapter::rxLocalCameraFrame)},
      {"participant left",
       [this](Adapter& a, std::function<void()> stop) {
         // Somebody can only be seen to leave after a connection, so this first waits to be
         // connected and then disconnects.
         a.rxConnected().subscribe(lifetime, [&a](const auto&) { a.conferenceDisconnect(); });
         a.rxRemoteParticipantLeft().subscribe(lifetime, [stop](const auto&) { stop(); });
       }},
      {"disconnected",
       [this](Adapter& a, std::function<void()> stop) {
         a.rxConnected().subscribe(lifetime, [&a](const auto&) { a.conferenceDisconnect(); });
         a.rxDisconnected().subscribe(lifetime, [stop](const auto&) { stop(); });
       }},
      {"asynchronous error", to(&Adapter::rxAsyncError)},
      {"remote frame",
       [this](Adapter& a, std::function<void()> stop) {
         // The remote camera is subscribed to and watched from within the connected callback, when
         // \"ada\" is there to be watched. The stop then comes from the first frame.
         a.rxConnected().subscribe(lifetime, [&a, stop, this](const auto&) {
           a.rxRemoteCameraFrame("ada").subscribe(lifetime, [stop](const auto&) { stop(); });
           a.changeRemoteCameraFrameResolution("ada", 64, 36);
           a.watchRemoteCamera("ada");
         });
       }},
      {"end of the frames",
       [this](Adapter& a, std::function<void()> stop) {
         // The first function unwatches the camera at the first frame, which completes the stream;
         // `stop` is passed as the completion handler and so runs at that point.
         a.rxLocalCameraFrame().subscribe(
             lifetime, [&a](const auto&) { a.unwatchLocalCamera(); }, stop);
       }},
  };
  conference.join("ada", "Ada");
  conference.setCamera("ada", true);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // A subscription that has been unsubscribed can't be used again: what is added to it is ended
    // at once. So each case needs a new one before it listens.
    lifetime = rxcpp::composite_subscription();
    adapter = boost::make_shared<Adapter>(rxcpp::observe_on_event_loop());
    std::atomic<bool> isStopped{false}, isLate{false};
    c.listen(*adapter, [&] {
      // `isStopped` is set only after `stop` has returned. A callback that arrives while the stop
      // is in progress is therefore allowed, and one that begins later is noted as late.
      if (isStopped) isLate = true;
      adapter->stop();
      isStopped = true;
    });
    EXPECT_TRUE(adapter->start(16));
    // One sequence serves all the cases. The callback may stop the adapter from another thread at
    // some point in it, so these calls must also cope with an adapter that is already stopped.
    adapter->changeIsLocalMicrophoneMuted(false);
    adapter->changeIsLocalMicrophoneAudioEnergyEnabled(true);
    adapter->changeLocalCameraFrameResolution(64, 36);
    adapter->watchLocalCamera();
    adapter->selectLocalCamera("nobody's");
    adapter->conferenceConnect(room());
    EXPECT_TRUE(test::waitFor([&] { return isStopped.load(); }));
    EXPECT_TRUE(test::waitFor([&] { return conference.connectors() == 0; }));
    EXPECT_FALSE(isLate);
    // The listeners refer to the flags of this round, so they have to go before the flags do.
    lifetime.unsubscribe();
  }
}

// `stop` has two duties here: to return only when a running callback has finished, and to let none
// begin afterwards.
TEST_F(LifecycleTest, WaitsForCallbacksAndIsFollowedByNone) {
  noteConnection();
  ASSERT_TRUE(startWithDevices());
  std::atomic<bool> isInside{false}, isOver{false}, isLate{false};
  adapter->rxLocalCameraFrame().subscribe(lifetime, [&](const auto&) {
    if (isOver) isLate = true;
    isInside = true;
    // Keeps the callback busy long enough for `stop` to be called in the middle of it.
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    isInside = false;
  });
  adapter->changeLocalCameraFrameResolution(64, 36);
  adapter->watchLocalCamera();
  ASSERT_TRUE(test::waitFor([&] { return isInside.load(); }));
  adapter->stop();
  isOver = true;
  EXPECT_FALSE(isInside);
  // Equal counts mean that each registration of the listener was undone by the time `stop`
  // returned.
  EXPECT_EQ(conference.count("VirezIzidiziraUnregisterLocalCameraFrameListener"),
            conference.count("VirezIzidiziraRegisterLocalCameraFrameListener"));
  // Longer than the 30 ms a callback takes, so that a stray one has time to show itself.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_FALSE(isLate);
}

// `stop` gives up on workers that are blocked in the stack. They return when the adapter has been destroyed.
TEST_F(LifecycleTest, LeavesNoListenerBehindInAStackThatWasBusy) {
  const std::string registerMonitor = "VirezIzidiziraRegisterLocalMonitorFrameListener",
                    unregisterCamera = "VirezIzidiziraUnregisterLocalCameraFrameListener",
                    constrainCamera = "DarodLocalCameraSetMaxConstraint";
  ASSERT_TRUE(startWithDevices());
  adapter->changeLocalCameraFrameResolution(64, 36);
  adapter->changeLocalMonitorFrameResolution(64, 36);
  adapter->watchLocalCamera();
  // The registration has to be complete before operations are held; it is the single one counted
  // at the end.
  ASSERT_TRUE(waitForCall("VirezIzidiziraRegisterLocalCameraFrameListener"));
  // Repeated until it succeeds, as the monitor may not be known yet just after the start.
  ASSERT_TRUE(test::waitFor([&] { return adapter->selectLocalMonitor("monitor-1"); }));

  for (const auto& operation : {registerMonitor, unregisterCamera, constrainCamera}) conference.hold(operation);
  // Each of these three calls drives a worker into one of the held operations. The new frame rate
  // does so because the camera's listener is unregistered in order to be registered anew.
  adapter->watchLocalMonitor();
  adapter->changeLocalCameraFrameRate(15);
  adapter->changeLocalCameraVideoQuality(640, 360, 15);
  for (const auto& operation : {registerMonitor, unregisterCamera, constrainCamera}) {
    ASSERT_TRUE(waitForHold(operation));
  }
  // All three workers are blocked now, and they are released only by the next line of this same
  // thread. If the destructor insisted on waiting for them, the test would hang here.
  adapter.reset();
  for (const auto& operation : {registerMonitor, unregisterCamera, constrainCamera}) conference.release(operation);

  EXPECT_TRUE(test::waitFor([&] { return conference.connectors() == 0; }));
  // The monitor's registration completes after the adapter is gone, so the late worker has to undo
  // it itself. The camera's worker comes back from unregistering and must not go on to register
  // again, so that count stays at 1.
  EXPECT_EQ(conference.count("VirezIzidiziraUnregisterLocalMonitorFrameListener"), 1);
  EXPECT_EQ(conference.count("VirezIzidiziraRegisterLocalCameraFrameListener"), 1);
}

// Devices, people and connections come and go while several threads use, stop and start the adapter.
TEST_F(LifecycleTest, SurvivesEverythingAtOnce) {
  std::atomic<bool> isOver{false};
  std::atomic<int> frames{0};
  std::vector<std::future<void>> threads;
  const auto repeat = [&](auto action) {
    // `std::launch::async` is needed: a deferred task would not run until `get`, when `isOver` is
    // already set, and would do nothing. `action` is copied, since the parameter is gone while the
    // thread still runs.
    threads.push_back(std::async(std::launch::async, [&, action] {
      for (int i = 0; !isOver; ++i) action(i);
    }));
  };
  conference.join("ada", "Ada");
  repeat([&](int i) {
    // Plugged in before the unplugging below, so one camera is left at each moment: round 0
    // removes camera-1 and keeps camera-2, round 1 does the reverse.
    conference.plugIn(Kind::Camera, "camera-2", "second");
    conference.setCamera("ada", i % 2 == 0);
    conference.unplug(Kind::Camera, i % 3 == 0 ? "camera-1" : "camera-2");
    conference.leave("bob");
    conference.plugIn(Kind::Camera, "camera-1", "first");
    conference.join("bob", "Bob");
    conference.setShare("bob", true);
    if (i % 16 == 0) conference.dropConnection(VirezIzidiziraDisconnectReason::ConnectionLost);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });
  repeat([&](int i) {
    // The monitor is the one thing that stays.
    adapter->selectLocalMonitor("monitor-1");
    adapter->changeLocalMonitorFrameResolution(16, 16);
    adapter->watchLocalMonitor();
    adapter->selectLocalCamera(i % 2 ? "camera-1" : "camera-2");
    // Runs through 100 to 104, so the rate differs from round to round and each call is a real
    // change.
    adapter->changeLocalCameraFrameRate(static_cast<std::uint32_t>(i % 5 + 100));
    adapter->changeLocalCameraFrameResolution(16, 16);
    adapter->watchLocalCamera();
    if (i % 4 == 0) adapter->unwatchLocalCamera();
    for (const char* key : {"ada", "bob"}) {
      adapter->changeRemoteCameraFrameResolution(key, 16, 16);
      adapter->changeRemoteWindowShareFrameResolution(key, 16, 16);
      adapter->watchRemoteCamera(key);
      if (i % 4 == 0) adapter->unwatchRemoteCamera(key);
      adapter->watchRemoteWindowShare(key);
    }
    KtDarodStatisticsInfo statistics;
    adapter->readStatisticsInformation(statistics);
    // Pauses of 0 to 7 ms here and 0 to 11 ms in the next thread keep the threads from falling
    // into step.
    std::this_thread::sleep_for(std::chrono::milliseconds(i % 8));
  });
  repeat([&](int i) {
    // A subscription for this round alone, so subscribers come and go while frames are being
    // delivered.
    const rxcpp::composite_subscription watching;
    adapter->rxLocalMonitorFrame().subscribe(watching, [&](const auto&) { ++frames; });
    adapter->rxLocalCameraFrame().subscribe(watching, [&](const auto&) { ++frames; });
    adapter->rxRemoteCameraFrame("ada").subscribe(watching, [&](const auto&) { ++frames; });
    adapter->rxRemoteWindowShareFrame("bob").subscribe(watching, [&](const auto&) { ++frames; });
    adapter->conferenceConnect(room());
    if (i % 3 == 0) adapter->conferenceDisconnect();
    std::this_thread::sleep_for(std::chrono::milliseconds(i % 12));
    watching.unsubscribe();
  });
  constexpr int kRuns = 40;
  for (int i = 0; i < kRuns; ++i) {
    EXPECT_TRUE(adapter->start(16));
    std::this_thread::sleep_for(std::chrono::milliseconds(15));
    // A run of 15 ms may be too short for a frame. Only the last one waits for the count, which
    // covers all runs, and it does so while the adapter is still started.
    if (i == kRuns - 1) {
      EXPECT_TRUE(test::waitFor([&] { return frames > 0; }));
    }
    adapter->stop();
  }
  // Must come before `get`, which would otherwise wait for ever. Until then the threads keep
  // calling a stopped adapter, and as the last check shows, neither watching nor connecting may
  // bring a connector back.
  isOver = true;
  // `get` also rethrows an exception that ended a thread, so it fails the test instead of going
  // unnoticed.
  for (auto& thread : threads) thread.get();
  EXPECT_TRUE(test::waitFor([&] { return conference.connectors() == 0; }));
}

}  // namespace
}  // namespace ovra5::core::conference
