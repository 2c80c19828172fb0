// A client that a test takes into a meeting, with a look at what reaches the far ends.
#pragma once

#include <filesystem>

#include "ktlite/statistics.h"
#include "tests/src/ktclientimpl/fixture.h"

namespace test {

/// Also hears what comes of the participant's own doings.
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
    hear("detail " + survey.title + " " + choices.at(1).label);
  }
  void onGetQuickEnqueteDetailFailed(const KtErrorInfo_tag& error) override { hear("no detail" + text(error)); }

  void onSendInviteMailResult(const KtErrorInfo_tag& error, const char* status, const char* address) override {
    EXPECT_EQ(status, error.additional);
    hear("mail " + std::string(address) + text(error));
  }
  void onCalloutLegacyDeviceResult(bool isDone, const std::string& address) override {
    hear("callout " + address + (isDone ? " done" : " failed"));
  }
  void onCountryCodesList(const std::vector<KtCountryCode_tag>& all, std::int32_t own) override {
    hear("country " + all.at(static_cast<std::size_t>(own)).name);
  }
  void onVideoAddressList(const std::vector<KtVideoAddress_tag>& all) override { hear("address " + all.at(0).name); }
  void onSpeechLangList(std::int32_t, const std::vector<KtSpeechLang_tag>& spoken,
                        const std::vector<KtSpeechLang_tag>& translated) override {
    hear("languages " + spoken.at(0).label + " " + translated.at(0).label);
  }
};

class MeetingTest : public ClientTest {
 protected:
  MeetingTest() { client->setClientEventSink(sink); }

  /// Up to the call that joins.
  void approach(const char* role = "User") {
    sink->clear();
    const auto invitation = service.invite("room-1");
    service.meetings().with([&](loopback::State& state) { state.visitors.back().role = role; });
    ASSERT_EQ(client->beginSession(service.meetingUrl().c_str(), invitation.c_str(), "1.0"), KT_SUCCESS);
    ASSERT_TRUE(sink->waitFor("ready"));
    ASSERT_EQ(client->joinConference("Ada", {}), KT_SUCCESS);
  }
  void enter(const char* role = "User") {
    approach(role);
    ASSERT_TRUE(sink->waitFor("joined"));
  }

  /// The last call of an operation of the stack.
  bool awaitCall(const std::string& operation, const std::string& arguments) {
    return waitFor([&] {
      const auto calls = conference.calls();
      const auto last = std::find_if(calls.rbegin(), calls.rend(),
                                     [&](const auto& call) { return call.starts_with(operation + " "); });
      return last != calls.rend() && *last == operation + " " + arguments;
    });
  }
  bool awaitCamera(bool isMuted) { return awaitCall("VirezIzidiziraSetCameraPrivacy", isMuted ? "true" : "false"); }
  bool awaitMicrophone(bool isMuted) {
    return awaitCall("VirezIzidiziraSetMicrophonePrivacy", isMuted ? "true" : "false");
  }
  bool awaitSendLimit(unsigned kbps) {
    return awaitCall("VirezIzidiziraSetMaxSendBitRate", std::to_string(kbps * 1024));
  }
  bool awaitReceiveLimit(unsigned kbps) {
    return awaitCall("VirezIzidiziraSetMaxReceiveBitRate", std::to_string(kbps * 1024));
  }

  /// The client's signalling messages that contain this.
  std::vector<std::string> messagesWith(const std::string& part) const {
    auto all = signalling.received();
    std::erase_if(all, [&](const std::string& text) { return text.find(part) == text.npos; });
    return all;
  }
  bool awaitMessage(const std::string& part) {
    return waitFor([&] { return !messagesWith(part).empty(); });
  }

  std::string logText() const {
    std::string text;
    for (const auto& file : std::filesystem::directory_iterator(log.path())) text += readFile(file.path());
    return text;
  }

  const boost::shared_ptr<Participant> sink = boost::make_shared<Participant>();
};

}  // namespace test
