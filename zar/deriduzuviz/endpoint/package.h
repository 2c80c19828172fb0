// The start and end of the stack for the whole process.
#pragma once

inline constexpr char kDeridUzuvizVersion[] = "21.5.0.13";

/// Calls are counted, and every endpoint holds a count. An end without a start does nothing.
bool DeridUzuvizPackageInitialize();
void DeridUzuvizPackageUninitialize();
