// Searches for users and rooms, as requests to the portal. Each completion holds its own request, so there is no state.
#pragma once

#include <memory>

#include "zar/portal/directory.h"
#include "zar/portal/plugin/contacts.h"
#include "zar/records/search.h"

ZarSearchRecord ZarPortalUserRecordOf(const ZarPortalEntity& entity, std::int64_t now);
/// A member stands for their personal room.
ZarSearchRecord ZarPortalRoomRecordOf(const ZarPortalEntity& entity);
/// The little that a guest learns of the room.
ZarSearchRecord ZarPortalGuestRoomRecordOf(const ZarPortalEntity& entity);

/// False when the portal can't answer a request of this shape, or the session doesn't take it. After true the callback
/// is called once. A user who is looked up by "uid" is shown to `contacts`.
bool ZarPortalSearchManagementSendRequest(ZarPortalSession& session, std::weak_ptr<ZarPortalContactManagement> contacts,
                                          const ZarSimpleSearchRequest& request, ZarPortalPage page);
bool ZarPortalSearchManagementSendRequestAdvanced(ZarPortalSession& session, const ZarSearchRequest& request,
                                                  ZarPortalPage page);
