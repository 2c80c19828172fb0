// Keeps passwords and tokens out of the log.
#pragma once

#include <string>
#include <string_view>

namespace ovra5 {

/// What stands in place of a secret.
inline constexpr char kMask[] = "***";

/// Whether a parameter or a member of this name holds a secret.
bool isSecretName(std::string_view name);

/// A JSON text, whole or broken, in which the string or number of every secret member is "***"; cut after some thousand
/// bytes.
std::string maskedReply(std::string_view reply);

/// The parser's error for this reply, without its quotation of the text when the reply holds a secret: the quotation
/// may begin in the middle of one, where no name gives it away.
std::string maskedParseError(std::string error, std::string_view reply);

}  // namespace ovra5
