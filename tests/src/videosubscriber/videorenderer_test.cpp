#include "src/videosubscriber/videorenderer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <stdexcept>

#include <boost/make_shared.hpp>

#include "src/videosubscriber/applicationcallqueue.h"
#include "src/videosubscriber/imageprocessing/dx9imageprocessingmanager.h"
#include "src/videosubscriber/videoviews/viewkinds.h"
#include "tests/kit/fakeadapter.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/wait.h"

namespace ovra5 {
namespace {

using namespace core::conference;
using test::Picture;
using test::waitFor;
using testing::ElementsAre;
using testing::IsEmpty;

class VideoRendererTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(manager->start()); }
  void TearDown() override {
    manager->stop();
    scheduler.run_until_idle();
  }

  template <class Kind, class... Arguments>
  boost::shared_ptr<VideoRenderer> rendererOf(Arguments... arguments) {
    const auto view = boost::make_shared<Kind>(arguments..., rxcpp::observe_on_one_worker(scheduler));
    view->start();
    return boost::make_shared<VideoRenderer>(view);
  }
  boost::shared_ptr<VideoRenderer> localCamera() {
    return rendererOf<LocalCameraView>(adapter, manager, "me", "participant:me;1", "Me");
  }

  /// Writes down what the application hears, except frames.
  void listen(IVideoRenderer& renderer) {
    const auto note = [this](std::string text) { events.push_back(std::move(text)); };
    renderer.connectDisposeSignal([=] { note("dispose"); });
    renderer.connectRectSignal([=](const KtLayoutRect_tag& r) {
      note("rect " + std::to_string(int(r.x)) + " " + std::to_string(int(r.width)));
    });
    renderer.connectDisplayNameSignal([=](const std::string& name) { note("name " + name); });
    renderer.connectSpareSignal([=](bool is) { note(is ? "spare" : "not spare"); });
    renderer.connectOccupantSignal([=](bool is) { note(is ? "occupant" : "not occupant"); });
    renderer.connectMarkedSignal([=](bool is) { note(is ? "marked" : "not marked"); });
  }
  std::vector<std::string> takeEvents() {
    scheduler.run_until_idle();
    return std::exchange(events, {});
  }

  rxcpp::schedulers::test_scheduler scheduler;
  const std::shared_ptr<ApplicationCallQueue> calls =
      std::make_shared<ApplicationCallQueue>(rxcpp::observe_on_one_worker(scheduler));
  boost::shared_ptr<test::FakeAdapter> adapter = boost::make_shared<test::FakeAdapter>();
  boost::shared_ptr<VideoView::ImageProcessingManager> manager =
      boost::make_shared<videoSubscriber::imageProcessing::Dx9ImageProcessingManager>();
  std::vector<std::string> events;
};

TEST_F(VideoRendererTest, PassesChangesOnOnce) {
  const auto renderer = localCamera();
  const auto view = renderer->getView();
  listen(*renderer);
  EXPECT_FALSE(renderer->isActive());
  renderer->start(calls);
  EXPECT_TRUE(renderer->isActive());
  EXPECT_THAT(takeEvents(), ElementsAre("rect 0 -1", "name Me", "not spare", "not occupant", "not marked"));

  view->setRect({1, 2, 3, 4});
  view->setRect({1, 2, 3, 4});
  view->setDisplayName("Ich");
  view->setDisplayName("Ich");
  view->setOccupant(true);
  view->setMarked(true);
  EXPECT_THAT(takeEvents(), ElementsAre("rect 1 3", "name Ich", "occupant", "marked"));
  EXPECT_EQ(renderer->getRect(), (KtLayoutRect_tag{1, 2, 3, 4}));
  EXPECT_EQ(renderer->getDisplayName(), "Ich");
  EXPECT_TRUE(renderer->isOccupant() && renderer->isMarked());

  // While the application's window is dragged, its handler may be slower than the layout.
  for (int x = 1; x <= 100; ++x) view->setRect({double(x), 2, 3, 4});
  EXPECT_THAT(takeEvents(), ElementsAre("rect 100 3"));
  // The handler may itself cause the next change, and fail.
  renderer->connectRectSignal([&](const KtLayoutRect_tag& rect) {
    if (rect.x != 7) return;
    view->setRect({8, 2, 3, 4});
    throw std::runtime_error("the application stumbles");
  });
  view->setRect({7, 2, 3, 4});
  EXPECT_THAT(takeEvents(), ElementsAre("rect 7 3", "rect 8 3"));

  renderer->setRendered(false);
  EXPECT_THAT(takeEvents(), ElementsAre("rect 0 0"));
  EXPECT_FALSE(renderer->isRendered());

  const test::LogCapture log;
  adapter->endFrames("LocalCamera");
  EXPECT_THAT(takeEvents(), ElementsAre("dispose"));
  EXPECT_TRUE(renderer->isDisposed());
  EXPECT_FALSE(renderer->isActive());
  EXPECT_TRUE(log.contains("[VideoRenderer] DisposeSignal - participant:me;1(Ich): type=0"));
}

TEST_F(VideoRendererTest, HandsEveryFrameOver) {
  const auto alice = adapter->join("alice");
  const auto renderer = rendererOf<RemoteWindowShareView>(adapter, manager, "Alice", alice);
  std::atomic<int> count{0};
  renderer->connectRawFrameSignal([&](const VideoRawFrame_tag& frame) {
    EXPECT_EQ(std::memcmp(&frame.format, "BGRA", 4), 0);
    EXPECT_EQ(std::pair(frame.width, frame.height), std::pair(3u, 5u));
    EXPECT_GE(frame.pitch, 12);
    EXPECT_EQ(frame.dataSize, frame.pitch * 5u);
    EXPECT_EQ(std::memcmp(frame.pixels + frame.pitch * 4 + 8, "\x9\x8\x7\x6", 4), 0);
    EXPECT_STREQ(frame.participantId, "alice");
    EXPECT_EQ(frame.type, 1);
    if (++count == 1) throw std::runtime_error("the application stumbles");
  });
  renderer->start(calls);
  const Picture picture(Picture::Format::BGRA, 3, 5, {9, 8, 7, 6});
  for (int i = 1; i <= 3; ++i) {
    EXPECT_TRUE(waitFor([&] {
      if (count < i) adapter->send("RemoteWindowShare alice", picture);
      return count >= i;
    }));
  }
}

TEST_F(VideoRendererTest, KnowsItsKind) {
  const auto alice = adapter->join("alice");
  const std::string me = "me", full = "participant:me;1", name = "Me";
  const auto camera = rendererOf<RemoteCameraView>(nullptr, adapter, manager, "Alice", alice, true);
  const struct {
    boost::shared_ptr<VideoRenderer> renderer;
    int type;
    bool isLocal, canBeRequested;
  } cases[] = {
      {localCamera(), 0, true, false},
      {rendererOf<LocalMonitorView>(adapter, manager, me, full, name), 1, true, false},
      {rendererOf<LocalWindowShareView>(adapter, manager, me, full, name), 1, true, false},
      {camera, 0, false, true},
      {rendererOf<RemoteWindowShareView>(adapter, manager, "Alice", alice), 1, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.renderer->getType(), c.type);
    EXPECT_EQ(c.renderer->isContent(), c.type == 1);
    EXPECT_EQ(c.renderer->isLocal(), c.isLocal);
    EXPECT_EQ(c.renderer->postRequest(true), c.canBeRequested);
    EXPECT_EQ(c.renderer->getParticipantFullId(), c.isLocal ? full : "participant:alice;1");
  }
}

TEST_F(VideoRendererTest, IsSilentOnceTheApplicationHasDroppedIt) {
  auto renderer = localCamera();
  const auto view = renderer->getView();
  listen(*renderer);
  renderer->start(calls);
  takeEvents();

  // Also from inside one of its own handlers.
  renderer->connectDisplayNameSignal([&](const std::string&) { renderer.reset(); });
  view->setDisplayName("last");
  EXPECT_THAT(takeEvents(), ElementsAre("name last"));
  EXPECT_EQ(renderer, nullptr);
  view->setRect({1, 2, 3, 4});
  adapter->endFrames("LocalCamera");
  EXPECT_THAT(takeEvents(), IsEmpty());
}

}  // namespace
}  // namespace ovra5
