// Applications that write down what they hear.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "ktlite/eventsinks.h"
#include "ktlite/statistics.h"
#include "tests/kit/wait.h"

namespace test {

/// Writes down what the application hears and does something about it, if it wants.
struct Application : IClientEventSink {
  using Reaction = std::function<void(const std::string& event)>;

  // Writes the event down first, then calls the reaction on the thread that delivered the event.
  // The reaction is copied under the lock and called outside it, so it may use heard(), clear() or
  // reactWith() without locking the mutex twice, and an exception from it doesn't lose the event.
  void hear(const std::string& event) {
    Reaction react;
    {
      const std::lock_guard lock(mutex);
      events.push_back(event);
      react = reaction;
    }
    if (react) react(event);
  }
  /// A reaction that is already running isn't stopped, so it must own what it uses.
  void reactWith(const Reaction& react) {
    // Replaces the reaction for events heard from now on; nullptr turns reactions off, and events
    // are then just written down.
    const std::lock_guard lock(mutex);
    reaction = react;
  }
  // Begins with a space so that it can follow an event name: category 12000, level 6 and number
  // 600000 after "left" give "left 12000/6/600000 " and then the additional text.
  static std::string text(const KtErrorInfo_tag& error) {
    return " " + std::to_string(error.category) + "/" + std::to_string(error.level) + "/" +
           std::to_string(error.errorNumber) + " " + error.additional;
  }
  // Compares beginnings, so a test may leave out the details of an event. For the same reason
  // "joined" also counts "joined again".
  bool heard(const std::string& beginning, int times = 1) const {
    const std::lock_guard lock(mutex);
    return std::count_if(events.begin(), events.end(),
                         [&](const std::string& event) { return event.starts_with(beginning); }) >= times;
  }
  bool waitFor(const std::string& beginning, int times = 1) const {
    // The lock is taken anew for each look, so events can arrive in between. The qualifier is
    // needed because this method hides the free function of the same name.
    return test::waitFor([&] { return heard(beginning, times); });
  }
  std::vector<std::string> all() const {
    const std::lock_guard lock(mutex);
    return events;
  }
  // Forgets the events but keeps the reaction and the last description.
  void clear() {
    const std::lock_guard lock(mutex);
    events.clear();
  }
  /// The description of the last ending.
  std::string lastDescription() const {
    const std::lock_guard lock(mutex);
    return description;
  }

  void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) override { hear("ready"); }
  void onBeginSessionFailed(const KtErrorInfo_tag& error) override { hear("no session" + text(error)); }
  void onJoinConferenceFailed(const KtErrorInfo_tag& error) override { hearEnd("not joined", error); }
  void onJoinToLobbySuccess() override { hear("in lobby"); }
  void onJoinedConference(const KtJoinedConferenceInfo_tag&) override { hear("joined"); }
  void onLeavedConference(const KtErrorInfo_tag& error) override { hearEnd("left", error); }
  void onReconnectRunning() override { hear("reconnecting"); }
  void onReconnectConference(const KtJoinedConferenceInfo_tag&) override { hear("joined again"); }
  void onConferenceEndTimeOver(int minutes) override { hear("over time " + std::to_string(minutes)); }

  // Stores the description before the event is told, so whoever has waited for the event finds the
  // matching text in lastDescription(). The inner block gives up the lock first, as hear() takes
  // the same mutex.
  void hearEnd(const std::string& event, const KtErrorInfo_tag& error) {
    {
      const std::lock_guard lock(mutex);
      description = error.description;
    }
    hear(event + text(error));
  }

  // Mutable because the const readers lock it too; it guards the three members below.
  mutable std::mutex mutex;
  std::vector<std::string> events;
  std::string description;
  Reaction reaction;
};

/// Also hears the results of the participant's own requests.
struct Participant : Application {
  void onRequireVersionUpdate(const char* version) override { hear(std::string("update ") + version); }
  void onMaintenanceNotice(long long start, long long end) override {
    hear("maintenance " + std::to_string(start) + " " + std::to_string(end));
  }
  void onSharingStateChanged(const KtSharingState_tag& state) override {
    hear("sharing " + std::to_string(state.kind) + (state.pointable ? " true" : " false"));
  }
  void onAsyncError(const KtErrorInfo_tag& error) override { hear("error" + text(error)); }
  void onRemoteMuteOperation(const KtRemoteMuteOperation_tag& operation) override {
    hear("muted by " + operation.displayName);
  }
  // One notice becomes several events: one for each participant's name, then one with the camera
  // limits, written like "camera 640x360@15".
  void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice& notice) override {
    for (const auto& name : notice.participantNames) hear("statistics of " + name);
    const auto& limits = notice.internalInformation;
    hear("camera " + std::to_string(limits.adjustedLocalCameraWidth) + "x" +
         std::to_string(limits.adjustedLocalCameraHeight) + "@" + std::to_string(limits.adjustedLocalCameraFrameRate));
  }

  void onEnqueteQuestionStart(const std::string& id, const KtEnqueteInfo_tag&, int,
                              const std::vector<KtEnqueteAttributeLabel_tag>&, int) override {
    hear("question " + id);
  }
  void onCreateQuickEnquete(const std::string& id) override { hear("created " + id); }
  void onCreateQuickEnqueteFailed(const KtErrorInfo_tag& error) override { hear("not created" + text(error)); }
  void onGetQuickEnqueteList(const std::vector<KtEnqueteSummary_tag>& all) override {
    hear("surveys " + std::to_string(all.size()));
  }
  void onGetQuickEnqueteListFailed(const KtErrorInfo_tag& error) override { hear("no surveys" + text(error)); }
  void onGetQuickEnqueteDetail(const KtEnqueteSummary_tag& survey,
                               const std::vector<KtEnqueteAttribute_tag>& choices) override {
    // Reports the second choice, so a survey told here needs at least two; at() throws otherwise.
    hear("detail " + survey.title + " " + choices.at(1).label);
  }
  void onGetQuickEnqueteDetailFailed(const KtErrorInfo_tag& error) override { hear("no detail" + text(error)); }

  void onSendInviteMailResult(const KtErrorInfo_tag& error, const char* status, const char* address) override {
    // The status passed on its own has to agree with the error's additional text.
    EXPECT_EQ(status, error.additional);
    hear("mail " + std::string(address) + text(error));
  }
  void onCalloutLegacyDeviceResult(bool isDone, const std::string& address) override {
    hear("callout " + address + (isDone ? " done" : " failed"));
  }
  void onCountryCodesList(const std::vector<KtCountryCode_tag>& all, std::int32_t own) override {
    // `own` is used as an index into the list. A negative one becomes a huge number in the cast,
    // so at() throws instead of reading outside the list.
    hear("country " + all.at(static_cast<std::size_t>(own)).name);
  }
  void onVideoAddressList(const std::vector<KtVideoAddress_tag>& all) override { hear("address " + all.at(0).name); }
  void onSpeechLangList(std::int32_t, const std::vector<KtSpeechLang_tag>& spoken,
                        const std::vector<KtSpeechLang_tag>& translated) override {
    // Takes the first entry of both lists, so neither may be empty.
    hear("languages " + spoken.at(0).label + " " + translated.at(0).label);
  }
};

}  // namespace test
