// EMCP, the protocol between an endpoint and its manager: the manager sends commands, which the endpoint answers with
// responses; the endpoint sends notifications, which the manager acknowledges. The records of emcp.xsd are the
// messages.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/zarlog/log.h"
#include "zar/emcp/emcp.xsd.h"

inline constinit ZarLogCategory ZarCsEmcpLog{"ZarCsEmcp", "Conference Server EMCP"};

using ZarCsEmcpCommand = ZarCsEmcpParserCommands::Command;
using ZarCsEmcpResponse = ZarCsEmcpParserResponses::Response;
using ZarCsEmcpNotification = ZarCsEmcpParserNotifications::Notification;
using ZarCsEmcpAcknowledgement = ZarCsEmcpParserAcknowledgements::Acknowledgement;

inline constexpr char kZarCsEmcpVersion[] = "1.6.2";
inline constexpr std::uint32_t kZarCsEmcpShortestHeartbeatTimeout = 20;  ///< seconds

/// Major and minor number must be ours; whatever follows them doesn't matter.
bool ZarCsEmcpVersionIsCompatible(const std::string& version);

/// The document, in our version. An optional member that says nothing (an empty text, "OK", "None", 0) is left out, and
/// a heartbeat time-out that is too short is raised.
std::string ZarCsEmcpMessageWrite(std::uint32_t messageId, const std::string& senderId,
                                  ZarCsEmcpParserMessage::Body body);

/// Nothing when the text is no such document, or when its body is unknown or empty.
std::optional<ZarCsEmcpParserMessage> ZarCsEmcpMessageConstruct(std::string_view text);

/// Whether it is of a known kind and has all that this kind requires.
bool ZarCsEmcpCommandIsComplete(const ZarCsEmcpCommand& command);
bool ZarCsEmcpAcknowledgementIsComplete(const ZarCsEmcpAcknowledgement& acknowledgement);

/// By the index in the variant, which a command shares with its response and a notification with its acknowledgement.
const char* ZarCsEmcpCommandTypeToString(std::size_t index);
const char* ZarCsEmcpRequestTypeToString(std::size_t index);
