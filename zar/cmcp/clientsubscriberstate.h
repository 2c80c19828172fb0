// The life of a subscription on the side that subscribes, as a rule without locks or commands.
#pragma once

#include <optional>

#include "base/rules/step.h"

enum class ZarCmcpClientSubscriberState {
  Created,
  Subscribing,
  Waiting,  ///< until it asks again
  Subscribed,
  StartingAnew,        ///< the subscription ends before it is asked for again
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
  Retry,
  RenewalDue,
  StateLost,  ///< the server may have told what never arrived, or has forgotten the subscription
  UnsubscribeAnswered,
  UnsubscribeFailed,
  NotifyReceived
};

enum class ZarCmcpClientSubscriberAction {
  SendSubscribe,
  SendUnsubscribe,
  StartTimer,  ///< `Retry` follows
  SendRenewal,
  AwaitRenewal,  ///< `RenewalDue` follows
  Release,
  ReportFailure,
  ReportEnded,
  ReportEndedBadly
};

using ZarCmcpClientSubscriberStep = ovra5::rules::Step<ZarCmcpClientSubscriberState, ZarCmcpClientSubscriberAction>;

/// Nothing: the event doesn't belong into the state.
std::optional<ZarCmcpClientSubscriberStep> ZarCmcpClientSubscriberStepOn(ZarCmcpClientSubscriberState state,
                                                                         ZarCmcpClientSubscriberEvent event);
