// An adapter in front of the simulated conference.
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <boost/make_shared.hpp>
#include <mutex>
#include <string>
#include <vector>

#include "ktlite/statistics.h"
#include "src/darod/rxderiduzuviz.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/wait.h"
#include "tests/simulation/conference.h"

namespace ovra5::core::conference {

/// What arrived, in order, from whatever threads.
class Events {
 public:
  void add(std::string event) {
    const std::lock_guard lock(m_mutex);
    m_events.push_back(std::move(event));
  }
  void clear() {
    const std::lock_guard lock(m_mutex);
    m_events.clear();
  }
  std::vector<std::string> all() const {
    const std::lock_guard lock(m_mutex);
    return m_events;
  }
  int count(const std::string& event) const {
    const auto events = all();
    return static_cast<int>(std::count(events.begin(), events.end(), event));
  }
  bool wait(const std::string& event, int times = 1) const {
    return test::waitFor([&] { return count(event) >= times; });
  }

 private:
  mutable std::mutex m_mutex;
  std::vector<std::string> m_events;
};

class AdapterTest : public testing::Test {
 protected:
  using Kind = simulation::DeviceKind;

  AdapterTest() {
    conference.reset();
    RxDeridUzuviz::initializeSdk("none");
  }
  ~AdapterTest() override {
    adapter.reset();
    // Whoever was last inside the run lets go of the connector.
    EXPECT_TRUE(test::waitFor([&] { return conference.connectors() == 0; }));
    RxDeridUzuviz::uninitializeSdk();
  }

  /// Waits until the log has this line, whole.
  static bool waitForLine(const test::LogCapture& log, const std::string& line) {
    return test::waitFor([&] { return log.contains("\t\t" + line + " ["); });
  }

  /// The messages that `act` logs, for when nothing else is going on.
  template <class Act>
  static std::vector<std::string> messagesOf(Act act) {
    const test::LogCapture log;
    act();
    std::vector<std::string> messages;
    for (const std::string& line : log.lines()) {
      const auto begin = line.find("\t\t");
      if (begin != line.npos) messages.push_back(line.substr(begin + 2, line.find(" [", begin) - begin - 2));
    }
    return messages;
  }

  /// Waits until the stack has had a call that begins like this, so many times.
  bool waitForCall(const std::string& call, int times = 1) const {
    return test::waitFor([&] { return conference.count(call) >= times; });
  }
  /// Waits until a call of a held operation stands still.
  bool waitForHold(const std::string& operation) const {
    return test::waitFor([&] { return conference.isHolding(operation); });
  }
  /// Waits until the workers have done all that they were given.
  static bool settle() { return rxcpp::schedulers::event_loop::wait_until_idle(); }

  /// Notes "<name> <id>" for every device of a stream, and "<name> none" for an empty one.
  template <class Device>
  void note(const std::string& name, const rxcpp::observable<boost::shared_ptr<Device>>& stream) {
    stream.subscribe(lifetime, [this, name](const boost::shared_ptr<Device>& device) {
      if constexpr (std::is_same_v<Device, Participant>) {
        events.add(name + " " + device->key);
      } else {
        events.add(name + " " + (device ? device->getId() : "none"));
      }
    });
  }
  void noteConnection() {
    const auto noteCode = [this](const std::string& name) {
      return [this, name](const auto& result) { events.add(name + " " + std::to_string(result->getCode())); };
    };
    adapter->rxConnected().subscribe(lifetime, noteCode("connected"));
    adapter->rxConnectedByLobbyConnect().subscribe(lifetime, noteCode("connected by lobby"));
    adapter->rxConnectFailed().subscribe(lifetime, noteCode("failed"));
    adapter->rxDisconnected().subscribe(lifetime, noteCode("disconnected"));
  }
  void noteErrors() {
    adapter->rxAsyncError().subscribe(lifetime, [this](DeridUzuvizAsyncErrorType error) {
      events.add("error " + std::to_string(static_cast<int>(error)));
    });
  }

  bool startWithDevices() {
    note("microphone", adapter->rxLocalMicrophoneSelected());
    note("speaker", adapter->rxLocalSpeakerSelected());
    note("camera", adapter->rxLocalCameraSelected());
    return adapter->start(16) && events.wait("microphone microphone-1") && events.wait("speaker speaker-1") &&
           events.wait("camera camera-1") && settle();
  }

  static DarodConferenceConnectParams room() {
    DarodConferenceConnectParams params;
    params.connectType = DarodConferenceConnectType::WithKey;
    params.host = "portal.simulated";
    params.userName = "user";
    params.password = "secret";
    params.roomKey = "room";
    return params;
  }
  bool joinMeeting() {
    const int before = events.count("connected 0");
    return adapter->conferenceConnect(room()) && events.wait("connected 0", before + 1);
  }

  simulation::Conference& conference = simulation::Conference::instance();
  Events events;
  rxcpp::composite_subscription lifetime;
  boost::shared_ptr<RxDeridUzuviz> adapter = boost::make_shared<RxDeridUzuviz>(rxcpp::observe_on_event_loop());
};

}  // namespace ovra5::core::conference
