#include "zar/xmpp/stream/websocket/websocketclient.h"

#include <exception>
#include <utility>

#include <websocketpp/client.hpp>
#include <websocketpp/config/core_client.hpp>
#include <websocketpp/utf8_validator.hpp>

namespace ws = websocketpp;

using Endpoint = ws::client<ws::config::core_client>;

namespace {

constexpr std::size_t kLargestMessage = 16 << 20;

}  // namespace

struct ZarXmppWebSocketClient::Library {
  Endpoint endpoint;
  Endpoint::connection_ptr connection;
  std::vector<std::string> messages;
  State state = State::Opening;
  std::string reason;
};

ZarXmppWebSocketClient::ZarXmppWebSocketClient(const std::string& uri, const std::string& subprotocol, std::string& out)
    : library_(new Library) {
  Library& library = *library_;
  library.endpoint.clear_access_channels(ws::log::alevel::all);
  library.endpoint.clear_error_channels(ws::log::elevel::all);
  library.endpoint.set_max_message_size(kLargestMessage);
  library.endpoint.set_secure(true);  // or else "wss:" is refused; the owner sees to the encryption
  ws::lib::error_code error;
  library.connection = library.endpoint.get_connection(uri, error);
  if (error) return;
  Endpoint::connection_type& connection = *library.connection;
  connection.add_subprotocol(subprotocol, error);
  connection.set_write_handler([&out](const ws::connection_hdl&, const char* data, std::size_t size) {
    out.append(data, size);
    return ws::lib::error_code();
  });
  connection.set_open_handler([&library](const ws::connection_hdl&) { library.state = State::Open; });
  connection.set_message_handler([&library](const ws::connection_hdl&, const Endpoint::message_ptr& message) {
    library.messages.push_back(std::move(message->get_raw_payload()));
  });
  const auto end = [&library](const ws::connection_hdl&) {
    library.state = State::Closed;
    library.reason = library.connection->get_ec().message();
  };
  connection.set_fail_handler(end);
  connection.set_close_handler(end);
}

// A connection holds references to itself until it has ended, and its handlers use the library. So it ends first.
ZarXmppWebSocketClient::~ZarXmppWebSocketClient() {
  if (library_->connection) library_->connection->eof();
}

bool ZarXmppWebSocketClient::begin() {
  if (library_->connection) library_->endpoint.connect(library_->connection);
  return library_->connection != nullptr;
}

void ZarXmppWebSocketClient::received(const char* data, std::size_t size) {
  library_->connection->read_all(data, size);
}

std::vector<std::string> ZarXmppWebSocketClient::takeMessages() { return std::exchange(library_->messages, {}); }

bool ZarXmppWebSocketClient::send(const std::string& message) {
  return library_->state == State::Open && !library_->connection->send(message, ws::frame::opcode::text);
}

ZarXmppWebSocketClient::State ZarXmppWebSocketClient::state() const { return library_->state; }
std::string ZarXmppWebSocketClient::reason() const { return library_->reason; }
