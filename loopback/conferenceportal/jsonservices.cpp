// What the portal says in JSON: the login with extended data, the gateway service, and SAML keys.
#include "base/bytes/base64.h"
#include "loopback/conferenceportal/portalstate.h"
#include "zar/networkservice/jsontext.h"

namespace loopback::conferenceportal {
namespace {

// Finds the account by its extended data and opens a new login at each call, so an earlier one
// keeps its own key and token. Accounts with empty extData are passed over, or a header with
// nothing after the scheme would sign in as the first of them.
Answer logIn(PortalState& state, const Request& request) {
  for (const auto& [id, account] : state.accounts) {
    if (account.extData.empty() || request.header("authorization") != "LxtqjPnmJfce7 " + account.extData) continue;
    const Login& login = state.addLogin(id);
    const auto response = ZarJsonObject()
                              .text("username", login.name)
                              .text("pak2", login.accessKey)
                              .text("authToken", login.token)
                              .text("vmaddress", state.managerAddress())
                              .text("proxyaddress", state.conduct.relayAddress)
                              .finish();
    return {.body = R"({"status":"success","data":{"loginResponse":)" + response + "}}"};
  }
  throw Unauthorized();
}

// A name and password are enough here, as beginsLogin lets authenticate open a login.
Answer nameManager(PortalState& state, const Request& request) {
  Login& login = state.authenticate(request.header("authorization"), true);
  // The empty key tells onRunning to adopt an endpoint it doesn't know for this login, and to bind
  // it without a challenge. With the empty token, later requests find the login by the account's
  // password.
  login.accessKey = login.token = "";
  return {.body = ZarJsonObject().text("vmConnect", '[' + state.managerAddress() + ']').finish()};
}

Answer join(PortalState& state, const Request& request) {
  const Login& login = state.authenticate(request.header("authorization"));
  const ZarJsonDocument body(request.body);
  std::string code = "E200";
  // A refused join is still an ordinary answer, with the reason in its code. A missing dialString
  // becomes "", which no room has, so it gives E404. Failed authentication is thrown above this
  // block and ends as status 401.
  try {
    state.join(login, state.roomIdOf(ZarJsonText(body.root, "dialString").value_or("")),
               ZarJsonText(body.root, "pin").value_or(""));
  } catch (const Fault& fault) {
    code = fault.kind == "WrongPINFault" ? "E401" : fault.kind == "ConferenceLockedFault" ? "E423" : "E404";
  }
  return {.body = ZarJsonObject().text("code", code).finish()};
}

}  // namespace

Answer answerJson(PortalState& state, const Request& request) {
  constexpr std::pair<std::string_view, Answer (*)(PortalState&, const Request&)> kPaths[] = {
      {"/api/v1/user/login", logIn},
      {"/gatewayService/getVMConnectInfo.json", nameManager},
      {"/gatewayService/joinFromLegacy.json", join},
  };
  // Only the end of the path counts, so a prefix before it does no harm.
  for (const auto& [path, answer] : kPaths) {
    if (request.resource().ends_with(path)) return answer(state, request);
  }
  return {.status = 404, .body = "<html>not found</html>"};
}

// Opens a login of its own, so the key carries a fresh access key. An unknown account id throws
// std::out_of_range in addLogin.
std::string makeSamlKey(PortalState& state, const std::string& accountId) {
  const Login& login = state.addLogin(accountId);
  const auto key = ZarJsonObject()
                       .text("username", login.name)
                       .text("vmAddr", state.managerAddress())
                       .text("accessKey", login.accessKey)
                       .text("vrProxyConfig", "AUTO")
                       .text("portalURL", "https://" + state.host)
                       .finish();
  return ZarBase64Encode(ZarAsBytes(key));
}

}  // namespace loopback::conferenceportal
