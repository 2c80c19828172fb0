// Carries requests to the meeting service's web API and fills them with the replies.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/http/client.h"

namespace ovra5 {

class KtAPIsObject;

/// How a transfer ended. An HTTP error status is no failure: its body is read like any other.
struct DovanWebAccessResult_tag {
  enum : std::int32_t { Done, TransferFailed, NotJson };
  std::int32_t status = Done;
  std::string detail;     ///< libcurl's code in decimal, or what the JSON parser says
  std::string errorText;  ///< libcurl's words
};

/// The way to one meeting service. Cheap to make: all of them share their connections.
class KtClientEnv {
 public:
  /// The proxy setting may be empty; it is read anew for each request.
  KtClientEnv(std::string url, boost::shared_ptr<const http::ProxySetting> proxy, const http::Limits& limits = {});

  /// Blocks until the reply is in. After `Done` the request's `filled` tells whether the reply had all it needs.
  DovanWebAccessResult_tag send(KtAPIsObject& request) const;
  /// The same over connections of the caller's own, which it can abort.
  DovanWebAccessResult_tag send(KtAPIsObject& request, http::Client& web) const;

  /// Called once, on a thread of its own, after the request has been filled.
  using Completion = std::function<void(const DovanWebAccessResult_tag&)>;

  /// The same in the background. False when it could not be started; then `completion` is never called. This object
  /// may go while the request is under way.
  bool sendAsync(const boost::shared_ptr<KtAPIsObject>& request, Completion completion) const;

 private:
  /// What the thread of `sendAsync` does in place of `send`: the same, with other lines in the log and no exception.
  DovanWebAccessResult_tag load(KtAPIsObject& request) const;
  http::Reply post(const KtAPIsObject& request, http::Client& web) const;

  std::string url_;
  boost::shared_ptr<const http::ProxySetting> proxy_;
  http::Limits limits_;
};

}  // namespace ovra5
