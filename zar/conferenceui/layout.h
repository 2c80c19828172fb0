// Where every tile goes: into which view and rectangle, into a strip, or out of sight. Only rules, over values.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "zar/conferenceui/grid.h"

inline constexpr std::size_t kZarMostTiles = 96;  ///< in all views together

enum class ZarTileKind {
  Automatic,  ///< gives way to a pinned one
  Pinned,     ///< featured, or a camera of this computer
  Hidden,     ///< only shown in its strip
};

enum class ZarTilePlacement { None, InView, InStrip, Leaving };

struct ZarTilePlace {
  ZarTilePlacement placement = ZarTilePlacement::None;
  std::size_t view = 0;  ///< an index into the views
  ZarTileRect target{};
  bool fillsView = false;
  double depth = 0;
};

/// What the layout reads of a tile.
struct ZarTileFacts {
  bool isLive = true, isParticipantHidden = false;
  bool isRemote = true, isContent = false, isFeatured = false;
  ZarTileKind kind = ZarTileKind::Automatic;
  std::uint64_t preferenceGeneration = 0, preferenceIndex = 0;
  std::string participantName{}, streamName{};
  ZarVideoSize frameSize{};  ///< 0 by 0 before the first frame
  ZarTilePlace place{};      ///< where it is now
};

/// Of the picture in picture, along one axis: left or bottom, the middle, right or top.
enum class ZarPipSide { Low, Centre, High };

struct ZarPipLocation {
  ZarPipSide horizontal = ZarPipSide::High, vertical = ZarPipSide::Low;
  bool operator==(const ZarPipLocation&) const = default;
};

/// Indexes of the two strips.
inline constexpr std::size_t kZarVideoStrip = 0, kZarContentStrip = 1;

struct ZarTileLayoutSettings {
  ZarConferenceTilesGrid grid{};
  std::optional<std::size_t> featuredCount{};  ///< nothing: as many as are featured
  std::size_t maxRemotes = kZarMostTiles;
  bool keepOrder = false;  ///< tiles stand by name, however far they have to move for that
  ZarPipLocation pipLocation{};
};

/// Tiles and views are named by their indexes, and come in the order of their creation.
struct ZarTileLayoutInput {
  struct View {
    ZarTileRect rect{};
    std::size_t capacity = kZarMostTilesInView;
  };

  std::vector<ZarTileFacts> tiles{};
  std::vector<View> views{};
  ZarTileLayoutSettings settings{};
  std::size_t mainView = 0;
  std::array<bool, 2> isStripVisible{};
  std::optional<std::size_t> selected{}, selectedView{};
  std::optional<std::size_t> onTop{};
};

struct ZarTileLayout {
  struct View {
    ZarTileRect usable{};  ///< what the strips leave
    std::vector<std::size_t> tiles{};
  };
  struct Strip {
    ZarTileRect rect{};
    std::vector<std::size_t> tiles{};  ///< by name; their targets are left to strip.h
  };

  std::vector<ZarTilePlace> places{};
  std::vector<std::size_t> sorted{};  ///< the tiles that may be shown, the most important first
  std::vector<View> views{};
  std::array<Strip, 2> strips{};
  std::optional<std::size_t> onTop{};  ///< the selected tile, or the small picture
  bool isPip = false;
  /// Another tile has to leave the top first, so a second, quicker layout follows.
  bool needsFollowUp = false;
};

ZarTileLayout ZarConferenceTilesDoLayout(const ZarTileLayoutInput& input);

/// Below all views: where tiles come from and go to.
ZarTileRect ZarConferenceTilesParkingRect(const std::vector<ZarTileLayoutInput::View>& views, ZarVideoSize cellAspect);

/// The small picture, which has the aspect of `image`.
ZarTileRect DoPipLayout(const ZarTileRect& usable, ZarPipLocation location, ZarVideoSize image);
/// The corner or edge to which it goes from where it was dropped.
ZarPipLocation ZarConferenceTilesSnapPip(const ZarTileRect& usable, const ZarTileRect& dropped);
