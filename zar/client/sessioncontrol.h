// The media session as its call or room, and their sources, drive it.
//
//   SetMediaConnections -> Start … gathered -> Connect … connectivity -> Disconnect -> (again) … -> Stop
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/client/callbacks.h"
#include "zar/client/codecplugintable.h"
#include "zar/client/mediasession.h"
#include "zar/client/watchdog.h"
#include "zar/mediapayload/connection/environment.h"

class ZarClientReceiver;
class ZarClientSender;

/// The call or room. It is called with no lock held, perhaps from inside the operation that was the cause.
class ZarMediaSessionListener {
 public:
  virtual ~ZarMediaSessionListener() = default;

  /// Every connection has its candidates.
  virtual void gathered() = 0;
  /// Once for a round of checks: when all connections have a path, or when the first has failed.
  virtual void connectivity(bool ok) = 0;
  /// A connection's path has broken, and won't mend by itself.
  virtual void pathLost() = 0;
  virtual void showReceived(const std::string& sourceId, const ZarShowRequest& request) = 0;
  virtual void hideReceived(const std::string& sourceId) = 0;
  virtual void loudestSpeakerChanged(const std::shared_ptr<ZarRemoteSource>& source) = 0;
};

struct ZarMediaSessionSetUp {
  std::string participantId{};  ///< the CNAME of all its sources
  std::string displayName{};
  ZarMediaEnvironment environment{};
  std::shared_ptr<const ZarCodecPlugInTable> codecs{};
  ZarResourceManagerOptions resources{};
  bool isCall = false;
  std::shared_ptr<const ZarMediaCallbacks> callbacks{};
  std::weak_ptr<ZarMediaSessionListener> listener{};
  std::shared_ptr<ZarWatchdog> watchdog{};  ///< is reset by every packet that arrives
};

/// Null when the id or the name has more than 255 characters, and for a STUN server whose name can't be read.
std::shared_ptr<ZarClientMediaSession> ZarClientMediaSessionConstruct(ZarMediaSessionSetUp setUp);

/// In place of those that it has. When one can't be made, it is left with none.
bool ZarClientMediaSessionSetMediaConnections(ZarClientMediaSession& session,
                                              const std::vector<ZarLocalConnection>& connections);
/// False when a connection can't gather; all are closed then.
bool ZarClientMediaSessionStart(ZarClientMediaSession& session);
std::vector<ZarMediaConnectionDescription> ZarClientMediaSessionGetMediaConnectionDescriptions(
    const ZarClientMediaSession& session);

/// With every answer. Connections that the far end leaves out are closed, and their sources move to another. What
/// hasn't changed isn't disturbed. With `next`, gathering begins there after the checks, and their failure is none.
void ZarClientMediaSessionConnect(ZarClientMediaSession& session,
                                  const std::vector<ZarMediaConnectionDescription>& remote,
                                  std::optional<std::vector<ZarLocalAddress>> next = std::nullopt);

/// Closes the connections and hides every source. The sources stay, and use the connections that are set next.
void ZarClientMediaSessionDisconnect(ZarClientMediaSession& session);

/// For good. No callback begins afterwards; those that run on other threads are waited for, two seconds at most.
void ZarClientMediaSessionStop(ZarClientMediaSession& session);

void ZarClientMediaSessionSetMaxReceiveBandwidth(ZarClientMediaSession& session, std::uint32_t rate);
void ZarClientMediaSessionSetRemoteMaxBandwidth(ZarClientMediaSession& session, std::uint32_t rate);

struct ZarSenderRegistration {
  ZarShareResult result = ZarShareResult::Failed;
  std::shared_ptr<ZarClientSender> sender{};
};

ZarSenderRegistration ZarClientMediaSessionRegisterLocalSource(ZarClientMediaSession& session,
                                                               const ZarSourceDescription& description,
                                                               std::weak_ptr<ZarLocalSource> source);
void ZarClientMediaSessionUnregisterLocalSource(ZarClientMediaSession& session, const std::string& sourceId);

/// A sender encodes only while it is enabled, which is while the far end shows its source.
void ZarClientMediaSessionEnableEncoder(ZarClientMediaSession& session, const std::string& sourceId,
                                        const std::optional<ZarShowRequest>& request);
void ZarClientMediaSessionDisableEncoder(ZarClientMediaSession& session, const std::string& sourceId);

/// False when there is no encoder for that codec.
bool ZarClientMediaSessionSelectCodec(ZarClientMediaSession& session, ZarClientSender& sender,
                                      const ZarStreamEntry& codec, const ZarMediaConnectionDescription& remote);

void ZarClientMediaSessionSetLowLatency(ZarClientMediaSession& session, ZarClientSender& sender, bool on);

/// Null when its id or one of its SSRCs is taken, or there is no connection.
std::shared_ptr<ZarClientReceiver> ZarClientMediaSessionRegisterRemoteSource(ZarClientMediaSession& session,
                                                                             const ZarSourceDescription& description,
                                                                             std::weak_ptr<ZarRemoteSource> source);
void ZarClientMediaSessionUnregisterRemoteSource(ZarClientMediaSession& session, const std::string& sourceId);

/// Whether the far end has told that it is of this stack's technology, "ViverOvevidevid" 2.0.
void ZarClientMediaSessionSetIsRemoteViverOvevidevid(ZarClientMediaSession& session, bool isViverOvevidevid);

// ---- Called by tests alone ----

/// Whether the far end has told that it is of this stack's technology.
bool ZarClientMediaSessionIsRemoteViverOvevidevid(const ZarClientMediaSession& session);
