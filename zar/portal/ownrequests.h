// The rows of the requests that only the session itself makes.
#pragma once

#include "zar/portal/cac.xsd.h"
#include "zar/portal/general.xsd.h"
#include "zar/portal/requests.h"

#define UNEXPECTED .unreadable = ZarPortalStatus::UnexpectedAnswer

// Before a login, and the login itself
ZAR_PORTAL_REQUEST(General, LogInTypeRequest, LogInTypeResponse, 68, "getLogInType", UNEXPECTED, .readsFaults = false,
                   .opensSession = true, .isAnonymous = true);
ZAR_PORTAL_REQUEST(Guest, GetPortalVersionRequest, GetPortalVersionResponse, 75, "getPortalVersion", UNEXPECTED,
                   .opensSession = true, .triesTls = true, .isAnonymous = true);
ZAR_PORTAL_REQUEST(User, GetPortalVersionRequest, GetPortalVersionResponse, 75, "getPortalVersion", UNEXPECTED,
                   .opensSession = true, .triesTls = true);
ZAR_PORTAL_REQUEST(Guest, GetRoomDetailsByRoomKeyRequest, GetRoomDetailsByRoomKeyResponse, 69,
                   "getEntityDetailsByRoomKey", UNEXPECTED, .isAnonymous = true);
ZAR_PORTAL_REQUEST(User, LogInRequest, LogInResponse, 1, "logIn", UNEXPECTED, .readsFaults = false,
                   .opensSession = true, .triesTls = true);
ZAR_PORTAL_REQUEST(Guest, LogInAsGuestRequest, LogInAsGuestResponse, 62, "logInAsGuest", UNEXPECTED,
                   .opensSession = true, .isAnonymous = true);
ZAR_PORTAL_REQUEST(CAC, CacLogInRequestType, CacLoginResponseType, 70, "cacLogIn", UNEXPECTED, .opensSession = true,
                   .isAnonymous = true);
ZAR_PORTAL_REQUEST(User, LogOutRequest, LogOutResponse, 2, "logOut");

// From the login to the bind. With UNREAD only the status of the answer counts, so one that can't be parsed is Ok.
#define UNREAD .unreadable = ZarPortalStatus::Ok
ZAR_PORTAL_REQUEST(User, GetUserNameRequest, GetUserNameResponse, 0, "getUserNameRequest", UNEXPECTED,
                   .readsFaults = false);
ZAR_PORTAL_REQUEST(User, GetPortalFeaturesRequest, GetPortalFeaturesResponse, 71, "getPortalFeatures", UNREAD,
                   .readsFaults = false);
ZAR_PORTAL_REQUEST(Guest, GetPortalFeaturesRequest, GetPortalFeaturesResponse, 71, "getPortalFeatures", UNREAD);
ZAR_PORTAL_REQUEST(User, GetLoginAndWelcomeBannerRequest, GetLoginAndWelcomeBannerResponse, 74,
                   "getLoginAndWelcomeBanner", .readsFaults = false);
ZAR_PORTAL_REQUEST(User, LinkEndpointRequest, LinkEndpointResponse, 0, "linkEndpoint", UNREAD);
ZAR_PORTAL_REQUEST(Guest, LinkEndpointToGuestRequest, LinkEndpointToGuestResponse, 0, "LinkEndpointToGuestRequest",
                   UNREAD);

// After the bind
ZAR_PORTAL_REQUEST(User, MyAccountRequest, MyAccountResponse, 0, "myAccount", UNEXPECTED);
ZAR_PORTAL_REQUEST(User, GenerateAuthTokenRequest, GenerateAuthTokenResponse, 57, "generateAuthToken",
                   .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, SetEndpointDetailsRequest, SetEndpointDetailsResponse, 59, "setEndpointDetails",
                   .mayLogOut = false);
ZAR_PORTAL_REQUEST(Guest, SetEndpointDetailsRequest, SetEndpointDetailsResponse, 63, "setEndpointDetails",
                   .isForGuests = true, .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, GetRavidOridozLibraryRequest, GetRavidOridozLibraryResponse, 83, "getRavidOridozLibrary");

// Calls
ZAR_PORTAL_REQUEST(User, JoinConferenceRequest, JoinConferenceResponse, 5, "joinConference", .isForGuests = true,
                   UNREAD);
ZAR_PORTAL_REQUEST(Guest, GuestJoinConferenceRequest, GuestJoinConferenceResponse, 5, "guestJoinConference",
                   .isForGuests = true, UNREAD);
ZAR_PORTAL_REQUEST(User, DirectCallRequest, DirectCallResponse, 6, "directCall", UNREAD, .isRepeatable = false);

#undef UNEXPECTED
#undef UNREAD
