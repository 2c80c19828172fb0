// A client in front of a whole meeting service on this machine: web API over TLS, signalling over WebSockets, and the
// simulated conference in place of the conferencing stack.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <string>
#include <vector>

#include <boost/make_shared.hpp>

#include "base/tls/trust.h"
#include "ktlite/ktclient.h"
#include "loopback/service.h"
#include "loopback/signalling/signalling.h"
#include "src/ktclientimpl/ktclientimpl.h"
#include "tests/kit/files.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "tests/simulation/conference.h"
#include "tests/src/ktclientimpl/application.h"

namespace test {

class ClientTest : public testing::Test {
 protected:
  ClientTest() {
    ovra5::tls::trustAlso(service.authorityFile());
    conference.reset();
    ovra5::KtClient::initialize(log.path().c_str(), KT_LOG_DEBUG, "none", 1, 1u << 30, 1, KT_PLATFORM_DEFAULT);
    client = ovra5::createClient(clock);
    client->setClientEventSink(application);
  }
  ~ClientTest() override {
    endSilence();
    if (client) client->stopLogic();
    client.reset();
    EXPECT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
    ovra5::KtClient::finalize();
  }

  /// The service takes its time over an action until `endSilence`.
  void keepSilent(const std::string& action) {
    silent.push_back(action);
    service.script(action, [until = silenceOver](const loopback::Request&) {
      until.wait();
      return loopback::Answer{.status = 503};
    });
  }
  void endSilence() {
    for (const auto& action : silent) service.script(action, {});
    if (!silent.empty()) silence.set_value();
    silent.clear();
  }

  bool beginSession(const std::string& room = "room-1") {
    return client->beginSession(service.meetingUrl().c_str(), service.invite(room).c_str(), "1.0") == KT_SUCCESS;
  }
  /// With a session of its own.
  void join(const std::string& room = "room-1", const boost::shared_ptr<KtPassword_tag>& password = {}) {
    application->clear();
    ASSERT_TRUE(beginSession(room));
    ASSERT_TRUE(application->waitFor("ready"));
    ASSERT_EQ(client->joinConference("Ada", password), KT_SUCCESS);
  }

  const ScratchFolder log;
  std::promise<void> silence;
  std::shared_future<void> silenceOver = silence.get_future().share();
  std::vector<std::string> silent;
  loopback::Service service;
  loopback::Signalling signalling{service.meetings(), service.tls()};
  simulation::Conference& conference = simulation::Conference::instance();
  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();  // nothing runs out by itself
  const boost::shared_ptr<Application> application = boost::make_shared<Application>();
  boost::shared_ptr<ovra5::KtClient> client;
};

}  // namespace test
