#include "src/meetingservice/speechrequests.h"

#include "base/json/binding.h"

using namespace ovra5;

namespace {

struct TextOrEmpty : json::AnyType {
  static void convert(std::string& to, const json::value& from) { to = from.is<picojson::null>() ? "" : from.to_str(); }
};
constexpr auto kMember = json::present(TextOrEmpty());

}  // namespace

template <>
constexpr auto json::rows<AmiVoiceInfo> = std::tuple(row(&AmiVoiceInfo::clientId, "AmiClientId", kMember),
                                                     row(&AmiVoiceInfo::clientPassword, "AmiClientPassword", kMember),
                                                     row(&AmiVoiceInfo::speechServerAddress, "AmiSpeechServerAddress",
                                                         kMember),
                                                     row(&AmiVoiceInfo::dsrServerUri, "AmiDsrServerUri", kMember),
                                                     row(&AmiVoiceInfo::gramFileName, "AmiGramFileName", kMember),
                                                     row(&AmiVoiceInfo::userWord, "AmiUserWord", kMember));

template <>
constexpr auto json::rows<MSTranslatorInfo> = std::tuple(
    row(&MSTranslatorInfo::speechServicesRegion, "MSSpeechServicesRegion", kMember),
    row(&MSTranslatorInfo::speechServicesToken, "MSSpeechServicesToken", kMember),
    row(&MSTranslatorInfo::textUrl, "MSTextURL", kMember), row(&MSTranslatorInfo::textToken, "MSTextToken", kMember));

namespace ovra5 {

KtGetSpeechApiSetting::KtGetSpeechApiSetting(const std::string& token, const std::string& conferenceID)
    : KtAPIsObject({{"action_GetSpeechApiSetting", ""}, {"token", token}, {"conferenceID", conferenceID}}) {}

void KtGetSpeechApiSetting::apply(const picojson::value& reply) {
  if (status == meetingStatus::Success) json::read(info, reply);
}

KtGetTranslatorToken::KtGetTranslatorToken(const std::string& token, const std::string& conferenceID)
    : KtAPIsObject({{"action_GetTranslatorToken", ""}, {"token", token}, {"conferenceID", conferenceID}}) {}

void KtGetTranslatorToken::apply(const picojson::value& reply) {
  if (status == meetingStatus::Success) json::read(info, reply);
}

}  // namespace ovra5
