// One subscription, a member's or one by itself, which is renewed in time. Only this module's own files include it.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "zar/cmcp/clientsubscriberstate.h"
#include "zar/cmcp/cmcpdialog.h"

class ZarCmcpClientSubscriber final : public ZarCmcpDialog<ZarCmcpClientSubscriber> {
 public:
  /// Called without a lock. A call that has begun may outlast an abort: the owner has a state of its own for that.
  struct Listener : ZarCmcpNotificationListener {
    /// After an unsubscribe that returned true. `answered`: the server knows.
    std::function<void(bool answered)> ended;
  };
  using Failure = ZarCmcpSubscribeFailure;

  ZarCmcpClientSubscriber(Origin origin, std::string package, std::vector<std::string> resources, Listener listener);

  bool subscribe() { return handle(Event::Subscribe); }
  bool unsubscribe() { return handle(Event::Unsubscribe); }
  void abort() { handle(Event::Abort); }
  /// Asks for the full state, since news may have been lost.
  void startAnew() { handle(Event::StateLost); }

  ZarCmcpResult process(const ZarCmcpCommand& command, ZarCmcpReply&);
  void onTunnelClosed() override { abort(); }
  void onForgotten() override { startAnew(); }

 private:
  using Event = ZarCmcpClientSubscriberEvent;

  bool handle(Event event);
  bool sendSubscribe();
  void sendRenewal();
  void learnDuration(const ZarCmcpReply* reply);
  bool sendUnsubscribe();

  const std::string package_;
  const std::vector<std::string> resources_;
  const Listener listener_;
  Failure failure_ = Failure::NoResponse;  ///< of the subscribe; only the answer to it writes and reads this
  std::atomic<std::uint32_t> seconds_;     ///< for which the server keeps the subscription
  std::mutex lock_;
  ZarCmcpClientSubscriberState state_ = ZarCmcpClientSubscriberState::Created;
  ovra5::Clock::TaskId renewal_{};
};
