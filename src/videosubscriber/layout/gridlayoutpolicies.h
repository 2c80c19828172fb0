// The policies that search a grid: for every number of views there are a few candidates, and the one that covers most
// of the area wins.
#pragma once

#include <cstdint>
#include <vector>

#include "ktlite/layoutpolicy.h"

namespace ovra5::videoLayout {

struct GridSpec {
  std::uint32_t columns, rows;
};

/// A grid with one large cell for the speaker in its top left corner.
struct ActiveSpeakerLayoutSpec {
  std::uint32_t columns, rows;
  std::uint32_t speakerSpan;  ///< the large cell covers this many columns and rows
  bool rowMajor;              ///< the others are filled row by row, else column by column
};

class AbstractGridBasedLayoutPoliciy : public LayoutPolicy {
 public:
  static constexpr std::uint32_t kMaxViewCount = 16;

  std::uint32_t maxRemoteCameraViewCount(bool withLocalCamera, bool withSharing) const override;
  void arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t remoteCount, std::uint32_t slotCount,
               Aspect selfAspect, bool hasSharing, bool hasSelf, bool fullFlat) const override;

 protected:
  using Rects = std::vector<KtLayoutRect_tag>;

  /// Appends the cells of the best grid for this many views.
  virtual void fitGrid(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t cellCount, bool withSharing) const = 0;
  /// Whether the self view lies over a single other view even when that is the share.
  virtual bool prefersSelfViewInset() const = 0;
};

template <class Spec>
class GridBasedLayoutPoliciy : public AbstractGridBasedLayoutPoliciy {
 protected:
  /// The candidates for one view, for two views, and so on up to kMaxViewCount.
  using Table = std::vector<std::vector<Spec>>;

  void fitGrid(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t cellCount, bool withSharing) const override;
  /// The shape of the cells where the area is too narrow for 16:9.
  virtual Aspect narrowestCellAspect() const = 0;
  virtual const Table& gridSpecTable(bool withSharing) const = 0;
  virtual void placeCells(Rects& rects, const Spec& spec, const KtLayoutRect_tag& grid,
                          std::uint32_t cellCount) const = 0;
};

extern template class GridBasedLayoutPoliciy<ActiveSpeakerLayoutSpec>;
extern template class GridBasedLayoutPoliciy<GridSpec>;

class ActiveSpeakerLayoutPolicy final : public GridBasedLayoutPoliciy<ActiveSpeakerLayoutSpec> {
 public:
  bool isActiveSpeakerMode() const override { return true; }
  bool isFullFlatLayout() const override { return false; }

 private:
  bool prefersSelfViewInset() const override { return false; }
  Aspect narrowestCellAspect() const override { return {1, 1}; }
  const Table& gridSpecTable(bool withSharing) const override;
  void placeCells(Rects& rects, const ActiveSpeakerLayoutSpec& spec, const KtLayoutRect_tag& grid,
                  std::uint32_t cellCount) const override;
};

class FlatLayoutPolicy : public GridBasedLayoutPoliciy<GridSpec> {
 public:
  bool isActiveSpeakerMode() const override { return false; }
  bool isFullFlatLayout() const override { return false; }

 protected:
  bool prefersSelfViewInset() const override { return true; }
  Aspect narrowestCellAspect() const override { return {5, 4}; }
  const Table& gridSpecTable(bool withSharing) const override;
  void placeCells(Rects& rects, const GridSpec& spec, const KtLayoutRect_tag& grid,
                  std::uint32_t cellCount) const override;
};

/// The self view always has a cell of its own.
class FullFlatLayoutPolicy final : public FlatLayoutPolicy {
 public:
  bool isFullFlatLayout() const override { return true; }

 private:
  const Table& gridSpecTable(bool withSharing) const override;
};

}  // namespace ovra5::videoLayout
