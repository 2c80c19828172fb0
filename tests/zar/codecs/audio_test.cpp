#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/zarlog/log.h"
#include "tests/kit/manualclock.h"
#include "tests/zar/codecs/media.h"
#include "zar/codecs/payload/red.h"

using namespace std::chrono_literals;
using namespace test::media;
using testing::ElementsAre;

namespace {

Ends endsOf(const ZarCodec& codec, bool isShare = false) {
  return {codec, std::make_shared<test::ManualClock>(), isShare};
}

std::vector<Sender::Sent> encodeTone(Ends& ends, int from, int to) {
  for (int i = from; i < to; ++i) EXPECT_TRUE(ends.encoder->encode(tone(440, {}, i)));
  return ends.sender->take();
}

TEST(Codecs, AreOfferedInTheirOrderAndByPermission) {
  const auto offered = [](bool isPermitted) {
    std::vector<std::string> names;
    for (const auto kind : {ZarMediaKind::Video, ZarMediaKind::Audio})
      for (const auto& codec : ZarCodecsGetDefault(kind, isPermitted))
        names.push_back(ZarCodecGetShownName(*codec) + "/" + std::to_string(codec->clockRate));
    return names;
  };
  EXPECT_THAT(offered(true),
              ElementsAre("preVP9/90000", "H264-SVC/90000", "VP8/90000", "H264/90000", "OPUS RED/48000", "OPUS/48000",
                          "SPEEX RED/32000", "SPEEX/32000", "SPEEX RED/16000", "SPEEX/16000", "PCMU/8000"));
  EXPECT_THAT(offered(false), ElementsAre("H264-SVC/90000", "H264/90000", "SPEEX RED/32000", "SPEEX/32000",
                                          "SPEEX RED/16000", "SPEEX/16000", "PCMU/8000"));
  const auto has = [](const ZarCodec& codec) { return ZarCodecPlugInFind(codec, nullptr).has_value(); };
  EXPECT_TRUE(has({ZarMediaKind::Audio, "opus", 48000, 2}));
  EXPECT_TRUE(has({ZarMediaKind::Audio, "OPUS", 48000}));
  EXPECT_TRUE(has({ZarMediaKind::Video, "VP8"}));
  EXPECT_FALSE(has({ZarMediaKind::Audio, "SPEEX", 8000}));
  EXPECT_FALSE(has({ZarMediaKind::Audio, "RED", 48000, 2}));
  EXPECT_FALSE(has(*ZarCodecConstructRtx(ZarCodecsGetDefault(ZarMediaKind::Video)[0])));
  EXPECT_NE(codecNamed("SPEEX RED", 16000),
            *ZarCodecConstructRed(std::make_shared<ZarCodec>(ZarCodec{.name = "L16", .clockRate = 16000})));
}

TEST(Codecs, VideoTakesFeedbackAndVp9IsChosenFirst) {
  std::string feedback, first;
  for (const char* name : {"PREVP9", "H264-SVC", "VP8", "H264", "preH265", "ulpfec", "rtx", "OPUS"}) {
    const ZarCodec codec{ZarMediaKind::Video, name, 90000};
    if (ZarCodecTakesFeedback(codec)) feedback.append(name).append(" ");
    if (ZarCodecIsChosenFirst(codec)) first += name;
  }
  EXPECT_EQ(feedback, "PREVP9 H264-SVC VP8 H264 preH265 ");
  EXPECT_EQ(first, "PREVP9");
}

TEST(Audio, EveryCodecCarriesAToneFromAnyFormatAtItsRate) {
  for (const auto& codec : ZarCodecsGetDefault(ZarMediaKind::Audio)) {
    for (const ZarAudioFormat format : {ZarAudioFormat{kZarInt16, 44100, 2}, {kZarFloat32, 16000, 1}}) {
      SCOPED_TRACE(ZarCodecGetShownName(*codec) + std::to_string(codec->clockRate) + " from " +
                   std::to_string(format.sampleRate));
      Ends ends = endsOf(*codec, format.channels == 2);
      for (int i = 0; i < 67; ++i) ASSERT_TRUE(ends.encoder->encode(tone(440, format, i, 30ms)));
      const auto packets = ends.sender->take();
      ASSERT_EQ(packets.size(), 100u);
      double bits = 0;
      for (const auto& [encoded, packet] : packets) {
        EXPECT_EQ(encoded.timestampStep, &packet == &packets[0].rtp ? 0 : codec->clockRate / 50);
        EXPECT_FALSE(encoded.cacheable || encoded.protect);
        bits += 8 * (ZarRtpPacketSize(packet) + 16 + 28);
        ends.decoder->receive(packet);
      }
      EXPECT_NEAR(bits / 2 / ends.encoder->state().current, 1, 0.15);
      const auto sounds = ends.receiver->received().sounds;
      ASSERT_EQ(sounds.size(), 100u);
      EXPECT_EQ(sounds.back().times.elapsed, 1980ms);
      EXPECT_NEAR(pitchOf(samplesOf(sounds), codec->clockRate), 440, 3);
      EXPECT_NEAR(ZarAudioEnergy(sounds.back()), -9, 2);
    }
  }
}

TEST(Audio, FillsShortGapsFromRedOrByConcealment) {
  struct Case {
    const char* codec;
    std::vector<int> arriving;  // after the packets 0 to 32; the numbers wrap at 36
    std::string heard;          // from packet 33 on: sound, concealed or missing
    unsigned lost, reordered;
  };
  const Case cases[] = {
      {"OPUS RED", {33, 35, 36}, "ssss", 1, 0},      {"OPUS RED", {33, 37}, "sccss", 3, 0},
      {"SPEEX RED", {34, 33, 35, 35}, "sss", 1, 1},  {"OPUS", {33, 35, 34, 36}, "scss", 1, 1},
      {"SPEEX", {33, 39}, "scccccs", 5, 0},          {"PCMU", {34, 37}, "csccs", 3, 0},
      {"OPUS RED", {33, 40, 41}, "s------ss", 6, 0},
  };
  int broughtByRed = 0;
  const auto log = ZarLogConsumerConstruct("none debug@ZarRedRtp", [&](auto&) { ++broughtByRed; });
  for (const Case& c : cases) {
    SCOPED_TRACE(std::string(c.codec) + " " + c.heard);
    Ends ends = endsOf(codecNamed(c.codec));
    const auto packets = encodeTone(ends, 0, 45);
    for (int i = 0; i < 33; ++i) ends.decoder->receive(packets[i].rtp);
    for (const int i : c.arriving) ends.decoder->receive(packets[i].rtp);

    const Receiver::Received received = ends.receiver->received();
    std::string pattern;
    for (const ZarAudioFrame& sound : std::span(received.sounds).subspan(33)) {
      EXPECT_EQ(sound.duration(), 20ms);
      if (!pattern.ends_with("cc")) {
        EXPECT_GT(ZarAudioEnergy(sound), -25);
      }
      pattern.resize(sound.times.elapsed / 20ms - 33, '-');
      pattern += sound.interpolated ? 'c' : 's';
    }
    EXPECT_EQ(pattern, c.heard);
    EXPECT_EQ(std::tuple(received.lost, received.reordered), std::tuple(c.lost, c.reordered));
    EXPECT_EQ(received.concealed, std::ranges::count(c.heard, 'c'));
  }
  EXPECT_EQ(broughtByRed, 3);
}

TEST(Audio, AnEarlierBlockOfAnotherCodecIsNotPlayed) {
  Ends ends = endsOf(codecNamed("OPUS RED"));
  const auto packets = encodeTone(ends, 0, 3);
  auto blocks = ZarRedRead(packets[2].rtp.bytes()).value();
  blocks.front().payloadType = 0;
  ends.decoder->receive(packets[0].rtp);
  ends.decoder->receive({packets[2].rtp.header, ZarPayloadConstruct(ZarRedWrite(blocks))});
  EXPECT_EQ(ends.receiver->received().concealed, 1u);
}

TEST(Audio, FollowsASenderThatBeginsAnew) {
  Ends ends = endsOf(codecNamed("PCMU"));
  const auto packets = encodeTone(ends, 0, 200);
  for (const int i : {198, 0, 199, 10, 11, 12}) ends.decoder->receive(packets[i].rtp);
  std::vector<long> played;
  for (const auto& sound : ends.receiver->received().sounds) played.push_back(sound.times.elapsed / 20ms);
  EXPECT_THAT(played, ElementsAre(198, 199, 11, 12));
}

TEST(Audio, NoMoreIsDecodedThanTimeHasPassed) {
  const auto clock = std::make_shared<test::ManualClock>();
  Ends ends(codecNamed("OPUS"), clock);
  // Six frames of 20 ms, of four bytes each.
  ZarBytes packet(26, 0x55);
  packet[0] = 0x0B;
  packet[1] = 6;
  std::uint16_t sequence = 0;
  const auto decodedOf = [&](std::chrono::milliseconds sound) {
    const auto before = ends.receiver->received().sounds.size();
    for (auto left = sound; left > 0ms; left -= 120ms, ++sequence)
      ends.decoder->receive({{.sequence = sequence, .timestamp = sequence * 5760u}, ZarPayloadConstruct(packet)});
    return (ends.receiver->received().sounds.size() - before) * 120ms;
  };
  EXPECT_EQ(decodedOf(4800ms), 4800ms) << "sound that was held up may come at once";
  EXPECT_LE(decodedOf(1min), 1500ms);
  clock->advance(1200ms);
  EXPECT_NEAR(decodedOf(1min) / 1ms, 1200, 120);
  EXPECT_EQ(ends.receiver->received().concealed, 0u);
}

TEST(Audio, APauseShowsInTheTimestampAndIsNotRepeated) {
  Ends ends = endsOf(codecNamed("OPUS RED"));
  const auto before = encodeTone(ends, 0, 2), after = encodeTone(ends, 12, 14);
  const auto second = ZarRedRead(before[1].rtp.bytes()).value();
  ASSERT_EQ(second.size(), 2u);
  EXPECT_EQ(std::tuple(second[0].payloadType, second[0].age), std::tuple(Sender::kCarriedType, 960u));
  EXPECT_EQ(after[0].encoded.timestampStep, 11 * 960u);
  EXPECT_EQ(ZarRedRead(after[0].rtp.bytes())->size(), 1u);
  EXPECT_TRUE(after[0].encoded.marker && !after[1].encoded.marker);
}

TEST(Audio, OpusTakesItsSettingsAndItsTarget) {
  Ends ends = endsOf(codecNamed("OPUS"));
  const auto rateOf = [&](int from) {
    const auto packets = encodeTone(ends, from, from + 50);
    EXPECT_EQ(packets.size(), 25u);
    double bits = 0;
    for (const auto& sent : packets) bits += 8 * (ZarRtpPacketSize(sent.rtp) + 16 + 28);
    return bits;
  };
  ends.encoder->setOpus(40, 10, 2);
  EXPECT_EQ(ends.encoder->state().preferred, 64'000u + 25 * 56 * 8);
  EXPECT_NEAR(rateOf(0), 75'200, 11'000);
  ends.encoder->setTargetBitRate(36'000);
  EXPECT_NEAR(rateOf(50), 36'000, 5'400);
}

}  // namespace
