// One application joins and leaves again and again, and keeps nothing of its meetings.
#include <fstream>
#include <iostream>
#include <thread>

#include "tests/kit/soak.h"
#include "tests/meeting/attendees.h"

namespace {

using namespace std::chrono_literals;
using test::Attendee, test::eventually;
using Endurance = test::MeetingTest;

constexpr double kMostBytesForAMeeting = 2048;
/// A busy moment opens one more web connection, which is closed after an idle minute.
constexpr std::chrono::seconds kSettlingTime = std::max(90s, test::kPatience);
/// A busy moment enlarges the microphone's queue for good. Over a few meetings that would look like a leak.
const double kMostBytesOnce = test::isSoak() ? 0 : 128 * 1024;

struct ResourceUse {
  long threads, descriptors;
  double heap;
};

auto entriesOf(const Attendee& who, const char* folder) {
  return std::filesystem::directory_iterator("/proc/" + std::to_string(who.processId()) + folder);
}

/// The event loop's pool is counted by itself: any busy moment may add a thread, up to its bound, and it keeps them.
ResourceUse resourceUseOf(Attendee& who) {
  constexpr long kMostWorkers = 16;
  long threads = 0, workers = 0;
  for (const auto& thread : entriesOf(who, "/task")) {
    std::string name;
    std::ifstream(thread.path() / "comm") >> name;
    ++(name == "kt-worker" ? workers : threads);
  }
  EXPECT_LE(workers, kMostWorkers);
  return {threads, std::distance(entriesOf(who, "/fd"), {}), who.tell("forget").heap};
}

/// The least of several looks: threads are still ending, and frames are on their way.
ResourceUse settledResourceUseOf(Attendee& who) {
  auto least = resourceUseOf(who);
  for (int look = 0; look < 10; ++look) {
    std::this_thread::sleep_for(150ms);
    const auto now = resourceUseOf(who);
    least = {std::min(least.threads, now.threads), std::min(least.descriptors, now.descriptors),
             std::min(least.heap, now.heap)};
  }
  return least;
}

std::string descriptorsOf(const Attendee& who) {
  std::string list;
  for (const auto& entry : entriesOf(who, "/fd")) {
    std::error_code closed;
    list += entry.path().filename().string() + ' ' + read_symlink(entry.path(), closed).string() + '\n';
  }
  return list;
}

void expectNoMore(Attendee& who, const ResourceUse& before, const ResourceUse& allowed) {
  ResourceUse now;
  EXPECT_TRUE(eventually(
      [&] {
        now = resourceUseOf(who);
        return now.threads <= before.threads + allowed.threads &&
               now.descriptors <= before.descriptors + allowed.descriptors && now.heap < before.heap + allowed.heap;
      },
      kSettlingTime))
      << descriptorsOf(who);
  std::cout << who.name << " had " << before.threads << " threads, " << before.descriptors << " descriptors and "
            << long(before.heap) << " bytes, and has " << now.threads << ", " << now.descriptors << " and "
            << long(now.heap) << '\n';
}

TEST_F(Endurance, JoiningAndLeavingLeavesNothingBehind) {
  const int first = test::kHasFigures ? 10 : 2, more = test::isSoak() ? 290 : test::kHasFigures ? 20 : 2;
  isModest = true;
  environment = {"GLIBC_TUNABLES=glibc.malloc.tcache_count=0"};  // what a thread's cache holds would count as in use
  const std::string devices = test::kHasFigures ? "rate=30" : "";
  auto &ben = join("Ben", devices), &ada = start("Ada", devices);
  const auto meet = [&](int times) {
    for (int meeting = 0; meeting < times; ++meeting) {
      ada.tell(meeting % 2 ? "udp" : "tcp");
      startJoin(ada);
      awaitState(ada, "joined");
      ASSERT_TRUE(ada.sees(ben));
      ASSERT_TRUE(ben.sees(ada));
      ASSERT_TRUE(eventually([&] { return counts(ada).sent[ZAR_SOURCETYPE_InteractiveAudio].packets > 0; }));
      ada.tell("leave");
      awaitState(ada, "left");
    }
  };

  ASSERT_NO_FATAL_FAILURE(meet(first));
  const auto adas = settledResourceUseOf(ada), bens = settledResourceUseOf(ben);
  ASSERT_NO_FATAL_FAILURE(meet(more / 2));
  const double bensHeap = settledResourceUseOf(ben).heap;
  ASSERT_NO_FATAL_FAILURE(meet(more / 2));
  expectNoMore(ada, adas, {0, 0, more * kMostBytesForAMeeting + kMostBytesOnce});
  // Ben is still in his first meeting, where others come and go. His caches fill until halfway. Those with an entry for
  // each visitor take longer, so only the long form limits his heap.
  expectNoMore(ben, {bens.threads, bens.descriptors, bensHeap},
               {0, 0, test::isSoak() ? more * kMostBytesForAMeeting : INFINITY});
}

TEST_F(Endurance, ThePortalForgetsOldVisitorsButNobodyInAMeeting) {
  isModest = true;
  const auto accountOfTheOneThere = [&] { return conferencing.seats("room-1").at(0).entityId; };
  const auto isKnown = [&](const std::string& account) {
    try {
      conferencing.portal().changeAccount(account, [](auto&) {});
      return true;
    } catch (const std::out_of_range&) {
      return false;
    }
  };
  auto& ada = join("Ada");
  const auto earlier = accountOfTheOneThere();
  ada.tell("leave");
  startJoin(ada);
  awaitState(ada, "joined");
  const auto present = accountOfTheOneThere();

  for (int visitor = 0; visitor < 1000; ++visitor) conferencing.grant("Somebody", "room-1", true);
  EXPECT_FALSE(isKnown(earlier));
  EXPECT_TRUE(isKnown(present));
}

}  // namespace
