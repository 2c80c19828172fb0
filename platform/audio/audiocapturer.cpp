#include "platform/audio/audiocapturer.h"

#include <algorithm>
#include <mutex>
#include <stdexcept>
#include <vector>

#include "platform/audio/voiceprocessor.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;
using std::chrono::steady_clock;

namespace {

// Of sound that nobody takes, the newest is kept.
constexpr auto kMostWaiting = 500ms;
// A device's timestamps jitter. Up to this error the time is counted by samples and only nudged towards the timestamp;
// beyond it the sound has a gap, and the timestamp holds.
constexpr auto kGreatestTimeError = 80ms;
constexpr int kTimeNudges = 32;

/// Between the device and the recording's thread.
class Intake final : public ZarAudioIntake {
 public:
  struct Piece {
    std::vector<float> samples;
    steady_clock::time_point recorded;
    ZarVoiceProcessing processing;
  };

  explicit Intake(const ZarAudioFormat& format) : format_(format) {}

  void take(std::span<const float> samples, steady_clock::time_point recorded) override {
    const std::lock_guard guard(lock_);
    const nanoseconds error = recorded - (first_ + durationOf(samples_.size()));
    first_ += abs(error) > kGreatestTimeError ? error : error / kTimeNudges;
    samples_.insert(samples_.end(), samples.begin(), samples.end());
    if (const std::size_t most = samplesIn(kMostWaiting); samples_.size() > most) drop(samples_.size() - most);
    if (samples_.size() >= samplesIn(ZarAudioCapturer::kFrameInterval)) reader->wake();
  }

  void fail(const std::string& error) override {
    const std::lock_guard guard(lock_);
    error_ = error;
    reader->wake();
  }

  void interrupt(bool interrupted) override {
    const std::lock_guard guard(lock_);
    isInterrupted_ = interrupted;
    reader->wake();
  }

  bool isInterrupted() {
    const std::lock_guard guard(lock_);
    return isInterrupted_;
  }

  void setProcessing(ZarVoiceProcessing processing) {
    const std::lock_guard guard(lock_);
    std::swap(processing_, processing);  // the last reference to a speaker must not end under the lock
  }

  void clear() {
    const std::lock_guard guard(lock_);
    drop(samples_.size());
  }

  /// The samples of one frame, if they are there. Throws when the device has failed.
  std::optional<Piece> next() {
    const std::lock_guard guard(lock_);
    if (error_) throw std::runtime_error(*error_);
    const std::size_t count = samplesIn(ZarAudioCapturer::kFrameInterval);
    if (samples_.size() < count) return std::nullopt;
    Piece piece{{samples_.data(), samples_.data() + count}, first_, processing_};
    drop(count);
    return piece;
  }

  const std::shared_ptr<ZarWaiter> reader = std::make_shared<ZarWaiter>();

 private:
  nanoseconds durationOf(std::size_t samples) const { return format_.durationOf(samples / format_.channels); }
  std::size_t samplesIn(nanoseconds duration) const { return format_.samplesIn(duration) * format_.channels; }

  void drop(std::size_t count) {
    samples_.erase(samples_.begin(), samples_.begin() + static_cast<std::ptrdiff_t>(count));
    first_ += durationOf(count);
  }

  const ZarAudioFormat format_;
  std::mutex lock_;
  std::vector<float> samples_;
  steady_clock::time_point first_{};
  std::optional<std::string> error_;
  bool isInterrupted_ = false;
  ZarVoiceProcessing processing_;
};

void record(Intake& intake, const ZarAudioFormat& format, bool isProcessed,
            const ZarAudioCapturer::FrameCallback& onFrame, const ZarInterruptionCallback& onInterruption,
            ZarWaiter& waiter) {
  ZarVoiceProcessor processor(format.sampleRate, format.channels);
  const std::size_t block = format.samplesIn(ZarVoiceProcessor::kBlock) * format.channels;
  nanoseconds elapsed{};
  bool wasInterrupted = false;
  while (!waiter.isStopped()) {
    if (const bool now = intake.isInterrupted(); std::exchange(wasInterrupted, now) != now && onInterruption)
      onInterruption(now);
    auto piece = intake.next();
    if (!piece) {
      waiter.wait();
      continue;
    }
    if (isProcessed) processor.configure(piece->processing);
    std::optional<bool> speech;
    for (std::size_t i = 0; i * block < piece->samples.size(); ++i) {
      const auto heard = processor.process(std::span(piece->samples).subspan(i * block, block),
                                           piece->recorded + static_cast<int>(i) * ZarVoiceProcessor::kBlock);
      speech = std::max(speech, heard);
    }
    ZarAudioFrame frame = ZarAudioFrameOf(std::span<const float>(piece->samples), format);
    elapsed = std::max(elapsed, piece->recorded.time_since_epoch());
    frame.times = {elapsed, std::chrono::system_clock::now() - (steady_clock::now() - piece->recorded)};
    frame.energy = ZarAudioEnergy(frame);
    frame.speech = speech;
    if (!waiter.isStopped()) onFrame(frame);
  }
}

class Recording final : public ZarAudioRecording {
 public:
  Recording(std::shared_ptr<Intake> intake, std::unique_ptr<ZarActivity> stream, std::unique_ptr<ZarActivity> thread)
      : intake_(std::move(intake)), stream_(std::move(stream)), thread_(std::move(thread)) {}

  void setProcessing(const ZarVoiceProcessing& processing) override { intake_->setProcessing(processing); }
  void clear() override { intake_->clear(); }

 private:
  const std::shared_ptr<Intake> intake_;
  const std::unique_ptr<ZarActivity> stream_, thread_;
};

}  // namespace

ZarStarted<ZarAudioRecording> ZarAudioCapturer::start(const ZarAudioFormat& format,
                                                      const ZarVoiceProcessing& processing, FrameCallback onFrame,
                                                      ZarFailureCallback onFailure,
                                                      ZarInterruptionCallback onInterruption) {
  if (!format.isValid() || format.sampleRate % 100 != 0) return {.error = "the format can't be recorded"};
  const auto intake = std::make_shared<Intake>(format);
  intake->setProcessing(processing);
  auto stream = open(format.sampleRate, format.channels, intake);
  if (!stream) return {.error = std::move(stream.error)};
  auto thread = ZarStartThread(
      "AudioCapturer",
      [intake, format, processed = isProcessed(), onFrame = std::move(onFrame),
       onInterruption = std::move(onInterruption)](ZarWaiter& waiter) {
        record(*intake, format, processed, onFrame, onInterruption, waiter);
      },
      std::move(onFailure), intake->reader);
  return {std::make_unique<Recording>(intake, std::move(stream.activity), std::move(thread))};
}
