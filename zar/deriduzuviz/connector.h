// The conferencing stack as the engine uses it. One connector owns the devices of this computer and, one after another,
// the meetings it joins.
//
// What holds for everything in this folder:
// - Any thread may call, also from within a callback. An operation that is refused returns false, zero or null and
//   changes nothing.
// - Callbacks come on the stack's own threads, with none of its locks held. Those about devices, participants and
//   connections come one after another, in the order of the events; frames and sound energy may come at the same time.
//   Registering a listener again replaces it. An empty callback is skipped.
// - A callback that runs while its listener is replaced, or while the connector goes, runs to its end. None begins
//   after the connector is gone.
// - Devices and participants are told apart by their ids: one device may come with different handles. A handle keeps
//   its object usable, also after the device has gone.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/zarlog/log.h"

/// The connector goes with its last reference; a meeting that is still joined is then left at once, without a callback.
struct VirezIzidizira;

/// Starts and ends the stack for the whole process; calls are counted. No connector can be made before.
bool VirezIzidiziraInitialize();
void VirezIzidiziraUninitialize();
std::string VirezIzidiziraGetVersion();

/// Null when the stack isn't initialised or can't set itself up. The stack writes what passes `logFileFilter` to the
/// file, an existing one included; without a name to "~/.local/state/ktlite/DeridUzuviz.log", if it can.
/// `remoteParticipants` limits how many remote cameras are received at a time.
std::shared_ptr<VirezIzidizira> VirezIzidiziraConstruct(unsigned remoteParticipants, const std::string& logFileFilter,
                                                        const std::string& logFileName);

/// A window of the application, in which the stack shows the whole meeting by itself.
struct VirezIzidiziraView {
  std::uintptr_t id = 0;  ///< an X window
  int style = 0;
};
/// With a view it looks for cameras, microphones and speakers at once, and takes no frame listeners.
std::shared_ptr<VirezIzidizira> VirezIzidiziraConstruct(const VirezIzidiziraView& view, unsigned remoteParticipants,
                                                        const std::string& logFileFilter,
                                                        const std::string& logFileName);

/// Hands over the stack's own log records that pass the filter (base/zarlog/log.h).
bool VirezIzidiziraRegisterLogEventListener(VirezIzidizira& connector, std::function<void(const ZarLogRecord&)> onLog,
                                            const std::string& filter);

// ---- joining and leaving a meeting

enum class VirezIzidiziraFailReason : int {
  ConnectionFailed,
  ConnectionLost,
  ConnectionTimeout,
  NoResponse,
  Terminated,
  InvalidToken,
  UnableToCreateResource,
  NoResponseFromResource,
  InvalidResourceId,
  ResourceFull,
  NotMember,
  Banned,
  MediaNotEnabled,
  MediaFailed,
  MiscLocalError,
  MiscRemoteError,
  MiscError,
  InvalidDisplayNameLength,
  RoomLocked,
  RoomDisabled,
  AllLinesInUse,
  Rejected = 23,
};

enum class VirezIzidiziraDisconnectReason : int {
  Disconnected,
  ConnectionLost,
  ConnectionTimeout,
  NoResponse,
  Terminated,
  MiscLocalError,
  MiscRemoteError,
  MiscError,
};

/// What becomes of one connect call: it ends with one of the last two, whether `onConnected` came before or not, and
/// nothing follows. All three must be given.
struct VirezIzidiziraConnectionEvents {
  std::function<void()> onConnected;
  std::function<void(VirezIzidiziraFailReason)> onFailed;
  std::function<void(VirezIzidiziraDisconnectReason)> onDisconnected;
};

// A connect call is accepted only while the connector is ready: no connection is being made, in use or being taken
// down. It is ready again before `onFailed` or `onDisconnected` is called for a connection that has been taken down.
// What goes wrong after the call has returned true comes as `onFailed`.
//
// The first signs in to an XMPP server, "host[:port]" with "ws://" or "xmpp://" before it where it isn't to be a secure
// WebSocket. The token names the user and the tenant whose room `resourceId` is; a room that doesn't exist is made. The
// others sign in to a portal, "host[:port]", without TLS only behind "http://".
bool VirezIzidiziraConnect(VirezIzidizira& connector, const std::string& host, const std::string& token,
                           const std::string& displayName, const std::string& resourceId,
                           VirezIzidiziraConnectionEvents events);
bool VirezIzidiziraConnectToRoomAsGuest(VirezIzidizira& connector, const std::string& host,
                                        const std::string& displayName, const std::string& roomKey,
                                        const std::string& roomPin, VirezIzidiziraConnectionEvents events);
bool VirezIzidiziraConnectToRoomWithId(VirezIzidizira& connector, const std::string& host, const std::string& userName,
                                       const std::string& password, const std::string& roomId,
                                       const std::string& roomPin, VirezIzidiziraConnectionEvents events);
bool VirezIzidiziraConnectToRoomWithKey(VirezIzidizira& connector, const std::string& host, const std::string& userName,
                                        const std::string& password, const std::string& roomKey,
                                        const std::string& roomPin, VirezIzidiziraConnectionEvents events);
bool VirezIzidiziraConnectToRoomWithTokenAndId(VirezIzidizira& connector, const std::string& host,
                                               const std::string& userName, const std::string& token,
                                               const std::string& roomId, const std::string& roomPin,
                                               VirezIzidiziraConnectionEvents events);
bool VirezIzidiziraConnectToRoomWithTokenAndKey(VirezIzidizira& connector, const std::string& host,
                                                const std::string& userName, const std::string& token,
                                                const std::string& roomKey, const std::string& roomPin,
                                                VirezIzidiziraConnectionEvents events);

/// Leaves the meeting. Refused unless it is fully joined. `onDisconnected` tells when it is done, which may be before
/// this returns.
bool VirezIzidiziraDisconnect(VirezIzidizira& connector);
/// Calls off a join that is under way, which then ends with `onFailed`. Refused when there is none.
bool VirezIzidiziraCancelConnect(VirezIzidizira& connector);

// ---- transport; accepted only while the connector is ready, and used from the next connection on

bool VirezIzidiziraSetUDPTransport(VirezIzidizira& connector, bool enable);
bool VirezIzidiziraSetTCPTransport(VirezIzidizira& connector, bool enable);
/// On, the system names the proxy until an address is set. Off, address and credentials are forgotten.
bool VirezIzidiziraSetWebProxyTransport(VirezIzidizira& connector, bool enable);
bool VirezIzidiziraSetWebProxyTransportAddress(VirezIzidizira& connector, const std::string& address,
                                               std::uint32_t port);
bool VirezIzidiziraSetWebProxyAddressCredentials(VirezIzidizira& connector, const std::string& address,
                                                 const std::string& userName, const std::string& password);

// ---- limits and statistics; limits hold at once, also for a running meeting, and are bits per second. One
// that was never set reads 4294967295.

bool VirezIzidiziraSetMaxSendBitRate(VirezIzidizira& connector, std::uint32_t bitRate);
std::uint32_t VirezIzidiziraGetMaxSendBitRate(VirezIzidizira& connector);
bool VirezIzidiziraSetMaxReceiveBitRate(VirezIzidizira& connector, std::uint32_t bitRate);
std::uint32_t VirezIzidiziraGetMaxReceiveBitRate(VirezIzidizira& connector);

/// A JSON object with at least the keys of ktlite/statisticsfields.h; nothing when there are no statistics.
std::optional<std::string> VirezIzidiziraGetStatsJson(VirezIzidizira& connector);

// ---- Called by tests alone ----

/// A JSON object of options, such as {"enableAutoReconnect":true}; they hold for the whole process. False when it has
/// none that is known, or one of the wrong type.
bool VirezIzidiziraSetAdvancedOptions(VirezIzidizira& connector, const std::string& json);
