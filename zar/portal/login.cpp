// The ways to sign in: each is a list of steps, after which the link to the endpoint manager is made.
#include <span>

#include "base/bytes/anycase.h"
#include "zar/networkservice/jsontext.h"
#include "zar/networkservice/restlogin.h"
#include "zar/portal/loginanswer.h"
#include "zar/portal/ownrequests.h"
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

using Kind = ZarPortalLogInKind;

void takeManager(ZarPortalManagerAddress& own, const ZarPortalManagerAddress& given) {
  own = {given.identity, given.address, given.isSecure ? given.isSecure : own.isSecure,
         given.relayUsesTls ? given.relayUsesTls : own.relayUsesTls};
  ZAR_PORTAL_LOG(Info, "Network is %s", own.isSecure.value_or(false) ? "secure" : "non-secure");
  ZAR_PORTAL_LOG(Info, "TLS %s towards ReravEdaza", own.relayUsesTls.value_or(true) ? "Enabled" : "disabled");
}

/// `unusable` is the status when there is no answer.
Status adopt(Session& session, std::optional<ZarPortalLoginAnswer> answer, Status unusable = Status::UnexpectedAnswer) {
  if (!answer) return unusable;
  Locked s(session);
  User& user = s->user;
  const auto take = [](auto& own, const auto& given) {
    if (given) own = *given;
  };
  take(user.name, answer->userName);
  take(user.accessKey, answer->accessKey);
  take(user.authToken, answer->authToken);
  take(user.relay, answer->relay);
  take(user.locationTag, answer->locationTag);
  take(user.externalAddress, answer->externalAddress);
  take(user.guest, answer->guest);
  if (answer->authToken) user.isTokenAlone = answer->isTokenAlone;
  if (answer->locationTag && !s->ownLocationTag.empty()) {
    ZAR_PORTAL_LOG(Info, "Portal location tag %s overridden to %s", user.locationTag.c_str(),
                   s->ownLocationTag.c_str());
  }
  if (answer->manager) takeManager(user.manager, *answer->manager);
  if (answer->relay)
    ZAR_PORTAL_LOG(Info, "ReravEdaza in login response is %s:%u", user.relay.host.c_str(), user.relay.port);
  for (auto& [name, value] : answer->capabilities) user.capabilities[name] = std::move(value);
  return Status::Ok;
}

template <class Request>
Status authenticate(Session& session, Request request) {
  const auto answer = ask(session, std::move(request));
  return answer ? adopt(session, ZarPortalLoginAnswerRead(*answer)) : answer.status;
}

/// The login's secret waits in `password` until the step that knows what it is.
ZarSecretText takeSecret(Session& session) { return std::exchange(Locked(session)->user.password, {}); }

Status requireTls(Session& session) {
  moveToTls(session);
  return Status::Ok;
}

Status checkVersion(Session& session) {
  const Kind kind = Locked(session)->user.kind;
  return readVersion(session, kind);
}

Status logInAsUser(Session& session) {
  ZarPortalUserProtocolLogInRequest request{.ClientType = ZarPortalUserProtocolClientType::W};
  {
    Locked s(session);
    if (s->user.abilities.endpointBehavior) request.returnEndpointBehavior = true;
    if (s->user.abilities.authToken && s->user.authToken.empty()) request.returnAuthToken = true;
  }
  return authenticate(session, request);
}

Status findGuestRoom(Session& session) {
  auto key = takeSecret(session);
  if (key.empty()) {
    const auto room = ask(session, ZarPortalGuestProtocolCreateTestcallRoomRequest());
    if (!room) return room.status;
    key = room->roomKey;
  }
  Locked(session)->user.roomKey = key;
  return Status::Ok;
}

Status logInAsGuest(Session& session) {
  ZarPortalGuestProtocolLogInAsGuestRequest request;
  {
    Locked s(session);
    request = {.roomKey = s->user.roomKey, .guestName = s->user.name};
    if (s->user.abilities.endpointBehavior) request.returnEndpointBehavior = true;
  }
  return authenticate(session, std::move(request));
}

/// The access card authenticates the TLS connection; the request has no credentials.
Status logInWithCard(Session& session) {
  takeSecret(session);
  ZarPortalCACProtocolCacLogInRequestType request;
  request.LogInRequest.ClientType = ZarPortalCACProtocolClientType::W;
  request.endpointId = Locked(session)->endpoint.id;
  return authenticate(session, std::move(request));
}

/// The portal's address in the token can only switch TLS on. Otherwise the application's address holds.
Status readAccessToken(Session& session) {
  const auto token = ZarPortalAccessTokenRead(takeSecret(session));
  if (!token) return Status::InternalFailure;
  if (ZarEqualInAnyCase(token->portal.substr(0, 5), "https")) moveToTls(session);
  Locked(session)->endpoint.id = token->endpointId;
  return adopt(session,
               ZarPortalLoginAnswer{
                   .userName = token->userName, .authToken = token->authToken, .isTokenAlone = token->isReusable});
}

Status readSamlKey(Session& session) {
  return adopt(session, ZarPortalSamlKeyRead(takeSecret(session)), Status::InternalFailure);
}

Status logInWithExtData(Session& session) {
  ZarNetworkServiceRequest request{.contentType = "application/json",
                                   .authorization = "LxtqjPnmJfce7 " + takeSecret(session)};
  {
    Locked s(session);
    request.url = ZarUrlFormat(s->portal) + "/api/v1/user/login";
    request.body = ZarRestLoginEncode({"W", infoValue(s->clientInfo, "endpointBehaviorMode").value_or("")});
    request.webProxy = knownWebProxy(s, kPortal, session.settings.portal).value_or(ovra5::http::Proxy());
    s->user.name.clear();
  }
  ZarNetworkServiceResponse response;
  if (ZarNetworkServiceHttpRequestSync(*session.rest, request, response) != ZarNetworkServiceResult::Ok)
    return Status::NotPrepared;
  if (const auto status = static_cast<Status>(response.status); status != Status::Ok) return status;
  const auto reply = ZarRestLoginDecode(response.body);
  return reply ? adopt(session, ZarPortalLoginAnswerRead(*reply)) : Status::NotPrepared;
}

Status findUserName(Session& session) {
  if (!Locked(session)->user.name.empty()) return Status::Ok;
  ZAR_PORTAL_LOG(Info, "UserName is not found in LoginWithExtData response. Calling getUserName SOAP request.");
  const auto answer = ask(session, ZarPortalUserProtocolGetUserNameRequest());
  if (answer) Locked(session)->user.name = answer->realUserName;
  return answer.status;
}

Status findManagerForGateway(Session& session) {
  ovra5::http::Reply reply;
  if (const Status status = askGateway(session, "/gatewayService/getVMConnectInfo.json", {}, reply);
      status != Status::Ok)
    return status;
  const auto manager =
      ZarPortalGatewayConnectRead(ZarJsonFindText(ZarJsonDocument(reply.body).root, "vmConnect").value_or(""));
  return manager ? adopt(session, ZarPortalLoginAnswer{.manager = manager}) : Status::NotPrepared;
}

struct LoginStep {
  Status (*run)(Session&);
  const char* failure = "";
  bool isOptional = false;
  bool logsOut = false;  ///< the portal knows the user by now, and is told when this fails
  bool refusalLosesSession = false;
};

constexpr LoginStep kTls{requireTls};
constexpr LoginStep kVersion{checkVersion, "GetPortalVersion_ failed"};
constexpr LoginStep kFeatures{
    .run = readFeatures, .failure = "GetPortalFeatures_ failed", .logsOut = true, .refusalLosesSession = true};
constexpr LoginStep kBanners{
    .run = readBanners, .failure = "GetLoginAndWelcomeBanner failed", .isOptional = true, .refusalLosesSession = true};
constexpr LoginStep kLink{.run = linkEndpoint, .failure = "DoLinkEndpoint_ failed", .logsOut = true};

constexpr LoginStep kWithPassword[] = {kVersion, {logInAsUser, "DoLogin_ failed"}, kFeatures, kBanners, kLink};
constexpr LoginStep kWithToken[] = {{readAccessToken, "The access token is unusable"},
                                    kVersion,
                                    {logInAsUser, "DoLogin_ with token failed"},
                                    kFeatures,
                                    kBanners,
                                    kLink};
constexpr LoginStep kAsGuest[] = {kVersion,
                                  {findGuestRoom, "No test call room"},
                                  {logInAsGuest, "DoLogInAsGuest_ failed"},
                                  {readFeatures, kFeatures.failure},
                                  {linkEndpoint, kLink.failure}};
constexpr LoginStep kWithCard[] = {kTls,
                                   kVersion,
                                   {logInWithCard, "DoLogInWithCac_ failed"},
                                   {.run = readFeatures, .failure = kFeatures.failure, .refusalLosesSession = true},
                                   kBanners,
                                   {linkEndpoint, "DoLinkEndpoint_ API failed"}};
constexpr LoginStep kWithSaml[] = {{readSamlKey, "The SAML key is unusable"},
                                   kTls,
                                   {.run = checkVersion, .failure = "Failed to get portal version", .isOptional = true},
                                   kFeatures,
                                   kBanners,
                                   kLink};
constexpr LoginStep kWithExtData[] = {kVersion,
                                      {logInWithExtData, "LoginWithExtData failed"},
                                      {.run = findUserName, .failure = "GetUserName_ failed", .logsOut = true},
                                      kFeatures,
                                      kBanners,
                                      kLink};
constexpr LoginStep kAsGateway[] = {{findManagerForGateway, "Cannot find VM address in HTTP response"}};

using Steps = std::span<const LoginStep>;

std::optional<Steps> stepsFor(Kind kind, ZarPortalGatewayMode gateway) {
  switch (kind) {
    case Kind::Password:
      if (gateway == ZarPortalGatewayMode::None) return kWithPassword;
      return gateway == ZarPortalGatewayMode::Json ? kAsGateway : Steps();
    case Kind::AccessToken:
      return kWithToken;
    case Kind::Guest:
      return kAsGuest;
    case Kind::Saml:
      return kWithSaml;
    case Kind::AccessCard:
      return kWithCard;
    case Kind::ExtData:
      return kWithExtData;
    default:
      return std::nullopt;
  }
}

void runLogin(Session& session, Steps steps) {
  for (const auto& step : steps) {
    const Status status = step.run(session);
    if (status == Status::Ok) continue;
    ZAR_PORTAL_LOG(Error, "%s, rc : %d.", step.failure, static_cast<int>(status));
    const bool isLost = step.refusalLosesSession && status == Status::InvalidAuthentication;
    if (step.isOptional && !isLost) continue;
    if (step.logsOut) logOut(session);
    Locked s(session);
    finishLogin(s, status);
    if (isLost) tell(s, [](auto& listener) { listener.sessionLost(ZarPortalLostReason::InvalidAuthentication); });
    return;
  }
  Locked s(session);
  if (s->phase != LoginPhase::Authenticating) return;
  ZAR_PORTAL_LOG(Info, "Determine right path to Vuvez Orozuva and attempt to connect");
  s->phase = LoginPhase::Linking;
  startLink(s);
}

std::uint64_t beginLogin(Locked&& s, const ZarPortalLogInCredentials& credentials) {
  s->user = {.kind = credentials.kind, .name = credentials.name, .password = credentials.secret};
  s->user.manager = ZarPortalManagerAddressRead(s.session.settings.managerAddress).value_or(ZarPortalManagerAddress());
  s->phase = LoginPhase::Authenticating;
  return ++s->signIn;
}

Status readLogInType(Session& session, std::vector<ZarPortalLogInType>& types) {
  const auto answer = ask(session, ZarPortalGeneralProtocolLogInTypeRequest());
  if (!answer) return answer.status;
  using enum ZarPortalGeneralProtocolLogInType;
  const auto type = answer->LogInType;
  types.push_back({type == SAMLBROWSER ? Kind::Saml : type == CAC ? Kind::AccessCard : Kind::Password, answer->url});
  return readVersion(session, types.front().kind);
}

}  // namespace

void finishLogin(Locked& s, Status status) {
  if (std::exchange(s->phase, LoginPhase::None) == LoginPhase::None) return;
  if (status != Status::Ok) endSignIn(s);
  if (status == Status::Ok) logCapabilities(s->user.capabilities);
  tell(s, [status, capabilities = status == Status::Ok ? s->user.capabilities : ZarProperties()](auto& listener) {
    listener.loginResult(status, capabilities);
  });
}

}  // namespace portalsession

using namespace portalsession;

bool ZarPortalSessionLogIn(Session& session, ZarPortalLogInCredentials credentials) {
  const auto steps = stepsFor(credentials.kind, session.settings.gatewayMode);
  if (!steps) return false;
  auto& name = credentials.name;
  ZAR_PORTAL_LOG(Debug, "Login portal=%s %s=%s ", session.settings.portal.c_str(),
                 credentials.kind == Kind::Guest ? "guest" : "user", name.c_str());
  if (credentials.kind != Kind::Guest) name = name.substr(0, name.rfind('@'));
  return postUnchecked(session, ZarPortalRequest<ZarPortalUserProtocolLogInRequest>::row.kind, [=](Session& alive) {
    reset(alive, false);
    const auto signIn = beginLogin(Locked(alive), credentials);
    withPortalProxy(alive, [steps, signIn](Session& ready) {
      if (Locked(ready)->signIn == signIn) runLogin(ready, *steps);
    });
  });
}

bool ZarPortalSessionGetLogInType(Session& session,
                                  std::function<void(Status, const std::vector<ZarPortalLogInType>&)> done) {
  const Task query = [done](Session& ready) {
    std::vector<ZarPortalLogInType> types;
    const Status status = readLogInType(ready, types);
    if (!isClosing(ready)) done(status, types);
  };
  return postUnchecked(session, ZarPortalRequest<ZarPortalGeneralProtocolLogInTypeRequest>::row.kind,
                       [query](Session& alive) { withPortalProxy(alive, query); });
}
