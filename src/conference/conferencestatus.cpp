#include "src/conference/conferencestatus.h"

#include <optional>
#include <utility>

#include "base/json/binding.h"
#include "base/log/log.h"

namespace json = ovra5::json;
using picojson::value;
using Record = KtConferenceStatus_tag;
using Texts = ovra5::ConferenceStatusStorage::Texts;

// Most members come as texts: numbers in quotes, and flags as "true". The service's spelling of "recording" is its own.
constexpr auto kTime = json::ifPresent(json::digits);
constexpr auto kFlag = json::ifPresent(json::truth);
constexpr auto kOperate = json::ifPresent(json::words({{"manual", 1}, {"auto", 2}}, 0));
constexpr json::Using<double,
                      [](std::int32_t& to, double from) {
                        const auto mode = json::truncate<std::int32_t>(from);
                        constexpr std::int32_t kNotTold = 3;
                        to = mode >= 0 && mode < kNotTold ? mode : kNotTold;
                      }>
    kSaveMode;

template <>
constexpr auto json::rows<Record> = std::tuple(
    json::row(&Record::pastTime, "pastTime", kTime),
    json::row(&Record::remainTime, "remainTime", json::ifPresent(json::signedDigits)),
    json::row(&Record::conferenceStartTime, "conferenceStartTime", kTime),
    json::row(&Record::conferenceEndTime, "conferenceEndTime", kTime),
    json::row(&Record::nextConferenceStartTime, "nextConferenceStartTime", kTime),
    json::row(&Record::nextConferenceEndTime, "nextConferenceEndTime", kTime),
    json::row(&Record::maintenanceStartTime, "maintenanceStartTime", kTime),
    json::row(&Record::maintenanceEndTime, "maintenanceEndTime", kTime),
    json::row(&Record::maintenanceRemainTime, "maintenanceRemainTime", kTime),
    json::row(&Record::autoRecord, "autoRecord", json::ifPresent(json::words({{"auto", 1}, {"force", 2}}, 0))),
    json::row(&Record::isRecording, "isRecoading", kFlag), json::row(&Record::isReserved, "isReserved", kFlag),
    json::row(&Record::allowRecord, "allowRecord", kFlag),
    json::row(&Record::enqueteSaveMode, "enqueteSaveMode", json::ifPresent(kSaveMode)),
    json::row(&Record::bandwidthLimited, "bandwidth?/isLimited", json::ifFits()));

namespace {

/// A name that a participant has chosen. The service passes on anything, so a value that isn't a string is ignored.
struct GivenName : json::AnyType {
  static void convert(std::string& to, const value& from) { json::ifFits()(to, &from); }
};

}  // namespace

template <>
constexpr auto json::rows<Texts> =
    std::tuple(json::row(&Texts::roomName, "roomName"), json::row(&Texts::conferenceURL, "conferenceURL"),
               json::row(&Texts::conferencePinCode, "conferencePinCode"),
               json::row(&Texts::conferenceName, "conferenceName", json::present(GivenName())),
               json::row(&Texts::documentSender, "documentSender", json::present(GivenName())),
               json::row(&Texts::sipAddress, "legacyAddress?/sipAddress", json::ifPresent()),
               json::row(&Texts::h323Address, "legacyAddress?/h323Address", json::ifPresent()));

namespace ovra5 {
namespace {

/// The numbers of "bandwidth". One that can't be read is logged as `complaint` and stays 0.
struct Bandwidth {
  const char* key;
  std::int32_t Record::*member;
  const char* complaint;
};
constexpr Bandwidth kBandwidths[] = {
    {"videoQuality", &Record::videoQuality, "specifiedBandwidth videoQuality Read NG!"},
    {"upStreamBandwidth", &Record::upStreamBandwidth, "specifiedBandwidth UpStreamBandwidth Read NG!"},
    {"downStreamBandwidth", &Record::downStreamBandwidth, "specifiedBandwidth DownStreamBandwidth Read NG!"}};

// What the first status and every update carry in the same form.

/// Who started and stopped the last recording. A message without it says that nobody did.
void readRecording(ConferenceStatusStorage& to, const value& from) {
  struct Operator {
    const char* key;
    std::int32_t Record::*operate;
    std::string Texts::*displayName;
    std::string Texts::*participantId;
  };
  constexpr Operator kOperators[] = {
      {"recordStartStatus", &Record::recordStartOperate, &Texts::recordStartDisplayName,
       &Texts::recordStartParticipantId},
      {"recordStopStatus", &Record::recordStopOperate, &Texts::recordStopDisplayName, &Texts::recordStopParticipantId}};
  for (const auto& [key, operate, displayName, participantId] : kOperators) {
    to.*operate = 0;
    (to.texts.*displayName).clear();
    (to.texts.*participantId).clear();
    if (!from.contains(key)) continue;
    const auto& told = from.get(key);
    kOperate(to.*operate, json::find(told, "operate"));
    json::ifFits()(to.texts.*displayName, json::find(told, "display_name"));
    json::ifPresent()(to.texts.*participantId, json::find(told, "participant_id"));
  }
}

void readTelephone(Texts& to, const value& from) {
  json::ifFits()(to.teleConferenceURL, json::find(from, "teleConferenceURL"));
  json::ifFits()(to.teleConferencePasscode, json::find(from, "teleConferencePasscode"));
}

// ---- what an update can change. Each member keeps its value before, and whether the update changed it.

template <class T>
void change(T& member, T& previous, bool& changed, T to) {
  previous = std::exchange(member, std::move(to));
  changed = member != previous;
}

struct Time {
  const char* key;
  std::optional<std::int64_t> (*rule)(std::string_view);
  std::int64_t Record::*member;
  std::int64_t Record::*previous;
  bool Record::*changed;
};
constexpr Time kTimes[] = {
    {"conferenceEndTime", json::leadingNumber, &Record::conferenceEndTime, &Record::previousConferenceEndTime,
     &Record::conferenceEndTimeChanged},
    {"remainTime", json::leadingNumber, &Record::remainTime, &Record::previousRemainTime, &Record::remainTimeChanged},
    {"nextConferenceStartTime", json::digitsValue, &Record::nextConferenceStartTime,
     &Record::previousNextConferenceStartTime, &Record::nextConferenceStartTimeChanged},
    {"nextConferenceEndTime", json::digitsValue, &Record::nextConferenceEndTime, &Record::previousNextConferenceEndTime,
     &Record::nextConferenceEndTimeChanged},
    {"maintenanceStartTime", json::digitsValue, &Record::maintenanceStartTime, &Record::previousMaintenanceStartTime,
     &Record::maintenanceStartTimeChanged},
    {"maintenanceEndTime", json::digitsValue, &Record::maintenanceEndTime, &Record::previousMaintenanceEndTime,
     &Record::maintenanceEndTimeChanged},
    {"maintenanceRemainTime", json::digitsValue, &Record::maintenanceRemainTime, &Record::previousMaintenanceRemainTime,
     &Record::maintenanceRemainTimeChanged}};

struct Flag {
  const char* key;
  bool Record::*member;
  bool Record::*previous;
  bool Record::*changed;
};
constexpr Flag kFlags[] = {
    {"isRecoading", &Record::isRecording, &Record::previousIsRecording, &Record::isRecordingChanged},
    {"isLocked", &Record::isLocked, &Record::previousIsLocked, &Record::isLockedChanged}};

/// The member, unless it is absent or the empty text.
const value* findFilled(const value& from, const char* key) {
  const value* found = json::find(from, key);
  return found && !(found->is<std::string>() && found->get<std::string>().empty()) ? found : nullptr;
}

}  // namespace

ConferenceStatusStorage::ConferenceStatusStorage(const value& status) {
  json::read(texts, status);
  json::read<Record>(*this, status);
  if (const auto* bandwidth = json::find(status, "bandwidth")) {
    for (const auto& [key, member, complaint] : kBandwidths) {
      if (bandwidth->get(key).is<double>()) {
        this->*member = json::get<std::int32_t>(*bandwidth, key);
      } else {
        KT_LOG(logLevel::Error, "%s", complaint);
      }
    }
  }
  readRecording(*this, status);
  readTelephone(texts, status);
  refreshPointers();
}

ConferenceStatusStorage::ConferenceStatusStorage(const ConferenceStatusStorage& before, const value& data)
    : KtConferenceStatus_tag(before), texts(before.texts) {
  texts.previousConferenceName = texts.conferenceName;
  texts.previousDocumentSender = texts.documentSender;

  for (const auto& [key, rule, member, previous, changed] : kTimes) {
    this->*changed = false;
    const value* const text = json::find(data, key);
    if (!text) continue;
    if (const auto time = rule(text->get<std::string>())) change(this->*member, this->*previous, this->*changed, *time);
  }
  conferenceNameChanged = documentSenderChanged = false;
  if (const auto* name = json::find(data, "conferenceName"); name && name->is<std::string>()) {
    change(texts.conferenceName, texts.previousConferenceName, conferenceNameChanged, name->get<std::string>());
  }
  if (const auto* sender = findFilled(data, "documentSender"); sender && sender->is<std::string>()) {
    change(texts.documentSender, texts.previousDocumentSender, documentSenderChanged, sender->get<std::string>());
  }
  for (const auto& [key, member, previous, changed] : kFlags) {
    this->*changed = false;
    if (!findFilled(data, key)) continue;
    change(this->*member, this->*previous, this->*changed, json::get<bool>(data, key, json::truth));
  }
  readRecording(*this, data);
  readTelephone(texts, data);
  refreshPointers();
}

void ConferenceStatusStorage::refreshPointers() {
  conferenceName = texts.conferenceName.c_str();
  roomName = texts.roomName.c_str();
  conferenceURL = texts.conferenceURL.c_str();
  conferencePinCode = texts.conferencePinCode.c_str();
  documentSender = texts.documentSender.c_str();
  sipAddress = texts.sipAddress.c_str();
  h323Address = texts.h323Address.c_str();
  teleConferenceURL = texts.teleConferenceURL.c_str();
  teleConferencePasscode = texts.teleConferencePasscode.c_str();
  recordStartDisplayName = texts.recordStartDisplayName.c_str();
  recordStartParticipantId = texts.recordStartParticipantId.c_str();
  recordStopDisplayName = texts.recordStopDisplayName.c_str();
  recordStopParticipantId = texts.recordStopParticipantId.c_str();
  previousConferenceName = texts.previousConferenceName.c_str();
  previousDocumentSender = texts.previousDocumentSender.c_str();
}

}  // namespace ovra5
