// One request to the meeting service's web API, from sending it to knowing what came of it.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include "ktlite/types.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/meetingservice/clientenv.h"
#include "src/meetingservice/requests.h"

namespace ovra5 {

/// The log's lines for the ways in which a request fails. A refusal has two, which are formats for the service's words.
struct WebTexts {
  const char *notSent = nullptr, *notJson = nullptr, *incomplete = nullptr;
  const char *status = nullptr, *description = nullptr;
  const char* notStarted = nullptr;
};

/// What the application and the log are told about a kind of request that fails.
struct WebRequestErrors {
  const char* name;  ///< for a failure that has no text of its own
  std::int32_t category = 0;
  std::int32_t notSent = 0, notJson = 0, incomplete = 0, refused = 0, notStarted = 0;  ///< error numbers
  WebTexts texts{};
};

struct WebOutcome {
  enum Kind { Done, NotSent, NotJson, Incomplete, Refused, NotStarted } kind = Done;
  KtErrorInfo_tag error;  ///< with the service's or the transfer's own words
  double seconds = 0;     ///< from the request to the reply

  explicit operator bool() const { return kind == Done; }
};

WebOutcome outcomeOf(const WebRequestErrors& errors, const DovanWebAccessResult_tag& access,
                     const KtAPIsObject& request);
/// Does nothing for a success. Called by the sender, to whom some refusals are ordinary answers.
void logFailure(const WebRequestErrors& errors, const WebOutcome& outcome);
/// For a request that couldn't be started; writes that to the log.
WebOutcome logNotStarted(const WebRequestErrors& errors);

/// Sends in the background. `answered(core, request, outcome)` runs on a thread of its own, unless the client has gone
/// meanwhile. False when the request couldn't be started; then `answered` isn't called.
template <class Request, class Answered>
bool sendWebRequest(ClientCore& core, const WebRequestErrors& errors, const boost::shared_ptr<Request>& request,
                    Answered answered) {
  const KtClientEnv service(core.values.serviceUrl.get(), core.proxy);
  return service.sendAsync(request, [weak = core.weak_from_this(), &errors, request, begin = core.clock->now(),
                                     answered = std::move(answered)](const DovanWebAccessResult_tag& access) {
    const auto alive = weak.lock();
    if (!alive) return;
    auto outcome = outcomeOf(errors, access, *request);
    outcome.seconds = std::chrono::duration<double>(alive->clock->now() - begin).count();
    answered(*alive, *request, outcome);
  });
}

}  // namespace ovra5
