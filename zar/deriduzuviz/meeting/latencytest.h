// Finds the nearest router before a sign-in: it fetches the portal's list of pools, which calls the routers reflectors,
// and asks two of each pool how they see us.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zar/deriduzuviz/meeting/transport.h"

/// One probe.
struct DarodLatencyTestData {
  std::string name{}, host{};
  std::uint16_t port = 0;
  double latitude = 0, longitude = 0;                 ///< of its pool, in degrees
  std::optional<std::chrono::nanoseconds> latency{};  ///< nothing: no answer
  std::string result{};                               ///< our address, as the reflector saw it
};

inline constexpr std::size_t kDarodLatencyTestMaxProbes = 64;

/// Two probes for each address of two neighbouring reflectors of every pool; `random` picks the first. None for a list
/// that can't be read.
std::vector<DarodLatencyTestData> DarodLatencyTestPlan(std::string_view list, std::uint16_t port, std::uint32_t random);

/// Null when none has answered. Of equals, the first.
const DarodLatencyTestData* DarodLatencyTestFastest(const std::vector<DarodLatencyTestData>& probes);

struct DarodLatencyTestSetup {
  std::string listUrl{};
  ovra5::http::Proxy webProxy{};
  std::uint16_t probePort = 443;
  std::chrono::nanoseconds timeout = std::chrono::milliseconds(500);  ///< from the arrival of the list
  /// Called at once with the first probe that is answered; may be empty.
  std::function<void(const DarodLatencyTestData&)> firstAnswered{};
};

/// Dropping it ends the test.
struct DarodLatencyTest;

/// `done` is called once, on a thread of the test's own, and must not wait for whoever drops the test.
std::shared_ptr<DarodLatencyTest> DarodLatencyTestGetConfigAndRun(
    const DarodTransport& transport, DarodLatencyTestSetup setup,
    std::function<void(const std::vector<DarodLatencyTestData>&)> done);
