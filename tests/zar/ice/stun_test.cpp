#include "zar/ice/stun.h"

#include <gtest/gtest.h>

using Attribute = ZarStunAttribute;

namespace {

ZarBytes fromHex(std::string_view hex) {
  ZarBytes bytes;
  for (std::size_t i = 0; i < hex.size(); i += 2)
    bytes.push_back(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
  return bytes;
}

// The vectors of RFC 5769.
const ZarByteView kPassword = ZarAsBytes("VOkJxbRl1RmTxUk/WvJxBt");
const ZarBytes kRequest = fromHex(
    "000100582112a442b7e7a701bc34d686fa87dfae802200105354554e207465737420636c69656e74002400046e0001ff80290008932ff9b1"
    "51263b36000600096576746a3a68367659202020000800149aeaa70cbfd8cb56781ef2b5b2d3f249c1b571a280280004e57a3bcf");
const ZarBytes kIpv4Response = fromHex(
    "0101003c2112a442b7e7a701bc34d686fa87dfae8022000b7465737420766563746f7220002000080001a147e112a643000800142b91f599"
    "fd9e90c38c7489f92af9ba53f06be7d780280004c07d4c96");
const ZarBytes kIpv6Response = fromHex(
    "010100482112a442b7e7a701bc34d686fa87dfae8022000b7465737420766563746f7220002000140002a1470113a9faa5d3f179bc25f4b5"
    "bed2b9d900080014a382954e4be67bf11784c97c8292c275bfe3ed4180280004c8fb0b4c");
const ZarBytes kLongTermRequest = fromHex(
    "000100602112a44278ad3433c6ad72c029da412e00060012e3839ee38388e383aae38383e382afe382b900000015001c662f2f3439396b39"
    "35346436"
    "4f4c33346f4c39465354767936347341"
    "0014000b6578616d706c652e6f72670000080014f67024656dd64a3e02b8e0712e85c9a28ca89666");

TEST(Stun, ReadsThePublishedVectors) {
  const ZarStunMessage request = ZarStunRead(kRequest).value();
  EXPECT_EQ(request.kind, ZarStunClass::Request);
  EXPECT_EQ(request.text(Attribute::Software), "STUN test client");
  EXPECT_EQ(request.text(Attribute::Username), "evtj:h6vY");
  EXPECT_EQ(request.number32(Attribute::Priority), 0x6e0001ffu);
  EXPECT_EQ(request.number64(Attribute::IceControlled), 0x932ff9b151263b36u);
  EXPECT_TRUE(ZarStunIsSignedBy(kRequest, kPassword));

  for (const auto& [bytes, host] :
       {std::pair(kIpv4Response, "192.0.2.1"), {kIpv6Response, "2001:db8:1234:5678:11:2233:4455:6677"}}) {
    const ZarStunMessage response = ZarStunRead(bytes).value();
    const ZarHostAndPort mapped{host, 32853};
    EXPECT_EQ(response.kind, ZarStunClass::Success);
    EXPECT_EQ(response.address(Attribute::XorMappedAddress), mapped);
    EXPECT_TRUE(ZarStunIsSignedBy(bytes, kPassword));
    EXPECT_EQ(ZarStunMessage{.id = response.id}.addAddress(Attribute::XorMappedAddress, mapped).attributes[0],
              response.attributes[1]);
  }
}

TEST(Stun, SignsAsThePublishedVectorDoes) {
  const ZarStunMessage request = ZarStunRead(kLongTermRequest).value();
  const ZarBytes written = ZarStunWrite(request, ZarStunLongTermKey("マトリックス", "example.org", "TheMatrIX"));
  // Ours ends with a fingerprint, which the length counts.
  ASSERT_EQ(written.size(), kLongTermRequest.size() + 8);
  EXPECT_TRUE(std::equal(kLongTermRequest.begin() + 4, kLongTermRequest.end(), written.begin() + 4));
  EXPECT_TRUE(ZarStunRead(written));
}

TEST(Stun, NoticesEveryChange) {
  for (std::size_t at = 0; at < kRequest.size(); ++at) {
    ZarBytes changed = kRequest;
    changed[at] ^= 1;
    EXPECT_FALSE(at < kRequest.size() - 8 && ZarStunIsSignedBy(changed, kPassword)) << at;
    EXPECT_FALSE(at >= kRequest.size() - 4 && ZarStunRead(changed)) << at;
    EXPECT_FALSE(ZarStunRead(ZarByteView(kRequest).first(at))) << at;
  }
  EXPECT_FALSE(ZarStunIsSignedBy(ZarStunWrite({}), kPassword));

  ZarBytes extended = kLongTermRequest;
  extended.insert(extended.end(), {0x00, 0x25, 0, 0});
  extended[3] += 4;
  EXPECT_FALSE(ZarStunRead(extended).value().find(Attribute::UseCandidate)) << "the signature doesn't cover it";
}

}  // namespace
