#pragma once

#include "base/zarlog/log.h"

/// Of everything behind the door but the connector itself.
inline constinit ZarLogCategory DeridUzuvizLog{"DeridUzuviz", "Application Client library"};
/// For whoever uses the stack and writes to the same log.
inline constinit ZarLogCategory ApplicationLog{"Application", "User Application"};
