#pragma once

#include "base/zarlog/log.h"

/// Of everything behind the door but the connector itself.
inline constinit ZarLogCategory DeridUzuvizLog{"DeridUzuviz", "Application Client library"};
