/*
 * Computes a whole layout from plain values. Tiles travel as indexes into the input: they are
 * sorted by importance, shared out among views and strips, and only then given rectangles. The
 * strips come first because they take room from the main view; the picture in picture or else the
 * grid fills what is left. A selected tile is laid over the result last. While another tile is
 * still on top, no new one goes there, and a follow-up is asked for instead.
 */
#include "zar/conferenceui/layout.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <tuple>

namespace {

using Input = ZarTileLayoutInput;
using Layout = ZarTileLayout;
using Indexes = std::vector<std::size_t>;

// Three bands that don't meet: tiles that can't be shown lie at -1 and below, shown ones from 0 to
// just under 8, and the top one at 9.3.
constexpr double kFirstLeavingDepth = -1, kLeavingDepthStep = 0.14, kDepthOfAllShown = 8, kTopDepth = 9.3;

/// Parks those that can't be shown, and sorts the others.
void sortTiles(const Input& input, Layout& layout) {
  const ZarTileRect parking = ZarConferenceTilesParkingRect(input.views, input.settings.grid.cellAspect);
  double leavingDepth = kFirstLeavingDepth;
  for (std::size_t i = 0; const ZarTileFacts& tile : input.tiles) {
    ZarTilePlace& place = layout.places.emplace_back(tile.place);
    place.fillsView = false;
    if (tile.isLive && !tile.isParticipantHidden) {
      layout.sorted.push_back(i);
    } else {
      place.placement = tile.isLive ? ZarTilePlacement::None : ZarTilePlacement::Leaving;
      place.target = parking;
      if (i != input.onTop) place.depth = std::exchange(leavingDepth, leavingDepth - kLeavingDepthStep);
    }
    ++i;
  }
  // False sorts before true, hence the negations: featured tiles lead, then remote ones, then
  // content. The complement puts the latest generation first, and within it the lower index wins.
  // Full ties stay in order of creation.
  std::ranges::stable_sort(layout.sorted, {}, [&](std::size_t i) {
    const ZarTileFacts& tile = input.tiles[i];
    return std::tuple(!tile.isFeatured, !tile.isRemote, !tile.isContent, ~tile.preferenceGeneration,
                      tile.preferenceIndex);
  });
  // More important tiles get smaller depths: four of them get 0, 2, 4 and 6. The tile on top keeps
  // its depth and uses up no rank.
  for (double rank = 0; const std::size_t i : layout.sorted)
    if (i != input.onTop) layout.places[i].depth = kDepthOfAllShown * rank++ / layout.sorted.size();
}

/// Shares out the sorted tiles among the views and the strips.
class Distribution {
 public:
  Distribution(const Input& input, Layout& layout, std::size_t featured)
      : input_(input), layout_(layout), featured_(featured), remotesLeft_(input.settings.maxRemotes) {}

  void run() {
    std::size_t places = 0;
    for (const auto& view : input_.views) places += view.capacity;
    places = std::min(places, kZarMostTiles);
    for (const std::size_t i : layout_.sorted) {
      const ZarTileFacts& tile = input_.tiles[i];
      // While places are left, a hidden tile or a remote one over the limit goes to its strip.
      // With none left, only a pinned tile still tries to get in by pushing out an automatic one,
      // and the count stays at 0 because one leaves for each that enters.
      if (places > 0 && tile.kind != ZarTileKind::Hidden && mayAdd(tile)) {
        add(i, chooseView());
        --places;
      } else if (places > 0 || tile.kind != ZarTileKind::Pinned || !bumpOneAuto(i)) {
        toStrip(i);
      }
    }
  }

 private:
  bool mayAdd(const ZarTileFacts& tile) const { return !tile.isRemote || remotesLeft_ > 0; }
  bool hasRoom(std::size_t view) const { return layout_.views[view].tiles.size() < input_.views[view].capacity; }

  void add(std::size_t tile, std::size_t view) {
    layout_.views[view].tiles.push_back(tile);
    remotesLeft_ -= input_.tiles[tile].isRemote;
  }

  void toStrip(std::size_t tile) {
    layout_.strips[input_.tiles[tile].isContent ? kZarContentStrip : kZarVideoStrip].tiles.push_back(tile);
  }

  /// The view with the fewest tiles; the first `featured_` get a second one only when no other has room. One has room.
  std::size_t chooseView() const {
    std::optional<std::size_t> chosen;
    // Among empty views the first wins. Once the chosen view holds something, a later one with as
    // many replaces it, and a later one with room replaces a featured one even if it holds more.
    // With one featured tile, views holding 1, 2 and 2 lead to the third: the second displaces the
    // first, then the third ties with the second.
    for (std::size_t view = 0; view < layout_.views.size(); ++view) {
      if (!hasRoom(view)) continue;
      const std::size_t held = layout_.views[view].tiles.size(),
                        chosenHolds = layout_.views[chosen.value_or(view)].tiles.size();
      if (!chosen || held < chosenHolds || (chosenHolds > 0 && (held == chosenHolds || *chosen < featured_)))
        chosen = view;
    }
    return *chosen;
  }

  /// The last automatic tile goes to its strip to make room. Remote tiles are sorted first, so a remote one can only
  /// take the place of another remote one, and their limit holds.
  bool bumpOneAuto(std::size_t tile) {
    const auto givesWay = [&](std::size_t i) { return input_.tiles[i].kind == ZarTileKind::Automatic; };
    std::optional<std::size_t> lastWithRoom;
    for (std::size_t view = layout_.views.size(); view-- > 0;) {
      // Views can have room although no places are left, since the total is capped at
      // `kZarMostTiles`. If none seen so far has any, the new tile takes the gap left by the old
      // one.
      if (!lastWithRoom && hasRoom(view)) lastWithRoom = view;
      Indexes& tiles = layout_.views[view].tiles;
      const auto bumped = std::find_if(tiles.rbegin(), tiles.rend(), givesWay);
      if (bumped == tiles.rend()) continue;
      remotesLeft_ += input_.tiles[*bumped].isRemote;
      toStrip(*bumped);
      // The base of a reverse iterator is one past its element, so the next one's base is the
      // element itself. Erasing invalidates `bumped`, so its last use comes before.
      tiles.erase(std::next(bumped).base());
      add(tile, lastWithRoom.value_or(view));
      return true;
    }
    return false;
  }

  const Input& input_;
  Layout& layout_;
  const std::size_t featured_;
  std::size_t remotesLeft_;
};

void sortByName(const Input& input, Indexes& tiles) {
  std::ranges::stable_sort(tiles, [&](std::size_t a, std::size_t b) {
    const ZarTileFacts &first = input.tiles[a], &second = input.tiles[b];
    const int order = std::strcoll(first.participantName.c_str(), second.participantName.c_str());
    return (order != 0 ? order : std::strcoll(first.streamName.c_str(), second.streamName.c_str())) < 0;
  });
}

/// All tiles in views, from the first view on. Each view keeps as many as it had.
void orderByName(const Input& input, std::vector<Layout::View>& views) {
  Indexes all;
  for (const auto& view : views) all.insert(all.end(), view.tiles.begin(), view.tiles.end());
  sortByName(input, all);
  for (auto next = all.begin(); auto& view : views)
    for (std::size_t& tile : view.tiles) tile = *next++;
}

/// Strips lie along the bottom of the main view; those that aren't shown wait below it.
void placeStrips(const Input& input, Layout& layout) {
  for (Layout::Strip& strip : layout.strips) {
    sortByName(input, strip.tiles);
    for (const std::size_t i : strip.tiles) {
      layout.places[i].placement = ZarTilePlacement::InStrip;
      layout.places[i].view = input.mainView;
    }
  }
  if (input.mainView >= layout.views.size()) return;

  const auto isShown = [&](std::size_t strip) {
    return input.isStripVisible[strip] && !layout.strips[strip].tiles.empty();
  };
  const ZarTileRect view = input.views[input.mainView].rect;
  const int shown = isShown(kZarVideoStrip) + isShown(kZarContentStrip);
  const int gap = view.width() >= 40 && view.height() >= 40 ? 4 : 0, free = view.height() - (2 + shown) * gap;
  // In a low view a strip gets no more height than the tiles keep. A view 600 high with one strip
  // has three gaps of 4, so 588 are free: the strip takes 100 and leaves 488.
  const int height = free >= 1000 ? free / 10 : std::min(free / (shown + 1), 100);
  const auto band = [&](int row) {
    const int y = view.y0 + row * (gap + height) + (row >= 0 ? gap : 0);
    return ZarTileRect{view.x0 + gap, y, view.x1 - gap, y + height};
  };
  // Rows count upwards from the bottom of the view, and negative ones lie below it. Shown
  // together, video takes row 1 and content row 0. With both hidden they wait in rows -1 and -2,
  // so they never share one.
  layout.strips[kZarVideoStrip].rect = band(isShown(kZarVideoStrip) ? shown - 1 : -1);
  layout.strips[kZarContentStrip].rect = band(isShown(kZarContentStrip) ? 0 : shown - 2);
  if (shown > 0) layout.views[input.mainView].usable = {view.x0 + gap, band(shown).y0, view.x1 - gap, view.y1 - gap};
}

/// False when the tiles are left to the grid.
bool placePip(const Input& input, Layout& layout) {
  if (input.selected || layout.views.size() != 1 || layout.views[0].tiles.size() != 2) return false;
  const auto& [usable, tiles] = layout.views[0];
  const ZarTileFacts &large = input.tiles[tiles[0]], &small = input.tiles[tiles[1]];
  if (!(large.isRemote && !small.isRemote) && !(large.isContent && !small.isContent)) return false;
  if (input.onTop && input.onTop != tiles[1]) {
    layout.needsFollowUp = true;
    return false;
  }
  const ZarVideoSize image = small.frameSize.width != 0 ? small.frameSize : input.settings.grid.cellAspect;
  layout.places[tiles[0]] = {ZarTilePlacement::InView, 0, usable, true, layout.places[tiles[0]].depth};
  // The small picture is marked as filling its view too, so that a new aspect of its frames asks
  // for a layout that fits this rectangle again.
  layout.places[tiles[1]] = {ZarTilePlacement::InView, 0, DoPipLayout(usable, input.settings.pipLocation, image), true,
                             kTopDepth};
  layout.onTop = tiles[1];
  return true;
}

struct Slot {
  std::size_t madeFor, view;
  ZarTileRect rect;
  bool allAreFeatured;
};

std::vector<Slot> slotsOf(const Input& input, const Layout& layout, std::size_t featuredLeft) {
  std::vector<Slot> slots;
  for (std::size_t view = 0; const auto& [usable, tiles] : layout.views) {
    const std::size_t featured = std::min(featuredLeft, tiles.size());
    featuredLeft -= featured;
    const auto places =
        ZarConferenceTilesGridChoose(input.settings.grid, tiles.size(), featured, usable.width(), usable.height());
    for (std::size_t i = 0; i < places.size(); ++i) {
      const ZarTileRect& rect = places[i].rect;
      // The grid counts down from the top, views count up from the bottom. With a usable top of
      // 600, a cell from 0 to 100 becomes -100 to 0, then 500 to 600.
      const ZarTileRect upwards{rect.x0, -rect.y1, rect.x1, -rect.y0};
      slots.push_back({tiles[i], view, upwards.moved(usable.x0, usable.y1), featured == tiles.size()});
    }
    ++view;
  }
  return slots;
}

/// Unless `keepOrder` is set, similar tiles exchange their slots for as long as that shortens their movements.
void assignSlots(const Input& input, Layout& layout, std::size_t featured) {
  const std::vector<Slot> slots = slotsOf(input, layout, featured);
  const auto tileOf = [&](std::size_t i) -> const ZarTileFacts& { return input.tiles[slots[i].madeFor]; };
  // Remote and local tiles never exchange. If either index is below `featured`, one area may be at
  // most twice the other, and both views must agree on whether all their tiles are featured.
  const auto suits = [&](std::size_t i, std::size_t slot) {
    const std::int64_t own = slots[i].rect.area(), other = slots[slot].rect.area();
    return tileOf(i).isRemote == tileOf(slot).isRemote &&
           (std::min(i, slot) >= featured || (slots[i].allAreFeatured == slots[slot].allAreFeatured &&
                                              std::max(own, other) <= 2 * std::min(own, other)));
  };
  const auto way = [&](std::size_t i, std::size_t slot) {
    const ZarTilePlace& now = tileOf(i).place;
    if (now.placement != ZarTilePlacement::InView) return 0;
    return std::abs(slots[slot].rect.x0 - now.target.x0) + std::abs(slots[slot].rect.y0 - now.target.y0);
  };
  // Keeping one of the two tiles in its place counts for more than any distance.
  const auto cost = [](int a, int b) { return std::pair(a != 0 && b != 0, a + b); };

  Indexes taken(slots.size());
  std::iota(taken.begin(), taken.end(), 0);
  // Passes repeat until one makes no exchange. This ends, because each exchange leaves more tiles
  // at distance 0, or as many with a shorter total. With `keepOrder` there is no pass, and each
  // tile keeps its own slot.
  for (bool changed = !input.settings.keepOrder; std::exchange(changed, false);) {
    for (std::size_t i = 0; i < slots.size(); ++i) {
      for (std::size_t j = i + 1; j < slots.size(); ++j) {
        // Each tile is checked against the slot made for it, not the one it holds now, so a chain
        // of exchanges can't carry it past the limits of `suits`.
        if (!suits(i, taken[j]) || !suits(j, taken[i]) ||
            cost(way(i, taken[j]), way(j, taken[i])) >= cost(way(i, taken[i]), way(j, taken[j])))
          continue;
        std::swap(taken[i], taken[j]);
        changed = true;
      }
    }
  }

  // Exchanges may cross views, so the lists are rebuilt before the next loop reads their sizes.
  for (Layout::View& view : layout.views) view.tiles.clear();
  for (std::size_t i = 0; i < slots.size(); ++i) layout.views[slots[taken[i]].view].tiles.push_back(slots[i].madeFor);
  for (std::size_t i = 0; i < slots.size(); ++i) {
    const Slot& slot = slots[taken[i]];
    const bool isAlone = layout.views[slot.view].tiles.size() == 1;
    ZarTilePlace& place = layout.places[slots[i].madeFor];
    place = {ZarTilePlacement::InView, slot.view, isAlone ? layout.views[slot.view].usable : slot.rect, isAlone,
             place.depth};
  }
}

void placeSelected(const Input& input, Layout& layout) {
  if (!input.selected || !input.selectedView || std::ranges::count(layout.sorted, *input.selected) == 0) return;
  if (layout.views[*input.selectedView].tiles == Indexes{*input.selected}) return;
  if (input.onTop && input.onTop != input.selected) {
    layout.needsFollowUp = true;
    return;
  }
  // This is the whole view, not what the strips leave, so the tile may cover them. Its placement
  // is kept: one from a strip still counts as in the strip.
  const ZarTileRect& view = input.views[*input.selectedView].rect;
  ZarTilePlace& place = layout.places[*input.selected];
  place.target = view.inset(std::min(std::min(view.width(), view.height()) / 10, 20));
  place.view = *input.selectedView;
  place.depth = kTopDepth;
  layout.onTop = input.selected;
}

}  // namespace

ZarTileLayout ZarConferenceTilesDoLayout(const ZarTileLayoutInput& input) {
  Layout layout;
  for (const auto& view : input.views) layout.views.push_back({view.rect});
  sortTiles(input, layout);
  const std::size_t featured = input.settings.featuredCount.value_or(
      std::ranges::count_if(layout.sorted, [&](std::size_t i) { return input.tiles[i].isFeatured; }));
  Distribution(input, layout, featured).run();
  // This has to come before any rectangles, since both the picture in picture and the grid go by
  // the order within the views.
  if (input.settings.keepOrder) orderByName(input, layout.views);
  placeStrips(input, layout);
  layout.isPip = placePip(input, layout);
  if (!layout.isPip) assignSlots(input, layout, featured);
  placeSelected(input, layout);
  return layout;
}

ZarTileRect ZarConferenceTilesParkingRect(const std::vector<Input::View>& views, ZarVideoSize cellAspect) {
  ZarTileRect all = views.empty() ? ZarTileRect{0, 0, 800, 800} : views.front().rect;
  // The width comes from the first view alone, the position from the bounds of all. One view of
  // 900 by 600 at the origin with 16:9 cells gives x from 300 to 600 and y from -268 to -100. The
  // width of `cellAspect` must not be 0.
  const int width = views.empty() ? 300 : all.width() / 3;
  for (const auto& [rect, capacity] : views)
    all = {std::min(all.x0, rect.x0), std::min(all.y0, rect.y0), std::max(all.x1, rect.x1), std::max(all.y1, rect.y1)};
  const int x0 = (all.x0 + all.x1 - width) / 2, y1 = all.y0 - 100;
  return {x0, y1 - static_cast<int>(std::int64_t{width} * cellAspect.height / cellAspect.width), x0 + width, y1};
}

ZarTileRect DoPipLayout(const ZarTileRect& usable, ZarPipLocation location, ZarVideoSize image) {
  constexpr int kMargin = 5;
  const ZarTileRect tall = ZarTileRectFit({0, 0, usable.width() / 4, usable.height() / 2}, image.width, image.height),
                    wide = ZarTileRectFit({0, 0, usable.width() / 2, usable.height() / 4}, image.width, image.height);
  // Both boxes have an eighth of the usable area, and the image takes the one it fills better: an
  // upright image gains from the tall one.
  const ZarTileRect& fitted = tall.area() > wide.area() ? tall : wide;
  const auto begin = [](ZarPipSide side, int low, int high, int length) {
    // The shift rounds down for negative sums too, where a division would round towards zero.
    if (side == ZarPipSide::Centre) return (low + high - length) >> 1;
    return side == ZarPipSide::Low ? low + kMargin : high - kMargin - length;
  };
  return ZarTileRect{0, 0, fitted.width(), fitted.height()}.moved(
      begin(location.horizontal, usable.x0, usable.x1, fitted.width()),
      begin(location.vertical, usable.y0, usable.y1, fitted.height()));
}

ZarPipLocation ZarConferenceTilesSnapPip(const ZarTileRect& usable, const ZarTileRect& dropped) {
  using enum ZarPipSide;
  const std::int64_t left = dropped.x0 - usable.x0, right = usable.x1 - dropped.x1;
  const std::int64_t bottom = dropped.y0 - usable.y0, top = usable.y1 - dropped.y1;
  const auto sideOf = [](std::int64_t low, std::int64_t high) {
    // An edge wins within the nearest third of the free way: 100 against 500 is `Low`, but 200
    // against 400 is still `Centre`.
    return 2 * low < high ? Low : 2 * high < low ? High : Centre;
  };
  const ZarPipLocation location{sideOf(left, right), sideOf(bottom, top)};
  if (location != ZarPipLocation{Centre, Centre}) return location;
  // It never stays in the middle: above the rising diagonal it goes to the top, else to the right.
  return left * (bottom + top) < bottom * (left + right) ? ZarPipLocation{Centre, High} : ZarPipLocation{High, Centre};
}
