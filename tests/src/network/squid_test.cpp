// The system's back end through another maker's proxy.
#include "tests/kit/squid.h"

#include <gtest/gtest.h>

#include "tests/src/network/recordedconnection.h"
#include "tests/src/network/scriptedserver.h"

using test::RecordedConnection, test::ScriptedServer, test::Squid;

TEST(SystemWebSocket, LogsInAtSquid) {
  for (const auto scheme : {Squid::Scheme::Basic, Squid::Scheme::Digest, Squid::Scheme::Ntlm}) {
    SCOPED_TRACE(static_cast<int>(scheme));
    const Squid squid(scheme);
    const ScriptedServer server({ScriptedServer::kUpgrade}, test::frame(0x81, "hello"));
    test::network::WebsocketClient client(true);
    const auto with = [&](const char* password) {
      return [&squid, password](auto& connection) {
        connection.setProxy("http://127.0.0.1:" + std::to_string(squid.port()));
        connection.setProxyBasicAuth(Squid::kUser, password);
      };
    };
    if (scheme != Squid::Scheme::Ntlm) {  // there any password passes
      const RecordedConnection refused(client, server.address(), with("wrong"));
      EXPECT_TRUE(refused.has("close end")) << refused.events();
      EXPECT_EQ(refused.connection->getErrorCode().message(), "Invalid HTTP status.");
    }
    const RecordedConnection recorded(client, server.address(), with(Squid::kPassword));
    EXPECT_TRUE(recorded.has("open ")) << recorded.events() << recorded.connection->getErrorCode().message();
    EXPECT_TRUE(test::waitFor([&] { return recorded.messages() == RecordedConnection::Messages{{1, "hello"}}; }));
  }
}
