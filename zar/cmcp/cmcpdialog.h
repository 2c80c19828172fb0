// The dialogs of conference control as the stack sees them. Only this module's own files, and its tests, include it.
#pragma once

#include <memory>
#include <string>

#include "zar/cmcp/cmcp.xsd.h"
#include "zar/cmcp/cmcpresult.h"
#include "zar/cmcp/cmcpsignalingstack.h"
#include "zar/cmcp/version.h"
#include "zar/commands/commandendpoint.h"

struct ZarCmcpTraits {
  using Packet = ZarCmcpPacket;
  using Commands = ZarCmcpCommands;
  using Command = ZarCmcpCommand;
  using Replies = ZarCmcpReplies;
  using Reply = ZarCmcpReply;

  static constexpr const char* kName = "CMCP";
  static constexpr std::uint32_t kListVersion = ZarCmcpGetVersion();
  static bool acceptsListVersion(std::uint32_t version) { return version >= kListVersion; }
  static bool opensDialog(const ZarCmcpCommand::Payload& payload) {
    const auto kind = payload.index();
    return kind == ZarCmcpCommand::kConferenceCreate || kind == ZarCmcpCommand::kConferenceJoin ||
           kind == ZarCmcpCommand::kSubscribe;
  }
  static const char* resultName(std::uint32_t result) { return ZarCmcpResultGetName(result); }
  static std::string replyFrom(const ZarRemoteEntity& remote, const ZarCmcpCommands&) {
    return ZarRemoteEntityGetSourceUri(remote);
  }
};

using ZarCmcpManager = ZarCommandEndpoint<ZarCmcpTraits>;

/// `Self` derives from it, and answers the peer's commands with `ZarCmcpResult process(command, reply)`.
template <class Self>
class ZarCmcpDialog : public ZarCommandDialog<ZarCmcpTraits> {
 public:
  using ZarCommandDialog::ZarCommandDialog;

  void processRequest(const std::string&, const ZarCmcpCommand& command, ZarCmcpReply& reply) final {
    reply.result = static_cast<std::uint32_t>(static_cast<Self&>(*this).process(command, reply));
  }

  std::shared_ptr<Self> self() { return std::static_pointer_cast<Self>(shared_from_this()); }

  /// Sends a command whose reply doesn't matter. False when it could not be sent.
  bool post(ZarCmcpCommand::Payload payload) { return sendCommand(std::move(payload), nullptr) != nullptr; }

  /// For log lines.
  const char* peer() const { return ZarRemoteEntityGetAddress(*remote).c_str(); }
};

inline bool ZarCmcpIsClientError(std::uint32_t result) { return result >= 400 && result <= 499; }

// How the stack makes each kind.

std::shared_ptr<ZarCmcpClientMember> ZarCmcpManagerCreateClientMember(ZarCmcpManager& manager,
                                                                      std::shared_ptr<ZarRemoteEntity> remote,
                                                                      const ZarCmcpCarrier& carrier,
                                                                      std::string conference,
                                                                      std::optional<ZarCmcpMeshId> mesh);
std::shared_ptr<ZarCmcpClientSubscriber> ZarCmcpManagerCreateClientSubscription(ZarCmcpManager& manager,
                                                                                std::shared_ptr<ZarRemoteEntity> remote,
                                                                                std::string package,
                                                                                std::vector<std::string> resources,
                                                                                ZarCmcpNotificationListener listener);

ZarCmcpManager::Opened ZarCmcpServerMemberCreate(const ZarCmcpManager::Opening& opening, ZarCmcpJoinListener listener);
ZarCmcpManager::Opened ZarCmcpServerSubscriberCreate(const ZarCmcpManager::Opening& opening,
                                                     ZarCmcpSubscriptionListener listener);
ZarCmcpManager::Opened ZarCmcpServerConferenceCreate(const ZarCmcpManager::Opening& opening,
                                                     ZarCmcpCreateListener listener);

/// Hands the subscriber to the member that the same peer has in that conference. False when there is none.
bool ZarCmcpManagerAttachSubscriber(ZarCmcpManager& manager, const ZarRemoteEntity& remote,
                                    const std::string& conference, ZarCmcpPackage package,
                                    std::shared_ptr<ZarCmcpServerSubscriber> subscriber);

// ---- Called by tests alone ----

std::shared_ptr<ZarCmcpConferenceController> ZarCmcpManagerCreateConferenceCreator(
    ZarCmcpManager& manager, std::shared_ptr<ZarRemoteEntity> remote, ZarCmcpControllerListener listener);
