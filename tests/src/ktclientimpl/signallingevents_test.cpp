// The few events of the signalling that the client does more with than passing them on.
#include "src/ktclientimpl/signallingevents.h"

#include "src/ktclientimpl/attempt.h"
#include "tests/src/ktclientimpl/fixture.h"

namespace ovra5 {
namespace {

using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::IsEmpty;

struct Sink : test::Application {
  void onParticipantJoined(const KtParticipantInfo_tag& who) override { hear(std::string("came ") + who.displayName); }
  void onParticipantLeft(const KtParticipantInfo_tag& who) override { hear(std::string("went ") + who.displayName); }
  void onRemoteMuteOperation(const KtRemoteMuteOperation_tag& operation) override {
    hear("muted " + std::to_string(operation.device));
  }
  void onDialoutFailed(const std::string& number) override { hear("no answer from " + number); }
  void onEnqueteAnswerResume(const std::string& id, const KtEnqueteInfo_tag& info, int,
                             const std::vector<KtEnqueteAttributeLabel_tag>& choices) override {
    hear("resumed " + id + " " + info.question + " " + choices.at(0).label);
  }
};

class SignallingEventsTest : public testing::Test {
 protected:
  SignallingEventsTest() { core->sinks->client.set(sink); }

  /// What the application hears until this much more time has gone by.
  std::vector<std::string> heard(milliseconds time = {}) {
    clock->advance(time);
    EXPECT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
    const auto all = sink->all();
    sink->clear();
    return all;
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const boost::shared_ptr<Sink> sink = boost::make_shared<Sink>();
  const std::shared_ptr<ClientCore> core = std::make_shared<ClientCore>(clock, nullptr);
  const std::shared_ptr<Attempt> attempt = std::make_shared<Attempt>();
  SignallingEvents events{core, attempt};
};

TEST_F(SignallingEventsTest, TheEndTimeIsRecalledEveryFiveMinutesAfterIt) {
  const struct {
    unsigned sinceEnd;
    std::vector<std::string> atOnce;
    milliseconds firstWait;
    int minutes;
  } cases[] = {
      {0, {}, milliseconds(300'000), 5},
      {299, {}, milliseconds(1'000), 5},
      {300, {"over time 5"}, milliseconds(300'000), 10},
      {650, {"over time 10"}, milliseconds(250'000), 15},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sinceEnd);
    events.onSetOverTimeCountTimer(c.sinceEnd);
    events.onSetOverTimeCountTimer(900);  // it runs already
    EXPECT_EQ(heard(), c.atOnce);
    EXPECT_THAT(heard(c.firstWait - milliseconds(1)), IsEmpty());
    EXPECT_THAT(heard(milliseconds(1'001)), ElementsAre("over time " + std::to_string(c.minutes)));
    EXPECT_THAT(heard(milliseconds(299'000)), ElementsAre("over time " + std::to_string(c.minutes + 5)))
        << "a late notice doesn't put off the next";
    events.onCancelOverTimeCountTimer();
    EXPECT_THAT(heard(milliseconds(600'000)), IsEmpty());
  }
}

TEST_F(SignallingEventsTest, OnlyCustomersDoNotSeeSupervisors) {
  const KtParticipantStatus_tag status;
  const KtPermissions_tag permissions;
  const auto pass = [&](const char* name, KtUserRole role) {
    const KtParticipantInfo_tag who{name, name, "", &status, &permissions, role};
    events.onParticipantJoined(who);
    events.onParticipantLeft(who);
    return heard();
  };
  EXPECT_THAT(pass("Sue", KT_ROLE_SUPERVISOR), ElementsAre("came Sue", "went Sue"));
  core->values.userRole = KT_ROLE_CUSTOMER;
  EXPECT_THAT(pass("Sue", KT_ROLE_SUPERVISOR), IsEmpty());
  EXPECT_THAT(pass("Stan", KT_ROLE_STAFF), ElementsAre("came Stan", "went Stan"));
}

TEST_F(SignallingEventsTest, ARemoteMuteLeavesTheSpeakerToTheApplication) {
  for (const int device : {3, 2, 1}) events.onRemoteMuteOperation({"Bob", device, true});
  EXPECT_THAT(heard(), ElementsAre("muted 2", "muted 1"));
  EXPECT_FALSE(core->media.isSpeakerMuted());
  EXPECT_FALSE(core->media.isCameraMuted());
  EXPECT_TRUE(core->media.isMicrophoneMuted());
  events.onRemoteMuteOperation({"Bob", 0, true});
  EXPECT_TRUE(core->media.isCameraMuted());
}

TEST_F(SignallingEventsTest, NothingIsHeardOfAMeetingThatIsOver) {
  auto ending = std::make_shared<Attempt>();
  SignallingEvents reports{core, ending};
  reports.tell(&IClientEventSink::onDialoutFailed, "110");
  EXPECT_THAT(heard(), ElementsAre("no answer from 110"));
  ending.reset();
  reports.tell(&IClientEventSink::onDialoutFailed, "119");
  EXPECT_THAT(heard(), IsEmpty());
}

TEST_F(SignallingEventsTest, AResumedSurveyBringsItsQuestionAgain) {
  events.onEnqueteAnswerResume("7");
  EXPECT_THAT(heard(), IsEmpty());
  events.onEnqueteQuestionStart("bob", "7", {"Lunch", "What?", 1}, 1, {{"Soup", 1}}, 0);
  events.onEnqueteAnswerResume("7");
  EXPECT_THAT(heard(), ElementsAre("resumed 7 What? Soup"));
}

}  // namespace
}  // namespace ovra5
