#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

#include <boost/shared_ptr.hpp>

#include "ktlite/asyncrequest.h"

namespace picojson {
class value;
}

namespace ovra5 {

/// The requests that wait for their ACK or NACK. Safe to use from several threads.
class SequenceController {
 public:
  /// Keeps the request (which may be empty) and gives its number. Numbers are never used again.
  std::uint32_t registerRequest(const boost::shared_ptr<IAsyncRequest>& request);
  /// The request that the data of an answer names; empty when none waits under that number. Throws when the data has no
  /// number.
  boost::shared_ptr<IAsyncRequest> popRequest(const picojson::value& data);
  using Waiting = std::unordered_map<double, boost::shared_ptr<IAsyncRequest>>;  ///< by the number as JSON holds it
  /// At the end of a session, when nobody will answer any more: the caller lets them go, without a lock.
  [[nodiscard]] Waiting forgetRequests();

 private:
  std::mutex mutex_;
  std::uint32_t next_ = 0;
  Waiting waiting_;
};

}  // namespace ovra5
