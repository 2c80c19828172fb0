#include "src/videosubscriber/layout/layout.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <ostream>
#include <string>

#include <boost/make_shared.hpp>

#include "ktlite/videosubscriber.h"
#include "src/videosubscriber/layout/rectgenerators.h"
#include "tests/kit/logcapture.h"

using ovra5::IVideoSubscriber;
using Rect = KtLayoutRect_tag;

void PrintTo(const Rect& r, std::ostream* out) {
  *out << "(" << r.x << ", " << r.y << ", " << r.width << ", " << r.height << ")";
}

namespace ovra5::videoLayout {
namespace {

using testing::ElementsAreArray;
using testing::Pointwise;

const auto& activeSpeaker = IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY;
const auto& flat = IVideoSubscriber::FLAT_LAYOUT_POLICY;
const auto& fullFlat = IVideoSubscriber::FULL_FLAT_LAYOUT_POLICY;
const auto& mobileFlat = IVideoSubscriber::Mobile_FLAT_LAYOUT_POLICY;
const auto& mobileFullFlat = IVideoSubscriber::Mobile_FULL_FLAT_LAYOUT_POLICY;

MATCHER(IsNear, "") {
  const auto& [a, b] = arg;
  return std::abs(a.x - b.x) < 0.01 && std::abs(a.y - b.y) < 0.01 && std::abs(a.width - b.width) < 0.01 &&
         std::abs(a.height - b.height) < 0.01;
}

constexpr Rect kWide{0, 0, 1600, 900}, kTall{0, 0, 900, 1600}, kNone{};

struct Case {
  const char* name;
  const boost::shared_ptr<LayoutPolicy>& policy;
  Rect area;
  std::uint32_t remoteCount;
  bool hasSharing, hasSelf;
  std::vector<Rect> rects;
  Rect sharingRect, selfRect;
  std::uint32_t slotCount = 5;
};

TEST(Layout, PlacesViewsAsEachPolicySays) {
  const Rect inset{1197, 672, 400, 225}, tallInset{672, 1470.44, 225, 126.56};
  // clang-format off
  const Case cases[] = {
      // name, policy, area, remote views, share, self view: their rectangles; the share's, the self view's
      {"speaker, two remote", activeSpeaker, kWide, 2, false, false,
       {{0, 0, 1066.67, 900}, {1066.67, 225, 533.33, 450}}, kNone, inset},
      {"speaker, all kinds", activeSpeaker, kWide, 3, true, true,
       {{1280, 0, 320, 225}, {1280, 225, 320, 225}, {1280, 450, 320, 225}}, {0, 0, 1280, 900}, {1280, 675, 320, 225}},
      {"speaker, the self view beside a share", activeSpeaker, kWide, 0, true, true,
       {}, {0, 0, 1200, 900}, {1200, 300, 400, 300}},
      {"speaker, the self view over a camera", activeSpeaker, kWide, 1, false, true, {kWide}, kNone, inset},
      {"speaker, rows of a tall area", activeSpeaker, kTall, 3, false, false,
       {{0, 125, 900, 900}, {0, 1025, 450, 450}, {450, 1025, 450, 450}}, kNone, tallInset},
      {"flat, three", flat, kWide, 3, false, false,
       {{400, 0, 800, 450}, {0, 450, 800, 450}, {800, 450, 800, 450}}, kNone, inset},
      {"flat, four", flat, kWide, 4, false, false,
       {{0, 0, 800, 450}, {800, 0, 800, 450}, {0, 450, 800, 450}, {800, 450, 800, 450}}, kNone, inset},
      {"flat, the self view over a share", flat, kWide, 0, true, true, {}, kWide, inset},
      {"flat, tall", flat, kTall, 5, false, false,
       {{165.56, 0, 568.89, 320}, {165.56, 320, 568.89, 320}, {165.56, 640, 568.89, 320}, {165.56, 960, 568.89, 320},
        {165.56, 1280, 568.89, 320}}, kNone, tallInset},
      {"full flat, four", fullFlat, kWide, 4, false, false,
       {{0, 290, 400, 320}, {400, 290, 400, 320}, {800, 290, 400, 320}, {1200, 290, 400, 320}}, kNone, inset},
      {"full flat, one and self", fullFlat, kWide, 1, false, true,
       {{0, 130, 800, 640}}, kNone, {800, 130, 800, 640}},
      {"nobody", flat, kWide, 0, false, false, {}, kNone, inset},
      {"only the self view", activeSpeaker, kWide, 0, false, true, {}, kNone, kWide},

      {"mobile, three", mobileFlat, kWide, 3, false, false,
       {{0, 0, 1150, 900}, {1150, 0, 450, 450}, {1150, 450, 450, 450}}, kNone, kNone},
      {"mobile, twice as wide as high isn't very wide", mobileFlat, {0, 0, 1800, 900}, 2, false, false,
       {{0, 0, 1800, 450}, {0, 450, 1800, 450}}, kNone, kNone},
      {"mobile, five, very tall", mobileFlat, {0, 0, 400, 1000}, 5, false, false,
       {{0, 0, 400, 550}, {0, 550, 200, 225}, {200, 550, 200, 225}, {0, 775, 200, 225}, {200, 775, 200, 225}},
       kNone, kNone},
      {"mobile, one and self", mobileFlat, kWide, 1, false, true, {kWide}, kNone, {1194, 669, 400, 225}},
      {"mobile, all kinds", mobileFlat, kWide, 2, true, true,
       {{1360, 180, 240, 180}, {1360, 360, 240, 180}}, {0, 0, 1360, 900}, {1360, 540, 240, 180}},
      {"mobile, all kinds, tall", mobileFlat, kTall, 2, true, true,
       {{180, 1465, 180, 135}, {360, 1465, 180, 135}}, {0, 0, 900, 1465}, {540, 1465, 180, 135}},
      {"mobile, more than there is room for", mobileFlat, kWide, 9, false, false,
       {{0, 0, 1200, 600}, {1200, 0, 400, 300}, {1200, 300, 400, 300}, {0, 600, 400, 300}, {400, 600, 400, 300},
        {800, 600, 400, 300}, {1200, 600, 400, 300}}, kNone, kNone},
      {"mobile, nobody", mobileFlat, kWide, 0, false, false, {kWide}, kNone, kNone},
      {"mobile, a share and no slots", mobileFlat, kWide, 2, true, false, {}, kWide, kNone, 0},
      {"mobile, one slot beside a share", mobileFlat, {0, 0, 1000, 900}, 1, true, false,
       {{500, 262.5, 500, 375}}, {0, 0, 500, 900}, kNone, 1},
      {"mobile full flat", mobileFullFlat, kWide, 2, true, true,
       {{320, 660, 320, 240}, {640, 660, 320, 240}}, kNone, {960, 660, 320, 240}},
      {"mobile full flat, tall", mobileFullFlat, kTall, 2, false, true,
       {{473.33, 320, 426.67, 320}, {473.33, 640, 426.67, 320}}, kNone, {473.33, 960, 426.67, 320}},
  };
  // clang-format on
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Layout layout(c.policy);
    layout.remake(c.remoteCount, c.slotCount, c.area, c.hasSharing, c.hasSelf);
    EXPECT_THAT(layout.rects, Pointwise(IsNear(), c.rects));
    EXPECT_THAT((std::vector{layout.sharingRect, layout.selfRect}),
                Pointwise(IsNear(), std::vector{c.sharingRect, c.selfRect}));
  }
}

TEST(Layout, ChoosesTheGridThatCoversMostAndOfEqualOnesTheFirst) {
  const Rect square{0, 0, 1000, 1000};
  const struct {
    const boost::shared_ptr<LayoutPolicy>& policy;
    Rect area;
    const char* grids;  // columns and rows for 1 to 16 views
  } cases[] = {
      {activeSpeaker, kWide, "1x1 3x2 3x2 4x3 5x4 6x5 5x3 4x4 6x4 5x5 7x5 5x4 8x6 7x7 9x7 8x5"},
      {activeSpeaker, square, "1x1 2x3 2x3 3x4 4x5 3x3 3x5 4x4 3x4 5x5 5x7 6x6 4x4 7x7 5x6 8x8"},
      {activeSpeaker, kTall, "1x1 2x3 2x3 3x4 2x4 5x6 2x5 4x4 4x6 3x6 5x7 4x5 4x7 7x7 7x9 5x8"},
      {flat, kWide, "1x1 2x1 2x2 2x2 3x2 3x2 3x3 3x3 3x3 4x3 4x3 4x3 4x4 4x4 4x4 4x4"},
      {flat, square, "1x1 1x2 2x2 2x2 3x2 2x3 3x3 2x4 3x3 3x4 3x4 3x4 3x5 3x5 3x5 3x6"},
      {flat, kTall, "1x1 1x2 1x3 1x4 1x5 2x3 1x7 2x4 3x3 2x5 2x6 2x6 2x7 2x7 2x8 3x6"},
  };
  for (const auto& c : cases) {
    std::string grids;
    for (std::uint32_t count = 1; count <= 16; ++count) {
      Layout layout(c.policy);
      layout.remake(count, count, c.area, false, false);
      // The grid is centred, and the last view has a single cell of it.
      const double left = std::ranges::min(layout.rects, {}, &Rect::x).x, top = layout.rects.front().y;
      const Rect& cell = layout.rects.back();
      grids += (count > 1 ? " " : "") + std::to_string(std::lround((c.area.width - 2 * left) / cell.width)) + 'x' +
               std::to_string(std::lround((c.area.height - 2 * top) / cell.height));
    }
    EXPECT_EQ(grids, c.grids);
  }
}

// Whatever the numbers and the area: everybody who has a place has one of his own inside the area.
TEST(Layout, CellsLieInTheAreaAndApart) {
  const Rect areas[] = {kWide, kTall, {0, 0, 1000, 1000}, {0, 0, 5000, 300}, {0, 0, 200, 3000}, {0, 0, 641, 359}};
  const std::pair<const boost::shared_ptr<LayoutPolicy>&, std::uint32_t> policies[] = {
      {activeSpeaker, 16}, {flat, 16}, {fullFlat, 16}, {mobileFlat, 7}, {mobileFullFlat, 7}};
  for (std::size_t p = 0; p < std::size(policies); ++p) {
    const auto& [policy, most] = policies[p];
    EXPECT_EQ(policy->maxRemoteCameraViewCount(false, false), most);
    for (const bool hasSharing : {false, true}) {
      for (std::uint32_t count = 1; count <= policy->maxRemoteCameraViewCount(false, hasSharing); ++count) {
        for (Rect area : areas) {
          area.x = 100, area.y = -50;
          SCOPED_TRACE(testing::Message() << "policy " << p << ", " << count << " views, share " << hasSharing
                                          << ", area " << area.width << " x " << area.height);
          Layout layout(policy);
          layout.remake(count, most, area, hasSharing, false);
          ASSERT_EQ(layout.rects.size(), count);
          auto all = layout.rects;
          if (hasSharing && policy != mobileFullFlat) all.push_back(layout.sharingRect);
          for (std::size_t i = 0; i < all.size(); ++i) {
            const Rect& a = all[i];
            ASSERT_TRUE(a.width > 0 && a.height > 0) << i;
            ASSERT_TRUE(a.x > area.x - 0.01 && a.y > area.y - 0.01 && a.x + a.width < area.x + area.width + 0.01 &&
                        a.y + a.height < area.y + area.height + 0.01)
                << i;
            for (std::size_t j = 0; j < i; ++j) {
              const Rect& b = all[j];
              const double snap = 1.01;  // snapped edges may reach one unit into a neighbour that isn't
              ASSERT_TRUE(a.x + a.width < b.x + snap || b.x + b.width < a.x + snap || a.y + a.height < b.y + snap ||
                          b.y + b.height < a.y + snap)
                  << i << " and " << j;
            }
          }
        }
      }
    }
  }
}

TEST(Layout, GeneratorsSnapInnerEdgesAndAppend) {
  const struct {
    const char* name;
    RectGenerator generator;
    Rect area;
    std::uint32_t viewCount;
    std::vector<Rect> rects;
  } cases[] = {
      // clang-format off
      {"grid with a large cell", Grid{3, 3, 2, 2}, {0, 0, 1000, 1000}, 0,
       {{0, 0, 666, 666}, {666, 0, 334, 333}, {666, 333, 334, 333}, {0, 666, 333, 334}, {333, 666, 333, 334},
        {666, 666, 334, 334}}},
      {"only the first cell keeps a fractional origin", VGroup(2), {10.5, 20.5, 640, 360}, 0,
       {{10.5, 20.5, 639.5, 179.5}, {10, 200, 640, 180}}},
      {"column", AttachRight{3, 2}, kWide, 5,
       {{0, 0, 1262.5, 900}, {1262.5, 0, 337.5, 225}, {1262, 225, 338, 225}, {1262, 450, 338, 225},
        {1262, 675, 338, 225}}},
      {"row", AttachBottom{3, 2}, kTall, 4,
       {{0, 0, 900, 1400}, {0, 1400, 300, 200}, {300, 1400, 300, 200}, {600, 1400, 300, 200}}},
      {"block at the right", AttachRightGrid{2, 2, 1, 1}, {0, 0, 2000, 900}, 0,
       {{0, 0, 1100, 900}, {1100, 0, 450, 450}, {1550, 0, 450, 450}, {1100, 450, 450, 450}, {1550, 450, 450, 450}}},
      {"block at the bottom", AttachBottomGrid{3, 2, 4, 3}, kTall, 0,
       {{0, 0, 900, 1150}, {0, 1150, 300, 225}, {300, 1150, 300, 225}, {600, 1150, 300, 225}, {0, 1375, 300, 225},
        {300, 1375, 300, 225}, {600, 1375, 300, 225}}},
      {"six on a tall screen", LayoutNarrow6(), kTall, 0,
       {{0, 0, 900, 1100}, {0, 1100, 450, 300}, {450, 1100, 450, 300}, {0, 1400, 300, 200}, {300, 1400, 300, 200},
        {600, 1400, 300, 200}}},
      // clang-format on
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<Rect> rects{{7, 7, 7, 7}}, expected{{7, 7, 7, 7}};
    c.generator(rects, c.area, c.viewCount);
    expected.insert(expected.end(), c.rects.begin(), c.rects.end());
    EXPECT_THAT(rects, ElementsAreArray(expected));
  }
}

TEST(Layout, AreasThatAreNoneGiveNoCells) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), endless = std::numeric_limits<double>::infinity();
  for (const auto& policy : {activeSpeaker, flat, fullFlat}) {
    for (const Rect& area : {Rect{0, 0, 0, 900}, Rect{0, 0, 1600, 0}, Rect{0, 0, -1600, -900}, Rect{0, 0, nan, 900},
                             Rect{0, 0, endless, endless}}) {
      Layout layout(policy);
      layout.remake(3, 5, area, true, true);
      EXPECT_TRUE(layout.rects.empty());
      EXPECT_EQ(layout.sharingRect, kNone);
      EXPECT_EQ(layout.selfRect, kNone);
    }
  }
}

TEST(Layout, MirrorsThroughTheViewPort) {
  Layout layout(flat);
  const TransformViewPort viewport{{-2, 1, 3200, 0}, {-0.5, 1, 1600, 10}};
  layout.remake(2, 5, {0, 0, 1600, 900}, false, true, viewport);
  // The policy sees 3200 x 900: three cells of 5:4 in a row, centred. Mirrored, the first one is at the right.
  EXPECT_THAT(layout.rects, Pointwise(IsNear(), std::vector<Rect>{{1066.67, 33.33, 533.33, 853.33},
                                                                  {533.33, 33.33, 533.33, 853.33}}));
  EXPECT_THAT(std::vector{layout.selfRect}, Pointwise(IsNear(), std::vector<Rect>{{0, 33.33, 533.33, 853.33}}));
}

struct Target : Layout::ILayoutTarget {
  void setLayoutRect(const Rect& r) override { rect = r; }
  Rect rect{-1, -1, -1, -1};
};

TEST(Layout, HandsOutRectanglesAndLetsSurplusViewsShareTheLast) {
  const Layout::Targets remote{boost::make_shared<Target>(), boost::make_shared<Target>(),
                               boost::make_shared<Target>()};
  const auto rectOf = [&](int i) { return static_cast<const Target&>(*remote[i]).rect; };
  const auto sharing = boost::make_shared<Target>(), self = boost::make_shared<Target>();

  Layout layout(flat);
  layout.applyTo(remote, nullptr, nullptr);
  EXPECT_EQ(rectOf(0), (Rect{0, 0, 1, 1}));

  layout.remake(2, 5, kWide, false, false);
  layout.applyTo(remote, sharing, self);
  EXPECT_NE(rectOf(0), rectOf(1));
  EXPECT_EQ(rectOf(1), rectOf(2));
  EXPECT_EQ(rectOf(1), layout.rects[1]);
  EXPECT_EQ(sharing->rect, kNone);
  EXPECT_EQ(self->rect, layout.selfRect);
}

TEST(Layout, RefusesWhatItCannotUse) {
  EXPECT_THROW(Layout(nullptr), std::invalid_argument);

  Layout layout(mobileFullFlat);
  EXPECT_FALSE(layout.setSelfAspectRatio({16, 9}));
  EXPECT_FALSE(layout.setSelfAspectRatio({0, 1000}));
  EXPECT_TRUE(layout.setSelfAspectRatio({4, 3}));
  EXPECT_FALSE(layout.setSelfAspectRatio({4, 3}));

  const test::LogCapture log;
  layout.remake(1, 5, kWide, false, false);
  EXPECT_TRUE(log.contains("fuillFlatLayout : true"));
}

}  // namespace
}  // namespace ovra5::videoLayout
