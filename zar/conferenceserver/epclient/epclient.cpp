#include "zar/conferenceserver/epclient/epclient.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include "base/bytes/random.h"
#include "base/zartask/handle.h"
#include "base/zartask/notifier.h"
#include "zar/conferenceserver/epclient/link.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/emcp/client.h"

using namespace std::chrono_literals;
using Commands = ZarCsEmcpParserCommands;
using Event = ZarCsEpLinkEvent;
using ResultCode = ZarCsEmcpParserResultCodeType;
using Send = ZarCsEpLinkSend;
using State = ZarCsEpClientState;

#define SAY(client, level, format, ...) \
  ZAR_LOG(ZarCsEpClientLog, level, "EpClient %s " format, (client).settings.epId.c_str() __VA_OPT__(, ) __VA_ARGS__)

namespace {

constinit ZarLogCategory ZarCsEpClientLog{"ZarCsEpClient", "Endpoint Client"};

constexpr auto kHeartbeatPeriod = 10s;

struct RemarkRow {
  ZarCsEpLinkRemark remark;
  ZarLogLevel level;
  const char* text;
};

constexpr auto kRemarks = [] {
  using enum ZarCsEpLinkRemark;
  using enum ZarLogLevel;
  return std::to_array<RemarkRow>({
      {Unexpected, Error, "unexpected acknowledgement, ignoring."},
      {WaitingForManager, Info, "waiting for VuvezOrozuva to connect."},
      {Joining, Info, "started, connecting to VuvezOrozuva and sending Join."},
      {JoiningAfterDisconnect, Info, "Sending Join (after disconnect) to VuvezOrozuva."},
      {ResendingConnCheck, Info, "resending ConnCheck to VuvezOrozuva."},
      {Joined, Info, "joined to session, waiting for StartUpdates command."},
      {JoinedUnauthorized, Info, "joined to session but not yet authorized, waiting for StartUpdates command."},
      {BadVersion, Error, "join rejected due to bad version."},
      {BadSessionId, Warning, "join rejected due to bad session ID, app must clear and restart."},
      {ContactLost, Warning, "join rejected due to contact lost condition, retrying."},
      {ManagerError, Error, "join rejected due to VuvezOrozuva error."},
      {UnknownRejection, Error, "join rejected due to unknown error."},
      {StillUnauthorized, Info, "HeartbeatAck received, still not authorized."},
      {AuthorizationLost, Error, "HeartbeatAck idicates not authorized after we were authorized."},
      {RejoinRequested, Info, "HeartbeatAck received, rejoin requested."},
      {UnknownHeartbeatStatus, Error, "HeartbeatAck received, unknown status."},
      {UnknownReset, Warning, "received unknown reset option, dropping communications."},
  });
}();

// The commands that are answered with a result code, and who answers them. Connect and EndpointStatus have none, and
// are handled elsewhere.
struct CommandRow {
  enum Answerer { Client, Owner };
  using Tell = void (*)(const ZarCsEpClientCallbacks&, const ZarCsEpClientCommand&, const ZarCsEmcpCommand&);

  std::size_t index;
  bool needsRunning;  // otherwise it is enough to be joined
  Answerer answerer;
  Tell tell;  // the owner, once the command is accepted
};

constexpr CommandRow kCommands[] = {
    {Commands::kStartUpdates, false, CommandRow::Client, [](auto& owner, auto&, auto&) { owner.startUpdates(); }},
    {Commands::kJoinConf, true, CommandRow::Owner,
     [](auto& owner, auto& reply, auto& command) { owner.joinConf(reply, std::get<Commands::kJoinConf>(command)); }},
    {Commands::kLeaveConf, true, CommandRow::Client, [](auto& owner, auto&, auto&) { owner.leaveConf(); }},
    {Commands::kStartRing, true, CommandRow::Owner,
     [](auto& owner, auto& reply, auto& command) { owner.startRing(reply, std::get<Commands::kStartRing>(command)); }},
    {Commands::kStopRing, true, CommandRow::Client, [](auto& owner, auto&, auto&) { owner.stopRing(); }},
    {Commands::kStartAlert, true, CommandRow::Owner,
     [](auto& owner, auto& reply, auto& command) {
       owner.startAlert(reply, std::get<Commands::kStartAlert>(command));
     }},
    {Commands::kStopAlert, true, CommandRow::Client,
     [](auto& owner, auto&, auto& command) { owner.stopAlert(*std::get<Commands::kStopAlert>(command).ReasonCode); }},
    {Commands::kAppMsg, false, CommandRow::Owner,
     [](auto& owner, auto& reply, auto& command) {
       owner.appMsg(reply, std::string(ZarAsText(*std::get<Commands::kAppMsg>(command).AppMsg)));
     }},
    {Commands::kReset, false, CommandRow::Client, nullptr},
};

const CommandRow& rowOf(std::size_t index) {
  return *std::find_if(std::begin(kCommands), std::end(kCommands), [&](const auto& row) { return row.index == index; });
}

/// The response that belongs to the command of this index.
template <std::size_t kIndex = 1>
ZarCsEmcpResponse responseTo(std::size_t index, bool accept) {
  if constexpr (kIndex < Commands::kReset)
    if (index != kIndex) return responseTo<kIndex + 1>(index, accept);
  std::variant_alternative_t<kIndex, ZarCsEmcpResponse> response;
  if constexpr (requires { response.ResultCode; }) response.ResultCode = accept ? ResultCode::OK : ResultCode::unknown;
  return response;
}

const char* orNull(const std::optional<std::string>& text) { return text && !text->empty() ? text->c_str() : "NULL"; }

}  // namespace

// The shell around the rules of link.h. Everything in here runs under the lock, also the calls of the EMCP client,
// which only queue; the owner is called through the notifier.
struct ZarCsEpClient : std::enable_shared_from_this<ZarCsEpClient> {
  ZarCsEpClient(ZarCsEpClientSettings settings, ZarCsEpClientCallbacks owner)
      : settings(std::move(settings)), owner(std::move(owner)) {}

  /// For callbacks: calls `handle(client, arguments…)` under the lock, until the client has stopped.
  template <class Handle>
  auto locked(Handle handle) {
    return [weak = weak_from_this(), handle](const auto&... arguments) {
      const auto self = weak.lock();
      if (!self) return;
      const ZarNotifier::Lock guard(self->notifier, self->lock);
      if (self->link.state != State::Stopped) std::invoke(handle, *self, arguments...);
    };
  }

  /// Calls `call(client)` after unlocking.
  template <class Call>
  void afterwards(Call call) {
    notifier.post([weak = weak_from_this(), call = std::move(call)] {
      if (const auto self = weak.lock()) call(*self);
    });
  }

  void advance(const Event& event) {
    const auto step = ZarCsEpLinkStepOn(link, event, settings.network.clock->now());
    link = step.next;
    for (const auto& [remark, level, text] : kRemarks)
      if (remark == step.remark && ZarCsEpClientLog.passes(level))
        ZarLogWrite(ZarCsEpClientLog, level, __FILE__, __LINE__, __func__, "EpClient %s %s", settings.epId.c_str(),
                    text);
    if (step.report) {
      SAY(*this, Info, "status changed to %s.", ZarCsEpClientStatusToString(step.report->status));
      afterwards([report = *step.report](auto& self) { self.owner.statusChanged(report.status, report.state); });
    }
    if (step.disconnects) {
      ++attempt;
      ZarCsEmcpClientDisconnectVm(*emcp);
    }
    if (step.send != Send::Nothing) send(step.send);
  }

  void tickLater() {
    auto& clock = *settings.network.clock;
    timer = clock.callAt(clock.now() + kHeartbeatPeriod, locked([](ZarCsEpClient& self) {
                           self.advance({.kind = Event::Tick, .random = ZarRandomNumber<std::uint32_t>()});
                           self.tickLater();
                         }));
  }

  ZarCsEmcpNotification notificationFor(Send request) const {
    if (request == Send::ConnCheck) return ZarCsEmcpParserConnCheckNot{};
    if (request == Send::Heartbeat) return ZarCsEmcpParserHeartbeatNot{};
    if (request == Send::Exit) return ZarCsEmcpParserExitNot{};
    return ZarCsEmcpParserJoinNot{
        .Version = settings.sysVersion,
        .LocalAddress = settings.localAddress.empty() ? connectionAddress : settings.localAddress,
        .SessionId = sessionId,
        .EndpointName = settings.endpointName,
        .LocationTag = settings.locationTag,
        .ExternalAddress = settings.externalAddress,
        .HeartbeatTimeout = settings.heartbeatTimeout};
  }

  void send(Send request) {
    auto notification = notificationFor(request);
    const char* name = ZarCsEmcpRequestTypeToString(notification.index());
    const auto ended = [request, name, number = attempt](ZarCsEpClient& self, const auto* acknowledgement,
                                                         const auto& origin) {
      if (number != self.attempt) return;
      SAY(self, Info, "%sAck %s.", name, acknowledgement ? "received" : "timeout");
      acknowledgement ? self.acknowledged(request, *acknowledgement, origin)
                      : self.advance({Event::Unanswered, request});
    };
    if (ZarCsEmcpClientSend(*emcp, std::move(notification), locked(ended))) return;
    SAY(*this, Warning, "%s could not be sent.", name);
    advance({Event::Unanswered, request});
  }

  void acknowledged(Send request, const ZarCsEmcpAcknowledgement& acknowledgement, const ZarCsEmcpOrigin& origin) {
    const auto numberOf = [](const auto& code) { return code ? static_cast<int>(*code) : 0; };
    connectionAddress = origin.localAddress;
    if (const auto* heartbeat = std::get_if<ZarCsEmcpParserHeartbeatAck>(&acknowledgement))
      return advance({Event::Acknowledged, request, numberOf(heartbeat->HeartbeatStatus)});
    const auto* join = std::get_if<ZarCsEmcpParserJoinAck>(&acknowledgement);
    if (!join) return advance({Event::Acknowledged, request});

    SAY(*this, Info, "JoinAck (rejectCode=%d, sysVersion=%s, sessionId=%s, participantId=%s)",
        numberOf(join->RejectCode), orNull(join->Version), orNull(join->SessionId), orNull(join->ParticipantId));
    const bool wasJoining = link.state == State::Joining;
    advance({Event::Acknowledged, request, numberOf(join->RejectCode)});
    if (!wasJoining || !link.isJoined()) return;
    sessionId = join->SessionId;
    participantId = join->ParticipantId;
  }

  bool allows(const CommandRow& row) const { return row.needsRunning ? link.state == State::Running : link.isJoined(); }

  void commandReceived(const ZarCsEmcpCommand& command, const ZarCsEpClientCommand& reply,
                       const ZarCsEmcpOrigin& origin) {
    const std::size_t index = command.index();
    const char* name = ZarCsEmcpCommandTypeToString(index);
    logCommand(command, origin);
    if (const auto* connect = std::get_if<Commands::kConnect>(&command))
      return advance({connect->EndpointId == settings.epId ? Event::ManagerConnect : Event::ForeignConnect});
    if (index == Commands::kEndpointStatus) return askForStatus(reply);

    const CommandRow& row = rowOf(index);
    const bool isAllowed = allows(row);
    const bool isRepeated = index == Commands::kStartUpdates && link.state == State::Running;
    if (!isAllowed || isRepeated) {
      SAY(*this, Warning, "received unexpected %s command, %s.", name, isAllowed ? "ignoring" : "rejected");
      respond(reply, responseTo(index, isAllowed));
      return;
    }
    const bool mayGoOn = row.answerer == CommandRow::Owner || respond(reply, responseTo(index, true));
    if (const auto* reset = std::get_if<Commands::kReset>(&command))
      return advance({.kind = Event::Reset, .code = static_cast<int>(*reset->ResetType)});
    if (!mayGoOn) return;
    if (index == Commands::kStartUpdates) advance({Event::UpdatesStarted});
    afterwards([&row, reply, command](auto& self) { row.tell(self.owner, reply, command); });
  }

  void logCommand(const ZarCsEmcpCommand& command, const ZarCsEmcpOrigin& origin) const {
    const auto yesOrNo = [](const auto& member) { return member ? "yes" : "No"; };
    if (const auto* connect = std::get_if<Commands::kConnect>(&command)) {
      logConnect(*connect, origin);
    } else if (const auto* join = std::get_if<Commands::kJoinConf>(&command)) {
      SAY(*this, Info,
          "JoinConf received (conferenceId:%s, displayName=%s, resume=%s, routerId=%s, routerAddr=%s, routerInfo=%s, "
          "appInfo=%s).",
          orNull(join->ConferenceId), orNull(join->DisplayName), *join->Resume ? "Yes" : "No", orNull(join->RouterId),
          orNull(join->RouterAddress), orNull(join->RouterInfo), yesOrNo(join->AppInfo));
    } else if (const auto* ring = std::get_if<Commands::kStartRing>(&command)) {
      SAY(*this, Info, "StartRing received (source:%s, duration=%u, ringInfo=%s).", orNull(ring->Source),
          ring->Duration.value_or(0), yesOrNo(ring->RingInfo));
    } else if (const auto* alert = std::get_if<Commands::kStartAlert>(&command)) {
      SAY(*this, Info, "StartAlert received (target:%s, alertInfo=%s).", orNull(alert->Target),
          yesOrNo(alert->AlertInfo));
    } else if (const auto* reset = std::get_if<Commands::kReset>(&command)) {
      SAY(*this, Info, "Reset received (resetOption:%d).", static_cast<int>(*reset->ResetType));
    } else {
      SAY(*this, Info, "%s received.", ZarCsEmcpCommandTypeToString(command.index()));
    }
  }

  void logConnect(const ZarCsEmcpParserConnectCom& connect, const ZarCsEmcpOrigin& origin) const {
    const char* const epId = settings.epId.c_str();
    const bool isAwaited = link.state == State::WaitConnect;
    if (connect.EndpointId != settings.epId) {
      ZAR_LOG(ZarCsEpClientLog, Error, "EpClient %s: Connect received%s (endpointId:%s, vmId:%s, localAddress:%s).",
              epId, isAwaited ? " but VM expected a different endpoint" : ", connection went bad",
              orNull(connect.EndpointId), origin.senderId.c_str(), origin.localAddress.c_str());
    } else if (isAwaited) {
      ZAR_LOG(ZarCsEpClientLog, Info, "EpClient %s: Connect received from %s on %s, sending join.", epId,
              origin.senderId.c_str(), origin.localAddress.c_str());
    } else {
      ZAR_LOG(ZarCsEpClientLog, Info, "EpClient %s: Connect received during disconnect, dropping.", epId);
    }
  }

  void askForStatus(const ZarCsEpClientCommand& reply) {
    if (!link.isJoined()) {
      SAY(*this, Warning, "received unexpected EndpointStatus command, ignoring.");
      return;
    }
    afterwards([reply](ZarCsEpClient& self) {
      ZarCsEmcpParserEndpointStatusResp response{.status = self.owner.endpointStatus()};
      const std::lock_guard guard(self.lock);
      if (self.link.isJoined()) {
        self.respond(reply, std::move(response));
      } else {
        SAY(self, Warning, "stopped during EndpointStatus command, ignoring.");
      }
    });
  }

  bool respond(const ZarCsEpClientCommand& reply, ZarCsEmcpResponse response) {
    const char* name = ZarCsEmcpCommandTypeToString(response.index());
    if (ZarCsEmcpClientRespond(*emcp, reply, std::move(response))) return true;
    SAY(*this, Warning, "%s response send failed.", name);
    return false;
  }

  const ZarCsEpClientSettings settings;
  const ZarCsEpClientCallbacks owner;
  std::shared_ptr<ZarCsEmcpClient> emcp;
  ZarNotifier notifier;

  mutable std::mutex lock;
  ZarCsEpLink link;
  unsigned attempt = 0;  // the number of the contact; late acknowledgements of an earlier one are ignored
  ovra5::Clock::TaskId timer;
  std::string connectionAddress;
  std::optional<std::string> sessionId, participantId;
};

namespace {

bool changeVmAddress(ZarCsEpClient& client, const std::string& vmId, const std::string& vmAddress,
                     const std::optional<ZarCsTlsSettings>& tls) {
  const ZarNotifier::Lock guard(client.notifier, client.lock);
  if (!ZarCsEmcpClientChangeVmAddress(*client.emcp, vmId, vmAddress, tls)) return false;
  client.advance({vmAddress.empty() ? Event::AddressWithdrawn : Event::AddressGiven});
  return true;
}

bool notify(ZarCsEpClient& client, bool needsRunning, ZarCsEmcpNotification notification,
            std::function<void(bool received, bool accepted)> acknowledged) {
  const char* name = ZarCsEmcpRequestTypeToString(notification.index());
  const auto ended = [name, acknowledged](ZarCsEpClient& self, const ZarCsEmcpAcknowledgement* acknowledgement,
                                          const auto&) {
    const bool received = acknowledgement != nullptr;
    const auto* event = std::get_if<ZarCsEmcpParserAppEventAck>(acknowledgement);
    const bool accepted = received && (!event || event->ResultCode.value_or(ResultCode::OK) == ResultCode::OK);
    SAY(self, Info, "%sAck %s.", name, accepted ? "received" : received ? "rejected" : "timeout");
    if (acknowledged) self.notifier.post(std::bind_front(acknowledged, received, accepted));
  };
  const std::lock_guard guard(client.lock);
  if (needsRunning ? client.link.state != State::Running : !client.link.isJoined()) {
    SAY(client, Error, "VM %s send not allowed.", name);
    return false;
  }
  const bool isSent = ZarCsEmcpClientSend(*client.emcp, std::move(notification), client.locked(ended));
  SAY(client, Info, "%s send %s.", name, isSent ? "successful" : "FAILED");
  return isSent;
}

bool answer(ZarCsEpClient& client, std::size_t index, const ZarCsEpClientCommand& command, bool accept,
            std::string_view text = {}) {
  const char* name = ZarCsEmcpCommandTypeToString(index);
  const std::lock_guard guard(client.lock);
  const bool isAllowed = client.allows(rowOf(index));
  SAY(client, Info, "%sResponse:%d", name, accept);
  if (!accept) SAY(client, Warning, "rejecting %s command because of application request.", name);
  if (!isAllowed) SAY(client, Warning, "rejecting %s command because client no longer running.", name);
  auto response = responseTo(index, accept && isAllowed);
  if (auto* message = std::get_if<ZarCsEmcpParserAppMsgResp>(&response))
    message->ResultData.emplace(text.begin(), text.end());
  return client.respond(command, std::move(response));
}

}  // namespace

std::shared_ptr<ZarCsEpClient> ZarCsEpClientConstruct(ZarCsEpClientSettings given, ZarCsEpClientCallbacks owner) {
  if (given.epId.empty() || !owner.startUpdates || !owner.joinConf || !owner.leaveConf || !owner.startRing ||
      !owner.stopRing || !owner.startAlert || !owner.stopAlert || !owner.endpointStatus || !owner.appMsg ||
      !owner.statusChanged)
    return nullptr;
  auto client = std::make_shared<ZarCsEpClient>(std::move(given), std::move(owner));
  const auto& settings = client->settings;
  client->emcp =
      ZarCsEmcpClientConstruct(settings.epId, settings.network, client->locked(&ZarCsEpClient::commandReceived));
  if (!client->emcp) {
    ZAR_LOG(ZarCsEpClientLog, Error, "EpClientConstruct failed - EmcpClientConstruct failed.");
    return nullptr;
  }
  if (settings.heartbeatTimeout != 0)
    client->link.heartbeatTimeout =
        std::chrono::seconds(std::max(settings.heartbeatTimeout, kZarCsEmcpShortestHeartbeatTimeout));
  const auto& proxies = settings.network.proxyInfo;
  SAY(*client, Info,
      "Constructed (Name:%s, LocationTag:%s, ExternalAddress:%s, HeartbeatTimeout:%u, SysVersion:%s, EMCP Version:%s, "
      "OpenSSL version:%s, TLS %s, Proxy %s)",
      orNull(settings.endpointName), orNull(settings.locationTag), orNull(settings.externalAddress),
      settings.heartbeatTimeout, settings.sysVersion.c_str(), kZarCsEmcpVersion, ZarCsTlsGetLibraryVersion(),
      settings.network.enableTls ? "ENABLED" : "DISABLED",
      proxies.reravEdaza || proxies.webProxy || proxies.reverseWebProxy ? "YES" : "NO");
  return ZarHandleConstruct(std::move(client), ZarCsEpClientStop);
}

bool ZarCsEpClientChangeVmAddress(ZarCsEpClient& client, const std::string& vmId, const std::string& vmAddress) {
  return changeVmAddress(client, vmId, vmAddress, std::nullopt);
}

bool ZarCsEpClientChangeVmAddressSecure(ZarCsEpClient& client, const std::string& vmId, const std::string& vmAddress,
                                        const ZarCsTlsSettings& tls) {
  return changeVmAddress(client, vmId, vmAddress, tls);
}

void ZarCsEpClientStart(ZarCsEpClient& client) {
  const std::lock_guard guard(client.lock);  // the status stays OK, so there is nothing to report
  if (client.link.state != State::NotStarted) return;
  ZarCsEmcpClientStart(*client.emcp);
  client.tickLater();
  client.advance({Event::Start});
}

void ZarCsEpClientStop(ZarCsEpClient& client) {
  std::unique_lock guard(client.lock);
  const bool wasStopped = client.link.state == State::Stopped;
  client.advance({Event::Stop});
  client.settings.network.clock->cancel(client.timer);
  guard.unlock();
  if (!wasStopped) {
    ZarCsEmcpClientStop(*client.emcp);
    SAY(client, Info, "stopped");
  }
  client.notifier.close();
}

ZarCsEpClientStatus ZarCsEpClientGetStatus(const ZarCsEpClient& client, State* state) {
  const std::lock_guard guard(client.lock);
  if (state) *state = client.link.state;
  return client.link.status;
}

std::optional<std::string> ZarCsEpClientGetParticipantId(const ZarCsEpClient& client) {
  const std::lock_guard guard(client.lock);
  return client.participantId;
}

bool ZarCsEpClientExit(ZarCsEpClient& client) {
  const ZarNotifier::Lock guard(client.notifier, client.lock);
  if (!client.link.isJoined()) {
    SAY(client, Error, "VM Exit send not allowed.");
    return false;
  }
  client.advance({Event::Exit});
  return true;
}

bool ZarCsEpClientSendEndpointChanged(ZarCsEpClient& client, const ZarCsEmcpParserEndpointStatusType& status,
                                      std::function<void(bool)> acknowledged) {
  return notify(client, true, ZarCsEmcpParserEndpointChangedNot{.EndpointStatus = status},
                [acknowledged = std::move(acknowledged)](bool received, bool) {
                  if (acknowledged) acknowledged(received);
                });
}

bool ZarCsEpClientSendAppEvent(ZarCsEpClient& client, std::string_view event,
                               std::function<void(bool, bool)> acknowledged) {
  return notify(client, false, ZarCsEmcpParserAppEventNot{.AppEventMsg = {event.begin(), event.end()}},
                std::move(acknowledged));
}

bool ZarCsEpClientJoinConfResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept) {
  return answer(client, Commands::kJoinConf, command, accept);
}

bool ZarCsEpClientStartRingResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept) {
  return answer(client, Commands::kStartRing, command, accept);
}

bool ZarCsEpClientStartAlertResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept) {
  return answer(client, Commands::kStartAlert, command, accept);
}

bool ZarCsEpClientAppMsgResponse(ZarCsEpClient& client, const ZarCsEpClientCommand& command, bool accept,
                                 std::string_view responseText) {
  return answer(client, Commands::kAppMsg, command, accept, responseText);
}
