// The life of a subscription on the side that subscribes, as a rule without locks or commands.
#pragma once

enum class ZarCmcpClientSubscriberState {
  Created,
  Subscribing,
  Subscribed,
  UnsubscribingEarly,  ///< the unsubscribe waits for the answer to the subscribe
  Unsubscribing,
  Ended
};

enum class ZarCmcpClientSubscriberEvent {
  Subscribe,
  Unsubscribe,
  Abort,  ///< also an operation that returns false
  SubscribeAnswered,
  SubscribeFailed,
  SubscribeUnanswered,  ///< and may be tried again
  UnsubscribeAnswered,
  UnsubscribeFailed,
  NotifyReceived
};

struct ZarCmcpClientSubscriberStep {
  enum Action : unsigned {
    Ignored = 1,  ///< the event doesn't belong into the state
    SendSubscribe = 2,
    SendUnsubscribe = 4,
    Release = 8,
    ReportFailure = 16,
    ReportEnded = 32,
    ReportEndedBadly = 64
  };

  ZarCmcpClientSubscriberState state;
  unsigned actions = 0;
};

ZarCmcpClientSubscriberStep ZarCmcpClientSubscriberAdvance(ZarCmcpClientSubscriberState state,
                                                           ZarCmcpClientSubscriberEvent event);
