// What the parts of the simulation share. One lock guards all of it and is never held while the engine is called.
#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "base/timer/timerservice.h"
#include "tests/simulation/conference.h"
#include "tests/simulation/picture.h"
#include "tests/simulation/roster.h"
#include "zar/deriduzuviz/connector.h"
#include "zar/deriduzuviz/localdevices.h"
#include "zar/deriduzuviz/participants.h"
#include "zar/deriduzuviz/virtualvideosource.h"

struct SimulatedDevice {
  std::string id, name;
};
struct DarodLocalCamera : SimulatedDevice {};
struct DarodLocalMicrophone : SimulatedDevice {
  std::atomic<std::uint32_t> volume{60};
  std::atomic<bool> isProcessed{false};
};
struct DarodLocalSpeaker : SimulatedDevice {};
struct DarodLocalMonitor : SimulatedDevice {
  DarodScreenRect rect{0, 0, 1920, 1080};
};
struct DarodLocalWindowShare : SimulatedDevice {};
struct DarodVirtualVideoSource : SimulatedDevice {
  DarodVirtualVideoSourceType type;
};
struct DarodParticipant {
  std::string id, userId, name;
  bool isLocal = false;
};
struct DarodRemoteCamera : SimulatedDevice {};
struct DarodRemoteWindowShare : SimulatedDevice {};

namespace simulation {

template <class Device>
using Devices = std::vector<std::shared_ptr<Device>>;

/// Somebody else in the meeting; a device is null while it is off.
struct Person {
  std::shared_ptr<DarodParticipant> participant;
  std::shared_ptr<DarodRemoteCamera> camera;
  std::shared_ptr<DarodRemoteWindowShare> share;
};

/// This computer and the meeting, as all connectors of the process see them.
struct World {
  std::mutex mutex;
  std::tuple<Devices<DarodLocalCamera>, Devices<DarodLocalMicrophone>, Devices<DarodLocalSpeaker>,
             Devices<DarodLocalMonitor>, Devices<DarodLocalWindowShare>>
      devices;
  std::map<std::string, Person> people;  // by key
  std::vector<std::string> dynamicKeys;

  std::map<std::string, int> refusals;  // by operation
  std::set<std::string> held;           // operations
  std::multiset<std::string> waiting;   // the operation of each call that stands still
  std::condition_variable_any released;
  std::optional<VirezIzidiziraFailReason> nextFailure;
  std::chrono::milliseconds joinDuration{0}, leaveDuration{0};
  bool areDeparturesReported = true;

  int initialisations = 0;
  std::vector<VirezIzidizira*> connectors;  // a connector leaves the list before it goes
  std::deque<std::string> calls;
  std::vector<std::weak_ptr<Picture>> pictures;
  Conference::Image receivedImage;

  template <class Device>
  Devices<Device>& of() {
    return std::get<Devices<Device>>(devices);
  }
  template <class Device>
  bool has(const std::shared_ptr<Device>& device) {
    const auto& known = of<Device>();
    return std::find(known.begin(), known.end(), device) != known.end();
  }
  World() { reset(); }
  void reset();
  std::vector<std::shared_ptr<DarodParticipant>> dynamicParticipants() const;
};
World& world();

/// Pictures on their way to one listener.
struct Feed {
  std::shared_ptr<Picture> picture;
  std::function<void(const DarodVideoFrame&)> listener;
  std::chrono::nanoseconds interval;
  ovra5::Clock::Time next;
  std::atomic<bool> isWanted{true};
};

/// One connector's side of a kind of devices.
template <class Device>
struct LocalKind {
  DarodLocalDeviceEvents<Device> events;
  bool isListenedTo = false;
  std::shared_ptr<Device> selected;
  bool isNextSelected = false;  ///< the selected one was the last to go
};

}  // namespace simulation

/// In the room a connector hears of everything that happens there; once connected it can ask for pictures.
enum class ConnectorState { Ready, Connecting, InRoom, Connected, Disconnecting };

struct VirezIzidizira : std::enable_shared_from_this<VirezIzidizira> {
  VirezIzidizira();
  ~VirezIzidizira();

  ConnectorState state = ConnectorState::Ready;
  unsigned attempt = 0;  // steps of an earlier one don't count
  VirezIzidiziraConnectionEvents connection;

  std::tuple<simulation::LocalKind<DarodLocalCamera>, simulation::LocalKind<DarodLocalMicrophone>,
             simulation::LocalKind<DarodLocalSpeaker>, simulation::LocalKind<DarodLocalMonitor>,
             simulation::LocalKind<DarodLocalWindowShare>>
      kinds;
  bool isMicrophonePrivate = false, isSpeakerPrivate = false;
  DarodLocalMicrophoneEnergyListener energyListener;
  bool isEnergyDue = false;  // a report is waiting for its time

  DarodParticipantEvents people;
  DarodRemoteDeviceEvents<DarodRemoteCamera> remoteCameras;
  DarodRemoteDeviceEvents<DarodRemoteWindowShare> remoteWindowShares;
  bool isSelfReported = false;

  DarodVirtualVideoSourceEvents virtualEvents;
  simulation::Devices<DarodVirtualVideoSource> virtualSources;
  std::shared_ptr<DarodVirtualVideoSource> selectedVirtual, startedVirtual;

  std::uint32_t maxSendBitRate = 0, maxReceiveBitRate = 0;
  std::shared_ptr<ZarLogConsumer> log;
  std::map<std::string, std::shared_ptr<simulation::Feed>> feeds;  // by what is listened to

  // Two threads: one for what happens, one for pictures and sound. Last, so that they end first.
  ovra5::TimerService events, media;

  template <class Device>
  simulation::LocalKind<Device>& of() {
    return std::get<simulation::LocalKind<Device>>(kinds);
  }

  /// Shows the people of a loopback service for as long as this attempt's connection stands.
  void follow(const std::shared_ptr<simulation::Roster>& roster, unsigned attempt);

  /// Runs a step on the thread for events, unless the connector has gone by then.
  void later(std::function<void(VirezIzidizira&)> step, std::chrono::milliseconds delay = {});

  /// Calls the callback that `find` gives for the connector at that time.
  template <class Find, class... Arguments>
  void report(Find find, Arguments... arguments) {
    later([=](VirezIzidizira& self) {
      auto callback = [&] {
        const std::lock_guard lock(simulation::world().mutex);
        return find(self);
      }();
      if (callback) callback(arguments...);
    });
  }

  // With the lock held:
  bool isInRoom() const { return state == ConnectorState::InRoom || state == ConnectorState::Connected; }
  void enterRoom();
  /// Takes the connection down, if there is one; `last` gets its events once the connector is ready again.
  bool endConnection(std::function<void(const VirezIzidiziraConnectionEvents&)> last);
  void updateVirtualSource();
  /// Begins a feed of pictures in place of any earlier one of the same `what`.
  bool listen(const std::string& what, simulation::Picture::Motif motif, const std::string& name, std::uint32_t width,
              std::uint32_t height, std::chrono::nanoseconds interval,
              std::function<void(const DarodVideoFrame&)> listener);
  void unlisten(const std::string& what);
  void sendEnergy(unsigned frame);

 private:
  void sendPictures(const std::shared_ptr<simulation::Feed>& feed);
};

namespace simulation {

/// Notes the call, and waits while the test holds this operation. Needs the lock. False when the call is to be refused.
bool accept(const char* operation, const std::string& details = {});
/// Needs the lock, and releases it while waiting.
void waitWhileHeld(const std::string& operation);

/// The details of a call that asks for pictures.
std::string describePictures(const std::string& deviceId, std::uint32_t width, std::uint32_t height,
                             std::chrono::nanoseconds interval);

}  // namespace simulation
