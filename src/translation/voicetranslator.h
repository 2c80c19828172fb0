// One translation from its start to its stop: microphone, recogniser, text service, meeting.
#pragma once

#include <functional>
#include <memory>

#include "ktlite/signallingrecords.h"
#include "src/translation/infogetters.h"
#include "src/translation/microphones.h"

namespace ovra5::translation {

class Capture;

/// What every translator of a client works with.
struct TranslatorContext {
  std::shared_ptr<Clock> clock;
  std::shared_ptr<IMicrophones> microphones;
  boost::shared_ptr<const http::ProxySetting> proxy;
  std::function<bool(const DovanTransMessageRequestInfo_tag&)> sendMessage;  ///< false while the signalling is away
};

/// Of one meeting.
struct InfoGetters {
  AmiVoiceInfoGetter amiVoice;
  MSTranslatorInfoGetter translator;
};

/// It has one thread for the recogniser and one for the sentences, so that a slow text service holds up no sound.
class VoiceTranslator {
 public:
  /// On any thread. No failure is reported after `stop` or `abort`, and only the first one before.
  struct Callbacks {
    std::function<void()> onConnected, onStopped;
    std::function<void(KtErrorReason_tag)> onErrorOccurred;
  };

  VoiceTranslator(const TranslatorParameter& parameter, const TranslatorContext& context,
                  std::shared_ptr<InfoGetters> getters, Callbacks callbacks);
  /// Aborts, and waits for the threads as dropping a `ZarActivity` does.
  ~VoiceTranslator();
  VoiceTranslator(const VoiceTranslator&) = delete;
  VoiceTranslator& operator=(const VoiceTranslator&) = delete;

  /// Begins to connect. Once.
  void prepare();
  /// Opens the microphone. False when that has failed, which has been reported.
  bool start();
  /// What has been said gets two seconds to reach the meeting. Then `onStopped` follows, once.
  void stop();
  /// The same without those two seconds.
  void abort();

  void setMicrophoneDevice(const MicDeviceInfo& mic);
  void muteMicrophone(bool isMuted);

 private:
  class Work;
  const std::shared_ptr<Work> work_;  // shared with the threads
  const std::shared_ptr<Capture> capture_;
  std::unique_ptr<ZarActivity> recognizing_, translating_;
};

}  // namespace ovra5::translation
