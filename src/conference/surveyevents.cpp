// Quick surveys: one question at a time, announced, paused, resumed and finished by the service.
#include <algorithm>
#include <utility>
#include <vector>

#include "src/conference/meeting.h"
#include "src/conference/readeach.h"
#include "src/conference/receivedevent.h"

namespace json = ovra5::json;
using picojson::value;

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
using Application = IClientEventSink;

constexpr std::int32_t kFirstType = 1, kTypeWithLabels = 3;  // the last one

/// A type that this client doesn't know counts as the first.
KtEnqueteInfo_tag readQuestion(const value& data, std::int64_t type) {
  const bool isKnown = type >= kFirstType && type <= kTypeWithLabels;
  return {json::get<std::string>(data, "title"), json::get<std::string>(data, "quickEnqueteQuestion"),
          isKnown ? static_cast<std::int32_t>(type) : kFirstType};
}

std::string readSurveyId(const value& data) { return json::get<std::string>(data, "quickEnqueteID"); }

/// Goes to `to` when the present state is one of `from` or unsure; otherwise the event is dropped with the complaint.
void changeState(Meeting& meeting, std::initializer_list<SurveyState> from, SurveyState to, const char* complaint) {
  const std::lock_guard lock(meeting.mutex);
  const bool isSure = meeting.survey != SurveyState::Unsure;
  if (isSure && std::find(from.begin(), from.end(), meeting.survey) == from.end()) throw Unexpected(complaint);
  meeting.survey = to;
}

void rcvQuestionEnquete(const ReceivedEvent& event) {
  const auto& data = event.data();
  const bool isPaused = json::get<bool>(data, "isPauseAnswerEnquete", json::ifPresent(flagText));
  const auto id = readSurveyId(data);
  // A question's type comes as a number or as a text, an aggregate's as a number.
  const auto type = json::get<std::string>(data, "quickEnqueteQuestionType", json::present(json::text));
  const auto info = readQuestion(data, json::leadingNumber(type).value_or(0));
  const auto& list = data.get("quickEnqueteAttributeList").get<picojson::array>();
  std::vector<KtEnqueteAttributeLabel_tag> labels;
  if (info.questionType == kTypeWithLabels) {
    for (const auto& entry : list) json::read(labels.emplace_back(), entry);
  }
  const auto count = json::get<int>(data, "quickEnqueteAttributeCount");
  const auto& from = event.from();

  changeState(event.meeting, {SurveyState::None}, isPaused ? SurveyState::Pausing : SurveyState::Ongoing,
              "Enquete Ongoing.");
  {
    const std::lock_guard lock(event.meeting.mutex);
    event.meeting.surveyor = from;
  }
  event.tell("onEnqueteQuestionStart", &Sink::onEnqueteQuestionStart, from, id, info, count, labels, isPaused);
}

void rcvPauseEnquete(const ReceivedEvent& event) {
  const auto id = readSurveyId(event.data());
  changeState(event.meeting, {SurveyState::Ongoing}, SurveyState::Pausing, "Enquete No Ongoing.");
  event.tell("onEnqueteAnswerPause", &Application::onEnqueteAnswerPause, id);
}

void rcvResumeEnquete(const ReceivedEvent& event) {
  const auto id = readSurveyId(event.data());
  changeState(event.meeting, {SurveyState::Pausing}, SurveyState::Ongoing, "Enquete No Pausing.");
  event.tell("onEnqueteAnswerResume", &Sink::onEnqueteAnswerResume, id);
}

void rcvFinishEnquete(const ReceivedEvent& event) {
  const auto id = readSurveyId(event.data());
  changeState(event.meeting, {SurveyState::Ongoing, SurveyState::Pausing}, SurveyState::None,
              "Enquete No Ongoing And No Pauging.");
  event.tell("onEnqueteAnswerFinish", &Application::onEnqueteAnswerFinish, id);
}

template <class Record>
std::vector<Record> readRecords(const value& data, const char* key) {
  std::vector<Record> records;
  readEach(key, data.get(key), [&](const value& entry) {
    Record record;
    json::read(record, entry);
    records.push_back(std::move(record));
  });
  return records;
}

/// The answers so far.
void rcvAnswerEnquete(const ReceivedEvent& event) {
  const auto& data = event.data();
  const auto id = readSurveyId(data);
  const auto info = readQuestion(data, json::get<std::int64_t>(data, "quickEnqueteQuestionType"));
  const auto answers = json::get<int>(data, "numAnswers");
  const auto aggregate = json::get<std::vector<int>>(data, "aggregate");
  const auto count = json::get<unsigned>(data, "quickEnqueteAttributeCount");
  const auto details = readRecords<KtEnqueteAnswerDetail_tag>(data, "detail");
  const bool isListMissing = !data.contains("unansweredList");
  std::vector<KtEnqueteUnanswered_tag> unanswered;
  if (!isListMissing) unanswered = readRecords<KtEnqueteUnanswered_tag>(data, "unansweredList");
  if (details.empty()) KT_LOG(logLevel::Info, "detailArray is Empty.");
  if (!isListMissing && unanswered.empty()) KT_LOG(logLevel::Info, "unAnswereArray is Empty.");
  event.tell("onEnqueteAnswerAggregate", &Application::onEnqueteAnswerAggregate, id, info, answers, aggregate, count,
             details, unanswered, isListMissing);
}

void rcvNoticeAnswerClose(const ReceivedEvent& event) {
  event.tell("onEnqueteAnswerAggregateEnd", &Application::onEnqueteAnswerAggregateEnd);
}

constexpr EventHandler kEvents[] = {
    {"AnswerEnquete", rcvAnswerEnquete, "AnswerEnquete", kParameterNothing},
    {"FinishEnquete", rcvFinishEnquete, "rcvFinishEnquete", kParameterNothing},
    {"NoticeAnswerClose", rcvNoticeAnswerClose, "rcvNoticeAnswerClose"},
    {"PauseEnquete", rcvPauseEnquete, "rcvPauseEnquete", kParameterNothing},
    {"QuestionEnquete", rcvQuestionEnquete, "rcvQuestionEnquete", kParameterNothing},
    {"ResumeEnquete", rcvResumeEnquete, "rcvResumeEnquete", kParameterNothing},
};

}  // namespace

const std::span<const EventHandler> surveyEvents = kEvents;

}  // namespace ovra5
