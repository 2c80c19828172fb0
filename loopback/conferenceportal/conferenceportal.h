// A conferencing portal with its endpoint manager, on ports of this machine: accounts, rooms, binding, joins, rings and
// moderation. The router is somebody else's: the portal only names it, and tells who sits where.
//
//   loopback::ConferencePortal portal;
//   portal.change([&](auto& conduct) { conduct.routerAddress = router.uri("TLS"); });
//   portal.addAccount({.name = "ann", .password = "secret"});
//   portal.addRoom({.key = "key-1", .name = "standup"});
//   ZarPortalServiceCreate({.portal = portal.address(), .authorityFile = portal.authorityFile()}, …);
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "loopback/authority/authority.h"
#include "loopback/endpointmanager/endpointmanager.h"
#include "loopback/service.h"

namespace loopback {

class ConferencePortal {
 public:
  /// Accounts and rooms are entities: each gets a number, as text.
  struct Account {
    std::string name{}, password{};
    std::string displayName{};  ///< empty: the name
    std::string email{};
    std::string type = "Normal";  ///< "Admin" and "Operator" may moderate every room
    std::string extData{};        ///< signs the user in, where it isn't empty
    std::string thumbnail{}, thumbnailTime{};
    std::set<std::string> contacts{};  ///< entity ids
    /// Of these it keeps a thousand. The oldest that has no seat makes room for a new one.
    bool isForOneVisit = false;
  };

  struct Room {
    std::string key{}, name{};
    std::string ownerId{};
    std::string pin{}, moderatorPin{};
    bool isLocked = false, isFull = false, isDisabled = false;
    std::uint32_t conferenceNumber = 0;  ///< what the manager calls it; 0: its entity id
    bool isLecture = false;
    std::string presenter{};  ///< a seat's participantID
    bool isRecorded = false, isRecordingPaused = false, isWebcast = false;
  };

  /// An endpoint in a conference.
  struct Seat {
    std::string endpoint{};
    std::string address{};  ///< the manager's ParticipantId: its address at the router, without scheme and transport
    std::string roomId{}, conferenceId{};
    std::string participantId{};  ///< the portal's, which moderation goes by. A guest's is the guest's number.
    std::string entityId{};       ///< "0" for a guest
    std::string displayName{};
    bool isOwner = false, isAdmin = false;
    bool audio = true, video = true, isHandRaised = false;

    /// As the router's table of participants has it.
    std::string userId() const { return "x:" + participantId + ':' + entityId; }
  };

  /// How it behaves; a test changes that at any time.
  struct Conduct {
    enum class Bind { Normal, Never, Unacknowledged, Refused };

    std::string version = "portal-3.4.13(1)";
    std::map<std::string, bool> features = {{"OpusAudio", true}, {"SDK220", true}, {"VP9", false}};
    std::string loginType = "PORTAL";
    std::string cardHolder{};  ///< the name of the account that an access card signs in
    std::vector<std::string> recorders = {"100"};
    std::optional<std::string> managerAddress{};  ///< in place of its own manager's "vmaddress"; empty: none
    std::string relayAddress{};                   ///< "host:port"
    bool relayUsesTls = true;
    Bind bind = Bind::Normal;

    std::string routerAddress = "scip:127.0.0.1:1;transport=TLS";
    std::uint32_t minMediaPort = 50000, maxMediaPort = 65535;
    bool alwaysUsesRelay = false;
    bool holdsJoins = false;  ///< the manager names the router only at `sendJoin`
  };

  struct Options {
    std::optional<Credentials> certificate{};  ///< none: it makes an authority of its own
    bool isWebPlain = false, isManagerPlain = false;
    /// Without a lock, on a thread of the portal: for the router's table of recorders.
    std::function<void(const std::string& conferenceId, const Room&)> recordingChanged{};
  };

  /// `own` gives the portal's own answer, and does what goes with it.
  using Script = std::function<Answer(const Request& request, const std::function<Answer()>& own)>;

  ConferencePortal() : ConferencePortal(Options()) {}
  explicit ConferencePortal(Options options);
  ~ConferencePortal();

  std::string address() const;        ///< "127.0.0.1:port"
  std::string authorityFile() const;  ///< empty when it was given a certificate
  const Credentials& certificate() const;
  EndpointManager& manager();

  void change(const std::function<void(Conduct&)>& edit);
  /// Both give the entity id.
  std::string addAccount(Account account);
  std::string addRoom(Room room);
  /// Nobody is told. They throw std::out_of_range for an unknown id.
  void changeAccount(const std::string& id, const std::function<void(Account&)>& edit);
  void changeRoom(const std::string& id, const std::function<void(Room&)>& edit);
  Room room(const std::string& id) const;
  /// What an identity provider would hand this user.
  std::string samlKey(const std::string& accountId);

  std::vector<Seat> seats(const std::string& roomId) const;
  /// By the address at the router, with or without "scip:" and transport.
  std::optional<Seat> seatAt(const std::string& address) const;
  bool isBound(const std::string& endpoint) const;
  /// What an endpoint has told the manager of its doings, in order.
  std::vector<ZarCsEmcpParserEndpointStatusType> announcements(const std::string& endpoint) const;

  // What the manager does on request.
  void sendJoin(const std::string& endpoint);
  void remove(const std::string& endpoint);
  void unbind(const std::string& endpoint);
  /// "Conf: name" or "Call: name". Without an inviter it is a call from outside, which has no conference number.
  void ring(const std::string& endpoint, const std::string& source, const std::string& roomId,
            const std::string& inviterId = {});

  /// Answers a SOAP action, or a path, in place of the portal; an empty function ends that.
  void script(const std::string& actionOrPath, Script script);
  /// Status 500 with a fault such as "WrongPINFault", of the user's or the guest's service.
  static Answer fault(const std::string& kind, const std::string& text, bool ofGuestService = false);

  std::vector<Request> requests() const;  ///< the last thousand; `action` is the SOAP action, or else the path
  int connections() const;                ///< accepted by the web server so far

 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;
};

}  // namespace loopback
