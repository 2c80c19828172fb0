#pragma once

#include <cstdint>

#include "base/rxcpp/rx.hpp"

namespace ovra5::core::conference {

/// Where quality control applies its results, and what it needs to know about the views. The streams begin with the
/// present value.
class IKtClientAdjustable {
 public:
  virtual ~IKtClientAdjustable() = default;
  virtual bool changeLocalCameraVideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate) = 0;
  virtual bool changeMaxSendBitRateKbps(std::uint32_t kbps) = 0;
  virtual bool changeMaxReceiveBitRateKbps(std::uint32_t kbps) = 0;
  virtual void changeMaxRemoteCameraViewCount(std::uint32_t count) = 0;
  virtual rxcpp::observable<std::uint32_t> rxLocalCameraViewCount() = 0;  ///< 1 while the local camera's view is shown
  virtual rxcpp::observable<std::uint32_t> rxRemoteCameraCount() = 0;     ///< participants with a camera
  virtual rxcpp::observable<std::uint32_t> rxSharingViewCount() = 0;      ///< 1 while a share is shown
};

}  // namespace ovra5::core::conference
