// Any bytes as the settings files of the adjuster and of the limitter give values with which their rules can work.
#include <cstdlib>

#include "src/adjust/adjusterrules.h"
#include "src/limitter/loadjudge.h"
#include "tests/kit/files.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace ovra5::core::conference;
  static const auto file = test::fileInMemory();
  test::writeFile(file, std::string(data, data + size));

  const adjust::AdjusterInputs inputs{.localCameraViewCount = 1, .remoteCameraCount = 20, .sharingViewCount = 2};
  const auto adjusted = adjust::adjustedFor(inputs, adjust::readAdjusterSetting(file));
  if (adjusted.maxViewCounts.maxViewCount.value > inputs.manualMaxCameraViewCount) std::abort();

  const auto setting = limitter::readLimitterSetting(file);
  if (setting.limitterOptions.empty()) std::abort();
  limitter::LoadJudge judge(setting);
  ovra5::Clock::Time time;
  for (const double load : {100, 100, 100, 0, 0, 0, 0, 0}) judge.judge(time += std::chrono::seconds(10), load);
  return 0;
}
