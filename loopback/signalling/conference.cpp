#include "loopback/signalling/conference.h"

#include <algorithm>
#include <ctime>

namespace loopback {

using picojson::value;

namespace {

std::string text(const value& data, const char* name) {
  const auto& member = data.get(name);
  return member.is<std::string>() ? member.get<std::string>() : "";
}

std::string now() { return std::to_string(std::time(nullptr)); }

Json flag(bool isSet) { return isSet ? "true" : "false"; }

}  // namespace

/// What the service does with each event of a client. Whatever is asked of "system" goes to all others unless it says
/// otherwise.
struct Handlers {
  using Handle = void (*)(Conference&, Member& from, const value& message);

  static void join(Conference& c, Member& from, const value& message) {
    from.status = message.get("data").get("participantStatus").get<picojson::object>();
    c.establish(from);
  }
  static void admitted(Conference&, Member& from, const value& message) {
    from.id = text(message.get("data"), "pid");
    from.isInLobby = false;
  }
  static void accept(Conference& c, Member&, const value& message) {
    const auto& data = message.get("data");
    const auto outcome = object(
        {{"display_name", data.get("display_name")}, {"token", data.get("token")}, {"result", data.get("result")}});
    if (auto* const visitor = c.findByToken(text(data, "token")); visitor && visitor->isInLobby) {
      const bool isAdmitted = text(data, "result") == "allow";
      c.decided_(visitor->token, isAdmitted);
      if (isAdmitted)
        c.send(*visitor, "AcceptJoinParticipantForCustomer", object({{"token", data.get("token")}}));
      else
        c.dismiss(*visitor, "403");
      c.sendAll("ResultJoinParticipant", outcome);
    }
  }
  static void reject(Conference& c, Member& from, const value& message) {
    if (auto* const target = c.find(text(message, "dest"))) {
      c.send(*target, "RejectParticipant", object({{"display_name", from.name}}), from.id);
      c.dismiss(*target, "410");
    }
  }
  static void leave(Conference& c, Member& from, const value&) { c.dismiss(from, "200"); }

  static void chat(Conference& c, Member& from, const value& message) {
    const auto data = object({{"message", message.get("data")}, {"displayname", from.name}, {"timestamp", now()}});
    c.chat_.push_back(Json(object({{"from", from.id}, {"data", data}})));
    c.sendAll("SendMessage", data, from.id);
  }
  static void status(Conference& c, Member& from, const value& message) {
    const auto& update = message.get("data").get("update");
    for (const auto& [name, state] : update.get<picojson::object>()) from.status[name] = state;
    c.sendAll("UpdateParticipantStatus", object({{"update", update}}), from.id);
  }
  static void mute(Conference& c, Member& from, const value& message) {
    const auto& data = message.get("data");
    for (const auto& id : data.get("targetList").get<picojson::array>()) {
      if (auto* const target = c.find(id.to_str())) {
        c.send(*target, "ParticipantRemoteMute",
               object({{"device", data.get("device")}, {"mute", data.get("mute")}, {"display_name", from.name}}));
      }
    }
  }

  static void lock(Conference& c, Member& from, const value& message) {
    if (from.role == "Customer") return c.send(from, "MethodNotAllowed", "LockConference");
    c.isLocked_ = text(message, "data") == "true";
    c.updateStatus(object({{"isLocked", flag(c.isLocked_)}}));
  }
  static void rename(Conference& c, Member& from, const value& message) {
    if (text(message, "data").empty()) {
      return c.send(from, "NotificationFailed", object({{"event", "UpdateConferenceName"}, {"detail", "no name"}}));
    }
    c.name_ = text(message, "data");
    c.updateStatus(object({{"conferenceName", c.name_}}));
  }

  static void record(Conference& c, Member&, const value& message) {
    c.isRecording_ = text(message, "event") == "RequestStartRecord";
    const bool isCancelled = text(message, "event") == "CancelRecord";
    c.sendAll("ResultRecordStatus",
              object({{"result", isCancelled ? "CANCELED" : "OK"}, {"reason", 0}, {"autoRecording", "false"}}));
    c.updateStatus(object({{"isRecoading", flag(c.isRecording_)}}));
  }
  static void dialout(Conference& c, Member& from, const value& message) {
    const auto number = message.get("data").get("phoneNumber");
    if (number.to_str().starts_with("0")) c.send(from, "DialoutFailed", object({{"phoneNumber", number}}));
  }

  // ---- surveys
  static void startSurvey(Conference& c, Member& from, const value& message) {
    c.survey_ = message.get("data").get<picojson::object>();
    c.answers_.clear();
    c.surveyor_ = from.id;
    auto question = c.survey_;
    question["quickEnqueteAttributeList"] =
        Json(array(c.survey_["quickEnqueteAttributeList"].get<picojson::array>(), [](const value& choice) {
          return object({{"label", choice.get("quickEnqueteAttributeLabel")},
                         {"sortNumber", choice.get("quickEnqueteAttributeSort")}});
        }));
    c.sendAll("QuestionEnquete", question, from.id, &from);
  }
  static void answer(Conference& c, Member& from, const value& message) {
    const auto& data = message.get("data");
    c.answers_.push_back(Json(object({{"participantID", from.id},
                                      {"displayName", from.name},
                                      {"quickEnqueteAnswer", data.get("quickEnqueteAnswer")},
                                      {"input_data", data.get("input_data")}})));
    if (auto* const surveyor = c.find(text(message, "dest"))) c.send(*surveyor, "AnswerEnquete", c.surveyResult());
  }
  static void publishResult(Conference& c, Member& from, const value&) {
    c.sendAll("AnswerEnquete", c.surveyResult(), from.id, &from);
  }

  // ---- shares
  static void startSharing(Conference& c, Member& from, const value& message) {
    const auto& data = message.get("data");
    const auto share =
        object({{"display_name", data.get("display_name")}, {"participant_id", from.id}, {"type", data.get("type")}});
    c.shares_[from.id] = Json(share);
    c.sendAll("StartSharing", share, from.id);
  }
  static void stopSharing(Conference& c, Member& from, const value&) {
    if (const auto share = c.shares_.extract(from.id)) c.sendAll("StopSharing", share.mapped(), from.id);
  }
  static void publishList(Conference& c, Member& from, const value&) {
    c.send(
        from, "CurrentPublishList",
        object({{"target", object({{"display_name", from.name}, {"participant_id", from.id}, {"type", "Application"}})},
                {"publishList", array(c.shares_, [](const auto& share) { return share.second; })}}));
  }
  static void startDesktop(Conference& c, Member& from, const value& message) {
    const auto& data = message.get("data");
    c.desktops_[text(data, "sharingURI")] = data;
    c.sendAll("StartDesktopSharing", data, from.id, &from);
  }
  static void stopDesktop(Conference& c, Member& from, const value& message) {
    const auto& data = message.get("data");
    if (c.desktops_.erase(text(data, "sharingURI")) != 0) c.sendAll("StopDesktopSharing", data, from.id, &from);
  }

  // ---- transcription
  static void transcribe(Conference& c, Member& from, const value& message) {
    const auto& data = message.get("data");
    const auto format = object({{"display_name", from.name}, {"from", data.get("from")}, {"to", data.get("to")}});
    c.sendAll("TranscribeInfomation",
              object({{"list", picojson::array{
                                   Json(object({{"kind", "message"}, {"timestamp", now()}, {"format", format}}))}}}));
  }
  static void transcribeOperate(Conference& c, Member& from, const value& message) {
    auto operation = message.get("data").get<picojson::object>();
    for (const char* side : {"from", "to"}) {
      const auto* const member = c.find(text(operation[side], "participant_id"));
      operation[side].get<picojson::object>()["display_name"] = Json(member ? member->name : "");
    }
    if (auto* const target = c.find(text(message, "dest")); target && target != &from) {
      return c.send(*target, "TranscribeOperate", operation, from.id);
    }
    // About the participant's own transcription: it takes effect, and all learn of it.
    if (operation["operation"].to_str() == "1")
      c.transcriptions_.erase(from.id);
    else
      c.transcriptions_[from.id] = Json(object({{"from", operation["from"]}, {"to", operation["to"]}}));
    operation["timestamp"] = Json(now());
    c.sendAll("TranscribeOperateInfo", operation);
    c.sendAll("TranscribeStateList",
              object({{"state", array(c.transcriptions_, [](const auto& state) { return state.second; })}}));
  }

  // ---- what is only passed on
  static void toDest(Conference& c, Member& from, const value& message) {
    if (auto* const target = c.find(text(message, "dest"))) {
      c.send(*target, text(message, "event").c_str(), message.get("data"), from.id);
    }
  }
  static void toOthers(Conference& c, Member& from, const value& message) {
    c.sendAll(text(message, "event").c_str(), message.get("data"), from.id, &from);
  }

  static Handle find(const std::string& event) {
    static const std::map<std::string, Handle> handlers = {
        {"JoinConference", join},
        {"OnConferenceJoined", admitted},
        {"AcceptJoinParticipant", accept},
        {"RejectParticipant", reject},
        {"RemoveFromConference", leave},
        {"SendMessage", chat},
        {"UpdateParticipantStatus", status},
        {"ParticipantRemoteMute", mute},
        {"LockConference", lock},
        {"UpdateConferenceName", rename},
        {"RequestStartRecord", record},
        {"StopRecord", record},
        {"CancelRecord", record},
        {"Dialout", dialout},
        {"RequestStartEnquete", startSurvey},
        {"AnswerEnquete", answer},
        {"PauseEnquete", toOthers},
        {"ResumeEnquete", toOthers},
        {"FinishEnquete", toOthers},
        {"NoticeAnswerEnquete", publishResult},
        {"NoticeAnswerClose", toOthers},
        {"WillStartSharing", startSharing},
        {"WillStopSharing", stopSharing},
        {"GetPublishList", publishList},
        {"StartDesktopSharing", startDesktop},
        {"StopDesktopSharing", stopDesktop},
        {"RequestRemotePointing", toDest},
        {"RemotePointing", toDest},
        {"ReleaseRemotePointing", toDest},
        {"ShowOverlayCursor", toOthers},
        {"MoveOverlayCursor", toOthers},
        {"HideOverlayCursor", toOthers},
        {"TranscribeMessage", transcribe},
        {"TranscribeOperate", transcribeOperate},
    };
    const auto found = handlers.find(event);
    return found == handlers.end() ? nullptr : found->second;
  }
};

void Conference::handle(Member& from, const value& message) {
  const auto event = text(message, "event");
  const auto& data = message.get("data");
  if (data.is<picojson::object>() && data.contains("sequence")) {
    auto answer = object({{"sequence", data.get("sequence")}, {"squence", data.get("sequence")}});
    if (refused_.erase(event) != 0) return send(from, "NACK", answer);
    if (event == "RequestStartRecord") answer["recordID"] = Json("record-" + std::to_string(++recordings_));
    send(from, "ACK", answer);
  }
  if (const auto handler = Handlers::find(event)) handler(*this, from, message);
}

Member& Conference::enter(Member visitor) {
  if (auto* const known = visitor.id.empty() ? nullptr : find(visitor.id)) {
    if (const auto old = known->peer.lock()) old->cut();
    known->peer = visitor.peer;
    return *known;
  }
  auto& member = members_.emplace_back(std::move(visitor));
  if (member.isInLobby)
    sendAll("ConfirmJoinParticipant", object({{"display_name", member.name}, {"token", member.token}}));
  return member;
}

void Conference::establish(Member& member) {
  const bool isNew = !member.isJoined;
  member.isJoined = true;
  picojson::object statuses;
  picojson::array participants;
  for (const auto& each : members_) {
    if (!each.isJoined) continue;
    participants.push_back(Json(describe(each)));
    statuses[each.id] = Json(each.status);
  }
  send(member, "Established",
       object({{"conferenceStatus", object({{"conferenceName", name_},
                                            {"roomName", "Loopback room"},
                                            {"conferenceURL", "https://127.0.0.1/" + id_},
                                            {"conferencePinCode", "1111"},
                                            {"documentSender", ""},
                                            {"isRecoading", flag(isRecording_)},
                                            {"allowRecord", "true"}})},
               {"participantList", object({{"participants", participants}})},
               {"participantStatusList", object({{"status", statuses}})},
               {"chatData", object({{"data", chat_}})},
               {"sharingList", array(desktops_, [](const auto& desktop) { return desktop.second; })}}));
  if (isNew) {
    auto joined = describe(member);
    joined["participantStatus"] = Json(member.status);
    sendAll("ParticipantJoin", joined, member.id, &member);
  }
}

void Conference::leave(Member& member) {
  const auto found =
      std::find_if(members_.begin(), members_.end(), [&](const Member& each) { return &each == &member; });
  if (found == members_.end()) return;
  std::list<Member> left;
  left.splice(left.begin(), members_, found);
  if (member.isInLobby) {
    sendAll("CancelJoinParticipant",
            object({{"display_name", member.name}, {"token", member.token}, {"result", "cancel"}}));
  }
  if (!member.isJoined) return;
  for (auto desktop = desktops_.begin(); desktop != desktops_.end();) {
    if (text(desktop->second, "sharingParticipantID") != member.id) {
      ++desktop;
      continue;
    }
    sendAll("StopDesktopSharing", desktop->second, member.id);
    desktop = desktops_.erase(desktop);
  }
  if (const auto share = shares_.extract(member.id)) sendAll("StopSharing", share.mapped(), member.id);
  sendAll("ParticipantLeave", describe(member), member.id);
}

void Conference::lose(Member& member) {
  member.peer.reset();
  if (member.isInLobby) leave(member);
}

void Conference::dismiss(Member& member, const std::string& code) {
  send(member, "CloseFromServer", code);
  if (const auto peer = member.peer.lock())
    peer->close();
  else
    leave(member);
}

void Conference::send(const Member& to, const char* event, Json data, const std::string& from) {
  const auto peer = to.peer.lock();
  if (!peer) return;
  peer->send(
      Json(object({{"event", event}, {"from", from}, {"dest", to.id}, {"conference", id_}, {"data", std::move(data)}}))
          .serialize());
}

void Conference::sendAll(const char* event, const Json& data, const std::string& from, const Member* except) {
  for (const auto& member : members_) {
    if (member.isJoined && &member != except) send(member, event, data, from);
  }
}

void Conference::updateStatus(picojson::object change) { sendAll("ConferenceStatusUpdate", std::move(change)); }

Member* Conference::find(const std::string& id) {
  for (auto& member : members_) {
    if (member.id == id) return &member;
  }
  return nullptr;
}

Member* Conference::findByToken(const std::string& token) {
  for (auto& member : members_) {
    if (member.token == token) return &member;
  }
  return nullptr;
}

Member* Conference::findByPeer(const Peer* peer) {
  for (auto& member : members_) {
    if (member.peer.lock().get() == peer) return &member;
  }
  return nullptr;
}

picojson::object Conference::describe(const Member& member) const {
  return object({{"participant_id", member.id},
                 {"display_name", member.name},
                 {"userRole", member.role},
                 {"permission", object({{"conferenceOperation", "0xFFFFFFFF"}, {"sharing", "0xFFFFFFFF"}})}});
}

picojson::object Conference::surveyResult() const {
  auto result = survey_;
  result.erase("quickEnqueteAttributeList");
  const auto count = static_cast<std::size_t>(result["quickEnqueteAttributeCount"].get<double>());
  std::vector<int> votes(count);
  for (const auto& answer : answers_) {
    const auto choice = static_cast<std::size_t>(std::atoi(text(answer, "quickEnqueteAnswer").c_str()));
    if (choice >= 1 && choice <= count) ++votes[choice - 1];
  }
  picojson::array unanswered;
  for (const auto& member : members_) {
    const auto isOwn = [&](const value& answer) { return text(answer, "participantID") == member.id; };
    if (member.isJoined && member.id != surveyor_ && std::none_of(answers_.begin(), answers_.end(), isOwn)) {
      unanswered.push_back(Json(object({{"participantID", member.id}, {"displayName", member.name}})));
    }
  }
  result["numAnswers"] = Json(static_cast<int>(answers_.size()));
  result["aggregate"] = Json(array(votes, [](int number) { return number; }));
  result["detail"] = Json(answers_);
  result["unansweredList"] = Json(unanswered);
  return result;
}

}  // namespace loopback
