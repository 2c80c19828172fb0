// A signalling service and its rooms, whose every step answers as a test says, and a connector in front of them.
#pragma once

#include <gmock/gmock.h>

#include <future>
#include <map>
#include <mutex>

#include "tests/kit/files.h"
#include "tests/kit/journal.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "zar/deriduzuviz/meeting/setup.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/props.xsd.h"

namespace test {

/// How a request is answered. The answer comes before the request returns.
enum class Reaction { Succeed, Fail, Refuse, Ignore };

/// What the services of one test do, and have been asked.
struct Script {
  /// Notes the request. Its first word is the step: "logIn", "search", "getProperties", "createRoom", "join",
  /// "getReflector", "startMedia", "stopMedia", "leave", "logOut".
  bool play(const std::string& request, const std::function<void()>& succeed, const std::function<void()>& fail = {});
  void set(const std::string& step, Reaction reaction);

  /// The listeners of the latest membership and of the latest service.
  std::shared_ptr<ZarRoomMembershipListener> room();
  std::shared_ptr<ZarSignalingListener> user();

  Journal requests;
  // Set these before the connect.
  ZarProperties tenant;
  ZarRoomProperties properties;
  bool findsId = true;

  std::mutex lock;
  std::map<std::string, Reaction> reactions;
  std::weak_ptr<ZarRoomMembershipListener> roomListener;
  std::weak_ptr<ZarSignalingListener> userListener;
  ZarPortalSettings settings;
  ZarPortalLogInCredentials credentials;
  ZarSessionCapabilities offer;  ///< the latest
  std::optional<ZarComponentProperties> component;
  std::function<void(const std::string&)> roomServiceAppeared;
  std::string presenter, statistics, locationTag;
  std::atomic<bool> namesByAddress = false;  ///< what the portal's service has been told
  std::atomic<bool> isInBackground = false;
};

class ScriptedConnector : public testing::Test {
 protected:
  ScriptedConnector();
  ~ScriptedConnector() override;

  /// Constructs the connector from what `setup` holds by then.
  void construct();
  /// Callbacks that write "connected", "failed N" and "disconnected N" into `told`.
  VirezIzidiziraConnectionEvents events(std::function<void()> atEnd = {});
  bool connect(const std::string& key = "key", std::function<void()> atEnd = {});
  void join();

  /// Returns when the connector's worker and the report queue have nothing left to do.
  void settle();
  /// Blocks the connector's worker until the promise is dropped.
  std::promise<void> holdWorker();
  void advance(std::chrono::milliseconds time);

  ScratchFolder folder;
  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  const std::shared_ptr<Script> script = std::make_shared<Script>();
  Journal told;
  VirezIzidiziraSetup setup;
  std::shared_ptr<VirezIzidizira> connector;
};

std::string failed(VirezIzidiziraFailReason reason);
std::string disconnected(VirezIzidiziraDisconnectReason reason = VirezIzidiziraDisconnectReason::Disconnected);

}  // namespace test
