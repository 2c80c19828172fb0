// An hour of a busy meeting: forty people, and an application that never leaves its window alone. After every step the
// application must hold exactly the views that the rules give, each in its place.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "tests/src/videosubscriber/fixture.h"

namespace ovra5 {
namespace {

using test::Meeting;
using Text = std::string;
using Policy = boost::shared_ptr<videoLayout::LayoutPolicy>;

class BusyMeeting : public testing::Test, protected Meeting {
 public:
  static constexpr int kPeople = 40, kSteps = 1800;

  std::size_t any(std::size_t count) { return random() % count; }
  template <class Container>
  auto anyOf(const Container& container) {
    return *std::next(container.begin(), std::ptrdiff_t(any(container.size())));
  }
  bool isIn(const Text& key) const { return std::find(order.begin(), order.end(), key) != order.end(); }
  bool hasCamera(const Text& key) const { return live.contains("RemoteCamera " + key); }

  // ---- what people do

  void comeOrGo() {
    const Text key = "p" + std::to_string(any(kPeople));
    if (!isIn(key)) {
      enter(key, any(5) != 0);
      return;
    }
    if (order.size() < 25 && any(3) != 0) return speak(key);
    std::erase(shares, key);
    exit(key);
  }
  void talk() {
    if (!order.empty()) speak(anyOf(order));
  }
  void shareOrStop() {
    if (order.empty()) return;
    const Text key = anyOf(order);
    const bool wasSharing = std::erase(shares, key) > 0;
    if (wasSharing) unshare(key);
    if (isOccupied(" shares")) settle();
    updateOccupant();
    if (!wasSharing || any(3) == 0) {  // some begin anew at once
      shares.insert(shares.begin(), key);
      share(key);
    }
    if (isOccupied(" shares")) settle();
  }

  // ---- what the application does

  void resize() {
    area = {0, 0, 200.0 + double(any(2000)), 200.0 + double(any(1200))};
    subscriber->setLayoutArea(area);
  }
  void changePolicy() {
    policy = anyOf(std::array{IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY, IVideoSubscriber::FLAT_LAYOUT_POLICY,
                              IVideoSubscriber::FULL_FLAT_LAYOUT_POLICY, IVideoSubscriber::Mobile_FLAT_LAYOUT_POLICY,
                              IVideoSubscriber::Mobile_FULL_FLAT_LAYOUT_POLICY});
    subscriber->setLayoutPolicy(policy);
  }
  void changeLimit() {
    limit = std::uint32_t(any(20));
    subscriber->setMaxRemoteCameraViewCount(limit);
  }
  void pickOccupant() {
    settle();  // a user picks what is there
    const Renderer renderer = renderers.empty() || any(2) ? nullptr : anyOf(renderers);
    occupant = renderer ? nameOf(renderer) : "";
    subscriber->setOccupant(renderer);
  }
  void select() {
    settle();
    for (const Renderer& each : renderers) {
      if (each->isMarked() && any(2)) {
        each->postRequest(false);
        selected.clear();
        return;
      }
    }
    const Renderer renderer = renderers.empty() ? nullptr : anyOf(renderers);
    if (renderer && renderer->postRequest(true)) selected = nameOf(renderer);
  }
  void switchSelfView() {
    isSelfViewWanted = !isSelfViewWanted;
    isSelfViewWanted ? subscriber->enableLocalCameraRendering() : subscriber->disableLocalCameraRendering();
    settle();  // off and on again at once would leave it off until something else happens
  }
  void plugCamera() {
    isCameraThere = !isCameraThere;
    selectCamera(isCameraThere);
    settle();
  }
  bool hasSelfView() const { return isSelfViewWanted && isCameraThere; }

  // ---- what must come of it

  bool isOccupied(const Text& by) const { return occupant.ends_with(by); }
  /// The main area is free again when what filled it has ended.
  void updateOccupant() {
    if (occupant.empty()) return;
    const bool isThere = occupant == "me"        ? hasSelfView()
                         : isOccupied(" shares") ? !shares.empty() && occupant == shares.front() + " shares"
                                                 : hasCamera(occupant) && std::min(limit, room(false, false)) > 0;
    if (!isThere) occupant.clear();
  }

  void check() {
    const std::set<Text> held = [&] {
      const auto names = tiles();
      return std::set<Text>(names.begin(), names.end());
    }();
    ASSERT_EQ(held.size(), renderers.size()) << "two views of the same thing";

    const Text shown = shares.empty() ? "" : shares.front() + " shares";
    std::set<Text> expected;
    if (!occupant.empty()) {
      ASSERT_EQ(held, std::set<Text>{occupant});
    } else {
      if (!shown.empty()) expected.insert(shown);
      if (hasSelfView()) expected.insert("me");
      const std::size_t most = std::min(limit, room(hasSelfView(), !shown.empty()));
      const bool isSelectedThere = most > 0 && isIn(selected);
      std::size_t others = 0;
      for (const Text& key : order) others += hasCamera(key) && key != selected;
      const std::size_t count = std::min(most - isSelectedThere, others) + (isSelectedThere && hasCamera(selected));

      std::size_t cameras = 0;
      for (const Text& name : held) {
        if (expected.contains(name)) continue;
        ASSERT_TRUE(hasCamera(name)) << "a dead view of " << name;
        ++cameras;
      }
      ASSERT_EQ(cameras, count);
      for (const Text& name : expected) ASSERT_TRUE(held.contains(name)) << "no " << name;
      if (isSelectedThere && hasCamera(selected)) {
        ASSERT_TRUE(held.contains(selected)) << "selected";
      }
      if (most > 0 && selected.empty() && !order.empty() && hasCamera(order[0])) {
        ASSERT_TRUE(held.contains(order[0])) << "speaks";
      }
    }
    for (const Text& source : watched) {
      const bool isHeld = source == "LocalCamera" ? isSelfViewWanted && (occupant.empty() || occupant == "me")
                          : source.starts_with("RemoteCamera ")
                              ? held.contains(source.substr(13)) || source.substr(13) == selected
                              : held.contains(source.substr(18) + " shares");
      ASSERT_TRUE(isHeld) << source << " is watched for nobody";
    }
    checkPlaces();
  }
  std::uint32_t room(bool withSelf, bool withShare) const {
    return policy->maxRemoteCameraViewCount(withSelf, withShare);
  }

  void checkPlaces() {
    const double slack = 1;  // some policies round to whole units
    const bool showsShares = policy != IVideoSubscriber::Mobile_FULL_FLAT_LAYOUT_POLICY;
    for (const Renderer& each : renderers) {
      const KtLayoutRect_tag r = each->getRect();
      const Text name = nameOf(each);
      ASSERT_TRUE(r.x >= -slack && r.y >= -slack && r.x + r.width <= area.width + slack &&
                  r.y + r.height <= area.height + slack)
          << name << " is outside";
      if (showsShares || !each->isContent()) {
        ASSERT_GT(r.width * r.height, 0) << name << " has no place";
      }
      for (const Renderer& other : renderers) {
        if (other == each || (renderers.size() == 2 && (each->isSelf() || other->isSelf()))) continue;
        const KtLayoutRect_tag o = other->getRect();
        const double width = std::min(r.x + r.width, o.x + o.width) - std::max(r.x, o.x);
        const double height = std::min(r.y + r.height, o.y + o.height) - std::max(r.y, o.y);
        ASSERT_FALSE(width > slack && height > slack) << name << " covers " << nameOf(other);
      }
    }
  }

  std::mt19937 random{2024};
  KtLayoutRect_tag area{0, 0, 1600, 900};
  Policy policy = IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY;
  std::uint32_t limit = 9;
  std::vector<Text> shares;  // the newest first
  Text occupant, selected;
  bool isSelfViewWanted = false, isCameraThere = true;
};

TEST_F(BusyMeeting, ShowsWhatTheRulesGiveAtEveryStep) {
  ASSERT_TRUE(start());
  subscriber->setLayoutArea(area);
  subscriber->setMaxRemoteCameraViewCount(limit);
  join();
  selectCamera(true);

  const struct {
    const char* name;
    void (BusyMeeting::*run)();
    int weight;
  } events[] = {
      {"come or go", &BusyMeeting::comeOrGo, 30},
      {"talk", &BusyMeeting::talk, 30},
      {"share or stop", &BusyMeeting::shareOrStop, 10},
      {"resize", &BusyMeeting::resize, 6},
      {"change policy", &BusyMeeting::changePolicy, 4},
      {"change limit", &BusyMeeting::changeLimit, 4},
      {"pick occupant", &BusyMeeting::pickOccupant, 6},
      {"select", &BusyMeeting::select, 6},
      {"switch self view", &BusyMeeting::switchSelfView, 4},
      {"plug camera", &BusyMeeting::plugCamera, 2},
  };
  std::vector<int> weights;
  for (const auto& each : events) weights.push_back(each.weight);
  std::discrete_distribution<std::size_t> anyEvent(weights.begin(), weights.end());

  for (int step = 0; step < kSteps; ++step) {
    Text what;
    for (std::size_t i = any(3) + 1; i > 0; --i) {
      const auto& event = events[anyEvent(random)];
      what += Text(" ") + event.name + ";";
      (this->*event.run)();
      updateOccupant();
      if (any(4) != 0) settle();  // else the next one comes before anybody has noticed
    }
    settle();
    clock->advance(std::chrono::seconds(2));
    settle();
    SCOPED_TRACE("step " + std::to_string(step) + ":" + what);
    ASSERT_NO_FATAL_FAILURE(check());
  }

  leave();
  EXPECT_THAT(tiles(), testing::IsEmpty());
  EXPECT_THAT(watched, testing::IsEmpty());
  stop();
  EXPECT_THAT(watched, testing::IsEmpty());
}

}  // namespace
}  // namespace ovra5
