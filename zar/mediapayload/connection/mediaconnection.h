// One RTP session between two ends: a transport and an RTCP session, what the two ends have agreed on for them, and
// the measurements that every packet feeds.
//
//   Start … gathered -> its description goes to the far end -> Connect … connected -> SendRtp … -> Stop
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/mediapayload/aba.h"
#include "zar/mediapayload/connection/environment.h"
#include "zar/mediapayload/connection/localconnection.h"
#include "zar/mediapayload/extension.h"
#include "zar/rateshaper/trackers.h"
#include "zar/records/media/source.h"
#include "zar/rtp/fec.h"
#include "zar/rtp/rtcp/session.h"

/// What IP and UDP add to a packet. Every rate counts it.
inline constexpr std::size_t kZarPacketOverhead = 28;

/// Signs the reports and the feedback of every connection, at both ends.
inline constexpr std::uint32_t kZarLocalRtcpSsrc = 1;

/// Any thread may call any operation, also from an event. Dropping the last reference stops it.
struct ZarMediaConnection;

struct ZarReceivedPacket {
  ZarRtpPacket packet{};
  ZarRtpExtensionElements elements{};
  ovra5::Clock::Time arrival{};
  std::uint32_t bits{};  ///< on the wire
};

enum class ZarPacketClass : std::uint8_t { Urgent, Ordinary, Retransmission };

struct ZarOutgoingPacket {
  ZarRtpPacket packet{};  ///< its header extension is written anew
  std::optional<ZarRtpAudioEnergy> energy{};
  std::optional<std::chrono::system_clock::time_point> captured{};  ///< ties its timestamp to the wall clock
  ZarPacketClass packetClass = ZarPacketClass::Urgent;
  std::shared_ptr<ZarFecPacket> protectedBy{};  ///< learns the header with which the packet leaves
};

/// All but the last two are required. They come with no lock held, perhaps from inside the operation that caused them.
struct ZarMediaConnectionEvents {
  using Connection = const std::shared_ptr<ZarMediaConnection>&;

  std::function<void(Connection, bool ok)> gathered{};  ///< false when no address gave a candidate
  std::function<void(Connection, bool ok)> connected{};
  /// The RTCP session and the bandwidth estimator have seen these already.
  std::function<void(Connection, const ZarReceivedPacket&)> rtp{};
  std::function<void(Connection, const ZarRtcpSubpacket&)> rtcp{};
  /// For each authentic RTP or RTCP packet, and for each answer that ICE gets on the path in use.
  std::function<void()> activity{};
  /// Of failures in a row only the first.
  std::function<void(const ZarTransportError&)> error{};
};

struct ZarMediaConnectionSetUp {
  ZarLocalConnection local{};
  std::string cname{}, displayName{};
  ZarMediaEnvironment environment{};
  /// These two are shared by all connections to one far end.
  std::shared_ptr<ZarAba> aba{};
  std::shared_ptr<ZarRateTracker> sessionReceiveRate{};
  ZarMediaConnectionEvents events{};
  /// An answering end gives the offer, so that its codecs get the same numbers.
  const ZarMediaConnectionDescription* offer = nullptr;
};

/// Null without an RTP component, for a name of more than 255 characters, and for an unusable extension id.
std::shared_ptr<ZarMediaConnection> ZarMediaConnectionConstruct(ZarMediaConnectionSetUp setUp);

std::uint32_t ZarMediaConnectionGetId(const ZarMediaConnection& connection);
ZarMediaType ZarMediaConnectionGetMediaType(const ZarMediaConnection& connection);

/// Gathers candidates; `gathered` follows. With other addresses it restarts ICE. False when the transport refuses.
bool ZarMediaConnectionStart(ZarMediaConnection& connection,
                             const std::optional<std::vector<ZarLocalAddress>>& addresses = {});

/// `connected` follows, also for a refusal; only once when the checks of an earlier call still run. A description that
/// hasn't changed disturbs nothing, and one that comes during the gathering waits for its end.
void ZarMediaConnectionConnect(ZarMediaConnection& connection, const ZarMediaConnectionDescription& remote,
                               bool controlling);
bool ZarMediaConnectionIsConnected(const ZarMediaConnection& connection);

/// Says BYE. For good; it waits for events that run on other threads.
void ZarMediaConnectionStop(ZarMediaConnection& connection);

/// Whether a sender is using it. Only the log tells the difference.
void ZarMediaConnectionSetEnabled(ZarMediaConnection& connection, bool enabled);

/// As they are now; a change makes others. The far end's is null until it is known.
std::shared_ptr<const ZarMediaConnectionDescription> ZarMediaConnectionGetLocalDescription(
    const ZarMediaConnection& connection);
std::shared_ptr<const ZarMediaConnectionDescription> ZarMediaConnectionGetRemoteDescription(
    const ZarMediaConnection& connection);

/// The codecs that it receives from now on. New ones get the numbers that they have in `remote`, where those are free.
bool ZarMediaConnectionSetLocalReceiveMedia(ZarMediaConnection& connection,
                                            const std::vector<std::shared_ptr<const ZarCodec>>& codecs,
                                            const ZarMediaConnectionDescription* remote);

/// Gives the header an extension of the size that it will leave with, so that error correction can cover it.
void ZarMediaConnectionAddDummyExtensionHeaders(const ZarMediaConnection& connection, ZarOutgoingPacket& outgoing);

/// The bytes on the wire; 0 when it didn't leave.
std::size_t ZarMediaConnectionSendRtp(ZarMediaConnection& connection, const ZarOutgoingPacket& outgoing);

/// For NACKs, the feedback of the estimator, and the figures of remote sources.
ZarRtcpSession& ZarMediaConnectionGetRtcpSession(ZarMediaConnection& connection);

/// While one is pending for that source, it stands for this one too.
bool ZarMediaConnectionSendFir(ZarMediaConnection& connection, std::uint32_t ssrc);

void ZarMediaConnectionAddLocalSource(ZarMediaConnection& connection, const ZarSourceDescription& source);
/// Says BYE for its SSRCs, but for the one that signs the connection's own reports.
void ZarMediaConnectionRemoveLocalSource(ZarMediaConnection& connection, const ZarSourceDescription& source);

/// Gives RTCP its share of what the connection carries at the moment, and at least so many bits a second.
void ZarMediaConnectionAdaptRtcpBandwidth(ZarMediaConnection& connection, std::uint32_t least = 10'000);

void ZarMediaConnectionSetQos(ZarMediaConnection& connection, const ZarQos& qos);

/// Of RTP and of RTCP.
std::vector<ZarMediaConnectionPath> ZarMediaConnectionGetConnectionPaths(const ZarMediaConnection& connection);
