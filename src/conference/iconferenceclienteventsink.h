// What the meeting's signalling session reports to the client that owns it. Called on the session's receiving thread,
// except that a request that can't be sent reports on its caller's thread.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/eventsinks.h"
#include "src/conference/remotedesktopinfo.h"

namespace ovra5 {

class IConferenceClientEventSink {
 public:
  virtual ~IConferenceClientEventSink() = default;

  /// Reports an event: sink.tell(&IConferenceClientEventSink::onStartSharing, share). Events that the client doesn't
  /// use itself go straight to the application: sink.tell(&IClientEventSink::onPastTimeStart).
  template <class... Parameters, class... Arguments>
  void tell(void (IConferenceClientEventSink::*event)(Parameters...), const Arguments&... arguments) {
    (this->*event)(arguments...);
  }
  template <class... Parameters, class... Arguments>
  void tell(void (IClientEventSink::*event)(Parameters...), const Arguments&... arguments) {
    tellApplication([&](IClientEventSink& application) { (application.*event)(arguments...); });
  }
  /// Does nothing when the meeting that this sink was made for is over, or the application has no sink.
  virtual void tellApplication(const std::function<void(IClientEventSink&)>& event) = 0;

  /// Every join and, before the meeting's list, whoever is left out of it: the statistics must know whom not to show.
  virtual void onParticipantInfoReceived(const KtParticipantInfo_tag& participant) = 0;
  virtual void onParticipantJoined(const KtParticipantInfo_tag& participant) = 0;
  virtual void onParticipantLeft(const KtParticipantInfo_tag& participant) = 0;
  virtual void onJoinedConferenceFail(const KtErrorInfo_tag& reason) = 0;
  virtual void onJoinedConference(const KtJoinedConferenceInfo_tag& info) = 0;
  virtual void onLeavedConference(const KtErrorInfo_tag& reason) = 0;
  /// Somebody has left without an `onParticipantLeft`: either during a lost connection, which the application learns
  /// from the list of `onReconnectConference`, or as a participant whom this client may not see.
  virtual void onParticipantGone(const KtParticipantInfo_tag& participant) = 0;
  virtual void onReconnectConference(const KtJoinedConferenceInfo_tag& info) = 0;
  virtual void onSetOverTimeCountTimer(unsigned secondsSinceEnd) = 0;
  virtual void onCancelOverTimeCountTimer() = 0;
  virtual void onStartDesktopSharing(const std::string& participantId,
                                     const boost::shared_ptr<const RemoteDesktopInfo>& desktop) = 0;
  virtual void onStopDesktopSharing(const std::string& sharingURI) = 0;
  virtual void onRequestRemotePointing(const std::string& participantId, const std::string& displayName) = 0;
  virtual void onReleaseRemotePointing(const std::string& participantId) = 0;
  virtual void onRemotePointing(const std::string& participantId, const KtSize_tag& size,
                                const KtPoint_tag& position) = 0;
  virtual void onEnqueteQuestionStart(const std::string& starterId, const std::string& quickEnqueteID,
                                      const KtEnqueteInfo_tag& info, int choiceCount,
                                      const std::vector<KtEnqueteAttributeLabel_tag>& choices, int paused) = 0;
  virtual void onEnqueteAnswerResume(const std::string& quickEnqueteID) = 0;
  virtual void onConferenceOpen() = 0;  ///< the meeting connection (not the lobby's) is open
  /// False ends the join; the sink has then reported why.
  virtual bool onSetSpecifiedBandwidthByAdmin(const KtSpecifiedBandwidth_tag& bandwidth) = 0;
  virtual void onJoinToLobbySuccess() = 0;
  virtual void connectToDarodConferenceByLobbyConnect(const std::string& token) = 0;  ///< admitted from the lobby
  virtual void onStartSharing(const DovanPublishSharingState_tag& share) = 0;
  virtual void onStopSharing(const DovanPublishSharingState_tag& share) = 0;
  virtual void onCurrentPublishList(const std::vector<DovanPublishSharingState_tag>& shares) = 0;
  virtual void onRemoteMuteOperation(const KtRemoteMuteOperation_tag& operation) = 0;
  virtual void onShowOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) = 0;
  virtual void onMoveOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) = 0;
  virtual void onHideOverlayCursor(const std::string& participantId) = 0;
};

}  // namespace ovra5
