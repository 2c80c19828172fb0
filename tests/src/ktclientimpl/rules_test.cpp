#include <gtest/gtest.h>

#include "src/ktclientimpl/adapterevents.h"
#include "src/ktclientimpl/attempt.h"
#include "src/ktclientimpl/phonenumber.h"
#include "src/ktclientimpl/qualitysettings.h"

namespace ovra5 {
namespace {

using State = SessionState;
using Outcome = Ending::Outcome;

TEST(SessionRules, EveryStateHasAnEnd) {
  for (int number = 0; number <= static_cast<int>(State::Terminating); ++number) {
    SCOPED_TRACE(number);
    const auto state = static_cast<State>(number);
    const auto waiting = Ending::of(state, false), over = Ending::of(state, true);
    EXPECT_EQ(waiting.isFirst, over.isFirst);
    switch (state) {
      case State::Idle:
      case State::Terminating:
        EXPECT_EQ(waiting, (Ending{state}));
        EXPECT_EQ(over, (Ending{state}));
        break;
      case State::SessionStarting:
      case State::SessionReady:
        EXPECT_EQ(waiting, (Ending{State::Terminating, Outcome::SessionOver}));
        EXPECT_EQ(over, waiting);
        break;
      case State::Joined:
      case State::Leaving:
        EXPECT_EQ(waiting, (Ending{State::Leaving, Outcome::None, state == State::Joined}));
        EXPECT_EQ(over, (Ending{State::Terminating, Outcome::MeetingLeft, state == State::Joined}));
        break;
      default:
        EXPECT_EQ(waiting, (Ending{State::Cancelling, Outcome::None, state != State::Cancelling}));
        EXPECT_EQ(over, (Ending{State::Terminating, Outcome::JoinCancelled, state != State::Cancelling}));
    }
  }
}

TEST(SessionTracker, DropsWhatBelongsToAnEarlierAttempt) {
  SessionTracker tracker;
  const auto old = std::make_shared<Attempt>(), now = std::make_shared<Attempt>();
  const KtErrorInfo_tag reason{1, 2, 3, {}, {}};
  ASSERT_TRUE(tracker.begin(kBeginSession, old));
  EXPECT_FALSE(tracker.begin(kBeginSession, now)) << "one at a time";
  auto ended = tracker.end({}, reason);
  EXPECT_EQ(ended.outcome, Outcome::SessionOver);
  tracker.finish(ended, [] {});
  EXPECT_TRUE(tracker.isLatest(old)) << "its answer is still of interest";

  ASSERT_TRUE(tracker.begin(kBeginSession, now));
  EXPECT_FALSE(tracker.advance(old, kSessionAccepted));
  EXPECT_TRUE(tracker.end(old, reason).isLate);
  ASSERT_TRUE(tracker.advance(now, kSessionAccepted));

  // A join that is refused, and the time-out that comes after it.
  const auto join = std::make_shared<Attempt>();
  ASSERT_TRUE(tracker.begin(kDirectEntrance.request, join));
  ASSERT_TRUE(tracker.forgetRefusedJoin(join, kDirectEntrance.refuse));
  EXPECT_TRUE(tracker.end(join, reason).isLate);
  EXPECT_EQ(tracker.state(), State::SessionReady);

  // The first reason is reported, once the last connection has ended.
  ASSERT_TRUE(tracker.begin(kDirectEntrance.request, join));
  ASSERT_TRUE(tracker.setConnected(join, SessionTracker::Link::Signalling));
  EXPECT_EQ(tracker.end(join, reason).outcome, Outcome::None);
  EXPECT_FALSE(tracker.setConnected(join, SessionTracker::Link::Media));
  tracker.setDisconnected(old, SessionTracker::Link::Signalling);
  EXPECT_EQ(tracker.end(join, {}).outcome, Outcome::None) << "that was another attempt's connection";
  tracker.setDisconnected(join, SessionTracker::Link::Signalling);
  ended = tracker.end(join, {});
  EXPECT_EQ(ended.outcome, Outcome::JoinCancelled);
  EXPECT_EQ(ended.reason.errorNumber, 3);
  tracker.finish(ended, [] {});
  EXPECT_TRUE(tracker.end(join, reason).isLate);
  EXPECT_FALSE(tracker.isBusy());
}

TEST(MediaEnd, HasANumberForEachKnownReason) {
  const std::tuple<MediaEnd, int, std::int32_t> cases[] = {
      {kMediaFailed, 0, 1100100},       {kMediaFailed, 16, 1101700},      {kMediaFailed, 17, 1100000},
      {kMediaDisconnected, 7, 1110800}, {kMediaDisconnected, 8, 1110000}, {kMediaDisconnected, -1, 1110000}};
  for (const auto& [end, reason, number] : cases) EXPECT_EQ(end.describe(reason).errorNumber, number);
}

TEST(PortalHost, IsTheAddressWithoutSchemeAndSlash) {
  for (const char* const address :
       {"https://localhost:443/", "https://localhost:443", "localhost:443/", "localhost:443"})
    EXPECT_EQ(hostOf(address), "localhost:443");
  EXPECT_EQ(hostOf("https://localhost/portal/"), "localhost/portal") << "it has a folder of the server";
  EXPECT_EQ(hostOf("//"), "");
}

TEST(JoinRefusal, SaysWhatIsMissing) {
  const struct {
    const char *status, *name, *password;
    JoinRefusal expected;
  } cases[] = {
      {"100", "required", "REQUIRED", {500, true}},
      {"100", "REQUIRED", "", {300, true}},
      {"100", "INVALID", "REQUIRED", {400, true}},
      {"100", "INVALID", "INVALID", {800, true}},
      {"100", "Invalid", "", {600, true}},
      {"100", "", "INVALID", {700, true}},
      {"100", "", "", {900, false}},
      {"312", "REQUIRED", "", {1000, false}},
      {"307", "", "", {1100, false}},
      {"500", "REQUIRED", "", {900, false}},
  };
  for (const auto& c : cases) {
    KtPrepareJoinConference reply("", false, {}, nullptr);
    reply.status = c.status;
    reply.requireDisplayName = c.name;
    reply.conferencePassword = c.password;
    EXPECT_EQ(JoinRefusal::of(reply), c.expected) << c.status << c.name << c.password;
  }
}

TEST(ImposedBandwidth, FollowsTheAdministratorsRecord) {
  const struct {
    std::int32_t up, down, quality;
    std::optional<ImposedBandwidth> expected;
  } cases[] = {
      {2000, 800, 0, ImposedBandwidth{2000, 800, 10}},
      {4000, 3072, 0, ImposedBandwidth{4000, 3072, 20}},
      {1024, 9000, 0, ImposedBandwidth{1024, 9000, 12}},
      {600, 600, 0, ImposedBandwidth{600, 600, 21}},
      {0, 100, 0, ImposedBandwidth{0, 100, 3}},
      {2000, 0, 0, ImposedBandwidth{2000, 0, 12}},
      {0, 0, 0, std::nullopt},
      {-5, 0, 0, std::nullopt},
      {1, 1, 1536, ImposedBandwidth{1536, 1536, 12}},
      {1, 1, 10000, ImposedBandwidth{10000, 10000, 20}},
  };
  for (const auto& c : cases) EXPECT_EQ(ImposedBandwidth::of({true, c.up, c.down, c.quality}), c.expected) << c.quality;
}

TEST(PhoneNumber, KeepsDigitsOnly) {
  EXPECT_EQ(conversionPhoneNumber("+81", "(090) 1234-5678"), "819012345678");
  EXPECT_EQ(conversionPhoneNumber("810", "0123"), "8100123");
  EXPECT_EQ(conversionPhoneNumber("1", "12a4"), std::nullopt);
}

TEST(AsyncErrors, HaveNumbersOfTheirOwn) {
  const std::pair<int, std::int32_t> cases[] = {{0, 1120100},  {5, 1120150},  {6, 1120200},
                                                {11, 1120250}, {12, 1120300}, {21, 1120390}};
  for (const auto& [error, number] : cases)
    EXPECT_EQ(describe(core::conference::DeridUzuvizAsyncErrorType(error))->errorNumber, number);
  EXPECT_FALSE(describe(core::conference::DeridUzuvizAsyncErrorType(22)));
}

}  // namespace
}  // namespace ovra5
