#include "zar/rtp/packet.h"

#include <gtest/gtest.h>

#include "zar/rtp/rtx.h"

namespace {

TEST(RtpPacket, IsWrittenAndReadAsTheStandardSays) {
  const ZarBytes wire{0x91, 0xE0, 0x01, 0x02, 3,    4, 5, 6,    7,    8, 9, 10,   11,
                      12,   13,   14,   0xBE, 0xDE, 0, 1, 0x80, 0x55, 0, 0, 0xAA, 0xBB};
  ZarRtpPacket packet{{true, 96, 0x0102, 0x03040506, 0x0708090A, {0x0B0C0D0E}, {{0xBEDE, {0x80, 0x55}}}},
                      ZarPayloadConstruct({0xAA, 0xBB})};
  EXPECT_EQ(ZarRtpPacketWrite(packet), wire);
  EXPECT_EQ(ZarRtpPacketSize(packet), wire.size());

  ZarBytes padded = wire;
  padded[0] |= 0x20;
  padded.insert(padded.end(), {0, 2});
  packet.header.extension->bytes.resize(4);
  for (const ZarBytes& bytes : {wire, padded}) {
    const ZarRtpPacket read = ZarRtpPacketRead(bytes).value();
    EXPECT_EQ(read.header, packet.header);
    EXPECT_EQ(*read.payload, *packet.payload);
  }

  for (std::size_t size = 0; size < 24; ++size) EXPECT_FALSE(ZarRtpPacketRead(ZarByteView(wire).first(size))) << size;
  for (const auto& [at, value] : {std::pair(0, 0x71), {19, 3}, {27, 0}, {27, 5}}) {
    ZarBytes broken = padded;
    broken[at] = value;
    EXPECT_FALSE(ZarRtpPacketRead(broken)) << at;
  }
}

TEST(Rtx, PutsTheOriginalsNumberFirst) {
  const ZarPayload wrapped = ZarRtxWrap({{.sequence = 0x1234}, ZarPayloadConstruct({7})});
  EXPECT_EQ(*wrapped, (ZarBytes{0x12, 0x34, 7}));
  EXPECT_EQ(ZarRtxUnwrap(wrapped)->first, 0x1234);
  EXPECT_EQ(*ZarRtxUnwrap(wrapped)->second, ZarBytes{7});
  EXPECT_FALSE(ZarRtxUnwrap(ZarPayloadConstruct({1})));
}

}  // namespace
