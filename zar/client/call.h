// The media side of a call between two endpoints.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/client/callbacks.h"
#include "zar/client/mediasession.h"
#include "zar/records/media/capabilities.h"

struct ZarUserMediaEndpoint;

/// What a call hears from its signalling, one call after another.
class ZarCallSignallingListener {
 public:
  virtual ~ZarCallSignallingListener() = default;

  virtual void answered() = 0;
  virtual void terminated(ZarSessionEndReason reason) = 0;
  /// The far end's capabilities have changed. An offer waits for the call's own, and for `acceptUpdate`.
  virtual void updated(bool offer) = 0;
  virtual void showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) = 0;
  virtual void hideSource(const std::string& sourceId) = 0;
  virtual void peerAlive() = 0;
  virtual std::chrono::nanoseconds sessionExpiry() = 0;
};

/// The session that carries a call's offers and answers.
class ZarCallSignalling {
 public:
  virtual ~ZarCallSignalling() = default;

  virtual void setListener(std::weak_ptr<ZarCallSignallingListener> listener) = 0;
  /// Its id is the far end's address.
  virtual ZarContact remoteContact() const = 0;
  /// Nothing before the descriptions have been exchanged.
  virtual std::optional<std::string> remoteName() const = 0;
  virtual std::optional<ZarSessionCapabilities> remoteCapabilities() const = 0;

  virtual bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) = 0;
  virtual bool acceptUpdate() = 0;
  virtual bool showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) = 0;
  virtual bool hideSource(const std::string& sourceId) = 0;
  /// Sends and reports nothing.
  virtual void stop() = 0;
};

enum class ZarCallEndReason {
  Ended,
  ConnectionFailed,
  ConnectionLost,
  ParticipantBusy,
  ParticipantRejected,
  ParticipantEnded,
  MiscError,
};

struct ZarCallCallbacks : ZarMediaCallbacks {
  std::function<void()> answered{};
  /// Once, also when it was never answered.
  std::function<void(ZarCallEndReason)> ended{};
};

/// Any thread may call any operation, also from a callback. Dropping the last reference stops its signalling.
struct ZarCall;

/// Null without signalling, and when the media session can't be made.
std::shared_ptr<ZarCall> ZarCallConstruct(std::shared_ptr<ZarUserMediaEndpoint> endpoint,
                                          std::shared_ptr<ZarCallSignalling> signalling, ZarCallCallbacks callbacks);

/// Opens the connections, the endpoint's when none are given. Once they have their candidates, the signalling gets the
/// call's capabilities.
bool ZarCallPrepareMedia(ZarCall& call, const std::vector<ZarLocalConnection>& connections = {});

std::shared_ptr<ZarLocalSource> ZarCallCreateLocalSource(ZarCall& call, ZarLocalSourceSetUp setUp);
ZarContact ZarCallGetRemoteContact(const ZarCall& call);
/// For limits, settings and figures, and for its resource manager.
ZarClientMediaSession& ZarCallGetMediaSession(ZarCall& call);
