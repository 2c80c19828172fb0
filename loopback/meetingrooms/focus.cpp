/*
 * Answers the media sessions of admitted guests and lets them join their room's conference. A
 * guest passes through three steps: admit gives it a place, arrive puts its client's session into
 * that place, and join finds the place again by that session. Each step needs the one before it
 * and refuses a client that has skipped it. The registry's lock guards the places and tunnels that
 * these steps share, while farewells to members, sessions and tunnels are posted to the registry's
 * outbox. dismiss takes back all three steps, but the end of a session takes back only the last
 * two, so that the client can begin another.
 */
#include "loopback/meetingrooms/focus.h"

#include <zlib.h>

#include <algorithm>
#include <utility>

#include "base/bytes/base64.h"
#include "loopback/router/media/steering.h"
#include "loopback/router/registry.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/session/controltunnel.h"
#include "zar/xmpp/session/jinglesession.h"

namespace loopback {
namespace {

using Session = std::shared_ptr<ZarJingleSession>;

/// A session that is silent for this long has ended.
constexpr std::chrono::seconds kSessionExpiry{60};

/// The text of a report, which may be compressed, with its closing zero.
std::string unpacked(const std::string& message) {
  // The buffer is 1,048,576 bytes. A report that unpacks to more makes uncompress fail, and is
  // then kept in its packed form, as is one that isn't base64 or isn't compressed.
  constexpr std::size_t kMost = 1 << 20;
  const auto packed = ZarBase64Decode(message);
  if (!packed) return message;
  ZarBytes text(kMost);
  // Goes in as the room in the buffer and comes out as the length of the text.
  uLongf size = text.size();
  if (uncompress(text.data(), &size, packed->data(), packed->size()) != Z_OK) return message;
  const std::string all(ZarAsText(text).substr(0, size));
  // Going through c_str cuts the text at its first zero: the four bytes "abc\0" give "abc".
  return all.c_str();
}

}  // namespace

// Has to be owned by a shared_ptr before start is called, because the sessions' callbacks hold it
// weakly.
struct Focus::State : std::enable_shared_from_this<State> {
  class SessionListener;
  struct Place {
    Guest guest{};
    Session session{};  ///< null before it begins and after it has ended
    std::shared_ptr<SessionListener> listener{};
  };

  State(std::shared_ptr<ZarXmppStream> given, std::string name, MediaRouterSettings&& settings)
      : stream(std::move(given)),
        address(std::move(name)),
        clock(settings.environment.clock),
        media(withEvents(std::move(settings))) {}

  // Called while media is being initialized. The handlers use the registry, which is declared
  // earlier and so exists by then.
  MediaRouterSettings withEvents(MediaRouterSettings settings) {
    settings.events = {.sources =
                           [this](const std::string& occupant, const std::vector<ZarSourceDescription>& sources) {
                             registry.at(occupant,
                                         [&](RouterEndpoint& endpoint) { registry.setSources(endpoint, sources); });
                           },
                       .selection = std::bind_front(&RouterRegistry::setSelection, &registry)};
    return settings;
  }

  // Takes the media router's own steering and puts admissionOf in place of its admission, since
  // who may join is known from the places.
  RouterOwner steering() {
    RouterOwner owner = steeringOf(media);
    owner.admitMember = std::bind_front(&State::admissionOf, this);
    return owner;
  }

  void start();
  void stop();
  void arrive(const Session& session);
  void answer(const std::string& occupant, const Session& session, bool isFirst, bool isOffer);
  void sessionEnded(const std::string& occupant, const Session& session);
  ZarCmcpResult join(const std::shared_ptr<ZarCmcpServerMember>& member, ZarCmcpConference& operations);
  Admission admissionOf(const ZarCmcpMemberInfo& member) const;

  // With the lock held.
  const Place* findBySession(const ZarCmcpMemberInfo& member) const {
    // Both the client and the session's id must match. A place whose session is null is passed
    // over, so a guest without a session is never found.
    const auto found = std::ranges::find_if(places, [&](const auto& one) {
      return one.second.guest.client == member.name && one.second.session && one.second.session->id() == member.session;
    });
    return found == places.end() ? nullptr : &found->second;
  }
  // Ends the occupant's session and membership but keeps its place. The place must exist, or
  // places.at throws.
  void vacate(const std::string& occupant);

  const std::shared_ptr<ZarXmppStream> stream;
  const std::string address;
  const std::shared_ptr<ovra5::Clock> clock;

  // Declared after the clock and before media: members are initialized in this order and destroyed
  // in the reverse one, so media, whose events call the registry, goes first.
  RouterRegistry registry{steering()};                                   ///< its lock guards what follows
  std::map<std::string, Place> places;                                   ///< by occupant
  // One for each client, however many places it has. admit makes it with the first place, and
  // dismiss takes it out with the last.
  std::map<std::string, std::shared_ptr<ZarXmppControlTunnel>> tunnels;  ///< by client
  std::shared_ptr<ZarCmcpSignalingStack> control;
  std::unique_ptr<ZarJingleSessions> sessions;
  MediaRouter media;
};

// Passes the events of one session on to the focus. It holds both weakly: the focus owns it
// through the place, so a strong pointer back would keep them all alive forever. An event that
// comes when either has gone is dropped.
class Focus::State::SessionListener final : public ZarCallSignallingListener {
 public:
  SessionListener(const std::shared_ptr<State>& focus, std::string occupant, const Session& session)
      : focus_(focus), occupant_(std::move(occupant)), session_(session) {}

  void answered() override {}
  void terminated(ZarSessionEndReason) override {
    pass([&](State& focus, const Session& session) { focus.sessionEnded(occupant_, session); });
  }
  void updated(bool offer) override {
    pass([&](State& focus, const Session& session) { focus.answer(occupant_, session, false, offer); });
  }
  // Unused: members choose what they are shown through the conference (CMCP), not the session.
  void showSource(const std::string&, const std::optional<ZarShowRequest>&) override {}
  void hideSource(const std::string&) override {}
  void peerAlive() override {}
  std::chrono::nanoseconds sessionExpiry() override { return kSessionExpiry; }

 private:
  template <class Act>
  void pass(Act act) {
    const auto focus = focus_.lock();
    const auto session = session_.lock();
    if (focus && session) act(*focus, session);
  }

  const std::weak_ptr<State> focus_;
  const std::string occupant_;
  const std::weak_ptr<ZarJingleSession> session_;
};

// Can't be part of the constructor, because weak_from_this gives an empty pointer until the
// shared_ptr exists. The control stack gets its listeners before it starts, and it exists before
// the first session can arrive.
void Focus::State::start() {
  control = ZarCmcpSignalingStackConstruct(clock);
  ZarCmcpSignalingStackAddListener(*control, address);
  ZarCmcpSignalingStackSetListeners(
      *control, {.join = [this](const auto& member, auto& operations) { return join(member, operations); }});
  ZarCmcpSignalingStackStart(*control);
  sessions = std::make_unique<ZarJingleSessions>(
      ZarJingleSettings{.stream = stream,
                        .clock = clock,
                        .displayName = "Conference",
                        .address = address,
                        .arrived = [weak = weak_from_this()](const Session& session) {
                          if (const auto self = weak.lock()) self->arrive(session);
                        }});
}

// Closes the outbox before the sessions and the control stack end. It needs what start has made.
void Focus::State::stop() {
  registry.outbox.close();
  sessions.reset();
  ZarCmcpSignalingStackStop(*control);
}

// ---- Sessions ----

void Focus::State::arrive(const Session& session) {
  // The place is taken under the lock, but the session is only called after the lock is released,
  // since its events come back through the listener and take the same lock.
  const std::string client = session->remoteContact().id;
  std::string occupant;
  std::shared_ptr<SessionListener> listener;
  {
    const std::lock_guard guard(registry.lock);
    // A session doesn't name its room, so it goes to any of the client's places that has none yet.
    const auto expected = std::ranges::find_if(
        places, [&](const auto& one) { return one.second.guest.client == client && !one.second.session; });
    if (expected != places.end()) {
      Place& place = expected->second;
      occupant = expected->first;
      place.session = session;
      listener = place.listener = std::make_shared<SessionListener>(shared_from_this(), occupant, session);
      // The endpoint appears together with the session and goes with it in vacate. answer relies
      // on this: no endpoint means that the occupant has been dismissed. Its member is null until
      // the client joins.
      registry.endpoints.emplace(occupant, RouterEndpoint{occupant, nullptr, clock->now(), 0});
    }
  }
  // No listener means that no place was free: the client wasn't admitted, or all its places have
  // sessions already.
  if (!listener) {
    session->terminate(ZarSessionEndReason::RemoteReject);
    return;
  }
  session->setListener(listener);
  answer(occupant, session, true, true);
}

// Serves both a new session and a later update. An offer without capabilities, or one that the
// media router can't answer, ends the session.
void Focus::State::answer(const std::string& occupant, const Session& session, bool isFirst, bool isOffer) {
  const auto offer = session->remoteCapabilities();
  const auto answer = offer ? media.answer(occupant, *offer) : std::nullopt;
  // Looked up only after media.answer, which runs without the lock. If the occupant was dismissed
  // during that call, the media just opened would otherwise stay with nobody to close it.
  bool isAdmitted = false;
  registry.at(occupant, [&](RouterEndpoint&) { isAdmitted = true; });
  if (!isAdmitted) media.close(occupant);  // it was dismissed meanwhile
  if (!answer || !isAdmitted) {
    session->terminate(ZarSessionEndReason::ConnectionFailure);
    return;
  }
  // Must be set before accepting. When the update isn't an offer there is nothing to accept, and
  // setting the capabilities is all that happens.
  session->setLocalCapabilities(*answer);
  if (isFirst)
    session->accept();
  else if (isOffer)
    session->acceptUpdate();
}

void Focus::State::sessionEnded(const std::string& occupant, const Session& session) {
  // The sessions are compared because an old one may report its end late, when the occupant
  // already has a new one that must stay.
  const ZarNotifier::Lock guard(registry.outbox, registry.lock);
  if (const auto place = places.find(occupant); place != places.end() && place->second.session == session)
    vacate(occupant);
}

void Focus::State::vacate(const std::string& occupant) {
  const auto endpoint = registry.endpoints.find(occupant);
  if (endpoint != registry.endpoints.end()) {
    // The member is copied into the task, as the endpoint is erased below, before the task may
    // run.
    if (const auto member = endpoint->second.member)
      registry.outbox.post([member] { ZarCmcpServerMemberLeave(*member, ZarCmcpLeaveReason::SessionTerminated); });
    // Both calls need the endpoint still in the registry's map or its occupant known, so the
    // erasure comes last.
    registry.leave(endpoint->second);
    registry.tellOwner(registry.owner.sessionEnded, occupant);
    registry.endpoints.erase(endpoint);
  }
  // The place is emptied before the session is terminated. When that session then reports its end,
  // sessionEnded finds another value in the place and does nothing more.
  if (const auto session = std::exchange(places.at(occupant).session, nullptr))
    registry.outbox.post([session] { session->terminate(); });
}

// ---- Members ----

ZarCmcpResult Focus::State::join(const std::shared_ptr<ZarCmcpServerMember>& member, ZarCmcpConference& operations) {
  const auto info = ZarCmcpServerMemberGetInfo(*member);
  std::unique_lock guard(registry.lock);
  const Place* place = findBySession(info);
  if (!place) return ZarCmcpResult::NoSession;
  // A copy, because the place may go as soon as the lock is released. It has to be released here:
  // admissionOf, which the registry has been given for admissions, takes it itself.
  const Guest guest = place->guest;
  guard.unlock();
  // Having a session isn't enough: the guest must have been admitted to the very conference that
  // it names. After a conference has been given a new id, a guest with the old one can't join
  // under the new.
  return guest.conference == info.conference ? registry.admitMember(guest.occupant, member, operations)
                                             : ZarCmcpResult::UnknownConference;
}

// Looks the place up again instead of relying on join, since the session may have ended in
// between; then the member is rejected.
Admission Focus::State::admissionOf(const ZarCmcpMemberInfo& member) const {
  const std::lock_guard guard(registry.lock);
  const Place* place = findBySession(member);
  if (!place) return {.verdict = Admission::Verdict::Reject};
  return {.userId = ZarXmppBareAddress(place->guest.client),
          .clearance = place->guest.isOwner ? ZarCsClearance::Owner : ZarCsClearance::None};
}

// ---- For the rooms ----

Focus::Focus(std::shared_ptr<ZarXmppStream> stream, std::string address, MediaRouterSettings media)
    : state_(std::make_shared<State>(std::move(stream), std::move(address), std::move(media))) {
  state_->start();
}

// An event in progress may hold the state a little longer than the focus lives, so it is stopped
// here and not by its own destructor.
Focus::~Focus() { state_->stop(); }

void Focus::admit(Guest guest) {
  // Comes before the lock, which dismiss takes itself. It ends the old session and, by dropping
  // the old place, forgets the old statistics.
  dismiss(guest.occupant);
  const std::lock_guard lock(state_->registry.lock);
  auto& tunnel = state_->tunnels[guest.client];
  if (!tunnel) tunnel = ZarXmppControlTunnelConstruct(state_->stream, state_->control, guest.client, state_->address);
  // Copied because in an assignment the right side is evaluated first: by the time the index is
  // read, the guest has been moved from.
  const std::string occupant = guest.occupant;
  state_->places[occupant] = {.guest = std::move(guest)};
}

void Focus::dismiss(const std::string& occupant) {
  const ZarNotifier::Lock guard(state_->registry.outbox, state_->registry.lock);
  const auto place = state_->places.find(occupant);
  if (place == state_->places.end()) return;
  // vacate needs the place, so it comes before the erasure; the client's address is copied out for
  // the same reason.
  state_->vacate(occupant);
  const std::string client = place->second.guest.client;
  state_->places.erase(place);
  // Counted after the erasure, so that the place just removed doesn't count. A client in two rooms
  // keeps its tunnel at the first dismissal and loses it at the second.
  if (std::ranges::none_of(state_->places, [&](const auto& one) { return one.second.guest.client == client; }))
    state_->registry.outbox.post([last = state_->tunnels.extract(client).mapped()] { last->close(); });
}

bool Focus::receive(const ZarXmppIq& request) {
  const std::string client = request.from.value_or("");
  // Without the lock, as a new session leads to arrive, which takes it.
  if (std::holds_alternative<ZarJingle>(request.payload)) return state_->sessions->receive(request);
  std::unique_lock guard(state_->registry.lock);
  const auto found = state_->tunnels.find(client);
  // The copied pointer keeps the tunnel alive once the lock is released, even if the guest is
  // dismissed meanwhile.
  const auto tunnel = found == state_->tunnels.end() ? nullptr : found->second;
  const auto* report = std::get_if<ZarXmppComponentMessageNotify>(&request.payload);
  if (report && tunnel) {
    const std::string text = unpacked(report->message);
    // A report doesn't say which room it is about, so it goes to all the client's places,
    // replacing the last one of the same topic.
    for (auto& [occupant, place] : state_->places)
      if (place.guest.client == client) place.guest.statistics[report->topic] = text;
  }
  guard.unlock();
  if (!tunnel) return false;
  // What the tunnel doesn't take is offered to ZarXmppControlTunnelDisown, whose result then
  // decides.
  return report ? state_->stream->reply(request)
                : tunnel->receive(request) || ZarXmppControlTunnelDisown(*state_->stream, request);
}

// Gives a copy, which the caller can read without the lock.
std::optional<Focus::Guest> Focus::guest(const std::string& occupant) const {
  const std::lock_guard guard(state_->registry.lock);
  const auto place = state_->places.find(occupant);
  return place == state_->places.end() ? std::nullopt : std::optional(place->second.guest);
}

std::vector<std::string> Focus::members(const std::string& conference) const {
  return state_->registry.members(conference);
}

MediaCounts Focus::counts(const std::string& occupant) const { return state_->media.counts(occupant); }

}  // namespace loopback
