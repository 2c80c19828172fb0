// Inviting others, and making, deleting and remembering rooms on the portal.
#include "base/tables/lookup.h"
#include "zar/portal/plugin/membership_impl.h"
#include "zar/portal/requests.h"

namespace {

using Status = ZarPortalStatus;

ZarRoomInviteResult inviteResultOf(Status status) {
  using enum ZarRoomInviteResult;
  constexpr std::pair<Status, ZarRoomInviteResult> kRows[] = {
      {Status::Ok, Ok},
      {Status::InvalidAuthentication, Unauthorized},
      {Status::ControlMeetingFault, Unauthorized},
      {Status::RoomFull, RoomFull},
      {Status::InviteFailed, ServerError},
      {Status::InviteeNotOnline, UserUnavailable},
  };
  return ZarLookUp(status, MiscError, kRows);
}

ZarRoomCreateResult createResultOf(Status status) {
  using enum ZarRoomCreateResult;
  constexpr std::pair<Status, ZarRoomCreateResult> kRows[] = {{Status::Ok, Ok},
                                                              {Status::InvalidAuthentication, Unauthorized},
                                                              {Status::RoomExists, DuplicateName},
                                                              {Status::RoomLimitReached, LimitReached}};
  return ZarLookUp(status, MiscRemoteError, kRows);
}

ZarRoomDeleteResult deleteResultOf(Status status) {
  using enum ZarRoomDeleteResult;
  constexpr std::pair<Status, ZarRoomDeleteResult> kRows[] = {{Status::Ok, Ok},
                                                              {Status::InvalidAuthentication, Unauthorized}};
  return ZarLookUp(status, MiscError, kRows);
}

std::string roomKeyOf(const std::string& url) {
  constexpr std::string_view kMark = "key=";
  const auto mark = url.find(kMark);
  return url.substr(mark != std::string::npos ? mark + kMark.size() : url.rfind('/') + 1);
}

}  // namespace

bool ZarPortalMembership::invite(const std::vector<std::string>& userIds) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isDead()) return false;
  bool allPosted = true;
  for (const std::string& user : userIds) {
    allPosted &= ZarPortalSessionInviteToConference(portal(), entity_.entityId, user, moderatorPin_,
                                                    locked([user](Self& self, Status status) {
                                                      if (status == Status::ControlMeetingFault)
                                                        self.setSelfAsModerator(false);
                                                      self.tell(&Listener::inviteResult, user, inviteResultOf(status));
                                                    }));
  }
  return allPosted;
}

bool ZarPortalMembership::cancelInvite(const std::string& userId) {
  const std::string callee =
      userId.starts_with(kZarPortalDialPrefix) ? userId.substr(kZarPortalDialPrefix.size()) : ZarPortalEntityId(userId);
  const std::lock_guard guard(lock_);
  return !isDead() && ZarPortalSessionPost(portal(), ZarPortalUserProtocolCancelOutboundCallRequest{
                                                         entity_.entityId, callee, moderatorPin_});
}

bool ZarPortalMembership::rejectInvitation() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isDead() || !isRinging()) return false;
  endRing();
  ZarPortalSessionRejectCall(portal());
  return true;
}

ZarRoomProperties ZarPortalMembership::knownProperties() const {
  const std::lock_guard guard(lock_);
  ZarRoomProperties known = properties_;
  known.id = entity_.entityId;
  return known;
}

bool ZarPortalMembership::createRoom() {
  const std::lock_guard guard(lock_);
  if (isDead()) return false;
  if (properties_.type == ZarRoomType::TestCallPersonal) {
    return ZarPortalSessionCreateTestCallRoom(portal(),
                                              locked([](Self& self, Status status, const ZarPortalTestCallRoom& room) {
                                                self.findCreatedRoom(status, room.roomUrl);
                                              }));
  }
  if (properties_.type != ZarRoomType::Scheduled)
    return ZarPortalSessionCreatePublicRoom(portal(), properties_.name.value_or(entity_.displayName),
                                            locked(&Self::onRoomCreated));

  const bool hasDuration = properties_.schedule && !properties_.schedule->duration.empty();
  return ZarPortalSessionPost(
      portal(), ZarPortalUserProtocolCreateScheduledRoomRequest{hasDuration ? 0 : 1, entity_.hasPin, true},
      locked([](Self& self, Status status, const auto* room) {
        if (room) {
          self.properties_.roomUrl = room->roomURL;
          self.properties_.invitation = {room->inviteContent, room->inviteSubject.value_or(""),
                                         room->htmlContent.value_or("")};
          self.wasInviteContentAsked_ = true;
        }
        self.findCreatedRoom(status, room ? room->roomURL : "");
      }));
}

void ZarPortalMembership::findCreatedRoom(Status status, const std::string& url) {
  if (status != Status::Ok) return onRoomCreated(status, {});
  const auto found = locked([url](Self& self, Status answer, const ZarPortalEntities& page) {
    if (page.entities.empty()) return self.onRoomCreated(answer == Status::Ok ? Status::EntityNotFound : answer, {});
    ZarPortalEntity room = page.entities.front();
    if (room.roomUrl.empty()) room.roomUrl = url;
    self.properties_.membersOnly = false;
    self.onRoomCreated(answer, room);
  });
  if (!ZarPortalSessionGetEntityByRoomKey(portal(), roomKeyOf(url), found)) onRoomCreated(Status::InternalFailure, {});
}

void ZarPortalMembership::onRoomCreated(Status status, const ZarPortalEntity& entity) {
  if (status == Status::Ok) setEntity(entity);
  tell(&Listener::created, createResultOf(status));
}

bool ZarPortalMembership::deleteRoom() {
  const std::lock_guard guard(lock_);
  return !isDead() && ZarPortalSessionPost(portal(), ZarPortalUserProtocolDeleteRoomRequest{entity_.entityId},
                                           ZarPortalStatusOnly(locked([](Self& self, Status status) {
                                             const auto host = self.host_.lock();
                                             if (host && status == Status::Ok) host->rekey(self.shared_from_this(), "");
                                             self.tell(&Listener::deleteResult, deleteResultOf(status));
                                           })));
}

bool ZarPortalMembership::setFavorite(bool favorite) {
  const std::lock_guard guard(lock_);
  if (isDead()) return false;
  const auto done = ZarPortalStatusOnly(locked([favorite](Self& self, Status status) {
    self.tell(&Listener::favoriteResult, favorite, ZarPortalChangeResultOf(status));
  }));
  return favorite
             ? ZarPortalSessionPost(portal(), ZarPortalUserProtocolAddToMyContactsRequest{entity_.entityId}, done)
             : ZarPortalSessionPost(portal(), ZarPortalUserProtocolRemoveFromMyContactsRequest{entity_.entityId}, done);
}
