// A TURN server's stream gives the same messages however it is cut.

#include <algorithm>
#include <cstdlib>

#include "zar/ice/turnframes.h"

namespace {

std::vector<ZarBytes> messagesOf(ZarByteView stream, std::size_t step) {
  std::vector<ZarBytes> messages;
  ZarTurnDeframer deframer;
  for (std::size_t at = 0; at < stream.size(); at += step) {
    deframer.feed(stream.subspan(at, std::min(step, stream.size() - at)), [&](ZarByteView message) {
      const auto channelData = ZarTurnChannelDataRead(message);
      if (channelData.has_value() != (message[0] >= 0x40)) std::abort();
      const ZarByteView kept = channelData ? channelData->data : message;
      messages.emplace_back(kept.begin(), kept.end());
    });
  }
  return messages;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  ZarTurnChannelDataRead({data, size});
  if (messagesOf({data, size}, size) != messagesOf({data, size}, 1 + size % 7)) std::abort();
  return 0;
}
