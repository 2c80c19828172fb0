#include <algorithm>
#include <cmath>
#include <mutex>

#include "base/zartask/threadpool.h"
#include "base/zartimer/timer.h"
#include "zar/codecs/shells.h"

using namespace std::chrono_literals;
using Time = ovra5::Clock::Time;

namespace {

constexpr auto kKeyFrameSpacing = 500ms;
constexpr std::size_t kCacheSize = 2048;
constexpr std::uint32_t kPeakPercent = 150;
// PACE passes on what the far end's receivers can take. A picture never needs that: the smallest gets by with this.
constexpr std::uint32_t kMostNeeded = 62'500;
constexpr ZarVideoSize kUsualSize{1280, 720};  // until a frame or the configuration tells
constexpr double kUsualRate = 30;

using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, kZarVideoClockRate>>;

std::uint32_t kbpsOf(const ZarPaceOperatingPoint& point) {
  return ZarVideoEstimateKbps(point.width, point.height, point.frameRate);
}

/// What the other threads want, and what `encode` has learnt for them.
struct SharedState {
  ZarEncoderConfiguration configuration{};
  ZarShowRequest show{};
  std::optional<std::uint32_t> target{};
  std::optional<ZarPaceOperatingPoint> largestAllowed{};
  std::uint8_t fecGroup = 0;
  bool congested = false;
  bool reset = false;
  bool paused = false;
  std::optional<Time> intraAsked{};

  std::optional<ZarVideoSize> input{};
  std::optional<double> measuredRate{};
  std::optional<Time> lastOffered{};
  unsigned quality = 3;
  ZarVideoSize encoded{};

  std::optional<ZarPaceOperatingPoint> configured() const {
    const auto& format = configuration.format;
    if (!format || format->width == 0 || format->frameInterval <= 0ns) return std::nullopt;
    const double rate = std::clamp<double>(1.0s / format->frameInterval, 1.0, 1000.0);
    return ZarPaceOperatingPoint{format->width, format->height, static_cast<std::uint32_t>(std::lround(rate))};
  }

  ZarVideoSize inputSize() const {
    const auto point = configured();
    return input.value_or(point ? ZarVideoSize{point->width, point->height} : kUsualSize);
  }

  double frameRate() const {
    const auto point = configured();
    return measuredRate.value_or(point ? point->frameRate : kUsualRate);
  }

  ZarVideoRates rates(const ZarPictureLimits& limits) const {
    const auto shownKbps = [&](ZarVideoSize whole, double rate) {
      const ZarVideoSize size = ZarVideoChooseSize(whole, show, limits);
      return ZarVideoEstimateKbps(size.width, size.height,
                                  show.frameRate > 0u ? std::min<double>(rate, *show.frameRate) : rate);
    };
    const ZarVideoSize size = inputSize();
    const auto& largest = largestAllowed;
    // A picture that PACE holds small may spend what the largest would; see ZarRateProbe.
    const std::uint32_t neededKbps = std::max(
        shownKbps(size, frameRate()), largest ? shownKbps({largest->width, largest->height}, largest->frameRate) : 0);
    return ZarVideoChooseRates(
        {.largestKbps = largest ? kbpsOf(*largest) : ZarVideoEstimateKbps(size.width, size.height, frameRate()),
         .neededKbps = neededKbps,
         .minimum = std::min(configuration.minBitRate.value_or(0), kMostNeeded),
         .target = target,
         .shownBandwidth = show.bandwidth});
  }
};

class VideoEncoder final : public ZarEncoder, public std::enable_shared_from_this<VideoEncoder> {
 public:
  VideoEncoder(const ZarVideoCodecRow& row, ZarCodec codec, bool isShare, std::weak_ptr<ZarEncoderSink> sink,
               std::shared_ptr<ovra5::Clock> clock)
      : row_(row),
        codec_(std::move(codec)),
        isShare_(isShare),
        sink_(std::move(sink)),
        clock_(std::move(clock)),
        pace_(ZarPaceConstruct(clock_, ZarVideoEstimateKbps, {.singleLayer = true})),
        timer_(ZarTimerConstruct(clock_, [this] { intraOverdue(); })) {}

  const ZarCodec& codec() const override { return codec_; }

  State state() const override {
    const SharedState now = shared();
    const ZarVideoRates rates = now.rates(row_.limits);
    return {.minimum = rates.minimum,
            .maximum = rates.maximum,
            .preferred = rates.preferred,
            .current = rates.current,
            .quality = now.quality,
            .cacheSize = kCacheSize,
            .size = now.encoded,
            .cpuFactor = row_.encodeFactor};
  }

  bool encode(const ZarMediaFrame& any) override {
    const auto* frame = std::get_if<ZarVideoFrame>(&any);
    if (!frame || frame->width == 0 || frame->height == 0) return false;
    const SharedState asked = update([&](SharedState& shared) {
      shared.input = frame->size();
      shared.lastOffered = clock_->now();
    });
    tickPace(asked);

    const std::lock_guard guard(encoding_);
    update([this](SharedState& shared) {
      if (std::exchange(shared.paused, false)) cadence_.pause();
    });
    if (!cadence_.admit(frame->times.elapsed, asked.show.frameRate.value_or(0))) return true;
    const SharedState now = update([&](SharedState& shared) { shared.measuredRate = cadence_.rate(); });
    if (now.congested) return true;
    const Time begun = clock_->now();
    const auto picture = fit(*frame, ZarVideoChooseSize(frame->size(), now.show, row_.limits));
    if (!picture || !compress(*picture, now)) return false;
    if (const auto load = load_.add(clock_->now() - begun, now.frameRate())) keepUp(*load, now);
    return true;
  }

  void reset() override {
    update([](SharedState& shared) { shared.reset = true; });
  }

  void requestIntra() override {
    update([this](SharedState& shared) {
      if (shared.intraAsked) return;
      shared.intraAsked = clock_->now();
      ZarTimerStart(*timer_, kKeyFrameSpacing);
    });
  }

  void setTargetBitRate(std::uint32_t bitsPerSecond) override {
    update([&](SharedState& shared) {
      if (bitsPerSecond == 0)
        shared.paused = true;
      else
        shared.target = bitsPerSecond;
    });
    if (bitsPerSecond) ZarPaceEncoderParamsUpdateTargetBitrate(*pace_, bitsPerSecond);
  }

  void setShowRequest(const ZarShowRequest& request) override {
    update([&](SharedState& shared) { shared.show = request; });
    ZarPaceSetServerParams(*pace_, request);
  }

  void setCongested(bool congested) override {
    update([&](SharedState& shared) { shared.congested = congested; });
  }

  void setLoss(std::uint8_t fraction) override {
    update([&](SharedState& shared) { shared.fecGroup = ZarVideoChooseFecGroup(fraction); });
  }

  void configure(const ZarEncoderConfiguration& change) override {
    update([&](SharedState& shared) {
      ZarEncoderConfiguration& configuration = shared.configuration;
      if (change.format) configuration.format = change.format;
      if (change.operatingMode) configuration.operatingMode = change.operatingMode;
      if (change.threads) configuration.threads = change.threads;
      if (change.minBitRate) configuration.minBitRate = change.minBitRate;
    });
  }

  void setOpus(unsigned, unsigned, unsigned) override {}

  std::uint32_t estimateKbps(unsigned width, unsigned height, double fps) const override {
    return ZarVideoEstimateKbps(width, height, fps);
  }

  void setUpPace(const ZarPaceSetUp& setUp) override {
    ZarPaceApplySetUp(*pace_, setUp);
    if (!setUp.allowed) return;
    const auto largest = std::ranges::max_element(*setUp.allowed, {}, kbpsOf);
    update([&](SharedState& shared) {
      shared.largestAllowed = largest == setUp.allowed->end() ? std::nullopt : std::optional(*largest);
    });
  }

 private:
  SharedState shared() const {
    const std::lock_guard guard(sharedLock_);
    return shared_;
  }

  /// Changes the shared state, and gives a copy of it.
  template <class Change>
  SharedState update(Change change) {
    const std::lock_guard guard(sharedLock_);
    change(shared_);
    return shared_;
  }

  void tickPace(const SharedState& now) {
    const auto configured = now.configured();
    const auto rate = configured ? configured->frameRate : static_cast<std::uint32_t>(std::lround(now.frameRate()));
    const auto& mode = now.configuration.operatingMode;
    ZarPaceSetEncoderParams(*pace_, {now.input->width, now.input->height, rate},
                            mode ? static_cast<unsigned>(mode->s) + 1 : 1, mode);
    ZarPaceUpdate(*pace_);
  }

  std::optional<ZarVideoFrame> fit(const ZarVideoFrame& frame, ZarVideoSize size) {
    const bool losesAnEdge = frame.width - size.width <= 1 && frame.height - size.height <= 1;
    if (!losesAnEdge) return ZarVideoFrameScale(frame, size, pool_);
    const auto planar = ZarVideoFrameToI420(frame, pool_);
    return planar ? ZarVideoFrameCrop(*planar, {0, 0, size.width, size.height}) : std::nullopt;
  }

  unsigned threadsFor(ZarVideoSize size, const SharedState& now) const {
    return ZarVideoChooseThreads(size, now.configuration.threads.value_or(1), row_.limits);
  }

  bool hasTimeFor(ZarVideoSize frame, double load, const SharedState& now) const {
    constexpr double kEnough = 0.8;
    const ZarVideoSize size = ZarVideoChooseSize(frame, now.show, row_.limits);
    return ZarEncodeLoad::expect(load, {setup_.size, compressor_->threads()}, {size, threadsFor(size, now)}) < kEnough;
  }

  /// Has PACE choose smaller frames when these take too long, and larger ones when there is time for them.
  void keepUp(double load, const SharedState& now) {
    constexpr double kTooMuch = 0.9;
    constexpr unsigned kMostCalmPeriods = 8;
    if (load > kTooMuch) {
      // After each overload, larger frames return only after twice as long a calm.
      calmPeriodsNeeded_ = std::min(2 * calmPeriodsNeeded_, kMostCalmPeriods);
      calmPeriods_ = 0;
      return ZarPaceSetGdParams(*pace_, setup_.size, ZarPaceDegradation::Downsample);
    }
    const auto larger = ZarVideoChooseLarger(ZarPaceGetWithheldSizes(*pace_), setup_.size, now.show, row_.limits);
    calmPeriods_ = larger && hasTimeFor(*larger, load, now) ? calmPeriods_ + 1 : 0;
    if (calmPeriods_ < calmPeriodsNeeded_) return;
    calmPeriods_ = 0;
    ZarPaceSetGdParams(*pace_, *larger, ZarPaceDegradation::Upsample);
  }

  bool prepare(ZarVideoSize size, const SharedState& now) {
    const auto& mode = now.configuration.operatingMode;
    const ZarPictureCompressor::Setup setup{size, isShare_, threadsFor(size, now),
                                            mode ? static_cast<unsigned>(mode->c) : 0};
    const ZarPictureCompressor::Rate rate{ZarVideoPayloadRate(now.rates(row_.limits).current, now.fecGroup),
                                          kPeakPercent, now.frameRate()};
    if (compressor_ && setup == setup_ && (rate == rate_ || compressor_->setRate(rate))) {
      rate_ = rate;
      return true;
    }
    compressor_.reset();  // before the next takes as much memory again
    load_ = {};
    compressor_ = row_.compressor(setup_ = setup, rate_ = rate);
    streamTime_ = {};
    return compressor_ != nullptr;
  }

  bool compress(const ZarVideoFrame& picture, const SharedState& now) {
    const Time time = clock_->now();
    if (last_)
      streamTime_ += std::clamp<std::chrono::nanoseconds>(picture.times.elapsed - last_->times.elapsed, 1ms, 1s);
    const bool wantsKey = now.reset || (now.intraAsked && (!lastKey_ || time - *lastKey_ >= kKeyFrameSpacing));
    const auto output = prepare(picture.size(), now)
                            ? compressor_->compress(
                                  picture, std::chrono::duration_cast<std::chrono::microseconds>(streamTime_), wantsKey)
                            : std::nullopt;
    if (!output) {
      ZAR_LOG(ZarCodecLog, Error, "%s can't encode a frame of %u x %u", row_.name, picture.width, picture.height);
      compressor_.reset();
      return false;
    }
    last_ = picture;
    lastCompressed_ = time;
    if (output->bytes.empty()) return true;

    if (output->key) lastKey_ = time;
    update([&](SharedState& shared) {
      shared.quality = ZarVideoQuality(output->coarseness);
      shared.encoded = picture.size();
      if (!output->key) return;
      shared.intraAsked.reset();
      if (now.reset) shared.reset = false;
    });
    send(picture, filledUp(*output, now), now.fecGroup);
    return true;
  }

  ZarPictureCompressor::Output filledUp(ZarPictureCompressor::Output output, const SharedState& now) {
    const auto budget = static_cast<std::size_t>(rate_.bitsPerSecond / 8 / rate_.framesPerSecond);
    const std::size_t count =
        now.largestAllowed ? probe_.addFrame(output.bytes.size(), budget, now.rates(row_.limits), lastCompressed_) : 0;
    if (count == 0) return output;
    filled_.assign(output.bytes.begin(), output.bytes.end());
    row_.payload->fill(filled_, count);
    output.bytes = filled_;
    return output;
  }

  void send(const ZarVideoFrame& picture, const ZarPictureCompressor::Output& output, std::uint8_t fecGroup) {
    const auto sink = sink_.lock();
    if (!sink) return;
    const Ticks stamp = std::chrono::round<Ticks>(picture.times.elapsed);
    // Two frames never share a timestamp.
    const auto step = static_cast<std::uint32_t>(lastStamp_ ? std::max(stamp - *lastStamp_, Ticks(1)).count() : 0);
    lastStamp_ = stamp;
    const auto captured = picture.times.timestamp.value_or(std::chrono::system_clock::now());
    const std::uint8_t rank = output.key ? 0 : 1;

    auto payloads = row_.payload->split({output.bytes, output.key, picture.size(), pictureId_++}, kZarLargestPayload);
    for (std::size_t i = 0; i < payloads.size(); ++i)
      sink->send({.payload = ZarPayloadConstruct(std::move(payloads[i])),
                  .timestampStep = i == 0 ? step : 0,
                  .firstOfFrame = i == 0,
                  .marker = i + 1 == payloads.size(),
                  .cacheable = true,
                  .intra = output.key,
                  .intraStart = output.key && i == 0,
                  .protect = fecGroup > 0,
                  .fecGroup = fecGroup,
                  .dropCategory = rank,
                  .packetClass = rank,
                  .captured = captured});
  }

  /// On the clock's thread, which must not wait for a codec.
  void intraOverdue() {
    const SharedState now = shared();
    if (!now.intraAsked || !now.lastOffered) return;
    const Time due = std::max(*now.intraAsked, *now.lastOffered) + kKeyFrameSpacing;
    if (clock_->now() < due) return ZarTimerStartAt(*timer_, due);
    if (!repeater_) repeater_ = std::make_unique<ZarWorker>("ZarVideoRepeat", 1);
    repeater_->post([weak = weak_from_this()] {
      if (const auto self = weak.lock()) self->repeatLastPicture();
    });
  }

  void repeatLastPicture() {
    const std::lock_guard guard(encoding_);
    const SharedState now = shared();
    if (!now.intraAsked || !last_ || now.reset) return;
    if (!now.congested) {
      ZarVideoFrame again = *last_;
      const auto since = clock_->now() - lastCompressed_;
      again.times.elapsed += since;
      if (again.times.timestamp) *again.times.timestamp += since;
      if (!compress(again, now)) return;
    }
    if (shared().intraAsked) ZarTimerStart(*timer_, kKeyFrameSpacing);
  }

  const ZarVideoCodecRow& row_;
  const ZarCodec codec_;
  const bool isShare_;
  const std::weak_ptr<ZarEncoderSink> sink_;
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::shared_ptr<ZarPace> pace_;

  mutable std::mutex sharedLock_;
  SharedState shared_;

  std::mutex encoding_;  // keeps a repeated picture and a new one apart, up to their last packet
  ZarFrameCadence cadence_;
  ZarEncodeLoad load_;
  unsigned calmPeriodsNeeded_ = 1, calmPeriods_ = 0;
  ZarRateProbe probe_;  // only where PACE chooses the size
  ZarBytes filled_;
  ZarBufferPool pool_;
  std::unique_ptr<ZarPictureCompressor> compressor_;
  ZarPictureCompressor::Setup setup_;
  ZarPictureCompressor::Rate rate_;
  std::chrono::nanoseconds streamTime_{};
  std::optional<ZarVideoFrame> last_;
  Time lastCompressed_;
  std::optional<Time> lastKey_;
  std::optional<Ticks> lastStamp_;
  std::uint16_t pictureId_ = 0;

  std::unique_ptr<ZarWorker> repeater_;    // made when it is first needed
  const std::shared_ptr<ZarTimer> timer_;  // the last member: it is destroyed first, which waits for its callback
};

}  // namespace

std::shared_ptr<ZarEncoder> ZarVideoEncoderConstruct(const ZarVideoCodecRow& row, const ZarCodec& codec, bool isShare,
                                                     std::weak_ptr<ZarEncoderSink> sink,
                                                     std::shared_ptr<ovra5::Clock> clock) {
  return std::make_shared<VideoEncoder>(row, codec, isShare, std::move(sink), std::move(clock));
}
