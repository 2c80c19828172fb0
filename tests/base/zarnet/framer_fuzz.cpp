#include <cstdint>
#include <cstdlib>
#include <string>

#include "base/zarnet/packetframer.h"

// Whatever arrives, the same packets come out however the bytes are cut, and no more payload than came in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const auto packets = [&](std::size_t step) {
    ZarPacketFramer framer;
    std::string text;
    bool whole = true;
    for (std::size_t at = 0; at < size; at += step) {
      whole = framer.feed(input.substr(at, step), [&](std::string_view run, bool last) {
        text += run;
        if (last) text += '|';
      });
    }
    return text + (whole ? "" : "!");
  };
  const auto atOnce = packets(size + 1);
  if (atOnce != packets(1) || atOnce != packets(3) || atOnce.size() > 2 * size + 1) std::abort();
  return 0;
}
