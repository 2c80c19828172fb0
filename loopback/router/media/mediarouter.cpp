/*
 * Keeps the router's clients, their media connections and the sources they offer. answer() builds
 * or updates a client from its offer; enter(), show(), selectAudio() and the like go through
 * change(), which applies a change and then routes anew. Events of the connections come in through
 * locked(), and a timer calls tick() to expire requests and route again. One lock guards the
 * clients, but it is let go while connections are constructed, started or stopped, since their
 * callbacks take it themselves.
 */
#include <algorithm>

#include "loopback/router/media/state.h"
#include "zar/mediapayload/connection/offer.h"
#include "zar/mediapayload/connection/payloadtypes.h"

namespace loopback {
namespace {

using State = MediaRouter::State;
using Description = ZarMediaConnectionDescription;
using Connection = std::shared_ptr<ZarMediaConnection>;

constexpr std::chrono::milliseconds kTickInterval{100};
constexpr std::chrono::seconds kGatheringLimit{6};
constexpr std::size_t kHistorySize = 2048;
// With the minimum that clients use, NACKs would leave 100 ms apart or more, and a viewer waits only half a second.
constexpr std::uint32_t kLeastRtcpBandwidth = 32'000;

const Description* findOffered(const ZarSessionCapabilities& offer, const Connection& connection) {
  if (!offer.connections) return nullptr;
  const auto found = std::ranges::find(*offer.connections, ZarMediaConnectionGetId(*connection), &Description::id);
  return found == offer.connections->end() ? nullptr : &*found;
}

// A connection without a remote description counts as able, so a client whose negotiation isn't
// finished doesn't take codecs from others.
bool decodes(const MediaClient& client, const ZarCodec& codec) {
  return std::ranges::any_of(client.connections, [&](const Connection& connection) {
    const auto remote = ZarMediaConnectionGetRemoteDescription(*connection);
    return !remote || ZarMediaConnectionDescriptionFindNumber(*remote, codec);
  });
}

// Under the lock.
ZarLocalConnection answerTo(const State& state, const Description& offer) {
  auto codecs = ZarMediaConnectionDescriptionGetCodecs(offer);
  // The router forwards media without transcoding, so a codec stays only if each client in the
  // list can decode it. With no clients yet, the settings alone decide. The client being built
  // isn't in the list and so has no say.
  std::erase_if(codecs, [&](const auto& codec) {
    if (state.settings.takesCodec && !state.settings.takesCodec(*codec)) return true;
    // Repair codecs (RTX, FEC) end at the router, so the other clients needn't support them.
    return !ZarCodecIsRepair(*codec) &&
           !std::ranges::all_of(state.clients, [&](const auto& client) { return decodes(*client, *codec); });
  });
  // An rtx entry is worth nothing once the codec it is bound to has gone. The search runs on a
  // copy, as erase_if moves elements about while it works.
  std::erase_if(codecs, [all = codecs](const auto& codec) {
    return ZarCodecIsNamed(*codec, "rtx") && std::ranges::none_of(all, [&](const auto& other) {
             return !codec->bound.empty() && *other == *codec->bound[0];
           });
  });

  auto local =
      ZarLocalConnectionConstruct(offer.id, offer.mediaType, {}, state.settings.addresses, !offer.masterKeys.empty());
  Description& answer = local.description;
  answer.rtcpMux = offer.rtcpMux;
  ZarMediaConnectionDescriptionSetCodecs(answer, ZarCodecsWithoutRepeats(codecs));
  ZarMediaConnectionDescriptionAddExtensionHeaders(answer);
  ZarMediaConnectionDescriptionAddRtcpFeedback(answer);
  return local;
}

// A callback that calls `function` under the lock, while the router and the client are there.
template <class Function>
auto locked(State& state, const std::shared_ptr<MediaClient>& client, Function function) {
  // The client owns its connections and these get the callbacks, so strong pointers here could
  // keep both alive in a circle. The locked pointers are declared before the guard and thus
  // outlive it, so the mutex can't go while it is held.
  return [weakState = state.weak_from_this(), weakClient = std::weak_ptr(client), function](const auto&... arguments) {
    const auto state = weakState.lock();
    const auto client = weakClient.lock();
    if (!state || !client) return;
    const ZarNotifier::Lock guard(state->events, state->lock);
    function(*state, *client, arguments...);
  };
}

ZarMediaConnectionEvents eventsFor(State& state, const std::shared_ptr<MediaClient>& client) {
  using Self = MediaClient&;
  return {
      .gathered = locked(state, client,
                         [](State& state, Self client, const Connection&, bool) {
                           --client.gathering;
                           state.gathered.notify_all();
                         }),
      .connected = locked(state, client, [](State& state, Self, const Connection&, bool) { state.route(); }),
      .rtp = locked(state, client,
                    [](State& state, Self client, const Connection& connection, const ZarReceivedPacket& packet) {
                      state.receiveRtp(client, *connection, packet);
                    }),
      .rtcp = locked(state, client, [](State& state, Self client, const Connection&, const ZarRtcpSubpacket& packet) {
        state.receiveRtcp(client, packet);
      })};
}

bool gather(State& state, MediaClient& client, const Connection& connection) {
  std::unique_lock guard(state.lock);
  // Counted before the start, because the gathered callback may come at once and counts down. The
  // start itself runs unlocked, as that callback takes the lock.
  ++client.gathering;
  guard.unlock();
  if (!ZarMediaConnectionStart(*connection)) return false;
  guard.lock();
  return state.gathered.wait_for(guard, kGatheringLimit, [&] { return client.gathering == 0; });
}

std::shared_ptr<MediaClient> constructClient(State& state, const std::string& address,
                                             const ZarSessionCapabilities& offer) {
  if (!offer.connections || offer.connections->empty()) return nullptr;
  auto client = std::make_shared<MediaClient>();
  client->address = address;
  // The client owns this object, so the callback holds the client weakly. Feedback leaves on the
  // video connection, or on the first one if there is none for video.
  client->aba =
      ZarAbaConstruct(state.settings.environment.clock, address, [weak = std::weak_ptr(client)](const auto& feedback) {
        if (const auto self = weak.lock())
          ZarAbaFeedbackSend(feedback,
                             ZarMediaConnectionGetRtcpSession(self->connectionFor(ZAR_SOURCETYPE_InteractiveVideo)));
      });

  const auto receiveRate = std::make_shared<ZarRateTracker>();
  for (const auto& offered : *offer.connections) {
    std::unique_lock guard(state.lock);
    ZarLocalConnection local = answerTo(state, offered);
    guard.unlock();
    client->connections.push_back(
        ZarMediaConnectionConstruct({std::move(local), "router", "Router", state.settings.environment, client->aba,
                                     receiveRate, eventsFor(state, client), &offered}));
    if (!client->connections.back()) return nullptr;
  }
  for (const auto& connection : client->connections)
    if (!gather(state, *client, connection)) return nullptr;
  return client;
}

// Under the lock.
void dropSubscribers(State& state, RoutedSource& source) {
  while (!source.subscriptions.empty()) state.unsubscribe(source, *source.subscriptions.begin()->first);
}

// Under the lock. A source keeps its routed SSRCs for as long as it keeps its own.
void takeSources(State& state, MediaClient& client, const std::vector<ZarSourceDescription>& offered) {
  std::list<RoutedSource> old;
  // The sources that are kept get spliced back as list nodes, so they stay at the same address,
  // with their history and subscriptions.
  old.swap(client.sources);
  bool changed = false;
  for (const auto& description : offered) {
    const auto same = std::ranges::find_if(old, [&](const RoutedSource& source) {
      return source.offered.stream() == description.stream() && source.offered.type == description.type;
    });
    changed |= same == old.end() || same->offered != description;
    if (same == old.end()) {
      // The second SSRC is for retransmissions. With nextSsrc at 1000, this source gets 1000 and
      // 1001 and the next one starts at 1002.
      client.sources.emplace_back(client, description, ZarSourceStream{state.nextSsrc, state.nextSsrc + 1});
      state.nextSsrc += 2;
    } else {
      same->offered = description;
      client.sources.splice(client.sources.end(), old, same);
    }
  }
  // What is left in old is no longer offered. Its subscriptions must go before the list is
  // destroyed at the end.
  for (auto& source : old) dropSubscribers(state, source);
  // A mere change of order isn't told: each source is found unchanged and old ends empty.
  if ((!changed && old.empty()) || !state.settings.events.sources) return;

  std::vector<ZarSourceDescription> published;
  for (const auto& source : client.sources) published.push_back(source.published());
  // The task has copies of the address and the list, so it can run after unlocking, when the
  // client may have changed.
  state.events.post(
      [&tell = state.settings.events.sources, address = client.address, published] { tell(address, published); });
}

// Under the lock.
void withdraw(State& state, MediaClient& client) {
  // Both directions go: the client's subscriptions to others, then theirs to its sources. The
  // sources themselves stay, so it can enter another conference without a new offer.
  for (MediaClient* other : state.othersOf(client))
    for (auto& source : other->sources) state.unsubscribe(source, client);
  for (auto& source : client.sources) dropSubscribers(state, source);
  client.conference.reset();
  client.generations.clear();
  client.selection.clear();
}

template <class Change>
void change(State& state, const std::string& address, Change apply) {
  const ZarNotifier::Lock guard(state.events, state.lock);
  MediaClient* client = state.find(address);
  if (!client) return;
  apply(*client);
  state.route();
}

void tick(State& state) {
  const ZarNotifier::Lock guard(state.events, state.lock);
  for (const auto& client : state.clients) {
    for (const auto& connection : client->connections)
      ZarMediaConnectionAdaptRtcpBandwidth(*connection, kLeastRtcpBandwidth);
    for (auto& source : client->sources) state.expireRequests(source);
  }
  state.findLoudest();
  state.route(true);
  ZarTimerStart(*state.timer, kTickInterval);
}

}  // namespace

RoutedSource::RoutedSource(MediaClient& sender, const ZarSourceDescription& offered, ZarSourceStream routed)
    : sender(sender), offered(offered), routed(routed), repair(offered.stream()) {
  history.resize(kHistorySize);
}

// Viewers see the routed SSRC instead of the sender's, and as decimal text it is also the id: SSRC
// 1000 is published as "1000", which show() compares with.
ZarSourceDescription RoutedSource::published() const {
  ZarSourceDescription description = offered;
  description.id = std::to_string(routed.ssrc);
  description.streams = {routed};
  return description;
}

// Types that are neither audio nor interactive video go over the application connection. A client
// without the wanted kind gets its first one, so it must have at least one; constructClient() sees
// to that.
ZarMediaConnection& MediaClient::connectionFor(ZarSourceType type) const {
  const ZarMediaType wanted = ZarSourceTypeGetMediaKind(type) == ZarMediaKind::Audio ? ZarMediaType::Audio
                              : type == ZAR_SOURCETYPE_InteractiveVideo              ? ZarMediaType::Video
                                                                                     : ZarMediaType::Application;
  for (const auto& connection : connections)
    if (ZarMediaConnectionGetMediaType(*connection) == wanted) return *connection;
  return *connections.front();
}

MediaClient* State::find(const std::string& address) {
  const auto found = std::ranges::find(clients, address, &MediaClient::address);
  return found == clients.end() ? nullptr : found->get();
}

MediaRouter::MediaRouter(MediaRouterSettings settings) : state_(std::make_shared<State>(std::move(settings))) {
  // The timer's function has a plain reference to the state, so the destructor must stop the timer
  // before the state goes.
  state_->timer = ZarTimerConstruct(state_->settings.environment.clock, [&state = *state_] { tick(state); });
  ZarTimerStart(*state_->timer, kTickInterval);
}

MediaRouter::~MediaRouter() {
  // Events are closed and the timer stopped before the lock is taken, as a tick takes it too. The
  // clients are moved out under the lock and their connections stopped after it, since their
  // callbacks lock as well.
  state_->events.close();
  ZarTimerStop(*state_->timer);
  std::unique_lock guard(state_->lock);
  for (const auto& client : state_->clients) withdraw(*state_, *client);
  const auto clients = std::exchange(state_->clients, {});
  guard.unlock();
  for (const auto& client : clients)
    for (const auto& connection : client->connections) ZarMediaConnectionStop(*connection);
}

std::optional<ZarSessionCapabilities> MediaRouter::answer(const std::string& address,
                                                          const ZarSessionCapabilities& offer) {
  State& state = *state_;
  std::shared_ptr<MediaClient> client;
  {
    const std::lock_guard guard(state.lock);
    // Held by a shared pointer, as the lock is let go below and close() may remove the client
    // meanwhile.
    if (const auto found = std::ranges::find(state.clients, address, &MediaClient::address);
        found != state.clients.end())
      client = *found;
  }
  const bool isNew = !client;
  if (isNew && !(client = constructClient(state, address, offer))) return std::nullopt;

  std::vector<Description> connections;
  for (const auto& connection : client->connections) {
    if (const Description* offered = findOffered(offer, connection)) {
      const auto before = ZarMediaConnectionGetRemoteDescription(*connection);
      // A new ICE user name fragment means an ICE restart, which needs gathering anew. Without an
      // earlier remote description there is nothing to restart.
      const bool restartsIce = before && before->iceUfrag != offered->iceUfrag;
      if (restartsIce && !gather(state, *client, connection)) return std::nullopt;
      ZarAbaSetFeedbackForm(*client->aba, ZarMediaConnectionDescriptionGetAbaFeedbackForm(*offered));
      ZarMediaConnectionConnect(*connection, *offered, false);
    }
    connections.push_back(*ZarMediaConnectionGetLocalDescription(*connection));
  }

  const ZarNotifier::Lock guard(state.events, state.lock);
  // A new client enters the list now that its connections are ready, so routing doesn't meet it
  // half built.
  if (isNew) state.clients.push_back(client);
  client->bandwidth = offer.bandwidth ? offer.bandwidth : state.settings.bandwidth;
  // An offer without sources counts as an empty list, which withdraws the earlier ones.
  takeSources(state, *client, offer.sources.value_or(std::vector<ZarSourceDescription>{}));
  state.route();
  return ZarSessionCapabilities{.connections = std::move(connections),
                                .bandwidth = state.settings.bandwidth,
                                .reservedValue = -1,
                                .focus = true,
                                .fromDescription = true};
}

void MediaRouter::enter(const std::string& address, const std::string& conference) {
  change(*state_, address, [&](MediaClient& client) {
    // Entering the same conference again doesn't withdraw the client, so its selection and
    // generations are kept.
    if (client.conference != conference) withdraw(*state_, client);
    client.conference = conference;
  });
}

void MediaRouter::leave(const std::string& address) {
  change(*state_, address, [&](MediaClient& client) { withdraw(*state_, client); });
}

void MediaRouter::close(const std::string& address) {
  std::shared_ptr<MediaClient> gone;
  change(*state_, address, [&](MediaClient& client) {
    withdraw(*state_, client);
    // Taken before the removal, this keeps the client alive until its connections have been
    // stopped without the lock.
    gone = *std::ranges::find(state_->clients, address, &MediaClient::address);
    state_->clients.remove(gone);
  });
  if (gone)
    for (const auto& connection : gone->connections) ZarMediaConnectionStop(*connection);
}

void MediaRouter::show(const std::string& address, const std::string& sourceId, const SourceWish& wish) {
  change(*state_, address, [&](MediaClient& client) {
    // An id that no other client publishes changes nothing. at() takes it for granted that the
    // client has a subscription to the source it finds.
    for (MediaClient* other : state_->othersOf(client))
      for (auto& source : other->sources)
        if (std::to_string(source.routed.ssrc) == sourceId) source.subscriptions.at(&client).wish = wish;
  });
}

void MediaRouter::selectAudio(const std::string& address, std::uint32_t count) {
  change(*state_, address, [&](MediaClient& client) { client.audioCount = count; });
}

void MediaRouter::showSelected(const std::string& address, std::uint32_t generation, bool on,
                               const std::optional<ZarShowRequest>& request) {
  change(*state_, address, [&](MediaClient& client) {
    // The same generation given again replaces its request, and one without a request gets the
    // defaults.
    if (on)
      client.generations[generation] = request.value_or(ZarShowRequest{});
    else
      client.generations.erase(generation);
  });
}

MediaCounts MediaRouter::counts(const std::string& address) const {
  const std::lock_guard guard(state_->lock);
  const MediaClient* client = state_->find(address);
  return client ? client->counts : MediaCounts();
}

// Feeds the packet in as though the client had sent it, so it is counted, repaired and distributed
// like a received one.
void MediaRouter::forge(const std::string& address, ZarSourceType type, const ZarCodec& codec, ZarRtpPacket packet) {
  const ZarNotifier::Lock guard(state_->events, state_->lock);
  MediaClient* client = state_->find(address);
  if (!client) return;
  const auto source =
      std::ranges::find(client->sources, type, [](const RoutedSource& each) { return each.offered.type; });
  ZarMediaConnection& connection = client->connectionFor(type);
  const auto payloadType =
      ZarMediaConnectionDescriptionFindNumber(*ZarMediaConnectionGetLocalDescription(connection), codec);
  if (source == client->sources.end() || !payloadType) return;
  packet.header.payloadType = *payloadType;
  packet.header.ssrc = source->offered.stream().ssrc;
  // The given sequence counts from the newest packet: 1 with a latest of 70000 gives 4464 + 1 =
  // 4465, the next in line.
  packet.header.sequence += static_cast<std::uint16_t>(source->history.latest());
  state_->receiveRtp(*client, connection, {.packet = std::move(packet), .arrival = state_->now()});
}

}  // namespace loopback
