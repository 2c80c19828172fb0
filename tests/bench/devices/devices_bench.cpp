// A frame's way from the capturer's callback to a sink, one frame at a time, beside the bare conversion.
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include <semaphore>

#include "platform/synthetic/picture.h"
#include "tests/platform/frames/jpeg.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/camera.h"

namespace {

using namespace test;

ZarVideoFrame frameOf(ZarFourCC format, ZarVideoSize size) {
  ZarBufferPool pool;
  const auto picture = *ZarPictureDraw({}, size, pool);
  if (format == kZarMJPG) return asJpeg(picture);
  if (format == kZarBGRA) return *ZarVideoFrameToBGRA(picture, pool);
  const auto packed = *ZarVideoFrameAllocate(format, size, pool);
  const auto [y, u, v] = picture.planes;
  libyuv::I420ToYUY2(y.data, y.pitch, u.data, u.pitch, v.data, v.pitch, packed.data(0), packed.pitch(0), size.width,
                     size.height);
  return packed.frame;
}

/// The benchmark's thread is its capture thread.
struct Capturer : ZarVideoCapturer {
  explicit Capturer(const ZarVideoFrame& frame) : format{frame.size(), 33ms, frame.format} {}
  std::string id() const override { return "bench"; }
  std::string name() const override { return "bench"; }
  std::vector<ZarVideoCapturerCapability> capabilities() const override {
    return {{format.size, {{33ms, 33ms, {}, {format.format}}}}};
  }
  std::shared_ptr<ZarCameraMotors> motors() const override { return nullptr; }
  ZarVideoCapture start(const ZarVideoCaptureFormat&, FrameCallback callback, ZarFailureCallback) override {
    onFrame = std::move(callback);
    return {{std::make_unique<ZarActivity>()}, format};
  }

  const ZarVideoCaptureFormat format;
  FrameCallback onFrame;
};

void captureToSink(benchmark::State& state, ZarFourCC format, ZarVideoSize size) {
  const auto frame = frameOf(format, size);
  const auto host = std::make_shared<Host>();
  const auto capturer = std::make_shared<Capturer>(frame);
  const auto sender = std::make_shared<Sender>();
  std::binary_semaphore arrived(0);
  sender->hook.set([&](auto&) { arrived.release(); });
  const auto camera = DarodLocalCameraConstruct(host, capturer);
  DarodVideoSourceAddToRemoteRenderer(DarodVideoSourceOf(*camera), sender);
  host->settle();
  for (auto _ : state) {
    capturer->onFrame(frame);
    arrived.acquire();
  }
  DarodVideoSourceDisable(DarodVideoSourceOf(*camera));
}

void bareConversion(benchmark::State& state, ZarFourCC format, ZarVideoSize size) {
  const auto frame = frameOf(format, size);
  ZarBufferPool pool;
  const auto to = *ZarVideoFrameAllocate(kZarI420, size, pool);
  const auto into = [&](auto convert, auto source, auto... more) {
    convert(frame.planes[0].data, source, to.data(0), to.pitch(0), to.data(1), to.pitch(1), to.data(2), to.pitch(2),
            size.width, size.height, more...);
  };
  for (auto _ : state) {
    if (format == kZarMJPG)
      into(libyuv::MJPGToI420, frame.compressedSize, size.width, size.height);
    else
      into(format == kZarBGRA ? libyuv::ARGBToI420 : libyuv::YUY2ToI420, frame.planes[0].pitch);
  }
}

#define BOTH(name, format, width, height)                                                               \
  BENCHMARK_CAPTURE(captureToSink, name, format, ZarVideoSize(width, height))->MeasureProcessCPUTime(); \
  BENCHMARK_CAPTURE(bareConversion, name, format, ZarVideoSize(width, height))->MeasureProcessCPUTime()

BOTH(yuy2_720p, kZarYUY2, 1280, 720);
BOTH(mjpg_1080p, kZarMJPG, 1920, 1080);
BOTH(bgra_2160p, kZarBGRA, 3840, 2160);

}  // namespace
