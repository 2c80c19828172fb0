#include "src/network/websocketpp/connection.h"

namespace ovra5::core::network::utilities::websocketpp {

std::shared_ptr<StartableConnection> makeSecureConnection(const std::shared_ptr<Endpoints>& endpoints,
                                                          const std::shared_ptr<ws::uri>& uri) {
  const auto [connection, wrapped] = makeConnection(endpoints, endpoints->secure, uri);
  wrapped->get_socket().set_verify_callback(boost::asio::ssl::host_name_verification(uri->get_host()));
  return connection;
}

}  // namespace ovra5::core::network::utilities::websocketpp
