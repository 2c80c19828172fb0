// Pictures and tones to send, ways to judge what arrives, and what stands on both sides of a codec.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <mutex>
#include <set>
#include <vector>

#include "zar/codecs/plugins.h"

namespace test::media {

/// By its shown name; the rate tells the two of Speex apart.
ZarCodec codecNamed(const std::string& name, std::uint32_t clockRate = 0);

/// Frame `index` of a scene at 30 frames a second: a textured background that pans, with a patch that moves against it.
ZarVideoFrame scene(ZarVideoSize size, int index);

/// Of all three planes, over the size of `got`.
double psnr(const ZarVideoFrame& sent, const ZarVideoFrame& got);

/// Piece `index` of a sine at half of full scale.
ZarAudioFrame tone(double hertz, const ZarAudioFormat& format, int index,
                   std::chrono::milliseconds duration = std::chrono::milliseconds(20));

/// The first channel of all frames.
std::vector<float> samplesOf(const std::vector<ZarAudioFrame>& frames);

/// By the zero crossings of its second half; 0 when that is too quiet.
double pitchOf(const std::vector<float>& samples, std::uint32_t sampleRate);

/// Whether it is the end of a frame that was filled up, with zeros or with H.264's filler data.
inline bool endsInFilling(const ZarRtpPacket& packet) {
  constexpr std::size_t kRun = 16;
  const ZarByteView bytes = packet.bytes();
  if (bytes.size() <= kRun) return false;
  const ZarByteView run = bytes.last(kRun + 1).first(kRun);
  return std::ranges::count(run, bytes.back() == 0 ? 0 : 0xFF) == kRun;
}

/// Numbers and stamps packets as a sender does.
class Sender : public ZarEncoderSink {
 public:
  static constexpr std::uint8_t kPayloadType = 96, kCarriedType = 111;

  explicit Sender(std::uint16_t firstSequence = 65500) : sequence_(firstSequence) {}

  void send(ZarEncodedPacket packet) override;
  std::optional<std::uint8_t> payloadType(const ZarCodec&) override { return kCarriedType; }

  struct Sent {
    ZarEncodedPacket encoded;
    ZarRtpPacket rtp;
  };
  /// What was sent since the last call.
  std::vector<Sent> take();

  std::function<void()> onSend;

 private:
  std::mutex lock_;
  std::uint16_t sequence_;
  std::uint32_t timestamp_ = 0xFFFF0000;
  std::vector<Sent> sent_;
};

/// Keeps what a decoder says. Elapsed time counts from the first timestamp of a `Sender`.
class Receiver : public ZarDecoderContext {
 public:
  struct Received {
    std::vector<ZarVideoFrame> pictures;
    std::vector<ZarAudioFrame> sounds;
    std::vector<std::uint16_t> asked;
    std::set<std::uint16_t> pending;
    int firs = 0;
    bool firStands = false;
    unsigned lost = 0, concealed = 0, reordered = 0;
  };
  Received received() const;

  void frame(ZarMediaFrame frame) override;
  void decoded(bool) override {}
  void count(Counter counter, unsigned amount) override;
  void sendFir() override;
  void clearFir() override;
  void sendNack(std::uint16_t sequence) override;
  void clearNack(std::uint16_t sequence) override;
  std::optional<std::chrono::system_clock::time_point> presentationTime(std::uint32_t) override { return std::nullopt; }
  std::chrono::nanoseconds elapsedTime(std::uint32_t timestamp, std::uint32_t clockRate) override;

  std::function<void()> onFrame;

 private:
  mutable std::mutex lock_;
  Received received_;
};

/// Which frame of the scene a received picture is.
inline int indexOf(const ZarVideoFrame& picture) {
  return static_cast<int>(std::lround(std::chrono::duration<double>(picture.times.elapsed).count() * 30));
}

/// An encoder and a decoder of one codec, with nothing between them yet.
struct Ends {
  Ends(const ZarCodec& codec, const std::shared_ptr<ovra5::Clock>& clock, bool isShare = false)
      : encoder(ZarCodecPlugInFind(codec, clock).value().encoder(codec, isShare, sender)),
        decoder(ZarCodecPlugInFind(codec, clock).value().decoder(codec, receiver)) {}

  const std::shared_ptr<Sender> sender = std::make_shared<Sender>();
  const std::shared_ptr<Receiver> receiver = std::make_shared<Receiver>();
  std::shared_ptr<ZarEncoder> encoder;
  std::shared_ptr<ZarDecoder> decoder;
};

}  // namespace test::media
