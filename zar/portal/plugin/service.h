// The signalling service of a conferencing portal.
//
//   auto service = ZarPortalServiceCreate({.portal = "host:port", .endpoint = id}, credentials);
//   service->setListener(listener);
//   service->logIn();
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "zar/portal/entity.h"
#include "zar/portal/settings.h"
#include "zar/service/signalingservice.h"

class ZarPortalService : public ZarSignalingService {
 public:
  /// Appends to `clientInfo` and `endpointFeatures` of the settings.
  virtual void addProductInfo(const ZarPortalInfoList& clientInfo, const ZarPortalInfoList& endpointFeatures) = 0;
  /// Memberships made from now on name participants by their conference address instead of their account.
  virtual void setUseSignalingUriAsParticipantId(bool uses) = 0;
  /// In place of the portal's first recorder; empty goes back to that.
  virtual void setRecorderPrefix(const std::string& prefix) = 0;
  /// "User_" and the entity id of who is signed in, or "Guest_" and the guest's number.
  virtual std::string userId() const = 0;
  /// A conference with one contact, whom its `getReflector` has the portal ring. Null when there is no such contact.
  virtual std::shared_ptr<ZarRoomMembership> call(const std::string& contactId) = 0;
  /// What the portal has said of a room; nothing when nobody here has a membership in it.
  virtual std::optional<ZarPortalEntity> roomEntity(const std::string& roomKey) = 0;
  /// The host of the web proxy in front of the portal; empty when there is none.
  virtual std::string webProxyHost() const = 0;
};

/// Null when the settings are refused.
std::shared_ptr<ZarPortalService> ZarPortalServiceCreate(ZarPortalSettings settings,
                                                         ZarPortalLogInCredentials credentials);
