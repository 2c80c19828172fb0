#include <benchmark/benchmark.h>

#include <functional>

#include "base/rxcpp/rx.hpp"

namespace {

// With a second thread the C library takes its locks and counts references for real, as in every engine.
const bool hasThreads = [] {
  rxcpp::schedulers::make_event_loop().create_worker().schedule([] {});
  return rxcpp::schedulers::event_loop::wait_until_idle();
}();

// What a chain costs that needs no locks and no subscribers: three calls that the compiler can't see through.
void ThreeCalls(benchmark::State& state) {
  long sum = 0;
  const std::function<void(int)> handler = [&](int value) { sum += value; };
  const std::function<void(int)> distinct = [&, last = -1](int value) mutable {
    if (std::exchange(last, value) != value) handler(value);
  };
  const std::function<void(int)> map = [&](int value) { distinct(value + 1); };
  int value = 0;
  for (auto _ : state) map(++value);
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(ThreeCalls);

void EmitThroughMapAndDistinct(benchmark::State& state) {
  long sum = 0;
  const rxcpp::subjects::subject<int> subject;
  const auto subscription = subject.get_observable()
                                .map([](int value) { return value + 1; })
                                .distinct_until_changed()
                                .subscribe([&](int value) { sum += value; });
  int value = 0;
  for (auto _ : state) subject.on_next(++value);
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(EmitThroughMapAndDistinct);

void EmitBehavior(benchmark::State& state) {
  long sum = 0;
  const rxcpp::subjects::behavior<int> subject(0);
  const auto subscription = subject.get_observable().subscribe([&](int value) { sum += value; });
  int value = 0;
  for (auto _ : state) subject.on_next(++value);
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(EmitBehavior);

}  // namespace
