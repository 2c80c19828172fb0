#include "base/zarlog/pacedlog.h"
#include "zar/client/sender.h"
#include "zar/rtp/rtx.h"

struct ZarClientSender::Packet {
  std::weak_ptr<ZarClientSender> sender;
  ZarOutgoingPacket outgoing;
  std::uint16_t sequence;  // in the primary stream: its own, or that of the packet that it repairs
  std::optional<ZarDelayTolerance> tolerance;
  std::uint8_t dropCategory = 0;
  bool intra = false;
  std::shared_ptr<ZarFecPacket> parity{};  // of an FEC packet, whose payload is final only when it leaves

  const ZarRtpHeader& header() const { return outgoing.packet.header; }
  bool isRetransmission() const { return outgoing.packetClass == ZarPacketClass::Retransmission; }
};

namespace {

const char* shown(bool flag) { return flag ? "TRUE" : "FALSE"; }

}  // namespace

void ZarClientSender::Sink::send(ZarEncodedPacket packet) {
  if (const auto sender = sender_.lock()) sender->take(*this, packet);
}

std::optional<std::uint8_t> ZarClientSender::Sink::payloadType(const ZarCodec& codec) {
  const auto sender = sender_.lock();
  const auto remote = sender ? ZarMediaConnectionGetRemoteDescription(*sender->status().connection) : nullptr;
  return remote ? ZarMediaConnectionDescriptionFindNumber(*remote, codec) : std::nullopt;
}

ZarRateShaperCallbacks ZarClientSender::shaperCallbacks() {
  return {.send =
              [](const ZarRateShaperPacket& queued, ZarRateShaperQueue) {
                auto& packet = *static_cast<Packet*>(queued.handle.get());
                const auto sender = packet.sender.lock();
                if (!sender)
                  ZAR_LOG(ZarClientSenderLog, Info,
                          "Failed to find client sender when sending queued RTP packet (ssrc: %u)", queued.sourceId);
                return sender && sender->release(packet);
              },
          .drop =
              [](const ZarRateShaperPacket& queued) {
                const auto& packet = *static_cast<Packet*>(queued.handle.get());
                if (const auto sender = packet.sender.lock()) sender->drop(packet);
              }};
}

std::shared_ptr<ZarClientSender::Packet> ZarClientSender::constructPacket(ZarOutgoingPacket outgoing,
                                                                          std::uint16_t sequence) {
  return std::make_shared<Packet>(Packet{weak_from_this(), std::move(outgoing), sequence, status_.tolerance});
}

void ZarClientSender::take(const Sink& sink, const ZarEncodedPacket& encoded) {
  const auto now = services_->clock->now();
  std::unique_lock guard(lock_);
  if (&sink != sink_.get()) return;
  timestamp_ += encoded.timestampStep;
  if (!status_.enabled) return;
  if (!std::exchange(status_.started, true)) firstPacket_ = now;
  statistics_.intraStartsSent += encoded.intraStart;

  ZarOutgoingPacket outgoing{
      .packet = {{encoded.marker, payloadTypes_.media, ++sequence_, timestamp_, stream_.ssrc}, encoded.payload},
      .captured = encoded.captured,
      .packetClass = encoded.packetClass ? ZarPacketClass::Ordinary : ZarPacketClass::Urgent};
  if (description_.type == ZAR_SOURCETYPE_InteractiveAudio)
    outgoing.energy = {ZarEnergyRankerCandidateGetEnergy(*energy_), speech_};

  // Cached before it is queued, or a NACK could come for a sent packet that the cache doesn't know yet.
  const bool isTracked = ZarRtpPacketCacheAddEntry(cache_, outgoing.packet, encoded.cacheable, encoded.intraStart, now);
  if (isTracked) {
    ZarRtpPacketCacheGetEntry(cache_, sequence_)->queued = true;
    statistics_.packetsCached += encoded.cacheable;
  }
  intra_.queuedPackets += encoded.intra;

  auto parities = protect(outgoing, encoded);
  auto packet = constructPacket(std::move(outgoing), sequence_);
  packet->dropCategory = encoded.dropCategory;
  packet->intra = encoded.intra;
  guard.unlock();

  const ZarRtpHeader& header = packet->header();
  ZAR_LOG(ZarClientSenderLog, Sent,
          "Sent %zu byte payload, ssrc=%u, seq=%d, ts=%u, isIntra=%s, intraStart=%s, marker=%s",
          packet->outgoing.packet.bytes().size(), header.ssrc, header.sequence, header.timestamp, shown(encoded.intra),
          shown(encoded.intraStart), shown(header.marker));
  ZAR_LOG(ZarClientSenderLog, Sent, "%s packet %d (ts %u) in sender cache for ssrc %u, start=%s",
          !isTracked          ? "Not tracking"
          : encoded.cacheable ? "Cached"
                              : "Tracked non-cached",
          header.sequence, header.timestamp, header.ssrc, shown(encoded.intraStart));
  if (encoded.firstOfFrame) ZarFrameRateTrackerUpdate(sentFrames_, header.timestamp, now);
  submit(std::move(packet));
  for (auto& parity : parities) submit(std::move(parity));
}

std::vector<std::shared_ptr<ZarClientSender::Packet>> ZarClientSender::protect(ZarOutgoingPacket& outgoing,
                                                                               const ZarEncodedPacket& encoded) {
  if (!encoded.protect || !payloadTypes_.fec || !stream_.secondarySsrc) return {};
  std::vector<std::shared_ptr<Packet>> parities;
  ZarMediaConnectionAddDummyExtensionHeaders(*status_.connection, outgoing);
  for (auto& parity : fec_.add(outgoing.packet, encoded.fecGroup)) {
    const ZarRtpHeader header{false, *payloadTypes_.fec, 0, parity->timestamp(), *stream_.secondarySsrc};
    const auto& packet = parities.emplace_back(constructPacket(
        {.packet = {header, parity->write()}, .captured = encoded.captured, .packetClass = outgoing.packetClass},
        sequence_));
    packet->dropCategory = encoded.dropCategory;
    packet->parity = std::move(parity);
  }
  outgoing.protectedBy = fec_.latest();
  return parities;
}

void ZarClientSender::submit(std::shared_ptr<Packet> packet) {
  const auto now = services_->clock->now();
  const ZarRtpPacket& rtp = packet->outgoing.packet;
  const std::uint32_t size = ZarRtpPacketSize(rtp) + kZarPacketOverhead;
  services_->report("PacketSent", &ZarMediaHooks::packetSent, description_, rtp);
  {
    const std::lock_guard guard(lock_);
    ++statistics_.packetsSent;
    statistics_.payloadBytesSent += rtp.bytes().size();
    sendRate_.add(8 * size, now);
  }
  if (packet->tolerance && !packet->isRetransmission())
    ZarBandwidthManagerAddSample(*services_->bandwidth, *packet->tolerance, kZarEncodedBits, 8 * size, now);

  if (!isVideo_) {
    release(*packet);
    return;
  }
  auto& shaper = ZarBandwidthManagerGetShaper(*services_->bandwidth, *packet->tolerance);
  if (!ZarRateShaperFeedPacket(
          shaper, {packet, size, rtp.header.timestamp, packet->sequence, packet->dropCategory, rtp.header.ssrc},
          packet->isRetransmission() ? ZarRateShaperQueue::High : ZarRateShaperQueue::Norm))
    drop(*packet);
}

void ZarClientSender::unmark(const Packet& packet) {
  intra_.queuedPackets -= packet.intra;
  if (auto* entry = packet.parity ? nullptr : ZarRtpPacketCacheGetEntry(cache_, packet.sequence)) entry->queued = false;
}

void ZarClientSender::drop(const Packet& packet) {
  ZAR_LOG(ZarClientSenderLog, Debug, "Shaper dropped RTP packet seq %u (realseq %u) ssrc %u: isIntra=%s; isFec=%s",
          packet.header().sequence, packet.sequence, packet.header().ssrc, shown(packet.intra), shown(!!packet.parity));
  const std::lock_guard guard(lock_);
  unmark(packet);
}

bool ZarClientSender::release(Packet& packet) {
  const auto now = services_->clock->now();
  ZarRtpHeader& header = packet.outgoing.packet.header;
  std::unique_lock guard(lock_);
  unmark(packet);
  const bool enabled = status_.enabled;
  const auto connection = status_.connection;
  // Retransmissions overtake FEC packets, so the secondary stream is numbered as it leaves.
  if (enabled && header.ssrc != stream_.ssrc) header.sequence = ++secondarySequence_;
  if (enabled && packet.intra) intra_.lastIntra = now;
  if (auto* entry = enabled && packet.isRetransmission() ? ZarRtpPacketCacheGetEntry(cache_, packet.sequence) : nullptr)
    statistics_.packetsRetransmitted += !std::exchange(entry->lastRetransmission, now);
  guard.unlock();

  ZAR_LOG(ZarClientSenderLog, Sent, "%s RTP packet seq %u (realseq %u) ssrc %u: isIntra=%s; isFec=%s",
          enabled ? "Shaper sending" : "Connection not enabled: not sending", header.sequence, packet.sequence,
          header.ssrc, shown(packet.intra), shown(!!packet.parity));
  if (!enabled) return false;
  if (packet.parity) packet.outgoing.packet.payload = packet.parity->write();
  const std::size_t size = ZarMediaConnectionSendRtp(*connection, packet.outgoing);
  if (!size) {
    if (isVideo_) ZAR_LOG_PACED(ZarClientSenderLog, Error, "Failed to send shaped RTP packet");
    return false;
  }

  auto& bandwidth = *services_->bandwidth;
  ZarBandwidthManagerAddSample(bandwidth, kZarBandwidthManagerTotal, kZarSentBits, 8 * size, now);
  if (packet.tolerance) {
    ZarBandwidthManagerAddSample(bandwidth, *packet.tolerance, kZarSentBits, 8 * size, now);
    if (packet.isRetransmission())
      ZarBandwidthManagerAddSample(bandwidth, *packet.tolerance, kZarRetransmittedBits, 8 * size, now);
  }
  guard.lock();
  statistics_.bytesSent += size - kZarPacketOverhead;
  return true;
}

std::shared_ptr<ZarClientSender::Packet> ZarClientSender::constructRetransmission(ZarRtpPacketCacheEntry& entry) {
  entry.queued = true;
  ZarRtpPacket packet = entry.packet;
  if (payloadTypes_.rtx && stream_.secondarySsrc) {
    packet.payload = ZarRtxWrap(entry.packet);
    packet.header.payloadType = *payloadTypes_.rtx;
    packet.header.ssrc = *stream_.secondarySsrc;
  } else {
    ZAR_LOG(ZarClientSenderLog, Debug, "Not using RTX for sending retx packets");
  }
  return constructPacket({.packet = std::move(packet), .packetClass = ZarPacketClass::Retransmission},
                         entry.packet.header.sequence);
}

void ZarClientSender::processNack(std::uint16_t sequence) {
  const auto now = services_->clock->now();
  const auto roundTrip = ZarAbaGetRoundTripTime(*services_->aba);
  const auto encoder = status().encoder;
  if (!encoder) {
    ZAR_LOG_PACED(ZarClientSenderLog, Warning, "Received NACK prior to encoder selection");
    return;
  }
  const bool isWanted = encoder->isWorthRepeating(sequence);
  std::unique_lock guard(lock_);
  ++statistics_.nacksReceived;
  const ZarNackVerdict verdict = ZarJudgeNack(cache_, sequence, now, roundTrip, isWanted);
  logNack(verdict, sequence, now, roundTrip);
  auto* entry = ZarRtpPacketCacheGetEntry(cache_, sequence);
  if (entry && !entry->queued) statistics_.packetsNacked += !std::exchange(entry->retransmitted, true);

  if (verdict == ZarNackVerdict::Retransmit || verdict == ZarNackVerdict::RetransmitAgain) {
    auto packet = constructRetransmission(*entry);
    guard.unlock();
    submit(std::move(packet));
  } else if (verdict == ZarNackVerdict::NotTracked || verdict == ZarNackVerdict::TooOld) {
    guard.unlock();
    encoder->requestIntra();
  }
}

void ZarClientSender::logNack(ZarNackVerdict verdict, std::uint16_t sequence, ovra5::Clock::Time now,
                              std::chrono::nanoseconds roundTrip) {
  if (!ZarClientSenderLog.passes(ZarLogLevel::Info)) return;
  const auto milliseconds = [](auto duration) { return std::chrono::duration<double, std::milli>(duration).count(); };
  const auto* entry = ZarRtpPacketCacheGetEntry(cache_, sequence);
  const char* id = description_.id.c_str();
  const std::uint32_t ssrc = stream_.ssrc;
  const double shownRoundTrip = milliseconds(ZarFeedbackRoundTrip(roundTrip));
  switch (verdict) {
    case ZarNackVerdict::Retransmit:
      ZAR_LOG(ZarClientSenderLog, Info,
              "Received NACK for packet %i, source %s (ssrc %u): not previously retransmitted.  Retransmitting.",
              sequence, id, ssrc);
      break;
    case ZarNackVerdict::RetransmitAgain:
      ZAR_LOG(ZarClientSenderLog, Info,
              "Received NACK for packet %i, source %s (ssrc %u): Last retransmitted %.6f ms ago, rtt = %.6f ms.  "
              "Retransmitting again.",
              sequence, id, ssrc, milliseconds(now - *entry->lastRetransmission), shownRoundTrip);
      break;
    case ZarNackVerdict::NotTracked:
      ZAR_LOG(ZarClientSenderLog, Info,
              "Received NACK for packet %i for source %s (ssrc %u): not tracked in sender cache.  Telling encoder to "
              "send Intra.",
              sequence, id, ssrc);
      break;
    case ZarNackVerdict::TooOld:
      ZAR_LOG(ZarClientSenderLog, Info,
              "NACK-ed packet %i (source %s (ssrc %u))was initially sent %.6f ms ago (MaxPacketCacheTime=%.6f ms). "
              "Telling encoder to send Intra.",
              sequence, id, ssrc, milliseconds(now - entry->sent), milliseconds(kZarMaxPacketCacheTime));
      break;
    case ZarNackVerdict::BeforeStart:
      ZAR_LOG(
          ZarClientSenderLog, Info,
          "Received NACK for packet %i for source %s (ssrc %u): before most recent stream start packet %i.  Ignoring.",
          sequence, id, ssrc, *ZarRtpPacketCacheGetEarliest(cache_));
      break;
    case ZarNackVerdict::Queued:
    case ZarNackVerdict::NotKept:
      ZAR_LOG(
          ZarClientSenderLog, Info, "Ignoring NACK for packet %i for source %s (ssrc %u): packet %s.", sequence, id,
          ssrc,
          verdict == ZarNackVerdict::Queued ? "is currently in leaky bucket queue" : "was not cached when transmitted");
      break;
    case ZarNackVerdict::Declined:
      ZAR_LOG(ZarClientSenderLog, Info,
              "Ignoring NACK for packet %i for source %s (ssrc %u): encoder plug-in indicated NACK not necessary.",
              sequence, id, ssrc);
      break;
    case ZarNackVerdict::TooSoon:
      ZAR_LOG(ZarClientSenderLog, Info,
              "Ignoring NACK for packet %i (source %s (ssrc %u)): Last retransmitted %.6f ms ago, rtt = %.6f ms",
              sequence, id, ssrc, milliseconds(now - *entry->lastRetransmission), shownRoundTrip);
      break;
  }
}
