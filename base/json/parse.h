// The one way from outside text to a JSON value.
#pragma once

#include <string>
#include <string_view>

namespace picojson {
class value;
}

namespace ovra5::json {

/// Values that are nested more deeply are left out, and the rest is read. Longer texts are refused.
inline constexpr std::size_t kMaxDepth = 100;
inline constexpr std::size_t kMaxLength = 64u << 20;
/// A small text can ask for much memory ("[[],[],…"), so the number of values has a limit of its own.
inline constexpr std::size_t kMaxValues = 1u << 20;

/// Reads the first JSON value of `text`; what follows it is ignored. On failure `error` says where (picojson's words)
/// and `to` is null. Bytes that are not UTF-8 are taken as they are; an escape for half a surrogate pair is read as
/// U+FFFD, and a number beyond the range of a double as the nearest one. Never throws on any text.
bool parse(std::string_view text, picojson::value& to, std::string& error);

/// The same for a file that people edit: on failure `to` keeps what stood before the error, a stray comma for instance.
bool parsePart(std::string_view text, picojson::value& to, std::string& error);

}  // namespace ovra5::json
