// Turns what arrives on a source's two SSRCs into packets of its primary stream: retransmissions are unwrapped, and
// what error correction can restore is restored.
#pragma once

#include <optional>
#include <vector>

#include "zar/records/media/connectiondescription.h"
#include "zar/records/media/source.h"
#include "zar/rtp/fec.h"
#include "zar/rtp/rtcp/packet.h"

/// For one source. The caller keeps threads apart.
class ZarStreamRepair {
 public:
  struct Packet {
    ZarRtpPacket packet{};
    bool repaired = false;  ///< it didn't come this way, so nobody has seen it arrive
  };

  enum class Outcome { Taken, UnknownType, Unreadable };

  explicit ZarStreamRepair(ZarSourceStream stream) : stream_(stream) {}

  /// `local` gives the meaning of the payload numbers. Appends to `out`.
  Outcome receive(const ZarRtpPacket& packet, const ZarMediaConnectionDescription& local, std::vector<Packet>& out);

  std::uint64_t restoredCount() const { return fec_.restoredCount(); }

 private:
  void takeMedia(ZarRtpPacket packet, bool repaired, std::vector<Packet>& out);

  const ZarSourceStream stream_;
  ZarFecDecoder fec_;
  bool protected_ = false;  // keeping packets for error correction begins with its first packet
};

/// The 1 to 17 packets that it asks for.
std::vector<std::uint16_t> ZarRtcpNackGetSequences(const ZarRtcpRtpfbNack& nack);
