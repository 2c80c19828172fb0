/*
 * Derives the sizes of labels and controls from how a view is seen, and places them inside a tile.
 * The constructor turns viewing angles into points once, and the functions then scale or limit
 * those sizes for a given tile. They keep no state, and y grows upwards throughout.
 */
#include "zar/conferenceui/metrics.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>

ZarConferenceTilesViewMetrics::ZarConferenceTilesViewMetrics(const ZarTileViewing& viewing) {
  const double inch = viewing.dpi / viewing.scale, centimetre = inch / 2.54;
  // The size that spans twice this angle at the viewer's distance, which is in feet and so times
  // 12. By default an inch is 96 points and the distance 30 inches, so the text height is about
  // 16.6 points.
  const auto seenAs = [&](double halfAngleInDegrees) {
    return 2 * std::tan(halfAngleInDegrees * std::numbers::pi / 180) * viewing.sizeFactor * 12 * inch;
  };
  textHeight = seenAs(0.165);
  buttonSize = viewing.hasFixedButtons ? centimetre : seenAs(0.35);
  largeButtonSize = viewing.hasFixedButtons ? 1.5 * centimetre : seenAs(0.5);
  rowHeight = seenAs(0.25);
  nameRowHeight = seenAs(0.375);
  meterRowHeight = margin = seenAs(0.1);
  indicatorSizeLimit = seenAs(2.5);
  barHeight = std::max(rowHeight, textHeight) + 2 * margin;
}

ZarTileLabelRows ZarConferenceTileLabelRows(const ZarSceneRect& tile, const ZarConferenceTilesViewMetrics& metrics,
                                            bool hasMeters, std::size_t statisticsRows) {
  const double bandHeight =
      2 * metrics.margin + metrics.nameRowHeight + (hasMeters ? metrics.meterRowHeight + metrics.margin : 0);
  const double allRows = bandHeight + statisticsRows * (metrics.rowHeight + metrics.margin);
  const double room = tile.height() / std::max(allRows, 4 * metrics.nameRowHeight);
  // The curve reaches 1 just at a room of 2, so nothing jumps there. It stays below `room` itself,
  // so the rows still fit: a room of 1 gives 0.75.
  ZarTileLabelRows rows{.scale = room > 2 ? 1 : (1 - room / 4) * room};

  const double margin = metrics.margin * rows.scale;
  const double left = tile.x0 + tile.width() / 32, right = tile.x1 - tile.width() / 32;
  const double besideButton = std::max(right - 1.3 * metrics.buttonSize, left);
  double y = tile.y0 + margin;
  if (hasMeters) {
    rows.meters = {left, y, besideButton, y + metrics.meterRowHeight * rows.scale};
    y = rows.meters.y1 + margin;
  }
  // Only the lowest row has to leave space for the button. With meters that is theirs, and the
  // name gets the full width.
  rows.name = {left, y, hasMeters ? right : besideButton, y + metrics.nameRowHeight * rows.scale};
  rows.band = {tile.x0, tile.y0, tile.x1, rows.name.y1 + margin};

  for (y = tile.y1 - margin; rows.statistics.size() < statisticsRows; y = rows.statistics.back().y0 - margin)
    rows.statistics.push_back({left, y - metrics.rowHeight * rows.scale, tile.centre().x, y});
  // After the loop, `y` lies one margin below the last row, which is where the box ends.
  if (statisticsRows > 0) rows.statisticsBox = {tile.x0, y, tile.centre().x, tile.y1};
  return rows;
}

ZarSceneRect ZarConferenceTileMeterBar(const ZarSceneRect& row, std::size_t index, std::size_t count, int level) {
  // A bar is 10 units wide and a gap 1, so three meters in a row 320 wide get bars of 100 at 0,
  // 110 and 220. `count` must be at least 1.
  const double unit = row.width() / (11 * count - 1), x0 = row.x0 + 11 * index * unit, width = 10 * unit;
  // The cube keeps quiet sound low: -48 dB is half the range but fills only an eighth of the bar.
  const double part = std::pow(std::clamp((level + 96.) / 96, 0., 1.), 3);
  if (width >= row.height()) return {x0, row.y0, x0 + width * part, row.y1};
  return {x0, row.y0, x0 + width, row.y0 + row.height() * part};
}

double ZarConferenceTileIndicatorSize(const ZarSceneRect& tile, const ZarConferenceTilesViewMetrics& metrics) {
  const double width = tile.width(), height = tile.height();
  return std::min(std::max(std::min(width / 2, height / 3), std::min(width / 3, height / 2)),
                  metrics.indicatorSizeLimit);
}

double ZarConferenceTileButtonSize(const ZarSceneRect& tile, double wanted, double across, double down) {
  constexpr double kShare = 15. / 32;
  return std::min({wanted, kShare * tile.width() / across, kShare * tile.height() / down, tile.height() / 4});
}

double ZarConferenceTilesButtonGap(double barWidth, double buttonSize, std::size_t buttons) {
  const double count = buttons;
  // Buttons that don't fit would give a negative gap, so a tenth of the bar is shared out as the
  // least: three of 40 in a bar of 100 get 5, not -5.
  return std::max(std::min(buttonSize, (barWidth - count * buttonSize) / (count + 1)),
                  buttons > 1 ? 0.1 * barWidth / (count - 1) : 0);
}

std::string ZarConferenceTilesElapsedText(std::chrono::seconds elapsed) {
  const auto all = elapsed.count();
  if (all < 3600) return fmt::format("{:02}:{:02}", all / 60, all % 60);
  return fmt::format("{}:{:02}:{:02}", all / 3600, all / 60 % 60, all % 60);
}
