// The client's decisions that need no thread and no network.
#include <gmock/gmock.h>

#include "tests/kit/manualclock.h"
#include "zar/client/bandwidthplan.h"
#include "zar/client/feedbackrules.h"
#include "zar/client/loudestspeaker.h"
#include "zar/client/mediaclock.h"
#include "zar/client/watchdog.h"

namespace {

using namespace std::chrono_literals;
using namespace testing;
using Time = ovra5::Clock::Time;
using Rates = std::array<std::uint32_t, 3>;

constexpr ZarBandwidthDemand::Class kNone{}, kAudio{1, 60'000, 20'000, 80'000};
constexpr ZarBandwidthDemand::Class kCamera{1, 2'000'000, 100'000, 3'000'000}, kShare{1, 1'500'000, 50'000, 3'000'000};

TEST(BandwidthPlan, TheCurveRunsThroughItsPoints) {
  for (const auto& [delay, percent] : std::vector<std::pair<std::uint32_t, std::uint32_t>>{{0, 5},
                                                                                           {19, 5},
                                                                                           {20, 10},
                                                                                           {40, 16},
                                                                                           {200, 26},
                                                                                           {300, 30},
                                                                                           {400, 40},
                                                                                           {750, 67},
                                                                                           {1000, 100},
                                                                                           {UINT32_MAX, 100}})
    EXPECT_EQ(ZarReallocationCurve(delay), percent) << delay;
}

TEST(BandwidthPlan, DividesAmongTheClasses) {
  const struct {
    const char* what;
    ZarBandwidthDemand demand;
    Rates allocation, target;
  } cases[]{
      {"plenty", {5'060'000, {kAudio, kCamera, kNone}}, {60'000, 5'000'000, 0}, {60'000, 2'000'000, 0}},
      {"the camera gets the rest", {560'000, {kAudio, kCamera, kNone}}, {60'000, 500'000, 0}, {60'000, 500'000, 0}},
      {"sound falls to its minimum", {70'000, {kAudio, kCamera, kNone}}, {20'000, 50'000, 0}, {60'000, 100'000, 0}},
      {"sound takes more than there is", {5'000, {kAudio, kNone, kShare}}, {20'000, 0, 0}, {60'000, 0, 50'000}},
      {"a camera's queue within three frames",
       {.available = 1'000'000, .classes{kNone, kCamera}, .cameraFrameRate = 30, .cameraQueueDelay = 99},
       {0, 1'000'000, 0},
       {0, 1'000'000, 0}},
      {"a camera's queue of nine frames halves it",
       {.available = 1'000'000, .classes{kNone, kCamera}, .cameraFrameRate = 30, .cameraQueueDelay = 297},
       {0, 1'000'000, 0},
       {0, 500'000, 0}},
      {"a stalled queue stops it",
       {.available = 1'000'000, .classes{kNone, kCamera}, .cameraQueueDelay = kZarQueueStalled},
       {0, 1'000'000, 0},
       {}},
      {"below the cameras' minimum: four to one",
       {90'000, {kNone, kCamera, kShare}},
       {0, 72'000, 18'000},
       {0, 100'000, 50'000}},
      {"an idle share",
       {.available = 1'000'000, .classes{kNone, kCamera, kShare}, .shareQuality = 4},
       {0, 1'000'000, 1'000},
       {0, 1'000'000, 50'000}},
      {"a share that lags",
       {.available = 1'000'000, .classes{kNone, kCamera, kShare}, .shareQuality = 3, .shareQueueDelay = 400},
       {0, 840'000, 160'000},
       {0, 840'000, 160'000}},
      {"an unreadable share",
       {.available = 1'000'000, .classes{kNone, kCamera, kShare}, .shareQuality = 2, .shareQueueDelay = 10},
       {0, 600'000, 400'000},
       {0, 600'000, 400'000}},
      {"a new page waits on a thin line",
       {.available = 250'000, .classes{kNone, kCamera, kShare}, .shareQuality = 2, .shareQueueAge = 500},
       {0, 100'000, 150'000},
       {0, 100'000, 150'000}},
      {"and on a wider one",
       {.available = 400'000, .classes{kNone, kCamera, kShare}, .shareQuality = 2, .shareQueueAge = 500},
       {0, 200'000, 200'000},
       {0, 200'000, 200'000}},
      {"the worst share aims high although idle",
       {.available = 1'000'000, .classes{kNone, kCamera, kShare}, .shareQuality = 1},
       {0, 1'000'000, 1'000},
       {0, 1'000'000, 400'000}},
      {"the share gets what the camera leaves",
       {.available = 5'000'000, .classes{kNone, kCamera, kShare}, .shareQuality = 5},
       {0, 2'200'000, 2'800'000},
       {0, 2'000'000, 1'500'000}},
      {"a share's old queue stops it",
       {.available = 1'000'000, .classes{kNone, kNone, kShare}, .shareQueueAge = 1001},
       {0, 0, 1'000'000},
       {}},
      {"no product overflows",
       {.available = 100'000'000, .classes{kNone, kCamera, kShare}, .shareQuality = 1, .shareQueueDelay = 900},
       {0, 2'200'000, 97'800'000},
       {0, 2'000'000, 1'500'000}},
  };
  for (const auto& [what, demand, allocation, target] : cases) {
    const ZarBandwidthPlan plan = ZarPlanBandwidth(demand);
    EXPECT_EQ(plan.allocation, allocation) << what;
    EXPECT_EQ(plan.target, target) << what;
  }
}

TEST(BandwidthPlan, AShareDelayFadesByHalves) {
  const auto after = [](std::uint32_t delay, int idlePlans) {
    ZarBandwidthDemand demand{.available = 1'000'000, .classes{kNone, kCamera, kShare}, .shareQueueDelay = delay};
    for (int i = 0; i <= idlePlans; ++i, demand.shareQueueDelay = 0)
      demand.shareDelayMemory = ZarPlanBandwidth(demand).shareDelayMemory;
    return demand.shareDelayMemory;
  };
  EXPECT_EQ(after(800, 2), 200u);
  EXPECT_EQ(after(kZarQueueStalled, 1), 42'949'672u);
  EXPECT_EQ(after(kZarQueueStalled, 17), 655u);
}

TEST(BandwidthPlan, DividesAmongTheSendersOfAClass) {
  const struct {
    const char* what;
    std::vector<ZarSenderDemand> senders;
    std::uint32_t total;
    std::vector<std::uint32_t> rates;
  } cases[]{
      {"by their maxima", {{100, 3'000'000}, {100, 1'000'000}}, 2'000'000, {1'500'000, 500'000}},
      {"never above them", {{100, 300'000}, {100, 100'000}}, 2'000'000, {300'000, 100'000}},
      {"by what they use",
       {{100, 1'000'000, 100'000, 400'000}, {100, 1'000'000, 300'000, 400'000}},
       800'000,
       {200'000, 600'000}},
      {"a later one takes what the first can't",
       {{100, 400'000, 900'000, 100'000}, {100, 3'600'000, 100'000, 100'000}},
       2'000'000,
       {400'000, 1'600'000}},
      {"exactly the minima", {{300'000, 1'000'000}, {100'000, 3'000'000}}, 400'000, {300'000, 100'000}},
      {"too little for both: the first gives up", {{300'000, 1'000'000}, {300'000, 1'000'000}}, 400'000, {0, 400'000}},
      {"too little for either", {{300'000, 1'000'000}, {300'000, 1'000'000}}, 200'000, {0, 0}},
      {"short by rounding", {{50'000, 1'000'000}}, 49'950, {50'000}},
      {"nobody sends anything", {{100, 1'000'000, 0, 500'000}}, 700'000, {700'000}},
      {"large products", {{100, 90'000'000}, {100, 10'000'000}}, 80'000'000, {72'000'000, 8'000'000}},
      {"nobody may send", {{0, 0}}, 100'000, {}},
  };
  for (const auto& [what, senders, total, rates] : cases) EXPECT_EQ(ZarDivideBitRate(senders, total), rates) << what;
}

TEST(FeedbackRules, ANackIsAnsweredByWhatTheCacheKnows) {
  const Time sent(1h);
  ZarRtpPacketCache cache;
  ZarRtpPacketCacheSetSize(cache, 16);
  const auto add = [&](std::uint16_t sequence, bool kept = true, bool start = false) {
    EXPECT_TRUE(
        ZarRtpPacketCacheAddEntry(cache, {{.sequence = sequence}, ZarPayloadConstruct({1})}, kept, start, sent));
    return ZarRtpPacketCacheGetEntry(cache, sequence);
  };
  add(65533);
  add(65534, true, true);
  add(65535)->lastRetransmission = sent + 100ms;
  add(0)->queued = true;
  add(1, false);

  using enum ZarNackVerdict;
  const struct {
    std::uint16_t sequence;
    std::chrono::nanoseconds after, roundTrip;
    ZarNackVerdict verdict;
  } cases[]{
      {65534, 5s, 0ms, Retransmit},   {65534, 5s + 1ns, 0ms, TooOld},
      {65533, 0s, 0ms, BeforeStart},  {60000, 0s, 0ms, BeforeStart},
      {65535, 130ms, 20ms, TooSoon},  {65535, 150ms, 20ms, RetransmitAgain},
      {65535, 299ms, 200ms, TooSoon}, {65535, 1100ms, 9s, RetransmitAgain},
      {0, 0s, 0ms, Queued},           {1, 0s, 0ms, NotKept},
      {2, 0s, 0ms, NotTracked},
  };
  for (const auto& [sequence, after, roundTrip, verdict] : cases)
    EXPECT_EQ(ZarJudgeNack(cache, sequence, sent + after, roundTrip), verdict)
        << sequence << " after " << after.count();

  EXPECT_EQ(ZarJudgeNack(cache, 65534, sent, 0ms, false), Declined);
  for (std::uint16_t sequence = 2; sequence < 40; ++sequence) add(sequence);
  EXPECT_EQ(ZarJudgeNack(cache, 5, sent, 0ms), NotTracked) << "it has left the cache, and no key frame came since";
}

TEST(FeedbackRules, AFirIsAnsweredUnlessItsKeyFrameIsUnderWay) {
  const Time answered(1h);
  using enum ZarFirVerdict;
  const struct {
    ZarIntraHistory history;
    std::optional<std::uint8_t> sequence;
    std::chrono::milliseconds after, roundTrip;
    ZarFirVerdict verdict;
  } cases[]{
      {{std::nullopt, answered}, 0, 0ms, 0ms, Answer},
      {{7, answered}, 8, 0ms, 0ms, Answer},
      {{7, answered}, 7, 100ms, 0ms, Repeated},
      {{7, answered}, 7, 400ms, 200ms, Repeated},
      {{7, answered}, 7, 420ms, 200ms, Answer},
      {{7, answered}, 7, 2001ms, 9s, Answer},
      {{7, answered, 1}, 8, 9s, 0ms, Queued},
      {{7, answered}, std::nullopt, 100ms, 0ms, Repeated},
      {{7, answered}, std::nullopt, 101ms, 0ms, Answer},
  };
  for (const auto& [history, sequence, after, roundTrip, verdict] : cases)
    EXPECT_EQ(ZarJudgeFir(history, sequence, answered + after, roundTrip), verdict) << after.count();
}

TEST(MediaClock, TurnsTimestampsIntoTimes) {
  ZarMediaClock clock;
  EXPECT_EQ(clock.presentationTime(5, 90000), std::nullopt);
  clock.report((2'208'988'800ull + 1000) << 32 | 0x80000000, 0xFFFFFFFF - 44999);
  EXPECT_EQ(clock.presentationTime(0, 90000), ZarMediaClock::WallTime(1001s));
  EXPECT_EQ(clock.presentationTime(0xFFFFFFFF - 89999, 90000), ZarMediaClock::WallTime(1000s));
  clock.report(5ull << 32, 0);
  EXPECT_EQ(clock.presentationTime(0, 90000), ZarMediaClock::WallTime(2'085'978'501s)) << "NTP wraps in 2036";
  clock.report(0, 7);
  EXPECT_EQ(clock.presentationTime(0, 90000), std::nullopt);

  EXPECT_EQ(clock.elapsedTime(0xFFFFFFFF - 7999, 8000), 0s);
  EXPECT_EQ(clock.elapsedTime(32000, 8000), 5s);
  EXPECT_EQ(clock.elapsedTime(16000, 8000), 3s);
  EXPECT_EQ(clock.elapsedTime(0xFFFFFFFF - 7999, 8000), std::chrono::microseconds((1ll << 32) * 125))
      << "3 s back is a wrap";
}

TEST(LoudestSpeaker, NeedsASecondWithoutABreak) {
  ZarLoudestSpeakerRun run;
  std::vector<int> wins;
  for (const auto& [milliseconds, contends] : std::vector<std::pair<int, bool>>{{0, true},
                                                                                {900, true},
                                                                                {920, false},
                                                                                {940, true},
                                                                                {1900, true},
                                                                                {1940, true},
                                                                                {2000, true},
                                                                                {4000, true},
                                                                                {5000, true}})
    if (run.addFrame(contends, Time(std::chrono::milliseconds(milliseconds)))) wins.push_back(milliseconds);
  EXPECT_THAT(wins, ElementsAre(1940, 5000));
}

TEST(Watchdog, ExpiresOnceAfterItsLastResetAndNeverWhenStopped) {
  const auto clock = std::make_shared<test::ManualClock>();
  int expiries = 0;
  const auto watchdog = ZarWatchdogConstruct(clock, 30s, [&] { ++expiries; });
  const auto after = [&](std::chrono::milliseconds time) { return clock->advance(time), std::exchange(expiries, 0); };

  ZarWatchdogReset(*watchdog);
  EXPECT_EQ(after(60s), 0);
  ZarWatchdogStart(*watchdog);
  EXPECT_EQ(after(20s), 0);
  ZarWatchdogReset(*watchdog);
  EXPECT_EQ(after(29999ms), 0);
  EXPECT_EQ(after(1ms), 1);
  EXPECT_EQ(after(60s), 0);

  ZarWatchdogStart(*watchdog);
  EXPECT_EQ(after(29s), 0);
  ZarWatchdogReset(*watchdog, 20s);
  EXPECT_EQ(after(2s), 0);
  ZarWatchdogReset(*watchdog);
  EXPECT_EQ(after(47999ms), 0);
  EXPECT_EQ(after(1ms), 1);

  ZarWatchdogStart(*watchdog);
  clock->stall(60s);  // the whole process was suspended, and its packets are still to be read
  EXPECT_EQ(after(29999ms), 0);
  EXPECT_EQ(after(1ms), 1);

  ZarWatchdogStart(*watchdog);
  ZarWatchdogStop(*watchdog);
  EXPECT_EQ(after(60s), 0);
  ZarWatchdogDisable(*watchdog);
  ZarWatchdogStart(*watchdog);
  EXPECT_EQ(after(60s), 0);
}

}  // namespace
