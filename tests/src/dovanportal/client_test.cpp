// The application's web client against the loopback portal.
#include <curl/curl.h>
#include <gtest/gtest.h>

#include <fstream>
#include <future>
#include <thread>

#include "base/tls/trust.h"
#include "ktlite/dovanportal.h"
#include "loopback/service.h"
#include "src/dovanportal/webserviceclient.h"
#include "tests/kit/files.h"
#include "tests/kit/wait.h"

using namespace ovra5::core;
using namespace ovra5::core::dovanportal;
using namespace std::literals;

namespace {

class Portal : public testing::Test {
 protected:
  Portal() { ovra5::tls::trustAlso(service.authorityFile()); }
  ~Portal() override { ovra5::tls::trustAlso({}); }

  std::unique_ptr<network::WebServiceClient> makeClient(unsigned threads) const {
    return network::createWebServiceClient(service.portalUrl() + "/", threads,
                                           {.firstRetryDelay = 10ms, .lastSlots = 1min});
  }

  /// "complete", or what came instead: the portal's error code, "parse error", the I/O error's text, "cancelled".
  template <class Action>
  std::future<std::string> start(network::WebServiceClient& client, const Action& action) {
    const auto outcome = std::make_shared<std::promise<std::string>>();
    action.connectCompleteSignal([outcome](auto&, long, const auto&) { outcome->set_value("complete"); });
    action.connectApiErrorSignal([outcome](auto&, long, const auto& error) { outcome->set_value(error.errorCd); });
    action.connectParseErrorSignal([outcome](auto&, long, const auto&) { outcome->set_value("parse error"); });
    action.connectIoErrorSignal([outcome](auto&, const char* text) { outcome->set_value(text); });
    action.connectCancelSignal([outcome] { outcome->set_value("cancelled"); });
    client.execute(std::make_unique<Action>(action));
    return outcome->get_future();
  }

  /// The reply of a request that must complete.
  template <class Action>
  typename Action::Response run(network::WebServiceClient& client, const Action& action) {
    typename Action::Response reply;
    action.connectCompleteSignal([&reply](auto&, long, const auto& response) { reply = response; });
    EXPECT_EQ(start(client, action).get(), "complete");
    return reply;
  }

  bool haveArrived(std::size_t count) const {
    return test::waitFor([&] { return service.requests().size() >= count; }, 1min);
  }

  loopback::Service service;
};

}  // namespace

TEST_F(Portal, SignsInLooksAroundAndStartsAMeeting) {
  const auto client = makeClient(2);
  EXPECT_EQ(start(*client, user::ActionLoginWithAccount("key", "user", "wrong", "")).get(), "LOGIN");
  const auto session = run(*client, user::ActionLoginWithAccount("key", "user", "secret", "")).session;
  EXPECT_EQ(run(*client, user::ActionGetRoomList(session)).rooms.size(), 3u);
  const auto token = run(*client, user::meeting::ActionStart(session, "room-1")).token;
  EXPECT_FALSE(token.empty());
  const auto rooms = run(*client, user::ActionGetRoomStatus(session, {"room-1", "room-2"})).rooms;
  EXPECT_TRUE(rooms.at(0).meetingID && !rooms.at(1).meetingID);
  EXPECT_EQ(run(*client, user::ActionLoginWithPinCode("key", "1111")).meetingID, rooms.at(0).meetingID.value());

  EXPECT_EQ(run(*client, user::ActionGetCountryList()).countries.at(0).key, "jp");
  EXPECT_EQ(run(*client, user::meeting::ActionGetRegionList(session, "m")).regions.size(), 2u);
  EXPECT_EQ(run(*client, user::meeting::ActionGetDialinNumberList(session, "m")).dialinNumbers.size(), 1u);
  EXPECT_FALSE(run(*client, user::addressbook::ActionGetVideoConfList(session)).addresses.at(1).sipUserName);
  EXPECT_EQ(run(*client, user::ActionGetBoxPlan(session)).planType, 1);
  EXPECT_EQ(run(*client, user::box::ActionGetBoxConfiguration(session, "mac")).configurations->isDisableEditBoxProxy,
            "1");
  run(*client, user::box::ActionSetBoxClientInfo(session, "mac", "ip", "1"));
  run(*client, user::ActionUpdate(session));
}

TEST_F(Portal, EveryActionSendsItsFieldsToItsPath) {
  const auto client = makeClient(1);
  const auto sent = [&](const auto& action) {
    start(*client, action).wait();
    const auto request = service.requests().back();
    return request.path.substr("/api/ktlite/user/"s.size()) + request.body;
  };
  const auto withPlace = [](auto login) {
    login.setCountry("c"s);
    login.setLang("l"s);
    login.setLocation("o"s);
    login.setTimezone("z"s);
    return login;
  };
  user::ActionUpdate update("S");
  update.setCountory("c"s);
  update.setLanguage("l"s);
  update.setTimezone(""s);
  user::ActionGetRoomList rooms("S");
  rooms.setWhiteListFlag("1"s);
  user::ActionGetBoxPlan plan("S");
  plan.setApiKey("K"s);
  user::meeting::ActionStart meeting("S", "R");
  meeting.setMeetingID("M"s);
  user::meeting::ActionGetDialinNumberList numbers("S", "M");
  numbers.setRegionID("r"s);
  user::addressbook::ActionGetVideoConfList addresses("S");
  addresses.setSortKey("k"s);
  addresses.setSortType("t"s);

  const std::pair<std::string, const char*> cases[] = {
      {sent(withPlace(user::ActionLoginWithAccount("K", "I", "P", "E"))),
       "?action_login_with_account=&api_key=K&country=c&enc=E&id=I&lang=l&location=o&output_type=json&pw=P&timezone=z"},
      {sent(withPlace(user::ActionLoginWithPinCode("K", "P"))),
       "?action_login_with_pincode=&api_key=K&country=c&lang=l&location=o&output_type=json&pin_cd=P&timezone=z"},
      {sent(update), "?action_update=&country=c&lang=l&output_type=json&timezone=&tulm_session=S"},
      {sent(rooms), "?action_get_room_list=&output_type=json&tulm_session=S&whitelist_flag=1"},
      {sent(user::ActionGetRoomStatus("S", {"r1", "", "r2"})),
       "?action_get_room_status=&output_type=json&room_id=r1%2C%2Cr2&tulm_session=S"},
      {sent(plan), "?action_get_box_plan=&api_key=K&output_type=json&tulm_session=S"},
      {sent(meeting), "meeting/?action_start=&meeting_id=M&output_type=json&room_id=R&tulm_session=S"},
      {sent(user::meeting::ActionGetRegionList("S", "M")),
       "meeting/?action_get_region_list=&meeting_id=M&output_type=json&tulm_session=S"},
      {sent(numbers),
       "meeting/?action_get_dialin_number_list=&meeting_id=M&output_type=json&region_id=r&tulm_session=S"},
      {sent(addresses),
       "addressbook/?action_get_videoconf_list=&output_type=json&sort_key=k&sort_type=t&tulm_session=S"},
      {sent(user::box::ActionGetBoxConfiguration("S", "A")),
       "box/?action_get_box_configuration=&mac_address=A&output_type=json&tulm_session=S"},
      {sent(user::box::ActionSetBoxClientInfo("S", "A", "I", "V")),
       "box/?action_set_box_client_info=&ip=I&mac_address=A&output_type=json&tulm_session=S&version=V"},
  };
  for (const auto& [actual, expected] : cases) EXPECT_EQ(actual, expected);
}

TEST_F(Portal, SendsFieldsAndFilesAsTheServiceExpectsThem) {
  const auto client = makeClient(1);
  service.script("/api/ktlite/user/",
                 [](const auto&) { return loopback::Answer{.body = R"({"status":1,"data":{"country_list":[]}})"}; });
  user::ActionGetCountryList countries;
  countries.setLanguage(std::string("a b"));
  countries.setLanguage(std::string("é&"));
  countries.setSession(std::string("s"));
  countries.setSession({});
  run(*client, countries);
  EXPECT_EQ(service.requests().back().path, "/api/ktlite/user/?");
  EXPECT_EQ(service.requests().back().body, "action_get_country_list=&lang=%C3%A9%26&output_type=json");

  const test::ScratchFolder folder;
  const std::string content = std::string(300'000, 'x') + "\r\n\0--end"s;
  const std::string path = folder / "engine.log";
  test::writeFile(path, content);
  run(*client, user::ActionUploadClientLog("s", -1, path));
  const auto sent = service.requests().back();
  EXPECT_TRUE(sent.contentType.starts_with("multipart/form-data")) << sent.contentType;
  EXPECT_EQ(sent.parameters.at("type"), "-1");
  EXPECT_EQ(sent.parameters.at("log_file.filename"), path);
  EXPECT_EQ(sent.parameters.at("log_file"), content);
  EXPECT_EQ(start(*client, user::ActionUploadClientLog("s", 1, "/no/such.log")).get(),
            curl_easy_strerror(CURLE_READ_ERROR));

  // The log of the running engine goes on growing while it is sent.
  std::jthread writer([&](const std::stop_token& end) {
    std::ofstream log(path, std::ios::app);
    while (!end.stop_requested()) {
      log << "one more line" << std::endl;
      std::this_thread::sleep_for(10us);
    }
  });
  run(*client, user::ActionUploadClientLog("s", 1, path));
  EXPECT_TRUE(service.requests().back().parameters.at("log_file").starts_with(content));
}

TEST_F(Portal, TriesAgainWhenNoReplyComesAndTakesAnyStatusForAReply) {
  const auto client = makeClient(1);
  std::atomic<int> attempts = 0;
  service.script("action_get_box_plan", [&](const auto&) {
    return ++attempts < 3 ? loopback::Answer{.body = "cut", .isCutOff = true}
                          : loopback::Answer{.status = 500, .body = R"({"status":1,"data":{"plan_type":7}})"};
  });
  EXPECT_EQ(run(*client, user::ActionGetBoxPlan("")).planType, 7);
  EXPECT_EQ(attempts, 3);
  attempts = -100;
  EXPECT_EQ(start(*client, user::ActionGetBoxPlan("")).get(), curl_easy_strerror(CURLE_PARTIAL_FILE));
  EXPECT_EQ(attempts, -95);

  service.script("/emp.html", [](const auto&) { return loopback::Answer{.status = 404, .body = "<html>"}; });
  std::promise<long> status;
  auto alive = std::make_unique<AliveCheck>();
  const auto slot = alive->connectCompleteSignal([&](auto&, long code) { status.set_value(code); });
  client->execute(std::move(alive));
  EXPECT_EQ(status.get_future().get(), 404);
  EXPECT_TRUE(test::waitFor([&] { return !slot.connected(); })) << "what a slot holds goes with its request";
  EXPECT_EQ(service.requests().back().method, "GET");
}

TEST_F(Portal, AReplyOfAnyShapeEndsInOneSignal) {
  const auto client = makeClient(1);
  const struct {
    const char* name;
    loopback::Answer answer;
    const char* outcome;
  } cases[] = {
      {"empty", {}, "parse error"},
      {"broken off", {.body = R"({"status":1,"data":{"tok)"}, "parse error"},
      {"wrong types", {.body = R"({"status":1,"data":{"token":[]}})"}, "parse error"},
      {"deep nesting", {.body = R"({"status":1,"data":)" + std::string(1'000'000, '[')}, "parse error"},
      {"not UTF-8", {.body = "{\"status\":1,\"data\":{\"token\":\"\xff\xc3\"}}"}, "complete"},
      {"50 MB", {.body = std::string(50'000'000, ' ')}, curl_easy_strerror(CURLE_FILESIZE_EXCEEDED)},
  };
  for (const auto& it : cases) {
    service.script("action_start", [answer = it.answer](const auto&) { return answer; });
    EXPECT_EQ(start(*client, user::meeting::ActionStart("", "")).get(), it.outcome) << it.name;
  }
}

TEST_F(Portal, KeepsTheProxyThatARequestWasExecutedWithAndVerifiesTheServer) {
  const auto client = makeClient(1);
  std::promise<void> allAreQueued;
  service.script("action_update", [goOn = allAreQueued.get_future().share()](const auto&) {
    goOn.wait();
    return loopback::Answer{.body = R"({"status":1})"};
  });
  service.setProxyCredentials("me", "right");
  auto direct = start(*client, user::ActionUpdate(""));
  client->setProxySetting({"127.0.0.1", 1, "", ""});
  auto refused = start(*client, user::ActionUpdate(""));
  client->setProxySetting({"127.0.0.1", service.proxyPort(), "me", "right"});
  auto tunnelled = start(*client, user::ActionUpdate(""));
  allAreQueued.set_value();
  EXPECT_EQ(direct.get(), "complete");
  EXPECT_EQ(refused.get(), curl_easy_strerror(CURLE_COULDNT_CONNECT));
  EXPECT_EQ(tunnelled.get(), "complete");
  EXPECT_EQ(service.proxiedConnections(), 1);

  ovra5::tls::trustAlso({});
  const auto wary = makeClient(1);
  EXPECT_EQ(start(*wary, user::ActionUpdate("")).get(), curl_easy_strerror(CURLE_PEER_FAILED_VERIFICATION));
}

TEST_F(Portal, ManyRequestsShareTheConnectionsOfTheWorkers) {
  const auto client = makeClient(4);
  std::atomic<int> answered = 0;
  for (int i = 0; i < 200; ++i) {
    auto request = std::make_unique<user::ActionGetCountryList>();
    request->connectCompleteSignal([&](auto&, long, const auto&) { ++answered; });
    client->execute(std::move(request));
  }
  ASSERT_TRUE(test::waitFor([&] { return answered == 200; }, 1min));
  EXPECT_LE(service.connections(), 4);

  const auto thrifty = makeClient(1);
  thrifty->setIdleConnectionTimeout(50ms);
  const int before = service.openConnections();
  run(*thrifty, user::ActionGetCountryList());
  EXPECT_TRUE(test::waitFor([&] { return service.openConnections() == before; })) << "closed without a new request";
}

TEST_F(Portal, ItsEndFinishesWhatRunsAndCancelsWhatWaits) {
  // Each request needs a second attempt, which begins after the client has been told to stop.
  std::promise<void> stopped;
  std::atomic<int> attempts = 0;
  service.script("action_update", [&, isStopped = stopped.get_future().share()](const auto&) {
    const bool isFirst = ++attempts <= 50;
    isStopped.wait();
    return loopback::Answer{.body = R"({"status":1})", .delay = 200ms, .isCutOff = isFirst};
  });
  auto client = makeClient(50);
  std::vector<std::future<std::string>> running;
  for (int i = 0; i < 50; ++i) running.push_back(start(*client, user::ActionUpdate("")));
  EXPECT_TRUE(haveArrived(50));
  client->stop();
  std::string cancelled;
  for (const char name : {'a', 'b', 'c'}) {
    auto request = std::make_unique<AliveCheck>();
    request->connectCancelSignal([&, name] {
      cancelled += name;
      throw std::runtime_error("the others still hear of it");
    });
    client->execute(std::move(request));
  }
  stopped.set_value();
  client.reset();
  for (auto& outcome : running) {
    ASSERT_EQ(outcome.wait_for(0s), std::future_status::ready);
    EXPECT_EQ(outcome.get(), "complete");
  }
  EXPECT_EQ(cancelled, "abc");

  auto neverRun = start(*makeClient(0), user::ActionUpdate(""));
  EXPECT_EQ(neverRun.get(), "cancelled");
}

TEST_F(Portal, ASilentServerHoldsUpItsEndNoLongerThanTheAttemptsTake) {
  service.script("action_update", [](const auto&) { return loopback::Answer{.delay = 1h}; });
  auto client = network::createWebServiceClient(
      service.portalUrl(), 50, {.firstRetryDelay = 1ms, .limits = {.total = 500ms}, .lastSlots = 1min});
  std::vector<std::future<std::string>> outcomes;
  for (int i = 0; i < 50; ++i) outcomes.push_back(start(*client, user::ActionUpdate("")));
  ASSERT_TRUE(test::waitFor([&] { return service.connections() >= 50; }, 1min));
  client.reset();
  for (auto& outcome : outcomes) {
    ASSERT_EQ(outcome.wait_for(0s), std::future_status::ready);
    // A worker that got no turn on the processor may have left its request in the queue.
    const auto text = outcome.get();
    EXPECT_TRUE(text == curl_easy_strerror(CURLE_OPERATION_TIMEDOUT) || text == "cancelled") << text;
  }
}

TEST_F(Portal, ASlotMayWaitForTheEndOfItsClient) {
  auto client = network::createWebServiceClient(service.portalUrl(), 1, {.lastSlots = 100ms});
  std::promise<void> clientIsGone;
  const user::ActionGetCountryList request;
  request.connectCompleteSignal(
      [isGone = clientIsGone.get_future().share()](auto&, long, const auto&) { isGone.wait(); });
  auto outcome = start(*client, request);
  EXPECT_TRUE(haveArrived(1));
  client.reset();
  clientIsGone.set_value();
  EXPECT_EQ(outcome.get(), "complete");
  EXPECT_TRUE(test::waitFor([&] { return service.openConnections() == 0; })) << "the worker clears up behind itself";
}

TEST_F(Portal, ASlotMaySendTheNextRequestAndMayDestroyItsClient) {
  auto client = makeClient(2);
  std::promise<void> executed;
  std::atomic<bool> isDone = false;
  auto second = std::make_unique<AliveCheck>();
  second->connectCompleteSignal([&, isExecuted = executed.get_future().share()](auto&, long) {
    isExecuted.wait();  // the test's own call has left the client
    client.reset();
    isDone = true;
  });
  auto first = std::make_unique<AliveCheck>();
  first->connectCompleteSignal([&](network::IWebServiceClient& sender, long) { sender.execute(std::move(second)); });
  client->execute(std::move(first));
  executed.set_value();
  EXPECT_TRUE(test::waitFor([&] { return isDone && service.openConnections() == 0; }, 1min));
}
