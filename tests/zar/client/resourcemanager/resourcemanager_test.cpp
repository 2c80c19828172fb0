/*
 * Drives the resource manager through a simulated call and checks which encoder formats, sink
 * pixel rates and sink counts it reports. The manager's callbacks write into the fixture's fields,
 * and the tests read those after moving a manual clock. For the source called camera the loop is
 * closed: the manager sets up a real PACE, the resulting format arrives through the encoder
 * callback, and run() tells PACE that the encoder now follows it. The share has no PACE and hears
 * of its format directly. The last test uses real threads and random calls instead.
 */
#include "zar/client/resourcemanager/resourcemanager.h"

#include <gmock/gmock.h>

#include <random>
#include <set>
#include <thread>

#include "base/timer/timerservice.h"
#include "tests/kit/manualclock.h"
#include "tests/zar/client/resourcemanager/machine.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Kilobits per second at one bit for 20 pixels: 1280 x 720 at 30 gives 1,382. The product has 32
// bits; 3840 x 2160 at 30, the largest format used here, is 248,832,000 and fits.
std::uint32_t estimate(std::uint32_t width, std::uint32_t height, std::uint32_t fps) {
  return width * height * fps / 20'000;
}

ZarVideoSourceConstraints camera(std::string id = "camera") {
  return {.sourceId = std::move(id), .maxHeight = {720}, .maxFrameInterval = {every(30)}};
}

/// A session with a camera, whose encoder has a real PACE, and a share.
class ResourceManager : public testing::Test {
 protected:
  ResourceManager() {
    construct({});
    ZarResourceManagerStart(*manager);
  }

  // Replaces the manager without starting it, and overrides the clock and the processor settings
  // in the options. The processor times are running totals: a read adds 100 units, of which load
  // are busy, so the usage between two reads is exactly load percent.
  void construct(ZarResourceManagerOptions options) {
    options.clock = clock;
    options.processor = kMachine;
    options.readProcessorTimes = [this] { return times = {times.busy + load, times.idle + 100 - load}; };
    manager = ZarResourceManagerConstruct(
        options,
        {.snapshot = [this] { return snapshot; },
         .estimateKbps = [](auto&, auto width, auto height, double fps) { return estimate(width, height, fps); },
         .setUpPace =
             [this](const ZarPaceSetUp& setUp) {
               // Limits are recorded for whichever source is set up, but only the camera has a
               // PACE. It is dereferenced without a check, so a set-up for the camera must not
               // come before createEncoder().
               if (setUp.current) heightLimits[setUp.sourceId] = setUp.current->height;
               if (setUp.sourceId == "camera") ZarPaceApplySetUp(*pace, setUp);
             },
         .setShowRequest =
             [this](auto&, const ZarShowRequest& request) {
               // Checked, because startCamera() sets the show while there is no PACE yet.
               if (pace) ZarPaceSetServerParams(*pace, request);
             }},
        {.encoderConfig =
             [this](const ZarEncoderChange& change) {
               // A change may leave out the format or the mode. So formats and mode keep the
               // latest value given, while last is the whole of the latest change, whichever
               // source it was for.
               last = change.configuration;
               if (last.format) formats[change.sourceId] = *last.format;
               if (last.operatingMode && change.sourceId == "camera") mode = *last.operatingMode;
             },
         .sinkConfig =
             [this](const auto& sink) {
               sinks.emplace_back(sink.sink.name, (sink.pixelRate + 1) / 1'000'000);
               // Runs inside the report, so that a test can call the manager back from there.
               onSink();
             },
         .sinkCount = [this](std::uint32_t count) { counts.push_back(count); }});
  }

  // PACE must exist before the manager hears of the encoder, because setUpPace uses it as soon as
  // the manager calls. Another call puts a new PACE in place of the old one.
  void createEncoder() {
    pace = ZarPaceConstruct(clock, estimate);
    ZarResourceManagerSetEncoderCreated(*manager, "camera");
  }

  void startCamera() {
    ZarResourceManagerAddVideoSourceConstraints(*manager, camera());
    ZarResourceManagerSetSourceShow(*manager, "camera", {});  // comes before the encoder exists
    createEncoder();
  }

  // Moves time in steps of 50 ms. In a step the sample goes in first, then the clock moves, and
  // then PACE is told the format and mode last reported, as if the encoder had obeyed at once. A
  // sample that looks at formats therefore sees the result of the step before. Without a PACE,
  // only the sample and the clock matter.
  void run(
      std::chrono::milliseconds time, const std::function<void()>& sample = [] {}) {
    for (; time > 0ms; time -= 50ms) {
      sample();
      clock->advance(50ms);
      if (!pace) continue;
      const auto& [width, height, interval] = formats["camera"];
      ZarPaceSetEncoderParams(*pace, {width, height, static_cast<std::uint32_t>(1s / interval)},
                              static_cast<unsigned>(mode.s) + 1, mode);
      ZarPaceUpdate(*pace);
    }
  }

  std::uint32_t distribution() { return ZarResourceManagerGetAvailableEncodeCpu(*manager); }

  std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  unsigned load = 80;
  ovra5::platform::ProcessorTimes times;
  ZarResourceManagerSnapshot snapshot{
      {{"camera", ZAR_SOURCETYPE_InteractiveVideo, true, 1'500'000, 1'400'000, 1'600'000},
       {"share", ZAR_SOURCETYPE_NoninteractiveVideo, false, 0, 50'000'000, 50'000'000}}};
  std::shared_ptr<ZarPace> pace;
  std::map<std::string, ZarVideoCapability> formats;
  std::map<std::string, std::uint32_t> heightLimits;
  ZarVideoOperatingMode mode;
  ZarEncoderConfiguration last;
  std::vector<std::pair<std::string, std::uint64_t>> sinks;  // with millions of pixels
  std::function<void()> onSink = [] {};
  std::vector<std::uint32_t> counts;
  // Declared last and so destroyed first, while the fields that its callbacks write to still
  // exist.
  std::shared_ptr<ZarResourceManager> manager;
};

// An overload takes away a fifth at a time: 100, 80, 64. Of 32,076,000 pixels a second, 80 % is
// 25,660,800: too little for 720p at 30 (27,648,000), enough for 630p (21,168,000). 64 % is
// 20,528,640, which leaves 540p (15,552,000).
TEST_F(ResourceManager, AnOverloadedMachineLowersTheCameraAlsoWithoutSinksAndGivesItBack) {
  load = 95;
  EXPECT_FALSE(ZarResourceManagerSetMaxSinkCount(*manager, 0));
  ZarResourceManagerUpdateVideoSinkConstraints(*manager, sinkOf("a", 720));
  ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(*manager);
  startCamera();
  // Samples come once a second from time zero, so the 50th is due at 49 seconds. This stops one
  // step before it.
  run(48'950ms);
  EXPECT_EQ(distribution(), 100u);
  EXPECT_EQ(formats["camera"], wide(720, 30));
  run(50ms);  // the 50th sample
  EXPECT_EQ(distribution(), 80u);
  // The second report needs no further rendering update. 80 % of 96 million, cut to whole
  // millions, is 76.
  EXPECT_THAT(sinks, ElementsAre(std::pair("a", 96), std::pair("a", 76)));
  EXPECT_EQ(ZarResourceManagerGetAverageCpuUsage(*manager), 95u);
  // The next cut comes 11 seconds after the first; this again stops one step short.
  run(10'950ms);
  EXPECT_EQ(distribution(), 80u);
  EXPECT_EQ(formats["camera"], wide(630, 30));
  run(50ms);
  EXPECT_EQ(distribution(), 64u);

  // A load of 80 is too low for another cut and too high to give anything back, so the
  // distribution stays at 64 however long it lasts.
  load = 80;
  run(100s);
  EXPECT_EQ(distribution(), 64u);
  EXPECT_EQ(formats["camera"], wide(540, 30));
  load = 50;
  run(51s);
  EXPECT_EQ(distribution(), 69u);
  run(90s);
  EXPECT_EQ(distribution(), 100u);
  EXPECT_EQ(formats["camera"], wide(720, 30));
  EXPECT_THAT(counts, IsEmpty());
}

TEST_F(ResourceManager, AnIdleMachineWithoutADistributionIsNotThrottled) {
  load = 5;
  run(60s);
  startCamera();
  EXPECT_EQ(formats["camera"], wide(720, 30));

  // On average half of the usual factor, among the senders that report one.
  snapshot.senders[0].encodeFactor = 1000;
  // The average is 1,500. Half of 32,076,000 is 16,038,000 pixels a second, and 540p at 30 needs
  // 15,552,000 of them.
  snapshot.senders[1].encodeFactor = 2000;
  ZarResourceManagerUpdateVideoSourceConstraints(*manager, camera());
  run(6s);
  EXPECT_EQ(formats["camera"], wide(540, 30));
}

TEST_F(ResourceManager, TheReceiveLimitSetsTheNumberOfSinks) {
  EXPECT_TRUE(ZarResourceManagerSetMaxSinkCount(*manager, 9));
  EXPECT_THAT(counts, ElementsAre(9));
  run(1s, [&] { ZarResourceManagerAddRecvSample(*manager, 600'000, 700'000); });
  // Five sinks of nine, cut to 55 %. This figure is there after one second, while the number of
  // sinks comes down in steps during the next minute, although no more samples arrive.
  EXPECT_EQ(ZarResourceManagerGetAvailableRecvBandwidth(*manager), 5u * 100 / 9);
  run(60s);
  EXPECT_THAT(counts, ElementsAre(9, 7, 6, 5));
  ZarResourceManagerUpdateVideoSinkConstraints(*manager, sinkOf("a", 720));
  ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(*manager);
  EXPECT_THAT(sinks, ElementsAre(std::pair("a", 96))) << "the limit doesn't reduce what one sink may be given";
  run(5min, [&] { ZarResourceManagerAddRecvSample(*manager, 5'000'000, 700'000); });
  EXPECT_EQ(counts.back(), 9u);
}

// Of some 96 million pixels a second, b gets a fifth and a gets four fifths: 19 and 76. A sink is
// reported when its share differs from what it last heard, so a second rendering update in a row
// reports nothing.
TEST_F(ResourceManager, SinksHearOfTheirShareWhenItChanges) {
  const auto render = [&] {
    sinks.clear();
    EXPECT_TRUE(ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(*manager));
    return sinks;
  };
  EXPECT_FALSE(ZarResourceManagerRemoveVideoSinkConstraints(*manager, {"a"}));
  auto preferred = sinkOf("b", 360);
  preferred.preference = 1;
  ZarResourceManagerUpdateVideoSinkConstraints(*manager, sinkOf("a", 720));
  ZarResourceManagerUpdateVideoSinkConstraints(*manager, preferred);
  EXPECT_THAT(render(), ElementsAre(std::pair("b", 19), std::pair("a", 76)));
  EXPECT_THAT(render(), IsEmpty());

  ZarResourceManagerRemoveVideoSinkConstraints(*manager, {"b"});
  // There is no rendering update between the removal and the return, so a still has the 76 it last
  // heard of and isn't reported.
  ZarResourceManagerUpdateVideoSinkConstraints(*manager, preferred);
  EXPECT_THAT(render(), ElementsAre(std::pair("b", 19))) << "removed and added again, it counts as new";
  ZarResourceManagerRemoveVideoSinkConstraints(*manager, {"b"});
  EXPECT_THAT(render(), ElementsAre(std::pair("a", 96)));

  ZarResourceManagerUpdateVideoSinkConstraints(*manager, preferred);
  // The report for b goes first, and from within it a is removed.
  onSink = [&] { ZarResourceManagerRemoveVideoSinkConstraints(*manager, {"a"}); };
  EXPECT_THAT(render(), ElementsAre(std::pair("b", 19))) << "the other was removed while its report was waiting";
}

// Two equal sources get 16,038,000 pixels a second each. That is 540p at 30 for the camera and, at
// 2,073,600 pixels a frame, 7 frames of 1080p for the share. Preference 1 leaves the camera a
// fifth, 6,415,200, which is too little for 360p at 30 (6,912,000), so it goes to 270p. The other
// 25,660,800 hold 12 frames of the share.
TEST_F(ResourceManager, SourcesShareTheMachineByTheFarEndsPreference) {
  startCamera();
  EXPECT_EQ(last, (ZarEncoderConfiguration{wide(720, 30), mode, 6, 1280 * 720 * 30 / 17}));
  ZarResourceManagerAddVideoSourceConstraints(*manager, {"share", {{{1920, 1080, {{every(30), every(30)}}}}}});
  EXPECT_EQ(formats["camera"], wide(540, 30));
  EXPECT_EQ(1s / formats["share"].frameInterval, 7);
  run(10s);
  EXPECT_EQ(formats["camera"], wide(540, 30)) << "PACE knows of the lower limit";

  ZarResourceManagerSetSourceShow(*manager, "camera", {.preference = 1});
  // The share hears of its new rate within the call, whereas the camera needs run() to let PACE
  // act.
  EXPECT_EQ(1s / formats["share"].frameInterval, 12);
  EXPECT_EQ(formats["camera"], wide(540, 30)) << "a camera changes only through PACE";
  run(6s);
  EXPECT_EQ(formats["camera"], wide(270, 30));
  ZarResourceManagerUpdateVideoSourceConstraints(*manager, camera());
  EXPECT_EQ(1s / formats["share"].frameInterval, 12) << "the preference outlasts new constraints";

  EXPECT_TRUE(ZarResourceManagerRemoveVideoSourceConstraints(*manager, "share"));
  run(6s);
  EXPECT_EQ(formats["camera"], wide(720, 30));
  const auto chosen = mode;
  ZarResourceManagerAddVideoSourceConstraints(*manager, {"share"});
  EXPECT_EQ(mode, chosen) << "PACE has chosen it";
}

TEST_F(ResourceManager, ACameraOfTheLeastEffortIsNotMadeSmallerByItsEncoder) {
  auto frugal = camera();
  frugal.firstEncoderMode = frugal.secondEncoderMode = 2;
  ZarResourceManagerAddVideoSourceConstraints(*manager, frugal);
  ZarResourceManagerSetSourceShow(*manager, "camera", {});
  createEncoder();
  // One step, so that PACE knows what the encoder sends before it is asked to downsample.
  run(50ms);
  ZarPaceSetGdParams(*pace, {1280, 720}, ZarPaceDegradation::Downsample);
  run(6s);
  EXPECT_EQ(formats["camera"], wide(720, 30));
}

// 1080p at 30 is 62,208,000 pixels a second, almost twice what the machine can do, and an equal
// minimum and maximum leave nothing smaller to choose. The source is accepted all the same, and is
// told kZarVideoNoCapability.
TEST_F(ResourceManager, ASourceWithoutRoomIsToldSoAndComesBack) {
  auto greedy = camera();
  greedy.minHeight = greedy.maxHeight = {1080};
  EXPECT_TRUE(ZarResourceManagerAddVideoSourceConstraints(*manager, greedy));
  EXPECT_EQ(last, ZarEncoderConfiguration{kZarVideoNoCapability});
  createEncoder();
  ZarResourceManagerUpdateVideoSourceConstraints(*manager, camera());
  EXPECT_EQ(last, (ZarEncoderConfiguration{wide(720, 30), mode, 6}));
  ZarResourceManagerUpdateVideoSourceConstraints(*manager, greedy);
  EXPECT_EQ(formats["camera"], kZarVideoNoCapability);
}

// The share offers no capabilities and gets no format, yet it still counts as a source: the camera
// is left with half of the machine, which is 540p.
TEST_F(ResourceManager, ACameraKeepsToItsShareBesideASourceWithoutRoom) {
  ZarResourceManagerAddVideoSourceConstraints(*manager, {"share", std::vector<ZarVideoSourceCapability>()});
  ASSERT_EQ(formats["share"], kZarVideoNoCapability);
  startCamera();
  run(10s);
  EXPECT_EQ(formats["camera"], wide(540, 30));
}

// No encoder is created, so run() leaves PACE out and the format comes from the manager directly.
// The only height allowed is 720, estimated at 1,382 kbit/s: 100,000 bits a second can't carry it,
// 5,000,000 can.
TEST_F(ResourceManager, ACameraThatLostItsRoomToTheNetworkComesBackWithIt) {
  auto oneSize = camera();
  oneSize.minHeight = {720};
  ZarResourceManagerAddVideoSourceConstraints(*manager, oneSize);
  run(2s, [&] { ZarResourceManagerAddSendSample(*manager, std::nullopt, 1'400'000); });
  ASSERT_EQ(formats["camera"], wide(720, 30)) << "a far end without an estimate doesn't say that there is no room";
  run(2s, [&] { ZarResourceManagerAddSendSample(*manager, 100'000, 1'400'000); });
  ASSERT_EQ(formats["camera"], kZarVideoNoCapability);
  run(2s, [&] { ZarResourceManagerAddSendSample(*manager, 5'000'000, 1'400'000); });
  EXPECT_EQ(formats["camera"], wide(720, 30));
}

TEST_F(ResourceManager, EveryEncoderOfASourceHearsWhatPaceAsksFor) {
  startCamera();
  // Given only once, although the second round has a new PACE. The manager must keep the request
  // and pass it on again, or minBitRate would not be 100,000 there.
  ZarResourceManagerSetSourceShow(*manager, "camera", {.minBandwidth = 80'000});
  for (int encoder = 0; encoder < 2; ++encoder) {
    run(50ms);
    EXPECT_EQ(last.minBitRate, 100'000u) << encoder;
    ZarResourceManagerSetEncoderDestroyed(*manager, "camera");
    createEncoder();
    EXPECT_EQ(last.format, wide(720, 30));
  }
  manager.reset();
  // Cleared once the manager is gone, so that a change reported during the next second would show.
  last = {};
  run(1s);
  EXPECT_EQ(last, ZarEncoderConfiguration{}) << "an encoder may outlive it";
}

TEST_F(ResourceManager, TheCameraStepsWithTheSendBandwidth) {
  startCamera();
  run(25s, [&] { ZarResourceManagerAddSendSample(*manager, 1'500'000, 1'400'000); });
  EXPECT_EQ(formats["camera"], wide(720, 30));

  std::vector<std::uint32_t> heights;
  const auto sending = [&](std::uint32_t available) {
    return [&, available] {
      ZarResourceManagerAddSendSample(*manager, available, 1'400'000);
      // Samples run before the clock moves, so the first entry is the height left by the 25
      // seconds before, 720.
      if (heights.empty() || heights.back() != formats["camera"].height) heights.push_back(formats["camera"].height);
    };
  };
  run(50s, sending(500'000));
  // A percentage of the estimate for 3840 x 2160 at 30, which is 12,441 kbit/s: 500 gives 4.
  EXPECT_EQ(ZarResourceManagerGetAvailableSendBandwidth(*manager), 500u * 100 / estimate(3840, 2160, 30));
  // Goes on with the same list, so the turning point, 180, is in it once. Both ways the height
  // moves by 90 at a time.
  run(60s, sending(5'000'000));
  EXPECT_THAT(heights, ElementsAre(720, 630, 540, 450, 360, 270, 180, 270, 360, 450, 540, 630, 720));
}

// Neither source is called camera, so setUpPace records their limits and needs no PACE. The front
// one has 500,000 against 400,000 and the rear one 300,000 against 400,000, so on the short link
// it is the rear one that loses a step, from 360 to 270.
TEST_F(ResourceManager, OfTwoCamerasTheOneBeyondItsAllocationStepsDown) {
  snapshot.senders = {{"front", ZAR_SOURCETYPE_InteractiveVideo, true, 500'000, 400'000},
                      {"rear", ZAR_SOURCETYPE_InteractiveVideo, true, 300'000, 400'000}};
  for (const auto& sender : snapshot.senders) {
    auto small = camera(sender.sourceId);
    small.maxHeight = {360};
    ZarResourceManagerAddVideoSourceConstraints(*manager, small);
    ZarResourceManagerSetEncoderCreated(*manager, sender.sourceId);
  }
  run(500ms, [&] { ZarResourceManagerAddSendSample(*manager, 200'000, 800'000); });
  EXPECT_THAT(heightLimits, ElementsAre(std::pair("front", 360), std::pair("rear", 270)));
}

TEST_F(ResourceManager, AStepHasTimeToShowBeforeTheNext) {
  std::vector<ZarVideoSourceCapability> sizes;
  for (const std::uint32_t height : {360, 540, 720})
    sizes.push_back({height * 16 / 9, height, {{every(30), every(30)}}});
  const auto heightsOnANarrowLine = [&] {
    ZarResourceManagerAddVideoSourceConstraints(*manager, {"share", sizes});
    std::vector<std::uint32_t> heights;
    // Four looks, 250 ms apart. The step to 540 shows at the first, and the step to 360 only at
    // the fourth, so more than 750 ms have passed by then.
    for (int tick = 0; tick < 4; ++tick) {
      run(250ms, [&] { ZarResourceManagerAddSendSample(*manager, 200'000, 800'000); });
      heights.push_back(formats["share"].height);
    }
    return heights;
  };
  EXPECT_THAT(heightsOnANarrowLine(), ElementsAre(540, 540, 540, 360));

  // Over time, changes must last longer before they count. This is reset when the last source is removed.
  run(20s, [&] { ZarResourceManagerAddSendSample(*manager, 5'000'000, 800'000); });
  ZarResourceManagerRemoveVideoSourceConstraints(*manager, "share");
  run(1s);
  EXPECT_THAT(heightsOnANarrowLine(), ElementsAre(540, 540, 540, 360));
}

TEST_F(ResourceManager, AFreeLinkDoesNotLowerTheLimitOfACameraThatPaceHoldsSmall) {
  startCamera();
  std::set<std::uint32_t> heights;
  const auto targeting = [&](std::uint32_t target) {
    return [&, target] {
      ZarResourceManagerAddSendSample(*manager, 100'000'000, target);
      ZarPaceEncoderParamsUpdateTargetBitrate(*pace, target);
      heights.insert(formats["camera"].height);
    };
  };
  run(45s, targeting(100'000));
  const std::uint32_t small = formats["camera"].height;
  ASSERT_LE(small, 360u);
  heights.clear();
  run(60s, targeting(5'000'000));
  // A limit that had come down would be given back in steps, and the heights between would be in
  // the set. Only the small one and 720 are, so the limit stayed up while PACE held the camera
  // small for the target of 100,000.
  EXPECT_THAT(heights, ElementsAre(small, 720));
}

// After the stop, the same sink count is reported a second time because the first was forgotten,
// and the overload again needs its full run of samples before the distribution falls to 80.
TEST_F(ResourceManager, StoppingForgetsEverythingAndItStartsAgain) {
  load = 95;
  ZarResourceManagerSetSingleLayer(*manager, true);
  ZarResourceManagerSetMaxSinkCount(*manager, 4);
  startCamera();
  run(50s);
  ZarResourceManagerStop(*manager);
  run(60s);
  EXPECT_EQ(ZarResourceManagerGetAverageCpuUsage(*manager), 0u);

  ZarResourceManagerStart(*manager);
  ZarResourceManagerSetMaxSinkCount(*manager, 4);
  // Emptied so that the 720p expected below must have been reported after the second start.
  formats.clear();
  startCamera();
  EXPECT_EQ(formats["camera"], wide(720, 30));
  EXPECT_EQ(mode.s, ZarVideoOperatingModeLevel::Low) << "it is still a call";
  EXPECT_THAT(counts, ElementsAre(4, 4));
  run(50s);
  EXPECT_EQ(distribution(), 80u);
}

// A disabled manager is still constructed, but refuses calls and reports no format. A
// configuration that it can't accept gives a null pointer instead.
TEST_F(ResourceManager, DoesNothingWhenDisabledAndRefusesABadConfiguration) {
  construct({.enabled = false});
  EXPECT_FALSE(ZarResourceManagerAddVideoSourceConstraints(*manager, camera()));
  EXPECT_FALSE(ZarResourceManagerSetMaxSinkCount(*manager, 4));
  EXPECT_THAT(formats, IsEmpty());
  construct({.config = {.utilizationParams = {.cpuSamples = 101}}});
  EXPECT_FALSE(manager);
}

/// Real threads, and time that runs a thousand times as fast.
class HastyClock : public ovra5::Clock {
 public:
  // The factor must be the same here and in callAt(), which undoes it: a task due 5 seconds after
  // the origin goes to the real timer for 5 ms after it.
  Time now() const override { return origin_ + (real_.now() - origin_) * 1000; }
  TaskId callAt(Time due, Task task) override {
    return real_.callAt(origin_ + (due - origin_) / 1000, std::move(task));
  }
  bool cancel(const TaskId& id) override { return real_.cancel(id); }

 private:
  // Must stay above origin_, whose initializer already asks it for the time.
  ovra5::TimerService real_;
  const Time origin_ = real_.now();
};

// Four threads and the callbacks themselves make random calls on one manager and three PACEs. No
// particular result is expected, only that callbacks don't overlap and that enough of them come.
TEST(ResourceManagerThreads, EverythingAtRandomAlsoFromCallbacks) {
  const auto clock = std::make_shared<HastyClock>();
  const std::map<std::string, std::shared_ptr<ZarPace>> paces{{"0", ZarPaceConstruct(clock, estimate)},
                                                              {"1", ZarPaceConstruct(clock, estimate)},
                                                              {"2", ZarPaceConstruct(clock, estimate)}};
  ZarResourceManager* manager = nullptr;
  std::atomic<bool> storming = true;
  std::atomic<int> inside = 0, calls = 0;

  const auto act = [&](unsigned oneIn) {
    // One generator for each thread, because a shared one would itself be a data race.
    thread_local std::mt19937 random(std::random_device{}());
    if (!storming || random() % oneIn != 0) return;
    const std::string id = std::to_string(random() % 3);
    const std::uint32_t number = random() % 10;
    ZarPace& pace = *paces.at(id);
    // The number goes from 0 to 9, so sizes, bit rates and sink counts of zero occur too. The ids
    // are the three keys of paces, which at() relies on.
    const std::function<void()> actions[] = {
        [&] { number == 0 ? ZarResourceManagerStop(*manager) : ZarResourceManagerStart(*manager); },
        [&] { ZarResourceManagerAddVideoSourceConstraints(*manager, camera(id)); },
        [&] {
          ZarResourceManagerUpdateVideoSourceConstraints(*manager, {.sourceId = id, .minHeight = {number * 130}});
        },
        [&] { ZarResourceManagerRemoveVideoSourceConstraints(*manager, id); },
        [&] { ZarResourceManagerSetEncoderCreated(*manager, id); },
        [&] { ZarResourceManagerSetEncoderDestroyed(*manager, id); },
        [&] { ZarResourceManagerSetSourceShow(*manager, id, {.preference = number, .bandwidth = number * 100'000}); },
        [&] { ZarResourceManagerUpdateVideoSinkConstraints(*manager, sinkOf(id, number * 90)); },
        [&] { ZarResourceManagerRemoveVideoSinkConstraints(*manager, {id}); },
        [&] { ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(*manager); },
        [&] { ZarResourceManagerSetMaxSinkCount(*manager, number); },
        [&] { ZarResourceManagerAddSendSample(*manager, number * 400'000, 1'000'000); },
        [&] { ZarResourceManagerAddRecvSample(*manager, number * 400'000, 1'000'000); },
        [&] { ZarResourceManagerGetAvailableSendBandwidth(*manager); },
        [&] { ZarPaceEncoderParamsUpdateTargetBitrate(pace, number * 200'000); },
        [&] {
          ZarPaceSetEncoderParams(pace, {number * 160, number * 90, 30}, 1, std::nullopt);
        },
        [&] { ZarPaceUpdate(pace); }};
    actions[random() % std::size(actions)]();
  };
  const auto callback = [&](const auto&...) {
    // This also catches nesting: if a call made by act() below ran another callback before
    // returning, the count would be 2. The manager has to put such a callback off until this one
    // is done.
    EXPECT_EQ(++inside, 1) << "callbacks come one at a time";
    ++calls;
    // Only one callback in four makes a call, which slows the growth of callbacks that cause more
    // callbacks.
    act(4);
    --inside;
  };

  ZarResourceManagerOptions options{.clock = clock, .processor = kMachine};
  options.config.utilizationParams.cpuSamples = 2;
  options.readProcessorTimes = [] { return ovra5::platform::ProcessorTimes{95, 5}; };
  const auto owner = ZarResourceManagerConstruct(
      options,
      {[] {
         return ZarResourceManagerSnapshot{{{"0", ZAR_SOURCETYPE_InteractiveVideo, true, 3'000'000, 2'000'000}, {"1"}}};
       },
       [](auto&, auto, auto, auto) { return 1000; },
       [&](const ZarPaceSetUp& setUp) { ZarPaceApplySetUp(*paces.at(setUp.sourceId), setUp); },
       [&](const std::string& id, const ZarShowRequest& request) { ZarPaceSetServerParams(*paces.at(id), request); }},
      {callback, callback, callback, callback});
  // The actions dereference this, so it has to be set before the first thread starts.
  manager = owner.get();
  {
    // The threads are joined at the end of this block, when each has made its 1,500 calls.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        for (int k = 0; k < 1500; ++k) act(1);
      });
  }
  // Callbacks may still come from the clock. From now on act() returns at once, so a new one is
  // counted but calls nothing.
  storming = false;
  EXPECT_GT(calls, 100);
}

}  // namespace
