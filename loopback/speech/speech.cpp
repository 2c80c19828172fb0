#include "loopback/speech/speech.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include "loopback/journal.h"
#include "loopback/listener.h"
#include "loopback/speech/session.h"

namespace loopback {
namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;
namespace websocket = boost::beast::websocket;
using Stream = websocket::stream<asio::ssl::stream<asio::ip::tcp::socket>, false>;
using UpgradeRequest = http::request<http::empty_body>;

constexpr std::string_view kSpeechTarget = "/speech/recognition/conversation/cognitiveservices/v1?language=";
constexpr std::string_view kAmiVoiceTarget = "/v1/";
constexpr std::size_t kUuidLength = 36;

std::string tokenOf(const UpgradeRequest& request) {
  const std::string bearer = "Bearer ", authorization(request[http::field::authorization]);
  return authorization.starts_with(bearer) ? authorization.substr(bearer.size()) : "";
}

}  // namespace

struct Speech::Parts {
  struct Entry : Connection {
    int socket = -1;  ///< a descriptor of its own while it is open, since the stream closes its one when it likes
  };

  Parts(Meetings& state, asio::ssl::context& context) : meetings(state), tls(context) {}

  void serve(int socket) {
    Stream stream(asio::ip::tcp::socket(io, asio::ip::tcp::v4(), socket), tls);
    stream.next_layer().next_layer().set_option(asio::ip::tcp::no_delay(true));
    stream.next_layer().handshake(asio::ssl::stream_base::server);
    boost::beast::flat_buffer buffer;
    UpgradeRequest request;
    http::read(stream.next_layer(), buffer, request);

    std::unique_lock lock(mutex);
    if (entries.size() >= kMostKept) {
      if (const auto oldest = std::ranges::find(entries, false, &Entry::isOpen); oldest != entries.end())
        entries.erase(oldest);
    }
    Entry& entry = entries.emplace_back(Entry{{tokenOf(request)}, fcntl(socket, F_DUPFD_CLOEXEC, 0)});
    lock.unlock();
    try {
      if (const auto session = admit(stream, request)) converse(stream, *session, entry);
    } catch (const std::exception&) {  // the usual end: the peer has gone
    }
    lock.lock();
    entry.isOpen = false;
    close(entry.socket);
  }

  /// Null when it was turned away.
  std::unique_ptr<RecognitionSession> admit(Stream& stream, const UpgradeRequest& request) {
    const auto refuse = [&](http::status status) {
      http::response<http::empty_body> response(status, request.version());
      response.prepare_payload();
      http::write(stream.next_layer(), response);
      return nullptr;
    };
    if (!sitOutStall()) return nullptr;
    if (conduct == Conduct::Refusing) return refuse(http::status::service_unavailable);

    const std::string target(request.target());
    std::unique_ptr<RecognitionSession> session;
    if (target == kAmiVoiceTarget) {
      session = amiVoiceSession(std::bind_front(&Parts::isGood, this, &SpeechAccess::amiVoicePasswords));
    } else if (!target.starts_with(kSpeechTarget) || request["X-ConnectionId"].size() != kUuidLength) {
      return refuse(http::status::bad_request);
    } else if (!isGood(&SpeechAccess::speechTokens, tokenOf(request))) {
      return refuse(http::status::unauthorized);
    } else {
      session = speechSession(target.substr(kSpeechTarget.size()));
    }
    stream.accept(request);
    return session;
  }

  void converse(Stream& stream, RecognitionSession& session, Entry& entry) try {
    const auto say = [&](const RecognitionSession::Answers& answers) {
      for (const auto& answer : answers) stream.write(asio::buffer(answer));
    };
    while (true) {
      std::string message;
      auto buffer = asio::dynamic_buffer(message);
      stream.read(buffer);
      if (!sitOutStall()) return;
      if (conduct == Conduct::Deaf) continue;
      say(session.take(message, stream.got_text()));
      if (isTurnToEnd.exchange(false)) say(session.end());
      const std::lock_guard lock(mutex);
      entry.soundBytes = session.soundBytes;
    }
  } catch (const RecognitionSession::Violation& violation) {
    {
      const std::lock_guard lock(mutex);
      entry.violation = violation.what();
    }
    stream.close(static_cast<websocket::close_code>(violation.code));
  }

  bool isGood(std::set<std::string> SpeechAccess::*kind, const std::string& secret) {
    return meetings.with([&](State& state) { return (state.speech.*kind).contains(secret); });
  }

  /// False when the server ends first.
  bool sitOutStall() {
    while (conduct == Conduct::Stalled) {
      if (!listener.sleep(std::chrono::milliseconds(5))) return false;
    }
    return true;
  }

  Meetings& meetings;
  asio::ssl::context& tls;
  asio::io_context io;  ///< never run, since every operation blocks
  std::atomic<Conduct> conduct = Conduct::Serving;
  std::atomic<bool> isTurnToEnd = false;
  mutable std::mutex mutex;
  std::list<Entry> entries;
  Listener listener{[this](int socket) { serve(socket); }};
};

Speech::Speech(Meetings& meetings, asio::ssl::context& tls) : parts_(std::make_unique<Parts>(meetings, tls)) {
  const auto address = "wss://127.0.0.1:" + std::to_string(parts_->listener.port());
  meetings.with([&](State& state) { state.speech.recognitionAddress = address; });
}

Speech::~Speech() = default;

void Speech::setConduct(Conduct conduct) { parts_->conduct = conduct; }
void Speech::endTurn() { parts_->isTurnToEnd = true; }

void Speech::cut() {
  const std::lock_guard lock(parts_->mutex);
  for (const auto& entry : parts_->entries) {
    if (entry.isOpen) shutdown(entry.socket, SHUT_RDWR);
  }
}

std::vector<Speech::Connection> Speech::connections() const {
  const std::lock_guard lock(parts_->mutex);
  return {parts_->entries.begin(), parts_->entries.end()};
}

}  // namespace loopback
