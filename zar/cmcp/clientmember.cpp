#include "zar/cmcp/clientmember.h"

#include <utility>

#include "zar/cmcp/clientmember_impl.h"
#include "zar/cmcp/packages.h"

using Phase = ZarCmcpClientMemberState::Phase;
using Event = ZarCmcpClientMemberEvent;
using Action = ZarCmcpClientMemberAction;
using Result = ZarCmcpResult;

namespace {

ZarCmcpJoinResult failureOf(const ZarCmcpReply* reply) {
  using enum ZarCmcpJoinResult;
  if (!reply) return NoResponse;
  switch (static_cast<Result>(reply->result)) {
    case Result::Ok:
      return ProtocolViolation;  // it names no dialog
    case Result::PermissionDenied:
      return Refused;
    case Result::UnknownConference:
      return UnknownConference;
    case Result::ConferenceFull:
      return ConferenceFull;
    case Result::AlreadyInConference:
      return AlreadyInConference;
    default:
      return ZarCmcpIsClientError(reply->result) ? MiscLocalError : MiscRemoteError;
  }
}

ZarCmcpRemovalCause causeOf(const ZarCmcpConferenceLeave& leave) {
  switch (static_cast<ZarCmcpLeaveReason>(leave.reason.value_or(0))) {
    case ZarCmcpLeaveReason::ShuttingDown:
      return ZarCmcpRemovalCause::ShuttingDown;
    case ZarCmcpLeaveReason::ConferenceDestroyed:
      return ZarCmcpRemovalCause::ConferenceDestroyed;
    case ZarCmcpLeaveReason::SessionTerminated:
      return ZarCmcpRemovalCause::SessionTerminated;
    default:
      return ZarCmcpRemovalCause::Booted;
  }
}

/// A join names only the flags that depart from a server's defaults.
ZarCmcpConferenceJoin withFlags(ZarCmcpConferenceJoin join, const ZarOptionalFlagTriple& flags) {
  if (flags.recording == true) join.recording = true;
  if (flags.hidden == true) join.hidden = true;
  if (flags.selectable == false) join.selectable = false;
  return join;
}

std::optional<std::string> unlessEmpty(std::string text) {
  return text.empty() ? std::nullopt : std::optional(std::move(text));
}

template <class Value>
bool configure(ZarCmcpClientMember& member, Value ZarCmcpConferenceJoin::*field, Value value) {
  const std::lock_guard guard(member.calls.lock);
  if (member.state.phase != Phase::Created) return false;
  member.join.*field = std::move(value);
  return true;
}

}  // namespace

ZarCmcpClientMember::ZarCmcpClientMember(Origin origin, ZarCmcpConferenceJoin command)
    : ZarCmcpDialog(std::move(origin)), conference(command.conference), join(std::move(command)) {}

std::shared_ptr<ZarCmcpClientMember> ZarCmcpManagerCreateClientMember(ZarCmcpManager& manager,
                                                                      std::shared_ptr<ZarRemoteEntity> remote,
                                                                      const ZarCmcpCarrier& carrier,
                                                                      std::string conference,
                                                                      std::optional<ZarCmcpMeshId> mesh) {
  std::vector packages{ZarCmcpPackage::Participant, ZarCmcpPackage::SelectedParticipant};
  if (mesh) packages.push_back(ZarCmcpPackage::Mesh);
  if (mesh && mesh->version == 0u) mesh->version.reset();
  const auto member =
      manager.create<ZarCmcpClientMember>(remote, carrier.userName, "",
                                          ZarCmcpConferenceJoin{.gm = ZarCmcpGhostMode::gen,
                                                                .conference = conference,
                                                                .meshId = std::move(mesh),
                                                                .session = unlessEmpty(carrier.session)});
  std::vector<std::shared_ptr<ZarCmcpClientSubscriber>> subscribers;
  for (const auto package : packages) {
    const std::weak_ptr weak = member;
    const auto notified = [weak, package](const std::string&, const std::string& event) {
      const auto member = weak.lock();
      return member ? member->notified(package, event) : Result::UnknownPackage;
    };
    const auto ended = [weak](bool answered) {
      if (const auto member = weak.lock()) member->handle(answered ? Event::PartEnded : Event::PartFailed);
    };
    subscribers.push_back(manager.create<ZarCmcpClientSubscriber>(
        remote, carrier.userName, "", ZarCmcpPackageGetName(package), std::vector{conference},
        ZarCmcpClientSubscriber::Listener{{notified}, ended}));
  }
  std::unique_lock guard(member->calls.lock);
  if (member->state.phase == Phase::Created) {
    member->state.subscriptions = static_cast<int>(subscribers.size());
    member->subscribers = std::move(subscribers);
    return member;
  }
  guard.unlock();  // the tunnel has closed meanwhile
  for (const auto& subscriber : subscribers) subscriber->abort();
  return nullptr;
}

// ---- The state machine's shell ----

ZarCmcpResult ZarCmcpClientMember::handle(Event event, Details details) {
  const auto alive = self();
  auto result = Result::Ok;
  const bool sent = calls.run([&](const ZarSendReceipt& receipt) {
    result = advance(event, details, receipt);
    return true;
  });
  return sent ? result : Result::MiscClientError;
}

ZarCmcpResult ZarCmcpClientMember::advance(Event event, Details details, const ZarSendReceipt& receipt) {
  const auto step = ZarCmcpClientMemberStepOn(state, event);
  state = step.next;
  const auto alive = self();
  if (step.actions.has(Action::SendJoin))
    calls.sends.post([alive, receipt, command = withFlags(join, std::exchange(pendingFlags, {}))] {
      alive->sendJoin(command, receipt);
    });
  if (step.actions.has(Action::Subscribe))
    for (const auto& subscriber : subscribers) calls.sends.post([subscriber] { subscriber->subscribe(); });
  if (step.actions.has(Action::SendLeave)) {
    if (event != Event::Leave) receipt.take();  // a deferred leave: its caller has returned already
    calls.sends.post([alive, receipt, step] { alive->sendLeave(step.actions.has(Action::Unsubscribe), receipt); });
  }
  if (step.actions.has(Action::ReportJoin)) calls.report(listener, &Listener::joinCompleted, details.join);
  if (step.actions.has(Action::ReportLeft)) calls.report(listener, &Listener::leaveCompleted, state.cleanly);
  if (step.actions.has(Action::ReportRemoved)) calls.report(listener, &Listener::removed, details.removal);
  // That call holds the last reference to the listener, so that it is destroyed without the lock.
  if (step.actions.has(Action::Release)) calls.sends.post([alive, last = std::move(listener)] { alive->release(); });
  return step.result;
}

bool ZarCmcpClientMember::isJoined() const {
  return state.phase == Phase::Joining || state.phase == Phase::AwaitingAdmission || state.phase == Phase::Active;
}

void ZarCmcpClientMember::sendJoin(ZarCmcpConferenceJoin command, const ZarSendReceipt& receipt) {
  const auto answered = [this](const ZarCmcpReply* reply, const std::string&, bool) {
    handle(establish(reply) ? Event::JoinAnswered : Event::JoinFailed, {failureOf(reply), {}});
  };
  if (!sendCommand(std::move(command), answered)) handle(receipt.fail() ? Event::Abort : Event::JoinFailed);
}

void ZarCmcpClientMember::sendLeave(bool unsubscribe, const ZarSendReceipt& receipt) {
  int failed = 0;
  if (unsubscribe)
    for (const auto& subscriber : subscribers) failed += !subscriber->unsubscribe();
  failed += !sendCommand(ZarCmcpConferenceLeave{.conference = conference},
                         [this](const ZarCmcpReply* reply, const std::string&, bool) {
                           handle(reply ? Event::PartEnded : Event::PartFailed);
                         });
  if (failed == 0) return;
  // Either the caller hears of it or the listener, never both.
  calls.run([&](const ZarSendReceipt& own) {
    if (state.phase == Phase::Leaving && receipt.fail()) advance(Event::Abort, kPeerLost, own);
    while (failed-- > 0) advance(Event::PartFailed, kPeerLost, own);
    return true;
  });
}

void ZarCmcpClientMember::release() {
  endpoint->remove(id);
  for (const auto& subscriber : subscribers) subscriber->abort();
}

// ---- What the server sends ----

ZarCmcpResult ZarCmcpClientMember::process(const ZarCmcpCommand& command, ZarCmcpReply&) {
  switch (command.payload.index()) {
    case ZarCmcpCommand::kConferenceAccept:
      return handle(Event::AcceptReceived, {ZarCmcpJoinResult::Admitted, {}});
    case ZarCmcpCommand::kConferenceReject:
      return handle(Event::RejectReceived, {ZarCmcpJoinResult::Refused, {}});
    case ZarCmcpCommand::kConferenceLeave:
      return handle(Event::LeaveReceived, {{}, causeOf(std::get<ZarCmcpConferenceLeave>(command.payload))});
    case ZarCmcpCommand::kGenericCommand: {
      auto generic = std::get<ZarCmcpGenericCommand>(command.payload);
      generic.source = unlessEmpty(generic.source.value_or(""));
      const ZarNotifier::Lock guard(calls.reports, calls.lock);
      if (isJoined()) calls.report(listener, &Listener::genericCommandReceived, std::move(generic));
      return Result::Ok;
    }
    default:
      return Result::ProtocolViolation;
  }
}

ZarCmcpResult ZarCmcpClientMember::notified(ZarCmcpPackage package, const std::string& event) {
  const auto report = [this](auto function, auto&& value) {
    const ZarNotifier::Lock guard(calls.reports, calls.lock);
    if (state.phase == Phase::Active) calls.report(listener, function, std::move(value));
    return Result::Ok;
  };
  const auto reportEither = [&](auto read, auto set, auto modified) {
    if (!read) return Result::PackageSyntaxError;
    return read->full ? report(set, read->change.added) : report(modified, read->change);
  };
  if (package == ZarCmcpPackage::Participant)
    return reportEither(ZarCmcpRosterRead(event, localUri, ZarRemoteEntityGetSourceUri(*remote)), &Listener::rosterSet,
                        &Listener::rosterModified);
  if (package == ZarCmcpPackage::Mesh)
    return reportEither(ZarCmcpMeshesRead(event, conference), &Listener::meshesSet, &Listener::meshesModified);
  auto ids = ZarCmcpSelectionRead(event);
  return ids ? report(&Listener::selectedParticipantsChanged, *ids) : Result::PackageSyntaxError;
}

void ZarCmcpClientMemberCatchUp(ZarCmcpClientMember& member) {
  {
    const std::lock_guard guard(member.calls.lock);
    member.shown.clear();  // a source may have gone and come back meanwhile
  }
  for (const auto& subscriber : member.subscribers) subscriber->startAnew();
}

// ---- Operations ----

bool ZarCmcpClientMemberSetDisplayText(ZarCmcpClientMember& member, std::string text) {
  return configure(member, &ZarCmcpConferenceJoin::displayText, unlessEmpty(std::move(text)));
}

bool ZarCmcpClientMemberSetGhostMode(ZarCmcpClientMember& member, ZarCmcpGhostMode mode) {
  const bool known = mode == ZarCmcpGhostMode::noGen || mode == ZarCmcpGhostMode::gen;
  return configure(member, &ZarCmcpConferenceJoin::gm, std::optional(known ? mode : ZarCmcpGhostMode::noSel));
}

bool ZarCmcpClientMemberSetLocalConferenceId(ZarCmcpClientMember& member, std::string id) {
  return configure(member, &ZarCmcpConferenceJoin::localConferenceId, unlessEmpty(std::move(id)));
}

bool ZarCmcpClientMemberUpdateFlags(ZarCmcpClientMember& member, const ZarOptionalFlagTriple& flags) {
  const auto alive = member.self();
  return member.calls.run([&](const ZarSendReceipt& receipt) {
    if (member.state.phase != Phase::Created && !member.isJoined()) return false;
    member.pendingFlags.merge(flags);
    if (member.state.phase == Phase::Created) return true;
    // The flags are taken when their turn has come, so that what piles up meanwhile goes out as one update.
    member.calls.sends.post([alive, receipt] {
      std::unique_lock guard(alive->calls.lock);
      const auto due = std::exchange(alive->pendingFlags, {});
      if (due.isEmpty() || !alive->isJoined()) return;
      guard.unlock();
      if (!alive->post(
              ZarCmcpConferenceUpdate{.recording = due.recording, .hidden = due.hidden, .selectable = due.selectable}))
        receipt.fail();
    });
    return true;
  });
}

bool ZarCmcpClientMemberJoin(ZarCmcpClientMember& member, ZarCmcpMemberListener listener) {
  const auto alive = member.self();
  const auto shared = std::make_shared<const ZarCmcpMemberListener>(std::move(listener));
  return member.calls.run([&](const ZarSendReceipt& receipt) {
    if (member.advance(Event::Join, member.kPeerLost, receipt) != Result::Ok) return false;
    member.listener = shared;
    return true;
  });
}

bool ZarCmcpClientMemberLeave(ZarCmcpClientMember& member) { return member.handle(Event::Leave) == Result::Ok; }

void ZarCmcpClientMemberAbort(ZarCmcpClientMember& member) {
  const auto alive = member.self();
  member.calls.reports.close();
  member.handle(Event::Abort);
}

bool ZarCmcpClientMemberSendGenericCommand(ZarCmcpClientMember& member, ZarCmcpGenericCommand command) {
  {
    const std::lock_guard guard(member.calls.lock);
    if (member.state.phase != Phase::Joining && member.state.phase != Phase::Active) return false;
  }
  if (!xml::isContent(command.content)) {
    ZAR_LOG(ZarSignalingLog, Error, "%s: The content of <%s> is not well-formed", member.peer(),
            command.protocol.c_str());
    return false;
  }
  if (!command.source)
    command.source = member.localUri.empty() ? ZarRemoteEntityGetSourceUri(*member.remote) : member.localUri;
  return member.post(std::move(command));
}
