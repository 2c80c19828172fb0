/*
 * Drives the rate shaper and the bandwidth manager, mostly on a manual clock, so that pacing and
 * shedding can be checked to the millisecond without waiting. The fixture gives each packet a
 * record as its handle; the send and drop callbacks note there what became of it, and teardown
 * demands exactly one return. A test typically feeds packets, advances the clock and then compares
 * the sequence numbers sent or the statistics. Nothing is sent until the clock advances. The
 * thread test uses the real timer instead and lets callbacks call back into the shaper.
 */
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "base/timer/timerservice.h"
#include "base/zarlog/log.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "zar/rateshaper/bandwidthmanager.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;
using testing::ElementsAre;
using Time = ovra5::Clock::Time;
using enum ZarRateShaperQueue;

namespace {

/// A timer that spins would never let the test's time go by.
class CountingClock : public test::ManualClock {
 public:
  TaskId callAt(Time due, Task task) override {
    if (++wakings > 100'000) throw std::runtime_error("spinning");
    return ManualClock::callAt(due, std::move(task));
  }
  // Counts tasks that were scheduled, not those that ran, so an unchanged value shows that the
  // shaper has booked no further timer.
  int wakings = 0;
};

class RateShaper : public testing::Test {
 protected:
  // A packet with `returned` set but no `sent` was dropped; one with neither is still queued.
  struct Record {
    unsigned category;
    Time fed;
    std::optional<Time> sent{};
    int returned = 0;
  };

  RateShaper() { use(kZarBandwidthManagerMediaConfig[1]); }

  void TearDown() override {
    // Destroying the shaper hands back what is still queued, so the counts are final only after
    // this.
    shaper.reset();
    for (const auto& record : records) ASSERT_EQ(record->returned, 1) << "each comes back through exactly one callback";
  }

  void use(const ZarRateShaperConfig& config, std::uint32_t bandwidth = 1'000'000) {
    const auto recordOf = [](const ZarRateShaperPacket& packet) { return static_cast<Record*>(packet.handle.get()); };
    // The callbacks outlive this call, so they hold their own copy of `recordOf`. A shaper that
    // was in use before is released by the assignment and returns its packets through its own
    // callbacks.
    shaper = ZarRateShaperConstruct(clock, config,
                                    {.send =
                                         [=, this](const ZarRateShaperPacket& packet, auto) {
                                           ++recordOf(packet)->returned;
                                           recordOf(packet)->sent = clock->now();
                                           order.push_back(packet.sequence);
                                           return true;
                                         },
                                     .drop = [=](const auto& packet) { ++recordOf(packet)->returned; }});
    ZarRateShaperSetAvailableBandwidth(*shaper, bandwidth);
  }

  /// One frame of packets of 1,250 bytes: 10 ms each at 1 Mbit/s. Gives how many were taken.
  int feed(int packets, std::uint8_t category = 0, ZarRateShaperQueue queue = Norm, std::uint32_t source = 1) {
    int taken = 0;
    // The number goes up once per call, so the packets of one call form one frame and two calls
    // never share one.
    for (++frame; packets-- > 0;) {
      const auto record = std::make_shared<Record>(Record{category, clock->now()});
      // The sequence number is used up even when the packet is refused, so numbers can be missing
      // from `order`. A refused packet gets no entry in `records`, because no callback is due for
      // it.
      if (!ZarRateShaperFeedPacket(*shaper, {record, 1250, frame, sequence++, category, source}, queue)) continue;
      records.push_back(record);
      ++taken;
    }
    return taken;
  }

  /// 1.95 Mbit/s in three temporal layers.
  void offerLayers(std::chrono::seconds time) {
    // Four frames hold 26 packets, or 260,000 bits, and pass 7.5 times a second. Category 1 alone
    // needs 750 kbit/s, and with category 6 it is 1.2 Mbit/s, so at 1 Mbit/s only the lowest layer
    // fits whole.
    constexpr std::pair<int, std::uint8_t> kFrames[] = {{10, 1}, {5, 7}, {6, 6}, {5, 7}};
    for (int i = 0; i < time.count() * 30; ++i) {
      // The pattern follows the fixture's frame counter, so a later call goes on from wherever
      // earlier feeds left it.
      feed(kFrames[frame % 4].first, kFrames[frame % 4].second);
      // 34 + 33 + 33 ms make three frames in exactly 100 ms, which keeps 30 a second without
      // drift.
      clock->advance(i % 3 == 0 ? 34ms : 33ms);
    }
  }

  ZarRateShaperQueueStatistics statistics(ZarRateShaperStatistic statistic = ZarRateShaperStatistic::Current) {
    return ZarRateShaperGetQueueStatistics(*shaper, Norm, ZarRateShaperDelay::HeadAge, statistic);
  }

  std::shared_ptr<CountingClock> clock = std::make_shared<CountingClock>();
  const Time start = clock->now();
  std::vector<std::shared_ptr<Record>> records;
  std::vector<int> order;
  std::uint32_t frame = 0;
  std::uint16_t sequence = 0;
  std::shared_ptr<ZarRateShaper> shaper;
};

TEST_F(RateShaper, PacesToTheBandwidth) {
  std::vector<std::string> frames;
  auto log = ZarLogConsumerConstruct("none debug@ZarFrameTracker", [&](auto& line) { frames.push_back(line.message); });
  feed(200);
  clock->advance(3s);
  log.reset();
  EXPECT_THAT(frames, ElementsAre(testing::HasSubstr("frame 1 of srcId 1 was relayed")));
  ASSERT_EQ(order.size(), 200u);
  EXPECT_TRUE(std::ranges::is_sorted(order));
  // With 10 ms for each packet, the last of 200 leaves after 199 gaps, at 1,990 ms, if the first
  // leaves at once.
  const auto last = *records.back()->sent - start;
  EXPECT_THAT(last, testing::AllOf(testing::Ge(1970ms), testing::Le(2000ms)));
  RecordProperty("figures", std::to_string(last / 1ms));

  const int wakings = clock->wakings;
  clock->advance(10s);
  EXPECT_EQ(clock->wakings, wakings) << "it sleeps while it is empty";

  order.clear();
  // Packets come every 5 ms for 500 ms, twice as fast as they can leave, so about half of the 100
  // get through.
  for (int i = 0; i < 100; ++i) {
    feed(1);
    clock->advance(5ms);
  }
  EXPECT_NEAR(order.size(), 50, 2) << "a packet that finds the queue empty still waits for the one before";
}

TEST_F(RateShaper, ShedsTheUpperLayersOfTooMuchAndTakesThemBack) {
  offerLayers(60s);
  nanoseconds longest{};
  for (const auto& record : records) {
    if (record->sent) longest = std::max(longest, *record->sent - record->fed);
    // Packets still in the queue pass this check, since they have not been returned. Only a
    // dropped packet of the lowest layer fails it.
    ASSERT_FALSE(record->category == 1 && record->returned && !record->sent);
  }
  // Packets of 10,000 bits over 60 seconds: 6,000 of them make 1 Mbit/s, and the tolerance allows
  // 120 more or fewer.
  EXPECT_NEAR(order.size() * 10'000 / 60, 1'000'000, 20'000);
  EXPECT_LE(longest, 300ms);
  EXPECT_EQ(statistics().dropped,
            std::ranges::count_if(records, [](auto& each) { return each->returned && !each->sent; }));
  RecordProperty("figures", std::to_string(order.size() * 10'000 / 60) + " " + std::to_string(longest / 1ms));

  // Now even category 1, at 750 kbit/s, is too much, which pushes the level as low as it goes.
  ZarRateShaperSetAvailableBandwidth(*shaper, 600'000);
  offerLayers(5s);
  EXPECT_EQ(statistics().dropLevel, 6u) << "below that no category is in use";
  ZarRateShaperSetAvailableBandwidth(*shaper, 5'000'000);
  offerLayers(5s);
  // The first five seconds at the higher rate are for recovery. After them the level must lie
  // above the highest category, 7, and another five seconds must add no drops.
  const auto recovered = statistics();
  offerLayers(5s);
  EXPECT_EQ(recovered.dropLevel, 8u);
  EXPECT_EQ(statistics().dropped, recovered.dropped);
}

TEST_F(RateShaper, LatePacketsStayWhileTheyAreTheOnlyFrameOrOthersAreMoreExpendable) {
  feed(30, 7);
  // The 30 packets take 300 ms, long enough for the last ones to be late, yet a queue that holds a
  // single frame loses nothing.
  clock->advance(2s);
  EXPECT_EQ(order.size(), 30u);

  for (int frames = 0; frames < 4; ++frames) feed(5, 6);
  feed(1, 7);
  clock->advance(1s);
  // The four frames of category 6 are kept because the last packet, of category 7, is more
  // expendable: 30 + 20 + 1 = 51.
  EXPECT_EQ(order.size(), 51u);

  clock->advance(1ms);
  feed(1, 0);  // by now the most expendable ones are out of use
  for (int frames = 0; frames < 4; ++frames) feed(5, 6);
  clock->advance(1s);
  // The same four frames without a packet of category 7 behind them: at least one of the 20 has to
  // go.
  EXPECT_LT(order.size(), 51u + 1 + 20);
}

TEST_F(RateShaper, AnOldQueueThatWouldTakeSecondsLosesAllThatMayBeDropped) {
  const auto packets = [&] { return ZarRateShaperGetQueueFill(*shaper, Norm).bytes / 1250; };
  feed(300, 1);
  feed(10, 2);
  EXPECT_EQ(packets(), 310u) << "long, but not old";
  // The 310 packets stand for 3.1 seconds at this rate. Some 20 of category 1 leave in this time,
  // while the ten of category 2 wait at the end.
  clock->advance(205ms);
  // Read after the wait, so the check needs no exact number of packets sent. The next feed sets
  // off the drop: the ten of category 2 go, category 1 stays, and the new packet is added.
  const auto before = packets();
  feed(1, 1);
  EXPECT_EQ(packets(), before - 10 + 1);
}

TEST_F(RateShaper, ASlowOwnerDoesNotKeepTheClocksThreadForGood) {
  int sent = 0;
  // These packets carry no handle, and the callback uses none, so the fixture's records are not
  // involved.
  shaper = ZarRateShaperConstruct(clock, {.queueSize = 10}, {.send = [&](auto&, auto) {
                                    clock->stall(100ms);
                                    return ++sent > 0;
                                  }});
  for (int i = 0; i < 10; ++i) ZarRateShaperFeedPacket(*shaper, {.length = 100}, Norm);
  clock->advance(0ms);
  // The callback makes 100 ms pass for each packet. After three the shaper gives the thread back,
  // and the other seven follow on later wakings.
  EXPECT_EQ(sent, 3);
  clock->advance(2s);
  EXPECT_EQ(sent, 10);
}

TEST_F(RateShaper, AtAVeryLowRateAndAtNoneItNeitherSpinsNorStrands) {
  ZarRateShaperSetAvailableBandwidth(*shaper, 50'000);
  feed(12);
  clock->advance(1900ms);
  EXPECT_EQ(order.size(), 10u) << "one in 200 ms";

  ZarRateShaperSetAvailableBandwidth(*shaper, 0);
  clock->advance(5s);
  EXPECT_EQ(order.size(), 10u);
  EXPECT_EQ(ZarRateShaperGetQueueStatistic(*shaper, Norm, ZarRateShaperDelay::Drain), kZarRateShaperNever);
  // Some 6.9 seconds have passed, so this allows about one waking in 9 ms, even while the rate is
  // zero and packets wait.
  EXPECT_LT(clock->wakings, 750);

  ZarRateShaperSetAvailableBandwidth(*shaper, 50'000);
  // The eleventh packet has been due since the two-second mark, so it leaves soon after the rate
  // returns instead of waiting another 200 ms.
  clock->advance(20ms);
  EXPECT_EQ(order.size(), 11u);
  ZarRateShaperSetAvailableBandwidth(*shaper, 1'000'000);
  clock->advance(20ms);
  EXPECT_EQ(order.size(), 12u) << "a wait at the old rate is cut short";

  // This leaves the queue empty and the line idle, so the next packet would go at once if the rate
  // weren't zero.
  clock->advance(1s);
  ZarRateShaperSetAvailableBandwidth(*shaper, 0);
  feed(1);
  clock->advance(1s);
  EXPECT_EQ(order.size(), 12u) << "nor does the first packet leave";
}

TEST_F(RateShaper, HigherQueuesGoFirstAndCountInTheDelayOfLowerOnes) {
  feed(2, 0, Low);
  feed(2, 0, Norm);
  feed(2, 0, High);
  const auto drain = [&](auto queue) {
    return ZarRateShaperGetQueueStatistic(*shaper, queue, ZarRateShaperDelay::Drain);
  };
  // Two packets take 20 ms. The high queue waits only for itself, the normal one also for the high
  // one, and the low one for both: 20, 40 and 60 ms.
  EXPECT_EQ((std::vector{drain(Low), drain(Norm), drain(High)}), (std::vector{60u, 40u, 20u}));
  clock->advance(25ms);
  // Packets 4, 5 and 2 left at 0, 10 and 20 ms. Packet 3 is the one still in the normal queue, and
  // it is 25 ms old.
  EXPECT_EQ(std::pair(statistics().delay, statistics().count), std::pair(25u, 1u));
  clock->advance(1s);
  EXPECT_THAT(order, ElementsAre(4, 5, 2, 3, 0, 1));
}

TEST_F(RateShaper, RefusesWhatItCannotTakeAndThinsAQueueThatFills) {
  ZarRateShaperConfig small = kZarBandwidthManagerMediaConfig[1];
  small.queueSize = 10;
  use(small);
  // Categories run from 0 to 7, so 8 is refused even by an empty queue.
  EXPECT_EQ(feed(1, 8), 0);
  EXPECT_EQ(feed(11, 0, Low), 10);
  EXPECT_EQ(feed(5, 2) + feed(6, 1), 10);
  // Ten packets were taken, but the five of category 2 were dropped again to thin the queue. The
  // fill is still 1,000 permille, so their places aren't free yet, and the sixth packet of
  // category 1 finds none.
  EXPECT_EQ(ZarRateShaperGetQueueFill(*shaper, Norm).bytes, 5 * 1250u);
  EXPECT_EQ(ZarRateShaperGetQueueFill(*shaper, Norm).permille, 1000u);

  // An empty configuration makes a shaper that takes nothing, and starting it doesn't change that.
  use({});
  EXPECT_EQ(feed(1), 0);
  ZarRateShaperStart(*shaper);
  EXPECT_EQ(feed(1), 0);
}

TEST_F(RateShaper, ForSharesItRefusesAtOnceWhatItWouldDrop) {
  use(kZarBandwidthManagerMediaConfig[2]);
  feed(160);
  EXPECT_EQ(feed(1, 2, Low), 1);
  // 100 of the 160 packets leave in this second; the other 60 are the 600 ms named below.
  clock->advance(1s);
  EXPECT_EQ(feed(1, 2, Low), 0) << "the line is full, and will be for another 600 ms";
  clock->advance(2s);

  ZarRateShaperScaleDelayThresholds(*shaper, 80);  // a tenth
  feed(100);
  clock->advance(140ms);
  EXPECT_EQ(feed(1, 6, Low), 0) << "the normal queue is older than 120 ms";
  EXPECT_EQ(feed(1, 5, Low), 1);
  offerLayers(3s);
  const auto level = statistics().dropLevel;
  ASSERT_LT(level, 8u);
  feed(50);
  clock->advance(300ms);
  EXPECT_EQ(feed(1, 7), 0);
  // The level lowered by the normal queue doesn't shut category 7 out of the high one.
  EXPECT_EQ(feed(1, 7, High), 1);
  ASSERT_GT(statistics().dropped, 0u);
  // Starting a shaper that already runs clears its drop count and its level, so category 7 is
  // taken again.
  ZarRateShaperStart(*shaper);
  EXPECT_EQ(statistics().dropped, 0u);
  EXPECT_EQ(feed(1, 7), 1) << "a fresh start";
}

TEST_F(RateShaper, ErasesASourceButForWhatIsProtected) {
  feed(1, 0);
  feed(2, 1);
  feed(1, 1, Norm, 2);
  feed(1, 1, High);
  feed(1, 1);  // the protected frame
  feed(1, 1);
  feed(1, 1);  // from here on protected by its number
  // Packets 1, 2, 4 and 6 go, from the normal and the high queue alike. Packet 0 is kept by its
  // category, 3 by its source, 5 by its frame number and 7 by its sequence number.
  EXPECT_EQ(ZarRateShaperEraseSource(*shaper, std::nullopt, 1, {.timestamp = 5, .sequence = 7}), 4u);
  clock->advance(30ms);
  EXPECT_THAT(order, ElementsAre(0, 3, 5, 7)) << "erased packets take no time";
}

TEST_F(RateShaper, AThresholdHearsOfABacklogAndOfItsEnd) {
  std::vector<bool> heard;
  ZarRateShaperSetName(*shaper, "Int-Video", 1);
  ZarRateShaperRegisterThreshold(*shaper, ZarRateShaperThreshold::Frames, 2, [&](auto, unsigned type, bool crossed) {
    EXPECT_EQ(type, 1u);
    heard.push_back(crossed);
  });
  feed(2);
  EXPECT_THAT(heard, ElementsAre());
  feed(2);
  clock->advance(1s);
  // Reports come for each change while the backlog lasts, not just at the crossing: two as the
  // second frame's packets arrive, one when the first packet leaves, and the end when the first
  // frame is gone.
  EXPECT_THAT(heard, ElementsAre(true, true, true, false));

  feed(1);
  feed(1);
  ZarRateShaperFlush(*shaper);
  EXPECT_FALSE(heard.back());

  heard.clear();
  // A flushed shaper takes no packets, so without the start the silence below would prove nothing.
  ZarRateShaperStart(*shaper);
  ZarRateShaperResetThreshold(*shaper, std::nullopt);
  feed(2);
  feed(2);
  EXPECT_THAT(heard, ElementsAre());
}

TEST_F(RateShaper, StoppingGivesEverythingBackAndItStartsAgain) {
  for (const auto stop : {ZarRateShaperStop, ZarRateShaperFlush}) {
    order.clear();
    feed(10);
    clock->advance(15ms);
    // Two packets have left by now, at 0 and 10 ms; teardown checks that the other eight came
    // back. The one fed after the restart makes the third.
    stop(*shaper);
    EXPECT_EQ(feed(1), 0);
    clock->advance(10ms);
    EXPECT_EQ(ZarRateShaperGetQueueCount(*shaper, Norm), 0u);
    ZarRateShaperStart(*shaper);
    feed(1);
    clock->advance(50ms);
    EXPECT_EQ(order.size(), 3u);
  }
}

TEST(BandwidthManager, AShaperRunsWhileSourcesUseItAndTrackersAreKeptApart) {
  const auto clock = std::make_shared<test::ManualClock>();
  int dropped = 0;
  const auto manager = ZarBandwidthManagerConstruct(clock, {.drop = [&](auto&) { ++dropped; }});
  const auto takes = [&](std::size_t index) {
    return ZarRateShaperFeedPacket(ZarBandwidthManagerGetShaper(*manager, index), {.length = 100}, Norm);
  };
  for (std::size_t index = 0; index < 4; ++index) ZarBandwidthManagerIncrementCount(*manager, index, 2);
  ZarBandwidthManagerDecrementCount(*manager, 1);
  // Taking 3 from 2 stops at zero. A count of -1 would become 0 at the next increment, and shaper
  // 2 would still refuse below.
  ZarBandwidthManagerDecrementCount(*manager, 2, 3);
  EXPECT_EQ((std::vector{takes(0), takes(1), takes(2), takes(3)}), (std::vector{false, true, false, false}));
  ZarBandwidthManagerIncrementCount(*manager, 2);
  ZarBandwidthManagerResetCount(*manager, 1);
  EXPECT_EQ((std::vector{takes(1), takes(2)}), (std::vector{false, true}));

  ZarBandwidthManagerAddSample(*manager, 1, 5, 1, clock->now());
  ZarBandwidthManagerAddSample(*manager, 1, 6, 20, clock->now());
  ZarBandwidthManagerAddSample(*manager, kZarBandwidthManagerTotal, 0, 300, clock->now());
  const auto rate = [&](std::size_t index, std::size_t tracker) {
    return ZarBandwidthManagerGetRate(*manager, index, tracker, clock->now());
  };
  // Tracker 5 reads 1, untouched by the 20 of tracker 6, and the same tracker number under index 2
  // reads 0.
  EXPECT_EQ((std::vector{rate(1, 5), rate(2, 5), rate(1, 4), rate(3, 1)}), (std::vector{1u, 0u, 0u, 320u}));
  ZarBandwidthManagerStopAll(*manager);
  // The clock never moved, so neither of the two packets accepted was sent, and both have to come
  // back through the drop callback.
  EXPECT_EQ(dropped, 2);
  EXPECT_EQ(rate(1, 5), 0u);
}

TEST(RateShaperThreads, EverythingAtRandomAlsoFromCallbacks) {
  // The callbacks need the shaper, but are made before it exists. They read this pointer, which is
  // set before the first packet is fed.
  ZarRateShaper* shaper = nullptr;
  std::atomic<int> taken = 0, returned = 0;
  std::atomic<bool> storming = true, backlog = false;
  const auto feed = [&](std::uint32_t number) {
    taken += ZarRateShaperFeedPacket(*shaper, {nullptr, 500, number % 4, 0, static_cast<std::uint8_t>(number % 8), 1},
                                     static_cast<ZarRateShaperQueue>(number % 3));
  };
  const auto act = [&](unsigned oneIn) {
    // A generator may not be shared between threads without a lock, and the timer's thread gets
    // here too, through the callbacks.
    thread_local std::mt19937 random(std::random_device{}());
    // Callbacks pass a higher number so that a returned packet feeds less than one new one on
    // average; otherwise they could keep each other going without end.
    if (!storming || random() % oneIn != 0) return;
    const unsigned choice = random() % 100;
    if (choice < 1) return ZarRateShaperFlush(*shaper);
    if (choice < 2) return ZarRateShaperStop(*shaper);
    // Starts are far more frequent than stops and flushes, 18 in 100 against 2, so the shaper
    // spends most of the time running.
    if (choice < 20) return ZarRateShaperStart(*shaper);
    if (choice < 23) return ZarRateShaperSetAvailableBandwidth(*shaper, random() % 3 * 20'000'000);
    if (choice < 24) return void(ZarRateShaperEraseSource(*shaper, std::nullopt, 1, {}));
    feed(random());
  };
  const auto comeBack = [&](const auto&...) {
    act(4);
    ++returned;
    return true;
  };
  const auto owner = ZarRateShaperConstruct(std::make_shared<ovra5::TimerService>(), kZarBandwidthManagerMediaConfig[1],
                                            {comeBack, comeBack});
  shaper = owner.get();
  ZarRateShaperRegisterThreshold(*shaper, ZarRateShaperThreshold::Frames, 2, [&](auto, auto, bool crossed) {
    backlog = crossed;
    act(8);
  });
  {
    // The threads are joined at the end of this block, so the storm is called off only when they
    // have finished.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        for (int k = 0; k < 10'000; ++k) act(1);
      });
  }
  storming = false;
  EXPECT_TRUE(test::waitFor([&] {
    // Set again on each try, since the storm may have left the rate at zero, and a callback that
    // was already past its check may still do so.
    ZarRateShaperSetAvailableBandwidth(*shaper, 100'000'000);
    return returned == taken && !backlog;
  })) << "a packet wasn't returned, or the last report of the backlog is out of date";
  // Guards against a run in which nearly everything was refused and the comparison above held for
  // nothing.
  EXPECT_GT(taken, 100);
}

TEST(RateShaperThreads, ItsOwnCallbackMayDropIt) {
  const auto clock = std::make_shared<test::ManualClock>();
  int dropped = 0;
  std::shared_ptr<ZarRateShaper> shaper;
  const auto dropShaper = [&](const auto&...) {
    shaper.reset();
    return true;
  };
  shaper = ZarRateShaperConstruct(clock, {.queueSize = 5}, {dropShaper, [&](auto&) { ++dropped; }});
  // The first packet sent destroys the shaper from within its own send callback. The other two
  // must still come back as dropped, so the shaper has to survive until that callback has
  // returned.
  for (int i = 0; i < 3; ++i) ZarRateShaperFeedPacket(*shaper, {}, Norm);
  clock->advance(1s);
  EXPECT_EQ(dropped, 2);
}

}  // namespace
