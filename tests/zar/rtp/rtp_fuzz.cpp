// Packets, each behind its length. Odd payload types are taken for FEC, and all for RTX too.

#include <cstdlib>

#include "base/bytes/bigendian.h"
#include "zar/rtp/fec.h"
#include "zar/rtp/rtx.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  ZarFecDecoder decoder;
  for (ZarByteReader reader({data, size}); !reader.rest().empty();) {
    const auto packet = ZarRtpPacketRead(reader.take(reader.u8()));
    if (!packet) continue;
    const auto again = ZarRtpPacketRead(ZarRtpPacketWrite(*packet));
    if (!again || again->header != packet->header || *again->payload != *packet->payload) std::abort();
    if (const auto original = ZarRtxUnwrap(packet->payload))
      if (*ZarRtxWrap({{.sequence = original->first}, original->second}) != *packet->payload) std::abort();
    packet->header.payloadType % 2 ? decoder.addFec(*packet) : decoder.addMedia(*packet);
  }
  return 0;
}
