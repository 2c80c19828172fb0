#include "zar/conferenceserver/reravedaza/tunnel.h"

#include <atomic>
#include <cerrno>
#include <utility>

#include "zar/conferenceserver/reravedaza/udptransport.h"

using namespace std::chrono_literals;
using Code = ZarCsReravEdazaCode;
using Tunnel = ZarCsReravEdazaTunnel;

#define SAY(level, format, ...)                                                  \
  ZAR_LOG(ZarCsReravEdazaLog, level, "Darod Proxy UDP Client socket %p " format, \
          static_cast<const void*>(this) __VA_OPT__(, ) __VA_ARGS__)

namespace {
constexpr auto kCreationLimit = 15s;
constexpr std::size_t kMostCarried = 1024;       // commands: about a megabyte of media
constexpr std::size_t kMostBacklog = 256 << 10;  // a second or two of media; after a stall, more would only come late
}  // namespace

// One stream to the relay. The events of all later streams are posted to the queue of the first, so that no two of them
// run at the same time.
struct Tunnel::Leg final : ZarReceiver, std::enable_shared_from_this<Leg> {
  Leg(std::weak_ptr<Tunnel> tunnel, std::shared_ptr<ZarConnection> connection,
      std::shared_ptr<ZarConnection> eventQueue)
      : tunnel(std::move(tunnel)), connection(std::move(connection)), eventQueue(std::move(eventQueue)) {}

  void connected(int status) override { carry(&Tunnel::legConnected, status); }
  void closed(int status) override { carry(&Tunnel::legClosed, status); }
  void received(std::string_view data) override {
    const auto alive = tunnel.lock();
    if (!alive) return;
    const auto take = [&](std::string_view packet) {
      eventQueue ? carryCommand(packet) : alive->legReceived(*this, packet);
    };
    if (!commands.feed(data, take)) carry(&Tunnel::legGarbled, kZarCsReravEdazaUdpBadCommand);
  }

  /// Drops commands while too many wait. They can only be datagrams and responses to pings, and both may be lost.
  void carryCommand(std::string_view packet) {
    if (carried >= kMostCarried) return;
    ++carried;
    carry(
        [](Tunnel& owner, Leg& self, std::string_view kept) {
          --self.carried;
          owner.legReceived(self, kept);
        },
        std::string(packet));
  }

  template <class Handler, class Argument>
  void carry(Handler handler, Argument argument) {
    auto event = [weak = weak_from_this(), handler, argument = std::move(argument)] {
      const auto self = weak.lock();
      if (const auto alive = self ? self->tunnel.lock() : nullptr) std::invoke(handler, *alive, *self, argument);
    };
    eventQueue ? eventQueue->post(std::move(event)) : event();
  }

  const std::weak_ptr<Tunnel> tunnel;
  const std::shared_ptr<ZarConnection> connection;
  const std::shared_ptr<ZarConnection> eventQueue;  // null for the first
  ZarPacketCollector commands = ZarCsReravEdazaCollectorConstruct();
  std::atomic<std::size_t> carried = 0;  // commands that wait for their turn
};

Tunnel::ZarCsReravEdazaTunnel(const ZarCsProxyLeg& leg, std::shared_ptr<ovra5::Clock> clock, std::uint16_t wishedPort)
    : relay_(leg.server),
      socket_(relay_.transport->createSocket({relay_.transport, "", 0, leg.settings})),
      clock_(std::move(clock)),
      wishedPort_(wishedPort) {}

Tunnel::~ZarCsReravEdazaTunnel() { clock_->cancel(timer_); }

void Tunnel::open(std::weak_ptr<Listener> listener) {
  const ZarNotifier::Lock guard(afterwards_, lock_);
  if (state_ != State::New) return;
  SAY(Info, "initiating connection to ReravEdaza server and creating the socket");
  state_ = State::Creating;
  listener_ = std::move(listener);
  current_ = dial();
  eventQueue_ = current_->connection;
  tickAfter(kCreationLimit);
}

void Tunnel::startReceiving() {
  const std::lock_guard guard(lock_);
  if (!std::exchange(wantsStart_, true) && state_ == State::Created) sendStart();
}

bool Tunnel::send(std::string_view destination, std::span<const std::string_view> parts) {
  std::unique_lock guard(lock_);
  if (state_ != State::Created || !current_) return false;
  const auto connection = current_->connection;
  guard.unlock();
  return connection->backlog() <= kMostBacklog && ZarCsReravEdazaSendUdpData(*connection, destination, parts);
}

void Tunnel::post(std::function<void()> task) {
  std::unique_lock guard(lock_);
  const auto eventQueue = eventQueue_;
  guard.unlock();
  eventQueue->post(std::move(task));
}

void Tunnel::close() {
  const ZarNotifier::Lock guard(afterwards_, lock_);
  end();
}

std::optional<ZarTransportAddress> Tunnel::address() const {
  const std::lock_guard guard(lock_);
  return address_;
}

void Tunnel::legConnected(Leg& leg, int status) {
  const ZarNotifier::Lock guard(afterwards_, lock_);
  if (&leg == pending_.get()) {
    if (status == 0) return switchToPending();
    SAY(Warning, "replacement connection attempt to ReravEdaza server failed (statusCode=%d)", status);
    drop(pending_);
  } else if (&leg == current_.get()) {
    if (status != 0) return dialAgain(status);
    ping_.refresh(clock_->now() - dialled_);
    if (!ZarCsReravEdazaSend(*leg.connection, {Code::CreateUdp, 0, std::to_string(wishedPort_)}))
      fail(kZarCsReravEdazaUdpSendFailed);
  }
}

void Tunnel::legReceived(Leg& leg, std::string_view packet) {
  const auto command = ZarCsReravEdazaCommandRead(packet);
  std::unique_lock guard(lock_);
  // What the relay has sent before the move still comes on the old stream.
  const bool isLate = &leg == replaced_.get() && command.code == Code::UdpData;
  if (&leg != current_.get() && !isLate) return;
  if (const auto datagram = state_ == State::Created && command.code == Code::UdpData
                                ? ZarCsReravEdazaGetUdpData(command)
                                : std::nullopt) {
    guard.unlock();
    if (const auto listener = listener_.lock()) listener->datagram(datagram->address, datagram->data);
    return;
  }
  const bool isCreation = state_ == State::Creating;
  isCreation ? handleCreation(command) : handle(command);
  const bool isCreated = isCreation && state_ == State::Created;
  guard.unlock();
  afterwards_.flush();
  // Not posted, since datagrams may follow in the same bytes.
  if (const auto listener = isCreated ? listener_.lock() : nullptr) listener->created();
}

void Tunnel::legGarbled(Leg& leg, int status) {
  SAY(Warning, "StreamFramer error, data probably invalid or corrupted.");
  legClosed(leg, status);
}

void Tunnel::legClosed(Leg& leg, int status) {
  const ZarNotifier::Lock guard(afterwards_, lock_);
  if (&leg == pending_.get()) drop(pending_);
  if (&leg == replaced_.get()) drop(replaced_);
  if (&leg != current_.get()) return;
  SAY(Info, "lost TCP connection (statusCode=%d).", status);
  if (state_ == State::Creating) return dialAgain(status ? status : ECONNRESET);
  drop(current_);  // the next tick replaces it
  drop(pending_);  // it was begun on the same network, which may be gone
}

void Tunnel::tick() {
  if (state_ == State::Creating) return fail(kZarCsReravEdazaUdpTimedOut);
  if (const auto number = current_ ? ping_.tick(clock_->now()) : std::nullopt) {
    SAY(Debug, "sending ping request %u.", *number);
    ZarCsReravEdazaSend(*current_->connection, {Code::Ping, *number});
  } else {
    replace();
  }
  tickAfter(ping_.period());
}

std::shared_ptr<Tunnel::Leg> Tunnel::dial() {
  auto leg = std::make_shared<Leg>(weak_from_this(), socket_->connect(relay_), eventQueue_);
  afterwards_.post([leg] { leg->connection->start(leg); });
  dialled_ = clock_->now();
  return leg;
}

void Tunnel::dialAgain(int status) {
  // One refusal, as by a busy web proxy, mustn't cost the meeting its relay. Where nothing listens, there is none.
  if (status == ECONNREFUSED || std::exchange(wasDialledAgain_, true)) return fail(status);
  drop(current_);
  current_ = dial();
}

void Tunnel::handleCreation(const ZarCsReravEdazaCommand& command) {
  if (command.code == Code::CreateUdpFailure) return fail(kZarCsReravEdazaUdpRefused);
  const auto address =
      command.code == Code::CreateUdpSuccess ? ZarTransportAddressParse(nullptr, command.payload) : std::nullopt;
  if (!address || address->port == 0) {
    SAY(Warning, "received an unexpected message (type %u) while waiting for Create UDP result.",
        static_cast<unsigned>(command.code));
    return fail(kZarCsReravEdazaUdpBadCommand);
  }
  SAY(Info, "created on ReravEdaza server at %s", ZarTransportAddressFormat(*address).c_str());
  state_ = State::Created;
  address_ = address;
  sendStart();
  tickAfter(ping_.period());
}

void Tunnel::handle(const ZarCsReravEdazaCommand& command) {
  switch (command.code) {
    case Code::PingResponse:
      return judgePing(command.argument);
    case Code::ReplaceUdpSuccess:
      SAY(Info, "was moved to the new TCP connection.");
      // The relay ignores what the old stream still has to send, so that is discarded instead of taking up bandwidth.
      if (replaced_) afterwards_.post([dropped = std::exchange(replaced_, nullptr)] { dropped->connection->abort(); });
      return;
    case Code::StartUdpFailure:
      SAY(Warning, "could not be started, no data will be received.");
      [[fallthrough]];
    case Code::StartUdpSuccess:
      isStartAnswered_ = true;
      return;
    case Code::UdpData:
      SAY(Warning, "received an empty or bad UdpData message.");
      return;
    case Code::UdpDataFailure:
      SAY(Warning, "could not send a datagram from the ReravEdaza server.");
      return;
    case Code::ReplaceUdpFailure:
      SAY(Warning, "could not be moved, marking UDP socket as bad.");
      return fail(kZarCsReravEdazaUdpSocketFailed);
    default:
      SAY(Warning, "received an unexpected message (type %u), marking UDP socket as bad.",
          static_cast<unsigned>(command.code));
      return fail(kZarCsReravEdazaUdpSocketFailed);
  }
}

void Tunnel::judgePing(std::uint32_t number) {
  const auto answer = ping_.answered(number, clock_->now());
  if (!answer) {
    SAY(Info, "old ping response received.");
  } else if (answer->isTimely) {
    SAY(Debug, "ping response OK (%ld ms).", answer->roundTrip.count());
  } else {
    SAY(Warning, "ping response took too long (%ld ms), will initiate a TCP replacement.", answer->roundTrip.count());
  }
}

void Tunnel::replace() {
  if (pending_) {
    if (clock_->now() - dialled_ < ping_.patience()) return;
    SAY(Warning, "replacement TCP connect took too long, aborting.");
    drop(pending_);
  }
  SAY(Info, "initiating replacement TCP connection.");
  pending_ = dial();
}

void Tunnel::switchToPending() {
  if (!ZarCsReravEdazaSend(*pending_->connection, {Code::ReplaceUdp, address_->port})) {
    SAY(Info, "SendReplaceUdpRequest failed, will have to retry the TCP connection.");
    return drop(pending_);
  }
  SAY(Info, "switching to new TCP connection.");
  drop(replaced_);
  replaced_ = std::exchange(current_, std::exchange(pending_, nullptr));
  ping_.refresh(clock_->now() - dialled_);
  sendStart();  // it may have been lost with the old stream
}

void Tunnel::sendStart() {
  if (wantsStart_ && !isStartAnswered_ && current_) ZarCsReravEdazaSend(*current_->connection, {Code::StartUdp});
}

void Tunnel::tickAfter(std::chrono::nanoseconds time) {
  clock_->cancel(timer_);
  timer_ = clock_->callAt(clock_->now() + time, [weak = weak_from_this(), number = ++timerNumber_] {
    const auto self = weak.lock();
    if (!self) return;
    const ZarNotifier::Lock guard(self->afterwards_, self->lock_);
    if (number == self->timerNumber_) self->tick();
  });
}

void Tunnel::fail(int status) {
  SAY(Error, "failed (statusCode=%d).", status);
  end();
  afterwards_.post([eventQueue = eventQueue_, weak = listener_, status] {
    eventQueue->post([weak, status] {
      if (const auto listener = weak.lock()) listener->failed(status);
    });
  });
}

void Tunnel::end() {
  state_ = State::Ended;
  ++timerNumber_;
  clock_->cancel(timer_);
  drop(current_);
  drop(pending_);
  drop(replaced_);
}

void Tunnel::drop(std::shared_ptr<Leg>& leg) {
  if (leg) afterwards_.post([dropped = std::exchange(leg, nullptr)] { dropped->connection->close(); });
}
