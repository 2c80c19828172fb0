// The application's web client with the times that a test wants shorter.
#pragma once

#include "base/http/client.h"
#include "ktlite/webservice.h"

namespace ovra5::core::network {

struct WebServiceClientOptions {
  std::chrono::milliseconds firstRetryDelay{500};  ///< doubled before each further one
  http::Limits limits{};
};

std::unique_ptr<WebServiceClient> createWebServiceClient(std::string baseUrl, unsigned threadCount,
                                                         const WebServiceClientOptions& options);

}  // namespace ovra5::core::network
