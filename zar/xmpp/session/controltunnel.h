// Conference control (CMCP) over XMPP: the packets of its dialogs travel as bare lists of commands and of replies, each
// command list in a request of its own. Both ends of a meeting use it:
//
//   auto tunnel = ZarXmppControlTunnelConstruct(stream, stack, "focus@muc.localhost");
//   auto member = ZarCmcpSignalingStackCreateClientMember(*stack, {tunnel, ownParticipantId, sessionId}, conference);
//
//   bool requestReceived(const ZarXmppIq& iq) { return tunnel->receive(iq) || …; }
//
// A focus has one for each client. A client may have several for one focus. The stack must be running and have a
// listener, whose URI is never sent.
#pragma once

#include <memory>
#include <string>

#include "zar/cmcp/cmcpsignalingstack.h"
#include "zar/protocolstack/protocol.h"
#include "zar/xmpp/stream/stream.h"

class ZarXmppControlTunnel : public ZarTunnel {
 public:
  /// True when these are commands of the tunnel's peer, to its dialogs here or to open one; then they are answered.
  virtual bool receive(const ZarXmppIq& request) = 0;
  /// Ends the tunnel's dialogs, and the commands that are under way in it. Later ones fail.
  virtual void close() = 0;
};

/// `own`: the address that a component speaks from; a client needs none.
std::shared_ptr<ZarXmppControlTunnel> ZarXmppControlTunnelConstruct(std::shared_ptr<ZarXmppStream> stream,
                                                                    std::weak_ptr<ZarCmcpSignalingStack> stack,
                                                                    std::string peer, std::string own = {});

/// For commands that no tunnel has taken: answers that there are no such dialogs, so that the peer gives up its own.
bool ZarXmppControlTunnelDisown(ZarXmppStream& stream, const ZarXmppIq& request);
