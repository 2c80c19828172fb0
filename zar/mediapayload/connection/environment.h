// What all media connections of an endpoint run on.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/timer/clock.h"
#include "zar/rtp/transport/mediatransport.h"

struct ZarMediaEnvironment {
  using TransportFactory =
      std::function<std::shared_ptr<ZarMediaTransport>(ZarMediaTransportOptions, ZarMediaTransport::Events)>;

  std::shared_ptr<ovra5::Clock> clock{};
  bool usesIce = true;
  std::string stunServer{};  ///< "host" or "host:port"; empty for none
  /// A test puts a link of its own here.
  TransportFactory transports = ZarMediaTransportConstruct;
};
