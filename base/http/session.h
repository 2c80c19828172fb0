// One transfer at a time through libcurl. Only this module includes it.
#pragma once

#include <curl/curl.h>

#include <atomic>
#include <memory>

#include "base/http/client.h"

namespace ovra5::http {

/// An object of libcurl with the function that frees it.
template <auto release>
struct Release {
  void operator()(auto* object) const { release(object); }
};
template <class T, auto release>
using Owned = std::unique_ptr<T, Release<release>>;

/// A transfer handle with its open connections. The multi interface is there for its wake-up: an easy transfer would
/// notice an abort only after up to a second.
class Session {
 public:
  explicit Session(const tls::Authorities& authorities);

  /// Blocks until the reply is complete or the transfer has failed.
  Reply run(const Request& request);

  /// From any thread: the running transfer fails at once, and so does every later one.
  void abort();

 private:
  CURLcode transfer();

  tls::Authorities authorities_;
  Owned<CURLM, curl_multi_cleanup> multi_;
  Owned<CURL, curl_easy_cleanup> easy_;
  std::atomic<bool> isAborted_ = false;
};

}  // namespace ovra5::http
