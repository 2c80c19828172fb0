#include <cstdint>
#include <cstdlib>

#include "zar/conferenceserver/webproxy/response.h"

// The same head comes out however the bytes are cut, and only the status 200 opens a tunnel.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using Result = ZarCsWebProxyResponseReader::Result;
  const auto input = ZarAsText({data, size});
  const auto headOf = [&](std::size_t step) {
    ZarCsWebProxyResponseReader reader;
    Result result = Result::NeedsMore;
    for (std::size_t at = 0; at < size && result == Result::NeedsMore; at += step) {
      auto piece = input.substr(at, step);
      result = reader.feed(piece);
    }
    return result == Result::Complete ? reader.head() : "";
  };
  const auto head = headOf(size + 1);
  if (head != headOf(1)) std::abort();
  ZarCsWebProxyResponseMask(input);
  for (const bool hasLogin : {false, true}) {
    const auto verdict = ZarCsWebProxyParseConnectResponse(head, hasLogin, !hasLogin);
    const bool isOpen = !verdict.failure && verdict.scheme == ZarCsWebProxyScheme::None;
    if (isOpen && head.find("200") > head.find("\r\n")) std::abort();
    if (hasLogin == (verdict.scheme == ZarCsWebProxyScheme::Negotiate) && verdict.scheme != ZarCsWebProxyScheme::None)
      std::abort();
  }
  return 0;
}
