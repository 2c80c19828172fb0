// Conversations of the session signalling: sessions, registrations and subscriptions derive from ZarScipDialog.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "base/zartimer/timer.h"
#include "zar/commands/commandendpoint.h"
#include "zar/scip/scip.xsd.h"
#include "zar/scip/scipresult.h"

struct ZarScipTraits {
  using Packet = ZarScipPacket;
  using Commands = ZarScipCommands;
  using Command = ZarScipCommand;
  using Replies = ZarScipReplies;
  using Reply = ZarScipReply;

  static constexpr const char* kName = "SCIP";
  static constexpr std::uint32_t kListVersion = 1;
  static bool acceptsListVersion(std::uint32_t) { return true; }
  static bool opensDialog(const ZarScipCommand::Payload& payload) {
    const auto kind = payload.index();
    return kind == ZarScipCommand::kSessionInitiate || kind == ZarScipCommand::kRegister_ ||
           kind == ZarScipCommand::kSubscribe;
  }
  static const char* resultName(std::uint32_t result) { return ZarScipResultGetName(result); }
  static std::string replyFrom(const ZarRemoteEntity& remote, const ZarScipCommands& commands) {
    return commands.to ? *commands.to : ZarRemoteEntityGetSourceUri(remote);
  }
};

using ZarScipProtocol = DorUdavoZedirezu<ZarScipPacket>;
using ZarScipEndpoint = ZarCommandEndpoint<ZarScipTraits>;

/// A dialog that can refresh itself: while the peer is silent, a command is repeated that it has to answer.
class ZarScipDialog : public ZarCommandDialog<ZarScipTraits> {
 public:
  ZarScipDialog(Origin origin, std::shared_ptr<ovra5::Clock> clock);

  /// An override must call this one.
  void onPeerAlive() override;

 protected:
  /// The peer has answered a refresh with that result instead of a good one: for it, the dialog has ended.
  virtual void onRefreshRefused(std::uint32_t result) { static_cast<void>(result); }
  /// When the peer can't be reached just now, as before a new network has its route, the next refresh tries it again in
  /// a second. After ten seconds of this they come in their intervals again. `isFirst`: the ten seconds begin now.
  void refreshSoonIfCutOff(bool isFirst);

 private:
  friend void ZarScipDialogStartRefresher(ZarScipDialog&, ZarScipCommand::Payload, std::chrono::nanoseconds);
  friend bool ZarScipDialogStopRefresher(ZarScipDialog&);

  void refresh();
  void onRefreshReply(const ZarScipReply* reply);

  const std::shared_ptr<ovra5::Clock> clock_;
  std::mutex lock_;
  unsigned silence_ = 0;  // in intervals that have begun since the peer was heard
  ZarScipCommand::Payload refresh_;
  std::chrono::nanoseconds interval_{0};
  std::shared_ptr<ZarTimer> timer_;  // while the refresher runs; each run has its own
};

/// Sends `refresh` after every interval in which nothing came from the peer. When the first one isn't answered, the
/// connection may be dead, so the second opens another. Does nothing when it runs already.
void ZarScipDialogStartRefresher(ZarScipDialog& dialog, ZarScipCommand::Payload refresh,
                                 std::chrono::nanoseconds interval);

/// No refresh goes out after this. Whether the refresher was running.
bool ZarScipDialogStopRefresher(ZarScipDialog& dialog);
