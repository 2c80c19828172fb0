#include <cstdint>
#include <cstdlib>

#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "zar/conferenceserver/reravedaza/tcptransport.h"
#include "zar/conferenceserver/reravedaza/udptransport.h"

namespace {

struct Listener : ZarReceiver {
  void connected(int status) override { hasEnded = status != 0; }
  void received(std::string_view data) override {
    if (hasEnded || data.empty()) std::abort();
    text += data;
  }
  void closed(int) override {
    if (std::exchange(hasEnded, true)) std::abort();
  }
  std::string text;
  bool hasEnded = false;
};

}  // namespace

// Whatever a relay says, both transports pass up the same however it is cut, and nothing after their end.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  for (const auto construct : {ZarCsReravEdazaTcpTransportConstruct, ZarCsReravEdazaUdpTransportConstruct}) {
    const auto heard = [&](std::size_t step) {
      const auto below = std::make_shared<test::FakeTransport>();
      const auto relay = construct(below, {.host = "relay", .port = 443}, {}, std::make_shared<test::ManualClock>());
      const auto listener = std::make_shared<Listener>();
      const auto connection = relay->createSocket({relay, "", 0, nullptr})->connect({relay, "10.0.0.2", 5, nullptr});
      connection->start(listener);
      const auto leg = below->made().at(0);
      leg->succeed();
      for (std::size_t at = 0; at < size; at += step) leg->bytes(input.substr(at, step));
      return listener->text;
    };
    if (heard(size + 1) != heard(1)) std::abort();
  }
  return 0;
}
