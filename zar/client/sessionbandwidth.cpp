#include "zar/client/mediasession_impl.h"

namespace {

using Session = ZarClientMediaSession;

constexpr std::chrono::milliseconds kTickInterval{100};

// A sender with an encoder, as it was when the reallocation began.
struct Claim {
  std::shared_ptr<ZarClientSender> sender;
  ZarClientSender::Status status;
  ZarEncoder::State encoder;
  ZarClientSenderStatistics figures;

  const char* id() const { return sender->description().id.c_str(); }
  const char* name() const { return sender->description().name.c_str(); }
  std::uint32_t wanted() const { return status.maxEncodeBitRate.value_or(encoder.preferred); }
  // Sound goes on whatever happens, and an encoder that hasn't started has nothing to pause.
  bool canPause() const { return status.tolerance != kZarAudioClass && status.started; }
};
using Claims = std::array<std::vector<Claim>, kZarClassCount>;

unsigned kbps(std::uint64_t rate) { return rate / 1000; }

ZarRateShaper& shaperOf(Session& session, std::size_t tolerance) {
  return ZarBandwidthManagerGetShaper(*session.services->bandwidth, tolerance);
}

std::uint32_t queueDelay(Session& session, ZarDelayTolerance tolerance, ZarRateShaperDelay what) {
  return ZarRateShaperGetQueueStatistic(shaperOf(session, tolerance), ZarRateShaperQueue::Norm, what);
}

std::uint32_t rateOf(Session& session, std::size_t tolerance, ZarSessionTracker tracker) {
  return ZarBandwidthManagerGetRate(*session.services->bandwidth, tolerance, tracker, session.services->clock->now());
}

// Gives the claims of the enabled senders. The others only count with their encoders' ranges.
Claims gatherDemand(Session& session, ZarBandwidthDemand& demand) {
  Claims claims;
  for (auto& sender : session.senders.all()) {
    const auto status = sender->status();
    if (!status.encoder || !status.tolerance) continue;
    const Claim claim{sender, status, status.encoder->state(), sender->statistics()};
    auto& sum = demand.classes[*status.tolerance];
    sum.minimum += claim.encoder.minimum;
    sum.maximum += claim.encoder.maximum;
    if (status.tolerance == kZarShareClass) demand.shareQuality = std::max(demand.shareQuality, claim.encoder.quality);
    if (!status.enabled) continue;
    ++sum.senders;
    sum.wanted += claim.wanted();
    claims[*status.tolerance].push_back(claim);
  }
  if (const auto& cameras = claims[kZarCameraClass]; !cameras.empty())
    demand.cameraFrameRate = cameras.front().figures.sentFrameRate;
  demand.cameraQueueDelay = queueDelay(session, kZarCameraClass, ZarRateShaperDelay::Drain);
  demand.shareQueueDelay = queueDelay(session, kZarShareClass, ZarRateShaperDelay::Drain);
  demand.shareQueueAge = queueDelay(session, kZarShareClass, ZarRateShaperDelay::HeadAge);
  return claims;
}

// The estimate grows only with what is sent. While it leaves the pictures less than their encoders' minimum beside the
// sound, that is the sound alone, and it wouldn't recover.
void raiseEstimate(Session& session, const Claims& claims, std::uint64_t sentSound) {
  std::uint64_t floor = sentSound;
  for (const auto tolerance : {kZarCameraClass, kZarShareClass})
    for (const auto& claim : claims[tolerance]) floor += claim.status.started ? claim.encoder.minimum : 0;
  ZarAbaRaiseSendRate(*session.services->aba, std::min<std::uint64_t>(floor, Session::kUnlimited));
}

void logStep(const ZarDivisionStep& step, const Claim& claim) {
  const unsigned allocation = kbps(step.allocation), reserve = kbps(step.reserve), borrowed = kbps(step.borrowed);
  auto& log = ZarClientBitRateDebugLog;
  const char *id = claim.id(), *name = claim.name();
  switch (step.kind) {
    case ZarDivisionStep::Proportional:
      ZAR_LOG(log, Debug, "ROUND-2(1) : source %s [%s] ratio %u%%, alloc %u, min %u, reserve %u, sumBorrowed %u", id,
              name, static_cast<unsigned>(step.ratio), allocation, kbps(claim.encoder.minimum), reserve, borrowed);
      break;
    case ZarDivisionStep::Capped:
    case ZarDivisionStep::BelowMinimum:
      ZAR_LOG(log, Debug, "ROUND-%s : source %s [%s] alloc %u, reserve %u",
              step.kind == ZarDivisionStep::Capped ? "2(2)" : "3(3)", id, name, allocation, reserve);
      break;
    case ZarDivisionStep::Raised:
    case ZarDivisionStep::GaveBack:
      ZAR_LOG(log, Debug, "ROUND-%s : source %s [%s] alloc %u, borrowed %u",
              step.kind == ZarDivisionStep::Raised ? "2(3)" : "2(4)", id, name, allocation, borrowed);
      break;
    case ZarDivisionStep::Settling:
      ZAR_LOG(log, Debug, "ROUND-3(1) : source %s [%s] alloc %u, reserve %u, borrowed %u", id, name, allocation,
              reserve, borrowed);
      break;
    case ZarDivisionStep::ToppedUp:
      ZAR_LOG(log, Debug, "ROUND-3(2) : source %s [%s] alloc %u, reserve %u, sumBorrowed %u", id, name, allocation,
              reserve, borrowed);
      break;
  }
}

void grant(Session& session, const Claim& claim, std::uint32_t rate, std::uint32_t total) {
  const int tolerance = static_cast<int>(*claim.status.tolerance);
  const bool starved = rate < claim.encoder.minimum || total == 0;
  // A paused encoder gets 0: a rate that it doesn't use would count against it when the bandwidth is next shared out.
  if (starved) rate = 0;
  if (starved != claim.status.paused) {
    if (total == 0)
      ZAR_LOG(ZarClientBitRateLog, Warning, "Pausing encoder for source: %s (dt=%d) because totalBitrate is 0",
              claim.id(), tolerance);
    else
      ZAR_LOG(ZarClientBitRateLog, Warning,
              "%s encoder for source: %s (dt=%d) because there %s enough bits. need: %u, avail: %u, total bitrate: %u",
              starved ? "Pausing" : "Resuming", claim.id(), tolerance, starved ? "aren't" : "ARE",
              claim.encoder.minimum, rate, total);
    claim.sender->setPaused(starved && claim.canPause());
    if (total)
      session.services->report("EncoderPaused", &ZarMediaCallbacks::encoderPaused, claim.sender->description().name,
                               starved);
  }
  claim.sender->setTargetBitRate(rate);
  ZAR_LOG(ZarClientBitRateLog, Debug, "Bit rate set to %4u kbps (out of %4u) on source %s [%s]", kbps(rate),
          kbps(total), claim.id(), claim.name());
}

void setTargetEncodeBitRate(Session& session, const std::vector<Claim>& claims, std::uint32_t total) {
  if (claims.empty()) return;
  std::vector<ZarSenderDemand> demands;
  for (const auto& claim : claims) {
    const auto& demand =
        demands.emplace_back(ZarSenderDemand{claim.encoder.minimum, claim.wanted(), claim.figures.sendBitRate,
                                             claim.status.started ? claim.status.targetBitRate : 0});
    ZAR_LOG(ZarClientBitRateDebugLog, Debug, "ROUND-1 : sender %s [%s] maxBr %u, actBr %u, targBr %u, util %u%%",
            claim.id(), claim.name(), kbps(demand.maximum), kbps(demand.sending), kbps(claim.status.targetBitRate),
            static_cast<unsigned>(demand.utilization()));
  }
  std::vector<ZarDivisionStep> steps;
  const auto rates =
      total ? ZarDivideBitRate(demands, total, ZarClientBitRateDebugLog.passes(ZarLogLevel::Debug) ? &steps : nullptr)
            : std::vector<std::uint32_t>(claims.size());
  for (const auto& step : steps) logStep(step, claims[step.sender]);
  if (rates.empty())
    ZAR_LOG(ZarClientBitRateLog, Debug, "Sum max bit rate is 0 for delay tolerance %zu",
            *claims.front().status.tolerance);
  for (std::size_t i = 0; i < rates.size(); ++i) grant(session, claims[i], rates[i], total);
}

void logPlan(Session& session, const ZarBandwidthDemand& demand, const ZarBandwidthPlan& plan, std::uint32_t estimate) {
  if (!ZarClientBwLog.passes(ZarLogLevel::Debug)) return;
  static constexpr std::array kNames{"Audio", "IntVideo", "NonintVideo"};
  const std::array<int, kZarClassCount> delays{0, static_cast<int>(demand.cameraQueueDelay),
                                               static_cast<int>(demand.shareQueueDelay)};
  std::uint64_t allocated = 0, encoded = 0;
  for (std::size_t i = 0; i < kZarClassCount; ++i) {
    allocated += plan.allocation[i];
    encoded += rateOf(session, i, kZarEncodedBits);
    ZAR_LOG(ZarClientBwLog, Debug,
            "%-11s sent %u, alloc %u, encoded %u, target %u, max %u kbps; %u senders, delay %d ms", kNames[i],
            kbps(rateOf(session, i, kZarSentBits)), kbps(plan.allocation[i]), kbps(rateOf(session, i, kZarEncodedBits)),
            kbps(plan.target[i]), kbps(demand.classes[i].wanted), demand.classes[i].senders, delays[i]);
  }
  ZAR_LOG(ZarClientBwLog, Debug,
          "%-11s sent %u, alloc %u, encoded %u, maxBw %u, remoteBw %u, availBw %u kbps; quality %u", "Total",
          kbps(ZarClientMediaSessionGetTotalSendBitRate(session)), kbps(allocated), kbps(encoded),
          kbps(session.maxSendBandwidth), kbps(session.remoteMaxBandwidth), kbps(estimate), demand.shareQuality);
}

void reallocateOnce(Session& session) {
  ZarBandwidthDemand demand;
  const Claims claims = gatherDemand(session, demand);
  // What the plan reserves for a muted microphone is added to the estimate, which only grows with what is being sent:
  // the pictures would lack that rate for good, and stop and go.
  const auto& audio = demand.classes[kZarAudioClass];
  const std::uint64_t sound = std::min(audio.maximum, audio.wanted);
  const std::uint64_t unsentSound = rateOf(session, kZarAudioClass, kZarSentBits) ? 0 : sound;
  ZarAbaNoteRates(*session.services->aba, ZarClientMediaSessionGetTotalSendBitRate(session),
                  ZarClientMediaSessionGetTotalReceiveBitRate(session));
  raiseEstimate(session, claims, sound - unsentSound);
  const std::uint32_t own = session.maxSendBandwidth, remote = session.remoteMaxBandwidth;
  const std::uint32_t estimate = ZarAbaGetSendRate(*session.services->aba).value_or(UINT32_MAX);
  demand.available = std::min<std::uint64_t>({own, remote, estimate + unsentSound});
  if (!demand.available) {
    ZAR_LOG(ZarClientBwLog, Info, "No bandwidth is available for reallocation: max %u, remote %u, avail %u", own,
            remote, estimate);
    return;
  }
  if (std::ranges::all_of(claims, &std::vector<Claim>::empty)) return;

  std::unique_lock guard(session.lock);
  demand.shareDelayMemory = session.shareDelayMemory;
  const ZarBandwidthPlan plan = ZarPlanBandwidth(demand);
  session.shareDelayMemory = plan.shareDelayMemory;
  session.classTargets = plan.target;
  guard.unlock();

  if (plan.cameraDelayLevel)
    ZarRateShaperScaleDelayThresholds(shaperOf(session, kZarCameraClass), *plan.cameraDelayLevel);
  for (std::size_t i = 0; i < kZarClassCount; ++i) {
    ZarRateShaperSetAvailableBandwidth(shaperOf(session, i), plan.allocation[i]);
    setTargetEncodeBitRate(session, claims[i], plan.target[i]);
  }
  logPlan(session, demand, plan, estimate);
}

void tick(Session& session, std::uint64_t run);

// Under the lock. Not a ZarTimer: stopping one waits for a running tick, which may be in a callback of the owner.
void scheduleTick(Session& session) {
  auto& clock = *session.services->clock;
  session.tickTask = clock.callAt(clock.now() + kTickInterval, std::bind_front(session.bound(tick), session.tickRun));
}

void tick(Session& session, std::uint64_t run) {
  {
    const std::lock_guard guard(session.lock);
    if (run != session.tickRun) return;
    scheduleTick(session);
  }
  session.reallocateBandwidth();
  for (const auto& connection : session.allConnections()) ZarMediaConnectionAdaptRtcpBandwidth(*connection);
  session.expireDecoders();
  session.gatherAgain();
}

}  // namespace

void Session::reallocateBandwidth() {
  std::unique_lock guard(lock);
  reallocateAgain = true;
  if (std::exchange(reallocating, true)) return;
  while (std::exchange(reallocateAgain, false)) {
    guard.unlock();
    reallocateOnce(*this);
    guard.lock();
  }
  reallocating = false;
}

void Session::startTicking() {
  const std::lock_guard guard(lock);
  if (!stopped && !std::exchange(ticking, true)) scheduleTick(*this);
}

void Session::stopTicking() {
  const std::lock_guard guard(lock);
  ticking = false;
  ++tickRun;
  services->clock->cancel(tickTask);
}

void Session::shaperCongested(ZarRateShaperThreshold, unsigned tolerance, bool congested) {
  for (const auto& sender : senders.all())
    if (const auto status = sender->status(); status.tolerance == tolerance && status.encoder)
      status.encoder->setCongested(congested && status.started);
}

void ZarClientMediaSessionSetMaxSendBandwidth(Session& session, std::uint32_t rate) {
  if (session.maxSendBandwidth.exchange(rate) == rate) return;
  session.reallocateBandwidth();
  ZAR_LOG(ZarClientBwLog, Debug, "max TX bandwidth %u set", rate);
}

void ZarClientMediaSessionSetMaxReceiveBandwidth(Session& session, std::uint32_t rate) {
  session.maxReceiveBandwidth = rate;
}
void ZarClientMediaSessionSetRemoteMaxBandwidth(Session& session, std::uint32_t rate) {
  session.remoteMaxBandwidth = rate;
}
std::uint32_t ZarClientMediaSessionGetMaxSendBandwidth(const Session& session) { return session.maxSendBandwidth; }
std::uint32_t ZarClientMediaSessionGetMaxReceiveBandwidth(const Session& session) {
  return session.maxReceiveBandwidth;
}
std::uint32_t ZarClientMediaSessionGetRemoteMaxBandwidth(const Session& session) { return session.remoteMaxBandwidth; }

std::optional<std::uint32_t> ZarClientMediaSessionGetAvailableSendBandwidth(const Session& session) {
  return ZarAbaGetSendRate(*session.services->aba);
}

std::optional<std::uint32_t> ZarClientMediaSessionGetEstimatedReceiveBandwidth(const Session& session) {
  return ZarAbaGetReceiveRate(*session.services->aba);
}

std::uint32_t ZarClientMediaSessionGetTotalSendBitRate(Session& session) {
  return rateOf(session, kZarBandwidthManagerTotal, kZarSentBits);
}

std::uint32_t ZarClientMediaSessionGetTotalReceiveBitRate(Session& session) {
  return ZarRateTrackerGetRate(*session.receiveRate, session.services->clock->now());
}

std::uint32_t ZarClientMediaSessionGetSendBitRate(Session& session, ZarSourceType type) {
  const auto tolerance = ZarSourceTypeGetDelayTolerance(type);
  return tolerance ? rateOf(session, *tolerance, kZarSentBits) : ZarClientMediaSessionGetTotalSendBitRate(session);
}

std::uint32_t ZarClientMediaSessionGetReceiveBitRate(Session& session, ZarSourceType type) {
  const auto tolerance = ZarSourceTypeGetDelayTolerance(type);
  return tolerance ? rateOf(session, *tolerance, kZarReceivedBits)
                   : ZarClientMediaSessionGetTotalReceiveBitRate(session);
}

std::optional<ZarClientSendStatistics> ZarClientMediaSessionGetSendStatistics(Session& session, ZarSourceType type) {
  const auto tolerance = ZarSourceTypeGetDelayTolerance(type);
  if (!tolerance) return std::nullopt;
  auto& shaper = shaperOf(session, *tolerance);
  const auto read = [&](ZarRateShaperQueue which) {
    return ZarRateShaperGetQueueStatistics(shaper, which, ZarRateShaperDelay::Drain, ZarRateShaperStatistic::Current);
  };
  const auto queue = read(ZarRateShaperQueue::Norm), retransmissions = read(ZarRateShaperQueue::High);
  ZarClientSendStatistics figures{.shaperRate = ZarRateShaperGetAvailableBandwidth(shaper),
                                  .encodedRate = rateOf(session, *tolerance, kZarEncodedBits),
                                  .retransmittedRate = rateOf(session, *tolerance, kZarRetransmittedBits),
                                  .sentRate = rateOf(session, *tolerance, kZarSentBits),
                                  .queueDelay = queue.delay,
                                  .queuePackets = queue.count,
                                  .queueDropped = queue.dropped,
                                  .retransmitDelay = retransmissions.delay,
                                  .retransmitPackets = retransmissions.count};
  const std::lock_guard guard(session.lock);
  figures.targetRate = session.classTargets[*tolerance];
  return figures;
}
