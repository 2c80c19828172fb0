#include "loopback/signalling/opening.h"

#include <memory>
#include <utility>

#include <boost/beast/http/read.hpp>
#include <boost/beast/http/write.hpp>

namespace loopback {

namespace http = boost::beast::http;
using boost::system::error_code;
using ovra5::platform::websocket::Frames;
using ovra5::platform::websocket::Wire;

void readOpening(Wire& from, boost::beast::flat_buffer& buffer, Opening& into, Opened done) {
  http::async_read(from, buffer, into, [done = std::move(done)](const error_code& error, std::size_t) { done(error); });
}

void accept(Frames& visitor, const Opening& opening, Opened done) { visitor.async_accept(opening, std::move(done)); }

void refuse(Wire& visitor, http::status status, Opened done) {
  const auto response = std::make_shared<http::response<http::string_body>>(status, 11);
  response->prepare_payload();
  http::async_write(visitor, *response,
                    [response, done = std::move(done)](const error_code& error, std::size_t) { done(error); });
}

}  // namespace loopback
