#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <limits>
#include <mutex>
#include <thread>

#include <boost/make_shared.hpp>

#include "src/videosubscriber/imageprocessing/dx9imageprocessingmanager.h"
#include "src/videosubscriber/videoviews/viewkinds.h"
#include "tests/kit/fakeadapter.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/wait.h"

namespace ovra5::core::conference {
namespace {

using test::Picture;
using test::waitFor;
using testing::ElementsAre;
using testing::IsEmpty;
using Format = Picture::Format;
using Rect = IVideoView::Rect;
using Size = IVideoView::Size;
using Strings = std::vector<std::string>;

/// What a stream has delivered. It may be delivering when this ends.
template <class T>
class Seen {
 public:
  explicit Seen(const rxcpp::observable<T>& stream) {
    stream.subscribe(
        lifetime_,
        [notes = notes_](const T& value) {
          const std::lock_guard lock(notes->mutex);
          notes->values.push_back(value);
        },
        [notes = notes_] { notes->isCompleted = true; });
  }
  ~Seen() { lifetime_.unsubscribe(); }
  std::vector<T> values() const {
    const std::lock_guard lock(notes_->mutex);
    return notes_->values;
  }
  bool isCompleted() const { return notes_->isCompleted; }

 private:
  struct Notes {
    std::mutex mutex;
    std::vector<T> values;
    std::atomic<bool> isCompleted{false};
  };
  const std::shared_ptr<Notes> notes_ = std::make_shared<Notes>();
  rxcpp::composite_subscription lifetime_;
};

class VideoViews : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(manager->start()); }
  void TearDown() override {
    manager->stop();
    settle();
  }

  template <class Kind>
  boost::shared_ptr<Kind> local() {
    return boost::make_shared<Kind>(adapter, manager, "me", "participant:me;1", "Me", worker);
  }
  boost::shared_ptr<RemoteCameraView> remoteCamera(const std::string& key,
                                                   boost::shared_ptr<VideoView::SharedSetting> setting = nullptr) {
    return boost::make_shared<RemoteCameraView>(setting, adapter, manager, key, adapter->join(key), false, worker);
  }
  /// Lets the readiness and size chains finish.
  void settle() { scheduler.run_until_idle(); }

  rxcpp::schedulers::test_scheduler scheduler;
  rxcpp::observe_on_one_worker worker = rxcpp::observe_on_one_worker(scheduler).pinned();
  boost::shared_ptr<test::FakeAdapter> adapter = boost::make_shared<test::FakeAdapter>();
  boost::shared_ptr<VideoView::ImageProcessingManager> manager =
      boost::make_shared<videoSubscriber::imageProcessing::Dx9ImageProcessingManager>();
};

TEST_F(VideoViews, EachKindDrivesItsOwnDevice) {
  const auto alice = adapter->join("alice", "Alice");
  const struct {
    boost::shared_ptr<VideoView> view;
    std::string source, key;
    bool isRemote;
    IVideoView::Type type;
    IVideoView::SourceType sourceType;
    IVideoView::Category category;
  } cases[] = {
      {local<LocalCameraView>(), "LocalCamera", "", false, IVideoView::Type::Camera, IVideoView::SourceType::Camera,
       IVideoView::Category::LocalCamera},
      {local<LocalMonitorView>(), "LocalMonitor", "", false, IVideoView::Type::Share,
       IVideoView::SourceType::LocalMonitor, IVideoView::Category::Share},
      {local<LocalWindowShareView>(), "LocalWindowShare", "", false, IVideoView::Type::Share,
       IVideoView::SourceType::LocalWindow, IVideoView::Category::Share},
      {boost::make_shared<RemoteCameraView>(nullptr, adapter, manager, "Alice", alice, true, worker), "RemoteCamera",
       " alice", true, IVideoView::Type::Camera, IVideoView::SourceType::Camera, IVideoView::Category::RemoteCamera},
      {boost::make_shared<RemoteWindowShareView>(adapter, manager, "Alice", alice, worker), "RemoteWindowShare",
       " alice", true, IVideoView::Type::Share, IVideoView::SourceType::RemoteShare, IVideoView::Category::Share},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.source);
    const test::LogCapture log;
    EXPECT_EQ(c.view->isRemote(), c.isRemote);
    EXPECT_EQ(c.view->getType(), c.type);
    EXPECT_EQ(c.view->getSourceType(), c.sourceType);
    EXPECT_EQ(c.view->getCategory(), c.category);
    EXPECT_EQ(c.view->getParticipantId(), c.isRemote ? "alice" : "me");
    EXPECT_EQ(c.view->getParticipantFullId(), c.isRemote ? "participant:alice;1" : "participant:me;1");
    const bool isCamera = c.type == IVideoView::Type::Camera;
    EXPECT_EQ(c.view->isFirstFrameReceived(), !isCamera);

    // The device learns the requested rate and size before it delivers frames.
    c.view->setRequestedFrameRate(15);
    c.view->setRequestedResolution(640, 360);
    adapter->takeCalls();
    c.view->start();
    EXPECT_THAT(adapter->takeCalls(),
                ElementsAre("change" + c.source + "FrameRate" + c.key + " 15",
                            "change" + c.source + "FrameResolution" + c.key + " 640 360", "watch" + c.source + c.key));
    c.view->setRequestedFrameRate(15);
    EXPECT_THAT(adapter->takeCalls(), IsEmpty());

    const Seen<TemporaryVideoViewFrame> frames(c.view->observeFrame());
    adapter->send(c.source + c.key, Picture(Format::I420, 32, 16));
    EXPECT_TRUE(waitFor([&] { return c.view->isFirstFrameReceived() && frames.values().size() == 1; }));
    EXPECT_EQ(frames.values()[0].width, 32u);

    c.view->stop();
    c.view->stop();
    EXPECT_THAT(adapter->takeCalls(), ElementsAre("unwatch" + c.source + c.key));
    adapter->endFrames(c.source + c.key);
    EXPECT_TRUE(waitFor([&] { return c.view->isDisposed() && frames.isCompleted(); }));
    c.view->stop();
    c.view->setRequestedFrameRate(5);
    c.view->setRendered(false);
    EXPECT_THAT(adapter->takeCalls(), IsEmpty()) << "the device may serve another view by now";
    const std::string name = c.source + "View::onFirstFrame() : The first frame was received.";
    EXPECT_TRUE(log.contains(name));
  }
  EXPECT_TRUE(cases[3].view->isMarked());
}

TEST_F(VideoViews, BecomesReadyOnceWhenLaidOutAndSeen) {
  const auto view = local<LocalCameraView>();
  const Seen<bool> ready(view->observeReady());
  view->start();
  view->setRect({0, 0, -1, 5});
  view->setRect({0, 0, std::numeric_limits<double>::quiet_NaN(), 5});
  // `isFirstFrameReceived` is true before any subscriber is told. Those who subscribe after the start are told after
  // the readiness chain.
  const Seen<bool> firstFrame(view->observeFirstFrameReceived());
  adapter->send("LocalCamera", Picture(Format::BGRA, 4, 4));
  ASSERT_TRUE(waitFor([&] { return view->isFirstFrameReceived() && firstFrame.values().back(); }));
  settle();
  EXPECT_FALSE(view->isReady());

  view->setLayoutRect({0, 0, 320, 180});
  settle();
  EXPECT_TRUE(view->isReady());
  view->setRect({0, 0, -1, -1});
  adapter->send("LocalCamera", Picture(Format::BGRA, 4, 4));
  settle();
  EXPECT_THAT(ready.values(), ElementsAre(false, true));

  const auto share = local<LocalMonitorView>();
  share->start();
  share->setRect({0, 0, 320, 180});
  settle();
  EXPECT_TRUE(share->isReady()) << "a share is shown before its first frame";
}

TEST_F(VideoViews, AsksForAndConvertsToTheSizeOfItsRectangle) {
  const auto sizeAfter = [&](VideoView& view, const std::string& source) {
    const Seen<TemporaryVideoViewFrame> frames(view.observeFrame());
    for (std::size_t i = 1; i <= 2; ++i) {  // the first frame of a view comes as it is
      EXPECT_TRUE(waitFor([&] {
        adapter->send(source, Picture(Format::I420, 1280, 720));
        return frames.values().size() >= i;
      }));
    }
    return Size{frames.values().back().width, frames.values().back().height};
  };
  const auto requests = [&] {
    Strings result;
    for (const std::string& call : adapter->takeCalls()) {
      if (call.find("FrameResolution") != std::string::npos) result.push_back(call.substr(call.find(' ') + 1));
    }
    return result;
  };

  const auto self = local<LocalCameraView>();
  self->start();
  requests();
  self->setRect({10, 20, 320.9, 180.6});
  EXPECT_THAT(requests(), IsEmpty());
  EXPECT_EQ(sizeAfter(*self, "LocalCamera"), (Size{320, 180}));
  self->setRendered(false);
  EXPECT_EQ(sizeAfter(*self, "LocalCamera"), (Size{320, 180})) << "hiding a view doesn't make it dearer";

  const auto alone = remoteCamera("alone");
  alone->start();
  requests();
  alone->setRect({0, 0, 100, 360});
  EXPECT_THAT(requests(), ElementsAre("alone 100 360"));
  EXPECT_EQ(sizeAfter(*alone, "RemoteCamera alone"), (Size{640, 360})) << "cameras fill the height";

  const auto setting = boost::make_shared<VideoView::SharedSetting>();
  const auto shared = remoteCamera("shared", setting);
  shared->start();
  settle();
  requests();
  shared->setRect({0, 0, 640, 360});
  settle();
  EXPECT_THAT(requests(), ElementsAre("shared 640 360"));
  shared->setRendered(false);
  settle();
  EXPECT_THAT(requests(), IsEmpty());
  setting->setSize(1280, 0);
  settle();
  EXPECT_THAT(requests(), IsEmpty());
  setting->setSize(1280, 720);
  settle();
  EXPECT_THAT(requests(), ElementsAre("shared 1280 720"));
  EXPECT_EQ(sizeAfter(*shared, "RemoteCamera shared"), (Size{640, 360}));
  setting->setSize(0, 0);
  shared->setRect({0, 0, -1, -1});
  settle();
  EXPECT_EQ(requests().back(), "shared 0 0");
  EXPECT_EQ(sizeAfter(*shared, "RemoteCamera shared"), (Size{1280, 720}));

  const auto monitor = local<LocalMonitorView>();
  monitor->start();
  requests();
  monitor->setRect({0, 0, 320, 180});
  EXPECT_THAT(requests(), IsEmpty());
  EXPECT_EQ(sizeAfter(*monitor, "LocalMonitor"), (Size{1280, 720})) << "shares stay readable";
  monitor->setProcessingSize({320, 320});
  EXPECT_EQ(sizeAfter(*monitor, "LocalMonitor"), (Size{320, 180}));
}

TEST_F(VideoViews, TellsItsStatesOnceEach) {
  const auto view = remoteCamera("alice");
  const Seen<Rect> rects(view->observeRect());
  const Seen<bool> rendered(view->observeRendered());
  const Seen<bool> requests(view->observeRequest());
  view->setRect({1, 2, 3, 4});
  view->setRect({1, 2, 3, 4});
  view->setRendered(false);
  view->setRendered(false);
  EXPECT_THAT(rects.values(), ElementsAre(Rect{0, 0, -1, -1}, Rect{1, 2, 3, 4}, Rect{0, 0, 0, 0}));
  EXPECT_THAT(rendered.values(), ElementsAre(true, false));

  // Each request is reported, even for the participant who is selected already.
  EXPECT_TRUE(view->postRequest(true));
  EXPECT_TRUE(view->postRequest(true));
  EXPECT_THAT(requests.values(), ElementsAre(true, true));
  EXPECT_FALSE(local<LocalCameraView>()->postRequest(true));
}

TEST_F(VideoViews, EndsAlsoWithoutAFrameAndWithoutImageProcessing) {
  const auto unseen = remoteCamera("unseen");
  unseen->start();
  adapter->endFrames("RemoteCamera unseen");
  EXPECT_TRUE(unseen->isDisposed());

  const auto idle = remoteCamera("idle");
  idle->start();
  idle->stop();
  EXPECT_TRUE(idle->isDisposed()) << "its device has nothing to end";

  const auto open = remoteCamera("open");
  open->start();
  const Seen<TemporaryVideoViewFrame> frames(open->observeFrame());
  adapter->send("RemoteCamera open", Picture(Format::I420, 32, 16));
  manager->stop();
  EXPECT_TRUE(open->isDisposed());
  EXPECT_EQ(frames.values().size(), 1u);

  const auto late = remoteCamera("late");
  late->start();
  adapter->send("RemoteCamera late", Picture(Format::I420, 32, 16));
  EXPECT_FALSE(adapter->isWatched("RemoteCamera late")) << "nobody can convert its frames";
}

// Views come, change and go while their devices deliver on threads of their own.
TEST_F(VideoViews, MayBeDroppedWhileFramesArrive) {
  const rxcpp::observe_on_one_worker loop = rxcpp::observe_on_event_loop().pinned();
  const auto setting = boost::make_shared<VideoView::SharedSetting>();
  std::vector<std::thread> sources;
  std::atomic<bool> isOver{false};
  std::atomic<int> pictures{0};
  for (int i = 0; i < 3; ++i) {
    const std::string key = "p" + std::to_string(i);
    adapter->join(key);
    sources.emplace_back([&, key] {
      const Picture picture(Format::I420, 64, 36);
      while (!isOver) adapter->send("RemoteCamera " + key, picture);
    });
  }
  for (int round = 0; round < 30; ++round) {
    std::vector<boost::shared_ptr<VideoView>> views;
    for (int i = 0; i < 3; ++i) {
      const std::string key = "p" + std::to_string(i);
      views.push_back(boost::make_shared<RemoteCameraView>(setting, adapter, manager, key,
                                                           adapter->getRemoteParticipant(key), false, loop));
      views.back()->start();
      views.back()->observeFrame().subscribe(
          [&pictures](const TemporaryVideoViewFrame& frame) { pictures += frame.pixels[frame.width * 4 - 1] == 255; });
      views.back()->setRect({0, 0, 64.0 + round, 18});
    }
    ASSERT_TRUE(waitFor([&] { return views[0]->isReady() && views[1]->isReady() && views[2]->isReady(); }));
    if (round % 2 == 0) {
      for (const auto& view : views) view->stop();
    }
  }
  isOver = true;
  for (std::thread& source : sources) source.join();
  EXPECT_GE(pictures, 90);
  EXPECT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
}

}  // namespace
}  // namespace ovra5::core::conference
