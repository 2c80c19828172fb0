#include <algorithm>

#include "zar/codecs/plugins.h"
#include "zar/mediapayload/connection/mediaconnection_impl.h"

namespace {

void setExtension(ZarRtpHeader& header, const ZarRtpExtensionElements& elements, const ZarRtpExtensionIds& ids) {
  if (!header.extension) header.extension.emplace();
  header.extension->profile = kZarRtpOneByteProfile;
  if (!ZarRtpExtensionHeaderWrite(elements, ids, header.extension->bytes) || header.extension->bytes.empty())
    header.extension.reset();
}

void readExtension(ZarReceivedPacket& received, const ZarRtpExtensionIds& ids) {
  const ZarRtpHeader& header = received.packet.header;
  if (!header.extension)
    ZAR_LOG(ZarMediaPacketLog, Info, "RTP packet seq=%d ts=%u from source %u: no extension header.", header.sequence,
            header.timestamp, header.ssrc);
  else if (header.extension->profile != kZarRtpOneByteProfile)
    ZAR_LOG(ZarMediaPacketLog, Info, "RTP packet seq=%d ts=%u from source %u: extension header has unknown type %x.",
            header.sequence, header.timestamp, header.ssrc, header.extension->profile);
  else if (!ZarRtpExtensionHeaderParse(header.extension->bytes, ids, received.elements))
    ZAR_LOG(ZarMediaPacketLog, Info, "RTP packet seq=%d ts=%u from source %u: unable to parse extension header.",
            header.sequence, header.timestamp, header.ssrc);
}

}  // namespace

std::uint32_t ZarMediaConnection::End::clockRateOf(std::uint8_t payloadType) const {
  const auto found = std::ranges::find(description->streams, payloadType, &ZarStreamEntry::payloadType);
  return found == description->streams.end() ? 0 : ZarCodecGetClockRate(*found->codec);
}

bool ZarMediaConnection::noteSending(bool sent, bool isRtcp) {
  auto& failing = isRtcp ? rtcpFailing : rtpFailing;
  if (failing.load(std::memory_order_relaxed) == !sent) return sent;
  if (!failing.exchange(!sent) && !sent && connected && events.error) events.error({"Send failed", isRtcp, true});
  return sent;
}

void ZarMediaConnection::receiveRtp(ZarByteView datagram, ovra5::Clock::Time arrival,
                                    std::optional<ovra5::Clock::Time> seen) {
  auto packet = ZarRtpPacketRead(datagram);
  if (!packet) return;
  if (events.activity) events.activity();

  const End end = localEnd();
  ZarReceivedPacket received{.packet = std::move(*packet),
                             .arrival = arrival,
                             .bits = static_cast<std::uint32_t>(8 * (datagram.size() + kZarPacketOverhead))};
  const ZarRtpHeader& header = received.packet.header;
  readExtension(received, end.extensionIds);
  ZarRtcpSessionRtpReceived(*rtcp, header, arrival, end.clockRateOf(header.payloadType));

  ZarRateTrackerAdd(receiveRate, received.bits, arrival);
  const std::uint32_t sessionRate = ZarRateTrackerAddAndGetRate(*sessionReceiveRate, received.bits, arrival);
  if (const auto& elements = received.elements; elements.timing)
    ZarAbaRtpPacketReceived(
        *aba, {*elements.timing, elements.sessionSequence, static_cast<unsigned>(mediaType), arrival, seen},
        sessionRate);
  events.rtp(shared_from_this(), received);
}

void ZarMediaConnection::receiveRtcp(ZarByteView datagram, ovra5::Clock::Time arrival) {
  if (events.activity) events.activity();
  ZarRtcpSessionRtcpReceived(*rtcp, datagram, arrival);
}

void ZarMediaConnectionAddDummyExtensionHeaders(const ZarMediaConnection& connection, ZarOutgoingPacket& outgoing) {
  setExtension(outgoing.packet.header, {.timing = ZarRtpTiming{}, .sessionSequence = 0, .energy = outgoing.energy},
               connection.remoteEnd().extensionIds);
}

std::size_t ZarMediaConnectionSendRtp(ZarMediaConnection& connection, const ZarOutgoingPacket& outgoing) {
  if (!connection.connected) return 0;
  std::unique_lock guard(connection.lock);
  const ZarMediaConnection::End end = connection.remote;
  const std::optional<int> precedence = connection.qos.precedence[static_cast<std::size_t>(outgoing.packetClass)];
  guard.unlock();

  ZarRtpExtensionElements elements{.energy = outgoing.energy};
  if (end.extensionIds.timing || end.extensionIds.sessionSequence) ZarAbaStampPacket(*connection.aba, elements);
  ZarRtpHeader header = outgoing.packet.header;
  setExtension(header, elements, end.extensionIds);
  if (outgoing.protectedBy && !outgoing.protectedBy->replaceHeader(outgoing.packet.header, header))
    ZAR_LOG(ZarMediaConnectionLog, Warning, "%s: Unable to update media header for FEC packet",
            connection.label.c_str());

  const ZarByteView payload = outgoing.packet.bytes();
  ZarBytes datagram;
  datagram.reserve(ZarRtpHeaderSize(header) + payload.size());
  ZarRtpHeaderWrite(header, datagram);
  datagram.insert(datagram.end(), payload.begin(), payload.end());
  if (precedence) connection.transport->setDscp(*precedence);
  if (!connection.noteSending(connection.transport->sendRtp(datagram), false)) return 0;

  ZarRtcpSessionRtpSent(*connection.rtcp, header, payload.size(), outgoing.captured,
                        end.clockRateOf(header.payloadType));
  const std::size_t size = datagram.size() + kZarPacketOverhead;
  ZarRateTrackerAdd(connection.sendRate, 8 * size, connection.clock->now());
  return size;
}

bool ZarMediaConnectionSendFir(ZarMediaConnection& connection, std::uint32_t ssrc) {
  const char* label = connection.label.c_str();
  if (ZarRtcpSessionIsFirPending(*connection.rtcp, ssrc)) {
    ZAR_LOG(ZarMediaConnectionLog, Debug, "%s: Already sending FIR for source %u", label, ssrc);
    return true;
  }
  ZAR_LOG(ZarMediaConnectionLog, Info, "%s: Sending FIR for source %u", label, ssrc);
  if (ZarRtcpSessionSendFir(*connection.rtcp, ssrc)) return true;
  ZAR_LOG(ZarMediaConnectionLog, Warning, "%s: Sending FIR for source %u failed", label, ssrc);
  return false;
}

void ZarMediaConnectionAdaptRtcpBandwidth(ZarMediaConnection& connection, std::uint32_t least) {
  const auto now = connection.clock->now();
  std::uint32_t bandwidth = ZarRateTrackerGetRate(connection.receiveRate, now) / 20;
  if (const std::uint32_t sent = ZarRateTrackerGetRate(connection.sendRate, now))
    bandwidth = std::min(bandwidth, sent / 5);
  ZarRtcpSessionSetSessionBandwidth(*connection.rtcp, std::max(bandwidth, least));
}
