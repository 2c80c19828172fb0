#include "src/videosubscriber/videosubscriber.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/logcapture.h"
#include "tests/src/videosubscriber/fixture.h"

namespace ovra5 {
namespace {

using test::Meeting;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Text = std::string;

const KtLayoutRect_tag kArea{0, 0, 1600, 900};

/// A meeting just joined, with room for four other cameras.
class VideoSubscriberTest : public testing::Test, protected Meeting {
 protected:
  void SetUp() override {
    ASSERT_TRUE(start());
    begin();
  }
  void begin() {
    subscriber->setLayoutArea(kArea);
    subscriber->setMaxRemoteCameraViewCount(4);
    join();
  }
  void enterAll(const std::vector<Text>& keys) {
    for (const Text& key : keys) enter(key);
    settle();
  }
  KtLayoutRect_tag rectOf(const Text& name) const { return tile(name)->getRect(); }
};

TEST_F(VideoSubscriberTest, ShowsWhoIsThere) {
  enterAll({"alice", "bob"});
  EXPECT_THAT(tiles(), ElementsAre("alice", "bob"));
  subscriber->enableLocalCameraRendering();
  selectCamera(true);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "bob", "me"));
  EXPECT_TRUE(tile("me")->isSelf());

  exit("bob");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "me"));
  EXPECT_EQ(rectOf("alice"), kArea);
  EXPECT_NEAR(rectOf("me").width, 400, 1);  // a quarter of the area, over the only other view
  selectCamera(false);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice"));
  selectCamera(true);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "me"));
  selectCamera(false);
  subscriber->disableLocalCameraRendering();
  settle();
  EXPECT_THAT(watched, ElementsAre("RemoteCamera alice"));
}

TEST_F(VideoSubscriberTest, GoesOnAfterAHandlerThatFails) {
  const test::LogCapture log;
  auto connection = subscriber->connectRendererAddedSignal([](const auto&) { throw std::runtime_error("no window"); });
  enterAll({"alice", "bob"});
  EXPECT_TRUE(log.contains("no window"));
  connection.disconnect();
  for (const auto& each : renderers) EXPECT_TRUE(each->isActive());
  exit("bob");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice"));
}

TEST_F(VideoSubscriberTest, TellsEveryRendererOfTheStopThoughHandlersFail) {
  enterAll({"alice", "bob"});
  for (const auto& each : renderers) each->connectDisposeSignal([] { throw std::runtime_error("no window"); });
  live.clear();  // the stack takes its time to end the pictures
  stop();
  EXPECT_THAT(tiles(), IsEmpty());
}

TEST_F(VideoSubscriberTest, DoesNotReplaceBlankSelfViewsForEver) {
  subscriber->enableLocalCameraRendering();
  adapter->selectCamera("camera");
  for (int i = 0; i < 50; ++i) {
    settle();
    adapter->endFrames("LocalCamera");
  }
  EXPECT_THAT(calls, Contains("watchLocalCamera").Times(testing::AllOf(testing::Gt(1), testing::Lt(10))));

  selectCamera(false);
  selectCamera(true);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("me")) << "a change is worth another try";
}

TEST_F(VideoSubscriberTest, GivesTheSelfViewTheShapeOfItsPictures) {
  using test::Picture;
  subscriber->enableLocalCameraRendering();
  selectCamera(true);
  enterAll({"alice"});
  const auto show = [&](const Picture& picture) {
    adapter->send("LocalCamera", picture);
    settle();
    return rectOf("me");
  };

  const KtLayoutRect_tag narrow = show({Picture::Format::I420, 64, 48});
  EXPECT_NEAR(narrow.width / narrow.height, 4.0 / 3, 0.01);
  EXPECT_EQ(show({Picture::Format::I420, 64, 0}), narrow);

  // Pictures are shrunk to the rectangle and rounded, which must not move the rectangle again.
  const Picture wide(Picture::Format::I420, 1280, 720);
  for (double width = 590; width < 620; ++width) {
    subscriber->setLayoutArea({0, 0, width, 900});
    settle();
    const KtLayoutRect_tag first = show(wide);
    EXPECT_NEAR(first.width / first.height, 16.0 / 9, 0.03);
    for (int frame = 0; frame < 3; ++frame) ASSERT_EQ(show(wide), first) << "in an area of width " << width;
  }
}

TEST_F(VideoSubscriberTest, ShowsNoMoreThanThereIsRoomFor) {
  enterAll({"a", "b", "c", "d", "e"});
  EXPECT_THAT(tiles(), ElementsAre("a", "b", "c", "d"));
  EXPECT_EQ(subscriber->getMaxRemoteCameraViewCount(), 4u);
  speak("e");
  settle();
  EXPECT_THAT(tiles(), SizeIs(4));
  EXPECT_THAT(tiles(), Contains("e"));
  subscriber->setMaxRemoteCameraViewCount(99);
  settle();
  EXPECT_EQ(subscriber->getMaxRemoteCameraViewCount(), 16u);
  EXPECT_THAT(tiles(), SizeIs(5));
  subscriber->setLayoutPolicy(IVideoSubscriber::Mobile_FLAT_LAYOUT_POLICY);
  settle();
  EXPECT_EQ(subscriber->getMaxRemoteCameraViewCount(), 7u);
  subscriber->setLayoutPolicy(nullptr);
  settle();
  EXPECT_EQ(subscriber->getMaxRemoteCameraViewCount(), 7u);
}

TEST_F(VideoSubscriberTest, GivesTheLargestPlaceToTheLatestSpeakerWhoIsSeen) {
  enterAll({"a", "b", "c"});
  enter("d", false);
  speak("c");
  settle();
  EXPECT_GT(rectOf("c").width, rectOf("a").width);
  speak("d");
  settle();
  EXPECT_GT(rectOf("c").width, rectOf("a").width);
  setLive("RemoteCamera d", true);
  adapter->addRemoteCamera("d");
  settle();
  EXPECT_GT(rectOf("d").width, rectOf("c").width);

  const auto isLarge = [&](const Text& name) { return rectOf(name).width > kArea.width / 2; };
  speak("b");
  enter("e", false);
  adapter->addRemoteCamera("e");
  speak("e");
  settle();
  EXPECT_TRUE(isLarge("b")) << "until a picture of the speaker comes";
  setLive("RemoteCamera e", true);
  speak("e");
  settle();
  EXPECT_TRUE(isLarge("e"));
  tile("c")->setRendered(false);
  speak("c");
  settle();
  EXPECT_TRUE(isLarge("e")) << "the speaker isn't drawn";
  tile("e")->postRequest(true);
  settle();
  adapter->removeRemoteCamera("e");
  setLive("RemoteCamera e", false);
  for (const char* name : {"b", "d"}) {
    speak(name);
    settle();
    EXPECT_TRUE(isLarge(name)) << "whom the application has selected has no camera";
  }
}

TEST_F(VideoSubscriberTest, KeepsTheOrderOfAGalleryWhileItsFirstPictureIsMissing) {
  subscriber->setLayoutPolicy(IVideoSubscriber::FLAT_LAYOUT_POLICY);
  enter("a", false);
  adapter->addRemoteCamera("a");
  enterAll({"b", "c"});
  for (const bool isRendered : {false, true}) {
    tile("b")->setRendered(isRendered);
    settle();
  }
  EXPECT_LT(rectOf("b").x, rectOf("c").x);
}

TEST_F(VideoSubscriberTest, GivesTheMainAreaToTheOccupant) {
  subscriber->enableLocalCameraRendering();
  selectCamera(true);
  enterAll({"alice", "bob"});
  subscriber->setOccupant(tile("alice"));
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice"));
  EXPECT_TRUE(tile("alice")->isOccupant());
  EXPECT_EQ(rectOf("alice"), kArea);

  // Also when others talk and the area changes.
  subscriber->setMaxRemoteCameraViewCount(1);
  speak("bob");
  subscriber->setLayoutArea({0, 0, 800, 450});
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice"));
  EXPECT_EQ(rectOf("alice").width, 800);
  subscriber->setMaxRemoteCameraViewCount(4);

  exit("alice");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("bob", "me"));

  share("bob");
  settle();
  subscriber->setOccupant(tile("bob shares"));
  settle();
  EXPECT_THAT(tiles(), ElementsAre("bob shares"));
  subscriber->setOccupant(nullptr);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("bob", "bob shares", "me"));

  struct Foreign final : IVideoRenderer {
    bool isActive() const override { return true; }
    void setRendered(bool) override {}
    bool isRendered() const override { return true; }
    Text getDisplayName() const override { return {}; }
    Text getParticipantFullId() const override { return {}; }
    KtLayoutRect_tag getRect() const override { return {}; }
    bool isContent() const override { return false; }
    int getType() const override { return 0; }
    bool isSelf() const override { return false; }
    bool isSpare() const override { return false; }
    bool isOccupant() const override { return false; }
    bool postRequest(bool) override { return false; }
    bool isMarked() const override { return false; }
    bool isLocal() const override { return false; }
    bool reservedFlag() const override { return false; }
    bool isDisposed() const override { return false; }
    signals::Connection connectDisposeSignal(const std::function<void()>&) override { return {}; }
    signals::Connection connectRectSignal(const std::function<void(const KtLayoutRect_tag&)>&) override { return {}; }
    signals::Connection connectRawFrameSignal(const std::function<void(const VideoRawFrame_tag&)>&) override {
      return {};
    }
    signals::Connection connectDisplayNameSignal(const std::function<void(const Text&)>&) override { return {}; }
    signals::Connection connectSpareSignal(const std::function<void(bool)>&) override { return {}; }
    signals::Connection connectOccupantSignal(const std::function<void(bool)>&) override { return {}; }
    signals::Connection connectMarkedSignal(const std::function<void(bool)>&) override { return {}; }
  };
  subscriber->setOccupant(tile("bob"));
  subscriber->setOccupant(boost::make_shared<Foreign>());
  settle();
  EXPECT_THAT(tiles(), ElementsAre("bob"));
}

TEST_F(VideoSubscriberTest, SelectsParticipantsAgainAndAgain) {
  subscriber->setMaxRemoteCameraViewCount(3);
  enterAll({"a", "b", "c", "d"});
  for (const char* name : {"b", "c", "b", "c"}) {
    EXPECT_TRUE(tile(name)->postRequest(true));
    settle();
    EXPECT_THAT(tiles(), ElementsAre("a", "b", "c"));
    for (const auto& each : renderers) EXPECT_EQ(each->isMarked(), nameOf(each) == name);
    EXPECT_GT(rectOf(name).width, rectOf("a").width);  // has the speaker's place
  }
  // A selection that is taken back before the view has been marked.
  tile("a")->postRequest(true);
  tile("a")->postRequest(false);
  settle();
  for (const auto& each : renderers) EXPECT_FALSE(each->isMarked());

  tile("c")->postRequest(true);
  settle();
  // A selected participant stays in view, whoever speaks. One who has left takes up no view.
  speak("d");
  speak("a");
  speak("b");
  settle();
  EXPECT_THAT(tiles(), Contains("c"));
  exit("c");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("a", "b", "d"));
  for (const auto& each : renderers) EXPECT_FALSE(each->isMarked());
}

// To the stack a participant who returns is a new source, and a source that never brought a picture doesn't report its
// end.
TEST_F(VideoSubscriberTest, WatchesAnewWhoComesBackBeforeAnybodyHasNoticed) {
  enterAll({"alice"});
  tile("alice")->postRequest(true);
  settle();
  adapter->removeRemoteCamera("alice");  // her view now waits for another camera
  setLive("RemoteCamera alice", false);
  adapter->addRemoteWindowShare("alice");  // and this one for a first picture
  settle();
  calls.clear();

  adapter->removeRemoteWindowShare("alice");
  exit("alice");
  enter("alice");
  share("alice");
  settle();
  EXPECT_THAT(calls, Contains("watchRemoteCamera alice"));
  EXPECT_THAT(calls, Contains("watchRemoteWindowShare alice"));
  EXPECT_THAT(tiles(), ElementsAre("alice", "alice shares"));
}

TEST_F(VideoSubscriberTest, CountsViewsForTheQualityControl) {
  std::array<std::uint32_t, 3> counts{9, 9, 9};
  const rxcpp::composite_subscription lifetime;
  subscriber->getLocalCameraWatchObservable().subscribe(lifetime, [&](std::uint32_t count) { counts[0] = count; });
  subscriber->getRemoteCameraWatchObservable().subscribe(lifetime, [&](std::uint32_t count) { counts[1] = count; });
  subscriber->getSharingWatchObservable().subscribe(lifetime, [&](std::uint32_t count) { counts[2] = count; });
  EXPECT_THAT(counts, ElementsAre(0, 0, 0));

  subscriber->enableLocalCameraRendering();
  selectCamera(true);
  enter("without a camera", false);
  enterAll({"a", "b", "c", "d", "e"});
  share("a");
  settle();
  EXPECT_THAT(counts, ElementsAre(1, 5, 1));  // also the camera for which there is no room
  tile("me")->setRendered(false);
  tile("a shares")->setRendered(false);
  exit("e");
  settle();
  EXPECT_THAT(counts, ElementsAre(0, 4, 1));  // a share is received also while it isn't drawn
  stop();
  EXPECT_THAT(counts, ElementsAre(0, 0, 0));
  lifetime.unsubscribe();
}

TEST_F(VideoSubscriberTest, LeavesRoomForWhatIsNotDrawn) {
  enterAll({"a", "b"});
  tile("b")->setRendered(false);
  settle();
  EXPECT_EQ(rectOf("a"), kArea);
  EXPECT_EQ(rectOf("b"), KtLayoutRect_tag());
  tile("b")->setRendered(true);
  settle();
  EXPECT_GT(rectOf("b").width, 0);
  EXPECT_LT(rectOf("a").width, kArea.width);

  share("a");
  settle();
  for (const auto& each : renderers) each->setRendered(false);  // before the layout has followed the first
  settle();
  for (const auto& each : renderers) EXPECT_EQ(each->getRect(), KtLayoutRect_tag()) << each->getType();
}

TEST_F(VideoSubscriberTest, ReturnsBeforeTheOldPicturesHaveEnded) {
  subscriber->setMaxRemoteCameraViewCount(1);
  enterAll({"a", "b"});
  ASSERT_THAT(tiles(), ElementsAre("a"));
  // "a" loses its view and gets it back while the stack is still busy with the first change.
  speak("b");
  scheduler.run_until_idle();
  speak("a");
  scheduler.run_until_idle();
  settle();
  EXPECT_THAT(tiles(), ElementsAre("a"));
  EXPECT_FALSE(tile("a")->isDisposed());
  EXPECT_EQ(rectOf("a"), kArea);
}

TEST_F(VideoSubscriberTest, ShowsTheNewestShare) {
  enterAll({"alice", "bob"});
  share("alice");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "alice shares", "bob"));
  share("bob");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "bob", "bob shares"));
  // A share that is stopped and started again before it is noticed gets a new view.
  unshare("bob");
  share("bob");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "bob", "bob shares"));
  EXPECT_FALSE(tile("bob shares")->isDisposed());
  unshare("bob");
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "alice shares", "bob"));

  setLive("LocalWindowShare", true);
  const auto board = boost::make_shared<core::conference::VirtualWindowShare>("board", "board");
  adapter->virtualWindows.selected.on_next(board);
  settle();
  adapter->selectWindow("editor");
  adapter->virtualWindows.selected.on_next(nullptr);  // late
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "bob", "me shares"));
  adapter->selectWindow("");
  setLive("LocalWindowShare", false);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "alice shares", "bob"));
}

TEST_F(VideoSubscriberTest, ShowsAnOwnWindowThatWasSharedBeforeTheMeetingButNoDesktop) {
  leave();
  enter("alice");
  share("alice");
  setLive("LocalWindowShare", true);
  adapter->selectMonitor("left");
  settle();
  join();
  EXPECT_THAT(tiles(), ElementsAre("alice", "alice shares"));
  adapter->selectMonitor("");
  leave();

  adapter->selectWindow("editor");
  settle();
  adapter->selectWindow("");
  settle();
  join();
  EXPECT_THAT(tiles(), ElementsAre("alice", "alice shares")) << "the own share has ended by then";
  leave();

  adapter->selectWindow("editor");
  settle();
  join();
  EXPECT_THAT(tiles(), ElementsAre("alice", "me shares"));
}

TEST_F(VideoSubscriberTest, ShowsTheOwnMonitorOnlyWhenAskedTo) {
  setLive("LocalMonitor", true);
  adapter->selectMonitor("left");
  settle();
  EXPECT_THAT(tiles(), IsEmpty());
  subscriber->setJoinConferenceExtention(true);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("me shares"));
}

TEST_F(VideoSubscriberTest, KeepsNamesUpToDate) {
  const test::LogCapture log;
  const test::Participants named({"alice"});
  enterAll({"alice"});
  share("alice");
  subscriber->setSelfDisplayName("Me");
  subscriber->enableLocalCameraRendering();
  selectCamera(true);
  settle();
  EXPECT_EQ(tile("me")->getDisplayName(), "Me");
  KtParticipantInfo_tag renamed = named.infos[0];
  renamed.displayName = "Alice B.";
  subscriber->addParticipant(renamed);
  subscriber->setSelfDisplayName("Myself");
  subscriber->setSelfDisplayName(nullptr);
  settle();
  EXPECT_EQ(tile("alice")->getDisplayName(), "Alice B.");
  EXPECT_EQ(tile("alice shares")->getDisplayName(), "Alice B.");
  EXPECT_EQ(tile("me")->getDisplayName(), "Myself");
  EXPECT_TRUE(log.contains("rxPariticpantInfoAdded().subscribe() : Exit"));
}

TEST_F(VideoSubscriberTest, AsksForWhatTheApplicationWants) {
  std::array<VideoFrameRateSettings, 16> rates;
  for (std::uint32_t i = 0; i < rates.size(); ++i) rates[i].frameRate = 30 - i;
  subscriber->setVideoFrameRateSettings(rates);
  subscriber->setSharingViewSize(1280, 720, 5, 6);
  subscriber->changeMaxRemoteCameraViewInputFrameResolution(640, 360);
  enterAll({"a", "b"});
  share("a");
  settle();
  const auto lastRate = std::find_if(calls.rbegin(), calls.rend(), [](const Text& call) {
    return call.starts_with("changeRemoteCameraFrameRate a ");
  });
  ASSERT_NE(lastRate, calls.rend());
  EXPECT_EQ(*lastRate, "changeRemoteCameraFrameRate a 29") << "the entry for two views";
  EXPECT_THAT(calls, Contains("changeRemoteCameraFrameResolution b 640 360"));
  EXPECT_THAT(calls, Contains("changeRemoteWindowShareFrameResolution a 1280 720"));
}

/// Room for everybody, in one row.
class EndlessRow : public videoLayout::LayoutPolicy {
 public:
  bool isActiveSpeakerMode() const override { return false; }
  bool isFullFlatLayout() const override { return true; }
  std::uint32_t maxRemoteCameraViewCount(bool, bool) const override { return 1000; }
  void arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t count, std::uint32_t, Aspect, bool, bool,
               bool) const override {
    for (std::uint32_t i = 0; i < count; ++i)
      layout.rects.push_back({i * area.width / count, 0, area.width / count, 9});
  }
};

TEST_F(VideoSubscriberTest, OneMoreParticipantCostsOneView) {
  subscriber->setLayoutPolicy(boost::make_shared<EndlessRow>());
  subscriber->setMaxRemoteCameraViewCount(1000);
  for (int i = 0; i < 100; ++i) enter(std::to_string(i));
  settle();
  ASSERT_THAT(tiles(), SizeIs(100));
  const auto before = renderers;
  calls.clear();

  enter("late");
  settle();
  EXPECT_THAT(tiles(), SizeIs(101));
  EXPECT_TRUE(std::equal(before.begin(), before.end(), renderers.begin()));
  std::vector<Text> switched;
  for (const Text& call : calls) {
    if (call.find("watch") != Text::npos) switched.push_back(call);
  }
  EXPECT_THAT(switched, ElementsAre("watchRemoteCamera late"));
}

/// Some of its operations fail the next time.
class StumblingRow final : public EndlessRow {
 public:
  mutable std::set<Text> failing;

  bool isActiveSpeakerMode() const override {
    stumble("mode");
    return EndlessRow::isActiveSpeakerMode();
  }
  std::uint32_t maxRemoteCameraViewCount(bool withLocalCamera, bool withSharing) const override {
    stumble("room");
    return EndlessRow::maxRemoteCameraViewCount(withLocalCamera, withSharing);
  }
  void arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t count, std::uint32_t slots, Aspect aspect,
               bool hasSharing, bool hasSelf, bool fullFlat) const override {
    stumble("places");
    EndlessRow::arrange(layout, area, count, slots, aspect, hasSharing, hasSelf, fullFlat);
  }

 private:
  void stumble(const char* where) const {
    if (failing.erase(where) > 0) throw std::runtime_error("no idea");
  }
};

TEST_F(VideoSubscriberTest, GoesOnAfterALayoutPolicyThatFails) {
  const auto policy = boost::make_shared<StumblingRow>();
  subscriber->setLayoutPolicy(policy);
  enterAll({"alice", "bob"});
  const auto before = rectOf("bob");
  policy->failing = {"places"};
  for (const auto& area : {KtLayoutRect_tag{0, 0, 800, 900}, kArea}) {  // there and back again
    subscriber->setLayoutArea(area);
    settle();
    EXPECT_EQ(rectOf("bob"), before);
  }
  for (int i = 0; i < 2; ++i) {
    policy->failing = {"mode", "places"};
    subscriber->setLayoutPolicy(policy);
    settle();
    EXPECT_THAT(policy->failing, IsEmpty()) << "it is asked again";
    EXPECT_EQ(rectOf("bob"), before);
  }
  policy->failing = {"room"};
  subscriber->setMaxRemoteCameraViewCount(3);
  settle();
  subscriber->setMaxRemoteCameraViewCount(2);
  enterAll({"carol"});
  EXPECT_THAT(tiles(), SizeIs(2));
  subscriber->setLayoutArea({0, 0, 800, 900});
  settle();
  EXPECT_EQ(rectOf("bob").width, 400);
}

TEST_F(VideoSubscriberTest, StartsAfreshInEveryMeeting) {
  enterAll({"alice"});
  share("alice");
  subscriber->onCurrentPublishList({{"alice", "alice"}});
  settle();
  subscriber->setOccupant(tile("alice"));
  settle();
  leave();
  EXPECT_THAT(tiles(), IsEmpty());
  EXPECT_THAT(watched, IsEmpty());

  exit("alice");
  join("other me");
  enterAll({"alice", "bob"});
  subscriber->enableLocalCameraRendering();
  selectCamera(true);
  settle();
  EXPECT_THAT(tiles(), ElementsAre("alice", "bob", "other me"));

  stop();
  EXPECT_THAT(tiles(), IsEmpty());
  EXPECT_THAT(watched, IsEmpty());
  ASSERT_TRUE(start());
  begin();
  exit("alice");
  exit("bob");
  enterAll({"carol"});
  EXPECT_THAT(tiles(), ElementsAre("carol"));
  share("carol");
  settle();
  EXPECT_THAT(calls, Contains("changeRemoteWindowShareFrameResolution carol 1920 1200"));
}

TEST_F(VideoSubscriberTest, RefusesToStartTwiceOrWithoutPictures) {
  const test::LogCapture log;
  EXPECT_FALSE(start());
  EXPECT_TRUE(log.contains("VideoSubscriber::start() : Already running"));
  enterAll({"alice"});
  EXPECT_THAT(tiles(), ElementsAre("alice"));
  stop();
  EXPECT_FALSE(subscriber->start(adapter, nullptr));
  EXPECT_TRUE(log.contains("VideoWatchingManager::start() : rxDeridUzuviz and/or imageProcessingManager is nullptr"));
  subscriber->stop();
  EXPECT_TRUE(log.contains("VideoSubscriber::stop() : Not running"));
  ASSERT_TRUE(start());  // a start that failed leaves nothing behind
  begin();
  exit("alice");
  enterAll({"bob"});
  EXPECT_THAT(tiles(), ElementsAre("bob"));
}

struct Sink final : IClientEventSink {
  void onPublishSharingStarted(const DovanPublishSharingState_tag& share) override {
    heard.push_back("+" + share.participantId);
  }
  void onPublishSharingStopped(const DovanPublishSharingState_tag& share) override {
    heard.push_back("-" + share.participantId);
  }
  void onSharingActive() override { heard.push_back("own"); }
  void onSharingInactive() override { heard.push_back("not own"); }
  std::vector<Text> heard;
};

TEST_F(VideoSubscriberTest, TellsWhoShares) {
  auto sink = boost::make_shared<Sink>();
  subscriber->setEventSink(sink);
  enterAll({"alice"});
  const DovanPublishSharingState_tag alices{"Alice", "alice"}, own{"Me", "me", SharingType::Desktop, true};
  subscriber->onSharingStarted(alices);
  subscriber->onSharingStarted(own);
  subscriber->onSharingStopped(own);
  settle();
  EXPECT_THAT(sink->heard, ElementsAre("not own", "+alice", "own", "+me", "not own", "-me"));
  sink->heard.clear();
  subscriber->removeParticipant(test::Participants({"alice"}).infos[0]);  // without a word of her share
  settle();
  EXPECT_THAT(sink->heard, ElementsAre("not own", "-alice"));

  // While her pictures go on, only her signalling may have been cut for a moment.
  const test::Participants people({"alice"});
  const auto& alice = people.infos[0];
  share("alice");
  subscriber->onSharingStarted(alices);
  settle();
  sink->heard.clear();
  subscriber->removeParticipant(alice);
  subscriber->addParticipant(alice);
  settle();
  unshare("alice");
  share("alice");
  subscriber->removeParticipant(alice);
  settle();
  EXPECT_THAT(sink->heard, IsEmpty());
  unshare("alice");
  settle();
  EXPECT_THAT(sink->heard, ElementsAre("not own", "-alice"));

  subscriber->onSharingStarted(alices);
  settle();
  sink.reset();
  subscriber->onSharingStopped(alices);
  settle();
}

TEST_F(VideoSubscriberTest, TellsNothingOfTheSharesOfAnotherMeeting) {
  const auto sink = boost::make_shared<Sink>();
  subscriber->setEventSink(sink);
  enterAll({"alice"});
  share("alice");
  subscriber->onCurrentPublishList({{"Alice", "alice"}});
  exit("alice");  // the next list of this meeting would say that her share has stopped
  settle();
  leave();
  sink->heard.clear();

  subscriber->onSharingStarted({"Bob", "bob"});  // between the meetings
  join("other me");
  subscriber->onCurrentPublishList({{"Carol", "carol"}});
  settle();
  EXPECT_THAT(sink->heard, ElementsAre("not own", "+carol"));
}

TEST_F(VideoSubscriberTest, AsksForThePublishListUntilItAgreesWithThePictures) {
  subscriber->setShareStateCheckDisabled(false);
  enterAll({"alice"});
  const auto pass = [&](int milliseconds) {
    for (; milliseconds > 0; milliseconds -= 100) {
      clock->advance(std::chrono::milliseconds(100));
      settle();
    }
  };
  share("alice");
  pass(5000);
  EXPECT_THAT(tiles(), ElementsAre("alice"));  // the meeting hasn't announced the share
  EXPECT_THAT(requests->take(), IsEmpty());    // no request before the meeting's first list

  subscriber->onCurrentPublishList({});
  settle();
  pass(2000);
  EXPECT_THAT(requests->take(), IsEmpty());  // the announcement may still be on its way
  pass(100);
  EXPECT_THAT(requests->take(), ElementsAre("list alice"));
  pass(60000);
  EXPECT_THAT(requests->take(), SizeIs(9));  // nine more, ten in all

  subscriber->onCurrentPublishList({{"Alice", "alice"}});
  pass(5000);
  EXPECT_THAT(tiles(), ElementsAre("alice", "alice shares"));
  EXPECT_THAT(requests->take(), IsEmpty());

  // The own share ends, and the meeting doesn't notice.
  adapter->selectWindow("editor");
  subscriber->onSharingStarted({"Me", "me", SharingType::Application, true});
  pass(1000);
  adapter->selectWindow("");
  settle();
  pass(100);
  EXPECT_THAT(requests->take(), ElementsAre("list alice"));
}

boost::shared_ptr<RemoteDesktopInfo> desktopOf(const Text& key) {
  auto desktop = boost::make_shared<RemoteDesktopInfo>();
  desktop->sharingURI = "participant:" + key + ";1";
  desktop->width = 1920;
  return desktop;
}

TEST_F(VideoSubscriberTest, GivesPointingRightsBackBeforeTheApplicationAsksForNewOnes) {
  subscriber->connectPointableShareSignal([&](const auto&...) { subscriber->requestRemotePointing(nullptr); });
  for (const char* key : {"alice", "bob"}) {
    enter(key);
    subscriber->onRemoteDesktopSharingStarted(desktopOf(key));
    share(key);
    settle();
  }
  subscriber->releaseRemotePointing(nullptr);
  EXPECT_THAT(requests->take(), ElementsAre("request participant:alice;1", "release participant:alice;1",
                                            "request participant:bob;1", "release participant:bob;1"));
}

TEST_F(VideoSubscriberTest, TellsWhichSharesCanBePointedAt) {
  std::vector<Text> heard;
  subscriber->connectPointableShareSignal(
      [&](const Text& id, const KtSize_tag& size) { heard.push_back("+" + id + " " + std::to_string(size.width)); });
  subscriber->connectNonPointableShareSignal([&](const Text& id) { heard.push_back("-" + id); });
  const auto announce = [&](const Text& key) {
    subscriber->onRemoteDesktopSharingStarted(desktopOf(key));
    settle();
  };
  enterAll({"alice", "bob"});
  const test::LogCapture log;
  for (const int meeting : {1, 2}) {
    SCOPED_TRACE(meeting);
    announce("carol");  // whose share isn't there yet
    share("alice");
    settle();
    EXPECT_THAT(std::exchange(heard, {}), IsEmpty());
    announce("alice");
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("+participant:alice;1 1920"));

    subscriber->requestRemotePointing(nullptr);
    subscriber->onRemoteDesktopSharingStopped("participant:alice;1");
    settle();
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("-participant:alice;1"));
    EXPECT_THAT(requests->take(), ElementsAre("request participant:alice;1", "release participant:alice;1"));

    announce("alice");
    share("bob");
    settle();
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("+participant:alice;1 1920", "-participant:alice;1"));
    announce("bob");
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("+participant:bob;1 1920"));
    leave();
    unshare("alice");
    unshare("bob");
    join();
    EXPECT_THAT(std::exchange(heard, {}), IsEmpty());
  }
  for (const char* text :
       {"previousRemoteWindowShareView is null", "currentRemoteWindowShareView is from \"participant:alice;1\"",
        "currentRemoteWindowShareView becomes a pointable monitor",
        "previousRemoteWindowShareView is already a non-pointable monitor"}) {
    EXPECT_TRUE(log.contains(text)) << text;
  }
}

}  // namespace
}  // namespace ovra5
