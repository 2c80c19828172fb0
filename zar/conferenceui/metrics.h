// The sizes of labels, meters and buttons, and where they lie in a tile. Only rules, over values.
#pragma once

#include <chrono>
#include <cstddef>
#include <string>
#include <vector>

#include "platform/scene/scene.h"

/// How a view is seen.
struct ZarTileViewing {
  double scale = 1;  ///< pixels per point
  double dpi = 96;
  double sizeFactor = 2.5;       ///< the viewer's distance, in feet
  bool hasFixedButtons = false;  ///< they are made for fingers, whatever the distance
};

/// In points.
struct ZarConferenceTilesViewMetrics {
  explicit ZarConferenceTilesViewMetrics(const ZarTileViewing& viewing = {});

  double textHeight, buttonSize, largeButtonSize;
  double rowHeight, nameRowHeight, meterRowHeight;
  double indicatorSizeLimit, margin, barHeight;
};

struct ZarTileLabelRows {
  double scale = 1;  ///< rows shrink in a small tile
  ZarSceneRect band{}, name{}, meters{};
  std::vector<ZarSceneRect> statistics{};  ///< from the top down
  ZarSceneRect statisticsBox{};            ///< behind them
};

ZarTileLabelRows ZarConferenceTileLabelRows(const ZarSceneRect& tile, const ZarConferenceTilesViewMetrics& metrics,
                                            bool hasMeters, std::size_t statisticsRows);

/// The bar of one of `count` meters that share a row; `level` is in dB.
ZarSceneRect ZarConferenceTileMeterBar(const ZarSceneRect& row, std::size_t index, std::size_t count, int level);

/// Half the side of the speaking pulse at its widest; the placeholder is half as large.
double ZarConferenceTileIndicatorSize(const ZarSceneRect& tile, const ZarConferenceTilesViewMetrics& metrics);

/// The side of a button such that `across` by `down` of them stay clear of the tile's other half.
double ZarConferenceTileButtonSize(const ZarSceneRect& tile, double wanted, double across, double down);

/// Between the buttons of a bar.
double ZarConferenceTilesButtonGap(double barWidth, double buttonSize, std::size_t buttons);

/// "01:05", "1:00:00".
std::string ZarConferenceTilesElapsedText(std::chrono::seconds elapsed);
