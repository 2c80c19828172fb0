#include "zar/mediapayload/aba.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>
#include <utility>

#include "zar/mediapayload/abaalgorithm.h"
#include "zar/mediapayload/delaydifftracker.h"
#include "zar/mediapayload/log.h"
#include "zar/mediapayload/losseventtracker.h"
#include "zar/rtp/rtcp/session.h"

using namespace std::chrono_literals;
using ovra5::Clock;
using std::chrono::microseconds;

namespace {

constexpr std::uint32_t kFirstRate = 100'000'000;
constexpr std::uint32_t kMax24Bits = 0xFFFFFF;
constexpr auto kWarmUp = 1s;
constexpr microseconds kLongestCalculationSpacing = 500ms;
// No way is that long without a queue, and a queue drains only while less is sent than the line carries.
constexpr microseconds kLongQueue = 2s;
constexpr auto kDraining = 10s;
// Of 256 packets. Fewer are also lost where there is no queue, and more of the few that a short time has.
constexpr std::uint32_t kCongestedLoss = 26;
constexpr auto kLossSpacing = 3s;
// After a gap of the line. By then the far end has reported what was lost in it.
constexpr auto kGapReport = 8s;

struct Side {
  const char* tag;
  ZarAbaAlgorithm algorithm{};
  std::optional<std::uint32_t> rate{};
};

/// What feedback has told since the last judgement. What is sent arrives later, so a rate that has just grown tells
/// nothing yet.
struct Shortage {
  std::uint64_t leastSent = UINT32_MAX, mostArrived = 0;
  Clock::Time since{}, last{};
};

struct Measured {
  Side send{" sender"}, receive{""};
  Shortage shortage{};
  ZarDelayDiffTracker delays{};
  ZarLossEventTracker losses{};
  std::optional<Clock::Time> firstPacket{}, lastCalculation{};
  std::uint32_t roundTripTime = 0;
  Clock::Time drainsUntil{};
  bool hasFeedback = false;
  std::uint8_t lost = UINT8_MAX;                              // by the latest report, if there was any
  std::uint32_t reportedLoss = 0, reports = 0, mostSent = 0;  // since `lossJudged`
  std::uint32_t sent = 0, received = 0;
  Clock::Time lossReported{}, lossJudged{}, gapReported{};
};

}  // namespace

struct ZarAba {
  const std::shared_ptr<Clock> clock;
  const std::string name;
  const std::function<void(const ZarAbaFeedback&)> sendFeedback;

  std::mutex lock{};
  ZarAbaFeedbackForm form = ZarAbaFeedbackForm::Abafb;
  std::uint32_t lastSequence = 0;
  Measured measured{};
};

namespace {

std::uint32_t timestampNow(const ZarAba& aba) {
  return static_cast<std::uint32_t>(aba.clock->now().time_since_epoch() / 1us);
}

/// On the wire the largest number means that the far end has no estimate.
std::optional<std::uint32_t> given(std::uint32_t rate) {
  return rate == UINT32_MAX ? std::nullopt : std::optional(rate);
}

/// True when the side's rate was decided anew.
bool calculate(const ZarAba& aba, Side& side, const ZarAbaMeasurement& measurement, std::uint32_t loss) {
  const std::uint32_t previous = side.rate.value_or(kFirstRate);
  const auto decision = ZarAbaAlgorithmCalculateBandwidth(side.algorithm, measurement, previous);
  side.rate = decision ? decision->rate : previous;
  if (!decision) return false;

  const double lossRate = loss / 4294967296.0;
  if (decision->kind == ZarAbaDecision::Kind::Congestion)
    ZAR_LOG(ZarAbaAlgorithmLog, Debug,
            "[%s%s]: Congestion : sample %u, avgDD %" PRId64
            " ms, measured BW %u bps, old BW %u bps, loss rate %.6f: new BW %u bps, bw lowered by %u percent",
            aba.name.c_str(), side.tag, side.algorithm.samples, measurement.delayDifference / 1ms, measurement.rate,
            previous, lossRate, decision->rate, decision->percentLowered);
  else if (decision->rate != previous)
    ZAR_LOG(ZarAbaAlgorithmLog, Debug,
            "[%s%s]: No congestion : sample %u, avgDD %" PRId64
            " ms, measured BW %u bps, old BW %u bps, loss rate %.6f: new BW %u bps, avgLongTermBandwidth %" PRIu64
            " bps, %s ",
            aba.name.c_str(), side.tag, side.algorithm.samples, measurement.delayDifference / 1ms, measurement.rate,
            previous, lossRate, decision->rate, side.algorithm.longTermBandwidth,
            decision->kind == ZarAbaDecision::Kind::Probing ? "probing" : "recovery");
  return true;
}

void measureRoundTrip(ZarAba& aba, const ZarRtcpAbaValues& values) {
  const std::uint32_t time = timestampNow(aba) - values.delay - values.timestamp;
  aba.measured.roundTripTime = time <= kMax24Bits ? time : 0;
  if (microseconds(aba.measured.roundTripTime) > kLongQueue) aba.measured.drainsUntil = aba.clock->now() + kDraining;
}

/// A queue that is full doesn't grow any more, as when a meeting begins beside an upload. It only shows in that for
/// seconds less arrives than is sent.
bool overflows(Measured& state, std::uint32_t arrived, Clock::Time now) {
  constexpr auto kSpacing = 3s, kRateWindow = 1s;
  constexpr std::uint64_t kMostSound = 200'000;
  auto& [leastSent, mostArrived, since, last] = state.shortage;
  // After a gap of the line, which the rates still show.
  if (now - std::exchange(last, now) > kRateWindow) state.shortage = {.since = now + kRateWindow, .last = now};
  if (now < since) return false;
  leastSent = std::min<std::uint64_t>(leastSent, state.sent);
  mostArrived = std::max<std::uint64_t>(mostArrived, arrived);
  if (now - since < kSpacing) return false;
  // Of packets as small as those of sound, what a far end doesn't count would look like a shortage.
  const bool isShort = leastSent > kMostSound && mostArrived * 12 < leastSent * 11;
  state.shortage = {.since = now, .last = now};
  // Where little is reported as lost, the far end merely counts less of each packet, and on a short way there is no
  // queue.
  return isShort && state.lost >= kCongestedLoss && microseconds(state.roundTripTime) > 100ms;
}

std::optional<ZarAbaFeedback> receive(ZarAba& aba, const ZarAbaPacket& packet, std::uint32_t receiveRate) {
  Measured& state = aba.measured;
  const microseconds roundTripTime(packet.timing.roundTripTime);
  const bool lossEvent =
      packet.sessionSequence && state.losses.add(*packet.sessionSequence, roundTripTime, packet.arrival);
  state.delays.add(packet, aba.name.c_str());

  const Clock::Time now = packet.arrival;
  if (!state.firstPacket) state.firstPacket = now;
  if (now - *state.firstPacket < kWarmUp) return std::nullopt;
  const auto spacing = std::min(roundTripTime, kLongestCalculationSpacing);
  if (!lossEvent && state.lastCalculation && now - *state.lastCalculation <= spacing) return std::nullopt;
  state.lastCalculation = now;

  const ZarAbaMeasurement measurement{receiveRate, state.delays.averageDelayDifference(),
                                      state.delays.averageArrivalDifference(), now};
  const std::uint32_t loss = state.losses.rate();
  calculate(aba, state.receive, measurement, loss);
  if (measurement.arrivalDifference < 1us)
    ZAR_LOG(ZarAbaLog, Error, "The arrivalDifference is < 1 us (%" PRId64 " ns) in the feedback message being sent",
            measurement.arrivalDifference.count());
  return ZarAbaFeedback{aba.form,
                        {packet.timing.sendTimestamp, 0, receiveRate, loss, *state.receive.rate},
                        static_cast<std::int32_t>(measurement.delayDifference / 1us),
                        static_cast<std::uint32_t>(measurement.arrivalDifference / 1us)};
}

}  // namespace

bool ZarAbaFeedbackSend(const ZarAbaFeedback& feedback, ZarRtcpSession& rtcp) {
  switch (feedback.form) {
    case ZarAbaFeedbackForm::OldAbafb:
      return ZarRtcpSessionSendOldAbaFeedback(rtcp, feedback.values);
    case ZarAbaFeedbackForm::Abafb:
      return ZarRtcpSessionSendAbaFeedback(rtcp, feedback.values, feedback.averageDelayDifference,
                                           feedback.averageArrivalDifference);
    case ZarAbaFeedbackForm::Albr:
      return ZarRtcpSessionSendAvailableLinkBitrate(rtcp, feedback.values.abaRate);
  }
  return false;
}

std::shared_ptr<ZarAba> ZarAbaConstruct(std::shared_ptr<Clock> clock, std::string name,
                                        std::function<void(const ZarAbaFeedback&)> sendFeedback) {
  return std::shared_ptr<ZarAba>(new ZarAba{std::move(clock), std::move(name), std::move(sendFeedback)});
}

void ZarAbaReset(ZarAba& aba) {
  const std::lock_guard guard(aba.lock);
  aba.measured = {};
}

void ZarAbaSetFeedbackForm(ZarAba& aba, ZarAbaFeedbackForm form) {
  const std::lock_guard guard(aba.lock);
  aba.form = form;
}

void ZarAbaRtpPacketReceived(ZarAba& aba, const ZarAbaPacket& packet, std::uint32_t receiveRate) {
  std::unique_lock guard(aba.lock);
  const auto feedback = receive(aba, packet, receiveRate);
  guard.unlock();
  if (feedback && aba.sendFeedback) aba.sendFeedback(*feedback);
}

std::optional<std::uint32_t> ZarAbaGetReceiveRate(ZarAba& aba) {
  const std::lock_guard guard(aba.lock);
  return aba.measured.receive.rate;
}

void ZarAbaStampPacket(ZarAba& aba, ZarRtpExtensionElements& elements) {
  const std::lock_guard guard(aba.lock);
  elements.timing = {aba.measured.roundTripTime, timestampNow(aba)};
  elements.sessionSequence = ++aba.lastSequence & kMax24Bits;
}

void ZarAbaFeedbackReceived(ZarAba& aba, const ZarRtcpPsfbAfbAbafb& feedback) {
  const std::lock_guard guard(aba.lock);
  const ZarRtcpAbaValues& values = feedback.values;
  aba.measured.hasFeedback = true;
  Side& side = aba.measured.send;
  const std::uint32_t previous = side.rate.value_or(kFirstRate);
  side.rate = previous;
  measureRoundTrip(aba, values);
  if (feedback.averageArrivalDifference == 0) {
    ZAR_LOG(ZarAbaLog, Error, "The average_arrival_difference is zero; not using the ABA feedback");
    return;
  }

  const ZarAbaMeasurement measurement{values.rate, microseconds(feedback.averageDelayDifference),
                                      microseconds(feedback.averageArrivalDifference), aba.clock->now()};
  const bool decided = calculate(aba, side, measurement, values.loss);
  if (overflows(aba.measured, values.rate, measurement.time)) {
    // A little less than arrives, and for long enough that the queue drains.
    side.rate = std::min<std::uint64_t>(*side.rate, std::uint64_t{values.rate} * 9 / 10);
    side.algorithm.lastDecision = measurement.time + 1s;
  }
  ZAR_LOG(ZarAbaLog, Debug,
          decided ? "[%s]: ABA recL delDif %d us, arrDf %u us, rec rate %u, recABA rate %u, plocal ABArate %u, local "
                    "ABArate %u (unchng)"
                  : "[%s]: ABA rec0 delDif %d us, arrDf %u us, rec rate %u, recvABA rate %u  plocal ABArate %u  local "
                    "ABArate %u (unchng)",
          aba.name.c_str(), feedback.averageDelayDifference, feedback.averageArrivalDifference, values.rate,
          values.abaRate, previous, *side.rate);
}

void ZarAbaOldFeedbackReceived(ZarAba& aba, const ZarRtcpRtpfbOldAbafb& feedback) {
  const std::lock_guard guard(aba.lock);
  measureRoundTrip(aba, feedback.values);
  ZAR_LOG(ZarAbaLog, Debug, "[%s]: Old ABA Feedback received with bandwidth %u", aba.name.c_str(),
          feedback.values.abaRate);
  aba.measured.hasFeedback = true;
  aba.measured.send.rate = given(feedback.values.abaRate);
}

void ZarAbaSetSendRate(ZarAba& aba, std::uint32_t rate) {
  const std::lock_guard guard(aba.lock);
  aba.measured.hasFeedback = true;
  aba.measured.send.rate = given(rate);
}

void ZarAbaNoteRates(ZarAba& aba, std::uint32_t sent, std::uint32_t received) {
  const std::lock_guard guard(aba.lock);
  Measured& state = aba.measured;
  const Clock::Time now = aba.clock->now();
  const bool wasHearing = std::exchange(state.received, received) != 0;
  // It may also be the others who pause, again and again. So reports are judged before the next gap counts.
  if (wasHearing && received == 0 && state.gapReported < state.lossJudged) state.gapReported = Clock::Time::max();
  if (!wasHearing && received != 0) state.gapReported = std::min(state.gapReported, now + kGapReport);
  state.sent = sent;
  // Before that, the rate is partly one from before the last judgement.
  if (now - state.lossJudged > 1s) state.mostSent = std::max(state.mostSent, sent);
}

void ZarAbaLossReported(ZarAba& aba, std::optional<std::uint8_t> fraction) {
  const std::lock_guard guard(aba.lock);
  Measured& state = aba.measured;
  const Clock::Time now = aba.clock->now(), last = std::exchange(state.lossReported, now);
  // Where nobody else sends, only the reports that stayed away tell of a gap.
  if (state.received == 0 && last > Clock::Time{} && now - last > kGapReport) state.gapReported = Clock::Time::max();
  state.gapReported = std::min(state.gapReported, now + kGapReport);  // the line is there again, or always was
  if (!fraction) return;
  state.lost = *fraction;
  if (state.hasFeedback) return;
  if (*fraction >= kCongestedLoss && now < state.gapReported) return;
  state.reportedLoss += *fraction;
  ++state.reports;
  if (now - state.lossJudged < kLossSpacing) return;
  state.lossJudged = now;
  const std::uint32_t loss = std::exchange(state.reportedLoss, 0) / std::exchange(state.reports, 0);

  auto& rate = state.send.rate;
  // A shared page has long left when the loss among its packets is reported.
  const std::uint64_t sent = std::max(state.sent, std::exchange(state.mostSent, 0) / 2);
  const std::uint64_t previous = rate.value_or(kFirstRate);
  if (loss >= kCongestedLoss)  // a little less than what has arrived, so that the queue drains
    rate = std::min(previous, sent * (256 - loss) / 256 * 9 / 10);
  else if (rate)  // an idle line proves nothing
    rate = std::max(previous, std::min(previous * 110 / 100, sent * 120 / 100));
}

void ZarAbaRaiseSendRate(ZarAba& aba, std::uint32_t floor) {
  const std::lock_guard guard(aba.lock);
  if (aba.clock->now() < aba.measured.drainsUntil) return;
  if (auto& rate = aba.measured.send.rate) rate = std::max(*rate, floor);
}

std::optional<std::uint32_t> ZarAbaGetSendRate(ZarAba& aba) {
  const std::lock_guard guard(aba.lock);
  return aba.measured.send.rate;
}

microseconds ZarAbaGetRoundTripTime(ZarAba& aba) {
  const std::lock_guard guard(aba.lock);
  return microseconds(aba.measured.roundTripTime);
}
