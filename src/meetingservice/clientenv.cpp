#include "src/meetingservice/clientenv.h"

#include <picojson.h>

#include <memory>

#include "base/json/parse.h"
#include "base/log/log.h"
#include "platform/thread/thread.h"
#include "src/meetingservice/masking.h"
#include "src/meetingservice/requests.h"

namespace ovra5 {
namespace {

using Result = DovanWebAccessResult_tag;

// One for the process, so that a meeting's requests share their connections. Never destroyed: the last notice of a
// session may still be under way when the process ends.
http::Client& client() {
  static http::Client& instance = *new http::Client;
  return instance;
}

using WriteValue = std::string (*)(const std::string& name, const std::string& content);

/// As the service gets it: up to the first NUL byte.
std::string escapedValue(const std::string&, const std::string& content) { return http::escape(content.c_str()); }

/// As the log gets it.
std::string maskedValue(const std::string& name, const std::string& content) {
  return isSecretName(name) ? kMask : escapedValue(name, content);
}

/// Keys are written as they are; one without a value stands alone.
std::string buildQueryString(const KtAPIsObject::Parameters& parameters, WriteValue writeValue) {
  std::string result;
  for (const auto& [name, content] : parameters) {
    if (!result.empty()) result += '&';
    result += name;
    if (!content.empty()) result += '=' + writeValue(name, content);
  }
  return result;
}

void logBlock(std::size_t blockSize, std::size_t totalSize) {
  KT_LOG(logLevel::Debug, "realsize : %zu", blockSize);
  KT_LOG(logLevel::Debug, "size : 1");  // libcurl counts in single bytes
  KT_LOG(logLevel::Debug, "nmemb : %zu", blockSize);
  KT_LOG(logLevel::Debug, "mem->size : %zu", totalSize);
}

void logBody(const std::string& body) {
  KT_LOG(logLevel::Info, "[YYYY] JSON:");
  KT_LOG(logLevel::Info, "%s", maskedReply(body).c_str());
}

Result transferFailed(const http::Reply& reply) {
  return {Result::TransferFailed, std::to_string(reply.result), reply.error};
}

/// Fills the request, unless the body is not JSON.
Result readBody(const std::string& body, KtAPIsObject& request) {
  picojson::value value;
  std::string error;
  if (!json::parse(body, value, error)) return {Result::NotJson, maskedParseError(error, body), {}};
  request.fill(value);
  return {};
}

void complete(const KtClientEnv::Completion& completion, const Result& result) {
  try {
    if (completion) completion(result);
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "The completion of a request failed : %s", e.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "The completion of a request failed");
  }
}

}  // namespace

KtClientEnv::KtClientEnv(std::string url, boost::shared_ptr<const http::ProxySetting> proxy, const http::Limits& limits)
    : url_(std::move(url)), proxy_(std::move(proxy)), limits_(limits) {}

Result KtClientEnv::send(KtAPIsObject& request) const { return send(request, client()); }

Result KtClientEnv::send(KtAPIsObject& request, http::Client& web) const {
  KT_LOG(logLevel::Info, "[XXXX] url=%s", url_.c_str());
  KT_LOG(logLevel::Info, "[XXXX] queryString=%s", buildQueryString(request.params, maskedValue).c_str());
  const auto reply = post(request, web);
  if (!reply) {
    KT_LOG(logLevel::Error, "request failed...%s", reply.error.c_str());
    return transferFailed(reply);
  }
  logBody(reply.body);
  auto result = readBody(reply.body, request);
  if (result.status == Result::NotJson) KT_LOG(logLevel::Error, "%s", result.detail.c_str());
  return result;
}

bool KtClientEnv::sendAsync(const boost::shared_ptr<KtAPIsObject>& request, Completion completion) const {
  try {
    KT_LOG(logLevel::Info, "[XXXX][A] url=%s?%s", url_.c_str(), buildQueryString(request->params, maskedValue).c_str());

    auto transfer = [env = *this, request, completion, underWay = std::make_shared<http::PendingRequest>()]() mutable {
      const auto result = env.load(*request);
      underWay.reset();  // the end of the process waits for transfers, not for what the application does with them
      complete(completion, result);
    };
    ZarThread::startAlone("kt-request", std::move(transfer));
    return true;
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "No thread for a request : %s", e.what());
    return false;
  }
}

Result KtClientEnv::load(KtAPIsObject& request) const try {
  KT_LOG(logLevel::Info, "[XXXX] url=%s", url_.c_str());
  const auto reply = post(request, client());
  if (!reply) {
    KT_LOG(logLevel::Error, "request failed...: %s", reply.error.c_str());
    logBody(reply.body);
    KT_LOG(logLevel::Error, "http request Send NG: %s", reply.error.c_str());
    return transferFailed(reply);
  }
  logBody(reply.body);
  auto result = readBody(reply.body, request);
  if (result.status == Result::NotJson) {
    KT_LOG(logLevel::Error, "PicoJson Parse Error: %s", result.detail.c_str());
  } else {
    KT_LOG(logLevel::Info, "PicoJson Parse succeeded!");
  }
  return result;
} catch (const std::exception& e) {  // memory ran out; the caller still waits for its answer
  return {Result::TransferFailed, {}, e.what()};
}

http::Reply KtClientEnv::post(const KtAPIsObject& request, http::Client& web) const {
  auto reply = web.perform({.url = url_,
                            .body = buildQueryString(request.params, escapedValue),
                            .proxy = proxy_ ? proxy_->get() : http::Proxy(),
                            .limits = limits_,
                            .onReceived = logBlock,
                            .isRepeatable = request.isRepeatable});
  if (reply.isTooLarge()) KT_LOG(logLevel::Fatal, "not enough memory (realloc returned NULL)");
  return reply;
}

}  // namespace ovra5
