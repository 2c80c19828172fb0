#include "src/conference/envelope.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include <boost/system/system_error.hpp>

#include "base/log/log.h"
#include "src/conference/secrettext.h"
#include "src/network/websocket.h"

namespace ovra5 {
namespace {

constexpr int kTextOpcode = 1;

constexpr std::string_view kSecretMembers[] = {"token", "conferencePinCode", "teleConferencePasscode"};

/// Unicode escapes aren't decoded here, so a name that contains one counts as secret.
bool isSecret(std::string_view member) {
  return member.find("\\u") != member.npos ||
         std::find(std::begin(kSecretMembers), std::end(kSecretMembers), member) != std::end(kSecretMembers);
}

/// The position after the string that begins at `at`.
std::size_t endOfString(std::string_view json, std::size_t at) {
  for (++at; at < json.size() && json[at] != '"'; ++at) {
    if (json[at] == '\\') ++at;
  }
  return std::min(at + 1, json.size());
}

/// The position of the comma or brace that ends the member whose value begins at `at`.
std::size_t endOfMember(std::string_view json, std::size_t at) {
  int depth = 0;
  while (at < json.size()) {
    const char c = json[at];
    if (depth == 0 && (c == ',' || c == '}')) break;
    if (c == '{' || c == '[') ++depth;
    if (c == '}' || c == ']') --depth;
    at = c == '"' ? endOfString(json, at) : at + 1;
  }
  return at;
}

std::string shorten(std::string text) {
  constexpr std::size_t kMost = 8 << 10;
  if (text.size() <= kMost) return text;
  std::size_t end = kMost;
  while (end > 0 && (text[end] & 0xC0) == 0x80) --end;  // not within a UTF-8 character
  return text.substr(0, end) + "... (" + std::to_string(text.size()) + " bytes)";
}

}  // namespace

boost::system::error_code send(core::network::utilities::IWebsocketConnection& connection, Envelope envelope,
                               InLog inLog) {
  picojson::object members{{"event", picojson::value(envelope.event)},
                           {"from", picojson::value(envelope.from)},
                           {"conference", picojson::value(envelope.conference)}};
  if (envelope.dest) members["dest"] = picojson::value(*envelope.dest);
  if (!envelope.data.is<picojson::null>()) members["data"] = std::move(envelope.data);

  const SecretText message(picojson::value(std::move(members)).serialize());
  if (inLog == InLog::Shown) KT_LOG(logLevel::Info, "Message Data : %s", jsonForLog(message.text).c_str());
  try {
    connection.send(message.text.data(), message.text.size(), kTextOpcode);
    return {};
  } catch (const boost::system::system_error& e) {
    return e.code();
  }
}

std::string jsonForLog(std::string_view json) {
  constexpr std::string_view kSpace = " \t\r\n";
  std::string masked;
  masked.reserve(json.size());
  std::size_t copied = 0;
  for (std::size_t at = json.find('"'); at < json.size(); at = json.find('"', at)) {
    const auto name = at + 1;
    at = endOfString(json, at);
    const auto colon = json.find_first_not_of(kSpace, at);
    if (colon >= json.size() || json[colon] != ':' || !isSecret(json.substr(name, at - name - 1))) continue;
    const auto secret = json.find_first_not_of(kSpace, colon + 1);
    if (secret >= json.size()) break;
    at = endOfMember(json, secret);
    masked.append(json, copied, secret - copied).append("\"****\"");
    copied = at;
  }
  masked.append(json, copied);
  return shorten(std::move(masked));
}

}  // namespace ovra5
