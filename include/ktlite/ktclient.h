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
/// Order of use: `initialize` once for the process, `createInstance`, set the event sinks, `startLogic`,
/// `beginSession`, `joinConference`, …, `leaveConferenceSync`, `stopLogic`, release the instance, `finalize`. Every
/// meeting needs a session of its own; a join that only lacked a name or password can be repeated in the same one.
///
/// All operations may be called from any thread, also from within the event sinks; even the last reference may be
/// released there. What is set outside a meeting holds for the next one, unless its own comment ties it to `startLogic`
/// or `stopLogic`, as those of the selected devices and of the views' layout area do.
class KTLITE_API KtClient {
 public:
  /// Opens the log in `logFolder`, which must exist, and prepares the conferencing stack. The log keeps `keepCount`
  /// runs, each in files of `maxLogFileSize` bytes. Always succeeds; what doesn't work is told in the log.
  /// `stackLogFilter` says what the conferencing stack adds: "warning", or several entries, such as
  /// "warning debug@ZarSignaling", where the last one that fits a category holds. The levels are those of `KtLogLevel`
  /// in lower case ("warning" for KT_LOG_WARN). An empty filter lets errors through, "none" nothing.
  /// From KT_LOG_INFO on the log also holds what is written and transcribed in a meeting, and from KT_LOG_ERROR on a
  /// sentence that the text service gave no translation for.
  static KtCODE_tag initialize(const char* logFolder, KtLogLevel level, const char* stackLogFilter, unsigned keepCount,
                               unsigned maxLogFileSize, unsigned maxRotatedFiles, KtPlatformType platform);
  /// After the last client has gone. Waits a few seconds at most for requests that are still under way.
  static KtCODE_tag finalize();
  /// Clients are independent of each other. One that is released leaves its meeting, stops, and calls no event sink any
  /// more. Until its connection has closed, an `IAsyncRequest` or a handler of a remote pointer may still be called.
  /// Release it before `main` returns, or the others aren't told.
  static boost::shared_ptr<KtClient> createInstance();
  /// Base name of the log files that the next `initialize` opens; null for the default.
  static void logBaseFileNameChange(const char* baseName);

  virtual ~KtClient() = default;

  // ---- logic and session
  /// Starts devices, views and quality control, which a meeting needs. The arguments have no meaning. KT_FAILED when
  /// the logic runs already or a component doesn't start; then nothing has changed.
  virtual KtCODE_tag startLogic(std::intptr_t = 0, std::intptr_t = 0, std::intptr_t = 0, std::intptr_t = 0) = 0;
  virtual KtCODE_tag startLogic(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t,
                                const char* registryKey) = 0;
  /// Leaves like `leaveConferenceSync`, for as long, lets the sink hear of it, and stops the logic, which may be
  /// started again once this has returned. Waits two seconds at most for each handler that doesn't return, and for
  /// another thread's stop. Always succeeds.
  virtual KtCODE_tag stopLogic() = 0;
  /// From `beginSession` until the session, the join or the meeting has ended.
  virtual bool isBusy() const = 0;
  /// Asks the meeting service for a session; the main sink hears the answer. `token` is the invitation to one meeting,
  /// `version` the application's. KT_BAD_STATE while the client is busy.
  virtual KtCODE_tag beginSession(const char* serviceUrl, const char* token, const char* version,
                                  const char* clientUuid) = 0;
  virtual KtCODE_tag beginSession(const char* serviceUrl, const char* token, const char* version) = 0;
  /// Both join as the meeting demands, through its lobby or directly. Name and password may be null. The main sink
  /// hears the outcome; reaching the lobby may take 30 seconds, the media 60. Without `startLogic` the join fails.
  /// KT_BAD_STATE unless a session is ready.
  virtual KtCODE_tag joinToLobby(const char* displayName, const boost::shared_ptr<KtPassword_tag>& password) = 0;
  virtual KtCODE_tag joinConference(const char* displayName, const boost::shared_ptr<KtPassword_tag>& password) = 0;
  /// `leaveConferenceAsync`, then waits until the client is idle. It doesn't wait within a handler that the closing may
  /// depend on, nor longer than two seconds for such a handler on another thread. When the service doesn't answer, or
  /// the network has gone, it takes about a minute and 90 seconds at most: don't hold up a user interface with it.
  virtual void leaveConferenceSync() = 0;
  /// Ends the meeting (`onLeavedConference`), the join (`onJoinConferenceFailed`) or the session that is ready (no
  /// event). True when it called off a join that had no connection yet; the sink has then been told within this call.
  virtual bool leaveConferenceAsync() = 0;
  virtual KtCODE_tag sendInviteMail(const char* mailAddress) = 0;
  /// Calls `onClientEvent` of the main sink on this thread.
  virtual void dispatchClientEvent(int, int) = 0;
  virtual bool isGuest() const = 0;

  // ---- mute. Nothing is muted at first, so camera and microphone are sent from the join on, whatever its extension.
  // The choices outlast a meeting, and the others are told of camera and microphone. From the beginning of a
  // supervisor's session those two can't be changed; they are off in its meeting and come back afterwards. A
  // translation or transcription goes on listening to a muted microphone until `muteTranslationMicrophone`.
  virtual bool isCameraMuted() const = 0;
  virtual bool isMicrophoneMuted() const = 0;
  virtual bool isSpeakerMuted() const = 0;
  virtual void muteCamera(bool isMuted, bool = false) = 0;
  virtual void muteMicrophone(bool isMuted, bool = false) = 0;
  virtual void muteSpeaker(bool isMuted, bool = false) = 0;
  /// One picture of `size` bytes, which is copied. False when it is refused, and until `shareImageData` takes effect.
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

  // ---- meeting. A request over the signalling gives 0 when it was sent, 1 for a bad argument, 2 without a connection,
  // 3 before the meeting is established and 4 when the sending failed; one with a bool gives true for 0. Its
  // `IAsyncRequest`, which may be empty, learns the service's answer.
  /// A chat message to everybody, this client's own chat sink included: once that has it, the service has it too.
  /// `onAsyncError` tells of one that couldn't be sent, but not of one that a broken connection has lost.
  virtual void sendMessage(const char* text) = 0;
  virtual boost::shared_ptr<KtDeviceConfiguration> getDeviceConfiguration() const = 0;
  virtual int lockConference(bool lock) = 0;
  /// Removes somebody from the meeting; 18 when the roles forbid it.
  virtual int rejectParticipant(const char* participantId) = 0;
  virtual int updateConferenceName(const char* name) = 0;
  /// This and the next are empty outside a meeting, and already when one ends, before `onLeavedConference`. Records
  /// never change; ask again for newer ones.
  virtual boost::shared_ptr<const KtConferenceStatus_tag> getConferenceStatus() const = 0;
  virtual boost::shared_ptr<const KtParticipantInfo_tag> getSelfParticipant() const = 0;
  /// Copies of the others' records; an empty list outside a meeting.
  virtual boost::shared_ptr<std::vector<boost::shared_ptr<KtParticipantWrapper_tag>>> getParticipantList() const = 0;
  /// Empty for an unknown id.
  virtual boost::shared_ptr<KtParticipantWrapper_tag> getTargetParticipantData(
      const std::string& participantId) const = 0;
  virtual void reservedNoOperation() = 0;

  // ---- sharing, one thing at a time: a choice replaces the one before, or changes nothing if it is refused. The sink
  // hears of it, and of the share's end; `willStartSharingRequest` and `willStopSharingRequest` tell the meeting.
  /// Shares what `putLegacyWhiteboardImage` brings; each picture has its own size.
  virtual void shareImageData(int width, int height) = 0;
  virtual void shareAppWindow(const std::string& windowId) = 0;
  /// Nothing happens for an id that `getWindowsAndDesktops` doesn't list. `pointable` lets the others point at it,
  /// except on a Wayland desktop, where no application can put a pointer in place. To change that, share it again.
  virtual void shareSysDesktop(const std::string& desktopId, bool pointable) = 0;
  virtual void stopSharing() = 0;
  virtual int reservedOperation(int, int, int, int) = 0;
  virtual int debugSend() = 0;  ///< only writes to the log, as `workerCrashSend` does
  virtual bool isMaxParticipantsControlEnabled() const = 0;
  virtual int workerCrashSend() = 0;
  virtual boost::shared_ptr<const KtWindowsAndDesktops> getWindowsAndDesktops() const = 0;

  // ---- quality and volumes
  /// The most camera views, the own one included; 16 at first, and more aren't shown.
  virtual void setMaxParticipants(int count) = 0;
  virtual int getMaxParticipants() const = 0;
  /// Has no effect.
  virtual void setOption(int kind, int value) = 0;
  /// Whether the latest change of the camera's mute state turned a muted camera on.
  virtual bool wasCameraUnmuted() const = 0;
  /// The device's own volume, here and in the setter with an id. False for an unknown id and while the logic is
  /// stopped.
  virtual bool getMicrophoneVolume(const std::string& microphoneId, unsigned& volumePercent) const = 0;
  /// The stored volumes, 55000 at first, are only kept for the application. In a meeting they read as 0.
  virtual int getStoredMicrophoneVolume() const = 0;
  virtual bool setMicrophoneVolume(const std::string& microphoneId, unsigned volumePercent) = 0;
  /// In a meeting any volume but 0 also flips the gain control that `getVoiceProcessing` gives.
  virtual void setMicrophoneVolume(int volume) = 0;
  virtual int getSpeakerVolume() const = 0;
  /// Ignored while the media is connected.
  virtual void setSpeakerVolume(int volume) = 0;
  /// For the web requests, signalling and media connections that begin from now on. An empty address means none: the
  /// proxy settings of the environment and of the desktop aren't read. Whoever answers at the address can learn the
  /// password.
  virtual void setProxySetting(const std::string& address, int port, const std::string& id,
                               const std::string& password) = 0;
  /// The camera's picture: 0 (at first) 800x600 at 15 frames a second, 2 and 11 1280x720 at 15; at 30: 1 and 12
  /// 1280x720, 3 352x288, 10 800x450, 20 1920x1080, any other 640x360. Ignored while the meeting's administrator has
  /// fixed the bandwidth; the getter then gives the preset that follows from it.
  virtual void setVideoPreferences(int preset) = 0;
  virtual int getVideoPreferences() const = 0;
  virtual void setSelfDisplayName(const char* name) = 0;
  /// Whether the next media connection may use TCP only, as it does at first. That leads through the service's relay;
  /// most applications want false, which allows UDP as well.
  virtual void setTcpConnectionForced(bool forced) = 0;
  /// `onConferenceStatisticsNotice` comes at once and then at the last interval given, 5 seconds at first, to the main
  /// sink that was set at `startLogic`. Needs the logic started; `stopLogic` ends the notices and forgets the interval.
  virtual void startStatisticsInfo() = 0;
  virtual void startStatisticsInfo(int intervalMs) = 0;
  virtual void stopStatisticsInfo() = 0;
  /// False while the administrator has fixed the bandwidth, and for sending in a supervisor's session. While the media
  /// is connected the getters give what is in force, which the processor load may lower and a share raises; otherwise
  /// what was set, or 0.
  virtual bool setSendMaxKBPS(unsigned kbps) = 0;
  virtual unsigned getSendMaxKBPS() const = 0;
  virtual bool setRecvMaxKBPS(unsigned kbps) = 0;
  virtual unsigned getRecvMaxKBPS() const = 0;
  /// Sets the send limit by a code, whoever has fixed it, and doesn't keep it: 1, 2, 3, 4 and 6 stand for as many times
  /// 1024 kbps, 7 for 786. False for any other. `spatialLayers` has no effect.
  virtual bool setSendBandWidth(int spatialLayers, unsigned bandwidthCode) = 0;

  // ---- recording, permissions, surveys
  virtual bool requestStartRecord(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  virtual bool stopRecord(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  virtual bool cancelRecord(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  /// What this participant may do; every session fills the same object.
  virtual boost::shared_ptr<PermissionProperties> getPermissionProperties() = 0;
  /// Survey templates live on the meeting service; the main sink hears the answer to these three, or the failure.
  /// KT_FAILED outside a meeting.
  virtual KtCODE_tag getQuickEnqueteList(const KtEnqueteListFilter_tag& filter) = 0;
  virtual KtCODE_tag getQuickEnqueteDetail(const std::string& quickEnqueteID) = 0;
  virtual KtCODE_tag createQuickEnquete(const KtEnqueteInfo_tag& info, std::uint32_t attributeCount,
                                        const std::vector<std::string>& choices, bool save) = 0;
  virtual bool startEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID,
                            const KtEnqueteInfo_tag& info, std::uint32_t attributeCount,
                            const std::vector<KtEnqueteAttribute_tag>& choices) = 0;
  /// Goes to whoever started the latest survey; false when there was none.
  virtual bool answerEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID,
                             const KtEnqueteAnswer_tag& answer) = 0;
  virtual bool pauseEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID) = 0;
  virtual bool resumeEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID) = 0;
  virtual bool finishEnquete(const boost::shared_ptr<IAsyncRequest>& request, const std::string& quickEnqueteID,
                             bool needSave) = 0;
  virtual bool noticeAnswerEnquete(const boost::shared_ptr<IAsyncRequest>& request,
                                   const std::string& quickEnqueteID) = 0;
  virtual bool noticeAnswerClose(const boost::shared_ptr<IAsyncRequest>& request,
                                 const std::string& quickEnqueteID) = 0;

  // ---- views and voice
  virtual boost::shared_ptr<IVideoSubscriber> getVideoSubscriber() const = 0;
  /// A meeting begins with both on. This choice takes effect when it is made in a meeting, and whenever a microphone is
  /// selected there; that of the echo also with a speaker. It is off for both at first, and the others may then hear
  /// their own echo. May be called before `startLogic`.
  virtual void setVoiceProcessing(const VoiceProcessingSettings& settings) = 0;
  virtual boost::shared_ptr<VoiceProcessingSettings> getVoiceProcessing() const = 0;
  /// Calls a video-conference device into the meeting; `onCalloutLegacyDeviceResult` follows. `sipID` may be empty.
  /// KT_FAILED outside a meeting.
  virtual KtCODE_tag calloutLegacyDevice(const std::string& address, const std::string& type,
                                         const std::string& sipID) = 0;
  /// 0 joins as usual. Any other value switches the self view off at the join, and the remote views until the join or
  /// `setMaxParticipants`. 2 is for a client that only shares: it also gets a view of its own shared desktop.
  virtual void setJoinConferenceExtention(const int& value) = 0;
  /// The self view: 0 shown, 1 hidden, 2 shown while the camera isn't muted. Ignored with a join extension.
  virtual void setSelfViewRenderingRawFrame(const int& value) = 0;
  virtual int getSelfViewRenderingRawFrame() const = 0;
  /// Blanks, brackets, "-" and "+" are dropped, and the leading 0 of a number in country 81. Both give 0 when the
  /// request was sent, 1 for what is no number, 2 when the signalling refused.
  virtual int dialoutRequest(const boost::shared_ptr<IAsyncRequest>& request, const std::string& countryCode,
                             const std::string& phoneNumber) = 0;
  virtual int dialoutCancelRequest(const boost::shared_ptr<IAsyncRequest>& request, const std::string& countryCode,
                                   const std::string& phoneNumber) = 0;
  /// The lists come through the main sink, failures through its `onAsyncError`. False outside a meeting.
  virtual bool getVideoAddressListRequest(const std::string& sortKey, const std::string& sortType) = 0;
  virtual bool getCountryCodesListRequest(const std::string& lang) = 0;
  /// Has no effect: renderers offer every type.
  virtual void setRawFrameDataType(const int& type) = 0;

  // ---- translation
  virtual void setTranslationEventSink(const boost::weak_ptr<ITranslationEventSink>& sink) = 0;
  /// The sink that was set goes on hearing of failures, until it is replaced or destroyed.
  virtual void clearTranslationEventSink() = 0;
  /// What is said into the microphone reaches the meeting as text, translated unless `to.mCode` is empty, until it is
  /// stopped or the meeting is left. It replaces a translation that runs. An id that no microphone has is a failure;
  /// only a Japanese speaker then gets the one of that name, or else the default one. False outside a meeting.
  virtual bool startTranslation(const TranslationLanguage& from, const TranslationLanguage& to,
                                const std::string& microphoneName, const std::string& microphoneId, bool muted) = 0;
  /// With `force` other than 0 the meeting is told of it. This and the next two are false when they find nothing that
  /// has ever been started.
  virtual bool stopTranslation(int force) = 0;
  virtual bool changeTranslationMicrophone(const std::string& microphoneName, const std::string& microphoneId) = 0;
  virtual bool muteTranslationMicrophone(bool muted) = 0;
  /// 1 asks for the spoken languages, 2 for those of the translations; `onSpeechLangList` follows. Needs a session.
  virtual bool speechLangGetRequest(const std::int32_t& type) = 0;
  virtual bool transcribeOperateRequest(const boost::shared_ptr<IAsyncRequest>& request,
                                        const KtTranscribeOperate_tag& operation) = 0;
  virtual bool transcribeMessageRequest(const KtTranscribeMessage_tag& message) = 0;

  // ---- camera control, lobby, announcements
  /// Turns camera and self view off until the control is enabled again, also in later meetings. They then come back as
  /// they were, or as they were chosen meanwhile. Both give false outside a meeting and in a supervisor's.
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
  /// Whether a high processor load lowers bit rates and frame rate, as it does at first.
  virtual void changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(bool enabled) = 0;
  /// These two cap the preset of `setVideoPreferences`. They hold from `startLogic` to `stopLogic`; set them anew after
  /// each start.
  virtual void changeMaxLocalCameraResolution(unsigned width, unsigned height) = 0;
  virtual void changeMaxLocalCameraFrameRate(unsigned framesPerSecond) = 0;
  /// Every remote camera is then asked for this size instead of its view's, even where that is smaller. 0 ends it.
  virtual void changeMaxRemoteCameraViewInputFrameResolution(unsigned width, unsigned height) = 0;
  /// Reports to the audio energy sink. This and the next two give false while the logic is stopped, and `stopLogic`
  /// forgets what they chose.
  virtual bool changeIsSelfMicrophoneAudioEnergyEnabled(bool enabled) = 0;
  virtual bool getMicrophoneVoiceProcessing(const std::string& microphoneId, bool& enabled) const = 0;
  virtual bool setMicrophoneVoiceProcessing(const std::string& microphoneId, bool enabled, int mode) = 0;
};

}  // namespace ovra5
