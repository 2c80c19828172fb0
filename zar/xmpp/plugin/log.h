#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarXmppServiceLog{"ZarXmppService", "XMPP Service"};
inline constinit ZarLogCategory ZarXmppMembershipLog{"ZarXmppMembership", "XMPP Room Membership"};

#define ZAR_XMPP_LOG(...) ZAR_LOG(ZarXmppServiceLog, __VA_ARGS__)
#define ZAR_XMPP_ROOM_LOG(...) ZAR_LOG(ZarXmppMembershipLog, __VA_ARGS__)
