#include "loopback/signalling/upgrade.h"

#include <memory>
#include <utility>

#include <boost/beast/http/read.hpp>
#include <boost/beast/http/write.hpp>

namespace loopback {

namespace http = boost::beast::http;
using boost::system::error_code;
using ovra5::platform::websocket::Frames;
using ovra5::platform::websocket::Wire;

void readUpgradeRequest(Wire& from, boost::beast::flat_buffer& buffer, UpgradeRequest& into, UpgradeDone done) {
  http::async_read(from, buffer, into, [done = std::move(done)](const error_code& error, std::size_t) { done(error); });
}

void accept(Frames& client, const UpgradeRequest& request, UpgradeDone done) {
  client.async_accept(request, std::move(done));
}

void refuse(Wire& client, http::status status, UpgradeDone done) {
  const auto response = std::make_shared<http::response<http::string_body>>(status, 11);
  response->prepare_payload();
  http::async_write(client, *response,
                    [response, done = std::move(done)](const error_code& error, std::size_t) { done(error); });
}

}  // namespace loopback
