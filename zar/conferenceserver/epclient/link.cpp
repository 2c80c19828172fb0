#include "zar/conferenceserver/epclient/link.h"

#include "zar/emcp/emcp.xsd.h"

using namespace std::chrono_literals;
using Event = ZarCsEpLinkEvent;
using Remark = ZarCsEpLinkRemark;
using Send = ZarCsEpLinkSend;
using State = ZarCsEpClientState;
using Status = ZarCsEpClientStatus;

namespace {

constexpr auto kJoinPatience = 30s;  // then the failure is reported to the owner
constexpr auto kJoinLimit = 120s;    // then the connection is given up for a new one
constexpr auto kAuthorizationPatience = 30s;

class Rules {
 public:
  Rules(const ZarCsEpLink& before, ovra5::Clock::Time now) : step_{before}, link_(step_.next), now_(now) {}

  ZarCsEpLinkStep apply(const Event& event) && {
    if (link_.state != State::Stopped) dispatch(event);
    return step_;
  }

 private:
  void dispatch(const Event& event) {
    switch (event.kind) {
      case Event::Start:
        if (link_.state == State::NotStarted) connect(Remark::Joining, true);
        return;
      case Event::AddressGiven:
      case Event::AddressWithdrawn:
        link_.haveVmAddress = event.kind == Event::AddressGiven;
        if (link_.state != State::NotStarted) restart(true);
        return;
      case Event::Tick:
        return tick(event.random);
      case Event::Acknowledged:
      case Event::Unanswered:
        return requestEnded(event);
      case Event::UpdatesStarted:
        link_.state = State::Running;
        return;
      case Event::Reset:
        return reset(static_cast<ZarCsEmcpParserResetReasonType>(event.code));
      case Event::ManagerConnect:
        return managerConnected();
      case Event::ForeignConnect:
        return giveUp(Status::BadConnect);
      case Event::Exit:
        link_.state = State::WaitExitAck;
        step_.send = Send::Exit;
        return;
      case Event::Stop:
        link_.state = State::Stopped;
        return;
    }
  }

  void connect(Remark remark, bool isFresh) {
    step_.remark = link_.haveVmAddress ? remark : Remark::WaitingForManager;
    if (link_.haveVmAddress) {
      beginJoin();
    } else {
      link_.state = State::WaitConnect;
    }
    if (isFresh) setStatus(Status::OK);
  }

  /// Unless it is fresh, the status and the back-off carry over.
  void restart(bool isFresh) {
    step_.disconnects = true;
    if (isFresh) link_.backoffCount = 0;
    connect(Remark::JoiningAfterDisconnect, isFresh);
  }

  void beginJoin() {
    link_.state = State::Joining;
    link_.joinStart = now_;
    link_.joinTimeoutStatus = Status::NoComms;
    link_.heartbeatOutstanding = false;  // the outcome of a dropped contact's heartbeat is never reported
    request(Send::ConnCheck);
  }

  void managerConnected() {
    if (link_.state == State::WaitConnect) {
      beginJoin();
      return setStatus(Status::OK);
    }
    step_.disconnects = true;
  }

  void tick(std::uint32_t random) {
    if (link_.state == State::Joining) {
      const auto elapsed = now_ - link_.joinStart;
      if (elapsed >= kJoinPatience) setStatus(link_.joinTimeoutStatus);
      if (link_.joinOutstanding || !tickBackoff(random)) return;
      if (link_.status == Status::NoComms && elapsed >= kJoinLimit) return restart(false);
      step_.remark = Remark::ResendingConnCheck;
      request(Send::ConnCheck);
    } else if (link_.isJoined()) {
      if (now_ - link_.lastHeartbeatAck >= link_.heartbeatTimeout) setStatus(Status::NoComms);
      if (link_.heartbeatOutstanding || !tickBackoff(random)) return;
      if (link_.status == Status::NoComms) return restart(false);
      request(Send::Heartbeat);
    }
  }

  bool tickBackoff(std::uint32_t random) {
    const Status status = link_.status;
    if (status == Status::ContactLost || status == Status::VmSysErr || status == Status::NoComms)
      return ZarCsEpLinkTickBackoff(link_.backoffCount, random);
    link_.backoffCount = 0;
    return true;
  }

  void request(Send what) {
    step_.send = what;
    (what == Send::Heartbeat ? link_.heartbeatOutstanding : link_.joinOutstanding) = true;
  }

  void requestEnded(const Event& event) {
    const bool isAcknowledged = event.kind == Event::Acknowledged;
    if (event.request == Send::Exit) {
      if (link_.state != State::WaitExitAck) return remark(Remark::Unexpected);
      return giveUp(isAcknowledged ? Status::ExitAcked : Status::ExitFailed);
    }
    if (event.request == Send::Heartbeat) {
      link_.heartbeatOutstanding = false;
      if (!link_.isJoined()) return remark(Remark::Unexpected);
      if (isAcknowledged) heartbeatAcknowledged(static_cast<ZarCsEmcpParserHeartbeatStatusType>(event.code));
      return;
    }
    link_.joinOutstanding = false;
    if (link_.state != State::Joining) return remark(Remark::Unexpected);
    if (!isAcknowledged) return keepJoining(Status::NoComms, Remark::None);
    if (event.request == Send::ConnCheck) return request(Send::Join);
    joinAcknowledged(static_cast<ZarCsEmcpParserRejectCodeType>(event.code));
  }

  void joinAcknowledged(ZarCsEmcpParserRejectCodeType code) {
    using enum ZarCsEmcpParserRejectCodeType;
    switch (code) {
      case OK:
        return joined(true);
      case WaitAuthorization:
        return joined(false);
      case ContactLost:
        return keepJoining(Status::ContactLost, Remark::ContactLost);
      case SystemError:
        return keepJoining(Status::VmSysErr, Remark::ManagerError);
      case BadVersion:
        return giveUp(Status::BadVersion, Remark::BadVersion);
      case BadSessionId:
        return giveUp(Status::BadSessionId, Remark::BadSessionId);
    }
    giveUp(Status::BadComms, Remark::UnknownRejection);
  }

  void joined(bool isAuthorized) {
    remark(isAuthorized ? Remark::Joined : Remark::JoinedUnauthorized);
    link_.state = State::WaitStartUpdating;
    link_.authorized = isAuthorized;
    link_.lastHeartbeatAck = link_.authWaitStart = now_;
    setStatus(Status::OK);
  }

  void keepJoining(Status reason, Remark why) {
    remark(why);
    link_.joinTimeoutStatus = reason;
  }

  void heartbeatAcknowledged(ZarCsEmcpParserHeartbeatStatusType status) {
    using enum ZarCsEmcpParserHeartbeatStatusType;
    link_.lastHeartbeatAck = now_;
    const bool awaitsAuthorization = link_.state == State::WaitStartUpdating && !link_.authorized;
    switch (status) {
      case OK:
        if (!awaitsAuthorization) return;
        link_.authorized = true;
        return setStatus(Status::OK);
      case NotAuthorized:
        if (!awaitsAuthorization) return giveUp(Status::BadComms, Remark::AuthorizationLost);
        if (now_ - link_.authWaitStart >= kAuthorizationPatience) setStatus(Status::LongAuthWait);
        return remark(Remark::StillUnauthorized);
      case Rejoin:
        beginJoin();
        setStatus(Status::OK);
        return remark(Remark::RejoinRequested);
    }
    giveUp(Status::BadComms, Remark::UnknownHeartbeatStatus);
  }

  void reset(ZarCsEmcpParserResetReasonType option) {
    using enum ZarCsEmcpParserResetReasonType;
    switch (option) {
      case reboot:
        return giveUp(Status::RebootRequested);
      case shutdown:
        return giveUp(Status::ShutdownRequested);
      case ZarCsEmcpParserResetReasonType::restart:
        return giveUp(Status::RestartRequested);
      case clear:
        return giveUp(Status::ClearRequested);
    }
    giveUp(Status::BadComms, Remark::UnknownReset);
  }

  void giveUp(Status status, Remark why = Remark::None) {
    remark(why);
    link_.state = State::Idle;
    setStatus(status);
  }

  void setStatus(Status status) {
    if (status != link_.status) step_.report = {link_.status = status, link_.state};
  }

  void remark(Remark what) { step_.remark = what; }

  ZarCsEpLinkStep step_;
  ZarCsEpLink& link_;
  const ovra5::Clock::Time now_;
};

}  // namespace

ZarCsEpLinkStep ZarCsEpLinkStepOn(const ZarCsEpLink& link, const Event& event, ovra5::Clock::Time now) {
  return Rules(link, now).apply(event);
}

bool ZarCsEpLinkTickBackoff(std::uint32_t& count, std::uint32_t random) {
  constexpr std::uint32_t kAttemptsPerBand = 6, kWidestBand = 12288;  // attempts are then 5.7 hours apart
  std::uint32_t position = count++;
  if (position < kAttemptsPerBand) return true;
  position -= kAttemptsPerBand;
  std::uint32_t band = 2 * kAttemptsPerBand;
  for (; position >= band && band < kWidestBand; band *= 2) position -= band;
  const std::uint32_t spacing = band / kAttemptsPerBand;
  if (position == 0) count += random % spacing;
  return position % spacing == 0;
}
