// A client's end of a WebSocket without a socket: its owner carries the bytes. Plain C++17, as the library behind it
// demands.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

class ZarXmppWebSocketClient {
 public:
  enum class State { Opening, Open, Closed };

  /// What is to be sent is appended to `out`, also within `begin` and `received`.
  ZarXmppWebSocketClient(const std::string& uri, const std::string& subprotocol, std::string& out);
  ~ZarXmppWebSocketClient();

  /// False when the address isn't one.
  bool begin();
  void received(const char* data, std::size_t size);
  /// Whole messages that have arrived since the last call.
  std::vector<std::string> takeMessages();
  /// As one message of text. False when it isn't open, or this is no UTF-8.
  bool send(const std::string& message);

  State state() const;
  /// Why it has closed.
  std::string reason() const;

 private:
  struct Library;
  const std::unique_ptr<Library> library_;
};
