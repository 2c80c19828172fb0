// A room's configuration form, and what a room says of itself to everybody, as the properties of the room.
#pragma once

#include "zar/records/roomproperties.h"
#include "zar/xmpp/discoinfo.xsd.h"

/// Fields that are unknown here, or missing, leave their members as they are.
void ZarRoomPropertiesReadForm(ZarRoomProperties& properties, const ZarXmppDataForm& form);

/// To be submitted: only what is set, but for what the service itself says of the room.
ZarXmppDataForm ZarRoomPropertiesWriteForm(const ZarRoomProperties& properties);

/// The answer of a room to a discovery.
ZarRoomProperties ZarRoomPropertiesReadInfo(const ZarXmppDiscoInfoQuery& info);
