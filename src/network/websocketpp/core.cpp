#include "src/network/websocketpp/core.h"

#include <cerrno>

#include "base/tls/trust.h"
#include "platform/thread/thread.h"
#include "src/network/websocketpp/connection.h"

namespace ovra5::core::network::utilities::websocketpp {
namespace {

namespace ssl = boost::asio::ssl;

// The user agent that the meeting service sees, whichever release of the library is installed.
constexpr char kUserAgent[] = "WebSocket++/0.8.1";

// An empty pointer makes the library refuse the connection.
std::shared_ptr<ssl::context> makeTlsContext() {
  try {
    auto context = std::make_shared<ssl::context>(ssl::context::tls_client);
    context->set_options(ssl::context::default_workarounds | ssl::context::single_dh_use);
    tls::applyTrust(context->native_handle());
    return context;
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "No TLS for WebSocket connections: %s", e.what());
    return nullptr;
  }
}

template <class Endpoint>
void prepare(boost::asio::io_context& loop, Endpoint& endpoint) {
  endpoint.clear_access_channels(ws::log::alevel::all);
  endpoint.clear_error_channels(ws::log::elevel::all);
  error_code error;
  endpoint.init_asio(&loop, error);
  throwIf(error);
  endpoint.start_perpetual();
  endpoint.set_user_agent(kUserAgent);
  endpoint.set_max_message_size(kLongestMessage);
}

/// Owns the thread that runs the endpoints' loop.
class WebSocketClientCore final : public IWebSocketClientCore {
 public:
  explicit WebSocketClientCore(std::chrono::milliseconds pingInterval)
      : endpoints_(std::make_shared<Endpoints>(pingInterval)) {
    thread_ = ZarThread("kt-websocket", endpoints_, [](Endpoints& endpoints) {
      while (!endpoints.loop.stopped()) {
        try {
          endpoints.loop.run();
        } catch (const std::exception& e) {
          KT_LOG(logLevel::Error, "The WebSocket loop caught: %s", e.what());
        }
      }
    });
  }

  ~WebSocketClientCore() override {
    endpoints_->loop.stop();
    if (!thread_.end()) logStuckHandler();
  }

  std::shared_ptr<IWebsocketConnection> createConnection(const std::string& uri) override {
    const auto parsed = std::make_shared<ws::uri>(uri);
    if (parsed->get_valid() && parsed->get_scheme() == "ws") return makePlainConnection(endpoints_, parsed);
    if (parsed->get_valid() && parsed->get_scheme() == "wss") return makeSecureConnection(endpoints_, parsed);
    refuse(ws::error::invalid_uri);
  }

  void connect(const std::shared_ptr<IWebsocketConnection>& connection) override {
    std::static_pointer_cast<StartableConnection>(connection)->connect();
  }

  void setUserAgent(const std::string& userAgent) override {
    endpoints_->plain.set_user_agent(userAgent);
    endpoints_->secure.set_user_agent(userAgent);
  }

 private:
  const std::shared_ptr<Endpoints> endpoints_;
  ZarThread thread_;
};

}  // namespace

Endpoints::Endpoints(std::chrono::milliseconds pingInterval_) : pingInterval(pingInterval_) {
  secure.set_tls_init_handler([](const ws::connection_hdl&) { return makeTlsContext(); });
  prepare(loop, plain);
  prepare(loop, secure);
}

void checkMessage(const std::string& payload, int opcode) {
  constexpr int kFirstControlOpcode = ws::frame::opcode::close;
  if (opcode < 0 || opcode >= kFirstControlOpcode) refuse(ws::processor::error::invalid_opcode);
  if (opcode == ws::frame::opcode::text) checkText(payload);
}

void checkClose(int code, const std::string& reason) {
  namespace status = ws::close::status;
  const auto value = static_cast<status::value>(code);
  if (value == status::no_status && !reason.empty()) refuse(ws::processor::error::reason_requires_code);
  if (status::reserved(value)) refuse(ws::processor::error::reserved_close_code);
  if (value != code || (status::invalid(value) && value != status::no_status)) {
    refuse(ws::processor::error::invalid_close_code);
  }
}

std::shared_ptr<IWebSocketClientCore> makeCore(std::chrono::milliseconds pingInterval) {
  // The library notes the byte order at the first call, without a lock.
  [[maybe_unused]] static const auto noted = ::websocketpp::lib::net::_htonll(0);
  return std::make_shared<WebSocketClientCore>(pingInterval);
}

}  // namespace ovra5::core::network::utilities::websocketpp

void ovra5::core::network::utilities::checkText(const std::string& text) {
  if (!::websocketpp::utf8_validator::validate(text))
    throw boost::system::system_error(EILSEQ, boost::system::system_category());
}
