// The addresses and tokens of the services, as the meeting service hands them out for one meeting.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>

#include "base/timer/clock.h"
#include "src/meetingservice/clientenv.h"
#include "src/meetingservice/speechrequests.h"

namespace ovra5::translation {

/// How long a token of the speech service or the text service is used; they last ten minutes.
inline constexpr std::chrono::seconds kTokenRefreshInterval{540};

/// Of every web request of live translation.
inline constexpr http::Limits kWebLimits{.connect = std::chrono::seconds(10),
                                         .silence = std::chrono::seconds(10),
                                         .total = std::chrono::seconds(10),
                                         .replySize = 1u << 20};

template <class Request>
class InfoGetter {
 public:
  using Info = decltype(Request::info);

  InfoGetter(KtClientEnv service, std::string token, std::string conferenceId, std::shared_ptr<Clock> clock);

  /// Asks over the caller's connections, unless the last answer is still good. Throws TranslationFailure.
  std::shared_ptr<const Info> getInfo(http::Client& web);
  /// The last answer may be no good any more. Doesn't wait.
  void doubt() { isDoubted_ = true; }

 private:
  const KtClientEnv service_;
  const ZarSecretText token_;
  const std::string conferenceId_;
  const std::shared_ptr<Clock> clock_;
  std::mutex mutex_;  // held while asking: whoever waits for it wants the same answer
  std::shared_ptr<const Info> info_;
  Clock::Time fetched_;
  std::atomic<bool> isDoubted_ = false;
};

using AmiVoiceInfoGetter = InfoGetter<KtGetSpeechApiSetting>;
using MSTranslatorInfoGetter = InfoGetter<KtGetTranslatorToken>;

}  // namespace ovra5::translation
