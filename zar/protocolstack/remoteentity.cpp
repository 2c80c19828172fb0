#include "zar/protocolstack/remoteentity.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "base/zarnet/layer.h"
#include "zar/protocolstack/log.h"
#include "zar/protocolstack/packettext.h"
#include "zar/protocolstack/protocolstack_impl.h"

using Clock = ovra5::Clock;
using Action = ZarTransactionAction;
using Event = ZarTransactionEvent;
using State = ZarTransactionState;

// ---- Construction ----

ZarRemoteEntity::ZarRemoteEntity(std::shared_ptr<ZarProtocolStack> owner, const std::string& uri,
                                 const std::string& local, const ZarTransactionParameters& limits,
                                 std::shared_ptr<ZarTunnel> by)
    : stack(std::move(owner)),
      address(uri),
      localUri(local),
      parameters(limits),
      tunnel(std::move(by)),
      envelope(std::make_shared<Envelope>(Envelope{stack->protocol->makeEnvelope(localUri, address), localUri})) {
  ++stack->remoteCount;
  ZAR_LOG(ZarProtocolStackObjectsLog, Debug, "Constructing remote %s", address.c_str());
}

ZarRemoteEntity::~ZarRemoteEntity() {
  ZAR_LOG(ZarProtocolStackObjectsLog, Debug, "Destructing remote %s", address.c_str());
  ZarRemoteEntityLogStatistics(*this);
  for (const auto& connection : {outbound, inbound})
    if (connection) connection->close();
  --stack->remoteCount;
  const std::lock_guard guard(stack->lock);
  const auto known = stack->remotes.find(address);
  if (known != stack->remotes.end() && known->second.expired()) stack->remotes.erase(known);
}

std::uint32_t ZarTransactionGetId(const ZarTransaction& transaction) { return transaction.id; }

const std::string& ZarRemoteEntityGetAddress(const ZarRemoteEntity& remote) { return remote.address; }
const std::string& ZarRemoteEntityGetLocalUri(const ZarRemoteEntity& remote) { return remote.localUri; }
const std::shared_ptr<ZarTunnel>& ZarRemoteEntityGetTunnel(const ZarRemoteEntity& remote) { return remote.tunnel; }

std::string ZarRemoteEntityGetSourceUri(const ZarRemoteEntity& remote) {
  const std::lock_guard guard(remote.lock);
  return remote.envelope->sourceUri;
}

std::uint32_t ZarRemoteEntityCountConnections(const ZarRemoteEntity& remote) {
  const std::lock_guard guard(remote.lock);
  return remote.statistics.connectionsEstablished;
}

std::uint32_t ZarRemoteEntityCountClosed(const ZarRemoteEntity& remote) {
  const std::lock_guard guard(remote.lock);
  return remote.statistics.connectionsEstablished - remote.outboundOpen - (remote.inbound != nullptr);
}

bool ZarRemoteEntityIsReached(const ZarRemoteEntity& remote) {
  const std::lock_guard guard(remote.lock);
  const bool hasAnswered = remote.outbound && remote.outbound->transport->localAddress().port != 0;
  return hasAnswered || remote.statistics.connectionsEstablished > 0;
}

bool ZarRemoteEntityQueryConnection(const ZarRemoteEntity& remote) {
  const std::lock_guard guard(remote.lock);
  const auto& connection = remote.transportAddress ? remote.outbound : remote.inbound;
  return connection && ZarLayerIsSecure(*connection->transport);
}

// ---- Transactions ----

std::shared_ptr<ZarTransaction> ZarRemoteEntity::add(std::uint32_t number, bool outgoing, ZarResponseCallback respond) {
  const auto transaction =
      std::make_shared<ZarTransaction>(ZarTransaction{number, outgoing, stack->clock->now(), std::move(respond)});
  (outgoing ? requests : answers)[number] = transaction;
  if (!self) self = shared_from_this();
  return transaction;
}

void ZarRemoteEntity::advance(const std::shared_ptr<ZarTransaction>& transaction, Event event, Outcomes& outcomes,
                              ZarMessage* response) {
  const auto step = ZarTransactionStepOn(transaction->state, event);
  Outcome outcome{transaction, transaction->state, event, step.actions, response};
  const auto now = stack->clock->now();
  transaction->state = step.next;
  if (step.counter) ++(statistics.*step.counter);
  if (step.actions.has(Action::MeasureAnswer)) {
    outcome.elapsed = now - transaction->created;
    statistics.answerTimes.add(outcome.elapsed);
  }
  if (step.actions.has(Action::MeasureRoundTrip)) {
    if (transaction->sent) outcome.elapsed = now - *transaction->sent;
    ++statistics.responsesReceived;
    statistics.roundTrips.add(outcome.elapsed);
  }
  if (step.actions.has(Action::StartTimer)) {
    transaction->deadline =
        transaction->created + (transaction->outgoing ? parameters.requestTimeout : parameters.answerTimeout);
    startTimer(transaction->deadline);
  }
  if (step.actions.has(Action::StopTimer)) transaction->deadline = Clock::Time::max();
  if (step.actions.has(Action::MarkSent)) transaction->sent = now;
  auto& table = transaction->outgoing ? requests : answers;
  if (step.actions.has(Action::Remove)) {
    table.erase(transaction->id);
    transaction->endedSilently = !step.actions.has(Action::CallBack);
    outcome.respond = std::move(transaction->respond);
    if (requests.empty() && answers.empty()) outcome.self = std::move(self);
  }
  outcome.open = table.size();
  outcomes.push_back(std::move(outcome));
}

/// Logs what happened and calls back, without the lock. The caller holds a reference to the entity, since the outcomes
/// may release the others.
void ZarRemoteEntity::finish(Outcomes& outcomes) {
  for (auto& outcome : outcomes) {
    log(outcome);
    if (!outcome.actions.has(Action::CallBack) || !outcome.respond) continue;
    try {
      outcome.respond(outcome.transaction, outcome.response);
    } catch (const std::exception& failure) {
      ZAR_LOG(ZarSignalingLog, Error, "%s: The end of request %u was not handled: %s", address.c_str(),
              outcome.transaction->id, failure.what());
    }
  }
  outcomes.clear();  // now, because what the callbacks hold may end here, and the caller may lock again
}

std::vector<std::shared_ptr<ZarTransaction>> ZarRemoteEntity::dueBy(Clock::Time time) const {
  std::vector<std::shared_ptr<ZarTransaction>> due;
  for (const auto* table : {&requests, &answers}) {
    for (const auto& [id, transaction] : *table)
      if (transaction->deadline <= time) due.push_back(transaction);
  }
  // Requests end in the order in which they were made.
  std::sort(due.begin(), due.end(), [](const auto& a, const auto& b) { return a->id < b->id; });
  return due;
}

void ZarRemoteEntity::startTimer(Clock::Time deadline) {
  if (deadline >= armed) return;
  if (!timer)
    timer = ZarTimerConstruct(stack->clock, [weak = weak_from_this()] {
      if (const auto remote = weak.lock()) remote->expire();
    });
  armed = deadline;
  ZarTimerStartAt(*timer, deadline);
}

// One timer serves all requests: it runs at the earliest deadline that was ever set, looks what has expired by then,
// and goes on to the next. Requests that are answered in time cost it nothing.
void ZarRemoteEntity::expire() {
  const auto pass = stack->gate.enter();
  if (!pass) return;
  Outcomes outcomes;
  Guard guard(lock);
  for (const auto& transaction : dueBy(stack->clock->now())) advance(transaction, Event::TimedOut, outcomes);
  auto next = armed = Clock::Time::max();
  for (const auto* table : {&requests, &answers})
    for (const auto& [id, transaction] : *table) next = std::min(next, transaction->deadline);
  startTimer(next);
  guard.unlock();
  finish(outcomes);
}

// ---- Sending ----

ZarRemoteEntity::Link ZarRemoteEntity::link() const {
  if (stopped) return Link::None;
  if (tunnel || inbound || outboundOpen) return Link::Usable;
  return outbound ? Link::Connecting : Link::None;
}

std::shared_ptr<ZarTransaction> ZarRemoteEntitySendRequest(ZarRemoteEntity& remote, ZarMessage& request,
                                                           ZarResponseCallback respond) {
  const auto alive = remote.shared_from_this();
  ZarRemoteEntity::Guard guard(remote.lock);
  if (remote.stopped) return nullptr;
  const auto number = remote.nextRequest++;
  std::string text;
  request.write(text, number);
  const auto transaction = remote.add(number, true, std::move(respond));
  remote.queue(guard, transaction, text);
  return transaction->endedSilently ? nullptr : transaction;
}

void ZarRemoteEntitySendResponse(ZarRemoteEntity& remote, const std::shared_ptr<ZarTransaction>& transaction,
                                 ZarMessage* response) {
  const auto alive = remote.shared_from_this();
  if (response) {
    std::string text;
    response->write(text, transaction->id);
    ZarRemoteEntity::Guard guard(remote.lock);
    if (!remote.stopped) remote.queue(guard, transaction, text);
  } else {
    ZarRemoteEntity::Outcomes outcomes;
    {
      const std::lock_guard guard(remote.lock);
      remote.advance(transaction, Event::Ignored, outcomes);
    }
    remote.finish(outcomes);
  }
}

bool ZarRemoteEntitySendData(ZarRemoteEntity& remote, const std::string& text) {
  const auto alive = remote.shared_from_this();
  ZarRemoteEntity::Guard guard(remote.lock);
  return !remote.stopped && remote.queue(guard, nullptr, text);
}

void ZarRemoteEntityDropOutboundConnection(ZarRemoteEntity& remote) {
  const auto alive = remote.shared_from_this();
  std::shared_ptr<ZarStackConnection> dropped;
  {
    const std::lock_guard guard(remote.lock);
    if (!std::exchange(remote.outboundOpen, false)) return;  // one that is being opened has its own time limit
    dropped.swap(remote.outbound);
  }
  dropped->close();
}

/// Queues the message and sends it if nothing stands in the way. False when that fails at once. `transaction` is null
/// for a message that expects no answer.
bool ZarRemoteEntity::queue(Guard& guard, const std::shared_ptr<ZarTransaction>& transaction,
                            const std::string& message) {
  const bool behind = handling && handling != transaction;
  Batch& batch = behind ? held : ready;
  batch.text += message;
  if (transaction) batch.transactions.push_back(transaction);
  std::shared_ptr<ZarStackConnection> opening;
  if (link() == Link::None && transportAddress) {
    opening = outbound = std::make_shared<ZarStackConnection>(
        stack, *listener, listener->socket->connect(*transportAddress), shared_from_this());
  }
  if (!behind && !sending && link() != Link::Connecting) return flush(guard);
  Outcomes outcomes;
  if (transaction) advance(transaction, Event::Deferred, outcomes);
  guard.unlock();
  if (opening) opening->transport->start(opening);
  finish(outcomes);
  guard.lock();
  return true;
}

/// Sends what waits, one packet after another, until nothing does or a connection has to be awaited. False when the
/// first of them wasn't sent.
bool ZarRemoteEntity::flush(Guard& guard) {
  if (sending) return true;
  sending = true;
  std::optional<bool> result;
  while (!(ready.text.empty() && held.text.empty()) && link() != Link::Connecting) {
    Batch batch = std::exchange(ready.text.empty() ? held : ready, {});
    const auto cover = envelope;
    const auto connection = outboundOpen ? outbound : inbound;
    const bool usable = link() == Link::Usable;
    guard.unlock();
    const bool sent = usable && send(batch, *cover, connection);
    if (!result) result = sent;
    Outcomes outcomes;
    guard.lock();
    for (const auto& transaction : batch.transactions)
      advance(transaction, sent ? Event::MessageSent : Event::SendFailed, outcomes);
    guard.unlock();
    if (!sent) ZAR_LOG(ZarSignalingLog, Error, "Send to %s failed", address.c_str());
    finish(outcomes);
    guard.lock();
  }
  sending = false;
  return result.value_or(true);
}

bool ZarRemoteEntity::send(Batch& batch, const Envelope& cover, const std::shared_ptr<ZarStackConnection>& connection) {
  const auto text = [&] { return cover.header + batch.text + cover.trailer; };
  bool sent;
  if (tunnel) {
    sent = tunnel->send(text(), [remote = shared_from_this(), transactions = batch.transactions](bool success) {
      if (success) return;
      Outcomes outcomes;
      {
        const std::lock_guard guard(remote->lock);
        for (const auto& transaction : transactions) remote->advance(transaction, Event::SendFailed, outcomes);
      }
      remote->finish(outcomes);
    });
  } else {
    const auto size = cover.header.size() + batch.text.size() + cover.trailer.size();
    const auto frame = ZarFrameHeader(static_cast<std::uint32_t>(size));
    const std::string_view parts[] = {{frame.data(), frame.size()}, cover.header, batch.text, cover.trailer};
    const std::span<const std::string_view> all(parts);
    sent = connection->transport->send(connection->listener.transport->keepsMessages() ? all.subspan(1) : all);
  }
  if (sent) {
    ZAR_LOG(ZarSignalingLog, Sent, "%s->%s:", localUri.c_str(), address.c_str());
    if (tunnel) {
      ZAR_LOG(ZarSignalingLog, Debug, "Message sent over tunnel");
    } else {
      ZAR_LOG(ZarSignalingLog, Sent, "%s", ZarPacketTextForLog(text()).c_str());
    }
  }
  return sent;
}

void ZarRemoteEntity::setSourceUri(const std::string& uri) {
  auto changed = std::make_shared<Envelope>(Envelope{stack->protocol->makeEnvelope(uri, address), uri});
  const std::lock_guard guard(lock);
  envelope = std::move(changed);
}

void ZarRemoteEntityUpdateSourceUri(ZarRemoteEntity& remote, const std::string& uri) {
  {
    const std::lock_guard guard(remote.lock);
    if (remote.envelope->sourceUri == uri) return;
  }
  if (!ZarUriIsAcceptable(uri)) return;
  ZAR_LOG(ZarSignalingLog, Debug, "%s thinks my uri is %s", remote.address.c_str(), uri.c_str());
  remote.setSourceUri(uri);
}

void ZarRemoteEntityAppendLocalUri(ZarRemoteEntity& remote, const std::string& text) {
  remote.setSourceUri(ZarRemoteEntityGetSourceUri(remote) + text);
}

// ---- Receiving ----

void ZarRemoteEntityProcessRequest(const std::shared_ptr<ZarRemoteEntity>& remote, std::uint32_t number,
                                   ZarMessage& request) {
  const char* const name = remote->address.c_str();
  ZAR_LOG(ZarSignalingLog, Debug, "Received request #%u from %s", number, name);
  ZarRemoteEntity::Outcomes outcomes;
  ZarRemoteEntity::Guard guard(remote->lock);
  if (remote->stopped) {
    guard.unlock();
    ZAR_LOG(ZarSignalingLog, Warning, "Ignoring duplicate request #%u from %s. Response already acked.", number, name);
    return;
  }
  const auto known = remote->answers.find(number);
  const bool repeated = known != remote->answers.end();
  const auto transaction = repeated ? known->second : remote->add(number, false, nullptr);
  remote->advance(transaction, Event::RequestReceived, outcomes);
  const bool first = !repeated && !remote->handling;
  if (first) remote->handling = transaction;
  guard.unlock();
  remote->finish(outcomes);
  if (repeated) return;
  try {
    remote->stack->handler(remote, transaction, request);
  } catch (const std::exception& failure) {
    ZAR_LOG(ZarSignalingLog, Error, "%s: Request #%u was not handled: %s", name, number, failure.what());
    ZarRemoteEntitySendResponse(*remote, transaction, nullptr);
  }
  if (!first) return;
  guard.lock();
  remote->handling = nullptr;
  // What is sent from now on must not overtake what has waited.
  const auto waited = std::exchange(remote->held, {});
  auto& ready = remote->ready;
  ready.text += waited.text;
  ready.transactions.insert(ready.transactions.end(), waited.transactions.begin(), waited.transactions.end());
  remote->flush(guard);
}

void ZarRemoteEntityProcessResponse(ZarRemoteEntity& remote, std::uint32_t number, ZarMessage& response) {
  const char* const name = remote.address.c_str();
  ZarRemoteEntity::Outcomes outcomes;
  {
    const std::lock_guard guard(remote.lock);
    const auto known = remote.requests.find(number);
    if (known != remote.requests.end())
      remote.advance(std::shared_ptr(known->second), Event::ResponseReceived, outcomes, &response);
  }
  ZAR_LOG(ZarSignalingLog, Debug, "Received response #%u from %s", number, name);
  if (outcomes.empty())
    ZAR_LOG(ZarSignalingLog, Warning, "Received response to unknown request #%u from %s", number, name);
  remote.finish(outcomes);
}

// ---- Connections ----

void ZarRemoteEntity::setTransportAddress(const ZarTransportAddress& where, const ZarStackListener& from) {
  std::shared_ptr<ZarStackConnection> dropped;
  {
    const std::lock_guard guard(lock);
    if (transportAddress || tunnel) return;
    transportAddress = where;
    listener = &from;
    if (peerHost.empty() || peerHost == where.host) return;
    dropped.swap(inbound);
    peerHost.clear();
  }
  if (dropped) dropped->close();
  setSourceUri(from.localUri);
}

bool ZarRemoteEntity::attachInbound(const std::shared_ptr<ZarStackConnection>& connection) {
  const auto host = connection->transport->remoteAddress().host;
  std::shared_ptr<ZarStackConnection> replaced;
  Guard guard(lock);
  const auto& expected = peerHost.empty() && transportAddress ? transportAddress->host : peerHost;
  const bool mayMove = connection->listener.access == ZarStackAccess::FollowsPeers;
  if (tunnel || stopped || (host != expected && !mayMove)) return false;
  ++statistics.connectionsEstablished;
  peerHost = host;
  replaced = std::exchange(inbound, connection);
  if (!handling) flush(guard);
  guard.unlock();
  if (replaced) replaced->close();
  return true;
}

void ZarRemoteEntity::onConnectionResult(const ZarStackConnection& connection, bool success) {
  const auto host = connection.transport->remoteAddress().host;
  std::shared_ptr<ZarStackConnection> failed;
  Guard guard(lock);
  if (outbound.get() != &connection) return;
  if (success) {
    ++statistics.connectionsEstablished;
    outboundOpen = true;
    peerHost = host;
  } else {
    ++statistics.connectionsFailed;
    failed.swap(outbound);
  }
  if (!handling) flush(guard);
}

void ZarRemoteEntity::onConnectionClosed(const ZarStackConnection& connection) {
  std::shared_ptr<ZarStackConnection> gone;
  const std::lock_guard guard(lock);
  if (outbound.get() == &connection) {
    gone.swap(outbound);
    outboundOpen = false;
  } else if (inbound.get() == &connection) {
    gone.swap(inbound);
  }
}

void ZarRemoteEntity::stop() {
  ZAR_LOG(ZarProtocolStackObjectsLog, Debug, "Stopping remote %s", address.c_str());
  Outcomes outcomes;
  std::shared_ptr<ZarStackConnection> connections[2];
  {
    const std::lock_guard guard(lock);
    stopped = true;
    connections[0].swap(outbound);
    connections[1].swap(inbound);
    outboundOpen = false;
    ready = held = {};
    for (const auto& transaction : dueBy(Clock::Time::max())) advance(transaction, Event::Shutdown, outcomes);
  }
  for (const auto& connection : connections)
    if (connection) connection->close();
  finish(outcomes);
}
