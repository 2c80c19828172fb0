#include "zar/cmcp/servermember.h"

#include <array>
#include <utility>

#include "zar/cmcp/cmcpdialog.h"
#include "zar/cmcp/packages.h"
#include "zar/cmcp/servermemberstate.h"
#include "zar/commands/dialogcalls.h"
#include "zar/records/media/conversion.h"

using State = ZarCmcpServerMemberState;
using Event = ZarCmcpServerMemberEvent;
using Action = ZarCmcpServerMemberAction;
using Reason = ZarCmcpDialogEndReason;
using Result = ZarCmcpResult;

namespace {

constinit ZarLogCategory category{"ZarCmcpServerMember", "Cmcp Server Member"};

Reason reasonOf(const ZarCmcpReply* reply, bool noResponse) {
  if (!reply) return noResponse ? Reason::NoResponse : Reason::ProtocolViolation;
  if (reply->result == zarResult::UnknownDialog) return Reason::Left;
  return ZarCmcpIsClientError(reply->result) ? Reason::MiscLocalError : Reason::MiscRemoteError;
}

/// From a join or an update.
template <class Command>
ZarParticipantFlags merged(const ZarParticipantFlags& flags, const Command& command) {
  return {.recording = command.recording.value_or(flags.recording),
          .hidden = command.hidden.value_or(flags.hidden),
          .selectable = command.selectable.value_or(flags.selectable)};
}

std::optional<ZarShowRequest> requestOf(const std::optional<ZarProtocolShowParameters>& parameters) {
  return parameters ? std::optional(ZarShowRequestFromProtocol(*parameters)) : std::nullopt;
}

Result show(const ZarCmcpConference& conference, const ZarCmcpConferenceShow& command) {
  if (!conference.showSource) return Result::NotImplemented;
  return conference.showSource(command.sourceId, command.state,
                               command.state == ZarCmcpStreamState::on ? requestOf(command.params) : std::nullopt);
}

Result showSelected(const ZarCmcpConference& conference, const ZarCmcpConferenceShowSelected& command) {
  if (command.audio && conference.selectAudio) conference.selectAudio(command.audio->count);
  if (!command.video) return Result::Ok;
  const auto& video = *command.video;
  if (video.policy && conference.setSelfViewPolicy) conference.setSelfViewPolicy(*video.policy);
  if (video.dynamicViewPolicy && conference.setDynamicViewPolicy)
    conference.setDynamicViewPolicy(video.dynamicViewPolicy == ZarCmcpDynamicViewPolicy::ShowEvenIfStaticallyViewed);
  if (!video.block.empty() && conference.blockParticipants) {
    std::vector<std::string> block, unblock;
    for (const auto& participant : video.block) (participant.on ? block : unblock).push_back(participant.id);
    conference.blockParticipants(block, unblock);
  }
  if (video.generation.empty()) return Result::Ok;
  std::vector<ZarCmcpGenerationRequest> requests;
  for (const auto& generation : video.generation)
    requests.push_back({generation.id, generation.state == ZarCmcpGenerationState::on, requestOf(generation.params)});
  return conference.selectVideo && conference.selectVideo(requests) ? Result::Ok : Result::MiscServerError;
}

}  // namespace

struct ZarCmcpServerMember final : ZarCmcpDialog<ZarCmcpServerMember> {
  using Subscribers = std::array<std::shared_ptr<ZarCmcpServerSubscriber>, 3>;  // by package

  ZarCmcpServerMember(Origin origin, ZarCmcpMemberInfo info, ZarCmcpJoinListener listener)
      : ZarCmcpDialog(std::move(origin)),
        conferenceName(info.conference),
        listener(std::move(listener)),
        info(std::move(info)) {}

  Result process(const ZarCmcpCommand& command, ZarCmcpReply&);
  Result processJoin();
  Result processLeave(const ZarCmcpConferenceLeave& leave);
  Result processWhileJoined(const ZarCmcpCommand::Payload& payload);
  void onTunnelClosed() override { ZarCmcpServerMemberTerminate(*this); }

  bool handle(Event event, Reason reason = Reason::Other);
  Result advance(Event event, Reason reason, const ZarSendReceipt& receipt);  // with the lock held
  void sendAccept(const ZarSendReceipt& receipt);
  void sendLeave(ZarCmcpLeaveReason reason, const ZarSendReceipt& receipt);

  /// `write` makes the document, if the member is to get it.
  void notify(ZarCmcpPackage package, const char* what, const std::function<std::string()>& write);

  const std::string conferenceName;
  const ZarCmcpJoinListener listener;
  std::atomic<bool> plainSelection{false};
  ZarDialogCalls calls;

  State state = State::Idle;
  ZarCmcpMemberInfo info;
  ZarCmcpLeaveReason leaveReason = ZarCmcpLeaveReason::Unspecified;
  std::optional<Reason> endReason;  // after a Terminate
  std::shared_ptr<const ZarCmcpConference> conference;
  Subscribers subscribers;
};

ZarCmcpManager::Opened ZarCmcpServerMemberCreate(const ZarCmcpManager::Opening& opening, ZarCmcpJoinListener listener) {
  const auto& join = std::get<ZarCmcpConferenceJoin>(opening.command.payload);
  const auto peerName = ZarRemoteEntityGetTunnel(*opening.remote)->peerName();
  ZarCmcpMemberInfo info{.name = peerName.empty() ? opening.sender : peerName,
                         .conference = join.conference,
                         .session = join.session,
                         .displayText = join.displayText,
                         .localConferenceId = join.localConferenceId,
                         .mesh = join.meshId,
                         .ghostMode = join.gm.value_or(ZarCmcpGhostMode::noSel),
                         .flags = merged({}, join)};
  return opening.endpoint.create<ZarCmcpServerMember>(opening.remote, "", "", std::move(info), std::move(listener));
}

// ---- The state machine's shell ----

bool ZarCmcpServerMember::handle(Event event, Reason reason) {
  const auto alive = self();
  return calls.run([&](const ZarSendReceipt& receipt) { return advance(event, reason, receipt) == Result::Ok; });
}

Result ZarCmcpServerMember::advance(Event event, Reason reason, const ZarSendReceipt& receipt) {
  const auto step = ZarCmcpServerMemberStepOn(state, event);
  if (step.result != Result::Ok && event == Event::JoinReceived)
    ZAR_LOG(category, Warning, "%s: In invalid state in Join %d", peer(), static_cast<int>(state));
  if (step.result != Result::Ok && event == Event::Accept)
    ZAR_LOG(category, Warning, "%s: On accept, in wrong state %d", peer(), static_cast<int>(state));
  if (step.result == Result::Ok && event == Event::Accept)
    ZAR_LOG(category, Debug, "%s: On accept, in %s", peer(),
            state == State::Authorizing ? "authorizing state" : "WaitAccept");
  if (step.result == Result::Ok && event == Event::Admitted)
    ZAR_LOG(category, Debug, "%s: %s on Join", peer(),
            step.next == State::WaitAccept ? "Moving to WaitAccept" : "Sending Accept");
  state = step.next;
  if (step.result == Result::Ok && event == Event::Terminate) endReason = reason;
  const auto alive = self();
  if (step.actions.has(Action::SendAccept)) calls.sends.post([alive, receipt] { alive->sendAccept(receipt); });
  if (step.actions.has(Action::SendReject))
    calls.sends.post([alive, receipt] {
      if (!alive->post(ZarCmcpConferenceReject{})) receipt.fail();
    });
  if (step.actions.has(Action::SendLeave))
    calls.sends.post([alive, receipt, why = leaveReason] { alive->sendLeave(why, receipt); });
  if (step.actions.has(Action::ReportTerminated)) calls.report(conference, &ZarCmcpConference::terminated, reason);
  if (step.actions.has(Action::ReportLeft)) calls.report(conference, &ZarCmcpConference::left);
  if (step.actions.has(Action::Release))
    calls.sends.post([alive, last = std::move(conference), ended = std::exchange(subscribers, {})] {
      alive->endpoint->remove(alive->id);
      for (const auto& subscriber : ended)
        if (subscriber) ZarCmcpServerSubscriberEnd(*subscriber);
    });
  return step.result;
}

void ZarCmcpServerMember::sendAccept(const ZarSendReceipt& receipt) {
  const auto answered = [this](const ZarCmcpReply* reply, const std::string&, bool noResponse) {
    if (reply && reply->result == zarResult::Ok) return;
    const auto reason = reasonOf(reply, noResponse);
    ZAR_LOG(category, Error, "%s: AcceptAck failed: %s", peer(), ZarCmcpDialogEndReasonGetName(reason));
    handle(Event::Terminate, reason);
  };
  if (sendCommand(ZarCmcpConferenceAccept{}, answered)) {
    ZAR_LOG(category, Debug, "%s: Sent Accept", peer());
    return;
  }
  ZAR_LOG(category, Error, "%s: Sending terminate because of connection failure", peer());
  receipt.fail();
  handle(Event::Terminate, Reason::ConnectionFailure);
}

void ZarCmcpServerMember::sendLeave(ZarCmcpLeaveReason reason, const ZarSendReceipt& receipt) {
  const ZarCmcpConferenceLeave leave{.conference = conferenceName, .reason = static_cast<std::uint32_t>(reason)};
  if (sendCommand(leave, [this](auto&&...) { handle(Event::LeaveEnded); })) return;
  receipt.fail();
  handle(Event::LeaveEnded);
}

// ---- What the participant sends ----

Result ZarCmcpServerMember::process(const ZarCmcpCommand& command, ZarCmcpReply&) {
  switch (command.payload.index()) {
    case ZarCmcpCommand::kConferenceJoin:
      return processJoin();
    case ZarCmcpCommand::kConferenceLeave:
      return processLeave(std::get<ZarCmcpConferenceLeave>(command.payload));
    case ZarCmcpCommand::kConferenceUpdate:
    case ZarCmcpCommand::kConferenceShow:
    case ZarCmcpCommand::kConferenceShowSelected:
    case ZarCmcpCommand::kGenericCommand:
      return processWhileJoined(command.payload);
    default:
      return Result::ProtocolViolation;
  }
}

Result ZarCmcpServerMember::processJoin() {
  if (!handle(Event::JoinReceived)) return Result::InvalidState;
  ZarCmcpConference filledIn;
  auto result = listener(self(), filledIn);
  if (result != Result::Ok) {
    if (handle(Event::NotAdmitted))
      ZAR_LOG(category, Debug, "%s: Sending %d on Join", peer(), static_cast<int>(result));
    else
      ZAR_LOG(category, Debug, "%s: Sending DialogTerminated on Join", peer());
    return result;
  }
  const auto offered = std::make_shared<const ZarCmcpConference>(std::move(filledIn));
  calls.run([&](const ZarSendReceipt& receipt) {
    result = advance(Event::Admitted, Reason::Other, receipt);
    if (result == Result::Ok) conference = offered;
    if (state == State::WaitAccept) calls.report(conference, &ZarCmcpConference::admitted);
    // The member ended during the call of the join listener, before there was a conference to report it to.
    if (endReason) calls.report(offered, &ZarCmcpConference::terminated, *endReason);
    return true;
  });
  return result;
}

Result ZarCmcpServerMember::processLeave(const ZarCmcpConferenceLeave& leave) {
  if (leave.conference != conferenceName) {
    ZAR_LOG(category, Debug, "%s: Sending UnknownConference on Leave", peer());
    return Result::UnknownConference;
  }
  if (!handle(Event::Terminate, Reason::Left)) {
    ZAR_LOG(category, Debug, "%s: Sending UnknownDialog on Leave [state=%d]", peer(),
            static_cast<int>(State::Terminated));
    return Result::UnknownDialog;
  }
  ZAR_LOG(category, Debug, "%s: terminated; removing dialog on Leave", peer());
  return Result::Ok;
}

Result ZarCmcpServerMember::processWhileJoined(const ZarCmcpCommand::Payload& payload) {
  std::unique_lock guard(calls.lock);
  if (state != State::Joined) return Result::UnknownDialog;
  const auto* update = std::get_if<ZarCmcpConferenceUpdate>(&payload);
  if (update) info.flags = merged(info.flags, *update);
  const auto flags = info.flags;
  const auto served = conference;
  guard.unlock();
  if (const auto* command = std::get_if<ZarCmcpConferenceShow>(&payload)) return show(*served, *command);
  if (const auto* command = std::get_if<ZarCmcpConferenceShowSelected>(&payload))
    return showSelected(*served, *command);
  if (update && served->updated) served->updated(flags);
  if (const auto* command = std::get_if<ZarCmcpGenericCommand>(&payload); command && served->genericData)
    served->genericData(*command);
  return Result::Ok;
}

// ---- Subscriptions ----

bool ZarCmcpManagerAttachSubscriber(ZarCmcpManager& manager, const ZarRemoteEntity& remote,
                                    const std::string& conference, ZarCmcpPackage package,
                                    std::shared_ptr<ZarCmcpServerSubscriber> subscriber) {
  for (const auto& dialog : manager.dialogs()) {
    auto* const member = dialog->remote.get() == &remote ? dynamic_cast<ZarCmcpServerMember*>(dialog.get()) : nullptr;
    if (!member || member->conferenceName != conference) continue;
    std::unique_lock guard(member->calls.lock);
    if (member->state == State::Terminated) continue;
    const auto replaced = std::exchange(member->subscribers[static_cast<std::size_t>(package)], std::move(subscriber));
    const auto served = member->conference;
    guard.unlock();
    if (replaced) ZarCmcpServerSubscriberEnd(*replaced);
    if (served && served->subscribed) served->subscribed(package);
    return true;
  }
  return false;
}

void ZarCmcpServerMember::notify(ZarCmcpPackage package, const char* what, const std::function<std::string()>& write) {
  std::unique_lock guard(calls.lock);
  const auto subscriber = state == State::Joined ? subscribers[static_cast<std::size_t>(package)] : nullptr;
  guard.unlock();
  if (!subscriber) return;
  auto text = write();
  ZAR_LOG(category, Debug, "Sending a %s to [%s]", what, peer());
  ZAR_LOG(category, Debug, "%s", text.c_str());
  ZarCmcpServerSubscriberNotify(*subscriber, conferenceName, std::move(text));
}

void ZarCmcpServerMemberNotifyRoster(ZarCmcpServerMember& member, std::vector<ZarRosterEntry> roster) {
  if (roster.empty()) return;
  member.notify(ZarCmcpPackage::Participant, "Full Roster",
                [&] { return ZarCmcpRosterWrite({.added = std::move(roster)}, true); });
}

void ZarCmcpServerMemberNotifyRosterChange(ZarCmcpServerMember& member, const ZarCmcpRosterChange& change) {
  if (change.added.empty() && change.updated.empty() && change.removed.empty()) return;
  member.notify(ZarCmcpPackage::Participant, "Roster Change", [&] { return ZarCmcpRosterWrite(change, false); });
}

void ZarCmcpServerMemberNotifySelectedParticipants(ZarCmcpServerMember& member,
                                                   const std::vector<ZarRosterEntry>& selected) {
  member.notify(ZarCmcpPackage::SelectedParticipant, "Selected Participant Change",
                [&] { return ZarCmcpSelectionWrite(member.conferenceName, selected, member.plainSelection); });
}

void ZarCmcpServerMemberNotifyConferenceFoci(ZarCmcpServerMember& member, const ZarCmcpMeshChange& change, bool full) {
  member.notify(ZarCmcpPackage::Mesh, "Mesh Roster Change", [&] { return ZarCmcpMeshesWrite(change, full); });
}

// ---- Operations ----

ZarCmcpMemberInfo ZarCmcpServerMemberGetInfo(const ZarCmcpServerMember& member) {
  const std::lock_guard guard(member.calls.lock);
  return member.info;
}

void ZarCmcpServerMemberSetPlainSelection(ZarCmcpServerMember& member, bool plain) { member.plainSelection = plain; }

bool ZarCmcpServerMemberAccept(ZarCmcpServerMember& member) { return member.handle(Event::Accept); }
bool ZarCmcpServerMemberReject(ZarCmcpServerMember& member) { return member.handle(Event::Reject); }
void ZarCmcpServerMemberTerminate(ZarCmcpServerMember& member) {
  member.handle(Event::Terminate, Reason::SessionTerminated);
}

bool ZarCmcpServerMemberLeave(ZarCmcpServerMember& member, ZarCmcpLeaveReason reason) {
  const auto alive = member.self();
  return member.calls.run([&](const ZarSendReceipt& receipt) {
    member.leaveReason = reason;
    return member.advance(Event::Leave, Reason::Other, receipt) == Result::Ok;
  });
}

bool ZarCmcpServerMemberSendGenericData(ZarCmcpServerMember& member, ZarCmcpGenericCommand command) {
  std::unique_lock guard(member.calls.lock);
  const auto state = member.state;
  guard.unlock();
  const auto protocol = command.protocol;
  const char* failure = nullptr;
  if (state == State::Idle || state == State::Leaving || state == State::Terminated)
    failure = "server member not in joined state";
  else if (!xml::isContent(command.content))
    failure = "the content is not well-formed";
  else if (!member.post(std::move(command)))
    failure = "SendCommand failed";
  if (failure)
    ZAR_LOG(category, Error, "Could not send data <%s> - %s", protocol.c_str(), failure);
  else
    ZAR_LOG(category, Debug, "Sent generic data <%s>", protocol.c_str());
  return !failure;
}
