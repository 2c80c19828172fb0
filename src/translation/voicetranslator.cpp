#include "src/translation/voicetranslator.h"

#include <atomic>
#include <optional>
#include <utility>

#include "base/log/log.h"
#include "base/zartask/queue.h"
#include "src/translation/plan.h"
#include "src/translation/recognizer.h"
#include "src/translation/texttranslator.h"

namespace ovra5::translation {
namespace {

constexpr std::size_t kMostSentences = 100;  // that wait for the text service; newer ones are dropped

DovanTransMessageRequestInfo_tag::Side sideOf(const TranslationLanguage& language, const std::string& text) {
  return {text, language.vCode, language.mCode, language.isWritingDirectionRightToLeft};
}

}  // namespace

class VoiceTranslator::Work {
 public:
  Work(const TranslatorParameter& parameter, const TranslatorContext& context, std::shared_ptr<InfoGetters> getters,
       Callbacks callbacks)
      : parameter_(parameter), context_(context), getters_(std::move(getters)), callbacks_(std::move(callbacks)) {}

  const std::shared_ptr<Recognizer>& recognizer() const { return recognizer_; }
  Clock& clock() const { return *context_.clock; }

  void recognize() {
    guarded(protocol_.lost.reason, [this] {
      recognizer_->run({.setup = [this] { return setup(); },
                        .onRefused = [this] { getters_->amiVoice.doubt(); },
                        .proxy = [this] { return proxy(); },
                        .onConnected = callbacks_.onConnected,
                        .onSentence = [this](std::string sentence) { queue(std::move(sentence)); }});
    });
    sentences_.stop();
  }

  /// Runs until the recogniser has ended, and `stop` or `abort` was called: that also follows a failure.
  void translate() {
    while (const auto sentence = sentences_.pop()) guarded(KT_REASON_TEXT_NOT_SENT, [&] { send(*sentence); });
    stopWanted_.wait();
    callbacks_.onStopped();
  }

  void finish() {
    isQuiet_ = true;
    recognizer_->finish();
    stopWanted_.notify();
  }

  void abort() {
    isQuiet_ = isAborted_ = true;
    recognizer_->abort();
    web_.abort();
    retry_->notify();
    stopWanted_.notify();
  }

  /// If the chosen microphone is missing, that is a failure for the speech service; for AmiVoice another one is taken.
  MicDeviceInfo choose(MicDeviceInfo mic) const {
    mic.isRequired = !isAmiVoice_ && !mic.deviceId.empty();
    return mic;
  }
  void onMicrophoneFailed(KtErrorReason_tag reason) { fail(isAmiVoice_ ? reason : KT_REASON_SPEECH_MICROPHONE); }

 private:
  ConnectionSetup setup() {
    if (isAmiVoice_) return amiVoiceSetup(*getters_->amiVoice.getInfo(web_));
    return speechSetup(*getters_->translator.getInfo(web_), parameter_.from.mCode);
  }

  http::Proxy proxy() const {
    const auto proxy = context_.proxy->get();
    if (!proxy.host.empty() && proxy.port != 0) {
      KT_LOG(logLevel::Debug, "[translation][text] proxy [%s]:[%d] [%s]/isEmpty[%d]", proxy.host.c_str(), proxy.port,
             proxy.user.empty() ? "" : "****", proxy.password.empty());
      return proxy;
    }
    KT_LOG(logLevel::Info, "[translation] no proxy [%s:%d]", proxy.host.c_str(), proxy.port);
    return {};
  }

  void queue(std::string sentence) {
    KT_LOG(logLevel::Debug, "[translation][translated] recognized:%s", sentence.c_str());
    if (!sentences_.tryPush(std::move(sentence))) KT_LOG(logLevel::Error, "[translation] A sentence is dropped");
  }

  void send(const std::string& sentence) {
    if (isAborted_) return;
    std::optional<Clock::Time> giveUp;
    std::optional<std::string> text;
    while (!(text = translate(sentence, giveUp))) pause();
    DovanTransMessageRequestInfo_tag message{.from = sideOf(parameter_.from, sentence), .to = {}};
    if (!parameter_.isRecognitionOnly()) message.to = sideOf(parameter_.to, *text);
    while (!isAborted_ && !context_.sendMessage(message)) pause();
  }

  /// Nothing when a service is away or busy and there is still time, which begins with the first failure: a service
  /// that stalls takes as long for one answer.
  std::optional<std::string> translate(std::string text, std::optional<Clock::Time>& giveUp) {
    try {
      for (auto& step : plan_.steps)
        text = translateText(text, step, *getters_->translator.getInfo(web_), proxy(), web_);
      return text;
    } catch (const TranslationFailure& failure) {
      const bool isAway = failure.reason == KT_REASON_TOKEN_REQUEST || failure.reason == KT_REASON_TEXT_NOT_SENT;
      if (!giveUp) giveUp = clock().now() + kRetryTime;
      if (!(isAway || failure.mayPass) || isAborted_ || clock().now() >= *giveUp) throw;
      return std::nullopt;
    }
  }

  void pause() {
    clock().callAt(clock().now() + kRetryPause, [retry = retry_] { retry->notify(); });
    retry_->wait();
  }

  template <class Task>
  void guarded(KtErrorReason_tag otherwise, Task task) {
    try {
      task();
    } catch (const TranslationFailure& failure) {
      fail(failure.reason);
    } catch (const std::exception& e) {
      KT_LOG(logLevel::Error, "[translation] Exception [%d][%s]", otherwise, e.what());
      fail(otherwise);
    }
  }

  void fail(KtErrorReason_tag reason) {
    if (isQuiet_.exchange(true)) return;
    // A password or token that was refused would spoil the next start, too. Later connections only tell a loss.
    if (reason == KT_REASON_AMIVOICE_REFUSED || reason == KT_REASON_AMIVOICE_LOST) getters_->amiVoice.doubt();
    if (reason == KT_REASON_SPEECH_CONNECTION || reason == KT_REASON_TEXT_REFUSED) getters_->translator.doubt();
    callbacks_.onErrorOccurred(reason);
  }

  const TranslatorParameter parameter_;
  const TranslatorContext context_;
  const std::shared_ptr<InfoGetters> getters_;
  const Callbacks callbacks_;
  Plan plan_ = plan(parameter_.from, parameter_.to);  // whose steps belong to the sentences' thread
  const bool isAmiVoice_ = plan_.recognizer == RecognitionService::AmiVoice;
  const Protocol& protocol_ = isAmiVoice_ ? kAmiVoiceProtocol : kSpeechProtocol;
  const std::shared_ptr<Recognizer> recognizer_ = std::make_shared<Recognizer>(protocol_, context_.clock);
  http::Client web_;
  ZarQueue<std::string> sentences_{kMostSentences};
  const std::shared_ptr<CanWaitEvent> retry_ = std::make_shared<CanWaitEvent>();
  CanWaitEvent stopWanted_;
  std::atomic<bool> isQuiet_ = false, isAborted_ = false;
};

VoiceTranslator::VoiceTranslator(const TranslatorParameter& parameter, const TranslatorContext& context,
                                 std::shared_ptr<InfoGetters> getters, Callbacks callbacks)
    : work_(std::make_shared<Work>(parameter, context, std::move(getters), std::move(callbacks))),
      capture_(std::make_shared<Capture>(context.microphones, work_->recognizer(),
                                         std::bind_front(&Work::onMicrophoneFailed, work_),
                                         work_->choose(parameter.mic), parameter.micMute)) {}

VoiceTranslator::~VoiceTranslator() { abort(); }

void VoiceTranslator::prepare() {
  recognizing_ = ZarStartThread("Recognizer", [work = work_](ZarWaiter&) { work->recognize(); });
  translating_ = ZarStartThread("TextTranslator", [work = work_](ZarWaiter&) { work->translate(); });
}

bool VoiceTranslator::start() { return capture_->start(); }

void VoiceTranslator::stop() {
  auto& clock = work_->clock();
  clock.callAt(clock.now() + kLastResultLimit, [weak = std::weak_ptr(work_)] {
    if (const auto work = weak.lock()) work->abort();
  });
  capture_->stop();
  work_->finish();
}

void VoiceTranslator::abort() {
  work_->abort();
  capture_->stop();
}

void VoiceTranslator::setMicrophoneDevice(const MicDeviceInfo& mic) {
  capture_->setMicrophoneDevice(work_->choose(mic));
}
void VoiceTranslator::muteMicrophone(bool isMuted) { capture_->muteMicrophone(isMuted); }

}  // namespace ovra5::translation
