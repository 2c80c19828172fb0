/*
 * Takes the RTP and RTCP that clients send and forwards media to the subscribers of each source.
 * receiveRtp() finds the source by SSRC, lets its repair restore packets and gives them to
 * distribute(), which stores them in the history and sends them on with the receiver's payload
 * type and the router's own SSRC and sequence numbers. Feedback from viewers goes through the
 * take() overloads and is answered from the history or turned into a key frame request. Nothing
 * here locks: the callers hold the state's lock.
 */
#include <algorithm>

#include "loopback/router/media/state.h"
#include "zar/client/feedbackrules.h"
#include "zar/codecs/payload/red.h"
#include "zar/codecs/plugins.h"
#include "zar/mediapayload/connection/offer.h"
#include "zar/rtp/rtx.h"

namespace loopback {
namespace {

using namespace std::chrono_literals;
using State = MediaRouter::State;
using Packet = RoutedSource::Packet;
using Description = ZarMediaConnectionDescription;

constexpr auto kIntraRequestLife = 500ms;
constexpr auto kViewersPatience = 500ms;   // after this it asks for a key frame, and a resent packet is useless
constexpr auto kLongestWait = 1s;          // for a packet that its sender is asked for
constexpr auto kOldestResent = 2s;         // whoever misses older ones is better served by a key frame
constexpr std::size_t kMostMissing = 128;  // more are an outage, after which a key frame is better too
constexpr double kLevelSmoothing = 0.1;    // with packets of 20 ms, over about a syllable

// The secondary SSRC matches too, so retransmissions are credited to the source they repair.
RoutedSource* findOffered(MediaClient& client, std::uint32_t ssrc) {
  const auto found = std::ranges::find_if(client.sources, [&](const RoutedSource& source) {
    return source.offered.stream().ssrc == ssrc || source.offered.stream().secondarySsrc == ssrc;
  });
  return found == client.sources.end() ? nullptr : &*found;
}

void count(MediaCounts::Flow& flow, const ZarRtpPacket& packet) {
  ++flow.packets;
  flow.bytes += packet.bytes().size();
}

ZarRtcpSession& rtcpToSender(const RoutedSource& source) {
  return ZarMediaConnectionGetRtcpSession(source.sender.connectionFor(source.offered.type));
}

// Sequence numbers continue over a pause, so a receiver doesn't notice missing frames that later ones refer to. Hence
// forwarding begins only where a decoder can.
bool canBeginWith(const Packet& packet) { return ZarCodecCanBeginWith(*packet.codec, packet.rtp.bytes()); }

// Null when the receiver has no payload type for the codec inside it.
ZarPayload payloadFor(const Packet& packet, const Description& receiver) {
  // The blocks inside RED carry payload types of their own, which are the sender's numbers. If it
  // uses 111 and the receiver 96 for the inner codec, the blocks are rewritten to 96. Blocks that
  // can't be read also give null.
  if (!ZarCodecIsNamed(*packet.codec, "RED") || packet.codec->bound.empty()) return packet.rtp.payload;
  auto blocks = ZarRedRead(packet.rtp.bytes());
  const auto number = ZarMediaConnectionDescriptionFindNumber(receiver, *packet.codec->bound.front());
  if (!blocks || !number) return nullptr;
  for (auto& block : *blocks) block.payloadType = *number;
  return ZarPayloadConstruct(ZarRedWrite(*blocks));
}

void send(RoutedSource& source, MediaClient& receiver, std::int64_t number, const Packet& packet, bool again) {
  Subscription& subscription = source.subscriptions.at(&receiver);
  ZarMediaConnection& connection = receiver.connectionFor(source.offered.type);
  const auto remote = ZarMediaConnectionGetRemoteDescription(connection);
  const auto payloadType = remote ? ZarMediaConnectionDescriptionFindNumber(*remote, *packet.codec) : std::nullopt;
  const ZarPayload payload = payloadType ? payloadFor(packet, *remote) : nullptr;
  if (!payload) return;

  const ZarRtpHeader& original = packet.rtp.header;
  subscription.highestSent = std::max(subscription.highestSent, std::optional(number + subscription.shift));
  // The cast keeps the low 16 bits: number 70000 with a shift of 0 leaves as 4464.
  ZarOutgoingPacket outgoing{{{original.marker, *payloadType, static_cast<std::uint16_t>(number + subscription.shift),
                               original.timestamp, source.routed.ssrc},
                              payload},
                             packet.energy};
  if (!again) outgoing.captured = source.clock.presentationTime(original.timestamp, packet.codec->clockRate);

  const auto local = ZarMediaConnectionGetLocalDescription(connection);
  // With RTX the packet leaves on the secondary SSRC with a sequence of its own, and the original
  // number travels inside the payload. Without it the packet is repeated under its old number.
  const auto rtx = again && ZarMediaConnectionDescriptionFindRtxNumber(*local, *packet.codec)
                       ? ZarMediaConnectionDescriptionFindRtxNumber(*remote, *packet.codec)
                       : std::nullopt;
  if (rtx)
    outgoing.packet = {
        {original.marker, *rtx, ++subscription.rtxSequence, original.timestamp, *source.routed.secondarySsrc},
        ZarRtxWrap(outgoing.packet)};
  count(receiver.counts.sent[source.offered.type], outgoing.packet);
  ZarMediaConnectionSendRtp(connection, outgoing);
}

// Also sends the later packets that have arrived before the first one.
void begin(RoutedSource& source, MediaClient& receiver, std::int64_t first) {
  Subscription& subscription = source.subscriptions.at(&receiver);
  subscription.from = first;
  // Makes the first packet follow the last one sent: after 500, a start at 700 gives a shift of
  // -199, and 700 leaves as 501.
  if (subscription.highestSent) subscription.shift = *subscription.highestSent + 1 - first;
  for (std::int64_t number = first; number <= source.history.latest(); ++number)
    if (const auto& packet = *source.history.find(number)) send(source, receiver, number, *packet, false);
}

// The router sends NACKs by itself. Waiting for a viewer's would add that viewer's round trip, and its losses.
void askForPacketsBefore(RoutedSource& source, std::int64_t number, ovra5::Clock::Time now) {
  // Must run before the history advances, since the gap is measured from its latest number: with
  // 100 there and 104 arriving, 101 to 103 are asked for.
  const std::int64_t first = source.history.latest() + 1;
  if (!source.isVideo() || !source.history.started() || number <= first) return;
  if (source.missing.size() + (number - first) > kMostMissing) return;
  const std::uint32_t ssrc = source.offered.stream().ssrc;
  ZarRtcpSessionSetNackWindow(rtcpToSender(source), ssrc, source.history.size());
  for (std::int64_t missed = first; missed < number; ++missed) {
    source.missing.emplace(missed, now);
    ZarRtcpSessionSendNack(rtcpToSender(source), ssrc, static_cast<std::uint16_t>(missed));
  }
}

void stopAskingFor(RoutedSource& source, std::int64_t number) {
  if (source.missing.erase(number))
    ZarRtcpSessionClearNack(rtcpToSender(source), source.offered.stream().ssrc, static_cast<std::uint16_t>(number));
}

void distribute(State& state, RoutedSource& source, Packet arrived) {
  const std::int64_t number = source.history.extend(arrived.rtp.header.sequence);
  askForPacketsBefore(source, number, arrived.arrival);
  stopAskingFor(source, number);
  source.history.advance(number, [](auto&) {});
  auto* slot = source.history.find(number);
  // No slot means that the packet is too old for the history, a filled one that it is a duplicate.
  if (!slot || *slot) return;
  const Packet& packet = slot->emplace(std::move(arrived));
  source.bitRate.add(8 * (ZarRtpPacketSize(packet.rtp) + kZarPacketOverhead), packet.arrival);
  // The key frame has come. Another FIR would bring a second one.
  if (source.intraAsked && canBeginWith(packet))
    ZarRtcpSessionClearFir(rtcpToSender(source), source.offered.stream().ssrc);

  for (auto& [receiver, subscription] : source.subscriptions) {
    // With its start forgotten, a viewer that wants the source again has to begin at a packet that
    // can be decoded.
    if (!subscription.wanted) subscription.from.reset();
    if (!subscription.wanted || !ZarMediaConnectionIsConnected(receiver->connectionFor(source.offered.type))) continue;
    if (subscription.from) {
      // Late packets from before the start are left out, since their shifted numbers could collide
      // with ones sent before the pause.
      if (number >= *subscription.from) send(source, *receiver, number, packet, false);
    } else if (canBeginWith(packet)) {
      begin(source, *receiver, number);
    } else {
      state.askForIntra(source);
    }
  }
}

void take(State& state, MediaClient& client, const ZarRtcpRtpfbNack& nack) {
  RoutedSource* source = state.findRouted(client, nack.mediaSsrc);
  if (!source) return;
  Subscription& subscription = source->subscriptions.at(&client);
  if (!subscription.from || !subscription.highestSent) return;
  // A NACK is repeated in every RTCP report until its packet has come. Answering each would flood a congested link.
  const auto now = state.now();
  const auto roundTrip = ZarFeedbackRoundTrip(ZarAbaGetRoundTripTime(*client.aba));
  if (roundTrip >= kViewersPatience) return;
  // An entry keeps a packet from being resent within one round trip. At 80 ms, a NACK repeated
  // after 50 ms is ignored, and one after 80 ms is answered again.
  std::erase_if(subscription.resent, [&](const auto& entry) { return now - entry.second >= roundTrip; });

  for (const std::uint16_t sequence : ZarRtcpNackGetSequences(nack)) {
    // Undoes the shift of begin(): 501 with a shift of -199 is 700 in the history.
    const std::int64_t number = ZarRtpSequenceExtend(sequence, *subscription.highestSent) - subscription.shift;
    const auto* slot = source->history.find(number);
    // Numbers before the start belong to another shift. Those in missing are already asked of the
    // sender, and distribute() sends them on when they come.
    if (!slot || number < *subscription.from || source->missing.contains(number)) continue;
    if (!*slot || now - (*slot)->arrival > kOldestResent) {
      if (source->isVideo()) state.askForIntra(*source);
    } else if (subscription.resent.emplace(number, now).second) {
      send(*source, client, number, **slot, true);
    }
  }
}

// The FIR isn't passed on as it is: askForIntra() merges those of several viewers into one.
void take(State& state, MediaClient& client, const ZarRtcpPsfbFir& fir) {
  for (const auto& entry : fir.entries)
    if (RoutedSource* source = state.findRouted(client, entry.ssrc); source && source->subscriptions.at(&client).wanted)
      state.askForIntra(*source);
}

// The secondary stream's report is left out, though findOffered() would match it too. send() takes
// capture times from this clock.
void take(State&, MediaClient& client, const ZarRtcpSr& report) {
  if (RoutedSource* source = findOffered(client, report.ssrc); source && source->offered.stream().ssrc == report.ssrc)
    source->clock.report(report.ntpTimestamp, report.rtpTimestamp);
}

void take(State&, MediaClient& client, const ZarRtcpPsfbAfbShowAck& acknowledgement) {
  RoutedSource* source = findOffered(client, acknowledgement.senderSsrc);
  if (source && source->show.sequence == acknowledgement.sequence) source->show.acknowledged = true;
}

void take(State&, MediaClient& client, const ZarRtcpPsfbAfbAbafb& feedback) {
  ZarAbaFeedbackReceived(*client.aba, feedback);
}

// Catches the kinds without an overload of their own, so that std::visit compiles. An exact
// overload above is preferred to it.
template <class Other>
void take(State&, MediaClient&, const Other&) {}

}  // namespace

void State::receiveRtp(MediaClient& client, ZarMediaConnection& connection, const ZarReceivedPacket& received) {
  RoutedSource* source = findOffered(client, received.packet.header.ssrc);
  if (!source) return;
  count(client.counts.received[source->offered.type], received.packet);
  const auto& energy = received.elements.energy;
  if (energy) {
    // A moving average: from -60, a packet at -20 brings the level to -56.
    source->level += kLevelSmoothing * (energy->dbfs - source->level);
    source->heard = received.arrival;
  }

  const auto local = ZarMediaConnectionGetLocalDescription(connection);
  std::vector<ZarStreamRepair::Packet> packets;
  source->repair.receive(received.packet, *local, packets);
  for (auto& [packet, repaired] : packets)
    if (auto codec = ZarMediaConnectionDescriptionFindCodec(*local, packet.header.payloadType))
      distribute(*this, *source, {std::move(packet), energy, std::move(codec), received.arrival});
}

void State::receiveRtcp(MediaClient& client, const ZarRtcpSubpacket& subpacket) {
  std::visit([&](const auto& kind) { take(*this, client, kind); }, subpacket);
}

void State::askForIntra(RoutedSource& source) {
  // distribute() clears the FIR when a key frame comes but leaves intraAsked set, so further
  // requests are swallowed until expireRequests() resets it.
  if (source.intraAsked) return;
  source.intraAsked = now();
  ZarRtcpSessionSendFir(rtcpToSender(source), source.offered.stream().ssrc);
}

void State::expireRequests(RoutedSource& source) {
  // A number given up after a second leaves missing, so a viewer's NACK for it then finds an empty
  // slot and leads to a key frame. Looking at the first entry is enough, as gaps are entered in
  // rising order of number and time.
  while (!source.missing.empty() && now() - source.missing.begin()->second > kLongestWait)
    stopAskingFor(source, source.missing.begin()->first);
  // Once this has been reset, a viewer still without a start can cause a new FIR.
  if (!source.intraAsked || now() - *source.intraAsked < kIntraRequestLife) return;
  source.intraAsked.reset();
  ZarRtcpSessionClearFir(rtcpToSender(source), source.offered.stream().ssrc);
}

}  // namespace loopback
