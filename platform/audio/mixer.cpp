#include "platform/audio/mixer.h"

#include <algorithm>
#include <cmath>

#include "platform/audio/jitterbuffer.h"
#include "platform/frames/audioconverter.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

// A second: no canceller can use what is older.
constexpr std::size_t kMostReferenceBlocks = 100;

/// Calls `visit` for those that are alive and forgets the others.
template <class Item, class Visit>
void forEachAlive(std::vector<std::weak_ptr<Item>>& items, Visit visit) {
  std::erase_if(items, [&](const std::weak_ptr<Item>& weak) {
    const auto item = weak.lock();
    if (item) visit(*item);
    return !item;
  });
}

}  // namespace

void ZarEchoReference::add(const ZarAudioFrame& block) {
  const std::lock_guard guard(lock_);
  if (blocks_.size() == kMostReferenceBlocks) blocks_.pop_front();
  blocks_.push_back(block);
}

std::optional<ZarAudioFrame> ZarEchoReference::take(std::chrono::nanoseconds heardBy) {
  const std::lock_guard guard(lock_);
  if (blocks_.empty() || blocks_.front().times.elapsed > heardBy) return std::nullopt;
  ZarAudioFrame block = std::move(blocks_.front());
  blocks_.pop_front();
  return block;
}

class ZarAudioMixer::Stream final : public ZarAudioPlaybackStream {
 public:
  explicit Stream(const ZarAudioFormat& format) : converter_(format.sampleRate, format.channels), buffer_(format) {}

  void play(const ZarAudioFrame& frame) override {
    const std::lock_guard converting(converterLock_);
    const auto samples = converter_.convert(frame);
    // The router leaves out whoever isn't among the loudest, often for a moment only.
    const auto leftOut = frame.times.elapsed - sentUntil_;
    sentUntil_ = frame.times.elapsed + frame.duration();
    const std::lock_guard guard(lock_);
    buffer_.push(samples, leftOut > kBlock ? leftOut : 0ns);
  }

  void setDejitter(bool on) override {
    const std::lock_guard guard(lock_);
    buffer_.setAdaptive(on);
  }

  Statistics statistics() const override {
    const std::lock_guard guard(lock_);
    Statistics statistics = buffer_.statistics();
    statistics.delay += std::max<std::chrono::nanoseconds>(mixedUntil_ - steady_clock::now(), 0s);
    statistics.lastPlayed = lastHeard_.time_since_epoch();
    return statistics;
  }

  void addTo(std::span<float> mix, steady_clock::time_point heard) {
    const std::lock_guard guard(lock_);
    mixedUntil_ = heard + kBlock;
    if (buffer_.pull(mix)) lastHeard_ = heard;
  }

  void clear() {
    const std::lock_guard guard(lock_);
    buffer_.clear();
  }

 private:
  std::mutex converterLock_;  // of its own, so that the device never waits for a resampler
  ZarAudioConverter converter_;
  std::chrono::nanoseconds sentUntil_{};  // by the sender's clock
  mutable std::mutex lock_;
  ZarJitterBuffer buffer_;
  steady_clock::time_point mixedUntil_{}, lastHeard_{};
};

ZarAudioMixer::ZarAudioMixer(const ZarAudioFormat& format) : format_(format) {}

std::shared_ptr<ZarAudioPlaybackStream> ZarAudioMixer::addStream() {
  const auto stream = std::make_shared<Stream>(format_);
  const std::lock_guard guard(lock_);
  std::erase_if(streams_, [](const auto& weak) { return weak.expired(); });
  streams_.push_back(stream);
  return stream;
}

std::shared_ptr<ZarEchoReference> ZarAudioMixer::addEchoReference() {
  const auto reference = std::make_shared<ZarEchoReference>();
  const std::lock_guard guard(lock_);
  std::erase_if(references_, [](const auto& weak) { return weak.expired(); });
  references_.push_back(reference);
  return reference;
}

void ZarAudioMixer::clear() {
  const std::lock_guard guard(lock_);
  forEachAlive(streams_, [](Stream& stream) { stream.clear(); });
}

ZarAudioFrame ZarAudioMixer::mix(steady_clock::time_point heard) {
  std::vector<float> sum(format_.samplesIn(kBlock) * format_.channels);
  const std::lock_guard guard(lock_);
  forEachAlive(streams_, [&](Stream& stream) { stream.addTo(sum, heard); });
  const bool muted = muted_;
  for (float& sample : sum) sample = muted || std::isnan(sample) ? 0 : std::clamp(sample, -1.f, 1.f);

  ZarAudioFrame block = ZarAudioFrameOf(std::move(sum), format_.sampleRate, format_.channels);
  block.times.elapsed = heard.time_since_epoch();
  forEachAlive(references_, [&](ZarEchoReference& reference) { reference.add(block); });
  return block;
}
