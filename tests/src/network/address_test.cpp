// This computer loses the address from which a connection was made.
#include <gtest/gtest.h>

#include "loopback/service.h"
#include "loopback/signalling/signalling.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/process.h"
#include "tests/src/network/recordedconnection.h"

TEST(WebSocket, EndsAtOnceWhenItsAddressIsLost) {
  ASSERT_TRUE(test::isInOwnNetwork());
  test::run({"ip", "addr", "add", "10.77.0.1/32", "dev", "lo"});
  setenv("KTLITE_LOOPBACK_HOST", "10.77.0.1", true);
  loopback::Service service;
  loopback::Signalling signalling(service.meetings(), service.tls());
  service.meetings().with([](loopback::State& state) { state.visitors.emplace_back().token = "t"; });

  test::network::WebsocketClient client;
  const test::RecordedConnection recorded(client, signalling.address() + "m/?pid=p&token=t");
  ASSERT_TRUE(recorded.has("open ")) << recorded.events();
  test::run({"ip", "addr", "del", "10.77.0.1/32", "dev", "lo"});
  // The system reports the lost address. Time-outs would take most of a minute.
  EXPECT_TRUE(test::waitFor([&] { return recorded.events() == "open close end"; }, std::chrono::seconds(10)))
      << recorded.events();
}
