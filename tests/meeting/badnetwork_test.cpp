// Meetings over lines that lose, delay, narrow and fall silent, and one that lasts. With KTLITE_SOAK=1 each takes
// minutes.
#include <malloc.h>

#include <cmath>
#include <deque>
#include <iostream>
#include <numeric>
#include <thread>

#include "tests/kit/impairedudp.h"
#include "tests/kit/soak.h"
#include "tests/meeting/attendees.h"
#include "tests/meeting/forwarder.h"
#include "tests/meeting/stallwatch.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds, std::chrono::steady_clock, std::this_thread::sleep_for;
using test::Attendee, test::eventually, test::kHasFigures, test::longestGap, test::SimulatedLink;

const bool kIsSoak = test::isSoak();
constexpr auto kHarmlessStall = 30ms, kHopelessStall = 100ms;  // beyond it no figure says anything about the library

/// The worst that has befallen the others' pictures and sound.
struct Breaks {
  milliseconds still{}, gap{};
  milliseconds stall{};  ///< the longest for which the machine kept an attendee or the router from running
};

class BadNetwork : public testing::Test, public test::MeetingSetup {
 protected:
  explicit BadNetwork(std::shared_ptr<test::ImpairedUdp> udp = std::make_shared<test::ImpairedUdp>())
      : MeetingSetup(udp), udp_(udp) {}

  /// Joins over a network line of its own, with these settings in both directions from the start.
  Attendee& arrive(const std::string& name, const SimulatedLink::Settings& line, const std::string& devices = "") {
    lines[name] = udp_->newLine();
    lines[name]->changeBothWays(line);
    return join(name, devices);
  }

  void changeLines(const SimulatedLink::Settings& settings) {
    for (const auto& [name, line] : lines) line->changeBothWays(settings);
  }

  void expectAllToSeeAndHear() {
    for (auto& one : attendees) {
      for (auto& other : attendees) {
        if (&one == &other) continue;
        EXPECT_TRUE(one.sees(other));
        EXPECT_TRUE(one.hears(other));
      }
    }
  }

  Breaks watch(milliseconds time) {
    for (auto& who : attendees) who.tell("mark");
    stalls.take();
    sleep_for(time);
    Breaks worst{.stall = stalls.take()};
    for (auto& who : attendees) {
      worst.gap = std::max(worst.gap, longestGap(who.heard().last(time)));
      const auto status = who.look();
      worst.stall = std::max(worst.stall, status.stall);
      for (const auto& [name, view] : status.views) worst.still = std::max(worst.still, view.longestStill);
    }
    std::cout << "longest still: " << worst.still / 1ms << " ms, gap: " << worst.gap / 1ms
              << " ms, stall: " << worst.stall / 1ms << " ms" << std::endl;
    return worst;
  }

  /// Until everybody has new pictures of everybody.
  milliseconds timeUntilPicturesMove() {
    std::map<const Attendee*, test::AttendeeStatus> before;
    for (auto& who : attendees) before[&who] = who.look();
    const auto moves = [&](Attendee& who) {
      auto views = who.look().views;
      return std::ranges::all_of(attendees, [&](const Attendee& other) {
        return &other == &who || views[other.name].frames > before[&who].views[other.name].frames + 5;
      });
    };
    return timeUntil("pictures move after", [&] { return std::ranges::all_of(attendees, moves); });
  }

  static milliseconds timeUntil(const char* what, const std::function<bool()>& condition) {
    const auto begun = steady_clock::now();
    EXPECT_TRUE(eventually(condition, test::kSizePatience)) << what;
    return report(what, steady_clock::now() - begun);
  }

  static milliseconds report(const char* what, std::chrono::nanoseconds time) {
    std::cout << what << ": " << time / 1ms << " ms" << std::endl;
    return milliseconds(time / 1ms);
  }

  std::map<std::string, std::shared_ptr<test::ImpairedUdp::Line>> lines;
  test::StallWatch stalls{std::thread::hardware_concurrency()};

 private:
  const std::shared_ptr<test::ImpairedUdp> udp_;
};

struct Codecs {
  const char* name;
  bool isModern;
};

class LossyNetwork : public BadNetwork, public testing::WithParamInterface<Codecs> {
 protected:
  void SetUp() override {
    conferencing.portal().change(
        [&](auto& conduct) { conduct.features["VP9"] = conduct.features["OpusAudio"] = GetParam().isModern; });
    arrive("Ada", lossy(0.05));
    arrive("Ben", lossy(0.05));
    expectAllToSeeAndHear();
  }

  /// The jitter is longer than a packet of sound, so those overtake each other too.
  static SimulatedLink::Settings lossy(double share) {
    return {.delay = 40ms, .jitter = 25ms, .keepsOrder = false, .loss = share};
  }
};
INSTANTIATE_TEST_SUITE_P(Codecs, LossyNetwork, testing::Values(Codecs{"H264", false}, Codecs{"VP9", true}),
                         [](const auto& info) { return info.param.name; });

TEST_P(LossyNetwork, AtOneInTwentyNeitherPictureNorSoundBreaksOff) {
  const int stretches = kIsSoak ? 36 : 2;
  for (int judged = 0, watched = 0; judged < stretches; ++watched) {
    ASSERT_LT(watched, 10 * stretches) << "the machine is too busy to tell";
    const Breaks worst = watch(5s);
    // A gap that the machine has made says nothing about the network. Sound passes many threads, whose stalls add up.
    if (kHasFigures && worst.gap > 100ms && worst.stall > 10ms) continue;
    ++judged;
    if (!kHasFigures) continue;
    EXPECT_LT(worst.still / 1ms, 1000);
    EXPECT_LE(worst.gap / 1ms, 100);
  }
  changeLines({});
  expectAllToSeeAndHear();
}

TEST_P(LossyNetwork, AtOneInFiveTheSoundGoesOnAndAfterwardsThePicturesAreBack) {
  for (int round = 0; round < (kIsSoak ? 6 : 1); ++round) {
    changeLines(lossy(0.2));
    const Breaks worst = watch(kIsSoak ? 20s : 4s);
    changeLines(lossy(0));
    const auto back = timeUntilPicturesMove();
    if (!kHasFigures) continue;
    EXPECT_LT(worst.gap / 1ms, 500);
    EXPECT_LT(back / 1ms, 3000);
  }
  expectAllToSeeAndHear();
}

TEST_F(BadNetwork, AMeetingResumesAfterTenSecondsOfSilence) {
  arrive("Ada", {});
  arrive("Ben", {});
  expectAllToSeeAndHear();
  for (int round = 0; round < (kIsSoak ? 6 : 1); ++round) {
    changeLines({.loss = 1});
    sleep_for(10s);
    changeLines({});
    const auto back = timeUntilPicturesMove();
    if (kHasFigures) {
      EXPECT_LT(back / 1ms, 3000);
    }
    expectAllToSeeAndHear();
  }
}

class BehindTheRelay : public BadNetwork {
 protected:
  /// Joins with media over TCP, which take the relay.
  Attendee& arrive(const std::string& name) {
    auto& who = start(name);
    startJoin(who);
    awaitState(who, "joined");
    return who;
  }
};

TEST_F(BehindTheRelay, AMeetingOutlivesARelayThatForgetsItsSockets) {
  arrive("Ada");
  arrive("Ben");
  expectAllToSeeAndHear();
  for (int round = 0; round < (kIsSoak ? 6 : 2); ++round) {
    conferencing.relay().restart();
    const Breaks worst = watch(8s);
    if (kHasFigures) {
      ASSERT_LT(std::max(worst.still, worst.gap) / 1ms, 5000);
    }
    expectAllToSeeAndHear();
  }
  for (auto& who : attendees) EXPECT_THAT(who.look().endings, testing::IsEmpty());
}

TEST_F(BehindTheRelay, AFarAwayRelayBringsEverythingLate) {
  std::deque<test::Forwarder> ways;
  for (const auto& [name, oneWay] : {std::pair("Ada", 200ms), std::pair("Ben", 300ms)}) {
    const auto& way = ways.emplace_back(conferencing.relay().port(), nullptr, oneWay);
    conferencing.portal().change(
        [&](auto& conduct) { conduct.relayAddress = "127.0.0.1:" + std::to_string(way.port()); });
    arrive(name);
  }
  expectAllToSeeAndHear();
  const Breaks worst = watch(kIsSoak ? 60s : 15s);
  if (!kHasFigures) return;
  EXPECT_LT(worst.still / 1ms, 1000);
  EXPECT_LE(worst.gap / 1ms, 100);
}

struct Bottleneck {
  const char* name;
  bool atSender;
};

class NarrowLine : public BadNetwork, public testing::WithParamInterface<Bottleneck> {
 protected:
  SimulatedLink& link() { return GetParam().atSender ? lines["Ada"]->up : lines["Ben"]->down; }

  /// The rate in kbit/s at which the link is sent to, measured from now on for this long.
  double sentRate(milliseconds time) {
    const auto begun = steady_clock::now();
    const auto before = link().counts().offeredBytes;
    sleep_for(time);
    return 8.0 * (link().counts().offeredBytes - before) / ((steady_clock::now() - begun) / 1ms);
  }
};
INSTANTIATE_TEST_SUITE_P(Ends, NarrowLine, testing::Values(Bottleneck{"Up", true}, Bottleneck{"Down", false}),
                         [](const auto& info) { return info.param.name; });

TEST_P(NarrowLine, TheRateFollowsAndReturnsWhileTheSoundGoesOn) {
  constexpr SimulatedLink::Settings kWide{.bitsPerSecond = 2'500'000, .queueBytes = 75'000, .delay = 20ms};
  constexpr SimulatedLink::Settings kNarrow{.bitsPerSecond = 600'000, .queueBytes = 75'000, .delay = 20ms};
  auto &ada = arrive("Ada", kWide, kHasFigures ? "lines=720" : ""), &ben = arrive("Ben", kWide);
  ada.tell("preset 1");  // 1280 x 720 at 30
  ben.tell("camera off");
  const auto height = [&] { return ben.look().streams["Ada's camera"].height; };
  constexpr double kCamera = 1400;  // kbit/s at least; for a while afterwards it has 540 lines, which take less
  double full = 0;
  if (kHasFigures) {
    stalls.take();
    const bool isFull =
        eventually([&] { return height() == 720 && (full = sentRate(2s)) > kCamera; }, test::kSizePatience);
    if (!isFull && stalls.take() > kHopelessStall) GTEST_SKIP() << "the machine is too busy to tell";
    ASSERT_TRUE(isFull) << full;
  }
  std::cout << "at first: " << full << " kbit/s" << std::endl;

  link().change(kNarrow);
  std::deque<double> lately(3, full);
  const auto followed = timeUntil("the rate follows after", [&] {
    lately.pop_front();
    lately.push_back(sentRate(100ms));
    return std::reduce(lately.begin(), lately.end()) / lately.size() <= 600;
  });
  sleep_for(3s);  // for the queue to drain
  const milliseconds time = kIsSoak ? 60s : 4s;
  const auto overflowed = link().counts().overflowed;
  const double narrow = sentRate(time);
  std::cout << "then: " << narrow << " kbit/s, " << height() << " lines" << std::endl;
  const auto gap = report("longest gap", longestGap(ben.heard().last(time)));
  EXPECT_TRUE(ben.hears(ada));
  if (!kHasFigures) return;
  EXPECT_LE(followed / 1ms, 3000);
  EXPECT_THAT(narrow, testing::AllOf(testing::Gt(200), testing::Lt(650)));
  EXPECT_EQ(link().counts().overflowed, overflowed);
  EXPECT_LT(gap / 1ms, 500);

  link().change(kWide);
  stalls.take();
  const auto widened = steady_clock::now();
  const bool isBack = eventually([&] { return sentRate(1s) > 0.8 * kCamera; }, 30s);
  report(isBack ? "the rate is back after" : "the rate isn't back after", steady_clock::now() - widened);
  if (!isBack && stalls.take() > kHopelessStall) GTEST_SKIP() << "the machine is too busy to tell";
  EXPECT_TRUE(isBack);
  if (kIsSoak) timeUntil("the size is back after another", [&] { return height() == 720; });
  EXPECT_TRUE(ben.sees(ada));
}

milliseconds medianOf(std::span<milliseconds> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

TEST_F(BadNetwork, InALongMeetingNeitherMemoryNorDelayGrowsAndSoundKeepsToThePicture) {
  const std::size_t periods = kIsSoak ? 20 : 3, seconds = kIsSoak ? 60 : 3;
  for (const char* name : {"Ada", "Ben", "Eve", "Tom"}) arrive(name, {.delay = 20ms}, "clocked=1");
  expectAllToSeeAndHear();

  // For each period. Frames come and go, so the least is what stays.
  std::map<std::string, std::vector<double>> heaps;
  std::map<std::pair<const Attendee*, std::string>, std::vector<milliseconds>> pictureDelays;
  std::vector<bool> wasCalm;
  std::vector<milliseconds> longestStalls(periods);
  auto lastStall = steady_clock::now(), stallBefore = lastStall;  // the start is full of stalls
  for (std::size_t period = 0; period < periods; ++period) {
    const auto noteHeap = [&](const std::string& name, double bytes) {
      heaps[name].resize(period + 1, bytes);
      heaps[name].back() = std::min(heaps[name].back(), bytes);
    };
    for (auto& who : attendees) who.tell("mark");
    std::size_t calmSeconds = 0;
    for (const auto end = steady_clock::now() + seconds * 1s; steady_clock::now() < end;) {
      sleep_for(1s);
      auto stall = stalls.take();
      for (auto& who : attendees) {
        const auto status = who.look();
        noteHeap(who.name, status.heap);
        stall = std::max(stall, status.stall);
      }
      noteHeap("the service", mallinfo2().uordblks + mallinfo2().hblkhd);
      longestStalls[period] = std::max(longestStalls[period], stall);
      if (stall > kHarmlessStall) stallBefore = std::exchange(lastStall, steady_clock::now());
      // A speaker keeps a larger reserve for 7 s after a stall, and for 25 s when stalls recur.
      calmSeconds += steady_clock::now() > std::max(lastStall + 7s, stallBefore + 25s);
    }
    for (auto& who : attendees)
      for (const auto& [name, view] : who.look().views) pictureDelays[{&who, name}].push_back(view.delay);
    wasCalm.push_back(calmSeconds > seconds * 2 / 3);
  }
  expectAllToSeeAndHear();
  for (auto& who : attendees) who.end();
  if (!kHasFigures) return;
  const std::size_t calmPeriods = std::ranges::count(wasCalm, true);
  const bool isCalm = calmPeriods > periods / 2;
  std::cout << calmPeriods << " of " << periods << " periods were calm" << std::endl;
  EXPECT_TRUE(!kIsSoak || isCalm) << "the machine is too busy to tell";

  for (auto& who : attendees) {
    const ZarSound heard = who.heard();
    for (auto& other : attendees) {
      if (&who == &other) continue;
      const std::string pair = other.name + " to " + who.name;
      const auto& pictures = pictureDelays[{&who, other.name}];
      auto beeps = heard.beepDelays(other.tone);
      ASSERT_EQ(pictures.size(), periods) << pair;
      ASSERT_GE(beeps.size(), periods * seconds) << pair;
      std::vector<milliseconds> sounds;
      std::cout << pair << ", picture/sound in ms:";
      for (std::size_t period = 0; period < periods; ++period) {
        sounds.push_back(medianOf(std::span(beeps).last((periods - period) * seconds).first(seconds)));
        // Pictures don't wait for the sound, of which a speaker holds up to 160 ms more while the machine stalls.
        if (longestStalls[period] <= kHopelessStall) {
          EXPECT_LE(abs(sounds[period] - pictures[period]) / 1ms, wasCalm[period] ? 80 : 80 + 160) << pair;
        }
        std::cout << ' ' << pictures[period] / 1ms << '/' << sounds[period] / 1ms;
      }
      std::cout << std::endl;
      if (!kIsSoak && std::ranges::max(longestStalls) > kHopelessStall) continue;
      // Whatever the machine does in between, in the last third it can be as quick as in the first.
      const auto growthOf = [&](std::span<const milliseconds> delays) {
        return (std::ranges::min(delays.last(periods / 3)) - std::ranges::min(delays.first(periods / 3))) / 1ms;
      };
      EXPECT_LE(growthOf(pictures), 40) << pair;
      EXPECT_LE(growthOf(sounds), isCalm ? 40 : 160) << pair;
    }
  }

  // The caches of packets are full after a few minutes, so the short form sees only what grows quickly.
  for (const auto& [name, bytes] : heaps) {
    std::cout << name << ", heap in KB:";
    for (const double each : bytes) std::cout << ' ' << std::lround(each / 1000);
    std::cout << std::endl;
    EXPECT_LT(bytes.back() - bytes[periods / 2], kIsSoak ? 1e6 : 5e6) << name;
  }
}

}  // namespace
