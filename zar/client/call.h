// The media side of a call between two endpoints.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "zar/client/callbacks.h"
#include "zar/client/mediasession.h"
#include "zar/service/callsignalling.h"

struct ZarUserMediaEndpoint;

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
/// Where it may open its sockets from now on.
void ZarCallSetLocalAddresses(ZarCall& call, std::vector<ZarLocalAddress> addresses);

std::shared_ptr<ZarLocalSource> ZarCallCreateLocalSource(ZarCall& call, ZarLocalSourceSetUp setUp);
/// For limits, settings and figures, and for its resource manager.
ZarClientMediaSession& ZarCallGetMediaSession(ZarCall& call);

// ---- Called by tests alone ----

ZarContact ZarCallGetRemoteContact(const ZarCall& call);
