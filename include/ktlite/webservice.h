// Web requests of the application: a client that runs them in the background, and what every request has in common.
// The requests themselves are in ktlite/dovanportal.h.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include <boost/signals2/signal.hpp>

#include "ktlite/export.h"

namespace ovra5::core::network {

class WebServiceRequestBase;
namespace utilities {
class WebServiceRequest;
}

/// An empty host means a direct connection. Whoever answers at the host's port can learn the password.
struct ProxySetting {
  std::string host;
  std::uint16_t port = 0;
  std::string user;
  std::string password;
};

/// What a slot of a request sees of the client that ran it, valid during the call: enough to send the next request.
struct IWebServiceClient {
  /// How long a connection stays open after its last request; 60 seconds at first.
  virtual void setIdleConnectionTimeout(std::chrono::milliseconds timeout) = 0;
  /// For requests that are executed afterwards.
  virtual void setProxySetting(ProxySetting proxy) = 0;
  /// Takes the request over; it reports through its signals, which must be connected before.
  virtual void execute(std::unique_ptr<WebServiceRequestBase> request) = 0;
  /// Running requests still finish. Waiting ones, and those executed later, are cancelled when the client goes.
  virtual void stop() = 0;

 protected:
  ~IWebServiceClient() = default;
};

/// A client of one web service. All operations may be called from any thread, also from the slots of a request, where
/// the client may even be destroyed.
class KTLITE_API WebServiceClient : public IWebServiceClient {
 public:
  /// Runs as many requests at a time as it has threads; without any it runs none. Certificates are always verified.
  static std::unique_ptr<WebServiceClient> createInstance(std::string baseUrl, unsigned threadCount);

  /// Waits until the running requests have ended, their retries included, then cancels the waiting ones in their order.
  /// With a server that has gone silent that takes minutes: each attempt is given up after 60 seconds without a byte. A
  /// slot that is still at work is waited for two seconds. After that, or when a slot destroys the client, the waiting
  /// requests are cancelled once that slot has returned.
  virtual ~WebServiceClient() = default;
};

/// A request under preparation. Copies refer to the same request; executing one of them takes it from all.
///
/// Every request ends with exactly one signal, on a thread of the client or, for the cancel signal, on the thread that
/// destroys the client. When a slot throws, the slots behind it aren't called, and the exception goes no further.
class KTLITE_API WebServiceRequestBase {
 public:
  using IoErrorSlot = boost::signals2::slot<void(IWebServiceClient&, const char* text)>;
  using CancelSlot = boost::signals2::slot<void()>;

  explicit WebServiceRequestBase(std::unique_ptr<utilities::WebServiceRequest> request);
  WebServiceRequestBase(const WebServiceRequestBase&) = default;
  WebServiceRequestBase& operator=(const WebServiceRequestBase&) = default;
  virtual ~WebServiceRequestBase() = default;

  /// No reply came in five attempts; `text` says why the last one failed.
  boost::signals2::connection connectIoErrorSignal(const IoErrorSlot& slot) const;
  /// The client was destroyed before it ran the request.
  boost::signals2::connection connectCancelSignal(const CancelSlot& slot) const;

  /// Takes the request out, for a client; null when that has happened before.
  std::unique_ptr<utilities::WebServiceRequest> release();

  /// The request behind this handle. Throws std::logic_error once it has been executed, and so do the operations that
  /// connect a slot or set a field.
  utilities::WebServiceRequest& unwrap() const;

 private:
  std::shared_ptr<std::unique_ptr<utilities::WebServiceRequest>> holder_;
};

}  // namespace ovra5::core::network
