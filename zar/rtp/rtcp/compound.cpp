// The three compound packets that a session sends, and how they are cut into datagrams.
#include <algorithm>

#include "zar/rtp/rtcp/log.h"
#include "zar/rtp/rtcp/session_impl.h"

namespace {

constexpr std::size_t kOverhead = 28;  // IP and UDP
constexpr std::size_t kMaxDatagram = 1300 - kOverhead;
constexpr std::size_t kMaxSdes = kMaxDatagram - 8;  // behind an empty RR
constexpr std::size_t kMaxListed = 15;              // blocks, chunks or sources in one subpacket
constexpr std::size_t kManyLocalMembers = 64;       // above this the silent ones are not described

/// What RFC 3550 wants before feedback and BYE: a report and the CNAME.
std::optional<ZarRtcpPacket> minimalPrefix(ZarRtcpSession& session, std::uint32_t receiver) {
  const ZarRtcpSdesItem* cname = session.locals.at(receiver).cname();
  if (cname) return ZarRtcpPacket{ZarRtcpRr{receiver}, ZarRtcpSdes{{{receiver, {*cname}}}}};
  ZAR_LOG(ZarRtcpLog, Error, "%s: Local receiver does not have a CNAME", session.name());
  return std::nullopt;
}

std::optional<ZarRtcpPacket> prefixFor(ZarRtcpSession& session, std::uint32_t receiver, const ZarRtcpSubpacket& first) {
  if (session.isReducedSize() || holds_alternative<ZarRtcpSr>(first) || holds_alternative<ZarRtcpRr>(first))
    return ZarRtcpPacket{};
  if (holds_alternative<ZarRtcpSdes>(first)) return ZarRtcpPacket{ZarRtcpRr{receiver}};
  return minimalPrefix(session, receiver);
}

void send(ZarRtcpSession& session, std::uint32_t receiver, const ZarRtcpPacket& packet) {
  std::size_t sent = 0;
  for (std::size_t next = 0; next < packet.size();) {
    const char* which = next == 0 ? "" : "followon ";
    const auto prefix = next == 0 ? ZarRtcpPacket{} : prefixFor(session, receiver, packet[next]);
    ZarBytes datagram;
    if (!prefix || !ZarRtcpPacketGetPartialNetworkPacket(packet, next, kMaxDatagram, *prefix, datagram)) {
      ZAR_LOG(ZarRtcpLog, Error, "%s: Couldn't build %s for %sRTCP packet", session.name(),
              prefix ? "network packet" : "prefix subpackets", which);
      break;
    }
    sent += datagram.size() + kOverhead;
    if (session.callbacks.sendPacket)
      session.notifier.post([self = session.shared_from_this(), datagram = std::move(datagram)] {
        self->callbacks.sendPacket(datagram);
      });
  }
  if (sent > 0) session.schedule.countSent(sent);
}

void appendChunk(ZarRtcpPacket& packet, ZarRtcpSdesChunk chunk) {
  auto* open = std::get_if<ZarRtcpSdes>(&packet.back());
  if (open && open->chunks.size() < kMaxListed) {
    open->chunks.push_back(chunk);
    if (ZarRtcpSubpacketGetPacketLength(packet.back()) <= kMaxSdes) return;
    open->chunks.pop_back();
  }
  packet.emplace_back(ZarRtcpSdes{{std::move(chunk)}});
}

void appendBlock(ZarRtcpPacket& packet, std::uint32_t receiver, const ZarRtcpReportBlock& block) {
  auto* sr = std::get_if<ZarRtcpSr>(&packet.back());
  auto& blocks = sr ? sr->blocks : std::get<ZarRtcpRr>(packet.back()).blocks;
  if (blocks.size() < kMaxListed)
    blocks.push_back(block);
  else
    packet.emplace_back(ZarRtcpRr{receiver, {block}});
}

void abandonRequests(ZarRtcpSession& session, std::uint32_t ssrc, ZarRtcpRemoteMember& member) {
  if (!member.hasRequests()) return;
  member.clearRequests();
  if (session.callbacks.abandonedFeedback)
    session.notifier.post([self = session.shared_from_this(), ssrc] { self->callbacks.abandonedFeedback(ssrc); });
}

}  // namespace

void ZarRtcpSessionSendRegular(ZarRtcpSession& session) {
  const auto receiver = ZarRtcpSessionFixReceiver(session);
  if (!receiver) {
    ZAR_LOG(ZarRtcpLog, Error, "%s: Couldn't build RTCP packet", session.name());
    return;
  }
  const auto now = session.clock->now();

  std::vector<ZarRtcpSdesChunk> chunks;
  for (const auto& [ssrc, member] : session.locals) {
    const bool described = session.locals.size() <= kManyLocalMembers || member.sentSinceReport() || ssrc == receiver;
    if (described && !member.items().empty()) chunks.push_back({ssrc, member.items()});
  }

  ZarRtcpLocalMember& own = session.locals.at(*receiver);
  ZarRtcpPacket packet{own.sentSinceReport() ? ZarRtcpSubpacket(own.report(*receiver, now)) : ZarRtcpRr{*receiver}};
  std::size_t remoteSenders = 0, localSenders = 0;
  for (auto& [ssrc, member] : session.remotes) {
    if (member.reception.receivedSinceReport()) {
      appendBlock(packet, *receiver, member.reception.report(ssrc, now));
      ++remoteSenders;
    } else {
      abandonRequests(session, ssrc, member);
    }
  }
  for (auto& [ssrc, member] : session.locals) {
    if (!member.sentSinceReport()) continue;
    packet.emplace_back(member.report(ssrc, now));
    ++localSenders;
  }
  for (ZarRtcpSdesChunk& chunk : chunks) appendChunk(packet, std::move(chunk));
  session.nextRepeat = now;  // reports are rare, and have them all
  ZarRtcpSessionAppendFeedback(session, *receiver, packet);

  ZAR_LOG(ZarRtcpLog, Debug,
          "%s: Built regular RTCP packet, %zu subpackets: %zu local members (%zu extra local senders), %zu remote "
          "members (%zu remote senders)",
          session.name(), packet.size(), session.locals.size(), localSenders, session.remotes.size(), remoteSenders);
  send(session, *receiver, packet);
}

void ZarRtcpSessionSendFeedbackPacket(ZarRtcpSession& session) {
  const auto receiver = ZarRtcpSessionFixReceiver(session);
  std::optional<ZarRtcpPacket> packet;
  if (receiver) packet = session.isReducedSize() ? ZarRtcpPacket{} : minimalPrefix(session, *receiver);
  if (!packet) {
    ZAR_LOG(ZarRtcpFeedbackLog, Error, "%s: Couldn't build RTCP packet", session.name());
    return;
  }
  ZarRtcpSessionAppendFeedback(session, *receiver, *packet);
  ZAR_LOG(ZarRtcpFeedbackLog, Debug, "%s: Built RTCP feedback packet, %zu subpackets", session.name(), packet->size());
  send(session, *receiver, *packet);
}

void ZarRtcpSessionSendBye(ZarRtcpSession& session, const std::vector<std::uint32_t>& leaving,
                           std::string_view reason) {
  const auto receiver = ZarRtcpSessionFixReceiver(session);
  if (!receiver) return;
  ZarRtcpPacket packet{ZarRtcpRr{*receiver}};
  for (const std::uint32_t ssrc : leaving)
    if (const ZarRtcpSdesItem* cname = session.locals.at(ssrc).cname()) appendChunk(packet, {ssrc, {*cname}});
  for (std::size_t i = 0; i < leaving.size(); ++i) {
    if (i % kMaxListed == 0) packet.emplace_back(ZarRtcpBye{.reason = std::string(reason)});
    std::get<ZarRtcpBye>(packet.back()).sources.push_back(leaving[i]);
  }
  send(session, *receiver, packet);
}
