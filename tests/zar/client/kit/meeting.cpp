/*
 * Runs a whole meeting in one process: each member is a person with a real room, whose scripted
 * membership talks to a shared loopback router. What a room asks of its membership is posted to
 * one notifier, where it changes the list of those present, calls the router and answers the room.
 * The router's news of sources and selections returns to the rooms by the same queue. add() and
 * join() bring members in, and run() lets them capture and moves time on. The destructor takes
 * this apart in a fixed order, because callbacks refer to the members.
 */
#include "tests/zar/client/kit/meeting.h"

#include <thread>

#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "tests/zar/client/kit/scriptedmembership.h"

namespace test {
namespace {

using Wish = loopback::SourceWish;

template <class Reason>
auto noting(Person& person, const char* event) {
  // Keeps a reference and a bare pointer, so the person must outlive the room's callbacks and the
  // event must be a string literal. With "exited " and a reason of value 0, the note is "exited
  // 0".
  return [&person, event](Reason reason) { person.note(event + std::to_string(static_cast<int>(reason))); };
}

auto notingWho(Person& person, const char* event) {
  return [&person, event](auto& who) { person.note(event + ZarRemoteParticipantGetIdentity(*who).displayName); };
}

}  // namespace

ZarRoomCallbacks roomCallbacksOf(Person& person) {
  ZarRoomCallbacks callbacks;
  person.listen(callbacks);
  callbacks.entered = [&person] { person.note("entered"); };
  callbacks.exited = noting<ZarRoomExitReason>(person, "exited ");
  callbacks.reflectorAcquired = [&person](auto&) { person.note("reflector"); };
  callbacks.mediaEnabled = [&person] { person.note("enabled"); };
  callbacks.mediaEnableFailed = noting<ZarRoomMediaFailReason>(person, "failed ");
  callbacks.mediaDisabled = noting<ZarRoomMediaDisableReason>(person, "disabled ");
  callbacks.participantMediaEnabled = notingWho(person, "+media ");
  callbacks.participantMediaDisabled = notingWho(person, "-media ");
  callbacks.participantFlagsChanged = notingWho(person, "flags ");
  callbacks.loudestParticipantChanged = notingWho(person, "loudest ");
  // A missing position stays blank. If bob comes in at 0 and ann leaves 1, with a count of 1, the
  // note is "selected 1: bob >0 ann 1>".
  callbacks.selectionChanged = [&person](const auto& changes, std::size_t count) {
    std::string event = "selected " + std::to_string(count) + ":";
    for (const auto& [who, from, to] : changes)
      event += " " + ZarRemoteParticipantGetIdentity(*who).id + " " + (from ? std::to_string(*from) : "") + ">" +
               (to ? std::to_string(*to) : "");
    person.note(event);
  };
  return callbacks;
}

// One member's line to the router. It has to be owned by a shared_ptr, since each posted event
// holds a share of it; that is what keeps the captured "this" valid until the event has run.
class Meeting::Membership final : public ScriptedMembership, public std::enable_shared_from_this<Membership> {
 public:
  Membership(Meeting& meeting, std::string address) : meeting_(meeting), address_(std::move(address)) {}

  bool join(const std::optional<ZarSecretText>&) override {
    return signal([](auto& room) { room.joined(); });
  }
  bool getReflector() override {
    return signal([](auto& room) { room.reflectorAcquired({}); });
  }

  bool startMedia(const ZarSessionCapabilities& offer) override {
    return signal([=, this](auto& room) {
      // Comes first because announce() looks the newcomer up with at(), which throws for an
      // unknown address, and because news of sources is dropped for a sender who is not present.
      meeting_.present_[address_] = shared_from_this();
      negotiate(offer, room);
      room.mediaEnabled();
      meeting_.announce(address_);
      router().enter(address_, "meeting");
    });
  }

  bool setLocalCapabilities(const ZarSessionCapabilities& offer) override {
    return signal([=, this](auto& room) {
      // Before media starts there is nothing to renegotiate; startMedia() brings its own offer.
      if (meeting_.present_.contains(address_)) negotiate(offer, room);
    });
  }

  bool stopMedia() override {
    return signal([this](auto& room) {
      // Collected before depart() removes this member, so the room is told that everybody has
      // gone, itself included.
      std::vector<ZarMembershipParticipant> everybody;
      for (const auto& [address, membership] : meeting_.present_) everybody.push_back({address});
      depart();
      room.participantsChanged({}, {}, everybody);
      room.mediaDisabled(ZarRoomMediaDisableReason::Disabled);
    });
  }

  void terminate(const ZarRoomMembershipListener*) override {
    // Posted directly, since signal() skips its event when there is no room any more, and the
    // others must still learn of the departure.
    meeting_.signalling_.post([self = shared_from_this()] { self->depart(); });
    meeting_.signalling_.flush();
  }

  bool showSource(const std::string& id, const std::optional<ZarShowRequest>& request) override {
    return wish(id, {Wish::State::On, request});
  }
  bool showSourceAutomatically(const std::string& id) override { return wish(id, {Wish::State::Auto}); }
  bool hideSource(const std::string& id) override { return wish(id, {Wish::State::Off}); }

  bool setMaxAudioSources(std::uint32_t count) override {
    return signal([=, this](auto&) { router().selectAudio(address_, count); });
  }

  bool showSelected(const std::vector<ZarGenerationRequest>& generations, bool) override {
    return signal([=, this](auto&) {
      for (const auto& [generation, show, request] : generations)
        router().showSelected(address_, generation, show, request);
    });
  }

 private:
  loopback::MediaRouter& router() { return *meeting_.router_; }

  // The result says that the request was posted, not that it succeeded. An event whose room has
  // gone is skipped, along with the router call inside it.
  bool signal(std::function<void(ZarRoomMembershipListener&)> event) {
    meeting_.signalling_.post([self = shared_from_this(), event] {
      if (const auto room = self->room()) event(*room);
    });
    meeting_.signalling_.flush();
    return true;
  }

  bool wish(const std::string& id, const Wish& wish) {
    return signal([=, this](auto&) { router().show(address_, id, wish); });
  }

  void negotiate(const ZarSessionCapabilities& offer, ZarRoomMembershipListener& room) {
    if (const auto answer = router().answer(address_, offer)) room.remoteCapabilities(*answer);
  }

  void depart() {
    // A second call, such as terminate() after stopMedia(), ends here. The erase may drop the last
    // share but the caller's, so depart() has to run inside an event that holds one.
    if (!meeting_.present_.erase(address_)) return;
    meeting_.sources_.erase(address_);
    router().close(address_);
    for (const auto& [address, other] : meeting_.present_)
      if (const auto room = other->room()) room->participantsChanged({}, {}, {{address_}});
  }

  Meeting& meeting_;
  const std::string address_;
};

std::shared_ptr<ZarLocalSource> Meeting::Member::share(const std::string& device) {
  // std::ref is needed because bind_front would otherwise copy the room.
  return Person::share(std::bind_front(ZarRoomCreateLocalSource, std::ref(*room)), device);
}

bool Meeting::Member::enableMedia() {
  // Each step runs only if the one before it succeeded, so false means that the later ones were
  // not tried.
  return ZarRoomGetReflector(*room) && ZarRoomStartGathering(*room, connections) && ZarRoomEnableMedia(*room);
}

bool Meeting::Member::show(const std::string& sourceName, const ZarShowRequest& request) {
  const auto source = remote(sourceName);
  return source && ZarRemoteSourceShow(*source, request);
}

// The clock is declared before settings_ and so is set first, while the argument has not been
// moved from. Without real time, the router's transports are made without a leg, which tells its
// end of the network from a member's.
Meeting::Meeting(Settings settings)
    : clock(settings.real ? std::shared_ptr<ovra5::Clock>(std::make_shared<ovra5::TimerService>())
                          : std::make_shared<ManualClock>()),
      settings_(std::move(settings)) {
  ZarMediaEnvironment environment{.clock = clock};
  if (settings_.real)
    addresses_ = {{{ZarUdpTransportConstruct(ZarSocketEngineConstruct(2)), "127.0.0.1", 0, nullptr}, 0}};
  else
    environment.transports = network->transports();

  loopback::MediaRouterEvents events;
  events.sources = [this](const std::string& sender, const auto& sources) {
    // Stored for those who come later, who get it from announce(). Presence is checked inside the
    // event, as present_ belongs to the signalling.
    signalling_.post([=, this] {
      if (present_.contains(sender)) sources_[sender] = sources;
    });
    broadcast([=, this](const std::string&, auto& room) {
      if (present_.contains(sender)) room.rosterChanged({}, {{.participantId = sender, .sources = sources}}, {});
    });
  };
  events.selection = [this](const std::string& receiver, const auto& selected) {
    broadcast([=](const std::string& address, auto& room) {
      if (address == receiver) room.selectedParticipantsChanged(selected);
    });
  };
  router_ = std::make_unique<loopback::MediaRouter>(
      loopback::MediaRouterSettings{environment, addresses_, events, settings_.takesCodec});
}

Meeting::~Meeting() {
  // Posted events call into the router, so the signalling closes before the router goes.
  signalling_.close();
  router_.reset();
  // The member's share of the room is given up, then the loop waits for the others to go. A test
  // that still holds a shared_ptr to a room here would make it wait forever.
  for (auto& member : members_) {
    ZarRoomTerminate(*member.room);
    // A network thread may still be inside a callback of the room, which uses the person.
    const std::weak_ptr<ZarRoom> room = std::exchange(member.room, nullptr);
    while (!room.expired()) std::this_thread::yield();
  }
}

void Meeting::broadcast(std::function<void(const std::string&, ZarRoomMembershipListener&)> event) {
  signalling_.post([this, event] {
    for (const auto& [address, membership] : present_)
      if (const auto room = membership->room()) event(address, *room);
  });
  signalling_.flush();
}

// The newcomer and those who are there are announced to each other.
void Meeting::announce(const std::string& newcomer) {
  const auto introduce = [this](const std::string& who, const std::string& whom) {
    const auto room = present_.at(whom)->room();
    if (!room) return;
    room->participantsChanged({{.id = who, .local = who == whom}}, {}, {});
    room->rosterChanged({{.participantId = who, .sources = sources_[who]}}, {}, {});
  };
  // If cid joins ann and bob, cid is told of ann, bob and himself, the last as local, while ann
  // and bob are each told of cid.
  for (const auto& [address, membership] : present_) {
    introduce(address, newcomer);
    if (address != newcomer) introduce(newcomer, address);
  }
}

// The name is also the address under which the router and present_ know the member, so it must be
// unique within a meeting. Members live in a list because callbacks and tests keep references to
// them, which a growing vector would break.
Meeting::Member& Meeting::add(const std::string& name, double tone) {
  const auto leg = std::make_shared<Leg>(*clock, members_.size() + 1);
  ZarMediaEnvironment environment{.clock = clock};
  if (!settings_.real) environment.transports = network->transports(leg);
  Member& member =
      members_.emplace_back(PersonSetUp{name, environment, addresses_, tone, settings_.videoCodec, settings_.real});
  member.leg = leg;
  member.room = ZarRoomConstruct(member.endpoint, std::make_shared<Membership>(*this, name), roomCallbacksOf(member));
  ZarRoomEnter(*member.room, std::nullopt);
  return member;
}

Meeting::Member& Meeting::join(const std::string& name, double tone, const std::vector<std::string>& devices) {
  Member& member = add(name, tone);
  member.enableMedia();
  for (const auto& device : devices) member.share(device);
  return member;
}

void Meeting::run(std::chrono::milliseconds duration) {
  // Time passes in whole intervals, rounded up: a duration of two and a half takes three steps.
  // Taking the due time before the captures keeps their cost from lengthening a step in real time.
  for (auto left = duration; left.count() > 0; left -= kSoundInterval) {
    const auto due = clock->now() + kSoundInterval;
    ++tick_;
    for (auto& member : members_) member.capture(tick_);
    // tick_ carries on from one run() to the next, so the spacing of these signs of life does not
    // depend on how a test divides its time.
    if (signallingAlive && tick_ % 250 == 0) broadcast([](const std::string&, auto& room) { room.peerAlive(); });
    if (settings_.real)
      std::this_thread::sleep_until(due);
    else
      static_cast<ManualClock&>(*clock).advance(kSoundInterval);
  }
}

bool Meeting::runUntil(const std::function<bool()>& condition, std::chrono::milliseconds limit) {
  // The condition is tested before each step, so no time passes if it already holds. It is asked
  // once more at the end and should have no side effects.
  for (auto left = limit; left.count() > 0 && !condition(); left -= kSoundInterval) run(kSoundInterval);
  return condition();
}

}  // namespace test
