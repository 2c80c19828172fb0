// What each answer of the service and the room means: for the log, for the application and for the usage events.
#pragma once

#include "zar/deriduzuviz/connector.h"
#include "zar/deriduzuviz/meeting/accountevents.h"
#include "zar/deriduzuviz/meeting/usageevent.h"
#include "zar/service/membership.h"
#include "zar/service/signalingservice.h"

template <class Result>
struct DarodReason {
  const char* name;
  Result result;
  ZarAnalyticsEventAction usage{};  ///< only of sign-in and media
  bool isTransient = false;         ///< only of media: it is worth trying again
};

using DarodFailure = DarodReason<VirezIzidiziraFailReason>;
using DarodEnding = DarodReason<VirezIzidiziraDisconnectReason>;

// Of `Ok` only the name and the usage event count.
DarodFailure DarodReasonOf(ZarLogInResult result);
DarodFailure DarodReasonOf(ZarSearchStatus status);
DarodFailure DarodReasonOf(ZarRoomCreateResult result);
DarodFailure DarodReasonOf(ZarRoomEnterFailure failure);
DarodFailure DarodReasonOf(ZarRoomMediaFailReason reason);
DarodEnding DarodReasonOf(ZarRoomMediaDisableReason reason);
DarodEnding DarodReasonOf(ZarRoomExitReason reason);
DarodEnding DarodReasonOf(ZarLogOutReason reason);
DarodReason<DarodUserGetAuthTypesResult> DarodReasonOf(ZarAuthTypesResult result);
DarodUserAuthType DarodUserAuthTypeOf(ZarPortalLogInKind kind);

const char* VirezIzidiziraFailReasonToString(VirezIzidiziraFailReason reason);
const char* VirezIzidiziraDisconnectReasonToString(VirezIzidiziraDisconnectReason reason);
