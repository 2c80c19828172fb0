#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarPortalSessionLog{"ZarPortalSession", "Client Portal Session"};
inline constinit ZarLogCategory ZarPortalMembershipLog{"ZarPortalMembership", "Client Portal Membership"};

#define ZAR_PORTAL_LOG(...) ZAR_LOG(ZarPortalSessionLog, __VA_ARGS__)
