// One meeting that the user takes part in: its way from entering to media and back, its participants and their
// pictures, moderation, chat and statistics.
//
//   Create … onCreated -> Enter … onEntered -> AcquireMediaRoute … onMediaRouteAcquired -> EnableMedia … onMediaEnabled
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/client/clientroom.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"
#include "zar/deriduzuviz/meeting/messages.h"
#include "zar/deriduzuviz/meeting/tenant.h"

struct DarodRoom;
struct ZarStatisticsWindow;

enum class DarodRoomConferenceMode { Lobby, Lecture, Group };
enum class DarodRoomRecordingState { NotRecording, RecordingPaused, Recording };

struct DarodRoomConnectionProperties {
  std::string roomName{};
  DarodRoomRecordingState recordingState{};
  bool isWebcasting = false, isRoomLocked = false, hasModeratorPin = false, hasRoomPin = false;

  bool operator==(const DarodRoomConnectionProperties&) const = default;
};

enum class DarodRoomFavoriteResult {
  OK,
  NoResponse,
  OutOfResources,
  Unauthorized,
  NotAcceptable,
  Conflict,
  MiscLocalError,
  MiscRemoteError,
};

struct DarodRoomResources {
  std::uint32_t cpuEncode = 0, cpuDecode = 0, bandwidthSend = 0, bandwidthReceive = 0;  ///< percent
};

/// The answers to the owner's requests, and the ends that come unasked. All are required, and come on the worker.
struct DarodRoomOwnerEvents {
  std::function<void(ZarRoomCreateResult)> onCreated{};
  std::function<void()> onEntered{};
  std::function<void(ZarRoomEnterFailure)> onEnterFailed{};
  std::function<void(ZarRoomExitReason)> onExited{};
  std::function<void()> onMediaRouteAcquired{};
  std::function<void()> onMediaEnabled{};
  /// After either of these two, media may be made again, beginning with the route.
  std::function<void(ZarRoomMediaFailReason)> onMediaFailed{};
  std::function<void(ZarRoomMediaDisableReason)> onMediaDisabled{};
};

/// What happens in the meeting. Any may be empty. They come on the endpoint's report queue, until the room is closed.
struct DarodRoomEvents {
  using Participant = const std::shared_ptr<DarodParticipant>&;

  std::function<void(Participant host, bool joined)> onConferenceHostStatusChanged{};
  std::function<void(bool hasRecorder)> onRecorderInCall{};
  std::function<void(DarodRoomConferenceMode)> onConferenceModeChanged{};
  std::function<void(Participant presenterOrNull)> onPresenterChanged{};
  std::function<void(const std::vector<std::shared_ptr<DarodParticipant>>&)> onHandRaised{};
  std::function<void(const DarodRoomConnectionProperties&)> onConnectionPropertiesChanged{};
  std::function<void(const ZarRoomProperties&)> onRoomPropertiesChanged{};
  std::function<void(const DarodRoomModerationCommand&)> onModerationCommandReceived{};
  std::function<void(Participant orNull, const DarodRoomModerationOutcome&)> onModerationResult{};
  std::function<void(Participant senderOrNull, const ZarChatMessage&)> onMessageReceived{};
  /// The server has passed on what this user has written.
  std::function<void(const ZarChatMessage&)> onMessageAcknowledged{};
  std::function<void(Participant reader, std::int64_t messageId)> onMessageRead{};
  std::function<void(Participant, ZarChatActivity)> onMessageTypingIndication{};
  std::function<void(const std::string& subject)> onSetSubject{};
  std::function<void(ZarRoomDeleteResult)> onDeleteResult{};
  std::function<void(const std::string& invitee, ZarRoomInviteResult)> onInviteResult{};
  std::function<void(bool added, DarodRoomFavoriteResult)> onFavoriteResult{};
  std::function<void(const DarodRoomResources&)> onAvailableResourcesChanged{};
  std::function<void(std::uint32_t)> onMaxRemoteSourcesChanged{};
  std::function<void(const ZarTransportError&)> onTransportError{};
  std::function<void(bool paused)> onEncoderPausedOnLowBw{};
  std::function<void(bool)> onUnprocessedAudioSupportChanged{}, onUnprocessedAudioStarted{};
};

/// What a room needs of the user who is signed in.
struct DarodRoomUser {
  std::shared_ptr<ZarUserMediaEndpoint> mediaEndpoint{};
  DarodTenantCapabilities tenant{};
  bool isTenantTokenLogin = false;
  /// The connections by which media takes this route.
  std::function<std::vector<ZarLocalConnection>(const ZarReflectorContext&)> createMediaConnections{};
  /// For the conference server, every ten seconds; empty when it takes none. On the endpoint's task thread, as the
  /// next.
  std::function<void(const ZarReflectorContext&, const std::string& name, const std::string& text)> sendStatistics{};
  std::function<void(const std::string& document)> sendStatisticsEvent{};
};

struct DarodRoomSetup {
  std::shared_ptr<DarodEndpoint> endpoint{};
  std::shared_ptr<ZarWorker> worker{};
  std::shared_ptr<ZarRoomMembership> membership{};
  DarodRoomUser user{};
  DarodRoomOwnerEvents ownerEvents{};
  DarodRoomEvents events{};
  std::uint32_t maxVideoSources = 16;
  bool reportLocalParticipantOnJoined = false;
};

// ---- on the worker. A request answers whether it was taken; after a refusal all is as it was.

/// Null when its media session can't be made.
std::shared_ptr<DarodRoom> DarodRoomConstruct(DarodRoomSetup setup);

enum class DarodRoomOrigin {
  Known,    ///< the service has it, and is asked for its properties
  New,      ///< the service is asked to make it
  Address,  ///< there is nothing to ask
};
bool DarodRoomCreate(DarodRoom& room, DarodRoomOrigin origin);

bool DarodRoomEnter(DarodRoom& room, const std::optional<ZarSecretText>& pin);
bool DarodRoomAcquireMediaRoute(DarodRoom& room);
/// Whether it has a route by which no media have been enabled yet, so that only that is left to do.
bool DarodRoomHasMediaRoute(const DarodRoom& room);
bool DarodRoomEnableMedia(DarodRoom& room);
bool DarodRoomDisableMedia(DarodRoom& room);
bool DarodRoomLeave(DarodRoom& room);

/// The meeting is over for the application, while the leaving may take its time: nothing is sent any more, the remote
/// devices are reported removed, and nothing else is reported.
void DarodRoomClose(DarodRoom& room);
/// Closes it, and ends media and membership at once. No step is answered any more.
void DarodRoomTerminate(DarodRoom& room);

// ---- on any thread

/// The listener first hears of the others who are there. Gives back the one before, to be dropped under no lock.
[[nodiscard]] std::shared_ptr<const void> DarodRoomRegisterParticipantEventListener(DarodRoom& room,
                                                                                    DarodParticipantEvents events);

DarodRoomStats DarodRoomGetStats(DarodRoom& room);

// ---- Called by tests alone ----

/// A moderator's answer to somebody who has raised a hand. One request goes out after the other; what has become of
/// each comes as `onModerationResult`. On the worker.
void DarodRoomDismissRaisedHand(DarodRoom& room, const std::shared_ptr<DarodParticipant>& participant);

/// It has one while its media is enabled, hidden until `ZarStatisticsWindowShow`. On any thread.
std::shared_ptr<ZarStatisticsWindow> DarodRoomGetStatisticsWindow(DarodRoom& room);
