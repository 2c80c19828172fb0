// The portal's users and rooms as entities, and the requests that differ for guests. All are commands (see session.h).
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "zar/portal/session.h"

/// One page of a list.
struct ZarPortalEntities {
  std::vector<ZarPortalEntity> entities{};
  std::int32_t total = 0;                    ///< of the whole list
  std::optional<std::int32_t> recorderId{};  ///< with the participants of a conference that is being recorded
};

struct ZarPortalPage {
  std::int32_t start = 0, limit = 0;
};

/// After a failure the page is empty, and the entity is the one that was asked for.
using ZarPortalEntitiesDone = std::function<void(ZarPortalStatus, const ZarPortalEntities&)>;
using ZarPortalEntityDone = std::function<void(ZarPortalStatus, const ZarPortalEntity&)>;

enum class ZarPortalMemberFilter { ByName, ByEmail, Both };
enum class ZarPortalRoomFilter { PublicAndLegacy, ByOwnerName, All };

bool ZarPortalSessionSearchMembers(ZarPortalSession& session, std::string query, ZarPortalMemberFilter filter,
                                   ZarPortalPage page, ZarPortalEntitiesDone done);
bool ZarPortalSessionSearchRooms(ZarPortalSession& session, std::string query, ZarPortalRoomFilter filter,
                                 ZarPortalPage page, ZarPortalEntitiesDone done);
/// Without a type: entities of every type. Where members have personal rooms, they count as rooms too. A gateway has no
/// contacts: false.
bool ZarPortalSessionSearchMyContacts(ZarPortalSession& session, std::string query,
                                      std::optional<ZarPortalEntityType> type, ZarPortalPage page,
                                      ZarPortalEntitiesDone done);

/// Looks the entity up by its id; the details bring its thumbnail. One whose id begins with "Scheduled_" comes back as
/// it is. A gateway has no directory: false.
bool ZarPortalSessionGetEntityDetails(ZarPortalSession& session, ZarPortalEntity entity, bool withDetails,
                                      ZarPortalEntityDone done);
/// A guest gets the room of the login, or InvalidAuthentication for another key.
bool ZarPortalSessionGetEntityByRoomKey(ZarPortalSession& session, std::string roomKey, ZarPortalEntitiesDone done);

/// A limit of 0 means 20. A guest among them has the entity id "0".
bool ZarPortalSessionGetLectureModeParticipants(ZarPortalSession& session, std::string conferenceId, std::string query,
                                                ZarPortalPage page, std::string moderatorPin,
                                                ZarPortalEntitiesDone done);
bool ZarPortalSessionSetHandRaised(ZarPortalSession& session, bool isRaised, ZarPortalDone done);
/// `invitee` is "User_" and an entity id, or "dial:" and a number; anything else ends with InternalFailure.
bool ZarPortalSessionInviteToConference(ZarPortalSession& session, std::string conferenceId, std::string invitee,
                                        std::string moderatorPin, ZarPortalDone done);

bool ZarPortalSessionCreatePublicRoom(ZarPortalSession& session, std::string name, ZarPortalEntityDone done);

struct ZarPortalTestCallRoom {
  std::string extension{}, roomKey{}, roomUrl{};
};
bool ZarPortalSessionCreateTestCallRoom(ZarPortalSession& session,
                                        std::function<void(ZarPortalStatus, const ZarPortalTestCallRoom&)> done);

/// `done` is called only when the portal has such a page and names it.
bool ZarPortalSessionGetChangePasswordHtmlUrl(ZarPortalSession& session, std::function<void(const std::string&)> done);

// ---- Called by tests alone ----

/// Without a type: entities of every type.
bool ZarPortalSessionSearch(ZarPortalSession& session, std::string query, std::optional<ZarPortalEntityType> type,
                            ZarPortalPage page, ZarPortalEntitiesDone done);

/// Needs no login.
bool ZarPortalSessionGetEntityDetailsByRoomKey(ZarPortalSession& session, std::string roomKey,
                                               ZarPortalEntityDone done);
bool ZarPortalSessionGetOwnRooms(ZarPortalSession& session, ZarPortalEntitiesDone done);
bool ZarPortalSessionGetRooms(ZarPortalSession& session, std::string ownerId, ZarPortalEntitiesDone done);
bool ZarPortalSessionGetRoomParticipants(ZarPortalSession& session, std::string conferenceId,
                                         ZarPortalEntitiesDone done);
