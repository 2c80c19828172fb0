#include "loopback/signalling/conference.h"

#include <algorithm>
#include <ctime>

#include "loopback/journal.h"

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

  static void join(Conference& meeting, Member& from, const value& message) {
    from.status = message.get("data").get("participantStatus").get<picojson::object>();
    meeting.establish(from);
  }
  static void admitted(Conference&, Member& from, const value& message) {
    from.id = text(message.get("data"), "pid");
    from.isInLobby = false;
  }
  static void accept(Conference& meeting, Member&, const value& message) {
    const auto& data = message.get("data");
    if (auto* const visitor = meeting.findByToken(text(data, "token")); visitor && visitor->isInLobby)
      meeting.decide(*visitor, data.get("result"));
  }
  static void reject(Conference& meeting, Member& from, const value& message) {
    if (auto* const target = meeting.find(text(message, "dest"))) {
      meeting.send(*target, "RejectParticipant", object({{"display_name", from.name}}), from.id);
      meeting.dismiss(*target, "410");
    }
  }
  static void leave(Conference& meeting, Member& from, const value&) { meeting.dismiss(from, "200"); }

  static void chat(Conference& meeting, Member& from, const value& message) {
    const auto data = object({{"message", message.get("data")}, {"displayname", from.name}, {"timestamp", now()}});
    const auto dest = text(message, "dest");
    if (dest.empty() || dest == "all") {
      loopback::record(meeting.chat_, Json(object({{"from", from.id}, {"data", data}})));
      meeting.sendAll("SendMessage", data, from.id);
    } else if (const auto* const target = meeting.find(dest)) {
      meeting.send(*target, "SendMessage", data, from.id);
      if (target != &from) meeting.send(from, "SendMessage", data, from.id);
    }
  }
  static void status(Conference& meeting, Member& from, const value& message) {
    const auto& update = message.get("data").get("update");
    for (const auto& [name, state] : update.get<picojson::object>()) from.status[name] = state;
    meeting.sendAll("UpdateParticipantStatus", object({{"update", update}}), from.id);
  }
  static void mute(Conference& meeting, Member& from, const value& message) {
    const auto& data = message.get("data");
    for (const auto& id : data.get("targetList").get<picojson::array>()) {
      if (auto* const target = meeting.find(id.to_str())) {
        meeting.send(*target, "ParticipantRemoteMute",
                     object({{"device", data.get("device")}, {"mute", data.get("mute")}, {"display_name", from.name}}));
      }
    }
  }

  static void lock(Conference& meeting, Member& from, const value& message) {
    if (from.role == "Customer") return meeting.send(from, "MethodNotAllowed", "LockConference");
    meeting.isLocked_ = text(message, "data") == "true";
    meeting.updateStatus(object({{"isLocked", flag(meeting.isLocked_)}}));
  }
  static void rename(Conference& meeting, Member& from, const value& message) {
    if (text(message, "data").empty()) {
      return meeting.send(from, "NotificationFailed",
                          object({{"event", "UpdateConferenceName"}, {"detail", "no name"}}));
    }
    meeting.name_ = text(message, "data");
    meeting.updateStatus(object({{"conferenceName", meeting.name_}}));
  }

  static void record(Conference& meeting, Member&, const value& message) {
    meeting.isRecording_ = text(message, "event") == "RequestStartRecord";
    const bool isCancelled = text(message, "event") == "CancelRecord";
    meeting.sendAll("ResultRecordStatus",
                    object({{"result", isCancelled ? "CANCELED" : "OK"}, {"reason", 0}, {"autoRecording", "false"}}));
    meeting.updateStatus(object({{"isRecoading", flag(meeting.isRecording_)}}));
  }
  static void dialout(Conference& meeting, Member& from, const value& message) {
    const auto number = message.get("data").get("phoneNumber");
    // Numbers that begin with 0 can't be reached.
    if (number.to_str().starts_with("0")) meeting.send(from, "DialoutFailed", object({{"phoneNumber", number}}));
  }

  // ---- surveys
  static void startSurvey(Conference& meeting, Member& from, const value& message) {
    meeting.survey_ = message.get("data").get<picojson::object>();
    meeting.answers_.clear();
    meeting.surveyor_ = from.id;
    meeting.surveyStage_ = Conference::SurveyStage::Open;
    meeting.sendAll("QuestionEnquete", meeting.surveyQuestion(), from.id, &from);
  }
  template <Conference::SurveyStage stage>
  static void moveSurvey(Conference& meeting, Member& from, const value& message) {
    if (meeting.surveyStage_ != Conference::SurveyStage::None) meeting.surveyStage_ = stage;
    toOthers(meeting, from, message);
  }
  static void answer(Conference& meeting, Member& from, const value& message) {
    const auto& data = message.get("data");
    meeting.answers_.push_back(Json(object({{"participantID", from.id},
                                            {"displayName", from.name},
                                            {"quickEnqueteAnswer", data.get("quickEnqueteAnswer")},
                                            {"input_data", data.get("input_data")}})));
    if (auto* const surveyor = meeting.find(text(message, "dest")))
      meeting.send(*surveyor, "AnswerEnquete", meeting.surveyResult());
  }
  static void publishResult(Conference& meeting, Member& from, const value&) {
    meeting.sendAll("AnswerEnquete", meeting.surveyResult(), from.id, &from);
  }

  // ---- shares
  static void startSharing(Conference& meeting, Member& from, const value& message) {
    const auto& data = message.get("data");
    const auto share =
        object({{"display_name", data.get("display_name")}, {"participant_id", from.id}, {"type", data.get("type")}});
    meeting.takeShare(from);
    meeting.shares_.insert(meeting.shares_.begin(), Json(share));
    meeting.sendAll("StartSharing", share, from.id);
  }
  static void stopSharing(Conference& meeting, Member& from, const value&) {
    if (const auto share = meeting.takeShare(from)) meeting.sendAll("StopSharing", *share, from.id);
  }
  static void publishList(Conference& meeting, Member& from, const value&) { meeting.sendPublishList(from); }
  static void startDesktop(Conference& meeting, Member& from, const value& message) {
    const auto& data = message.get("data");
    meeting.desktops_[text(data, "sharingURI")] = data;
    meeting.sendAll("StartDesktopSharing", data, from.id, &from);
  }
  static void stopDesktop(Conference& meeting, Member& from, const value& message) {
    const auto& data = message.get("data");
    if (meeting.desktops_.erase(text(data, "sharingURI")) != 0)
      meeting.sendAll("StopDesktopSharing", data, from.id, &from);
  }

  // ---- transcription
  static void transcribe(Conference& meeting, Member& from, const value& message) {
    const auto& data = message.get("data");
    const auto format = object({{"display_name", from.name}, {"from", data.get("from")}, {"to", data.get("to")}});
    meeting.sendAll(
        "TranscribeInfomation",
        object({{"list",
                 picojson::array{Json(object({{"kind", "message"}, {"timestamp", now()}, {"format", format}}))}}}));
  }
  static void transcribeOperate(Conference& meeting, Member& from, const value& message) {
    auto operation = message.get("data").get<picojson::object>();
    for (const char* side : {"from", "to"}) {
      const auto* const member = meeting.find(text(operation[side], "participant_id"));
      operation[side].get<picojson::object>()["display_name"] = Json(member ? member->name : "");
    }
    if (auto* const target = meeting.find(text(message, "dest")); target && target != &from) {
      return meeting.send(*target, "TranscribeOperate", operation, from.id);
    }
    // About the participant's own transcription: it takes effect, and all learn of it.
    if (operation["operation"].to_str() == "1")
      meeting.transcriptions_.erase(from.id);
    else
      meeting.transcriptions_[from.id] = Json(object({{"from", operation["from"]}, {"to", operation["to"]}}));
    operation["timestamp"] = Json(now());
    meeting.sendAll("TranscribeOperateInfo", operation);
    meeting.sendAll("TranscribeStateList", meeting.transcriptionStates());
  }

  // ---- what is only passed on
  static void toDest(Conference& meeting, Member& from, const value& message) {
    if (auto* const target = meeting.find(text(message, "dest"))) {
      meeting.send(*target, text(message, "event").c_str(), message.get("data"), from.id);
    }
  }
  static void toOthers(Conference& meeting, Member& from, const value& message) {
    meeting.sendAll(text(message, "event").c_str(), message.get("data"), from.id, &from);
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
        {"PauseEnquete", moveSurvey<Conference::SurveyStage::Paused>},
        {"ResumeEnquete", moveSurvey<Conference::SurveyStage::Open>},
        {"FinishEnquete", moveSurvey<Conference::SurveyStage::None>},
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
    known->missedPings.reset();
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
  moved_(member.token, Stage::Joined);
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
  catchUp(member, isNew);
  if (isNew) {
    auto joined = describe(member);
    joined["participantStatus"] = Json(member.status);
    sendAll("ParticipantJoin", joined, member.id, &member);
  }
}

/// Whoever comes back may also have missed the end of something.
void Conference::catchUp(const Member& member, bool isNew) {
  if (isLocked_ || !isNew) send(member, "ConferenceStatusUpdate", object({{"isLocked", flag(isLocked_)}}));
  if (member.id != surveyor_ && surveyStage_ != SurveyStage::None) {
    send(member, "QuestionEnquete", surveyQuestion(), surveyor_);
  } else if (member.id != surveyor_ && !survey_.empty() && !isNew) {
    send(member, "FinishEnquete", object({{"quickEnqueteID", survey_["quickEnqueteID"]}}), surveyor_);
  }
  if (!transcriptions_.empty() || !isNew) send(member, "TranscribeStateList", transcriptionStates());
  sendPublishList(member);
  for (const auto& visitor : members_) {
    if (visitor.isInLobby)
      send(member, "ConfirmJoinParticipant", object({{"display_name", visitor.name}, {"token", visitor.token}}));
  }
}

void Conference::sendPublishList(const Member& to) {
  send(to, "CurrentPublishList",
       object({{"target", object({{"display_name", to.name}, {"participant_id", to.id}, {"type", "Application"}})},
               {"publishList", shares_}}));
}

std::optional<Json> Conference::takeShare(const Member& of) {
  const auto found =
      std::ranges::find(shares_, of.id, [](const value& share) { return text(share, "participant_id"); });
  if (found == shares_.end()) return std::nullopt;
  const Json share = std::move(*found);
  shares_.erase(found);
  return share;
}

void Conference::ping() {
  sendAll("Ping", "");
  for (auto next = members_.begin(); next != members_.end();) {
    auto& member = *next++;
    if (member.missedPings && ++*member.missedPings >= kMostMissedPings) leave(member);
  }
}

void Conference::leave(Member& member) {
  const auto found =
      std::find_if(members_.begin(), members_.end(), [&](const Member& each) { return &each == &member; });
  if (found == members_.end()) return;
  std::list<Member> left;
  left.splice(left.begin(), members_, found);
  if (!findByToken(member.token)) moved_(member.token, Stage::Left);
  if (member.isInLobby) {
    sendAll("CancelJoinParticipant",
            object({{"display_name", member.name}, {"token", member.token}, {"result", "cancel"}}));
  }
  if (!member.isJoined) return;
  transcriptions_.erase(member.id);
  for (auto desktop = desktops_.begin(); desktop != desktops_.end();) {
    if (text(desktop->second, "sharingParticipantID") != member.id) {
      ++desktop;
      continue;
    }
    sendAll("StopDesktopSharing", desktop->second, member.id);
    desktop = desktops_.erase(desktop);
  }
  if (const auto share = takeShare(member)) sendAll("StopSharing", *share, member.id);
  sendAll("ParticipantLeave", describe(member), member.id);
}

void Conference::lose(Member& member) {
  member.peer.reset();
  member.missedPings = 0;
  if (member.isInLobby) leave(member);
}

void Conference::dismiss(Member& member, const std::string& code) {
  send(member, "CloseFromServer", code);
  if (const auto peer = member.peer.lock())
    peer->close();
  else
    leave(member);
}

void Conference::decide(Member& visitor, const Json& result) {
  const bool isAdmitted = result.to_str() == "allow";
  const auto outcome = object({{"display_name", visitor.name}, {"token", visitor.token}, {"result", result}});
  moved_(visitor.token, isAdmitted ? Stage::Admitted : Stage::Left);
  if (isAdmitted)
    send(visitor, "AcceptJoinParticipantForCustomer", object({{"token", visitor.token}}));
  else
    dismiss(visitor, "403");
  sendAll("ResultJoinParticipant", outcome);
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

picojson::object Conference::transcriptionStates() const {
  return object({{"state", array(transcriptions_, [](const auto& state) { return state.second; })}});
}

picojson::object Conference::surveyQuestion() const {
  auto question = survey_;
  auto& choices = question["quickEnqueteAttributeList"];
  choices = Json(array(choices.get<picojson::array>(), [](const value& choice) {
    return object(
        {{"label", choice.get("quickEnqueteAttributeLabel")}, {"sortNumber", choice.get("quickEnqueteAttributeSort")}});
  }));
  question["isPauseAnswerEnquete"] = flag(surveyStage_ == SurveyStage::Paused);
  return question;
}

picojson::object Conference::surveyResult() const {
  auto result = survey_;
  result.erase("quickEnqueteAttributeList");
  constexpr double kMostChoices = 100;  // the count comes from the client
  const auto count =
      static_cast<std::size_t>(std::clamp(result["quickEnqueteAttributeCount"].get<double>(), 0.0, kMostChoices));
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
