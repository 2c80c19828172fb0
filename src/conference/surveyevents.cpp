// Quick surveys: one question at a time, announced, paused, resumed and finished by the service.
#include <algorithm>
#include <vector>

#include "src/conference/meeting.h"
#include "src/conference/receivedevent.h"

namespace json = ovra5::json;
using picojson::value;

constexpr auto kTypeText = json::custom([](KtEnqueteInfo_tag& info, const value& from) {
  // A question's type comes as a number or as a text, an aggregate's as a number.
  const auto type = json::leadingNumber(from.get("quickEnqueteQuestionType").to_str()).value_or(0);
  if (type >= 1 && type <= 3) info.questionType = static_cast<std::int32_t>(type);
});

template <>
constexpr auto json::rows<KtEnqueteInfo_tag> = std::tuple(json::row(&KtEnqueteInfo_tag::title, "title"),
                                                          json::row(&KtEnqueteInfo_tag::question,
                                                                    "quickEnqueteQuestion"),
                                                          kTypeText);

template <>
constexpr auto json::rows<KtEnqueteAttributeLabel_tag> =
    std::tuple(json::row(&KtEnqueteAttributeLabel_tag::sortNumber, "sortNumber", json::signedDigits),
               json::row(&KtEnqueteAttributeLabel_tag::label, "label"));

template <>
constexpr auto json::rows<KtEnqueteAnswerDetail_tag> =
    std::tuple(json::row(&KtEnqueteAnswerDetail_tag::participantId, "participantID"),
               json::row(&KtEnqueteAnswerDetail_tag::displayName, "displayName"),
               json::row(&KtEnqueteAnswerDetail_tag::answer, "quickEnqueteAnswer"),
               json::row(&KtEnqueteAnswerDetail_tag::inputData, "input_data"));

template <>
constexpr auto json::rows<KtEnqueteUnanswered_tag> =
    std::tuple(json::row(&KtEnqueteUnanswered_tag::participantId, "participantID"),
               json::row(&KtEnqueteUnanswered_tag::displayName, "displayName"));

namespace ovra5 {
namespace {

using Sink = IConferenceClientEventSink;

template <class T>
T read(const value& data, const char* key) {
  T to{};
  json::required()(to, json::find(data, key));
  return to;
}

/// `to` when the present state is one of `from`.
void changeState(Meeting& meeting, std::initializer_list<SurveyState> from, SurveyState to, const char* complaint) {
  const std::lock_guard lock(meeting.mutex);
  if (std::find(from.begin(), from.end(), meeting.survey) == from.end()) throw Unexpected(complaint);
  meeting.survey = to;
}

void rcvQuestionEnquete(const ReceivedEvent& event) {
  const auto& data = event.data();
  bool isPaused = false;
  json::ifPresent(flagText)(isPaused, json::find(data, "isPauseAnswerEnquete"));
  const auto id = read<std::string>(data, "quickEnqueteID");
  KtEnqueteInfo_tag info;
  json::read(info, data);
  const auto& list = data.get("quickEnqueteAttributeList").get<picojson::array>();
  std::vector<KtEnqueteAttributeLabel_tag> labels;
  if (info.questionType == 3) {  // the only one whose choices have labels
    for (const auto& entry : list) json::read(labels.emplace_back(), entry);
  }
  const auto count = read<int>(data, "quickEnqueteAttributeCount");
  const auto& from = event.from();

  changeState(event.meeting, {SurveyState::None}, isPaused ? SurveyState::Pausing : SurveyState::Ongoing,
              "Enquete Ongoing.");
  event.tell("onEnqueteQuestionStart", &Sink::onEnqueteQuestionStart, from, id, info, count, labels, isPaused);
}

void rcvPauseEnquete(const ReceivedEvent& event) {
  const auto id = read<std::string>(event.data(), "quickEnqueteID");
  changeState(event.meeting, {SurveyState::Ongoing}, SurveyState::Pausing, "Enquete No Ongoing.");
  event.tell("onEnqueteAnswerPause", &Sink::onEnqueteAnswerPause, id);
}

void rcvResumeEnquete(const ReceivedEvent& event) {
  const auto id = read<std::string>(event.data(), "quickEnqueteID");
  changeState(event.meeting, {SurveyState::Pausing}, SurveyState::Ongoing, "Enquete No Pausing.");
  event.tell("onEnqueteAnswerResume", &Sink::onEnqueteAnswerResume, id);
}

void rcvFinishEnquete(const ReceivedEvent& event) {
  const auto id = read<std::string>(event.data(), "quickEnqueteID");
  changeState(event.meeting, {SurveyState::Ongoing, SurveyState::Pausing}, SurveyState::None,
              "Enquete No Ongoing And No Pauging.");
  event.tell("onEnqueteAnswerFinish", &Sink::onEnqueteAnswerFinish, id);
}

/// The answers so far.
void rcvAnswerEnquete(const ReceivedEvent& event) {
  const auto& data = event.data();
  const auto id = read<std::string>(data, "quickEnqueteID");
  KtEnqueteInfo_tag info;
  json::read(info, data);
  data.get("quickEnqueteQuestionType").get<double>();
  const auto answers = read<int>(data, "numAnswers");
  const auto aggregate = read<std::vector<int>>(data, "aggregate");
  const auto count = read<unsigned>(data, "quickEnqueteAttributeCount");
  const auto details = read<std::vector<KtEnqueteAnswerDetail_tag>>(data, "detail");
  const bool isListMissing = !data.contains("unansweredList");
  const auto unanswered = isListMissing ? std::vector<KtEnqueteUnanswered_tag>()
                                        : read<std::vector<KtEnqueteUnanswered_tag>>(data, "unansweredList");
  if (details.empty()) KT_LOG(logLevel::Info, "detailArray is Empty.");
  if (!isListMissing && unanswered.empty()) KT_LOG(logLevel::Info, "unAnswereArray is Empty.");
  event.tell("onEnqueteAnswerAggregate", &Sink::onEnqueteAnswerAggregate, id, info, answers, aggregate, count, details,
             unanswered, isListMissing);
}

void rcvNoticeAnswerClose(const ReceivedEvent& event) {
  event.tell("onEnqueteAnswerAggregateEnd", &Sink::onEnqueteAnswerAggregateEnd);
}

constexpr char kNothing[] = "Event Paramater Nothing";

constexpr EventHandler kEvents[] = {
    {"AnswerEnquete", rcvAnswerEnquete, "AnswerEnquete", kNothing},
    {"FinishEnquete", rcvFinishEnquete, "rcvFinishEnquete", kNothing},
    {"NoticeAnswerClose", rcvNoticeAnswerClose, "rcvNoticeAnswerClose"},
    {"PauseEnquete", rcvPauseEnquete, "rcvPauseEnquete", kNothing},
    {"QuestionEnquete", rcvQuestionEnquete, "rcvQuestionEnquete", kNothing},
    {"ResumeEnquete", rcvResumeEnquete, "rcvResumeEnquete", kNothing},
};

}  // namespace

const std::span<const EventHandler> surveyEvents = kEvents;

}  // namespace ovra5
