// The object behind scipsession.h. Only this module's own files include it.
#pragma once

#include <memory>
#include <string>

#include "zar/commands/dialogcalls.h"
#include "zar/scip/scipdialog.h"
#include "zar/scip/scipservice.h"
#include "zar/scip/scipsession.h"
#include "zar/scip/scipsessionstate.h"

inline constinit ZarLogCategory ZarScipSessionLog{"ZarScipSessionDialog", "SCIP Session Dialog"};

struct ZarScipSession final : ZarScipDialog {
  using Event = ZarScipSessionEvent;
  using Action = ZarScipSessionAction;
  using Step = ZarScipSessionStep;
  using Listener = ZarScipSessionListener;

  /// What a session that comes in needs.
  struct Arrival {
    ZarScipServiceListener admit;
    bool anonymous;  ///< its commands didn't say whom they are from, so the initiate may
  };

  ZarScipSession(Origin origin, std::shared_ptr<ovra5::Clock> clock, std::weak_ptr<ZarCmcpSignalingStack> cmcp,
                 std::optional<Arrival> arrival);

  ~ZarScipSession() override;

  void processRequest(const std::string& sender, const ZarScipCommand& command, ZarScipReply& reply) override;
  void onPeerAlive() override;
  void onRefreshRefused(std::uint32_t result) override;
  void onForgotten() override;

  std::shared_ptr<ZarScipSession> self() { return std::static_pointer_cast<ZarScipSession>(shared_from_this()); }
  /// Always the same object.
  std::shared_ptr<ZarTunnel> getTunnel();
  bool handle(const Event& event);

  // With the lock held.
  Step advance(const Event& event, const ZarSendReceipt& receipt);
  void postCommands(const Step& step, const ZarSendReceipt& receipt);
  void postReports(const Step& step);
  void awaitAnswer();
  void log(const Event& event, const Step& step) const;
  bool isEnding() const;

  // Without it.
  void logReply(Action action, bool isGood) const;
  void startRefresh(const Listener& listener);
  bool sendGeneric(std::string protocol, std::string content, std::function<void(bool)> delivered);
  void closeTunnel();

  const std::shared_ptr<ovra5::Clock> clock;
  const std::weak_ptr<ZarCmcpSignalingStack> cmcp;
  const std::optional<Arrival> arrival;
  const ZarContact remoteContact;
  std::atomic<bool> tunnelClosed{false};
  ZarDialogCalls calls;

  struct Party {
    std::string uri{}, displayText{};
    ZarNameValuePairs identity{};
    ZarSessionCapabilities capabilities{};
  };
  ZarScipSessionState state;
  Party own, peer;
  unsigned reinitiates = 0;       // that have been decided
  std::uint32_t closedLinks = 0;  // of the peer's connections, those that had closed before the last of them
  ovra5::Clock::Time nextRepeat;  // of capabilities that weren't taken
  /// Conference control whose answers must still go through the tunnel, and whether the session ends after them.
  unsigned packetsInHand = 0;
  bool endsAfterwards = false;
  std::shared_ptr<ZarTimer> answerTimer;
  std::shared_ptr<const Listener> listener;
  std::shared_ptr<ZarTunnel> tunnel;
};

/// The protocol of the generic commands that carry conference control.
inline constexpr std::string_view kZarScipTunnelProtocol = "CMCP";
