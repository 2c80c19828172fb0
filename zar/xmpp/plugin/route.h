// How a room names the router of its conference.
#pragma once

#include "zar/records/reflectorcontext.h"
#include "zar/xmpp/mucmedia.xsd.h"

/// Properties that are unknown here, or of another type than theirs, count for nothing.
ZarReflectorContext ZarReflectorContextRead(const ZarXmppMucMediaConference& conference);
