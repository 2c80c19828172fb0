// An hour of a busy meeting: forty people, and an application that never leaves its window alone. After every step the
// application must hold exactly the views that the rules give, each in its place.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "src/videosubscriber/layout/layout.h"
#include "src/videosubscriber/watching/participantorder.h"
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
    if (isSelfViewWanted) {
      subscriber->enableLocalCameraRendering();
    } else {
      subscriber->disableLocalCameraRendering();
    }
    settle();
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

  void begin() {
    ASSERT_TRUE(start());
    subscriber->setLayoutArea(area);
    subscriber->setMaxRemoteCameraViewCount(limit);
    join();
    selectCamera(true);
  }

  struct Event {
    const char* name;
    void (BusyMeeting::*run)();
    int weight;
  };
  /// Lets one of the events happen and gives its name.
  Text runAnyOf(const std::vector<Event>& events) {
    std::vector<int> weights;
    for (const Event& each : events) weights.push_back(each.weight);
    const Event& event = events[std::discrete_distribution<std::size_t>(weights.begin(), weights.end())(random)];
    (this->*event.run)();
    return event.name;
  }
  /// Without the events after which the cameras' order depends on which watcher runs first.
  const std::vector<Event> orderlyEvents = {
      {"come or go", &BusyMeeting::comeOrGo, 30},
      {"talk", &BusyMeeting::talk, 30},
      {"share or stop", &BusyMeeting::shareOrStop, 10},
      {"resize", &BusyMeeting::resize, 6},
      {"change policy", &BusyMeeting::changePolicy, 4},
      {"change limit", &BusyMeeting::changeLimit, 4},
      {"select", &BusyMeeting::select, 6},
      {"switch self view", &BusyMeeting::switchSelfView, 4},
      {"plug camera", &BusyMeeting::plugCamera, 2},
  };

  std::mt19937 random{2024};
  KtLayoutRect_tag area{0, 0, 1600, 900};
  Policy policy = IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY;
  std::uint32_t limit = 9;
  std::vector<Text> shares;  // the newest first
  Text occupant, selected;
  bool isSelfViewWanted = false, isCameraThere = true;
};

TEST_F(BusyMeeting, ShowsWhatTheRulesGiveAtEveryStep) {
  ASSERT_NO_FATAL_FAILURE(begin());
  std::vector<Event> events = orderlyEvents;
  events.push_back({"pick occupant", &BusyMeeting::pickOccupant, 6});

  for (int step = 0; step < kSteps; ++step) {
    Text what;
    for (std::size_t i = any(3) + 1; i > 0; --i) {
      what += " " + runAnyOf(events) + ";";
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

// One event at a time, so that it is certain who is shown, and where.
TEST_F(BusyMeeting, KeepsEverybodyInPlace) {
  ASSERT_NO_FATAL_FAILURE(begin());
  core::conference::ParticipantOrder arranged;
  std::uint32_t most = limit;
  bool isActiveSpeakerMode = true;
  const auto arrange = [&] {
    core::conference::ParticipantOrder ranked;
    for (const Text& key : order) ranked.push_back(adapter->getRemoteParticipant(key));
    if (most > 1 && !order.empty() && !hasCamera(order[0])) ranked = withFormerLeader(arranged, ranked);
    arranged = core::conference::arrangeParticipants(arranged, ranked, isActiveSpeakerMode, most);
  };

  std::map<Text, Renderer> before;
  for (int step = 0; step < kSteps; ++step) {
    SCOPED_TRACE("step " + std::to_string(step) + ": " + runAnyOf(orderlyEvents));
    settle();
    // The ranking counts first, then the room, then the mode.
    arrange();
    most = std::min(limit, room(hasSelfView(), !shares.empty()));
    arrange();
    isActiveSpeakerMode = shares.empty() && policy->isActiveSpeakerMode();
    arrange();

    std::vector<Text> shown;
    if (most > 0 && isIn(selected)) shown.push_back(selected);
    for (const auto& each : arranged) {
      if (shown.size() < most && each->key != selected && hasCamera(each->key)) shown.push_back(each->key);
    }
    std::erase_if(shown, [&](const Text& key) { return !hasCamera(key); });  // only the selected one may have none
    ASSERT_EQ(renderers.size(), shown.size() + hasSelfView() + !shares.empty());

    videoLayout::Layout layout(policy);
    layout.setSelfAspectRatio({1777, 1000});
    layout.remake(std::uint32_t(shown.size()), most + hasSelfView(), area, !shares.empty(), hasSelfView());
    std::map<Text, Renderer> now;
    for (std::size_t place = 0; place < shown.size(); ++place) {
      const Text& key = shown[place];
      const Renderer renderer = now[key] = tile(key);
      ASSERT_TRUE(renderer) << "no " << key;
      ASSERT_EQ(renderer->getRect(), layout.rects.at(place)) << key << " isn't in place " << place;
      ASSERT_TRUE(!before.contains(key) || before[key] == renderer) << key << " has a new view for nothing";
    }
    before = std::move(now);
  }
}

}  // namespace
}  // namespace ovra5
