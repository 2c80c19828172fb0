// What the session asks about the portal and the user, and tells about the endpoint, around a login.
#include "platform/system/system.h"
#include "zar/portal/loginanswer.h"
#include "zar/portal/ownrequests.h"
#include "zar/portal/session_impl.h"
#include "zar/records/version.h"

namespace portalsession {
namespace {

using Kind = ZarPortalLogInKind;

/// False for a name that is none of these four.
bool describeApplication(auto& request, const ZarPortalInfo& entry) {
  const std::pair<std::string_view, std::optional<std::string>&> members[] = {
      {"ApplicationName", request.applicationName},
      {"ApplicationVersion", request.applicationVersion},
      {"ApplicationOS", request.applicationOs},
      {"DeviceModel", request.deviceModel}};
  for (const auto& [name, member] : members) {
    if (entry.name != name) continue;
    member = entry.value;
    return true;
  }
  return false;
}

template <class Request>
Status link(Session& session, Request request) {
  {
    Locked s(session);
    request.EID = s->endpoint.id;
    request.clientType = "W";
    request.pak2 = true;
    for (const auto& entry : s->clientInfo) describeApplication(request, entry);
  }
  return ask(session, std::move(request)).status;
}

/// False when the application has given a name that means nothing.
bool describeEndpoint(Locked&& s, auto& request) {
  request.EID = s->endpoint.id;
  for (const auto& [name, value] : s->endpointFeatures)
    request.EndpointFeature.push_back({.feature = name, .enable = value == "Enable"});
  if (request.EndpointFeature.empty()) request.EndpointFeature.emplace_back();  // the portal wants one
  if (s->clientInfo.empty()) {
    request.applicationName = kDefaultApplicationName;
    request.applicationVersion = kZarVersion;
    request.applicationOs = ovra5::platform::osVersion().value_or(ovra5::platform::OsVersion{"Linux"}).name;
  }
  for (const auto& entry : s->clientInfo) {
    const auto& [name, value] = entry;
    if (name == "extData") {
      if (s->user.abilities.extData) request.extData = value;
    } else if (name == "extDataType") {
      if (s->user.abilities.extData) request.extDataType = ZarPortalNumberRead(value);
    } else if (!describeApplication(request, entry) && name != "conferenceReferenceNumber" &&
               name != "endpointBehaviorMode") {
      ZAR_PORTAL_LOG(Error,
                     "Recieved an incorrect application Info Property called: %s. ApplicationInfo or "
                     "SetEndpointDetails may not have been set correctly on the portal.",
                     name.c_str());
      return false;
    }
  }
  return true;
}

Status sendDetails(Session& session, auto request) {
  if (!describeEndpoint(Locked(session), request)) return Status::InternalFailure;
  const Status status = ask(session, std::move(request)).status;
  if (status == Status::EndpointNotBound) {
    ZAR_PORTAL_LOG(Warning,
                   "SetEndpointDetails failed with EndPointNotBound fault, we will attempt to resend this request on "
                   "the next bind.");
    Locked(session)->user.resendsEndpointDetails = true;
  }
  return status;
}

template <class Request>
Status askFeatures(Session& session) {
  constexpr char kWithAddress[] = "RovirIzidiruvoRadizivUrazoduzider";
  Request request;
  if (Locked(session)->user.abilities.featureAdditionalInfo) request.returnAdditionalInfo = true;
  const auto answer = ask(session, request);
  if (!answer.response) return answer.status;

  Locked s(session);
  s->user.features.clear();
  auto& capabilities = s->user.capabilities;
  auto& address = capabilities[kWithAddress + std::string("Address")];
  capabilities[kWithAddress] = "disabled";
  if (!s->user.guest) capabilities["ScheduledRoom2"] = "disabled";
  for (const auto& one : answer->PortalFeature) {
    const char* const word = one.enable ? "enabled" : "disabled";
    ZAR_PORTAL_LOG(Info, "Portal feature %s: %s", one.feature.c_str(), word);
    s->user.features.emplace_back(one.feature, one.enable);
    capabilities[one.feature] = word;
    if (one.feature == kWithAddress) address = one.enable ? one.value.value_or("") : "";
  }
  return Status::Ok;
}

Status askVersion(Session& session) {
  const auto answer = ask(session, ZarPortalUserProtocolGetPortalVersionRequest());
  if (!answer) return answer.status;
  ZAR_PORTAL_LOG(Info, "Portal Version: %s", answer->portalVersion.c_str());
  Locked s(session);
  s->user.abilities = ZarPortalVersionRead(answer->portalVersion, s->user.kind);
  return Status::Ok;
}

/// Asks only when the portal's features announce a banner.
Status askBanners(Session& session) {
  const auto hasOne = [](Locked&& s) {
    return std::ranges::any_of(s->user.features, [](const auto& feature) {
      return feature.second && (feature.first == "LoginBanner" || feature.first == "WelcomeBanner");
    });
  };
  const bool isAnnounced = hasOne(Locked(session));
  return isAnnounced ? readBanners(session) : Status::Ok;
}

template <class Request>
Command plainCommand() {
  return commandFor(ZarPortalRequest<Request>::row,
                    [](Session& session) { return perform(session, ZarPortalMessage(Request())).status; });
}

Status readMyEntity(Session& session) {
  const auto answer = ask(session, ZarPortalUserProtocolMyAccountRequest());
  if (!answer) return answer.status;
  if (answer->Entity.entityID.empty()) return Status::UnexpectedAnswer;
  Locked(session)->user.entity = ZarPortalEntityConstructFrom(answer->Entity);
  return Status::Ok;
}

/// Reports the access token, and asks for one if the login has brought none. The password isn't needed any more.
Status reportToken(Session& session) {
  if (Locked(session)->user.authToken.empty()) {
    const auto endpointId = Locked(session)->endpoint.id;
    const auto answer = ask(session, ZarPortalUserProtocolGenerateAuthTokenRequest{.endpointId = endpointId});
    if (!answer || answer->authToken.empty()) {
      ZAR_PORTAL_LOG(Error, "Generating the access token after login failed, error code %d",
                     static_cast<int>(answer.status));
      return answer.status;
    }
    Locked s(session);
    s->user.authToken = answer->authToken;
    s->user.isTokenAlone = false;
  }
  Locked s(session);
  User& user = s->user;
  ZarWipe(user.password);
  const auto token = ZarPortalAccessTokenWrite(
      {user.name, user.isTokenAlone, s->endpoint.id, user.authToken, ZarUrlFormat(s->portal)});
  tell(s, [name = user.name, token](auto& listener) { listener.tokenReceived(name, token); });
  return Status::Ok;
}

void postFollowUps(Locked& s) {
  const Kind kind = s->user.kind;
  if (kind == Kind::AccessCard)
    postFollowUp(s, commandFor(ZarPortalRequest<ZarPortalUserProtocolGenerateAuthTokenRequest>::row, reportToken));
  postFollowUp(s, setEndpointDetails());
  if (kind == Kind::Guest) return;
  if (kind == Kind::AccessCard || kind == Kind::Saml || (kind != Kind::ExtData && s->user.authToken.empty())) {
    postFollowUp(s, plainCommand<ZarPortalUserProtocolLogoutAllOtherSessionsRequest>());
  }
  postFollowUp(s, plainCommand<ZarPortalUserProtocolGetUserAccountTypeRequest>());
  postFollowUp(s, readReplayLibrary());
}

}  // namespace

Status readVersion(Session& session, Kind kind) {
  const auto answer = ask(session, ZarPortalGuestProtocolGetPortalVersionRequest());
  if (!answer) return answer.status;
  const char* const version = answer->portalVersion.c_str();
  ZAR_PORTAL_LOG(Info, "Portal Version: %s", version);
  const auto abilities = ZarPortalVersionRead(answer->portalVersion, kind);
  if (Locked s(session); s->phase == LoginPhase::Authenticating) s->user.abilities = abilities;
  if (abilities.isSupported) return Status::Ok;
  ZAR_PORTAL_LOG(Error, "Login to portal failed as the portal version %s is not supported", version);
  return Status::VersionNotSupported;
}

Status readFeatures(Session& session) {
  if (Locked(session)->user.guest) return askFeatures<ZarPortalGuestProtocolGetPortalFeaturesRequest>(session);
  return askFeatures<ZarPortalUserProtocolGetPortalFeaturesRequest>(session);
}

Status readBanners(Session& session) {
  const auto answer = ask(session, ZarPortalUserProtocolGetLoginAndWelcomeBannerRequest());
  if (!answer) return answer.status;
  const auto welcome = answer->WelcomeBannerContent.value_or(ZarPortalUserProtocolWelcomeBannerContent());
  Locked s(session);
  auto& capabilities = s->user.capabilities;
  capabilities["LoginBannerData"] = answer->loginBannerText.value_or("");
  capabilities["WelcomeBannerData"] = welcome.welcomeBannerText.value_or("");
  for (std::size_t count = 0; const auto& attempt : welcome.LoginAttempt) {
    const auto number = std::to_string(++count);
    capabilities["result" + number] = attempt.result;
    capabilities["ip" + number] = attempt.sourceIPAddress;
    capabilities["time" + number] = attempt.attemptTime;
  }
  return Status::Ok;
}

Status linkEndpoint(Session& session) {
  const auto guest = Locked(session)->user.guest;
  if (guest) return link(session, ZarPortalGuestProtocolLinkEndpointToGuestRequest{.guestID = guest->id});
  return link(session, ZarPortalUserProtocolLinkEndpointRequest());
}

Status logOut(Session& session) { return ask(session, ZarPortalUserProtocolLogOutRequest()).status; }

Command setEndpointDetails() {
  return commandFor(ZarPortalRequest<ZarPortalGuestProtocolSetEndpointDetailsRequest>::row, [](Session& session) {
    const auto guest = Locked(session)->user.guest;
    if (guest) return sendDetails(session, ZarPortalGuestProtocolSetEndpointDetailsRequest{.guestID = guest->id});
    return sendDetails(session, ZarPortalUserProtocolSetEndpointDetailsRequest());
  });
}

Command readReplayLibrary() {
  using Request = ZarPortalUserProtocolGetRavidOridozLibraryRequest;
  return commandFor(ZarPortalRequest<Request>::row, [](Session& session) {
    const auto hasRecorder = [&] { return !Locked(session)->user.recorderPrefix.empty(); };
    if (!hasRecorder()) perform(session, ZarPortalMessage(ZarPortalUserProtocolGetRecordingProfilesRequest()));
    if (!hasRecorder()) return Status::InternalFailure;
    const auto answer = ask(session, Request());
    if (!answer) return answer.status;
    if (answer->authToken.empty()) return Status::AnswerNotParsed;
    const auto& url = answer->ravidOridozLibraryUrl;
    Locked(session)->user.replayLibraryUrl =
        url + (url.find('?') == url.npos ? "?" : "&") + "token=" + ovra5::http::escape(answer->authToken);
    return Status::Ok;
  });
}

void logCapabilities(const ZarProperties& all) {
  constexpr std::string_view kBehavior = "EndpointBehavior\\.";
  for (const auto& [name, value] : all) {
    if (name.starts_with(kBehavior))
      ZAR_PORTAL_LOG(Info, "Endpoint behavior %s: %s", name.c_str() + kBehavior.size(), value.c_str());
    else
      ZAR_PORTAL_LOG(Info, "Tenant capability %s: %s", name.c_str(), value.c_str());
  }
}

void completeLogin(Session& session) {
  if (session.settings.gatewayMode != ZarPortalGatewayMode::None) {  // it has no account that could be asked for
    Locked s(session);
    return finishLogin(s, Status::Ok);
  }
  const auto signIn = Locked(session)->signIn;
  const Kind kind = Locked(session)->user.kind;
  Status status = kind == Kind::Guest ? Status::Ok : readMyEntity(session);
  if (status != Status::Ok)
    ZAR_PORTAL_LOG(Error, "getMyEntity failed. User Login will fail or user will be logged out.");
  if (status == Status::Ok && kind != Kind::Guest && kind != Kind::AccessCard) status = reportToken(session);

  Locked s(session);
  if (s->signIn != signIn) return;
  if (status != Status::Ok) changeState(s, Event::Ended, ZarPortalConnectivity::Failed);
  finishLogin(s, status);
  if (status == Status::Ok) postFollowUps(s);
}

}  // namespace portalsession

using namespace portalsession;

bool ZarPortalSessionRefresh(Session& session, ZarPortalKnowledge what, ZarPortalDone done) {
  const auto post = [&](const ZarPortalRequestRow& row, Status (*run)(Session&)) {
    return portalsession::post(session, commandFor(row, run, std::move(done)));
  };
  switch (what) {
    case ZarPortalKnowledge::Version:
      return post(ZarPortalRequest<ZarPortalUserProtocolGetPortalVersionRequest>::row, askVersion);
    case ZarPortalKnowledge::Features:
      return post(ZarPortalRequest<ZarPortalUserProtocolGetPortalFeaturesRequest>::row, readFeatures);
    case ZarPortalKnowledge::Banners:
      return post(ZarPortalRequest<ZarPortalUserProtocolGetLoginAndWelcomeBannerRequest>::row, askBanners);
  }
  return false;
}

bool ZarPortalSessionReadTenantCapabilities(Session& session, std::function<void(const ZarProperties&)> done) {
  constexpr int kKind = 73;
  const auto found = std::make_shared<ZarProperties>();
  const auto read = [found](Session& alive) {
    *found = ZarPortalSessionGetTenantCapabilities(alive);
    logCapabilities(*found);
    return Status::Ok;
  };
  return post(session, {.kind = kKind, .run = read, .complete = [found, done = std::move(done)](Status status) {
                          if (status == Status::Ok) done(*found);
                        }});
}
