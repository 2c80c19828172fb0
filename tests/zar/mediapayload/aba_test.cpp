#include "zar/mediapayload/aba.h"

#include <gtest/gtest.h>

#include <set>

#include "tests/kit/manualclock.h"
#include "zar/mediapayload/abaalgorithm.h"
#include "zar/mediapayload/delaydifftracker.h"
#include "zar/mediapayload/losseventtracker.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using Time = ovra5::Clock::Time;

namespace {

constexpr Time kStart(1h);

ZarAbaPacket packet(milliseconds sent, milliseconds arrived, unsigned type = 1) {
  return {{100'000, static_cast<std::uint32_t>(sent / 1us)}, std::nullopt, type, kStart + arrived};
}

TEST(AbaAlgorithm, Decisions) {
  struct Case {
    const char* what;
    milliseconds growth, span, sinceDecision;
    bool lastWasIncrease;
    std::uint32_t measured, previous, longTerm;
    std::optional<std::uint32_t> rate;
  };
  const Case cases[] = {
      {"at most a quarter off", 30ms, 100ms, 600ms, false, 1'000'000, 2'000'000, 0, 750'000},
      {"in proportion", 100ms, 1000ms, 600ms, false, 2'000'000, 1'000'000, 0, 890'000},
      {"at least a twentieth", 21ms, 5000ms, 600ms, false, 1'000'000, 1'000'000, 0, 950'000},
      {"never below the floor", 500ms, 0ms, 600ms, false, 20'000, 60'000, 0, 50'000},
      {"not twice in a row", 30ms, 100ms, 300ms, false, 1'000'000, 2'000'000, 0, std::nullopt},
      {"but at once after an increase", 30ms, 100ms, 1ms, true, 1'000'000, 2'000'000, 0, 750'000},
      {"holds while it grows a little", 20ms, 1000ms, 600ms, true, 1'000'000, 1'000'000, 0, std::nullopt},
      {"holds while a queue drains", -10ms, 1000ms, 600ms, true, 1'000'000, 1'000'000, 0, std::nullopt},
      {"rests between increases", 0ms, 1000ms, 500ms, true, 1'000'000, 1'000'000, 0, std::nullopt},
      {"probes by a tenth", 9ms, 1000ms, 501ms, true, 1'000'000, 1'000'000, 0, 1'100'000},
      {"by at least a small step", 0ms, 1000ms, 600ms, true, 60'000, 60'000, 0, 70'000},
      {"by at most a large one", 0ms, 1000ms, 600ms, true, 60'000'000, 60'000'000, 0, 60'200'000},
      {"not beyond what is used", 0ms, 1000ms, 600ms, true, 500'000, 1'000'000, 0, 1'000'000},
      {"recovers a quarter of the way", 0ms, 1000ms, 600ms, false, 1'000'000, 1'000'000, 3'000'000, 1'250'000},
  };
  for (const Case& each : cases) {
    ZarAbaAlgorithm state{0, kStart, kStart - each.sinceDecision, each.lastWasIncrease, each.longTerm};
    const auto decision =
        ZarAbaAlgorithmCalculateBandwidth(state, {each.measured, each.growth, each.span, kStart}, each.previous);
    EXPECT_EQ(decision ? std::optional(decision->rate) : std::nullopt, each.rate) << each.what;
  }
}

TEST(AbaAlgorithm, TheLongTermAverageCoversTwentySecondsAndTrustsAnIncreaseByAFifth) {
  for (const auto& [lastWasIncrease, average] : {std::pair(false, 975'000u), std::pair(true, 980'000u)}) {
    ZarAbaAlgorithm state{10, kStart - 1s, kStart, lastWasIncrease, 1'000'000};
    ZarAbaAlgorithmCalculateBandwidth(state, {500'000, 15ms, 1s, kStart}, 2'000'000);
    EXPECT_EQ(state.longTermBandwidth, average);
  }
}

TEST(DelayDiffTracker, SeesTheDelayGrowOverASecondOfTheBusiestType) {
  ZarDelayDiffTracker tracker;
  std::vector<int> taken;
  for (int i = 0; i < 1000; ++i) {
    if (tracker.add(packet(i * 5ms, i * 6ms), "")) taken.push_back(i);
    if (i % 4 == 3) {
      EXPECT_FALSE(tracker.add(packet(i * 6ms, i * 6ms + 5ms, 0), ""));
    }
  }
  EXPECT_EQ(taken.front(), 34) << "200 ms after the first";
  EXPECT_EQ(taken[1], 36) << "10 ms apart";
  EXPECT_LT(abs(tracker.averageDelayDifference() - 200ms), 1ms);
  EXPECT_LT(abs(tracker.averageArrivalDifference() - 1200ms), 1ms);

  ZarAbaPacket waited = packet(5020ms, 6020ms);
  waited.firstSeen = waited.arrival - 51ms;
  EXPECT_FALSE(tracker.add(waited, ""));
  EXPECT_FALSE(tracker.add(packet(5040ms, 6040ms, 3), "")) << "no such type";

  ZarDelayDiffTracker sparse;
  for (int i = 0; i < 8; ++i) EXPECT_EQ(sparse.add(packet(i * 100ms, i * 100ms), ""), i >= 4) << i;
}

TEST(DelayDiffTracker, LeavesOutABlockedBurstButNotAQueueThatGrowsOn) {
  ZarDelayDiffTracker blocked, congested, distant;
  for (int i = 0; i < 50; ++i)
    for (auto* tracker : {&blocked, &congested, &distant}) tracker->add(packet(i * 20ms, i * 20ms), "");
  for (int i = 50; i <= 65; ++i) EXPECT_FALSE(blocked.add(packet(i * 20ms, 1300ms), ""));
  EXPECT_TRUE(blocked.add(packet(1320ms, 1320ms), ""));
  EXPECT_EQ(blocked.averageDelayDifference(), 0ms);

  EXPECT_FALSE(congested.add(packet(1000ms, 1300ms), ""));
  EXPECT_FALSE(congested.add(packet(1020ms, 1330ms), ""));
  EXPECT_TRUE(congested.add(packet(1040ms, 1360ms), ""));

  ZarAbaPacket late = packet(1000ms, 1310ms);
  late.timing.roundTripTime = 350'000;
  EXPECT_TRUE(distant.add(late, "")) << "blocking lasts a round trip";
  late = packet(1020ms, 1740ms);
  late.timing.roundTripTime = 3'000'000;
  EXPECT_FALSE(distant.add(late, "")) << "but no more than 400 ms";
}

TEST(LossEventTracker, CountsLossesWithinARoundTripAsOneEvent) {
  ZarLossEventTracker tracker;
  std::vector<int> events;
  const std::set<int> lost{100, 103, 105, 200, 400};
  for (int i = 0; i < 450; ++i) {
    const int number = i == 50 ? 52 : i == 51 || i == 52 ? i - 1 : i;  // one that comes early is no loss
    if (i == 99) {
      EXPECT_EQ(tracker.rate(), 0u);
    }
    if (!lost.contains(i) && tracker.add((0xFFFF00 + number) & 0xFFFFFF, 100ms, kStart + i * 10ms)) events.push_back(i);
  }
  EXPECT_EQ(events, (std::vector{104, 203, 403}));
  EXPECT_EQ(tracker.rate(), (std::uint64_t{3} << 32) / 400);
  for (int i = 450; i < 1100; ++i) tracker.add((0xFFFF00 + i) & 0xFFFFFF, 100ms, kStart + i * 10ms);
  EXPECT_EQ(tracker.rate(), (std::uint64_t{3} << 32) / (700 + 200 + 100)) << "a long open interval counts";
}

TEST(LossEventTracker, WeighsTheLastEightIntervalsByTheirAge) {
  ZarLossEventTracker tracker;
  const std::set<int> lost{1000, 1080, 1150, 1210, 1260, 1300, 1330, 1350, 1360};
  for (int i = 0; i < 1365; ++i)
    if (!lost.contains(i)) tracker.add(i, 60ms, kStart + i * 10ms);
  EXPECT_EQ(tracker.rate(), (std::uint64_t{30} << 32) / (5 * (10 + 20 + 30 + 40) + 4 * 50 + 3 * 60 + 2 * 70 + 80));
}

TEST(Aba, ReportsOncePerRoundTripAfterASecondAndAtEveryLossEvent) {
  const auto clock = std::make_shared<test::ManualClock>();
  std::vector<std::uint32_t> echoed;
  const auto aba =
      ZarAbaConstruct(clock, "", [&](const ZarAbaFeedback& each) { echoed.push_back(each.values.timestamp / 1000); });
  for (std::uint32_t i = 0; i < 135; ++i) {
    ZarAbaPacket each = packet(i * 10ms, i * 10ms);
    each.sessionSequence = i;
    if (i != 50 && i != 112) ZarAbaRtpPacketReceived(*aba, each, 500'000);
    EXPECT_EQ(ZarAbaGetReceiveRate(*aba).has_value(), i >= 100);
  }
  EXPECT_EQ(echoed, (std::vector<std::uint32_t>{1000, 1110, 1150, 1260}));

  echoed.clear();
  for (int i = 135; i < 250; ++i) {
    ZarAbaPacket each = packet(i * 10ms, i * 10ms);
    each.timing.roundTripTime = 3'000'000;
    ZarAbaRtpPacketReceived(*aba, each, 500'000);
  }
  EXPECT_EQ(echoed, (std::vector<std::uint32_t>{1770, 2280})) << "twice a second, however far the sender is";

  echoed.clear();
  ZarAbaReset(*aba);
  for (int i = 250; i < 351; ++i) ZarAbaRtpPacketReceived(*aba, packet(i * 10ms, i * 10ms), 500'000);
  EXPECT_EQ(echoed, (std::vector<std::uint32_t>{3500})) << "it begins anew";
}

TEST(Aba, TheSendSideKeepsItsEstimateUnsetUntilTheFarEndReports) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto aba = ZarAbaConstruct(clock, "", nullptr);
  ZarAbaRaiseSendRate(*aba, 300'000);
  EXPECT_EQ(ZarAbaGetSendRate(*aba), std::nullopt);

  ZarRtpExtensionElements first, second;
  ZarAbaStampPacket(*aba, first);
  clock->advance(50ms);
  const ZarRtcpAbaValues values{.timestamp = first.timing->sendTimestamp, .delay = 10'000, .rate = 100'000};
  ZarAbaFeedbackReceived(*aba, {0, 0, values, 90'000, 0});
  EXPECT_EQ(ZarAbaGetSendRate(*aba), 100'000'000u) << "the delay's growth over no time is ignored";
  ZarAbaStampPacket(*aba, second);
  EXPECT_EQ(second.timing->roundTripTime, 40'000u);
  EXPECT_EQ(second.sessionSequence, *first.sessionSequence + 1);

  ZarAbaFeedbackReceived(*aba, {0, 0, {values.timestamp, 60'000, 100'000}, 90'000, 1000});
  EXPECT_EQ(ZarAbaGetRoundTripTime(*aba), 0us) << "the far end claims to have held it for longer than it was away";
  ZarAbaRaiseSendRate(*aba, 60'000);
  EXPECT_EQ(ZarAbaGetSendRate(*aba), 75'000u);
  ZarAbaRaiseSendRate(*aba, 80'000);
  EXPECT_EQ(ZarAbaGetSendRate(*aba), 80'000u);
  ZarAbaReset(*aba);
  EXPECT_EQ(ZarAbaGetSendRate(*aba), std::nullopt);
  ZarAbaSetSendRate(*aba, UINT32_MAX);
  EXPECT_EQ(ZarAbaGetSendRate(*aba), std::nullopt) << "this value means that the far end has no estimate";
}

TEST(Aba, ReceiversReportsStandInForFeedbackThatNeverComes) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto aba = ZarAbaConstruct(clock, "", nullptr);
  const auto report = [&](std::uint8_t loss, std::uint32_t sent, milliseconds pause = 3s, std::uint32_t received = 1) {
    clock->advance(pause);
    ZarAbaNoteRates(*aba, sent, received);
    ZarAbaLossReported(*aba, loss);
    return ZarAbaGetSendRate(*aba);
  };
  ZarRtpExtensionElements elements;
  ZarAbaStampPacket(*aba, elements);  // a router may agree to this only to pass it on
  EXPECT_EQ(report(25, 2'000'000), std::nullopt) << "a little loss is no congestion";
  EXPECT_EQ(report(128, 2'000'000, 1s), std::nullopt) << "nor is that of a short time";
  EXPECT_EQ(report(0, 2'000'000, 2s), 1'350'000u) << "somewhat less than has arrived";
  EXPECT_EQ(report(0, 1'300'000), 1'485'000u);
  EXPECT_EQ(report(0, 100'000), 1'485'000u) << "an idle line proves nothing";
  ZarAbaSetSendRate(*aba, 500'000);
  EXPECT_EQ(report(128, 400'000), 500'000u) << "the far end's own estimate is better";

  ZarAbaReset(*aba);
  clock->advance(2s);
  ZarAbaNoteRates(*aba, 2'000'000, 1);
  EXPECT_EQ(report(64, 50'000), 675'000u) << "what was lost had left faster";

  ZarAbaReset(*aba);
  EXPECT_EQ(report(0, 2'000'000), std::nullopt);
  ZarAbaNoteRates(*aba, 2'000'000, 0);
  EXPECT_EQ(report(230, 2'000'000, 5s, 0), std::nullopt) << "nothing has arrived here either: the line was cut";
  EXPECT_EQ(report(230, 2'000'000), std::nullopt) << "another picture's report on the same gap";
  ZarAbaNoteRates(*aba, 2'000'000, 0);
  EXPECT_EQ(report(64, 2'000'000, 5s), 1'350'000u) << "the others merely pause now and then";
  report(0, 1'400'000);
  ZarAbaNoteRates(*aba, 1'400'000, 0);
  EXPECT_EQ(report(0, 1'400'000), 1'633'500u) << "which doesn't hold up the recovery";

  ZarAbaReset(*aba);
  EXPECT_EQ(report(0, 2'000'000, 3s, 0), std::nullopt);
  EXPECT_EQ(report(230, 2'000'000, 25s, 0), std::nullopt) << "nobody else sends, but no report has come either";

  ZarAbaReset(*aba);
  EXPECT_EQ(report(0, 2'000'000, 3s, 0), std::nullopt);
  for (int i = 0; i < 4; ++i, clock->advance(5s)) ZarAbaLossReported(*aba, std::nullopt);
  EXPECT_EQ(report(128, 2'000'000, 3s, 0), 900'000u) << "only the camera was off: there were reports on the sound";
}

TEST(Aba, TheEstimateIsNotRaisedWhileALongQueueDrains) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto aba = ZarAbaConstruct(clock, "", nullptr);
  ZarRtpExtensionElements elements;
  ZarAbaStampPacket(*aba, elements);
  clock->advance(2100ms);
  ZarAbaFeedbackReceived(*aba, {0, 0, {.timestamp = elements.timing->sendTimestamp, .rate = 100'000}, 90'000, 1000});
  clock->advance(9900ms);
  ZarAbaRaiseSendRate(*aba, 150'000);
  EXPECT_EQ(ZarAbaGetSendRate(*aba), 75'000u);
  clock->advance(100ms);
  ZarAbaRaiseSendRate(*aba, 150'000);
  EXPECT_EQ(ZarAbaGetSendRate(*aba), 150'000u) << "nothing is sent that the far end could report on";
}

TEST(Aba, AQueueThatIsFullFromTheBeginningShowsInWhatGetsLost) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto aba = ZarAbaConstruct(clock, "", nullptr);
  const auto afterFiveSeconds = [&](milliseconds roundTrip, std::uint32_t arrived,
                                    std::optional<std::uint8_t> loss = std::nullopt,
                                    std::uint32_t firstSent = 600'000) {
    ZarAbaReset(*aba);
    ZarAbaLossReported(*aba, loss);
    for (auto end = clock->now() + 5s; clock->now() < end;) {
      ZarRtpExtensionElements elements;
      ZarAbaStampPacket(*aba, elements);
      clock->advance(roundTrip);
      ZarAbaNoteRates(*aba, end - clock->now() > 1s ? firstSent : 600'000, 1);
      const ZarRtcpAbaValues values{.timestamp = elements.timing->sendTimestamp, .rate = arrived, .loss = 1u << 27};
      ZarAbaFeedbackReceived(*aba, {0, 0, values, 0, 1000});
    }
    return ZarAbaGetSendRate(*aba);
  };
  EXPECT_EQ(afterFiveSeconds(250ms, 300'000), 270'000u);
  EXPECT_EQ(afterFiveSeconds(250ms, 300'000, 128), 270'000u);
  EXPECT_EQ(afterFiveSeconds(250ms, 560'000), 100'000'000u) << "a little loss is no congestion";
  EXPECT_EQ(afterFiveSeconds(250ms, 50'000, {}, 50'000), 100'000'000u) << "a camera has just been switched on";
  EXPECT_EQ(afterFiveSeconds(50ms, 300'000), 100'000'000u) << "there is no queue";
  EXPECT_EQ(afterFiveSeconds(250ms, 300'000, 13), 100'000'000u) << "the far end counts less of each packet";
  EXPECT_EQ(afterFiveSeconds(250ms, 30'000, {}, 50'000), 100'000'000u) << "and of sound alone much less";
}

}  // namespace
