// Rectangles of whole points. In the scene y runs upwards; the grid choice counts it downwards.
#pragma once

#include <cstdint>

#include "platform/scene/scene.h"

struct ZarTileRect {
  int x0 = 0, y0 = 0, x1 = 0, y1 = 0;

  int width() const { return x1 - x0; }
  int height() const { return y1 - y0; }
  std::int64_t area() const { return std::int64_t{width()} * height(); }
  ZarTileRect moved(int dx, int dy) const { return {x0 + dx, y0 + dy, x1 + dx, y1 + dy}; }
  ZarTileRect inset(int by) const { return {x0 + by, y0 + by, x1 - by, y1 - by}; }
  ZarSceneRect inScene() const { return {1. * x0, 1. * y0, 1. * x1, 1. * y1}; }
  bool operator==(const ZarTileRect&) const = default;
};

/// The largest rectangle of the aspect a:b in the middle of `box`; all of it when a or b is 0.
inline ZarTileRect ZarTileRectFit(const ZarTileRect& box, std::int64_t a, std::int64_t b) {
  if (a == 0 || b == 0) return box;
  if (b * box.width() < a * box.height()) {
    const int height = static_cast<int>(b * box.width() / a), y0 = (box.y0 + box.y1 - height) / 2;
    return {box.x0, y0, box.x1, y0 + height};
  }
  const int width = static_cast<int>(a * box.height() / b), x0 = (box.x0 + box.x1 - width) / 2;
  return {x0, box.y0, x0 + width, box.y1};
}
