// One layout policy together with the rectangles that it last gave.
#pragma once

#include <cstdint>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/layoutpolicy.h"

namespace ovra5::videoLayout {

/// Scales and shifts rectangles. A negative scale mirrors; the result still has a width and height of 0 or more.
struct AffineMap {
  double scaleX = 1, scaleY = 1, offsetX = 0, offsetY = 0;
  KtLayoutRect_tag operator()(const KtLayoutRect_tag& rect) const;
};

/// From the application's coordinates to those in which policies work, and back.
struct TransformViewPort {
  AffineMap toLayout, fromLayout;
};

/// Has no lock of its own. Whoever guards one with a mutex copies it under the lock and calls `applyTo` on the copy,
/// because the targets call handlers of the application.
class Layout : public LayoutPolicy::Layout {
 public:
  /// What receives a rectangle: every view.
  class ILayoutTarget {
   public:
    virtual ~ILayoutTarget() = default;
    virtual void setLayoutRect(const KtLayoutRect_tag& rect) = 0;
  };
  using Targets = std::vector<boost::shared_ptr<ILayoutTarget>>;

  /// Throws std::invalid_argument without a policy.
  explicit Layout(const boost::shared_ptr<LayoutPolicy>& policy);
  virtual ~Layout() = default;
  Layout(const Layout&) = default;
  Layout& operator=(const Layout&) = default;

  const boost::shared_ptr<LayoutPolicy>& getPolicy() const { return policy_; }

  /// False when nothing changed, also for an aspect with a zero side, which is ignored.
  bool setSelfAspectRatio(LayoutPolicy::Aspect aspect);

  /// Computes the rectangles anew.
  void remake(std::uint32_t remoteCount, std::uint32_t slotCount, const KtLayoutRect_tag& area, bool hasSharing,
              bool hasSelf, const TransformViewPort& viewport = {});

  /// Hands the rectangles out. Remote views beyond the last rectangle share it; the other two targets may be empty.
  void applyTo(const Targets& remoteTargets, const boost::shared_ptr<ILayoutTarget>& sharingTarget,
               const boost::shared_ptr<ILayoutTarget>& selfTarget) const;

 private:
  boost::shared_ptr<LayoutPolicy> policy_;
  LayoutPolicy::Aspect selfAspect_{16, 9};
};

}  // namespace ovra5::videoLayout
