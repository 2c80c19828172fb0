// People who meet in a room: the loopback portal, relay and router over sockets, without media.
#pragma once

#include <list>

#include "base/zarnet/sockets.h"
#include "loopback/relay/relay.h"
#include "loopback/router/router.h"
#include "tests/kit/accountjournal.h"
#include "tests/zar/portal/session/fixture.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/portal/plugin/service.h"

namespace test {

using Failed = ZarRoomMediaFailReason;
using Disabled = ZarRoomMediaDisableReason;
using Membership = std::shared_ptr<ZarRoomMembership>;

inline const std::string kEnabled = "media enabled";
inline std::string lineOf(Failed reason) { return "media failed " + numberOf(reason); }
inline std::string lineOf(Disabled reason) { return "media disabled " + numberOf(reason); }

/// Notes some events in other words, and keeps the latest values.
class RoomJournal : public AccountJournal {
 public:
  /// The latest of each.
  struct Known {
    std::map<std::string, ZarRosterEntry> roster;
    ZarRoomProperties properties;
    Membership ring;
    ZarContact inviter;
  };
  /// Runs `use` under the lock.
  auto known(auto use) {
    const std::lock_guard guard(lock_);
    return use(known_);
  }
  ZarRoomProperties properties() {
    return known([](Known& all) { return all.properties; });
  }

 private:
  void logOutCompleted(ZarLogOutReason) override { note("logout"); }
  void invited(const Membership& room, const ZarContact& inviter, const std::string& message) override {
    known([&](Known& all) { all.ring = room, all.inviter = inviter; });
    note("ring " + inviter.id + '/' + inviter.name + ": " + message);
  }
  void invitationCancelled(const Membership&, const ZarRoomProperties& room, const std::string&) override {
    note("cancelled " + room.id.value_or(""));
  }
  void cameraCommandsReceived(const ZarXmppFeccCommands& all, const std::string& sender) override {
    std::string line = "steer " + all.source + " by " + sender;
    for (const auto& command : all.commands) {
      if (const auto* go = std::get_if<ZarXmppFeccGo>(&command))
        line += " go " + go->param + ' ' + numberOf(go->vel) + ' ' + numberOf(go->timeout);
      if (const auto* nudge = std::get_if<ZarXmppFeccNudge>(&command))
        line += " nudge " + nudge->param + ' ' + numberOf(nudge->nudges);
      if (std::holds_alternative<ZarXmppFeccStop>(command)) line += " stop";
    }
    note(line);
  }

  void left(ZarRoomExitReason) override { note("left"); }
  void reflectorAcquired(const ZarReflectorContext&) override { note("route"); }
  void remoteCapabilities(const ZarSessionCapabilities& all) override { note("remote " + numberOf(all.bandwidth)); }
  void participantsChanged(const Participants& added, const Participants&, const Participants& removed) override {
    for (const auto& one : added) {
      note("came " + one.id + ' ' + one.displayName + (one.local ? " own" : "") +
           (one.trust == ZarParticipantTrust::Anonymous ? " guest" : ""));
    }
    for (const auto& one : removed) note("went " + one.id);
  }
  void rosterChanged(const Entries& added, const Entries& updated, const Entries& removed) override {
    known([&](Known& all) {
      for (const auto* entries : {&added, &updated}) {
        for (const auto& entry : *entries) all.roster[entry.participantId] = entry;
      }
      for (const auto& entry : removed) all.roster.erase(entry.participantId);
    });
  }
  void chatMessage(const ZarChatMessage& message) override {
    note("chat " + message.sender.id + ' ' + message.senderName +
         (message.type == ZarChatMessage::Type::PrivateChat ? " whispers " : " says ") + message.text);
  }
  void propertiesChanged(const ZarRoomProperties& properties) override {
    known([&](Known& all) { all.properties = properties; });
    note("properties");
  }
  void presenterChanged() override { note("presenter"); }
  void favoriteResult(bool added, ZarRoomChangeResult result) override {
    note("favorite " + numberOf(added) + ' ' + numberOf(result));
  }

  std::mutex lock_;
  Known known_;
};

/// One endpoint, on a clock of its own.
struct Person {
  ~Person() {
    heard->onEach(nullptr);
    if (service) service->stop();
  }

  void use(Membership room) {
    membership = std::move(room);
    membership->setListener(heard);
  }
  /// The next report about media, which `cause` brings about.
  std::string mediaAfter(const std::function<void()>& cause) {
    const auto before = heard->lines("media").size();
    cause();
    return heard->await("media", before + 1);
  }
  /// Enters the room and asks for the route. False when that fails.
  bool findRoute(const std::optional<ZarSecretText>& pin = {}) {
    const auto routes = heard->lines("route").size(), reports = heard->lines("media").size();
    EXPECT_TRUE(membership->join(pin) && membership->getReflector());
    eventually([&] { return heard->lines("route").size() > routes || heard->lines("media").size() > reports; });
    return heard->lines("route").size() > routes;
  }
  std::string startMedia() {
    return mediaAfter([&] { membership->startMedia(capabilities); });
  }
  /// Enters the room and starts the media. Gives the report that says how that ended.
  std::string enter(const std::optional<ZarSecretText>& pin = {}) {
    return mediaAfter([&] {
      if (findRoute(pin)) membership->startMedia(capabilities);
    });
  }
  bool sees(std::size_t people) {
    return eventually([&] { return heard->known([](auto& all) { return all.roster.size(); }) == people; });
  }
  /// Also waits for the requests that a member has posted so far.
  std::pair<ZarRoomProperties, ZarRoomGetPropertiesResult> read() {
    const auto result = std::make_shared<std::pair<ZarRoomProperties, ZarRoomGetPropertiesResult>>();
    const auto nth = heard->lines("read").size() + 1;
    EXPECT_TRUE(membership->getProperties([result, diary = heard](const auto& properties, auto outcome) {
      *result = {properties.value_or(ZarRoomProperties{}), outcome};
      diary->note("read");
    }));
    EXPECT_EQ(heard->await("read", nth), "read");
    return *result;
  }

  std::string name, endpoint, userId;
  ZarSessionCapabilities capabilities;
  std::function<void(const ZarPortalSystem::Interfaces&)> changeInterfaces;
  const std::shared_ptr<WatchedClock> clock = std::make_shared<WatchedClock>();
  const std::shared_ptr<RoomJournal> heard = std::make_shared<RoomJournal>();
  std::shared_ptr<ZarPortalService> service;
  Membership membership;
};

class RoomTest : public PortalTest {
 public:
  using Verdict = loopback::Admission::Verdict;

  RoomTest() { nameRouter(router.uri()); }
  void nameRouter(const std::string& address) {
    portal.change([&](auto& conduct) { conduct.routerAddress = address; });
  }

  /// Signs in, and has a membership of the room. "Ann" owns it, "Gil" is a guest, anybody else gets an account.
  Person& arrive(const std::string& name, bool byAddress = false) {
    Person& person = people.emplace_back();
    person.name = name;
    person.endpoint = "endpoint-of-" + name;
    const auto number = people.size() * 10;
    person.capabilities = {.sources = {{{.id = numberOf(number), .name = name + "'s microphone"},
                                        {.id = numberOf(number + 1),
                                         .name = name + "'s camera",
                                         .type = ZAR_SOURCETYPE_InteractiveVideo}}},
                           .bandwidth = 1000};
    ZarPortalSettings own = settings;
    own.endpoint = person.endpoint;
    own.routerRelayPort = relay.port();
    own.system.clock = person.clock;
    own.system.watchInterfaces = [&person](auto changed) { return person.changeInterfaces = changed, nullptr; };
    ZarPortalLogInCredentials credentials{Kind::Password, name == "Ann" ? "ann" : name, kPassword};
    if (name == "Gil") credentials = {Kind::Guest, name, "room-key"};
    if (name != "Ann" && name != "Gil") portal.addAccount({.name = name, .password = kPassword});

    person.service = ZarPortalServiceCreate(own, credentials);
    person.service->setListener(person.heard);
    person.service->setUseSignalingUriAsParticipantId(byAddress);
    person.service->logIn();
    EXPECT_EQ(person.heard->await("login"), "login 0");
    person.userId = person.service->userId();
    person.use(person.service->findOrCreateMembership(room));
    return person;
  }

  /// With media, and knowing everybody who is there.
  Person& seat(const std::string& name, bool byAddress = false) {
    Person& person = arrive(name, byAddress);
    EXPECT_EQ(person.enter(), kEnabled);
    const auto present = router.members(conference).size();
    for (Person& one : people) EXPECT_TRUE(!seatOf(one) || one.sees(present)) << one.name;
    return person;
  }

  std::optional<ConferencePortal::Seat> seatOf(const Person& person) const {
    for (const auto& one : portal.seats(room)) {
      if (one.endpoint == person.endpoint) return one;
    }
    return std::nullopt;
  }
  std::string addressOf(const Person& person) const {
    return "scip:" + seatOf(person).value().address + ";transport=TLS";
  }
  bool isEmpty() const {
    return eventually([&] { return router.countDialogs() == 0 && router.members(conference).empty(); });
  }

  const std::string conference = "standup@" + portal.address();
  const ZarCsTlsSettings tls{.certificateFile = portal.certificate().certificateFile,
                             .privateKeyFile = portal.certificate().keyFile};
  std::atomic<Verdict> verdict = Verdict::Accept;
  std::atomic<ZarCmcpResult> admission = ZarCmcpResult::Ok;
  std::atomic<int> sessions = 0;
  std::atomic<int> silentSession = -1;  ///< the router says nothing in the session of this number, counted from 0
  Journal wishes;                       ///< what the router is asked to send
  loopback::Relay relay{tls};
  loopback::Router router{
      {.addresses = {{ZarCsTlsTransportConstruct(ZarTcpTransportConstruct(ZarSocketEngineConstruct(1))), "127.0.0.1", 0,
                      ZarCsTlsSettingsShare(tls)}},
       .owner = {.admitSession = [this](const std::string&) { return admitSession(); },
                 .admitMember = [this](const ZarCmcpMemberInfo& member) { return admit(member); },
                 .selectAudio = [this](const auto&, std::uint32_t count) { wishes.note("audio " + numberOf(count)); }},
       .identity = {{"technology", "loopback"}},
       .clock = std::make_shared<ManualClock>()}};
  std::list<Person> people;

 private:
  ZarScipResultCode admitSession() {
    router.setSilent(sessions++ == silentSession);
    return ZarScipResultCode::Ok;
  }

  loopback::Admission admit(const ZarCmcpMemberInfo& member) const {
    const auto place = portal.seatAt(member.name);
    if (!place || place->conferenceId != member.conference) return {.verdict = Verdict::Reject};
    return {.result = admission,
            .verdict = verdict,
            .endpointId = place->endpoint,
            .userId = place->userId(),
            .clientType = place->entityId == "0" ? ZarCsClientType::Guest : ZarCsClientType::None,
            .clearance = place->isOwner ? ZarCsClearance::Owner : ZarCsClearance::None};
  }
};

}  // namespace test
