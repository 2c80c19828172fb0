// The endpoint's link to its endpoint manager (VuvezOrozuva): it joins, keeps a heartbeat, passes the manager's
// commands up, and when contact is lost tries again ever more rarely.
//
//   construct -> ChangeVmAddress[Secure] -> Start … startUpdates() … commands and notifications … Exit -> Stop
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "zar/conferenceserver/connmgr/proxyinfo.h"
#include "zar/conferenceserver/contactmgr/replyinfo.h"
#include "zar/conferenceserver/epclient/status.h"
#include "zar/conferenceserver/tls/tlssettings.h"
#include "zar/emcp/emcp.xsd.h"

struct ZarCsEpClient;

/// Names a command that the owner answers, at once or later.
using ZarCsEpClientCommand = ZarCsContactMgrReplyInfo;

/// All are required. They come one at a time, in order and without a lock, and may call any operation. They run on a
/// thread of the transport or the clock, or within ChangeVmAddress and Exit, so those are called
/// without a lock that a callback takes.
struct ZarCsEpClientCallbacks {
  /// The link is up. The first join changes no status, so this is the owner's signal.
  std::function<void()> startUpdates{};
  /// ConferenceId, DisplayName, Resume and RouterId are there.
  std::function<void(const ZarCsEpClientCommand&, const ZarCsEmcpParserJoinConfCom&)> joinConf{};
  std::function<void()> leaveConf{};
  /// Source is there.
  std::function<void(const ZarCsEpClientCommand&, const ZarCsEmcpParserStartRingCom&)> startRing{};
  std::function<void()> stopRing{};
  /// Target is there.
  std::function<void(const ZarCsEpClientCommand&, const ZarCsEmcpParserStartAlertCom&)> startAlert{};
  std::function<void(ZarCsEmcpParserStopAlertReasonType)> stopAlert{};
  std::function<ZarCsEmcpParserEndpointStatusType()> endpointStatus{};
  std::function<void(const ZarCsEpClientCommand&, const std::string& message)> appMsg{};
  std::function<void(ZarCsEpClientStatus, ZarCsEpClientState)> statusChanged{};
};

/// Empty texts are left out of the Join.
struct ZarCsEpClientSettings {
  std::string epId{};  ///< required
  std::string sysVersion{};
  std::string endpointName{};
  std::string locationTag{};
  std::string externalAddress{};
  std::string localAddress{};          ///< empty: that of the connection
  std::uint32_t heartbeatTimeout = 0;  ///< seconds, at least 20; 0 stands for 40
  ZarCsNetwork network{};
};

/// Null when something required is missing or the route is refused. Dropping the last reference stops it.
std::shared_ptr<ZarCsEpClient> ZarCsEpClientConstruct(ZarCsEpClientSettings settings, ZarCsEpClientCallbacks callbacks);

/// Names the manager ("host:port") and, once started, joins anew. Without an address the client waits for one, or for
/// the manager to call, if the network says where. False, with nothing changed, for an address without `vmId`.
bool ZarCsEpClientChangeVmAddress(ZarCsEpClient& client, const std::string& vmId, const std::string& vmAddress);
bool ZarCsEpClientChangeVmAddressSecure(ZarCsEpClient& client, const std::string& vmId, const std::string& vmAddress,
                                        const ZarCsTlsSettings& tls);

/// Only the first call counts.
void ZarCsEpClientStart(ZarCsEpClient& client);
/// For good. No callback begins after it, and one that runs on another thread is waited for.
void ZarCsEpClientStop(ZarCsEpClient& client);

ZarCsEpClientStatus ZarCsEpClientGetStatus(const ZarCsEpClient& client, ZarCsEpClientState* state = nullptr);
/// From the last Join that succeeded.
std::optional<std::string> ZarCsEpClientGetParticipantId(const ZarCsEpClient& client);

/// Takes leave; the status becomes ExitAcked or ExitFailed. False when the client isn't joined.
bool ZarCsEpClientExit(ZarCsEpClient& client);

// An acknowledgement comes like a callback, with `received` false after 8 s. None comes when the operation returns
// false, or when the client stops or restarts first.

/// Only while running.
bool ZarCsEpClientSendEndpointChanged(ZarCsEpClient& client, const ZarCsEmcpParserEndpointStatusType& status,
                                      std::function<void(bool received)> acknowledged = {});
/// Only while joined.
bool ZarCsEpClientSendAppEvent(ZarCsEpClient& client, std::string_view event,
                               std::function<void(bool received, bool accepted)> acknowledged = {});

// The owner's answers. They become refusals when the client's state no longer allows the command. False when the answer
// could not be sent.

bool ZarCsEpClientJoinConfResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept);
bool ZarCsEpClientStartRingResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept);
bool ZarCsEpClientStartAlertResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept);
bool ZarCsEpClientAppMsgResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept,
                                 std::string_view responseText = {});
