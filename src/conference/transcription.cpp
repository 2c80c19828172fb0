#include "src/conference/transcription.h"

#include "base/json/binding.h"
#include "src/conference/readeach.h"

namespace ovra5 {
namespace {

using picojson::value;
using State = KtTranscribeState_tag;

/// Where the members of one side object go.
struct Side {
  const char* key;
  const char* State::*displayName;
  const char* State::*participantId;
  const char* State::*vCode;
  const char* State::*mCode;
  bool State::*rightToLeft;
};
constexpr Side kSides[] = {
    {"from", &State::fromDisplayName, &State::fromParticipantId, &State::fromVCode, &State::fromMCode,
     &State::fromRightToLeft},
    {"to", &State::toDisplayName, &State::toParticipantId, &State::toVCode, &State::toMCode, &State::toRightToLeft}};

/// The log of earlier operations has no participant ids.
enum class Ids { Required, Absent };

bool isRightToLeft(const value& side) { return side.get("isWritingDirectionRightToLeft").get<bool>(); }

std::int64_t readTimestamp(const value& from) { return json::get<std::int64_t>(from, "timestamp", json::signedDigits); }

void readSides(State& to, const value& from, TextPool& texts, Ids ids) {
  for (const auto& [key, displayName, participantId, vCode, mCode, rightToLeft] : kSides) {
    const auto& side = from.get(key);
    to.*displayName = texts.keep(side, "display_name");
    if (ids == Ids::Required) to.*participantId = texts.keep(side, "participant_id");
    to.*vCode = texts.keep(side, "v-code");
    to.*mCode = texts.keep(side, "m-code");
    to.*rightToLeft = isRightToLeft(side);
  }
}

void readRequest(KtTranscribeOperateRequest_tag& to, const value& from, TextPool& texts, Ids ids) {
  readSides(to, from, texts, ids);
  const auto operation = json::get<std::int32_t>(from, "operation");
  if (operation >= 0 && operation < KT_TRANSCRIBE_UNKNOWN) to.operation = operation;
}

}  // namespace

const char* TextPool::keep(const value& object, const char* key) {
  return texts_.emplace_back(object.get(key).get<std::string>()).c_str();
}

TransOperateRequestCluster::TransOperateRequestCluster(const value& data) {
  readRequest(*this, data, texts_, Ids::Required);
}

TransOperateInfoCluster::TransOperateInfoCluster(const value& data) {
  readRequest(*this, data, texts_, Ids::Required);
  timestamp = readTimestamp(data);
}

TransStateListStorage::TransStateListStorage(const value& data) {
  readEach("TranscribeStateList", data.get("state"), [this](const value& element) {
    State state;
    readSides(state, element, texts_, Ids::Required);
    stateMap_[state.toParticipantId] = &states_.emplace_back(state);
  });
}

TransDataListStorage::TransDataListStorage(const value& data) {
  readEach("TranscribeInfomation", data.get("list"), [this](const value& entry) {
    const auto& kind = entry.get("kind").get<std::string>();
    if (kind == "operate") entries_.emplace_back(readOperation(entry));
    if (kind == "message") entries_.emplace_back(readSpeech(entry));
  });
}

const KtTranscribeOperateInfo_tag* TransDataListStorage::readOperation(const value& entry) {
  KtTranscribeOperateInfo_tag operation;
  operation.timestamp = readTimestamp(entry);
  readRequest(operation, entry.get("format"), texts_, Ids::Absent);
  return &operations_.emplace_back(operation);
}

const KtTranscribeSpeech_tag* TransDataListStorage::readSpeech(const value& entry) {
  const auto& format = entry.get("format");
  const auto &from = format.get("from"), &to = format.get("to");
  return &speeches_.emplace_back(KtTranscribeSpeech_tag{.timestamp = readTimestamp(entry),
                                                        .displayName = texts_.keep(format, "display_name"),
                                                        .fromMessage = texts_.keep(from, "message"),
                                                        .fromRightToLeft = isRightToLeft(from),
                                                        .toMessage = texts_.keep(to, "message"),
                                                        .toRightToLeft = isRightToLeft(to)});
}

}  // namespace ovra5
