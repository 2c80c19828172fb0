#include "src/meetingservice/masking.h"

#include <algorithm>

namespace ovra5 {
namespace {

constexpr std::string_view kSecretNames[] = {
    "token",      "volatileToken", "password", "pw", "darodRoomKey", "AmiClientPassword", "MSSpeechServicesToken",
    "MSTextToken"};
constexpr std::size_t kMaxLoggedLength = 16'000;

/// From behind the opening quotation mark to the closing one, or to the end of a text that breaks off.
std::size_t endOfString(std::string_view text, std::size_t at) {
  while (at < text.size() && text[at] != '"') at += text[at] == '\\' ? 2 : 1;
  return std::min(at, text.size());
}

}  // namespace

bool isSecretName(std::string_view name) { return std::ranges::find(kSecretNames, name) != std::end(kSecretNames); }

std::string maskedReply(std::string_view reply) {
  constexpr std::string_view kBeforeValue = ": \t\r\n", kNumberBegins = "-0123456789", kNumberEnds = ",}]";
  const auto shown = reply.substr(0, kMaxLoggedLength);
  std::string result;
  bool isSecretNext = false;
  for (std::size_t at = 0; at < shown.size(); ++at) {
    const char c = shown[at];
    if (isSecretNext && kNumberBegins.find(c) != kNumberBegins.npos) {
      result += '"' + std::string(kMask) + '"';
      at = std::min(shown.find_first_of(kNumberEnds, at), shown.size()) - 1;
      isSecretNext = false;
      continue;
    }
    result += c;
    if (c == '"') {
      const auto end = endOfString(shown, at + 1);
      const auto text = shown.substr(at + 1, end - at - 1);
      result += isSecretNext ? kMask : text;
      if (end < shown.size()) result += '"';
      isSecretNext = !isSecretNext && isSecretName(text);
      at = end;
    } else if (kBeforeValue.find(c) == kBeforeValue.npos) {
      isSecretNext = false;
    }
  }
  if (shown.size() < reply.size()) result += " … (" + std::to_string(reply.size()) + " bytes)";
  return result;
}

std::string maskedParseError(std::string error, std::string_view reply) {
  constexpr std::string_view kBeforeQuotation = "near: ";
  const auto isInReply = [reply](std::string_view name) {
    return reply.find('"' + std::string(name) + '"') != reply.npos;
  };
  const auto quotation = error.find(kBeforeQuotation);
  if (quotation != error.npos && std::ranges::any_of(kSecretNames, isInReply)) {
    error.resize(quotation + kBeforeQuotation.size());
  }
  return error;
}

}  // namespace ovra5
