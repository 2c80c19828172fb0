#pragma once

#include <functional>

#include <boost/beast/websocket/stream.hpp>

#include "platform/websocket/wire.h"

namespace ovra5::platform::websocket {

/// The library's stream of messages, for clients and for servers.
using Frames = boost::beast::websocket::stream<Wire, false>;

// What both do with it, compiled once: each operation takes seconds. Buffers must live until `done` is called.

void readSome(Frames& frames, boost::asio::mutable_buffer into, Wire::Done done);
void sendMessage(Frames& frames, boost::asio::const_buffer message, Wire::Done done);
/// Also while a message is being sent.
void sendPing(Frames& frames, std::function<void(const boost::system::error_code&)> done);
void sendClose(Frames& frames, const boost::beast::websocket::close_reason& reason,
               std::function<void(const boost::system::error_code&)> done);

}  // namespace ovra5::platform::websocket
