#include "zar/deriduzuviz/participants/showplan.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

namespace {

bool isSized(const DarodStreamWish& wish) {
  return wish.mode == DarodShowMode::Static && wish.width != 0 && wish.height != 0 && wish.frameInterval > 0ns;
}

}  // namespace

DarodStreamWish DarodStreamWishesCombine(std::span<const DarodStreamWish> wishes) {
  DarodStreamWish all;
  for (const auto& wish : wishes) {
    if (wish.mode == DarodShowMode::Static) {
      all = {wish.mode, std::max(all.width, wish.width), std::max(all.height, wish.height),
             std::min(all.frameInterval, wish.frameInterval)};
    } else if (all.mode == DarodShowMode::Off) {
      all.mode = wish.mode;
    }
  }
  return all;
}

DarodShowPlan DarodShowPlanFor(const DarodStreamWish& before, const DarodStreamWish& now,
                               DarodShowPlan::Request whenOff) {
  using enum DarodShowPlan::Request;
  using enum DarodShowPlan::Constraints;
  DarodShowPlan plan;
  if (now == before) return plan;

  const bool wasStatic = before.mode == DarodShowMode::Static, isStatic = now.mode == DarodShowMode::Static;
  plan.staticCountChange = int{isStatic} - int{wasStatic};
  plan.constraints = isSized(now) ? Set : isSized(before) ? Remove : Keep;
  if (isStatic) {
    plan.request = !wasStatic || plan.constraints == Remove ? Show : None;
  } else {
    plan.request = now.mode == DarodShowMode::Dynamic ? Stop : whenOff;
  }
  return plan;
}

ZarVideoSinkConstraints DarodVideoSinkConstraintsConstruct(ZarVideoSinkId sink, std::uint32_t width,
                                                           std::uint32_t height, std::chrono::nanoseconds frameInterval,
                                                           bool isCamera) {
  constexpr std::chrono::nanoseconds kSecond = 1s;
  return {.sink = std::move(sink),
          .minWidth = std::min(width / 2, 320u),
          .maxWidth = width,
          .minHeight = std::min(height / 2, 180u),
          .maxHeight = height,
          .minFrameInterval = frameInterval,
          .maxFrameInterval = std::max(isCamera ? kSecond / 15 : kSecond, frameInterval / 2)};
}
