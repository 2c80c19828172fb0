#include "src/translation/capture.h"

#include <bit>
#include <utility>

#include "base/log/log.h"

namespace ovra5::translation {
namespace {

using Time = IMicrophones::Time;

static_assert(std::endian::native == std::endian::little, "the services take the samples as they lie in memory");

constexpr unsigned kMostSilent = 10;  // recordings in a row, so that a broken microphone isn't tried for ever

}  // namespace

Capture::Capture(std::shared_ptr<IMicrophones> microphones, std::shared_ptr<IAudioConsumer> consumer,
                 OnFailure onFailure, MicDeviceInfo mic, bool isMuted)
    : microphones_(std::move(microphones)),
      consumer_(std::move(consumer)),
      onFailure_(std::move(onFailure)),
      mic_(std::move(mic)),
      audibleFrom_(isMuted ? Time::max() : Time::min()) {
  block_.reserve(kBlockSize);
  consumer_->setMuted(isMuted);
}

bool Capture::start() {
  {
    const std::lock_guard lock(mutex_);
    if (state_ == State::Idle) state_ = State::Started;
  }
  return reopen();
}

void Capture::stop() {
  std::unique_ptr<ZarActivity> ending;
  const std::lock_guard lock(mutex_);
  state_ = State::Stopped;
  ++recordings_;
  ending.swap(recording_);
  flush();
}

void Capture::setMicrophoneDevice(const MicDeviceInfo& mic) {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(mic_, mic) == mic) return;
    ++recordings_;  // so that the loss of the one before doesn't change the choice
  }
  reopen();
}

void Capture::muteMicrophone(bool isMuted) {
  const std::lock_guard lock(mutex_);
  if (isMuted == (audibleFrom_ == Time::max())) return;
  audibleFrom_ = isMuted ? Time::max() : Time::clock::now();
  flush();
  consumer_->setMuted(isMuted);
}

bool Capture::reopen() {
  std::unique_lock lock(mutex_);
  if (state_ != State::Started) return false;
  const auto number = ++recordings_;
  const auto mic = mic_;
  auto recording = std::move(recording_);
  lock.unlock();
  recording.reset();

  const auto onSamples = [weak = weak_from_this(), number](auto samples, Time recorded) {
    if (const auto self = weak.lock()) self->take(number, samples, recorded);
  };
  const auto onLost = [weak = weak_from_this(), number](const std::string& error) {
    KT_LOG(logLevel::Error, "[translation] The microphone is lost: %s", error.c_str());
    if (const auto self = weak.lock()) self->replace(number, KT_REASON_MICROPHONE_NOT_RECORDING);
  };
  try {
    recording = microphones_->record(mic, onSamples, onLost);
  } catch (const std::exception& e) {
    const auto* const failure = dynamic_cast<const TranslationFailure*>(&e);
    const auto reason = failure ? failure->reason : KT_REASON_MICROPHONE_NOT_OPENED;
    mic.deviceId.empty() ? replace(number, reason) : fail(number, reason);  // a choice in vain is told
    return false;
  }
  const std::lock_guard again(mutex_);
  if (number == recordings_) recording_.swap(recording);
  return state_ == State::Started;
}

/// When a microphone is unplugged in the middle, the meeting goes on with the next one, and so does the translation.
/// At a docking station that one may go, too, before it has given any sound, or while it is being opened.
void Capture::replace(unsigned recording, KtErrorReason_tag reason) {
  std::unique_lock lock(mutex_);
  const bool mayBeAnother = recording == recordings_ && heard_ != 0 && recording - heard_ <= kMostSilent;
  if (mayBeAnother) {
    mic_.deviceId.clear();  // so that it counts as a change when the lost one is chosen again
    mic_.isRequired = false;
  }
  lock.unlock();
  if (mayBeAnother) {
    reopen();
  } else {
    fail(recording, reason);
  }
}

void Capture::take(unsigned recording, std::span<const std::int16_t> samples, Time recorded) {
  const std::lock_guard lock(mutex_);
  if (recording != recordings_) return;
  heard_ = recording;
  if (recorded < audibleFrom_) return;
  for (std::string_view rest(reinterpret_cast<const char*>(samples.data()), samples.size_bytes()); !rest.empty();) {
    const auto part = rest.substr(0, kBlockSize - block_.size());
    block_ += part;
    rest.remove_prefix(part.size());
    if (block_.size() == kBlockSize) flush();
  }
}

void Capture::fail(unsigned recording, KtErrorReason_tag reason) {
  std::unique_lock lock(mutex_);
  if (recording != recordings_) return;
  lock.unlock();
  onFailure_(reason);
}

void Capture::flush() {
  if (!block_.empty()) consumer_->feed(block_);
  block_.clear();
}

}  // namespace ovra5::translation
