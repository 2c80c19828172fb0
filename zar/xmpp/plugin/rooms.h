// The memberships of one sign-in to an XMPP server. It takes what the stream brings from rooms.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/timer/clock.h"
#include "zar/service/membership.h"
#include "zar/service/signalingservice.h"
#include "zar/xmpp/plugin/contacts.h"
#include "zar/xmpp/plugin/discovery.h"
#include "zar/xmpp/session/jinglesession.h"
#include "zar/xmpp/stream/stream.h"

struct ZarCmcpSignalingStack;

struct ZarXmppRoomsContext {
  std::shared_ptr<ZarXmppStream> stream{};
  std::shared_ptr<ovra5::Clock> clock{};
  std::string displayName{};
  std::shared_ptr<ZarXmppDiscovery> discovery{};
  std::shared_ptr<ZarXmppContacts> contacts{};
  std::shared_ptr<ZarJingleSessions> sessions{};
  std::shared_ptr<ZarCmcpSignalingStack> control{};
  /// Never null; once the service is stopped, one that does nothing.
  std::function<std::shared_ptr<ZarSignalingListener>()> listener{};
  /// Where this computer is, if that is known.
  std::function<std::optional<ZarGeoCoords>()> location{};
};

/// No lock is held when it is called. True means that what the stream has received was for a room.
class ZarXmppRooms {
 public:
  virtual ~ZarXmppRooms() = default;

  /// `service`: the address of the rooms' service, for a room id without one.
  virtual std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room,
                                                              const std::string& service) = 0;
  virtual std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId,
                                                                    const std::string& service) = 0;

  virtual bool messageReceived(const ZarXmppMessage& message) = 0;
  virtual bool presenceReceived(const ZarXmppPresence& presence) = 0;
  virtual bool requestReceived(const ZarXmppIq& request) = 0;
  /// True when it comes from a room, or from the administration while the user is in one.
  virtual bool moderationReceived(const std::string& from, const std::string& topic, const std::string& text) = 0;

  /// After an interruption.
  virtual void connectionRestored() = 0;
  /// For good. The rooms' listeners hear nothing of it, but the service's does.
  virtual void signedOut() = 0;
};

std::shared_ptr<ZarXmppRooms> ZarXmppRoomsConstruct(ZarXmppRoomsContext context);
