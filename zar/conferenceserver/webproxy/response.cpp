#include "zar/conferenceserver/webproxy/response.h"

#include <algorithm>

#include "base/bytes/anycase.h"
#include "base/bytes/base64.h"
#include "zar/conferenceserver/webproxy/log.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"

using Scheme = ZarCsWebProxyScheme;

namespace {

constexpr std::size_t kLongestResponse = 65536;
constexpr std::string_view kLineEnd = "\r\n", kBlanks = " \t", kDemand = "Proxy-Authenticate";

// '#' is a digit. "HTTP" alone isn't enough: the previous response's error page may contain it.
constexpr std::string_view kStart = "HTTP/#.# ";

bool fitsStart(std::size_t at, char letter) {
  return kStart[at] == '#' ? letter >= '0' && letter <= '9' : letter == kStart[at];
}

bool startsLike(std::string_view text, std::string_view start) {
  return ZarEqualInAnyCase(text.substr(0, start.size()), start);
}

std::string_view takeLine(std::string_view& text) {
  const auto line = text.substr(0, text.find(kLineEnd));
  text.remove_prefix(std::min(text.size(), line.size() + kLineEnd.size()));
  return line;
}

std::string_view takeWord(std::string_view& text) {
  text.remove_prefix(std::min(text.size(), text.find_first_not_of(kBlanks)));
  const auto word = text.substr(0, text.find_first_of(kBlanks));
  text.remove_prefix(word.size());
  return word;
}

/// One line may list several challenges. Takes the next one, or what follows its scheme's word as a further parameter.
std::string_view takeItem(std::string_view& list) {
  bool isQuoted = false;
  std::size_t end = 0;
  for (; end < list.size() && (isQuoted || list[end] != ','); ++end) isQuoted ^= list[end] == '"';
  const auto item = list.substr(0, end);
  list.remove_prefix(std::min(list.size(), end + 1));
  return item;
}

Scheme schemeOf(std::string_view word) {
  for (const auto scheme : {Scheme::Basic, Scheme::Ntlm, Scheme::Negotiate}) {
    const auto own = ZarCsWebProxySchemeGetWord(scheme);
    if (word.size() == own.size() && startsLike(word, own)) return scheme;
  }
  return Scheme::None;
}

ZarCsWebProxyVerdict refuse(int status, const char* why) {
  ZAR_LOG(ZarCsWebProxyLog, Warning, "WebProxyTransportParseConnectResponse: %s", why);
  return {.failure = status};
}

ZarCsWebProxyVerdict chooseScheme(std::string_view headers, bool hasLogin, bool canNegotiate) {
  bool lacksLogin = false;
  while (!headers.empty()) {
    const auto line = takeLine(headers);
    if (!startsLike(line, kDemand)) continue;
    const auto colon = line.find(':');
    if (colon == line.npos)
      return refuse(kZarCsWebProxyMalformedResponse, "Proxy-Authenticate parameter did not have proper delimeter.");
    auto list = line.substr(colon + 1);
    if (list.find_first_not_of(kBlanks) == list.npos)
      return refuse(kZarCsWebProxyMalformedResponse, "Proxy-Authenticate parameter did not have any data.");

    while (!list.empty()) {
      auto value = takeItem(list);
      const auto word = takeWord(value);
      const Scheme scheme = schemeOf(word);
      const bool needsLogin = scheme == Scheme::Basic || scheme == Scheme::Ntlm;
      if (needsLogin ? hasLogin : scheme == Scheme::Negotiate && canNegotiate) {
        auto challenge = ZarBase64Decode(scheme == Scheme::Basic ? "" : value);
        if (!challenge) return refuse(kZarCsWebProxyMalformedResponse, "Base64Decode failed for challengeInfo.");
        return {.scheme = scheme, .challenge = std::move(*challenge)};
      }
      lacksLogin = lacksLogin || needsLogin;
      if (word.empty() || word.find('=') != word.npos) continue;  // a parameter
      ZAR_LOG(ZarCsWebProxyLog, Info,
              "WebProxyTransportParseConnectResponse: Skipping unsupported authentication scheme: %s",
              std::string(word).c_str());
    }
  }
  if (lacksLogin) return refuse(kZarCsWebProxyAuthInfoRequired, "Could not connect. authorization info required.");
  return refuse(kZarCsWebProxyNoScheme, "Supported Proxy-Authenticate field not found in 407 response.");
}

}  // namespace

std::string_view ZarCsWebProxySchemeGetWord(Scheme scheme) {
  constexpr std::string_view kWords[] = {"", "Basic", "NTLM", "Negotiate"};
  return kWords[static_cast<int>(scheme) - 1];
}

auto ZarCsWebProxyResponseReader::feed(std::string_view& data) -> Result {
  while (!data.empty()) {
    if (++examined_ > kLongestResponse) return Result::TooLong;
    head_ += data.front();
    data.remove_prefix(1);
    if (head_.size() <= kStart.size() && !fitsStart(head_.size() - 1, head_.back())) head_.clear();
    if (head_.ends_with("\r\n\r\n")) return Result::Complete;
  }
  return Result::NeedsMore;
}

ZarCsWebProxyVerdict ZarCsWebProxyParseConnectResponse(std::string_view head, bool hasLogin, bool canNegotiate) {
  ZAR_LOG(ZarCsWebProxyLog, Received, "WebProxyTransportParseConnectResponse: Received message:\n%s",
          ZarCsWebProxyResponseMask(head).c_str());
  const auto statusLine = takeLine(head);
  auto words = statusLine;
  takeWord(words);  // the version
  const auto code = takeWord(words);
  if (code == "200") return {};
  if (code == "407") return chooseScheme(head, hasLogin, canNegotiate);
  return refuse(code == "401" ? kZarCsWebProxyAuthRefused : kZarCsWebProxyUnexpectedStatus,
                ("Unexpected response: " + std::string(statusLine)).c_str());
}

std::string ZarCsWebProxyResponseMask(std::string_view head) {
  std::string masked;
  bool isSecret = false;
  while (!head.empty()) {
    auto line = takeLine(head);
    if (isSecret && line.find_first_of(kBlanks) == 0) continue;  // a folded line
    isSecret = startsLike(line, "Proxy-Auth") || startsLike(line, "WWW-Auth") || startsLike(line, "Auth");
    if (isSecret) {
      const auto name = line.substr(0, line.find_first_of(": \t"));
      line.remove_prefix(std::min(line.size(), name.size() + 1));
      masked.append(name).append(": ").append(ZarCsWebProxySchemeGetWord(schemeOf(takeWord(line)))).append(" ***");
    } else {
      masked += line;
    }
    masked += '\n';
  }
  return masked;
}
