// What a frame costs between the stack's listener and a view.
#include <benchmark/benchmark.h>

#include <cstring>
#include <functional>
#include <vector>

#include "src/darod/framestream.h"
#include "src/darod/run.h"
#include "tests/simulation/picture.h"

namespace {

using namespace ovra5::core::conference;
using simulation::Picture;

// With a second thread the C library takes its locks and counts references for real, as in every engine.
const bool hasThreads = [] {
  rxcpp::schedulers::make_event_loop().create_worker().schedule([] {});
  return rxcpp::schedulers::event_loop::wait_until_idle();
}();

const DarodVideoFrame& frame() {
  static Picture picture(Picture::Motif::Person, "benchmark", 1920, 1080);
  return picture.next();
}

// The limit: the frame is described and handed over by a call that the compiler can't see through.
void BareCall(benchmark::State& state) {
  std::uint64_t sum = 0;
  const std::function<void(const TemporaryRemoteVideoFrame&)> view = [&](const auto& each) { sum += each.pitch0; };
  const auto& source = frame();
  for (auto _ : state) {
    TemporaryRemoteVideoFrame description;
    convertFrame(description, source);
    view(description);
  }
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(BareCall);

void ThroughTheAdapter(benchmark::State& state) {
  std::uint64_t sum = 0;
  const auto run =
      std::make_shared<DarodRun>(ovra5::ManagerLifecycle::Run(), nullptr,
                                 rxcpp::schedulers::make_event_loop().create_worker(), DarodRun::Errors(), nullptr);
  DarodVideoFrameStream<TemporaryRemoteVideoFrame> frames;
  const std::function<void(const DarodVideoFrame&)> listener =
      run->callback([&](DarodRun&, const DarodVideoFrame& each) { frames.pushFrame(each); });
  frames.start();
  frames.rxFrame().subscribe([&](const TemporaryRemoteVideoFrame& each) { sum += each.pitch0; });
  const auto& source = frame();
  for (auto _ : state) listener(source);
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(ThroughTheAdapter);

// What one copy of the picture would cost.
void CopyOfThePixels(benchmark::State& state) {
  const auto* const pixels = DarodVideoFrameGetData(frame());
  std::vector<std::uint8_t> copy(1920 * 1080 * 3 / 2);
  for (auto _ : state) {
    std::memcpy(copy.data(), pixels, copy.size());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(CopyOfThePixels);

}  // namespace
