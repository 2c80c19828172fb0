#include "base/zarlog/log.h"
#include "platform/synthetic/picture.h"
#include "platform/synthetic/video.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/devices/virtualvideo.h"

namespace {

using namespace test;
using std::chrono::nanoseconds;
using testing::ElementsAre;
using testing::IsEmpty;
using Size = ZarVideoSize;

constexpr auto k30 = 33'333'333ns, k15 = 66'666'666ns, k3 = 333'333'333ns;

struct Monitor : DeviceTest {
  Monitor() { screen->setRealRate(0); }
  void frame() {
    const unsigned before = sender->count;
    screen->step();
    ASSERT_TRUE(waitFor([&] { return sender->count > before; }));
  }

  const std::shared_ptr<ZarSyntheticScreen> screen =
      std::make_shared<ZarSyntheticScreen>("DP-1", ZarSyntheticSurface{"Left", {10, 20, 640, 400}});
  const std::shared_ptr<DarodLocalMonitor> monitor = DarodLocalMonitorConstruct(host, screen);
  DarodVideoSource& source = DarodVideoSourceOf(*monitor);
};

TEST_F(Monitor, CapturesAsOftenAsItsHungriestEncoderWants) {
  DarodVideoSourceAddToLocalRenderer(source, viewer);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  EXPECT_EQ(screen->interval(), k3);

  const auto other = std::make_shared<Sender>();
  DarodVideoSourceAddToRemoteRenderer(source, sender);
  DarodVideoSourceAddToRemoteRenderer(source, other);
  EXPECT_THAT(host->settle(), IsEmpty());
  sender->askFor(k30);
  other->askFor(k15);
  EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureSuccess));
  EXPECT_EQ(screen->interval(), k30);

  screen->refuseToStart(true);
  sender->askFor(k15);
  EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureError));
  EXPECT_FALSE(DarodVideoSourceGetStats(source));
  screen->refuseToStart(false);
  DarodVideoSourceRemoveFromRemoteRenderer(source, *sender);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  EXPECT_EQ(DarodVideoSourceGetStats(source)->frameIntervalSet, 66'666'666u);

  DarodVideoSourceRemoveFromRemoteRenderer(source, *other);
  host->settle();
  EXPECT_EQ(screen->interval(), k3);
  EXPECT_TRUE(DarodLocalMonitorSetFrameInterval(*monitor, 250ms));
  host->settle();
  EXPECT_EQ(screen->interval(), 250ms);
  DarodVideoSourceRemoveFromLocalRenderer(source, *viewer);
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped));
}

TEST_F(Monitor, ItsConstraintsFollowThePicture) {
  DarodVideoSourceAddToRemoteRenderer(source, sender);
  host->settle();
  EXPECT_EQ(sender->type, ZAR_SOURCETYPE_NoninteractiveVideo);
  EXPECT_EQ(sender->largest(), (Size{640, 400}));

  EXPECT_FALSE(DarodLocalMonitorSetFrameInterval(*monitor, 0s));
  EXPECT_FALSE(DarodLocalMonitorSetBoundsConstraints(*monitor, {5s, 0s, 320, 0, 320, 0}));
  EXPECT_TRUE(DarodLocalMonitorSetFrameInterval(*monitor, 100ms + 1ns));
  EXPECT_EQ(sender->largest(), Size{});
  frame();
  EXPECT_EQ(sender->largest(), (Size{640, 400}));
  EXPECT_EQ(sender->last.get().format, kZarI420);
  EXPECT_FALSE(sender->lowLatency);

  EXPECT_TRUE(DarodLocalMonitorSetBoundsConstraints(*monitor, {5s, 100ms, 320, 0, 320, 0}));
  EXPECT_EQ(sender->largest(), (Size{320, 200}));
  EXPECT_TRUE(sender->lowLatency);

  screen->change({"Turned", {-400, 0, 400, 640}});
  EXPECT_FALSE(DarodLocalMonitorUpdateIfScreen(*monitor, std::make_shared<ZarSyntheticScreen>("DP-2")));
  EXPECT_TRUE(DarodLocalMonitorUpdateIfScreen(*monitor, screen));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  frame();
  EXPECT_EQ(sender->largest(), (Size{200, 320}));
  EXPECT_EQ(DarodLocalMonitorGetName(*monitor), "Turned");
  const auto [left, top, right, bottom] = DarodLocalMonitorGetScreenRect(*monitor);
  EXPECT_THAT((std::array{left, top, right, bottom}), ElementsAre(-400, 0, 0, 640));

  const auto late = std::make_shared<Sender>();
  DarodVideoSourceAddToRemoteRenderer(source, late);
  EXPECT_TRUE(late->lowLatency);
  frame();
  EXPECT_EQ(late->largest(), (Size{200, 320}));
}

TEST_F(Monitor, AFirstFrameInTheMiddleOfANewIntervalKeepsItsSize) {
  DarodVideoSourceAddToRemoteRenderer(source, sender);
  host->settle();
  const auto meanwhile = ZarLogConsumerConstruct("info", [&](const ZarLogRecord& record) {
    if (record.message.starts_with("DarodLocalMonitorSetFrameInterval")) frame();
  });
  DarodLocalMonitorSetFrameInterval(*monitor, k15);
  EXPECT_EQ(sender->count, 1u);
  EXPECT_EQ(sender->largest(), (Size{640, 400}));
}

TEST_F(Monitor, UnpluggedItStopsInSilence) {
  DarodVideoSourceAddToLocalRenderer(source, viewer);
  host->settle();
  DarodVideoSourceDisable(source);
  EXPECT_FALSE(screen->isRunning());
  EXPECT_EQ(viewer->streams, 0);
  EXPECT_FALSE(DarodVideoSourceAddToLocalRenderer(source, viewer));
  DarodVideoSourceAddToRemoteRenderer(source, sender);
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_FALSE(screen->isRunning() || DarodLocalMonitorIsScreen(*monitor, *screen) || DarodVideoSourceGetStats(source));
}

using Window = DeviceTest;

TEST_F(Window, ReportsBeingHiddenButNotBeingMinimized) {
  const auto device = std::make_shared<ZarSyntheticWindow>(ZarWindowCapturer::Description{77, "Editor"},
                                                           ZarSyntheticSurface{"First", {0, 0, 129, 71}});
  device->setRealRate(0);
  const auto window = DarodLocalWindowShareConstruct(host, device);
  DarodVideoSourceAddToRemoteRenderer(DarodVideoSourceOf(*window), sender);
  host->settle();

  using enum ZarWindowCondition;
  const std::tuple<ZarWindowCondition, unsigned, std::vector<State>> steps[] = {
      {Ok, 1, {}},         {Minimized, 1, {}},           {Ok, 2, {}}, {NotVisible, 3, {State::Suspended}},
      {NotVisible, 4, {}}, {Ok, 5, {State::Unsuspended}}};
  for (const auto& [condition, frames, states] : steps) {
    device->change({"Second", {0, 0, 129, 71}, 0, condition});
    device->step();
    EXPECT_EQ(host->settle(), states);
    EXPECT_EQ(sender->count, frames);
  }
  EXPECT_EQ(sender->largest(), (Size{128, 70}));
  DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*window), viewer);
  DarodLocalWindowShareSetPreviewLabel(*window, "My window");
  EXPECT_EQ(viewer->label.get(), "My window");
  EXPECT_EQ(DarodLocalWindowShareGetPreviewLabel(*window), "My window");
  const auto late = std::make_shared<Sender>();
  DarodVideoSourceAddToRemoteRenderer(DarodVideoSourceOf(*window), late);
  device->step();
  EXPECT_EQ(late->largest(), (Size{128, 70}));
  EXPECT_EQ(DarodLocalWindowShareGetUpdatedName(*window), "Second");
  device->change({.condition = Closed});
  EXPECT_THAT(
      (std::array{DarodLocalWindowShareGetId(*window), DarodLocalWindowShareGetName(*window),
                  DarodLocalWindowShareGetUpdatedName(*window), DarodLocalWindowShareGetApplicationName(*window)}),
      ElementsAre("77", "First", "Second", "Editor"));
}

struct Virtual : DeviceTest {
  void TearDown() override { host->settle(); }  // whatever is still to be noted
  template <class Source>
  DarodVirtualSourceListener<Source> noting() {
    return {[this](auto&, nanoseconds interval) { calls.add("start " + std::to_string(1s / interval)); },
            [this](auto&, nanoseconds interval) { calls.add("change " + std::to_string(1s / interval)); },
            [this](auto&) { calls.add("stop"); }};
  }
  DarodVideoSource& create(DarodVirtualVideoSourceType type) {
    source = DarodVirtualVideoSourceConstruct(host, type, "id", "name");
    const auto onReleased = [this](auto& from, const std::uint8_t* buffer, std::size_t size) {
      EXPECT_EQ(DarodVirtualVideoSourceGetId(*from), "id");
      EXPECT_TRUE(buffer == picture.planes[0].data || buffer == plain.planes[0].data);
      calls.add("released " + std::to_string(size));
    };
    DarodVirtualVideoSourceRegisterEventListener(*source, noting<DarodVirtualVideoSource>(), onReleased);
    return DarodVideoSourceOf(*source);
  }
  std::vector<std::string> heard() {
    host->settle();
    return calls.take();
  }
  std::shared_ptr<DarodVideoFrame> frameOver(std::size_t bytes) {
    return DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
        DarodMediaFormat::BGRA, picture.planes[0].data, bytes, [this] { ++released; }, 320, 180);
  }

  ZarBufferPool pool;
  const ZarVideoFrame plain = *ZarPictureDraw({3, 41}, {320, 180}, pool);
  const ZarVideoFrame picture = *ZarVideoFrameToBGRA(plain, pool);
  int released = 0;
  Shared<std::vector<std::string>> calls;
  std::shared_ptr<DarodVirtualVideoSource> source;
};

TEST_F(Virtual, StartsWhenAttachedAndConvertsTheCallersPicture) {
  auto& share = create(DarodVirtualVideoSourceType::Share);
  DarodVideoSourceAddToRemoteRenderer(share, sender);
  EXPECT_THAT(heard(), ElementsAre("start 3"));
  EXPECT_TRUE(DarodVirtualVideoSourceIsSelected(*source));
  EXPECT_EQ(sender->largest(), Size{});

  EXPECT_EQ(frameOver(320 * 180 * 4 - 1), nullptr);
  auto frame = frameOver(320 * 180 * 4);
  EXPECT_EQ(DarodVideoFrameGetData(*frame), picture.planes[0].data);
  EXPECT_EQ(DarodVideoFrameGetFormat(*frame), "BGRA");
  DarodVirtualVideoSourceOnFrame(*source, frame);
  EXPECT_THAT(heard(), ElementsAre("released 230400"));
  EXPECT_EQ(released, 0) << "the caller still has its frame";
  frame = nullptr;
  EXPECT_EQ(released, 1);

  const DarodVideoFrame sent(sender->last.get());
  EXPECT_EQ(DarodVideoFrameGetFormat(sent), "I420");
  EXPECT_EQ(DarodVideoFrameGetDataCr(sent) - DarodVideoFrameGetDataCb(sent), DarodVideoFrameGetPitchCb(sent) * 90);
  EXPECT_EQ(ZarPictureRead(sent.frame), (ZarPictureLabel{3, 41}));
  EXPECT_GT(ZarPicturePsnr(sent.frame), 40);
  EXPECT_EQ(sender->largest(), (Size{320, 180}));

  sender->askFor(k15);
  EXPECT_THAT(heard(), ElementsAre("change 15"));
  DarodVideoSourceAddToLocalRenderer(share, viewer);
  DarodVideoSourceRemoveFromRemoteRenderer(share, *sender);
  EXPECT_THAT(heard(), ElementsAre("change 3"));
  EXPECT_EQ(viewer->label.get(), "Preview");
  DarodVirtualVideoSourceSetPreviewLabel(*source, "Slides");
  EXPECT_EQ(viewer->label.get(), "Slides");
  EXPECT_FALSE(DarodVirtualVideoSourceIsSelected(*source));
  DarodVideoSourceRemoveFromLocalRenderer(share, *viewer);
  EXPECT_THAT(heard(), ElementsAre("stop"));
  EXPECT_EQ(released, 1);

  std::promise<void> isFree;
  host->postTask([&] { isFree.get_future().wait(); });
  DarodVideoSourceAddToRemoteRenderer(share, sender);
  DarodVideoSourceRemoveFromRemoteRenderer(share, *sender);
  isFree.set_value();
  EXPECT_THAT(heard(), IsEmpty()) << "it was over before the worker came to it";
}

TEST_F(Virtual, APictureThatNeedsNoConversionIsHeldByWhoeverSendsIt) {
  DarodVideoSourceAddToRemoteRenderer(create(DarodVirtualVideoSourceType::Share), sender);
  heard();
  constexpr std::size_t kSize = 320 * 180 * 3 / 2;
  DarodVirtualVideoSourceOnFrame(
      *source, DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
                   DarodMediaFormat::I420, plain.planes[0].data, kSize, [this] { ++released; }, 320, 180));
  EXPECT_THAT(heard(), IsEmpty());
  EXPECT_EQ(released, 0);
  source = nullptr;  // the application has given it up
  sender->last.set({});
  EXPECT_THAT(heard(), ElementsAre("released 86400"));
  EXPECT_EQ(released, 1);
}

TEST_F(Virtual, EveryKindOfShareCanOfferASingleSize) {
  const auto screen = std::make_shared<ZarSyntheticScreen>("DP-1");
  const auto editor = std::make_shared<ZarSyntheticWindow>(ZarWindowCapturer::Description{77, "Editor"});
  screen->setRealRate(0);
  editor->setRealRate(0);
  const auto expectOneSize = [&](auto& share, auto set, ZarVideoSize size) {
    DarodVideoSource& video = DarodVideoSourceOf(share);
    DarodVideoSourceAddToRemoteRenderer(video, sender);
    EXPECT_FALSE(set(share, {5s, 0s, 640, 360}));
    EXPECT_TRUE(set(share, {5s, k15, 640, 360, 2}));
    EXPECT_EQ(sender->constraints.get().capabilities->size(), 1u);
    EXPECT_EQ(sender->largest(), size);
    for (const bool on : {false, true}) {
      DarodVideoSourceSetLowLatencyProfile(video, on);
      EXPECT_EQ(sender->lowLatency, on);
    }
    DarodVideoSourceDisable(video);
  };
  create(DarodVirtualVideoSourceType::Share);
  expectOneSize(*DarodLocalMonitorConstruct(host, screen), DarodLocalMonitorSetDiscreteConstraints_, {320, 180});
  expectOneSize(*DarodLocalWindowShareConstruct(host, editor), DarodLocalWindowShareSetDiscreteConstraints_,
                {320, 180});
  expectOneSize(*source, DarodVirtualVideoSourceSetDiscreteConstraints_, {640, 360});  // it has no scale
}

TEST_F(Virtual, ACameraOffersALadderAndTakesRatesForIntervals) {
  DarodVideoSourceAddToRemoteRenderer(create(DarodVirtualVideoSourceType::Camera), sender);
  EXPECT_THAT(heard(), ElementsAre("start 30"));
  EXPECT_EQ(sender->type, ZAR_SOURCETYPE_InteractiveVideo);
  EXPECT_TRUE(DarodVirtualVideoSourceSetBoundsConstraints(*source, {120ns, 30ns, 300, 160, 300, 90}));
  DarodVirtualVideoSourceOnFrame(*source, frameOver(320 * 180 * 4));
  const auto offered = sender->constraints.get();
  EXPECT_EQ(offered.maxFrameInterval.effective(), 120ns);
  EXPECT_EQ(offered.minFrameInterval.effective(), k30);
  EXPECT_EQ(offered.capabilities->size(), 2u);

  EXPECT_THAT(heard(), ElementsAre("released 230400"));
  source = nullptr;
  EXPECT_FALSE(sender->shared);
}

TEST_F(Virtual, ACameraGoesThroughTheEffectWhileItIsStarted) {
  const auto effect = host->effect = DarodCameraEffectConstruct();
  DarodCameraEffectStart(*effect, std::make_shared<Engine>(), {.type = DarodCameraEffectType::Blur});
  EXPECT_TRUE(waitFor([&] { return DarodCameraEffectIsReady(*effect); }));
  for (const auto type : {DarodVirtualVideoSourceType::Share, DarodVirtualVideoSourceType::Camera}) {
    const bool isCamera = type == DarodVirtualVideoSourceType::Camera;
    auto& video = create(type);
    DarodVideoSourceAddToRemoteRenderer(video, sender);
    host->settle();
    EXPECT_EQ(isEffectTaken(effect), isCamera);
    const unsigned before = sender->count;
    DarodVirtualVideoSourceOnFrame(*source, frameOver(320 * 180 * 4));
    EXPECT_TRUE(waitFor([&] { return sender->count == before + 1; }));
    EXPECT_EQ(DarodVideoSourceGetStats(video).value().cameraEffect.maxFrameProcessingTime > 0, isCamera);
    DarodVideoSourceRemoveFromRemoteRenderer(video, *sender);
    host->settle();
    EXPECT_FALSE(isEffectTaken(effect));
  }
}

TEST_F(Virtual, AWindowShareAnswersAtOnce) {
  const auto window = DarodVirtualWindowShareConstruct("id", "name", noting<DarodVirtualWindowShare>());
  auto& share = DarodVideoSourceOf(*window);
  EXPECT_FALSE(DarodVideoSourceAddToLocalRenderer(share, viewer));
  DarodVideoSourceAddToRemoteRenderer(share, sender);
  sender->interval.set(k30);
  EXPECT_TRUE(DarodVirtualWindowShareSetDiscreteConstraints(*window, {5s, k30, 640, 360, 2}));
  EXPECT_EQ(sender->largest(), (Size{320, 180}));
  EXPECT_FALSE(sender->lowLatency);
  DarodVirtualWindowShareOnFrame(*window, *frameOver(320 * 180 * 4));
  EXPECT_EQ(sender->largest(), (Size{160, 90}));
  DarodVideoSourceRemoveFromRemoteRenderer(share, *sender);
  EXPECT_THAT(calls.take(), ElementsAre("start 3", "change 30", "stop"));
}

}  // namespace
