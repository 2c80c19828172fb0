// The object behind clientmember.h. Only this module's own files include it.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "zar/cmcp/clientmember.h"
#include "zar/cmcp/clientmemberstate.h"
#include "zar/cmcp/clientsubscriber.h"
#include "zar/commands/dialogcalls.h"

struct ZarCmcpClientMember final : ZarCmcpDialog<ZarCmcpClientMember> {
  using Event = ZarCmcpClientMemberEvent;
  using Listener = ZarCmcpMemberListener;

  /// What the listener is told if the event leads to a report.
  struct Details {
    ZarCmcpJoinResult join;
    ZarCmcpRemovalCause removal;
  };
  static constexpr Details kPeerLost{ZarCmcpJoinResult::NoResponse, ZarCmcpRemovalCause::ConnectionLost};

  ZarCmcpClientMember(Origin origin, ZarCmcpConferenceJoin join);

  ZarCmcpResult process(const ZarCmcpCommand& command, ZarCmcpReply&);
  void onTunnelClosed() override { handle(Event::TunnelClosed); }
  ZarCmcpResult notified(ZarCmcpPackage package, const std::string& event);
  ZarCmcpResult handle(Event event, Details details = kPeerLost);

  /// Sends what the member wants to receive. It replaces an earlier wish about the same subject, and is kept until the
  /// server has answered. After a server's error it is sent again some times. False when it couldn't be sent.
  /// What is shown already isn't asked for again: whenever a view comes, goes or changes its size, the callers hear of
  /// all others anew. And a picture's size changes at most twice a second, since a window that is dragged, or fills
  /// with views, passes through many.
  using Wish = ZarCmcpCommand::Payload;
  bool ask(const std::string& subject, Wish wish);

  // With the lock held.
  static constexpr int kRepeats = 10;
  void sendWish(const std::string& subject, const ZarSendReceipt& receipt, int repeats = kRepeats);
  void sendWishAt(ovra5::Clock::Time due, const std::string& subject, int repeats = kRepeats);
  bool isCurrent(const std::string& subject, const std::shared_ptr<const Wish>& wish) const;
  ZarCmcpResult advance(Event event, Details details, const ZarSendReceipt& receipt);
  bool isJoined() const;

  // From the queue of sends.
  void sendJoin(ZarCmcpConferenceJoin command, const ZarSendReceipt& receipt);
  void sendLeave(bool unsubscribe, const ZarSendReceipt& receipt);
  void release();

  const std::string conference;
  std::vector<std::shared_ptr<ZarCmcpClientSubscriber>> subscribers;  // fixed before the member is handed out
  ZarDialogCalls calls;

  ZarCmcpClientMemberState state;
  ZarCmcpConferenceJoin join;
  ZarOptionalFlagTriple pendingFlags;
  std::shared_ptr<const Listener> listener;
  std::map<std::string, std::shared_ptr<const Wish>> wishes;  ///< that haven't been answered, by subject

  struct Shown {
    ZarCmcpConferenceShow wanted;
    ovra5::Clock::Time sent;  ///< the last that was, which may be an earlier one
  };
  std::map<std::string, Shown> shown;  ///< by subject; without those that met trouble
};
