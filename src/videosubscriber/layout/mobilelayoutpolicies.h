// The policies for small, often tall screens.
#pragma once

#include "ktlite/layoutpolicy.h"

namespace ovra5::videoLayout {

class MobileLayoutPolicy : public LayoutPolicy {
 public:
  static constexpr std::uint32_t kMaxViewCount = 7;  ///< besides a share

  bool isActiveSpeakerMode() const override { return true; }
  std::uint32_t maxRemoteCameraViewCount(bool withLocalCamera, bool /*withSharing*/) const override {
    return kMaxViewCount - withLocalCamera;
  }
};

/// A ready-made arrangement for the number of views and the shape of the area; with a share, that share and a strip of
/// small cells along the short side.
class MobileFlatLayoutPolicy final : public MobileLayoutPolicy {
 public:
  bool isFullFlatLayout() const override { return false; }
  void arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t remoteCount, std::uint32_t slotCount,
               Aspect selfAspect, bool hasSharing, bool hasSelf, bool fullFlat) const override;
};

/// Only a strip of small cells, along the long side. Shares are not placed.
class MobileFullFlatLayoutPolicy final : public MobileLayoutPolicy {
 public:
  bool isFullFlatLayout() const override { return true; }
  void arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t remoteCount, std::uint32_t slotCount,
               Aspect selfAspect, bool hasSharing, bool hasSelf, bool fullFlat) const override;
};

}  // namespace ovra5::videoLayout
