#include "zar/client/sender.h"

#include <algorithm>

#include "base/bytes/random.h"
#include "base/zarlog/pacedlog.h"
#include "zar/mediapayload/connection/offer.h"

namespace {

// In the lower half, so that SRTP's receiver can't miss a wrap within the first packets.
std::uint16_t firstSequenceNumber() { return ZarRandomNumber<std::uint16_t>() & 0x7FFF; }

void applyTarget(ZarEncoder& encoder, std::uint32_t rate) {
  const ZarEncoder::State state = encoder.state();
  encoder.setTargetBitRate(rate ? std::max(std::min(rate, state.maximum), state.minimum) : 0);
}

}  // namespace

ZarClientSender::ZarClientSender(ZarSourceDescription description, std::weak_ptr<ZarLocalSource> source,
                                 std::shared_ptr<ZarSessionServices> services,
                                 std::shared_ptr<ZarMediaConnection> connection)
    : description_(std::move(description)),
      stream_(description_.stream()),
      isVideo_(ZarSourceTypeGetMediaKind(description_.type) == ZarMediaKind::Video),
      source_(std::move(source)),
      services_(std::move(services)),
      energy_(ZarEnergyRankerCandidateConstruct(services_->localRanker, description_.name)),
      status_{.tolerance = ZarSourceTypeGetDelayTolerance(description_.type), .connection = std::move(connection)},
      sequence_(firstSequenceNumber()),
      secondarySequence_(firstSequenceNumber()),
      timestamp_(ZarRandomNumber<std::uint32_t>()) {}

ZarClientSender::Status ZarClientSender::status() const {
  const std::lock_guard guard(lock_);
  return status_;
}

ZarClientSenderStatistics ZarClientSender::statistics() {
  const auto now = services_->clock->now();
  std::unique_lock guard(lock_);
  ZarClientSenderStatistics figures = statistics_;
  figures.inputFrameRate = inputRate_.rate(now);
  figures.sendBitRate = sendRate_.rate(now);
  figures.targetBitRate = status_.targetBitRate;
  const auto encoder = status_.encoder;
  guard.unlock();

  figures.sentFrameRate = ZarFrameRateTrackerGetFrameRate(sentFrames_, now);
  if (encoder) {
    const ZarEncoder::State state = encoder->state();
    figures.width = state.size.width;
    figures.height = state.size.height;
    figures.spatialLayers = state.spatialLayers;
    figures.temporalLayers = state.temporalLayers;
  }
  return figures;
}

void ZarClientSender::setConnection(std::shared_ptr<ZarMediaConnection> connection) {
  const std::lock_guard guard(lock_);
  status_.connection.swap(connection);
}

bool ZarClientSender::setEnabled(bool enabled) {
  std::unique_lock guard(lock_);
  if (std::exchange(status_.enabled, enabled) == enabled) return false;
  status_.started = false;
  const Status now = status_;
  guard.unlock();

  if (now.encoder) {
    now.encoder->reset();
    now.encoder->setCongested(false);
  }
  if (!enabled && isVideo_) eraseQueued(*now.tolerance);
  return true;
}

void ZarClientSender::eraseQueued(ZarDelayTolerance tolerance) {
  auto& shaper = ZarBandwidthManagerGetShaper(*services_->bandwidth, tolerance);
  for (const auto ssrc : {std::optional(stream_.ssrc), stream_.secondarySsrc})
    if (ssrc) ZarRateShaperEraseSource(shaper, std::nullopt, *ssrc, {});
}

void ZarClientSender::setPaused(bool paused) {
  const std::lock_guard guard(lock_);
  status_.paused = paused;
}

void ZarClientSender::setTargetBitRate(std::uint32_t rate) {
  std::unique_lock guard(lock_);
  status_.targetBitRate = rate;
  const auto encoder = status_.encoder;
  guard.unlock();
  if (encoder) applyTarget(*encoder, rate);
}

void ZarClientSender::setMaxEncodeBitRate(std::optional<std::uint32_t> rate) {
  if (rate)
    ZAR_LOG(ZarClientBitRateLog, Debug, "Max encode bitrate set to %u kbps on source %s [%s]", *rate / 1000,
            description_.id.c_str(), description_.name.c_str());
  const std::lock_guard guard(lock_);
  status_.maxEncodeBitRate = rate;
}

void ZarClientSender::setShowRequest(const ZarShowRequest& request) {
  std::unique_lock guard(lock_);
  showRequest_ = request;
  const auto encoder = status_.encoder;
  guard.unlock();
  if (encoder) encoder->setShowRequest(request);
}

bool ZarClientSender::takeShow(std::uint32_t asker, std::uint8_t sequence, bool enable) {
  constexpr std::chrono::seconds kLongestDetour{2};
  const auto now = services_->clock->now();
  const std::lock_guard guard(lock_);
  const bool isLate = asker == latestShow_.asker && now - latestShow_.arrival < kLongestDetour &&
                      static_cast<std::int8_t>(sequence - latestShow_.sequence) < 0;
  // The router may also have begun to count anew. So a picture that it wants is never withheld.
  if (isLate && !enable) return false;
  latestShow_ = {asker, sequence, now};
  return true;
}

void ZarClientSender::setLowLatency(bool on) {
  if (!isVideo_) return;
  std::unique_lock guard(lock_);
  status_.tolerance = on ? kZarCameraClass : kZarShareClass;
  const auto encoder = status_.encoder;
  guard.unlock();
  // Clear the flag, since the shaper that the encoder has left won't report the end of its congestion.
  if (encoder) encoder->setCongested(false);
}

bool ZarClientSender::selectCodec(const ZarStreamEntry& entry, const ZarMediaConnectionDescription& remote) {
  const ZarCodec& codec = *entry.codec;
  const auto fits = [&](const std::shared_ptr<ZarEncoder>& encoder) { return encoder && encoder->codec() == codec; };

  auto encoder = status().encoder;
  std::shared_ptr<Sink> sink;
  if (!fits(encoder)) {
    const auto construct = services_->codecs->find(codec.name).encoder;
    if (!construct) {
      ZAR_LOG(ZarClientSenderLog, Error, "No encoder plug-in registered for codec %s", codec.name.c_str());
      return false;
    }
    sink = std::make_shared<Sink>(weak_from_this());
    encoder = construct(codec, description_.type == ZAR_SOURCETYPE_NoninteractiveVideo, sink);
    if (!encoder) {
      ZAR_LOG(ZarClientSenderLog, Error, "Encoder construct failure for codec %s", codec.name.c_str());
      return false;
    }
    ZAR_LOG(ZarClientSenderLog, Info, "Created encoder for codec %s", codec.name.c_str());
  }
  const std::size_t cacheSize = encoder->state().cacheSize;

  const ZarNotifier::Lock guard(announcements_, lock_);
  if (sink && !fits(status_.encoder)) {
    replaceEncoder(encoder, std::move(sink));
    ZarRtpPacketCacheSetSize(cache_, cacheSize);
  }
  // Unless another selection has overtaken this one.
  if (fits(status_.encoder))
    payloadTypes_ = {static_cast<std::uint8_t>(entry.payloadType),
                     ZarMediaConnectionDescriptionFindRtxNumber(remote, codec),
                     ZarMediaConnectionDescriptionFindFecNumber(remote)};
  return true;
}

void ZarClientSender::clearCodec() {
  const ZarNotifier::Lock guard(announcements_, lock_);
  replaceEncoder(nullptr, nullptr);
}

void ZarClientSender::replaceEncoder(std::shared_ptr<ZarEncoder> encoder, std::shared_ptr<Sink> sink) {
  sink_ = std::move(sink);
  intra_.answeredFir.reset();
  announcements_.post([self = shared_from_this(), old = std::exchange(status_.encoder, encoder), encoder,
                       request = showRequest_, target = status_.targetBitRate] {
    ZarSessionServices& services = *self->services_;
    const auto source = self->source_.lock();
    if (old) {
      if (source) services.report("EncoderDestroyed", &ZarMediaCallbacks::encoderDestroyed, source, old);
      ZarResourceManagerSetEncoderDestroyed(*services.resources, self->description_.id);
    }
    if (!encoder) return;
    if (request) encoder->setShowRequest(*request);
    applyTarget(*encoder, target);
    if (source) services.report("EncoderCreated", &ZarMediaCallbacks::encoderCreated, source, encoder);
    ZarResourceManagerSetEncoderCreated(*services.resources, self->description_.id);
  });
}

void ZarClientSender::noteEnergy(const ZarAudioFrame& frame) {
  const bool speech = frame.speech.value_or(false);
  ZarEnergyRankerCandidateUpdate(*energy_, frame.energy ? *frame.energy : ZarAudioEnergy(frame), speech);
  const std::lock_guard guard(lock_);
  speech_ = speech;
}

ZarSendResult ZarClientSender::encode(const ZarMediaFrame& frame) {
  const auto begun = services_->clock->now();
  std::unique_lock guard(lock_);
  if (!ZarMediaConnectionIsConnected(*status_.connection)) return ZarSendResult::NotConnected;
  inputRate_.add(1, begun);
  if (!status_.enabled) return ZarSendResult::NotShown;
  if (status_.paused) return ZarSendResult::Paused;
  const auto encoder = status_.encoder;
  if (!encoder) return ZarSendResult::NoEncoder;
  const std::uint32_t frameRate = inputRate_.rate(begun);
  guard.unlock();

  if (const auto* sound = std::get_if<ZarAudioFrame>(&frame)) noteEnergy(*sound);
  const bool taken = encoder->encode(frame);

  const std::chrono::duration<double, std::milli> took = services_->clock->now() - begun;
  if (took * frameRate > std::chrono::seconds(2))
    ZAR_LOG(ZarClientSenderLog, Warning, "Encode of %s frame for source %s took %.6f ms; input frame rate is %u fps",
            encoder->codec().name.c_str(), description_.id.c_str(), took.count(), frameRate);
  return taken ? ZarSendResult::Sent : ZarSendResult::Refused;
}

void ZarClientSender::processFir(std::optional<std::uint8_t> command) {
  const unsigned sequence = command.value_or(0);
  const auto now = services_->clock->now();
  const auto roundTrip = ZarAbaGetRoundTripTime(*services_->aba);
  const auto seconds = [](auto duration) { return std::chrono::duration<double>(duration).count(); };
  const double shownRoundTrip = seconds(ZarFeedbackRoundTrip(roundTrip));

  std::unique_lock guard(lock_);
  const auto encoder = status_.encoder;
  if (!encoder) {
    ZAR_LOG_PACED(ZarClientSenderLog, Warning, "Received FIR Request prior to encoder selection");
    return;
  }
  if (!status_.enabled) {
    ZAR_LOG(ZarClientSenderLog, Info, "Ignoring FIR Request ssrc:%u seq:%u: source is not enabled", stream_.ssrc,
            sequence);
    return;
  }
  switch (ZarJudgeFir(intra_, command, now, roundTrip)) {
    case ZarFirVerdict::Queued:
      ZAR_LOG(ZarClientSenderLog, Info,
              "Ignoring FIR Request ssrc:%u seq:%u: %zu Intra slices already queued for source", stream_.ssrc, sequence,
              intra_.queuedPackets);
      return;
    case ZarFirVerdict::Repeated:
      ZAR_LOG(ZarClientSenderLog, Info,
              "Ignoring retransmission of FIR Request ssrc:%u seq:%u time:%.9f lastFirTime=%.9f rtt:%.9f", stream_.ssrc,
              sequence, seconds(now.time_since_epoch()), seconds(intra_.lastIntra.time_since_epoch()), shownRoundTrip);
      return;
    case ZarFirVerdict::Answer:
      break;
  }
  if (command) intra_.answeredFir = command;
  intra_.lastIntra = now;
  ++statistics_.firsAnswered;
  guard.unlock();
  ZAR_LOG(ZarClientSenderLog, Info, "Received FIR Request ssrc:%u seq:%u time:%.9f rtt:%.9f", stream_.ssrc, sequence,
          seconds(now.time_since_epoch()), shownRoundTrip);
  encoder->requestIntra();
}

void ZarClientSender::processReceiverReport(const ZarRtcpReportBlock& block) {
  // Ignores the reports on the secondary stream: lost retransmissions say little about the source.
  if (block.ssrc != stream_.ssrc) return;
  const auto roundTrip = ZarAbaGetRoundTripTime(*services_->aba);
  std::unique_lock guard(lock_);
  statistics_.roundTripTime = roundTrip;
  statistics_.fractionLost = block.fractionLost;
  statistics_.cumulativeLost = static_cast<std::int32_t>(block.cumulativeLost << 8) >> 8;
  const auto encoder = status_.encoder;
  const bool enabled = status_.enabled;
  // The first pictures are too few to judge the line by, and feedback on them may still be on its way.
  const bool counts = isVideo_ && services_->clock->now() - firstPacket_ >= std::chrono::seconds(2);
  guard.unlock();
  if (encoder) encoder->setLoss(block.fractionLost);
  if (enabled) ZarAbaLossReported(*services_->aba, counts ? std::optional(block.fractionLost) : std::nullopt);
}
