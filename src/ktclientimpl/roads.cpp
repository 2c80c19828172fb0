#include <algorithm>
#include <cctype>

#include "src/ktclientimpl/attempt.h"

namespace ovra5 {
namespace {

using State = SessionState;

template <class Request>
boost::shared_ptr<JoinRequest> make(const std::string& token, bool isAnonymous,
                                    const std::optional<std::string>& displayName, const KtPassword_tag* password) {
  return boost::make_shared<Request>(token, isAnonymous, displayName, password);
}

bool is(const std::string& text, std::string_view word) {
  return std::equal(text.begin(), text.end(), word.begin(), word.end(),
                    [](unsigned char a, char b) { return std::toupper(a) == b; });
}

}  // namespace

const Road kDirectRoad{
    .isLobby = false,
    .makeRequest = make<KtPrepareJoinConference>,
    .question = {"Prepare Join Conference", 10006, 130000, 130100, 130200, 130900, 130000},
    .limit = std::chrono::seconds(60),
    .request = {State::SessionReady, State::PrepareJoinRequested},
    .refuse = {State::PrepareJoinRequested, State::SessionReady},
    .accept = {State::PrepareJoinRequested, State::MediaConnectCalling},
    .callMedia = {State::MediaConnectCalling, State::MediaConnecting},
    .connectMedia = {State::MediaConnecting, State::MediaConnected},
    .join = {State::MediaConnected, State::Joined},
    .signallingErrors = 310000,
    .refusedTooLate = 510500,
    .mediaRefused = 1101800,
    .mediaTooLate = 510300,
    .joinedTooLate = 510400,
};

const Road kLobbyRoad{
    .isLobby = true,
    .makeRequest = make<DovanJoinToLobby>,
    .question = {"Join To Lobby", 10006, 191000, 191100, 191200, 191900, 191000},
    .limit = std::chrono::seconds(30),
    .request = {State::SessionReady, State::LobbyRequested},
    .refuse = {State::LobbyRequested, State::SessionReady},
    .accept = {State::LobbyRequested, State::LobbyConnecting},
    .callMedia = {State::InLobby, State::MediaConnecting},
    .connectMedia = {State::MediaConnecting, State::LobbyMediaConnected},
    .join = {State::LobbyMediaConnected, State::Joined},
    .signallingErrors = 314600,
    .refusedTooLate = 510600,
    .mediaRefused = 1101900,
    .mediaTooLate = 510900,
    .joinedTooLate = 511000,
};

JoinRefusal JoinRefusal::of(const JoinRequest& reply) {
  if (reply.status == "312") return {1000, false};
  if (reply.status == "307") return {1100, false};
  if (reply.status == "100") {
    const auto &name = reply.requireDisplayName, &password = reply.conferencePassword;
    std::int32_t offset = 300;
    for (const char* const word : {"REQUIRED", "INVALID"}) {
      if (is(name, word) && is(password, word)) return {offset + 200, true};
      if (is(name, word)) return {offset, true};
      if (is(password, word)) return {offset + 100, true};
      offset += 300;
    }
  }
  return {900, false};
}

}  // namespace ovra5
