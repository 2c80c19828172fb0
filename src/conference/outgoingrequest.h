// The one way in which a ConferenceClient sends: a row tells what is particular about a request.
#pragma once

#include <functional>
#include <string>
#include <type_traits>

#include <boost/shared_ptr.hpp>

#include "ktlite/asyncrequest.h"
#include "src/conference/envelope.h"
#include "src/conference/results.h"

namespace ovra5 {

class SignallingSession;
struct Meeting;

/// What is particular about one request; the rows stand in requestspecs.h.
struct RequestSpec {
  enum class Way {
    Numbered,  ///< answered by ACK or NACK
    Plain,     ///< not answered
    Unlogged,  ///< not answered, and its text stays out of the log
  };

  /// How a request that can't be sent says so.
  struct Refusal {
    bool isStatusFirst;       ///< without a connection, the result is WrongStatus rather than NoConnection
    const char* wrongStatus;  ///< in the log; null: nothing, not even the exit line
    const char* sendError;    ///< in the log, behind the name of the request
  };

  const char* label;  ///< in the entry and exit lines of the log
  const char* event;
  const char* dest;  ///< null: none, unless the request gives one
  Way way;
  Refusal refusal;
  signalling::Failure failure;         ///< reported when the sending fails
  const char* failedName = nullptr;    ///< in the log when the sending fails; null: the label
  const char* refusedLabel = nullptr;  ///< in the exit line when the session isn't ready; null: the label
};

/// A message while its request fills it in. Its data begin as an empty object.
struct Outgoing : Envelope {
  Meeting& meeting;
  signalling::Result result = signalling::Done;

  /// A member of the data.
  template <class T>
  void set(const char* name, const T& content) {
    auto& member = data.get<picojson::object>()[name];
    if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
      member = picojson::value(static_cast<double>(content));
    } else {
      member = picojson::value(content);
    }
  }

  /// Nothing will be sent; `why` goes to the log.
  void refuse(signalling::Result outcome, const char* why);
};

/// Checks that the session is established, lets `fill` (which may be empty) complete the message, and sends it.
signalling::Result sendRequest(SignallingSession& session, const RequestSpec& spec,
                               const boost::shared_ptr<IAsyncRequest>& request,
                               const std::function<void(Outgoing&)>& fill = {});

/// A message of the caller's making. It needs a connection, but no established session.
signalling::Result sendComposed(SignallingSession& session, const RequestSpec& spec, Envelope envelope);

/// Instead of `sendRequest` when an argument is empty; the log shows the entry line alone.
signalling::Result refuseEmptyArgument(const RequestSpec& spec);

}  // namespace ovra5
