#pragma once

/// The version of the stack, as it tells servers.
inline constexpr char kZarVersion[] = "21.5.0.13";
