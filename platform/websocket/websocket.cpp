#include "platform/websocket/websocket.h"

#include <openssl/evp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <cstdlib>
#include <deque>
#include <system_error>

#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>

#include "platform/network/addresswatch.h"
#include "platform/network/keepalive.h"
#include "platform/thread/thread.h"
#include "platform/websocket/connect.h"
#include "platform/websocket/frames.h"

namespace ovra5::platform::websocket {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace ws = beast::websocket;
using beast::http::field;
using boost::system::error_code;

constexpr std::chrono::seconds kStepLimit(5);
constexpr std::size_t kPieceSize = 128 << 10;

std::string basicAuthorization(const Login& login) {
  const std::string pair = login.user + ':' + login.password;
  std::string text((pair.size() + 2) / 3 * 4, '\0');
  EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), reinterpret_cast<const unsigned char*>(pair.data()),
                  static_cast<int>(pair.size()));
  return "Basic " + text;
}

/// One header may list several challenges and their parameters, with commas between them all.
bool offersBasic(std::string_view header) {
  bool isQuoted = false, isAtStart = true;
  for (std::size_t at = 0; at < header.size(); ++at) {
    if (header[at] == ' ') continue;
    if (std::exchange(isAtStart, false)) {
      const auto word = header.substr(at, header.find_first_of(" ,", at) - at);
      if (beast::iequals({word.data(), word.size()}, "Basic")) return true;
    }
    if (header[at] == '\\') {
      ++at;
    } else if (header[at] == '"') {
      isQuoted = !isQuoted;
    } else if (header[at] == ',') {
      isAtStart = !isQuoted;
    }
  }
  return false;
}

Answer answerOf(const ws::response_type& response) {
  Answer answer{.status = response.result_int()};
  for (const auto& header : response) {
    const auto value = header.value();
    if (header.name() == field::www_authenticate && offersBasic({value.data(), value.size()}))
      answer.schemes.insert(Scheme::Basic);
  }
  return answer;
}

/// RFC 6455, section 7.4. 1005 stands for a frame without a code.
bool fitsCloseFrame(int code, const std::string& reason) {
  if (code == ws::close_code::no_status) return reason.empty();
  const bool isDefined = (code >= 1000 && code <= 1003) || (code >= 1007 && code <= 1014);
  return (isDefined || (code >= 3000 && code <= 4999)) && reason.size() <= ws::reason_string().max_size();
}

}  // namespace

/// What happens on the socket's thread, which keeps this object until the loop has stopped. No handler runs after that.
class Socket::Worker final : public ZarAddressWatch::Listener, public std::enable_shared_from_this<Worker> {
 public:
  using Listener = websocket::Listener;  // not the watch's

  Worker(std::weak_ptr<Listener> listener, ApplyTrust applyTrust, std::chrono::milliseconds pingInterval)
      : listener_(std::move(listener)), applyTrust_(std::move(applyTrust)), pingInterval_(pingInterval) {}

  // From any thread.

  template <class... Args>
  void post(void (Worker::*step)(Args...), Args... args) {
    asio::post(loop_, [this, step, ... args = std::move(args)]() mutable { (this->*step)(std::move(args)...); });
  }

  void drop() {
    isDropped_ = true;
    asio::post(loop_, [this] {
      if (!isClosing_) loop_.stop();
    });
  }

  // On the thread.

  void run() {
    try {
      const auto work = asio::make_work_guard(loop_);
      loop_.run();
    } catch (const boost::system::system_error& e) {
      stopOnError(e.code());
    } catch (...) {
      stopOnError(asio::error::no_recovery);
    }
    stream_.reset();
  }

  void sendRequest(Request request) {
    stream_.reset();
    request_ = std::move(request);
    const auto result = connectToServer(request_, isDropped_);
    if (const auto* const error = std::get_if<error_code>(&result)) return void(stopOnError(*error));
    if (const auto* const refusal = std::get_if<Answer>(&result)) return tell(&Listener::onRefused, *refusal);
    adopt(std::get<int>(result));
    request_.isSecure ? secure() : upgrade();
  }

  void send(std::string payload, bool isText) {
    if (isClosing_) return;
    if (unsent_ > kMostUnsent) return void(stopOnError(asio::error::no_buffer_space));
    unsent_ += payload.size();
    queue_.push_back({std::move(payload), isText});
    if (queue_.size() == 1) writeNext();
  }

  void close(ws::close_reason reason) {
    if (!beginClosing()) return;
    closeReason_ = reason;
    if (queue_.empty()) writeNext();
  }

 private:
  struct Outgoing {
    std::string payload;
    bool isText;
  };

  template <class... Parameters, class... Args>
  void tell(void (Listener::*event)(Parameters...), const Args&... args) {
    if (isClosing_ || isDropped_) return;
    if (const auto listener = listener_.lock()) (*listener.*event)(args...);
  }

  /// Any error is the end. False when there is none.
  bool stopOnError(const error_code& error) {
    if (!error) return false;
    loop_.stop();
    tell(&Listener::onError, error);
    return true;
  }

  void limitStep() {
    timer_.expires_after(kStepLimit);
    timer_.async_wait([this](const error_code&) {
      if (timer_.expiry() <= asio::steady_timer::clock_type::now()) stopOnError(asio::error::timed_out);
    });
  }
  void liftLimit() { timer_.expires_at(asio::steady_timer::time_point::max()); }

  void adopt(int socket) {
    sockaddr_storage own{};
    socklen_t size = sizeof own;
    getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size);
    enableKeepalive(socket);
    error_code error;
    auto& tcp = stream_.emplace(loop_).next_layer().tcp;
    tcp.assign(own.ss_family == AF_INET6 ? asio::ip::tcp::v6() : asio::ip::tcp::v4(), socket, error);
    if (error) {
      ::close(socket);
      throw boost::system::system_error(error);
    }
    const auto local = tcp.local_endpoint(error).address(), remote = tcp.remote_endpoint(error).address();
    if (!local.is_loopback()) addresses_->add(local.to_string(), remote.to_string(), weak_from_this());
  }

  void addressLost() override { post(&Worker::breakOff); }
  void breakOff() {
    error_code alreadyGone;
    if (stream_) stream_->next_layer().tcp.shutdown(asio::socket_base::shutdown_both, alreadyGone);
  }

  void secure() {
    asio::ssl::context context(asio::ssl::context::tls_client);  // the stream keeps what it needs of it
    applyTrust_(context.native_handle());
    auto& wire = stream_->next_layer();
    auto& tls = wire.tls.emplace(wire.tcp, context);
    tls.set_verify_callback(asio::ssl::host_name_verification(request_.host));
    error_code isName;
    asio::ip::make_address(request_.host, isName);
    if (isName) SSL_set_tlsext_host_name(tls.native_handle(), request_.host.c_str());
    limitStep();
    tls.async_handshake(tls.client, [this](const error_code& error) {
      if (!stopOnError(error)) upgrade();
    });
  }

  void upgrade() {
    stream_->set_option(ws::stream_base::decorator([this](ws::request_type& request) {
      request.set(field::user_agent, request_.userAgent);
      for (const auto& [name, value] : request_.headers) request.insert(name, value);
      if (request_.serverLogin) request.set(field::authorization, basicAuthorization(*request_.serverLogin));
    }));
    limitStep();
    const auto host = ZarUrlFormat({.host = request_.host, .port = request_.port});
    stream_->async_handshake(response_, host, request_.resource, [this](const error_code& error) {
      liftLimit();
      if (error == ws::error::upgrade_declined) return tell(&Listener::onRefused, answerOf(response_));
      if (!stopOnError(error)) upgraded();
    });
    tell(&Listener::onRequestSent);
  }

  void upgraded() {
    stream_->auto_fragment(false);
    stream_->read_message_max(0);  // no limit: messages are passed on in pieces
    // Reports the peer's close frame as it arrives. The read ends only after the answer is sent, and with another error
    // if the peer has disconnected without waiting for that.
    stream_->control_callback([this](ws::frame_type type, beast::string_view text) {
      if (type != ws::frame_type::close) return;
      const int code = stream_->reason() ? stream_->reason().code : int{ws::close_code::no_status};
      tell(&Listener::onPeerClosed, code, std::string(text));
      closeReason_.reset();  // the library answers
      beginClosing();
    });
    pingLater();
    tell(&Listener::onUpgraded);
    read();
  }

  void pingLater() {
    pingTimer_.expires_after(pingInterval_);
    pingTimer_.async_wait([this](const error_code&) {
      if (isClosing_) return;
      sendPing(*stream_, [this](const error_code& error) {
        if (!error) pingLater();
      });
    });
  }

  /// Goes on while closing: a peer that can't write may not read either.
  void read() {
    readSome(*stream_, asio::buffer(piece_), [this](const error_code& error, std::size_t size) {
      if (stopOnError(error)) return;
      const auto end = stream_->got_text() ? Piece::EndOfText : Piece::EndOfBinary;
      tell(&Listener::onReceived, std::string_view(piece_.data(), size),
           stream_->is_message_done() ? end : Piece::Fragment);
      read();
    });
  }

  void writeNext() {
    if (queue_.empty()) {
      if (closeReason_) sendClose(*stream_, *closeReason_, [this](const error_code&) { loop_.stop(); });
      return;
    }
    stream_->text(queue_.front().isText);
    sendMessage(*stream_, asio::buffer(queue_.front().payload), [this](const error_code& error, std::size_t) {
      // The read fails too, but first brings what has arrived, which may be the peer's close frame.
      if (error) return limitStep();
      unsent_ -= queue_.front().payload.size();
      queue_.pop_front();
      writeNext();
    });
  }

  /// False when that has begun already.
  bool beginClosing() {
    if (std::exchange(isClosing_, true)) return false;
    limitStep();
    return true;
  }

  const std::weak_ptr<Listener> listener_;
  const ApplyTrust applyTrust_;
  const std::chrono::milliseconds pingInterval_;
  const std::shared_ptr<ZarAddressWatch> addresses_ = std::make_shared<ZarAddressWatch>();
  std::atomic<bool> isDropped_ = false;
  asio::io_context loop_;  // one for a single thread would keep back what a handler posts until that returns
  asio::steady_timer timer_{loop_}, pingTimer_{loop_};
  Request request_;
  ws::response_type response_;
  std::optional<Frames> stream_;  // a new one for each request
  std::array<char, kPieceSize> piece_;
  std::deque<Outgoing> queue_;  // the first is being written
  std::size_t unsent_ = 0;      // bytes in the queue
  std::optional<ws::close_reason> closeReason_;
  bool isClosing_ = false;
};

bool isWanted() {
  const char* const wish = std::getenv("KTLITE_SYSTEM_WEBSOCKET");
  return wish && std::string_view(wish) == "1";
}

Socket::Socket(std::weak_ptr<Listener> listener, ApplyTrust applyTrust, std::chrono::milliseconds pingInterval)
    : worker_(std::make_shared<Worker>(std::move(listener), std::move(applyTrust), pingInterval)) {
  try {
    ZarThread::startAlone("kt-websocket", [worker = worker_] { worker->run(); });
  } catch (const std::system_error& e) {
    throw boost::system::system_error(e.code().value(), boost::system::system_category());
  }
}

Socket::~Socket() { worker_->drop(); }

void Socket::sendRequest(Request request) { worker_->post(&Worker::sendRequest, std::move(request)); }

void Socket::send(std::string payload, bool isText) { worker_->post(&Worker::send, std::move(payload), isText); }

bool Socket::close(int code, const std::string& reason) {
  if (!fitsCloseFrame(code, reason)) return false;
  const bool hasCode = code != ws::close_code::no_status;
  worker_->post(&Worker::close,
                hasCode ? ws::close_reason(static_cast<ws::close_code>(code), reason) : ws::close_reason());
  return true;
}

}  // namespace ovra5::platform::websocket
