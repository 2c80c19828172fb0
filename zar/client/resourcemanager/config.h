// The numbers by which a resource manager decides.
#pragma once

#include <chrono>
#include <cstdint>

struct ZarResourceManagerEncodeParams {
  std::uint32_t pixelsPerBit = 17;
  std::uint64_t sinkPixelRate = 1'944'000;     ///< what one remote picture is reckoned to need
  std::chrono::milliseconds sendHold{10'000};  ///< of normal usage, after which a first source counts as settled

  // The capability tables: every height, each at the highest frame rate divided by `firstDivider` and the next numbers.
  std::uint32_t minHeight = 180, heightStep = 90, maxHeight = 2160;
  std::uint32_t minFrameRate = 7, firstDivider = 1, maxFrameRate = 30;

  std::uint32_t aspectWidth = 16, aspectHeight = 9;
  std::uint32_t frameRateStepNumerator = 1, frameRateStepDenominator = 1;  ///< within a source's range of frame rates
};

struct ZarResourceManagerUtilizationParams {
  std::chrono::milliseconds cpuPeriod{1000};
  std::uint32_t cpuSamples = 50;                 ///< so many in a row must be high, or low; at most 100
  std::chrono::milliseconds cpuSilence{10'000};  ///< after a report
  std::uint32_t cpuHigh = 90, cpuLow = 70;       ///< percent

  // How the share of the machine that video may use, in percent, follows.
  std::uint32_t increaseStep = 5;
  float decreaseFloor = 1.0F, decreaseFactor = 0.8F;

  std::uint32_t cpuMultiplierNumerator = 1, cpuMultiplierDenominator = 1;  ///< the user's correction of the score
};

/// For one direction. The measurement is quick while it is starting and slow once it is steady.
struct ZarResourceManagerRateParams {
  std::chrono::milliseconds startingPeriod{250}, steadyPeriod{250};
  std::chrono::milliseconds startingWindow{500}, steadyIncreaseWindow{5000}, steadyDecreaseWindow{5000};
  std::chrono::milliseconds startingHold{500}, steadyHold{2000};  ///< after a report
  std::chrono::milliseconds startingLength{10'000};
  std::uint32_t rateFactorNumerator = 1, rateFactorDenominator = 1;
  std::uint32_t maxVideoBitrate = 90'000'000;  ///< until something has been measured
};

struct ZarResourceManagerConfig {
  ZarResourceManagerEncodeParams encodeParams{};
  ZarResourceManagerUtilizationParams utilizationParams{};
  ZarResourceManagerRateParams sendRateParams{}, recvRateParams{};
};

/// False for a period, step or divisor of 0, and for a range that is upside down or absurd.
bool ZarResourceManagerConfigIsValid(const ZarResourceManagerConfig& config);
