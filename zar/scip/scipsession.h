// One media session with a peer, such as a router: the exchange of capabilities, their later changes, and a way for
// the messages of other protocols.
//
//   this side            the peer
//   SendInitiate    ->   is asked to admit it; SetListener
//   remoteUpdated   <-   SetLocalCapabilities
//   accepted        <-   SendAccept
//
// A change goes the same way: SetLocalCapabilities, at the peer remoteUpdated(true), its SetLocalCapabilities and
// AcceptUpdate, and here remoteUpdated(false) and updateCompleted.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "zar/records/contact.h"
#include "zar/records/media/capabilities.h"
#include "zar/records/media/showrequest.h"
#include "zar/scip/scipuri.h"

/// Made by a service (scipservice.h), which keeps it until it has ended. Its operations may be called from any thread.
struct ZarScipSession;

/// Its functions are called one at a time and in order, without a lock, and may call the session. Any may be empty.
/// None may wait for an answer of the peer, which is queued behind it. The end is told once: by `terminated` or by
/// `terminateCompleted`. After that the session's conference members end too.
struct ZarScipSessionListener {
  std::function<void()> accepted{};
  std::function<void(ZarSessionEndReason)> terminated{};
  std::function<void()> terminateCompleted{};
  /// There are new remote capabilities. An offer waits for SetLocalCapabilities and then AcceptUpdate.
  std::function<void(bool offer)> remoteUpdated{};
  std::function<void(bool accepted)> updateCompleted{};
  std::function<void(std::string sourceId, ZarShowRequest)> showSource{};
  std::function<void(std::string sourceId)> hideSource{};
  /// Of any protocol but conference control. The content is markup.
  std::function<void(std::string protocol, std::string content)> genericCommandReceived{};
  /// Something came from the peer.
  std::function<void()> peerAlive{};
  /// After a quarter of this time in silence the peer is asked for a sign of life. Without it, never.
  std::function<std::chrono::nanoseconds()> getExpiry{};
};

void ZarScipSessionSetDisplayText(ZarScipSession& session, std::string text);
void ZarScipSessionSetIdentity(ZarScipSession& session, ZarNameValuePairs identity);

/// Stores them, and sees to it that the peer gets them: as an answer, or as a change as soon as one can go out. False
/// when they could not be sent, or the session is ending; also before the initiate, which is normal.
bool ZarScipSessionSetLocalCapabilities(ZarScipSession& session, const ZarSessionCapabilities& capabilities);

/// After false nothing is reported. With true the outcome may have been reported already.
bool ZarScipSessionSendInitiate(ZarScipSession& session, ZarScipSessionListener listener);

/// For a session that comes in, while the service's listener is being asked.
bool ZarScipSessionSetListener(ZarScipSession& session, ZarScipSessionListener listener);
bool ZarScipSessionSendAccept(ZarScipSession& session);

/// Concludes the peer's offer, once it has been answered.
bool ZarScipSessionAcceptUpdate(ZarScipSession& session, bool accept);

/// True: `terminateCompleted` follows. False: there was nothing to end, or the session has ended without a report.
bool ZarScipSessionSendTerminate(ZarScipSession& session);

/// Ends it without a word to the peer or the listener. Waits for a call of the listener that runs on another thread, so
/// the caller holds no lock that the listener takes.
void ZarScipSessionStop(ZarScipSession& session);

/// Ask the peer to send one of its sources, or no longer. `sourceId` is a decimal number. Only while it is active.
bool ZarScipSessionShowSource(ZarScipSession& session, const std::string& sourceId,
                              const std::optional<ZarShowRequest>& request);
bool ZarScipSessionHideSource(ZarScipSession& session, const std::string& sourceId);

/// The number of this end, or the peer's: "0" until that is known.
std::string ZarScipSessionGetDialogId(const ZarScipSession& session, bool local);
const ZarContact& ZarScipSessionGetRemoteContact(const ZarScipSession& session);
std::string ZarScipSessionGetRemoteUri(const ZarScipSession& session);
/// With the peer, so far. When the count rises, something may have been lost with the one before.
std::uint32_t ZarScipSessionCountConnections(const ZarScipSession& session);
/// Whether the peer's host has answered, however slow it is from then on.
bool ZarScipSessionIsReached(const ZarScipSession& session);

// Nothing until the peer has offered or answered. The capabilities also go with the session's end.
std::optional<ZarSessionCapabilities> ZarScipSessionGetRemoteCapabilities(const ZarScipSession& session);
std::optional<std::string> ZarScipSessionGetRemoteDisplayText(const ZarScipSession& session);
std::optional<ZarNameValuePairs> ZarScipSessionGetRemoteIdentity(const ZarScipSession& session);

// ---- Called by tests alone ----

/// `content` is markup (see xml::isContent). After true `delivered` is called once, perhaps before this returns.
bool ZarScipSessionSendGenericCommand(ZarScipSession& session, std::string protocol, std::string content,
                                      std::function<void(bool success)> delivered = {});

/// The address that the packets go to.
std::optional<ZarScipUri> ZarScipSessionGetPeerUri(const ZarScipSession& session);
/// Whether the first entry of this name in the peer's identity has this value.
bool ZarScipSessionHasRemoteIdentity(const ZarScipSession& session, const std::string& name, const std::string& value);
