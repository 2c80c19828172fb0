#include "src/translation/frontdesk.h"

#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "base/log/log.h"
#include "src/translation/canwaitevent.h"
#include "src/translation/recognizer.h"
#include "src/translation/statecontroller.h"

/// Logs a request of the application at the error level too, so that every log has it.
#define LOG_REQUEST(format, ...)                                              \
  do {                                                                        \
    KT_LOG(logLevel::Debug, "[translation] " format, __VA_ARGS__);            \
    KT_LOG(logLevel::Error, "[translation][Not Error] " format, __VA_ARGS__); \
  } while (false)

namespace ovra5::translation {
namespace {

void logLanguage(const char* side, const TranslationLanguage& language) {
  KT_LOG(logLevel::Debug, "[translation][%s] %s:%s:%d", side, language.vCode.c_str(), language.mCode.c_str(),
         language.isWritingDirectionRightToLeft);
}

}  // namespace

class VoiceTranslationFrontDesk::Desk : public std::enable_shared_from_this<Desk> {
 public:
  Desk(TranslatorContext context, Callbacks callbacks)
      : context_(std::move(context)), callbacks_(std::move(callbacks)) {}

  void enter(const std::string& participantId, const std::string& url, const std::string& token,
             const std::string& conferenceId) {
    const KtClientEnv service(url, context_.proxy, kWebLimits);
    const auto& clock = context_.clock;
    std::shared_ptr<InfoGetters> getters(
        new InfoGetters{{service, token, conferenceId, clock}, {service, token, conferenceId, clock}});
    const std::lock_guard lock(mutex_);
    participantId_ = participantId;
    getters_.swap(getters);
  }

  void leave() {
    std::shared_ptr<InfoGetters> ending;
    const std::lock_guard lock(mutex_);
    participantId_.clear();
    ending.swap(getters_);
    push({TranslatorCommand::Abandon});
  }

  bool start(const TranslatorParameter& parameter) {
    if (parameter.micMute) muteMicrophone(true);  // also the present translator, which may go on for a moment
    const std::lock_guard lock(mutex_);
    if (!getters_ || isShutDown_) return false;
    if (!thread_) thread_ = ZarStartThread("Translation", [self = shared_from_this()](ZarWaiter&) { self->serve(); });
    wished_ = {parameter.mic, parameter.micMute};
    return push({TranslatorCommand::Start, parameter});
  }

  bool stop(bool force) {
    const std::lock_guard lock(mutex_);
    return push({force ? TranslatorCommand::StopForce : TranslatorCommand::Stop});
  }

  bool changeMicrophone(const MicDeviceInfo& mic) {
    return adjust(&Input::mic, mic, &VoiceTranslator::setMicrophoneDevice);
  }
  bool muteMicrophone(bool mute) { return adjust(&Input::isMuted, mute, &VoiceTranslator::muteMicrophone); }

  void shutDown() {
    std::unique_lock lock(mutex_);
    isShutDown_ = true;
    const auto thread = std::move(thread_);
    const auto translator = std::move(translator_);
    lock.unlock();
    wakeUp_.notify();
    if (translator) translator->abort();
  }

 private:
  struct Input {
    MicDeviceInfo mic{};
    bool isMuted = false;
  };

  struct Report {
    unsigned translator;  ///< its number
    TranslatorEvent event;
    KtErrorReason_tag reason{};
  };

  /// Under the lock.
  bool push(TranslatorCommand command) {
    if (!thread_) return false;
    commands_.push_back(std::move(command));
    wakeUp_.notify();
    return true;
  }

  /// Keeps the value for the next translator too, or a mute right after a start would be lost.
  template <class Value, class Apply>
  bool adjust(Value Input::*what, const Value& value, Apply apply) {
    std::unique_lock lock(mutex_);
    wished_.*what = inForce_.*what = value;
    const auto translator = translator_;
    const bool hasBegun = thread_ != nullptr;
    lock.unlock();
    if (translator) std::invoke(apply, *translator, value);
    return hasBegun;
  }

  void post(const Report& report) {
    const std::lock_guard lock(mutex_);
    reports_.push_back(report);
    wakeUp_.notify();
  }

  template <class... Reason>
  auto reporter(TranslatorEvent event) {
    return [weak = weak_from_this(), number = translators_, event](Reason... reason) {
      if (const auto self = weak.lock()) self->post({number, event, reason...});
    };
  }

  // From here on: on the thread.

  void serve() {
    while (true) {
      std::unique_lock lock(mutex_);
      if (isShutDown_) return;
      if (!reports_.empty()) {
        const auto report = reports_.front();
        reports_.pop_front();
        lock.unlock();
        if (report.translator == translators_) handle(report);
      } else if (const auto command = popLatest(commands_)) {
        // The present microphone and mute, so that a start counts as repeated only if it asks for these.
        state_.current.mic = inForce_.mic;
        state_.current.micMute = inForce_.isMuted;
        lock.unlock();
        KT_LOG(logLevel::Debug, "[translation] execute type:%d", command->type);
        if (command->type == TranslatorCommand::Abandon) farewell_.reset();
        apply(stepOn(state_, *command));
      } else {
        lock.unlock();
        sayFarewell();
        wakeUp_.wait();
      }
    }
  }

  void handle(const Report& report) {
    if (report.event == TranslatorEvent::Connected) KT_LOG(logLevel::Debug, "[translation] onConnected");
    if (report.event == TranslatorEvent::Stopped) KT_LOG(logLevel::Debug, "[translation] onStopped");
    if (report.event == TranslatorEvent::Failed) {
      KT_LOG(logLevel::Error, "[translation] onErrorOccurred KtErrorReason:%d", report.reason);
      error_ = report.reason;
    }
    apply(stepOn(state_, report.event));
  }

  void apply(const ControlStep& step) {
    state_ = step.next;
    for (const auto action : step.actions) {
      switch (action) {
        case ControlAction::Prepare:
          prepare();
          break;
        case ControlAction::Run:
          run();
          break;
        case ControlAction::Stop:
          end(&VoiceTranslator::stop);
          break;
        case ControlAction::Abort:
          end(&VoiceTranslator::abort);
          break;
        case ControlAction::Release:
          release();
          break;
        case ControlAction::Announce:
          announce();
          break;
      }
    }
  }

  std::shared_ptr<VoiceTranslator> translator() {
    const std::lock_guard lock(mutex_);
    return translator_;
  }

  void prepare() {
    ++translators_;
    started_ = state_.current;
    error_.reset();
    const VoiceTranslator::Callbacks callbacks{reporter(TranslatorEvent::Connected), reporter(TranslatorEvent::Stopped),
                                               reporter<KtErrorReason_tag>(TranslatorEvent::Failed)};
    try {
      std::unique_lock lock(mutex_);
      if (isShutDown_) return;
      if (participantId_.empty()) throw TranslationFailure(KT_REASON_NO_MEETING);
      inForce_ = wished_;
      const auto made = translator_ = std::make_shared<VoiceTranslator>(
          TranslatorParameter{started_.from, started_.to, inForce_.mic, inForce_.isMuted}, context_, getters_,
          callbacks);
      lock.unlock();
      made->prepare();
    } catch (const std::exception& e) {
      KT_LOG(logLevel::Error, "[translation] prepare error: %s", e.what());
      release();
      callbacks.onErrorOccurred(KT_REASON_NO_MEETING);
    }
  }

  void run() {
    if (const auto current = translator(); current && current->start()) post({translators_, TranslatorEvent::Running});
  }

  void end(void (VoiceTranslator::*how)()) {
    if (const auto current = translator()) return std::invoke(how, *current);
    post({translators_, TranslatorEvent::Stopped});
  }

  void release() {
    std::shared_ptr<VoiceTranslator> ending;
    const std::lock_guard lock(mutex_);
    ending.swap(translator_);
  }

  void announce() {
    std::unique_lock lock(mutex_);
    const auto self = participantId_;
    const bool isLast = commands_.empty();  // a start may wait there, and then `serve` says farewell after it
    lock.unlock();
    if (!self.empty()) farewell_ = {KT_TRANSCRIBE_STOP, {self, started_.from.vCode, ""}, {self, started_.to.vCode, ""}};
    if (isLast) sayFarewell();
    if (const auto error = std::exchange(error_, std::nullopt))
      callbacks_.reportError({KT_CATEGORY_TRANSLATION, KT_LEVEL_TRANSLATION, *error, {}, {}});
  }

  /// While the signalling is away, the thread comes back to this after a pause. When another translation follows, this
  /// waits for its end, since the application may have told the meeting of that one already.
  void sayFarewell() {
    auto& clock = *context_.clock;
    clock.cancel(farewellRetry_);
    if (state_.phase != ControlState::None) return;
    if (!farewell_ || callbacks_.sendOperation(*farewell_)) return farewell_.reset();
    farewellRetry_ = clock.callAt(clock.now() + kRetryPause, [weak = weak_from_this()] {
      if (const auto self = weak.lock()) self->wakeUp_.notify();
    });
  }

  const TranslatorContext context_;
  const Callbacks callbacks_;
  CanWaitEvent wakeUp_;

  std::mutex mutex_;
  std::string participantId_;
  std::shared_ptr<InfoGetters> getters_;
  std::deque<TranslatorCommand> commands_;
  std::deque<Report> reports_;
  Input wished_, inForce_;  // for the next translator, and of the present one
  bool isShutDown_ = false;
  std::shared_ptr<VoiceTranslator> translator_;
  std::unique_ptr<ZarActivity> thread_;

  // The thread's own.
  ControlState state_;
  TranslatorParameter started_;
  unsigned translators_ = 0;
  std::optional<KtErrorReason_tag> error_;                    // of the present translator, until it is told
  std::optional<DovanTransOperateRequestInfo_tag> farewell_;  // of the last one, until the meeting has it
  Clock::TaskId farewellRetry_;
};

VoiceTranslationFrontDesk::VoiceTranslationFrontDesk(TranslatorContext context, Callbacks callbacks)
    : desk_(std::make_shared<Desk>(std::move(context), std::move(callbacks))) {}

VoiceTranslationFrontDesk::~VoiceTranslationFrontDesk() { shutDown(); }

void VoiceTranslationFrontDesk::onJoinedConference(const std::string& participantId, const std::string& webApiBaseUrl,
                                                   const std::string& token, const std::string& conferenceId) {
  KT_LOG(logLevel::Debug, "[translation] onJoinedConference");
  desk_->enter(participantId, webApiBaseUrl, token, conferenceId);
}

void VoiceTranslationFrontDesk::onLeftConference() { desk_->leave(); }

bool VoiceTranslationFrontDesk::start(const TranslatorParameter& parameter) {
  const auto& [from, to, mic, micMute] = parameter;
  LOG_REQUEST("start mic:%s|%s micMute:%d", mic.deviceName.c_str(), mic.deviceId.c_str(), micMute);
  logLanguage("from", from);
  logLanguage("to", to);
  return desk_->start(parameter);
}

bool VoiceTranslationFrontDesk::stop(bool force) {
  LOG_REQUEST("stop[%d]", force);
  return desk_->stop(force);
}

bool VoiceTranslationFrontDesk::changeMicrophone(const MicDeviceInfo& mic) {
  KT_LOG(logLevel::Debug, "[translation] changeMicrophone:%s|%s", mic.deviceName.c_str(), mic.deviceId.c_str());
  KT_LOG(logLevel::Error, "[translation][Not Error] changeMicrophone:%s", mic.deviceName.c_str());
  return desk_->changeMicrophone(mic);
}

bool VoiceTranslationFrontDesk::muteMicrophone(bool mute) {
  LOG_REQUEST("muteMicrophone:%d", mute);
  return desk_->muteMicrophone(mute);
}

void VoiceTranslationFrontDesk::shutDown() { desk_->shutDown(); }

}  // namespace ovra5::translation
