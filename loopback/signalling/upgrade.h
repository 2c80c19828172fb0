// How a client's WebSocket opens. These few calls take as long to compile as the rest of the service.
#pragma once

#include <functional>

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/string_body.hpp>

#include "platform/websocket/frames.h"

namespace loopback {

using UpgradeRequest = boost::beast::http::request<boost::beast::http::string_body>;
using UpgradeDone = std::function<void(const boost::system::error_code&)>;

// What they are given must live until `done` is called.

void readUpgradeRequest(ovra5::platform::websocket::Wire& from, boost::beast::flat_buffer& buffer, UpgradeRequest& into,
                        UpgradeDone done);
void accept(ovra5::platform::websocket::Frames& client, const UpgradeRequest& request, UpgradeDone done);
void refuse(ovra5::platform::websocket::Wire& client, boost::beast::http::status status, UpgradeDone done);

}  // namespace loopback
