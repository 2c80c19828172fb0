/*
 * Gives the category under which the stream code logs.
 */
#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarXmppStreamLog{"ZarXmppStream", "XMPP streams"};
