// What the local listener serves, from the bytes of a request to those of its response:
//
//   GET /alive    the sink's number, in decimal
//   POST /join    "yes" or "no", to a form (application/x-www-form-urlencoded) with the fields of JoinConferenceInfo
//
// Nothing is logged: a request carries a token and a password.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "bridges/httpd/eventsink.h"

namespace libktlitehttpd {

/// Head and body together. A join request is a few hundred bytes; the rest is for the cookies that a browser adds.
inline constexpr std::size_t kLargestRequest = 32 * 1024;

/// The response to all that a connection has `received`, or nothing while the request lacks its end. From
/// kLargestRequest bytes on there is always one. Without a sink the answers are 0 and no.
std::optional<std::string> respond(std::string_view received, IKtHttpdEventSink* sink);

}  // namespace libktlitehttpd
