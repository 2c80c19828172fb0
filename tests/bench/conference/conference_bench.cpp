// A meeting of 500 participants.
#include <benchmark/benchmark.h>

#include "base/json/parse.h"
#include "tests/src/conference/fixture.h"

#include <picojson.h>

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

struct Meeting : test::Fixture {
  Meeting() {
    client.setEventSink({});  // what a sink does with the news isn't measured
    client.connect("ws://host", "t", "c", "participant-0", "d");
    peer().open();
  }
};

// The library's part in the next one.
void ParseFirstState(benchmark::State& state) {
  for (auto _ : state) {
    picojson::value message;
    std::string error;
    benchmark::DoNotOptimize(ovra5::json::parse(firstState(), message, error));
  }
}
BENCHMARK(ParseFirstState)->Unit(benchmark::kMillisecond);

void FirstState(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    auto meeting = std::make_unique<Meeting>();
    state.ResumeTiming();
    meeting->peer().receive(firstState());
    state.PauseTiming();
    if (meeting->client.getParticipantList().size() != kParticipants - 1) state.SkipWithError("not joined");
    meeting.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(FirstState)->Unit(benchmark::kMillisecond);

void ParseJoin(benchmark::State& state) {
  const auto join = R"({"event": "ParticipantJoin", "data": {)" + describe(1000) + R"(, "participantStatus": {}}})";
  for (auto _ : state) {
    picojson::value message;
    std::string error;
    benchmark::DoNotOptimize(ovra5::json::parse(join, message, error));
  }
}
BENCHMARK(ParseJoin)->Unit(benchmark::kMicrosecond);

// One of each for a measurement, so half of it is a join or a leave.
void JoinAndLeave(benchmark::State& state) {
  Meeting meeting;
  meeting.peer().receive(firstState());
  const auto join = R"({"event": "ParticipantJoin", "data": {)" + describe(1000) + R"(, "participantStatus": {}}})";
  const auto leave = R"({"event": "ParticipantLeave", "data": {)" + describe(1000) + "}}";
  for (auto _ : state) {
    meeting.peer().receive(join);
    meeting.peer().receive(leave);
  }
}
BENCHMARK(JoinAndLeave)->Unit(benchmark::kMicrosecond);

}  // namespace
