#include "base/zarlog/pacedlog.h"
#include "zar/client/mediasession_impl.h"
#include "zar/mediapayload/connection/showmessage.h"

namespace {

using Session = ZarClientMediaSession;

// Null for an unknown SSRC, and for a secondary one, for which requests make no sense.
std::shared_ptr<ZarClientSender> findAskedSender(const Session& session, std::uint32_t ssrc, const char* request,
                                                 const char* noun) {
  auto sender = session.senders.find(ssrc);
  if (sender && sender->description().stream().ssrc == ssrc) return sender;
  ZAR_LOG_PACED(ZarClientSenderLog, Warning, "Received %s for %s %s %u", request, sender ? "secondary" : "unknown",
                noun, ssrc);
  return nullptr;
}

void noteSendEstimate(Session& session) {
  const auto available = ZarAbaGetSendRate(*session.services->aba);
  session.services->report("SendBandwidth", &ZarMediaHooks::sendBandwidth, available);
  ZarResourceManagerAddSendSample(*session.services->resources, available,
                                  ZarClientMediaSessionGetTotalSendBitRate(session));
}

void takeReportBlocks(Session& session, const std::vector<ZarRtcpReportBlock>& blocks) {
  for (const auto& block : blocks)
    if (const auto sender = session.senders.find(block.ssrc)) sender->processReceiverReport(block);
}

void take(Session& session, const ZarRtcpSr& report) {
  if (const auto receiver = session.receivers.find(report.ssrc);
      receiver && receiver->description().stream().ssrc == report.ssrc)
    receiver->processSenderReport(report);
  takeReportBlocks(session, report.blocks);
}

void take(Session& session, const ZarRtcpRr& report) { takeReportBlocks(session, report.blocks); }

void take(Session& session, const ZarRtcpRtpfbNack& nack) {
  const auto sender = findAskedSender(session, nack.mediaSsrc, "RTP FB NACK", "source");
  if (!sender) return;
  for (const std::uint16_t sequence : ZarRtcpNackGetSequences(nack))
    if (!session.services->ask("NackReceived", &ZarMediaHooks::nackReceived, sender->description(), sequence))
      sender->processNack(sequence);
}

void take(Session& session, const ZarRtcpPsfbFir& fir) {
  for (const auto& entry : fir.entries)
    if (const auto sender = findAskedSender(session, entry.ssrc, "PSFB FIR", "ssrc");
        sender && !session.services->ask("FirReceived", &ZarMediaHooks::firReceived, sender->description()))
      sender->processFir(entry.sequence);
}

void take(Session& session, const ZarRtcpPsfbPli& pli) {
  if (const auto sender = findAskedSender(session, pli.mediaSsrc, "PSFB PLI", "ssrc")) sender->processFir(std::nullopt);
}

void take(Session& session, const ZarRtcpRtpfbOldAbafb& feedback) {
  ZarAbaOldFeedbackReceived(*session.services->aba, feedback);
  session.reallocateBandwidth();
}

void take(Session& session, const ZarRtcpPsfbAfbAbafb& feedback) {
  ZarAbaFeedbackReceived(*session.services->aba, feedback);
  session.reallocateBandwidth();
  noteSendEstimate(session);
}

void take(Session& session, const ZarRtcpPsfbAfbAlbr& feedback) {
  ZarAbaSetSendRate(*session.services->aba, feedback.bitrate);
  noteSendEstimate(session);
}

void take(Session& session, const ZarRtcpPsfbAfbShow& show) {
  const auto sender = session.senders.find(show.mediaSsrc);
  if (!sender) return;
  const auto message = ZarShowMessageRead(show.entries);
  if (!message) {
    ZAR_LOG_PACED(ZarClientSenderLog, Error, "Enable not present in the show parameters");
    return;
  }
  if (!sender->takeShow(show.senderSsrc, show.sequence, message->enable)) return;
  ZAR_LOG(ZarClientSenderLog, Debug, "Processing %s source from peer", message->enable ? "show" : "hide");
  if (message->enable)
    session.services->tell(&ZarMediaSessionListener::showReceived, sender->description().id, message->request);
  else
    session.services->tell(&ZarMediaSessionListener::hideReceived, sender->description().id);
}

// Other RTCP packets are ignored, also a BYE: sources come and go by signalling alone.
template <class Other>
void take(Session&, const Other&) {}

}  // namespace

void Session::receiveRtp(const Connection& connection, const ZarReceivedPacket& received) {
  const ZarRtpHeader& header = received.packet.header;
  const bool isTaken = services->ask("RtpReceived", &ZarMediaHooks::rtpReceived, received);
  auto receiver = receivers.find(header.ssrc);
  if (!receiver && !isTaken &&
      services->ask("UnknownSource", &ZarMediaHooks::unknownSource, header.ssrc, header.payloadType))
    receiver = receivers.find(header.ssrc);
  const auto tolerance = receiver ? ZarSourceTypeGetDelayTolerance(receiver->description().type) : kZarAudioClass;
  if (tolerance)
    ZarBandwidthManagerAddSample(*services->bandwidth, *tolerance, kZarReceivedBits, received.bits, received.arrival);
  if (received.elements.timing) {
    const auto estimate = ZarAbaGetReceiveRate(*services->aba);
    services->report("ReceiveBandwidth", &ZarMediaHooks::receiveBandwidth, estimate);
    ZarResourceManagerAddRecvSample(*services->resources, estimate,
                                    ZarRateTrackerGetRate(*receiveRate, received.arrival));
  }
  if (isTaken) return;
  if (receiver)
    receiver->receive(connection, received);
  else
    ZAR_LOG_PACED(ZarClientReceiverLog, Warning, "Packet received for unknown source ID %u", header.ssrc);
}

void Session::receiveRtcp(const Connection&, const ZarRtcpSubpacket& subpacket) {
  std::visit([this](const auto& kind) { take(*this, kind); }, subpacket);
}

void Session::sendAbaFeedback(const ZarAbaFeedback& feedback) {
  std::unique_lock guard(lock);
  const Connection connection = findConnection(ZAR_SOURCETYPE_InteractiveVideo);
  guard.unlock();
  if (connection) ZarAbaFeedbackSend(feedback, ZarMediaConnectionGetRtcpSession(*connection));
}
