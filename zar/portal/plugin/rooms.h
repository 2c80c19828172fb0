// What the portal service expects of its room half, and what that gets from the service.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "zar/portal/plugin/contacts.h"
#include "zar/portal/session.h"
#include "zar/service/signalingservice.h"

struct ZarPortalRoomsContext {
  std::shared_ptr<ZarPortalSession> session{};
  std::shared_ptr<ZarPortalContactManagement> contacts{};
  /// For invitations. Never null; once the service is stopped, one that does nothing.
  std::function<std::shared_ptr<ZarSignalingListener>()> listener{};
};

/// The memberships of one service. It is the session's room listener. No lock is held when it is called.
class ZarPortalRooms : public ZarPortalRoomListener {
 public:
  virtual std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room) = 0;
  virtual std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId) = 0;
  virtual std::shared_ptr<ZarRoomMembership> createCall(const ZarContact& callee) = 0;
  virtual std::optional<ZarPortalEntity> entity(const std::string& roomKey) = 0;
  virtual void setUseSignalingUriAsParticipantId(bool uses) = 0;
  /// In the current conference; empty when nobody there has that id.
  virtual std::string participantName(const std::string& id) = 0;

  /// The last interface has gone, or the machine has slept.
  virtual void connectionLost() = 0;
  /// By the user's wish or not; the service's listener hears of it afterwards.
  virtual void signedOut() = 0;
  /// For good, before the session is stopped.
  virtual void stop() = 0;
};

std::shared_ptr<ZarPortalRooms> ZarPortalRoomsConstruct(ZarPortalRoomsContext context);
