// How the replies of the meeting service fill the request objects.
#include "base/json/binding.h"
#include "base/log/log.h"
#include "src/meetingservice/requests.h"

using namespace ovra5;

namespace {

struct Header {
  std::string result, status, description;
};

struct DeviceMute {
  std::int32_t camera = 2, microphone = 2, speaker = 2;
};

constexpr auto kMuteWords = json::ifFits(json::words({{"on", 0}, {"off", 1}, {"user", 2}}, 2));

/// A number that is kept when it is one of two, else becomes a third.
template <int one, int two, int other>
constexpr json::Using<double,
                      [](std::int32_t& to, double from) {
                        const auto code = json::truncate<std::int32_t>(from);
                        to = code == one || code == two ? code : other;
                      }>
    kOneOf;

/// Most texts may come as anything, a number for instance; these may not.
void requireText(const json::value& reply, std::initializer_list<std::string_view> paths) {
  for (const auto path : paths) json::get<std::string>(reply, path);
}

/// The list under `outer`/`inner`. Without one the service leaves either out, or writes `outer` as null or an empty
/// array.
template <class Entry>
void readInnerList(std::vector<Entry>& to, const json::value& reply, const char* outer, const char* inner) {
  const auto& holder = reply.get(outer);
  if (holder.is<picojson::object>() && holder.contains(inner)) json::Plain::convert(to, holder.get(inner));
}

}  // namespace

template <>
constexpr auto json::rows<Header> = std::tuple(row(&Header::result, "result", present(text)),
                                               row(&Header::status, "detail/status", present(text)),
                                               row(&Header::description, "detail/description", present(text)));

template <>
constexpr auto json::rows<SessionPermissions> =
    std::tuple(row(&SessionPermissions::conferenceOperation, "conferenceOperation", ifFits(hexBits)),
               row(&SessionPermissions::quickEnquete, "quickEnquete", ifFits(hexBits)),
               row(&SessionPermissions::sharing, "sharing", ifFits(hexBits)),
               row(&SessionPermissions::cameraDevice, "cameraDevice", ifFits(hexBits)),
               row(&SessionPermissions::microphoneDevice, "microphoneDevice", ifFits(hexBits)),
               row(&SessionPermissions::speakerDevice, "speakerDevice", ifFits(hexBits)),
               row(&SessionPermissions::roomSetting, "roomSetting", ifFits(hexBits)),
               row(&SessionPermissions::whiteboard, "whiteboard", ifFits(hexBits)),
               row(&SessionPermissions::feature, "feature", ifFits(hexBits)));

template <>
constexpr auto json::rows<DeviceMute> = std::tuple(row(&DeviceMute::camera, "camera", kMuteWords),
                                                   row(&DeviceMute::microphone, "microphone", kMuteWords),
                                                   row(&DeviceMute::speaker, "speaker", kMuteWords));

template <>
constexpr auto json::rows<KtSessionInfo_tag> =
    std::tuple(row(&KtSessionInfo_tag::userRole, "userRole",
                   ifFits(words({{"SuperVisor", 0}, {"Staff", 1}, {"User", 2}, {"Customer", 3}}, 2))),
               row(&KtSessionInfo_tag::requireNameInput, "requireNameInput", ifFits(words({{"false", 0}}, 1))),
               row(&KtSessionInfo_tag::selfViewConfiguration, "selfViewConfiguration",
                   ifFits(words({{"user", 0}, {"on", 1}, {"off", 2}, {"auto", 3}}, 0))));

template <>
constexpr auto json::rows<KtLogoInfo> = std::tuple(
    custom([](KtLogoInfo& to, const json::value& from) {
      const auto* const urls = find(from, "logoUrl");
      if (!urls) return;
      for (const auto& [name, url] : urls->get<picojson::object>()) to.logoUrl[name] = url.get<std::string>();
    }),
    row(&KtLogoInfo::whiteboardExtensions, "enableWhiteboardExtension", ifPresent()),
    row(&KtLogoInfo::isDrMode, "is_dr_mode", ifFits()),
    row(&KtLogoInfo::connectionType, "connectionType", ifFits(words({{"Lobby", 1}}, 0))),
    row(&KtLogoInfo::layoutMode, "layoutMode", ifFits(words({{"pc", 0}, {"Mobile", 1}, {"StretchedSharing", 2}}, 3))));

template <>
constexpr auto json::rows<KtStartConferenceSession> =
    std::tuple(row(&KtStartConferenceSession::displayName, "displayName", present(text)),
               row(&KtStartConferenceSession::token, "token", present(text)),
               row(&KtStartConferenceSession::applicationName, "applicationName", ifFits()),
               row(&KtStartConferenceSession::enableUpdateClientData, "enable_update_client_data", ifFits()));

template <>
constexpr auto json::rows<JoinRequest> = std::tuple(
    row(&JoinRequest::conferenceAddress, "conferenceAddress", present(text)),
    row(&JoinRequest::displayName, "displayName", present(text)), row(&JoinRequest::un, "un", present(text)),
    row(&JoinRequest::pw, "pw", present(text)), row(&JoinRequest::darodRoomKey, "darodRoomKey", present(text)),
    row(&JoinRequest::portalAddress, "portalAddress", present(text)),
    row(&JoinRequest::conferenceID, "conferenceID", present(text)),
    row(&JoinRequest::locationTag, "locationTag", present(text)), row(&JoinRequest::isGuest, "isGuest", present(text)));

template <>
constexpr auto json::rows<KtEnqueteSummary_tag> =
    std::tuple(row(&KtEnqueteSummary_tag::quickEnqueteID, "quickEnqueteID"),
               row(&KtEnqueteSummary_tag::title, "title", present(text)),
               row(&KtEnqueteSummary_tag::question, "quickEnqueteQuestion", present(text)),
               row(&KtEnqueteSummary_tag::questionType, "quickEnqueteQuestionType", kOneOf<2, 3, 1>),
               row(&KtEnqueteSummary_tag::ownership, "ownership", kOneOf<1, 2, 0>));

template <>
constexpr auto json::rows<KtEnqueteAttribute_tag> = std::tuple(
    row(&KtEnqueteAttribute_tag::attributeID, "quickEnqueteAttributeID"),
    row(&KtEnqueteAttribute_tag::label, "quickEnqueteAttributeLabel"),
    row(&KtEnqueteAttribute_tag::sort, "quickEnqueteAttributeSort",
        Using<double, [](std::string& to, double from) { to = std::to_string(truncate<std::int64_t>(from)); }>()));

template <>
constexpr auto json::rows<KtSpeechLang_tag> = std::tuple(row(&KtSpeechLang_tag::label, "label", ifFits()),
                                                         row(&KtSpeechLang_tag::vCode, "v-code", ifFits()),
                                                         row(&KtSpeechLang_tag::mCode, "m-code", ifFits()),
                                                         row(&KtSpeechLang_tag::isWritingDirectionRightToLeft,
                                                             "isWritingDirectionRightToLeft", ifFits()));

template <>
constexpr auto json::rows<KtGetSpeechLang> =
    std::tuple(row(&KtGetSpeechLang::speechLangType, "type", ifPresent(words({{"source", 1}, {"trans", 2}}, 0))),
               row(&KtGetSpeechLang::sourceLanguages, "speechSourceLangList", ifPresent()),
               row(&KtGetSpeechLang::translationLanguages, "speechTransLangList", ifPresent()));

template <>
constexpr auto json::rows<KtCountryCode_tag> = std::tuple(row(&KtCountryCode_tag::id, "id", ifFits()),
                                                          row(&KtCountryCode_tag::region, "region", ifFits()),
                                                          row(&KtCountryCode_tag::name, "name", ifFits()),
                                                          row(&KtCountryCode_tag::code, "code", ifFits()));

template <>
constexpr auto json::rows<KtVideoAddress_tag> = std::tuple(row(&KtVideoAddress_tag::addressID, "address_id", ifFits()),
                                                           row(&KtVideoAddress_tag::protocol, "protocol", ifFits()),
                                                           row(&KtVideoAddress_tag::name, "name", ifFits()),
                                                           row(&KtVideoAddress_tag::sipUserName, "sip_user_name",
                                                               ifFits()),
                                                           row(&KtVideoAddress_tag::ipAddress, "ip_address", ifFits()));

namespace ovra5 {

void KtAPIsObject::fill(const picojson::value& reply) {
  filled = false;
  try {
    Header header;
    json::read(header, reply);
    result = std::move(header.result);
    status = std::move(header.status);
    description = std::move(header.description);
    apply(reply);
    filled = true;
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "The reply lacks something : %s", e.what());
  }
}

void KtAPIsObject::apply(const picojson::value&) {}

void KtStartConferenceSession::apply(const picojson::value& reply) {
  const auto required = [&](const char* key) { return json::get<std::string>(reply, key, json::present(json::text)); };
  if (status == "308") requireVersion = required("requireVersion");
  if (status == "309") {
    maintenanceStartTime = required("maintenanceStartTime");
    maintenanceEndTime = required("maintenanceEndTime");
  }
  if (result != "OK" || status != "200") return;

  json::read(*this, reply);
  json::read(session, reply);
  json::read(logo, reply);
  const auto mute = json::get<DeviceMute>(reply, "deviceMuteConfiguration", json::ifPresent());
  session.cameraMute = mute.camera;
  session.microphoneMute = mute.microphone;
  session.speakerMute = mute.speaker;
  if (const auto* const given = json::find(reply, "permission"); given && given->is<picojson::object>()) {
    permissions.conferenceOperation = 0;  // unlike the other areas it has no default beside given permissions
    json::read(permissions, *given);
  }
  if (const auto* const label = json::find(reply, "anonymousLabel"); label && label->is<picojson::object>()) {
    const auto &key = label->get("key"), &text = label->get("label");
    if (key.is<std::string>() && text.is<std::string>()) {
      anonymousLabelKey = key.get<std::string>();
      anonymousLabel = text.get<std::string>();
    }
  }
  session.displayName = displayName.c_str();
  session.anonymousLabelKey = anonymousLabelKey.c_str();
  session.anonymousLabel = anonymousLabel.c_str();
  logo.applicationName = applicationName.empty() ? nullptr : applicationName.c_str();

  KT_LOG(logLevel::Info, "[StartConferenceSession setRequireNameInput]");
  KT_LOG(logLevel::Info, "data : %s", reply.get("requireNameInput").serialize().c_str());
  KT_LOG(logLevel::Info, "data : %s", session.requireNameInput ? "true" : "false");
  KT_LOG(logLevel::Info, "[Permissions Bit]");
  const std::pair<const char*, std::uint32_t> words[] = {{"conferenceOperation bits", permissions.conferenceOperation},
                                                         {"quickEnquete bits", permissions.quickEnquete},
                                                         {"sharing bits", permissions.sharing},
                                                         {"cameraDevice bits", permissions.cameraDevice},
                                                         {"microphoneDevice bits", permissions.microphoneDevice},
                                                         {"speakerDevice bits", permissions.speakerDevice},
                                                         {"roomSetting bits", permissions.roomSetting},
                                                         {"whiteboard bits", permissions.whiteboard},
                                                         {"feature bits", permissions.feature}};
  for (const auto& [name, bits] : words) KT_LOG(logLevel::Info, "%-24s : %08x", name, bits);
}

void JoinRequest::apply(const picojson::value& reply) {
  if (status == "100") {
    conferencePassword = json::get<std::string>(reply, "conferencePassword", json::ifPresent(json::text));
    requireDisplayName = json::get<std::string>(reply, "requireDisplayName", json::ifPresent(json::text));
  }
  if (status == "200") json::read(*this, reply);
}

void KtPrepareJoinConference::apply(const picojson::value& reply) {
  JoinRequest::apply(reply);
  if (status != "200") return;
  liveServerAddress = json::get<std::string>(reply, "liveServerAddress", json::text);
  contentAddress = json::get<std::string>(reply, "contentAddress", json::text);
  massimageServerAddress = json::get<std::string>(reply, "massimageServerAddress", json::ifFits());
}

void DovanJoinToLobby::apply(const picojson::value& reply) {
  requireText(reply, {"result"});
  JoinRequest::apply(reply);
  if (status != "200") return;
  requireText(reply, {"conferenceAddress"});
  if (!reply.contains("liveServerAddress") || !reply.contains("contentAddress")) return;
  liveServerAddress = json::get<std::string>(reply, "liveServerAddress", json::text);
  contentAddress = json::get<std::string>(reply, "contentAddress", json::text);
}

void KtCreateQuickEnquete::apply(const picojson::value& reply) {
  quickEnqueteID = json::get<std::string>(reply, "quickEnqueteID", json::present(json::text));
}

void KtGetQuickEnqueteDetail::apply(const picojson::value& reply) {
  requireText(reply, {"title", "quickEnqueteQuestion"});
  json::read(enquete, reply);
  enquete.attributeCount = json::get<std::int32_t>(reply, "quickEnqueteAttributeCount");
  const auto list = json::get<json::value>(reply, "quickEnqueteAttributeList", json::present());
  if (enquete.attributeCount != 0) json::Plain::convert(attributes, list);
}

void KtGetQuickEnqueteList::apply(const picojson::value& reply) {
  requireText(reply, {"result", "detail/status", "detail/description"});
  const auto count = json::get<std::int32_t>(reply, "quickEnqueteListCount");
  const auto list = json::get<json::value>(reply, "quickEnqueteList", json::present());
  if (count != 0) json::Plain::convert(enquetes, list);
}

void KtGetSpeechLang::apply(const picojson::value& reply) {
  if (status != "200") return;
  json::read(*this, reply);
  KT_LOG(logLevel::Info, "SpeechLang Data Type : %s", reply.get("type").to_str().c_str());
}

void KtCounryCodesList::apply(const picojson::value& reply) {
  if (status != "200") return;
  yourCountryIndex = json::get<std::int32_t>(reply, "your_country/index");
  if (yourCountryIndex < 0) throw std::runtime_error("the own country is not in the list");
  readInnerList(countries, reply, "countries", "country");
}

void KtVideoAddressList::apply(const picojson::value& reply) {
  if (status != "200") return;
  const auto count = json::get<std::int32_t>(reply, "count", json::ifPresent());
  if (count < 0) throw std::runtime_error("a negative number of addresses");
  if (count > 0) readInnerList(addresses, reply, "addresses", "address");
}

}  // namespace ovra5
