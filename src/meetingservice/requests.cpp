#include "src/meetingservice/requests.h"

#include <openssl/sha.h>
#include <picojson.h>

#include <cstring>

#include "base/bytes/hex.h"

namespace ovra5 {
namespace {

using Parameters = KtAPIsObject::Parameters;

// Fixed between every client and the service.
constexpr int kTokenRounds = 1000;

// KtPassword_tag::hashType; for any other the service is told none.
constexpr std::int32_t kPlainPassword = 0, kSha1Password = 1;

void overwrite(std::string& secret) { explicit_bzero(secret.data(), secret.size()); }

std::string toJson(const std::vector<std::string>& texts) {
  picojson::array list;
  for (const auto& text : texts) list.emplace_back(text);
  return picojson::value(std::move(list)).serialize();
}

Parameters joinParameters(const char* action, const std::string& token, bool isAnonymous,
                          const std::optional<std::string>& displayName, const KtPassword_tag* password) {
  Parameters result{{action, ""}, {"token", token}, {"anonymous", isAnonymous ? "1" : "0"}};
  if (displayName) result["displayName"] = *displayName;
  if (!password) return result;
  result["password"] = password->password;
  if (password->hashType == kPlainPassword) result["hashType"] = "RAW";
  if (password->hashType == kSha1Password) result["hashType"] = "SHA1";
  if (password->hashCount > 1) result["hashCount"] = std::to_string(password->hashCount);
  if (password->hashSalt) result["hashSalt"] = *password->hashSalt;
  return result;
}

Parameters calloutParameters(const std::string& token, const std::string& conferenceID, const std::string& type,
                             const std::string& address, const std::string& id) {
  Parameters result{{"action_CalloutLegacyDevice", ""},
                    {"token", token},
                    {"conferenceID", conferenceID},
                    {"type", type},
                    {"address", address}};
  if (!id.empty()) result["id"] = id;
  return result;
}

Parameters enqueteListParameters(const std::string& token, const KtEnqueteListFilter_tag& filter) {
  Parameters result{{"action_GetQuickEnqueteList", ""}, {"token", token}};
  if (filter.hasOwnership) result["ownership"] = std::to_string(filter.ownership);
  if (filter.hasTitle) result["title"] = filter.title;
  if (filter.hasQuestionType) result["quickEnqueteQuestionType"] = std::to_string(filter.questionType);
  if (filter.hasLimit) result["limit"] = std::to_string(filter.limit);
  if (filter.hasPage) result["page"] = std::to_string(filter.page);
  if (filter.hasSortKey) result["sort_key"] = filter.sortKey;
  if (filter.hasSortType) result["sort_type"] = filter.sortType;
  return result;
}

}  // namespace

KtAPIsObject::~KtAPIsObject() {
  for (auto& [name, content] : params) overwrite(content);
}
KtStartConferenceSession::~KtStartConferenceSession() { overwrite(token); }
JoinRequest::~JoinRequest() {
  overwrite(pw);
  overwrite(darodRoomKey);
}

std::string volatileToken(std::string token) {
  for (int round = 0; round < kTokenRounds; ++round) {
    unsigned char digest[SHA_DIGEST_LENGTH];
    SHA1(reinterpret_cast<const unsigned char*>(token.data()), token.size(), digest);
    overwrite(token);
    token = ZarHexEncode(digest);
  }
  return token;
}

KtStartConferenceSession::KtStartConferenceSession(const std::string& applicationToken, const std::string& version,
                                                   const std::string& clientUuid, KtPlatformType platform,
                                                   const std::string& osVersion)
    : KtAPIsObject({{"action_StartConferenceSession", ""},
                    {"volatileToken", volatileToken(applicationToken)},
                    {"version", version},
                    {"client_uuid", clientUuid},
                    {"type", std::to_string(platform)},
                    {"osVersion", osVersion}}) {}

JoinRequest::JoinRequest(const char* action, const std::string& token, bool isAnonymous,
                         const std::optional<std::string>& displayName, const KtPassword_tag* password)
    : KtAPIsObject(joinParameters(action, token, isAnonymous, displayName, password)) {}

KtJoinConference::KtJoinConference(const std::string& token)
    : KtAPIsObject({{"action_JoinConference", ""}, {"token", token}, {"join_by_self", "1"}}) {}

KtNoticeStatus::KtNoticeStatus(const std::string& token, const ClientDescription& client, const std::string& eventType,
                               const KtErrorInfo_tag& error)
    : KtAPIsObject({{"action_NoticeStatus", ""},
                    {"token", token},
                    {"osType", std::to_string(client.osType)},
                    {"osName", client.osName},
                    {"osVersion", client.osVersion},
                    {"appVersion", client.appVersion},
                    {"eventType", eventType},
                    {"errorNumber", std::to_string(error.errorNumber)},
                    {"additional", error.additional},
                    {"description", error.description},
                    {"device", client.device}}) {
  isRepeatable = false;
}

KtUpdateClientData::KtUpdateClientData(const std::string& conferenceID, const std::string& token,
                                       const std::string& routerName)
    : KtAPIsObject({{"action_update_client_data", ""},
                    {"conference_id", conferenceID},
                    {"token", token},
                    {"darod_router_fqdn", routerName}}) {}

KtSendInvitationMail::KtSendInvitationMail(const std::string& token, const std::string& conferenceID,
                                           const std::string& mailAddress)
    : KtAPIsObject({{"action_SendInvitationMail", ""},
                    {"token", token},
                    {"conferenceID", conferenceID},
                    {"mailAddress", mailAddress}}) {
  isRepeatable = false;
}

KtCalloutLegacyDevice::KtCalloutLegacyDevice(const std::string& token, const std::string& conferenceID,
                                             const std::string& type, const std::string& address, const std::string& id)
    : KtAPIsObject(calloutParameters(token, conferenceID, type, address, id)) {
  isRepeatable = false;
}

KtCreateQuickEnquete::KtCreateQuickEnquete(const std::string& token, const KtEnqueteInfo_tag& info,
                                           std::uint32_t choiceCount, const std::vector<std::string>& choices,
                                           bool save)
    : KtAPIsObject({{"action_createQuickEnquete", ""},
                    {"token", token},
                    {"title", info.title},
                    {"quickEnqueteQuestion", info.question},
                    {"quickEnqueteAttributeList", toJson(choices)},
                    {"quickEnqueteQuestionType", std::to_string(info.questionType)},
                    {"quickEnqueteAttributeCount", std::to_string(choiceCount)},
                    {"save_flg", save ? "1" : "0"}}) {
  isRepeatable = false;
}

KtGetQuickEnqueteDetail::KtGetQuickEnqueteDetail(const std::string& token, const std::string& quickEnqueteID)
    : KtAPIsObject({{"action_GetQuickEnqueteDetail", ""}, {"token", token}, {"quickEnqueteID", quickEnqueteID}}) {}

KtGetQuickEnqueteList::KtGetQuickEnqueteList(const std::string& token, const KtEnqueteListFilter_tag& filter)
    : KtAPIsObject(enqueteListParameters(token, filter)) {}

KtGetSpeechLang::KtGetSpeechLang(const std::string& token, const std::string& type)
    : KtAPIsObject({{"action_GetSpeechLang", ""}, {"token", token}, {"type", type}}) {}

KtCounryCodesList::KtCounryCodesList(const std::string& token, const std::string& lang)
    : KtAPIsObject({{"action_get_country_codes", ""}, {"token", token}, {"lang", lang}, {"output_type", "json"}}) {}

KtVideoAddressList::KtVideoAddressList(const std::string& token, const std::string& sortKey,
                                       const std::string& sortType)
    : KtAPIsObject({{"action_get_videoconf_list", ""},
                    {"token", token},
                    {"sort_key", sortKey},
                    {"sort_type", sortType},
                    {"output_type", "json"}}) {}

}  // namespace ovra5
