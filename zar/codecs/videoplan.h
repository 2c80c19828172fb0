// The video encoder's rules: which frames it takes, at which size, and what they may cost.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "base/timer/clock.h"
#include "platform/frames/videoframe.h"
#include "zar/codecs/pace/pace.h"
#include "zar/records/media/showrequest.h"

inline constexpr std::uint32_t kZarVideoClockRate = 90000;

/// IP, UDP, and RTP with its extension elements.
inline constexpr std::uint32_t kZarPacketHeadersSize = 28 + 12 + 16;

/// What a codec can't do, beyond the largest side that holds for all.
struct ZarPictureLimits {
  std::uint32_t step = 1;  ///< sides are multiples of it
  std::uint32_t smallestSide = 1;
  std::uint32_t mostMacroblocks = UINT32_MAX;
  std::uint32_t pixelsPerThread = 1280 * 720 / 2;  ///< what one core of a modest computer encodes 30 times a second
};

/// Kilobits per second for a good picture: 1,500 for 720p at 30.
std::uint32_t ZarVideoEstimateKbps(std::uint32_t width, std::uint32_t height, double fps);

/// Halves the input, at most twice, while it still covers the wanted size; then fits it to the codec.
ZarVideoSize ZarVideoChooseSize(ZarVideoSize input, const ZarShowRequest& request, const ZarPictureLimits& limits);

/// Which of these frames, from the smallest up, an encoder should return to when it has room again: those that leave it
/// the fewest pixels. None while it encodes all that the far end wants.
std::optional<ZarVideoSize> ZarVideoChooseLarger(const std::vector<ZarVideoSize>& frames, ZarVideoSize encoded,
                                                 const ZarShowRequest& request, const ZarPictureLimits& limits);

/// As many of those allowed as pay at this size: each more costs memory, wakings and some compression.
unsigned ZarVideoChooseThreads(ZarVideoSize size, unsigned allowed, const ZarPictureLimits& limits);

struct ZarVideoRateInputs {
  std::uint32_t largestKbps{};  ///< the estimate for the largest picture allowed
  std::uint32_t neededKbps{};   ///< the estimate at the size and rate that the far end wants
  std::uint32_t minimum{};
  std::optional<std::uint32_t> target{};
  std::optional<std::uint32_t> shownBandwidth{};
};

struct ZarVideoRates {
  std::uint32_t minimum{}, maximum{}, preferred{}, current{};
  bool isHeldBack = false;  ///< with more bandwidth it would spend more

  bool operator==(const ZarVideoRates&) const = default;
};

ZarVideoRates ZarVideoChooseRates(const ZarVideoRateInputs& inputs);

/// How many packets share one FEC packet at this loss (in 256ths); 0 for no protection.
std::uint8_t ZarVideoChooseFecGroup(std::uint8_t loss);

/// What is left for the codec after headers and protection.
std::uint32_t ZarVideoPayloadRate(std::uint32_t bitsPerSecond, std::uint8_t fecGroup);

/// From 1 to 5.
unsigned ZarVideoQuality(double coarseness);

/// Thins frames out to a wanted rate by their capture times, and measures the rate of those that pass.
class ZarFrameCadence {
 public:
  /// A rate of 0 wants every frame.
  bool admit(std::chrono::nanoseconds captured, std::uint32_t wantedRate);
  /// The camera goes on, but some of its frames don't come here. The time until the next says nothing about its rate.
  void pause() { last_.reset(); }

  /// Follows changes of more than a tenth, and is not moved by one pause. Nothing before a few frames have passed.
  std::optional<double> rate() const { return rate_; }

 private:
  void measure(std::chrono::nanoseconds interval);

  std::optional<std::chrono::nanoseconds> last_;
  std::chrono::nanoseconds due_{};
  std::deque<std::chrono::nanoseconds> intervals_;
  std::optional<double> rate_;
};

/// A picture, and the threads that share the work on it.
struct ZarEncodeWork {
  ZarVideoSize size{};
  unsigned threads = 1;
};

/// Compares the time that an encoder spends with the time between its frames.
class ZarEncodeLoad {
 public:
  /// After every five seconds of frames, the part of them that it has spent.
  std::optional<double> add(std::chrono::nanoseconds spent, double framesPerSecond);

  /// What part that would be with other work.
  static double expect(double load, const ZarEncodeWork& now, const ZarEncodeWork& next);

 private:
  std::chrono::nanoseconds spent_{}, due_{};
};

/// An estimate of the bandwidth grows to no more than a fifth above what is sent, and PACE gives a camera a larger
/// picture only when the estimate has room for it. A small or calm picture can't spend its rate, so after a bad minute
/// it would stay small for good. Its frames are therefore filled up, for as long as the rate keeps moving.
class ZarRateProbe {
 public:
  /// Takes the size of the next frame, and gives how many bytes to add to it. The rate gives each `budget`.
  std::size_t addFrame(std::size_t size, std::size_t budget, const ZarVideoRates& rates, ovra5::Clock::Time now);

 private:
  std::uint32_t rate_ = 0;
  ovra5::Clock::Time changed_{};
  std::int64_t debt_ = 0;  // what earlier frames took beyond their parts
};
