// One frame of 720p at 1.5 Mbit/s: through encoder, packets and decoder, and through the codec's own calls with the
// same settings. Those include one copy of the decoded picture, since the libraries use their memory again. Both count
// the processor time of all threads.

#include <semaphore>

#include <benchmark/benchmark.h>

#include "base/timer/timerservice.h"
#include "platform/codecs/videocodec.h"
#include "platform/synthetic/picture.h"
#include "tests/kit/processortime.h"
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

/// What the rows of zar/codecs/plugins.cpp say of their codecs: pixels in a second for each point of the CPU score. The
/// score is a rough measure itself, so these are relative to VP9, which costs the most and has the usual ones. The
/// codecs differ by the picture too, so there are two: a panning texture, and what the synthetic camera shows.
void Factors(benchmark::State& state) {
  constexpr double kUsualEncodeFactor = 2970, kUsualDecodeFactor = 8910;
  constexpr unsigned kUsualEffort = 2;
  ZarBufferPool pool;
  std::vector<ZarVideoFrame> drawn;
  for (std::uint32_t i = 0; i < kFrames; ++i) drawn.push_back(ZarPictureDraw({1, i}, kSize, pool).value());

  struct Costs {
    double encoding = 0, decoding = 0;
  };
  const auto costsOf = [&](decltype(&ZarVp8Compressor) compressorOf, decltype(&ZarVp8Decompressor) decompressorOf) {
    Costs costs;
    for (const auto& pictures : {frames(), drawn}) {
      const auto compressor = compressorOf({.size = kSize, .effort = kUsualEffort}, {kRate, 150, 30});
      const auto decompressor = decompressorOf();
      for (int i = 0; i < kFrames; ++i) {
        std::span<const std::uint8_t> bytes;
        costs.encoding += test::processorTimeOf([&] {
                            bytes = compressor->compress(pictures.at(i), i * 33'333us, false).value().bytes;
                          }) /
                          1.0ms;
        if (!bytes.empty()) costs.decoding += test::processorTimeOf([&] { decompressor->decompress(bytes); }) / 1.0ms;
      }
    }
    return Costs{costs.encoding / (2 * kFrames), costs.decoding / (2 * kFrames)};
  };
  for (auto _ : state) {
    const Costs usual = costsOf(ZarVp9Compressor, ZarVp9Decompressor);
    const auto report = [&](const std::string& codec, const Costs& costs) {
      state.counters[codec + "_encode_ms"] = costs.encoding;
      state.counters[codec + "_decode_ms"] = costs.decoding;
      state.counters[codec + "_encode_factor"] = kUsualEncodeFactor * usual.encoding / costs.encoding;
      state.counters[codec + "_decode_factor"] = kUsualDecodeFactor * usual.decoding / costs.decoding;
    };
    report("VP9", usual);
    report("VP8", costsOf(ZarVp8Compressor, ZarVp8Decompressor));
    report("H264", costsOf(ZarH264Compressor, ZarH264Decompressor));
  }
}
BENCHMARK(Factors)->Iterations(1)->Unit(benchmark::kSecond);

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
