// The RTCP half of one RTP session: who sends and who is heard, the regular reports, and feedback.
//
// Every operation may come from any thread, also from a callback, and no callback runs under the session's lock. What
// stops RTCP waits for a timer that is sending on another thread, so its caller holds no lock that `sendPacket` takes.
// Dropping the last reference stops it too.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/timer/clock.h"
#include "zar/rtp/packet.h"
#include "zar/rtp/rtcp/packet.h"

/// Only AVPF sessions send feedback.
enum class ZarRtcpProfile { Avp = 1, Avpf };

struct ZarRtcpSessionSettings {
  std::string name{};  ///< begins every log line
  ZarRtcpProfile profile = ZarRtcpProfile::Avpf;
  std::chrono::nanoseconds regularInterval = std::chrono::seconds(5);  ///< AVPF only
  bool reducedSize = false;                                            ///< AVPF only: feedback without RR and SDES
  std::uint64_t bandwidth = 25'000;                                    ///< for RTCP alone, in bits per second
  std::optional<std::uint64_t> seed{};                                 ///< of the intervals; else taken from the clock
};

/// All may be empty.
struct ZarRtcpSessionCallbacks {
  std::function<void(ZarByteView datagram)> sendPacket{};
  /// These two run inside `ZarRtcpSessionRtcpReceived`, when the session has done its own part.
  std::function<void(const ZarRtcpPacket&, ovra5::Clock::Time arrival)> packetReceived{};
  std::function<void(const ZarRtcpSubpacket&)> subpacketReceived{};
  /// The source was silent from one report to the next, and its FIR and NACKs were given up.
  std::function<void(std::uint32_t ssrc)> abandonedFeedback{};
  std::function<void(std::uint32_t ssrc)> localMemberRemoved{};
  std::function<void(std::uint32_t ssrc)> remoteMemberRemoved{};  ///< by its BYE
};

struct ZarRtcpSession;

std::shared_ptr<ZarRtcpSession> ZarRtcpSessionConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                        ZarRtcpSessionSettings settings,
                                                        ZarRtcpSessionCallbacks callbacks);

/// The first report leaves at once. False without bandwidth; starting twice does no harm.
bool ZarRtcpSessionStartRtcp(ZarRtcpSession& session);
/// Forgets the remote members, and takes no RTCP until the next start.
void ZarRtcpSessionStopRtcp(ZarRtcpSession& session);
/// Going to 0 stops RTCP, and leaving 0 starts it.
void ZarRtcpSessionSetSessionBandwidth(ZarRtcpSession& session, std::uint64_t bitsPerSecond);

/// A clock rate of 0 keeps the one given before.
void ZarRtcpSessionRtpSent(ZarRtcpSession& session, const ZarRtpHeader& header, std::size_t payloadSize,
                           std::optional<std::chrono::system_clock::time_point> captured, std::uint32_t clockRate);
void ZarRtcpSessionRtpReceived(ZarRtcpSession& session, const ZarRtpHeader& header, ovra5::Clock::Time arrival,
                               std::uint32_t clockRate);
/// Acknowledges every SHOW by itself. False when the datagram was not taken.
bool ZarRtcpSessionRtcpReceived(ZarRtcpSession& session, ZarByteView datagram, ovra5::Clock::Time arrival);

// Local members: the SSRCs of this end. One of them, the receiver, signs reports and feedback and needs a CNAME.

/// Adds the member if need be. A text is cut to 255 bytes.
void ZarRtcpSessionSetLocalMemberSdesItem(ZarRtcpSession& session, std::uint32_t ssrc, ZarRtcpSdesType type,
                                          std::string_view text);
void ZarRtcpSessionSetLocalReceiver(ZarRtcpSession& session, std::uint32_t ssrc);

/// These send BYE, and RTCP stops with the last member. False for an unknown member or a reason above 255 bytes.
bool ZarRtcpSessionRemoveLocalMember(ZarRtcpSession& session, std::uint32_t ssrc, std::string_view reason = {});
bool ZarRtcpSessionRemoveAllLocalMembers(ZarRtcpSession& session, std::string_view reason = {});

// Requests, which are repeated in every RTCP packet until they are cleared.

/// Each call takes a new command number: ask `ZarRtcpSessionIsFirPending` first.
bool ZarRtcpSessionSendFir(ZarRtcpSession& session, std::uint32_t ssrc);
bool ZarRtcpSessionIsFirPending(ZarRtcpSession& session, std::uint32_t ssrc);
bool ZarRtcpSessionClearFir(ZarRtcpSession& session, std::uint32_t ssrc);

/// How many of the latest packets can be asked for; 0 for none. False until the source has been heard. Cheap when
/// nothing changes.
bool ZarRtcpSessionSetNackWindow(ZarRtcpSession& session, std::uint32_t ssrc, std::size_t window);
/// Leaves with the next feedback, which the next RTP packet schedules. The packet's arrival clears it.
bool ZarRtcpSessionSendNack(ZarRtcpSession& session, std::uint32_t ssrc, std::uint16_t sequence);
bool ZarRtcpSessionIsNackPending(ZarRtcpSession& session, std::uint32_t ssrc, std::uint16_t sequence);
bool ZarRtcpSessionClearNack(ZarRtcpSession& session, std::uint32_t ssrc, std::uint16_t sequence);

void ZarRtcpSessionClearAllFeedback(ZarRtcpSession& session, std::uint32_t ssrc);

// Feedback that is sent once. A delay of 0 becomes the time that it waits here. Of ABAFB and ALBR only the newest
// waits.

bool ZarRtcpSessionSendAbaFeedback(ZarRtcpSession& session, const ZarRtcpAbaValues& values,
                                   std::int32_t averageDelayDifference, std::uint32_t averageArrivalDifference);
bool ZarRtcpSessionSendOldAbaFeedback(ZarRtcpSession& session, const ZarRtcpAbaValues& values);
bool ZarRtcpSessionSendAvailableLinkBitrate(ZarRtcpSession& session, std::uint32_t bitsPerSecond);
/// Any other message, such as a SHOW, as it is.
bool ZarRtcpSessionSendFeedback(ZarRtcpSession& session, ZarRtcpSubpacket feedback);

// Statistics.

std::uint32_t ZarRtcpSessionGetNumNacksSent(ZarRtcpSession& session, std::uint32_t ssrc);
/// 2^32 is 1. Over the NACK window, or without one over the last report's interval.
std::uint32_t ZarRtcpSessionGetLossFraction(ZarRtcpSession& session, std::uint32_t ssrc);

std::uint64_t ZarRtcpToNtp(std::chrono::system_clock::time_point time);
std::chrono::system_clock::time_point ZarRtcpFromNtp(std::uint64_t ntpTimestamp);

// ---- Called by tests alone ----

std::optional<std::uint32_t> ZarRtcpSessionGetLocalReceiver(ZarRtcpSession& session);
std::size_t ZarRtcpSessionGetNumLocalMembers(ZarRtcpSession& session);
/// The smoothed time to the remote member that reports on this end's sources.
std::optional<std::chrono::nanoseconds> ZarRtcpSessionGetRoundTripTime(ZarRtcpSession& session, std::uint32_t ssrc);
