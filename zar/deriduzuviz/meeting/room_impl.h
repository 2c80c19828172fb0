#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <set>

#include "base/zartask/notifier.h"
#include "zar/deriduzuviz/meeting/lowbandwidth.h"
#include "zar/deriduzuviz/meeting/room.h"
#include "zar/deriduzuviz/meeting/roomstate.h"
#include "zar/deriduzuviz/meeting/videoslots.h"
#include "zar/deriduzuviz/meeting/workertimer.h"
#include "zar/deriduzuviz/participants/localrenderer.h"
#include "zar/deriduzuviz/participants/roomorcall.h"

struct DarodRoom final : DarodConference, DarodRoomOrCall, std::enable_shared_from_this<DarodRoom> {
  using Participant = std::shared_ptr<DarodParticipant>;

  explicit DarodRoom(DarodRoomSetup setup);

  void selectionChanged(const DarodSelectedDevices& selection) override;
  void settingsChanged(const DarodConferenceSettings& changed) override;
  bool requestToSpeak() override;
  bool requestToResumeVideo() override;
  void remoteVideoSourcesCounted(std::size_t count) override;

  std::shared_ptr<ZarLocalSource> createLocalSource(ZarLocalSourceSetUp setUp) override;
  std::shared_ptr<ZarResourceManager> resourceManager() override;
  void remoteDeviceEvent(const DarodDevice& device, const Participant& participant, DarodDeviceState change) override;
  void remoteAudioLevel(const Participant& participant, const std::shared_ptr<DarodRemoteMicrophone>& microphone,
                        std::int32_t energy) override;
  void updateStaticSourceCount(bool increment) override;
  void updateDynamicSources() override;
  void unprocessedAudioCodecChosen(bool isOpus) override;
  void showSlotWithoutParameters(std::uint32_t slot) override;
  void hideSlot(std::uint32_t slot) override;
  void updateGenerationStats(std::uint32_t slot, bool enabled) override;

  bool isClosed() {
    const std::lock_guard guard(lock);
    return closed;
  }

  /// Under `lock`.
  template <class Events, class Callback, class... Arguments>
  void report(const DarodListener<Events>& to, Callback Events::*callback, Arguments... arguments) {
    if (!closed) to.report(DarodEndpointGetReportQueue(*endpoint), callback, std::move(arguments)...);
  }
  template <class Callback, class... Arguments>
  void lockAndReport(Callback DarodRoomEvents::*callback, Arguments... arguments) {
    const std::lock_guard guard(lock);
    report(listener, callback, std::move(arguments)...);
  }

  // These never change once it is constructed.
  const std::shared_ptr<DarodEndpoint> endpoint;
  const std::shared_ptr<ZarWorker> worker;
  const std::shared_ptr<ovra5::Clock> clock;
  const std::shared_ptr<ZarRoomMembership> membership;
  const DarodRoomUser user;
  const bool reportLocalParticipantOnJoined;
  const std::shared_ptr<DarodAttachments> attachments;
  std::shared_ptr<ZarRoom> media;
  std::shared_ptr<DarodRemoteRenderer> remoteRenderer;
  std::shared_ptr<DarodRemoteSpeaker> remoteSpeaker;

  // Only the worker changes these.
  std::atomic<DarodRoomState> state = DarodRoomState::Creating;
  std::optional<DarodRoomOwnerEvents> ownerEvents;  ///< until it is terminated
  std::vector<ZarLocalConnection> connections;
  DarodConferenceSettings settings;
  std::optional<DarodRoomConferenceMode> conferenceMode;
  std::deque<std::string> handsToDismiss;  ///< the request for the first has been sent
  DarodRoomConnectionProperties connectionProperties;
  std::optional<DarodRoomLowBwMonitor> lowBwMonitor;
  bool isLowBw = false;
  DarodWorkerTimer lowBwTimer, statisticsTimer, showTimer;

  std::mutex lock;
  ZarNotifier outbox;  ///< keeps what the renderer and the router hear of the slots in order
  bool closed = false;
  DarodListener<DarodRoomEvents> listener;
  DarodListener<DarodParticipantEvents> participantListener;
  ZarReflectorContext route;
  std::string callId;
  std::set<std::string> ownerIds;  ///< of participants or of their users, as the service names them
  std::shared_ptr<ZarStatisticsWindow> statisticsWindow;
  std::map<std::string, Participant> participants;
  std::set<Participant> announced, recorders;  ///< the first were reported as joined
  std::set<Participant> people;                ///< whoever came as no recorder stays when he begins to record
  bool unprocessedAudioSupported = true, unprocessedAudioStarted = false;

  DarodRoomSlots<Participant> slots;
  DarodParticipants shownParticipants;
  std::vector<DarodParticipantGenerationStats> generationStats, selectedSourceStats;
  std::shared_ptr<DarodLocalRenderer> dynamicRenderer;  ///< null without a view
  std::uint32_t maxVideoSources, constrainedVideoSources, staticSources = 0;
  DarodRoomShowThrottle showThrottle{DarodRoomShowThrottle::Kind::WindowSize};
};

/// Each fills the callbacks of its subject.
void DarodRoomWireParticipants(const std::shared_ptr<DarodRoom>& room, ZarRoomCallbacks& callbacks);
void DarodRoomWireVideo(const std::shared_ptr<DarodRoom>& room, ZarRoomCallbacks& callbacks);
void DarodRoomWireControl(const std::shared_ptr<DarodRoom>& room, ZarRoomCallbacks& callbacks);

DarodParticipants DarodRoomGetParticipants_(DarodRoom& room);
/// Null when there is none.
std::shared_ptr<DarodParticipant> DarodRoomFindPresenter(DarodRoom& room);

/// Shows those who are selected in this view from now on; null in none. False when it is the present one. Otherwise the
/// caller still has to tell the view who is selected, once that has its participants.
bool DarodRoomSetDynamicLocalRenderer(DarodRoom& room, const std::shared_ptr<DarodLocalRenderer>& renderer);

// On the worker.
void DarodRoomApplyBitRates(DarodRoom& room);
void DarodRoomApplySourceLimits(DarodRoom& room);
void DarodRoomConfigureLowBw(DarodRoom& room);
/// Also gives the pictures back.
void DarodRoomStopLowBw(DarodRoom& room);
void DarodRoomOnProperties(DarodRoom& room, const ZarRoomProperties& properties);
void DarodRoomUpdateSharingAllowed(DarodRoom& room);
/// Now, and again every ten seconds.
void DarodRoomSendStatistics(DarodRoom& room);
void DarodRoomStatisticsSourceStart(DarodRoom& room);
void DarodRoomStatisticsSourceStop(DarodRoom& room);

// ---- Called by tests alone ----

/// On the worker.
void DarodRoomSetShowThrottle(DarodRoom& room, DarodRoomShowThrottle::Kind kind);
