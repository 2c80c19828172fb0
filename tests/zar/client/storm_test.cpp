// Everything at once and at random, from threads and from callbacks. The sanitizers are the judges; the test itself
// checks that the reports stay paired and that the meeting works afterwards.
#include <gmock/gmock.h>

#include <random>
#include <set>
#include <thread>

#include "tests/zar/client/kit/meeting.h"

namespace {

using namespace std::chrono_literals;
using Member = test::Meeting::Member;

constexpr std::array kNames{"ann", "bob", "cy"};
constexpr std::array kDevices{"microphone", "camera", "screen"};

void actAtRandom(Member& member) {
  thread_local std::mt19937 random(std::random_device{}());
  const auto local = member.local(kDevices[random() % 3]);
  const auto remote = member.remote(std::string(kNames[random() % 3]) + " " + kDevices[random() % 3]);
  auto& session = ZarRoomGetMediaSession(*member.room);
  switch (random() % 16) {
    case 0:
      if (random() % 8 == 0) ZarRoomDisableMedia(*member.room);
      break;
    case 1:
    case 2:
      ZarRoomEnableMedia(*member.room, member.connections);
      break;
    case 3:
      ZarLocalSourceUnshare(*local);
      break;
    case 4:
    case 5:
      ZarLocalSourceShare(*local);
      break;
    case 6:
      ZarLocalSourceSetAttribute(*local, "paused", random() % 2 ? "true" : "false");
      ZarLocalSourceNotifyUpdated(*local);
      break;
    case 7:
      ZarLocalSourceSetLowLatency(*local, random() % 2);
      ZarLocalSourceGetSenderStatistics(*local);
      break;
    case 8:
      ZarClientMediaSessionSetMaxSendBandwidth(session, random() % 600'000);
      ZarClientMediaSessionGetSendStatistics(session, ZAR_SOURCETYPE_InteractiveVideo);
      break;
    case 9:
      ZarRoomSetSelectionLimit(*member.room, random() % 3);
      ZarRoomGetParticipants(*member.room);
      break;
    case 10:
      if (remote) ZarRemoteSourceHide(*remote);
      break;
    default:
      if (remote && ZarRemoteSourceShow(*remote, {})) ZarRemoteSourceGetStatistics(*remote);
  }
}

void expectPairs(const std::vector<std::string>& events) {
  std::set<std::string> standing;
  for (const auto& event : events) {
    if (event[0] != '+' && event[0] != '-') continue;
    EXPECT_TRUE(event[0] == '+' ? standing.insert(event.substr(1)).second : standing.erase(event.substr(1))) << event;
  }
  EXPECT_THAT(standing, testing::IsEmpty());
}

class Storm : public testing::TestWithParam<const char*> {};

TEST_P(Storm, LeavesAMeetingThatStillWorksAndEndsCleanly) {
  std::atomic<bool> raging = false, ending = false;
  test::Meeting meeting({.real = true, .videoCodec = GetParam()});
  std::vector<Member*> members;
  for (const char* name : kNames) {
    Member& member = *members.emplace_back(&meeting.add(name));
    member.onEvent = member.onMedia = [&, count = std::make_shared<std::atomic<int>>()](const std::string&) {
      if (ending) ZarRoomTerminate(*member.room);
      if (raging && ++*count % 8 == 0) actAtRandom(member);
    };
    member.enableMedia();
    for (const char* device : kDevices) member.share(device);
  }

  raging = true;
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i)
    threads.emplace_back([&, i] {
      for (; raging; std::this_thread::sleep_for(3ms)) actAtRandom(*members[i % 3]);
    });
  meeting.run(3s);
  raging = false;
  for (auto& thread : threads) thread.join();

  const auto allSee = [&] {
    bool all = true;
    for (std::size_t i = 0; i < 3; ++i) {
      Member& member = *members[i];
      const std::string next = std::string(kNames[(i + 1) % 3]) + " camera";
      ZarRoomEnableMedia(*member.room, member.connections);
      ZarClientMediaSessionSetMaxSendBandwidth(ZarRoomGetMediaSession(*member.room), 2'000'000);
      ZarLocalSourceShare(*member.local("camera"));
      all &= member.show(next) && member.countPictures(next) > 3;
    }
    return all;
  };
  for (Member* member : members) member->takeReceived();
  EXPECT_TRUE(meeting.runUntil(allSee, 60s));

  // The first that hears anything ends from inside that callback; the others are ended while they are busy.
  ending = true;
  meeting.run(100ms);
  for (Member* member : members) {
    ZarRoomTerminate(*member->room);
    std::vector<std::string> events;
    EXPECT_TRUE(meeting.runUntil(
        [&] {
          for (auto& event : member->takeEvents()) events.push_back(std::move(event));
          return !events.empty() && events.back() == "exited 0";
        },
        30s));
    expectPairs(events);
  }
  ending = false;
}

INSTANTIATE_TEST_SUITE_P(Meeting, Storm, testing::Values("filler", "VP8"), [](auto& info) { return info.param; });

}  // namespace
