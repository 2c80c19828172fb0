#include "zar/rtp/fec.h"

#include <gtest/gtest.h>

#include "base/zarlog/log.h"

namespace {

ZarRtpPacket packetOf(int index, bool marker = false) {
  return {{marker, 96, static_cast<std::uint16_t>(65533 + index), 9000u + index, 77, {}, {{0xBEDE, ZarBytes(8)}}},
          ZarPayloadConstruct(ZarBytes(10 + index * 7 % 13, static_cast<std::uint8_t>(index + 1)))};
}

// The example of RFC 5109, section 10.1.
TEST(Fec, IsWrittenAsTheStandardSays) {
  ZarFecEncoder encoder;
  std::vector<std::shared_ptr<ZarFecPacket>> done;
  const std::tuple<std::uint8_t, std::uint32_t, std::size_t> packets[] = {
      {11, 3, 200}, {18, 5, 140}, {11, 7, 100}, {18, 9, 340}};
  for (std::uint16_t sequence = 8; const auto& [type, timestamp, size] : packets)
    done = encoder.add({{false, type, sequence++, timestamp, 2}, ZarPayloadConstruct(ZarBytes(size))}, 4);
  ZarBytes expected{0, 0, 0, 8, 0, 0, 0, 8, 0x01, 0x74, 0x01, 0x54, 0xF0, 0};
  expected.resize(expected.size() + 340);
  EXPECT_EQ(*done.at(0)->write(), expected);
  EXPECT_EQ(done[0]->timestamp(), 9u);
}

TEST(Fec, RestoresAnyOnePacketWithTheHeaderThatWasSent) {
  int logged = 0;
  const auto log = ZarLogConsumerConstruct("none debug@ZarFec", [&](auto&) { ++logged; });
  for (const int group : {1, 5, 20}) {
    for (int lost = 0; lost < group; ++lost) {
      ZarFecEncoder encoder;
      std::vector<ZarRtpPacket> sent;
      for (int i = 0; i < group; ++i) {
        ZarRtpPacket& packet = sent.emplace_back(packetOf(i, i == group - 1));
        EXPECT_EQ(encoder.add(packet, 48).size(), packet.header.marker);
        const ZarRtpHeader before = packet.header;
        packet.header.extension->bytes[i % 8] = static_cast<std::uint8_t>(0xA0 + i);
        ASSERT_TRUE(encoder.latest()->replaceHeader(before, packet.header));
      }
      EXPECT_FALSE(encoder.latest()->replaceHeader(packetOf(group).header, packetOf(group).header));
      EXPECT_FALSE(encoder.latest()->replaceHeader(sent[0].header, {.sequence = sent[0].header.sequence}));

      // The FEC packet overtakes all that it protects but the first.
      ZarFecDecoder decoder;
      std::vector<ZarRtpPacket> restored = decoder.addMedia(packetOf(-1));
      for (int i = 0; i < group; ++i) {
        if (i != lost) std::ranges::copy(decoder.addMedia(sent[i]), std::back_inserter(restored));
        if (i == 0) std::ranges::copy(decoder.addFec({{}, encoder.latest()->write()}), std::back_inserter(restored));
      }
      ASSERT_EQ(restored.size(), 1u) << lost << " of " << group;
      EXPECT_EQ(ZarRtpPacketWrite(restored[0]), ZarRtpPacketWrite(sent[lost]));
    }
  }
  EXPECT_EQ(logged, 1 + 5 + 20);
}

TEST(Fec, ARestoredPacketCompletesAnotherGroup) {
  const auto fecOf = [](int first) {
    ZarFecEncoder encoder;
    for (const int i : {first, first + 1}) encoder.add(packetOf(i), 2);
    return ZarRtpPacket{{}, encoder.latest()->write()};
  };
  ZarFecDecoder decoder;
  decoder.addMedia(packetOf(2));
  EXPECT_TRUE(decoder.addFec(fecOf(0)).empty());
  const auto restored = decoder.addFec(fecOf(1));
  ASSERT_EQ(restored.size(), 2u);
  EXPECT_EQ(ZarRtpPacketWrite(restored[1]), ZarRtpPacketWrite(packetOf(0)));
}

TEST(Fec, RestoresNothingFromTooLittleTooLateOrTheWrongPackets) {
  ZarFecEncoder encoder;
  for (int i = 0; i < 3; ++i) encoder.add(packetOf(i), 3);
  const ZarRtpPacket fec{{}, encoder.latest()->write()};
  ZarRtpPacket altered = packetOf(1);
  altered.header.extension.reset();
  const std::vector<ZarRtpPacket> cases[] = {{packetOf(0)},
                                             {packetOf(1), packetOf(2), packetOf(256)},
                                             {packetOf(0), packetOf(1), packetOf(2)},
                                             {altered, packetOf(2)}};
  for (const auto& arrived : cases) {
    ZarFecDecoder decoder;
    for (const ZarRtpPacket& packet : arrived) decoder.addMedia(packet);
    EXPECT_TRUE(decoder.addFec(fec).empty()) << arrived.size();
  }
}

}  // namespace
