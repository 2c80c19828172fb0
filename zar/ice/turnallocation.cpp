/*
 * Obtains an allocation at a TURN server, keeps it alive and carries datagrams through it. `open`
 * starts the connection, `connected` asks for the allocation, and `answered` leads to a repeat
 * with credentials, to `succeeded` or to a loss. A single timer drives both retransmission and
 * renewal through `tick`. State changes are posted to the connection by `later`, so they need no
 * lock; `send` runs on the caller's thread and therefore keeps to constants, atomics and the
 * connection. Incoming data goes from `handle` to `deliver`, which finds the peer or offers a new
 * one to the listener.
 */
#include "zar/ice/turnallocation.h"

#include <algorithm>
#include <cerrno>
#include <numeric>

#include "zar/ice/log.h"

using namespace std::chrono_literals;
using Attribute = ZarStunAttribute;
using Method = ZarStunMethod;

namespace {

// The attribute holds the IP protocol number in its first byte, 17 for UDP, and three zero bytes.
constexpr std::uint32_t kUdp = 17u << 24;
constexpr std::uint32_t kDefaultLifetimeSeconds = 600;
constexpr auto kLongestRenewal = 4min;  // the permission that comes with a channel lasts five minutes
// As long as the seven tries over datagrams take together: 0.5 + 1 + 2 + 4 + 8 + 16 s, and 8 s
// after the last.
constexpr auto kStreamPatience = 39500ms;
constexpr unsigned kMostChallenges = 3;
// Limits the peers that come by themselves. Outgoing connections are not counted against it when
// they start.
constexpr std::size_t kMostPeers = 1000;
constexpr std::size_t kMostBacklog = 256 << 10;   // a second or two of media; after a stall, more would only come late
constexpr std::size_t kLargestDatagram = 65'000;  // a Send indication around it still has a length of 16 bits

ZarTransportAddress withDefaultPort(ZarTransportAddress address) {
  if (address.port == 0) address.port = kZarStunDefaultPort;
  return address;
}

// Once a peer is marked closed its receiver hears nothing more through here, so a last event has
// to be told before the mark is set.
template <class Event>
void tell(const ZarTurnPeer& peer, Event event) {
  if (const auto receiver = peer.receiver.lock(); receiver && !peer.closed) event(*receiver);
}

void hand(const ZarTurnPeer& peer, std::string_view data, std::optional<ovra5::Clock::Time> seen) {
  tell(peer, [&](ZarReceiver& to) { seen ? to.receivedDatagram(data, *seen) : to.received(data); });
}

}  // namespace

ZarTurnAllocation::ZarTurnAllocation(ZarTurnServer server, const ZarTransportAddress& local,
                                     std::shared_ptr<ovra5::Clock> clock)
    : server_(std::move(server)),
      clock_(std::move(clock)),
      socket_(server_.address.transport->createSocket({server_.address.transport, local.host, 0, local.settings})),
      connection_(socket_->connect(withDefaultPort(server_.address))),
      isStream_(!server_.address.transport->keepsMessages()) {}

// A Refresh with lifetime 0 gives the allocation back. It is sent once and directly, because
// `later` would drop the task: the weak pointer has already expired.
ZarTurnAllocation::~ZarTurnAllocation() {
  timer_.reset();
  if (state_ == State::Open) {
    ZarStunMessage release{.method = Method::Refresh, .id = ZarStunTransactionIdGenerate()};
    connection_->send(ZarAsText(write(release.add32(Attribute::Lifetime, 0))));
  }
  connection_->close();
}

// Tasks may capture a bare `this`, because they run only while the weak pointer can still be
// locked, and the lock holds the allocation until they return.
void ZarTurnAllocation::later(std::function<void()> task) {
  connection_->post([weak = weak_from_this(), task = std::move(task)] {
    if (const auto self = weak.lock()) task();
  });
}

void ZarTurnAllocation::open(std::function<void(int)> done) {
  later([this, done = std::move(done)] {
    // When open, `status_` is still 0, so one line answers both cases. Callers that come during
    // the allocation wait in `opening_`, and only the first one goes on to start it.
    if (state_ == State::Open || state_ == State::Lost) return done(status_);
    opening_.push_back(done);
    if (std::exchange(state_, State::Allocating) == State::Allocating) return;
    timer_ = ZarTimerConstruct(clock_, [this] { later([this] { tick(); }); });
    socket_->open([weak = weak_from_this()](int status) {
      const auto self = weak.lock();
      if (self && status == 0) self->connection_->start(weak);
      if (self && status != 0) self->later([allocation = self.get(), status] { allocation->lose(status); });
    });
  });
}

void ZarTurnAllocation::listen(Accepted accepted) {
  later([this, accepted = std::move(accepted)] { accepted_ = accepted; });
}

// An accepted peer is already in `peers_` and just gets its receiver. An outgoing one is entered
// here, and is told that it is connected without waiting for its channel, since `send` can do
// without one.
void ZarTurnAllocation::start(Peer peer, std::weak_ptr<ZarReceiver> receiver, bool outgoing) {
  later([this, peer = std::move(peer), receiver = std::move(receiver), outgoing] {
    peer->receiver = receiver;
    if (!outgoing || peer->closed) return;
    const int status = state_ != State::Open ? ENOTCONN : ZarNumericHost(peer->address.host) ? 0 : EAFNOSUPPORT;
    if (status == 0) {
      peers_[peer->address] = peer;
      peer->wantsChannel = true;
      bindChannel(peer->address);
    }
    tell(*peer, [&](ZarReceiver& target) { target.connected(status); });
    // Set after the call above, which skips closed peers, so that the failure is still reported.
    if (status != 0) peer->closed = true;
  });
}

bool ZarTurnAllocation::send(const Peer& peer, std::span<const std::string_view> parts) {
  const std::size_t size = std::accumulate(parts.begin(), parts.end(), std::size_t{0},
                                           [](auto sum, auto part) { return sum + part.size(); });
  if (peer->closed || size > kLargestDatagram || connection_->backlog() > kMostBacklog) return false;

  // Read once, as the server's answer may set it at any moment. The size in the header leaves out
  // the padding.
  if (const std::uint16_t channel = peer->channel) {
    const auto header = ZarTurnChannelHeader(channel, static_cast<std::uint16_t>(size));
    std::vector<std::string_view> framed;
    framed.reserve(parts.size() + 2);
    framed.push_back(ZarAsText(header));
    framed.insert(framed.end(), parts.begin(), parts.end());
    // On a stream, frames are padded to a multiple of four. The negation wraps around, so a size
    // of 5 gives 3 zero bytes and a size of 6 gives 2.
    if (isStream_ && size % 4 != 0) framed.emplace_back("\0\0\0", -size % 4);
    return connection_->send(framed);
  }

  // A peer that came by itself gets a channel only when we answer it.
  if (!peer->wantsChannel.exchange(true)) later([this, peer] { bindChannel(peer->address); });
  std::string data;
  for (const auto part : parts) data += part;
  ZarStunMessage indication{ZarStunClass::Indication, Method::Send, ZarStunTransactionIdGenerate()};
  indication.addAddress(Attribute::XorPeerAddress, peer->address).addText(Attribute::Data, data);
  // Indications go unsigned. Using `write` here would also read the key and nonce, which the
  // events may be changing on another thread.
  return connection_->send(ZarAsText(ZarStunWrite(indication)));
}

// The flag stops traffic at once, while the entry goes later. By then a new connection may have
// taken the same address, so the entry is removed only if it is still this peer.
void ZarTurnAllocation::forget(Peer peer) {
  if (peer->closed.exchange(true)) return;
  later([this, peer = std::move(peer)] {
    const auto found = peers_.find(peer->address);
    if (found != peers_.end() && found->second == peer) peers_.erase(found);
  });
}

std::optional<ZarHostAndPort> ZarTurnAllocation::relayedAddress() const {
  const std::lock_guard guard(relayedLock_);
  return relayed_;
}

// There is no key yet, so this first request goes unsigned, and the server's refusal brings the
// realm and nonce to sign with.
void ZarTurnAllocation::connected(int status) {
  if (status != 0) return lose(status);
  ask({.method = Method::Allocate});
}

void ZarTurnAllocation::received(std::string_view data) {
  if (!isStream_) return handle(ZarAsBytes(data));
  if (!deframer_.feed(ZarAsBytes(data), [this](ZarByteView message) { handle(message); })) lose(EPROTO);
}

void ZarTurnAllocation::handle(ZarByteView bytes, std::optional<ovra5::Clock::Time> seen) {
  if (const auto channelData = ZarTurnChannelDataRead(bytes)) {
    // A number below the first channel wraps around to a huge index and fails the test, like one
    // that was not given out.
    const std::size_t index = channelData->channel - kZarTurnFirstChannel;
    if (index < channels_.size()) deliver(channels_[index], channelData->data, seen);
    return;
  }
  const auto message = ZarStunRead(bytes);
  if (!message) return;
  if (message->isResponse()) return answered(*message, bytes);
  const auto from = message->address(Attribute::XorPeerAddress);
  const auto data = message->find(Attribute::Data);
  if (message->kind == ZarStunClass::Indication && message->method == Method::Data && from && data)
    deliver(*from, *data, seen);
}

// A datagram from an unknown address is dropped unless the allocation is open, someone listens and
// there is room for another peer.
void ZarTurnAllocation::deliver(const ZarHostAndPort& from, ZarByteView data, std::optional<ovra5::Clock::Time> seen) {
  if (const auto found = peers_.find(from); found != peers_.end()) return hand(*found->second, ZarAsText(data), seen);
  if (state_ != State::Open || !accepted_ || peers_.size() >= kMostPeers) return;
  const Peer peer = peers_[from] = std::make_shared<ZarTurnPeer>(from);
  accepted_(peer);
  // `accepted` has queued the start of the connection behind this event. The first datagram must come after that.
  later([peer, first = std::string(ZarAsText(data)), seen] { hand(*peer, first, seen); });
}

void ZarTurnAllocation::answered(const ZarStunMessage& answer, ZarByteView bytes) {
  const auto found = requests_.find(answer.id);
  const bool success = answer.kind == ZarStunClass::Success;
  // Late and repeated answers find no request and are dropped. A success whose signature is wrong
  // leaves its request waiting, so a proper answer can still arrive.
  if (found == requests_.end() || (success && !key_.empty() && !ZarStunIsSignedBy(bytes, key_))) return;
  const Request request = std::move(requests_.extract(found).mapped());
  if (success) return succeeded(request, answer);
  if (meetChallenge(answer, request)) return;

  const int code = answer.error().value_or(0);
  ZAR_LOG(ZarIceLog, Warning, "TURN server %s refused a request (method %d) with %d",
          ZarTransportAddressFormat(server_.address).c_str(), static_cast<int>(request.method), code);
  // A refused channel costs one peer its connection; a refused Allocate or Refresh ends the whole
  // allocation.
  if (request.method == Method::ChannelBind) return closePeer(request.peer, ECONNREFUSED);
  lose(code == kZarStunUnauthorized ? EACCES : ECONNREFUSED);
}

bool ZarTurnAllocation::meetChallenge(const ZarStunMessage& answer, const Request& request) {
  const auto code = answer.error();
  const auto nonce = answer.text(Attribute::Nonce);
  // A 401 to a request that was signed says that the credentials are wrong.
  const bool asksAgain = code == kZarStunStaleNonce || (code == kZarStunUnauthorized && key_.empty());
  // With `challenges` counted from 0, a request is renewed three times and the fourth refusal is
  // final.
  if (!asksAgain || !nonce || request.challenges == kMostChallenges) return false;
  nonce_ = *nonce;
  if (const auto realm = answer.text(Attribute::Realm)) realm_ = *realm;
  key_ = ZarStunLongTermKey(server_.user, realm_, server_.password);
  // Nonce, realm and key must be in place by now, because `ask` signs with them. It makes a new
  // transaction rather than repeating the old bytes.
  ask({.method = request.method, .peer = request.peer, .challenges = request.challenges + 1});
  return true;
}

void ZarTurnAllocation::succeeded(const Request& request, const ZarStunMessage& answer) {
  if (request.method == Method::ChannelBind) {
    // Storing the number switches `send` from indications to the shorter channel frames. If the
    // peer has gone meanwhile, the address still keeps its number.
    if (const auto peer = peers_.find(request.peer); peer != peers_.end())
      peer->second->channel = kZarTurnFirstChannel + (std::ranges::find(channels_, request.peer) - channels_.begin());
    return;
  }
  const std::chrono::seconds lifetime(answer.number32(Attribute::Lifetime).value_or(kDefaultLifetimeSeconds));
  // Renews at half the lifetime: 600 s would give 300 s, which is cut to 240 s; 100 s gives 50 s;
  // 0 gives 1 s.
  renewal_ = clock_->now() + std::clamp<std::chrono::seconds>(lifetime / 2, 1s, kLongestRenewal);
  arm();
  if (request.method != Method::Allocate) return;

  const auto relayed = answer.address(Attribute::XorRelayedAddress);
  if (!relayed) return lose(EPROTO);
  {
    // Set before the callbacks run, so that they already see the relayed address.
    const std::lock_guard guard(relayedLock_);
    relayed_ = relayed;
  }
  state_ = State::Open;
  for (const auto& done : std::exchange(opening_, {})) done(0);
}

void ZarTurnAllocation::bindChannel(const ZarHostAndPort& peer) {
  if (state_ != State::Open) return;
  if (std::ranges::find(channels_, peer) == channels_.end()) {
    // The size is also the next free index. When the numbers are used up nothing is asked, and the
    // peer's channel stays 0.
    if (kZarTurnFirstChannel + channels_.size() > kZarTurnLastChannel) return;
    channels_.push_back(peer);
  }
  ask({.method = Method::ChannelBind, .peer = peer});
}

void ZarTurnAllocation::ask(Request request) {
  ZarStunMessage message{.method = request.method, .id = ZarStunTransactionIdGenerate()};
  if (request.method == Method::Allocate) message.add32(Attribute::RequestedTransport, kUdp);
  if (request.method == Method::ChannelBind) {
    // For a channel the address must already be in `channels_`, as its position gives the number.
    // That goes into the upper 16 bits of the attribute, and the lower ones stay zero.
    const auto index = static_cast<std::uint32_t>(std::ranges::find(channels_, request.peer) - channels_.begin());
    message.add32(Attribute::ChannelNumber, (kZarTurnFirstChannel + index) << 16)
        .addAddress(Attribute::XorPeerAddress, request.peer);
  }
  request.bytes = write(message);
  transmit(requests_[message.id] = std::move(request));
  // Comes after `transmit`, which sets the due time that `arm` reads.
  arm();
}

ZarBytes ZarTurnAllocation::write(ZarStunMessage message) const {
  if (!key_.empty())
    message.addText(Attribute::Username, server_.user)
        .addText(Attribute::Realm, realm_)
        .addText(Attribute::Nonce, nonce_);
  return ZarStunWrite(message, key_);
}

void ZarTurnAllocation::transmit(Request& request) {
  // A stream is reliable, so there the request is not retransmitted.
  const bool final = connection_->send(ZarAsText(request.bytes)) && isStream_;
  // On a stream the count jumps to the last try, so the next due time means a timeout. If the send
  // fails there, it counts as one try and is repeated after 500 ms.
  request.sent = final ? kZarStunTransmissions : request.sent + 1;
  request.due = clock_->now() + (final ? kStreamPatience : ZarStunPatience(request.sent));
}

void ZarTurnAllocation::tick() {
  const auto now = clock_->now();
  for (auto& [id, request] : requests_) {
    if (request.due > now) continue;
    // `lose` empties `requests_`, so the loop must not go on. Silence on any request, even for a
    // channel, ends the allocation.
    if (request.sent == kZarStunTransmissions) return lose(ETIMEDOUT);
    transmit(request);
  }
  if (renewal_ <= now) {
    // Stays off until the Refresh succeeds and sets a new time; otherwise the following ticks
    // would ask again. Channels are bound anew along with it, which also extends their
    // permissions.
    renewal_ = ovra5::Clock::Time::max();
    ask({.method = Method::Refresh});
    for (const auto& [address, peer] : peers_)
      if (peer->wantsChannel) bindChannel(address);
  }
  arm();
}

void ZarTurnAllocation::arm() {
  auto next = renewal_;
  for (const auto& [id, request] : requests_) next = std::min(next, request.due);
  if (next != ovra5::Clock::Time::max()) ZarTimerStartAt(*timer_, next);
}

void ZarTurnAllocation::closePeer(const ZarHostAndPort& address, int status) {
  // Taken out and marked first, then told directly, since `tell` skips closed peers. A peer that
  // was closed from our side hears nothing.
  const auto removed = peers_.extract(address);
  if (!removed || removed.mapped()->closed.exchange(true)) return;
  if (const auto receiver = removed.mapped()->receiver.lock()) receiver->closed(status);
}

void ZarTurnAllocation::lose(int status) {
  // The first status stands. Closing the connection below may report back here, and then finds the
  // state already set.
  if (std::exchange(state_, State::Lost) == State::Lost) return;
  ZAR_LOG(ZarIceLog, Warning, "No allocation at TURN server %s: status %d",
          ZarTransportAddressFormat(server_.address).c_str(), status);
  status_ = status;
  requests_.clear();
  renewal_ = ovra5::Clock::Time::max();
  connection_->close();
  for (const auto& done : std::exchange(opening_, {})) done(status);
  while (!peers_.empty()) closePeer(ZarHostAndPort(peers_.begin()->first), status);
}
