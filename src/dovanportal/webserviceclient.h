// The application's web client with the times that a test wants shorter.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "base/http/client.h"
#include "ktlite/webservice.h"
#include "platform/thread/thread.h"

namespace ovra5::core::network {

struct WebServiceClientOptions {
  std::chrono::milliseconds firstRetryDelay{500};  ///< doubled before each further one
  http::Limits limits{};                           ///< of each attempt
  /// How long the end of the client waits for a slot, which may itself wait for the thread that ends the client.
  std::chrono::milliseconds lastSlots = ZarThread::kPatience;
};

std::unique_ptr<WebServiceClient> createWebServiceClient(std::string baseUrl, unsigned threadCount,
                                                         const WebServiceClientOptions& options);

}  // namespace ovra5::core::network
