#pragma once

#include "src/limitter/limitedvalues.h"

namespace ovra5::core::conference {

/// Who receives the limits that the processor load imposes. Each value is told when it changes.
class IKtClientLimitable {
 public:
  virtual ~IKtClientLimitable() = default;
  virtual void limitLocalCameraResolution(const limitter::LimitedResolution& limit) = 0;
  virtual void limitLocalCameraFrameRate(const limitter::LimitedFrameRate& limit) = 0;
  virtual void limitCameraViewCount(const limitter::LimitedViewCount& limit) = 0;
  virtual void limitSendBitRateKbps(const limitter::LimitedSendBitRateKbps& limit) = 0;
  virtual void limitReceiveBitRateKbps(const limitter::LimitedReceiveBitRateKbps& limit) = 0;
};

}  // namespace ovra5::core::conference
