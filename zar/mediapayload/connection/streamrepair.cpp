/*
 * Sorts packets by SSRC, then by the codec behind the payload number. Media, direct or unwrapped,
 * goes through takeMedia, which also feeds the error correction once that is in use, so a
 * retransmitted packet can help to restore others. Any SSRC but the primary one is treated as
 * carrying repair, so the caller passes in only packets of this source.
 */
#include "zar/mediapayload/connection/streamrepair.h"

#include "zar/rtp/rtx.h"

void ZarStreamRepair::takeMedia(ZarRtpPacket packet, bool repaired, std::vector<Packet>& out) {
  // Has to come before the move below, which gives the packet away.
  auto restored = protected_ ? fec_.addMedia(packet) : std::vector<ZarRtpPacket>{};
  out.push_back({std::move(packet), repaired});
  for (auto& neighbour : restored) out.push_back({std::move(neighbour), true});
}

ZarStreamRepair::Outcome ZarStreamRepair::receive(const ZarRtpPacket& packet,
                                                  const ZarMediaConnectionDescription& local,
                                                  std::vector<Packet>& out) {
  if (packet.header.ssrc == stream_.ssrc) {
    takeMedia(packet, false, out);
    return Outcome::Taken;
  }

  const auto codec = ZarMediaConnectionDescriptionFindCodec(local, packet.header.payloadType);
  if (codec && ZarCodecIsNamed(*codec, "ulpfec")) {
    // The first one protects packets that weren't kept.
    if (!std::exchange(protected_, true)) return Outcome::Taken;
    for (auto& restored : fec_.addFec(packet)) {
      restored.header.ssrc = stream_.ssrc;
      out.push_back({std::move(restored), true});
    }
    return Outcome::Taken;
  }

  const bool isRtx = codec && ZarCodecIsNamed(*codec, "rtx") && !codec->bound.empty();
  const auto carriedType = isRtx ? ZarMediaConnectionDescriptionFindNumber(local, *codec->bound.front()) : std::nullopt;
  if (!carriedType) return Outcome::UnknownType;
  auto unwrapped = ZarRtxUnwrap(packet.payload);
  if (!unwrapped) return Outcome::Unreadable;

  // The copied header keeps the timestamp. A retransmission numbered 900 that carries packet 57
  // goes out as 57.
  ZarRtpPacket original{packet.header, std::move(unwrapped->second)};
  original.header.payloadType = *carriedType;
  original.header.sequence = unwrapped->first;
  original.header.ssrc = stream_.ssrc;
  takeMedia(std::move(original), true, out);
  return Outcome::Taken;
}

std::vector<std::uint16_t> ZarRtcpNackGetSequences(const ZarRtcpRtpfbNack& nack) {
  std::vector<std::uint16_t> sequences{nack.pid};
  // Bit 0 is the packet after pid: pid 100 with blp 5 gives 100, 101 and 103. The sum is cut to 16
  // bits, so 65535 is followed by 0.
  for (unsigned bit = 0; bit < 16; ++bit)
    if (nack.blp >> bit & 1) sequences.push_back(nack.pid + 1 + bit);
  return sequences;
}
