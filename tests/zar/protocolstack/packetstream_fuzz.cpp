#include <cstdint>
#include <cstdlib>

#include "zar/protocolstack/packetstream.h"
#include "zar/protocolstack/packettext.h"
#include "zar/protocolstack/xmlprotocol.h"
#include "zar/scip/scip.xsd.h"

// What comes over a connection, in two reads, and what the log shows of it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const DorUdavoZedirezu<ZarScipPacket> protocol;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  for (const bool framed : {true, false}) {
    std::size_t uris = 0;
    DorUdavoZedirezuStream stream(protocol, framed, [&](ZarPacket& packet) { uris += packet.sourceUri().size(); });
    stream.feed(input.substr(0, size / 2));
    stream.feed(input.substr(size / 2));
    if (uris > size) std::abort();
  }
  static_cast<void>(ZarPacketTextForLog(input));
  return 0;
}
