#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <map>
#include <mutex>
#include <utility>

#include "base/bytes/random.h"
#include "base/xml/xml.h"
#include "base/zartask/handle.h"
#include "base/zartask/threadpool.h"
#include "platform/thread/atexit.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/xmpp/refusal.h"
#include "zar/xmpp/stream/addresses.h"
#include "zar/xmpp/stream/connection.h"
#include "zar/xmpp/stream/ending.h"
#include "zar/xmpp/stream/framing.h"
#include "zar/xmpp/stream/log.h"
#include "zar/xmpp/stream/outbox.h"

using namespace std::chrono_literals;

using Part = ZarXmppStreamPart;

namespace {

constexpr auto kCheckInterval = 1s;  // how often time limits are checked, and a lost connection is replaced
constexpr auto kOpenLimit = 30s;
constexpr auto kAttemptLimit = 10s;  // for one connection in place of a lost one
constexpr auto kResumeLimit = 30s;   // a tunnel takes up to 25 s, and a meeting's media survive little more
constexpr auto kClosingLimit = 2s;   // for the server's answer to it
constexpr auto kPingAfter = 30s;     // of silence
constexpr auto kAnswerLimit = 10s;   // when it is silent for so long after a question, the connection counts as lost

constexpr std::size_t kStanzasPerAckRequest = 10;  // unacknowledged ones, before an acknowledgement is requested
constexpr std::size_t kMostUnread = 32 << 20;      // bytes that wait for the listener, on one connection
constexpr std::size_t kCostOfPiece = 200, kMostTasks = 1'000'000;

constexpr ZarXmppEnding kNoResponse{ZarLogInResult::NoResponse, ZarLogOutReason::NoResponse},
    kConnectionLost{ZarLogInResult::ConnectionLost, ZarLogOutReason::ConnectionLost},
    kTerminated{ZarLogInResult::Terminated, ZarLogOutReason::Terminated},
    kProtocolError{ZarLogInResult::MiscError, ZarLogOutReason::MiscError};

constexpr std::string_view kFramingXmlns = "urn:ietf:params:xml:ns:xmpp-framing";
constexpr std::string_view kComponentXmlns = "jabber:component:accept";

using Guard = std::lock_guard<std::mutex>;

/// Keeps the streams that wait for the server to answer their closing. The end of the process waits for them, since
/// many programs exit right after leaving.
class ClosingStreams {
 public:
  static ClosingStreams& instance() {
    static auto& all = *new ClosingStreams;  // never destroyed: a stream may outlast the static objects
    return all;
  }

  /// `hurry` is for one that can be resumed: its next attempt to reach the server begins now.
  void add(std::shared_ptr<void> stream, std::function<void()> hurry) {
    // Made by the first farewell, which may be that of a static object: what is made last ends first.
    static const ZarAtExit wait([this] {
      std::unique_lock guard(lock_);
      changed_.wait_for(guard, kClosingLimit, [this] { return streams_.empty(); });
    });
    const Guard guard(lock_);
    streams_.emplace(std::move(stream), std::move(hurry));
  }

  /// For a new client: who was cut off when he left, and is back at once, mustn't meet himself in his room.
  void letLateOnesGo() {
    std::unique_lock guard(lock_);
    for (const auto& [stream, hurry] : streams_)
      if (hurry) hurry();
    changed_.wait_for(guard, 500ms, [this] {
      return std::ranges::none_of(streams_, [](const auto& entry) { return entry.second != nullptr; });
    });
    for (auto& [stream, hurry] : streams_) hurry = nullptr;  // only once: their server may be dead
  }

  void remove(const std::shared_ptr<void>& stream) {
    const Guard guard(lock_);
    streams_.erase(stream);
    changed_.notify_all();
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  std::map<std::shared_ptr<void>, std::function<void()>> streams_;
};

/// What happens does so on the stream's own thread, one thing after another. `lock_` guards what others touch too.
class Stream final : public ZarXmppStream, public std::enable_shared_from_this<Stream> {
 public:
  explicit Stream(ZarXmppStreamPlan plan)
      : plan_(std::move(plan)),
        clock_(*plan_.clock),
        isClient_(plan_.identity.isClient),
        keepsMessages_(plan_.keepsMessages),
        stanzas_{.xmlns = isClient_ ? kZarXmppClientXmlns : "", .followsXmlns = true} {}

  void open(std::weak_ptr<ZarXmppStreamListener> listener) override {
    {
      const Guard guard(lock_);
      if (stage_ != Stage::New) return;
      stage_ = Stage::Opening;
      limit_ = clock_.now() + kOpenLimit;
      listener_ = std::move(listener);
    }
    run(&Stream::dial);
    scheduleTimeoutCheck();
  }

  void close() override {
    std::unique_lock guard(lock_);
    if (stage_ == Stage::Closing) return;
    if (stage_ != Stage::Open && stage_ != Stage::Interrupted) return end(guard);
    // To the server, a client that vanishes stays online for many minutes. So the stream lives on until the server has
    // got its closing tag.
    const bool isConnected = std::exchange(stage_, Stage::Closing) == Stage::Open, canResume = !resumeId_.empty();
    limit_ = clock_.now() + (canResume ? kResumeLimit : kClosingLimit);
    ClosingStreams::instance().add(shared_from_this(), canResume ? later(&Stream::dial) : nullptr);
    listener_.reset();
    if (isConnected) sendClosingTag();
    const auto requests = std::exchange(requests_, {});
    guard.unlock();
    giveUp(requests);
  }

  std::string address() const override {
    const Guard guard(lock_);
    return address_;
  }

  bool send(const ZarXmppMessage& message) override { return sendStanza(message); }
  bool send(const ZarXmppPresence& presence) override { return sendStanza(presence); }

  bool request(ZarXmppIq request, Answer done, std::chrono::nanoseconds patience) override {
    const Guard guard(lock_);
    const auto now = clock_.now();
    request.id = idPrefix_ + std::to_string(++lastId_);
    sign(request);
    if (!queue(xml::write(request, stanzas_))) return false;
    // Only the server itself has to answer at once: to a ping, or to a request for an acknowledgement. So only these
    // start the time-out after which the connection counts as lost.
    if (isManaged_ && stage_ == Stage::Open) requestAcknowledgement();
    if (!askedAt_ && (isManaged_ || (isClient_ && request.to == plan_.identity.domain))) askedAt_ = now;
    const auto task =
        clock_.callAt(now + patience, later([id = request.id](Stream& self) { self.answer(id, std::nullopt); }));
    requests_[request.id] = {request.to.value_or(""), std::move(done), task};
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
  /// `Interrupted`: a new connection is being made for it. `Closing`: it was closed, and the server has yet to answer.
  enum class Stage { New, Opening, Open, Interrupted, Closing, Ended };
  using Task = std::function<void(Stream&)>;

  struct Request {
    std::string to;
    Answer done;
    ovra5::Clock::TaskId patience;
  };
  using Requests = std::map<std::string, Request>;

  /// Receives the events of one connection. They are ignored once the stream has a newer connection.
  struct Link final : ZarReceiver, std::enable_shared_from_this<Link> {
    Link(std::weak_ptr<Stream> stream, unsigned number) : stream(std::move(stream)), number(number) {}

    void connected(int status) override {
      tell([status](Stream& self) { status ? self.lost(status) : self.begin(); });
    }
    /// Once a piece was dropped for want of room, what follows can't be parsed, and is dropped too.
    void received(std::string_view data) override {
      const auto alive = stream.lock();
      if (!alive || isFlooded) return;
      const std::size_t cost = data.size() + kCostOfPiece;
      const bool hasRoom = (unread += cost) <= kMostUnread &&
                           alive->run([link = shared_from_this(), cost, text = std::string(data)](Stream& self) {
                             link->unread -= cost;
                             if (self.attempt_ == link->number) self.received(text);
                           });
      if (hasRoom) return;
      isFlooded = true;
      alive->cut(number);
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
    std::atomic<std::size_t> unread = 0;  // bytes
    std::atomic<bool> isFlooded = false;
  };

  // ---- Tasks ----

  bool run(Task task) {
    return worker_.post([self = shared_from_this(), task = std::move(task)] { task(*self); });
  }

  std::function<void()> later(Task task) {
    return [weak = weak_from_this(), task = std::move(task)] {
      if (const auto self = weak.lock()) self->run(task);
    };
  }

  void scheduleTimeoutCheck() {
    clock_.callAt(clock_.now() + kCheckInterval, [weak = weak_from_this()] {
      const auto self = weak.lock();
      if (!self || self->hasEnded()) return;
      self->run(&Stream::checkTimeouts);
      self->scheduleTimeoutCheck();
    });
  }

  void checkTimeouts() {
    std::unique_lock guard(lock_);
    const auto now = clock_.now();
    const bool isOpen = stage_ == Stage::Open;
    const bool isOverdue = !isOpen && now >= limit_;
    const bool dialsAgain = isInterrupted() && (!connection_ || now >= attemptLimit_);
    const bool isLost = isOpen && (link_->isFlooded || (askedAt_ && now >= *askedAt_ + kAnswerLimit));
    const bool asks = isOpen && isClient_ && !askedAt_ && now >= receivedAt_ + kPingAfter;
    const auto failure = stage_ == Stage::Opening ? kNoResponse : kConnectionLost;
    guard.unlock();
    if (isOverdue) return fail(failure);
    if (dialsAgain) return dial();
    if (isLost) return lost(ETIMEDOUT);
    if (asks)
      request({.to = plan_.identity.domain, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppPingEmpty()}, {},
              kAnswerLimit);
  }

  // ---- The connection ----

  void dial() {
    std::unique_lock guard(lock_);
    if (!isConnecting()) return;
    guard.unlock();
    const auto connection = plan_.connect();
    guard.lock();
    if (!isConnecting()) return;
    attemptLimit_ = clock_.now() + kAttemptLimit;
    const auto old = std::exchange(connection_, connection);
    isOutputOpen_ = false;
    link_ = std::make_shared<Link>(weak_from_this(), ++attempt_);
    guard.unlock();
    if (old) old->close();
    if (!connection) return lost(EHOSTUNREACH);
    connection->start(link_);
  }

  void lost(int status) {
    std::unique_lock guard(lock_);
    const auto connection = std::exchange(connection_, nullptr);
    ++attempt_;
    const bool wasOpen = stage_ == Stage::Open, canResume = !resumeId_.empty();
    if (wasOpen && canResume) {
      stage_ = Stage::Interrupted;
      limit_ = clock_.now() + kResumeLimit;
    }
    guard.unlock();
    ZAR_LOG(ZarXmppStreamLog, Info, "Stream %p has lost its connection (status %d)", id(), status);
    const long verifyResult = connection ? ZarCsTlsTransportConnectionGetVerifyResult(*connection) : 0;
    if (connection) connection->close();
    if (!canResume) return fail(ZarXmppEndingOfConnection(status, verifyResult));
    if (wasOpen) tell(&ZarXmppStreamListener::connectionStatusChanged, ZarConnectionStatus::NoCommunication);
  }

  /// The listener can't keep up, so the connection is closed. The next `checkTimeouts` that finds room in the queue
  /// makes a new one, on which the server repeats what wasn't read.
  void cut(unsigned number) {
    std::unique_lock guard(lock_);
    const auto connection = attempt_ == number ? connection_ : nullptr;
    guard.unlock();
    if (connection) connection->close();
  }

  /// Sends the stream's opening tag: at the beginning, and again after the login.
  void sendOpeningTag() {
    reader_ = std::make_shared<ZarXmppStreamReader>([this](const Part* part, bool isStanza) { take(part, isStanza); });
    const Guard guard(lock_);
    isOutputOpen_ = true;
    const std::string& domain = plan_.identity.domain;
    transmit({keepsMessages_ ? xml::write(ZarXmppStreamHeader{.to = domain, .version = "1.0"},
                                          {.element = "open", .xmlns = kFramingXmlns})
                             : ZarXmppOpeningTag(domain, isClient_ ? kZarXmppClientXmlns : kComponentXmlns)});
  }

  void begin() {
    const auto send = [this](std::initializer_list<std::string_view> parts) {
      const Guard guard(lock_);
      transmit(parts);
    };
    opening_ = std::make_unique<ZarXmppOpening>(plan_.identity, ZarXmppResumption{resumeId_, handled_}, send);
    sendOpeningTag();
  }

  void received(const std::string& text) {
    {
      const Guard guard(lock_);
      receivedAt_ = clock_.now();
      askedAt_.reset();
    }
    const auto reader = reader_;  // the login replaces it
    if (keepsMessages_) {
      reader->message(text);
    } else if (!reader->feed(text)) {
      fail(reader->isOver() ? kTerminated : kProtocolError);
    }
  }

  // ---- What the server says ----

  void take(const Part* part, bool isStanza) {
    if (hasEnded()) return;  // an earlier element of the same bytes has ended the stream
    if (isStanza) ++handled_;
    if (!part) {
      ZAR_LOG(ZarXmppStreamLog, Warning, "Stream %p: an element can't be read", id());
      return;
    }
    switch (part->content.index()) {
      case Part::kError:
        return fail(ZarXmppEndingOfError(std::get<Part::kError>(part->content)));
      case Part::kClose:
        return fail(kTerminated);
      case Part::kA: {
        const Guard guard(lock_);
        return outbox_.acknowledged(std::get<Part::kA>(part->content).h);
      }
      case Part::kR: {
        const Guard guard(lock_);
        if (isOutputOpen_) sendAcknowledgement();
        return;
      }
      case Part::kIq:
        return opening_ ? advance(*part) : takeIq(std::get<Part::kIq>(part->content));
      case Part::kMessage:
        return deliver(&ZarXmppStreamListener::messageReceived, std::get<Part::kMessage>(part->content));
      case Part::kPresence:
        return deliver(&ZarXmppStreamListener::presenceReceived, std::get<Part::kPresence>(part->content));
      default:
        if (opening_) advance(*part);
    }
  }

  template <class Event, class Stanza>
  void deliver(Event event, const Stanza& stanza) {
    if (!opening_) tell(event, stanza);
  }

  void takeIq(const ZarXmppIq& iq) {
    if (iq.type != ZarXmppIqAttrsType::get && iq.type != ZarXmppIqAttrsType::set) return answer(iq.id, iq);
    if (iq.error) return static_cast<void>(refuse(iq, *iq.error));
    // Also the pings that we send to ourselves through a room arrive here.
    if (isClient_ && iq.payload.index() == ZarXmppIq::kPing) return static_cast<void>(reply(iq, {}));
    const auto listener = currentListener();
    if (!listener || !listener->requestReceived(iq))
      refuse(iq, ZarXmppRefusal<ZarXmppStanzaError::kServiceUnavailable>());
  }

  void answer(const std::string& id, const std::optional<ZarXmppIq>& answer) {
    std::unique_lock guard(lock_);
    const auto found = requests_.find(id);
    if (found == requests_.end()) return;
    if (answer && !ZarXmppCanAnswer(answer->from.value_or(""), found->second.to, address_)) return;
    const Request request = std::move(found->second);
    requests_.erase(found);
    guard.unlock();
    clock_.cancel(request.patience);
    if (request.done) request.done(answer);
  }

  void advance(const Part& part) {
    const auto outcome = opening_->take(part);
    if (const auto* why = std::get_if<ZarXmppEnding>(&outcome)) fail(*why);
    if (std::holds_alternative<ZarXmppOpening::Restarts>(outcome)) sendOpeningTag();
    if (const auto* opens = std::get_if<ZarXmppOpening::Opens>(&outcome)) opened(*opens);
    if (const auto* goesOn = std::get_if<ZarXmppOpening::GoesOn>(&outcome)) goOn(goesOn->handled);
  }

  void opened(const ZarXmppOpening::Opens& how) {
    opening_ = nullptr;
    {
      const Guard guard(lock_);
      if (stage_ != Stage::Opening) return;
      stage_ = Stage::Open;
      receivedAt_ = clock_.now();
      address_ = how.address;
      isManaged_ = how.isManaged;
      resumeId_ = how.resumeId;
      handled_ = 0;
    }
    ZAR_LOG(ZarXmppStreamLog, Info, "Stream %p is open", id());
    if (isClient_) ClosingStreams::instance().letLateOnesGo();
    tell(&ZarXmppStreamListener::openCompleted, ZarLogInResult::Ok);
  }

  void goOn(std::uint32_t handled) {
    opening_ = nullptr;
    {
      const Guard guard(lock_);
      if (!isInterrupted()) return;
      outbox_.acknowledged(handled);
      for (const auto& stanza : outbox_.stanzas()) transmit({stanza});
      if (stage_ == Stage::Closing) return sendClosingTag();
      stage_ = Stage::Open;
      receivedAt_ = clock_.now();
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
    end(guard);
    ZAR_LOG(ZarXmppStreamLog, Info, "Stream %p has ended (result %d, reason %d)", id(), static_cast<int>(why.result),
            static_cast<int>(why.reason));
    if (!listener) return;
    was == Stage::Opening ? listener->openCompleted(why.result) : listener->closed(why.reason);
  }

  /// Unlocks.
  void end(std::unique_lock<std::mutex>& guard) {
    sendClosingTag();
    const bool wasClosing = std::exchange(stage_, Stage::Ended) == Stage::Closing;
    ++attempt_;
    const auto connection = std::exchange(connection_, nullptr);
    const auto requests = std::exchange(requests_, {});
    guard.unlock();
    if (connection) connection->close();
    giveUp(requests);
    if (wasClosing) ClosingStreams::instance().remove(shared_from_this());
  }

  void giveUp(const Requests& requests) {
    for (const auto& [id, request] : requests) {
      clock_.cancel(request.patience);
      if (request.done) run([done = request.done](Stream&) { done(std::nullopt); });
    }
  }

  // ---- Sending. The lock is held, except by `sendStanza`. ----

  /// Only a component has to name the sender, since it may use any address of its domain.
  template <class Stanza>
  void sign(Stanza& stanza) const {
    if (!isClient_ && !stanza.from) stanza.from = plan_.identity.domain;
  }

  template <class Stanza>
  bool sendStanza(Stanza stanza) {
    sign(stanza);
    const std::string text = xml::write(stanza, stanzas_);
    const Guard guard(lock_);
    return queue(text);
  }

  /// Sends a stanza. A managed stream keeps it until the server acknowledges it, and repeats it on a later connection.
  bool queue(const std::string& stanza) {
    if (stage_ != Stage::Open && stage_ != Stage::Interrupted) return false;
    if (isManaged_ && !outbox_.add(stanza)) return false;
    if (stage_ == Stage::Interrupted) return true;
    if (!transmit({stanza})) return isManaged_;
    if (isManaged_ && outbox_.stanzas().size() % kStanzasPerAckRequest == 0) requestAcknowledgement();
    return true;
  }

  void requestAcknowledgement() { transmit({"<r xmlns='", kZarXmppManagementXmlns, "'/>"}); }

  void sendAcknowledgement() {
    transmit({"<a xmlns='", kZarXmppManagementXmlns, "' h='", std::to_string(handled_), "'/>"});
  }

  /// Sends the closing tag, once, and nothing after it. A stream that is `Closing` then waits for the server's.
  void sendClosingTag() {
    if (!std::exchange(isOutputOpen_, false)) return;
    attemptLimit_ = clock_.now() + kClosingLimit;
    if (isManaged_) sendAcknowledgement();
    keepsMessages_ ? transmit({"<close xmlns='", kFramingXmlns, "'/>"}) : transmit({"</stream:stream>"});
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

  bool isInterrupted() const { return stage_ == Stage::Interrupted || stage_ == Stage::Closing; }
  bool isConnecting() const { return stage_ == Stage::Opening || isInterrupted(); }

  bool hasEnded() const {
    const Guard guard(lock_);
    return stage_ == Stage::Ended;
  }

  // ---- The listener ----

  std::shared_ptr<ZarXmppStreamListener> currentListener() const {
    const Guard guard(lock_);
    return stage_ == Stage::Ended ? nullptr : listener_.lock();
  }

  template <class Event, class Value>
  void tell(Event event, const Value& value) {
    if (const auto listener = currentListener()) std::invoke(event, *listener, value);
  }

  const void* id() const { return this; }

  const ZarXmppStreamPlan plan_;
  ovra5::Clock& clock_;
  const bool isClient_, keepsMessages_;
  const xml::WriteOptions stanzas_;
  const std::string idPrefix_ = ZarRandomText(8) + '-';
  ZarWorker worker_{"XmppStream", kMostTasks};
  std::atomic<unsigned> attempt_{0};       // the present connection's number
  std::atomic<std::uint32_t> handled_{0};  // stanzas, since the stream is managed

  // Only tasks use these.
  std::shared_ptr<ZarXmppStreamReader> reader_;
  std::unique_ptr<ZarXmppOpening> opening_;  // until the connection serves the stream
  std::shared_ptr<Link> link_;

  mutable std::mutex lock_;
  Stage stage_ = Stage::New;
  std::weak_ptr<ZarXmppStreamListener> listener_;
  std::string address_, resumeId_;  // they come with the opening; an empty id: it can't be resumed
  std::shared_ptr<ZarConnection> connection_;
  bool isOutputOpen_ = false;                             // between opening and closing tag
  ovra5::Clock::Time limit_, attemptLimit_, receivedAt_;  // limit_: of opening or resuming
  std::optional<ovra5::Clock::Time> askedAt_;             // the first question to the server since it was heard
  unsigned lastId_ = 0;
  Requests requests_;
  bool isManaged_ = false;
  ZarXmppOutbox outbox_;
};

}  // namespace

std::shared_ptr<ZarXmppStream> ZarXmppStreamConstruct(ZarXmppStreamPlan plan) {
  return ZarHandleConstruct(std::make_shared<Stream>(std::move(plan)), [](Stream& stream) { stream.close(); });
}
