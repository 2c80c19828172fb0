#include "zar/rtp/rtcp/packet.h"

#include <gtest/gtest.h>

#include <set>

namespace {

ZarBytes bytes(std::string hex) {
  std::erase(hex, ' ');
  ZarBytes result;
  for (std::size_t i = 0; i < hex.size(); i += 2) result.push_back(std::stoi(hex.substr(i, 2), nullptr, 16));
  return result;
}

std::optional<ZarRtcpPacket> parse(const std::string& hex) {
  ZarRtcpPacket packet;
  return ZarRtcpPacketAssignFromBuffer(packet, bytes(hex)) ? std::optional(packet) : std::nullopt;
}

struct Golden {
  ZarRtcpSubpacket value;
  const char* hex;
};

const ZarRtcpReportBlock kBlock{7, 8, 0xFFFFFF, 10, 11, 12, 13};
const ZarRtcpAbaValues kAba{3, 4, 5, 6, 7};
using enum ZarRtcpSdesType;

const Golden kGolden[] = {
    {ZarRtcpSr{1, 0x200000003, 4, 5, 6, {kBlock}, {0x7F, 1, 0, 4}},
     "81c8000d 00000001 00000002 00000003 00000004 00000005 00000006 "
     "00000007 08ffffff 0000000a 0000000b 0000000c 0000000d 7f010004"},
    {ZarRtcpRr{1, {kBlock}}, "81c90007 00000001 00000007 08ffffff 0000000a 0000000b 0000000c 0000000d"},
    {ZarRtcpRr{1}, "80c90001 00000001"},
    {ZarRtcpSdes{{{1, {{Cname, "alice"}}}, {2, {{Cname, "bo"}, {Name, "Bo"}}}}},
     "82ca0007 00000001 0105616c 69636500 00000002 0102626f 0202426f 00000000"},
    {ZarRtcpSdes{}, "80ca0000"},
    {ZarRtcpSdes{{{1}}}, "81ca0002 00000001 00000000"},
    {ZarRtcpBye{{1, 2}}, "82cb0002 00000001 00000002"},
    {ZarRtcpBye{{1}, "bye"}, "81cb0002 00000001 03627965"},
    {ZarRtcpBye{{1}, "gone"}, "81cb0003 00000001 04676f6e 65000000"},
    {ZarRtcpApp{1, {'t', 'e', 's', 't'}, {5, 6, 7, 8}}, "80cc0003 00000001 74657374 05060708"},
    {ZarRtcpUnknown{210, 7, {1, 2, 3, 4}}, "87d20001 01020304"},
    {ZarRtcpRtpfbNack{1, 2, 1000, 5}, "81cd0003 00000001 00000002 03e80005"},
    {ZarRtcpRtpfbTmmbr{1, 0, {{3, 4}}}, "82cd0004 00000001 00000000 00000003 00000004"},
    {ZarRtcpRtpfbFmt3{1, 2, 3}, "83cd0003 00000001 00000002 00000003"},
    {ZarRtcpRtpfbOldAbafb{1, 2, kAba}, "9ecd0007 00000001 00000002 00000003 00000004 00000005 00000006 00000007"},
    {ZarRtcpRtpfbUnknown{20, 1, 2, {9, 8, 7, 6}}, "94cd0003 00000001 00000002 09080706"},
    {ZarRtcpPsfbPli{1, 2}, "81ce0002 00000001 00000002"},
    {ZarRtcpPsfbSli{1, 2, {{3, 4, 5}}}, "82ce0003 00000001 00000002 00180105"},
    {ZarRtcpPsfbRpsi{1, 2, 3, 96, {0xa8}}, "83ce0003 00000001 00000002 0b60a800"},
    {ZarRtcpPsfbRpsi{1, 2, 0, 96, {1, 2, 3}}, "83ce0004 00000001 00000002 18600102 03000000"},
    {ZarRtcpPsfbRpsi{1, 2, 16, 96}, "83ce0003 00000001 00000002 10600000"},
    {ZarRtcpPsfbFir{1, 0, {{3, 4}, {5, 6}}}, "84ce0006 00000001 00000000 00000003 04000000 00000005 06000000"},
    {ZarRtcpPsfbTstr{1, 0, {{3, 4, 5}}}, "85ce0004 00000001 00000000 00000003 04000005"},
    {ZarRtcpPsfbTstn{1, 2, {{3, 4, 31}}}, "86ce0004 00000001 00000002 00000003 0400001f"},
    {ZarRtcpPsfbUnknown{7, 1, 2}, "87ce0002 00000001 00000002"},
    {ZarRtcpPsfbAfbAbafb{1, 2, kAba, -8, 9},
     "8fce000a 00000001 00000002 56790001 00000003 00000004 00000005 00000006 00000007 fffffff8 00000009"},
    {ZarRtcpPsfbAfbAlbr{1, 2, 3}, "8fce0004 00000001 00000002 56790002 00000003"},
    {ZarRtcpPsfbAfbShow{1, 2, 3, {{1, 0}, {2, 0x1234}, {31, 0x0102030405060708}}},
     "8fce0007 00000001 00000002 56790003 03 0800 111234 ff0102030405060708 00"},
    {ZarRtcpPsfbAfbShowAck{1, 2, 3, 4}, "8fce0005 00000001 00000002 56790004 00000003 04000000"},
    {ZarRtcpPsfbAfbLir{1, 2, {{3, 4, 96, {1, 2, 3, 4, 5}}, {6, 7, 97}}},
     "8fce0009 00000001 00000002 56790005 00000003 04600005 01020304 05000000 00000006 07610000"},
    {ZarRtcpPsfbAfbUnknown{1, 2, {0x56, 0x79, 0, 9}}, "8fce0003 00000001 00000002 56790009"},
    {ZarRtcpPsfbAfbUnknown{1, 2, {0x12, 0x34, 0, 1}}, "8fce0003 00000001 00000002 12340001"},
};

TEST(RtcpPacket, EveryKindIsWrittenAndReadAsItsGoldenBytes) {
  std::set<std::size_t> kinds;
  ZarRtcpPacket reused;  // each reading finds what the one before has left
  for (const auto& [value, hex] : kGolden) {
    SCOPED_TRACE(hex);
    kinds.insert(value.index());
    ZarBytes written;
    EXPECT_TRUE(ZarRtcpSubpacketWritePacket(value, written));
    EXPECT_EQ(written, bytes(hex));
    EXPECT_EQ(ZarRtcpSubpacketGetPacketLength(value), written.size());
    EXPECT_TRUE(ZarRtcpPacketAssignFromBuffer(reused, bytes(hex + std::string(hex))));
    EXPECT_EQ(reused, (ZarRtcpPacket{value, value}));
  }
  EXPECT_EQ(kinds.size(), std::variant_size_v<ZarRtcpSubpacket>);
}

TEST(RtcpPacket, ADatagramThatCannotBeDividedIsRefused) {
  const std::pair<const char*, const char*> refused[] = {
      {"version 1", "40c90001 00000001"},
      {"half a header", "80c9"},
      {"a length past the end", "80c90002 00000001"},
      {"padding of another length", "a0c90001 00000001 0003"},
  };
  EXPECT_FALSE(parse(""));
  for (const auto& [what, hex] : refused) EXPECT_FALSE(parse("80c90001 00000009" + std::string(hex))) << what;
}

TEST(RtcpPacket, WhatCannotBeReadIsLeftOutAndItsNeighboursAreKept) {
  const std::pair<const char*, const char*> unreadable[] = {
      {"more padding than bytes", "a0c90002 00000001 0000000c"},
      {"a block too few", "81c90001 00000001"},
      {"a short SR", "80c80002 00000001 00000002"},
      {"no room for the end of the items", "81ca0002 00000001 01026162"},
      {"bytes behind the chunks", "81ca0003 00000001 01016100 00000000"},
      {"a reason past the end", "81cb0002 00000001 04627965"},
      {"bytes behind the reason", "81cb0003 00000001 03627965 00000000"},
      {"APP without a name", "80cc0001 00000001"},
      {"NACK without a pair", "81cd0002 00000001 00000002"},
      {"half a TMMBR entry", "82cd0003 00000001 00000000 00000003"},
      {"a long old ABAFB", "9ecd0008 00000001 00000002 00000003 00000004 00000005 00000006 00000007 00000008"},
      {"feedback without its SSRCs", "81ce0001 00000001"},
      {"RPSI with more padding than bytes", "83ce0003 00000001 00000002 18600000"},
      {"FIR without entries", "84ce0002 00000001 00000000"},
      {"TSTR without entries", "85ce0002 00000001 00000000"},
      {"a short ABAFB", "8fce0009 00000001 00000002 56790001 00000003 00000004 00000005 00000006 00000007 00000008"},
      {"SHOW without its number", "8fce0003 00000001 00000002 56790003"},
      {"SHOW with a value past the end", "8fce0004 00000001 00000002 56790003 03121234"},
      {"SHOW with bytes in its padding", "8fce0004 00000001 00000002 56790003 03000100"},
      {"LIR with payload type 128", "8fce0005 00000001 00000002 56790005 00000003 04800000"},
      {"LIR with data past the end", "8fce0005 00000001 00000002 56790005 00000003 04600001"},
  };
  for (const auto& [what, hex] : unreadable)
    EXPECT_EQ(parse("80c90001 00000009" + std::string(hex) + "80c90001 00000008"),
              (ZarRtcpPacket{ZarRtcpRr{9}, ZarRtcpRr{8}}))
        << what;
}

TEST(RtcpPacket, ReadsWhatItWouldNotWrite) {
  const std::pair<const char*, ZarRtcpPacket> accepted[] = {
      {"80c90001 00000009 a0c90001 00000001 000003", {ZarRtcpRr{9}}},  // the padded one is left out
      {"a0c90002 00000001 00000004", {ZarRtcpRr{1}}},
      {"82cd0002 00000001 00000007", {ZarRtcpRtpfbTmmbr{1, 7}}},
      {"83cd0004 00000001 00000000 00000003 00000004", {ZarRtcpRtpfbTmmbr{1, 0, {{3, 4}}}}},
      {"81cd0005 00000001 00000002 03e80005 04000000 04200001",
       {ZarRtcpRtpfbNack{1, 2, 1000, 5}, ZarRtcpRtpfbNack{1, 2, 1024}, ZarRtcpRtpfbNack{1, 2, 1056, 1}}},
      {"81ca0004 00000001 0101610f 01300201 62000000", {ZarRtcpSdes{{{1, {{Cname, "a"}, {Name, "b"}}}}}}},
      {"80cb0000", {ZarRtcpBye{}}},
      {"afcd0006 00000001 00000002 0001000e 10636d00 ba00100c 0c100002",  // whose padding fills up a word
       {ZarRtcpRtpfbUnknown{15, 1, 2, bytes("0001000e 10636d00 ba00100c 0c100002")}}},
      {"85cc0002 00000001 74657374", {ZarRtcpApp{1, {'t', 'e', 's', 't'}}}},
      {"86ce0004 00000001 00000002 00000003 04ffffff", {ZarRtcpPsfbTstn{1, 2, {{3, 4, 31}}}}},
      {"8fce0005 00000001 00000002 56790002 00000003 ffffffff", {ZarRtcpPsfbAfbAlbr{1, 2, 3}}},
  };
  for (const auto& [hex, packet] : accepted) EXPECT_EQ(parse(hex), packet) << hex;
}

TEST(RtcpPacket, WritesNothingThatCouldNotBeReadBack) {
  const ZarRtcpSubpacket unwritable[] = {ZarRtcpBye{},
                                         ZarRtcpBye{std::vector<std::uint32_t>(32)},
                                         ZarRtcpBye{{1}, std::string(256, 'x')},
                                         ZarRtcpRr{1, std::vector<ZarRtcpReportBlock>(32)},
                                         ZarRtcpRr{1, {}, {1, 2, 3}},
                                         ZarRtcpSdes{{{1, {{Cname, std::string(256, 'x')}}}}},
                                         ZarRtcpRtpfbTmmbr{1},
                                         ZarRtcpPsfbFir{1},
                                         ZarRtcpPsfbAfbShow{1, 2, 3, {{0, 5}}}};
  for (const ZarRtcpSubpacket& subpacket : unwritable) {
    ZarBytes out;
    EXPECT_FALSE(ZarRtcpSubpacketWritePacket(subpacket, out)) << &subpacket - unwritable;
    EXPECT_TRUE(out.empty());
  }
}

TEST(RtcpPacket, IsCutAtSubpacketsAndSendsAnOversizedOneAlone) {
  const ZarRtcpPacket packet{ZarRtcpPsfbPli{}, ZarRtcpPsfbPli{}, ZarRtcpSr{.blocks = {kBlock}}, ZarRtcpPsfbPli{}};
  std::vector<std::size_t> sizes;
  ZarBytes out;
  for (std::size_t next = 0; ZarRtcpPacketGetPartialNetworkPacket(packet, next, 32, {ZarRtcpRr{}}, out);)
    sizes.push_back(out.size());
  EXPECT_EQ(sizes, (std::vector<std::size_t>{8 + 12 + 12, 8 + 52, 8 + 12}));
}

}  // namespace
