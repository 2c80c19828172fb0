#include <openssl/evp.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cerrno>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "base/bytes/random.h"
#include "base/xml/xml.h"
#include "base/zartask/handle.h"
#include "base/zartask/threadpool.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/xmpp/stream/connection.h"
#include "zar/xmpp/stream/ending.h"
#include "zar/xmpp/stream/framing.h"
#include "zar/xmpp/stream/log.h"
#include "zar/xmpp/stream/negotiation.h"
#include "zar/xmpp/stream/sasl.h"

using namespace std::chrono_literals;

using State = ZarXmppNegotiationState;
using Event = ZarXmppNegotiationEvent;
using Action = ZarXmppNegotiationAction;
using Part = ZarXmppStreamPart;

namespace {

constexpr auto kBeat = 1s;  // everything that waits is looked at this often, and so a lost connection is made anew
constexpr auto kOpenLimit = 30s;
constexpr auto kAttemptLimit = 10s;  // for one connection in place of a lost one
constexpr auto kResumeLimit = 30s;   // then a meeting's watchdog has ended the media too
constexpr auto kPingAfter = 30s;     // of silence
constexpr auto kAnswerLimit = 10s;   // after a question with no sign of life since, the connection counts as lost

constexpr std::size_t kMostUnacknowledged = 4 << 20;  // bytes that the server hasn't said to have taken
constexpr std::size_t kStanzasPerQuestion = 10;       // after so many it is asked how many it has taken
constexpr std::size_t kMostUnread = 32 << 20;         // bytes that wait for the listener
constexpr std::size_t kCostOfPiece = 200, kMostTasks = 1'000'000;

constexpr ZarXmppEnding kNoResponse{ZarLogInResult::NoResponse, ZarLogOutReason::NoResponse},
    kConnectionLost{ZarLogInResult::ConnectionLost, ZarLogOutReason::ConnectionLost},
    kTerminated{ZarLogInResult::Terminated, ZarLogOutReason::Terminated},
    kNonsense{ZarLogInResult::MiscError, ZarLogOutReason::MiscError},
    kNotProved{ZarLogInResult::MiscAuthError, ZarLogOutReason::InvalidAuthentication};

constexpr char kBindId[] = "bind";
constexpr std::string_view kClientXmlns = "jabber:client", kComponentXmlns = "jabber:component:accept";
constexpr std::string_view kFramingXmlns = "urn:ietf:params:xml:ns:xmpp-framing", kManagementXmlns = "urn:xmpp:sm:3";
constexpr std::string_view kManagement = " xmlns='urn:xmpp:sm:3'", kLogin = " xmlns='urn:ietf:params:xml:ns:xmpp-sasl'";

using Guard = std::lock_guard<std::mutex>;

std::string bare(const std::string& address) { return address.substr(0, address.find('/')); }
std::string domainOf(const std::string& address) { return bare(address).substr(address.find('@') + 1); }

/// Servers write the part before the resource in small letters, however it was asked for.
bool isSame(const std::string& a, const std::string& b) {
  const auto begin = bare(a).size();
  return begin == bare(b).size() && a.substr(begin) == b.substr(begin) &&
         std::equal(a.begin(), a.begin() + static_cast<long>(begin), b.begin(),
                    [](unsigned char x, unsigned char y) { return std::tolower(x) == std::tolower(y); });
}

/// Whether `from` can answer what was asked of `to`. The server answers for an account and for itself, and needn't say
/// who it is.
bool canAnswer(const std::string& from, const std::string& to, const std::string& own) {
  const std::string server[] = {"", own, bare(own), domainOf(own)};
  const auto isServer = [&](const std::string& address) {
    return std::ranges::any_of(server, [&](const auto& one) { return isSame(address, one); });
  };
  return isSame(from, to) || (isServer(from) && isServer(to) && (from.empty() || to.empty()));
}

/// In small letters.
std::string sha1(const std::string& text) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  EVP_Digest(text.data(), text.size(), digest, &size, EVP_sha1(), nullptr);
  std::string hex;
  for (unsigned i = 0; i < size; ++i)
    for (const int digit : {digest[i] >> 4, digest[i] & 15}) hex += "0123456789abcdef"[digit];
  return hex;
}

ZarXmppStanzaError unavailable() {
  ZarXmppStanzaError error{.type = ZarXmppStanzaErrorAttrsType::cancel};
  error.condition.emplace<ZarXmppStanzaError::kServiceUnavailable>();
  return error;
}

/// What happens does so on the stream's own thread, one thing after another. `lock_` guards what others touch too.
class Stream final : public ZarXmppStream, public std::enable_shared_from_this<Stream> {
 public:
  explicit Stream(ZarXmppStreamPlan plan)
      : plan_(std::move(plan)),
        clock_(*plan_.clock),
        keepsMessages_(plan_.server.transport->keepsMessages()),
        stanzas_{.xmlns = plan_.isClient ? kClientXmlns : "", .followsXmlns = true} {}

  void open(std::weak_ptr<ZarXmppStreamListener> listener) override {
    {
      const Guard guard(lock_);
      if (stage_ != Stage::New) return;
      stage_ = Stage::Opening;
      limit_ = clock_.now() + kOpenLimit;
      listener_ = std::move(listener);
    }
    run(&Stream::dial);
    beatLater();
  }

  void close() override {
    std::unique_lock guard(lock_);
    if (stage_ == Stage::Open) sayFarewell();
    end(guard);
  }

  std::string address() const override {
    const Guard guard(lock_);
    return address_;
  }

  bool send(const ZarXmppMessage& message) override { return sendStanza(message); }
  bool send(const ZarXmppPresence& presence) override { return sendStanza(presence); }

  bool request(ZarXmppIq request, Answer done, std::chrono::nanoseconds patience) override {
    const Guard guard(lock_);
    request.id = idPrefix_ + std::to_string(++lastId_);
    if (!plan_.isClient && !request.from) request.from = address_;
    if (!queue(xml::write(request, stanzas_))) return false;
    const auto now = clock_.now();
    if (!askedAt_) askedAt_ = now;
    const auto ticket =
        clock_.callAt(now + patience, later([id = request.id](Stream& self) { self.answer(id, std::nullopt); }));
    requests_[request.id] = {request.to.value_or(""), std::move(done), ticket};
    return true;
  }

  bool reply(const ZarXmppIq& request, ZarXmppIq::Payload payload) override {
    return sendStanza(ZarXmppIq{.from = request.to,
                                .id = request.id,
                                .to = request.from,
                                .type = ZarXmppIqAttrsType::result,
                                .payload = std::move(payload)});
  }

  bool refuse(const ZarXmppIq& request, const ZarXmppStanzaError& error) override {
    return sendStanza(ZarXmppIq{
        .from = request.to, .id = request.id, .to = request.from, .type = ZarXmppIqAttrsType::error, .error = error});
  }

 private:
  enum class Stage { New, Opening, Open, Interrupted, Ended };
  using Task = std::function<void(Stream&)>;

  struct Request {
    std::string to;
    Answer done;
    ovra5::Clock::Ticket patience;
  };

  /// The events of one connection, which are those of the stream as long as it has no newer one.
  struct Link final : ZarReceiver {
    Link(std::weak_ptr<Stream> stream, unsigned number) : stream(std::move(stream)), number(number) {}

    void connected(int status) override {
      tell([status](Stream& self) { status ? self.lost(status) : self.begin(); });
    }
    void received(std::string_view data) override {
      const auto alive = stream.lock();
      if (!alive) return;
      alive->unread_ += data.size() + kCostOfPiece;
      tell([text = std::string(data)](Stream& self) { self.received(text); });
    }
    void closed(int status) override {
      tell([status](Stream& self) { self.lost(status); });
    }

    void tell(Task task) {
      if (const auto alive = stream.lock())
        alive->run([number = number, task = std::move(task)](Stream& self) {
          if (self.attempt_ == number) task(self);
        });
    }

    const std::weak_ptr<Stream> stream;
    const unsigned number;
  };

  // ---- Tasks ----

  void run(Task task) {
    ZarThreadPoolExecute(*worker_, [self = shared_from_this(), task = std::move(task)] { task(*self); });
  }

  std::function<void()> later(Task task) {
    return [weak = weak_from_this(), task = std::move(task)] {
      if (const auto self = weak.lock()) self->run(task);
    };
  }

  void beatLater() {
    clock_.callAt(clock_.now() + kBeat, [weak = weak_from_this()] {
      const auto self = weak.lock();
      if (!self || self->hasEnded()) return;
      self->run(&Stream::beat);
      self->beatLater();
    });
  }

  void beat() {
    std::unique_lock guard(lock_);
    const auto now = clock_.now();
    const bool isOverdue = stage_ != Stage::Open && now >= limit_;
    const bool dialsAgain = stage_ == Stage::Interrupted && (!connection_ || now >= attemptLimit_);
    const bool isLost = stage_ == Stage::Open && askedAt_ && now >= *askedAt_ + kAnswerLimit;
    const bool asks = stage_ == Stage::Open && plan_.isClient && !askedAt_ && now >= heardAt_ + kPingAfter;
    const auto failure = stage_ == Stage::Opening ? kNoResponse : kConnectionLost;
    guard.unlock();
    if (isOverdue) return fail(failure);
    if (dialsAgain) return dial();
    if (isLost) return lost(ETIMEDOUT);
    if (asks)
      request({.to = plan_.domain, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppPingEmpty()}, {}, kAnswerLimit);
  }

  // ---- The connection ----

  void dial() {
    const auto connection = plan_.socket->connect(plan_.server);
    std::unique_lock guard(lock_);
    if (stage_ != Stage::Opening && stage_ != Stage::Interrupted) return;
    attemptLimit_ = clock_.now() + kAttemptLimit;
    const auto old = std::exchange(connection_, connection);
    link_ = std::make_shared<Link>(weak_from_this(), ++attempt_);
    guard.unlock();
    if (old) old->close();
    connection->start(link_);
  }

  void lost(int status) {
    std::unique_lock guard(lock_);
    const auto connection = std::exchange(connection_, nullptr);
    ++attempt_;
    const Stage was = stage_;
    const bool canResume = !resumeId_.empty() && (was == Stage::Open || was == Stage::Interrupted);
    if (was == Stage::Open && canResume) {
      stage_ = Stage::Interrupted;
      limit_ = clock_.now() + kResumeLimit;
    }
    guard.unlock();
    ZAR_LOG(ZarXmppStreamLog, Info, "Stream %p has lost its connection (status %d)", id(), status);
    const long verifyResult = connection ? ZarCsTlsTransportConnectionGetVerifyResult(*connection) : 0;
    if (connection) connection->close();
    if (!canResume) return fail(ZarXmppEndingOfConnection(status, verifyResult));
    if (was == Stage::Open) tell(&ZarXmppStreamListener::connectionStatusChanged, ZarConnectionStatus::NoCommunication);
  }

  void received(const std::string& text) {
    {
      const Guard guard(lock_);
      heardAt_ = clock_.now();
      askedAt_.reset();
    }
    const std::size_t unread = unread_.fetch_sub(text.size() + kCostOfPiece);
    const auto reader = reader_;  // the login makes a new one
    if (keepsMessages_) {
      reader->message(text);
    } else if (!reader->feed(text)) {
      fail(reader->isOver() ? kTerminated : kNonsense);
    }
    if (unread > kMostUnread) fail(kNonsense);
  }

  // ---- What the server says ----

  void take(const Part* part, bool isStanza) {
    if (hasEnded()) return;  // of what came at once, an earlier element has ended the stream
    if (isStanza) ++taken_;
    if (!part) {
      ZAR_LOG(ZarXmppStreamLog, Warning, "Stream %p: an element can't be read", id());
      return;
    }
    switch (part->content.index()) {
      case 0:
      case Part::kOpen:
        return advance(Event::Header, *part);
      case Part::kFeatures:
        return advance(Event::Features, *part);
      case Part::kChallenge:
        return advance(Event::Challenge, *part);
      case Part::kSuccess:
        return advance(Event::Success, *part);
      case Part::kHandshake:
        return advance(Event::Handshake, *part);
      case Part::kEnabled:
        return advance(Event::Managed, *part);
      case Part::kResumed:
        return advance(Event::Resumed, *part);
      case Part::kFailed:
        return advance(Event::Refused, *part);
      case Part::kFailure:
        return fail(ZarXmppEndingOfLogin(std::get<Part::kFailure>(part->content)));
      case Part::kError:
        return fail(ZarXmppEndingOfError(std::get<Part::kError>(part->content)));
      case Part::kClose:
        return fail(kTerminated);
      case Part::kA: {
        const Guard guard(lock_);
        return acknowledge(std::get<Part::kA>(part->content).h);
      }
      case Part::kR: {
        const Guard guard(lock_);
        return sayTaken();
      }
      case Part::kIq:
        return takeIq(std::get<Part::kIq>(part->content), *part);
      case Part::kMessage:
        if (state_ == State::Open)
          tell(&ZarXmppStreamListener::messageReceived, std::get<Part::kMessage>(part->content));
        return;
      case Part::kPresence:
        if (state_ == State::Open)
          tell(&ZarXmppStreamListener::presenceReceived, std::get<Part::kPresence>(part->content));
        return;
      default:
        return;
    }
  }

  void takeIq(const ZarXmppIq& iq, const Part& part) {
    const bool isRequest = iq.type == ZarXmppIqAttrsType::get || iq.type == ZarXmppIqAttrsType::set;
    if (state_ == State::Binding && iq.id == kBindId) return advance(Event::Bound, part);
    if (state_ != State::Open) return;
    if (!isRequest) return answer(iq.id, iq);
    // A room that is asked whether we are in it asks us in turn.
    if (plan_.isClient && iq.payload.index() == ZarXmppIq::kPing) return static_cast<void>(reply(iq, {}));
    const auto listener = hearing();
    if (!listener || !listener->requestReceived(iq)) refuse(iq, unavailable());
  }

  void answer(const std::string& id, const std::optional<ZarXmppIq>& answer) {
    std::unique_lock guard(lock_);
    const auto found = requests_.find(id);
    if (found == requests_.end()) return;
    if (answer && !canAnswer(answer->from.value_or(""), found->second.to, address_)) return;
    const Request request = std::move(found->second);
    requests_.erase(found);
    guard.unlock();
    clock_.cancel(request.patience);
    if (request.done) request.done(answer);
  }

  // ---- Opening ----

  void advance(Event event, const Part& part) {
    for (std::optional<Event> next = event; next;) {
      const auto step = ZarXmppNegotiationAdvance(state_, *next);
      state_ = step.next;
      next = act(step.action, part);
    }
  }

  /// What has come of it, if that is known at once.
  std::optional<Event> act(Action action, const Part& part) {
    switch (action) {
      case Action::None:
        break;
      case Action::LogIn:
        logIn(std::get<Part::kFeatures>(part.content));
        break;
      case Action::Answer: {
        ZarSecretText response;
        if (!sasl_->answer(std::get<Part::kChallenge>(part.content), response)) fail(kNotProved);
        say({"<response", kLogin, ">", response, "</response>"});
        break;
      }
      case Action::Greet:
        if (!sasl_->isProved(std::get<Part::kSuccess>(part.content))) {
          fail(kNotProved);
          break;
        }
        sasl_ = nullptr;
        greet();
        break;
      case Action::Resume:
        isManagementOffered_ = std::get<Part::kFeatures>(part.content).sm.has_value();
        if (resumeId_.empty()) return Event::Refused;
        say({xml::write(ZarXmppStreamHandled{.h = taken_, .previd = resumeId_},
                        {.element = "resume", .xmlns = kManagementXmlns})});
        break;
      case Action::Bind:
        bind();
        break;
      case Action::Manage:
        return manage(std::get<Part::kIq>(part.content));
      case Action::Prove:
        say({"<handshake>", sha1(part.id.value_or("") + plan_.secret), "</handshake>"});
        break;
      case Action::Open:
        opened(std::get_if<Part::kEnabled>(&part.content));
        break;
      case Action::GoOn:
        goOn(std::get<Part::kResumed>(part.content).h);
        break;
    }
    return std::nullopt;
  }

  void begin() {
    state_ = plan_.isClient ? State::Greeting : State::Introducing;
    greet();
  }

  /// The stream begins anew after the login.
  void greet() {
    reader_ = std::make_shared<ZarXmppStreamReader>([this](const Part* part, bool isStanza) { take(part, isStanza); });
    say({keepsMessages_ ? xml::write(ZarXmppStreamHeader{.to = plan_.domain, .version = "1.0"},
                                     {.element = "open", .xmlns = kFramingXmlns})
                        : ZarXmppOpeningTag(plan_.domain, plan_.isClient ? kClientXmlns : kComponentXmlns)});
  }

  void logIn(const ZarXmppStreamFeatures& features) {
    const auto offered = features.mechanisms.value_or(ZarXmppStreamMechanisms()).mechanism;
    sasl_ = ZarXmppSasl::choose(offered, plan_.isSecure, plan_.user, plan_.secret);
    ZarSecretText response;
    if (!sasl_ || !sasl_->answer({}, response)) {
      ZAR_LOG(ZarXmppStreamLog, Error, "Stream %p: none of the server's %zu ways to log in will do", id(),
              offered.size());
      return fail(kNotProved);
    }
    say({"<auth", kLogin, " mechanism='", sasl_->mechanism(), "'>", response, "</auth>"});
  }

  void bind() {
    {
      const Guard guard(lock_);
      if (stage_ == Stage::Opening) {
        ZarXmppBindMessage bind;
        if (!plan_.resource.empty()) bind.address.emplace<ZarXmppBindMessage::kResource>(plan_.resource);
        transmit({xml::write(ZarXmppIq{.id = kBindId, .type = ZarXmppIqAttrsType::set, .payload = bind}, stanzas_)});
        return;
      }
    }
    // The server has forgotten the stream, and with it what was said meanwhile.
    fail(kConnectionLost);
  }

  std::optional<Event> manage(const ZarXmppIq& bound) {
    const auto* bind = std::get_if<ZarXmppIq::kBind>(&bound.payload);
    const auto* address = bind ? std::get_if<ZarXmppBindMessage::kJid>(&bind->address) : nullptr;
    if (!address) {
      fail(kNonsense);
      return std::nullopt;
    }
    {
      const Guard guard(lock_);
      address_ = *address;
    }
    if (!isManagementOffered_) return Event::Refused;
    say({"<enable", kManagement, " resume='true'/>"});
    return std::nullopt;
  }

  void opened(const ZarXmppStreamEnabled* managed) {
    {
      const Guard guard(lock_);
      if (stage_ != Stage::Opening) return;
      stage_ = Stage::Open;
      heardAt_ = clock_.now();
      isManaged_ = managed != nullptr;
      const std::string resume = managed ? managed->resume.value_or("") : "";
      if (resume == "true" || resume == "1") resumeId_ = managed->id.value_or("");
      if (!plan_.isClient) address_ = plan_.domain;
      taken_ = 0;
    }
    ZAR_LOG(ZarXmppStreamLog, Info, "Stream %p is open", id());
    tell(&ZarXmppStreamListener::openCompleted, ZarLogInResult::Ok);
  }

  void goOn(std::uint32_t taken) {
    {
      const Guard guard(lock_);
      if (stage_ != Stage::Interrupted) return;
      stage_ = Stage::Open;
      heardAt_ = clock_.now();
      acknowledge(taken);
      for (const auto& stanza : unacknowledged_) transmit({stanza});
    }
    ZAR_LOG(ZarXmppStreamLog, Info, "Stream %p goes on", id());
    tell(&ZarXmppStreamListener::connectionStatusChanged, ZarConnectionStatus::Connected);
  }

  // ---- Ending ----

  void fail(ZarXmppEnding why) {
    std::unique_lock guard(lock_);
    const Stage was = stage_;
    if (was == Stage::Ended) return;
    const auto listener = listener_.lock();
    if (was == Stage::Open) sayFarewell();
    end(guard);
    ZAR_LOG(ZarXmppStreamLog, Info, "Stream %p has ended (result %d, reason %d)", id(), static_cast<int>(why.result),
            static_cast<int>(why.reason));
    if (!listener) return;
    was == Stage::Opening ? listener->openCompleted(why.result) : listener->closed(why.reason);
  }

  /// Unlocks.
  void end(std::unique_lock<std::mutex>& guard) {
    stage_ = Stage::Ended;
    ++attempt_;
    const auto connection = std::exchange(connection_, nullptr);
    const auto requests = std::exchange(requests_, {});
    guard.unlock();
    if (connection) connection->close();
    for (const auto& [id, request] : requests) {
      clock_.cancel(request.patience);
      if (request.done) run([done = request.done](Stream&) { done(std::nullopt); });
    }
  }

  // ---- Saying. The lock is held, except by `say` and `sendStanza`. ----

  template <class Stanza>
  bool sendStanza(const Stanza& stanza) {
    const std::string text = xml::write(stanza, stanzas_);
    const Guard guard(lock_);
    return queue(text);
  }

  /// A stanza, which the server has to take, if on a later connection.
  bool queue(const std::string& stanza) {
    if (stage_ != Stage::Open && stage_ != Stage::Interrupted) return false;
    if (isManaged_) {
      if (unacknowledgedBytes_ > kMostUnacknowledged) return false;
      unacknowledgedBytes_ += stanza.size();
      unacknowledged_.push_back(stanza);
    }
    if (stage_ == Stage::Interrupted) return true;
    if (!transmit({stanza})) return isManaged_;
    if (isManaged_ && unacknowledged_.size() % kStanzasPerQuestion == 0) transmit({"<r", kManagement, "/>"});
    return true;
  }

  void acknowledge(std::uint32_t taken) {
    for (auto count = taken - acknowledged_; count > 0 && !unacknowledged_.empty(); --count) {
      unacknowledgedBytes_ -= unacknowledged_.front().size();
      unacknowledged_.pop_front();
    }
    acknowledged_ = taken;
  }

  void sayTaken() { transmit({"<a", kManagement, " h='", std::to_string(taken_), "'/>"}); }

  void sayFarewell() {
    if (isManaged_) sayTaken();
    keepsMessages_ ? transmit({"<close xmlns='", kFramingXmlns, "'/>"}) : transmit({"</stream:stream>"});
  }

  void say(std::initializer_list<std::string_view> parts) {
    const Guard guard(lock_);
    transmit(parts);
  }

  bool transmit(std::initializer_list<std::string_view> parts) {
    if (!connection_) return false;
    if (connection_->send(std::span(parts.begin(), parts.size()))) return true;
    // It has broken, or the server has stopped reading.
    run([number = attempt_.load()](Stream& self) {
      if (self.attempt_ == number) self.lost(ECONNRESET);
    });
    return false;
  }

  bool hasEnded() const {
    const Guard guard(lock_);
    return stage_ == Stage::Ended;
  }

  // ---- The listener ----

  std::shared_ptr<ZarXmppStreamListener> hearing() const {
    const Guard guard(lock_);
    return stage_ == Stage::Ended ? nullptr : listener_.lock();
  }

  template <class Event, class Value>
  void tell(Event event, const Value& value) {
    if (const auto listener = hearing()) std::invoke(event, *listener, value);
  }

  const void* id() const { return this; }

  const ZarXmppStreamPlan plan_;
  ovra5::Clock& clock_;
  const bool keepsMessages_;
  const xml::WriteOptions stanzas_;
  const std::string idPrefix_ = ZarRandomText(8) + '-';
  const std::shared_ptr<ZarThreadPool> worker_ = ZarThreadPoolConstruct("XmppStream", 1, kMostTasks);
  std::atomic<std::size_t> unread_{0};
  std::atomic<unsigned> attempt_{0};     // the present connection's number
  std::atomic<std::uint32_t> taken_{0};  // stanzas, since the stream is managed

  // Only tasks use these.
  State state_ = State::Greeting;
  std::shared_ptr<ZarXmppStreamReader> reader_;
  std::unique_ptr<ZarXmppSasl> sasl_;
  bool isManagementOffered_ = false;
  std::shared_ptr<Link> link_;

  std::string resumeId_;

  mutable std::mutex lock_;
  Stage stage_ = Stage::New;
  std::weak_ptr<ZarXmppStreamListener> listener_;
  std::string address_;
  std::shared_ptr<ZarConnection> connection_;
  ovra5::Clock::Time limit_, attemptLimit_, heardAt_;  // limit_: of opening or resuming
  std::optional<ovra5::Clock::Time> askedAt_;          // the first request since the server was heard
  unsigned lastId_ = 0;
  std::map<std::string, Request> requests_;
  bool isManaged_ = false;
  std::deque<std::string> unacknowledged_;
  std::size_t unacknowledgedBytes_ = 0;
  std::uint32_t acknowledged_ = 0;
};

}  // namespace

std::shared_ptr<ZarXmppStream> ZarXmppStreamConstruct(ZarXmppStreamPlan plan) {
  return ZarHandleConstruct(std::make_shared<Stream>(std::move(plan)), [](Stream& stream) { stream.close(); });
}
