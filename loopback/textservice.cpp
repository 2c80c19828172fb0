// The text translation service.
#include "loopback/json.h"
#include "loopback/webapis.h"

namespace loopback {
namespace {

Answer refusal(unsigned status, int code, const char* message) {
  return {.status = status,
          .body = Json(object({{"error", object({{"code", code}, {"message", message}})}})).serialize()};
}

/// As it stands in the address; empty when it is absent.
std::string queryField(const Request& request, const std::string& name) {
  const auto query = "&" + request.path.substr(request.path.find('?') + 1);
  const auto found = query.find("&" + name + "=");
  if (found == query.npos) return {};
  const auto begin = found + name.size() + 2;
  return query.substr(begin, query.find('&', begin) - begin);
}

}  // namespace

Answer answerTextService(State& state, const Request& request) {
  const std::string bearer = "Bearer ", authorization = request.header("authorization");
  if (!authorization.starts_with(bearer) || !state.speech.textTokens.contains(authorization.substr(bearer.size())))
    return refusal(401, 401000, "the token is missing or has expired");
  if (queryField(request, "api-version") != "3.0") return refusal(400, 400021, "unknown version");
  if (request.contentType != "application/json") return refusal(415, 415000, "not JSON");
  const auto target = queryField(request, "to");
  if (target.empty()) return refusal(400, 400036, "no target language");
  if (queryField(request, "from").find('-') != std::string::npos) return refusal(400, 400035, "no source language");

  picojson::value texts;
  picojson::parse(texts, request.body);
  const auto translate = [&](const picojson::value& entry) {
    const auto text = "[" + target + "] " + entry.get("Text").get<std::string>();
    return object({{"translations", picojson::array{Json(object({{"text", text}, {"to", target}}))}}});
  };
  return {.body = Json(array(texts.get<picojson::array>(), translate)).serialize()};
}

}  // namespace loopback
