// One frame of 720p at 1.5 Mbit/s: through encoder, packets and decoder, and through the codec's own calls with the
// same settings. Those include one copy of the decoded picture, since the libraries use their memory again. Both count
// the processor time of all threads.

#include <semaphore>

#include <benchmark/benchmark.h>

#include "base/timer/timerservice.h"
#include "platform/codecs/videocodec.h"
#include "tests/zar/codecs/media.h"
#include "zar/codecs/videoplan.h"

using namespace std::chrono_literals;
using namespace test::media;

namespace {

constexpr ZarVideoSize kSize{1280, 720};
constexpr std::uint32_t kRate = 1'500'000;
constexpr int kFrames = 120;

const std::vector<ZarVideoFrame>& frames() {
  static const auto made = [] {
    std::vector<ZarVideoFrame> all;
    for (int i = 0; i < kFrames; ++i) all.push_back(scene(kSize, i));
    return all;
  }();
  return made;
}

struct Screen final : Receiver {
  void frame(ZarMediaFrame) override { shown.release(); }
  std::counting_semaphore<> shown{0};
};

void Shells(benchmark::State& state, const char* name) {
  const ZarCodec codec = codecNamed(name);
  const ZarCodecPlugIn plugIn = ZarCodecPlugInFind(codec, ovra5::TimerService::instance()).value();
  const auto sender = std::make_shared<Sender>();
  const auto screen = std::make_shared<Screen>();
  const auto encoder = plugIn.encoder(codec, false, sender);
  const auto decoder = plugIn.decoder(codec, screen);
  encoder->setTargetBitRate(kRate);
  for (auto frame = frames().begin(); state.KeepRunning(); ++frame) {
    encoder->encode(*frame);
    const auto packets = sender->take();
    for (const auto& sent : packets) decoder->receive(ZarRtpPacketRead(ZarRtpPacketWrite(sent.rtp)).value());
    if (!packets.empty() && !screen->shown.try_acquire_for(5s)) return state.SkipWithError("a frame was lost");
  }
}

void Bare(benchmark::State& state, decltype(&ZarVp8Compressor) compressorOf,
          decltype(&ZarVp8Decompressor) decompressorOf) {
  std::unique_ptr<ZarPictureCompressor> compressor;  // the shell, too, makes it at the first frame
  const auto decompressor = decompressorOf();
  for (auto frame = frames().begin(); state.KeepRunning(); ++frame) {
    if (!compressor) compressor = compressorOf({kSize}, {ZarVideoPayloadRate(kRate, 0), 150, 30});
    const auto time = std::chrono::duration_cast<std::chrono::microseconds>(frame->times.elapsed);
    benchmark::DoNotOptimize(decompressor->decompress(compressor->compress(*frame, time, false).value().bytes));
  }
}

void measure(benchmark::internal::Benchmark* run) {
  run->Iterations(kFrames)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(Shells, VP8, "VP8")->Apply(measure);
BENCHMARK_CAPTURE(Bare, VP8, ZarVp8Compressor, ZarVp8Decompressor)->Apply(measure);
BENCHMARK_CAPTURE(Shells, VP9, "preVP9")->Apply(measure);
BENCHMARK_CAPTURE(Bare, VP9, ZarVp9Compressor, ZarVp9Decompressor)->Apply(measure);
BENCHMARK_CAPTURE(Shells, H264, "H264")->Apply(measure);
BENCHMARK_CAPTURE(Bare, H264, ZarH264Compressor, ZarH264Decompressor)->Apply(measure);

}  // namespace
