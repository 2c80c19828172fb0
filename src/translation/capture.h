// One microphone at a time, as blocks of 100 ms.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "src/translation/microphones.h"

namespace ovra5::translation {

/// Receives the sound. Called under the capture's lock, which keeps the calls in order, so none may block.
class IAudioConsumer {
 public:
  virtual ~IAudioConsumer() = default;
  virtual void feed(std::string_view block) = 0;
  virtual void setMuted(bool isMuted) = 0;
};

/// From any thread.
class Capture : public std::enable_shared_from_this<Capture> {
 public:
  using OnFailure = std::function<void(KtErrorReason_tag)>;

  Capture(std::shared_ptr<IMicrophones> microphones, std::shared_ptr<IAudioConsumer> consumer, OnFailure onFailure,
          MicDeviceInfo mic, bool isMuted);

  /// False when it has failed or was stopped. A failure, also a later one, goes to `onFailure`.
  bool start();
  /// For good.
  void stop();

  void setMicrophoneDevice(const MicDeviceInfo& mic);
  /// The recording goes on, but its samples are dropped.
  void muteMicrophone(bool isMuted);

 private:
  enum class State { Idle, Started, Stopped };

  bool reopen();
  /// Or fails for this reason, when no microphone gives any sound.
  void replace(unsigned recording, KtErrorReason_tag reason);
  void take(unsigned recording, std::span<const std::int16_t> samples, IMicrophones::Time recorded);
  void fail(unsigned recording, KtErrorReason_tag reason);
  void flush();

  const std::shared_ptr<IMicrophones> microphones_;
  const std::shared_ptr<IAudioConsumer> consumer_;
  const OnFailure onFailure_;

  std::mutex mutex_;
  State state_ = State::Idle;
  MicDeviceInfo mic_;
  IMicrophones::Time audibleFrom_;  ///< earlier samples are dropped; Time::max() while muted
  std::string block_;
  unsigned recordings_ = 0;  ///< number of the present recording; calls from earlier ones are ignored
  unsigned heard_ = 0;       ///< number of the latest recording that has given sound
  std::unique_ptr<ZarActivity> recording_;
};

}  // namespace ovra5::translation
