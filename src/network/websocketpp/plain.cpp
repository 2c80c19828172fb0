#include "src/network/websocketpp/connection.h"

namespace ovra5::core::network::utilities::websocketpp {

std::shared_ptr<StartableConnection> makePlainConnection(const std::shared_ptr<Endpoints>& endpoints,
                                                         const std::shared_ptr<ws::uri>& uri) {
  return makeConnection(endpoints, endpoints->plain, uri).first;
}

}  // namespace ovra5::core::network::utilities::websocketpp
