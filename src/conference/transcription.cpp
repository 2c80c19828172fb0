#include "src/conference/transcription.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/json/binding.h"

namespace json = ovra5::json;
using ovra5::TranscribeSideTexts;
using picojson::value;

constexpr json::Using<double,
                      [](std::int32_t& to, double from) {
                        const auto operation = json::truncate<std::int32_t>(from);
                        to = operation >= 0 && operation <= 2 ? operation : 3;
                      }>
    kOperation;

template <>
constexpr auto json::rows<TranscribeSideTexts> =
    std::tuple(json::row(&TranscribeSideTexts::displayName, "display_name"),
               json::row(&TranscribeSideTexts::participantId, "participant_id"),
               json::row(&TranscribeSideTexts::vCode, "v-code"), json::row(&TranscribeSideTexts::mCode, "m-code"),
               json::row(&TranscribeSideTexts::isWritingDirectionRightToLeft, "isWritingDirectionRightToLeft"));

namespace ovra5 {
namespace {

/// An earlier operation. Its sides have no participant ids, and all but the time lies under "format".
struct TransStateLogCluster : KtTranscribeOperateInfo_tag {
  TranscribeSideTexts fromTexts, toTexts;
};

struct TransSpeechCluster : KtTranscribeSpeech_tag {
  std::string ownDisplayName, ownFromMessage, ownToMessage;
};

void readLoggedSide(TranscribeSideTexts& side, const value& from) {
  json::required()(side.displayName, json::find(from, "display_name"));
  json::required()(side.vCode, json::find(from, "v-code"));
  json::required()(side.mCode, json::find(from, "m-code"));
  json::required()(side.isWritingDirectionRightToLeft, json::find(from, "isWritingDirectionRightToLeft"));
}

}  // namespace
}  // namespace ovra5

using ovra5::TransSpeechCluster;

template <>
constexpr auto json::rows<TransSpeechCluster> =
    std::tuple(json::row(&TransSpeechCluster::timestamp, "timestamp", json::signedDigits),
               json::row(&TransSpeechCluster::ownDisplayName, "format/display_name"),
               json::row(&TransSpeechCluster::ownFromMessage, "format/from/message"),
               json::row(&TransSpeechCluster::ownToMessage, "format/to/message"),
               json::row(&TransSpeechCluster::fromRightToLeft, "format/from/isWritingDirectionRightToLeft"),
               json::row(&TransSpeechCluster::toRightToLeft, "format/to/isWritingDirectionRightToLeft"));

namespace ovra5 {

KtTranscribeSide_tag TranscribeSideTexts::view() const {
  return {displayName.c_str(), participantId.c_str(), vCode.c_str(), mCode.c_str(), isWritingDirectionRightToLeft};
}

template <class Record>
TranscribeCluster<Record>::TranscribeCluster(const value& from) {
  json::read(fromTexts, from.get("from"));
  json::read(toTexts, from.get("to"));
  if constexpr (requires { this->operation; })
    json::required(kOperation)(this->operation, json::find(from, "operation"));
  if constexpr (requires { this->timestamp; }) {
    json::required(json::signedDigits)(this->timestamp, json::find(from, "timestamp"));
  }
  this->from = fromTexts.view();
  this->to = toTexts.view();
}
template struct TranscribeCluster<KtTranscribeState_tag>;
template struct TranscribeCluster<KtTranscribeOperateRequest_tag>;
template struct TranscribeCluster<KtTranscribeOperateInfo_tag>;

TransStateListStorage::TransStateListStorage(const value& data) {
  for (const auto& element : data.get("state").get<picojson::array>()) {
    const auto& state = owners_.emplace_back(boost::make_shared<TransStateCluster>(element));
    states_[state->toTexts.participantId] = state.get();
  }
}

TransDataListStorage::TransDataListStorage(const value& data) {
  for (const auto& element : data.get("list").get<picojson::array>()) {
    const auto& kind = element.get("kind").get<std::string>();
    if (kind == "operate") {
      const auto entry = boost::make_shared<TransStateLogCluster>();
      json::required(json::signedDigits)(entry->timestamp, json::find(element, "timestamp"));
      const auto& format = element.get("format");
      json::required(kOperation)(entry->operation, json::find(format, "operation"));
      readLoggedSide(entry->fromTexts, format.get("from"));
      readLoggedSide(entry->toTexts, format.get("to"));
      entry->from = entry->fromTexts.view();
      entry->to = entry->toTexts.view();
      entries_.emplace_back(static_cast<const KtTranscribeOperateInfo_tag*>(entry.get()));
      owners_.push_back(entry);
    } else if (kind == "message") {
      const auto entry = boost::make_shared<TransSpeechCluster>();
      json::read(*entry, element);
      entry->displayName = entry->ownDisplayName.c_str();
      entry->fromMessage = entry->ownFromMessage.c_str();
      entry->toMessage = entry->ownToMessage.c_str();
      entries_.emplace_back(static_cast<const KtTranscribeSpeech_tag*>(entry.get()));
      owners_.push_back(entry);
    }
  }
}

}  // namespace ovra5
