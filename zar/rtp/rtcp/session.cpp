// The life of an RTCP session, its timers and its members, and what it takes from the packets that pass.
#include <cinttypes>

#include "base/zarlog/pacedlog.h"
#include "base/zartask/handle.h"
#include "zar/rtp/rtcp/log.h"
#include "zar/rtp/rtcp/session_impl.h"

using ovra5::Clock;
using State = ZarRtcpSession::State;

namespace {

constexpr std::chrono::seconds kAvpRegularInterval{5};
constexpr std::size_t kMaxText = 255;

void armTimers(ZarRtcpSession& session) {
  ZarTimerStartAt(*session.regularTimer, session.schedule.nextRegular());
  if (ZarRtcpSessionHasFeedback(session)) ZarRtcpSessionArmFeedback(session);
}

void regularTimerExpired(ZarRtcpSession& session) {
  const ZarNotifier::Lock guard(session.notifier, session.lock);
  if (session.state != State::Started) return;
  ZarRtcpSchedule& schedule = session.schedule;
  const Clock::Time now = session.clock->now();
  // Feedback may have put the report off since the timer was set.
  if (now >= schedule.nextRegular()) {
    ZarRtcpSessionSendRegular(session);
    schedule.regularSent(now);
    if (schedule.feedbackInterval() > schedule.regularInterval())
      ZAR_LOG(ZarRtcpLog, Warning,
              "%s: RTCP feedback interval %s is greater than regular interval %s, avgRtcpBits=%" PRIu64 ", bw=%" PRIu64,
              session.name(), ZarDurationFormat(schedule.feedbackInterval()).c_str(),
              ZarDurationFormat(schedule.regularInterval()).c_str(), schedule.averageSize() * 8, schedule.bandwidth());
    ZAR_LOG(ZarRtcpLog, Debug, "%s: avgRtcpSize=%" PRIu64 ", bw=%" PRIu64 ", interval=%s, next regular RTCP in %s",
            session.name(), schedule.averageSize(), schedule.bandwidth(),
            ZarDurationFormat(schedule.feedbackInterval()).c_str(),
            ZarDurationFormat(schedule.nextRegular() - now).c_str());
  }
  armTimers(session);
}

void feedbackTimerExpired(ZarRtcpSession& session) {
  const ZarNotifier::Lock guard(session.notifier, session.lock);
  session.feedbackTimerPending = false;
  if (session.state != State::Started || !ZarRtcpSessionHasFeedback(session)) return;
  if (session.hasNews || session.clock->now() >= session.nextRepeat) ZarRtcpSessionSendFeedbackPacket(session);
  session.schedule.feedbackSent();
  if (ZarRtcpSessionHasFeedback(session)) ZarRtcpSessionArmFeedback(session);
}

bool start(ZarRtcpSession& session) {
  if (session.schedule.bandwidth() == 0) {
    ZAR_LOG(ZarRtcpLog, Debug, "%s: session bandwidth == 0, RTCP not started", session.name());
    return false;
  }
  if (std::exchange(session.state, State::Started) == State::Started) return true;
  session.schedule.start(session.clock->now());
  session.feedbackTimerPending = false;
  ZAR_LOG(ZarRtcpLog, Info, "%s: RTCP started, next regular RTCP=now", session.name());
  armTimers(session);
  return true;
}

/// The first half of stopping, under the lock. `stopTimers` follows without it.
void halt(ZarRtcpSession& session) {
  session.state = State::Stopped;
  session.remotes.clear();
}

void stopTimers(ZarRtcpSession& session) {
  ZarTimerStop(*session.regularTimer);
  ZarTimerStop(*session.feedbackTimer);
  // If the session was started again since `halt`, its timers have just been stopped, and are set again.
  const std::lock_guard guard(session.lock);
  session.feedbackTimerPending = false;
  if (session.state == State::Started) armTimers(session);
}

/// Says goodbye for one member, or for all.
bool removeLocals(ZarRtcpSession& session, std::optional<std::uint32_t> only, std::string_view reason) {
  if (reason.size() > kMaxText) {
    ZAR_LOG(ZarRtcpLog, Error, "Length of bye subpacket reason is greater than 255");
    return false;
  }
  const auto self = session.shared_from_this();
  {
    const ZarNotifier::Lock guard(session.notifier, session.lock);
    std::vector<std::uint32_t> leaving;
    for (const auto& [ssrc, member] : session.locals)
      if (only.value_or(ssrc) == ssrc) leaving.push_back(ssrc);
    if (only && leaving.empty()) return false;
    if (session.state == State::Started) ZarRtcpSessionSendBye(session, leaving, reason);
    for (const std::uint32_t ssrc : leaving) session.locals.erase(ssrc);
    if (session.receiver && !session.locals.contains(*session.receiver)) session.receiver.reset();
    if (only && session.callbacks.localMemberRemoved)
      session.notifier.post([self, ssrc = *only] { self->callbacks.localMemberRemoved(ssrc); });
    if (!session.locals.empty()) return true;
    halt(session);
  }
  stopTimers(session);
  return true;
}

/// Lends the storage of the last received packet, to avoid allocations. While it is in use, other packets get new
/// storage.
class ReusedPacket {
 public:
  explicit ReusedPacket(ZarRtcpSession& session) : session_(session) { swap(); }
  ReusedPacket(const ReusedPacket&) = delete;
  ReusedPacket& operator=(const ReusedPacket&) = delete;
  ~ReusedPacket() { swap(); }

  ZarRtcpPacket& operator*() { return packet_; }

 private:
  void swap() {
    const std::lock_guard guard(session_.lock);
    packet_.swap(session_.spare);
  }

  ZarRtcpSession& session_;
  ZarRtcpPacket packet_;
};

/// What the session itself takes from a subpacket.
struct SubpacketHandler {
  ZarRtcpSession& session;
  Clock::Time arrival;

  void measure(std::uint32_t reporter, const std::vector<ZarRtcpReportBlock>& blocks) const {
    for (const ZarRtcpReportBlock& block : blocks) {
      auto& estimate = session.remotes.findOrAdd(reporter).roundTripTime;
      const auto local = session.locals.find(block.ssrc);
      if (local == session.locals.end()) continue;
      if (const auto sample = local->second.roundTripTime(block, arrival))
        estimate = estimate ? *estimate + (*sample - *estimate) / 8 : *sample;
    }
  }

  void operator()(const ZarRtcpSr& report) const {
    session.remotes.findOrAdd(report.ssrc).reception.senderReportReceived(report, arrival);
    measure(report.ssrc, report.blocks);
  }
  void operator()(const ZarRtcpRr& report) const { measure(report.ssrc, report.blocks); }

  void operator()(const ZarRtcpSdes& description) const {
    for (const auto& [ssrc, items] : description.chunks) {
      std::string& cname = session.remotes.findOrAdd(ssrc).cname;
      for (const auto& [type, value] : items) {
        if (type != ZarRtcpSdesType::Cname || value == cname) continue;
        if (!cname.empty())
          ZAR_LOG_PACED(ZarRtcpLog, Warning, "%s: Remote member %u changed CNAMEs (was %s, now %s) -- SSRC collision?",
                        session.name(), ssrc, cname.c_str(), value.c_str());
        cname = value;
      }
    }
  }

  void operator()(const ZarRtcpBye& bye) const {
    for (const std::uint32_t ssrc : bye.sources)
      if (session.remotes.erase(ssrc) && session.callbacks.remoteMemberRemoved)
        session.notifier.post([self = session.shared_from_this(), ssrc] { self->callbacks.remoteMemberRemoved(ssrc); });
  }

  void operator()(const ZarRtcpPsfbAfbShow& show) const { ZarRtcpSessionShowReceived(session, show); }
  void operator()(const ZarRtcpPsfbAfbShowAck& ack) const { ZarRtcpSessionShowAckReceived(session, ack); }
  void operator()(const auto&) const {}
};

}  // namespace

ZarRtcpSession::ZarRtcpSession(std::shared_ptr<Clock> givenClock, ZarRtcpSessionSettings givenSettings,
                               ZarRtcpSessionCallbacks givenCallbacks)
    : clock(std::move(givenClock)),
      settings(std::move(givenSettings)),
      callbacks(std::move(givenCallbacks)),
      schedule(sendsFeedback() ? settings.regularInterval : kAvpRegularInterval, settings.bandwidth,
               settings.seed.value_or(clock->now().time_since_epoch().count())) {}

std::shared_ptr<ZarRtcpSession> ZarRtcpSessionConstruct(std::shared_ptr<Clock> clock, ZarRtcpSessionSettings settings,
                                                        ZarRtcpSessionCallbacks callbacks) {
  const auto session = std::make_shared<ZarRtcpSession>(clock, std::move(settings), std::move(callbacks));
  session->regularTimer = ZarTimerConstructFor(clock, session, regularTimerExpired);
  session->feedbackTimer = ZarTimerConstructFor(clock, session, feedbackTimerExpired);
  return ZarHandleConstruct(session, [](ZarRtcpSession& ending) {
    ZarRtcpSessionStopRtcp(ending);
    ending.notifier.close();
  });
}

std::optional<std::uint32_t> ZarRtcpSessionFixReceiver(ZarRtcpSession& session) {
  if (session.locals.empty())
    ZAR_LOG(ZarRtcpLog, Debug, "%s: No local member available to be RTCP receiver", session.name());
  else if (!session.receiver)
    session.receiver = session.locals.begin()->first;
  return session.receiver;
}

void ZarRtcpSessionArmFeedback(ZarRtcpSession& session) {
  if (session.state != State::Started || session.feedbackTimerPending) return;
  const auto due = session.schedule.scheduleFeedback(session.clock->now());
  if (!due) return;
  session.feedbackTimerPending = true;
  ZarTimerStartAt(*session.feedbackTimer, *due);
}

bool ZarRtcpSessionStartRtcp(ZarRtcpSession& session) {
  const std::lock_guard guard(session.lock);
  return start(session);
}

void ZarRtcpSessionStopRtcp(ZarRtcpSession& session) {
  {
    const std::lock_guard guard(session.lock);
    halt(session);
  }
  stopTimers(session);
}

void ZarRtcpSessionSetSessionBandwidth(ZarRtcpSession& session, std::uint64_t bitsPerSecond) {
  std::unique_lock guard(session.lock);
  const std::uint64_t before = session.schedule.bandwidth();
  session.schedule.setBandwidth(bitsPerSecond);
  if (before == 0 && bitsPerSecond != 0) {
    ZAR_LOG(ZarRtcpLog, Info, "%s: Starting RTCP session due to bandwidth change, old bw=0, new bw=%" PRIu64,
            session.name(), bitsPerSecond);
    start(session);
  } else if (bitsPerSecond == 0 && session.state == State::Started) {
    ZAR_LOG(ZarRtcpLog, Info, "%s: Stopping RTCP sessiondue to bandwidth change, old bw=%" PRIu64 ", new bw=0",
            session.name(), before);
    halt(session);
    guard.unlock();
    stopTimers(session);
  }
}

void ZarRtcpSessionRtpSent(ZarRtcpSession& session, const ZarRtpHeader& header, std::size_t payloadSize,
                           std::optional<std::chrono::system_clock::time_point> captured, std::uint32_t clockRate) {
  const Clock::Time now = session.clock->now();
  const std::lock_guard guard(session.lock);
  session.locals[header.ssrc].sent(header, payloadSize, captured, clockRate, now);
}

void ZarRtcpSessionRtpReceived(ZarRtcpSession& session, const ZarRtpHeader& header, Clock::Time arrival,
                               std::uint32_t clockRate) {
  const std::lock_guard guard(session.lock);
  ZarRtcpRemoteMember& member = session.remotes.findOrAdd(header.ssrc);
  // After a restart of the stream, the NACK window would take the new sequence numbers for old ones.
  if (member.reception.received(header, arrival, clockRate)) member.nacks.reset();
  member.nacks.received(header.sequence);
  if (std::exchange(session.nacksUnscheduled, false)) ZarRtcpSessionArmFeedback(session);
}

bool ZarRtcpSessionRtcpReceived(ZarRtcpSession& session, ZarByteView datagram, Clock::Time arrival) {
  const auto self = session.shared_from_this();
  ReusedPacket packet(session);
  if (!ZarRtcpPacketAssignFromBuffer(*packet, datagram)) {
    ZAR_LOG(ZarRtcpLog, Debug, "%s: RTCP packet failed to parse.", session.name());
    return false;
  }
  {
    const ZarNotifier::Lock guard(session.notifier, session.lock);
    if (session.state == State::Stopped) return false;
    for (const ZarRtcpSubpacket& subpacket : *packet) std::visit(SubpacketHandler{session, arrival}, subpacket);
  }
  if (session.callbacks.packetReceived) session.callbacks.packetReceived(*packet, arrival);
  if (session.callbacks.subpacketReceived)
    for (const ZarRtcpSubpacket& subpacket : *packet) session.callbacks.subpacketReceived(subpacket);
  return true;
}

void ZarRtcpSessionSetLocalMemberSdesItem(ZarRtcpSession& session, std::uint32_t ssrc, ZarRtcpSdesType type,
                                          std::string_view text) {
  const std::string value(text.substr(0, kMaxText));
  const std::lock_guard guard(session.lock);
  const std::string before = session.locals[ssrc].setItem(type, value);
  if (type == ZarRtcpSdesType::Cname && !before.empty() && before != value)
    ZAR_LOG(ZarRtcpLog, Warning, "%s: local source %u changed CNAME (was %s, now %s)", session.name(), ssrc,
            before.c_str(), value.c_str());
}

void ZarRtcpSessionSetLocalReceiver(ZarRtcpSession& session, std::uint32_t ssrc) {
  const std::lock_guard guard(session.lock);
  session.locals.try_emplace(ssrc);
  session.receiver = ssrc;
}

std::optional<std::uint32_t> ZarRtcpSessionGetLocalReceiver(ZarRtcpSession& session) {
  const std::lock_guard guard(session.lock);
  return ZarRtcpSessionFixReceiver(session);
}

std::size_t ZarRtcpSessionGetNumLocalMembers(ZarRtcpSession& session) {
  const std::lock_guard guard(session.lock);
  return session.locals.size();
}

bool ZarRtcpSessionRemoveLocalMember(ZarRtcpSession& session, std::uint32_t ssrc, std::string_view reason) {
  return removeLocals(session, ssrc, reason);
}

bool ZarRtcpSessionRemoveAllLocalMembers(ZarRtcpSession& session, std::string_view reason) {
  return removeLocals(session, std::nullopt, reason);
}
