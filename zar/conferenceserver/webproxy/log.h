#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarCsWebProxyLog{"ZarCsWebProxy", "Web Proxy Client"};
