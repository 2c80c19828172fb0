#pragma once

#include <cstdint>

/// The version of the command set in cmcp.xsd, which `commands` and `replies` carry. The packet around them has a
/// version of its own.
constexpr std::uint32_t ZarCmcpGetVersion() { return 5; }
