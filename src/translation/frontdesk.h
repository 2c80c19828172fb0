// Live translation as the client sees it.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "ktlite/types.h"
#include "src/translation/voicetranslator.h"

namespace ovra5::translation {

/// From any thread, also from its own calls. Starts and stops are carried out one after another on a thread that begins
/// with the first start; of those that wait there, only the newest counts, and every forced stop. Operations are false
/// when they came before the first start, or that one outside a meeting.
class VoiceTranslationFrontDesk {
 public:
  /// Called on that thread.
  struct Callbacks {
    std::function<bool(const DovanTransOperateRequestInfo_tag&)> sendOperation;  ///< false while the signalling is away
    std::function<void(const KtErrorInfo_tag&)> reportError;
  };

  VoiceTranslationFrontDesk(TranslatorContext context, Callbacks callbacks);
  ~VoiceTranslationFrontDesk();
  VoiceTranslationFrontDesk(const VoiceTranslationFrontDesk&) = delete;
  VoiceTranslationFrontDesk& operator=(const VoiceTranslationFrontDesk&) = delete;

  void onJoinedConference(const std::string& participantId, const std::string& webApiBaseUrl, const std::string& token,
                          const std::string& conferenceId);
  /// Aborts the translation: nothing that was said is sent any more.
  void onLeftConference();

  bool start(const TranslatorParameter& parameter);
  bool stop(bool force);
  // These take effect at once, on a translation that runs or has been asked for. The next start brings its own.
  bool changeMicrophone(const MicDeviceInfo& mic);
  bool muteMicrophone(bool mute);

  /// Aborts for good, without calling back.
  void shutDown();

 private:
  class Desk;
  const std::shared_ptr<Desk> desk_;  // shared with the thread
};

}  // namespace ovra5::translation
