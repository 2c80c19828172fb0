#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class FramesTest : public AdapterTest {
 protected:
  bool waitForCall(const std::string& call, int times = 1) const {
    return test::waitFor([&] { return conference.count(call) == times; });
  }

  /// Counts frames as "<name>", and their end as "<name> ended".
  template <class Frames>
  void noteFrames(const std::string& name, const Frames& frames) {
    frames.subscribe(
        lifetime, [this, name](const auto&) { events.add(name); }, [this, name] { events.add(name + " ended"); });
  }

  const std::string listen = "VirezIzidiziraRegisterLocalCameraFrameListener ";
  const std::string unlisten = "VirezIzidiziraUnregisterLocalCameraFrameListener ";
};

TEST_F(FramesTest, ListensOnlyWhileSomebodyLooks) {
  conference.plugIn(Kind::Camera, "camera-2", "second");
  noteErrors();
  adapter->watchLocalCamera();  // not running: nobody remembers
  ASSERT_TRUE(startWithDevices());
  EXPECT_TRUE(waitForCall("DarodLocalCameraSetMaxConstraint"));
  EXPECT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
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
      {"nothing selected", [&] { adapter->unselectLocalCamera(); }, {unlisten + "camera-2"}},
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
    EXPECT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
    ASSERT_EQ(listenerCalls(), expected);
  }
  EXPECT_TRUE(events.wait("error 12"));
  EXPECT_TRUE(events.wait("error 13"));
}

TEST_F(FramesTest, StreamsEndWithTheListenerAndNotWithItsParameters) {
  ASSERT_TRUE(startWithDevices());
  adapter->changeLocalCameraFrameResolution(64, 36);
  adapter->changeLocalCameraFrameRate(100);
  noteFrames("first", adapter->rxLocalCameraFrame());
  // Somebody who waits for frames goes on waiting when the stack refuses them.
  conference.refuse("VirezIzidiziraRegisterLocalCameraFrameListener");
  adapter->watchLocalCamera();
  EXPECT_TRUE(waitForCall(listen));
  adapter->changeLocalCameraFrameRate(99);
  EXPECT_TRUE(events.wait("first"));
  adapter->changeLocalCameraFrameRate(50);
  EXPECT_TRUE(waitForCall(listen + "camera-1 64x36 20000000"));
  EXPECT_TRUE(events.wait("first", events.count("first") + 2));
  EXPECT_EQ(events.count("first ended"), 0);
  adapter->unwatchLocalCamera();
  EXPECT_TRUE(events.wait("first ended"));

  const int ofFirst = events.count("first");
  noteFrames("second", adapter->rxLocalCameraFrame());
  adapter->watchLocalCamera();
  EXPECT_TRUE(events.wait("second", 3));
  EXPECT_EQ(events.count("first"), ofFirst);
  conference.unplug(Kind::Camera, "camera-1");
  EXPECT_TRUE(events.wait("second ended"));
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
    const auto colour = loopback::colourOf(name);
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
  EXPECT_TRUE(events.wait("ada"));
  conference.setCamera("bob", true);  // the picture comes when the camera does
  EXPECT_TRUE(events.wait("bob"));
  EXPECT_TRUE(adapter->changeRemoteCameraFrameRate("stranger", 30));
  noteFrames("stranger", adapter->rxRemoteCameraFrame("stranger"));

  conference.leave("ada");
  EXPECT_TRUE(events.wait("ada ended"));
  EXPECT_TRUE(waitForCall("VirezIzidiziraUnregisterRemoteCameraFrameListener ada/camera"));
  adapter->conferenceDisconnect();
  EXPECT_TRUE(events.wait("bob ended"));
  EXPECT_TRUE(events.wait("disconnected 0"));
  for (int error = 0; error < 22; ++error) EXPECT_EQ(events.count("error " + std::to_string(error)), 0) << error;
}

}  // namespace
}  // namespace ovra5::core::conference
