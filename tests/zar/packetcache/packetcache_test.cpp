#include "zar/packetcache/packetcache.h"

#include <gtest/gtest.h>

namespace {

class PacketCache : public testing::Test {
 protected:
  bool add(int sequence, bool start = false, bool keepPayload = true) {
    return ZarRtpPacketCacheAddEntry(cache, {{.sequence = static_cast<std::uint16_t>(sequence)}, payload}, keepPayload,
                                     start, {});
  }

  /// The first and the last number found, and how many.
  std::array<int, 3> served(int from, int to) {
    std::vector<int> found;
    for (int number = from; number <= to; ++number) {
      const auto* entry = ZarRtpPacketCacheGetEntry(cache, static_cast<std::uint16_t>(number));
      if (entry && entry->packet.header.sequence == static_cast<std::uint16_t>(number)) found.push_back(number);
    }
    return found.empty() ? std::array<int, 3>{}
                         : std::array{found.front(), found.back(), static_cast<int>(found.size())};
  }

  ZarRtpPacketCache cache;
  const ZarPayload payload = ZarPayloadConstruct({1, 2, 3});
};

TEST_F(PacketCache, KeepsTheLastPacketsAcrossTheWrapAndThroughResizing) {
  EXPECT_FALSE(add(1));
  ZarRtpPacketCacheSetSize(cache, 100);
  for (int number = -100; number < 50; ++number) add(number);
  EXPECT_EQ(served(-200, 200), (std::array{-50, 49, 100}));
  EXPECT_EQ(payload.use_count(), 101) << "entries share the payload, and release it when they are dropped";

  ZarRtpPacketCacheSetSize(cache, 70);
  EXPECT_EQ(served(-200, 200), (std::array{-20, 49, 70}));
  EXPECT_EQ(ZarRtpPacketCacheGetEarliest(cache), 65536 - 20);
  ZarRtpPacketCacheSetSize(cache, 40'000);
  EXPECT_EQ(ZarRtpPacketCacheGetSize(cache), 32'767u);
  add(60);
  EXPECT_EQ(served(-200, 200), (std::array{-20, 60, 71}));
  EXPECT_TRUE(add(55, false, false));
  EXPECT_EQ(ZarRtpPacketCacheGetEntry(cache, 55)->packet.payload, nullptr);
  EXPECT_EQ(ZarRtpPacketCacheGetLatest(cache), 60);

  ZarRtpPacketCacheSetSize(cache, 0);
  EXPECT_EQ(ZarRtpPacketCacheGetEarliest(cache), std::nullopt);
  EXPECT_EQ(payload.use_count(), 1);
}

TEST_F(PacketCache, AStartPacketEndsWhatCameBeforeIt) {
  ZarRtpPacketCacheSetSize(cache, 100);
  for (int number = 190; number <= 210; ++number) add(number, number == 200);
  EXPECT_EQ(served(0, 300), (std::array{200, 210, 11}));
  EXPECT_EQ(ZarRtpPacketCacheGetEarliest(cache), 200);

  ZarRtpPacketCacheGetEntry(cache, 205)->retransmitted = true;
  add(205);
  EXPECT_FALSE(ZarRtpPacketCacheGetEntry(cache, 205)->retransmitted);

  EXPECT_FALSE(add(199));
  EXPECT_TRUE(add(20, true));
  EXPECT_EQ(served(0, 300), (std::array{20, 20, 1}));
}

}  // namespace
