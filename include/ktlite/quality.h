// What quality control tells the application.
#pragma once

#include <cstdint>

/// Which limits hold down what is sent and received; a flag is 1 while it does.
struct KtAppStreamAlarm_teg {
  std::uint32_t reserved0 = 0;
  std::uint8_t TxDownSamplingResolutionCPU = 0;
  std::uint8_t TxReducedFPSCPU = 0;
  std::uint8_t RxSourcesReducedBandWidth = 0;
  std::uint8_t reserved1[2] = {};
  std::uint8_t RxResolutionReducedCPU = 0;
  std::uint8_t RxSourcesReducedCPU = 0;
  std::uint8_t reserved2[21] = {};
};
static_assert(sizeof(KtAppStreamAlarm_teg) == 32);

/// The limits in force: what was asked for and what quality control made of it.
struct KtInternalInformation_tag {
  std::uint32_t manualLocalCameraWidth = 0;
  std::uint32_t manualLocalCameraHeight = 0;
  std::uint32_t manualLocalCameraFrameRate = 1;
  std::uint32_t manualMaxCameraViewCount = 0;
  std::uint32_t manualMaxSendBitRateKbps = 0;
  std::uint32_t manualMaxReceiveBitRateKbps = 0;
  std::uint32_t adjustedLocalCameraWidth = 0;
  std::uint32_t adjustedLocalCameraHeight = 0;
  std::uint32_t adjustedLocalCameraFrameRate = 1;
  std::uint32_t adjustedMaxViewCount = 0;
  std::uint32_t adjustedMaxSendBitRateKbps = 0;
  std::uint32_t adjustedMaxReceiveBitRateKbps = 0;
  bool operator==(const KtInternalInformation_tag&) const = default;
};
