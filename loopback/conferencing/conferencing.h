// All the servers that the conferencing stack talks to, wired together on 127.0.0.1: the portal with its endpoint
// manager, the relay, and the router with its media.
//
//   loopback::Service service;
//   loopback::Conferencing conferencing(service.certificate());
//   conferencing.serve(service.meetings());   // joining clients are sent here from now on
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "loopback/conferenceportal/conferenceportal.h"
#include "loopback/meetings.h"
#include "loopback/relay/relay.h"
#include "loopback/router/faultytransport.h"
#include "loopback/router/media/mediarouter.h"
#include "loopback/router/router.h"

namespace loopback {

/// The router lets in only those whom the portal has given a seat, and only into that seat's conference.
class Conferencing {
 public:
  /// Every server shows this certificate. Throws std::runtime_error when one can't listen. A test may give the UDP
  /// that carries the router's media.
  explicit Conferencing(const Credentials& certificate, std::shared_ptr<ZarTransport> mediaUdp = nullptr);
  ~Conferencing();

  /// A new account, and the room of this name, which is made when it is first asked for.
  MediaAccess grant(const std::string& displayName, const std::string& roomName, bool isForOneVisit = false);
  /// For as long as this lives, each visitor of these meetings is granted the meeting's room, and an account for it.
  void serve(Meetings& meetings);

  /// Those who are in the room of this name.
  std::vector<ConferencePortal::Seat> seats(const std::string& roomName) const;
  /// The address of a seat's member at the router; null when the router has none.
  std::optional<std::string> routerMember(const ConferencePortal::Seat& seat) const;
  /// What the router has counted for a seat's media.
  MediaCounts counts(const ConferencePortal::Seat& seat) const;
  /// Puts a packet into a seat's media; see `MediaRouter::forge`. False when the router doesn't know the seat.
  bool forge(const ConferencePortal::Seat& seat, ZarSourceType type, const ZarCodec& codec, ZarRtpPacket packet);

  ConferencePortal& portal();
  Relay& relay();
  Router& router();
  /// What the router's media travel on.
  FaultyTransport& mediaTransport();

 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;
};

}  // namespace loopback
