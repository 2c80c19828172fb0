// Moves the requests and responses of one signalling protocol between this side and its peers, over listening sockets
// and the connections that they make, or through tunnels.
//
//   auto stack = ZarProtocolStackConstruct(protocol, clock, handler);
//   ZarProtocolStackAddListener(*stack, "scip:me@10.0.0.1:5070;transport=TCP", {tcp, "10.0.0.1", 5070}, {});
//   ZarProtocolStackStart(*stack);
//   auto peer = ZarProtocolStackGetRemote(*stack, "scip:router:5070;transport=TCP", {tcp, "router", 5070});
//   ZarRemoteEntitySendRequest(*peer, message, [](auto& transaction, ZarMessage* response) { … });
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/protocolstack/protocol.h"
#include "zar/protocolstack/remoteentity.h"
#include "zar/protocolstack/transaction.h"

/// Dropping it stops it.
struct ZarProtocolStack;

/// Gets every request and has to end it, then or later, with ZarRemoteEntitySendResponse. While it runs, what other
/// threads send to the same peer waits, so that the response is the first to go out.
using ZarRequestHandler = std::function<void(const std::shared_ptr<ZarRemoteEntity>& remote,
                                             const std::shared_ptr<ZarTransaction>& transaction, ZarMessage& request)>;

std::shared_ptr<ZarProtocolStack> ZarProtocolStackConstruct(std::shared_ptr<ZarProtocol> protocol,
                                                            std::shared_ptr<ovra5::Clock> clock,
                                                            ZarRequestHandler handler);

enum class ZarStackAccess {
  Listens,       ///< takes a known peer only from the host where it was
  FollowsPeers,  ///< listens too, and takes a known peer from anywhere: for a server without strangers
  OnlyCalls      ///< opens no port, as a client
};

/// From where it numbers its requests to each peer, and its owner numbers dialogs. Each start of a program has another
/// one: a peer may still answer, or tell something to, those from before a crash.
std::uint32_t ZarProtocolStackGetFirstNumber(const ZarProtocolStack& stack);

/// Adds a local address under which `localUri` is reached and from which connections go out; null while the stack runs.
/// A peer is served by the first one whose transport is the peer's and that reaches it.
std::shared_ptr<ZarSocket> ZarProtocolStackAddListener(ZarProtocolStack& stack, const std::string& localUri,
                                                       const ZarTransportAddress& address,
                                                       const ZarTransactionParameters& parameters,
                                                       ZarStackAccess access = ZarStackAccess::Listens);

/// Lets peers be reached through tunnels, under `localUri`.
void ZarProtocolStackRegisterTunnel(ZarProtocolStack& stack, const std::string& localUri,
                                    const ZarTransactionParameters& parameters);

/// False when the stack runs already, or when it has listeners and none of them could start.
bool ZarProtocolStackStart(ZarProtocolStack& stack);

/// Closes everything and ends every request. When this returns nothing that came from a peer or from the clock is being
/// handled any more, except what called it.
void ZarProtocolStackStop(ZarProtocolStack& stack);

/// The peer of that URI; null when the stack knows none.
std::shared_ptr<ZarRemoteEntity> ZarProtocolStackFindRemote(ZarProtocolStack& stack, const std::string& uri);

/// The peer of that URI, made on first use; null, with a line in the log, when no listener reaches `where`.
std::shared_ptr<ZarRemoteEntity> ZarProtocolStackGetRemote(ZarProtocolStack& stack, const std::string& uri,
                                                           const ZarTransportAddress& where);

/// The same for a peer behind a tunnel; null also when that URI belongs to a peer that is reached otherwise.
std::shared_ptr<ZarRemoteEntity> ZarProtocolStackGetRemoteByTunnel(ZarProtocolStack& stack, const std::string& uri,
                                                                   const std::shared_ptr<ZarTunnel>& tunnel);

/// A whole packet that came through a tunnel.
void ZarProtocolStackProcessPacketFromTunnel(ZarProtocolStack& stack, std::string_view packet,
                                             const std::shared_ptr<ZarTunnel>& tunnel);

/// The tunnel carries nothing any more: the requests to its peers end at once, and new ones fail.
void ZarProtocolStackCloseTunnel(ZarProtocolStack& stack, const ZarTunnel& tunnel);

// ---- Called by tests alone ----

/// Writes the counters of every peer into the statistics category of the log.
void ZarProtocolStackLogStatistics(ZarProtocolStack& stack);
