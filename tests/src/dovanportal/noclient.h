#pragma once

#include "ktlite/webservice.h"

namespace test {

/// For handing a reply to a request that no client has run.
struct NoClient final : ovra5::core::network::IWebServiceClient {
  void setIdleConnectionTimeout(std::chrono::milliseconds) override {}
  void setProxySetting(ovra5::core::network::ProxySetting) override {}
  void execute(std::unique_ptr<ovra5::core::network::WebServiceRequestBase>) override {}
  void stop() override {}
};

}  // namespace test
