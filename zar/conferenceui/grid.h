// How the tiles of one view are arranged: a table of arrangements, and the choice of the one that suits an area best.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "zar/conferenceui/geometry.h"

inline constexpr std::size_t kZarMostTilesInView = 32;

/// A tile of `size` by `size` cells, and the cell at its top left corner.
struct ZarConferenceTilesGridCell {
  int x = 0, y = 0, size = 1;
};

struct ZarConferenceTilesGridCandidate {
  int columns = 0, rows = 0;
  std::vector<ZarConferenceTilesGridCell> cells{};  ///< none is larger than the one before
  bool mayBeTransposed = true;

  /// No cell is left empty.
  bool isFull() const;
};

/// Empty for no tiles, and for more than a view holds.
std::span<const ZarConferenceTilesGridCandidate> ZarConferenceTilesGridTable(std::size_t tiles);

struct ZarConferenceTilesGrid {
  ZarVideoSize cellAspect{16, 9};
  /// The percent of a picture's width and height that must stay when it is cropped to fill its tile.
  std::uint32_t horizontalKeep = 100, verticalKeep = 100;
  /// An arrangement in which just the featured tiles are the large ones wins over all others.
  bool prefersExactFeaturedCount = true;
  bool filtersOrientation = false;  ///< whether `mayBeTransposed` is heeded
  bool prefersFullGrid = true;
};

/// How much may be cut away.
void ZarConferenceTilesGridSetCrop(ZarConferenceTilesGrid& grid, std::uint32_t horizontalPercent,
                                   std::uint32_t verticalPercent);

struct ZarConferenceTilesGridPlace {
  ZarTileRect rect{};      ///< from the area's top left corner
  unsigned sizeClass = 0;  ///< 0 for the largest tiles, 1 for the next …
};

/// One place for each tile; none when the table has no arrangement. With none featured, or more than there are, it
/// looks for tiles of one size.
std::vector<ZarConferenceTilesGridPlace> ZarConferenceTilesGridChoose(const ZarConferenceTilesGrid& grid,
                                                                      std::size_t tiles, std::size_t featured,
                                                                      int width, int height);
