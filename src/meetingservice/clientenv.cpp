#include "src/meetingservice/clientenv.h"

#include <picojson.h>

#include <memory>
#include <thread>

#include "base/json/parse.h"
#include "base/log/log.h"
#include "src/meetingservice/masking.h"
#include "src/meetingservice/requests.h"

namespace ovra5 {
namespace {

// One for the process, so that a meeting's requests share their connections. Never destroyed: the last notice of a
// session may still be under way when the process ends.
http::Client& client() {
  static http::Client& instance = *new http::Client;
  return instance;
}

/// The body of a request. Keys are sent as they are; one without a value stands alone.
std::string buildQuery(const KtAPIsObject::Parameters& parameters) {
  std::string result;
  for (const auto& [name, content] : parameters) {
    result += (result.empty() ? "" : "&") + name;
    if (!content.empty()) result += "=" + http::escape(content);
  }
  return result;
}

}  // namespace

KtClientEnv::KtClientEnv(std::string url, boost::shared_ptr<const http::ProxySetting> proxy, const http::Limits& limits)
    : url_(std::move(url)), proxy_(std::move(proxy)), limits_(limits) {}

DovanWebAccessResult_tag KtClientEnv::send(KtAPIsObject& request) const {
  using Result = DovanWebAccessResult_tag;
  KT_LOG(logLevel::Info, "[XXXX] url=%s", url_.c_str());
  KT_LOG(logLevel::Info, "[XXXX] queryString=%s", maskedQuery(request.params).c_str());
  const auto reply = client().perform({.url = url_,
                                       .body = buildQuery(request.params),
                                       .proxy = proxy_ ? proxy_->get() : http::Proxy(),
                                       .limits = limits_});
  if (!reply) {
    KT_LOG(logLevel::Error, "request failed...%s", reply.error.c_str());
    return {Result::TransferFailed, std::to_string(reply.result), reply.error};
  }
  const auto masked = maskedReply(reply.body);
  KT_LOG(logLevel::Info, "[YYYY] JSON:");
  KT_LOG(logLevel::Info, "%s", masked.c_str());

  picojson::value value;
  std::string error;
  if (!json::parse(reply.body, value, error)) {
    // The parser quotes the text behind the fault, which may begin in the middle of a secret.
    if (const auto quote = error.find("near: "); quote != error.npos && masked != reply.body) error.resize(quote + 6);
    KT_LOG(logLevel::Error, "PicoJson Parse Error: %s", error.c_str());
    return {Result::NotJson, error, {}};
  }
  request.fill(value);
  return {};
}

bool KtClientEnv::sendAsync(const boost::shared_ptr<KtAPIsObject>& request, Completion completion) const {
  try {
    std::thread([env = *this, request, completion = std::move(completion),
                 underWay = std::make_unique<http::UnderWay>()]() mutable {
      try {
        const auto result = env.send(*request);
        underWay.reset();  // the end of the process waits for transfers, not for what the application does with them
        if (completion) completion(result);
      } catch (const std::exception& e) {
        KT_LOG(logLevel::Error, "The completion of a request failed : %s", e.what());
      }
    }).detach();
    return true;
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "No thread for a request : %s", e.what());
    return false;
  }
}

}  // namespace ovra5
