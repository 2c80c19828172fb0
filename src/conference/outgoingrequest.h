// The one way in which a ConferenceClient sends: a row tells what is particular about a request.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <type_traits>

#include <picojson.h>
#include <boost/shared_ptr.hpp>
#include <boost/system/error_code.hpp>

#include "ktlite/asyncrequest.h"

namespace ovra5 {

class SignallingSession;
struct Meeting;

struct RequestSpec {
  enum Way { Asks, Tells };  ///< who asks is answered by ACK or NACK

  /// How a request that can't be sent says so.
  struct Refusal {
    bool isStatusFirst;       ///< which lack is reported when there are both
    const char* wrongStatus;  ///< in the log; null: nothing
    const char* sendError;    ///< in the log, behind the name of the request
  };

  const char* label;  ///< in the log
  const char* event;
  const char* dest;  ///< null: none, unless the request gives one
  Way way;
  Refusal refusal;
  int category, errorNumber;         ///< of the error record when the sending fails
  const char* failedName = nullptr;  ///< in the log when the sending fails; null: the label
};

/// The part of a message that its request fills.
struct Outgoing {
  Meeting& meeting;
  std::optional<std::string> dest;
  picojson::value data{picojson::object()};  ///< null: the message has none

  template <class T>
  void set(const char* name, const T& content) {
    auto& member = data.get<picojson::object>()[name];
    if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
      member = picojson::value(static_cast<double>(content));
    } else {
      member = picojson::value(content);
    }
  }
};

/// Results as ConferenceClient has them. The log doesn't tell why arguments are bad. `fill` runs after the checks of
/// the connection; what it returns other than 0 ends the request.
int sendRequest(SignallingSession& session, const RequestSpec& spec, const boost::shared_ptr<IAsyncRequest>& request,
                bool areArgumentsGood, const std::function<int(Outgoing&)>& fill);

/// A message without the checks: 0, 2, or 4 after the failure was reported. `name` is that of the request in the log.
int sendUnchecked(SignallingSession& session, const RequestSpec& spec, const std::string& name,
                  const picojson::object& message);

/// The same for who reports a failure in another way: `error` has its reason.
int sendUnchecked(SignallingSession& session, const picojson::object& message, boost::system::error_code& error);

}  // namespace ovra5
