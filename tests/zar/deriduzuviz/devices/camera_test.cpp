#include "zar/deriduzuviz/devices/camera.h"

#include <algorithm>
#include <semaphore>
#include <thread>

#include "platform/synthetic/picture.h"
#include "platform/synthetic/video.h"
#include "tests/platform/frames/jpeg.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/framethreads.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

using namespace test;
using testing::ElementsAre;
using testing::IsEmpty;
using Size = ZarVideoSize;

constexpr auto k30 = 33'333'333ns;

struct Camera : DeviceTest {
  /// It makes frames only when it is stepped.
  void plugIn(ZarSyntheticCameraSettings settings = {}) {
    device = std::make_shared<ZarSyntheticCamera>(std::move(settings));
    device->setRealRate(0);
    camera = DarodLocalCameraConstruct(host, device);
  }
  /// Full HD is wanted, but each frame is the same small one, which takes no time to draw.
  void sendStill(std::chrono::nanoseconds interval, ZarSyntheticCameraSettings settings = {}) {
    ZarBufferPool pool;
    settings.draw = [still = ZarPictureDraw({}, {64, 36}, pool)](auto&&...) { return still; };
    plugIn(std::move(settings));
    DarodLocalCameraSetMaxConstraint(*camera, 1920, 1080, interval);
    DarodVideoSourceAddToRemoteRenderer(source(), sender);
    host->settle();
  }
  DarodVideoSource& source() { return DarodVideoSourceOf(*camera); }
  Size capturedSize() {
    const auto stats = DarodVideoSourceGetStats(source()).value();
    return {stats.width, stats.height};
  }
  std::chrono::nanoseconds offeredInterval() {
    return sender->constraints.get().capabilities.value().back().frameIntervalRanges.at(0).firstInterval;
  }
  /// One by one, so that none is dropped.
  void deliver(unsigned frames, Pictures& to) {
    for (const unsigned end = to.count + frames; to.count < end;) {
      const unsigned before = to.count;
      ASSERT_TRUE(device->step());
      while (to.count == before) std::this_thread::yield();
    }
  }

  std::shared_ptr<ZarSyntheticCamera> device;
  std::shared_ptr<DarodLocalCamera> camera;
};

TEST_F(Camera, RunsFromItsFirstSinkToItsLast) {
  plugIn({.picture = 5});
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_FALSE(DarodVideoSourceGetStats(source()));

  EXPECT_TRUE(DarodVideoSourceAddToLocalRenderer(source(), viewer));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  for (int twice = 0; twice < 2; ++twice) EXPECT_TRUE(DarodVideoSourceAddToRemoteRenderer(source(), sender));
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_EQ(sender->streams, 1u);
  EXPECT_EQ(sender->type, ZAR_SOURCETYPE_InteractiveVideo);
  EXPECT_TRUE(sender->shared);

  device->step(3);
  EXPECT_EQ(ZarPictureRead(viewer->last.get()), (ZarPictureLabel{5, 2}));
  EXPECT_EQ(sender->last.get().planes[0].data, viewer->last.get().planes[0].data);
  const auto stats = DarodVideoSourceGetStats(source()).value();
  EXPECT_EQ(stats.totalFrames, 3u);
  EXPECT_EQ(stats.frameIntervalSet, 33'333'333u);
  EXPECT_EQ(stats.targetBitRate, 4294967295u);
  EXPECT_EQ(stats.localRendererStreams.at(0).name + stats.remoteRendererStreams.at(0).name, "shownsent");

  DarodVideoSourceRemoveFromLocalRenderer(source(), *viewer);
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_EQ(viewer->streams, 0);
  DarodVideoSourceRemoveFromRemoteRenderer(source(), *sender);
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped));
  EXPECT_FALSE(sender->shared);
  EXPECT_FALSE(device->isRunning());
  EXPECT_EQ(device->starts(), 1u);
}

TEST_F(Camera, TriesAgainAfterAFailure) {
  plugIn();
  device->refuseToStart(true);
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureError));
  device->refuseToStart(false);
  DarodVideoSourceReconfigure(source());
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));

  device->breakDown();
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::Error));
  DarodVideoSourceReconfigure(source());
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));

  sender->refuses = true;
  EXPECT_FALSE(DarodVideoSourceAddToRemoteRenderer(source(), sender));
  device->step();
  EXPECT_EQ(sender->count, 0u);
}

TEST_F(Camera, TheFailureOfAnOlderCaptureLeavesTheNewOneAlone) {
  plugIn();
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  host->settle();
  std::binary_semaphore busy(0);
  host->postTask([&] { busy.acquire(); });
  DarodLocalCameraSetMaxConstraint(*camera, 640, 360, k30);
  const unsigned posted = host->posted;
  device->breakDown();
  EXPECT_TRUE(waitFor([&] { return host->posted > posted; }));
  busy.release();
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_TRUE(device->isRunning());
}

TEST_F(Camera, RestsWhileItIsSuspendedOrItsRendererPaused) {
  plugIn();
  sender->paused = true;
  DarodVideoSourceAddToRemoteRenderer(source(), sender);
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_FALSE(sender->shared);

  sender->paused = false;
  DarodLocalCameraResumeRemoteRenderer(*camera, *sender);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  EXPECT_TRUE(sender->shared);
  DarodLocalCameraSetSuspended(*camera, true);
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped));
  EXPECT_TRUE(DarodLocalCameraIsSuspended(*camera));
  DarodLocalCameraSetSuspended(*camera, false);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));

  sender->paused = true;
  DarodLocalCameraPauseRemoteRenderer(*camera, *sender);
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped));
  EXPECT_FALSE(sender->shared);
}

TEST_F(Camera, AsContentItIsAShareWithLowLatency) {
  plugIn();
  DarodLocalCameraSetVideoContentShare(*camera, true);
  DarodLocalCameraSetTargetBitRate(*camera, 700000);
  sender->paused = true;
  DarodVideoSourceAddToRemoteRenderer(source(), sender);
  EXPECT_EQ(sender->type, ZAR_SOURCETYPE_NoninteractiveVideo);
  EXPECT_TRUE(sender->lowLatency && sender->shared);
  EXPECT_EQ(sender->bitRate, 700000u);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started)) << "a pause is for cameras only";
}

TEST_F(Camera, BeginsWithWhatTheProcessorAffords) {
  const Size cases[][3] = {{{1280, 720}, {640, 360}, {640, 360}}, {{960, 540}, {640, 360}, {960, 540}}};
  for (const auto& [atFull, atEighty, first] : cases) {
    host->bestAtFull = atFull;
    host->bestAtEighty = atEighty;
    plugIn();
    DarodVideoSourceAddToRemoteRenderer(source(), sender);
    host->settle();
    EXPECT_EQ(capturedSize(), first);
    EXPECT_EQ(sender->largest(), first);
  }
}

TEST_F(Camera, RestartsOnlyForAnotherFormatAndCutsToItsAspect) {
  plugIn({.capabilities = {{{320, 180}, {{k30, k30, {}, {kZarI420}}}}, {{640, 480}, {{k30, k30, {}, {kZarI420}}}}}});
  const auto offered = DarodLocalCameraGetVideoCapabilities(*camera);
  EXPECT_EQ(std::tuple(offered.size(), offered.at(1).width, offered.at(1).height), std::tuple(2u, 640u, 480u));
  EXPECT_THAT(offered.at(1).ranges.at(0).formats, ElementsAre(DarodMediaFormat::I420));
  DarodVideoSourceAddToRemoteRenderer(source(), sender);
  host->settle();
  EXPECT_TRUE(DarodLocalCameraSetMaxConstraint(*camera, 320, 180, k30));
  EXPECT_FALSE(DarodLocalCameraSetMaxConstraint(*camera, 0, 0, k30));
  host->settle();
  EXPECT_EQ(device->starts(), 1u);

  EXPECT_TRUE(DarodLocalCameraSetMaxConstraint(*camera, 1920, 1080, k30));
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_EQ(device->starts(), 2u);
  EXPECT_EQ(sender->resets, 1u);
  device->step();
  EXPECT_EQ(capturedSize(), (Size{640, 480}));
  EXPECT_EQ(sender->last.get().size(), (Size{640, 360}));
}

TEST_F(Camera, ATurnedSensorsPictureStandsUpright) {
  ZarBufferPool pool;
  for (const unsigned rotation : {90, 180, 270}) {
    const auto turned = ZarVideoFrameRotate(*ZarPictureDraw({1, rotation}, {320, 180}, pool), 360 - rotation, pool);
    plugIn({.rotation = rotation, .draw = [&](auto&&...) { return turned; }});
    DarodVideoSourceAddToLocalRenderer(source(), viewer);
    host->settle();
    device->step();
    EXPECT_EQ(ZarPictureRead(viewer->last.get()), (ZarPictureLabel{1, rotation}));
  }
}

TEST_F(Camera, AnUprightPictureIsSentWhole) {
  const ZarSyntheticCameraSettings cameras[] = {{.rotation = 90},
                                                {.capabilities = {{{180, 320}, {{k30, k30, {}, {kZarI420}}}}}}};
  for (const auto& settings : cameras) {
    plugIn(settings);
    DarodVideoSourceAddToLocalRenderer(source(), viewer);
    EXPECT_THAT(host->settle(), ElementsAre(State::Started));
    device->step();
    EXPECT_EQ(viewer->last.get().size(), (Size{180, 320}));
  }
}

TEST_F(Camera, TheEffectHasOneCameraAtATimeAndNoFrameOvertakesAnother) {
  const auto effect = host->effect = DarodCameraEffectConstruct();
  const auto engine = std::make_shared<Engine>();
  const auto isTaken = [&] { return isEffectTaken(effect); };
  EXPECT_FALSE(isTaken());
  plugIn();
  Shared<std::vector<std::uint32_t>> numbers;
  viewer->hook.set([&](const ZarVideoFrame& frame) { numbers.add(ZarPictureRead(frame).value().number); });
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  host->settle();
  EXPECT_TRUE(isTaken());
  device->step(2);  // the effect rests

  EXPECT_TRUE(DarodCameraEffectSetLogLevel(*effect, 4));
  EXPECT_FALSE(DarodCameraEffectSetLogLevel(*effect, 0) || DarodCameraEffectSetIntensity(*effect, 3));
  engine->whileTold.set([&] { DarodCameraEffectGetAndResetStats(*effect); });  // it may call back
  EXPECT_TRUE(DarodCameraEffectStart(*effect, engine, {.type = DarodCameraEffectType::Blur}));
  EXPECT_FALSE(DarodCameraEffectStart(*effect, engine, {}));
  EXPECT_TRUE(waitFor([&] { return DarodCameraEffectIsReady(*effect); }));
  EXPECT_TRUE(DarodCameraEffectSetIntensity(*effect, 3));
  EXPECT_TRUE(DarodCameraEffectSetTexture(*effect, "sea.png"));
  EXPECT_TRUE(waitFor([&] { return engine->intensity == 3u && engine->texture.get() == "sea.png"; }));
  EXPECT_EQ(engine->logLevel, 0);

  std::binary_semaphore begun(0), processed(0);
  engine->whileProcessing.set([&] {
    begun.release();
    processed.acquire();
  });
  device->step(3);
  begun.acquire();
  EXPECT_EQ(numbers.size(), 2u);
  {
    const std::jthread stopping([&] { DarodCameraEffectStop(*effect); });
    std::this_thread::sleep_for(20ms);
    device->step();
    processed.release();
  }
  device->step();
  EXPECT_THAT(numbers.get(), ElementsAre(0, 1, 2, 6));

  const auto stats = [&] { return DarodVideoSourceGetStats(source()).value().cameraEffect; };
  const auto first = stats(), second = stats();
  EXPECT_EQ(first.framesDropped, 3u);
  EXPECT_GE(first.averageEffectProcessingTime, 15);
  EXPECT_GE(first.maxFrameProcessingTime, first.averageEffectProcessingTime);
  EXPECT_EQ(second.framesDropped + second.maxFrameProcessingTime + second.averageEffectProcessingTime, 0);

  EXPECT_TRUE(DarodCameraEffectStop(*effect)) << "it is so already";
  DarodVideoSourceRemoveFromLocalRenderer(source(), *viewer);
  host->settle();
  EXPECT_FALSE(isTaken());
  DarodLocalCameraSetVideoContentShare(*camera, true);
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  host->settle();
  EXPECT_FALSE(isTaken()) << "a share is sent as it is";
}

TEST_F(Camera, TheEffectGoesOnToTheCameraThatCameNext) {
  const auto effect = host->effect = DarodCameraEffectConstruct();
  DarodCameraEffectStart(*effect, std::make_shared<Engine>(), {.type = DarodCameraEffectType::Blur});
  ASSERT_TRUE(waitFor([&] { return DarodCameraEffectIsReady(*effect); }));
  plugIn();
  const auto first = camera;
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  plugIn();
  DarodVideoSourceAddToRemoteRenderer(source(), sender);
  host->settle();
  const auto isProcessed = [&] {
    const unsigned before = sender->count;
    device->step();
    EXPECT_TRUE(waitFor([&] { return sender->count > before; }));
    return DarodVideoSourceGetStats(source()).value().cameraEffect.maxFrameProcessingTime > 0;
  };
  EXPECT_FALSE(isProcessed());
  EXPECT_FALSE(DarodCameraEffectProcessFrame(*effect, &source(), sender->last.get()))
      << "its result would come out of the first camera";

  DarodLocalCameraSetMaxConstraint(*first, 640, 360, k30);
  host->settle();
  EXPECT_FALSE(isProcessed()) << "the first camera keeps the effect when it restarts";
  DarodVideoSourceRemoveFromLocalRenderer(DarodVideoSourceOf(*first), *viewer);
  host->settle();
  EXPECT_TRUE(isProcessed());
}

TEST_F(Camera, ItsPreviewSaysWhatTheApplicationLikes) {
  plugIn();
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  EXPECT_EQ(viewer->label.get(), "stream Preview");
  DarodLocalCameraSetPreviewStreamLabel(*camera, "Desk");
  EXPECT_EQ(viewer->label.get(), "stream Desk");
  const auto second = std::make_shared<Viewer>();
  DarodVideoSourceAddToLocalRenderer(source(), second);
  EXPECT_EQ(second->label.get(), "stream Preview");
  EXPECT_EQ(viewer->label.get(), "stream Desk") << "it was there before";
  DarodLocalCameraSetPreviewLabel(*camera, "Me");
  EXPECT_EQ(viewer->label.get(), "Me");
  for (const bool isShare : {false, true}) {
    DarodVideoSourceRemoveFromLocalRenderer(source(), *viewer);
    DarodLocalCameraSetVideoContentShare(*camera, isShare);
    DarodVideoSourceAddToLocalRenderer(source(), viewer);
    EXPECT_EQ(viewer->label.get(), isShare ? "stream Desk" : "stream Me");
    EXPECT_EQ(DarodLocalCameraGetPreviewLabel(*camera), isShare ? "Desk" : "Me");
  }
}

/// On a bus that has no room for large pictures.
struct CrampedCamera final : ZarVideoCapturer {
  explicit CrampedCamera(std::shared_ptr<ZarVideoCapturer> real) : real(std::move(real)) {}
  std::string id() const override { return real->id(); }
  std::string name() const override { return real->name(); }
  std::vector<ZarVideoCapturerCapability> capabilities() const override { return real->capabilities(); }
  std::shared_ptr<ZarCameraMotors> motors() const override { return nullptr; }
  ZarVideoCapture start(const ZarVideoCaptureFormat& wanted, FrameCallback onFrame,
                        ZarFailureCallback onFailure) override {
    if (wanted.size.height > 720) return {{.error = "no space left"}};
    return real->start(wanted, std::move(onFrame), std::move(onFailure));
  }
  const std::shared_ptr<ZarVideoCapturer> real;
};

TEST_F(Camera, KeepsItsPictureWhenItRefusesALargerOne) {
  plugIn();
  for (const bool isAskedAtOnce : {false, true}) {
    camera = DarodLocalCameraConstruct(host, std::make_shared<CrampedCamera>(device));
    if (isAskedAtOnce) DarodLocalCameraSetMaxConstraint(*camera, 1920, 1080, 2 * k30);
    DarodVideoSourceAddToRemoteRenderer(source(), sender);
    EXPECT_THAT(host->settle(), ElementsAre(State::Started));
    DarodLocalCameraSetMaxConstraint(*camera, 1920, 1080, 2 * k30);
    EXPECT_THAT(host->settle(), IsEmpty());
    ASSERT_TRUE(device->isRunning());
    EXPECT_EQ(capturedSize(), (Size{320, 180}));
    EXPECT_EQ(sender->largest(), (Size{320, 180}));
    EXPECT_EQ(offeredInterval(), 2 * k30);
  }
}

TEST_F(Camera, AStreamHearsWhatChangedWhileItWasMade) {
  plugIn();
  sender->whileCreating.set([&] { DarodLocalCameraSetMaxConstraint(*camera, 960, 540, k30); });
  DarodVideoSourceAddToRemoteRenderer(source(), sender);
  EXPECT_EQ(sender->largest(), (Size{960, 540}));

  const std::vector<ZarVideoSourceCapability> small{{.width = 320, .height = 180}};
  EXPECT_TRUE(DarodLocalCameraSetResourceConstraints(*camera, {.capabilities = small}));
  const auto later = std::make_shared<Sender>();
  DarodVideoSourceAddToRemoteRenderer(source(), later);
  for (const auto& one : {sender, later}) EXPECT_EQ(one->largest(), (Size{320, 180}));
}

TEST_F(Camera, StepsDownWhenItDoesNotKeepItsRate) {
  sendStill(k30);

  deliver(21 * 30, *sender);
  host->time->advance(30s);
  deliver(15 * 30, *sender);
  host->time->advance(29s);
  host->settle();
  EXPECT_EQ(capturedSize(), (Size{1920, 1080}));
  host->time->advance(1s);
  host->settle();
  EXPECT_EQ(capturedSize(), (Size{1280, 720}));
  EXPECT_EQ(sender->largest(), (Size{1280, 720}));

  DarodVideoSourceRemoveFromRemoteRenderer(source(), *sender);
  host->settle();
  host->time->advance(100s);
  DarodVideoSourceAddToRemoteRenderer(source(), sender);
  host->settle();
  EXPECT_EQ(capturedSize(), (Size{1280, 720})) << "a pause must not count as slowness";
}

TEST_F(Camera, InDimLightASmallerPictureWouldComeNoFaster) {
  const std::vector<ZarVideoCapturerCapability::Range> ranges{{k30, k30, {}, {kZarI420}}};
  sendStill(2 * k30, {.capabilities = {{{1280, 720}, ranges}, {{1920, 1080}, ranges}}});

  std::vector<std::uint32_t> heights;
  for (const unsigned frames : {629, 630, 629, 630, 629}) {  // around the least rate that is expected
    deliver(frames, *sender);
    host->time->advance(30s);
    host->settle();
    heights.push_back(capturedSize().height);
  }
  EXPECT_THAT(heights, ElementsAre(720, 1080, 1080, 1080, 1080));
  EXPECT_EQ(sender->largest(), (Size{1920, 1080}));
  EXPECT_EQ(offeredInterval(), 2 * k30) << "no faster than it was wanted";
}

TEST_F(Camera, GoesOnToSmallerSizesWhileNoPicturesCome) {
  sendStill(k30);

  std::vector<std::uint32_t> heights;
  for (int period = 0; period < 5; ++period) {
    if (capturedSize().height <= 540) deliver(30 * 30, *sender);  // the bus has no room for more
    host->time->advance(30s);
    host->settle();
    heights.push_back(capturedSize().height);
  }
  EXPECT_THAT(heights, ElementsAre(720, 540, 540, 540, 540));
}

TEST_F(Camera, JpegFramesAreDroppedButNeverReordered) {
  constexpr Size kSize{1920, 1080};
  constexpr unsigned kKinds = 6, kBroken = 2;
  ZarBufferPool pool;
  std::vector<ZarVideoFrame> jpegs;
  for (unsigned i = 0; i < kKinds; ++i)
    jpegs.push_back(asJpeg(*ZarPictureDraw({1, i}, kSize, pool), i == kBroken ? .5 : 1));
  plugIn({.capabilities = {{kSize, {{k30, k30, {}, {kZarMJPG}}}}},
          .draw = [&](auto&, std::uint32_t number) { return jpegs[number % kKinds]; }});
  Shared<std::vector<std::uint32_t>> numbers;
  Shared<std::vector<std::chrono::nanoseconds>> times;
  viewer->hook.set([&](const ZarVideoFrame& frame) { numbers.add(ZarPictureRead(frame).value().number); });
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  host->settle();

  device->step(4);  // as many as there is room for
  ASSERT_TRUE(waitFor([&] { return viewer->count == 3; }));
  EXPECT_THAT(numbers.get(), ElementsAre(0, 1, 3));
  EXPECT_GT(ZarPicturePsnr(viewer->last.get()), 35);

  viewer->hook.set([&](const ZarVideoFrame& frame) {
    times.add(frame.times.elapsed);
    std::this_thread::sleep_for(20ms);
  });
  unsigned captured = 0;
  for (; times.size() < 25; captured += 5, std::this_thread::sleep_for(2ms)) device->step(5);
  DarodVideoSourceDisable(source());
  EXPECT_TRUE(std::ranges::is_sorted(times.get()));
  EXPECT_LT(times.size(), captured * 5 / 6);
}

TEST(FrameConverter, ASlowReaderGetsTheLatestFrame) {
  for (const unsigned threads : {1, 3}) {
    std::counting_semaphore first(0), converted(0);
    Shared<std::vector<std::uint32_t>> delivered;
    const DarodFrameConverter converter(
        "test", threads, 4 - threads,
        [&](const ZarVideoFrame& frame) {
          if (frame.width > 1) converted.release();
          return frame;
        },
        [&](const ZarVideoFrame& frame) {
          delivered.add(frame.width);
          if (frame.width == 1) first.acquire();
        });
    EXPECT_TRUE(converter.add({.width = 1}));
    EXPECT_TRUE(waitFor([&] { return delivered.size() == 1; }));
    for (std::uint32_t i = 2; i <= 4; ++i) {
      EXPECT_TRUE(converter.add({.width = i}));
      if (threads > 1) converted.acquire();  // the others go on meanwhile
    }
    std::this_thread::sleep_for(120ms);
    first.release();
    EXPECT_TRUE(waitFor([&] { return delivered.get().back() == 4; }));
    EXPECT_THAT(delivered.get(), ElementsAre(1, 4)) << threads << " threads";
  }
}

TEST(FrameConverter, AFrameThatOvertakesWaitsAndOneThatThrowsGivesUpItsPlace) {
  std::binary_semaphore first(0);
  std::atomic<int> converted = 0;
  Shared<std::vector<std::uint32_t>> delivered;
  const DarodFrameConverter converter(
      "test", 3, 1,
      [&](const ZarVideoFrame& frame) {
        if (frame.width == 0) first.acquire();
        ++converted;
        if (frame.width == 2) throw std::runtime_error("broken");
        return ZarVideoFrame{.width = frame.width};  // late by now, though not for a slow reader
      },
      [&](const ZarVideoFrame& frame) { delivered.add(frame.width); });
  const ZarFrameTimes inTime{std::chrono::nanoseconds::max()};
  for (std::uint32_t i = 0; i < 5; ++i) EXPECT_EQ(converter.add({.width = i, .times = inTime}), i < 4);
  EXPECT_TRUE(waitFor([&] { return converted == 3; }));
  EXPECT_THAT(delivered.get(), IsEmpty());
  first.release();
  EXPECT_TRUE(waitFor([&] { return delivered.size() == 3; }));
  EXPECT_THAT(delivered.get(), ElementsAre(0, 1, 3));
}

struct Motors : ZarCameraMotors {
  explicit Motors(Abilities can) : can(can) {}
  bool note(const std::string& what, auto... values) {
    calls.add((what + ... + (" " + std::to_string(static_cast<int>(values)))));
    return true;
  }
  Abilities abilities() const override { return can; }
  bool movePanTilt(int pan, int tilt) override { return note("move", pan, tilt); }
  bool moveZoom(int direction) override { return note("zoom", direction); }
  std::optional<Position> position() override { return Position{10, 20}; }
  bool moveTo(Position to) override { return note("to", to.pan, to.tilt); }
  bool nudge(int pan, int tilt, int zoom) override {
    if (const auto wait = whileNudging.get()) wait();
    return note("nudge", pan, tilt, zoom);
  }
  void setNudgeTimes(NudgeTimes) override {}

  const Abilities can;
  Shared<std::vector<std::string>> calls;
  Shared<std::function<void()>> whileNudging;
};

struct Steering : Camera {
  void plugIn(ZarCameraMotors::Abilities can) {
    motors = std::make_shared<Motors>(can);
    Camera::plugIn({.motors = motors});
    DarodVideoSourceAddToRemoteRenderer(source(), sender);
    DarodLocalCameraAllowRemoteCameraControl(*camera, true);
    host->settle();
  }
  bool command(ZarXmppFeccCommands::Commands one) {
    return DarodLocalCameraControlProcessRemoteFecc_(*camera, {sender->controlId.get(), {}, {std::move(one)}}, "Ann");
  }

  /// They come on the motors' own thread.
  void expectCalls(const std::vector<std::string>& expected) {
    waitFor([&] { return motors->calls.size() >= expected.size(); });
    EXPECT_EQ(motors->calls.take(), expected);
  }

  std::shared_ptr<Motors> motors;
};

TEST_F(Steering, AMoveEndsAtItsTimeout) {
  const struct {
    ZarCameraMotors::Abilities can;
    ZarXmppFeccGo go;
    std::vector<std::string> start, end;
  } cases[] = {
      {{.panTiltContinuous = true}, {"pan", 0.5, 2000}, {"move 1 0"}, {"move 0 0"}},
      {{.panTiltAbsolute = true}, {"tilt", -0.1, 2000}, {"to 10 -180"}, {"to 10 20"}},
      {{.zoomContinuous = true}, {"zoom", -2, 2000}, {"zoom -1"}, {"zoom 0"}},
      {{.zoomNudge = true}, {"zoom", 1, 2000}, {"nudge 0 0 1"}, {}},
  };
  for (const auto& c : cases) {
    plugIn(c.can);
    EXPECT_TRUE(command(c.go));
    expectCalls(c.start);
    host->time->advance(1999ms);
    EXPECT_THAT(motors->calls.get(), IsEmpty());
    host->time->advance(1ms);
    expectCalls(c.end);
  }
}

TEST_F(Steering, ANewMoveHasItsOwnTimeAndACameraThatGoesStopsTurning) {
  plugIn({.panTiltContinuous = true});
  command(ZarXmppFeccGo{"pan", 1, 600});
  expectCalls({"move 1 0"});
  host->time->advance(500ms);
  command(ZarXmppFeccGo{"tilt", 1, UINT32_MAX});
  expectCalls({"move 0 1"});
  host->time->advance(24h);
  host->settle();
  camera = nullptr;
  expectCalls({"move 0 0"});

  plugIn({.panTiltContinuous = true});
  command(ZarXmppFeccGo{"pan", -1, 600});
  expectCalls({"move -1 0"});
  DarodVideoSourceDisable(source());
  ASSERT_TRUE(waitFor([&] { return motors->calls.size() > 0; }));
  EXPECT_EQ(motors->calls.take().back(), "move 0 0");  // what is still setting out stops once more
}

TEST_F(Steering, WhoeverSendsNudgesWithoutEndHoldsUpNobody) {
  plugIn({.panTiltNudge = true});
  std::binary_semaphore moved(0);
  motors->whileNudging.set([&] { moved.acquire(); });
  for (int i = 0; i < 1000; ++i) EXPECT_TRUE(command(ZarXmppFeccNudge{"pan", 1}));
  motors->whileNudging.set(nullptr);
  moved.release();
  EXPECT_TRUE(waitFor([&] { return motors->calls.size() > 0; }));
  std::this_thread::sleep_for(50ms);
  EXPECT_LT(motors->calls.size(), 20u);
}

TEST_F(Steering, OnlyWhoIsAllowedAndKnowsTheIdMovesIt) {
  plugIn({.panTiltNudge = true});
  EXPECT_THAT(sender->controlId.get(), testing::MatchesRegex("[A-Za-z0-9_-]{12}"));
  EXPECT_EQ(sender->control.get(), DarodCameraControlCapabilities{.panTiltHasNudge = true});
  const ZarXmppFeccNudge left{"pan", -7};
  EXPECT_FALSE(DarodLocalCameraControlProcessRemoteFecc_(*camera, {"foreign", {}, {left}}, "Ann"));
  EXPECT_TRUE(command(left));
  DarodLocalCameraAllowRemoteCameraControl(*camera, false);
  EXPECT_EQ(sender->control.get(), DarodCameraControlCapabilities{});
  EXPECT_FALSE(command(left));
  expectCalls({"nudge -1 0 0"});

  DarodLocalCameraShowCameraControl(*camera, true);
  DarodVideoSourceAddToLocalRenderer(source(), viewer);
  viewer->controls.get()({.commands = {left}});
  expectCalls({"nudge -1 0 0"});  // the camera's own user may always steer it
}

TEST_F(Steering, WithoutMotorsItCrops) {
  host->bestAtFull = host->bestAtEighty = {1280, 720};
  plugIn({});
  command(ZarXmppFeccNudge{"zoom", 1});
  EXPECT_EQ(sender->largest(), (Size{1280, 720}));

  DarodLocalCameraSetControlDigital(*camera, true);
  EXPECT_EQ(sender->control.get(), (DarodCameraControlCapabilities{.panTiltHasNudge = true, .zoomHasNudge = true}));
  command(ZarXmppFeccNudge{"zoom", 1});
  host->time->stall(20s);                  // unlike `advance`, doesn't run the watchdog, which would find no frames
  command(ZarXmppFeccGo{"zoom", 1, 600});  // the 20 s before this command don't count as movement
  device->step();
  EXPECT_EQ(sender->last.get().size(), (Size{1184, 666}));
  EXPECT_EQ(sender->largest(), (Size{960, 540}));

  command(ZarXmppFeccSet{"zoom", 0});
  EXPECT_EQ(sender->largest(), (Size{1280, 720}));

  command(ZarXmppFeccGo{"zoom", 1, 600});
  command(ZarXmppFeccStop{});  // a far end may name no axis, and means all
  host->time->stall(20s);
  command(ZarXmppFeccNudge{"pan", 1});
  EXPECT_EQ(sender->largest(), (Size{1280, 720}));
}

TEST_F(Steering, AZoomEndsOnceNobodyMaySteer) {
  host->bestAtFull = host->bestAtEighty = {1280, 720};
  plugIn({});
  const std::function<void()> endings[] = {[&] { DarodLocalCameraSetControlDigital(*camera, false); },
                                           [&] { DarodLocalCameraAllowRemoteCameraControl(*camera, false); }};
  for (const auto& end : endings) {
    DarodLocalCameraSetControlDigital(*camera, true);
    command(ZarXmppFeccSet{"zoom", 0.5});
    deliver(1, *sender);
    EXPECT_EQ(sender->last.get().size(), (Size{800, 450}));
    end();
    deliver(1, *sender);
    EXPECT_EQ(sender->last.get().size(), (Size{1280, 720})) << &end - endings;
    EXPECT_EQ(sender->largest(), (Size{1280, 720})) << &end - endings;
  }

  DarodLocalCameraAllowRemoteCameraControl(*camera, true);
  DarodLocalCameraShowCameraControl(*camera, true);
  command(ZarXmppFeccSet{"zoom", 0.5});
  DarodLocalCameraAllowRemoteCameraControl(*camera, false);
  deliver(1, *sender);
  EXPECT_EQ(sender->last.get().size(), (Size{800, 450})) << "its own user still can";
  DarodLocalCameraShowCameraControl(*camera, false);
  deliver(1, *sender);
  EXPECT_EQ(sender->last.get().size(), (Size{1280, 720}));
}

}  // namespace
