// The two entrances into a meeting as data, and what the answers on the way mean.
#include <string_view>
#include <utility>

#include "base/bytes/anycase.h"
#include "base/tables/lookup.h"
#include "ktlite/errors.h"
#include "src/ktclientimpl/attempt.h"

namespace ovra5 {
namespace {

using State = SessionState;

template <class Request>
boost::shared_ptr<JoinRequest> make(const std::string& token, bool isAnonymous,
                                    const std::optional<std::string>& displayName, const KtPassword_tag* password) {
  return boost::make_shared<Request>(token, isAnonymous, displayName, password);
}

/// Without regard to the text's case. An empty word fits every text.
bool fits(const std::string& text, std::string_view word) { return word.empty() || ZarEqualInAnyCase(text, word); }

}  // namespace

const Entrance kDirectEntrance{
    .isLobby = false,
    .makeRequest = make<KtPrepareJoinConference>,
    .requestErrors = {.name = "Prepare Join Conference",
                      .category = KT_CATEGORY_JOIN_REQUEST,
                      .notSent = 130000,
                      .notJson = 130100,
                      .incomplete = 130200,
                      .refused = 130900,
                      .notStarted = 130000,
                      .texts = {.notSent = "Prepare Join Conference HTTP Request Send failed.\n",
                                .notJson = "Prepare Join Conference HTTP Response Data Json Parse failed.\n",
                                .incomplete = "Prepare Join Conference: failed (not filled with data).\n",
                                .status = "Prepare Join Conference: response error status(%s).\n",
                                .description = "Prepare Join Conference: response error description(%s).\n"}},
    .limit = std::chrono::seconds(60),
    .request = {State::SessionReady, State::PrepareJoinRequested},
    .refuse = {State::PrepareJoinRequested, State::SessionReady},
    .accept = {State::PrepareJoinRequested, State::MediaConnectCalling},
    .callMedia = {State::MediaConnectCalling, State::MediaConnecting},
    .connectMedia = {State::MediaConnecting, State::MediaConnected},
    .join = {State::MediaConnected, State::Joined},
    .errors = {.firstOfSignalling = 310000,
               .mediaRefused = 1101800,
               .refusedTooLate = 510500,
               .mediaTooLate = 510300,
               .joinedTooLate = 510400},
    .lines = {.called = "Called Join Conference",
              .refusedTooLate = "KtClientImpl::rejectPrepareJoinConference().\n",
              .mediaRefused = "Stream Server Connect API Call Error."},
    .formats = {.request = "%1.3lf[sec]: request prepareJoin.\n",
                .response = "%1.3lf[sec]: response prepareJoin. (%1.3lf[sec])\n",
                .mediaCalled = "%1.3lf[sec]: try connect to Media-Server.\n",
                .mediaConnected = "%1.3lf[sec]: Complete connect to Media-Server.\n",
                .signallingCalled = "%1.3lf[sec]: connect to Conference-Server.\n"},
};

const Entrance kLobbyEntrance{
    .isLobby = true,
    .makeRequest = make<DovanJoinToLobby>,
    .requestErrors = {.name = "Join To Lobby",
                      .category = KT_CATEGORY_JOIN_REQUEST,
                      .notSent = 191000,
                      .notJson = 191100,
                      .incomplete = 191200,
                      .refused = 191900,
                      .notStarted = 191000,
                      .texts = {.notSent = "Join To Lobby HTTP Request Send failed.\n",
                                .notJson = "Join To Lobby HTTP Response Data Json Parse failed.\n",
                                .incomplete = "Join To Lobby : failed (not filled with data).\n",
                                .status = "Join To Lobby : response error status(%s).\n",
                                .description = "Join To Lobby : response error description(%s).\n"}},
    .limit = std::chrono::seconds(30),
    .request = {State::SessionReady, State::LobbyRequested},
    .refuse = {State::LobbyRequested, State::SessionReady},
    .accept = {State::LobbyRequested, State::LobbyConnecting},
    .callMedia = {State::InLobby, State::MediaConnecting},
    .connectMedia = {State::MediaConnecting, State::LobbyMediaConnected},
    .join = {State::LobbyMediaConnected, State::Joined},
    .errors = {.firstOfSignalling = 314600,
               .mediaRefused = 1101900,
               .refusedTooLate = 510600,
               .mediaTooLate = 510900,
               .joinedTooLate = 511000},
    .lines = {.called = "Called Join To Lobby",
              .refusedTooLate = "KtClientImpl::rejectJoinToLobby().\n",
              .mediaRefused = "Stream Server Connect API Call Error By Lobby login."},
    .formats = {.request = "%1.3lf[sec]: request Join To Lobby.\n",
                .response = "%1.3lf[sec]: response Join To Lobby. (%1.3lf[sec])\n",
                .mediaCalled = "%1.3lf[sec]: Stream Server connect Run.\n",
                .mediaConnected = "%1.3lf[sec]: Complete connect to Media-Server by Lobby Connect.\n",
                .signallingCalled = "%1.3lf[sec]: try Conference Lobby Connect.\n"},
};

JoinRefusal JoinRefusal::of(const JoinRequest& reply) {
  // The first row that fits counts.
  constexpr struct {
    std::string_view status, name, password;
    JoinRefusal refusal;
  } kRows[] = {
      {"100", "REQUIRED", "REQUIRED", {500, true}},
      {"100", "REQUIRED", "", {300, true}},
      {"100", "", "REQUIRED", {400, true}},
      {"100", "INVALID", "INVALID", {800, true}},
      {"100", "INVALID", "", {600, true}},
      {"100", "", "INVALID", {700, true}},
      {"312", "", "", {1000, false}},
      {"307", "", "", {1100, false}},
  };
  for (const auto& [status, name, password, refusal] : kRows) {
    if (reply.status == status && fits(reply.requireDisplayName, name) && fits(reply.conferencePassword, password))
      return refusal;
  }
  return {900, false};
}

SignallingRefusal SignallingRefusal::of(int connectResult) {
  constexpr std::pair<int, SignallingRefusal> kRows[] = {
      {1, {0, "Websocket Connect : failed (In Parameters error).\n"}},
      {8, {100, "Websocket Connect : failed (Connection error).\n"}},
      {6, {200, "Websocket Connect : failed (To Conference Server Already Connected error).\n"}},
      {7, {300, "Websocket Connect : failed (Specified Connection words Not WS and Not WSS error).\n"}},
      {9, {400, "Websocket Connect : failed (Proxy Data Set Failed).\n"}},
  };
  return ZarLookUp(connectResult, {500, "Websocket Connect : failed (Unkown error).\n"}, kRows);
}

KtErrorInfo_tag MediaEnd::describe(int reason) const {
  const bool isKnown = reason >= 0 && reason <= lastKnownReason;
  return {KT_CATEGORY_MEDIA, KT_LEVEL_CONFERENCE, isKnown ? firstError + 100 * (reason + 1) : firstError, {}, {}};
}

std::string hostOf(std::string address) {
  if (const auto slashes = address.find("//"); slashes != address.npos) address.erase(0, slashes + 2);
  if (address.ends_with('/')) address.pop_back();
  return address;
}

}  // namespace ovra5
