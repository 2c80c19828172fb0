#include "src/ktclientimpl/webexchange.h"

#include "base/log/log.h"

namespace ovra5 {
namespace {

WebOutcome failure(const WebQuestion& question, WebOutcome::Kind kind, std::int32_t number, const char* what,
                   const std::string& additional = {}, const std::string& description = {}) {
  KT_LOG(logLevel::Error, "%s : %s. status(%s), description(%s)", question.name, what, additional.c_str(),
         description.c_str());
  return {kind, {question.category, 2, number, additional, description}};
}

}  // namespace

WebOutcome outcomeOf(const WebQuestion& question, const DovanWebAccessResult_tag& access, const KtAPIsObject& request) {
  using Access = DovanWebAccessResult_tag;
  if (access.status == Access::TransferFailed) {
    return failure(question, WebOutcome::NotSent, question.notSent, "HTTP Request Send failed", access.detail,
                   access.errorText);
  }
  if (access.status == Access::NotJson) {
    return failure(question, WebOutcome::NotJson, question.notJson, "HTTP Response Data JsonParse failed",
                   access.detail, access.errorText);
  }
  if (!request.filled) return failure(question, WebOutcome::Incomplete, question.incomplete, "not filled with data");
  if (!request.isSuccess()) {
    return failure(question, WebOutcome::Refused, question.refused, "response error", request.status,
                   request.description);
  }
  return {};
}

WebOutcome notStarted(const WebQuestion& question) {
  return failure(question, WebOutcome::NotStarted, question.notStarted, "sendAsync Function Call failure");
}

}  // namespace ovra5
