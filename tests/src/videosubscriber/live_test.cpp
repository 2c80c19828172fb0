// The subscriber behind the real adapter and the real image processing, each on its own threads. People act faster than
// anybody can follow; once they pause, the application must hold the right views, and pictures must arrive in each.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "src/videosubscriber/imageprocessing/dx9imageprocessingmanager.h"
#include "src/videosubscriber/videosubscriber.h"
#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

using Text = std::string;
using Renderer = boost::shared_ptr<IVideoRenderer>;

const Text kSelf = "myself-1";  // as the simulation calls it

/// The application: keeps every renderer until its dispose signal. Callable from any thread.
class Screen : public std::enable_shared_from_this<Screen> {
 public:
  void add(const Renderer& renderer) {
    {
      const std::lock_guard lock(mutex_);
      tiles_[renderer.get()] = {renderer};
    }
    const auto self = shared_from_this();
    renderer->connectRawFrameSignal([self, key = renderer.get()](const VideoRawFrame_tag&) {
      const std::lock_guard lock(self->mutex_);
      if (const auto tile = self->tiles_.find(key); tile != self->tiles_.end()) tile->second.hasPicture = true;
    });
    renderer->connectDisposeSignal([self, key = renderer.get()] {
      const std::lock_guard lock(self->mutex_);
      self->tiles_.erase(key);
    });
  }
  void forgetPictures() {
    const std::lock_guard lock(mutex_);
    for (auto& [key, tile] : tiles_) tile.hasPicture = false;
  }
  /// "ada" for a camera and "ada shares" for a share, with " is blank" behind it until its next picture.
  std::multiset<Text> tiles() const {
    const std::lock_guard lock(mutex_);
    std::multiset<Text> names;
    for (const auto& [key, tile] : tiles_) names.insert(nameOf(tile.renderer) + (tile.hasPicture ? "" : " is blank"));
    return names;
  }
  Renderer find(const Text& name) const {
    const std::lock_guard lock(mutex_);
    for (const auto& [key, tile] : tiles_) {
      if (nameOf(tile.renderer) == name) return tile.renderer;
    }
    return nullptr;
  }

 private:
  struct Tile {
    Renderer renderer;
    bool hasPicture = false;
  };
  static Text nameOf(const Renderer& renderer) {
    const Participant participant(renderer->getParticipantFullId(), "", "");
    return participant.key + (renderer->isContent() ? " shares" : "");
  }

  mutable std::mutex mutex_;
  std::map<const IVideoRenderer*, Tile> tiles_;
};

class LiveMeeting : public AdapterTest {
 protected:
  static constexpr std::uint32_t kPeople = 5, kRounds = 10, kEventsPerRound = 25;

  void SetUp() override {
    subscriber->connectRendererAddedSignal([screen = screen](const Renderer& renderer) { screen->add(renderer); });
    ASSERT_TRUE(images->start());
    ASSERT_TRUE(subscriber->start(adapter, images));
    noteConnection();
    adapter->rxLocalParticipantJoined().subscribe(lifetime,
                                                  [this](const auto& self) { events.note("self " + self->key); });
    ASSERT_TRUE(startWithDevices());
    ASSERT_TRUE(joinMeeting());
    subscriber->setLayoutArea({0, 0, 320, 180});
    subscriber->setSharingViewSize(160, 90, 0, 0);
    subscriber->changeMaxRemoteCameraViewInputFrameResolution(64, 36);
    subscriber->setMaxRemoteCameraViewCount(kPeople);
    ASSERT_TRUE(events.gets("self " + kSelf));
    KtParticipantInfo_tag self;
    self.participantId = self.displayName = kSelf.c_str();
    KtJoinedConferenceInfo_tag info;
    info.selfParticipant = &self;
    subscriber->onJoinedConference(nullptr, info);
  }
  void TearDown() override {
    subscriber->unsubscribe();
    subscriber->stop();
    images->stop();
    lifetime.unsubscribe();
    adapter->stop();
    subscriber.reset();
    screen.reset();
  }

  void doSomething() {
    const Text key = "p" + std::to_string(random() % kPeople);
    if (std::find(order.begin(), order.end(), key) == order.end()) return enter(key);
    switch (random() % 7) {
      case 0:
        return exit(key);
      case 1:
        return setCamera(key, !cameras.contains(key));
      case 2:
        return setShare(key, std::find(shares.begin(), shares.end(), key) == shares.end());
      case 3:
        std::shuffle(order.begin(), order.end(), random);
        return conference.setDynamicParticipants(order);
      case 4:
        subscriber->setMaxRemoteCameraViewCount(random() % kPeople);
        return;
      case 5:
        if (const Renderer renderer = screen->find(key)) renderer->postRequest(true);
        return;
      default:
        subscriber->setOccupant(screen->find(random() % 2 ? key : key + " shares"));
    }
  }
  void enter(const Text& key) {
    conference.join(key, key);
    order.push_back(key);
    conference.setDynamicParticipants(order);
    setCamera(key, true);
  }
  void exit(const Text& key) {
    conference.leave(key);
    cameras.erase(key);
    std::erase(shares, key);
    std::erase(order, key);
    conference.setDynamicParticipants(order);
  }
  void setCamera(const Text& key, bool isOn) {
    conference.setCamera(key, isOn);
    cameras.erase(key);
    if (isOn) cameras.insert(key);
  }
  void setShare(const Text& key, bool isOn) {
    conference.setShare(key, isOn);
    std::erase(shares, key);
    if (isOn) shares.push_back(key);
  }

  boost::shared_ptr<videoSubscriber::imageProcessing::Dx9ImageProcessingManager> images =
      boost::make_shared<videoSubscriber::imageProcessing::Dx9ImageProcessingManager>();
  boost::shared_ptr<VideoSubscriber> subscriber = boost::make_shared<VideoSubscriber>();
  std::shared_ptr<Screen> screen = std::make_shared<Screen>();

  const std::uint32_t seed = GTEST_FLAG_GET(random_seed);  // the same story each time, but for --gtest_random_seed
  std::mt19937 random{seed};
  std::vector<Text> order, shares;  // the newest share last
  std::set<Text> cameras;
};

TEST_F(LiveMeeting, CatchesUpWithEverybody) {
  for (std::uint32_t round = 0; round < kRounds; ++round) {
    for (std::uint32_t i = 0; i < kEventsPerRound; ++i) {
      doSomething();
      if (random() % 3 == 0) std::this_thread::sleep_for(std::chrono::microseconds(random() % 5000));
    }
    subscriber->setOccupant(nullptr);
    subscriber->setMaxRemoteCameraViewCount(kPeople);

    std::multiset<Text> expected(cameras.begin(), cameras.end());
    if (!shares.empty()) expected.insert(shares.back() + " shares");
    screen->forgetPictures();
    ASSERT_TRUE(test::waitFor([&] { return screen->tiles() == expected; }, std::chrono::seconds(30)))
        << "round " << round << " of seed " << seed << ": " << testing::PrintToString(screen->tiles()) << " instead of "
        << testing::PrintToString(expected);
  }

  subscriber->onLeftConference();
  EXPECT_TRUE(test::waitFor([&] { return screen->tiles().empty(); }));
}

TEST_F(LiveMeeting, TheSelfViewComesBackHoweverSoonItIsWantedAgain) {
  const Text listen = "VirezIzidiziraRegisterLocalCameraFrameListener";
  const Text unlisten = "VirezIzidiziraUnregisterLocalCameraFrameListener";
  const auto offAndOn = [&] {
    subscriber->disableLocalCameraRendering();
    subscriber->enableLocalCameraRendering();
  };
  const struct {
    const char* what;
    std::function<void()> happen;
  } cases[] = {
      {"at first", [&] { subscriber->enableLocalCameraRendering(); }},
      {"rendering off and on", offAndOn},
      {"covered and uncovered",
       [&] {
         subscriber->setOccupant(screen->find("ada"));
         subscriber->setOccupant(nullptr);
       }},
      {"camera unplugged and plugged in",
       [&] {
         conference.unplug(Kind::Camera, "camera-1");
         conference.plugIn(Kind::Camera, "camera-1", "Camera");
       }},
      {"camera unselected and selected",
       [&] {
         adapter->unselectLocalCamera();
         adapter->selectLocalCamera("camera-1");
       }},
      {"on again while the stack is still ending the listener",
       [&] {
         conference.hold(unlisten);
         subscriber->disableLocalCameraRendering();
         EXPECT_TRUE(waitForHold(unlisten));
         subscriber->enableLocalCameraRendering();
         conference.release(unlisten);
       }},
  };
  enter("ada");
  for (const auto& c : cases) {
    for (int round = 0; round < 3; ++round) {
      c.happen();
      for (int picture = 0; picture < 2; ++picture) {  // the first may be the last of a view that is ending
        ASSERT_TRUE(settle());
        screen->forgetPictures();
        ASSERT_TRUE(test::waitFor([&] {
          return screen->tiles() == std::multiset<Text>{"ada", kSelf};
        })) << c.what
            << ": " << testing::PrintToString(screen->tiles());
      }
    }
  }

  const int before = conference.count(listen);
  conference.refuse(listen, 1000);
  offAndOn();
  ASSERT_TRUE(waitForCall(listen, before + 1));
  ASSERT_TRUE(settle());
  EXPECT_LT(conference.count(listen), before + 10) << "a stack that keeps refusing isn't asked for ever";
}

}  // namespace
}  // namespace ovra5::core::conference
