#include "src/meetingservice/masking.h"

#include <algorithm>
#include <array>

#include "base/http/client.h"

namespace ovra5 {
namespace {

constexpr std::array<std::string_view, 8> kSecretNames = {
    "token",      "volatileToken", "password", "pw", "darodRoomKey", "AmiClientPassword", "MSSpeechServicesToken",
    "MSTextToken"};
constexpr std::size_t kMaxLength = 16'000;

bool isSecret(std::string_view name) {
  return std::find(kSecretNames.begin(), kSecretNames.end(), name) != kSecretNames.end();
}

/// From behind the opening quotation mark to the closing one, or to the end of a text that breaks off.
std::size_t endOfString(std::string_view text, std::size_t at) {
  while (at < text.size() && text[at] != '"') at += text[at] == '\\' ? 2 : 1;
  return std::min(at, text.size());
}

}  // namespace

std::string maskedQuery(const std::map<std::string, std::string>& parameters) {
  std::string result;
  for (const auto& [name, content] : parameters) {
    result += (result.empty() ? "" : "&") + name;
    if (!content.empty()) result += "=" + (isSecret(name) ? "***" : http::escape(content));
  }
  return result;
}

std::string maskedReply(std::string_view reply) {
  std::string result;
  bool isSecretNext = false;
  for (std::size_t at = 0; at < reply.size(); ++at) {
    if (result.size() > kMaxLength) return result + " … (" + std::to_string(reply.size()) + " bytes)";
    const char c = reply[at];
    result += c;
    if (c == '"') {
      const auto end = endOfString(reply, at + 1);
      const auto text = reply.substr(at + 1, end - at - 1);
      result += isSecretNext ? "***" : text;
      if (end < reply.size()) result += '"';
      isSecretNext = !isSecretNext && isSecret(text);
      at = end;
    } else if (c != ':' && c != ' ' && c != '\t' && c != '\r' && c != '\n') {
      isSecretNext = false;
    }
  }
  return result;
}

}  // namespace ovra5
