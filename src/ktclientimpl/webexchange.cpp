#include "src/ktclientimpl/webexchange.h"

#include "base/log/log.h"
#include "ktlite/errors.h"

namespace ovra5 {
namespace {

WebOutcome failure(const WebQuestion& question, WebOutcome::Kind kind, std::int32_t number,
                   const std::string& additional = {}, const std::string& description = {}) {
  return {kind, {question.category, KT_LEVEL_REQUEST, number, additional, description}};
}

}  // namespace

WebOutcome outcomeOf(const WebQuestion& question, const DovanWebAccessResult_tag& access, const KtAPIsObject& request) {
  using Access = DovanWebAccessResult_tag;
  if (access.status == Access::TransferFailed)
    return failure(question, WebOutcome::NotSent, question.notSent, access.detail, access.errorText);
  if (access.status == Access::NotJson)
    return failure(question, WebOutcome::NotJson, question.notJson, access.detail, access.errorText);
  if (!request.filled) return failure(question, WebOutcome::Incomplete, question.incomplete);
  if (!request.isSuccess())
    return failure(question, WebOutcome::Refused, question.refused, request.status, request.description);
  return {};
}

void logFailure(const WebQuestion& question, const WebOutcome& outcome) {
  const auto write = [&](const char* format, const std::string& words = {}) {
    if (format) {
      KT_LOG(logLevel::Error, format, words.c_str());
    } else {
      KT_LOG(logLevel::Error, "%s : failed. %s", question.name, words.c_str());
    }
  };
  const auto& texts = question.texts;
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
      write(texts.status, outcome.error.additional);
      return write(texts.description, outcome.error.description);
    case WebOutcome::NotStarted:
      return write(texts.notStarted);
  }
}

WebOutcome notStarted(const WebQuestion& question) {
  const auto outcome = failure(question, WebOutcome::NotStarted, question.notStarted);
  logFailure(question, outcome);
  return outcome;
}

}  // namespace ovra5
