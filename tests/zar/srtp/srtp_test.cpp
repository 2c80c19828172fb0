#include "zar/srtp/srtp.h"

#include <gtest/gtest.h>

#include "zar/rtp/packet.h"

using enum ZarSrtpPacketKind;

namespace {

struct Pair {
  explicit Pair(ZarSrtpKey::Suite suite = {}) : key(ZarSrtpKeyGenerate(suite)) {}

  ZarBytes seal(int sequence, std::uint32_t ssrc = 1) {
    ZarBytes packet = ZarRtpPacketWrite(
        {{false, 96, static_cast<std::uint16_t>(sequence), 0, ssrc}, ZarPayloadConstruct(ZarBytes(20))});
    EXPECT_TRUE(ZarSrtpProtect(*sending, Rtp, packet));
    return packet;
  }
  bool opens(ZarBytes packet, ZarSrtpPacketKind kind = Rtp) { return ZarSrtpUnprotect(*receiving, kind, packet); }

  const ZarSrtpKey key;
  const std::shared_ptr<ZarSrtp> sending = ZarSrtpConstruct(key, ZarSrtpDirection::Send);
  const std::shared_ptr<ZarSrtp> receiving = ZarSrtpConstruct(key, ZarSrtpDirection::Receive);
};

TEST(Srtp, EverySuiteHidesAndRefusesWhatIsForgedCutOrReplayed) {
  const ZarBytes rtp{0x80, 96, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 1, 2, 3, 4},
      rtcp{0x80, 201, 0, 3, 0, 0, 0, 3, 0, 0, 0, 0, 1, 2, 3, 4};
  for (const std::uint32_t keyBits : {128, 192, 256}) {
    for (const std::uint32_t tagBits : {32, 80}) {
      Pair pair({keyBits, tagBits});
      ASSERT_TRUE(pair.sending && pair.receiving) << keyBits;
      for (const auto& [kind, clear] : {std::pair(Rtp, rtp), {Rtcp, rtcp}}) {
        ZarBytes sealed = clear;
        ASSERT_TRUE(ZarSrtpProtect(*pair.sending, kind, sealed));
        EXPECT_EQ(sealed.size() - clear.size(), kind == Rtp ? tagBits / 8 : 14);
        EXPECT_FALSE(std::equal(clear.begin(), clear.end(), sealed.begin()));
        for (std::size_t at = 0; at < sealed.size(); ++at) {
          ZarBytes forged = sealed;
          forged[at] ^= 0x10;
          EXPECT_FALSE(pair.opens(forged, kind)) << at;
          EXPECT_FALSE(pair.opens({sealed.begin(), sealed.begin() + at}, kind)) << at;
        }
        ZarBytes opened = sealed;
        ASSERT_TRUE(ZarSrtpUnprotect(*pair.receiving, kind, opened));
        EXPECT_EQ(opened, clear);
        EXPECT_FALSE(pair.opens(sealed, kind));
      }
    }
  }
}

TEST(Srtp, RefusesAKeyOfAnotherSuiteOrSize) {
  ZarSrtpKey shortKey = ZarSrtpKeyGenerate(), shortSalt = shortKey;
  shortKey.key.pop_back();
  shortSalt.salt.pop_back();
  for (const ZarSrtpKey& key : {shortKey, shortSalt, ZarSrtpKeyGenerate({256, 0}), ZarSrtpKeyGenerate({64, 80})})
    EXPECT_FALSE(ZarSrtpConstruct(key, ZarSrtpDirection::Receive));
}

TEST(Srtp, APacketOfTheWindowCanBeSentAgainAcrossTheWrap) {
  Pair pair;
  const ZarBytes tooOld = pair.seal(64999);
  for (int sequence = 65000; sequence < 65000 + 2048; ++sequence) {
    const ZarBytes packet = pair.seal(sequence);
    ASSERT_TRUE(sequence == 65000 || pair.opens(packet));
  }
  EXPECT_TRUE(pair.opens(pair.seal(65000)));
  EXPECT_FALSE(pair.opens(pair.seal(65001)));
  EXPECT_FALSE(pair.opens(tooOld));
}

TEST(Srtp, KeepsTheStreamsThatAreAliveAmongEverNewOnes) {
  Pair pair, forger;
  const ZarBytes ofLiving = pair.seal(0, 1), ofSilent = pair.seal(0, 2);
  ASSERT_TRUE(pair.opens(ofLiving) && pair.opens(ofSilent));
  for (std::uint32_t ssrc = 3; ssrc < 600; ++ssrc) ASSERT_FALSE(pair.opens(forger.seal(0, ssrc)));
  EXPECT_FALSE(pair.opens(ofSilent)) << "forged packets must not push out the state that detects replays";
  for (std::uint32_t ssrc = 3; ssrc < 600; ++ssrc)
    ASSERT_TRUE(pair.opens(pair.seal(0, ssrc)) && pair.opens(pair.seal(ssrc, 1)));
  EXPECT_FALSE(pair.opens(ofLiving));
  EXPECT_TRUE(pair.opens(ofSilent)) << "its state has been pushed out";
}

TEST(Srtp, ForgetsAmongEverNewOnesThatItSendsOnlyThoseThatHaveEndedForGood) {
  Pair pair;
  // SRTCP's index makes each report differ from the one before, until the source's state is forgotten.
  const auto report = [&](std::uint8_t ssrc) {
    ZarBytes packet{0x80, 201, 0, 1, 0, 0, 0, ssrc};
    EXPECT_TRUE(ZarSrtpProtect(*pair.sending, Rtcp, packet));
    return packet;
  };
  const ZarBytes ofLiving = report(1), ofReturning = report(2), ofEnded = report(3);
  for (const std::uint32_t ssrc : {2, 3}) ZarSrtpEndStream(*pair.sending, ssrc);
  EXPECT_NE(report(2), ofReturning);
  for (std::uint32_t ssrc = 4; ssrc < 600; ++ssrc) {
    pair.seal(0, ssrc);
    ZarSrtpEndStream(*pair.sending, ssrc);
  }
  EXPECT_NE(report(1), ofLiving);
  EXPECT_NE(report(2), ofReturning);
  EXPECT_EQ(report(3), ofEnded);
}

}  // namespace
