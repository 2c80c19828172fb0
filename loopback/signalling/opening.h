// How a visitor's WebSocket opens. These few calls take as long to compile as the rest of the service.
#pragma once

#include <functional>

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/string_body.hpp>

#include "platform/websocket/frames.h"

namespace loopback {

using Opening = boost::beast::http::request<boost::beast::http::string_body>;
using Opened = std::function<void(const boost::system::error_code&)>;

// What they are given must live until `done` is called.

void readOpening(ovra5::platform::websocket::Wire& from, boost::beast::flat_buffer& buffer, Opening& into, Opened done);
void accept(ovra5::platform::websocket::Frames& visitor, const Opening& opening, Opened done);
void refuse(ovra5::platform::websocket::Wire& visitor, boost::beast::http::status status, Opened done);

}  // namespace loopback
