#include "platform/camera/v4l2.h"

#include <gmock/gmock.h>

#include <fstream>
#include <future>

#include "tests/kit/files.h"
#include "tests/platform/camera/fakedriver.h"
#include "tests/platform/devicemanager/events.h"

namespace {

using namespace std::chrono_literals;
using test::FakeCamera;
using testing::ElementsAre;

constexpr auto k30 = 33'333'333ns, k15 = 66'666'666ns, k10 = 100'000'000ns;

const test::FakeCameraModel kWebcam{.modes = {{V4L2_PIX_FMT_MJPEG, 64, 48, {30, 15}},
                                              {V4L2_PIX_FMT_MJPEG, 1280, 720, {30}},
                                              {V4L2_PIX_FMT_H264, 1920, 1080, {30}},
                                              {V4L2_PIX_FMT_YUYV, 64, 48, {30}},
                                              {V4L2_PIX_FMT_YUYV, 1280, 720, {10}}}};

struct V4l2 : testing::Test {
  std::shared_ptr<ZarVideoCapturer> plugIn(test::FakeCameraModel model = kWebcam) {
    driver.emplace(folder / "video0", std::move(model));
    EXPECT_THAT(events.next(1), ElementsAre("added usb-1/Camera"));
    return manager.list().devices().at(0);
  }

  const test::ScratchFolder folder;
  std::optional<FakeCamera> driver;
  ZarVideoCapturerManager manager{std::bind_front(ZarV4l2WatchCameras, folder.path())};
  test::DeviceEvents<ZarVideoCapturer> events{manager, &ZarVideoCapturer::id};
};

TEST_F(V4l2, FindsCamerasAndNothingElse) {
  auto metadata = kWebcam, processor = kWebcam, codec = kWebcam;
  metadata.can = V4L2_CAP_META_CAPTURE | V4L2_CAP_STREAMING;
  processor.can |= V4L2_CAP_IO_MC;
  codec.can |= V4L2_CAP_VIDEO_M2M;
  processor.card = codec.card = metadata.card = "No camera";
  const FakeCamera unwired(folder / "video5", processor), unfed(folder / "video6", codec);
  const FakeCamera second(folder / "video1", metadata), named(folder / "media0", kWebcam);
  const FakeCamera unreadable(folder / "video2", {.modes = {{V4L2_PIX_FMT_H264, 64, 48, {30}}}});
  std::ofstream(folder / "video3") << "no device";

  const auto camera = plugIn();
  EXPECT_EQ(camera->name(), "Camera");
  EXPECT_EQ(camera->motors(), nullptr);
  using Capability = ZarVideoCapturerCapability;
  EXPECT_THAT(camera->capabilities(),
              ElementsAre(Capability{{64, 48}, {{k30, k30, {}, {kZarMJPG, kZarYUY2}}, {k15, k15, {}, {kZarMJPG}}}},
                          Capability{{1280, 720}, {{k30, k30, {}, {kZarMJPG}}, {k10, k10, {}, {kZarYUY2}}}}));

  const FakeCamera twin(folder / "video4", kWebcam);
  EXPECT_THAT(events.next(1), ElementsAre("added usb-1/Camera+"));
  auto other = kWebcam;
  other.card = std::string(32, 'x');
  driver.emplace(folder / "video0", other);
  EXPECT_THAT(events.next(2), ElementsAre("removed usb-1/Camera", "added usb-1/" + other.card));
}

/// By the options of its driver it is a camera only then, or always one, but without a format until then.
TEST_F(V4l2, AVirtualCameraAppearsOnceItHasPictures) {
  constexpr std::uint32_t kTakes = V4L2_CAP_VIDEO_OUTPUT | V4L2_CAP_STREAMING,
                          kGives = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
  FakeCamera exclusive(folder / "video1", {.can = kTakes}), open(folder / "video2", {.can = kTakes | kGives});
  plugIn();
  exclusive.setAbilities(kGives, kWebcam.modes);
  EXPECT_THAT(events.next(1), ElementsAre("added usb-1/Camera+"));
  open.setAbilities(kTakes | kGives, kWebcam.modes);
  EXPECT_THAT(events.next(1), ElementsAre("added usb-1/Camera++"));
}

TEST_F(V4l2, OfAnySizeWithinLimitsTheUsualOnesAreOffered) {
  const std::pair<v4l2_frmsize_stepwise, std::vector<ZarVideoSize>> cases[] = {
      {{640, 1280, 1, 200, 720, 1}, {{640, 360}, {640, 480}, {960, 540}, {1280, 720}}},
      {{32, 1920, 16, 32, 1080, 16}, {{640, 480}, {1280, 720}}},
      {{48, 176, 8, 32, 144, 8}, {{176, 144}}}};
  for (const auto& [limits, offered] : cases) {
    std::vector<ZarVideoSize> sizes;
    for (const auto& one : plugIn({.modes = {kWebcam.modes.back()}, .anySize = limits})->capabilities())
      sizes.push_back(one.size);
    EXPECT_EQ(sizes, offered) << limits.max_width;
    driver.reset();
    EXPECT_THAT(events.next(1), ElementsAre("removed usb-1/Camera"));
  }
}

TEST_F(V4l2, TakesAFormatThatReachesTheRate) {
  const auto camera = plugIn();
  const std::pair<ZarVideoCaptureFormat, ZarVideoCaptureFormat> cases[] = {
      {{{1280, 720}, k30}, {{1280, 720}, k30, kZarMJPG}},
      {{{1280, 720}, k30, kZarYUY2}, {{1280, 720}, k30, kZarMJPG}},
      {{{1280, 720}, 90ms}, {{1280, 720}, k10, kZarYUY2}},
      {{{64, 48}, k30}, {{64, 48}, k30, kZarYUY2}},
      {{{64, 48}, k30, kZarMJPG}, {{64, 48}, k30, kZarMJPG}}};
  for (const auto& [wanted, actual] : cases) {
    {
      const auto capture = camera->start(wanted, {}, {});
      EXPECT_EQ(capture.format, actual) << capture.error;
      EXPECT_TRUE(driver->isStreaming());
      EXPECT_THAT(driver->mode().rates, ElementsAre(1s / actual.frameInterval));
    }
    EXPECT_FALSE(driver->isStreaming());
  }
  EXPECT_FALSE(camera->start({{1920, 1080}, k30}, {}, {}));
}

TEST_F(V4l2, BelievesTheDriversAnswerAndDropsWhatIsDamaged) {
  auto stubborn = kWebcam;
  stubborn.insistsOn = {V4L2_PIX_FMT_YUYV, 8, 4, {15}};
  const auto camera = plugIn(stubborn);
  std::vector<ZarVideoFrame> frames;
  std::promise<void> last;
  const auto onFrame = [&](const ZarVideoFrame& frame) {
    frames.push_back(frame);
    if (frame.planes[0].data[0] == 9) last.set_value();
  };
  const auto capture = camera->start({{64, 48}, k30}, onFrame, {});
  EXPECT_EQ(capture.format, (ZarVideoCaptureFormat{{8, 4}, k15, kZarYUY2}));

  constexpr std::size_t kPitch = 16 + FakeCamera::kPadding;
  for (std::uint8_t number = 1; number <= 9; ++number) {
    std::vector<std::uint8_t> bytes(number == 3 ? 3 * kPitch : 4 * kPitch, 255);
    for (std::size_t row = 0; row < bytes.size(); row += kPitch) std::fill_n(&bytes[row], 16, number);
    driver->capture(bytes, number == 5 ? V4L2_BUF_FLAG_ERROR : 0);
  }
  ASSERT_EQ(last.get_future().wait_for(30s), std::future_status::ready);
  ZarBufferPool pool;
  std::vector<int> corners;
  for (const auto& frame : frames) corners.push_back(ZarVideoFrameToI420(frame, pool)->planes[0].data[8 * 4 - 1]);
  EXPECT_THAT(corners, ElementsAre(1, 2, 4, 6, 7, 8, 9));
}

TEST_F(V4l2, AFrameHasTheTimeAtWhichItWasTaken) {
  std::atomic<bool> isBackdated = false;
  const auto onFrame = [&](const ZarVideoFrame& frame) {
    isBackdated = isBackdated || ZarFrameTimes::now().elapsed - frame.times.elapsed >= kWebcam.age;
  };
  const auto capture = plugIn()->start({{1280, 720}, k30}, onFrame, {});
  driver->capture({1}, V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC);
  EXPECT_TRUE(test::waitFor([&] { return isBackdated.load(); }));
}

TEST_F(V4l2, WhoIsLateGetsTheLatestFrame) {
  std::promise<void> isReading, areWaiting, isDone;
  std::vector<int> frames;
  const auto onFrame = [&](const ZarVideoFrame& frame) {
    frames.push_back(frame.planes[0].data[0]);
    if (frames.back() == 4) return isDone.set_value();
    if (frames.back() > 1) return;
    isReading.set_value();
    areWaiting.get_future().wait();
  };
  const auto capture = plugIn({.modes = kWebcam.modes, .age = 3s})->start({{1280, 720}, k30}, onFrame, {});
  for (std::uint8_t number = 1; number <= 4; ++number) {
    driver->capture({number}, V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC);
    if (number == 1) isReading.get_future().wait();
  }
  areWaiting.set_value();
  ASSERT_EQ(isDone.get_future().wait_for(30s), std::future_status::ready);
  EXPECT_THAT(frames, ElementsAre(1, 4));
}

TEST_F(V4l2, ACameraThatAnotherProgramHasIsInUseUntilItIsGivenBack) {
  const auto camera = plugIn();
  driver->setTakenByOthers(true);
  EXPECT_THAT(camera->start({{64, 48}, k30}, {}, {}).error, testing::HasSubstr("busy"));
  EXPECT_THAT(events.next(1), ElementsAre("in use usb-1/Camera"));
  driver->setTakenByOthers(false);
  EXPECT_THAT(events.next(1), ElementsAre("available usb-1/Camera"));
  EXPECT_TRUE(camera->start({{64, 48}, k30}, {}, {}));
}

TEST_F(V4l2, UnpluggingEndsTheCapture) {
  const auto camera = plugIn();
  std::promise<std::string> failure;
  const auto capture = camera->start({{64, 48}, k30}, {}, [&](const std::string& error) { failure.set_value(error); });
  driver->unplug();
  EXPECT_THAT(failure.get_future().get(), testing::HasSubstr("No such device"));
  EXPECT_FALSE(driver->isStreaming());
  EXPECT_THAT(events.next(1), ElementsAre("removed usb-1/Camera"));
  EXPECT_FALSE(camera->start({{64, 48}, k30}, {}, {}));
}

TEST_F(V4l2, TellsHowACameraIsBuiltIn) {
  using enum ZarCameraPosition;
  const struct {
    std::int32_t orientation, rotation;
    ZarCameraPosition position;
    unsigned clockwise;
  } cases[] = {{V4L2_CAMERA_ORIENTATION_FRONT, 180, Front, 180},
               {V4L2_CAMERA_ORIENTATION_BACK, 90, Back, 270},
               {V4L2_CAMERA_ORIENTATION_EXTERNAL, 0, External, 0},
               {V4L2_CAMERA_ORIENTATION_EXTERNAL, 45, External, 0}};
  for (const auto& [orientation, rotation, position, clockwise] : cases) {
    auto model = kWebcam;
    for (const auto& [id, value] : {std::pair<std::uint32_t, std::int32_t>(V4L2_CID_CAMERA_ORIENTATION, orientation),
                                    {V4L2_CID_CAMERA_SENSOR_ROTATION, rotation}})
      model.controls[id] = {id, V4L2_CTRL_TYPE_INTEGER, {}, value, value, 1, value, V4L2_CTRL_FLAG_READ_ONLY, {}};
    const auto camera = plugIn(model);
    EXPECT_EQ(camera->position(), position);
    EXPECT_EQ(camera->rotation(), clockwise);
    driver.reset();
    events.next(1);
  }
  EXPECT_EQ(plugIn()->position(), External);
}

TEST_F(V4l2, MotorsStayWithinTheirRanges) {
  auto model = kWebcam;
  const auto add = [&](std::uint32_t id, std::int32_t minimum, std::int32_t maximum, std::int32_t step) {
    model.controls[id] = {id, V4L2_CTRL_TYPE_INTEGER, {}, minimum, maximum, step, 0, 0, {}};
  };
  add(V4L2_CID_PAN_ABSOLUTE, -360000, 360000, 3600);
  add(V4L2_CID_TILT_ABSOLUTE, -72000, 72000, 3600);
  add(V4L2_CID_ZOOM_CONTINUOUS, -1, 1, 1);
  const auto motors = plugIn(model)->motors();
  EXPECT_EQ(motors->abilities(), (ZarCameraMotors::Abilities{false, true, true, true, true}));

  EXPECT_TRUE(motors->moveTo({180, -5}));
  EXPECT_EQ(motors->position(), (ZarCameraMotors::Position{100, -5}));
  EXPECT_TRUE(motors->moveZoom(-1));
  EXPECT_EQ(driver->control(V4L2_CID_ZOOM_CONTINUOUS), -1);
  motors->setNudgeTimes({.zoom = 1ms});
  EXPECT_TRUE(motors->nudge(-1, 1, 1));
  EXPECT_EQ(motors->position(), (ZarCameraMotors::Position{90, -3}));
  EXPECT_EQ(driver->control(V4L2_CID_ZOOM_CONTINUOUS), 0);
  EXPECT_FALSE(motors->movePanTilt(1, 0));
}

TEST_F(V4l2, PanAndTiltRunTogetherAtTheirUsualSpeeds) {
  auto model = kWebcam;
  model.controls[V4L2_CID_PAN_SPEED] = {V4L2_CID_PAN_SPEED, V4L2_CTRL_TYPE_INTEGER, {}, -9, 9, 1, 4, 0, {}};
  model.controls[V4L2_CID_TILT_SPEED] = {V4L2_CID_TILT_SPEED, V4L2_CTRL_TYPE_INTEGER, {}, -9, 9, 1, 0, 0, {}};
  EXPECT_TRUE(plugIn(model)->motors()->movePanTilt(1, -1));
  EXPECT_EQ(driver->control(V4L2_CID_PAN_SPEED), 4);
  EXPECT_EQ(driver->control(V4L2_CID_TILT_SPEED), -1);
}

}  // namespace
