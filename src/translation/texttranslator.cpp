#include "src/translation/texttranslator.h"

#include <picojson.h>

#include <cstdlib>

#include "base/json/parse.h"
#include "base/log/log.h"
#include "src/translation/infogetters.h"

namespace ovra5::translation {
namespace {

constexpr long kBadRequest = 400, kTooManyRequests = 429, kServerError = 500;

/// Recognises the block page of a filtering proxy by its image. The operator of the filter knows the image's address.
bool isBlockPage(const std::string& response) {
  const char* const image = std::getenv("KTLITE_BLOCK_PAGE_IMAGE");
  return response.find(image && *image ? image : "http://wf.invalid/block.jpg") != response.npos;
}

std::string makeRequestUrl(const std::string& textUrl, const TextStep& step) {
  const auto source = step.from.empty() ? "" : "&from=" + http::escape(step.from);
  return textUrl + "?api-version=3.0" + source + "&to=" + http::escape(step.to);
}

std::string makeRequestBody(const std::string& text) {
  using picojson::value;
  return value(picojson::array{value(picojson::object{{"Text", value(text)}})}).serialize();
}

/// Null when `from` is, or has no such member.
const picojson::value* memberOf(const picojson::value* from, const std::string& key) {
  return from && from->is<picojson::object>() && from->contains(key) ? &from->get(key) : nullptr;
}

const picojson::value* firstOf(const picojson::value* list) {
  return list && list->is<picojson::array>() && list->contains(0) ? &list->get(0) : nullptr;
}

http::Reply requestSync(const http::Request& request, http::Client& web) {
  auto reply = web.perform(request);
  KT_LOG(logLevel::Info, "[translation][text] curl response code:[%ld]", reply.status);
  if (reply) return reply;
  KT_LOG(logLevel::Error, "[translation][text] Text HTTP Request Send NG. KtErrorReason:[%d]", KT_REASON_TEXT_NOT_SENT);
  KT_LOG(logLevel::Error, "[translation][text] curlResult:[%d]", reply.result);
  KT_LOG(logLevel::Error, "[translation][text] curl errorBuf:[%s]", reply.error.c_str());
  KT_LOG(logLevel::Error, "[translation][text] url:[%s]", request.url.c_str());
  throw TranslationFailure(KT_REASON_TEXT_NOT_SENT);
}

void require(const std::string& argument, const char* name, KtErrorReason_tag otherwise) {
  if (!argument.empty()) return;
  KT_LOG(logLevel::Error, "[translation] HTTP Request Arg Error(%s). KtErrorReason:[%d]", name, otherwise);
  throw TranslationFailure(otherwise);
}

}  // namespace

std::string analyzeResponseBody(const std::string& response) {
  KT_LOG(logLevel::Debug, "[translation] text reponse:%s", response.c_str());
  picojson::value root;
  if (std::string error; !json::parse(response, root, error)) {
    KT_LOG(logLevel::Error, "[translation] text jsonError:[%s]", error.c_str());
    throw TranslationFailure(isBlockPage(response) ? KT_REASON_TEXT_BLOCKED : KT_REASON_TEXT_NOT_JSON);
  }
  if (const auto* const error = memberOf(&root, "error")) {
    const auto *const code = memberOf(error, "code"), *const message = memberOf(error, "message");
    if (code && message) {
      KT_LOG(logLevel::Error, "[translation] text error code:[%s] message:[%s]", code->to_str().c_str(),
             message->to_str().c_str());
    }
    throw TranslationFailure(KT_REASON_TEXT_REFUSED);
  }
  if (!root.is<picojson::array>()) throw TranslationFailure(KT_REASON_TEXT_UNKNOWN_REPLY);
  const auto* const text = memberOf(firstOf(memberOf(firstOf(&root), "translations")), "text");
  if (!text) throw TranslationFailure(KT_REASON_TEXT_INCOMPLETE);
  return text->to_str();
}

std::string translateText(const std::string& text, TextStep& step, const MSTranslatorInfo& info,
                          const http::Proxy& proxy, http::Client& web) {
  KT_LOG(logLevel::Debug, "[translation] from:[%s]", text.c_str());
  KT_LOG(logLevel::Debug, "[translation] lang from:[%s] to:[%s]", step.from.c_str(), step.to.c_str());
  require(info.textToken, "token", KT_REASON_TEXT_NO_TOKEN);
  require(info.textUrl, "any", KT_REASON_TEXT_NO_URL);

  http::Request request{
      .url = makeRequestUrl(info.textUrl, step), .body = makeRequestBody(text), .proxy = proxy, .limits = kWebLimits};
  request.headers.push_back("Authorization: Bearer " + info.textToken);
  request.headers.push_back("Content-Type: application/json");
  KT_LOG(logLevel::Debug, "[translation] url:[%s]", request.url.c_str());
  auto reply = requestSync(request, web);
  if (reply.status == kBadRequest && !step.from.empty()) {
    request.url = makeRequestUrl(info.textUrl, {"", step.to});
    reply = requestSync(request, web);
    if (reply.status != kBadRequest) step.from.clear();
  }
  const auto& response = reply.body;
  try {
    auto translated = analyzeResponseBody(response);
    KT_LOG(logLevel::Debug, "[translation] translated:[%s]", translated.c_str());
    return translated;
  } catch (TranslationFailure& failure) {
    failure.mayPass = reply.status == kTooManyRequests || reply.status >= kServerError;
    KT_LOG(logLevel::Error, "[translation] HTTP Response doesn't have translated text. KtErrorReason:[%d]",
           failure.reason);
    KT_LOG(logLevel::Error, "[translation] url:[%s]", request.url.c_str());
    KT_LOG(logLevel::Error, "[translation] response:(size:%zu)[%s]", response.size(), response.c_str());
    KT_LOG(logLevel::Error, "[translation] from:[%s]", text.c_str());
    KT_LOG(logLevel::Error, "[translation] lang from:[%s] to:[%s]", step.from.c_str(), step.to.c_str());
    throw;
  }
}

}  // namespace ovra5::translation
