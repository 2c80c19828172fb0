#include "zar/deriduzuviz/meeting/room.h"

#include <algorithm>

#include "base/bytes/base64.h"
#include "base/bytes/random.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/reasons.h"
#include "zar/deriduzuviz/meeting/room_impl.h"
#include "zar/deriduzuviz/meeting/worker.h"
#include "zar/deriduzuviz/participants/remoterenderer.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"

namespace {

using State = DarodRoomState;
using Event = DarodRoomStateEvent;

/// What a media session has while nobody limits it.
constexpr std::uint32_t kUnlimitedBitRate = 100'000'000;

void trace(DarodRoom& room, const char* what, const char* detail = "") {
  ZAR_LOG(DeridUzuvizLog, Info, "%s%s %p %s", what, detail, static_cast<void*>(&room),
          room.membership->roomKey().c_str());
}

void setSending(DarodRoom& room, bool sending) {
  DarodAttachmentsSetDestination(*room.attachments, sending ? room.remoteRenderer : nullptr,
                                 sending ? room.remoteSpeaker : nullptr);
}

void setState(DarodRoom& room, State state) {
  const State before = room.state.exchange(state);
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomSetState, state : %s, room : %p, room id : %s", DarodRoomStateToString(state),
          static_cast<void*>(&room), room.membership->roomKey().c_str());
  state == State::MediaEnabled ? DarodRoomStatisticsSourceStart(room) : DarodRoomStatisticsSourceStop(room);
  if (DarodRoomStateIsSending(before) == DarodRoomStateIsSending(state)) return;

  setSending(room, DarodRoomStateIsSending(state));
  std::string callId;
  if (DarodRoomStateIsSending(state)) {
    callId = ZarBase64Encode(ZarRandomBytes(15));
    std::ranges::replace(callId, '+', '-');
    std::ranges::replace(callId, '/', '_');
  } else {
    room.statisticsTimer.clear();
  }
  const std::lock_guard guard(room.lock);
  room.callId = callId;
}

/// False when the event has no meaning now.
bool advance(DarodRoom& room, Event event) {
  const auto step = room.ownerEvents ? DarodRoomStepOn(room.state, event) : std::nullopt;
  if (step) setState(room, step->next);
  return step.has_value();
}

template <class Ask>
bool request(DarodRoom& room, const char* name, Event event, Ask ask) {
  trace(room, name);
  const State before = room.state;
  if (!advance(room, event)) return false;
  if (ask()) return true;
  setState(room, before);
  return false;
}

/// The owner may terminate the room from within the callback, which destroys `room.ownerEvents`. So a copy is called.
template <class Callback, class... Arguments>
void answer(DarodRoom& room, Callback DarodRoomOwnerEvents::*event, Arguments... arguments) {
  if (room.ownerEvents) Callback((*room.ownerEvents).*event)(arguments...);
}

void onCreated(DarodRoom& room, ZarRoomCreateResult result) {
  trace(room, "VorizUzavRoomCreatedCallback");
  if (result == ZarRoomCreateResult::Ok) {
    if (!advance(room, Event::Created)) return;
    ZarClientMediaSession& session = ZarRoomGetMediaSession(*room.media);
    const DarodTenantCapabilities& tenant = room.user.tenant;
    for (const auto& [type, dscp] :
         {std::pair(ZarMediaType::Audio, tenant.mediaAudio), std::pair(ZarMediaType::Video, tenant.mediaVideo),
          std::pair(ZarMediaType::Application, tenant.mediaData)}) {
      if (dscp) ZarClientMediaSessionSetQos(session, type, {.socket = static_cast<int>(*dscp)});
    }
    ZarClientMediaSessionSetOpusSettings(
        session, {DarodEndpointGetAudioPacketInterval(), DarodEndpointGetAudioPacketLossPercentage(),
                  DarodEndpointGetAudioBitrateMultiplier()});
    DarodRoomApplyBitRates(room);
    DarodEndpointAddConference(*room.endpoint, room.shared_from_this());
  }
  answer(room, &DarodRoomOwnerEvents::onCreated, result);
}

void onPropertiesFetched(DarodRoom& room, const std::optional<ZarRoomProperties>& properties,
                         ZarRoomGetPropertiesResult result) {
  if (result != ZarRoomGetPropertiesResult::Ok) {
    ZAR_LOG(DeridUzuvizLog, Error, "VorizUzavRoomConstructFromPropertiesCallback failed. Result = %d",
            static_cast<int>(result));
    return onCreated(room, ZarRoomCreateResult::MiscLocalError);
  }
  if (properties) DarodRoomOnProperties(room, *properties);
  onCreated(room, ZarRoomCreateResult::Ok);
}

void onEntered(DarodRoom& room) {
  trace(room, "DarodRoomOnEnteredCallback");
  if (advance(room, Event::Entered)) answer(room, &DarodRoomOwnerEvents::onEntered);
}

void onEnterFailed(DarodRoom& room, ZarRoomEnterFailure failure) {
  trace(room, "DarodRoomOnEnterFailedCallback ", DarodReasonOf(failure).name);
  answer(room, &DarodRoomOwnerEvents::onEnterFailed, failure);
}

void onExited(DarodRoom& room, ZarRoomExitReason reason) {
  trace(room, "DarodRoomOnExitedCallback ", DarodReasonOf(reason).name);
  if (advance(room, Event::Exited)) answer(room, &DarodRoomOwnerEvents::onExited, reason);
}

void onRouteAcquired(DarodRoom& room, const ZarReflectorContext& context) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomOnMediaReflectorAcquired: reflector %s confId %s", context.address.c_str(),
          context.conferenceId.c_str());
  if (!advance(room, Event::RouteAcquired)) {
    ZAR_LOG(DeridUzuvizLog, Error,
            "DarodRoomOnMediaReflectorAcquiredCallback Invalid State, room : %p, room id : %s, state %s ",
            static_cast<void*>(&room), room.membership->roomKey().c_str(), DarodRoomStateToString(room.state));
    return;
  }
  {
    const std::lock_guard guard(room.lock);
    room.route = context;
  }
  room.connections = room.user.createMediaConnections(context);
  ZarRoomStartGathering(*room.media, room.connections);  // on failure, enabling the media tries again and reports
  answer(room, &DarodRoomOwnerEvents::onMediaRouteAcquired);
}

void onNetworkChanged(DarodRoom& room) {
  std::unique_lock guard(room.lock);
  const ZarReflectorContext route = room.route;
  guard.unlock();
  if (room.connections.empty()) return;  // there is no route yet
  room.connections = room.user.createMediaConnections(route);
  ZarRoomSetLocalAddresses(*room.media, room.connections.front().addresses);
}

void onMediaEnabled(DarodRoom& room) {
  if (!advance(room, Event::MediaEnabled)) return;
  DarodRoomApplySourceLimits(room);
  DarodRoomApplyBitRates(room);
  room.unprocessedAudioCodecChosen(true);
  answer(room, &DarodRoomOwnerEvents::onMediaEnabled);
  DarodRoomSendStatistics(room);
}

void onMediaFailed(DarodRoom& room, ZarRoomMediaFailReason reason) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomOnMediaFailed, failReason : %s, room : %p, room id : %s",
          DarodReasonOf(reason).name, static_cast<void*>(&room), room.membership->roomKey().c_str());
  if (advance(room, Event::MediaFailed)) answer(room, &DarodRoomOwnerEvents::onMediaFailed, reason);
}

void onMediaDisabled(DarodRoom& room, ZarRoomMediaDisableReason reason) {
  trace(room, "DarodRoomOnMediaDisabled ", DarodReasonOf(reason).name);
  DarodEndpointResetAudioDevices_(*room.endpoint);
  if (advance(room, Event::MediaDisabled)) answer(room, &DarodRoomOwnerEvents::onMediaDisabled, reason);
}

/// A silent router won't confirm the end of the media, so that isn't waited for.
void onWatchdogExpired(DarodRoom& room, ZarWatchdogKind kind) {
  const auto reason = kind == ZarWatchdogKind::Membership ? ZarRoomMediaDisableReason::SignalingConnectionLost
                                                          : ZarRoomMediaDisableReason::MediaConnectionLost;
  ZAR_LOG(DeridUzuvizLog, Debug, "DarodRoomOnWatchdogExpiredCallback %p Status %s", static_cast<void*>(&room),
          DarodReasonOf(reason).name);
  if (request(room, "DarodRoomDisableMedia", Event::WatchdogExpired, [&] { return ZarRoomDisableMedia(*room.media); }))
    answer(room, &DarodRoomOwnerEvents::onMediaDisabled, reason);
}

void onSettingsChanged(DarodRoom& room, const DarodConferenceSettings& settings) {
  if (room.isClosed()) return;
  const DarodConferenceSettings before = std::exchange(room.settings, settings);
  if (settings.maxSendBitRate != before.maxSendBitRate || settings.maxReceiveBitRate != before.maxReceiveBitRate)
    DarodRoomApplyBitRates(room);
  if (settings.lowBandwidth != before.lowBandwidth) DarodRoomConfigureLowBw(room);
}

/// In any state: a moderator's pause outlasts a reconnection, so the user must be able to end it during one.
bool requestToResume(DarodFarEnd& farEnd) { return !DarodFarEndIsPaused(farEnd) || DarodFarEndResume(farEnd); }

}  // namespace

DarodRoom::DarodRoom(DarodRoomSetup setup)
    : endpoint(std::move(setup.endpoint)),
      worker(std::move(setup.worker)),
      clock(DarodEndpointGetClock(*endpoint)),
      membership(std::move(setup.membership)),
      user(std::move(setup.user)),
      reportLocalParticipantOnJoined(setup.reportLocalParticipantOnJoined),
      attachments(DarodAttachmentsConstruct(true)),
      ownerEvents(std::move(setup.ownerEvents)),
      lowBwTimer(clock, worker),
      statisticsTimer(clock, worker),
      showTimer(clock, worker),
      maxVideoSources(setup.maxVideoSources),
      constrainedVideoSources(maxVideoSources) {
  static_cast<void>(listener.replace(std::move(setup.events)));
}

void DarodRoom::settingsChanged(const DarodConferenceSettings& changed) {
  DarodOnWorker(shared_from_this(), onSettingsChanged)(changed);
}

bool DarodRoom::requestToSpeak() { return requestToResume(DarodFarEndOf(*remoteSpeaker)); }
bool DarodRoom::requestToResumeVideo() { return requestToResume(DarodFarEndOf(*remoteRenderer)); }

std::shared_ptr<ZarLocalSource> DarodRoom::createLocalSource(ZarLocalSourceSetUp setUp) {
  return ZarRoomCreateLocalSource(*media, std::move(setUp));
}

std::shared_ptr<ZarResourceManager> DarodRoom::resourceManager() {
  return {media, &ZarClientMediaSessionGetResourceManager(ZarRoomGetMediaSession(*media))};
}

void DarodRoomApplyBitRates(DarodRoom& room) {
  const auto limit = [](std::uint32_t own, std::optional<std::uint32_t> tenants) {
    return own != kDarodNoBitRateLimit ? own : tenants.value_or(kUnlimitedBitRate);
  };
  const DarodTenantCapabilities& tenant = room.user.tenant;
  ZarClientMediaSessionSetMaxSendBandwidth(
      ZarRoomGetMediaSession(*room.media),
      limit(DarodEndpointGetMaxSendBitRate(*room.endpoint), tenant.maxSendBandWidth));
  ZarRoomSetMaxReceiveBandwidth(*room.media,
                                limit(DarodEndpointGetMaxReceiveBitRate(*room.endpoint), tenant.maxRecvBandWidth));
}

std::shared_ptr<DarodRoom> DarodRoomConstruct(DarodRoomSetup setup) {
  if (!setup.membership) return nullptr;
  const auto room = std::make_shared<DarodRoom>(std::move(setup));

  ZarRoomCallbacks callbacks;
  callbacks.created = DarodOnWorker(room, onCreated);
  callbacks.entered = DarodOnWorker(room, onEntered);
  callbacks.enterFailed = DarodOnWorker(room, onEnterFailed);
  callbacks.exited = DarodOnWorker(room, onExited);
  callbacks.reflectorAcquired = DarodOnWorker(room, onRouteAcquired);
  callbacks.mediaEnabled = DarodOnWorker(room, onMediaEnabled);
  callbacks.mediaEnableFailed = DarodOnWorker(room, onMediaFailed);
  callbacks.mediaDisabled = DarodOnWorker(room, onMediaDisabled);
  callbacks.watchdogExpired = DarodOnWorker(room, onWatchdogExpired);
  callbacks.networkChanged = DarodOnWorker(room, onNetworkChanged);
  DarodRoomWireParticipants(room, callbacks);
  DarodRoomWireVideo(room, callbacks);
  DarodRoomWireControl(room, callbacks);
  DarodEndpointRouteMediaCallbacks(room->endpoint, callbacks);

  room->remoteRenderer = DarodRemoteRendererConstruct(room->membership->roomKey(), room);
  room->remoteSpeaker = DarodRemoteSpeakerConstruct(room->membership->roomKey(), room);
  room->media = ZarRoomConstruct(room->user.mediaEndpoint, room->membership, std::move(callbacks));
  if (!room->media) return nullptr;

  DarodRoomSetDynamicLocalRenderer(*room, DarodEndpointGetDefaultRenderer_(*room->endpoint));
  trace(*room, "DarodRoomConstructFromId");
  return room;
}

bool DarodRoomCreate(DarodRoom& room, DarodRoomOrigin origin) {
  const auto self = room.shared_from_this();
  if (origin == DarodRoomOrigin::New) return room.membership->createRoom();
  if (origin == DarodRoomOrigin::Known) return room.membership->getProperties(DarodOnWorker(self, onPropertiesFetched));
  DarodOnWorker(self, onCreated)(ZarRoomCreateResult::Ok);
  return true;
}

bool DarodRoomEnter(DarodRoom& room, const std::optional<ZarSecretText>& pin) {
  return request(room, "DarodRoomEnter", Event::Enter, [&] { return ZarRoomEnter(*room.media, pin); });
}

bool DarodRoomAcquireMediaRoute(DarodRoom& room) {
  if (request(room, "DarodRoomAcquireMediaRoute", Event::AcquireRoute,
              [&] { return ZarRoomGetReflector(*room.media); }))
    return true;
  ZAR_LOG(DeridUzuvizLog, Error,
          "DarodRoomAcquireMediaRoute Failed to Acquire Reflector, room : %p, room id : %s, state : %s ",
          static_cast<void*>(&room), room.membership->roomKey().c_str(), DarodRoomStateToString(room.state));
  return false;
}

bool DarodRoomHasMediaRoute(const DarodRoom& room) { return room.state == State::MediaRouteAcquired; }

bool DarodRoomEnableMedia(DarodRoom& room) {
  return request(room, "DarodRoomEnableMedia", Event::EnableMedia,
                 [&] { return ZarRoomEnableMedia(*room.media, room.connections); });
}

bool DarodRoomDisableMedia(DarodRoom& room) {
  return request(room, "DarodRoomDisableMedia", Event::DisableMedia, [&] { return ZarRoomDisableMedia(*room.media); });
}

bool DarodRoomLeave(DarodRoom& room) {
  if (DarodRoomStateIsSending(room.state)) DarodRoomDisableMedia(room);
  return request(room, "DarodRoomLeave", Event::Leave, [&] { return room.membership->leave(); });
}

void DarodRoomClose(DarodRoom& room) {
  {
    const std::lock_guard guard(room.lock);
    if (std::exchange(room.closed, true)) return;
  }
  DarodRoomStopLowBw(room);  // the view outlives the meeting
  room.statisticsTimer.clear();
  room.showTimer.clear();
  DarodRoomStatisticsSourceStop(room);
  DarodFarEndDisable(DarodFarEndOf(*room.remoteRenderer));
  DarodFarEndDisable(DarodFarEndOf(*room.remoteSpeaker));
  for (const auto& participant : DarodRoomGetParticipants_(room)) DarodParticipantDisableDevices(*participant);
  DarodAttachmentsClose(*room.attachments);
  DarodEndpointRemoveConference(*room.endpoint, room);
  DarodEndpointSetSharingAllowed_(*room.endpoint, true);
}

void DarodRoomTerminate(DarodRoom& room) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomTerminate");
  DarodRoomClose(room);
  room.ownerEvents.reset();
  room.state = State::Exited;
  ZarRoomTerminate(*room.media);
  room.connections.clear();
}
