// The room's properties, and what its moderators do with the others.
#include <algorithm>

#include "zar/networkservice/jsontext.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/fecc.xsd.h"
#include "zar/xmpp/plugin/membership_impl.h"
#include "zar/xmpp/plugin/roomform.h"

namespace {

using Error = ZarXmppStanzaError;
using Change = ZarRoomChangeResult;
using Affiliation = ZarXmppMucUserAffiliation;
using Role = ZarXmppMucUserRole;

Change changeResultOf(const std::optional<ZarXmppIq>& answer) {
  constexpr std::pair<std::size_t, Change> kRows[] = {
      {Error::kForbidden, Change::Unauthorized},      {Error::kNotAuthorized, Change::Unauthorized},
      {Error::kNotAllowed, Change::Unauthorized},     {Error::kResourceConstraint, Change::OutOfResources},
      {Error::kNotAcceptable, Change::NotAcceptable}, {Error::kConflict, Change::Conflict}};
  return ZarXmppAnswerGetResult(answer, kRows, Change::MiscRemoteError);
}

/// A member of a moderation request's body; empty when it is missing.
std::string readBody(const std::string& text, const char* name) {
  const ZarJsonDocument message(text);
  return ZarJsonText(ZarJsonMember(message.root, "body"), name).value_or("");
}

/// The participants who have raised their hands, from the message that tells moderators of them.
std::optional<std::vector<std::string>> raisedHandsIn(const std::string& text) {
  const ZarJsonDocument message(text);
  const picojson::value& body = ZarJsonMember(message.root, "body");
  const picojson::value& participants = ZarJsonMember(body, "participants");
  if (ZarJsonText(message.root, "category") != "moderation" || ZarJsonText(body, "entity") != "LectureMode" ||
      ZarJsonText(body, "action") != "raisedHands" || !participants.is<picojson::array>())
    return std::nullopt;
  std::vector<std::string> ids;
  for (const auto& id : participants.get<picojson::array>())
    if (id.is<std::string>()) ids.push_back(id.get<std::string>());
  return ids;
}

/// In XMPP "moderator" is a role, which is given to a nickname; all other clearances are affiliations of accounts.
ZarXmppMucAdminItem itemOf(const ZarRoomClearanceEntry& entry, const ZarMembershipParticipant* present) {
  const std::string account = present ? present->userId.value_or("") : entry.user;
  switch (entry.clearance) {
    case ZarRoomClearance::Outcast:
      return {.affiliation = Affiliation::outcast, .jid = account};
    case ZarRoomClearance::NonMember:
      if (present && present->clearance == ZarParticipantClearance::Moderator)
        return {.role = Role::participant, .nick = present->displayName};
      return {.affiliation = Affiliation::none, .jid = account};
    case ZarRoomClearance::Member:
      return {.affiliation = Affiliation::member, .jid = account};
    case ZarRoomClearance::Moderator:
      return {.role = Role::moderator, .nick = present ? present->displayName : ""};
    case ZarRoomClearance::Admin:
      return {.affiliation = Affiliation::admin, .jid = account};
    case ZarRoomClearance::Owner:
      return {.affiliation = Affiliation::owner, .jid = account};
  }
  return {};
}

}  // namespace

// ---- properties

bool ZarXmppMembership::getProperties(PropertiesCallback done) {
  const std::lock_guard guard(lock_);
  return !isDead() && done && askForProperties(std::move(done));
}

bool ZarXmppMembership::askForProperties(PropertiesCallback done) {
  using Result = ZarRoomGetPropertiesResult;
  const auto own = participants_.find(ownAddress());
  const bool isOwner = own != participants_.end() && own->second.clearance == ZarParticipantClearance::Owner;
  const auto answered = [address = address_, done](const std::optional<ZarXmppIq>& answer) {
    constexpr std::pair<std::size_t, Result> kRows[] = {{Error::kForbidden, Result::Unauthorized},
                                                        {Error::kNotAuthorized, Result::Unauthorized}};
    if (const auto result = ZarXmppAnswerGetResult(answer, kRows, Result::MiscRemoteError); result != Result::Ok)
      return done(std::nullopt, result);
    ZarRoomProperties properties;
    if (const auto* info = ZarXmppAnswerGet<ZarXmppDiscoInfoQuery>(answer))
      properties = ZarRoomPropertiesReadInfo(*info);
    if (const auto* owner = ZarXmppAnswerGet<ZarXmppMucOwnerQuery>(answer); owner && owner->form)
      ZarRoomPropertiesReadForm(properties, *owner->form);
    properties.id = address;
    done(properties, Result::Ok);
  };
  // Only owners may read the configuration form; others ask for the room's public information (disco#info).
  return isOwner ? ask(ZarXmppIqAttrsType::get, ZarXmppMucOwnerQuery{}, answered)
                 : ask(ZarXmppIqAttrsType::get, ZarXmppDiscoInfoQuery{}, answered);
}

void ZarXmppMembership::refreshProperties() {
  askForProperties(locked([](Self& self, const std::optional<ZarRoomProperties>& properties, auto) {
    if (properties && self.isIn()) self.tell(&Listener::propertiesChanged, *properties);
  }));
}

/// A new room stays locked until the occupant who has created it does this.
void ZarXmppMembership::configureNewRoom() {
  ZarRoomProperties wanted = properties_;
  wanted.allowVisitors = wanted.allowVisitors.value_or(true);
  wanted.whoisAnyone = wanted.whoisAnyone.value_or(true);
  // Strict services refuse a form for one field that they don't know, and the standard knows nothing of visitors.
  ZarRoomProperties common = wanted;
  common.allowVisitors.reset();
  openNewRoom({ZarRoomPropertiesWriteForm(wanted), ZarRoomPropertiesWriteForm(common),
               ZarXmppDataForm{.type = ZarXmppDataFormType::submit}});
}

void ZarXmppMembership::openNewRoom(std::vector<ZarXmppDataForm> forms) {
  const ZarXmppDataForm form = std::move(forms.front());
  forms.erase(forms.begin());
  ask(ZarXmppIqAttrsType::set, ZarXmppMucOwnerQuery{.form = form},
      locked([forms = std::move(forms)](Self& self, const std::optional<ZarXmppIq>& answer) {
        const Change result = changeResultOf(answer);
        if (result == Change::Ok || forms.empty()) return self.refreshProperties();
        ZAR_XMPP_ROOM_LOG(Warning, "%s takes no such properties (%d), and gets %s", self.address_.c_str(),
                          static_cast<int>(result), forms.size() == 1 ? "its service's own" : "fewer");
        self.openNewRoom(forms);
      }));
}

bool ZarXmppMembership::setProperties(const ZarRoomProperties& properties, ChangeCallback done) {
  const std::lock_guard guard(lock_);
  return !isDead() && done &&
         ask(ZarXmppIqAttrsType::set, ZarXmppMucOwnerQuery{.form = ZarRoomPropertiesWriteForm(properties)},
             [done](const auto& answer) { done(changeResultOf(answer)); });
}

bool ZarXmppMembership::deleteRoom() {
  using Result = ZarRoomDeleteResult;
  const std::lock_guard guard(lock_);
  return !isDead() &&
         ask(ZarXmppIqAttrsType::set, ZarXmppMucOwnerQuery{.destroy = ZarXmppMucOwnerDestroy{}},
             locked([](Self& self, const std::optional<ZarXmppIq>& answer) {
               constexpr std::pair<std::size_t, Result> kRows[] = {
                   {Error::kForbidden, Result::Unauthorized},
                   {Error::kNotAuthorized, Result::Unauthorized},
                   {Error::kNotAllowed, Result::Unauthorized},
                   {Error::kResourceConstraint, Result::OutOfResources}};
               self.tell(&Listener::deleteResult, ZarXmppAnswerGetResult(answer, kRows, Result::MiscError));
             }));
}

// ---- people

/// One request for each: a service may read only the first item. `done` gets the first failure, if there is one.
bool ZarXmppMembership::askForEach(const std::vector<ZarXmppMucAdminItem>& items, ChangeCallback done) {
  struct Count {
    std::size_t waiting;
    Change result = Change::Ok;
  };
  const auto count = std::make_shared<Count>(Count{items.size()});
  const auto answered = [count, done = std::move(done)](const std::optional<ZarXmppIq>& answer) {
    if (count->result == Change::Ok) count->result = changeResultOf(answer);
    if (--count->waiting == 0) done(count->result);
  };
  return !items.empty() && std::ranges::all_of(items, [&](const ZarXmppMucAdminItem& item) {
    return ask(ZarXmppIqAttrsType::set, ZarXmppMucAdminQuery{.item = {item}}, answered);
  });
}

bool ZarXmppMembership::setClearances(const std::vector<ZarRoomClearanceEntry>& clearances, const ZarRoomCredential&,
                                      ChangeCallback done) {
  const std::lock_guard guard(lock_);
  if (isDead() || !done) return false;
  std::vector<ZarXmppMucAdminItem> items;
  for (const ZarRoomClearanceEntry& entry : clearances) {
    const auto present = std::ranges::find_if(
        participants_, [&](const auto& one) { return one.first == entry.user || one.second.userId == entry.user; });
    // Becoming a member doesn't end the role of moderator, so that is taken back first.
    if (entry.clearance == ZarRoomClearance::Member && present != participants_.end() &&
        present->second.clearance == ZarParticipantClearance::Moderator)
      items.push_back({.role = Role::participant, .nick = present->second.displayName});
    items.push_back(itemOf(entry, present == participants_.end() ? nullptr : &present->second));
    // The request must name an account or a nickname.
    if (items.back().jid.value_or("").empty() && items.back().nick.value_or("").empty()) return false;
  }
  return askForEach(items, std::move(done));
}

bool ZarXmppMembership::disconnectParticipants(const std::optional<std::vector<std::string>>& participantIds,
                                               const std::string& requestId) {
  const std::lock_guard guard(lock_);
  if (!isIn()) return false;
  const auto kick = [](const ZarMembershipParticipant& one) {
    return ZarXmppMucAdminItem{.role = Role::none, .nick = one.displayName};
  };
  if (!participantIds) {
    std::vector<ZarXmppMucAdminItem> items;
    for (const auto& [id, participant] : participants_) {
      if (!participant.local) items.push_back(kick(participant));
    }
    return askForEach(items, locked([requestId](Self& self, Change result) {
                        self.reportModeration(requestId, "DisconnectAll", "", result);
                      }));
  }
  return std::ranges::all_of(*participantIds, [&](const std::string& id) {
    const auto target = participants_.find(id);
    return target == participants_.end() ||
           askForEach({kick(target->second)}, locked([requestId, id](Self& self, Change result) {
                        self.reportModeration(requestId, "DisconnectOne", id, result);
                      }));
  });
}

// ---- the server's own moderation

void ZarXmppMembership::reportModeration(const std::string& requestId, const std::string& action,
                                         const std::string& participantId, Change result) {
  ZarJsonObject body;
  if (!participantId.empty()) body.text("participant", participantId);
  body.text("action", action)
      .text("status", result == Change::Ok             ? "ok"
                      : result == Change::Unauthorized ? "unauthorized"
                                                       : "miscServerError");
  tell(&Listener::appMessage, requestId,
       std::string(ZarJsonObject().text("category", "moderationResult").json("body", body.finish()).finish()));
}

bool ZarXmppMembership::sendAppMessage(const std::string& requestId, const std::string& text) {
  const std::string administration = context_.discovery->administration();
  const std::lock_guard guard(lock_);
  if (!isIn()) return false;
  return context_.stream->request(
      {.to = administration.empty() ? address_ : administration,
       .type = ZarXmppIqAttrsType::set,
       .payload = ZarXmppComponentMessageRequest{.topic = requestId, .message = text}},
      locked([requestId, action = readBody(text, "action"), participantId = readBody(text, "participant")](
                 Self& self, const std::optional<ZarXmppIq>& answer) {
        const auto* reply = ZarXmppAnswerGet<ZarXmppComponentMessageReply>(answer);
        if (reply) return self.tell(&Listener::appMessage, requestId, reply->message);
        self.reportModeration(requestId, action, participantId, changeResultOf(answer));
      }));
}

void ZarXmppMembership::moderationReceived(const std::string& topic, const std::string& text) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (!isIn()) return;
  if (auto hands = raisedHandsIn(text)) return tell(&Listener::handsRaised, std::move(*hands));
  tell(&Listener::appMessage, topic, text);
}

// ---- cameras

bool ZarXmppMembership::controlCamera(const std::string& participantId, const std::string& cameraId,
                                      const ZarXmppFeccCommands& commands) {
  ZarXmppFeccCommands all{.source = cameraId, .commands = commands.commands};
  // The list ends before the first command of an unknown kind.
  const auto isForeign = [](const auto& one) {
    return one.index() == 0 || one.index() == ZarXmppFeccCommands::kUnparsed;
  };
  all.commands.erase(std::ranges::find_if(all.commands, isForeign), all.commands.end());
  const std::lock_guard guard(lock_);
  if (!isIn() || !participants_.contains(participantId)) {
    ZAR_XMPP_ROOM_LOG(Error, "ControlCamera failed. Could not find participant %s.", participantId.c_str());
    return false;
  }
  return !all.commands.empty() &&
         context_.stream->send(ZarXmppMessage{.to = participantId,
                                              .type = ZarXmppMessageAttrsType::normal,
                                              .extensions = {ZarXmppFeccMessage{.cmds = std::move(all)}}});
}
