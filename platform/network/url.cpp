#include "platform/network/url.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <algorithm>
#include <charconv>

namespace {

std::string lowered(std::string_view text) {
  std::string result(text);
  for (char& letter : result) {
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  }
  return result;
}

}  // namespace

std::optional<ZarUrl> ZarUrlParse(std::string_view text) {
  ZarUrl url;
  constexpr std::string_view kAfterScheme = "://";
  if (const auto end = text.find_first_of(":/?#"); end != text.npos && text.substr(end).starts_with(kAfterScheme)) {
    url.scheme = lowered(text.substr(0, end));
    text.remove_prefix(end + kAfterScheme.size());
  }
  auto server = text.substr(0, text.find_first_of("/?#"));
  url.path = text.substr(server.size());
  if (const auto at = server.rfind('@'); at != server.npos) server.remove_prefix(at + 1);

  const bool isInBrackets = server.starts_with('[');
  const auto hostEnd = server.find(isInBrackets ? ']' : ':');
  if (isInBrackets && hostEnd == server.npos) return std::nullopt;
  url.host = lowered(isInBrackets ? server.substr(1, hostEnd - 1) : server.substr(0, hostEnd));
  server.remove_prefix(std::min(server.size(), isInBrackets ? hostEnd + 1 : hostEnd));
  if (server.empty() || server == ":") return url;

  const char* const end = server.data() + server.size();
  const auto read = std::from_chars(server.data() + 1, end, url.port);
  if (!server.starts_with(':') || read.ec != std::errc() || read.ptr != end) return std::nullopt;
  return url;
}

std::string ZarUrlFormat(const ZarUrl& url) {
  std::string text = url.scheme.empty() ? "" : url.scheme + "://";
  text += url.host.find(':') == url.host.npos ? url.host : '[' + url.host + ']';
  if (url.port != 0) text += ':' + std::to_string(url.port);
  return text + url.path;
}

std::string ZarUrlHost(const std::string& host) {
  in6_addr numeric;
  return inet_pton(AF_INET6, host.c_str(), &numeric) == 1 ? '[' + host + ']' : host;
}

std::string ZarUrlEscape(std::string_view text, bool (*staysAsItIs)(char)) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string escaped;
  for (const char letter : text) {
    const auto byte = static_cast<unsigned char>(letter);
    escaped += staysAsItIs(letter) ? std::string{letter} : std::string{'%', kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return escaped;
}

std::string ZarUrlUnescape(std::string_view text, char plus) {
  std::string plain;
  plain.reserve(text.size());  // reallocating would leave copies of a secret behind
  while (!text.empty()) {
    const auto digits = text.substr(1, 2);
    const char* const end = digits.data() + digits.size();
    unsigned char byte = 0;
    const bool isEscape =
        text[0] == '%' && digits.size() == 2 && std::from_chars(digits.data(), end, byte, 16).ptr == end;
    plain += isEscape ? static_cast<char>(byte) : text[0] == '+' ? plus : text[0];
    text.remove_prefix(isEscape ? 3 : 1);
  }
  return plain;
}

bool ZarHostIsLoopback(const std::string& host) {
  in_addr v4{};
  in6_addr v6{};
  if (inet_pton(AF_INET, host.c_str(), &v4) == 1) return ntohl(v4.s_addr) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET;
  if (inet_pton(AF_INET6, host.c_str(), &v6) == 1) return IN6_IS_ADDR_LOOPBACK(&v6);
  return lowered(host) == "localhost";
}

std::string ZarHostResolve(const std::string& host) {
  addrinfo* found = nullptr;
  const int result = getaddrinfo(host.c_str(), nullptr, nullptr, &found);
  if (result != 0) return gai_strerror(result);
  freeaddrinfo(found);
  return {};
}
