// The endpoint's side of EMCP: numbers its notifications and matches their acknowledgements, refuses what a manager
// must not send, and passes the commands up. It has no state of joining; that is the endpoint client's.
//
// Without an address of the manager it waits for one that calls, if the network says where: whoever first sends a
// Connect for this endpoint becomes the manager. On a plain connection that may be anybody who knows the endpoint's id.
//
// No operation waits or calls back, so all may be called under the owner's lock. Callbacks hold weak references.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "zar/conferenceserver/connmgr/proxyinfo.h"
#include "zar/conferenceserver/contactmgr/replyinfo.h"
#include "zar/conferenceserver/tls/tlssettings.h"
#include "zar/emcp/messages.h"

struct ZarCsEmcpClient;

/// Where a message came from.
struct ZarCsEmcpOrigin {
  std::string senderId{};
  std::string localAddress{};  ///< our end of its connection
};

/// The command is complete. A Connect is answered already, and comes here when it has made its sender the manager, or
/// when the manager names another endpoint.
using ZarCsEmcpCommandReceived =
    std::function<void(const ZarCsEmcpCommand&, const ZarCsContactMgrReplyInfo&, const ZarCsEmcpOrigin&)>;

/// The acknowledgement is complete and of the notification's kind. It is null when none came within 8 s, or something
/// else did.
using ZarCsEmcpAcknowledged = std::function<void(const ZarCsEmcpAcknowledgement*, const ZarCsEmcpOrigin&)>;

/// Null without `epId` or callback, or when the route is refused.
std::shared_ptr<ZarCsEmcpClient> ZarCsEmcpClientConstruct(const std::string& epId, const ZarCsNetwork& network,
                                                          ZarCsEmcpCommandReceived received);

void ZarCsEmcpClientStart(ZarCsEmcpClient& client);
void ZarCsEmcpClientStop(ZarCsEmcpClient& client);

/// Holds from the next contact on; the address may be empty. False, with nothing changed, for one without `vmId`.
bool ZarCsEmcpClientChangeVmAddress(ZarCsEmcpClient& client, const std::string& vmId, const std::string& vmAddress,
                                    const std::optional<ZarCsTlsSettings>& tls);

/// Drops the contact. Its notifications are never reported, and the next one makes a new contact.
void ZarCsEmcpClientDisconnectVm(ZarCsEmcpClient& client);

/// After false nothing is reported.
bool ZarCsEmcpClientSend(ZarCsEmcpClient& client, ZarCsEmcpNotification notification,
                         ZarCsEmcpAcknowledged acknowledged);

bool ZarCsEmcpClientRespond(ZarCsEmcpClient& client, const ZarCsContactMgrReplyInfo& reply, ZarCsEmcpResponse response);
