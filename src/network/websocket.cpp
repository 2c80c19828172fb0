#include "src/network/websocket.h"

#include <utility>

#include "src/network/websocketpp/core.h"

namespace ovra5::core::network::utilities {
namespace {

// The place to choose a back end: platforms with WebSockets of their own come first.
std::shared_ptr<IWebSocketClientCore> makeCore() { return websocketpp::makeCore(); }

}  // namespace

WebsocketClient::WebsocketClient() : WebsocketClient(makeCore()) {}
WebsocketClient::WebsocketClient(std::shared_ptr<IWebSocketClientCore> core) : m_core(std::move(core)) {}

std::shared_ptr<IWebsocketConnection> WebsocketClient::createConnection(const std::string& uri) {
  return m_core->createConnection(uri);
}

void WebsocketClient::connect(const std::shared_ptr<IWebsocketConnection>& connection) { m_core->connect(connection); }

}  // namespace ovra5::core::network::utilities
