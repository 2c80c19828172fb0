// A row of small tiles that can be dragged sideways, coasts on, and springs back from beyond its ends.
#pragma once

#include <cstddef>

#include "base/timer/clock.h"
#include "zar/conferenceui/geometry.h"

struct ZarConferenceTilesStrip {
  enum class Motion { Still, Dragged, Coasting };

  ZarTileRect rect{};
  int tileWidth = 0;
  double offset = 0;            ///< the left edge of the first tile
  double lower = 0, upper = 0;  ///< where the offset may rest
  Motion motion = Motion::Still;
  double velocity = 0;  ///< points per second
  ovra5::Clock::Time lastMoved{};

  bool canScrollLeft() const { return offset < upper; }
  bool canScrollRight() const { return lower < offset; }
};

/// Tiles that fit are centred.
void ZarConferenceTilesLayoutStrip(ZarConferenceTilesStrip& strip, const ZarTileRect& rect, std::size_t tiles,
                                   ZarVideoSize cellAspect);

struct ZarStripPlace {
  ZarTileRect rect{};
  bool isInSight = false;
  bool isScrolledOut = false;  ///< more than the strip's width away, where it waits
};

ZarStripPlace ZarConferenceTilesPlaceInStrip(const ZarConferenceTilesStrip& strip, std::size_t index);

void ZarConferenceTilesDragStrip(ZarConferenceTilesStrip& strip, int by, ovra5::Clock::Time now);
/// Once in each frame.
void ZarConferenceTilesScrollStrip(ZarConferenceTilesStrip& strip, ovra5::Clock::Time now);
