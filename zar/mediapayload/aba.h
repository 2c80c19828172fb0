// The automatic bandwidth adjustment of one media session. The receiving side watches how the one-way delay grows and
// reports that; the sending side turns the far end's reports into the rate at which it may send. Rates are bits per
// second. Every operation may come from any thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/timer/clock.h"
#include "zar/mediapayload/extension.h"
#include "zar/rtp/rtcp/packet.h"

struct ZarRtcpSession;

enum class ZarAbaFeedbackForm { OldAbafb, Abafb, Albr };

struct ZarAbaFeedback {
  ZarAbaFeedbackForm form = ZarAbaFeedbackForm::Abafb;
  ZarRtcpAbaValues values{};
  std::int32_t averageDelayDifference{};  ///< microseconds
  std::uint32_t averageArrivalDifference{};
};

/// Queues it, in its form, on the connection that carries the session's feedback.
bool ZarAbaFeedbackSend(const ZarAbaFeedback& feedback, ZarRtcpSession& rtcp);

/// A received packet that carries the timing element.
struct ZarAbaPacket {
  ZarRtpTiming timing{};
  std::optional<std::uint32_t> sessionSequence{};
  unsigned sourceType{};  ///< its connection's media type: 0 audio, 1 video, 2 application
  ovra5::Clock::Time arrival{};
  std::optional<ovra5::Clock::Time> firstSeen{};  ///< when it reached this machine, if that was before `arrival`
};

struct ZarAba;

/// `sendFeedback` runs inside `ZarAbaRtpPacketReceived`, with no lock held.
std::shared_ptr<ZarAba> ZarAbaConstruct(std::shared_ptr<ovra5::Clock> clock, std::string name,
                                        std::function<void(const ZarAbaFeedback&)> sendFeedback);
/// Forgets all that was measured. The feedback form stays, and the session sequence runs on.
void ZarAbaReset(ZarAba& aba);
void ZarAbaSetFeedbackForm(ZarAba& aba, ZarAbaFeedbackForm form);

// The receiving side.

/// `receiveRate` is what all connections of the session have received over the last second.
void ZarAbaRtpPacketReceived(ZarAba& aba, const ZarAbaPacket& packet, std::uint32_t receiveRate);
std::optional<std::uint32_t> ZarAbaGetReceiveRate(ZarAba& aba);

// The sending side.

/// Sets the timing element and the next session sequence number of a packet that leaves now.
void ZarAbaStampPacket(ZarAba& aba, ZarRtpExtensionElements& elements);

void ZarAbaFeedbackReceived(ZarAba& aba, const ZarRtcpPsfbAfbAbafb& feedback);
void ZarAbaOldFeedbackReceived(ZarAba& aba, const ZarRtcpRtpfbOldAbafb& feedback);
/// For a received ALBR, or to begin with a known rate.
void ZarAbaSetSendRate(ZarAba& aba, std::uint32_t rate);
/// What all connections of the session have sent and received over the last second. Told often, since a report comes
/// seconds later.
void ZarAbaNoteRates(ZarAba& aba, std::uint32_t sent, std::uint32_t received);
/// From a receiver's report on pictures, of which 256 are all. While the far end sends feedback, it only tells whether
/// what lacks there is lost. A report on sound or on the very first pictures has nothing, and merely shows that the
/// line is there.
void ZarAbaLossReported(ZarAba& aba, std::optional<std::uint8_t> fraction);
/// An estimate below the floor becomes the floor, but not while a long queue stands on the line, nor for 10 s after.
/// Without an estimate nothing happens.
void ZarAbaRaiseSendRate(ZarAba& aba, std::uint32_t floor);

/// Nothing until the far end has reported.
std::optional<std::uint32_t> ZarAbaGetSendRate(ZarAba& aba);
/// 0 while it is unknown; below 16.8 s.
std::chrono::microseconds ZarAbaGetRoundTripTime(ZarAba& aba);
