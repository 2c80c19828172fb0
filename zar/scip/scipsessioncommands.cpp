// A session on the wire: its steps as commands, and the peer's commands and replies as events.
#include <utility>

#include "zar/records/media/conversion.h"
#include "zar/scel/translation.h"
#include "zar/scip/scipsession_impl.h"

using Event = ZarScipSessionEvent;
using Action = ZarScipSessionAction;
using Step = ZarScipSessionStep;
using Reason = ZarSessionEndReason;
using Result = ZarScipResultCode;
using Party = ZarScipSession::Party;
using Payload = ZarScipCommand::Payload;

namespace {

// ---- What is sent ----

std::vector<ZarProtocolIdentity> identityOf(const Party& party) {
  std::vector<ZarProtocolIdentity> elements;
  for (const auto& pair : party.identity) elements.push_back({.name = pair.name, .version = pair.value});
  return elements;
}

Payload commandFor(Action action, const ZarScipSession& session) {
  const Party& own = session.own;
  const auto capabilities = [&] { return ZarScelCapabilitiesConstructFromGeneric(own.capabilities); };
  const auto focus = own.capabilities.focus ? std::optional(true) : std::nullopt;
  switch (action) {
    case Action::SendInitiate:
      return ZarScipSessionInitiate{.displayText = own.displayText,
                                    .capabilities = capabilities(),
                                    .identity = identityOf(own),
                                    .focusFlag = own.capabilities.focus,
                                    .to = session.peer.uri,
                                    .endpointId = own.uri};
    case Action::SendReinitiate:
      return ZarScipSessionInitiate{.displayText = own.displayText, .capabilities = capabilities(), .focusFlag = focus};
    case Action::SendAnswer:
    case Action::SendUpdateAnswer:
      return ZarScipSessionAnswer{.displayText = own.displayText,
                                  .capabilities = capabilities(),
                                  .identity = identityOf(own),
                                  .focusFlag = focus};
    case Action::SendUpdate:
      return ZarScipSessionUpdate{.capabilities = capabilities()};
    case Action::SendAccept:
    case Action::SendUpdateAccept:
      return ZarScipSessionAccept{.endpointId = session.localUri};
    case Action::SendUpdateReject:
      return ZarScipSessionReject{};
    default:
      return ZarScipSessionTerminate{};
  }
}

/// Whether the peer may take the same offer a moment later.
bool isRefusedForNow(const ZarScipReply& reply) {
  const auto result = static_cast<Result>(reply.result);
  return result == Result::UpdateInProgress || result == Result::Busy || result == Result::Glare;
}

/// The event that follows from a command's reply, or from its absence.
std::optional<Event> outcomeOf(Action action, const ZarScipReply* reply, bool noResponse) {
  const bool good = reply && reply->result == zarResult::Ok;
  const Reason reason = reply && !good ? ZarScipSessionResultToReason(reply->result)
                        : noResponse   ? Reason::NoResponse
                                       : Reason::ProtocolViolation;
  switch (action) {
    case Action::SendInitiate:
      return Event{good && reply->dialogId.remote ? Event::InitiateAcked : Event::InitiateFailed, reason};
    case Action::SendReinitiate:
      return Event{good                      ? Event::ReinitiateAcked
                   : !reply                  ? Event::ReinitiateLost
                   : isRefusedForNow(*reply) ? Event::ReinitiateRefused
                                             : Event::ReinitiateFailed};
    case Action::SendAnswer:
    case Action::SendAccept:
      if (good) return std::nullopt;
      return Event{Event::Failed, reason};
    case Action::SendUpdate:
      return Event{good ? Event::UpdateAcked : reply ? Event::UpdateRefused : Event::UpdateLost};
    case Action::SendTerminate:
      return Event{Event::Failed, Reason::TerminateCompleted};
    default:  // an update's answer may be lost with its connection, and the session go on over another one
      return std::nullopt;
  }
}

/// The same for a command that could not be sent. `returned`: the operation that caused it returns false.
std::optional<Event> outcomeOfUnsent(Action action, bool returned) {
  if (returned && (action == Action::SendInitiate || action == Action::SendTerminate)) return Event{Event::Stop};
  if (action == Action::SendAccept) return Event{Event::Failed, Reason::ConnectionFailure};
  if (action == Action::SendAnswer) return std::nullopt;
  return outcomeOf(action, nullptr, true);
}

/// `reinitiates` is the session's count when the command was decided.
void send(ZarScipSession& session, Action action, Payload command, unsigned reinitiates,
          const ZarSendReceipt& receipt) {
  const auto ended = [=, &session](const ZarScipReply* reply, const std::string& responder, bool noResponse) {
    if (action == Action::SendInitiate && session.establish(reply)) session.setRemoteUri(responder);
    if (reply) session.logReply(action, reply->result == zarResult::Ok);
    const auto event = outcomeOf(action, reply, noResponse);
    if (!event) return;
    session.calls.run([&](const ZarSendReceipt& next) {
      // The peer may have concluded a reinitiate whose reply was lost, and another may have begun. The late end of the
      // earlier one is then ignored.
      if (action != Action::SendReinitiate || reinitiates == session.reinitiates) session.advance(*event, next);
      return true;
    });
  };
  if (session.sendCommand(std::move(command), ended)) return;
  if (const auto event = outcomeOfUnsent(action, receipt.fail())) session.handle(*event);
}

// ---- What is received ----

/// Takes an offer, an answer or an update. `more(step)` runs under the lock.
template <class Command, class More>
Step receive(ZarScipSession& session, Event::Kind kind, const Command& command, More more) {
  auto capabilities =
      command.capabilities ? ZarSessionCapabilitiesConstructFromScel(*command.capabilities) : ZarSessionCapabilities{};
  Step step;
  session.calls.run([&](const ZarSendReceipt& receipt) {
    step = session.advance({.kind = kind, .usable = capabilities.has_value()}, receipt);
    if (step.actions.has(Action::StoreRemote)) {
      capabilities->focus = session.peer.capabilities.focus;
      if constexpr (requires { command.focusFlag; })
        capabilities->focus = command.focusFlag.value_or(capabilities->focus);
      session.peer.capabilities = std::move(*capabilities);
    }
    more(step);
    return true;
  });
  return step;
}

template <class Command>
void storeIntroduction(Party& peer, const Command& command) {
  peer.displayText = command.displayText;
  peer.identity.clear();
  for (const auto& element : command.identity) peer.identity.push_back({element.name, element.version});
}

void reportShows(ZarScipSession& session, const std::vector<ZarScelReceiveSource>& sources) {
  for (const auto& source : sources) {
    const auto id = std::to_string(source.sourceId);
    if (source.enabled.value_or(true))
      session.calls.report(session.listener, &ZarScipSessionListener::showSource, id,
                           source.params ? ZarShowRequestFromProtocol(*source.params) : ZarShowRequest{});
    else
      session.calls.report(session.listener, &ZarScipSessionListener::hideSource, id);
  }
}

Result admit(ZarScipSession& session, bool focus) {
  const auto& arrival = session.arrival;
  const auto decision = arrival && arrival->admit ? arrival->admit(session.self(), focus) : Result::MiscServerError;
  if (decision != Result::Ok)
    ZAR_LOG(ZarScipSessionLog, Debug, "Initiated callback returned failure for %s, terminating session",
            ZarScipSessionGetRemoteUri(session).c_str());
  session.handle({decision == Result::Ok ? Event::Admitted : Event::Stop});
  return decision;
}

Result process(ZarScipSession& session, const ZarScipSessionInitiate& command) {
  const auto& offered = command.capabilities;
  const bool onlyShows = offered && offered->connections.empty() && !offered->receiveSources.empty();
  const auto kind = !offered ? Event::RefreshReceived : onlyShows ? Event::ShowReceived : Event::OfferReceived;
  const Step step = receive(session, kind, command, [&](const Step& step) {
    if (step.actions.has(Action::ReportShow) || step.actions.has(Action::ReportOffer))
      reportShows(session, command.capabilities->receiveSources);
    if (!step.actions.has(Action::AskAdmission)) return;
    storeIntroduction(session.peer, command);
    if (command.endpointId && session.arrival && session.arrival->anonymous) session.peer.uri = *command.endpointId;
  });
  return step.actions.has(Action::AskAdmission) ? admit(session, command.focusFlag.value_or(false)) : step.result;
}

/// The peer may put its wishes to see sources also into this command, which then has nothing else.
Result process(ZarScipSession& session, const ZarScipSessionUpdate& command) {
  const auto& capabilities = command.capabilities;
  const bool isShow = capabilities && !capabilities->receiveSources.empty() && capabilities->connections.empty();
  return receive(session, isShow ? Event::ShowReceived : Event::UpdateReceived, command,
                 [&](const Step& step) {
                   if (step.actions.has(Action::ReportShow)) reportShows(session, capabilities->receiveSources);
                 })
      .result;
}

Result process(ZarScipSession& session, const ZarScipSessionAnswer& command) {
  return receive(session, Event::AnswerReceived, command,
                 [&](const Step& step) {
                   if (step.actions.has(Action::StoreRemote)) storeIntroduction(session.peer, command);
                 })
      .result;
}

Result process(ZarScipSession& session, Event::Kind kind) {
  auto result = Result::Ok;
  session.calls.run([&](const ZarSendReceipt& receipt) {
    result = session.advance({kind}, receipt).result;
    return true;
  });
  return result;
}

Result process(ZarScipSession& session, const ZarScipGenericCommand& command) {
  if (command.protocol != kZarScipTunnelProtocol) {
    const ZarNotifier::Lock guard(session.calls.reports, session.calls.lock);
    session.calls.report(session.listener, &ZarScipSessionListener::genericCommandReceived, command.protocol,
                         command.content);
  } else if (const auto stack = session.cmcp.lock()) {
    const auto count = [&](int change) {
      const std::lock_guard guard(session.calls.lock);
      session.packetsInHand += change;
      return session.packetsInHand == 0 && std::exchange(session.endsAfterwards, false);
    };
    count(1);
    ZarCmcpSignalingStackProcessTunnelPacket(*stack, session.getTunnel(), command.content);
    if (count(-1))
      session.calls.run([&](const ZarSendReceipt& receipt) {
        receipt.take();  // the caller who has asked for the end has returned, so failures go to the listener
        return session.advance({Event::Terminate}, receipt).result == Result::Ok;
      });
    if (session.tunnelClosed) session.closeTunnel();  // it closed meanwhile, and the packet may have opened a dialog
  }
  return Result::Ok;
}

Result process(ZarScipSession& session, const Payload& payload) {
  switch (payload.index()) {
    case ZarScipCommand::kSessionInitiate:
      return process(session, std::get<ZarScipSessionInitiate>(payload));
    case ZarScipCommand::kSessionAnswer:
      return process(session, std::get<ZarScipSessionAnswer>(payload));
    case ZarScipCommand::kSessionUpdate:
      return process(session, std::get<ZarScipSessionUpdate>(payload));
    case ZarScipCommand::kSessionAccept:
      return process(session, Event::AcceptReceived);
    case ZarScipCommand::kSessionReject:
      return process(session, Event::RejectReceived);
    case ZarScipCommand::kSessionTerminate:
      return process(session, Event::TerminateReceived);
    case ZarScipCommand::kGenericCommand:
      return process(session, std::get<ZarScipGenericCommand>(payload));
    default:
      return Result::MiscClientError;
  }
}

}  // namespace

void ZarScipSession::postCommands(const Step& step, const ZarSendReceipt& receipt) {
  for (const Action action : step.actions) {
    if (action < Action::SendInitiate || action > Action::SendTerminate) continue;
    if (action == Action::SendReinitiate) {
      ++reinitiates;
      closedLinks = ZarRemoteEntityCountClosed(*remote);  // before it is sent: none of these carries it
    }
    calls.sends.post([alive = self(), action, command = commandFor(action, *this), count = reinitiates,
                      receipt]() mutable { send(*alive, action, std::move(command), count, receipt); });
  }
}

void ZarScipSession::processRequest(const std::string&, const ZarScipCommand& command, ZarScipReply& reply) {
  reply.result = static_cast<std::uint32_t>(process(*this, command.payload));
}
