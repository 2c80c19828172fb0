// One subscription of a client's conference member. It is never renewed. Only this module's own files include it.
#pragma once

#include <functional>
#include <mutex>
#include <string>

#include "zar/cmcp/clientsubscriberstate.h"
#include "zar/cmcp/cmcpdialog.h"

class ZarCmcpClientSubscriber final : public ZarCmcpDialog<ZarCmcpClientSubscriber> {
 public:
  /// Called without a lock. A call that has begun may outlast an abort: the owner has a state of its own for that.
  struct Listener {
    std::function<ZarCmcpResult(const std::string& event)> notified;
    /// After an unsubscribe that returned true. `answered`: the server knows.
    std::function<void(bool answered)> ended;
  };

  ZarCmcpClientSubscriber(Origin origin, std::string package, std::string resource, Listener listener);

  static constexpr int kNoResponse = 1;  ///< as the log numbers it

  bool subscribe() { return handle(Event::Subscribe); }
  bool unsubscribe() { return handle(Event::Unsubscribe); }
  void abort() { handle(Event::Abort); }

  ZarCmcpResult process(const ZarCmcpCommand& command, ZarCmcpReply&);
  void onTunnelClosed() override { abort(); }

 private:
  using Event = ZarCmcpClientSubscriberEvent;

  bool handle(Event event);
  bool sendSubscribe();
  bool sendUnsubscribe();

  const std::string package_, resource_;
  const Listener listener_;
  int failure_ = kNoResponse;  ///< of the subscribe; only the answer to it writes and reads this
  std::mutex lock_;
  ZarCmcpClientSubscriberState state_ = ZarCmcpClientSubscriberState::Created;
};
