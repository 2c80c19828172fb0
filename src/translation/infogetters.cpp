#include "src/translation/infogetters.h"

#include <optional>
#include <utility>

#include "base/log/log.h"
#include "src/translation/records.h"

namespace ovra5::translation {
namespace {

struct InfoKind {
  const char* name;
  KtErrorReason_tag firstReason;
  std::optional<std::chrono::seconds> refreshInterval;  ///< without one, the answer holds for the whole meeting
};

constexpr InfoKind kindOf(const AmiVoiceInfo*) {
  return {"GetSpeechApiSetting", KT_REASON_AMIVOICE_SETTINGS_REQUEST, std::nullopt};
}
constexpr InfoKind kindOf(const MSTranslatorInfo*) {
  return {"GetTranslatorToken", KT_REASON_TOKEN_REQUEST, kTokenRefreshInterval};
}

enum Offset { NotSent = 0, NotJson = 100, Incomplete = 200, Refused = 300 };

std::optional<Offset> failureOf(const char* name, const DovanWebAccessResult_tag& access, const KtAPIsObject& request) {
  if (access.status == access.TransferFailed) {
    KT_LOG(logLevel::Error, "%s HTTP Request Send NG.", name);
    return NotSent;
  }
  if (access.status == access.NotJson) {
    KT_LOG(logLevel::Error, "%s HTTP Response Data JsonParse NG.", name);
    return NotJson;
  }
  if (!request.filled) {
    KT_LOG(logLevel::Error, "%s : failed (not filled with data).", name);
    return Incomplete;
  }
  if (request.isSuccess()) return std::nullopt;
  KT_LOG(logLevel::Error, "%s Request Failed.", name);
  KT_LOG(logLevel::Error, "result(%s)", request.result.c_str());
  KT_LOG(logLevel::Error, "status(%s)", request.status.c_str());
  KT_LOG(logLevel::Error, "description(%s)", request.description.c_str());
  return Refused;
}

}  // namespace

template <class Request>
InfoGetter<Request>::InfoGetter(KtClientEnv service, std::string token, std::string conferenceId,
                                std::shared_ptr<Clock> clock)
    : service_(std::move(service)),
      token_(std::move(token)),
      conferenceId_(std::move(conferenceId)),
      clock_(std::move(clock)) {}

template <class Request>
auto InfoGetter<Request>::getInfo(http::Client& web) -> std::shared_ptr<const Info> {
  const std::lock_guard lock(mutex_);
  const InfoKind kind = kindOf(info_.get());
  const auto now = clock_->now();  // taken before the request, so that a token is never older than assumed
  const bool isRecent = !kind.refreshInterval || now <= fetched_ + *kind.refreshInterval;
  if (info_ && isRecent && !isDoubted_) return info_;

  Request request(token_, conferenceId_);
  const auto failure = failureOf(kind.name, service_.send(request, web), request);
  if (kind.refreshInterval) KT_LOG(logLevel::Info, "[translation]MS Token Refreshed by manual:%d", !failure);
  if (failure) throw TranslationFailure(static_cast<KtErrorReason_tag>(kind.firstReason + int{*failure}));
  fetched_ = now;
  isDoubted_ = false;
  return info_ = std::make_shared<const Info>(request.info);
}

template class InfoGetter<KtGetSpeechApiSetting>;
template class InfoGetter<KtGetTranslatorToken>;

}  // namespace ovra5::translation
