// The door to the engine.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "ktlite/asyncrequest.h"
#include "ktlite/devices.h"
#include "ktlite/eventsinks.h"
#include "ktlite/export.h"
#include "ktlite/permissions.h"
#include "ktlite/types.h"
#include "ktlite/videosubscriber.h"

namespace ovra5 {

/// A client of the meeting service: one meeting at a time, any number one after another.
///
/// Order of use: `initialize` once for the process, `createInstance`, set the event sinks, `startLogic`, `beginSession`,
/// `joinConference`, …, `leaveConferenceSync`, `stopLogic`, release the instance, `finalize`. Every meeting needs a
/// session of its own; a join that only lacked a name or password can be repeated in the same one.
///
/// All operations may be called from any thread, also from within the event sinks; even the last reference may be
/// released there. What is set outside a meeting holds for the next one.
class KTLITE_API KtClient {
 public:
  /// Opens the log in `logFolder`, which must exist, and prepares the conferencing stack. The log keeps `keepCount` runs,
  /// each in files of `maxLogFileSize` bytes. Always succeeds; what doesn't work is told in the log.
  static KtCODE_tag initialize(const char* logFolder, KtLogLevel level, const char* stackLogFilter, unsigned keepCount,
                               unsigned maxLogFileSize, unsigned maxRotatedFiles, KtPlatformType platform);
  /// After the last client has gone. Waits a few seconds at most for requests that are still under way.
  static KtCODE_tag finalize();
  /// Clients are independent of each other. One that is released leaves its meeting, stops, and reports nothing more.
  static boost::shared_ptr<KtClient> createInstance();
  /// Base name of the log files that the next `initialize` opens; null for the default.
  static void logBaseFileNameChange(const char* baseName);

  virtual ~KtClient() = default;

  // ---- logic and session
  /// Starts devices, views and quality control, which a meeting needs. The arguments have no meaning. KT_FAILED when the
  /// logic runs already or a component doesn't start; then nothing has changed.
  virtual KtCODE_tag startLogic(std::intptr_t = 0, std::intptr_t = 0, std::intptr_t = 0, std::intptr_t = 0) = 0;
  virtual KtCODE_tag startLogic(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t, const char* registryKey) = 0;
  /// Leaves like `leaveConferenceSync`, lets the sink hear of it, and stops the logic, which may be started again. A
  /// handler that doesn't return is waited for two seconds. Always succeeds.
  virtual KtCODE_tag stopLogic() = 0;
  /// From `beginSession` until the session, the join or the meeting has ended.
  virtual bool isBusy() const = 0;
  /// Asks the meeting service for a session; the main sink hears the answer. `token` is the invitation to one meeting,
  /// `version` the application's. KT_BAD_STATE while the client is busy.
  virtual KtCODE_tag beginSession(const char* serviceUrl, const char* token, const char* version,
                                  const char* clientUuid) = 0;
  virtual KtCODE_tag beginSession(const char* serviceUrl, const char* token, const char* version) = 0;
  /// Both take the road that the meeting has: through its lobby or straight. Name and password may be null. The main
  /// sink hears the outcome; reaching the lobby may take 30 seconds, the media 60. KT_BAD_STATE unless a session is
  /// ready.
  virtual KtCODE_tag joinToLobby(const char* displayName, const boost::shared_ptr<KtPassword_tag>& password) = 0;
  virtual KtCODE_tag joinConference(const char* displayName, const boost::shared_ptr<KtPassword_tag>& password) = 0;
  /// `leaveConferenceAsync`, then waits until the client is idle. It doesn't wait within a handler that the closing may
  /// depend on, nor longer than two seconds for such a handler on another thread.
  virtual void leaveConferenceSync() = 0;
  /// Ends the meeting (`onLeavedConference`), the join (`onJoinConferenceFailed`) or the session that is ready (no
  /// event). True when it called off a join that had no connection yet; the sink has then been told within this call.
  virtual bool leaveConferenceAsync() = 0;
  virtual KtCODE_tag sendInviteMail(const char* mailAddress) = 0;
  /// Calls `onClientEvent` of the main sink on this thread.
  virtual void dispatchClientEvent(int, int) = 0;
  virtual bool isGuest() const = 0;

  // ---- mute
  virtual bool isCameraMuted() const = 0;
  virtual bool isMicrophoneMuted() const = 0;
  virtual bool isSpeakerMuted() const = 0;
  virtual void muteCamera(bool isMuted, bool = false) = 0;
  virtual void muteMicrophone(bool isMuted, bool = false) = 0;
  virtual void muteSpeaker(bool isMuted, bool = false) = 0;
  virtual bool putLegacyWhiteboardImage(const void* bgra, int width, int height, unsigned size) = 0;

  // ---- event sinks
  virtual void setClientEventSink(const boost::weak_ptr<IClientEventSink>& sink) = 0;
  /// The views' sharing events and the statistics go on to the former sink as long as it lives.
  virtual void clearClientEventSink() = 0;
  virtual void setChatEventSink(const boost::weak_ptr<IChatEventSink>& sink) = 0;
  virtual void clearChatEventSink() = 0;
  virtual void setDeviceEventSink(const boost::weak_ptr<IDeviceEventSink>& sink) = 0;
  virtual void clearDeviceEventSink() = 0;
  virtual void setShareEventSink(const boost::weak_ptr<IShareEventSink>& sink) = 0;
  virtual void clearShareEventSink() = 0;
  virtual void setAudioEnergyEventSink(const boost::weak_ptr<IAudioEnergyEventSink>& sink) = 0;
  virtual void clearAudioEnergyEventSink() = 0;

  // ---- meeting
  virtual void sendMessage(const char* text) = 0;
  virtual boost::shared_ptr<KtDeviceConfiguration> getDeviceConfiguration() const = 0;
  virtual int lockConference(bool lock) = 0;
  virtual int rejectParticipant(const char* participantId) = 0;
  virtual int updateConferenceName(const char* name) = 0;
  virtual boost::shared_ptr<const KtConferenceStatus_tag> getConferenceStatus() const = 0;
  virtual boost::shared_ptr<const KtParticipantInfo_tag> getSelfParticipant() const = 0;
  virtual boost::shared_ptr<std::vector<boost::shared_ptr<KtParticipantWrapper_tag>>> getParticipantList() const = 0;
  virtual boost::shared_ptr<KtParticipantWrapper_tag> getTargetParticipantData(const std::string& participantId) const = 0;
  virtual void reservedNoOperation() = 0;

  // ---- sharing
  virtual void shareImageData(int width, int height) = 0;
  virtual void shareAppWindow(const std::string& windowId) = 0;
  virtual void shareSysDesktop(const std::string& desktopId, bool pointable) = 0;
  virtual void stopSharing() = 0;
  virtual int reservedOperation(int, int, int, int) = 0;
  virtual int debugSend() = 0;
  virtual bool isMaxParticipantsControlEnabled() const = 0;
  virtual int workerCrashSend() = 0;
  virtual boost::shared_ptr<const KtWindowsAndDesktops> getWindowsAndDesktops() const = 0;

  // ---- quality and volumes
  virtual void setMaxParticipants(int count) = 0;
  virtual int getMaxParticipants() const = 0;
  virtual void setOption(int kind, int value) = 0;
  virtual bool wasCameraUnmuted() const = 0;
  virtual bool getMicrophoneVolume(const std::string& microphoneId, unsigned& volumePercent) const = 0;
  virtual int getStoredMicrophoneVolume() const = 0;
  virtual bool setMicrophoneVolume(const std::string& microphoneId, unsigned volumePercent) = 0;
  virtual void setMicrophoneVolume(int volume) = 0;
  virtual int getSpeakerVolume() const = 0;
  virtual void setSpeakerVolume(int volume) = 0;
  virtual void setProxySetting(const std::string& address, int port, const std::string& id,
                               const std::string& password) = 0;
  virtual void setVideoPreferences(int preset) = 0;
  virtual int getVideoPreferences() const = 0;
  virtual void setSelfDisplayName(const char* name) = 0;
  virtual void setTcpConnectionForced(bool forced) = 0;
  virtual void startStatisticsInfo() = 0;
  virtual void startStatisticsInfo(int intervalMs) = 0;
  virtual void stopStatisticsInfo() = 0;
  virtual bool setSendMaxKBPS(unsigned kbps) = 0;
  virtual unsigned getSendMaxKBPS() const = 0;
  virtual bool setRecvMaxKBPS(unsigned kbps) = 0;
  virtual unsigned getRecvMaxKBPS() const = 0;
  virtual bool setSendBandWidth(int spatialLayers, unsigned bandwidthCode) = 0;

  // ---- recording, permissions, surveys
  virtual bool requestStartRecord(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  virtual bool stopRecord(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  virtual bool cancelRecord(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  virtual boost::shared_ptr<PermissionProperties> getPermissionProperties() = 0;
  virtual KtCODE_tag getQuickEnqueteList(const KtEnqueteListFilter_tag& filter) = 0;
  virtual KtCODE_tag getQuickEnqueteDetail(const std::string& quickEnqueteID) = 0;
  virtual KtCODE_tag createQuickEnquete(const KtEnqueteInfo_tag& info, std::uint32_t attributeCount,
                                        const std::vector<std::string>& choices, bool save) = 0;
  virtual bool startEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID,
                            const KtEnqueteInfo_tag& info, std::uint32_t attributeCount,
                            const std::vector<KtEnqueteAttribute_tag>& choices) = 0;
  virtual bool answerEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID,
                             const KtEnqueteAnswer_tag& answer) = 0;
  virtual bool pauseEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID) = 0;
  virtual bool resumeEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID) = 0;
  virtual bool finishEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID,
                             bool needSave) = 0;
  virtual bool noticeAnswerEnquete(const boost::shared_ptr<IAsyncRequest>& request,
                                   const std::string& quickEnqueteID) = 0;
  virtual bool noticeAnswerClose(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID) = 0;

  // ---- views and voice
  virtual boost::shared_ptr<IVideoSubscriber> getVideoSubscriber() const = 0;
  virtual void setVoiceProcessing(const VoiceProcessingSettings& settings) = 0;
  virtual boost::shared_ptr<VoiceProcessingSettings> getVoiceProcessing() const = 0;
  virtual KtCODE_tag calloutLegacyDevice(const std::string& address, const std::string& type,
                                         const std::string& sipID) = 0;
  virtual void setJoinConferenceExtention(const int& value) = 0;
  virtual void setSelfViewRenderingRawFrame(const int& value) = 0;
  virtual int getSelfViewRenderingRawFrame() const = 0;
  virtual int dialoutRequest(const boost::shared_ptr<IAsyncRequest>& request, const std::string& countryCode,
                             const std::string& phoneNumber) = 0;
  virtual int dialoutCancelRequest(const boost::shared_ptr<IAsyncRequest>& request, const std::string& countryCode,
                                   const std::string& phoneNumber) = 0;
  virtual bool getVideoAddressListRequest(const std::string& sortKey, const std::string& sortType) = 0;
  virtual bool getCountryCodesListRequest(const std::string& lang) = 0;
  virtual void setRawFrameDataType(const int& type) = 0;

  // ---- translation
  virtual void setTranslationEventSink(const boost::weak_ptr<ITranslationEventSink>& sink) = 0;
  virtual void clearTranslationEventSink() = 0;
  /// False where live translation isn't available.
  virtual bool startTranslation(const std::string& sourceLanguage, const std::string& targetLanguage,
                                const std::string& microphoneId, const std::string& microphoneName, bool muted) = 0;
  virtual bool stopTranslation(int mode) = 0;
  virtual bool changeTranslationMicrophone(const std::string& microphoneId, const std::string& microphoneName) = 0;
  virtual bool muteTranslationMicrophone(bool muted) = 0;
  virtual bool speechLangGetRequest(const std::int32_t& type) = 0;
  virtual bool transcribeOperateRequest(const boost::shared_ptr<IAsyncRequest>& request,
                                        const KtTranscribeOperate_tag& operation) = 0;
  virtual bool transcribeMessageRequest(const KtTranscribeMessage_tag& message) = 0;

  // ---- camera control, lobby, announcements
  virtual bool disableCameraControl() = 0;
  virtual bool enableCameraControl() = 0;
  virtual bool acceptJoinConference(const boost::shared_ptr<IAsyncRequest>& request,
                                    const KtJoinParticipantResult_tag& decision) = 0;
  virtual bool willStartSharingRequest(const boost::shared_ptr<IAsyncRequest>& request, const SharingType& type,
                                       bool overlayCursor) = 0;
  virtual bool willStopSharingRequest(const boost::shared_ptr<IAsyncRequest>& request, const SharingType& type) = 0;

  // ---- values of the session; references stay valid as long as the client
  virtual const std::string& getServiceUrl() const = 0;
  virtual const std::string& getSessionToken() const = 0;
  virtual const std::string& getConferenceId() const = 0;
  virtual const std::string& getSelfParticipantId() const = 0;
  virtual const std::string& getLiveServerAddress() const = 0;
  virtual const std::string& getContentAddress() const = 0;
  virtual const std::string& getMassimageServerAddress() const = 0;
  virtual boost::shared_ptr<KtPassword_tag> getConferencePassword() const = 0;
  virtual bool participantRemoteMuteRequest(const boost::shared_ptr<IAsyncRequest>& request,
                                            const KtRemoteMuteRequest_tag& mute) = 0;

  // ---- what status notices tell about this machine
  virtual void setNoticeStatusRequest(bool enabled) = 0;
  virtual void setOsName(const std::string& name) = 0;
  virtual void setOsVersion(const std::string& version) = 0;
  virtual void setAppVersion(const std::string& version) = 0;
  virtual void setDevice(const std::string& device) = 0;

  // ---- limits
  virtual void changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(bool enabled) = 0;
  virtual void changeMaxLocalCameraResolution(unsigned width, unsigned height) = 0;
  virtual void changeMaxLocalCameraFrameRate(unsigned framesPerSecond) = 0;
  virtual void changeMaxRemoteCameraViewInputFrameResolution(unsigned width, unsigned height) = 0;
  virtual bool changeIsSelfMicrophoneAudioEnergyEnabled(bool enabled) = 0;
  virtual bool getMicrophoneVoiceProcessing(const std::string& microphoneId, bool& enabled) const = 0;
  virtual bool setMicrophoneVoiceProcessing(const std::string& microphoneId, bool enabled, int mode) = 0;
};

}  // namespace ovra5
