// The loopback service as a person meets it, with requests that the engine would never write.
#include "loopback/service.h"

#include <gmock/gmock.h>

#include "base/http/client.h"
#include "base/tls/trust.h"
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
