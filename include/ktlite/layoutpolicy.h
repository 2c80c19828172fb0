// Where the views of a meeting go inside the layout area.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "ktlite/export.h"
#include "ktlite/types.h"

namespace ovra5::videoLayout {

/// One way to arrange views. The library's own policies are constants of IVideoSubscriber; an application may pass a
/// policy of its own.
class KTLITE_API LayoutPolicy {
 public:
  /// The rectangles that `arrange` fills: one for each remote camera in the caller's order, one for the shown share and
  /// one for the self view. Four zeros mean "not placed".
  struct Layout {
    std::vector<KtLayoutRect_tag> rects;
    KtLayoutRect_tag sharingRect;
    KtLayoutRect_tag selfRect;
  };
  using Aspect = std::pair<std::uint32_t, std::uint32_t>;  ///< width, height

  LayoutPolicy() = default;
  LayoutPolicy(const LayoutPolicy&) = default;
  LayoutPolicy& operator=(const LayoutPolicy&) = default;
  virtual ~LayoutPolicy() = default;

  /// Whether the remote cameras are ordered by who speaks, while nobody shares.
  virtual bool isActiveSpeakerMode() const = 0;
  /// Whether the self view always takes a cell of its own instead of lying over a single other view.
  virtual bool isFullFlatLayout() const = 0;
  /// How many remote cameras fit beside these other views.
  virtual std::uint32_t maxRemoteCameraViewCount(bool withLocalCamera, bool withSharing) const = 0;
  /// Fills `layout`, which comes empty. `slotCount` is the most cameras that may appear, the own one included, for a
  /// policy whose cells keep their size; `fullFlat` is what `isFullFlatLayout` says. Called on a thread of the engine.
  virtual void arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t remoteCount, std::uint32_t slotCount,
                       Aspect selfAspect, bool hasSharing, bool hasSelf, bool fullFlat) const = 0;
};

}  // namespace ovra5::videoLayout
