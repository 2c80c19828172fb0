#include "platform/websocket/frames.h"

namespace ovra5::platform::websocket {

void readSome(Frames& frames, boost::asio::mutable_buffer into, Wire::Done done) {
  frames.async_read_some(into, std::move(done));
}

void sendMessage(Frames& frames, boost::asio::const_buffer message, Wire::Done done) {
  frames.async_write(message, std::move(done));
}

void sendPing(Frames& frames, std::function<void(const boost::system::error_code&)> done) {
  frames.async_ping({}, std::move(done));
}

void sendClose(Frames& frames, const boost::beast::websocket::close_reason& reason,
               std::function<void(const boost::system::error_code&)> done) {
  frames.async_close(reason, std::move(done));
}

}  // namespace ovra5::platform::websocket
