// An adapter in front of the simulated conference.
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <boost/make_shared.hpp>
#include <string>
#include <vector>

#include "ktlite/statistics.h"
#include "src/darod/rxderiduzuviz.h"
#include "tests/kit/journal.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/wait.h"
#include "tests/simulation/conference.h"

namespace ovra5::core::conference {

class AdapterTest : public testing::Test {
 protected:
  using Kind = simulation::DeviceKind;

  AdapterTest() {
    conference.reset();
    RxDeridUzuviz::initializeSdk("none");
  }
  ~AdapterTest() override {
    adapter.reset();
    // The connector is destroyed when the last callback or worker that uses it returns.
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
        events.note(name + " " + device->key);
      } else {
        events.note(name + " " + (device ? device->getId() : "none"));
      }
    });
  }
  void noteConnection() {
    const auto noteCode = [this](const std::string& name) {
      return [this, name](const auto& result) { events.note(name + " " + std::to_string(result->getCode())); };
    };
    adapter->rxConnected().subscribe(lifetime, noteCode("connected"));
    adapter->rxConnectedByLobbyConnect().subscribe(lifetime, noteCode("connected by lobby"));
    adapter->rxConnectFailed().subscribe(lifetime, noteCode("failed"));
    adapter->rxDisconnected().subscribe(lifetime, noteCode("disconnected"));
  }
  void noteErrors() {
    adapter->rxAsyncError().subscribe(lifetime, [this](DeridUzuvizAsyncErrorType error) {
      events.note("error " + std::to_string(static_cast<int>(error)));
    });
  }

  bool startWithDevices() {
    note("microphone", adapter->rxLocalMicrophoneSelected());
    note("speaker", adapter->rxLocalSpeakerSelected());
    note("camera", adapter->rxLocalCameraSelected());
    return adapter->start(16) && events.gets("microphone microphone-1") && events.gets("speaker speaker-1") &&
           events.gets("camera camera-1") && settle();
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
    const long before = events.count("connected 0");
    return adapter->conferenceConnect(room()) && events.gets("connected 0", before + 1);
  }

  simulation::Conference& conference = simulation::Conference::instance();
  test::Journal events;
  rxcpp::composite_subscription lifetime;
  boost::shared_ptr<RxDeridUzuviz> adapter = boost::make_shared<RxDeridUzuviz>(rxcpp::observe_on_event_loop());
};

}  // namespace ovra5::core::conference
