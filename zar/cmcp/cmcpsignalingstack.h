// Conference control (CMCP). It has no connections of its own: its packets travel through the tunnels of sessions.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/timer/clock.h"
#include "zar/cmcp/clientmember.h"
#include "zar/cmcp/conferencecontroller.h"
#include "zar/cmcp/serverconference.h"
#include "zar/cmcp/servermember.h"
#include "zar/cmcp/serversubscriber.h"
#include "zar/cmcp/subscription.h"

class ZarTunnel;

/// Dropping it stops it and lets its dialogs go.
struct ZarCmcpSignalingStack;

std::shared_ptr<ZarCmcpSignalingStack> ZarCmcpSignalingStackConstruct(std::shared_ptr<ovra5::Clock> clock);

/// The URI that this side has in all tunnels. Only the first call counts.
void ZarCmcpSignalingStackAddListener(ZarCmcpSignalingStack& stack, const std::string& localUri);

bool ZarCmcpSignalingStackStart(ZarCmcpSignalingStack& stack);
void ZarCmcpSignalingStackStop(ZarCmcpSignalingStack& stack);

/// Whoever serves conferences sets these. Without its listener a join or a creation is answered 501, and a subscription
/// to a package that is none of a conference's 470.
struct ZarCmcpServerListeners {
  ZarCmcpJoinListener join{};
  ZarCmcpSubscriptionListener subscription{};
  ZarCmcpCreateListener create{};
};
void ZarCmcpSignalingStackSetListeners(ZarCmcpSignalingStack& stack, ZarCmcpServerListeners listeners);

/// All that a member knows of the session that carries it.
struct ZarCmcpCarrier {
  std::shared_ptr<ZarTunnel> tunnel;
  std::string userName;  ///< the member finds itself in the roster by it
  std::string session;   ///< the server's name for the session
};

// Null while the stack doesn't run.
std::shared_ptr<ZarCmcpClientMember> ZarCmcpSignalingStackCreateClientMember(ZarCmcpSignalingStack& stack,
                                                                             const ZarCmcpCarrier& carrier,
                                                                             std::string conference,
                                                                             std::optional<ZarCmcpMeshId> mesh = {});
/// Subscribes to a package of these resources.
std::shared_ptr<ZarCmcpClientSubscriber> ZarCmcpSignalingStackCreateClientSubscription(
    ZarCmcpSignalingStack& stack, const std::shared_ptr<ZarTunnel>& tunnel, std::string package,
    std::vector<std::string> resources, ZarCmcpNotificationListener listener);

void ZarCmcpSignalingStackProcessTunnelPacket(ZarCmcpSignalingStack& stack, const std::shared_ptr<ZarTunnel>& tunnel,
                                              std::string_view packet);

/// The commands that wait in the tunnel fail at once, and its dialogs end.
void ZarCmcpSignalingStackCloseTunnel(ZarCmcpSignalingStack& stack, const ZarTunnel& tunnel);

std::size_t ZarCmcpSignalingStackCountDialogs(ZarCmcpSignalingStack& stack);

// ---- Called by tests alone ----

/// Null while the stack doesn't run.
std::shared_ptr<ZarCmcpConferenceController> ZarCmcpSignalingStackCreateConferenceCreator(
    ZarCmcpSignalingStack& stack, const std::shared_ptr<ZarTunnel>& tunnel, ZarCmcpControllerListener listener);
