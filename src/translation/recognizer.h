// Turns sound into sentences, over as many connections to a recognition service as it takes.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "base/timer/clock.h"
#include "src/translation/capture.h"
#include "src/translation/recognitionconnection.h"
#include "src/translation/ringbuffer.h"

namespace ovra5::translation {

/// How long the last result of a connection is waited for, unless the microphone is muted.
inline constexpr std::chrono::seconds kLastResultLimit{2};
/// A gap in the network is sat out for as long as a meeting survives one, with this pause between the tries.
inline constexpr std::chrono::seconds kRetryTime{30}, kRetryPause{1};

/// Both services hang up on silence, so there is no connection while the microphone is muted. Sound waits, ten seconds
/// of it at most, while one is being opened. Any but the first is tried again.
class Recognizer final : public IAudioConsumer {
 public:
  /// Called by `run`.
  struct Callbacks {
    std::function<ConnectionSetup()> setup;  ///< before each connection, so that its token is fresh
    std::function<void()> onRefused;         ///< once in a row: the password may have expired
    std::function<http::Proxy()> proxy;
    std::function<void()> onConnected;  ///< for the first one
    std::function<void(std::string)> onSentence;
  };

  Recognizer(const Protocol& protocol, std::shared_ptr<Clock> clock);

  /// Once, on a thread that has nothing else to do, until `finish` or `abort`. Throws TranslationFailure.
  void run(const Callbacks& callbacks);

  // From any thread; none of them waits.
  void feed(std::string_view block) override;
  void setMuted(bool isMuted) override;
  void finish();  ///< `run` ends when the sound fed so far is recognised
  void abort();

 private:
  class Session;

  /// False when the time has come first, or after `abort`.
  bool waitUntil(Clock::Time deadline, const std::function<bool()>& condition);
  /// Nothing is left to send, and nothing is to come for now.
  bool isSilent() const { return (isMuted_ || isFinishing_) && ring_.isEmpty(); }

  const Protocol& protocol_;
  const std::shared_ptr<Clock> clock_;
  const std::shared_ptr<CanWaitEvent> changed_ = std::make_shared<CanWaitEvent>();
  RingBuffer ring_;
  std::atomic<bool> isMuted_ = false, isFinishing_ = false, isAborted_ = false;
};

}  // namespace ovra5::translation
