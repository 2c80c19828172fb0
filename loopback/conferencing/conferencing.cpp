/*
 * Runs a portal, a relay and a router with its media as one set of servers, and connects them. A
 * grant puts an account and, when needed, a room into the portal; the router admits a session or a
 * member only if the portal has a seat at its address. Steering goes from the router to the media,
 * while sources and selections come back as events. Lookups by seat go from the seat to the
 * member's address at the router, and from there to the media.
 */
#include "loopback/conferencing/conferencing.h"

#include <map>
#include <mutex>

#include "base/bytes/random.h"
#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "base/zartask/callbackgate.h"
#include "loopback/router/media/steering.h"
#include "zar/conferenceserver/tls/tlstransport.h"

namespace loopback {
namespace {

constexpr unsigned kSocketThreads = 2;
constexpr std::size_t kSecretLength = 20;

ZarCsTlsSettings tlsWith(const Credentials& certificate) {
  return {.certificateFile = certificate.certificateFile, .privateKeyFile = certificate.keyFile};
}

}  // namespace

struct Conferencing::Parts {
  struct KnownRoom {
    std::string id, key;
  };

  // Initialization follows the order of the fields below, so the engine exists before the
  // transports made from it, and the media before the router that steers it.
  Parts(const Credentials& certificate, const std::shared_ptr<ZarTransport>& mediaUdp)
      : mediaTransport(std::make_shared<FaultyTransport>(mediaUdp ? mediaUdp : ZarUdpTransportConstruct(engine))),
        relay(tlsWith(certificate)),
        portal({.certificate = certificate}),
        media({.environment = {.clock = clock},
               .addresses = {{{mediaTransport, host(), 0, nullptr}, 0}},
               .events = mediaEvents()}),
        router({.addresses = {{ZarCsTlsTransportConstruct(ZarTcpTransportConstruct(engine)), host(), 0,
                               ZarCsTlsSettingsShare(tlsWith(certificate))}},
                .owner = routerOwner(),
                .clock = clock}) {
    // The portal is constructed before the router, whose address is known only now, so both
    // addresses are filled in afterwards.
    portal.change([&](ConferencePortal::Conduct& conduct) {
      conduct.routerAddress = router.uri();
      conduct.relayAddress = host() + ':' + std::to_string(relay.port());
    });
  }

  ~Parts() {
    // The hook points to the Conferencing that is ending, so it is taken out first. The meetings
    // must therefore outlive this object.
    if (served) served->with([](State& state) { state.grantMedia = nullptr; });
    toRouter.close();
  }

  /// The router's signalling is destroyed before its media, whose events may still come until then: hence the gate.
  MediaRouterEvents mediaEvents() {
    return {.sources =
                [this](const std::string& address, const std::vector<ZarSourceDescription>& sources) {
                  // Once the destructor has closed the gate there is no pass, and a late event is
                  // dropped before it touches the router.
                  if (const auto pass = toRouter.enter()) router.setSources(address, sources);
                },
            .selection =
                [this](const std::string& address, const std::vector<std::string>& selected) {
                  if (const auto pass = toRouter.enter()) router.setSelection(address, selected);
                }};
  }

  RouterOwner routerOwner() {
    RouterOwner owner = steeringOf(media);
    // Only the address is given here, so a seat in any conference will do; `admit` compares the
    // conference.
    owner.admitSession = [this](const std::string& address) {
      return portal.seatAt(address) ? ZarScipResultCode::Ok : ZarScipResultCode::PermissionDenied;
    };
    owner.admitMember = [this](const ZarCmcpMemberInfo& member) { return admit(member); };
    return owner;
  }

  // A seat in conference A doesn't open conference B. Endpoint, user and rights come from the
  // seat, not from what the member says of itself.
  Admission admit(const ZarCmcpMemberInfo& member) {
    const auto seat = portal.seatAt(member.name);
    if (!seat || seat->conferenceId != member.conference) return {.verdict = Admission::Verdict::Reject};
    return {.endpointId = seat->endpoint,
            .userId = seat->userId(),
            .clientType = seat->entityId == "0" ? ZarCsClientType::Guest : ZarCsClientType::None,
            .clearance = seat->isOwner ? ZarCsClearance::Owner : ZarCsClearance::None};
  }

  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct(kSocketThreads);
  const std::shared_ptr<FaultyTransport> mediaTransport;
  // Not owned, and null until `serve` is called.
  Meetings* served = nullptr;

  std::mutex mutex;
  int accounts = 0;
  std::map<std::string, KnownRoom> rooms;  ///< by name

  ZarCallbackGate toRouter;
  Relay relay;
  ConferencePortal portal;
  MediaRouter media;
  Router router;
};

Conferencing::Conferencing(const Credentials& certificate, std::shared_ptr<ZarTransport> mediaUdp)
    : parts_(std::make_unique<Parts>(certificate, mediaUdp)) {}
Conferencing::~Conferencing() = default;

// The first grant for a room name adds the room and gives out visitor1; a second gives visitor2,
// with the same room key but its own password. The lock is held throughout, so two first grants
// for one name can't both add the room.
MediaAccess Conferencing::grant(const std::string& displayName, const std::string& roomName, bool isForOneVisit) {
  auto& portal = parts_->portal;
  const std::lock_guard lock(parts_->mutex);
  auto& room = parts_->rooms[roomName];
  if (room.id.empty()) {
    room.key = ZarRandomText(kSecretLength);
    room.id = portal.addRoom({.key = room.key, .name = roomName});
  }
  const MediaAccess access{.portalAddress = "https://" + portal.address() + '/',
                           .user = "visitor" + std::to_string(++parts_->accounts),
                           .password = ZarRandomText(kSecretLength),
                           .roomKey = room.key};
  portal.addAccount(
      {.name = access.user, .password = access.password, .displayName = displayName, .isForOneVisit = isForOneVisit});
  return access;
}

void Conferencing::serve(Meetings& meetings) {
  parts_->served = &meetings;
  meetings.with([this](State& state) {
    state.grantMedia = [this](const Visitor& visitor, const Room& room) {
      // The meeting room's id is the room name here, so visitors of one meeting end up in the same
      // room.
      return grant(visitor.displayName, room.id, true);
    };
  });
}

std::vector<ConferencePortal::Seat> Conferencing::seats(const std::string& roomName) const {
  const std::lock_guard lock(parts_->mutex);
  const auto room = parts_->rooms.find(roomName);
  return room == parts_->rooms.end() ? std::vector<ConferencePortal::Seat>() : parts_->portal.seats(room->second.id);
}

// The router lists members by address, so the portal is asked who sits at each, and the endpoint
// decides. An address that has lost its seat is passed over.
std::optional<std::string> Conferencing::routerMember(const ConferencePortal::Seat& seat) const {
  for (const auto& address : parts_->router.members(seat.conferenceId)) {
    if (const auto found = parts_->portal.seatAt(address); found && found->endpoint == seat.endpoint) return address;
  }
  return std::nullopt;
}

MediaCounts Conferencing::counts(const ConferencePortal::Seat& seat) const {
  // A seat without a member at the router gets default counts, not an error.
  const auto address = routerMember(seat);
  return address ? parts_->media.counts(*address) : MediaCounts{};
}

bool Conferencing::forge(const ConferencePortal::Seat& seat, ZarSourceType type, const ZarCodec& codec,
                         ZarRtpPacket packet) {
  const auto address = routerMember(seat);
  if (address) parts_->media.forge(*address, type, codec, std::move(packet));
  return address.has_value();
}

ConferencePortal& Conferencing::portal() { return parts_->portal; }
Relay& Conferencing::relay() { return parts_->relay; }
Router& Conferencing::router() { return parts_->router; }
FaultyTransport& Conferencing::mediaTransport() { return *parts_->mediaTransport; }

}  // namespace loopback
