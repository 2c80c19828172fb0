#include "src/network/websocket.h"

#include <utility>

#include "platform/websocket/websocket.h"
#include "src/network/websocketpp/core.h"
#include "src/network/winhttp/core.h"

namespace ovra5::core::network::utilities {
namespace {

std::shared_ptr<IWebSocketClientCore> makeCore(bool logsInAtProxy) {
  return logsInAtProxy || platform::websocket::isWanted() ? winHTTP::makeCore() : websocketpp::makeCore();
}

}  // namespace

WebsocketClient::WebsocketClient(bool logsInAtProxy) : WebsocketClient(makeCore(logsInAtProxy)) {}
WebsocketClient::WebsocketClient(std::shared_ptr<IWebSocketClientCore> core) : core_(std::move(core)) {}

std::shared_ptr<IWebsocketConnection> WebsocketClient::createConnection(const std::string& uri) {
  return core_->createConnection(uri);
}

void WebsocketClient::connect(const std::shared_ptr<IWebsocketConnection>& connection) { core_->connect(connection); }

}  // namespace ovra5::core::network::utilities
