// A meeting of 500 participants, reported to a sink that goes through every list it gets. With "log:1" the log is
// written at its usual level, which shows each message in full; with "log:0" it takes errors alone.
#include <chrono>

#include <benchmark/benchmark.h>
#include <picojson.h>

#include "base/json/parse.h"
#include "tests/kit/logcapture.h"
#include "tests/src/conference/fixture.h"

namespace {

constexpr int kParticipants = 500;

std::string describe(int number) {
  const auto n = std::to_string(number);
  return R"("participant_id": "participant-)" + n + R"(", "display_name": "Participant number )" + n +
         R"(", "phoneNumber": "", "userRole": "User", "permission": {"conferenceOperation": "0x0000FFFF",
         "quickEnquete": "0x0F", "sharing": "0x0F", "cameraDevice": "0x03", "microphoneDevice": "0x03",
         "speakerDevice": "0x03", "roomSetting": "0x00", "whiteboard": "0x01", "feature": "0xFF"})";
}

const std::string& firstState() {
  static const std::string text = [] {
    std::string people, statuses, chat;
    for (int i = 0; i < kParticipants; ++i) {
      const std::string comma = i == 0 ? "" : ",";
      people += comma + "{" + describe(i) + "}";
      statuses +=
          comma + R"("participant-)" + std::to_string(i) + R"(": {"cameraMuted": "true", "microphoneMuted": "false"})";
      chat +=
          comma +
          R"({"from": "participant-1", "data": {"message": "A line of the chat", "displayname": "P", "timestamp": "1"}})";
    }
    return R"({"event": "Established", "data": {"conferenceStatus": {"conferenceName": "N", "roomName": "R", "conferenceURL": "u",
      "conferencePinCode": "1", "documentSender": ""}, "participantList": {"participants": [)" +
           people + R"(]}, "participantStatusList": {"status": {)" + statuses + R"(}}, "chatData": {"data": [)" + chat +
           "]}}}";
  }();
  return text;
}

std::string joinOf(int number) {
  return R"({"event": "ParticipantJoin", "data": {)" + describe(number) + R"(, "participantStatus": {}}})";
}
std::string leaveOf(int number) { return R"({"event": "ParticipantLeave", "data": {)" + describe(number) + "}}"; }

/// Looks at every participant of a new list, without the cost of writing them all down.
struct ReadingSink : test::RecordingSink {
  void onParticipantListUpdated(const KtParticipantInfo_tag* const* first, int count) override {
    for (int i = 0; i < count; ++i) benchmark::DoNotOptimize(first[i]->participantId[0]);
  }
};

struct Meeting : test::Fixture {
  Meeting() {
    sink = boost::make_shared<ReadingSink>();
    client.setEventSink(sink);
    client.connect("ws://host", "t", "c", "participant-0", "d");
    peer().open();
  }

  /// Counts the time from the message's arrival to the return of the last report.
  void measure(benchmark::State& state, const std::string& message) {
    sink->take();
    const auto begin = std::chrono::steady_clock::now();
    peer().receive(message);
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    if (sink->take().empty()) state.SkipWithError("nothing was reported");
  }
};

/// The level of the log for this run.
int levelOf(const benchmark::State& state) {
  namespace logLevel = ovra5::core::conference::logLevel;
  return state.range(0) != 0 ? logLevel::Info : logLevel::Error;
}

void withAndWithoutLog(benchmark::internal::Benchmark* run) { run->ArgName("log")->Arg(0)->Arg(1)->UseManualTime(); }

// The JSON parser's part of the next benchmark.
void ParseFirstState(benchmark::State& state) {
  for (auto _ : state) {
    picojson::value message;
    std::string error;
    benchmark::DoNotOptimize(ovra5::json::parse(firstState(), message, error));
  }
}
BENCHMARK(ParseFirstState)->Unit(benchmark::kMillisecond);

void FirstState(benchmark::State& state) {
  const test::LogCapture log(levelOf(state));
  for (auto _ : state) Meeting().measure(state, firstState());
}
BENCHMARK(FirstState)->Apply(withAndWithoutLog)->Unit(benchmark::kMillisecond);

void ParseJoin(benchmark::State& state) {
  const auto join = joinOf(1);
  for (auto _ : state) {
    picojson::value message;
    std::string error;
    benchmark::DoNotOptimize(ovra5::json::parse(join, message, error));
  }
}
BENCHMARK(ParseJoin)->Unit(benchmark::kMicrosecond);

// The participants leave in turn and rejoin at once; either the joins or the leaves are measured.
void JoinOrLeave(benchmark::State& state, bool measuresJoin) {
  const test::LogCapture log(levelOf(state));
  Meeting meeting;
  meeting.peer().receive(firstState());
  int turn = 0;
  for (auto _ : state) {
    const int number = 1 + turn++ % (kParticipants - 1);
    if (measuresJoin) {
      meeting.peer().receive(leaveOf(number));
      meeting.measure(state, joinOf(number));
    } else {
      meeting.measure(state, leaveOf(number));
      meeting.peer().receive(joinOf(number));
    }
  }
}
BENCHMARK_CAPTURE(JoinOrLeave, join, true)->Apply(withAndWithoutLog)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(JoinOrLeave, leave, false)->Apply(withAndWithoutLog)->Unit(benchmark::kMicrosecond);

}  // namespace
