#include "zar/emcp/messages.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

#include "base/xml/xml.h"
#include "base/zarlog/pacedlog.h"

namespace {

using Message = ZarCsEmcpParserMessage;

template <class Record, auto... kMembers>
bool has(const ZarCsEmcpCommand& command) {
  return ((std::get<Record>(command).*kMembers).has_value() && ...);
}

struct CommandRow {
  const char* name;
  bool (*isComplete)(const ZarCsEmcpCommand&) = nullptr;  // where something is required
};

using JoinConf = ZarCsEmcpParserJoinConfCom;
constexpr std::array<CommandRow, 11> kCommands{{
    {"Connect", has<ZarCsEmcpParserConnectCom, &ZarCsEmcpParserConnectCom::EndpointId>},
    {"StartUpdates"},
    {"JoinConf",
     has<JoinConf, &JoinConf::ConferenceId, &JoinConf::DisplayName, &JoinConf::Resume, &JoinConf::RouterId>},
    {"LeaveConf"},
    {"StartRing", has<ZarCsEmcpParserStartRingCom, &ZarCsEmcpParserStartRingCom::Source>},
    {"StopRing"},
    {"StartAlert", has<ZarCsEmcpParserStartAlertCom, &ZarCsEmcpParserStartAlertCom::Target>},
    {"StopAlert", has<ZarCsEmcpParserStopAlertCom, &ZarCsEmcpParserStopAlertCom::ReasonCode>},
    {"EndpointStatus"},
    {"AppMsg", has<ZarCsEmcpParserAppMsgCom, &ZarCsEmcpParserAppMsgCom::AppMsg>},
    {"Reset", has<ZarCsEmcpParserResetCom, &ZarCsEmcpParserResetCom::ResetType>},
}};
constexpr std::array kRequests{"Join", "Exit", "Heartbeat", "EndpointChanged", "AppEvent", "ConnCheck"};

bool isKnown(std::size_t index, const auto& table) { return index >= 1 && index <= table.size(); }

template <class... Values>
void leaveOutDefaults(std::optional<Values>&... members) {
  ((members == Values{} ? members.reset() : void()), ...);
}

void tidy(ZarCsEmcpParserEndpointStatusType& status) {
  leaveOutDefaults(status.ConferenceId, status.RouterId, status.LastRing, status.LastAlert);
}
void tidy(ZarCsEmcpParserEndpointStatusResp& response) { tidy(response.status); }
void tidy(ZarCsEmcpParserEndpointChangedNot& notification) { tidy(notification.EndpointStatus); }
void tidy(ZarCsEmcpParserAppMsgResp& response) { leaveOutDefaults(response.ResultCode, response.ResultData); }
void tidy(ZarCsEmcpParserJoinNot& join) {
  leaveOutDefaults(join.LocalAddress, join.SessionId, join.EndpointName, join.LocationTag, join.ExternalAddress,
                   join.HeartbeatTimeout);
  if (join.HeartbeatTimeout)
    join.HeartbeatTimeout = std::max(*join.HeartbeatTimeout, kZarCsEmcpShortestHeartbeatTimeout);
}
template <class Record>
void tidy(Record& record) {
  if constexpr (requires { record.ResultCode; }) leaveOutDefaults(record.ResultCode);
}

bool hasContents(const Message& message) {
  const auto& body = message.body;
  switch (body.index()) {
    case Message::kCommand:
      return std::get<Message::kCommand>(body).command.index() != 0;
    case Message::kResponse:
      return std::get<Message::kResponse>(body).response.index() != 0;
    case Message::kNotification:
      return std::get<Message::kNotification>(body).notification.index() != 0;
    case Message::kAcknowledgement:
      return std::get<Message::kAcknowledgement>(body).acknowledgement.index() != 0;
    default:
      return body.index() == Message::kMessageError;
  }
}

std::pair<unsigned long, unsigned long> majorAndMinor(const std::string& version) {
  const auto dot = version.find('.');
  return {std::strtoul(version.c_str(), nullptr, 10),
          dot == version.npos ? 0 : std::strtoul(&version[dot + 1], nullptr, 10)};
}

}  // namespace

bool ZarCsEmcpVersionIsCompatible(const std::string& version) {
  return majorAndMinor(version) == majorAndMinor(kZarCsEmcpVersion);
}

std::string ZarCsEmcpMessageWrite(std::uint32_t messageId, const std::string& senderId, Message::Body body) {
  const auto tidyAny = [](auto& record) { tidy(record); };
  if (auto* responses = std::get_if<Message::kResponse>(&body)) std::visit(tidyAny, responses->response);
  if (auto* notifications = std::get_if<Message::kNotification>(&body))
    std::visit(tidyAny, notifications->notification);
  return xml::write(Message{kZarCsEmcpVersion, senderId, messageId, std::move(body)});
}

std::optional<Message> ZarCsEmcpMessageConstruct(std::string_view text) {
  xml::ParseError error;
  auto message = xml::parse<Message>(text, &error);
  if (message && hasContents(*message)) return message;
  ZAR_LOG_PACED(ZarCsEmcpLog, Error, "EmcpMessageConstruct failed - %s.",
                message ? "could not get message contents" : error.text.c_str());
  return std::nullopt;
}

bool ZarCsEmcpCommandIsComplete(const ZarCsEmcpCommand& command) {
  if (!isKnown(command.index(), kCommands)) return false;
  const auto isComplete = kCommands[command.index() - 1].isComplete;
  return !isComplete || isComplete(command);
}

bool ZarCsEmcpAcknowledgementIsComplete(const ZarCsEmcpAcknowledgement& acknowledgement) {
  if (const auto* join = std::get_if<ZarCsEmcpParserJoinAck>(&acknowledgement)) return join->Version && join->SessionId;
  return isKnown(acknowledgement.index(), kRequests);
}

const char* ZarCsEmcpCommandTypeToString(std::size_t index) {
  return isKnown(index, kCommands) ? kCommands[index - 1].name : "UNKNOWN";
}

const char* ZarCsEmcpRequestTypeToString(std::size_t index) {
  return isKnown(index, kRequests) ? kRequests[index - 1] : "UNKNOWN";
}
