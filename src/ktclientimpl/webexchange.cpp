/*
 * Turns the result of a web request into a WebOutcome and writes failures to the log. For a
 * request that was sent, sendWebRequest calls outcomeOf with the reply, adds the duration and
 * hands the outcome to its callback, which decides whether to call logFailure. For one that
 * couldn't be started, logNotStarted does both steps at once. sendWebRequest keeps only a
 * reference to the WebRequestErrors until the reply, so they must live that long.
 */
#include "src/ktclientimpl/webexchange.h"

#include "base/log/log.h"
#include "ktlite/errors.h"

namespace ovra5 {
namespace {

WebOutcome failure(const WebRequestErrors& errors, WebOutcome::Kind kind, std::int32_t number,
                   const std::string& additional = {}, const std::string& description = {}) {
  // Leaves `seconds` at 0; only sendWebRequest knows when the request began.
  return {kind, {errors.category, KT_LEVEL_REQUEST, number, additional, description}};
}

}  // namespace

// The order matters: each check relies on the earlier ones having passed. The service's status is
// consulted last, since it means something only once a reply has been parsed into the request.
WebOutcome outcomeOf(const WebRequestErrors& errors, const DovanWebAccessResult_tag& access,
                     const KtAPIsObject& request) {
  using Access = DovanWebAccessResult_tag;
  if (access.status == Access::TransferFailed)
    return failure(errors, WebOutcome::NotSent, errors.notSent, access.detail, access.errorText);
  if (access.status == Access::NotJson)
    return failure(errors, WebOutcome::NotJson, errors.notJson, access.detail, access.errorText);
  if (!request.filled) return failure(errors, WebOutcome::Incomplete, errors.incomplete);
  if (!request.isSuccess())
    return failure(errors, WebOutcome::Refused, errors.refused, request.status, request.description);
  return {};
}

void logFailure(const WebRequestErrors& errors, const WebOutcome& outcome) {
  // A format may contain at most one %s, as a single string is passed. Without a format the
  // request's name is used: name "list" and words "busy" give "list : failed. busy".
  const auto write = [&](const char* format, const std::string& words = {}) {
    if (format) {
      KT_LOG(logLevel::Error, format, words.c_str());
    } else {
      KT_LOG(logLevel::Error, "%s : failed. %s", errors.name, words.c_str());
    }
  };
  const auto& texts = errors.texts;
  switch (outcome.kind) {
    case WebOutcome::Done:
      return;
    case WebOutcome::NotSent:
      return write(texts.notSent);
    case WebOutcome::NotJson:
      return write(texts.notJson);
    case WebOutcome::Incomplete:
      return write(texts.incomplete);
    case WebOutcome::Refused:
      // A refusal writes two lines, status first and description second; each falls back to the
      // name separately if its text is null.
      write(texts.status, outcome.error.additional);
      return write(texts.description, outcome.error.description);
    case WebOutcome::NotStarted:
      return write(texts.notStarted);
  }
}

WebOutcome logNotStarted(const WebRequestErrors& errors) {
  const auto outcome = failure(errors, WebOutcome::NotStarted, errors.notStarted);
  logFailure(errors, outcome);
  return outcome;
}

}  // namespace ovra5
