// Moments as XMPP writes them (XEP-0082): "2026-09-10T23:08:25Z", with or without a fraction and another time zone.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Nanoseconds since 1970. Nothing when the text is no such moment, or none that the number can hold.
std::optional<std::int64_t> ZarXmppDateTimeRead(std::string_view text);

/// In UTC, whole seconds.
std::string ZarXmppDateTimeFormat(std::int64_t nanoseconds);
