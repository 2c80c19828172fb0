#include "zar/client/receiver.h"

#include "base/zarlog/pacedlog.h"
#include "zar/mediapayload/connection/payloadtypes.h"

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds kCodecSilence{200}, kShortestVideoCodec{1000}, kShortestAudioCodec{100};

/// Whether this is the codec that the other, "RED", carries. Its decoder then takes both, since a sender may leave the
/// redundancy out of any packet.
bool isCarriedBy(const ZarCodec& red, const std::shared_ptr<const ZarCodec>& codec) {
  return codec && ZarCodecIsNamed(red, "RED") && !red.bound.empty() && *red.bound.front() == *codec;
}

}  // namespace

ZarClientReceiver::ZarClientReceiver(ZarSourceDescription description, std::weak_ptr<ZarRemoteSource> source,
                                     std::shared_ptr<ZarSessionServices> services)
    : description_(std::move(description)),
      stream_(description_.stream()),
      source_(std::move(source)),
      services_(std::move(services)),
      energy_(ZarEnergyRankerCandidateConstruct(services_->remoteRanker, description_.name)),
      repair_(stream_) {}

void ZarClientReceiver::setName(std::string name) { ZarEnergyRankerCandidateSetName(*energy_, std::move(name)); }

std::shared_ptr<ZarMediaConnection> ZarClientReceiver::connection() const {
  const std::lock_guard guard(lock_);
  return closed_ ? nullptr : connection_.lock();
}

std::shared_ptr<const ZarCodec> ZarClientReceiver::codec() const {
  const std::lock_guard guard(lock_);
  return codec_;
}

std::uint32_t ZarClientReceiver::decodeFactor() const {
  const std::lock_guard guard(lock_);
  return decoder_ ? decoder_->cpuFactor() : 0;
}

std::optional<ovra5::Clock::Time> ZarClientReceiver::lastPacketTime() const {
  const std::lock_guard guard(lock_);
  return decoder_ ? std::optional(lastPacket_) : std::nullopt;
}

void ZarClientReceiver::receive(const std::shared_ptr<ZarMediaConnection>& connection,
                                const ZarReceivedPacket& received) {
  const auto local = ZarMediaConnectionGetLocalDescription(*connection);
  std::unique_lock guard(lock_);
  if (closed_) return;
  connection_ = connection;
  const auto packets = admit(received, *local);
  const bool wantsIntra = wantsIntra_;
  guard.unlock();
  // Repeat the key frame request: RTCP drops it when the source falls silent, and the decoder asks only once.
  if (wantsIntra) requestIntra();

  if (const auto& energy = received.elements.energy)
    ZarEnergyRankerCandidateUpdate(*energy_, energy->dbfs, energy->voice);
  auto& rtcp = ZarMediaConnectionGetRtcpSession(*connection);
  for (const auto& arrived : packets) {
    const ZarRtpHeader& header = arrived.packet.header;
    if (arrived.repaired) {
      const ZarRtpHeader& carrier = received.packet.header;
      ZAR_LOG(ZarClientReceiverLog, Received,
              "Recovered packet seq %d ts %u length %zu pt %u from packet seq %d pt %u of source %u", header.sequence,
              header.timestamp, arrived.packet.bytes().size(), header.payloadType, carrier.sequence,
              carrier.payloadType, carrier.ssrc);
      ZarRtcpSessionClearNack(rtcp, stream_.ssrc, header.sequence);
    }
    ZarFrameRateTrackerUpdate(receivedFrames_, header.timestamp, received.arrival);
    const auto decoder = decoderFor(arrived, *local);
    if (!decoder) continue;
    if (const std::size_t window = decoder->nackWindow();
        window && !ZarRtcpSessionSetNackWindow(rtcp, stream_.ssrc, window))
      ZAR_LOG_PACED(ZarClientReceiverLog, Warning, "Failed to set NACK window count to %zu for ssrc %u", window,
                    stream_.ssrc);
    decoder->receive(arrived.packet);
  }
}

std::vector<ZarStreamRepair::Packet> ZarClientReceiver::admit(const ZarReceivedPacket& received,
                                                              const ZarMediaConnectionDescription& local) {
  const ZarRtpHeader& header = received.packet.header;
  const std::size_t length = received.packet.bytes().size();
  if (header.ssrc == stream_.ssrc)
    ZAR_LOG(ZarClientReceiverLog, Received, "Received RTP packet seq %d ts %u length %zu pt %u from ssrc %u.",
            header.sequence, header.timestamp, length, header.payloadType, header.ssrc);
  else
    ZAR_LOG(ZarClientReceiverLog, Received,
            "Received RTP packet seq %d ts %u length %zu pt %u from ssrc %u (secondary for ssrc %u).", header.sequence,
            header.timestamp, length, header.payloadType, header.ssrc, stream_.ssrc);
  lastPacket_ = received.arrival;
  headerEnergy_ = received.elements.energy;
  if (const auto& name = received.elements.selectedSource)
    statistics_.selectedSource.assign(name->begin(), name->end());
  if (received.elements.selectedGeneration) selectedGeneration_ = received.elements.selectedGeneration;
  ++statistics_.packetsReceived;
  statistics_.bytesReceived += ZarRtpPacketSize(received.packet);
  statistics_.payloadBytesReceived += length;
  packetRate_.add(1, received.arrival);
  bitRate_.add(received.bits, received.arrival);

  std::vector<ZarStreamRepair::Packet> packets;
  if (header.ssrc != stream_.ssrc && !decoder_) {
    ZAR_LOG(ZarClientReceiverLog, Info,
            "Received secondary packets before primary packets (payload type %u from source %s (ssrc %u))",
            header.payloadType, description_.id.c_str(), stream_.ssrc);
    return packets;
  }
  const auto outcome = repair_.receive(received.packet, local, packets);
  if (outcome == ZarStreamRepair::Outcome::Unreadable)
    ZAR_LOG_PACED(ZarClientReceiverLog, Warning,
                  "Unable to parse RTX packet seq %d ts %u length %zu pt %u from ssrc %u.", header.sequence,
                  header.timestamp, length, header.payloadType, header.ssrc);
  if (outcome == ZarStreamRepair::Outcome::UnknownType)
    ZAR_LOG_PACED(
        ZarClientReceiverLog, Warning,
        "Packet seq %d ts %u length %zu has unsupported payload type %d for secondary ssrc %u (primary ssrc %u)",
        header.sequence, header.timestamp, length, header.payloadType, header.ssrc, stream_.ssrc);
  return packets;
}

/// Whether the decoder may be replaced. Late packets of the previous codec must not bring that one back, so a new codec
/// needs a packet with which it can begin, unless the present one has fallen silent. A sender that keeps switching has
/// to wait: a decoder may hold hundreds of megabytes, and be busy with its last frame for a while. One for sound is
/// small, and sound that is missed doesn't come again.
bool ZarClientReceiver::takesChangeTo(const ZarCodec& codec, const ZarRtpPacket& packet) const {
  const std::lock_guard guard(lock_);
  if (!retired_.expired()) return false;
  if (!decoder_) return true;
  const auto shortest = codec.kind == ZarMediaKind::Audio ? kShortestAudioCodec : kShortestVideoCodec;
  if (codecChanged_ && lastPacket_ - *codecChanged_ < shortest) return false;
  return lastPacket_ - lastOfCodec_ >= kCodecSilence || ZarCodecCanBeginWith(codec, packet.bytes());
}

std::shared_ptr<ZarDecoder> ZarClientReceiver::decoderFor(const ZarStreamRepair::Packet& arrived,
                                                          const ZarMediaConnectionDescription& local) {
  const std::uint8_t payloadType = arrived.packet.header.payloadType;
  const auto codec = ZarMediaConnectionDescriptionFindCodec(local, payloadType);
  if (const std::lock_guard guard(lock_); decoder_ && (payloadType_ == payloadType || isCarriedBy(*codec_, codec))) {
    lastOfCodec_ = lastPacket_;
    return decoder_;
  }
  // A repaired packet may be a late one of the previous codec, and must not bring that one back.
  if (arrived.repaired) return nullptr;

  const char* id = description_.id.c_str();
  // The owner has prepared either for audio or for video from this source, so a codec of the other kind is refused.
  const bool fits = codec && !ZarCodecIsRepair(*codec) && codec->kind == ZarSourceTypeGetMediaKind(description_.type);
  const auto construct = fits ? services_->codecs->find(codec->name).decoder : nullptr;
  if (!construct) {
    ZAR_LOG_PACED(ZarClientReceiverLog, Warning, "Received unexpected payload type %u from source %s (ssrc %u)",
                  payloadType, id, stream_.ssrc);
    return nullptr;
  }
  if (!takesChangeTo(*codec, arrived.packet)) return nullptr;
  const auto decoder = construct(*codec, weak_from_this());
  if (!decoder) {
    ZAR_LOG_PACED(ZarClientReceiverLog, Error, "Could not create %s decoder for source %s (ssrc %u)",
                  codec->name.c_str(), id, stream_.ssrc);
    return nullptr;
  }

  const ZarNotifier::Lock guard(announcements_, lock_);
  if (closed_) return nullptr;
  if (decoder_ && payloadType_ == payloadType) return decoder_;
  lastOfCodec_ = lastPacket_;
  if (decoder_) codecChanged_ = lastPacket_;
  payloadType_ = payloadType;
  replaceDecoder(decoder, codec);
  return decoder;
}

void ZarClientReceiver::replaceDecoder(std::shared_ptr<ZarDecoder> decoder, std::shared_ptr<const ZarCodec> codec) {
  wantsIntra_ = false;
  if (decoder_) retired_ = decoder_;
  announcements_.post([self = shared_from_this(), old = std::exchange(decoder_, std::move(decoder)),
                       oldCodec = std::exchange(codec_, codec), codec, carrier = connection_]() mutable {
    const auto source = self->source_.lock();
    const char* id = self->description_.id.c_str();
    const std::uint32_t ssrc = self->stream_.ssrc;
    if (oldCodec) {
      ZAR_LOG(ZarClientReceiverLog, Info, "Destroying %s decoder for source %s (ssrc %u)", oldCodec->name.c_str(), id,
              ssrc);
      if (old) old->retire(std::move(old));
      if (const auto connection = carrier.lock())
        ZarRtcpSessionClearAllFeedback(ZarMediaConnectionGetRtcpSession(*connection), ssrc);
      if (source) self->services_->report("DecoderDestroyed", &ZarMediaCallbacks::decoderDestroyed, source, *oldCodec);
    }
    if (!codec) return;
    ZAR_LOG(ZarClientReceiverLog, Info, "Creating %s decoder for source %s (ssrc %u)%s", codec->name.c_str(), id, ssrc,
            oldCodec ? (", replacing " + oldCodec->name + " decoder").c_str() : "");
    if (source) self->services_->report("DecoderCreated", &ZarMediaCallbacks::decoderCreated, source, *codec);
  });
}

void ZarClientReceiver::clearDecoder() {
  const ZarNotifier::Lock guard(announcements_, lock_);
  replaceDecoder(nullptr, nullptr);
}

void ZarClientReceiver::close() {
  std::shared_ptr<ZarDecoder> last;  // destroyed after unlocking: it waits for a frame that is being delivered
  const ZarNotifier::Lock guard(announcements_, lock_);
  closed_ = true;
  last = std::exchange(decoder_, nullptr);
  replaceDecoder(nullptr, nullptr);
}

void ZarClientReceiver::processSenderReport(const ZarRtcpSr& report) {
  ZAR_LOG(ZarClientReceiverLog, Debug, "Received sender report, NTP=%llu, RTP=%u from source %u.",
          static_cast<unsigned long long>(report.ntpTimestamp), report.rtpTimestamp, report.ssrc);
  const std::lock_guard guard(lock_);
  clock_.report(report.ntpTimestamp, report.rtpTimestamp);
}

void ZarClientReceiver::rank(ZarAudioFrame& frame, const std::shared_ptr<ZarRemoteSource>& source) {
  std::unique_lock guard(lock_);
  if (!frame.energy && headerEnergy_) {
    frame.energy = headerEnergy_->dbfs;
    frame.speech = headerEnergy_->voice;
  }
  guard.unlock();
  if (!frame.energy) frame.energy = ZarAudioEnergy(frame);

  const auto [place, changed] = ZarEnergyRankerCandidateUpdate(*energy_, *frame.energy, frame.speech.value_or(false));
  const void* ranker = services_->remoteRanker.get();
  if (changed)
    ZAR_LOG(ZarClientReceiverLog, Debug, "EnergyRanker (0x%p) new rank for %u is %d (Energy: %d)", ranker, stream_.ssrc,
            place ? static_cast<int>(*place) : -1, *frame.energy);

  guard.lock();
  const bool wins =
      run_.addFrame(place == 1u && services_->loudestSsrc.load() != stream_.ssrc, services_->clock->now());
  guard.unlock();
  if (!wins) return;
  ZAR_LOG(ZarClientReceiverLog, Debug, "EnergyRanker (0x%p) report loudest speaker change %u", ranker, stream_.ssrc);
  services_->loudestSsrc = stream_.ssrc;
  services_->tell(&ZarMediaSessionListener::loudestSpeakerChanged, source);
}

void ZarClientReceiver::frame(ZarMediaFrame frame) {
  const auto source = source_.lock();
  const auto now = services_->clock->now();
  const bool interpolated = std::visit([](const auto& kind) { return kind.interpolated; }, frame);
  decoded(interpolated);
  {
    const std::lock_guard guard(lock_);
    if (closed_ || !source) return;
    deliveredRate_.add(1, now);
    realDeliveredRate_.add(!interpolated, now);
    if (auto* picture = std::get_if<ZarVideoFrame>(&frame)) {
      statistics_.width = picture->width;
      statistics_.height = picture->height;
      if (selectedGeneration_) {
        const auto [rank, size, round] = *selectedGeneration_;
        picture->generationRank = rank;
        picture->generationRound = round;
        picture->generationSize = size;
      }
    }
  }
  if (auto* sound = std::get_if<ZarAudioFrame>(&frame)) rank(*sound, source);
  services_->report("MediaReceived", &ZarMediaCallbacks::mediaReceived, source, frame);
}

void ZarClientReceiver::decoded(bool interpolated) {
  const auto now = services_->clock->now();
  const std::lock_guard guard(lock_);
  decodedRate_.add(1, now);
  realDecodedRate_.add(!interpolated, now);
}

void ZarClientReceiver::count(Counter counter, unsigned amount) {
  const std::lock_guard guard(lock_);
  (counter == Counter::Lost        ? statistics_.packetsLost
   : counter == Counter::Concealed ? statistics_.framesConcealed
                                   : statistics_.packetsReordered) += amount;
}

void ZarClientReceiver::sendFir() {
  const bool isAskedByOwner = services_->ask("FirRequested", &ZarMediaHooks::firRequested, description_);
  {
    const std::lock_guard guard(lock_);
    wantsIntra_ = !isAskedByOwner;
    statistics_.intraRequestsSent += isAskedByOwner;
  }
  if (!isAskedByOwner) requestIntra();
}

void ZarClientReceiver::requestIntra() {
  const auto carrier = connection();
  if (!carrier || ZarRtcpSessionIsFirPending(ZarMediaConnectionGetRtcpSession(*carrier), stream_.ssrc)) return;
  ZAR_LOG(ZarClientReceiverLog, Info, "Sending Intra request for ssrc %u", stream_.ssrc);
  ZarMediaConnectionSendFir(*carrier, stream_.ssrc);
  const std::lock_guard guard(lock_);
  ++statistics_.intraRequestsSent;
}

void ZarClientReceiver::clearFir() {
  {
    const std::lock_guard guard(lock_);
    wantsIntra_ = false;
  }
  const auto carrier = connection();
  if (!carrier || !ZarRtcpSessionIsFirPending(ZarMediaConnectionGetRtcpSession(*carrier), stream_.ssrc)) return;
  ZAR_LOG(ZarClientReceiverLog, Info, "Clearing Intra request for source %u", stream_.ssrc);
  ZarRtcpSessionClearFir(ZarMediaConnectionGetRtcpSession(*carrier), stream_.ssrc);
}

void ZarClientReceiver::sendNack(std::uint16_t sequence) {
  const auto carrier = connection();
  if (!carrier) return;
  auto& rtcp = ZarMediaConnectionGetRtcpSession(*carrier);
  const bool repeated = ZarRtcpSessionIsNackPending(rtcp, stream_.ssrc, sequence);
  const bool sent = ZarRtcpSessionSendNack(rtcp, stream_.ssrc, sequence);
  ZAR_LOG(ZarClientReceiverLog, Debug, "%s NACK request for packet %u of source %u",
          !sent      ? "Failure sending"
          : repeated ? "Sending repeated"
                     : "Requested new",
          sequence, stream_.ssrc);
  const std::lock_guard guard(lock_);
  statistics_.nackRequestsSent += sent;
  statistics_.newNackRequests += sent && !repeated;
}

void ZarClientReceiver::clearNack(std::uint16_t sequence) {
  const auto carrier = connection();
  if (!carrier) return;
  auto& rtcp = ZarMediaConnectionGetRtcpSession(*carrier);
  const bool isPending = ZarRtcpSessionIsNackPending(rtcp, stream_.ssrc, sequence);
  const bool cleared = ZarRtcpSessionClearNack(rtcp, stream_.ssrc, sequence);
  ZAR_LOG(ZarClientReceiverLog, Debug, "%s NACK request for packet %u of source %u%s",
          !cleared    ? "Failure clearing"
          : isPending ? "Cleared"
                      : "No request pending when clearing",
          sequence, stream_.ssrc, cleared && !isPending ? " (already received?)" : "");
}

std::optional<std::chrono::system_clock::time_point> ZarClientReceiver::presentationTime(std::uint32_t timestamp) {
  const std::lock_guard guard(lock_);
  return clock_.presentationTime(timestamp, codec_ ? codec_->clockRate : 0);
}

std::chrono::nanoseconds ZarClientReceiver::elapsedTime(std::uint32_t timestamp, std::uint32_t clockRate) {
  constexpr std::uint32_t kVideoClockRate = 90000;
  if (!clockRate)
    ZAR_LOG(ZarClientReceiverLog, Warning,
            "Clock rate is 0 in calculation of elapsed time for RTP timestamp %u for source %u", timestamp,
            stream_.ssrc);
  const std::lock_guard guard(lock_);
  return clock_.elapsedTime(timestamp, clockRate ? clockRate : kVideoClockRate);
}

ZarClientReceiverStatistics ZarClientReceiver::statistics() {
  const auto now = services_->clock->now();
  std::unique_lock guard(lock_);
  ZarClientReceiverStatistics figures = statistics_;
  figures.decodedFrameRate = decodedRate_.rate(now);
  figures.realDecodedFrameRate = realDecodedRate_.rate(now);
  figures.deliveredFrameRate = deliveredRate_.rate(now);
  figures.realDeliveredFrameRate = realDeliveredRate_.rate(now);
  figures.packetRate = packetRate_.rate(now);
  figures.bitRate = bitRate_.rate(now);
  figures.packetsRestored = repair_.restoredCount();
  guard.unlock();

  figures.frameRate = ZarFrameRateTrackerGetFrameRate(receivedFrames_, now);
  if (const auto carrier = connection()) {
    auto& rtcp = ZarMediaConnectionGetRtcpSession(*carrier);
    figures.nacksSent = ZarRtcpSessionGetNumNacksSent(rtcp, stream_.ssrc);
    figures.fractionLost = ZarRtcpSessionGetLossFraction(rtcp, stream_.ssrc) >> 24;
  }
  return figures;
}
