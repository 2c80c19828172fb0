// What a window shows at one moment, as a value: flat items in a plane, and a camera that looks at it. In the plane y
// runs upwards; in the window it runs downwards from the top left corner.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "platform/frames/videoframe.h"

struct ZarColor {
  std::uint8_t red = 0, green = 0, blue = 0, alpha = 255;

  constexpr ZarColor withAlpha(std::uint8_t other) const { return {red, green, blue, other}; }
  bool operator==(const ZarColor&) const = default;
};

struct ZarScenePoint {
  double x = 0, y = 0;
  bool operator==(const ZarScenePoint&) const = default;
};

struct ZarSceneRect {
  double x0 = 0, y0 = 0, x1 = 0, y1 = 0;

  static ZarSceneRect around(ZarScenePoint centre, double halfWidth, double halfHeight) {
    return {centre.x - halfWidth, centre.y - halfHeight, centre.x + halfWidth, centre.y + halfHeight};
  }
  double width() const { return x1 - x0; }
  double height() const { return y1 - y0; }
  ZarScenePoint centre() const { return {(x0 + x1) / 2, (y0 + y1) / 2}; }
  ZarSceneRect inset(double dx, double dy) const { return {x0 + dx, y0 + dy, x1 - dx, y1 - dy}; }
  bool isEmpty() const { return !(x0 < x1 && y0 < y1); }
  bool operator==(const ZarSceneRect&) const = default;
};

// ---- the shapes of items; each fills its item's rectangle

struct ZarSceneFill {
  bool operator==(const ZarSceneFill&) const = default;
};

/// Along the inside of the edges.
struct ZarSceneBorder {
  double width = 1;
  bool operator==(const ZarSceneBorder&) const = default;
};

/// One line, as high as its rectangle. Any bytes will do; what is too long ends in an ellipsis.
struct ZarSceneText {
  enum class Align { Left, Centre };

  std::string text{};
  Align align = Align::Left;
  bool operator==(const ZarSceneText&) const = default;
};

/// Two paths in a square of 64 whose y runs downwards. Their words, with whole numbers: "M x y" moves, "L x y" draws a
/// line, "C x y x y x y" a curve, "O x y radius" a circle, and "Z" closes. A path inside a filled one cuts a hole.
struct ZarSceneIcon {
  std::string_view filled{}, stroked{};
  bool operator==(const ZarSceneIcon&) const = default;
};

/// A part of a frame of any format.
struct ZarSceneVideo {
  ZarVideoFrame frame{};
  ZarVideoRect part{};
  bool isMirrored = false;

  /// Pixels never change, so frames that share them are equal.
  bool operator==(const ZarSceneVideo& other) const {
    return frame.planes[0].data == other.frame.planes[0].data && frame.size() == other.frame.size() &&
           part == other.part && isMirrored == other.isMirrored;
  }
};

/// A small picture, whole. Its own alpha counts, and that of the item's colour.
struct ZarSceneImage {
  ZarVideoFrame frame{};

  bool operator==(const ZarSceneImage& other) const { return ZarSceneVideo{frame} == ZarSceneVideo{other.frame}; }
};

struct ZarSceneItem {
  ZarSceneRect rect{};
  std::variant<ZarSceneFill, ZarSceneBorder, ZarSceneText, ZarSceneIcon, ZarSceneVideo, ZarSceneImage> shape{};
  ZarColor color{};
  double depth = 0;                  ///< the greater is on top; of equal ones the later
  std::optional<std::size_t> tag{};  ///< for the hit test

  bool operator==(const ZarSceneItem&) const = default;
};

struct ZarSceneCamera {
  ZarScenePoint centre{};   ///< what the middle of the window shows
  double quarterTurns = 1;  ///< from the plane's x axis to the direction that is up in the window
  double scale = 1;         ///< pixels for each unit of the plane

  /// That direction, of length 1.
  ZarScenePoint up() const;
  bool operator==(const ZarSceneCamera&) const = default;
};

struct ZarScene {
  ZarVideoSize size{};  ///< of the window, in pixels
  ZarSceneCamera camera{};
  ZarColor background{};
  std::vector<ZarSceneItem> items{};

  bool operator==(const ZarScene&) const = default;
};

ZarScenePoint ZarSceneToWindow(const ZarScene& scene, ZarScenePoint inPlane);
ZarScenePoint ZarSceneFromWindow(const ZarScene& scene, ZarScenePoint inWindow);

struct ZarSceneHit {
  std::size_t tag = 0;
  ZarScenePoint place{};  ///< in the item, from 0 to 1 rightwards and upwards
};

/// The topmost item with a tag under this pixel.
std::optional<ZarSceneHit> ZarSceneHitTest(const ZarScene& scene, ZarScenePoint inWindow);

// ---- a picture in a box

struct ZarVideoFraming {
  /// The share of its width or height that must stay in sight when it is cropped to fill the box.
  double keepWidth = 1, keepHeight = 1;
  double zoom = 1;
  ZarScenePoint pan{};  ///< how far it is moved from the middle, in its own widths and heights
  bool isMirrored = false;
};

struct ZarVideoPlacing {
  ZarSceneRect whole{};  ///< where the picture would be if the box didn't cut it
  ZarSceneRect rect{};
  ZarVideoRect part{};
  ZarScenePoint pan{};  ///< no further than to the picture's edge
};

/// Nothing for an empty box or picture.
std::optional<ZarVideoPlacing> ZarScenePlaceVideo(const ZarSceneRect& box, ZarVideoSize picture,
                                                  const ZarVideoFraming& framing);
