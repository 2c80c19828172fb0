#include <atomic>

#include "tests/simulation/videoframe.h"
#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class FramesTest : public AdapterTest {
 protected:
  /// Counts frames as "<name>", and their end as "<name> ended".
  template <class Frames>
  void noteFrames(const std::string& name, const Frames& frames) {
    frames.subscribe(
        lifetime, [this, name](const auto&) { events.note(name); }, [this, name] { events.note(name + " ended"); });
  }

  /// Who has a camera.
  void meetAda() {
    note("camera", adapter->rxRemoteCameraAdded());
    ASSERT_TRUE(adapter->start(16));
    conference.join("ada", "Ada");
    conference.setCamera("ada", true);
    ASSERT_TRUE(joinMeeting());
    ASSERT_TRUE(events.gets("camera ada/camera"));
  }

  const std::string listen = "VirezIzidiziraRegisterLocalCameraFrameListener ";
  const std::string unlisten = "VirezIzidiziraUnregisterLocalCameraFrameListener ";
};

TEST_F(FramesTest, ListensOnlyWhileSomebodyLooks) {
  conference.plugIn(Kind::Camera, "camera-2", "second");
  noteErrors();
  adapter->watchLocalCamera();  // not running: nobody remembers
  ASSERT_TRUE(startWithDevices());
  adapter->changeLocalCameraFrameResolution(64, 36);
  adapter->changeLocalCameraFrameRate(30);

  // Each step: what is done, and the calls that follow from it.
  struct Case {
    const char* name;
    std::function<void()> act;
    std::vector<std::string> calls;
  };
  const std::vector<Case> cases = {
      {"watch", [&] { adapter->watchLocalCamera(); }, {listen + "camera-1 64x36 33333000"}},
      {"the same rate", [&] { adapter->changeLocalCameraFrameRate(30); }, {}},
      {"another rate",
       [&] { adapter->changeLocalCameraFrameRate(7); },
       {unlisten + "camera-1", listen + "camera-1 64x36 142857000"}},
      {"no rate",
       [&] { adapter->changeLocalCameraFrameRate(0); },
       {unlisten + "camera-1", listen + "camera-1 64x36 0"}},
      {"another camera",
       [&] { adapter->selectLocalCamera("camera-2"); },
       {unlisten + "camera-1", listen + "camera-2 64x36 0"}},
      {"another quality",
       [&] { adapter->changeLocalCameraVideoQuality(640, 360, 15); },
       {unlisten + "camera-2", listen + "camera-2 64x36 0"}},
      {"unwatch", [&] { adapter->unwatchLocalCamera(); }, {unlisten + "camera-2"}},
      {"another size", [&] { adapter->changeLocalCameraFrameResolution(32, 18); }, {}},
      {"refused",
       [&] {
         conference.refuse("VirezIzidiziraRegisterLocalCameraFrameListener");
         adapter->watchLocalCamera();
       },
       {listen + "camera-2 32x18 0"}},
      {"tried again", [&] { adapter->changeLocalCameraFrameRate(30); }, {listen + "camera-2 32x18 33333000"}},
      {"not to be ended",
       [&] {
         conference.refuse("VirezIzidiziraUnregisterLocalCameraFrameListener");
         adapter->changeLocalCameraFrameRate(15);
       },
       {unlisten + "camera-2", listen + "camera-2 32x18 66666000"}},
      {"nothing selected, and not to be ended either",
       [&] {
         conference.refuse("VirezIzidiziraUnregisterLocalCameraFrameListener");
         adapter->unselectLocalCamera();
       },
       {unlisten + "camera-2"}},
  };
  const auto listenerCalls = [&] {
    auto calls = conference.calls();
    std::erase_if(calls,
                  [&](const std::string& call) { return !call.starts_with(listen) && !call.starts_with(unlisten); });
    return calls;
  };
  std::vector<std::string> expected;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    c.act();
    expected.insert(expected.end(), c.calls.begin(), c.calls.end());
    EXPECT_TRUE(test::waitFor([&] { return listenerCalls().size() >= expected.size(); }));
    EXPECT_TRUE(settle());
    ASSERT_EQ(listenerCalls(), expected);
  }
  EXPECT_TRUE(events.gets("error 12"));
  EXPECT_TRUE(events.gets("error 13", 2));
}

TEST_F(FramesTest, EveryKindDeliversAndNamesItsOwnFailures) {
  noteConnection();
  noteErrors();
  conference.join("ada", "Ada");
  conference.setCamera("ada", true);
  conference.setShare("ada", true);
  ASSERT_TRUE(startWithDevices());
  ASSERT_TRUE(joinMeeting());
  ASSERT_TRUE(adapter->selectLocalMonitor("monitor-1"));
  ASSERT_TRUE(adapter->selectLocalWindowShare("1001"));
  note("window", adapter->rxLocalWindowShareSelected());
  ASSERT_TRUE(events.gets("window 1001") && settle());

  struct Case {
    std::string type, noun;
    int startFailed, stopFailed;
    std::function<void()> noteFrames, watch, unwatch, resize;
  };
  // `key` is the participant's for a remote kind.
  const auto row = [&](const std::string& type, const std::string& noun, int startFailed, int stopFailed, auto frames,
                       auto watch, auto unwatch, auto resize, auto... key) {
    RxDeridUzuviz* const a = adapter.get();
    return Case{type,
                noun,
                startFailed,
                stopFailed,
                [=, this] { noteFrames(type, (a->*frames)(key...)); },
                [=] { (a->*watch)(key...); },
                [=] { (a->*unwatch)(key...); },
                [=] { (a->*resize)(key..., 64, 36); }};
  };
  using A = RxDeridUzuviz;
  const Case cases[] = {
      row("LocalCamera", "local camera", 12, 13, &A::rxLocalCameraFrame, &A::watchLocalCamera, &A::unwatchLocalCamera,
          &A::changeLocalCameraFrameResolution),
      row("LocalMonitor", "local monitor", 14, 15, &A::rxLocalMonitorFrame, &A::watchLocalMonitor,
          &A::unwatchLocalMonitor, &A::changeLocalMonitorFrameResolution),
      row("LocalWindowShare", "local window share", 16, 17, &A::rxLocalWindowShareFrame, &A::watchLocalWindowShare,
          &A::unwatchLocalWindowShare, &A::changeLocalWindowShareFrameResolution),
      row("RemoteCamera", "remote camera", 18, 19, &A::rxRemoteCameraFrame, &A::watchRemoteCamera,
          &A::unwatchRemoteCamera, &A::changeRemoteCameraFrameResolution, "ada"),
      row("RemoteWindowShare", "remote window share", 20, 21, &A::rxRemoteWindowShareFrame, &A::watchRemoteWindowShare,
          &A::unwatchRemoteWindowShare, &A::changeRemoteWindowShareFrameResolution, "ada"),
  };
  const test::LogCapture log;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.type);
    c.noteFrames();
    conference.refuse("VirezIzidiziraRegister" + c.type + "FrameListener");
    c.watch();
    EXPECT_TRUE(events.gets("error " + std::to_string(c.startFailed)));
    EXPECT_TRUE(waitForLine(log, "Failed to register " + c.noun + " frame listener"));
    c.resize();  // any change tries again
    EXPECT_TRUE(events.gets(c.type));
    conference.refuse("VirezIzidiziraUnregister" + c.type + "FrameListener");
    c.unwatch();
    EXPECT_TRUE(events.gets(c.type + " ended"));
    EXPECT_TRUE(events.gets("error " + std::to_string(c.stopFailed)));
    EXPECT_TRUE(waitForLine(log, "Failed to unregister " + c.noun + " frame listener"));
  }
}

TEST_F(FramesTest, StreamsEndWithTheListenerAndNotWithItsParameters) {
  ASSERT_TRUE(startWithDevices());
  adapter->changeLocalCameraFrameResolution(64, 36);
  adapter->changeLocalCameraFrameRate(100);
  noteFrames("first", adapter->rxLocalCameraFrame());
  // When the stack refuses the frame listener, subscribers wait on, and the next change registers it again.
  conference.refuse("VirezIzidiziraRegisterLocalCameraFrameListener");
  adapter->watchLocalCamera();
  EXPECT_TRUE(waitForCall(listen));
  adapter->changeLocalCameraFrameRate(99);
  EXPECT_TRUE(events.gets("first"));
  adapter->changeLocalCameraFrameRate(50);
  EXPECT_TRUE(waitForCall(listen + "camera-1 64x36 20000000"));
  EXPECT_TRUE(events.gets("first", events.count("first") + 2));
  EXPECT_EQ(events.count("first ended"), 0);
  adapter->unwatchLocalCamera();
  EXPECT_TRUE(events.gets("first ended"));

  const long ofFirst = events.count("first");
  noteFrames("second", adapter->rxLocalCameraFrame());
  adapter->watchLocalCamera();
  EXPECT_TRUE(events.gets("second", 3));
  EXPECT_EQ(events.count("first"), ofFirst);
  conference.unplug(Kind::Camera, "camera-1");
  EXPECT_TRUE(events.gets("second ended"));
}

TEST_F(FramesTest, PixelsAreNeverCopied) {
  noteConnection();
  ASSERT_TRUE(startWithDevices());
  conference.join("ada", "Ada");
  conference.setCamera("ada", true);
  conference.setShare("ada", true);
  // Watched before the meeting is joined, as soon as the participant is known.
  std::atomic<int> isRight{0}, isWrong{0};
  const auto check = [&](const TemporaryLocalVideoFrame& frame, VideoFrameFormat format, const char* name) {
    const auto colour = simulation::colourOf(name);
    bool isFine =
        frame.format == format && frame.width == 64 && frame.height == 36 && conference.ownsPixel(frame.plane0);
    if (format == VideoFrameFormat::BGRA) {
      const auto* const corner = frame.plane0 + 35 * frame.pitch0;
      isFine = isFine && frame.pitch0 == 256 && std::equal(colour.begin(), colour.end(), corner);
    } else {
      isFine = isFine && conference.ownsPixel(frame.plane1) &&
               conference.ownsPixel(frame.plane2 + 17 * frame.pitch2 + 31) && frame.plane1 == frame.plane0 + 64 * 36 &&
               frame.plane2 == frame.plane1 + 32 * 18;
    }
    ++(isFine ? isRight : isWrong);
  };
  adapter->rxRemoteParticipantJoined().subscribe(lifetime, [&](const boost::shared_ptr<Participant>& ada) {
    adapter->rxRemoteCameraFrame("ada").subscribe(lifetime, [&, ada](const TemporaryRemoteVideoFrame& frame) {
      check(frame, VideoFrameFormat::I420, "ada");
      if (frame.participant != ada) ++isWrong;
    });
    adapter->rxRemoteWindowShareFrame("ada").subscribe(
        lifetime, [&](const TemporaryRemoteVideoFrame& frame) { check(frame, VideoFrameFormat::BGRA, "ada"); });
    EXPECT_TRUE(adapter->changeRemoteCameraFrameResolution("ada", 64, 36));
    EXPECT_TRUE(adapter->changeRemoteWindowShareFrameResolution("ada", 64, 36));
    EXPECT_TRUE(adapter->changeRemoteCameraFrameRate("ada", 100));
    adapter->watchRemoteCamera("ada");
    adapter->watchRemoteWindowShare("ada");
  });
  ASSERT_TRUE(joinMeeting());
  EXPECT_TRUE(test::waitFor([&] { return isRight > 10; }));
  adapter->stop();  // the handlers use what lives in this test
  EXPECT_EQ(isWrong, 0);
}

TEST_F(FramesTest, NobodyIsWatchedAfterLeaving) {
  noteConnection();
  noteErrors();
  note("joined", adapter->rxRemoteParticipantJoined());
  note("camera", adapter->rxRemoteCameraAdded());
  ASSERT_TRUE(adapter->start(16));
  conference.join("ada", "Ada");
  conference.join("bob", "Bob");
  conference.setCamera("ada", true);
  ASSERT_TRUE(joinMeeting());
  for (const char* key : {"ada", "bob"}) {
    EXPECT_TRUE(adapter->changeRemoteCameraFrameResolution(key, 64, 36));
    noteFrames(key, adapter->rxRemoteCameraFrame(key));
    adapter->watchRemoteCamera(key);
  }
  EXPECT_TRUE(events.gets("ada"));
  conference.setCamera("bob", true);  // frames begin when the camera appears
  EXPECT_TRUE(events.gets("bob"));
  EXPECT_TRUE(adapter->changeRemoteCameraFrameRate("stranger", 30));
  noteFrames("stranger", adapter->rxRemoteCameraFrame("stranger"));

  conference.leave("ada");
  EXPECT_TRUE(events.gets("ada ended"));
  EXPECT_TRUE(waitForCall("VirezIzidiziraUnregisterRemoteCameraFrameListener ada/camera"));
  adapter->conferenceDisconnect();
  EXPECT_TRUE(events.gets("bob ended"));
  EXPECT_TRUE(events.gets("disconnected 0"));
  EXPECT_THAT(events.lines(), testing::Each(testing::Not(testing::StartsWith("error"))));
}

// Without a listener the sender is asked to stop, and its picture stands still until the next intra frame.
TEST_F(FramesTest, ARemoteCameraGoesOnWhileItsTileChangesItsSize) {
  const std::string unregister = "VirezIzidiziraUnregisterRemoteCameraFrameListener";
  noteConnection();
  ASSERT_NO_FATAL_FAILURE(meetAda());
  noteFrames("ada", adapter->rxRemoteCameraFrame("ada"));
  adapter->watchRemoteCamera("ada");
  for (const std::uint32_t width : {64, 128, 256}) {
    adapter->changeRemoteCameraFrameResolution("ada", width, 36);
    EXPECT_TRUE(waitForCall("VirezIzidiziraRegisterRemoteCameraFrameListener ada/camera " + std::to_string(width)));
    EXPECT_TRUE(events.gets("ada", events.count("ada") + 2));
  }
  EXPECT_EQ(conference.count(unregister), 0);

  conference.refuse("VirezIzidiziraRegisterRemoteCameraFrameListener");
  adapter->changeRemoteCameraFrameResolution("ada", 64, 36);
  EXPECT_TRUE(events.gets("ada ended"));
  EXPECT_EQ(conference.count(unregister), 1) << "the old listener doesn't stay behind";
}

TEST_F(FramesTest, WhatTheStackRefusesWhileItLeavesIsNoError) {
  const std::string unregister = "VirezIzidiziraUnregisterRemoteCameraFrameListener";
  noteConnection();
  noteErrors();
  ASSERT_NO_FATAL_FAILURE(meetAda());
  adapter->changeRemoteCameraFrameResolution("ada", 64, 36);
  noteFrames("ada", adapter->rxRemoteCameraFrame("ada"));
  adapter->watchRemoteCamera("ada");
  ASSERT_TRUE(events.gets("ada"));

  conference.hold(unregister);
  adapter->unwatchRemoteCamera("ada");
  ASSERT_TRUE(waitForHold(unregister));
  adapter->conferenceDisconnect();
  conference.release(unregister);
  EXPECT_TRUE(events.gets("ada ended"));
  EXPECT_TRUE(events.gets("disconnected 0"));
  EXPECT_TRUE(settle());
  EXPECT_THAT(events.lines(), testing::Each(testing::Not(testing::StartsWith("error"))));
}

// The stack keeps one listener for each camera, so unregistering the old one late must not remove the new one.
TEST_F(FramesTest, WhoeverIsBackAtOnceIsSeenAgain) {
  const std::string unregister = "VirezIzidiziraUnregisterRemoteCameraFrameListener";
  noteConnection();
  note("camera", adapter->rxRemoteCameraAdded());
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(joinMeeting());
  const auto joinAndWatch = [&](const std::string& name, int times) {
    conference.join("ada", "Ada");
    conference.setCamera("ada", true);
    ASSERT_TRUE(events.gets("camera ada/camera", times));
    noteFrames(name, adapter->rxRemoteCameraFrame("ada"));
    adapter->changeRemoteCameraFrameResolution("ada", 64, 36);
    adapter->watchRemoteCamera("ada");
  };
  joinAndWatch("before", 1);
  ASSERT_TRUE(events.gets("before"));

  conference.hold(unregister);
  conference.leave("ada");
  ASSERT_TRUE(waitForHold(unregister));
  joinAndWatch("after", 2);
  // Time for the new listener to overtake, if it can.
  test::waitFor([&] { return events.count("after") > 0; }, std::chrono::milliseconds(100));
  conference.release(unregister);
  ASSERT_TRUE(events.gets("before ended"));
  EXPECT_TRUE(events.gets("after", events.count("after") + 3));
}

TEST(FrameStreamTest, DropsWhatNoViewCanShowAndWhatComesOutsideAPeriod) {
  const std::uint8_t pixels[16] = {};
  DarodVideoFrame frame;
  frame.width = frame.height = 2;
  frame.data = pixels;
  frame.planes = {{{pixels, 1, 4}, {pixels, 9, 2}, {pixels, 11, 3}}};
  DarodVideoFrameStream<TemporaryLocalVideoFrame> stream;
  std::vector<TemporaryLocalVideoFrame> received;
  stream.rxFrame().subscribe([&](const TemporaryLocalVideoFrame& each) { received.push_back(each); });
  const auto push = [&](const char* format) {
    frame.format = format;
    stream.pushFrame(frame);
  };

  push("I420");
  stream.start();
  for (const char* format : {"NV12", "i420", "", "I420", "BGRA"}) push(format);
  stream.stop();
  push("I420");

  ASSERT_EQ(received.size(), 2u);
  const auto &i420 = received[0], &bgra = received[1];
  EXPECT_EQ(std::tuple(i420.plane0, i420.plane1, i420.plane2), std::tuple(pixels + 1, pixels + 9, pixels + 11));
  EXPECT_EQ(std::tuple(i420.pitch0, i420.pitch1, i420.pitch2), std::tuple(4u, 2u, 3u));
  EXPECT_EQ(std::tuple(bgra.format, bgra.plane0, bgra.pitch0), std::tuple(VideoFrameFormat::BGRA, pixels + 0, 8u));
}

}  // namespace
}  // namespace ovra5::core::conference
