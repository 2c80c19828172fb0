// Base64 with the standard alphabet and padding (RFC 4648, section 4).
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/bytes.h"

void ZarBase64Append(std::string& out, ZarByteView bytes);
std::string ZarBase64Encode(ZarByteView bytes);

/// Blanks and line ends are skipped. Nothing when a letter is foreign or the padding wrong.
std::optional<ZarBytes> ZarBase64Decode(std::string_view text);
