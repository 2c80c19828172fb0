#pragma once

#include <condition_variable>
#include <mutex>

#include "zar/deriduzuviz/meeting/connectstate.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/reconnect.h"
#include "zar/deriduzuviz/meeting/setup.h"
#include "zar/deriduzuviz/meeting/workertimer.h"

struct DarodConnector;

/// What a connect call asks for.
struct DarodJoinRequest {
  enum class Room { ByKey, ById, OfTenant };

  VorizUzavLogin login{};
  Room kind = Room::ByKey;
  ZarSecretText room{};  ///< a key is all that a guest needs
  ZarSecretText pin{};
  VirezIzidiziraConnectionEvents events{};
};

/// One connect call, from its beginning to its last report. Callbacks hold it weakly, so those of an older attempt do
/// nothing. Only the worker uses it, except where a member says otherwise.
struct DarodJoinAttempt : std::enable_shared_from_this<DarodJoinAttempt> {
  DarodJoinAttempt(DarodConnector& connector, DarodJoinRequest request);

  DarodConnector& connector;
  DarodJoinRequest request;
  DarodWorkerTimer watchdog;  ///< limits each step, up and down

  DarodReconnect reconnect;
  DarodWorkerTimer reconnectTimer;
  VirezIzidiziraDisconnectReason lossReason{};  ///< what began the reconnection
  int lastReason = 0;                           ///< of the last loss or failure, by the log's numbers

  DarodJoin join;  ///< under the connector's lock
  // The worker changes these under that lock.
  std::shared_ptr<VorizUzav> user;
  std::shared_ptr<DarodRoom> room;
};

/// All of a connector but the application's handle. It lives until its worker has run its last task.
struct DarodConnector {
  explicit DarodConnector(VirezIzidiziraSetup setup);

  /// Under the lock.
  VirezIzidiziraState state() const { return attempt ? attempt->join.state : VirezIzidiziraState::Ready; }

  const std::shared_ptr<ZarWorker> worker = std::make_shared<ZarWorker>("Connector");
  const DarodTransport transport;
  const VorizUzavServices services;
  const DarodRoomEvents roomEvents;
  const DarodAccountEvents accountEvents;
  const std::uint32_t remoteParticipants;
  const std::shared_ptr<ZarAnalytics> analytics;
  const std::shared_ptr<DarodCalls> calls = DarodCallsConstruct();
  std::shared_ptr<DarodEndpoint> endpoint;  ///< never changes once the handle is out

  /// Only for the worker: users who are still signing out, or whose endpoint id mustn't be used again yet. A router
  /// that was cut off keeps it for another minute, and would not show a second member with it.
  std::vector<std::shared_ptr<VorizUzav>> abandoned;

  std::mutex lock;
  std::condition_variable finished;
  std::shared_ptr<DarodJoinAttempt> attempt;  ///< the latest, until it has finished
  DarodTransportOptions transportOptions{.discoverWebProxy = true};
  DarodReconnectSettings reconnectSettings;
  bool reportLocalParticipantOnJoined = false;
  std::shared_ptr<const DarodParticipantEvents> participantEvents = std::make_shared<DarodParticipantEvents>();
};

struct VirezIzidizira {
  explicit VirezIzidizira(std::shared_ptr<DarodConnector> core) : core(std::move(core)) {}
  ~VirezIzidizira();

  const std::shared_ptr<DarodConnector> core;
};

/// Under the connector's lock. What follows from the event is queued for the worker.
void DarodJoinApply(DarodJoinAttempt& attempt, const DarodJoinEvent& event);

/// Runs `change` under the lock if the connector is in that state, and else complains in the name of `operation`.
bool DarodConnectorIfIn(DarodConnector& connector, VirezIzidiziraState wanted, const char* operation,
                        const std::function<void()>& change = {});

inline const char* DarodBoolToString(bool value) { return value ? "ZAR_TRUE" : "ZAR_FALSE"; }
