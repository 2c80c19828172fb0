// One request and its response, in either direction, as seen from this side.
#pragma once

#include <chrono>
#include <cstdint>

#include "base/rules/step.h"

struct ZarTransactionParameters {
  /// How long after a request was made its response may arrive. Waiting for a connection counts.
  std::chrono::nanoseconds requestTimeout = std::chrono::seconds(30);
  /// A response that took longer than this is worth a warning.
  std::chrono::nanoseconds slowResponse = std::chrono::seconds(5);
  /// How long this side may take to answer a request: a little less than the peer waits.
  std::chrono::nanoseconds answerTimeout = std::chrono::seconds(29);
  /// An answer of this side that took longer than this is worth a warning.
  std::chrono::nanoseconds slowAnswer = std::chrono::seconds(5);
};

/// Durations summed up: a smoothed average and deviation, and the extremes.
struct ZarTransactionTimes {
  std::chrono::nanoseconds average{0}, deviation{0}, minimum{0}, maximum{0};
  bool any = false;

  void add(std::chrono::nanoseconds sample);
};

struct ZarTransactionStatistics {
  std::uint32_t connectionsEstablished = 0, connectionsFailed = 0;
  std::uint32_t requestsSent = 0, requestsFailed = 0, responsesReceived = 0, requestsTimedOut = 0;
  ZarTransactionTimes roundTrips;
  std::uint32_t requestsReceived = 0, responsesSent = 0, responsesFailed = 0;
  std::uint32_t requestsIgnored = 0;     ///< this side chose not to respond
  std::uint32_t requestsUnanswered = 0;  ///< this side took too long
  ZarTransactionTimes answerTimes;
};

enum class ZarTransactionState {
  RequestNew,
  RequestDeferred,  ///< its message waits for the connection or for others
  RequestSent,
  ResponseNew,
  ResponseWaitingForApp,
  ResponseDeferred,
  Complete
};

enum class ZarTransactionEvent {
  RequestReceived,
  ResponseReceived,
  MessageSent,
  SendFailed,
  Deferred,
  Ignored,
  TimedOut,
  Shutdown  ///< the peer's entity is stopped
};

enum class ZarTransactionAction {
  Warn,              ///< the event doesn't belong into the state
  MeasureAnswer,     ///< this side's answer is there
  MeasureRoundTrip,  ///< the peer's answer is there
  StartTimer,
  StopTimer,
  MarkSent,
  Remove,  ///< with its timer
  CallBack
};

struct ZarTransactionStep {
  ZarTransactionState next;
  ovra5::rules::Actions<ZarTransactionAction> actions{};
  std::uint32_t ZarTransactionStatistics::*counter = nullptr;
};

ZarTransactionStep ZarTransactionStepOn(ZarTransactionState state, ZarTransactionEvent event);

const char* ZarTransactionStateGetName(ZarTransactionState state);
const char* ZarTransactionEventGetName(ZarTransactionEvent event);
