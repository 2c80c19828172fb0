// How the send bandwidth is divided: first among audio, cameras and shares, then among the senders of each. Rates are
// bits per second and delays milliseconds.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "zar/records/media/source.h"

/// How much delay a stream bears. Each class has a shaper, under this index.
enum ZarDelayTolerance : std::size_t { kZarAudioClass, kZarCameraClass, kZarShareClass };
inline constexpr std::size_t kZarClassCount = 3;

std::optional<ZarDelayTolerance> ZarSourceTypeGetDelayTolerance(ZarSourceType type);

/// The delay of a queue that holds packets and has no rate.
inline constexpr std::uint32_t kZarQueueStalled = std::numeric_limits<std::uint32_t>::max();

struct ZarBandwidthDemand {
  struct Class {
    unsigned senders{};                  ///< those that are enabled
    std::uint64_t wanted{};              ///< the sum of their largest rates
    std::uint64_t minimum{}, maximum{};  ///< the ranges of all its encoders, summed
  };

  std::uint32_t available{};
  std::array<Class, kZarClassCount> classes{};
  unsigned cameraFrameRate{};
  std::uint32_t cameraQueueDelay{};
  unsigned shareQuality{};  ///< of the best share, 1 to 5
  std::uint32_t shareQueueDelay{};
  std::uint32_t shareQueueAge{};     ///< of its oldest packet
  std::uint32_t shareDelayMemory{};  ///< from the last plan
};

struct ZarBandwidthPlan {
  std::array<std::uint32_t, kZarClassCount> allocation{};  ///< for the shapers
  std::array<std::uint32_t, kZarClassCount> target{};      ///< for the encoders
  std::optional<std::uint32_t> cameraDelayLevel{};         ///< from here on the cameras' shaper drops
  std::uint32_t shareDelayMemory{};
};

ZarBandwidthPlan ZarPlanBandwidth(const ZarBandwidthDemand& demand);

/// How many percent a queue of this delay is worth: 5 to 100.
std::uint32_t ZarReallocationCurve(std::uint32_t delay);

struct ZarSenderDemand {
  std::uint32_t minimum{}, maximum{};
  std::uint32_t sending{};    ///< what it really sends
  std::uint32_t allocated{};  ///< what it was given last; 0 before its encoder has started

  /// How much of its allocation it uses, in percent.
  std::uint64_t utilization() const { return allocated ? std::uint64_t{sending} * 100 / allocated : 100; }
};

/// One move of the division among senders, for the log.
struct ZarDivisionStep {
  enum Kind { Proportional, Capped, Raised, GaveBack, Settling, ToppedUp, BelowMinimum } kind;
  std::size_t sender;
  std::uint64_t ratio, allocation, reserve, borrowed;
};

/// What each sender gets of `total`, by what it may use and does use: at least its minimum, or else 0. Empty when
/// none of them may use anything.
std::vector<std::uint32_t> ZarDivideBitRate(std::span<const ZarSenderDemand> senders, std::uint32_t total,
                                            std::vector<ZarDivisionStep>* steps = nullptr);
