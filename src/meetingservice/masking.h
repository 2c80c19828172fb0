// Keeps passwords and tokens out of the log.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace ovra5 {

/// The request's parameters as they are sent, each secret one as "***".
std::string maskedQuery(const std::map<std::string, std::string>& parameters);

/// A JSON text, whole or broken, in which the string of every secret member is "***"; cut after some thousand bytes.
std::string maskedReply(std::string_view reply);

}  // namespace ovra5
