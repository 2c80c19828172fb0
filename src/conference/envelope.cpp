#include "src/conference/envelope.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include <picojson.h>

#include "base/log/log.h"

namespace ovra5 {
namespace {

constexpr std::string_view kSecretMembers[] = {"token", "conferencePinCode", "teleConferencePasscode"};

/// A name written with escapes could be any of them.
bool isSecret(std::string_view member) {
  return member.find('\\') != member.npos ||
         std::find(std::begin(kSecretMembers), std::end(kSecretMembers), member) != std::end(kSecretMembers);
}

/// Behind the string that begins at `at`.
std::size_t endOfString(std::string_view json, std::size_t at) {
  for (++at; at < json.size() && json[at] != '"'; ++at) {
    if (json[at] == '\\') ++at;
  }
  return std::min(at + 1, json.size());
}

}  // namespace

std::string maskSecrets(std::string_view json) {
  constexpr std::string_view kSpace = " \t\r\n";
  std::string masked;
  std::size_t copied = 0;
  for (std::size_t at = json.find('"'); at < json.size(); at = json.find('"', at)) {
    const auto name = at + 1;
    at = endOfString(json, at);
    const auto colon = json.find_first_not_of(kSpace, at);
    if (colon >= json.size() || json[colon] != ':' || !isSecret(json.substr(name, at - name - 1))) continue;
    const auto secret = json.find_first_not_of(kSpace, colon + 1);
    if (secret >= json.size() || json[secret] == '{' || json[secret] == '[') continue;
    at = json[secret] == '"' ? endOfString(json, secret) : std::min(json.find_first_of(",}", secret), json.size());
    masked.append(json, copied, secret - copied).append("\"****\"");
    copied = at;
  }
  return masked.append(json, copied);
}

std::uint32_t SequenceController::registerRequest(const boost::shared_ptr<IAsyncRequest>& request) {
  const std::lock_guard lock(mutex_);
  waiting_[next_] = request;
  return next_++;
}

boost::shared_ptr<IAsyncRequest> SequenceController::popRequest(const picojson::value& data) {
  // The service may answer under the misspelt name alone.
  const double number = data.get(data.contains("sequence") ? "sequence" : "squence").get<double>();
  const std::lock_guard lock(mutex_);
  const auto found = waiting_.extract(number);
  if (!found) {
    KT_LOG(logLevel::Info, "Response Callback is not found...");
    return nullptr;
  }
  return found.mapped();
}

SequenceController::Waiting SequenceController::forgetRequests() {
  const std::lock_guard lock(mutex_);
  return std::exchange(waiting_, {});
}

}  // namespace ovra5
