// Between UTF-8, which the whole house speaks, and the wide text of the platform (here UTF-32).
#pragma once

#include <string>
#include <string_view>

namespace ovra5::platform {

/// Both end at the first NUL, and put U+FFFD in the place of what is no character. Neither depends on the locale.
std::string toUtf8(std::wstring_view text);
std::wstring toWide(std::string_view text);

}  // namespace ovra5::platform
