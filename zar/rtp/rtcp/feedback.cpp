// The feedback of a session: requests that are repeated until they are cleared, and messages that are sent once.
#include <algorithm>

#include "base/zarlog/pacedlog.h"
#include "zar/rtp/rtcp/log.h"
#include "zar/rtp/rtcp/session_impl.h"

using Pending = ZarRtcpSession::Pending;

namespace {

constexpr std::size_t kSuspiciouslyManyPending = 100;
constexpr std::size_t kMaxPending = 256;  // beyond it the oldest is dropped

// Some far ends answer every copy of a NACK or a FIR. On a fast connection that would be dozens of times before the
// first answer arrives, and the flood would lose more packets.
constexpr std::chrono::milliseconds kRepeatInterval{100};

void queue(ZarRtcpSession& session, Pending feedback) {
  if (session.pending.size() == kMaxPending) session.pending.erase(session.pending.begin());
  session.pending.push_back(std::move(feedback));
  session.hasNews = true;
  if (session.pending.size() > kSuspiciouslyManyPending)
    ZAR_LOG_PACED(ZarRtcpFeedbackLog, Warning, "%s: %zu pending RTCP feedback packets.  RTCP feedback stuck?",
                  session.name(), session.pending.size());
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: feedback timer %s pending, %zu pending feedback packets", session.name(),
          session.feedbackTimerPending ? "is" : "is not", session.pending.size());
  ZarRtcpSessionArmFeedback(session);
}

/// Signs the receiver's own feedback and queues it, perhaps in the place of an older one of its kind.
template <class Feedback>
bool sendOwn(ZarRtcpSession& session, Feedback feedback, bool supersedes) {
  if (!session.sendsFeedback()) return false;
  const std::lock_guard guard(session.lock);
  const auto receiver = ZarRtcpSessionFixReceiver(session);
  if (!receiver) return false;
  feedback.senderSsrc = *receiver;
  Pending pending{feedback};
  if constexpr (requires { feedback.values; })
    if (feedback.values.delay == 0) pending.timedSince = session.clock->now();

  const auto older = std::ranges::find_if(
      session.pending, [&](const Pending& each) { return supersedes && holds_alternative<Feedback>(each.feedback); });
  if (older != session.pending.end())
    *older = std::move(pending);
  else
    queue(session, std::move(pending));
  return true;
}

void fillDelay(ZarRtcpSubpacket& feedback, std::chrono::nanoseconds waited) {
  const auto delay = static_cast<std::uint32_t>(waited / std::chrono::microseconds(1));
  if (auto* current = std::get_if<ZarRtcpPsfbAfbAbafb>(&feedback)) current->values.delay = delay;
  if (auto* old = std::get_if<ZarRtcpRtpfbOldAbafb>(&feedback)) old->values.delay = delay;
}

/// What `use` makes of a remote member under the lock; false or 0 for an unknown one.
template <class Use>
auto withRemote(ZarRtcpSession& session, std::uint32_t ssrc, Use use) {
  const std::lock_guard guard(session.lock);
  ZarRtcpRemoteMember* member = session.remotes.find(ssrc);
  return member ? use(*member) : decltype(use(*member))();
}

}  // namespace

bool ZarRtcpSessionHasFeedback(const ZarRtcpSession& session) {
  return !session.pending.empty() ||
         std::ranges::any_of(session.remotes, [](const auto& entry) { return entry.second.hasRequests(); });
}

void ZarRtcpSessionAppendFeedback(ZarRtcpSession& session, std::uint32_t receiver, ZarRtcpPacket& packet) {
  const auto now = session.clock->now();
  // Whoever sees many pictures has news all the time, which mustn't take the old requests along.
  const bool repeats = now >= session.nextRepeat;
  if (repeats) session.nextRepeat = now + kRepeatInterval;
  ZarRtcpPsfbFir fir{.senderSsrc = receiver};
  for (auto& [ssrc, member] : session.remotes)
    if (member.firPending && (!std::exchange(member.firSent, true) || repeats))
      fir.entries.push_back({ssrc, member.firSequence});
  if (!fir.entries.empty()) packet.emplace_back(std::move(fir));
  for (auto& [ssrc, member] : session.remotes) member.nacks.appendNackPackets(receiver, ssrc, repeats, packet);

  for (auto& [feedback, timedSince] : session.pending) {
    if (timedSince) fillDelay(feedback, now - *timedSince);
    packet.push_back(std::move(feedback));
  }
  session.pending.clear();
  session.hasNews = false;
}

void ZarRtcpSessionShowReceived(ZarRtcpSession& session, const ZarRtcpPsfbAfbShow& show) {
  const ZarRtcpPsfbAfbShowAck ack{
      .senderSsrc = show.mediaSsrc, .showSenderSsrc = show.senderSsrc, .sequence = show.sequence};
  for (Pending& each : session.pending) {
    auto* older = std::get_if<ZarRtcpPsfbAfbShowAck>(&each.feedback);
    if (!older || older->senderSsrc != ack.senderSsrc) continue;
    if (older->showSenderSsrc != ack.showSenderSsrc) {
      ZAR_LOG(ZarRtcpFeedbackLog, Info,
              "%s: acknowledging a SHOW for ssrc %u from remote SHOW sender %u (seq %d), when an ACK for a SHOW from "
              "sender %u (seq %d) is already pending.  Ignoring old SHOW.",
              session.name(), show.mediaSsrc, show.senderSsrc, show.sequence, older->showSenderSsrc, older->sequence);
    } else if (static_cast<std::int8_t>(ack.sequence - older->sequence) > 0) {
      ZAR_LOG(
          ZarRtcpFeedbackLog, Debug,
          "%s: sending acknowledgment for SHOW for ssrc %u with seq %d, updating pending acknowledgment with seq %d.",
          session.name(), show.mediaSsrc, show.sequence, older->sequence);
    } else {
      ZAR_LOG(ZarRtcpFeedbackLog, Debug,
              "%s: not acknowledging a SHOW for ssrc %u with seq %d, when an ACK for a SHOW with seq %d is already "
              "pending.",
              session.name(), show.mediaSsrc, show.sequence, older->sequence);
      return;
    }
    *older = ack;
    return;
  }
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: sending SHOW ACK mediaSource:%u seq:%d", session.name(), show.mediaSsrc,
          show.sequence);
  queue(session, {ack});
}

// A session repeats no SHOW by itself, so an acknowledgement is its owner's business.
void ZarRtcpSessionShowAckReceived(ZarRtcpSession& session, const ZarRtcpPsfbAfbShowAck& ack) {
  if (!session.remotes.find(ack.senderSsrc)) {
    ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: Got SHOW ACK for unknown remote source %u; ignoring.", session.name(),
            ack.senderSsrc);
    return;
  }
  if (session.receiver != ack.showSenderSsrc)
    ZAR_LOG(ZarRtcpFeedbackLog, Info,
            "%s: Received SHOW ACK with show sender %u when local receiver is %u.  Local receiver change?",
            session.name(), ack.showSenderSsrc, session.receiver.value_or(0));
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: Got SHOW ACK for remote source %u which is not sending show; ignoring.",
          session.name(), ack.senderSsrc);
}

bool ZarRtcpSessionSendFir(ZarRtcpSession& session, std::uint32_t ssrc) {
  if (!session.sendsFeedback()) return false;
  const std::lock_guard guard(session.lock);
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: sending FIR for source %u, feedback timer %s pending", session.name(), ssrc,
          session.feedbackTimerPending ? "is" : "is not");
  ZarRtcpRemoteMember& member = session.remotes.findOrAdd(ssrc);
  member.firPending = true;
  member.firSent = false;
  ++member.firSequence;
  session.hasNews = true;
  ZarRtcpSessionArmFeedback(session);
  return true;
}

bool ZarRtcpSessionIsFirPending(ZarRtcpSession& session, std::uint32_t ssrc) {
  return withRemote(session, ssrc, [](auto& member) { return member.firPending; });
}

bool ZarRtcpSessionClearFir(ZarRtcpSession& session, std::uint32_t ssrc) {
  const bool wasPending =
      withRemote(session, ssrc, [](auto& member) { return std::exchange(member.firPending, false); });
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: Got Intra, %s for source %u", session.name(),
          wasPending ? "stopping FIR" : "no FIR pending", ssrc);
  return session.sendsFeedback();
}

bool ZarRtcpSessionSetNackWindow(ZarRtcpSession& session, std::uint32_t ssrc, std::size_t window) {
  return session.sendsFeedback() && withRemote(session, ssrc, [&](auto& member) {
           member.nacks.setWindow(window);
           return true;
         });
}

bool ZarRtcpSessionSendNack(ZarRtcpSession& session, std::uint32_t ssrc, std::uint16_t sequence) {
  return withRemote(session, ssrc, [&](auto& member) {
    ZAR_LOG(ZarRtpNackLog, Debug, "%s: Sending NACKs for source %u packet %d", session.name(), ssrc, sequence);
    session.nacksUnscheduled = session.hasNews = true;
    return member.nacks.request(sequence);
  });
}

bool ZarRtcpSessionIsNackPending(ZarRtcpSession& session, std::uint32_t ssrc, std::uint16_t sequence) {
  return withRemote(session, ssrc, [&](auto& member) { return member.nacks.isPending(sequence); });
}

bool ZarRtcpSessionClearNack(ZarRtcpSession& session, std::uint32_t ssrc, std::uint16_t sequence) {
  return withRemote(session, ssrc, [&](auto& member) {
    if (member.nacks.hasRequests()) {
      ZAR_LOG(ZarRtpNackLog, Debug, "%s: Clearing NACKs for source %u packet %d", session.name(), ssrc, sequence);
      member.nacks.clear(sequence);
    } else {
      ZAR_LOG(ZarRtpNackLog, Debug, "%s: No active NACKs for source %u", session.name(), ssrc);
    }
    return true;
  });
}

void ZarRtcpSessionClearAllFeedback(ZarRtcpSession& session, std::uint32_t ssrc) {
  withRemote(session, ssrc, [](auto& member) { member.clearRequests(); });
}

bool ZarRtcpSessionSendAbaFeedback(ZarRtcpSession& session, const ZarRtcpAbaValues& values,
                                   std::int32_t averageDelayDifference, std::uint32_t averageArrivalDifference) {
  ZAR_LOG(ZarRtcpFeedbackLog, Debug,
          "%s: sending ABAFB ts:%u delay:%u rate:%u loss:%u aba rate:%u avg dd:%d avg_arrival_diff:%u", session.name(),
          values.timestamp, values.delay, values.rate, values.loss, values.abaRate, averageDelayDifference,
          averageArrivalDifference);
  return sendOwn(session, ZarRtcpPsfbAfbAbafb{0, 0, values, averageDelayDifference, averageArrivalDifference}, true);
}

bool ZarRtcpSessionSendOldAbaFeedback(ZarRtcpSession& session, const ZarRtcpAbaValues& values) {
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: sending Old ABAFB ts:%u delay:%u rate:%u loss:%u", session.name(),
          values.timestamp, values.delay, values.rate, values.loss);
  return sendOwn(session, ZarRtcpRtpfbOldAbafb{.values = values}, false);
}

bool ZarRtcpSessionSendAvailableLinkBitrate(ZarRtcpSession& session, std::uint32_t bitsPerSecond) {
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: sending ALBR br:%u", session.name(), bitsPerSecond);
  return sendOwn(session, ZarRtcpPsfbAfbAlbr{.bitrate = bitsPerSecond}, true);
}

bool ZarRtcpSessionSendFeedback(ZarRtcpSession& session, ZarRtcpSubpacket feedback) {
  // One that can't be written would take the others of its compound packet with it.
  if (!session.sendsFeedback() || ZarRtcpSubpacketGetPacketLength(feedback) == 0) return false;
  const std::lock_guard guard(session.lock);
  queue(session, {std::move(feedback)});
  return true;
}

std::uint32_t ZarRtcpSessionGetNumNacksSent(ZarRtcpSession& session, std::uint32_t ssrc) {
  return withRemote(session, ssrc, [](auto& member) { return member.nacks.nacksSent(); });
}

std::uint32_t ZarRtcpSessionGetLossFraction(ZarRtcpSession& session, std::uint32_t ssrc) {
  return withRemote(session, ssrc, [](auto& member) {
    return member.nacks.enabled() ? member.nacks.lossFraction() : member.reception.lossFraction();
  });
}

std::optional<std::chrono::nanoseconds> ZarRtcpSessionGetRoundTripTime(ZarRtcpSession& session, std::uint32_t ssrc) {
  return withRemote(session, ssrc, [](auto& member) { return member.roundTripTime; });
}
