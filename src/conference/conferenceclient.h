// The signalling session of a meeting: what keeps a participant in it, and everything that isn't media.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "ktlite/asyncrequest.h"
#include "ktlite/eventsinks.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"
#include "src/conference/iconferenceclienteventsink.h"
#include "src/conference/isharingrequests.h"
#include "src/conference/results.h"

namespace picojson {
class value;
}

namespace ovra5 {

class Clock;
class SignallingSession;
namespace core::network::utilities {
class WebsocketClient;
}

/// Serves one meeting after another. Callable from any thread; events go to the sinks (weak references) on the
/// connection's thread.
///
/// An `int` that an operation returns is a signalling::Result. A request gives Done when it was sent, BadArgument,
/// NoConnection, WrongStatus while the session isn't established, or SendFailed (also reported by `onAsyncError`).
/// Operations that know more results say so. The request object learns the service's answer; it may be empty, and it is
/// released unanswered when the session ends.
class ConferenceClient : public ISharingRequests {
 public:
  using Request = boost::shared_ptr<IAsyncRequest>;
  using MakeWebsocketClient =
      std::function<std::shared_ptr<core::network::utilities::WebsocketClient>(bool logsInAtProxy)>;

  ConferenceClient();
  ConferenceClient(MakeWebsocketClient makeWebsocketClient, std::shared_ptr<Clock> clock);
  /// Ends the connection without telling the sinks.
  ~ConferenceClient() override;
  ConferenceClient(const ConferenceClient&) = delete;
  ConferenceClient& operator=(const ConferenceClient&) = delete;

  void setEventSink(const boost::weak_ptr<IConferenceClientEventSink>& sink);
  void setChatEventSink(const boost::weak_ptr<IChatEventSink>& sink);
  void clearChatEventSink();
  /// For connections opened from now on; an empty address means no proxy.
  void setProxySetting(const std::string& address, int port, const std::string& user, const std::string& password);

  // ---- connection. Further results: SessionExists, AddressRefused, ProxyAddressRefused, ProxyLoginRefused. After Done
  // the sink hears of the session's end exactly once. `displayName` is percent-encoded already.
  int connect(const std::string& uri, const std::string& token, const std::string& conferenceId,
              const std::string& participantId, const std::string& displayName);
  int connectToLobby(const std::string& uri, const std::string& token, const std::string& conferenceId,
                     const std::string& displayName, const std::string& joinBySelf);
  /// Leaves; the sink is told of the end. CloseDeferred: the connection is still being opened.
  int close();
  // These two only write to the log.
  int debugSend();
  int workerCrashSend();

  // ---- joining and lobby
  /// After admission from the lobby, when the media connection is up. Further result: NotInLobby.
  int onConferenceJoindRequest(const std::string& participantId);
  int acceptJoinConference(const Request& request, const KtJoinParticipantResult_tag& answer);
  /// Removes somebody from the meeting. TargetIsSupervisor: a staff member may not.
  int rejectParticipant(const std::string& participantId);

  // ---- state. Empty before the meeting is joined; what is returned never changes.
  boost::shared_ptr<const KtConferenceStatus_tag> getConferenceStatus() const;
  std::vector<boost::shared_ptr<const KtParticipantInfo_tag>> getParticipantList() const;  ///< the others
  boost::shared_ptr<const KtParticipantInfo_tag> getSelfParticipant() const;
  boost::shared_ptr<const KtParticipantInfo_tag> getTargetParticipantData(const std::string& participantId) const;

  // ---- meeting
  int lockConference(bool lock);
  int updateConferenceName(const std::string& name);
  int participantRemoteMuteRequest(const Request& request, const KtRemoteMuteRequest_tag& mute);
  int sendMessage(const std::string& dest, const std::string& text);  ///< chat; "all" reaches everybody
  /// A message of the caller's making; `data` is an object. Needs a connection but not an established session.
  int sendMessageToConference(const std::string& event, const std::string& from, const std::string& dest,
                              const std::string& conference, const picojson::value& data);
  int dialoutRequest(const Request& request, const std::string& phoneNumber);
  int dialoutCancelRequest(const Request& request, const std::string& phoneNumber);

  // ---- recording
  int requestStartRecord(const Request& request);
  int stopRecord(const Request& request);
  int cancelRecord(const Request& request);

  // ---- surveys
  int startEnquete(const Request& request, const std::string& quickEnqueteID, const KtEnqueteInfo_tag& info,
                   std::uint32_t attributeCount, const std::vector<KtEnqueteAttribute_tag>& choices);
  int answerEnquete(const Request& request, const std::string& dest, const std::string& quickEnqueteID,
                    const KtEnqueteAnswer_tag& answer);
  int pauseEnquete(const Request& request, const std::string& quickEnqueteID);
  int resumeEnquete(const Request& request, const std::string& quickEnqueteID);
  int finishEnquete(const Request& request, const std::string& quickEnqueteID, bool needSave);
  int noticeAnswerEnquete(const Request& request, const std::string& quickEnqueteID);
  int noticeAnswerClose(const Request& request, const std::string& quickEnqueteID);

  // ---- transcription
  int transcribeMessageRequest(const DovanTransMessageRequestInfo_tag& message);
  int transcribeOperateRequest(const Request& request, const DovanTransOperateRequestInfo_tag& operation);

  // ---- shares
  int willStartSharingRequest(const Request& request, const std::string& displayName, SharingType type,
                              bool overlayCursor);
  int willStopSharingRequest(const Request& request, const std::string& displayName, SharingType type);
  /// After a gap: tells the end of the last share again, unless the service has answered that or another share began.
  /// None can begin meanwhile, since the end would come after it.
  void repeatSharingEnd();
  int getPublishListRequest(const Request& request, const std::vector<DovanPublishSharingState_tag>& shares) override;
  int startDesktopSharing(const std::string& sharingURI, std::uint32_t width, std::uint32_t height, bool pointable);
  int stopDesktopSharing(const std::string& sharingURI);

  // Further results: NoDesktopTo… when nobody shares that desktop, PointingNotAllowed when its sharer forbids it.
  int requestRemotePointing(const Request& request, const std::string& sharingURI) override;
  int remotePointing(const Request& request, const std::string& sharingURI,
                     const KtRemotePointing_tag& position) override;
  int releaseRemotePointing(const Request& request, const std::string& sharingURI) override;
  int showOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) override;
  int moveOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) override;
  int hideOverlayCursorRequest(const Request& request) override;

 private:
  const std::shared_ptr<SignallingSession> session_;  // handlers and timers refer to it weakly
};

}  // namespace ovra5
