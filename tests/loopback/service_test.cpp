// The loopback service as a person meets it, with requests that the engine would never write.
#include "loopback/service.h"

#include <gmock/gmock.h>

#include "base/http/client.h"
#include "base/tls/trust.h"
#include "loopback/journal.h"
#include "loopback/webapis.h"

TEST(LoopbackService, AnswersWhatIsTypedByHand) {
  loopback::Service service;
  ovra5::tls::trustAlso(service.authorityFile());
  service.meetings().with([](loopback::State& state) { state.visitors.emplace_back().token = "T"; });
  const auto portal = service.portalUrl() + "/api/ktlite/user/";
  const auto proof = loopback::proofOf(service.invite("room-1"));
  const struct {
    std::string url, form;
    long status;
    const char* reply;
  } cases[] = {
      {portal, "action_login_with_account&id=us%65r&pw=secret", 200, "A user"},
      {portal, "action_login_with_account&id=%zz&pw=100%", 200, "wrong account or password"},
      {portal, "action_get_room_list", 200, "not signed in"},
      {portal + "box/", "action_get_room_list", 404, "no such action"},
      {service.meetingUrl() + "?", "action_StartConferenceSession&volatileToken=" + proof, 200, R"("result":"OK")"},
      {service.meetingUrl(), "action_createQuickEnquete&token=T", 400, "malformed"},
  };
  ovra5::http::Client client;
  for (const auto& it : cases) {
    const auto reply = client.perform({.url = it.url, .body = it.form});
    EXPECT_EQ(reply.status, it.status) << it.form;
    EXPECT_THAT(reply.body, testing::HasSubstr(it.reply)) << it.form;
  }
  ovra5::tls::trustAlso({});
}

TEST(LoopbackService, ForgetsTheOldestButNobodyInAMeeting) {
  using loopback::kMostKept;
  loopback::State state;
  state.rooms["room"] = {.id = "room", .pinCode = "1", .meetingID = "meeting"};
  const auto ask = [&](auto api, std::string path, std::string action, loopback::Parameters form) {
    return api(state, loopback::Request{"POST", "/api/ktlite/user/" + path, "", "", action, form}).body;
  };
  auto& present = loopback::addVisitor(state, "room");
  present.token = "T";
  present.stage = loopback::Stage::Joined;
  const auto unused = loopback::addVisitor(state, "room").invitation;

  std::vector<std::string> sessions;
  for (std::size_t round = 0; round < kMostKept + 20; ++round) {
    const auto reply = ask(loopback::answerPortal, "", "action_login_with_pincode", {{"pin_cd", "1"}});
    sessions.push_back(loopback::membersOf(reply.c_str())["data"].get("session").to_str());
    ask(loopback::answerPortal, "meeting/", "action_start", {{"tulm_session", sessions.back()}, {"room_id", "room"}});
    for (const char* action : {"action_NoticeStatus", "action_GetTranslatorToken"})
      ask(loopback::answerMeetingService, "", action, {{"token", "T"}, {"conferenceID", "meeting"}});
  }
  EXPECT_THAT((std::vector{state.visitors.size(), state.portalSessions.size(), state.clientActions.size(),
                           state.speech.textTokens.size()}),
              testing::Each(kMostKept));
  EXPECT_TRUE(state.findVisitor("T"));
  EXPECT_EQ(std::ranges::count(state.visitors, unused, &loopback::Visitor::invitation), 0);
  for (std::size_t i = 0; i < sessions.size(); ++i) EXPECT_EQ(state.portalSessions.contains(sessions[i]), i >= 20) << i;
}
