#include "src/translation/recognizer.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/log/log.h"
#include "src/network/proxy.h"

namespace ovra5::translation {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kRingSlots = 100;
constexpr auto kAnswerLimit = 10s;
/// How long the renewal of a connection waits for the end of a sentence.
constexpr auto kRenewalPatience = 30s;
/// A connection has worked when it has given a sentence, or else has taken this many blocks.
constexpr int kBlocksOfProof = 30;
constexpr auto kNever = Clock::Time::max();

[[noreturn]] void fail(const Protocol::Failure& failure) {
  KT_LOG(logLevel::Error, "%s", failure.line);
  throw TranslationFailure(failure.reason);
}

}  // namespace

/// One connection, from its opening to its last result.
class Recognizer::Session {
 public:
  Session(Recognizer& owner, const Callbacks& callbacks)
      : owner_(owner), protocol_(owner.protocol_), callbacks_(callbacks), setup_(callbacks.setup()) {}

  /// Opens the connection. Returns why it can't take sound, or null.
  const Protocol::Failure* open(RecognitionConnection::WebsocketClient& client) {
    if (protocol_.renewal) renewal_ = now() + *protocol_.renewal;
    const auto opening = now() + kAnswerLimit;
    if (!connection_.connect(client, setup_, callbacks_.proxy())) return &protocol_.proxyRefused;
    owner_.waitUntil(opening, [this] { return connection_.hasOpened() || connection_.hasEvent(); });
    if (!connection_.hasOpened()) {
      takeEvents();
      return &protocol_.notConnected;
    }
    const auto answer = now() + kAnswerLimit;
    for (const auto& frame : setup_.firstFrames) connection_.send(frame);
    if (!protocol_.acceptsBeforeSound) return nullptr;
    takeEventsUntil(answer, isAccepted_);
    return isAccepted_ ? nullptr : &protocol_.refused;
  }

  /// Sends the sound and hands on the sentences. False when the service has ended the connection.
  bool recognize() {
    const auto latest = renewal_ == kNever ? kNever : renewal_ + kRenewalPatience;
    auto answer = kNever;
    while (!owner_.isAborted_) {
      const bool hasSentenceEnded = takeEvents();
      if (isOver_) return false;
      if (hasEnough_) {
        takeEventsUntil(now() + kLastResultLimit, isOver_);
        return false;
      }
      if (owner_.isSilent() || now() >= (hasSentenceEnded ? renewal_ : latest)) break;
      if (!isAccepted_ && now() >= answer) {
        KT_LOG(logLevel::Error, "[translation] The recognition service doesn't answer");
        return false;
      }
      if (const auto block = owner_.ring_.pop()) {
        if (blocks_++ == 0) answer = now() + kAnswerLimit;
        connection_.send(setup_.sound(*block));
        continue;
      }
      owner_.waitUntil(std::min(latest, isAccepted_ ? kNever : answer),
                       [this] { return connection_.hasEvent() || !owner_.ring_.isEmpty() || owner_.isSilent(); });
    }
    connection_.send(setup_.sound({}));
    // Nothing hurries while the microphone is muted.
    owner_.waitUntil(now() + kAnswerLimit, [this] {
      takeEvents();
      return isOver_ || !owner_.isMuted_ || owner_.isFinishing_;
    });
    takeEventsUntil(now() + kLastResultLimit, isOver_);
    return true;
  }

  bool hasWorked() const { return hasSentence_ || (isAccepted_ && blocks_ >= kBlocksOfProof); }

 private:
  Clock::Time now() const { return owner_.clock_->now(); }

  /// Takes what the service has said. True when a sentence was among it.
  bool takeEvents() {
    bool hasSentence = false;
    while (auto event = connection_.take()) {
      if (event->kind == RecognitionEvent::Sentence) {
        hasSentence = hasSentence_ = true;
        callbacks_.onSentence(std::move(event->text));
      } else if (event->kind == RecognitionEvent::Accepted) {
        isAccepted_ = true;
      } else if (event->kind == RecognitionEvent::Enough) {
        hasEnough_ = true;
      } else if (!std::exchange(isOver_, true) && event->kind != RecognitionEvent::Over) {
        KT_LOG(logLevel::Error, "[translation] The recognition has ended: %s", event->text.c_str());
      }
    }
    return hasSentence;
  }

  void takeEventsUntil(Clock::Time deadline, const bool& isDone) {
    owner_.waitUntil(deadline, [&] {
      takeEvents();
      return isDone || isOver_;
    });
  }

  Recognizer& owner_;
  const Protocol& protocol_;
  const Callbacks& callbacks_;
  const ConnectionSetup setup_;
  RecognitionConnection connection_{protocol_, owner_.changed_};
  Clock::Time renewal_ = kNever;
  int blocks_ = 0;
  bool isAccepted_ = false, hasSentence_ = false, hasEnough_ = false, isOver_ = false;
};

Recognizer::Recognizer(const Protocol& protocol, std::shared_ptr<Clock> clock)
    : protocol_(protocol), clock_(std::move(clock)), ring_(kBlockSize, kRingSlots) {}

void Recognizer::run(const Callbacks& callbacks) {
  RecognitionConnection::WebsocketClient client(core::network::utilities::hasLogin(callbacks.proxy()));
  bool isFirst = true, isRetry = false, isRefused = false;
  auto giveUp = kNever;
  do {
    giveUp = std::min(giveUp, clock_->now() + (isFirst || isFinishing_ ? 0s : kRetryTime));
    std::optional<Session> session;
    const auto* failure = &protocol_.lost;
    try {
      failure = session.emplace(*this, callbacks).open(client);
    } catch (const TranslationFailure&) {  // its setup needs the network, too
      if (isFirst) throw;
    }
    if (isAborted_) return;
    if (failure) {
      if (clock_->now() >= giveUp) fail(isFirst ? *failure : protocol_.lost);
      if (failure == &protocol_.refused && !std::exchange(isRefused, true)) callbacks.onRefused();
      waitUntil(clock_->now() + kRetryPause, [this] { return isFinishing_.load(); });
      continue;
    }
    giveUp = kNever;
    isRefused = false;
    if (std::exchange(isFirst, false)) callbacks.onConnected();

    const bool isLost = !session->recognize();
    if (isLost && isRetry && !session->hasWorked()) fail(protocol_.lost);
    isRetry = isLost;
  } while (waitUntil(kNever, [this] { return isFinishing_ || !isSilent(); }) && !(isFinishing_ && ring_.isEmpty()));
}

void Recognizer::feed(std::string_view block) {
  ring_.push(block);
  changed_->notify();
}

void Recognizer::setMuted(bool isMuted) {
  isMuted_ = isMuted;
  changed_->notify();
}

void Recognizer::finish() {
  isFinishing_ = true;
  changed_->notify();
}

void Recognizer::abort() {
  isAborted_ = true;
  changed_->notify();
}

bool Recognizer::waitUntil(Clock::Time deadline, const std::function<bool()>& condition) {
  Clock::TaskId alarm;
  if (deadline != kNever) alarm = clock_->callAt(deadline, [changed = changed_] { changed->notify(); });
  bool isMet = false;
  while (!isAborted_ && !(isMet = condition()) && clock_->now() < deadline) changed_->wait();
  clock_->cancel(alarm);
  return isMet;
}

}  // namespace ovra5::translation
