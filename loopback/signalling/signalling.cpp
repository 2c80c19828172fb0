#include "loopback/signalling/signalling.h"

#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>

#include <array>
#include <deque>
#include <future>
#include <mutex>
#include <thread>

#include "loopback/authority/host.h"
#include "loopback/journal.h"
#include "loopback/signalling/conference.h"
#include "loopback/signalling/upgrade.h"

namespace loopback {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
namespace websocket = ovra5::platform::websocket;
using asio::ip::tcp;
using beast::websocket::close_code;
using boost::system::error_code;

constexpr std::chrono::seconds kPingInterval(10);

std::string decode(std::string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%' && i + 2 < text.size()) {
      result += static_cast<char>(std::strtol(std::string(text.substr(i + 1, 2)).c_str(), nullptr, 16));
      i += 2;
    } else {
      result += text[i];
    }
  }
  return result;
}

/// "/meeting-1/?method=connect&pid=p1&…"
struct Target {
  std::string path;
  std::map<std::string, std::string> fields;

  explicit Target(std::string_view text) {
    const auto question = text.find('?');
    path = text.substr(0, question);
    while (path.ends_with('/')) path.pop_back();
    path.erase(0, path.rfind('/') + 1);
    text.remove_prefix(question == text.npos ? text.size() : question + 1);
    while (!text.empty()) {
      const auto field = text.substr(0, text.find('&'));
      const auto equals = std::min(field.find('='), field.size() - 1);
      fields[std::string(field.substr(0, equals))] = decode(field.substr(equals + 1));
      text.remove_prefix(std::min(text.size(), field.size() + 1));
    }
  }
};

}  // namespace

/// Everything here belongs to the thread that runs `io`, but for what has a lock.
struct Signalling::Parts {
  class Connection;

  Parts(Meetings& state, asio::ssl::context& context) : meetings(state), tls(context) {
    accept();
    pingAgain();
    thread = std::thread([this] { io.run(); });
  }
  ~Parts() {
    io.stop();
    thread.join();
  }

  void accept() {
    acceptor.async_accept([this](const error_code& error, tcp::socket socket) {
      if (error) return;
      error_code alreadyGone;
      socket.set_option(tcp::no_delay(true), alreadyGone);
      if (isStalled)
        held.push_back(std::move(socket));
      else
        greet(std::move(socket));
      accept();
    });
  }
  void greet(tcp::socket socket);

  void pingAgain() {
    timer.expires_after(kPingInterval);
    timer.async_wait([this](const error_code& error) {
      if (error) return;
      ping();
      pingAgain();
    });
  }
  void ping() {
    for (auto& [id, conference] : conferences) conference.ping();
  }

  /// The member that this visitor is from now on, or null when nobody knows the visitor.
  Member* admit(const Target& target, const std::shared_ptr<Peer>& peer) {
    auto field = [fields = target.fields](const char* name) mutable { return fields[name]; };
    const bool isInLobby = target.path == "LOBBY";
    const auto id = isInLobby ? field("conferenceId") : target.path;
    Member member{field("pid"), field("displayName"), "", field("token"), peer, isInLobby};
    const bool isKnown = meetings.with([&](State& state) {
      const auto* const visitor = state.findVisitor(member.token);
      if (visitor) member.role = visitor->role;
      return visitor != nullptr;
    });
    if (!isKnown || id.empty()) return nullptr;
    ++admitted;
    return &conference(id).enter(std::move(member));
  }
  Conference& conference(const std::string& id) {
    const auto moved = [this](const std::string& token, Stage stage) {
      meetings.with([&](State& state) {
        if (auto* const visitor = state.findVisitor(token)) visitor->stage = stage;
      });
    };
    return conferences.try_emplace(id, id, moved).first->second;
  }

  /// `use(conference, member)` for whoever this connection belongs to now.
  template <class Use>
  void withMember(const Peer* peer, Use use) {
    for (auto& [id, conference] : conferences) {
      if (auto* const member = conference.findByPeer(peer)) return use(conference, *member);
    }
  }
  void handle(const Peer* peer, const std::string& text) {
    {
      const std::lock_guard lock(mutex);
      record(received, text);
    }
    picojson::value message;
    if (!picojson::parse(message, text).empty() || !message.is<picojson::object>()) return;
    if (message.get("event").to_str() == ignored) return;
    withMember(peer, [&](Conference& conference, Member& member) {
      try {
        conference.handle(member, message);
      } catch (const std::exception&) {
        conference.dismiss(member, "400");
      }
    });
  }

  /// Runs a command on the service's thread and waits for it; what it throws comes out here.
  void run(std::function<void()> command) {
    const auto task = std::make_shared<std::packaged_task<void()>>(std::move(command));
    auto done = task->get_future();
    asio::post(io, [task] { (*task)(); });
    done.get();
  }
  template <class Use>
  void runFor(const std::string& participant, Use use) {
    run([&] {
      for (auto& [id, conference] : conferences) {
        if (auto* const member = conference.find(participant)) use(conference, *member);
      }
    });
  }

  Meetings& meetings;
  asio::ssl::context& tls;
  asio::io_context io{1};
  tcp::acceptor acceptor{io, {asio::ip::make_address(host()), 0}};
  asio::steady_timer timer{io};
  std::map<std::string, Conference> conferences;
  bool refuses = false, isStalled = false;
  std::string ignored;                        ///< an event that nobody hears
  std::vector<tcp::socket> held;              ///< came while the service was stalled
  std::vector<std::function<void()>> resume;  ///< what waits for its end
  std::atomic<int> admitted = 0;
  std::mutex mutex;
  std::vector<std::string> received;
  std::thread thread;
};

class Signalling::Parts::Connection final : public Peer, public std::enable_shared_from_this<Connection> {
 public:
  Connection(Parts& service, tcp::socket socket) : service_(service), stream_(std::move(socket)) {}

  /// With TLS if that is what the visitor begins with.
  void greet() {
    wire().tcp.async_wait(tcp::socket::wait_read, [self = shared_from_this()](const error_code& error) {
      if (!error) self->takeFirstByte();
    });
  }

  void send(const std::string& text) override {
    if (holdsNext_) {
      holdsNext_ = false;
      heldBack_ = text;
      return;
    }
    out_.push_back(text);
    if (!heldBack_.empty()) out_.push_back(std::exchange(heldBack_, {}));
    write();
  }
  void close() override {
    isClosing_ = true;
    write();
  }
  void cut() override { wire().tcp.close(); }
  void holdNext() override { holdsNext_ = true; }

 private:
  websocket::Wire& wire() { return stream_.next_layer(); }

  void takeFirstByte() {
    constexpr std::uint8_t kTlsHandshake = 22;
    std::uint8_t first = 0;
    error_code gone;
    wire().tcp.receive(asio::buffer(&first, 1), tcp::socket::message_peek, gone);
    if (gone) return;
    if (first != kTlsHandshake) return readRequest();
    wire().tls.emplace(wire().tcp, service_.tls);
    wire().tls->async_handshake(asio::ssl::stream_base::server, [self = shared_from_this()](const error_code& failure) {
      if (!failure) self->readRequest();
    });
  }

  void readRequest() {
    readUpgradeRequest(wire(), buffer_, request_, [self = shared_from_this()](const error_code& error) {
      if (!error) self->answerRequest();
    });
  }

  void answerRequest() {
    const auto self = shared_from_this();
    const Target target({request_.target().data(), request_.target().size()});
    if (service_.refuses || !service_.admit(target, self)) {
      const auto status = service_.refuses ? http::status::service_unavailable : http::status::forbidden;
      loopback::refuse(wire(), status, [self](const error_code&) { self->cut(); });
      return;
    }
    loopback::accept(stream_, request_, [self](const error_code& error) {
      if (error) return self->end(false);
      self->isOpen_ = true;
      self->write();
      self->read();
    });
  }

  void read() {
    websocket::readSome(stream_, asio::buffer(piece_), [self = shared_from_this()](const error_code& error, auto size) {
      if (error) return self->end(self->stream_.reason().code == close_code::normal);
      self->message_.append(self->piece_.data(), size);
      if (!self->stream_.is_message_done()) return self->read();
      const auto goOn = [self, text = std::exchange(self->message_, {})] {
        self->service_.handle(self.get(), text);
        self->read();
      };
      if (self->service_.isStalled)
        self->service_.resume.push_back(goOn);
      else
        goOn();
    });
  }

  void write() {
    if (!isOpen_ || isWriting_) return;
    const auto self = shared_from_this();
    if (service_.isStalled) {
      isWriting_ = true;
      service_.resume.push_back([self] {
        self->isWriting_ = false;
        self->write();
      });
    } else if (!out_.empty()) {
      isWriting_ = true;
      websocket::sendMessage(stream_, asio::buffer(out_.front()), [self](const error_code& error, std::size_t) {
        self->isWriting_ = false;
        self->out_.pop_front();
        if (!error) self->write();
      });
    } else if (std::exchange(isClosing_, false)) {
      isOpen_ = false;
      websocket::sendClose(stream_, close_code::normal, [self](const error_code&) {});
    }
  }

  void end(bool isFarewell) {
    service_.withMember(this, [&](Conference& conference, Member& member) {
      if (isFarewell)
        conference.leave(member);
      else
        conference.lose(member);
    });
  }

  Parts& service_;
  websocket::Frames stream_;
  beast::flat_buffer buffer_;  ///< of the request
  UpgradeRequest request_;
  std::array<char, 16 << 10> piece_;
  std::string message_;  ///< what has come of it
  std::deque<std::string> out_;
  std::string heldBack_;
  bool isOpen_ = false, isWriting_ = false, isClosing_ = false, holdsNext_ = false;
};

void Signalling::Parts::greet(tcp::socket socket) { std::make_shared<Connection>(*this, std::move(socket))->greet(); }

Signalling::Signalling(Meetings& meetings, asio::ssl::context& tls) : parts_(std::make_unique<Parts>(meetings, tls)) {
  meetings.with([&](State& state) { state.conferenceAddress = address(); });
}
Signalling::~Signalling() = default;

std::string Signalling::address() const {
  return "ws://" + host() + ':' + std::to_string(parts_->acceptor.local_endpoint().port()) + '/';
}
std::string Signalling::secureAddress() const { return "wss" + address().substr(2); }

void Signalling::cut(const std::string& participant) {
  parts_->runFor(participant, [](Conference&, Member& member) {
    if (const auto peer = member.peer.lock()) peer->cut();
  });
}
void Signalling::dismiss(const std::string& participant, const std::string& code) {
  parts_->runFor(participant, [&](Conference& conference, Member& member) { conference.dismiss(member, code); });
}
void Signalling::tell(const std::string& participant, const std::string& message) {
  parts_->runFor(participant, [&](Conference&, Member& member) {
    if (const auto peer = member.peer.lock()) peer->send(message);
  });
}
void Signalling::reorder(const std::string& participant) {
  parts_->runFor(participant, [](Conference&, Member& member) {
    if (const auto peer = member.peer.lock()) peer->holdNext();
  });
}
void Signalling::refuseNext(const std::string& participant, const std::string& event) {
  parts_->runFor(participant, [&](Conference& conference, Member&) { conference.refuseNext(event); });
}
void Signalling::act(const std::string& meetingID, const std::string& participant, const std::string& name,
                     const char* event, const Json& data) {
  parts_->run([&] {
    auto& conference = parts_->conference(meetingID);
    const auto known = conference.find(participant);
    auto& member = known ? *known : conference.enter({participant, name, "User", ""});
    conference.handle(member, Json(object({{"event", event}, {"data", data}})));
  });
}
void Signalling::ignore(const std::string& event) {
  parts_->run([&] { parts_->ignored = event; });
}
void Signalling::admit() {
  parts_->run([this] {
    for (auto& [id, conference] : parts_->conferences) {
      for (auto& member : conference.members())
        if (member.isInLobby) conference.decide(member, "allow");
    }
  });
}
void Signalling::ping() {
  parts_->run([this] { parts_->ping(); });
}
void Signalling::refuse(bool isOn) {
  parts_->run([&] { parts_->refuses = isOn; });
}
void Signalling::stall(bool isOn) {
  parts_->run([&] {
    parts_->isStalled = isOn;
    if (isOn) return;
    for (auto& socket : std::exchange(parts_->held, {})) parts_->greet(std::move(socket));
    for (const auto& task : std::exchange(parts_->resume, {})) task();
  });
}

int Signalling::connections() const { return parts_->admitted; }
std::vector<std::string> Signalling::received() const {
  const std::lock_guard lock(parts_->mutex);
  return parts_->received;
}

}  // namespace loopback
