// The rules of the tiles, without a scene.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "zar/conferenceui/layout.h"
#include "zar/conferenceui/metrics.h"
#include "zar/conferenceui/strip.h"
#include "zar/conferenceui/updates.h"
#include "zar/conferenceui/videobuffer.h"

void PrintTo(const ZarTileRect& rect, std::ostream* to) {
  *to << '{' << rect.x0 << ", " << rect.y0 << ", " << rect.x1 << ", " << rect.y1 << '}';
}

namespace {

using namespace std::chrono_literals;
using Rects = std::vector<ZarTileRect>;
using Indexes = std::vector<std::size_t>;
using enum ZarTileKind;
using enum ZarPipSide;

bool lieApartIn(const Rects& rects, int width, int height) {
  for (const ZarTileRect& a : rects) {
    if (a.x0 < 0 || a.y0 < 0 || a.x0 > a.x1 || a.y0 > a.y1 || a.x1 > width || a.y1 > height) return false;
    for (const ZarTileRect* b = rects.data(); b != &a; ++b)
      if (std::max(a.x0, b->x0) < std::min(a.x1, b->x1) && std::max(a.y0, b->y0) < std::min(a.y1, b->y1)) return false;
  }
  return true;
}

Rects choose(const ZarConferenceTilesGrid& grid, std::size_t tiles, std::size_t featured, int width, int height) {
  Rects rects;
  for (const auto& place : ZarConferenceTilesGridChoose(grid, tiles, featured, width, height))
    rects.push_back(place.rect);
  return rects;
}

TEST(Grid, EveryArrangementIsSoundAndEveryCountHasARow) {
  for (std::size_t count = 1; count <= kZarMostTilesInView; ++count) {
    SCOPED_TRACE(count);
    bool hasRow = false;
    for (const auto& candidate : ZarConferenceTilesGridTable(count)) {
      Rects rects;
      for (const auto& [x, y, size] : candidate.cells) rects.push_back({x, y, x + size, y + size});
      ASSERT_EQ(rects.size(), count);
      EXPECT_TRUE(std::ranges::is_sorted(rects, std::greater(), &ZarTileRect::width));
      EXPECT_TRUE(lieApartIn(rects, candidate.columns, candidate.rows));
      hasRow |= candidate.isFull() && rects.back().height() == candidate.rows;
    }
    EXPECT_TRUE(hasRow);
  }
  EXPECT_FALSE(ZarConferenceTilesGridTable(12)[0].isFull());
}

TEST(Grid, ChoosesByFeaturedCountThenFullnessThenScore) {
  const Rects quarters{{0, 0, 960, 540}, {960, 0, 1920, 540}, {0, 540, 960, 1080}, {960, 540, 1920, 1080}};
  const Rects oneLarge{{0, 180, 1280, 900}, {1280, 180, 1920, 540}, {1280, 540, 1920, 900}};
  const Rects staggered{{480, 0, 1440, 540}, {0, 540, 960, 1080}, {960, 540, 1920, 1080}};
  const Rects threeAndTwo{
      {0, 0, 426, 360}, {426, 0, 853, 360}, {853, 0, 1280, 360}, {213, 360, 640, 720}, {640, 360, 1066, 720}};
  const Rects twoTwoAndOne{
      {0, 0, 350, 260}, {350, 0, 700, 260}, {0, 260, 350, 520}, {350, 260, 700, 520}, {175, 520, 525, 780}};
  const struct {
    ZarConferenceTilesGrid grid;
    std::size_t tiles, featured;
    int width, height;
    Rects expected;
  } kCases[] = {
      {{}, 1, 0, 1920, 1080, {{0, 0, 1920, 1080}}},
      {{}, 1, 0, 800, 600, {{0, 75, 800, 525}}},
      {{.horizontalKeep = 80}, 1, 0, 800, 600, {{0, 19, 800, 581}}},
      {{.horizontalKeep = 75}, 1, 0, 800, 600, {{0, 0, 800, 600}}},
      {{.verticalKeep = 50}, 1, 0, 4000, 900, {{400, 0, 3600, 900}}},
      {{.verticalKeep = 50}, 1, 0, 3000, 900, {{0, 0, 3000, 900}}},
      {{}, 3, 0, 1920, 1080, staggered},
      {{}, 3, 1, 1920, 1080, oneLarge},
      {{.prefersExactFeaturedCount = false}, 3, 0, 1920, 1080, staggered},
      {{.horizontalKeep = 60, .prefersExactFeaturedCount = false},
       3,
       0,
       1920,
       1080,
       {{0, 0, 1280, 1080}, {1280, 0, 1920, 540}, {1280, 540, 1920, 1080}}},
      {{}, 4, 0, 1920, 1080, quarters},
      {{}, 4, 5, 1920, 1080, quarters},
      {{{16, 9}, 60, 75}, 5, 0, 1280, 720, threeAndTwo},
      {{{16, 9}, 60, 75}, 5, 0, 700, 780, twoTwoAndOne},
      {{}, 2, 0, 800, 1200, {{0, 150, 800, 600}, {0, 600, 800, 1050}}},
      {{}, 0, 0, 1920, 1080, {}},
      {{}, 33, 0, 1920, 1080, {}},
  };
  for (const auto& one : kCases)
    EXPECT_EQ(choose(one.grid, one.tiles, one.featured, one.width, one.height), one.expected) << &one - kCases;
  EXPECT_EQ(choose({}, 9, 0, 1280, 720).back(), (ZarTileRect{853, 480, 1280, 720}));
}

TEST(Grid, TilesLieInsideAndApartInEveryAreaAndTheFeaturedAreLarger) {
  constexpr int kSides[] = {0, 1, 7, 333, 1080, 4320, 7680};
  for (std::size_t count = 1; count <= kZarMostTilesInView; ++count) {
    for (const int width : kSides) {
      for (const int height : std::span(kSides).first(6)) {
        const std::size_t featured = (count + width + height) % 5;
        const auto keep = static_cast<std::uint32_t>((count + width) % 3 * 50);
        const Rects rects = choose({{16, 9}, keep, keep}, count, featured, width, height);
        ASSERT_TRUE(rects.size() == count && lieApartIn(rects, width, height))
            << count << ' ' << width << ' ' << height;
      }
    }
    for (std::size_t featured = 1; featured <= 4 && featured + 4 <= count; ++featured) {
      const auto places = ZarConferenceTilesGridChoose({}, count, featured, 1920, 1080);
      EXPECT_EQ(std::tuple(places[featured - 1].sizeClass, places[featured].sizeClass, places.back().sizeClass),
                std::tuple(0u, 1u, 1u))
          << featured << " of " << count;
    }
  }
}

// ---- layout

const ZarTileFacts kRemote{}, kOwn{.isRemote = false, .kind = Pinned}, kShare{.isContent = true};
const ZarTileFacts kFeatured{.isFeatured = true, .kind = Pinned};
constexpr ZarTileRect kWindow{0, 0, 1920, 1080}, kSecondWindow{1920, 0, 3840, 1080};

Rects targetsOf(const ZarTileLayout& layout) {
  Rects targets;
  for (const auto& place : layout.places) targets.push_back(place.target);
  return targets;
}

TEST(Layout, SharesOutTilesAmongViewsAndStrips) {
  const ZarTileFacts preferred{.preferenceGeneration = 2, .preferenceIndex = 1}, first{.preferenceGeneration = 2};
  const ZarTileFacts stale{.preferenceGeneration = 1}, hiddenShare{.isContent = true, .kind = Hidden};
  const struct {
    const char* name;
    ZarTileLayoutInput input;
    std::vector<Indexes> views;
    Indexes videoStrip{}, contentStrip{};
  } kCases[] = {
      {"order", {{kOwn, stale, preferred, first, kShare, kFeatured}, {{kWindow}}}, {{5, 4, 3, 2, 1, 0}}},
      {"two views", {{kRemote, kRemote, kRemote, kRemote}, {{kWindow}, {kSecondWindow}}}, {{0, 3}, {1, 2}}},
      {"featured alone", {{kRemote, kFeatured, kRemote, kOwn}, {{kWindow}, {kSecondWindow}}}, {{1}, {0, 2, 3}}},
      {"own camera bumps", {{kRemote, kRemote, kRemote, kOwn}, {{kWindow, 2}}}, {{0, 3}}, {2, 1}},
      {"nothing to bump", {{kFeatured, kOwn}, {{kWindow, 1}}}, {{0}}, {1}},
      {"remotes", {{kRemote, kRemote, kShare, kOwn}, {{kWindow}}, {.maxRemotes = 2}}, {{2, 0, 3}}, {1}},
      {"hidden share", {{hiddenShare, kRemote}, {{kWindow}}}, {{1}}, {}, {0}},
      {"by name", {{{.participantName = "Bob"}, {.participantName = "Ann"}}, {{kWindow, 0}}}, {{}}, {1, 0}},
      {"gone", {{{.isLive = false}, {.isParticipantHidden = true}, kRemote}, {{kWindow}}}, {{2}}},
  };
  for (const auto& one : kCases) {
    SCOPED_TRACE(one.name);
    const ZarTileLayout layout = ZarConferenceTilesDoLayout(one.input);
    for (std::size_t view = 0; view < one.views.size(); ++view) EXPECT_EQ(layout.views[view].tiles, one.views[view]);
    EXPECT_EQ(layout.strips[kZarVideoStrip].tiles, one.videoStrip);
    EXPECT_EQ(layout.strips[kZarContentStrip].tiles, one.contentStrip);
  }
}

TEST(Layout, GivesEachTileItsRectangle) {
  const auto at = [](ZarTileRect rect) { return ZarTileFacts{.place = {ZarTilePlacement::InView, 0, rect}}; };
  const ZarTileRect topLeft{0, 540, 960, 1080}, topRight{960, 540, 1920, 1080}, left{0, 0, 960, 540};
  const ZarTileRect right{960, 0, 1920, 540}, small{1435, 5, 1915, 275}, parked{640, -460, 1280, -100};
  const Rects two{{0, 270, 960, 810}, {960, 270, 1920, 810}};
  const struct {
    const char* name;
    ZarTileLayoutInput input;
    Rects targets;
    std::optional<std::size_t> onTop{};
    bool needsFollowUp = false;
  } kCases[] = {
      {"alone", {{kRemote, {.isLive = false}}, {{{0, 0, 1920, 1200}}}}, {{0, 0, 1920, 1200}, parked}},
      {"featured",
       {{kRemote, kFeatured, kRemote}, {{kWindow}}},
       {{1280, 540, 1920, 900}, {0, 180, 1280, 900}, {1280, 180, 1920, 540}}},
      {"staying", {{at(right), kRemote, at(topLeft), at(left)}, {{kWindow}}}, {right, topRight, topLeft, left}},
      {"own camera last",
       {{kRemote, kRemote, kRemote, {.isRemote = false, .place = at(topLeft).place}}, {{kWindow}}},
       {topLeft, topRight, left, right}},
      {"least way", {{at(two[1].moved(-9, 0)), at(two[0].moved(9, 0))}, {{kWindow}}}, {two[1], two[0]}},
      {"by name",
       {{{.participantName = "Bob", .place = at(two[0]).place}, {.participantName = "Ann", .place = at(two[1]).place}},
        {{kWindow}},
        {.keepOrder = true}},
       {two[1], two[0]}},
      {"own camera", {{kOwn, kRemote}, {{kWindow}}}, {small, kWindow}, 0},
      {"share", {{kRemote, kShare}, {{kWindow}}}, {small, kWindow}, 0},
      {"upright camera",
       {{kRemote, {.isRemote = false, .frameSize = {360, 640}}}, {{kWindow}}, {.pipLocation = {Low, Centre}}},
       {kWindow, {5, 270, 308, 810}},
       1},
      {"two cameras", {{kRemote, kRemote}, {{kWindow}}}, two},
      {"another on top", {.tiles = {kRemote, kOwn}, .views = {{kWindow}}, .onTop = 0}, two, {}, true},
      {"selected",
       {.tiles = {kRemote, kOwn}, .views = {{kWindow}}, .selected = 0, .selectedView = 0},
       {kWindow.inset(20), two[1]},
       0},
      {"selected under the small picture",
       {.tiles = {kRemote, kOwn}, .views = {{kWindow}}, .selected = 0, .selectedView = 0, .onTop = 1},
       two,
       {},
       true},
      {"selected alone", {.tiles = {kRemote}, .views = {{kWindow}}, .selected = 0, .selectedView = 0}, {kWindow}},
      {"no room", {{kRemote, kRemote}, {{}}}, {{}, {}}},
  };
  for (const auto& one : kCases) {
    SCOPED_TRACE(one.name);
    const ZarTileLayout layout = ZarConferenceTilesDoLayout(one.input);
    EXPECT_EQ(targetsOf(layout), one.targets);
    EXPECT_EQ(layout.onTop, one.onTop);
    EXPECT_EQ(layout.needsFollowUp, one.needsFollowUp);
  }
}

TEST(Layout, VisibleStripsTakeTheBottomOfTheMainView) {
  const struct {
    int height;
    std::array<bool, 2> visible;
    Rects videoContentUsable;
  } kCases[] = {
      {720, {false, false}, {{4, -104, 996, -4}, {4, -208, 996, -108}, {0, 0, 1000, 720}}},
      {720, {true, false}, {{4, 4, 996, 104}, {4, -104, 996, -4}, {4, 108, 996, 716}}},
      {2012, {false, true}, {{4, -204, 996, -4}, {4, 4, 996, 204}, {4, 208, 996, 2008}}},
      {256, {true, true}, {{4, 88, 996, 168}, {4, 4, 996, 84}, {4, 172, 996, 252}}},
  };
  for (const auto& [height, visible, expected] : kCases) {
    const auto layout = ZarConferenceTilesDoLayout(
        {.tiles = {kRemote, kShare}, .views = {{{0, 0, 1000, height}, 0}}, .isStripVisible = visible});
    EXPECT_EQ((Rects{layout.strips[0].rect, layout.strips[1].rect, layout.views[0].usable}), expected) << height;
  }
}

TEST(Layout, TheSmallPictureSnapsToTheNearestCornerOrEdge) {
  const std::tuple<int, int, ZarPipLocation> kCases[] = {
      {10, 880, {Low, High}},    {890, 20, {High, Low}},     {450, -30, {Centre, Low}},  {299, 450, {Low, Centre}},
      {300, 100, {Centre, Low}}, {400, 500, {Centre, High}}, {500, 400, {High, Centre}}, {320, 310, {High, Centre}},
  };
  for (const auto& [x, y, expected] : kCases)
    EXPECT_TRUE(ZarConferenceTilesSnapPip({0, 0, 1000, 1000}, {x, y, x + 100, y + 100}) == expected) << x << ' ' << y;
}

TEST(Strip, IsCentredOrScrollsAndComesToRestWithinItsBounds) {
  ZarConferenceTilesStrip strip;
  ZarConferenceTilesLayoutStrip(strip, {0, 0, 1000, 90}, 3, {16, 9});
  EXPECT_EQ(ZarConferenceTilesPlaceInStrip(strip, 0).rect, (ZarTileRect{260, 0, 420, 90}));
  EXPECT_FALSE(strip.canScrollLeft() || strip.canScrollRight());
  ZarConferenceTilesLayoutStrip(strip, {0, 0, 1000, 90}, 20, {16, 9});
  EXPECT_TRUE(!strip.canScrollLeft() && strip.canScrollRight());
  EXPECT_TRUE(ZarConferenceTilesPlaceInStrip(strip, 6).isInSight &&
              !ZarConferenceTilesPlaceInStrip(strip, 7).isInSight);
  EXPECT_FALSE(ZarConferenceTilesPlaceInStrip(strip, 12).isScrolledOut);
  EXPECT_TRUE(ZarConferenceTilesPlaceInStrip(strip, 13).isScrolledOut);
  EXPECT_EQ(ZarConferenceTilesPlaceInStrip(strip, 19).rect.x0, 2000);

  auto now = strip.lastMoved;
  const auto fling = [&](int by) {
    ZarConferenceTilesDragStrip(strip, by, now += 50ms);
    strip.motion = ZarConferenceTilesStrip::Motion::Coasting;
    for (int i = 0; i < 300; ++i) ZarConferenceTilesScrollStrip(strip, now += 10ms);
    EXPECT_EQ(strip.motion, ZarConferenceTilesStrip::Motion::Still);
    strip.lastMoved = now;
    return strip.offset;
  };
  EXPECT_NEAR(fling(-100), -100 - 2000 * 2000 / (2 * 4000), 25);
  EXPECT_EQ(fling(-900), 1000 - 20 * 160);
  EXPECT_EQ(fling(3000), 0);
  ZarConferenceTilesLayoutStrip(strip, {0, 0, 1000, 90}, 60, {16, 9});
  EXPECT_NEAR(fling(-1000), -1000 - 4000 * 4000 / (2 * 4000), 50) << "not five times as fast as before";
}

TEST(Publication, SlotsGoToTheFirstThatMayTakeThem) {
  using enum ZarTileShowing::State;
  using enum ZarTilePlacement;
  const ZarTileVisibility tiles[] = {{InView, true, true, false, {10, 11}, 30},
                                     {InView, false, false, false, {20, 21}, 29},
                                     {InView, false, true, false, {30, 31}, 28},
                                     {InView, false, true, false, {40, 41}, 27},
                                     {InView, false, true, false, {50, 51}, 26},
                                     {InStrip, false, true, true, {60, 61}, 25},
                                     {InStrip, false, true, false},
                                     {InStrip, false, false, false},
                                     {InStrip, true, true, true, {70, 71}, 24},
                                     {None, false, true, false, {80, 81}, 23}};
  const auto shown = [](std::uint32_t width, std::uint32_t height, std::uint32_t rate) {
    return ZarTileShowing{Shown, ZarVideoSize{width, height}, rate};
  };
  const auto plan = ZarConferenceTilesPlanPublication(tiles, 2);
  EXPECT_EQ(plan.tiles, (std::vector<ZarTileShowing>{shown(10, 11, 30),
                                                     shown(20, 21, 29),
                                                     {InSlot},
                                                     {InSlot},
                                                     shown(50, 51, 26),
                                                     shown(1, 1, 1),
                                                     {InSlot},
                                                     {},
                                                     shown(70, 71, 24),
                                                     {}}));
  EXPECT_EQ(plan.slots, (std::vector{shown(30, 31, 28), shown(40, 41, 27)}));
  EXPECT_EQ(ZarConferenceTilesPlanPublication(tiles, 0).tiles[6], ZarTileShowing{});
  EXPECT_FALSE(ZarTileShowingDiffers(shown(10, 11, 30), shown(11, 10, 30)));
  EXPECT_TRUE(ZarTileShowingDiffers(shown(10, 11, 30), shown(10, 9, 30)));
}

TEST(VideoBuffer, ShowsFramesWithinTheirWindowAndHoldsThirtyTwo) {
  int discarded = 0;
  ZarTileVideoBuffer buffer([&](ZarVideoFrame) { ++discarded; });
  const ovra5::Clock::Time start;
  const auto shownAt = [&](std::chrono::milliseconds time) {
    buffer.step(start + time);
    return buffer.shown() ? buffer.shown()->width : 0;
  };
  buffer.setDelay(100ms, 150ms);
  for (std::uint32_t i = 1; i <= 5; ++i) buffer.add({.width = i}, start + i * 10ms);
  EXPECT_EQ((std::vector{shownAt(109ms), shownAt(110ms), shownAt(150ms), shownAt(900ms)}),
            (std::vector<std::uint32_t>{0, 1, 2, 5}));
  EXPECT_EQ(discarded, 4);
  for (std::uint32_t i = 1; i <= 40; ++i) buffer.add({.width = 100 + i}, start + 1s);
  EXPECT_EQ(std::pair(buffer.waiting(), buffer.shown()->width), std::pair(32ul, 108u));
}

TEST(Metrics, RowsMetersAndTheClock) {
  const ZarConferenceTilesViewMetrics metrics;
  EXPECT_NEAR(metrics.nameRowHeight, 37.7, 0.01);
  EXPECT_NEAR(ZarConferenceTilesViewMetrics({.scale = 2, .hasFixedButtons = true}).buttonSize, 18.9, 0.01);
  const double allRows = 6 * metrics.margin + metrics.nameRowHeight + metrics.meterRowHeight + 3 * metrics.rowHeight;
  EXPECT_DOUBLE_EQ(ZarConferenceTileLabelRows({0, 0, 640, allRows / 2}, metrics, true, 3).scale, 0.4375);
  EXPECT_DOUBLE_EQ(ZarConferenceTileLabelRows({0, 0, 640, allRows * 3}, metrics, true, 3).scale, 1);

  for (const auto& [level, length] : {std::pair(-200, 0.), {-96, 0.}, {-48, 12.5}, {0, 100.}, {9, 100.}})
    EXPECT_EQ(ZarConferenceTileMeterBar({0, 0, 210, 10}, 1, 2, level), (ZarSceneRect{110, 0, 110 + length, 10}));
  for (const auto& [seconds, text] : {std::pair(0s, "00:00"), {65s, "01:05"}, {3600s, "1:00:00"}, {45296s, "12:34:56"}})
    EXPECT_EQ(ZarConferenceTilesElapsedText(seconds), text);
}

}  // namespace
