// Which commands are taken, how they are run, and what follows from their results.
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

constexpr unsigned kMostWaiting = 32;

/// After a success, the first refusal by the web proxy is retried: its authentication may only have expired.
bool takeWebProxyRetry(Locked&& s, Status status) {
  if (status == Status::Ok) s->mayRetryWebProxy = true;
  if (status != Status::WebProxyAuthenticationFailed || !std::exchange(s->mayRetryWebProxy, false)) return false;
  ZAR_PORTAL_LOG(Warning, "Web proxy auth failed will reset credentials");
  return true;
}

void logOutAfter(Locked& s, Status status) {
  if (status == Status::InvalidAuthentication) {
    ZAR_PORTAL_LOG(Error, "Logging out user due to Invalid Authentication");
    loseSession(s, ZarPortalLostReason::InvalidAuthentication);
  } else if (status == Status::WebProxyAuthenticationFailed || status == Status::WebProxySchemeUnknown) {
    // A conference has its own connections, and the proxy says nothing about the user's rights.
    if (s->state == State::InConference) return;
    ZAR_PORTAL_LOG(Error, "Logging out user due to Invalid WebProxy Authentication");
    loseSession(s, ZarPortalLostReason::InvalidWebProxyAuthentication);
  }
}

Status admit(Locked&& s, const Command& command, std::uint64_t signIn) {
  if (s->signIn != signIn) return Status::InternalFailure;  // it must not go out in another's name
  if (s->user.kind != ZarPortalLogInKind::Guest || command.isForGuests) return Status::Ok;
  ZAR_PORTAL_LOG(Error, "Dispatch Cmds: Command %d is not supported in guest mode", command.kind);
  return Status::NotForGuests;
}

void dispatch(Session& session, const Command& command, std::uint64_t signIn) {
  Status status = admit(Locked(session), command, signIn);
  if (status == Status::Ok) {
    status = command.run(session);
    if (command.mayLogOut && takeWebProxyRetry(Locked(session), status)) {
      status = command.run(session);
      Locked(session)->mayRetryWebProxy = status == Status::Ok;
    }
  }
  if (command.complete && !isClosing(session)) command.complete(status);
  Locked s(session);
  if (command.mayLogOut && s->signIn == signIn) logOutAfter(s, status);
}

bool enqueue(Locked& s, int kind, Task task) {
  if (s->state == State::Closing) return false;
  if (s->waitingCommands == kMostWaiting) {
    ZAR_PORTAL_LOG(Warning, "Commandtype %d failed as too many commands are waiting", kind);
    return false;
  }
  ++s->waitingCommands;
  onCommandWorker(s.session, [task = std::move(task)](Session& session) {
    --Locked(session)->waitingCommands;
    task(session);
  });
  return true;
}

Task dispatching(Locked& s, Command command) {
  return [command = std::move(command), signIn = s->signIn](Session& session) { dispatch(session, command, signIn); };
}

}  // namespace

Command commandFor(const ZarPortalRequestRow& row, std::function<Status(Session&)> run, ZarPortalDone complete) {
  return {row.kind, row.isForGuests, row.mayLogOut, std::move(run), std::move(complete)};
}

bool post(Session& session, const Command& command) {
  Locked s(session);
  if (isActive(s)) return enqueue(s, command.kind, dispatching(s, command));
  ZAR_PORTAL_LOG(Warning, "Commandtype %d failed as we are in an inactive state. ", command.kind);
  return false;
}

void postFollowUp(Locked& s, Command command) { onCommandWorker(s.session, dispatching(s, std::move(command))); }

bool postUnchecked(Session& session, int kind, const Task& task) {
  Locked s(session);
  return enqueue(s, kind, task);
}

}  // namespace portalsession
