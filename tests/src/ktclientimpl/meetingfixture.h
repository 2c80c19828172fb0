// A client that a test takes into a meeting, with a look at what reaches the far ends.
#pragma once

#include <filesystem>

#include "tests/src/ktclientimpl/fixture.h"

namespace test {

class MeetingTest : public ClientTest {
 protected:
  MeetingTest() { client->setClientEventSink(sink); }

  /// Up to the call that joins.
  void approach(const char* role = "User", const char* name = "Ada") {
    sink->clear();
    const auto invitation = service.invite("room-1");
    service.meetings().with([&](loopback::State& state) { state.visitors.back().role = role; });
    ASSERT_EQ(client->beginSession(service.meetingUrl().c_str(), invitation.c_str(), "1.0"), KT_SUCCESS);
    ASSERT_TRUE(sink->waitFor("ready"));
    ASSERT_EQ(client->joinConference(name, {}), KT_SUCCESS);
  }
  void enter(const char* role = "User", const char* name = "Ada") {
    approach(role, name);
    ASSERT_TRUE(sink->waitFor("joined"));
  }

  /// The last call of an operation of the stack.
  bool awaitCall(const std::string& operation, const std::string& arguments) {
    return waitFor([&] {
      const auto calls = conference.calls();
      const auto last = std::find_if(calls.rbegin(), calls.rend(),
                                     [&](const auto& call) { return call.starts_with(operation + " "); });
      return last != calls.rend() && *last == operation + " " + arguments;
    });
  }
  bool awaitCamera(bool isMuted) { return awaitCall("VirezIzidiziraSetCameraPrivacy", isMuted ? "true" : "false"); }
  bool awaitMicrophone(bool isMuted) {
    return awaitCall("VirezIzidiziraSetMicrophonePrivacy", isMuted ? "true" : "false");
  }
  bool awaitSendLimit(unsigned kbps) {
    return awaitCall("VirezIzidiziraSetMaxSendBitRate", std::to_string(kbps * 1024));
  }
  bool awaitReceiveLimit(unsigned kbps) {
    return awaitCall("VirezIzidiziraSetMaxReceiveBitRate", std::to_string(kbps * 1024));
  }

  /// The client's signalling messages that contain this.
  std::vector<std::string> messagesWith(const std::string& part) const {
    auto all = signalling.received();
    std::erase_if(all, [&](const std::string& text) { return text.find(part) == text.npos; });
    return all;
  }
  bool awaitMessage(const std::string& part) {
    return waitFor([&] { return !messagesWith(part).empty(); });
  }

  std::string logText() const {
    std::string text;
    for (const auto& file : std::filesystem::directory_iterator(log.path())) text += readFile(file.path());
    return text;
  }

  const boost::shared_ptr<Participant> sink = boost::make_shared<Participant>();
};

}  // namespace test
