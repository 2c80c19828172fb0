#include "zar/portal/plugin/search.h"

#include <algorithm>
#include <set>

#include "zar/portal/plugin/results.h"

namespace {

using Session = ZarPortalSession;
using Status = ZarPortalStatus;
using Condition = ZarXmppAdvancedSearchFieldType;
using MakeRecord = ZarSearchRecord (*)(const ZarPortalEntity&);

constexpr ZarPortalPage kFavourites{0, 200};

ZarSearchRecord recordOf(std::initializer_list<std::pair<const char*, std::string>> fields) {
  ZarSearchRecord record;
  for (const auto& [name, value] : fields) ZarSearchRecordAdd(record, name, value);
  return record;
}

const char* flag(bool isSet) { return isSet ? "1" : "0"; }
ZarSearchRecord userRecordOf(const ZarPortalEntity& entity) { return ZarPortalUserRecordOf(entity, ZarWallClockNow()); }

ZarPortalEntitiesDone answering(ZarSearchCallback callback, MakeRecord makeRecord) {
  return [callback = std::move(callback), makeRecord](Status status, const ZarPortalEntities& list) {
    ZarSearchResult result{.count = static_cast<std::uint32_t>(std::max(list.total, 0)),
                           .status = ZarPortalSearchStatusOf(status)};
    for (const auto& entity : list.entities) result.records.push_back(makeRecord(entity));
    if (callback) callback(result);
  };
}

bool hasPersonalRooms(Session& session) {
  return ZarPortalSessionGetTenantCapabilityValue(session, "PersonalRoom") == "enabled";
}

// A completion runs on the session's own worker, so it may keep a plain reference to the session.

bool findUser(Session& session, std::weak_ptr<ZarPortalContactManagement> contacts, const std::string& id,
              ZarPortalEntitiesDone done) {
  return ZarPortalSessionGetEntityDetails(
      session, {.entityId = ZarPortalEntityId(id)}, false, [=](Status status, const ZarPortalEntity& user) {
        if (status != Status::Ok) return done(status, {});
        if (const auto alive = contacts.lock()) {
          ZarPortalContactManagementUpdatePresence(*alive, ZarPortalUserId(user.entityId),
                                                   {ZarPortalEntityGetPresence(user)});
        }
        done(status, {.entities = {user}, .total = 1});
      });
}

ZarPortalEntities merged(ZarPortalEntities first, const ZarPortalEntities& second) {
  std::set<std::string> known;
  for (const auto& entity : first.entities) known.insert(entity.entityId);
  std::ranges::copy_if(second.entities, std::back_inserter(first.entities),
                       [&](const auto& entity) { return !known.contains(entity.entityId); });
  first.total = std::max(first.total, second.total);
  return first;
}

/// An old portal is asked twice: by name, then by e-mail address.
bool findUsers(Session& session, const std::string& text, ZarPortalPage page, ZarPortalEntitiesDone done) {
  using enum ZarPortalMemberFilter;
  if (ZarPortalSessionGetAccount(session).supportsTenantCapabilities)
    return ZarPortalSessionSearchMembers(session, text, Both, page, done);
  return ZarPortalSessionSearchMembers(session, text, ByName, page,
                                       [=, &session](Status, const ZarPortalEntities& byName) {
                                         const auto merge = [=](Status status, const ZarPortalEntities& byEmail) {
                                           done(status, merged(byName, byEmail));
                                         };
                                         if (!ZarPortalSessionSearchMembers(session, text, ByEmail, page, merge))
                                           merge(Status::InternalFailure, {});
                                       });
}

/// An old portal is asked for personal rooms by themselves, and that answer replaces the first.
bool findRooms(Session& session, const std::string& text, ZarPortalPage page, ZarPortalEntitiesDone done) {
  using enum ZarPortalRoomFilter;
  if (!hasPersonalRooms(session)) return ZarPortalSessionSearchRooms(session, text, PublicAndLegacy, page, done);
  if (ZarPortalSessionGetAccount(session).supportsTenantCapabilities)
    return ZarPortalSessionSearchRooms(session, text, All, page, done);
  return ZarPortalSessionSearchRooms(session, text, PublicAndLegacy, page,
                                     [=, &session](Status, const ZarPortalEntities& first) {
                                       if (!ZarPortalSessionSearchRooms(session, text, ByOwnerName, page, done))
                                         done(Status::InternalFailure, first);
                                     });
}

bool findFavourites(Session& session, const ZarPortalEntity& own, ZarPortalEntitiesDone done) {
  const bool withPersonal = hasPersonalRooms(session);
  return ZarPortalSessionSearchMyContacts(
      session, "", std::nullopt, kFavourites, [=](Status status, ZarPortalEntities list) {
        if (!withPersonal)
          std::erase_if(list.entities,
                        [](const auto& entity) { return entity.entityType == ZarPortalEntityType::Member; });
        if (withPersonal && status == Status::Ok) list.entities.insert(list.entities.begin(), own);
        done(status, list);
      });
}

/// Null unless the tree begins with a plain condition.
const Condition* firstCondition(const ZarXmppAdvancedSearchFindType& find) {
  return std::visit(
      []<class Root>(const Root& root) -> const Condition* {
        if constexpr (std::is_same_v<Root, Condition>) {
          return &root;
        } else if constexpr (requires { root.conditions; }) {
          return root.conditions.empty() ? nullptr : std::get_if<Condition>(&root.conditions.front());
        }
        return nullptr;
      },
      find.condition);
}

}  // namespace

ZarSearchRecord ZarPortalUserRecordOf(const ZarPortalEntity& entity, std::int64_t now) {
  auto record = recordOf(
      {{"jid", ZarPortalUserId(entity.entityId)}, {"FN", entity.displayName}, {"NICKNAME", entity.displayName}});
  if (!entity.emailAddress.empty()) ZarSearchRecordAdd(record, "EMAIL", entity.emailAddress);
  ZarSearchRecordAdd(record, "TEL", entity.extension);
  ZarSearchRecordAdd(record, "PRESENCE", std::to_string(static_cast<int>(ZarPortalEntityGetPresence(entity))));
  ZarSearchRecordAdd(record, "TIMESTAMP", std::to_string(now));
  return record;
}

ZarSearchRecord ZarPortalRoomRecordOf(const ZarPortalEntity& entity) {
  const bool isPersonal = entity.roomType == "personal";
  const bool isLegacy = entity.roomType == "legacy" || entity.entityType == ZarPortalEntityType::Legacy;
  return recordOf({{"id", entity.entityId},
                   {"type", isPersonal || entity.entityType == ZarPortalEntityType::Member ? "PERSONAL"
                            : isLegacy                                                     ? "LEGACY"
                                                                                           : "TOPIC"},
                   {"name", isPersonal ? entity.ownerName : entity.displayName},
                   {"language", ZarPortalEntityGetLanguageText(entity)},
                   {"subject", entity.description},
                   {"public", "1"},
                   {"favorite", flag(entity.isInMyContacts)},
                   {"owner", ZarPortalUserId(entity.ownerId)},
                   {"passwordProtected", flag(entity.hasPin)},
                   {"roleChangeAllowed", flag(entity.hasModeratorPin)},
                   {"membersOnly", flag(entity.isLocked)},
                   {"maxParticipants", std::to_string(ZarPortalEntityGetMaxUsers(entity))},
                   {"extension", entity.extension}});
}

ZarSearchRecord ZarPortalGuestRoomRecordOf(const ZarPortalEntity& entity) {
  return recordOf({{"id", entity.entityId},
                   {"name", entity.displayName},
                   {"language", ZarPortalEntityGetLanguageText(entity)},
                   {"subject", entity.description},
                   {"public", "1"},
                   {"favorite", flag(entity.isInMyContacts)},
                   {"type", "TOPIC"},
                   {"owner", std::string(kZarPortalGuestPrefix)},
                   {"passwordProtected", flag(entity.hasPin)},
                   {"roleChangeAllowed", flag(entity.hasModeratorPin)},
                   {"membersOnly", flag(entity.isLocked)}});
}

bool ZarPortalSearchManagementSendRequest(Session& session, std::weak_ptr<ZarPortalContactManagement> contacts,
                                          const ZarSimpleSearchRequest& request, ZarPortalPage page) {
  if (request.fields.empty() || request.searchType == ZarSearchType::Message) return false;
  const auto& [name, value] = request.fields.front();
  if (request.searchType != ZarSearchType::User) {
    return ZarPortalSessionSearchRooms(session, value, ZarPortalRoomFilter::PublicAndLegacy, page,
                                       answering(request.callback, ZarPortalRoomRecordOf));
  }
  auto done = answering(request.callback, userRecordOf);
  return name == "uid" ? findUser(session, std::move(contacts), value, std::move(done))
                       : findUsers(session, value, page, std::move(done));
}

bool ZarPortalSearchManagementSendRequestAdvanced(Session& session, const ZarSearchRequest& request,
                                                  ZarPortalPage page) {
  const Condition* const first = firstCondition(request.find);
  if (!first) return false;
  const auto account = ZarPortalSessionGetAccount(session);
  const bool isMember = account.myEntity.has_value(), isKnown = isMember || account.guest;
  const auto& name = first->name;

  if (request.searchType == ZarSearchType::User) {
    if (!(name == "name" && isMember) && !(name == "mail" && isKnown)) return false;
    const auto filter = name == "mail" ? ZarPortalMemberFilter::ByEmail : ZarPortalMemberFilter::ByName;
    return ZarPortalSessionSearchMembers(session, first->value, filter, page,
                                         answering(request.callback, userRecordOf));
  }
  if (request.searchType != ZarSearchType::Room) return false;
  auto done = answering(request.callback, account.guest ? ZarPortalGuestRoomRecordOf : ZarPortalRoomRecordOf);
  if (!std::holds_alternative<Condition>(request.find.condition))
    return findRooms(session, first->value, page, std::move(done));
  if ((name == "joined" || name == "favorite") && isMember)
    return findFavourites(session, *account.myEntity, std::move(done));
  return name == "ROOM_KEY" && isKnown && ZarPortalSessionGetEntityByRoomKey(session, first->value, std::move(done));
}
