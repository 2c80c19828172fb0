#include <algorithm>
#include <array>
#include <mutex>

#include "platform/frames/audioconverter.h"
#include "zar/codecs/payload/red.h"
#include "zar/codecs/shells.h"

using namespace std::chrono_literals;

namespace {

constexpr std::array kIntervals{10ms, 20ms, 40ms, 60ms};
constexpr std::uint32_t kLeastTunedRate = 12'000, kMostTunedRate = 128'000;  // 60 ms of that still fit a packet
constexpr std::uint32_t kRedHeadersSize = 5;
constexpr auto kCaptureJitter = 60ms;  // a frame that is later than this has a gap before it

/// What the other threads ask for.
struct SharedState {
  std::chrono::milliseconds interval = 20ms;
  unsigned rateMultiplier = 1;
  unsigned expectedLossPercent = 0, reportedLossPercent = 0;
  std::uint32_t target = UINT32_MAX;
  bool reset = false;
};

class AudioEncoder final : public ZarEncoder {
 public:
  AudioEncoder(const ZarAudioCodecRow& row, ZarCodec codec, const ZarAudioFormat& format,
               std::unique_ptr<ZarSoundCompressor> compressor, std::weak_ptr<ZarEncoderSink> sink)
      : row_(row),
        codec_(std::move(codec)),
        isRed_(ZarCodecIsNamed(codec_, "RED")),
        format_(format),
        sink_(std::move(sink)),
        compressor_(std::move(compressor)),
        converter_(format.sampleRate, format.channels) {}

  const ZarCodec& codec() const override { return codec_; }

  State state() const override {
    const std::lock_guard guard(sharedLock_);
    const std::uint32_t best = onTheWire(bestRate(shared_), shared_);
    return {.minimum = row_.isTunable ? onTheWire(kLeastTunedRate, shared_) : best,
            .maximum = best,
            .preferred = best,
            .current = onTheWire(chosenRate(shared_), shared_),
            .quality = 5};
  }

  bool encode(const ZarMediaFrame& any) override {
    const auto* frame = std::get_if<ZarAudioFrame>(&any);
    if (!frame || !frame->format.isValid()) return false;
    SharedState now;
    update([&](SharedState& shared) {
      now = shared;
      shared.reset = false;
    });

    const std::lock_guard guard(encoding_);
    follow(*frame, now.reset);
    const auto captured =
        frame->times.timestamp.value_or(std::chrono::system_clock::now()) - format_.durationOf(waitingLength());
    const auto converted = converter_.convert(*frame);
    waiting_.insert(waiting_.end(), converted.begin(), converted.end());
    compressor_->tune(chosenRate(now), std::max(now.expectedLossPercent, now.reportedLossPercent));

    const std::size_t length = format_.samplesIn(now.interval), count = length * format_.channels;
    std::span<const float> rest(waiting_);
    bool sound = true;
    for (int i = 0; rest.size() >= count; ++i, rest = rest.subspan(count)) {
      sound = send(rest.first(count), captured + i * now.interval) && sound;
      step_ += static_cast<std::uint32_t>(length);
    }
    waiting_.erase(waiting_.begin(), waiting_.end() - static_cast<std::ptrdiff_t>(rest.size()));
    return sound;
  }

  void reset() override {
    update([](SharedState& shared) { shared.reset = true; });
  }

  void setTargetBitRate(std::uint32_t bitsPerSecond) override {
    if (bitsPerSecond > 0) update([&](SharedState& shared) { shared.target = bitsPerSecond; });
  }

  void setLoss(std::uint8_t fraction) override {
    update([&](SharedState& shared) { shared.reportedLossPercent = (fraction * 100u + 128) / 256; });
  }

  void setOpus(unsigned intervalMs, unsigned lossPercent, unsigned rateMultiplier) override {
    if (!row_.isTunable) return;
    update([&](SharedState& shared) {
      for (const auto interval : kIntervals)
        if (interval.count() <= intervalMs) shared.interval = interval;
      shared.expectedLossPercent = lossPercent;
      shared.rateMultiplier = std::max(rateMultiplier, 1u);
    });
  }

  void requestIntra() override {}
  void setShowRequest(const ZarShowRequest&) override {}
  void setCongested(bool) override {}
  void configure(const ZarEncoderConfiguration&) override {}
  std::uint32_t estimateKbps(unsigned, unsigned, double) const override { return 0; }
  void setUpPace(const ZarPaceSetUp&) override {}

 private:
  template <class Change>
  void update(Change change) {
    const std::lock_guard guard(sharedLock_);
    change(shared_);
  }

  std::uint32_t copies() const { return isRed_ ? 2 : 1; }

  std::uint32_t onTheWire(std::uint32_t rate, const SharedState& shared) const {
    const std::uint32_t headerBits = 8 * (kZarPacketHeadersSize + (isRed_ ? kRedHeadersSize : 0));
    return rate * copies() + static_cast<std::uint32_t>(headerBits * 1000 / shared.interval.count());
  }

  std::uint32_t bestRate(const SharedState& shared) const {
    const std::uint64_t rate = std::uint64_t{row_.bitsPerSecond} * format_.channels * shared.rateMultiplier;
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(rate, kMostTunedRate));
  }

  std::uint32_t chosenRate(const SharedState& shared) const {
    if (!row_.isTunable) return bestRate(shared);
    const std::uint32_t room = shared.target - std::min(shared.target, onTheWire(0, shared));
    return std::clamp(room / copies(), kLeastTunedRate, bestRate(shared));
  }

  std::size_t waitingLength() const { return waiting_.size() / format_.channels; }

  /// Timestamps count samples, and leap over the time in which none came.
  void follow(const ZarAudioFrame& frame, bool reset) {
    const auto late = frame.times.elapsed - expected_.value_or(frame.times.elapsed);
    const bool gap = late > kCaptureJitter || reset;
    if (gap) {
      step_ += static_cast<std::uint32_t>(waitingLength() + format_.samplesIn(std::max(late, 0ns)));
      waiting_.clear();
      previous_.clear();
      beginsSpurt_ = true;
    }
    expected_ = (gap || late < -kCaptureJitter ? frame.times.elapsed : frame.times.elapsed - late) + frame.duration();
  }

  bool send(std::span<const float> samples, std::chrono::system_clock::time_point captured) {
    ZarBytes own(kZarLargestPayload - kRedHeadersSize);
    own.resize(compressor_->compress(samples, own));
    const ZarBytes earlier = std::exchange(previous_, isRed_ ? own : ZarBytes());
    const auto sink = sink_.lock();
    if (own.empty() || !sink) return !own.empty();

    if (isRed_) {
      const std::uint8_t type = sink->payloadType(*codec_.bound.front()).value_or(0);
      const std::array<ZarRedBlock, 2> blocks{{{type, step_, earlier}, {type, 0, own}}};
      const bool both = !earlier.empty() && kRedHeadersSize + earlier.size() + own.size() <= kZarLargestPayload;
      own = ZarRedWrite(std::span(blocks).last(both ? 2 : 1));
    }
    sink->send({.payload = ZarPayloadConstruct(std::move(own)),
                .timestampStep = std::exchange(step_, 0),
                .firstOfFrame = true,
                .marker = std::exchange(beginsSpurt_, false),
                .captured = captured});
    return true;
  }

  const ZarAudioCodecRow& row_;
  const ZarCodec codec_;
  const bool isRed_;
  const ZarAudioFormat format_;
  const std::weak_ptr<ZarEncoderSink> sink_;

  mutable std::mutex sharedLock_;
  SharedState shared_;

  std::mutex encoding_;  // a source may move to another thread while the old one is still in here
  const std::unique_ptr<ZarSoundCompressor> compressor_;
  ZarAudioConverter converter_;
  std::vector<float> waiting_;                        // less than a packet, between calls
  std::optional<std::chrono::nanoseconds> expected_;  // the next frame's capture time
  std::uint32_t step_ = 0;                            // from the last packet sent to the first sample that waits
  ZarBytes previous_;                                 // that packet's sound, for RED
  bool beginsSpurt_ = true;
};

}  // namespace

std::shared_ptr<ZarEncoder> ZarAudioEncoderConstruct(const ZarAudioCodecRow& row, const ZarCodec& codec, bool isShare,
                                                     std::weak_ptr<ZarEncoderSink> sink) {
  // A voice gains nothing from a second channel, and Opus's decoder takes either.
  const ZarAudioFormat format{kZarFloat32, row.sampleRate, isShare ? row.channels : 1};
  auto compressor = row.compressor(format);
  if (!compressor) return nullptr;
  return std::make_shared<AudioEncoder>(row, codec, format, std::move(compressor), std::move(sink));
}
