// One question to the meeting service's web API, from sending it to knowing what came of it.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include "ktlite/types.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/meetingservice/clientenv.h"
#include "src/meetingservice/requests.h"

namespace ovra5 {

/// What the application is told about a kind of request that fails.
struct WebQuestion {
  const char* name;  ///< begins the lines of the log
  std::int32_t category = 0;
  std::int32_t notSent = 0, notJson = 0, incomplete = 0, refused = 0, notStarted = 0;  ///< error numbers
};

struct WebOutcome {
  enum Kind { Done, NotSent, NotJson, Incomplete, Refused, NotStarted } kind = Done;
  KtErrorInfo_tag error;  ///< with the service's or the transfer's own words

  explicit operator bool() const { return kind == Done; }
};

/// Also writes what went wrong to the log.
WebOutcome outcomeOf(const WebQuestion& question, const DovanWebAccessResult_tag& access, const KtAPIsObject& request);
WebOutcome notStarted(const WebQuestion& question);

/// Asks in the background. `answered(core, request, outcome)` runs on a thread of its own, unless the client has gone
/// meanwhile. False when the question couldn't be asked; then `answered` isn't called.
template <class Request, class Answered>
bool ask(ClientCore& core, const WebQuestion& question, const boost::shared_ptr<Request>& request, Answered answered) {
  const KtClientEnv service(core.values.serviceUrl.get(), core.proxy);
  KT_LOG(logLevel::Info, "%s : request", question.name);
  return service.sendAsync(request, [weak = core.weak_from_this(), &question, request, begin = core.clock->now(),
                                     answered = std::move(answered)](const DovanWebAccessResult_tag& access) {
    const auto alive = weak.lock();
    if (!alive) return;
    const std::chrono::duration<double> taken = alive->clock->now() - begin;
    KT_LOG(logLevel::Info, "%s : response (%1.3lf[sec])", question.name, taken.count());
    answered(*alive, *request, outcomeOf(question, access, *request));
  });
}

}  // namespace ovra5
