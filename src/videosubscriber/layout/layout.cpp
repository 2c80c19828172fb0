#include "src/videosubscriber/layout/layout.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "base/log/log.h"

namespace ovra5::videoLayout {
namespace {

/// What an application gives as an area need not be one: a negative or endless side counts as 0.
KtLayoutRect_tag usable(KtLayoutRect_tag area) {
  for (double* side : {&area.width, &area.height}) {
    if (!std::isfinite(*side) || *side < 0) *side = 0;
  }
  return area;
}

}  // namespace

KtLayoutRect_tag AffineMap::operator()(const KtLayoutRect_tag& rect) const {
  KtLayoutRect_tag mapped{rect.x * scaleX + offsetX, rect.y * scaleY + offsetY, rect.width * scaleX,
                          rect.height * scaleY};
  if (scaleX < 0) {
    mapped.x += mapped.width;
    mapped.width = -mapped.width;
  }
  if (scaleY < 0) {
    mapped.y += mapped.height;
    mapped.height = -mapped.height;
  }
  return mapped;
}

Layout::Layout(const boost::shared_ptr<LayoutPolicy>& policy) : policy_(policy) {
  if (!policy) throw std::invalid_argument("a layout needs a policy");
  constexpr std::uint32_t kUsualMost = 64;  // an application's policy may say "any number"
  rects.reserve(std::min(policy->maxRemoteCameraViewCount(false, false), kUsualMost));
}

bool Layout::setSelfAspectRatio(LayoutPolicy::Aspect aspect) {
  if (aspect == selfAspect_ || aspect.first == 0 || aspect.second == 0) return false;
  selfAspect_ = aspect;
  return true;
}

void Layout::remake(std::uint32_t remoteCount, std::uint32_t slotCount, const KtLayoutRect_tag& area, bool hasSharing,
                    bool hasSelf, const TransformViewPort& viewport) {
  const bool isFullFlat = policy_->isFullFlatLayout();
  KT_LOG(logLevel::Info, "fuillFlatLayout : %s", isFullFlat ? "true" : "false");

  rects.clear();
  sharingRect = selfRect = {};
  policy_->arrange(*this, usable(viewport.toLayout(area)), remoteCount, slotCount, selfAspect_, hasSharing, hasSelf,
                   isFullFlat);

  for (KtLayoutRect_tag& rect : rects) rect = viewport.fromLayout(rect);
  sharingRect = viewport.fromLayout(sharingRect);
  selfRect = viewport.fromLayout(selfRect);
}

void Layout::applyTo(const Targets& remoteTargets, const boost::shared_ptr<ILayoutTarget>& sharingTarget,
                     const boost::shared_ptr<ILayoutTarget>& selfTarget) const {
  const KtLayoutRect_tag surplus = rects.empty() ? KtLayoutRect_tag{0, 0, 1, 1} : rects.back();
  for (std::size_t i = 0; i < remoteTargets.size(); ++i) {
    remoteTargets[i]->setLayoutRect(i < rects.size() ? rects[i] : surplus);
  }
  if (sharingTarget) sharingTarget->setLayoutRect(sharingRect);
  if (selfTarget) selfTarget->setLayoutRect(selfRect);
}

}  // namespace ovra5::videoLayout
