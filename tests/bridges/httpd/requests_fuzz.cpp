// Any bytes give a response or wait for more, and the sink is asked exactly when the response says OK.
#include <cstdlib>
#include <cstring>

#include "bridges/httpd/requests.h"

using namespace libktlitehttpd;

namespace {
struct Sink : IKtHttpdEventSink {
  std::uint32_t onAliveResponse() override { return ++calls; }
  bool onRequestJoinConfernce(const JoinConferenceInfo& info) override {
    ++calls;
    for (const char* field : {info.token, info.portalURI, info.entryMethod, info.defaultDisplayName, info.password})
      bytes += std::strlen(field);
    return true;
  }
  std::uint32_t calls = 0;
  std::size_t bytes = 0;
};
}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  Sink sink;
  const auto response = respond({reinterpret_cast<const char*>(data), size}, &sink);
  const bool isOk = response && response->starts_with("HTTP/1.1 200 ");
  if (sink.calls != (isOk ? 1 : 0) || sink.bytes > size || (!response && size >= kLargestRequest)) std::abort();
  return 0;
}
