// Writes down what a signalling session reports, one line for each call: "onParticipantLeft p2 Bob".
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "ktlite/eventsinks.h"
#include "src/conference/iconferenceclienteventsink.h"

namespace test {

// Plays the client's sink, the application's sink and the chat sink in one object, so that a test
// finds the calls to all three in one list, in the order in which they were noted. Nearly every
// override just turns its arguments into a line through `note`. A changed format there breaks the
// expectations of the tests that compare such lines.
class RecordingSink : public ovra5::IConferenceClientEventSink, public IClientEventSink, public IChatEventSink {
 public:
  /// What was reported since the last call of `take`.
  std::vector<std::string> take() {
    const std::lock_guard lock(mutex_);
    // Fetching and emptying happen under one lock, so a line noted by another thread at the same
    // moment is neither lost nor returned twice.
    return std::exchange(lines_, {});
  }
  /// The same without forgetting it.
  std::vector<std::string> lines() const {
    // Returns a copy, since a reference would be read after the lock is gone.
    const std::lock_guard lock(mutex_);
    return lines_;
  }
  // Compares whole lines: "onParticipantLeft p2" doesn't match the recorded "onParticipantLeft p2
  // Bob".
  bool has(const std::string& line) const { return count(line) > 0; }
  int count(const std::string& line) const {
    const std::lock_guard lock(mutex_);
    return static_cast<int>(std::count(lines_.begin(), lines_.end(), line));
  }

  /// Runs inside the call of that name.
  std::map<std::string, std::function<void()>> during;
  // The answer given to `onSetSpecifiedBandwidthByAdmin`. A test sets it to false to play an
  // application that refuses.
  bool acceptsBandwidth = true;

  // The client hears these with other arguments than the application.
  using IClientEventSink::onEnqueteAnswerResume;
  using IClientEventSink::onEnqueteQuestionStart;
  using IClientEventSink::onRequestRemotePointing;

  // Runs the event at once, on the calling thread, with this same object as the application. What
  // the client passes on is therefore noted before this call returns.
  void tellApplication(const std::function<void(IClientEventSink&)>& event) override { event(*this); }
  void onParticipantInfoReceived(const KtParticipantInfo_tag& p) override { note("onParticipantInfoReceived", p); }
  void onParticipantJoined(const KtParticipantInfo_tag& p) override { note("onParticipantJoined", p); }
  void onParticipantStatusUpdated(const KtParticipantInfo_tag& p) override {
    // Follows `status` without a check, so a participant reported here must have one.
    note("onParticipantStatusUpdated", p, p.status->cameraMuted, p.status->microphoneMuted);
  }
  void onParticipantLeft(const KtParticipantInfo_tag& p) override { note("onParticipantLeft", p); }
  void onJoinedConferenceFail(const KtErrorInfo_tag& e) override { note("onJoinedConferenceFail", e); }
  void onJoinedConference(const KtJoinedConferenceInfo_tag& info) override { noteInfo("onJoinedConference", info); }
  void onLeavedConference(const KtErrorInfo_tag& e) override { note("onLeavedConference", e); }
  // Notes just the ids, each with a comma behind it: two participants a and b give
  // "onParticipantListUpdated a,b,". An empty list leaves the name with a single blank behind it.
  void onParticipantListUpdated(const KtParticipantInfo_tag* const* first, int count) override {
    note("onParticipantListUpdated", ids(first, count));
  }
  void onConferenceStatusUpdated(const KtConferenceStatus_tag& s) override {
    note("onConferenceStatusUpdated", s.conferenceName, s.isLocked);
  }
  void onParticipantGone(const KtParticipantInfo_tag& p) override { note("onParticipantGone", p); }
  void onReconnectConference(const KtJoinedConferenceInfo_tag& info) override {
    noteInfo("onReconnectConference", info);
  }
  void onAsyncError(const KtErrorInfo_tag& e) override { note("onAsyncError", e); }
  void onRcvRejectParticipant(const KtParticipantInfo_tag& p) override { note("onRcvRejectParticipant", p); }
  void onPastTimeStart() override { note("onPastTimeStart"); }
  void onPastTimeStop() override { note("onPastTimeStop"); }
  void onNotificationFailed(const char* name) override { note("onNotificationFailed", name); }
  void onSetOverTimeCountTimer(unsigned seconds) override { note("onSetOverTimeCountTimer", seconds); }
  void onCancelOverTimeCountTimer() override { note("onCancelOverTimeCountTimer"); }
  void onResultRecordStatus(const KtRecordStatus_tag& s) override {
    note("onResultRecordStatus", s.status, s.reason, s.autoRecording);
  }
  void onStartDesktopSharing(const std::string& id, const boost::shared_ptr<const RemoteDesktopInfo>& d) override {
    note("onStartDesktopSharing", id, d->sharingURI, d->width, d->height);
  }
  void onStopDesktopSharing(const std::string& uri) override { note("onStopDesktopSharing", uri); }
  // Declaring this form would hide the one of `IClientEventSink` with other arguments. The
  // using-declaration above keeps both callable.
  void onRequestRemotePointing(const std::string& id, const std::string& name) override {
    note("onRequestRemotePointing", id, name);
  }
  void onReleaseRemotePointing(const std::string& id) override { note("onReleaseRemotePointing", id); }
  // The line gives the size before the position: id, width, height, x, y.
  void onRemotePointing(const std::string& id, const KtSize_tag& size, const KtPoint_tag& at) override {
    note("onRemotePointing", id, size.width, size.height, at.x, at.y);
  }
  void onEnqueteQuestionStart(const std::string& starter, const std::string& id, const KtEnqueteInfo_tag& info,
                              int count, const std::vector<KtEnqueteAttributeLabel_tag>& choices, int paused) override {
    std::string labels;
    // Label and sort number follow each other without a separator, so Yes with 1 and No with 2
    // become "[Yes1No2]". The brackets make a question without choices visible as "[]".
    for (const auto& choice : choices) labels += choice.label + std::to_string(choice.sortNumber);
    note("onEnqueteQuestionStart", starter, id, info.title, info.question, info.questionType, count, '[' + labels + ']',
         paused);
  }
  void onEnqueteAnswerPause(const std::string& id) override { note("onEnqueteAnswerPause", id); }
  void onEnqueteAnswerResume(const std::string& id) override { note("onEnqueteAnswerResume", id); }
  void onEnqueteAnswerFinish(const std::string& id) override { note("onEnqueteAnswerFinish", id); }
  void onEnqueteAnswerAggregate(const std::string& id, const KtEnqueteInfo_tag& info, int answers,
                                const std::vector<int>& aggregate, unsigned count,
                                const std::vector<KtEnqueteAnswerDetail_tag>& details,
                                const std::vector<KtEnqueteUnanswered_tag>& unanswered, bool missing) override {
    // Three lists end up in one text: first the numbers, then the detailed answers, then those who
    // didn't answer. Nothing marks where one list ends. Numbers 3 and 1 and an unanswered p1 named
    // Ann give "3,1,p1Ann,".
    std::string texts;
    for (const int number : aggregate) texts += std::to_string(number) + ',';
    for (const auto& d : details) texts += d.participantId + d.displayName + d.answer + d.inputData + ',';
    for (const auto& u : unanswered) texts += u.participantId + u.displayName + ',';
    note("onEnqueteAnswerAggregate", id, info.questionType, answers, count, texts, missing);
  }
  void onEnqueteAnswerAggregateEnd() override { note("onEnqueteAnswerAggregateEnd"); }
  void onConferenceOpen() override { note("onConferenceOpen"); }
  bool onSetSpecifiedBandwidthByAdmin(const KtSpecifiedBandwidth_tag& b) override {
    note("onSetSpecifiedBandwidthByAdmin", b.specifiedByAdmin, b.upStreamBandwidth, b.downStreamBandwidth,
         b.videoQuality);
    // Read after the note, so a function in `during` can still change the answer to the very call
    // it runs in.
    return acceptsBandwidth;
  }
  void onDialoutFailed(const std::string& number) override { note("onDialoutFailed", number); }
  void onTranscribeStateListInfo(const KtTranscribeStateList& states) override {
    std::string texts;
    // One entry per state in the order of the container, written as id, colon, the two names with
    // ">" between them, and a comma: "7:Ann>Bob,".
    for (const auto& [id, state] : states)
      texts += id + ':' + state->fromDisplayName + '>' + state->toDisplayName + ',';
    note("onTranscribeStateListInfo", texts);
  }
  void onTranscribeRelatedInfo(const KtTranscribeRelatedInfo& info) override {
    std::string texts;
    for (const auto& entry : info) {
      // An entry holds either an operation or a message. The other branch takes alternative 1 for
      // granted, and `std::get` would throw `std::bad_variant_access` if a further alternative
      // ever turned up there.
      if (const auto* operation = std::get_if<0>(&entry)) {
        texts += std::to_string((*operation)->operation) + (*operation)->fromVCode + ',';
      } else {
        // The conversion to `std::string` makes the plus signs join texts. On a plain character
        // pointer, adding '>' would move the pointer instead.
        texts += std::string(std::get<1>(entry)->fromMessage) + '>' + std::get<1>(entry)->toMessage + ',';
      }
    }
    note("onTranscribeRelatedInfo", texts);
  }
  void onTranscribeOperateRequest(const KtTranscribeOperateRequest_tag& r) override {
    note("onTranscribeOperateRequest", r.operation, r.fromParticipantId, r.toParticipantId);
  }
  void onTranscribeOperateInfo(const KtTranscribeOperateInfo_tag& i) override {
    note("onTranscribeOperateInfo", i.timestamp, i.operation, i.fromRightToLeft, i.toRightToLeft);
  }
  void onJoinToLobbySuccess() override { note("onJoinToLobbySuccess"); }
  void onConfirmJoinParticipant(const KtJoinParticipantRequest_tag& r) override {
    note("onConfirmJoinParticipant", r.displayName, r.token);
  }
  void onCancelJoinParticipant(const KtJoinParticipantResult_tag& r) override {
    note("onCancelJoinParticipant", r.displayName, r.token, r.result);
  }
  void onResultJoinParticipant(const KtJoinParticipantResult_tag& r) override {
    note("onResultJoinParticipant", r.displayName, r.token, r.result);
  }
  void connectToDarodConferenceByLobbyConnect(const std::string& token) override {
    note("connectToDarodConferenceByLobbyConnect", token);
  }
  void onStartSharing(const DovanPublishSharingState_tag& s) override { note("onStartSharing", s); }
  void onStopSharing(const DovanPublishSharingState_tag& s) override { note("onStopSharing", s); }
  // Formats each share as `note` would and puts a comma behind it, so the whole list fits in one
  // argument and one line.
  void onCurrentPublishList(const std::vector<DovanPublishSharingState_tag>& shares) override {
    std::ostringstream texts;
    for (const auto& share : shares) {
      show(texts, share);
      texts << ',';
    }
    note("onCurrentPublishList", texts.str());
  }
  void onRemoteMuteOperation(const KtRemoteMuteOperation_tag& o) override {
    note("onRemoteMuteOperation", o.displayName, o.device, o.mute);
  }
  void onShowOverlayCursor(const DovanRcvOverlayCursor_tag& c) override {
    note("onShowOverlayCursor", c.participantId, c.x, c.y);
  }
  void onMoveOverlayCursor(const DovanRcvOverlayCursor_tag& c) override {
    note("onMoveOverlayCursor", c.participantId, c.x, c.y);
  }
  void onHideOverlayCursor(const std::string& id) override { note("onHideOverlayCursor", id); }
  void onReconnectRunning() override { note("onReconnectRunning"); }

  // Dereferenced at once, so the message must not be null.
  void onChatMessageAdded(const KtChatLog_tag* message) override { note("onChatMessageAdded", *message); }
  // Reads `count` pointers from `first`, each of which must be valid. With a count of 0 it doesn't
  // touch `first` at all.
  void onChatLogUpdated(const KtChatLog_tag* const* first, int count) override {
    std::ostringstream texts;
    for (int i = 0; i < count; ++i) {
      show(texts, *first[i]);
      texts << ',';
    }
    note("onChatLogUpdated", texts.str());
  }

 private:
  static std::string ids(const KtParticipantInfo_tag* const* first, int count) {
    std::string ids;
    // Made a `std::string` first, so that the comma is appended as text whatever kind of string
    // the id is.
    for (int i = 0; i < count; ++i) ids += std::string(first[i]->participantId) + ',';
    return ids;
  }
  // Shared by joining and reconnecting, which differ in the name alone. A conference Weekly with
  // participants a and b and the own participant m gives "Weekly a,b, m", and "-" stands in the
  // last place when there is no own participant.
  void noteInfo(const char* name, const KtJoinedConferenceInfo_tag& info) {
    note(name, info.conferenceStatus->conferenceName, ids(info.participants, static_cast<int>(info.participantCount)),
         info.selfParticipant ? info.selfParticipant->participantId : "-");
  }

  // Takes everything that has a stream operator. For the record types below, the plain overloads
  // win because they fit equally well and aren't templates. A new record type needs its own
  // overload, or `note` won't compile with it. Truth values come out as 0 and 1.
  template <class T>
  static void show(std::ostream& out, const T& value) {
    out << value;
  }
  static void show(std::ostream& out, const KtParticipantInfo_tag& p) {
    out << p.participantId << ' ' << p.displayName;
  }
  static void show(std::ostream& out, const KtErrorInfo_tag& e) {
    out << e.category << ' ' << e.errorNumber;
    // Left out when empty, so that an error without further text doesn't end in a blank.
    if (!e.additional.empty()) out << ' ' << e.additional;
  }
  static void show(std::ostream& out, const DovanPublishSharingState_tag& s) {
    // The kind is written as a number, and both flags follow it without blanks: kind 1, own, not
    // from a start gives "p2 Bob 110".
    out << s.participantId << ' ' << s.displayName << ' ' << static_cast<int>(s.type) << s.isSelf
        << s.isFromStartSharing;
  }
  static void show(std::ostream& out, const KtChatLog_tag& m) {
    // "bob hi 7" is a message of somebody else, "bob hi 7 own" one of the own participant.
    out << m.from << ' ' << m.message << ' ' << m.timestamp << (m.isOwnMessage ? " own" : "");
  }

  // Builds the line from the name and a blank before each argument, even an empty one, then stores
  // it and finally runs the function registered for that name.
  template <class... Args>
  void note(const char* name, const Args&... args) {
    std::ostringstream line;
    line << name;
    ((line << ' ', show(line, args)), ...);
    {
      // The block ends the lock before the function from `during` runs. That function may call
      // `take` or make the client report something else, and either would lock this mutex a second
      // time and hang. The line is stored first, so nested reports stand behind the one that
      // caused them.
      const std::lock_guard lock(mutex_);
      lines_.push_back(line.str());
    }
    // The lookup isn't under the lock. Entries have to be in place before calls can come from
    // another thread.
    if (const auto found = during.find(name); found != during.end()) found->second();
  }

  // Mutable because `lines` and `count` are const and still have to lock. It guards `lines_`
  // alone, not `during` or `acceptsBandwidth`.
  mutable std::mutex mutex_;
  std::vector<std::string> lines_;
};

}  // namespace test
