// One signalling peer: the requests to it and from it, and the way by which they travel.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "zar/protocolstack/protocol.h"

/// Held by everybody who deals with the peer, and, while the peer is connected to this side, by that connection. When
/// nobody holds it any more its connection is closed. It stays usable after its stack has stopped: requests then fail.
struct ZarRemoteEntity;

/// A request that is under way. It may be held for as long as one likes.
struct ZarTransaction;

/// The number under which the request travels.
std::uint32_t ZarTransactionGetId(const ZarTransaction& transaction);

/// `response` is null when the exchange ended without one.
using ZarResponseCallback = std::function<void(const std::shared_ptr<ZarTransaction>&, ZarMessage* response)>;

/// The URI by which the peer is known, and that by which it knows this side.
const std::string& ZarRemoteEntityGetAddress(const ZarRemoteEntity& remote);
std::string ZarRemoteEntityGetSourceUri(const ZarRemoteEntity& remote);
/// Null for a peer that isn't reached through a tunnel.
const std::shared_ptr<ZarTunnel>& ZarRemoteEntityGetTunnel(const ZarRemoteEntity& remote);
/// How many there have been so far, opened by either side.
std::uint32_t ZarRemoteEntityCountConnections(const ZarRemoteEntity& remote);
/// How many of them are closed. What was sent before one closed may be lost, and is then never answered.
std::uint32_t ZarRemoteEntityCountClosed(const ZarRemoteEntity& remote);
/// Whether its host has ever answered, also when the connection isn't open yet, as during a slow TLS handshake.
bool ZarRemoteEntityIsReached(const ZarRemoteEntity& remote);
/// For when it may be dead: the next message opens another, unless the peer has one open to this side. One that is
/// still being opened stays.
void ZarRemoteEntityDropOutboundConnection(ZarRemoteEntity& remote);

/// Sends a request, connecting to the peer if need be. Requests arrive in the order of these calls. `respond` is called
/// exactly once, on any thread, and perhaps before this returns; unless the request failed at once: then the result is
/// null and `respond` is never called.
std::shared_ptr<ZarTransaction> ZarRemoteEntitySendRequest(ZarRemoteEntity& remote, ZarMessage& request,
                                                           ZarResponseCallback respond);

/// Answers a request that the stack's request handler was given; null: the peer gets no answer.
void ZarRemoteEntitySendResponse(ZarRemoteEntity& remote, const std::shared_ptr<ZarTransaction>& transaction,
                                 ZarMessage* response);

/// The URI under which packets go out from now on, also those that are waiting.
void ZarRemoteEntityUpdateSourceUri(ZarRemoteEntity& remote, const std::string& uri);
void ZarRemoteEntityAppendLocalUri(ZarRemoteEntity& remote, const std::string& text);

/// Writes the peer's counters into the statistics category of the log, as happens anyway when the entity ends.
void ZarRemoteEntityLogStatistics(const ZarRemoteEntity& remote);

/// For the protocol: a message has arrived.
void ZarRemoteEntityProcessRequest(const std::shared_ptr<ZarRemoteEntity>& remote, std::uint32_t number,
                                   ZarMessage& request);
void ZarRemoteEntityProcessResponse(ZarRemoteEntity& remote, std::uint32_t number, ZarMessage& response);

// ---- Called by tests alone ----

/// The URI of the listener or tunnel through which the peer is reached.
const std::string& ZarRemoteEntityGetLocalUri(const ZarRemoteEntity& remote);

/// Whether the connection to the peer protects all that it carries, as TLS does: the one to its address, or for a peer
/// without one that which it has made. False when there is none, and for a tunnel.
bool ZarRemoteEntityQueryConnection(const ZarRemoteEntity& remote);

/// Sends the markup of a message that expects no answer. False when that fails at once.
bool ZarRemoteEntitySendData(ZarRemoteEntity& remote, const std::string& text);
