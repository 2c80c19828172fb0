// The application's web client against the loopback portal.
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
using namespace std::chrono_literals;

namespace {

class Portal : public testing::Test {
 protected:
  Portal() { ovra5::tls::trustAlso(service.authorityFile()); }
  ~Portal() override { ovra5::tls::trustAlso({}); }

  std::unique_ptr<network::WebServiceClient> makeClient(unsigned threads) const {
    return network::createWebServiceClient(service.portalUrl() + "/", threads, {.firstRetryDelay = 10ms});
  }

  /// The reply, or an exception that says which other signal came.
  template <class Action>
  typename Action::Response run(network::WebServiceClient& client, Action action) {
    std::promise<typename Action::Response> reply;
    const auto fail = [&](const std::string& why) {
      reply.set_exception(std::make_exception_ptr(std::runtime_error(why)));
    };
    action.connectCompleteSignal([&](auto&, long, const auto& response) { reply.set_value(response); });
    action.connectApiErrorSignal([&](auto&, long, const auto& error) { fail(error.errorCd); });
    action.connectParseErrorSignal([&](auto&, long, const auto& body) { fail("parse error: " + body); });
    action.connectIoErrorSignal([&](auto&, const char* text) { fail(text); });
    client.execute(std::make_unique<Action>(action));
    return reply.get_future().get();
  }

  loopback::Service service;
};

}  // namespace

TEST_F(Portal, SignsInLooksAroundAndStartsAMeeting) {
  const auto client = makeClient(2);
  EXPECT_THROW(run(*client, user::ActionLoginWithAccount("key", "user", "wrong", "")), std::runtime_error);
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
  const std::string content = std::string(300'000, 'x') + "\r\n\0--end", path = folder / "engine.log";
  test::writeFile(path, content);
  run(*client, user::ActionUploadClientLog("s", -1, path));
  const auto sent = service.requests().back();
  EXPECT_TRUE(sent.contentType.starts_with("multipart/form-data")) << sent.contentType;
  EXPECT_EQ(sent.parameters.at("type"), "-1");
  EXPECT_EQ(sent.parameters.at("log_file.filename"), path);
  EXPECT_EQ(sent.parameters.at("log_file"), content);
  EXPECT_THROW(run(*client, user::ActionUploadClientLog("s", 1, "/no/such.log")), std::runtime_error);

  // The log of the running engine goes on growing while it is sent.
  std::jthread writer([&](const std::stop_token& end) {
    for (std::ofstream log(path, std::ios::app); !end.stop_requested();) log << "one more line" << std::endl;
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
  EXPECT_THROW(run(*client, user::ActionGetBoxPlan("")), std::runtime_error);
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

TEST_F(Portal, ManyRequestsShareTheConnectionsOfTheWorkers) {
  const auto client = makeClient(4);
  std::atomic<int> answered = 0;
  for (int i = 0; i < 200; ++i) {
    auto request = std::make_unique<user::ActionGetCountryList>();
    request->connectCompleteSignal([&](auto&, long, const auto&) { ++answered; });
    client->execute(std::move(request));
  }
  ASSERT_TRUE(test::waitFor([&] { return answered == 200; }));
  EXPECT_LE(service.connections(), 4);
}

TEST_F(Portal, ItsEndFinishesWhatRunsAndCancelsWhatWaits) {
  service.script("action_get_country_list", [](const auto&) {
    return loopback::Answer{.body = R"({"status":1,"data":{"country_list":[]}})", .delay = 200ms};
  });
  std::atomic<int> answered = 0;
  std::string cancelled;
  auto client = makeClient(50);
  const auto execute = [&](char name) {
    auto request = std::make_unique<user::ActionGetCountryList>();
    request->connectCompleteSignal([&](auto&, long, const auto&) { ++answered; });
    request->connectCancelSignal([&, name] { cancelled += name; });
    client->execute(std::move(request));
  };
  for (int i = 0; i < 50; ++i) execute('-');
  ASSERT_TRUE(test::waitFor([&] { return service.requests().size() == 50; }));
  client->stop();
  for (const char name : {'a', 'b', 'c'}) execute(name);
  client.reset();
  EXPECT_EQ(answered, 50);
  EXPECT_EQ(cancelled, "abc");

  // Neither a silent server nor a slot that waits for this thread holds up the end, and every request hears of it.
  service.script("action_get_country_list", [](const auto&) { return loopback::Answer{.delay = 1min}; });
  client = network::createWebServiceClient(service.portalUrl(), 51, {.lastReplies = 200ms, .lastSlots = 300ms});
  std::atomic<int> ended = 0;
  for (int i = 0; i < 50; ++i) {
    auto request = std::make_unique<user::ActionGetCountryList>();
    request->connectIoErrorSignal([&](auto&, const char*) { ++ended; });
    client->execute(std::move(request));
  }
  std::promise<void> clientIsGone;
  auto stubborn = std::make_unique<AliveCheck>();
  stubborn->connectCompleteSignal([&](auto&, long) {
    clientIsGone.get_future().wait();
    ++ended;
  });
  client->execute(std::move(stubborn));
  ASSERT_TRUE(test::waitFor([&] { return service.requests().size() == 50 + 51; }));
  const auto begin = std::chrono::steady_clock::now();
  client.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 5s);
  clientIsGone.set_value();
  EXPECT_TRUE(test::waitFor([&] { return ended == 51; }));

  // A slot may send the next request through its client, and may even destroy the client.
  client = makeClient(2);
  std::promise<void> done;
  auto first = std::make_unique<AliveCheck>();
  first->connectCompleteSignal([&](network::IWebServiceClient& sender, long) {
    auto second = std::make_unique<AliveCheck>();
    second->connectCompleteSignal([&](auto&, long) {
      client.reset();
      done.set_value();
    });
    sender.execute(std::move(second));
  });
  client->execute(std::move(first));
  EXPECT_EQ(done.get_future().wait_for(10s), std::future_status::ready);
}
