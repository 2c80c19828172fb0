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
  std::int32_t camera = KT_DEVICE_START_USER_DECIDES;
  std::int32_t microphone = KT_DEVICE_START_USER_DECIDES;
  std::int32_t speaker = KT_DEVICE_START_USER_DECIDES;
};

// The words of the service. Any other word, or another JSON type, leaves the record's default.
constexpr auto kMuteWords =
    json::ifFits(json::words({{"on", KT_DEVICE_START_ON}, {"off", KT_DEVICE_START_OFF}}, KT_DEVICE_START_USER_DECIDES));
constexpr auto kRoleWords = json::ifFits(json::words(
    {{"SuperVisor", KT_ROLE_SUPERVISOR}, {"Staff", KT_ROLE_STAFF}, {"Customer", KT_ROLE_CUSTOMER}}, KT_ROLE_USER));
constexpr auto kSelfViewWords = json::ifFits(
    json::words({{"on", KT_SELF_VIEW_START_ON}, {"off", KT_SELF_VIEW_START_OFF}, {"auto", KT_SELF_VIEW_START_AUTO}},
                KT_SELF_VIEW_START_USER_DECIDES));
constexpr auto kEntryWords = json::ifFits(json::words({{"Lobby", KT_ENTRY_LOBBY}}, KT_ENTRY_DIRECT));
constexpr auto kLayoutWords = json::ifFits(json::words({{"pc", KT_SUGGESTED_LAYOUT_PC},
                                                        {"Mobile", KT_SUGGESTED_LAYOUT_MOBILE},
                                                        {"StretchedSharing", KT_SUGGESTED_LAYOUT_STRETCHED_SHARING}},
                                                       KT_SUGGESTED_LAYOUT_NONE));

/// A code of the service that is kept when it is `one` or `two`, and otherwise becomes `other`.
template <int one, int two, int other>
void readCode(std::int32_t& to, double from) {
  const auto code = json::truncate<std::int32_t>(from);
  to = code == one || code == two ? code : other;
}
constexpr json::Using<double, readCode<2, 3, 1>> kQuestionType;
constexpr json::Using<double, readCode<1, 2, 0>> kOwnership;

void writeWholeNumber(std::string& to, double from) { to = std::to_string(json::truncate<std::int64_t>(from)); }

void readLogoUrls(std::map<std::string, std::string>& to, const picojson::object& from) {
  for (const auto& [name, url] : from) {
    if (!url.is<std::string>()) throw std::runtime_error("element.second.is<std::string>()");
    to[name] = url.get<std::string>();
  }
}

/// The text of a member that must be there, whatever its type.
std::string memberText(const json::value& reply, std::string_view key) {
  return json::get<std::string>(reply, key, json::present(json::text));
}

/// Most texts may come as anything, a number for instance; these may not.
void requireText(const json::value& reply, std::initializer_list<std::string_view> paths) {
  for (const auto path : paths) json::get<std::string>(reply, path);
}

/// A list of entries that need none of their members: an element that is no object at all gives an empty entry.
template <class Entry>
void readEntries(std::vector<Entry>& to, const json::value& list) {
  to.clear();
  for (const auto& element : list.get<picojson::array>()) {
    Entry& entry = to.emplace_back();
    if (element.is<picojson::object>()) json::read(entry, element);
  }
}

/// The list under `outer`/`inner`, or null. Without one the service leaves either out, or writes `outer` as null or as
/// an empty array.
const json::value* findInnerList(const json::value& reply, const char* outer, const char* inner) {
  const auto& holder = reply.get(outer);
  return holder.is<picojson::object>() ? json::find(holder, inner) : nullptr;
}

void logPermissions(const SessionPermissions& permissions) {
  const std::pair<const char*, std::uint32_t> areas[] = {{"conferenceOperation bits", permissions.conferenceOperation},
                                                         {"quickEnquete bits", permissions.quickEnquete},
                                                         {"sharing bits", permissions.sharing},
                                                         {"cameraDevice bits", permissions.cameraDevice},
                                                         {"microphoneDevice bits", permissions.microphoneDevice},
                                                         {"speakerDevice bits", permissions.speakerDevice},
                                                         {"roomSetting bits", permissions.roomSetting},
                                                         {"whiteboard bits", permissions.whiteboard},
                                                         {"feature bits", permissions.feature}};
  KT_LOG(logLevel::Info, "[Permissions Bit]");
  for (const auto& [name, bits] : areas) KT_LOG(logLevel::Info, "%-24s : %08x", name, bits);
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
constexpr auto json::rows<KtSessionInfo_tag> = std::tuple(row(&KtSessionInfo_tag::userRole, "userRole", kRoleWords),
                                                          row(&KtSessionInfo_tag::selfViewConfiguration,
                                                              "selfViewConfiguration", kSelfViewWords));

template <>
constexpr auto json::rows<KtLogoInfo> = std::tuple(
    row(&KtLogoInfo::whiteboardExtensions, "enableWhiteboardExtension", ifPresent()),
    row(&KtLogoInfo::logoUrl, "logoUrl", ifPresent(Using<picojson::object, readLogoUrls>())),
    row(&KtLogoInfo::isDrMode, "is_dr_mode", ifFits()), row(&KtLogoInfo::connectionType, "connectionType", kEntryWords),
    row(&KtLogoInfo::layoutMode, "layoutMode", kLayoutWords));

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
               row(&KtEnqueteSummary_tag::questionType, "quickEnqueteQuestionType", kQuestionType),
               row(&KtEnqueteSummary_tag::ownership, "ownership", kOwnership));

template <>
constexpr auto json::rows<KtEnqueteAttribute_tag> =
    std::tuple(row(&KtEnqueteAttribute_tag::attributeID, "quickEnqueteAttributeID"),
               row(&KtEnqueteAttribute_tag::label, "quickEnqueteAttributeLabel"),
               row(&KtEnqueteAttribute_tag::sort, "quickEnqueteAttributeSort", Using<double, writeWholeNumber>()));

template <>
constexpr auto json::rows<KtSpeechLang_tag> = std::tuple(row(&KtSpeechLang_tag::label, "label", ifFits()),
                                                         row(&KtSpeechLang_tag::vCode, "v-code", ifFits()),
                                                         row(&KtSpeechLang_tag::mCode, "m-code", ifFits()),
                                                         row(&KtSpeechLang_tag::isWritingDirectionRightToLeft,
                                                             "isWritingDirectionRightToLeft", ifFits()));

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
  if (status == meetingStatus::VersionTooOld) requireVersion = memberText(reply, "requireVersion");
  if (status == meetingStatus::Maintenance) {
    maintenanceStartTime = memberText(reply, "maintenanceStartTime");
    maintenanceEndTime = memberText(reply, "maintenanceEndTime");
  }
  if (result != "OK" || status != meetingStatus::Success) return;

  json::read(logo, reply);
  json::read(*this, reply);
  json::read(session, reply);
  setSelfPermissionData(reply);
  setDeviceMuteConfiguration(reply);
  setRequireNameInput(reply);
  setAnonymousLabel(reply);
  session.displayName = displayName.c_str();
  logo.applicationName = applicationName.empty() ? nullptr : applicationName.c_str();
}

void KtStartConferenceSession::setSelfPermissionData(const picojson::value& reply) {
  permissions = {};
  logPermissions(permissions);
  if (const auto& given = reply.get("permission"); given.is<picojson::object>()) {
    permissions.conferenceOperation = 0;  // unlike the other areas it has no default beside given permissions
    json::read(permissions, given);
  }
  logPermissions(permissions);
}

void KtStartConferenceSession::setDeviceMuteConfiguration(const picojson::value& reply) {
  const auto mute = json::get<DeviceMute>(reply, "deviceMuteConfiguration", json::ifPresent());
  session.cameraMute = mute.camera;
  session.microphoneMute = mute.microphone;
  session.speakerMute = mute.speaker;
}

void KtStartConferenceSession::setRequireNameInput(const picojson::value& reply) {
  const auto& given = reply.get("requireNameInput");
  session.requireNameInput = given != json::value("false");  // the string; the boolean doesn't count
  KT_LOG(logLevel::Info, "[StartConferenceSession setRequireNameInput]");
  KT_LOG(logLevel::Info, "data : %s", given.serialize().c_str());
  KT_LOG(logLevel::Info, "data : %s", session.requireNameInput ? "true" : "false");
}

void KtStartConferenceSession::setAnonymousLabel(const picojson::value& reply) {
  const auto& given = reply.get("anonymousLabel");
  if (given.is<picojson::object>() && given.get("key").is<std::string>() && given.get("label").is<std::string>()) {
    anonymousLabelKey = given.get("key").get<std::string>();
    anonymousLabel = given.get("label").get<std::string>();
  }
  session.anonymousLabelKey = anonymousLabelKey.c_str();
  session.anonymousLabel = anonymousLabel.c_str();
}

void JoinRequest::apply(const picojson::value& reply) {
  if (status == meetingStatus::InputNeeded) {
    conferencePassword = json::get<std::string>(reply, "conferencePassword", json::ifPresent(json::text));
    requireDisplayName = json::get<std::string>(reply, "requireDisplayName", json::ifPresent(json::text));
  }
  if (status == meetingStatus::Success) json::read(*this, reply);
}

void KtPrepareJoinConference::apply(const picojson::value& reply) {
  JoinRequest::apply(reply);
  if (status != meetingStatus::Success) return;
  liveServerAddress = json::get<std::string>(reply, "liveServerAddress", json::text);
  contentAddress = json::get<std::string>(reply, "contentAddress", json::text);
  massimageServerAddress = json::get<std::string>(reply, "massimageServerAddress", json::ifFits());
}

void DovanJoinToLobby::apply(const picojson::value& reply) {
  requireText(reply, {"result"});
  JoinRequest::apply(reply);
  if (status != meetingStatus::Success) return;
  requireText(reply, {"conferenceAddress"});
  if (!reply.contains("liveServerAddress") || !reply.contains("contentAddress")) return;
  liveServerAddress = json::get<std::string>(reply, "liveServerAddress", json::text);
  contentAddress = json::get<std::string>(reply, "contentAddress", json::text);
}

void KtCreateQuickEnquete::apply(const picojson::value& reply) { quickEnqueteID = memberText(reply, "quickEnqueteID"); }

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
  if (status != meetingStatus::Success) return;
  if (const auto* const type = json::find(reply, "type")) {
    json::words({{"source", Source}, {"trans", Translation}}, Unknown).convert(speechLangType, *type);
    KT_LOG(logLevel::Info, "SpeechLang Data Type : %s", type->get<std::string>().c_str());
  }
  if (const auto* const list = json::find(reply, "speechSourceLangList")) {
    readEntries(sourceLanguages, *list);
    KT_LOG(logLevel::Info, "[speechSourceLangList Data]");
  }
  if (const auto* const list = json::find(reply, "speechTransLangList")) {
    readEntries(translationLanguages, *list);
    KT_LOG(logLevel::Info, "[speechTransLangList Data]");
  }
}

void KtCounryCodesList::apply(const picojson::value& reply) {
  if (status != meetingStatus::Success) return;
  yourCountryIndex = json::get<std::int32_t>(reply, "your_country/index");
  if (yourCountryIndex < 0) throw std::runtime_error("the own country is not in the list");
  if (const auto* const list = findInnerList(reply, "countries", "country")) readEntries(countries, *list);
}

void KtVideoAddressList::apply(const picojson::value& reply) {
  if (status != meetingStatus::Success) return;
  const auto count = json::get<std::int32_t>(reply, "count", json::ifPresent());
  const auto* const list = findInnerList(reply, "addresses", "address");
  if (count == 0 || !list) return;
  if (count < 0) throw std::runtime_error("a negative number of addresses");
  readEntries(addresses, *list);
}

}  // namespace ovra5
