// The session that carries a call's offers and answers, whatever protocol it speaks.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "zar/records/contact.h"
#include "zar/records/media/capabilities.h"
#include "zar/records/media/showrequest.h"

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
  /// Reports them to the listener once more, as an update. Does nothing where the far end answers every change of ours
  /// with its own capabilities, which are reported anyway.
  virtual void repeatRemoteCapabilities() {}

  virtual bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) = 0;
  virtual bool acceptUpdate() = 0;
  virtual bool showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) = 0;
  virtual bool hideSource(const std::string& sourceId) = 0;
  /// `reason`: what the far end is to take it for, such as `RemoteIsBusy` or `RemoteReject`, if the protocol can say.
  virtual bool terminate(ZarSessionEndReason reason = ZarSessionEndReason::RemoteTerminated) = 0;
  /// Sends and reports nothing.
  virtual void stop() = 0;
};

/// The session of somebody else's offer. It rings until it is accepted or terminated, or the caller gives up.
class ZarIncomingCall : public ZarCallSignalling {
 public:
  /// The answer goes out as soon as there are local capabilities.
  virtual bool accept() = 0;
};
