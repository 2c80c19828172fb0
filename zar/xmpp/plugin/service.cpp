/*
 * Joins the parts of the XMPP plugin into one service: calls from the program go down to contacts,
 * rooms, search and the room server, and what the stream brings is handed to the part it concerns.
 * Creation takes two steps, the constructor and then wire(), before the service is handed out.
 * Signing in opens the stream; once that succeeds, a client starts its contacts and sends its
 * presence, then discovery begins and the listener is told. A phase guarded by the lock decides
 * which of these steps may still happen, so late or repeated events are ignored. Every way out of
 * a session goes through end().
 */
#include <algorithm>
#include <mutex>
#include <utility>

#include "base/zartask/handle.h"
#include "zar/cmcp/cmcpsignalingstack.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/answers.h"
#include "zar/xmpp/plugin/log.h"
#include "zar/xmpp/plugin/rooms.h"
#include "zar/xmpp/plugin/roomserver.h"
#include "zar/xmpp/plugin/search.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/refusal.h"

namespace {

using Error = ZarXmppStanzaError;
using Type = ZarXmppIqAttrsType;

/// What this side says of itself when a server or a component asks.
ZarXmppLocalComponent describe(const std::string& role) {
  // The role "client" is announced as client/pc; another role such as "muc" as component/muc.
  const bool isClient = role == "client";
  ZarXmppLocalComponent local{.name = "VorizUzav",
                              .identities = {{isClient ? "client" : "component", isClient ? "pc" : role}}};
  // The room server's features are not in this fixed list because they depend on the providers set
  // at the time. requestReceived() adds them to each answer.
  for (const xml::Schema* schema :
       {&zar_xmpp_discoinfo_xsd, &zar_xmpp_discoitems_xsd, &zar_xmpp_ping_xsd, &zar_xmpp_receipts_xsd,
        &zar_xmpp_chatstates_xsd, &zar_xmpp_muc_xsd, &zar_xmpp_conference_xsd, &zar_xmpp_hello_xsd,
        &zar_xmpp_componentmessage_xsd, &zar_xmpp_updatedisco_xsd, &zar_xmpp_fecc_xsd})
    local.features.emplace_back(schema->xmlns);
  return local;
}

bool isKnownRole(const std::string& role) {
  constexpr const char* kRoles[] = {"client", "muc", "svcs", "admin"};
  return std::ranges::find(kRoles, role) != std::end(kRoles);
}

// Must be owned by a shared_ptr. Callbacks given to the parts refer to it weakly, because the
// service owns those parts and a strong reference would keep both alive for good.
class Service final : public VorizUzavXmppService,
                      public ZarXmppStreamListener,
                      public std::enable_shared_from_this<Service> {
 private:
  // Moves forward only: Fresh, LoggingIn, SignedIn, SignedOut, with Stopped reachable from each.
  // Nothing leads back to Fresh, so a service signs in once and a new session needs a new service.
  enum class Phase { Fresh, LoggingIn, SignedIn, SignedOut, Stopped };

  template <class Callback>
  auto unlessStopped(Callback done) {
    // After stop() the answer is dropped without a word, so a caller must not wait for it. The
    // lock is free again when the callback runs, which lets it call the service.
    return [weak = weak_from_this(), done = std::move(done)](const auto&... arguments) {
      if (const auto self = weak.lock(); self && !self->is(Phase::Stopped)) done(arguments...);
    };
  }

  template <class Request>
  bool sendSearch(Request request, std::int32_t start, std::int32_t pageSize) {
    // An empty callback has to be refused before it is wrapped, as the wrapper is never empty and
    // would pass the check in send(). Negative numbers must go before the cast, which would turn
    // -1 into 4294967295.
    if (!request.callback || start < 0 || pageSize < 0) return false;
    request.callback = unlessStopped(std::move(request.callback));
    return search_->send(request, {static_cast<std::uint32_t>(start), static_cast<std::uint32_t>(pageSize)});
  }

 public:
  explicit Service(VorizUzavXmppSettings settings)
      : settings_(std::move(settings)),
        stream_(settings_.stream),
        discovery_(std::make_shared<ZarXmppDiscovery>(stream_, settings_.clock, describe(settings_.role))),
        search_(std::make_shared<ZarXmppSearchManagement>(stream_)),
        control_(ZarCmcpSignalingStackConstruct(settings_.clock)),
        roomServer_(std::make_shared<ZarXmppRoomServer>(stream_, control_)) {
    ZarCmcpSignalingStackAddListener(*control_, settings_.role);
    ZarCmcpSignalingStackStart(*control_);
  }

  /// The part of the construction that needs a weak reference to the service.
  void wire() {
    const auto findListener = [weak = weak_from_this()] {
      // Looks the listener up at each event, so one set after wire() is found too. Whoever asks
      // gets an object in any case and needn't check for null.
      const auto self = weak.lock();
      return self ? self->listener() : std::make_shared<ZarSignalingListener>();
    };
    sessions_ =
        std::make_shared<ZarJingleSessions>(ZarJingleSettings{.stream = stream_,
                                                              .clock = settings_.clock,
                                                              .displayName = settings_.displayName,
                                                              .arrived = [findListener](const auto& call) {
                                                                // A call that the listener doesn't take is ended at
                                                                // once, or the caller would be left waiting. This
                                                                // includes calls that arrive while no listener is
                                                                // set.
                                                                if (!findListener()->called(call))
                                                                  call->terminate(ZarSessionEndReason::RemoteReject);
                                                              }});
    contacts_ = std::make_shared<ZarXmppContacts>(stream_, findListener);
    // Comes after the sessions and the contacts because it takes copies of those pointers, which
    // would still be null before.
    rooms_ = ZarXmppRoomsConstruct({.stream = stream_,
                                    .clock = settings_.clock,
                                    .displayName = settings_.displayName,
                                    .discovery = discovery_,
                                    .contacts = contacts_,
                                    .sessions = sessions_,
                                    .control = control_,
                                    .listener = findListener,
                                    .location = [weak = weak_from_this()] {
                                      // Read when it is needed, so the rooms see the location that
                                      // setComponentProperties() stored last.
                                      const auto self = weak.lock();
                                      return self ? self->properties().loc : std::nullopt;
                                    }});
    discovery_->setListener({.addedOrChanged = [weak = weak_from_this()](const auto& component) {
      if (const auto self = weak.lock()) self->componentFound(*component);
    }});
  }

  void setListener(std::weak_ptr<ZarSignalingListener> listener) override {
    const std::lock_guard guard(lock_);
    listener_ = std::move(listener);
  }

  void stop() override {
    const auto alive = shared_from_this();  // the listener may drop the service
    // Fetched before the phase changes, because listener() gives a blank one once the service is
    // stopped and the cancelled sign-in would go unreported.
    const auto last = listener();
    std::unique_lock guard(lock_);
    // The exchange under the lock lets a single caller see the earlier phase. Any further stop()
    // finds Stopped and returns below without ending things twice.
    const Phase phase = std::exchange(phase_, Phase::Stopped);
    guard.unlock();
    if (phase == Phase::LoggingIn) last->logInCompleted(ZarLogInResult::Cancelled, {});
    if (phase == Phase::Stopped) return;
    // Also runs when the service was never signed in or has already logged out, so the steps of
    // end() must bear both.
    end();
    discovery_->setListener({});
    // Lets go of the callbacks that the program has set, along with whatever they hold. Conference
    // requests are refused from here on.
    roomServer_->setProviders({});
    roomServer_->setConferenceListeners({});
  }

  // ---- the account

  ZarLogInStart logIn() override {
    // A second call while signing in or signed in gives AlreadyStarted; after a log-out, a failed
    // sign-in or stop() it gives Failed. The phase changes before the stream opens because
    // openCompleted() accepts a result in LoggingIn only.
    if (!enter(Phase::LoggingIn, {Phase::Fresh}))
      return is(Phase::LoggingIn) || is(Phase::SignedIn) ? ZarLogInStart::AlreadyStarted : ZarLogInStart::Failed;
    stream_->open(weak_from_this());
    return ZarLogInStart::Started;
  }

  ZarLogOutStart logOut() override {
    // The phase changes first, so a closed() or a late openCompleted() caused by end() is ignored
    // and the listener hears of the log-out once. A cancelled sign-in is reported as a log-out
    // here, without logInCompleted().
    const auto before = enter(Phase::SignedOut, {Phase::LoggingIn, Phase::SignedIn});
    if (!before) return ZarLogOutStart::NotPossible;
    end();
    listener()->logOutCompleted(ZarLogOutReason::LoggedOut);
    return before == Phase::LoggingIn ? ZarLogOutStart::CancellingLogIn : ZarLogOutStart::Started;
  }

  bool isNetworkSecure() const override { return settings_.isSecure; }

  // Only a portal has these. What a server has to say of the contacts comes by itself.
  void setInvalidateTokenOnLogout(bool) override {}
  void setBackgroundMode(bool) override {}
  bool getAuthTypes() override { return false; }
  void sendRequest(const ZarProperties&) override {}
  bool getRecordingServiceProfiles() override { return false; }
  void setLocationTag(const std::string&) override {}

  void setComponentProperties(const ZarComponentProperties& properties) override {
    {
      const std::lock_guard guard(lock_);
      properties_ = properties;
    }
    // Outside the block above, since is() and sendPresence() take the lock themselves. Before the
    // sign-in storing is enough: openCompleted() sends the presence.
    if (settings_.role == "client" && is(Phase::SignedIn)) sendPresence();
  }

  void sendStatistics(const ZarReflectorContext& reflector, const std::string& name, const std::string& text) override {
    if (reflector.address.empty()) return;
    stream_->request({.to = reflector.address,
                      .type = Type::set,
                      .payload = ZarXmppComponentMessageNotify{.topic = name, .message = text}},
                     [](const auto&) {});
  }

  void setComponentHandler(ZarXmppComponentHandler handler) override {
    const std::lock_guard guard(lock_);
    // Replaced as a whole rather than changed, so a message being handled on another thread
    // finishes with the handler it started with.
    handler_ = std::make_shared<const ZarXmppComponentHandler>(std::move(handler));
  }

  std::shared_ptr<ZarXmppRoomServer> roomServer() override { return roomServer_; }

  // ---- contacts and search

  bool addContact(const ZarContact& contact) override { return contacts_->add(contact); }
  bool removeContact(const std::string& id) override { return contacts_->remove(id); }
  std::optional<ZarContact> getContact(const std::string& id) const override { return contacts_->get(id); }
  bool getContactFromServer(const std::string& id, ContactCallback done) override {
    // An empty callback is refused before it is wrapped, as in sendSearch().
    return done && contacts_->getFromServer(id, unlessStopped(std::move(done)));
  }

  std::vector<ZarSearchService> searchServices(ZarSearchType type) const override { return search_->services(type); }
  std::vector<ZarSearchFieldDescription> searchFields() const override {
    // Shows the fields of the first user directory, and none as long as no directory has answered.
    const auto directories = search_->services(ZarSearchType::User);
    return directories.empty() ? std::vector<ZarSearchFieldDescription>{} : directories.front().simpleFields;
  }
  bool search(const ZarSimpleSearchRequest& request, std::int32_t start, std::int32_t pageSize) override {
    return sendSearch(request, start, pageSize);
  }
  bool search(const ZarSearchRequest& request, std::int32_t start, std::int32_t pageSize) override {
    return sendSearch(request, start, pageSize);
  }

  // ---- rooms

  void setRoomServiceListener(std::function<void(const std::string& address)> found) override {
    std::unique_lock guard(lock_);
    roomServiceFound_ = found;
    // A listener set late is told at once what was found earlier. The address is copied so that
    // the call can happen without the lock, as the listener may call the service.
    const auto known = roomService_;
    guard.unlock();
    if (known && found) found(*known);
  }
  std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room) override {
    return rooms_->createMembership(room, roomService());
  }
  std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId) override {
    return rooms_->findOrCreateMembership(roomId, roomService());
  }

  // ---- what the stream tells

  void openCompleted(ZarLogInResult result) override {
    const bool isIn = result == ZarLogInResult::Ok;
    // A result that comes after logOut() or stop() ends here, so it can't sign the service in
    // again.
    if (!enter(isIn ? Phase::SignedIn : Phase::SignedOut, {Phase::LoggingIn})) return;
    if (isIn) {
      // A component has neither contacts nor a presence.
      if (settings_.role == "client") {
        // The contact list is asked for before the presence goes out, since the server answers a
        // presence with those of the contacts.
        contacts_->start();
        sendPresence();
      }
      // The listener may have logged out when the first contact was reported.
      if (!is(Phase::SignedIn)) return;
      discovery_->start([weak = weak_from_this()](const std::string& address) {
        if (const auto self = weak.lock()) self->roomServiceFound(address);
      });
    }
    // Failures arrive here as well, with the phase already SignedOut; calling logIn() again from
    // the listener then gives Failed.
    listener()->logInCompleted(result, {});
  }

  void closed(ZarLogOutReason reason) override {
    // Reacts only to a session that ends by itself. logOut() and stop() have changed the phase
    // before they close the stream, so their closing isn't reported twice.
    if (!enter(Phase::SignedOut, {Phase::SignedIn})) return;
    end();
    listener()->logOutCompleted(reason);
  }

  void connectionStatusChanged(ZarConnectionStatus status) override {
    listener()->connectionStatusChanged(status);
    if (status == ZarConnectionStatus::Connected) rooms_->connectionRestored();
  }

  void messageReceived(const ZarXmppMessage& message) override { rooms_->messageReceived(message); }

  void presenceReceived(const ZarXmppPresence& presence) override {
    // Rooms get the first look, since participants' presences have the same form as those of
    // contacts; the rest goes to the contacts.
    if (!rooms_->presenceReceived(presence)) contacts_->presenceReceived(presence);
  }

  bool requestReceived(const ZarXmppIq& request) override {
    // A request without a sender is treated as one with an empty address. For the contact list
    // that means the account itself, which is how a server sends its own changes.
    const std::string from = request.from.value_or("");
    switch (request.payload.index()) {
      case ZarXmppIq::kDiscoInfo: {
        auto answer = discovery_->describe(std::get<ZarXmppDiscoInfoQuery>(request.payload));
        for (auto& feature : roomServer_->features()) answer.feature.push_back({std::move(feature)});
        return stream_->reply(request, answer);
      }
      case ZarXmppIq::kDiscoItems:
        return stream_->reply(request, ZarXmppDiscoItemsQuery{});
      case ZarXmppIq::kPing:
        return stream_->reply(request);
      case ZarXmppIq::kRoster:
        // Only the account itself may change its list.
        if (!from.empty() && from != ZarXmppBareAddress(stream_->address())) return false;
        contacts_->rosterChanged(std::get<ZarXmppRosterQuery>(request.payload));
        return stream_->reply(request);
      case ZarXmppIq::kUpdateDisco:
        // Other sessions can't make this side ask them: the sender must be a known service or this
        // very address.
        if (!discovery_->isService(from) && from != stream_->address()) return false;
        stream_->reply(request);
        discovery_->ask(from);
        return true;
      case ZarXmppIq::kHello:
      case ZarXmppIq::kIdentify:
        return introductionReceived(request);
      case ZarXmppIq::kRequest:
      case ZarXmppIq::kNotify:
        return componentMessageReceived(request);
      case ZarXmppIq::kJingle:
        return sessions_->receive(request);
      case ZarXmppIq::kMucHistory:
      case ZarXmppIq::kMessageCursor:
      case ZarXmppIq::kAdvancedSearch:
        return roomServer_->queryReceived(request);
      default:
        // Conference control for this side's own memberships belongs to the rooms, so they are
        // asked first. The room server gets only what they leave.
        return rooms_->requestReceived(request) || roomServer_->controlReceived(request);
    }
  }

 private:
  /// Only from one of these; gives which.
  std::optional<Phase> enter(Phase next, std::initializer_list<Phase> from) {
    // Check and change happen under one lock, so of two threads that attempt the same step one
    // gets through and the other gets nothing.
    const std::lock_guard guard(lock_);
    if (std::ranges::find(from, phase_) == from.end()) return std::nullopt;
    return std::exchange(phase_, next);
  }
  bool is(Phase phase) const {
    // Tells the phase of this moment only. Where a decision must hold, use enter() or keep the
    // lock, as roomServiceFound() does.
    const std::lock_guard guard(lock_);
    return phase_ == phase;
  }

  /// Never null.
  std::shared_ptr<ZarSignalingListener> listener() const {
    const std::lock_guard guard(lock_);
    // A stopped service has no listener any more, even if the program's still exists. A blank one
    // takes its place, so events end there.
    auto listener = phase_ == Phase::Stopped ? nullptr : listener_.lock();
    return listener ? listener : std::make_shared<ZarSignalingListener>();
  }

  void end() {
    // Callers change the phase first. Rooms and contacts are told while the stream is still open,
    // then it is closed. The control stack is started in the constructor alone, which is another
    // reason why a service can't be used for a second session.
    rooms_->signedOut();
    contacts_->stop();
    stream_->close();
    ZarCmcpSignalingStackStop(*control_);
  }

  ZarComponentProperties properties() const {
    const std::lock_guard guard(lock_);
    return properties_;
  }

  std::string roomService() const {
    const std::lock_guard guard(lock_);
    return roomService_.value_or("");
  }

  void sendPresence() {
    ZarXmppPresence presence;
    // Properties that nobody has set are left out, which makes this a plain presence.
    if (const auto own = properties(); own != ZarComponentProperties{}) presence.items.push_back(own);
    stream_->send(presence);
  }

  // ---- components

  void componentFound(const ZarXmppRemoteComponent& component) {
    ZAR_XMPP_LOG(Info, "Found %s with %zu features", component.name.c_str(), component.features.size());
    search_->componentFound(component);
    if (ZarXmppRemoteComponentOffers(component, zar_xmpp_hello_xsd.xmlns)) {
      // The two roles meet from either side: "muc" asks a component to identify itself, and "svcs"
      // introduces itself unasked. A "svcs" that is asked replies and then sends its hello, which
      // reaches the handler of the asking side.
      if (settings_.role == "muc")
        stream_->request({.to = component.name, .type = Type::get, .payload = ZarXmppHelloIdentify{}},
                         [](const auto&) {});
      if (settings_.role == "svcs") sayHello(component.name);
    }
  }

  void roomServiceFound(const std::string& address) {
    std::unique_lock guard(lock_);
    // Checked under the same lock that stores the address, so an answer arriving after a log-out
    // can't leave a room service behind.
    if (phase_ != Phase::SignedIn) return;  // the sign-in has ended
    roomService_ = address;
    const auto found = roomServiceFound_;
    guard.unlock();
    if (found) found(address);
  }

  void sayHello(const std::string& to) {
    // A role outside the known four, such as "recorder", is sent as "other".
    stream_->request({.to = to,
                      .type = Type::set,
                      .payload = ZarXmppHelloHello{.type = isKnownRole(settings_.role) ? settings_.role : "other",
                                                   .props = properties()}},
                     [](const auto&) {});
  }

  std::shared_ptr<const ZarXmppComponentHandler> handler() const {
    const std::lock_guard guard(lock_);
    return handler_;
  }

  bool introductionReceived(const ZarXmppIq& request) {
    // Only the server and its components may learn this side's properties, which include its location.
    if (!discovery_->isService(request.from.value_or(""))) return false;
    if (std::holds_alternative<ZarXmppHelloIdentify>(request.payload)) {
      if (settings_.role != "svcs") return false;
      // The reply itself is empty. The introduction follows as a request of its own, the same one
      // that componentFound() sends.
      stream_->reply(request);
      sayHello(*request.from);
      return true;
    }
    const auto handles = handler();
    // Without a handler the hello is left unanswered here, so the other side isn't told that it
    // was accepted.
    if (!handles->introduced) return false;
    // Must be a hello by now: requestReceived() passes on just the two kinds, and the other has
    // returned above.
    const auto& hello = std::get<ZarXmppHelloHello>(request.payload);
    handles->introduced(*request.from, hello.type, hello.props);
    return stream_->reply(request);
  }

  /// Moderation messages go to the rooms, whether a room or a component has sent them; all others go to the handler.
  bool componentMessageReceived(const ZarXmppIq& iq) {
    const std::string from = iq.from.value_or("");
    // Exactly one of the two is set, because requestReceived() brings only these kinds here. The
    // references below point into the request, which outlives this call.
    const auto* notice = std::get_if<ZarXmppComponentMessageNotify>(&iq.payload);
    const auto* question = std::get_if<ZarXmppComponentMessageRequest>(&iq.payload);
    const std::string &topic = notice ? notice->topic : question->topic,
                      &text = notice ? notice->message : question->message;
    std::optional<std::string> answer;
    // Comes before the check of the sender, because a room's own address isn't that of a service.
    // The rooms decide by themselves whether they take the message.
    if (rooms_->moderationReceived(from, topic, text)) {
      answer = "";
    } else if (!discovery_->isService(from)) {
      return false;
    } else if (const auto handles = handler(); question) {
      if (handles->requested) answer = handles->requested(from, topic, text);
    } else if (handles->notified && handles->notified(from, topic, text)) {
      answer = "";
    }
    // An empty answer counts as received, an unset one as refused. A question gets its topic back
    // with the text, which is empty for a moderation message; a notice gets a bare reply.
    if (answer)
      return question ? stream_->reply(iq, ZarXmppComponentMessageReply{.topic = topic, .message = *answer})
                      : stream_->reply(iq);
    ZAR_XMPP_LOG(Error, "Failed to receive a %s message from component %s.", question ? "request" : "notify",
                 from.c_str());
    return stream_->refuse(iq, ZarXmppRefusal<Error::kServiceUnavailable>());
  }

  // The order of these members matters: they are initialized from top to bottom, and each may use
  // those above it, as the room server does with the stream and the control stack.
  const VorizUzavXmppSettings settings_;
  const std::shared_ptr<ZarXmppStream> stream_;
  const std::shared_ptr<ZarXmppDiscovery> discovery_;
  const std::shared_ptr<ZarXmppSearchManagement> search_;
  const std::shared_ptr<ZarCmcpSignalingStack> control_;
  const std::shared_ptr<ZarXmppRoomServer> roomServer_;
  // These three are null until wire() has run and don't change afterwards, which is why they are
  // read without the lock.
  std::shared_ptr<ZarJingleSessions> sessions_;
  std::shared_ptr<ZarXmppContacts> contacts_;
  std::shared_ptr<ZarXmppRooms> rooms_;

  // Guards the fields below. It isn't recursive, so release it before calling a listener, a
  // handler or a method that takes it.
  mutable std::mutex lock_;
  Phase phase_ = Phase::Fresh;
  std::weak_ptr<ZarSignalingListener> listener_;
  ZarComponentProperties properties_;
  // Starts as an empty handler and not as null, so its callbacks are checked one by one but the
  // pointer never is.
  std::shared_ptr<const ZarXmppComponentHandler> handler_ = std::make_shared<const ZarXmppComponentHandler>();
  std::function<void(const std::string&)> roomServiceFound_;
  // Unset until discovery has reported, which lets setRoomServiceListener() tell "not known yet"
  // from a result.
  std::optional<std::string> roomService_;  ///< empty when there is none
};

}  // namespace

std::shared_ptr<VorizUzavXmppService> VorizUzavXmppServiceCreate(VorizUzavXmppSettings settings) {
  // Every part needs the stream and some the clock, so without either there is no service, and
  // callers have to check for null.
  if (!settings.stream || !settings.clock) return nullptr;
  const auto service = std::make_shared<Service>(std::move(settings));
  // Can't be part of the constructor: weak references to the service are empty until a shared_ptr
  // owns it.
  service->wire();
  return ZarHandleConstruct(service, [](Service& self) { self.stop(); });
}
