// What HttpdWrapper.cs imports. No exception crosses this border, in either direction.
#include <stdexcept>

#include <boost/make_shared.hpp>

#include "bridges/httpd/requestlistener.h"

namespace libktlitehttpdwrapper {

using namespace libktlitehttpd;

/// The application's sink as C# hands it over: a strong handle, and what can be done with it. An answer below zero
/// means that the sink threw.
struct ManagedSink {
  void* handle;
  std::int64_t (*alive)(void* handle);
  std::int64_t (*join)(void* handle, const JoinConferenceInfo* info);
  void (*free)(void* handle);
};

/// Owns the handle. The runtime attaches the calling thread by itself.
class KtHttpdEventSink final : public IKtHttpdEventSink {
 public:
  explicit KtHttpdEventSink(const ManagedSink& managed) : managed_(managed) {}
  KtHttpdEventSink(const KtHttpdEventSink&) = delete;
  KtHttpdEventSink& operator=(const KtHttpdEventSink&) = delete;
  ~KtHttpdEventSink() override { managed_.free(managed_.handle); }

  std::uint32_t onAliveResponse() override { return checked(managed_.alive(managed_.handle)); }
  bool onRequestJoinConfernce(const JoinConferenceInfo& info) override {
    return checked(managed_.join(managed_.handle, &info)) != 0;
  }

 private:
  static std::uint32_t checked(std::int64_t answer) {
    if (answer < 0) throw std::runtime_error("The application's sink failed");
    return static_cast<std::uint32_t>(answer);
  }

  const ManagedSink managed_;
};

/// The sink is released first, so that no request reaches it while the listener stops.
struct Bridge {
  boost::shared_ptr<RequestListener> listener = RequestListener::createInstance();
  boost::shared_ptr<KtHttpdEventSink> sink;
};

#pragma GCC visibility push(default)
extern "C" {

/// Null when there is no memory.
void* ktHttpdCreate() noexcept try { return new Bridge; } catch (const std::exception&) {
  return nullptr;
}

/// Takes over the sink's handle, unless it fails.
bool ktHttpdSetEventSink(void* bridge, const ManagedSink* managed) noexcept try {
  auto& [listener, sink] = *static_cast<Bridge*>(bridge);
  sink = boost::make_shared<KtHttpdEventSink>(*managed);
  listener->setEventSink(sink);
  return true;
} catch (const std::exception&) {
  return false;
}

/// A KtHTTPD_START, or -1 when the process is out of threads or descriptors.
std::int32_t ktHttpdStart(void* bridge, std::uint16_t port) noexcept try {
  return static_cast<std::int32_t>(static_cast<Bridge*>(bridge)->listener->start(port));
} catch (const std::exception&) {
  return -1;
}

void ktHttpdStop(void* bridge) noexcept { static_cast<Bridge*>(bridge)->listener->stop(); }

void ktHttpdRelease(void* bridge) noexcept { delete static_cast<Bridge*>(bridge); }
}
#pragma GCC visibility pop

}  // namespace libktlitehttpdwrapper
