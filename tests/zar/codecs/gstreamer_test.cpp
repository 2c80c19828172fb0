// GStreamer plays what we send and we play what it sends, under SRTP.

#include <cstring>
#include <sstream>

#include <gtest/gtest.h>

#include "base/bytes/hex.h"
#include "tests/kit/files.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/process.h"
#include "tests/zar/codecs/media.h"
#include "tests/zar/rtp/transport/mediaend.h"
#include "zar/rtp/fec.h"
#include "zar/rtp/rtx.h"

using namespace std::chrono_literals;
using namespace test::media;
using Events = test::MediaEnd::Events;

namespace {

constexpr ZarVideoSize kSize{320, 240};
constexpr std::size_t kPictureBytes = kSize.width * kSize.height * 3 / 2;
constexpr int kFrames = 30;

struct Format {
  const char* name;
  std::uint32_t clockRate;
  const char *encodingName, *sending, *receiving;
};

const Format kVp8{"VP8", 90000, "VP8", "vp8enc deadline=1 target-bitrate=900000 ! rtpvp8pay picture-id-mode=15-bit",
                  "rtpvp8depay ! vp8dec"};
const Format kFormats[] = {
    kVp8,
    {"preVP9", 90000, "VP9",
     "vp9enc deadline=1 cpu-used=8 lag-in-frames=0 target-bitrate=900000 ! rtpvp9pay picture-id-mode=15-bit",
     "rtpvp9depay ! vp9dec"},
    {"H264", 90000, "H264", "openh264enc bitrate=900000 ! rtph264pay config-interval=-1",
     "rtph264depay ! h264parse ! openh264dec"},
    {"OPUS", 48000, "OPUS", "opusenc ! rtpopuspay", "rtpopusdepay ! opusdec"},
    {"SPEEX", 16000, "SPEEX", "speexenc nframes=2 ! rtpspeexpay", "rtpspeexdepay ! speexdec"},
    {"SPEEX", 32000, "SPEEX", "speexenc ! rtpspeexpay", "rtpspeexdepay ! speexdec"},
    {"PCMU", 8000, "PCMU", "mulawenc ! rtppcmupay", "rtppcmudepay ! mulawdec"},
};

std::string hexOf(const ZarSrtpKey& key) { return ZarHexEncode(key.key) + ZarHexEncode(key.salt); }

std::vector<std::string> launch(const std::string& pipeline) {
  std::istringstream words("gst-launch-1.0 -e " + pipeline);
  return {std::istream_iterator<std::string>(words), {}};
}

void PrintTo(const Format& format, std::ostream* out) { *out << format.name; }

class GStreamer : public testing::TestWithParam<Format> {
 protected:
  /// Connects to GStreamer, which is at port 5006.
  void connect(const Format& format, bool isProtected) {
    ASSERT_TRUE(test::isInOwnNetwork());
    ends.emplace(codecNamed(format.name, format.clockRate), ovra5::TimerService::instance());
    ASSERT_TRUE(end.gather({end.direct()}, isProtected ? std::optional(ourKey) : std::nullopt));
    end.transport->ensureBuffers(1 << 20, 0);
    const ZarMediaEnd theirs{.rtp = {{.host = "127.0.0.1", .port = 5006}},
                             .key = isProtected ? std::optional(theirKey) : std::nullopt};
    ASSERT_EQ(end.transport->connect(theirs, true), test::MediaEnd::Result::Done);
  }

  /// Starts GStreamer, which writes what it gets from us to `played`.
  void startPlayer(const Format& format) {
    const bool isVideo = format.clockRate == 90000;
    connect(format, true);
    player.emplace(launch(
        "udpsrc address=127.0.0.1 port=5006 buffer-size=1000000 "
        "caps=application/x-srtp,ssrc=(uint)1,srtp-key=(buffer)" +
        hexOf(ourKey) +
        ",srtp-cipher=aes-256-icm,srtp-auth=hmac-sha1-80,srtcp-cipher=aes-256-icm,srtcp-auth=hmac-sha1-80,payload=96,"
        "media=" +
        (isVideo ? "video" : "audio") + ",clock-rate=" + std::to_string(format.clockRate) +
        ",encoding-name=" + format.encodingName + " ! srtpdec ! " + format.receiving +
        (isVideo ? " ! video/x-raw,format=I420" : " ! audioconvert ! audio/x-raw,format=F32LE,channels=1") +
        " ! filesink buffer-mode=unbuffered location=" + played));
    ASSERT_TRUE(test::waitFor([&] { return player->output().find("New clock") != std::string::npos; }, 60s))
        << player->errors();
  }

  std::string toUs() const {
    return "udpsink host=127.0.0.1 port=" + std::to_string(end.transport->local().rtp.at(0).port);
  }

  /// The scene at its own pace, as the start of a pipeline.
  std::string sceneSource(int frames = kFrames) {
    std::string raw;
    for (int i = 0; i < frames; ++i)
      raw.append(reinterpret_cast<const char*>(scene(kSize, i).planes[0].data), kPictureBytes);
    test::writeFile(folder / "scene", raw);
    return "filesrc location=" + std::string(folder / "scene") +
           " ! rawvideoparse format=i420 width=320 height=240 framerate=30/1 ! ";
  }

  std::vector<ZarRtpPacket> arrived() {
    std::this_thread::sleep_for(100ms);
    std::vector<ZarRtpPacket> packets;
    for (const ZarBytes& bytes : end.events().rtp) packets.push_back(ZarRtpPacketRead(bytes).value());
    return packets;
  }

  void expectScene(const std::vector<ZarVideoFrame>& pictures) {
    ASSERT_EQ(pictures.size(), kFrames);
    for (int i = 0; i < kFrames; ++i) EXPECT_GE(psnr(scene(kSize, i), pictures[i]), 28) << i;
  }
  void expectSceneDecoded() {
    test::waitFor([&] { return ends->receiver->received().pictures.size() == kFrames; });
    expectScene(ends->receiver->received().pictures);
    EXPECT_EQ(ends->receiver->received().firs, 0);
  }

  const ZarSrtpKey ourKey = ZarSrtpKeyGenerate(), theirKey = ZarSrtpKeyGenerate();
  test::ScratchFolder folder;
  test::MediaEnd end{{.ice = false}};
  std::optional<Ends> ends;
  const std::string played = folder / "played";
  std::optional<test::Process> player;
};
INSTANTIATE_TEST_SUITE_P(, GStreamer, testing::ValuesIn(kFormats), [](auto info) {
  return info.param.encodingName + ("_" + std::to_string(info.param.clockRate));
});

TEST_P(GStreamer, IsPlayedByUs) {
  const Format& format = GetParam();
  const bool isVideo = format.clockRate == 90000;
  const std::string rate = std::to_string(format.clockRate);
  connect(format, true);
  test::run(
      launch((isVideo ? sceneSource()
                      : "audiotestsrc freq=440 volume=0.5 num-buffers=50 samplesperbuffer=" +
                            std::to_string(format.clockRate / 50) + " ! audio/x-raw,channels=1,rate=" + rate + " ! ") +
             format.sending + " ssrc=1 seqnum-offset=65520 ! srtpenc key=" + hexOf(theirKey) +
             " rtp-cipher=aes-256-icm rtcp-cipher=aes-256-icm ! " + toUs()));
  for (const ZarRtpPacket& packet : arrived()) ends->decoder->receive(packet);
  if (isVideo) return expectSceneDecoded();
  auto samples = samplesOf(ends->receiver->received().sounds);
  EXPECT_NEAR(samples.size(), format.clockRate, format.clockRate / 20);
  samples.resize(samples.size() * 9 / 10);  // the last packet is filled up with silence
  EXPECT_NEAR(pitchOf(samples, format.clockRate), 440, 5);
}

TEST_P(GStreamer, PlaysUs) {
  const Format& format = GetParam();
  const bool isVideo = format.clockRate == 90000;
  ASSERT_NO_FATAL_FAILURE(startPlayer(format));

  std::vector<int> sent;  // rate control may leave a picture out
  for (int i = 0; i < 50; ++i, std::this_thread::sleep_for(10ms)) {
    ASSERT_TRUE(ends->encoder->encode(isVideo ? ZarMediaFrame(scene(kSize, i)) : tone(440, {}, i)));
    for (const auto& [encoded, packet] : ends->sender->take()) {
      ASSERT_TRUE(end.transport->sendRtp(ZarRtpPacketWrite(packet)));
      if (encoded.firstOfFrame) sent.push_back(i);
    }
  }
  const std::size_t expected = isVideo ? sent.size() * kPictureBytes : format.clockRate * sizeof(float) * 9 / 10;
  ASSERT_TRUE(test::waitFor([&] { return test::readFile(played).size() >= expected; })) << player->errors();

  const std::string raw = test::readFile(played);
  if (isVideo) {
    ASSERT_GE(sent.size(), 45u);
    for (std::size_t i = 0; i < sent.size(); ++i) {
      const auto picture = ZarVideoFrameWrap(kZarI420, kSize, ZarAsBytes(raw).subspan(i * kPictureBytes), nullptr);
      EXPECT_GE(psnr(scene(kSize, sent[i]), picture.value()), 28) << i;
    }
  } else {
    std::vector<float> samples(raw.size() / sizeof(float));
    std::memcpy(samples.data(), raw.data(), samples.size() * sizeof(float));
    EXPECT_NEAR(pitchOf(samples, format.clockRate), 440, 5);
  }
}

// FFmpeg's decoders share no code with ours, as the others do.
class GStreamerDecoder : public GStreamer {};
INSTANTIATE_TEST_SUITE_P(
    , GStreamerDecoder,
    testing::Values(kFormats[0], kFormats[1], kFormats[2],
                    Format{"VP8", 90000, "VP8", "", "rtpvp8depay ! avdec_vp8 max-threads=1"},
                    Format{"preVP9", 90000, "VP9", "", "rtpvp9depay ! vp9parse ! avdec_vp9 max-threads=1"},
                    Format{"H264", 90000, "H264", "", "rtph264depay ! h264parse ! avdec_h264 max-threads=1"}),
    [](auto info) { return info.param.encodingName + std::string(info.index < 3 ? "" : "_FFmpeg"); });

TEST_P(GStreamerDecoder, PassesOverWhatFramesAreFilledWith) {
  ASSERT_NO_FATAL_FAILURE(startPlayer(GetParam()));
  ends->encoder->setUpPace({.allowed = {{{1280, 720, 30}, {kSize.width, kSize.height, 30}}}});
  std::size_t frames = 0, filled = 0;
  for (int i = 0; i < 60; ++i, std::this_thread::sleep_for(10ms)) {
    // The rising rate makes filling that shares a packet with its frame, has one of its own, or several.
    ends->encoder->setTargetBitRate(200'000 + 20'000 * i);
    ZarVideoFrame frame = scene(kSize, i / 10);
    frame.times = scene(kSize, i).times;
    ASSERT_TRUE(ends->encoder->encode(frame));
    for (const auto& [encoded, packet] : ends->sender->take()) {
      ASSERT_TRUE(end.transport->sendRtp(ZarRtpPacketWrite(packet)));
      ends->decoder->receive(packet);
      frames += encoded.marker;
      filled += encoded.marker && endsInFilling(packet);
    }
    ASSERT_TRUE(test::waitFor([&] { return ends->receiver->received().pictures.size() == frames; }));
  }
  EXPECT_GE(filled, 30u);
  ASSERT_TRUE(test::waitFor([&] { return test::readFile(played).size() >= frames * kPictureBytes; }))
      << player->errors();

  const std::string raw = test::readFile(played);
  const auto ours = ends->receiver->received().pictures;
  for (std::size_t i = 0; i < frames; ++i) {
    const auto picture = ZarVideoFrameWrap(kZarI420, kSize, ZarAsBytes(raw).subspan(i * kPictureBytes), nullptr);
    EXPECT_GE(psnr(ours[i], picture.value()), 60) << i;
    EXPECT_GE(psnr(scene(kSize, indexOf(ours[i]) / 10), picture.value()), 25) << i;
  }
}

TEST_F(GStreamer, ItsUlpfecRestoresPackets) {
  connect(kVp8, false);
  test::run(launch(sceneSource() + kVp8.sending +
                   " pt=96 ssrc=1 seqnum-offset=65520 ! rtpulpfecenc pt=122 percentage=100 multipacket=true ! " +
                   toUs()));
  ZarFecDecoder fec;
  std::size_t media = 0, dropped = 0;
  for (const ZarRtpPacket& packet : arrived()) {
    const bool isFec = packet.header.payloadType == 122;
    if (!isFec && ++media % 20 == 0) {
      ++dropped;
      continue;
    }
    // GStreamer numbers its FEC packets in the media's sequence, so the decoder gets them as padding.
    ends->decoder->receive({packet.header, isFec ? nullptr : packet.payload});
    for (const ZarRtpPacket& restored : isFec ? fec.addFec(packet) : fec.addMedia(packet))
      ends->decoder->receive(restored);
  }
  ASSERT_GT(dropped, 0u);
  EXPECT_EQ(fec.restoredCount(), dropped);
  expectSceneDecoded();
}

TEST_F(GStreamer, ItsRtxRestoresAPacket) {
  connect(kVp8, false);
  test::Process source(
      launch("rtpsession name=s rtp-profile=avpf " + sceneSource(10 * kFrames) + kVp8.sending +
             " pt=96 ssrc=1 ! rtprtxsend payload-type-map=application/x-rtp-pt-map,96=(uint)97 max-size-packets=2000"
             " ! s.send_rtp_sink s.send_rtp_src ! " +
             toUs() + " udpsrc address=127.0.0.1 port=5006 ! s.recv_rtcp_sink"));
  ASSERT_TRUE(end.await(&Events::rtp, 10)) << source.errors();
  const ZarRtpPacket lost = ZarRtpPacketRead(end.events().rtp[5]).value();
  const auto high = static_cast<std::uint8_t>(lost.header.sequence >> 8),
             low = static_cast<std::uint8_t>(lost.header.sequence);
  ASSERT_TRUE(end.transport->sendRtcp(
      ZarBytes{0x80, 201, 0, 1, 0, 0, 0, 9, 0x81, 205, 0, 3, 0, 0, 0, 9, 0, 0, 0, 1, high, low, 0, 0}));

  std::optional<std::pair<std::uint16_t, ZarPayload>> original;
  ASSERT_TRUE(test::waitFor([&] {
    for (const ZarRtpPacket& packet : arrived())
      if (packet.header.payloadType == 97) original = ZarRtxUnwrap(packet.payload);
    return original.has_value();
  }));
  EXPECT_EQ(original->first, lost.header.sequence);
  EXPECT_EQ(*original->second, *lost.payload);
}

}  // namespace
