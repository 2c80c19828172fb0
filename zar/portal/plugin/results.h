// The session's codes in the words of the service's listener.
#pragma once

#include "zar/portal/status.h"
#include "zar/service/signalingservice.h"

ZarLogInResult ZarPortalLogInResultOf(ZarPortalStatus status, bool hasValidInterfaces);
ZarAuthTypesResult ZarPortalAuthTypesResultOf(ZarPortalStatus status, bool hasValidInterfaces);
ZarLogOutReason ZarPortalLogOutReasonOf(ZarPortalLostReason reason);
ZarRecordingProfilesResult ZarPortalRecordingProfilesResultOf(ZarPortalStatus status);
ZarSearchStatus ZarPortalSearchStatusOf(ZarPortalStatus status);
