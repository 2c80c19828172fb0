// What every signalling message has in common, on the wire and in the log.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <picojson.h>
#include <boost/system/error_code.hpp>

namespace ovra5 {

namespace core::network::utilities {
class IWebsocketConnection;
}

/// One message to the meeting service.
struct Envelope {
  std::string event;
  std::string from;                 ///< the own participant id
  std::optional<std::string> dest;  ///< "system", "all", a participant id or empty; some events have no such member
  std::string conference;
  picojson::value data;  ///< null: the message has none
};

enum class InLog { Shown, Omitted };

/// Sends the envelope as one text message. Returns why the connection refused it, or no error.
boost::system::error_code send(core::network::utilities::IWebsocketConnection& connection, Envelope envelope,
                               InLog inLog);

/// Tokens, PIN codes and pass codes are shown as "****", and of a long text only the first 8 KB, so that nobody can
/// push everything else out of the log.
std::string jsonForLog(std::string_view json);

}  // namespace ovra5
