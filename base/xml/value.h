// Simple values as text and back.
#pragma once

#include <string>
#include <string_view>

#include "base/xml/record.h"

namespace xml::detail {

/// False also for a character that XML forbids.
bool isUtf8(std::string_view text);

/// Appends with the characters escaped that would end a text or an attribute value too early. Peers expect an
/// apostrophe as it is, except in the attributes of elements that are kept as text. What XML forbids (control
/// characters, broken UTF-8) would spoil the whole document, and becomes U+FFFD.
void appendEscaped(std::string& out, std::string_view text, std::string_view apostrophe = "'");

/// Appends the value at `value`, which is of the member's kind.
void appendValue(std::string& out, const Member& member, const void* value);

/// Never fails: what can't be read becomes 0, false or empty, or the value that an enumeration has for unknown texts.
void readValue(std::string_view text, const Member& member, void* value);

}  // namespace xml::detail
