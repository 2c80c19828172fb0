/*
 * Runs the meeting rooms as a service on an XMPP stream: it hands stanzas to the rooms that they
 * are addressed to and ties each room to a conference of the focus. Stanzas for a room go through
 * atRoom, which takes the lock, and through change, which compares the occupants before and after.
 * Whoever has gone is then dismissed from the focus. Calls to the focus that follow from a change
 * in a room, and the answers to requests, are posted to one outbox, which keeps their order. A
 * timer drops clients that have been silent for too long. The constructor returns only once the
 * stream is open and the focus exists.
 */
#include "loopback/meetingrooms/meetingrooms.h"

#include <algorithm>
#include <future>
#include <stdexcept>
#include <utility>

#include "base/bytes/random.h"
#include "base/zartask/callbackgate.h"
#include "base/zartimer/timer.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/refusal.h"

namespace loopback {
namespace {

using Error = ZarXmppStanzaError;
using SearchKind = ZarXmppAdvancedSearchGetFieldsTypeAttrsSearchtype;

// Offered by the search form and expected back in the search itself, so both must use the same
// name.
constexpr char kKeyField[] = "ROOM_KEY";
constexpr std::size_t kConferenceIdLength = 16;
constexpr std::chrono::seconds kPatience{10};  // with the server

ZarXmppAdvancedSearchFieldsDescriptionType fieldsNamed(std::initializer_list<const char*> names) {
  ZarXmppAdvancedSearchFieldsDescriptionType fields;
  for (const char* name : names) {
    auto& field = fields.fielddescription.emplace_back();
    field.name = field.desc = name;
  }
  return fields;
}

}  // namespace

// Receives the stream's events and holds all that the rooms share. Rooms refer to its outbox, so
// it must stay where it is while there are any.
struct MeetingRooms::State final : ZarXmppStreamListener, std::enable_shared_from_this<State> {
  struct Entry {
    ChatRoom chat;
    // Empty for a room that a client has made by entering it; such a room can't be found by
    // search.
    std::string key{};
    // Drawn anew for each room and replaced by endConference. Clients learn it from the answer to
    // their media request.
    std::string conference = ZarRandomText(kConferenceIdLength);
  };

  explicit State(MeetingRoomsSettings given) : settings(std::move(given)) {}

  // ---- What the stream tells

  void openCompleted(ZarLogInResult result) override {
    // The focus is made before the promise is fulfilled, because the constructor goes on as soon
    // as it is and may then let others use the focus.
    const bool isOpen = result == ZarLogInResult::Ok;
    if (isOpen)
      focus = std::make_unique<Focus>(
          settings.stream, focusAddress(),
          MediaRouterSettings{.environment = {.clock = settings.clock}, .addresses = settings.media});
    opened.set_value(isOpen);
  }
  void closed(ZarLogOutReason) override {}

  void messageReceived(const ZarXmppMessage& message) override {
    atRoom(message, [&](Entry& room) { room.chat.receive(message); });
  }

  void presenceReceived(const ZarXmppPresence& presence) override {
    // Only a presence without a type, sent to an address with a nickname, may make a room. One to
    // "room@domain/ann" does; one of type unavailable, or one to the bare "room@domain", reaches
    // only a room that exists.
    const bool enters = !presence.type && !ZarXmppResource(presence.to.value_or("")).empty();
    atRoom(
        presence, [&](Entry& room) { room.chat.receive(presence); }, enters);
  }

  bool requestReceived(const ZarXmppIq& request) override {
    // False leaves the request to the stream. That is also the result once the gate is closed, or
    // when either address is absent, so the code below can read both.
    const auto pass = gate.enter();
    if (!pass || !request.from || !request.to) return false;
    if (request.to == focusAddress()) {
      // Traffic with the focus counts as a sign of life too. Without this, a client that only
      // keeps its media going would be dropped from its room as silent.
      heard(*request.from);
      return focus->receive(request);
    }
    std::optional<ChatAnswer> answer;
    if (request.to == domain()) {
      answer = answerOfService(request);
    } else {
      // A client that pings itself in a room that has gone must get "not-acceptable": it isn't an occupant.
      const bool isForOccupant = !ZarXmppResource(*request.to).empty();
      // Stands if there is no such room; otherwise atRoom replaces it with the room's own answer,
      // which may be none.
      answer = isForOccupant ? ZarXmppRefusal<Error::kNotAcceptable>() : ZarXmppRefusal<Error::kItemNotFound>();
      atRoom(request, [&](Entry& room) { answer = answerOfRoom(room, request); });
    }
    if (!answer) return false;
    // Through the outbox, so that the answer follows the stanzas that the request has caused.
    const ZarNotifier::Lock guard(outbox, lock);
    outbox.post([stream = settings.stream, request, answer = std::move(*answer)] {
      if (const auto* error = std::get_if<Error>(&answer))
        stream->refuse(request, *error);
      else
        stream->reply(request, std::get<ZarXmppIq::Payload>(answer));
    });
    return true;
  }

  // ---- Rooms

  std::string domain() const { return settings.stream->address(); }
  std::string focusAddress() const { return "focus@" + domain(); }

  void heard(const std::string& client) {
    const std::lock_guard guard(lock);
    lastHeard[client] = settings.clock->now();
  }

  /// Calls `act` under the lock with the room that the stanza is for, if there is one.
  template <class Stanza, class Act>
  void atRoom(const Stanza& stanza, Act act, bool makes = false) {
    // The service's and the focus's own addresses are turned away before the lookup, so no
    // presence can make a room under either of them.
    const auto pass = gate.enter();
    const std::string address = ZarXmppBareAddress(stanza.to.value_or(""));
    if (!pass || address == domain() || address == focusAddress()) return;
    const ZarNotifier::Lock guard(outbox, lock);
    auto room = rooms.find(address);
    if (room == rooms.end() && makes) room = make(address, true, {});
    if (room == rooms.end()) return;
    // Noted only when the room exists, so stanzas to unknown rooms leave no entry behind.
    lastHeard[stanza.from.value_or("")] = settings.clock->now();
    change(room, act);
  }

  // With the lock held.
  using Rooms = std::map<std::string, Entry>;
  // If the address is taken, try_emplace leaves the existing room as it is and gives that one. A
  // `fresh` room makes an owner of the first who enters.
  Rooms::iterator make(const std::string& address, bool fresh, const ChatRoom::Form& form) {
    return rooms.try_emplace(address, Entry{ChatRoom(address, settings.stream, outbox, fresh, form)}).first;
  }
  /// Who has left the room leaves its conference too.
  template <class Act>
  void change(Rooms::iterator room, Act act) {
    // The occupants are copied, since act may change the room's own map while the old state is
    // still needed for the comparison.
    const ChatRoom& chat = room->second.chat;
    const auto before = chat.occupants();
    act(room->second);
    for (const auto& [nickname, occupant] : before) {
      // The nickname and the client must both be the same. When "ann" becomes "anna", the focus is
      // told to dismiss the room's address ending in "/ann", and the client needs a new media
      // request under its new name.
      const auto now = chat.occupants().find(nickname);
      if (now == chat.occupants().end() || now->second.client != occupant.client)
        outbox.post([this, address = chat.addressOf(nickname)] { focus->dismiss(address); });
    }
    // Last, as it destroys what `chat` refers to. After change, a caller must not use the iterator
    // again.
    if (chat.isOver()) rooms.erase(room);
  }

  void expire();

  // ---- Answers

  std::optional<ChatAnswer> answerOfService(const ZarXmppIq& request);
  // Called by atRoom, so the lock is already held; answerOfService and search are called without
  // it and take it themselves.
  std::optional<ChatAnswer> answerOfRoom(Entry& room, const ZarXmppIq& request);
  ChatAnswer search(const ZarXmppAdvancedSearchQuery& query) const;
  ChatAnswer route(const Entry& room, const std::string& client, const ZarXmppMucMediaStart& start);

  const MeetingRoomsSettings settings;
  std::promise<bool> opened;
  ZarCallbackGate gate;
  // Guards the rooms and lastHeard. The focus has a lock of its own.
  mutable std::mutex lock;
  // Declared before the rooms, which keep a reference to it, and so destroyed after them.
  ZarNotifier outbox;
  Rooms rooms;                                            ///< by address
  std::map<std::string, ovra5::Clock::Time> lastHeard{};  ///< by client
  std::unique_ptr<Focus> focus;
  std::shared_ptr<ZarTimer> timer;
};

// Drops the clients whose last stanza is at least silenceLimit old, then starts the timer for the
// next round. With a limit of 60 s, a client last heard at 100 s stays at 159 s, as 100 > 99, and
// goes at 160 s, as 100 isn't > 100. Rounds are 15 s apart then, so it may stay some 15 s longer
// than the limit.
void MeetingRooms::State::expire() {
  {
    const ZarNotifier::Lock guard(outbox, lock);
    const auto latest = settings.clock->now() - settings.silenceLimit;
    for (auto client = lastHeard.begin(); client != lastHeard.end();) {
      if (client->second > latest) {
        ++client;
        continue;
      }
      for (auto next = rooms.begin(); next != rooms.end();) {
        // Advanced before the room is changed, because dropping its last occupant may erase it. A
        // client can be in several rooms, so the search doesn't stop at the first.
        const auto room = next++;
        if (room->second.chat.nicknameOf(client->first))
          change(room, [&](Entry& entry) { entry.chat.drop(client->first); });
      }
      // A client that is heard again later simply gets a new entry.
      client = lastHeard.erase(client);
    }
  }
  ZarTimerStart(*timer, settings.silenceLimit / 4);
}

// ---- The service ----

std::optional<ChatAnswer> MeetingRooms::State::answerOfService(const ZarXmppIq& request) {
  switch (request.payload.index()) {
    case ZarXmppIq::kPing:
      // An empty payload, which is a plain success.
      return ChatAnswer();
    case ZarXmppIq::kDiscoInfo: {
      ZarXmppDiscoInfoQuery info{.identity = {{"conference", "text", "Meeting rooms"}}};
      // The features are the namespaces of the schemas themselves, so a new kind of request is
      // announced by adding its schema here.
      for (const xml::Schema* schema :
           {&zar_xmpp_discoinfo_xsd, &zar_xmpp_discoitems_xsd, &zar_xmpp_ping_xsd, &zar_xmpp_muc_xsd,
            &zar_xmpp_mucmedia_xsd, &zar_xmpp_muchistory_xsd, &zar_xmpp_messagecursor_xsd,
            &zar_xmpp_componentmessage_xsd, &zar_xmpp_advancedsearch_xsd})
        info.feature.push_back({std::string(schema->xmlns)});
      return info;
    }
    case ZarXmppIq::kDiscoItems: {
      ZarXmppDiscoItemsQuery list;
      const std::lock_guard guard(lock);
      // Rooms that aren't public are left out, but can still be found by their key.
      for (const auto& [address, room] : rooms)
        if (room.chat.has("publicroom")) list.item.push_back({.jid = address, .name = room.chat.text("roomname")});
      return list;
    }
    case ZarXmppIq::kAdvancedSearch:
      return search(std::get<ZarXmppAdvancedSearchQuery>(request.payload));
    default:
      return std::nullopt;
  }
}

/// A room is found by its key, which only those know who may enter it.
ChatAnswer MeetingRooms::State::search(const ZarXmppAdvancedSearchQuery& query) const {
  // The first of two steps: the client asks which fields there are, and gets a form with the key
  // as the only one to search by.
  if (const auto* fields = std::get_if<ZarXmppAdvancedSearchGetFieldsType>(&query.request)) {
    if (fields->searchtype != SearchKind::room) return ZarXmppRefusal<Error::kFeatureNotImplemented>();
    ZarXmppAdvancedSearchFormType form{.returnfields = fieldsNamed({"id", "type", "name"}),
                                       .orderbyfields = fieldsNamed({"last_activity_time"})};
    auto& key = form.searchfields.queryfield.emplace_back();
    key.name = key.desc = kKeyField;
    return ZarXmppAdvancedSearchQuery{std::move(form)};
  }
  const auto* search = std::get_if<ZarXmppAdvancedSearchSearchType>(&query.request);
  // Only a search for a single field is understood, and only for the key. Other conditions are
  // refused as not implemented, not answered with an empty result.
  const auto* wanted = search ? std::get_if<ZarXmppAdvancedSearchFieldType>(&search->find.condition) : nullptr;
  if (!wanted || wanted->name != kKeyField) return ZarXmppRefusal<Error::kFeatureNotImplemented>();
  ZarXmppAdvancedSearchResultType result;
  const std::lock_guard guard(lock);
  for (const auto& [address, room] : rooms) {
    // The test for an empty key comes first: otherwise a search for an empty value would list all
    // the rooms that have none.
    if (room.key.empty() || room.key != wanted->value) continue;
    auto& record = result.record.emplace_back();
    for (const auto& [name, value] : {std::pair("id", address), std::pair("type", room.chat.text("type")),
                                      std::pair("name", room.chat.text("roomname"))})
      record.recordfield.push_back({.name = name, .value = std::vector{value}});
  }
  // Rooms may share a key, so there can be several records; with no match, the result is valid and
  // its count is 0.
  result.count = static_cast<std::uint32_t>(result.record.size());
  return ZarXmppAdvancedSearchQuery{std::move(result)};
}

// ---- A room ----

std::optional<ChatAnswer> MeetingRooms::State::answerOfRoom(Entry& room, const ZarXmppIq& request) {
  // An address with a nickname means an occupant, one without it the room itself.
  const std::string &client = *request.from, nickname = ZarXmppResource(*request.to);
  const bool sets = request.type == ZarXmppIqAttrsType::set;
  const auto* own = room.chat.nicknameOf(client);
  if (!nickname.empty()) {
    // Checked before the nickname is looked up, so an outsider gets the same refusal whether or
    // not somebody has that name.
    if (!own) return ZarXmppRefusal<Error::kNotAcceptable>();
    if (!room.chat.occupants().contains(nickname)) return ZarXmppRefusal<Error::kItemNotFound>();
    // The room answers a ping only for the client that sends it to its own nickname, by which it
    // learns that it is still inside. Other requests to an occupant get no answer here.
    const bool isSelfPing = *own == nickname && request.payload.index() == ZarXmppIq::kPing;
    return isSelfPing ? std::optional<ChatAnswer>(ZarXmppIq::Payload()) : std::nullopt;
  }
  switch (request.payload.index()) {
    case ZarXmppIq::kPing:
      return ChatAnswer();
    case ZarXmppIq::kDiscoInfo:
      return room.chat.describe();
    case ZarXmppIq::kMucAdmin:
      return room.chat.administer(client, std::get<ZarXmppMucAdminQuery>(request.payload), sets);
    case ZarXmppIq::kMucOwner:
      return room.chat.configure(client, std::get<ZarXmppMucOwnerQuery>(request.payload), sets);
    case ZarXmppIq::kRequest:
      return room.chat.moderate(client, std::get<ZarXmppComponentMessageRequest>(request.payload));
    case ZarXmppIq::kMucHistory:
      return room.chat.history(client, std::get<ZarXmppMucHistoryQuery>(request.payload));
    case ZarXmppIq::kMessageCursor:
      return room.chat.cursors(client, std::get<ZarXmppMessageCursorQuery>(request.payload));
    case ZarXmppIq::kStart:
      return route(room, client, std::get<ZarXmppMucMediaStart>(request.payload));
    case ZarXmppIq::kStop:
      // Leaves the conference but stays in the chat. A client that isn't in the room gets the same
      // empty success.
      if (own) outbox.post([this, occupant = room.chat.addressOf(*own)] { focus->dismiss(occupant); });
      return ChatAnswer();
    default:
      return std::nullopt;
  }
}

/// To the room's conference, for whoever is in the room.
ChatAnswer MeetingRooms::State::route(const Entry& room, const std::string& client, const ZarXmppMucMediaStart& start) {
  const auto* nickname = room.chat.nicknameOf(client);
  if (!nickname) return ZarXmppRefusal<Error::kForbidden>();
  outbox.post([this, guest = Focus::Guest{.occupant = room.chat.addressOf(*nickname),
                                          .client = client,
                                          .conference = room.conference,
                                          .isOwner = room.chat.affiliationOf(client) == ChatRoom::Affiliation::owner,
                                          .location = start.loc}] { focus->admit(guest); });
  return ZarXmppMucMediaConference{.reflector = focusAddress(), .id = room.conference, .prop = settings.route};
}

// ---- For whoever runs it ----

MeetingRooms::MeetingRooms(MeetingRoomsSettings settings) : state_(std::make_shared<State>(std::move(settings))) {
  auto opened = state_->opened.get_future();
  state_->settings.stream->open(state_);
  if (opened.wait_for(kPatience) != std::future_status::ready || !opened.get()) {
    state_->settings.stream->close();
    throw std::runtime_error("The XMPP server doesn't take the meeting rooms");
  }
  // Refers to the state without owning it. The state owns the timer, so a shared pointer here
  // would keep both alive.
  state_->timer = ZarTimerConstruct(state_->settings.clock, [&state = *state_] { state.expire(); });
  // Has nobody to drop yet, but starts the timer for the first time.
  state_->expire();
}

// Stops the sources of work before what they use: the timer and the stream first, then the gate
// and the outbox. The focus goes last, because requests that the gate lets in and posted tasks
// call it.
MeetingRooms::~MeetingRooms() {
  ZarTimerStop(*state_->timer);
  state_->settings.stream->close();
  state_->gate.close();
  state_->outbox.close();
  state_->focus.reset();
}

// Makes a room that outlasts its occupants and in which the first to enter doesn't become the
// owner. If the address is taken, the room there keeps its form and gets only the new key.
std::string MeetingRooms::add(Room room) {
  const std::string address = ZarXmppAddressNormalize(room.name + '@' + state_->domain());
  room.form["persistentroom"] = {"1"};
  const std::lock_guard guard(state_->lock);
  state_->make(address, false, room.form)->second.key = std::move(room.key);
  return address;
}

// Joins what the room knows with what the focus knows. The names are copied under the lock and the
// focus is asked after it is released, so somebody may leave in between; that one is still listed,
// without location or statistics. An unknown address gives an empty list.
std::vector<MeetingRooms::Occupant> MeetingRooms::occupants(const std::string& address) const {
  std::vector<Occupant> occupants;
  std::string conference;
  {
    const std::lock_guard guard(state_->lock);
    const auto room = state_->rooms.find(address);
    if (room == state_->rooms.end()) return {};
    conference = room->second.conference;
    for (const auto& [nickname, occupant] : room->second.chat.occupants())
      occupants.push_back({.nickname = nickname, .client = occupant.client});
  }
  const auto members = state_->focus->members(conference);
  for (Occupant& one : occupants) {
    const std::string name = address + '/' + one.nickname;
    one.isInConference = std::ranges::count(members, name) != 0;
    one.media = state_->focus->counts(name);
    if (auto guest = state_->focus->guest(name)) {
      one.location = guest->location;
      one.statistics = std::move(guest->statistics);
    }
  }
  return occupants;
}

// Sends everybody out of the conference but leaves them in the chat. The new id comes first, so
// whoever asks for media again gets a new conference and can't meet guests of the old one.
void MeetingRooms::endConference(const std::string& address) {
  State& state = *state_;
  const ZarNotifier::Lock guard(state.outbox, state.lock);
  const auto room = state.rooms.find(address);
  if (room == state.rooms.end()) return;
  room->second.conference = ZarRandomText(kConferenceIdLength);
  for (const auto& [nickname, occupant] : room->second.chat.occupants()) {
    const ZarXmppIq notice{.from = address,
                           .to = occupant.client,
                           .type = ZarXmppIqAttrsType::set,
                           .payload = ZarXmppMucMediaState{.media = ZarXmppMucMediaStateAttrsMedia::conferenceFailed}};
    state.outbox.post([&state, notice, name = room->second.chat.addressOf(nickname)] {
      // The notice goes out before the dismissal ends the session. Its reply is ignored, so a
      // client that doesn't answer holds nothing up.
      state.settings.stream->request(notice, [](const auto&) {});
      state.focus->dismiss(name);
    });
  }
}

}  // namespace loopback
