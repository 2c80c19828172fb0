// The client as the application holds it. Everything it does is done by the parts of ClientCore.
#include "src/ktclientimpl/ktclientimpl.h"

#include <unistd.h>

#include <utility>

#include <boost/make_shared.hpp>

#include "base/timer/timerservice.h"
#include "ktlite/ktclient.h"
#include "platform/network/url.h"
#include "platform/text/text.h"
#include "src/adjust/ktclientadjuster.h"
#include "src/conference/conferenceclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/deviceconfigurationimpl/deviceconfigurationimpl.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/ktclientimpl/phonenumber.h"
#include "src/localsharingselector/localsharingselector.h"
#include "src/statistics/statisticsinfomonitor.h"
#include "src/translation/frontdesk.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {
namespace {

using Request = boost::shared_ptr<IAsyncRequest>;
using Password = boost::shared_ptr<KtPassword_tag>;
using Direction = QualitySettings::Direction;

constexpr signalling::Failure kMessageLost{KT_CATEGORY_CHAT_NOT_SENT, 311900};

std::string textOf(const char* text) { return text ? text : ""; }
/// Replaces invalid UTF-8, which would break the WebSocket connection of everybody who receives the name.
std::optional<std::string> nameOf(const char* text) {
  return text ? std::optional(platform::toUtf8(platform::toWide(text))) : std::nullopt;
}
KtCODE_tag ready(bool isDone) { return isDone ? KT_SUCCESS : KT_BAD_STATE; }
KtCODE_tag done(bool isDone) { return isDone ? KT_SUCCESS : KT_FAILED; }

/// The host of a proxy, also from an address as people paste it. Of that the port and the credentials don't count: they
/// have settings of their own. Another scheme than "http" stays, for the web requests may know it.
std::string proxyHostOf(std::string address) {
  const auto scheme = address.find("://");
  const auto begin = scheme == address.npos ? 0 : scheme + 3;
  if (const auto end = address.rfind('@'); end != address.npos && end >= begin) address.erase(begin, end + 1 - begin);
  const auto url = ZarUrlParse(address);  // null for an IPv6 address without brackets
  if (!url || (url->scheme != "http" && !url->scheme.empty())) return address;
  return url->host;
}

boost::shared_ptr<KtParticipantWrapper_tag> copy(const KtParticipantInfo_tag& from) {
  return boost::make_shared<KtParticipantWrapper_tag>(
      KtParticipantWrapper_tag{from.participantId, from.displayName, from.phoneNumber, from.status->cameraMuted,
                               from.status->microphoneMuted, *from.permissions, from.userRole});
}

class KtClientImpl final : public KtClient {
 public:
  explicit KtClientImpl(std::shared_ptr<ClientCore> core) : core_(std::move(core)) {}
  ~KtClientImpl() override {
    if (getpid() == process_) {
      core_->retire();
    } else {  // a child that the application has forked has none of our threads, and the meeting is its parent's
      core_->lingering.set(core_);
    }
  }

  // ---- logic and session
  KtCODE_tag startLogic(std::intptr_t first, std::intptr_t second, std::intptr_t third, std::intptr_t fourth) override {
    return startLogic(first, second, third, fourth, R"(SOFTWARE\Tavix\ovra\ovra5lite)");
  }
  KtCODE_tag startLogic(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t, const char*) override {
    return done(core()->logic.start());
  }
  KtCODE_tag stopLogic() override {
    core()->stopLogic();
    return KT_SUCCESS;
  }
  bool isBusy() const override {
    KT_LOG(logLevel::Info, "KtClientImpl::isBusy().\n");
    return core()->session.isBusy();
  }
  KtCODE_tag beginSession(const char* url, const char* token, const char* version, const char* uuid) override {
    return ready(core()->joining.beginSession(textOf(url), textOf(token), textOf(version), textOf(uuid)));
  }
  KtCODE_tag beginSession(const char* url, const char* token, const char* version) override {
    KT_LOG(logLevel::Error, "UUID as empty string");
    return beginSession(url, token, version, "");
  }
  KtCODE_tag joinToLobby(const char* name, const Password& password) override { return joinConference(name, password); }
  KtCODE_tag joinConference(const char* name, const Password& password) override {
    return ready(core()->joining.join(nameOf(name), password));
  }
  void leaveConferenceSync() override { core()->joining.leaveAndWait(); }
  bool leaveConferenceAsync() override { return core()->joining.leave(); }
  KtCODE_tag sendInviteMail(const char* address) override { return done(core()->requests.invite(textOf(address))); }
  void dispatchClientEvent(int kind, int value) override {
    core()->sinks->client.notify(&IClientEventSink::onClientEvent, kind, value);
  }
  bool isGuest() const override { return core()->values.isGuest; }

  // ---- mute
  bool isCameraMuted() const override { return core()->media.isCameraMuted(); }
  bool isMicrophoneMuted() const override { return core()->media.isMicrophoneMuted(); }
  bool isSpeakerMuted() const override { return core()->media.isSpeakerMuted(); }
  void muteCamera(bool isMuted, bool) override { core()->media.muteCamera(isMuted); }
  void muteMicrophone(bool isMuted, bool) override { core()->media.muteMicrophone(isMuted); }
  void muteSpeaker(bool isMuted, bool) override { core()->media.muteSpeaker(isMuted); }
  bool putLegacyWhiteboardImage(const void* bgra, int width, int height, unsigned size) override {
    return width > 0 && height > 0 &&
           core()->sharingSelector->putVirtualWindowShareImageWithBgra(
               kLegacyWhiteboard, bgra, size, static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height));
  }

  // ---- event sinks
  void setClientEventSink(const boost::weak_ptr<IClientEventSink>& sink) override {
    core()->sinks->client.set(sink);
    core()->views->setEventSink(sink);
  }
  void clearClientEventSink() override { core()->sinks->client.set({}); }  // the views go on reporting
  void setChatEventSink(const boost::weak_ptr<IChatEventSink>& sink) override { core()->sinks->chat.set(sink); }
  void clearChatEventSink() override { core()->sinks->chat.set({}); }
  void setDeviceEventSink(const boost::weak_ptr<IDeviceEventSink>& sink) override {
    core()->devices->setDeviceEventSink(sink);
  }
  void clearDeviceEventSink() override { core()->devices->setDeviceEventSink({}); }
  void setShareEventSink(const boost::weak_ptr<IShareEventSink>& sink) override {
    core()->sharingSelector->setShareEventSink(sink);
  }
  void clearShareEventSink() override { core()->sharingSelector->setShareEventSink({}); }
  void setAudioEnergyEventSink(const boost::weak_ptr<IAudioEnergyEventSink>& sink) override {
    core()->sinks->audioEnergy.set(sink);
  }
  void clearAudioEnergyEventSink() override { core()->sinks->audioEnergy.set({}); }

  // ---- meeting
  void sendMessage(const char* text) override {
    const auto core = core_;
    const int result = core->signalling->sendMessage("all", textOf(text));
    // In a meeting this means that the signalling is reconnecting, and nothing else reports the lost message.
    if (core->session.isJoined() && (result == signalling::NoConnection || result == signalling::WrongStatus))
      core->sinks->client.notify(&IClientEventSink::onAsyncError,
                                 kMessageLost.record({}, "The connection to the meeting is interrupted"));
  }
  boost::shared_ptr<KtDeviceConfiguration> getDeviceConfiguration() const override { return core()->devices; }
  int lockConference(bool lock) override { return core()->signalling->lockConference(lock); }
  int rejectParticipant(const char* id) override { return core()->signalling->rejectParticipant(textOf(id)); }
  int updateConferenceName(const char* name) override { return core()->signalling->updateConferenceName(textOf(name)); }
  boost::shared_ptr<const KtConferenceStatus_tag> getConferenceStatus() const override {
    return core()->signalling->getConferenceStatus();
  }
  boost::shared_ptr<const KtParticipantInfo_tag> getSelfParticipant() const override {
    return core()->signalling->getSelfParticipant();
  }
  boost::shared_ptr<std::vector<boost::shared_ptr<KtParticipantWrapper_tag>>> getParticipantList() const override {
    const auto all = boost::make_shared<std::vector<boost::shared_ptr<KtParticipantWrapper_tag>>>();
    if (!core()->session.isJoined()) return all;
    for (const auto& participant : core()->signalling->getParticipantList()) all->push_back(copy(*participant));
    return all;
  }
  boost::shared_ptr<KtParticipantWrapper_tag> getTargetParticipantData(const std::string& id) const override {
    const auto participant = core()->signalling->getTargetParticipantData(id);
    return participant ? copy(*participant) : nullptr;
  }
  void reservedNoOperation() override {}

  // ---- sharing
  void shareImageData(int width, int height) override { core()->sharing.shareImages(width, height); }
  void shareAppWindow(const std::string& id) override { core()->sharing.shareWindow(id); }
  void shareSysDesktop(const std::string& id, bool pointable) override { core()->sharing.shareDesktop(id, pointable); }
  void stopSharing() override { core()->sharing.stop(); }
  int reservedOperation(int, int, int, int) override { return 0; }
  int debugSend() override { return core()->signalling->debugSend(); }
  bool isMaxParticipantsControlEnabled() const override { return true; }
  int workerCrashSend() override { return core()->signalling->workerCrashSend(); }
  boost::shared_ptr<const KtWindowsAndDesktops> getWindowsAndDesktops() const override {
    return core()->sharingSelector->getWindowsAndDesktops();
  }

  // ---- quality and volumes
  void setMaxParticipants(int count) override { core()->quality.setMaxParticipants(count); }
  int getMaxParticipants() const override { return core()->quality.maxParticipants(); }
  void setOption(int, int) override {}  // no option is left
  bool wasCameraUnmuted() const override { return core()->media.wasCameraUnmuted(); }
  bool getMicrophoneVolume(const std::string& id, unsigned& percent) const override {
    return withAdapter([&](auto& adapter) { return adapter.getLocalMicrophoneVolume(id, percent); });
  }
  int getStoredMicrophoneVolume() const override { return core()->media.microphoneVolume(); }
  bool setMicrophoneVolume(const std::string& id, unsigned percent) override {
    return withAdapter([&](auto& adapter) { return adapter.setLocalMicrophoneVolume(id, percent); });
  }
  void setMicrophoneVolume(int volume) override { core()->media.setMicrophoneVolume(volume); }
  int getSpeakerVolume() const override { return core()->media.speakerVolume(); }
  void setSpeakerVolume(int volume) override { core()->media.setSpeakerVolume(volume); }
  void setProxySetting(const std::string& address, int port, const std::string& id,
                       const std::string& password) override {
    const auto host = proxyHostOf(address);
    KT_LOG(logLevel::Info, "Webproxy address   : %s", host.c_str());
    KT_LOG(logLevel::Info, "Webproxy port      : %d", port);
    KT_LOG(logLevel::Info, "Webproxy id        : %s", id.empty() ? "" : "***");
    KT_LOG(logLevel::Info, "Webproxy pw        : %s", password.empty() ? "" : "***");
    const auto shortPort = static_cast<std::uint16_t>(port);
    core()->proxy->set({host, shortPort, id, password});
    core()->signalling->setProxySetting(host, shortPort, id, password);
  }
  void setVideoPreferences(int preset) override { core()->quality.setVideoPreference(preset); }
  int getVideoPreferences() const override { return core()->quality.videoPreference(); }
  void setSelfDisplayName(const char* name) override { core()->views->setSelfDisplayName(name); }
  void setTcpConnectionForced(bool forced) override { core()->isTcpForced = forced; }
  void startStatisticsInfo() override {
    if (const auto monitor = statisticsFor("startStatisticsInfo()")) monitor->startStatisticsInfo();
  }
  void startStatisticsInfo(int intervalMs) override {
    const auto monitor = statisticsFor("startStatisticsInfo(" + std::to_string(intervalMs) + ")");
    if (monitor) monitor->startStatisticsInfo(intervalMs);
  }
  void stopStatisticsInfo() override {
    if (const auto monitor = statisticsFor("stopStatisticsInfo()")) monitor->stopStatisticsInfo();
  }
  bool setSendMaxKBPS(unsigned kbps) override { return core()->quality.setMaxBitRate(Direction::Send, kbps); }
  unsigned getSendMaxKBPS() const override { return core()->quality.maxBitRate(Direction::Send); }
  bool setRecvMaxKBPS(unsigned kbps) override { return core()->quality.setMaxBitRate(Direction::Receive, kbps); }
  unsigned getRecvMaxKBPS() const override { return core()->quality.maxBitRate(Direction::Receive); }
  bool setSendBandWidth(int layers, unsigned code) override { return core()->quality.setSendBandwidth(layers, code); }

  // ---- recording, permissions, surveys
  bool requestStartRecord(const Request& request) override {
    return send(&ConferenceClient::requestStartRecord, request);
  }
  bool stopRecord(const Request& request) override { return send(&ConferenceClient::stopRecord, request); }
  bool cancelRecord(const Request& request) override { return send(&ConferenceClient::cancelRecord, request); }
  boost::shared_ptr<PermissionProperties> getPermissionProperties() override { return core()->values.permissions; }
  KtCODE_tag getQuickEnqueteList(const KtEnqueteListFilter_tag& filter) override {
    return done(core()->requests.listSurveys(filter));
  }
  KtCODE_tag getQuickEnqueteDetail(const std::string& id) override { return done(core()->requests.readSurvey(id)); }
  KtCODE_tag createQuickEnquete(const KtEnqueteInfo_tag& info, std::uint32_t count,
                                const std::vector<std::string>& choices, bool save) override {
    return done(core()->requests.createSurvey(info, count, choices, save));
  }
  bool startEnquete(const Request& request, const std::string& id, const KtEnqueteInfo_tag& info, std::uint32_t count,
                    const std::vector<KtEnqueteAttribute_tag>& choices) override {
    return send(&ConferenceClient::startEnquete, request, id, info, count, choices);
  }
  bool answerEnquete(const Request& request, const std::string& id, const KtEnqueteAnswer_tag& answer) override {
    const auto survey = core()->values.survey.get();
    return survey && send(&ConferenceClient::answerEnquete, request, survey->starterId, id, answer);
  }
  bool pauseEnquete(const Request& request, const std::string& id) override {
    return send(&ConferenceClient::pauseEnquete, request, id);
  }
  bool resumeEnquete(const Request& request, const std::string& id) override {
    return send(&ConferenceClient::resumeEnquete, request, id);
  }
  bool finishEnquete(const Request& request, const std::string& id, bool needSave) override {
    return send(&ConferenceClient::finishEnquete, request, id, needSave);
  }
  bool noticeAnswerEnquete(const Request& request, const std::string& id) override {
    return send(&ConferenceClient::noticeAnswerEnquete, request, id);
  }
  bool noticeAnswerClose(const Request& request, const std::string& id) override {
    return send(&ConferenceClient::noticeAnswerClose, request, id);
  }

  // ---- views and voice
  boost::shared_ptr<IVideoSubscriber> getVideoSubscriber() const override { return core()->views; }
  void setVoiceProcessing(const VoiceProcessingSettings& settings) override {
    core()->media.setVoiceProcessing(settings);
  }
  boost::shared_ptr<VoiceProcessingSettings> getVoiceProcessing() const override {
    return boost::make_shared<VoiceProcessingSettings>(core()->media.voiceProcessing());
  }
  KtCODE_tag calloutLegacyDevice(const std::string& address, const std::string& type, const std::string& id) override {
    return done(core()->requests.callOut(address, type, id));
  }
  void setJoinConferenceExtention(const int& value) override { core()->media.setJoinExtension(value); }
  void setSelfViewRenderingRawFrame(const int& value) override { core()->media.setSelfViewRendering(value); }
  int getSelfViewRenderingRawFrame() const override { return core()->media.selfViewRendering(); }
  int dialoutRequest(const Request& request, const std::string& country, const std::string& number) override {
    return dial(&ConferenceClient::dialoutRequest, request, country, number);
  }
  int dialoutCancelRequest(const Request& request, const std::string& country, const std::string& number) override {
    return dial(&ConferenceClient::dialoutCancelRequest, request, country, number);
  }
  bool getVideoAddressListRequest(const std::string& sortKey, const std::string& sortType) override {
    return core()->requests.listVideoAddresses(sortKey, sortType);
  }
  bool getCountryCodesListRequest(const std::string& lang) override { return core()->requests.listCountries(lang); }
  void setRawFrameDataType(const int& type) override {
    const int before = rawFrameDataType_.exchange(type);
    KT_LOG(logLevel::Info, "RawFrame Data Type Changed");
    KT_LOG(logLevel::Info, "From : %d, To : %d", before, type);
  }

  // ---- translation
  void setTranslationEventSink(const boost::weak_ptr<ITranslationEventSink>& sink) override {
    core()->sinks->translation.set(sink);
  }
  void clearTranslationEventSink() override {}  // the sink goes on hearing, as the interface says
  bool startTranslation(const TranslationLanguage& from, const TranslationLanguage& to, const std::string& name,
                        const std::string& id, bool muted) override {
    return core()->frontDesk->start({from, to, {name, id}, muted});
  }
  bool stopTranslation(int force) override { return core()->frontDesk->stop(force != 0); }
  bool changeTranslationMicrophone(const std::string& name, const std::string& id) override {
    return core()->frontDesk->changeMicrophone({name, id});
  }
  bool muteTranslationMicrophone(bool muted) override { return core()->frontDesk->muteMicrophone(muted); }
  bool speechLangGetRequest(const std::int32_t& type) override { return core()->requests.listSpeechLanguages(type); }
  bool transcribeOperateRequest(const Request& request, const KtTranscribeOperate_tag& operation) override {
    return send(&ConferenceClient::transcribeOperateRequest, request, operation);
  }
  bool transcribeMessageRequest(const KtTranscribeMessage_tag& message) override {
    return core()->signalling->transcribeMessageRequest(message) == 0;
  }

  // ---- camera control, lobby, announcements
  bool disableCameraControl() override { return core()->media.disableCameraControl(); }
  bool enableCameraControl() override { return core()->media.enableCameraControl(); }
  bool acceptJoinConference(const Request& request, const KtJoinParticipantResult_tag& decision) override {
    return send(&ConferenceClient::acceptJoinConference, request, decision);
  }
  bool willStartSharingRequest(const Request& request, const SharingType& type, bool overlayCursor) override {
    return send(&ConferenceClient::willStartSharingRequest, request, core()->values.displayName.get(), type,
                overlayCursor);
  }
  bool willStopSharingRequest(const Request& request, const SharingType& type) override {
    return send(&ConferenceClient::willStopSharingRequest, request, core()->values.displayName.get(), type);
  }

  // ---- values of the session
  const std::string& getServiceUrl() const override { return core()->values.serviceUrl.get(); }
  const std::string& getSessionToken() const override { return core()->values.sessionToken.get(); }
  const std::string& getConferenceId() const override { return core()->values.conferenceId.get(); }
  const std::string& getSelfParticipantId() const override { return core()->values.selfParticipantId.get(); }
  const std::string& getLiveServerAddress() const override { return core()->values.liveServerAddress.get(); }
  const std::string& getContentAddress() const override { return core()->values.contentAddress.get(); }
  const std::string& getMassimageServerAddress() const override { return core()->values.massimageServerAddress.get(); }
  Password getConferencePassword() const override { return core()->values.password.get(); }
  bool participantRemoteMuteRequest(const Request& request, const KtRemoteMuteRequest_tag& mute) override {
    return send(&ConferenceClient::participantRemoteMuteRequest, request, mute);
  }

  // ---- status notices
  void setNoticeStatusRequest(bool enabled) override { core()->notices.setEnabled(enabled); }
  void setOsName(const std::string& name) override { core()->notices.setOsName(name); }
  void setOsVersion(const std::string& version) override { core()->notices.setOsVersion(version); }
  void setAppVersion(const std::string& version) override { core()->notices.setAppVersion(version); }
  void setDevice(const std::string& device) override { core()->notices.setDevice(device); }

  // ---- limits
  void changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(bool enabled) override {
    core()->quality.setLimitterEnabled(enabled);
  }
  void changeMaxLocalCameraResolution(unsigned width, unsigned height) override {
    KT_LOG(logLevel::Info, "max local camera resolution chagned : %u x %u", width, height);
    core()->adjuster->changeMaxLocalCameraResolution(width, height);
  }
  void changeMaxLocalCameraFrameRate(unsigned framesPerSecond) override {
    KT_LOG(logLevel::Info, "max local camera frame rate chagned : %u", framesPerSecond);
    core()->adjuster->changeMaxLocalCameraFrameRate(framesPerSecond);
  }
  void changeMaxRemoteCameraViewInputFrameResolution(unsigned width, unsigned height) override {
    KT_LOG(logLevel::Info, "max remote camera view input frame resolution chagned : %u x %u", width, height);
    core()->views->changeMaxRemoteCameraViewInputFrameResolution(width, height);
  }
  bool changeIsSelfMicrophoneAudioEnergyEnabled(bool enabled) override {
    return withAdapter([&](auto& adapter) {
      const bool isChanged = adapter.changeIsLocalMicrophoneAudioEnergyEnabled(enabled);
      if (!isChanged) KT_LOG(logLevel::Error, "Failed to change enabled / disabled");
      return isChanged;
    });
  }
  bool getMicrophoneVoiceProcessing(const std::string& id, bool& enabled) const override {
    return withAdapter([&](auto& adapter) { return adapter.getMicrophoneVoiceProcessing(id, enabled); });
  }
  bool setMicrophoneVoiceProcessing(const std::string& id, bool enabled, int mode) override {
    return withAdapter([&](auto& adapter) { return adapter.setMicrophoneVoiceProcessing(id, enabled, mode); });
  }

 private:
  /// Stays for the whole call: the application may let go of the client in a handler that the call leads to.
  std::shared_ptr<ClientCore> core() const { return core_; }

  template <class Use>
  bool withAdapter(Use use) const {
    const auto adapter = core()->logic.adapter();
    if (!adapter) KT_LOG(logLevel::Error, "No IRxDeridUzuviz object");
    return adapter && use(*adapter);
  }
  /// Empty while the logic is stopped. `call` is for the log.
  boost::shared_ptr<core::conference::StatisticsInfoMonitor> statisticsFor(const std::string& call) const {
    KT_LOG(logLevel::Info, "%s Called", call.c_str());
    const auto monitor = core()->logic.statistics();
    if (!monitor) KT_LOG(logLevel::Error, "%s Called, but statistics information doesn't exist.", call.c_str());
    return monitor;
  }
  /// One request over the signalling, true when it was sent.
  template <class Operation, class... Arguments>
  bool send(Operation operation, const Request& request, const Arguments&... arguments) {
    const auto core = core_;
    return (*core->signalling.*operation)(trackRequest(core->sinks, request), arguments...) == 0;
  }
  int dial(int (ConferenceClient::*operation)(const Request&, const std::string&), const Request& request,
           const std::string& countryCode, const std::string& phoneNumber) {
    enum { Sent, NoNumber, Refused };
    const auto number = conversionPhoneNumber(countryCode, phoneNumber);
    if (!number) return NoNumber;
    return send(operation, request, *number) ? Sent : Refused;
  }

  const std::shared_ptr<ClientCore> core_;
  const pid_t process_ = getpid();
  std::atomic<int> rawFrameDataType_ = 0;  // for the log only: renderers offer every type
};

}  // namespace

boost::shared_ptr<KtClient> createClient(std::shared_ptr<Clock> clock,
                                         std::shared_ptr<translation::IMicrophones> microphones) {
  return boost::make_shared<KtClientImpl>(std::make_shared<ClientCore>(std::move(clock), std::move(microphones)));
}

boost::shared_ptr<KtClient> KtClient::createInstance() { return createClient(TimerService::instance()); }

}  // namespace ovra5
