// Decides from the processor load when the limits become stricter and when they are eased. Knows no thread and no
// clock.
#pragma once

#include <optional>

#include "base/timer/clock.h"
#include "src/limitter/limittersetting.h"
#include "src/limitter/valuesmoother.h"

namespace ovra5::core::conference::limitter {

class LoadJudge {
 public:
  explicit LoadJudge(const LimitterSetting& setting);

  /// 1 for one row stricter, -1 for one row back, 0 to stay.
  int judge(Clock::Time time, double systemCpuUsage);
  /// The hold times begin anew; the samples of the average stay.
  void reset();

 private:
  /// How long the average has been on one side of a threshold.
  class Side {
   public:
    explicit Side(const CpuUsageThreshold& threshold) : threshold_(threshold) {}
    double threshold() const { return threshold_.value; }
    /// True each time the average has stayed long enough for a step; to be called while it does stay.
    bool isDue(Clock::Time time);
    void leave();

   private:
    const CpuUsageThreshold threshold_;
    std::optional<Clock::Time> since_;
    bool hasStepped_ = false;
  };

  ValueSmoother smoother_;
  Side higher_, lower_;
};

}  // namespace ovra5::core::conference::limitter
