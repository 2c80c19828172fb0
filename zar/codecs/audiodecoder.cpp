#include <algorithm>
#include <mutex>

#include "zar/codecs/payload/red.h"
#include "zar/codecs/shells.h"
#include "zar/rtp/streamrestart.h"

using namespace std::chrono_literals;
using Counter = ZarDecoderContext::Counter;

namespace {

constinit ZarLogCategory ZarRedRtpLog{"ZarRedRtp", "RED Rtp logging"};

constexpr auto kLongestFilledGap = 100ms;  // a longer one is a pause: the router doesn't forward quiet sources
constexpr int kMostOvertaken = 100;

// A packet of 26 bytes may hold 120 ms of sound, and decoding it takes the thread that receives all media 0.2 ms. So
// the sound of a source may be at most a second ahead of real time. Packets that were held up on their way, up to five
// seconds of sound, may still come at once.
constexpr auto kMostAhead = 1s, kLongestHeldUp = 5s;

class AudioDecoder final : public ZarDecoder {
 public:
  AudioDecoder(const ZarAudioFormat& format, bool isRed, std::unique_ptr<ZarSoundDecompressor> decompressor,
               std::weak_ptr<ZarDecoderContext> context, std::shared_ptr<ovra5::Clock> clock)
      : format_(format),
        isRed_(isRed),
        context_(std::move(context)),
        clock_(std::move(clock)),
        decompressor_(std::move(decompressor)) {}

  void receive(const ZarRtpPacket& packet) override {
    const auto context = context_.lock();
    if (!context) return;
    const std::uint32_t clockRate = format_.sampleRate;
    Outcome outcome = decode(packet);

    // These calls may destroy the decoder, so its members aren't used any more.
    if (outcome.lost) context->count(Counter::Lost, outcome.lost);
    if (outcome.late) context->count(Counter::Reordered, 1);
    for (auto& [timestamp, frame] : outcome.frames) {
      if (frame.interpolated) context->count(Counter::Concealed, 1);
      frame.times = {context->elapsedTime(timestamp, clockRate), context->presentationTime(timestamp)};
      context->frame(std::move(frame));
    }
  }

  std::size_t nackWindow() const override { return 0; }

 private:
  struct Outcome {
    std::vector<std::pair<std::uint32_t, ZarAudioFrame>> frames{};  // with their timestamps
    unsigned lost = 0;
    bool late = false;
  };

  Outcome decode(const ZarRtpPacket& packet) {
    const std::lock_guard guard(lock_);
    const std::uint8_t type = packet.header.payloadType;
    const bool isRed = isRed_ && redType_.value_or(type) == type;
    if (isRed) redType_ = type;
    const auto blocks = isRed ? ZarRedRead(packet.bytes()) : std::vector{ZarRedBlock{.bytes = packet.bytes()}};
    if (!blocks || blocks->back().bytes.empty()) return {};
    const ZarRtpHeader& header = packet.header;

    const int ahead = ZarRtpSequenceDistance(header.sequence, sequence_.value_or(header.sequence - 1));
    if (!restart_.confirm(header.sequence, ahead < -kMostOvertaken) && ahead <= 0) return {.late = ahead < 0};

    const auto now = clock_->now();
    decodedUntil_ = std::max(decodedUntil_, now - kLongestHeldUp);
    if (decodedUntil_ > now + kMostAhead) {
      // Skips the packet without counting it as lost, or else as much sound would be made to conceal the loss.
      sequence_ = header.sequence;
      next_ = header.timestamp + packetLength_;
      return {};
    }

    Outcome outcome{.lost = static_cast<unsigned>(std::max(ahead - 1, 0))};
    const bool fills = outcome.lost > 0 && header.timestamp - next_ <= format_.samplesIn(kLongestFilledGap);
    const std::uint32_t gap = fills ? header.timestamp - next_ : 0;
    next_ = header.timestamp - gap;
    for (const ZarRedBlock& block : *blocks) {
      const bool isOwn = &block == &blocks->back();
      const bool isMissed = block.age > 0 && block.age <= gap && before(header.timestamp - block.age) >= 0;
      if (!isOwn && !(isMissed && block.payloadType == blocks->back().payloadType)) continue;
      if (!isOwn)
        ZAR_LOG(ZarRedRtpLog, Debug, "Packet %d brings the sound that was lost %u samples before it", header.sequence,
                block.age);
      conceal(header.timestamp - block.age, block.bytes, outcome);
      // A packet that can't be read counts as lost when the next one comes.
      if (add(decompressor_->decompress(block.bytes), false, outcome) && isOwn) sequence_ = header.sequence;
    }
    return outcome;
  }

  /// The samples that are missing before this timestamp.
  std::int32_t before(std::uint32_t timestamp) const { return static_cast<std::int32_t>(timestamp - next_); }

  void conceal(std::uint32_t timestamp, ZarByteView following, Outcome& outcome) {
    for (std::int32_t missing; (missing = before(timestamp)) > 0;) {
      const std::int32_t length = std::min(missing, packetLength_);
      if (!add(decompressor_->conceal(length, length == missing ? following : ZarByteView()), true, outcome)) break;
    }
    next_ = timestamp;
  }

  bool add(std::vector<std::int16_t> samples, bool interpolated, Outcome& outcome) {
    if (samples.empty()) return false;
    ZarAudioFrame frame = ZarAudioFrameOf(std::move(samples), format_.sampleRate, format_.channels);
    frame.interpolated = interpolated;
    decodedUntil_ += frame.duration();
    const auto length = static_cast<std::int32_t>(frame.length);
    if (!interpolated) packetLength_ = length;
    outcome.frames.emplace_back(std::exchange(next_, next_ + length), std::move(frame));
    return true;
  }

  const ZarAudioFormat format_;
  const bool isRed_;
  const std::weak_ptr<ZarDecoderContext> context_;
  const std::shared_ptr<ovra5::Clock> clock_;

  std::mutex lock_;
  const std::unique_ptr<ZarSoundDecompressor> decompressor_;
  std::optional<std::uint8_t> redType_;    // the first packet's; others have no redundancy
  std::optional<std::uint16_t> sequence_;  // of the last packet decoded
  std::uint32_t next_ = 0;                 // the timestamp at which the sound goes on
  std::int32_t packetLength_ = 0;
  ovra5::Clock::Time decodedUntil_ = ovra5::Clock::Time::min();  // the end of the sound, if played without gaps
  ZarStreamRestart restart_;
};

}  // namespace

std::shared_ptr<ZarDecoder> ZarAudioDecoderConstruct(const ZarAudioCodecRow& row, const ZarCodec& codec,
                                                     std::weak_ptr<ZarDecoderContext> context,
                                                     std::shared_ptr<ovra5::Clock> clock) {
  const ZarAudioFormat format{kZarInt16, row.sampleRate, row.channels};
  auto decompressor = row.decompressor(format);
  if (!decompressor) return nullptr;
  return std::make_shared<AudioDecoder>(format, ZarCodecIsNamed(codec, "RED"), std::move(decompressor),
                                        std::move(context), std::move(clock));
}
