#include "src/videosubscriber/pointing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/conference/asyncrequesthook.h"
#include "tests/src/videosubscriber/fixture.h"

namespace ovra5 {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Text = std::string;

class Pointing : public testing::Test, protected test::Meeting {
 protected:
  void SetUp() override {
    ASSERT_TRUE(start());
    join();
    enter("alice");
    share("alice");
    settle();
  }
  void pass(int milliseconds) {
    clock->advance(std::chrono::milliseconds(milliseconds));
    settle();
  }
  void point(int x) { subscriber->remotePointing({{x, 0}, {1920, 1080}}); }
  void move(int x) { subscriber->moveOverlayCursor(nullptr, {double(x), 0}); }
  std::vector<Text> sent() { return requests->take(); }

  const boost::shared_ptr<IAsyncRequest> request =
      boost::make_shared<AsyncRequestHook>(nullptr, AsyncRequestHook::Answer());
};

TEST_F(Pointing, SendsThePositionsThatMatter) {
  point(1);
  EXPECT_THAT(sent(), ElementsAre("point participant:alice;1 1 without request"));
  for (int x = 2; x <= 5; ++x) subscriber->remotePointing(request, {{x, 0}, {}});
  pass(99);
  EXPECT_THAT(sent(), IsEmpty());
  pass(1);
  EXPECT_THAT(sent(), ElementsAre("point participant:alice;1 5"));
  pass(50);
  point(6);  // with the request given before
  pass(50);
  EXPECT_THAT(sent(), ElementsAre("point participant:alice;1 6"));
  pass(100);
  point(7);
  EXPECT_THAT(sent(), ElementsAre("point participant:alice;1 7"));

  unshare("alice");
  pass(1000);
  point(8);
  EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(Pointing, GivesRightsBackAfterTheLastPosition) {
  subscriber->releaseRemotePointing(nullptr);
  EXPECT_THAT(sent(), IsEmpty());  // there were none
  subscriber->requestRemotePointing(nullptr);
  point(1);
  point(2);
  subscriber->releaseRemotePointing(nullptr);
  EXPECT_THAT(sent(), ElementsAre("request participant:alice;1", "point participant:alice;1 1 without request",
                                  "point participant:alice;1 2 without request", "release participant:alice;1"));
  point(3);
  EXPECT_THAT(sent(), ElementsAre("point participant:alice;1 3 without request"));

  // Refused rights need not be given back, except when the refusal was about another share.
  subscriber->requestRemotePointing(request);
  requests->last->onNack("");
  subscriber->releaseRemotePointing(nullptr);
  EXPECT_THAT(sent(), ElementsAre("request participant:alice;1"));
  subscriber->requestRemotePointing(nullptr);
  enter("bob");
  share("bob");
  settle();
  requests->last->onNack("");
  subscriber->releaseRemotePointing(nullptr);
  EXPECT_THAT(sent(), ElementsAre("request participant:alice;1", "release participant:bob;1"));
}

TEST_F(Pointing, MovesTheOwnCursorOnlyWhileItIsShown) {
  move(1);
  EXPECT_THAT(sent(), IsEmpty());
  EXPECT_EQ(subscriber->showOverlayCursor(nullptr, {}), 0);
  for (int x = 2; x <= 4; ++x) move(x);
  pass(200);
  EXPECT_THAT(sent(), ElementsAre("show", "move 2", "move 4"));
  subscriber->repeatOverlayCursor();
  settle();
  EXPECT_THAT(sent(), ElementsAre("show")) << "to whoever has just come";
  move(5);
  subscriber->hideOverlayCursorRequest(nullptr);
  pass(1000);
  move(6);
  for (int i = 0; i < 2; ++i) subscriber->repeatOverlayCursor();
  settle();
  EXPECT_THAT(sent(), ElementsAre("hide", "hide")) << "the first may be lost with its connection";
}

TEST_F(Pointing, EndsWithTheMeeting) {
  subscriber->requestRemotePointing(nullptr);
  subscriber->showOverlayCursor(nullptr, {});
  for (int x = 1; x <= 2; ++x) {
    point(x);
    move(x);
  }
  sent();
  leave();
  pass(1000);
  EXPECT_THAT(sent(), IsEmpty());
  EXPECT_EQ(subscriber->showOverlayCursor(nullptr, {}), 2);
  point(3);
  subscriber->releaseRemotePointing(nullptr);
  subscriber->requestRemotePointing(nullptr);
  subscriber->hideOverlayCursorRequest(nullptr);
  pass(1000);
  join();
  move(4);
  subscriber->releaseRemotePointing(nullptr);
  EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(Pointing, TellsOfTheOthersCursors) {
  std::vector<Text> heard;
  subscriber->connectShowOverlayCursorSignal(
      [&](const auto& cursor) { heard.push_back("show " + cursor.participantId); });
  subscriber->connectMoveOverlayCursorSignal(
      [&](const auto& cursor) { heard.push_back("move " + cursor.participantId); });
  subscriber->connectHideOverlayCursorSignal([&](const Text& id) { heard.push_back("hide " + id); });
  subscriber->onMoveOverlayCursor({"alice"});
  subscriber->onShowOverlayCursor({"alice"});
  subscriber->onShowOverlayCursor({"alice"});  // for somebody who has just joined
  subscriber->onMoveOverlayCursor({"bob"});
  subscriber->onHideOverlayCursor("alice");
  subscriber->onMoveOverlayCursor({"alice"});
  EXPECT_THAT(heard, ElementsAre("show alice", "move alice", "hide alice"));

  heard.clear();
  subscriber->stop();
  subscriber->onShowOverlayCursor({"alice"});
  subscriber->onMoveOverlayCursor({"alice"});
  subscriber->onHideOverlayCursor("alice");
  EXPECT_THAT(heard, IsEmpty());
}

}  // namespace
}  // namespace ovra5
