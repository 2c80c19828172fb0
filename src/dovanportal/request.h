// A request as the client runs it: where it goes, what it carries, and the signals by which it reports.
#pragma once

#include <string>
#include <utility>

#include "base/http/client.h"
#include "base/log/log.h"
#include "ktlite/webservice.h"

namespace ovra5::core::network::utilities {

/// Raises the signal. When a slot of the application throws, the slots behind it aren't called.
template <class Signal, class... Arguments>
void emit(const Signal& signal, Arguments&&... arguments) {
  try {
    signal(std::forward<Arguments>(arguments)...);
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "A slot of a web request failed : %s", e.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "A slot of a web request failed");
  }
}

/// The client ends each request with exactly one of `onResponse`, `onIoError` and `onCancel`, then destroys it.
class WebServiceRequest {
 public:
  explicit WebServiceRequest(std::string path) : path(std::move(path)) {}
  virtual ~WebServiceRequest() = default;

  /// Without content the request is a GET.
  virtual http::Body createContent() const { return {}; }

  /// A reply came, whatever its status.
  virtual void onResponse(IWebServiceClient& client, long status, const std::string& body) = 0;
  void onIoError(IWebServiceClient& client, const char* text) const { emit(ioError, client, text); }
  void onCancel() const { emit(cancelled); }

  const std::string path;
  boost::signals2::signal<void(IWebServiceClient&, const char*)> ioError;
  boost::signals2::signal<void()> cancelled;
};

}  // namespace ovra5::core::network::utilities
