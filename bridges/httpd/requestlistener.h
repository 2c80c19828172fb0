// The local HTTP listener, through which a browser reaches the application. requests.h says what it serves.
#pragma once

#include <chrono>
#include <cstdint>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "bridges/httpd/eventsink.h"

namespace libktlitehttpd {

enum class KtHTTPD_START : std::int32_t { OK = 0, IPV4_ERROR = 1, IPV6_ERROR = 2 };

/// Every operation, the destructor too, may be called from any thread and from inside the sink.
class RequestListener {
 public:
  /// A connection is closed when it has not brought its request within `requestTime`.
  static boost::shared_ptr<RequestListener> createInstance(
      std::chrono::milliseconds requestTime = std::chrono::seconds(10));

  /// Stops.
  virtual ~RequestListener() = default;

  virtual void setEventSink(boost::weak_ptr<IKtHttpdEventSink> sink) = 0;

  /// Listens on 127.0.0.1 and, where this computer has it, on ::1. One that listens already moves to this port. After
  /// an error everything is as it was before. Throws when the process is out of threads or descriptors.
  virtual KtHTTPD_START start(std::uint16_t port) = 0;

  /// The port is free on return. A request that is in the sink still gets its answer; it is waited for two seconds at
  /// most, as the sink may itself be waiting for the caller.
  virtual void stop() = 0;
};

}  // namespace libktlitehttpd
