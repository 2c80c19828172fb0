// What a log call costs: dropped by its level, written, and the bare spdlog sink that sets the limit.
#include <benchmark/benchmark.h>
#include <spdlog/logger.h>
#include <spdlog/sinks/rotating_file_sink.h>

#include "base/log/log.h"
#include "tests/kit/files.h"

using ovra5::core::conference::ConferenceLogger;

static void dropped(benchmark::State& state) {
  ConferenceLogger::setThreshold(ConferenceLogger::kEngine, 3);
  int number = 0;
  for (auto _ : state) KT_LOG(logLevel::Debug, "Error Code : %d %s", ++number, "text");
}
BENCHMARK(dropped);

static void written(benchmark::State& state) {
  const test::ScratchFolder folder;
  ConferenceLogger::setThreshold(ConferenceLogger::kEngine, 8);
  ConferenceLogger::setup(folder.path().c_str(), "bench_", 1, 1u << 30, 1);
  const int level = static_cast<int>(state.range(0));
  int number = 0;
  for (auto _ : state) KT_LOG(level, "Error Code : %d %s", ++number, "text");
  // The folder is destroyed only at the return, so the log is shut down while its folder still
  // exists.
  ConferenceLogger::shutdown();
}
BENCHMARK(written)->ArgName("level")->Arg(3)->Arg(5);

static void bareSink(benchmark::State& state) {
  const test::ScratchFolder folder;
  // Made after the folder and so destroyed before it. A file may grow to 1 GiB, which keeps
  // rotation out of the figures unless a run writes more than that.
  spdlog::logger logger("bench",
                        std::make_shared<spdlog::sinks::rotating_file_sink_mt>(folder / "bare.log", 1u << 30, 1));
  const bool flush = state.range(0) != 0;
  int number = 0;
  for (auto _ : state) {
    logger.critical("Error Code : {} {}", ++number, "text");
    // Without this a line may stay in the stdio buffer, so the two arguments compare a write to
    // the system for each line with formatting and buffering alone.
    if (flush) logger.flush();
  }
}
BENCHMARK(bareSink)->ArgName("flush")->Arg(1)->Arg(0);
