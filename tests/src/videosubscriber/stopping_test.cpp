// A user interface with one thread, handlers that wait for it, and a client that this very thread stops.
#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <thread>

#include "src/videosubscriber/imageprocessing/dx9imageprocessingmanager.h"
#include "src/videosubscriber/videosubscriber.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/wait.h"
#include "tests/src/videosubscriber/fixture.h"

namespace ovra5 {
namespace {

using namespace std::chrono_literals;
using test::waitFor;

class UserInterface {
 public:
  /// Runs the function on the interface's thread and waits for its end.
  void invoke(const std::function<void()>& function) {
    std::unique_lock lock(mutex_);
    bool isDone = false;
    tasks_.push_back([&] {
      function();
      const std::lock_guard lock(mutex_);
      isDone = true;
      changed_.notify_all();
    });
    changed_.notify_all();
    changed_.wait(lock, [&] { return isDone; });
  }
  template <class Condition>
  bool runUntil(Condition condition, std::chrono::milliseconds limit = 10s) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
      if (std::chrono::steady_clock::now() > end) return false;
      std::unique_lock lock(mutex_);
      changed_.wait_for(lock, 1ms, [&] { return !tasks_.empty(); });
      if (tasks_.empty()) continue;
      const auto task = std::move(tasks_.front());
      tasks_.pop_front();
      lock.unlock();
      task();
    }
    return true;
  }
  std::size_t waiting() {
    const std::lock_guard lock(mutex_);
    return tasks_.size();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> tasks_;
};

class Stopping : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(images->start());
    ASSERT_TRUE(subscriber->start(adapter, images));
    subscriber->setMaxRemoteCameraViewCount(9);
    subscriber->onJoinedConference(requests, {});
    subscriber->setLayoutArea({0, 0, 1600, 900});
  }
  void enter(const std::string& key) {
    adapter->join(key);
    keys.push_back(key);
    adapter->setDynamicParticipants(keys);
    adapter->addRemoteCamera(key);
  }
  void sendPictures() {
    for (const std::string& key : keys) adapter->send("RemoteCamera " + key, picture);
  }
  /// As the client does it.
  std::chrono::steady_clock::duration stop() {
    const auto begin = std::chrono::steady_clock::now();
    subscriber->unsubscribe();
    for (const std::string& key : keys) adapter->endFrames("RemoteCamera " + key);
    subscriber->stop();
    images->stop();
    return std::chrono::steady_clock::now() - begin;
  }

  boost::shared_ptr<test::FakeAdapter> adapter = boost::make_shared<test::FakeAdapter>();
  boost::shared_ptr<test::imageProcessing::Dx9ImageProcessingManager> images =
      boost::make_shared<test::imageProcessing::Dx9ImageProcessingManager>();
  boost::shared_ptr<test::RecordedRequests> requests = boost::make_shared<test::RecordedRequests>();
  boost::shared_ptr<VideoSubscriber> subscriber = boost::make_shared<VideoSubscriber>();
  std::vector<std::string> keys;
  const test::Picture picture{test::Picture::Format::I420, 32, 18};
  std::atomic<int> calls{0};
};

TEST_F(Stopping, EndsThoughEveryHandlerWaitsForTheThreadThatStops) {
  UserInterface ui;
  std::vector<boost::shared_ptr<IVideoRenderer>> renderers;
  const auto show = [&](auto&&...) {
    ++calls;
    ui.invoke([] {});
  };
  subscriber->connectRendererAddedSignal([&](const boost::shared_ptr<IVideoRenderer>& renderer) {
    ++calls;
    ui.invoke([&] { renderers.push_back(renderer); });
    renderer->connectRectSignal(show);
    renderer->connectRawFrameSignal(show);
    renderer->connectDisplayNameSignal(show);
    renderer->connectDisposeSignal(show);
  });
  for (const char* key : {"a", "b", "c", "d"}) enter(key);
  std::atomic<bool> isOver{false};
  std::thread camera([&] {
    while (!isOver) {
      sendPictures();
      std::this_thread::sleep_for(1ms);
    }
  });
  EXPECT_TRUE(ui.runUntil([&] { return renderers.size() == 4; }));
  // A picture and a state change wait for this thread, which stops the subscriber instead of handling them.
  subscriber->setLayoutArea({0, 0, 800, 450});
  EXPECT_TRUE(waitFor([&] { return ui.waiting() >= 2; }));
  EXPECT_LT(stop(), 10s);  // two for the subscriber, two for the image processing, the rest for a busy machine

  const int before = calls;
  ui.runUntil([] { return false; }, 200ms);
  EXPECT_EQ(calls, before);
  isOver = true;
  camera.join();
  EXPECT_EQ(calls, before);
  for (const auto& each : renderers) each->setRendered(false);
  EXPECT_EQ(calls, before);
}

TEST_F(Stopping, TellsOfTheEndOfEveryViewFirst) {
  std::atomic<int> ended{0};
  std::vector<boost::shared_ptr<IVideoRenderer>> renderers;
  subscriber->connectRendererAddedSignal([&](const boost::shared_ptr<IVideoRenderer>& renderer) {
    renderer->connectDisposeSignal([&] { ++ended; });
    renderers.push_back(renderer);
    ++calls;
  });
  for (const char* key : {"a", "b", "c", "d"}) enter(key);
  EXPECT_TRUE(waitFor([&] {
    sendPictures();
    return calls == 4;
  }));
  stop();
  EXPECT_EQ(ended, 4);
  for (const auto& each : renderers) EXPECT_TRUE(each->isDisposed());
}

TEST_F(Stopping, MayBeAskedForByAHandler) {
  const test::LogCapture log;
  std::atomic<bool> hasStopped{false};
  subscriber->connectRendererAddedSignal([&](const boost::shared_ptr<IVideoRenderer>&) {
    if (hasStopped) ADD_FAILURE() << "called after the stop";
    subscriber->unsubscribe();
    subscriber->stop();
    hasStopped = true;
  });
  for (const char* key : {"a", "b"}) enter(key);
  EXPECT_TRUE(waitFor([&] {
    sendPictures();
    return hasStopped.load();
  }));
  EXPECT_FALSE(log.contains("still holds up"));  // it hasn't waited for itself
  EXPECT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  images->stop();
}

}  // namespace
}  // namespace ovra5
