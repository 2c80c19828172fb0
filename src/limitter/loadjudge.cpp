#include "src/limitter/loadjudge.h"

namespace ovra5::core::conference::limitter {

LoadJudge::LoadJudge(const LimitterSetting& setting)
    : smoother_(setting.averageWindowSize), higher_(setting.higherThreshold), lower_(setting.lowerThreshold) {}

int LoadJudge::judge(Clock::Time time, double systemCpuUsage) {
  smoother_.add(systemCpuUsage);
  const double average = smoother_.average();
  if (average >= higher_.threshold()) {
    lower_.leave();
    return higher_.isDue(time) ? 1 : 0;
  }
  higher_.leave();
  if (average <= lower_.threshold()) return lower_.isDue(time) ? -1 : 0;
  lower_.leave();
  return 0;
}

void LoadJudge::reset() {
  higher_.leave();
  lower_.leave();
}

bool LoadJudge::Side::isDue(Clock::Time time) {
  if (!since_) since_ = time;
  const auto wait = static_cast<std::uint32_t>(hasStepped_ ? threshold_.update : threshold_.trigger);
  if (time - *since_ < std::chrono::milliseconds(wait)) return false;
  since_.reset();
  hasStepped_ = true;
  return true;
}

void LoadJudge::Side::leave() {
  since_.reset();
  hasStepped_ = false;
}

}  // namespace ovra5::core::conference::limitter
