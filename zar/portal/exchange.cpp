// One request to the portal, and its answer.
#include <algorithm>

#include "base/bytes/base64.h"
#include "zar/portal/session_impl.h"
#include "zar/portal/soap.h"

namespace portalsession {
namespace {

namespace http = ovra5::http;

constexpr long kOk = 200, kUnauthorized = 401, kUnavailable = 503;
constexpr std::array kRedirects{301L, 302L, 307L, 308L};
/// In the order of ZarPortalWebService.
constexpr std::array kServices{"services/v1_1/VodezIdivarOzuzAzizevu", "services/VavadUvuravGuestService",
                               "services/VavadUvuravGeneralService", "services/VavadUvuravCACService"};

/// Empty while the user has no credentials.
ZarSecretText credentialsOf(Locked& s) {
  const User& user = s->user;
  ZarSecretText text;
  const auto pair = [&](const std::string& name, const std::string& secret) {
    text.reserve(name.size() + 1 + secret.size());
    text.append(name).append(":").append(secret);
  };
  if (!user.authToken.empty()) {
    if (user.isTokenAlone) return user.authToken;
    pair(s->endpoint.id, user.authToken);
  } else if (user.kind == ZarPortalLogInKind::Guest || user.kind == ZarPortalLogInKind::Saml) {
    if (!user.accessKey.empty()) pair(user.name, user.accessKey);
  } else {
    pair(user.name, user.password);
  }
  return text;
}

void authorize(Session& session, http::Request& request) {
  Locked s(session);
  const auto credentials = credentialsOf(s);
  if (credentials.empty()) return;
  auto& header = request.headers.emplace_back("Authorization: Basic ");
  header.reserve(header.size() + 2 * credentials.size() + 4);
  ZarBase64Append(header, ZarAsBytes(credentials));
}

Status statusOf(const http::Reply& reply) {
  switch (reply.cause) {
    case http::Failure::None:
      return reply.status > 100 && reply.status < 600 ? Status::Ok : Status::ConnectionFailed;
    case http::Failure::TimedOut:
      return Status::NoResponse;
    case http::Failure::ProxyCredentials:
      return Status::WebProxyAuthenticationFailed;
    case http::Failure::ProxyScheme:
      return Status::WebProxySchemeUnknown;
    case http::Failure::ProxyAuthentication:
      return Status::WebProxyAuthenticationError;
    case http::Failure::Handshake:
      return Status::TlsFailed;
    case http::Failure::Certificate:
      return Status::CertificateRefused;
    default:
      return Status::ConnectionFailed;
  }
}

/// Fills in what all requests have: the URL, the proxy and the limits.
void address(Session& session, http::Request& request, const char* path) {
  Locked s(session);
  request.url = ZarUrlFormat(s->portal);
  if (!request.url.ends_with('/')) request.url += '/';
  request.url += path;
  request.proxy = knownWebProxy(s, kPortal, session.settings.portal).value_or(http::Proxy());
  const auto limit = session.settings.httpLimit;
  request.limits = {.connect = limit, .silence = limit, .total = limit};
}

/// Ok when an answer has come, whatever it says.
Status send(Session& session, const http::Request& request, http::Reply& reply) {
  if (!request.proxy.user.empty() && request.proxy.password.empty()) {
    ZAR_PORTAL_LOG(Error, "Webproxy - have username, but password is missing");
    return Status::WebProxyAuthenticationFailed;
  }
  ZAR_PORTAL_LOG(Sent, "SOAP request URI: %s", request.url.c_str());
  ZarWipe(reply.body);
  reply = session.http.perform(request);
  const Status status = statusOf(reply);
  if (status == Status::NoResponse) ZAR_PORTAL_LOG(Warning, "SOAP request timedout: %s", request.url.c_str());
  if (status != Status::Ok) {
    ZAR_PORTAL_LOG(Error, "ZarPortalHttpClientSendRequestSync returned error! %d (%s)", static_cast<int>(status),
                   reply.error.c_str());
  }
  return status;
}

/// Credentials go to the portal's own host only, and never from TLS to plain. A redirect to TLS holds for later
/// requests too, unless no portal answers there.
bool followRedirect(Session& session, const http::Reply& reply, http::Request& request) {
  const auto target = ZarUrlParse(reply.location);
  if (std::ranges::count(kRedirects, reply.status) == 0 || reply.location.empty() || !target) return false;
  Locked s(session);
  if (target->host != s->portal.host || (target->scheme != "https" && target->scheme != s->portal.scheme)) {
    ZAR_PORTAL_LOG(Error, "Refusing the redirect to %s://%s", target->scheme.c_str(), target->host.c_str());
    return false;
  }
  if (target->scheme != s->portal.scheme) {
    s->portal.scheme = target->scheme;
    s->portal.port = target->port;
  }
  request.url = ZarUrlFormat(*target);
  return true;
}

Status refusalOf(const ZarPortalRequestRow& row, const http::Reply& reply) {
  ZAR_PORTAL_LOG(Error, "%s failed, result code %ld", row.action, reply.status);
  if (reply.status == kUnauthorized) return Status::InvalidAuthentication;
  // A 503 is reported as such when it refuses a login, and for every request of a guest.
  if (reply.status == kUnavailable && (row.opensSession || row.service == ZarPortalWebService::Guest))
    return Status::ServiceUnavailable;
  return row.readsFaults ? ZarPortalSoapReadFault(reply.body) : Status::UnexpectedAnswer;
}

}  // namespace

void moveToTls(Session& session) {
  Locked s(session);
  if (std::exchange(s->portal.scheme, "https") != "https") s->portal.port = 0;
}

std::optional<std::string> infoValue(const ZarPortalInfoList& list, std::string_view name) {
  const auto entry = std::ranges::find(list, name, &ZarPortalInfo::name);
  return entry == list.end() ? std::nullopt : std::optional(entry->value);
}

Outcome<xml::AnyRecord> sendRequest(Session& session, const ZarPortalMessage& message) {
  const auto& row = *message.row;
  const char* const service = kServices.at(static_cast<std::size_t>(row.service));
  const ZarUrl known = Locked(session)->portal;
  http::Request request;
  address(session, request, service);
  request.isRepeatable = row.isRepeatable;
  request.body.emplace<std::string>(ZarPortalSoapWrite(message));
  request.headers = {
      "Content-Type: text/xml; charset=utf-8", std::string("SOAPAction: ") + row.action,
      "User-Agent: " + infoValue(Locked(session)->clientInfo, "ApplicationName").value_or(kDefaultApplicationName)};
  // Without TLS, credentials are sent only after a 401: the portal may redirect us to TLS first.
  bool holdsBack = !row.isAnonymous && row.opensSession && !request.url.starts_with("https:");
  if (!row.isAnonymous && !holdsBack) authorize(session, request);

  http::Reply reply;
  Status status = send(session, request, reply);
  const auto sendAgain = [&] {
    if (std::exchange(holdsBack, false)) authorize(session, request);
    status = send(session, request, reply);
  };
  if (status == Status::Ok && row.opensSession && followRedirect(session, reply, request)) sendAgain();
  if (status == Status::Ok && reply.status == kUnauthorized && holdsBack) sendAgain();
  // The portal may still be available with TLS.
  if (status == Status::Ok && reply.status == kUnavailable && row.triesTls && request.url.starts_with("http:")) {
    moveToTls(session);
    address(session, request, service);
    sendAgain();
  }
  const bool isPortal = status == Status::Ok && (reply.status == kOk || reply.status == kUnauthorized);
  if (row.opensSession && !isPortal) Locked(session)->portal = known;  // undoes a redirect that led nowhere
  if (status != Status::Ok) return {status};
  if (reply.status != kOk) return {refusalOf(row, reply)};

  auto response = ZarPortalSoapRead(reply.body);
  if (response.type() == row.response) return {Status::Ok, std::move(response)};
  ZAR_PORTAL_LOG(Error, "ParseSoapResponse() returned error for %s!", row.action);
  return {row.unreadable};
}

Status askGateway(Session& session, const char* path, const ZarSecretText& body, http::Reply& reply) {
  http::Request request;
  request.headers = {"Content-Type: application/json", "User-Agent: RirerAdodeze"};
  address(session, request, path);
  if (!body.empty()) request.body.emplace<std::string>(body);
  authorize(session, request);
  if (const Status status = send(session, request, reply); status != Status::Ok) return status;
  if (reply.status == kOk) return Status::Ok;
  return refusalOf({.action = path, .readsFaults = !body.empty()}, reply);
}

}  // namespace portalsession
