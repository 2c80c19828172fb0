#include "loopback/router/media/wishes.h"

#include <gmock/gmock.h>

namespace {

using loopback::combineViewers;

TEST(Wishes, TheLargestPictureAtTheRateOfThePoorest) {
  EXPECT_EQ(combineViewers({}), ZarShowMessage{});
  EXPECT_EQ(
      combineViewers({{{.size = {{640, 180}}, .frameRate = 15, .pixelRate = 7}, 900'000},
                      {{.size = {{320, 360}}, .frameRate = 30}, 400'000}}),
      (ZarShowMessage{true, {.size = {{640, 360}}, .frameRate = 30, .bandwidth = 400'000, .minBandwidth = 50'000}}));
  EXPECT_EQ(combineViewers({{{}, 10}}).request.bandwidth, 50'000u);
}

TEST(Wishes, WhatModestPicturesLeaveGoesToTheOthers) {
  const std::pair<std::vector<std::uint32_t>, std::uint32_t> cases[]{
      {{0, 0, 0}, 300}, {{290, 250, 700}, 300}, {{290, 100, 50}, 750}, {{290, 280, 100}, 400}, {{100, 200, 50}, 300}};
  for (const auto& [rates, each] : cases) EXPECT_EQ(loopback::bandwidthPerPicture(900, rates), each) << rates[1];
}

TEST(Wishes, ABandwidthIsNewsFromATwentiethOn) {
  const auto shown = [](std::uint32_t bandwidth, std::uint32_t rate = 30) {
    return ZarShowMessage{true, {.frameRate = rate, .bandwidth = bandwidth}};
  };
  for (const auto& [wanted, news] : {std::pair{shown(104), false},
                                     {shown(96), false},
                                     {shown(105), true},
                                     {shown(95), true},
                                     {shown(100, 15), true},
                                     {ZarShowMessage{}, true}})
    EXPECT_EQ(loopback::isWorthSending(shown(100), wanted), news) << wanted.request.bandwidth.value_or(0);
  EXPECT_FALSE(loopback::isWorthSending({}, {}));
}

}  // namespace
