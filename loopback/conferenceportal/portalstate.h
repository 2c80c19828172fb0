// All that the conferencing portal knows. One mutex guards it; what it wants to tell endpoints waits in `outbox`.
#pragma once

#include <list>

#include "loopback/conferenceportal/conferenceportal.h"
#include "zar/vcap/vcap20.xsd.h"

namespace loopback::conferenceportal {

using Account = ConferencePortal::Account;
using Room = ConferencePortal::Room;
using Seat = ConferencePortal::Seat;
using Conduct = ConferencePortal::Conduct;

/// One sign-in, of a member or a guest.
struct Login {
  std::string name{};
  std::string accountId{};  ///< empty for a guest
  std::string guestId{}, guestName{}, guestRoomId{};
  std::string accessKey{}, token{};  ///< a gateway has neither
  std::string endpoint{}, challenge{};
  bool isBound = false;
  std::string ringingRoomId{};
  std::string caller{};  ///< the endpoint that waits for the answer to a direct call
};

/// Thrown by whatever refuses a request.
struct Fault {
  std::string kind, text;
};
struct Unauthorized {};

struct PortalState {
  /// The answer is handed to `answered` under the lock.
  struct Outgoing {
    std::string endpoint;
    ZarCsEmcpParserCommands::Command command;
    std::function<void(PortalState&)> answered{};
  };
  struct Place {
    Seat seat;
    /// An endpoint says that it is idle just before it asks to join, and that may arrive later than the request. It
    /// means a leave only after the endpoint has answered the manager's JoinConf.
    bool isEntered = false;
  };

  // ---- portalstate.cpp

  std::string nextId() { return std::to_string(++lastId); }
  std::string addAccount(Account account);
  void forgetOldestVisitor();
  std::string addRoom(Room room);
  Login& addLogin(const std::string& accountId);
  Login* loginAt(const std::string& endpoint);
  /// Whom the value of an Authorization header stands for. A password makes a new login when asked to.
  Login& authenticate(const std::string& authorization, bool beginsLogin = false);
  /// The id may also be the room's conference number.
  std::string roomIdOf(const std::string& id) const;
  std::string roomIdByKey(const std::string& key) const;
  std::string conferenceIdOf(const std::string& roomId) const;
  std::string managerAddress() const;
  std::vector<Seat*> seatsIn(const std::string& roomId);

  /// Checks the room's rules, and has the manager name the router.
  void join(const Login& login, const std::string& roomId, const std::string& pin);
  void seat(const Login& login, const std::string& roomId);
  void sendJoin(const std::string& endpoint);
  void remove(const std::string& endpoint);
  void ring(Login& login, const std::string& source, const std::string& roomId, const std::string& inviterId);
  void endRing(Login& login, ZarCsEmcpParserLastRingReasonType end);
  void send(const std::string& endpoint, VCAP20RequestMessage::Payload request);
  void sendLecture(const Seat& seat);

  // What the manager reports.
  void onRunning(const std::string& endpoint, const std::string& address);
  void onAppEvent(const std::string& endpoint, const std::string& event);
  void onChanged(const std::string& endpoint, const ZarCsEmcpParserEndpointStatusType& status);
  void onExit(const std::string& endpoint);

  Conduct conduct;
  std::string host, ownManager;  ///< "127.0.0.1:port"
  bool isManagerPlain = false;
  std::uint32_t lastId = 100;
  std::map<std::string, Account> accounts;
  std::list<std::string> visitors;  ///< the accounts for one visit, the oldest first
  std::map<std::string, Room> rooms;
  std::list<Login> logins;                                                             ///< the newest first
  std::map<std::string, std::string> addresses;                                        ///< of the endpoints at a router
  std::map<std::string, Place> places;                                                 ///< by endpoint
  std::list<std::pair<std::string, ZarCsEmcpParserEndpointStatusType>> announcements;  ///< with their endpoints
  std::vector<Outgoing> outbox;
  std::vector<std::string> changedRecordings;  ///< room ids, which wait like the outbox
};

/// In soapservices.cpp and jsonservices.cpp. They throw Fault or Unauthorized.
Answer answerSoap(PortalState& state, const Request& request);
Answer answerJson(PortalState& state, const Request& request);
std::string makeSamlKey(PortalState& state, const std::string& accountId);

}  // namespace loopback::conferenceportal
