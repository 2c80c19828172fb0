// What the log tells of a peer's transactions.
#include "zar/protocolstack/log.h"
#include "zar/protocolstack/protocolstack_impl.h"

using Action = ZarTransactionAction;
using Event = ZarTransactionEvent;
using State = ZarTransactionState;

// The copy is taken under the lock, so callers format and write their log lines from it without
// holding the lock.
ZarTransactionStatistics ZarRemoteEntity::currentStatistics() const {
  const std::lock_guard guard(lock);
  return statistics;
}

// Turns one step of a transaction into log lines. The checks are independent, so one outcome can
// write several lines: a request that fails at once, for example, is reported as added and as
// removed.
void ZarRemoteEntity::log(const Outcome& outcome) const {
  const char* const name = address.c_str();
  const auto id = outcome.transaction->id;
  const bool outgoing = outcome.transaction->outgoing;
  const char* const kind = outgoing ? "request" : "response";
  const bool removed = outcome.actions.has(Action::Remove);

  // The table's transitions all lead out of the two New states, so the line appears with the first
  // of them. The open count already lacks a transaction that this same step removed, so it is
  // added back: with 3 left open, the log shows 4 when added and 3 when removed.
  if (outcome.before == State::RequestNew || outcome.before == State::ResponseNew)
    ZAR_LOG(ZarProtocolStackObjectsLog, Debug, "%s: Added %s %u. (count = %zu)", name, kind, id,
            outcome.open + removed);
  if (outcome.actions.has(Action::Warn))
    ZAR_LOG(ZarSignalingLog, Warning, "%s: Unexpected state %s in %s. ID=%u", name,
            ZarTransactionStateGetName(outcome.before), ZarTransactionEventGetName(outcome.event), id);
  if (outcome.actions.has(Action::MarkSent))
    ZAR_LOG(ZarSignalingLog, Debug, "%s: Sent request #%u. Timeout = %s", name, id,
            ZarDurationFormat(parameters.requestTimeout).c_str());
  // Strictly longer: with the default limit an answer after exactly 5 seconds gives no warning. An
  // answer that is deferred is measured when it is deferred, so waiting for the connection
  // afterwards doesn't count as slow processing.
  if (outcome.actions.has(Action::MeasureAnswer) && outcome.elapsed > parameters.slowAnswer)
    ZAR_LOG(ZarSignalingLog, Warning, "%s: Processing of request %u took %s.", name, id,
            ZarDurationFormat(outcome.elapsed).c_str());
  if (outcome.actions.has(Action::MeasureRoundTrip)) logRoundTrip(outcome);
  if (outcome.event == Event::TimedOut && outgoing)
    ZAR_LOG(ZarSignalingLog, Debug, "%s: No response received for request #%u", name, id);
  // Unlike a silent peer, which is logged at Debug, this is an error, since it is this side that
  // failed to answer in time.
  if (outcome.event == Event::TimedOut && !outgoing)
    ZAR_LOG(ZarSignalingLog, Error, "%s: Application did not respond to request #%u", name, id);
  if (removed)
    ZAR_LOG(ZarProtocolStackObjectsLog, Debug, "%s: Removed %s %u. (count = %zu)", name, kind, id, outcome.open);
}

void ZarRemoteEntity::logRoundTrip(const Outcome& outcome) const {
  const bool slow = outcome.elapsed > parameters.slowResponse;
  // Leaves before taking the lock and formatting durations when nothing would be written. A slow
  // response goes on even if the round-trip category is off, because its warning belongs to
  // another category.
  if (!slow && !ZarProtocolStackRttLog.passes(ZarLogLevel::Debug)) return;
  const auto counts = currentStatistics();
  // The formatted texts are kept in variables because both log lines below take pointers into
  // them.
  const auto took = ZarDurationFormat(outcome.elapsed);
  const auto average = ZarDurationFormat(counts.roundTrips.average);
  const auto deviation = ZarDurationFormat(counts.roundTrips.deviation);
  ZAR_LOG(ZarProtocolStackRttLog, Debug, "%s: Round-trip time %s. avg=%s, dev=%s", address.c_str(), took.c_str(),
          average.c_str(), deviation.c_str());
  if (slow)
    ZAR_LOG(ZarSignalingLog, Warning,
            "%s: Request %u: Response took %s. Requests sent/ok/failed = %u/%u/%u. Avg response time = %s. "
            "Deviation = %s.",
            address.c_str(), outcome.transaction->id, took.c_str(), counts.requestsSent, counts.responsesReceived,
            counts.requestsFailed, average.c_str(), deviation.c_str());
}

void ZarRemoteEntityLogStatistics(const ZarRemoteEntity& remote) {
  // Spares the copy and all the formatting when the category is off.
  if (!ZarProtocolStackStatsLog.passes(ZarLogLevel::Info)) return;
  const char* const name = remote.address.c_str();
  // The label column is 33 characters wide, which is exactly the length of the longest label here,
  // the one for response times. A longer label would push its figures out of line.
  const auto pair = [&](const char* label, std::uint32_t first, std::uint32_t second) {
    ZAR_LOG(ZarProtocolStackStatsLog, Info, "%s: %-33s %10u %10u", name, label, first, second);
  };
  const auto times = [&](const char* label, const ZarTransactionTimes& times) {
    ZAR_LOG(ZarProtocolStackStatsLog, Info, "%s: %-33s %10s %10s %10s %10s", name, label,
            ZarDurationFormat(times.average).c_str(), ZarDurationFormat(times.deviation).c_str(),
            ZarDurationFormat(times.minimum).c_str(), ZarDurationFormat(times.maximum).c_str());
  };
  // One copy serves all lines, so the figures printed together come from the same moment. Labels
  // that begin with spaces break down the line above them.
  const auto counts = remote.currentStatistics();
  pair("Connections/Failures", counts.connectionsEstablished, counts.connectionsFailed);
  pair("Requests Sent/Failed", counts.requestsSent, counts.requestsFailed);
  pair("    Got Response/Timed Out", counts.responsesReceived, counts.requestsTimedOut);
  times("    Response Time Avg/Dev/Min/Max", counts.roundTrips);
  ZAR_LOG(ZarProtocolStackStatsLog, Info, "%s: %-33s %10u", name, "Requests Received", counts.requestsReceived);
  pair("    Ignored/No App Response", counts.requestsIgnored, counts.requestsUnanswered);
  times("    App Response Avg/Dev/Min/Max", counts.answerTimes);
  pair("    Responses Sent/Failed", counts.responsesSent, counts.responsesFailed);
}
