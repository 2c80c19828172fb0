/*
 * Runs a call with one peer: it ties the media call, the endpoint and the devices of both sides
 * together. Callbacks of the media call drive it: an answer creates the remote renderer and
 * speaker, an added participant becomes the peer, and an end tears everything down. Its state goes
 * from Calling to Entered to Ended, or directly to Ended, and never back. Shared members are
 * copied or moved out under the lock and used after it is released, because the objects that are
 * called may call back. The handle that callers get ends the call when it is dropped.
 */
#include "zar/deriduzuviz/endpoint/call.h"

#include <mutex>
#include <utility>

#include "base/zartask/handle.h"
#include "base/zartask/whilealive.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/participant.h"
#include "zar/deriduzuviz/participants/remoterenderer.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"
#include "zar/records/media/framerate.h"

struct DarodCall final : DarodConference, DarodRoomOrCall, std::enable_shared_from_this<DarodCall> {
  using Connect = std::function<std::vector<ZarLocalConnection>()>;

  // The endpoint must not be null, as its clock is fetched here; DarodCallConstruct checks that
  // beforehand.
  DarodCall(const std::shared_ptr<DarodEndpoint>& endpoint, std::string id, bool signedInWithTenantToken)
      : id(std::move(id)),
        endpoint(endpoint),
        clock(DarodEndpointGetClock(*endpoint)),
        signedInWithTenantToken(signedInWithTenantToken) {}

  void selectionChanged(const DarodSelectedDevices& selection) override {
    DarodAttachmentsSetSelection(*attachments, selection);
  }

  std::shared_ptr<ZarLocalSource> createLocalSource(ZarLocalSourceSetUp setUp) override {
    // A copy that keeps the media call alive while it is used. Null until DarodCallConstruct has
    // stored it.
    const auto call = read(media);
    return call ? ZarCallCreateLocalSource(*call, std::move(setUp)) : nullptr;
  }

  std::shared_ptr<ZarResourceManager> resourceManager() override {
    const auto call = read(media);
    if (!call) return nullptr;
    // Points to the manager but shares ownership of the media call, so the manager stays valid for
    // as long as somebody holds the result.
    return {call, &ZarClientMediaSessionGetResourceManager(ZarCallGetMediaSession(*call))};
  }

  void remoteDeviceEvent(const DarodDevice& device, const std::shared_ptr<DarodParticipant>& participant,
                         DarodDeviceState deviceState) override {
    DarodAttachmentsOnRemoteDeviceEvent(*attachments, device, deviceState);
    if (const auto to = endpoint.lock())
      DarodEndpointOnRemoteDeviceEvent_(*to, device, nullptr, participant, deviceState);
  }

  void remoteAudioLevel(const std::shared_ptr<DarodParticipant>& participant,
                        const std::shared_ptr<DarodRemoteMicrophone>& microphone, std::int32_t energy) override {
    if (const auto to = endpoint.lock()) DarodEndpointPostRemoteAudioLevel_(*to, participant, microphone, energy);
  }

  void updateStaticSourceCount(bool increment) override {
    std::unique_lock guard(lock);
    // The count is unsigned, so taking one from zero would wrap round to a huge number. From 1,
    // the first decrement gives 0; a second leaves 0 and logs the warning.
    if (increment || staticSources != 0) {
      increment ? ++staticSources : --staticSources;
      return;
    }
    guard.unlock();
    ZAR_LOG(DeridUzuvizLog, Warning, "Currently static source count is invalid");
  }

  void onAnswered() {
    log("DarodCallSetState_ DAROD_CALL_Entered");
    // Made before the lock is taken. If the call turns out not to be waiting any more, both are
    // simply dropped.
    const auto newRenderer = DarodRemoteRendererConstruct(id, weak_from_this());
    const auto newSpeaker = DarodRemoteSpeakerConstruct(id, weak_from_this());
    {
      const std::lock_guard guard(lock);
      // Lets the first answer through and ignores a repeated one, or one that comes after the end.
      if (state != DarodCallState::Calling) return;
      state = DarodCallState::Entered;
      renderer = newRenderer;
      speaker = newSpeaker;
    }
    DarodAttachmentsSetDestination(*attachments, newRenderer, newSpeaker);
  }

  void onPeerCreated(const std::shared_ptr<ZarRemoteParticipant>& remote) {
    log("DarodCallPeerCreatedCallback");
    // Declared before the guard: after the swap it holds the former peer, which is then destroyed
    // without the lock.
    auto participant = DarodParticipantConstruct(remote, weak_from_this(), clock, signedInWithTenantToken);
    const std::lock_guard guard(lock);
    // After the end nobody would drop the peer again, so a late one isn't stored.
    if (state != DarodCallState::Ended) peer.swap(participant);
  }

  void dropPeer() {
    std::unique_lock guard(lock);
    // Leaves the member null, so when both the removal of the participant and the end of the call
    // get here, the second finds nothing to do.
    const auto participant = std::move(peer);
    guard.unlock();
    if (!participant) return;
    log("DarodCallPeerDestroyedCallback");
    // Done without the lock, since the devices may report back to this call while they are being
    // disabled.
    DarodParticipantDisableDevices(*participant);
  }

  void end() {
    std::unique_lock guard(lock);
    // Both the media call and the dropped handle can end the call, even at the same time; the
    // exchange lets just the first go on.
    if (std::exchange(state, DarodCallState::Ended) == DarodCallState::Ended) return;
    const auto oldRenderer = std::move(renderer);
    const auto oldSpeaker = std::move(speaker);
    // Has to happen before dropPeer, which takes the same non-recursive mutex.
    guard.unlock();
    log("DarodCallSetState_ DAROD_CALL_Ended");
    dropPeer();
    DarodAttachmentsClose(*attachments);
    if (oldRenderer) DarodFarEndDisable(DarodFarEndOf(*oldRenderer));
    if (oldSpeaker) DarodFarEndDisable(DarodFarEndOf(*oldSpeaker));
    // Last, so the endpoint still knows the call while its devices are being shut down.
    if (const auto from = endpoint.lock()) DarodEndpointRemoveConference(*from, *this);
  }

  bool prepareMedia(Connect make) {
    // Runs the caller's function without the lock. It must not be empty, as calling an empty
    // std::function throws.
    const auto connections = make();
    std::unique_lock guard(lock);
    // Kept because onNetworkChanged calls it again to learn the new addresses. It is stored even
    // if preparing the media fails.
    connect = std::move(make);
    const auto call = media;
    guard.unlock();
    return call && ZarCallPrepareMedia(*call, connections);
  }

  void onNetworkChanged() {
    const auto make = read(connect);
    // Empty until prepareMedia has been called; a network change before that has no effect.
    const auto connections = make ? make() : std::vector<ZarLocalConnection>();
    // Just the first connection's addresses are passed on, so the order in which the function
    // returns them matters.
    if (const auto call = read(media); call && !connections.empty())
      ZarCallSetLocalAddresses(*call, connections.front().addresses);
  }

  void log(const std::string& what) const {
    ZAR_LOG(DeridUzuvizLog, Info, "%s %p %s", what.c_str(), static_cast<const void*>(this), id.c_str());
  }

  template <class Value>
  Value read(const Value& member) const {
    const std::lock_guard guard(lock);
    return member;
  }

  const std::string id;
  const std::weak_ptr<DarodEndpoint> endpoint;
  const std::shared_ptr<ovra5::Clock> clock;
  const bool signedInWithTenantToken;
  // Exists from the beginning and is never exchanged, so it is used without a null check or the
  // lock.
  const std::shared_ptr<DarodAttachments> attachments = DarodAttachmentsConstruct(false);

  // Guards the members below. Those above are const and need no lock.
  mutable std::mutex lock;
  std::shared_ptr<ZarCall> media;
  Connect connect;
  DarodCallState state = DarodCallState::Calling;
  std::shared_ptr<DarodParticipant> peer;
  std::shared_ptr<DarodRemoteRenderer> renderer;
  std::shared_ptr<DarodRemoteSpeaker> speaker;
  unsigned staticSources = 0;
};

namespace {

/// At the size that its renderers have.
void showSized(const ZarVideoSinkConfiguration& configuration) {
  // The cast relies on the owner of these sinks being a remote source. It is held weakly and may
  // be gone, in which case nothing is requested.
  const auto source = std::static_pointer_cast<ZarRemoteSource>(configuration.owner.lock());
  ZarShowRequest request{.size = {{configuration.width, configuration.height}}};
  // Left unset if the interval yields no frame rate, so the request then names just the size.
  if (const auto frameRate = ZarFrameRateOf(configuration.frameInterval)) request.frameRate = frameRate;
  if (source) ZarRemoteSourceShow(*source, request);
}

ZarCallCallbacks callbacksOf(const std::shared_ptr<DarodEndpoint>& endpoint, const std::shared_ptr<DarodCall>& call,
                             std::function<void(ZarCallEndReason)> ended) {
  // The call owns the media call, which gets these callbacks. They go through ZarWhileAlive
  // because a strong pointer to the call in them would form a cycle.
  ZarCallCallbacks callbacks;
  callbacks.answered = ZarWhileAlive(call, [](DarodCall& self) { self.onAnswered(); });
  callbacks.ended = ZarWhileAlive(call, [ended = std::move(ended)](DarodCall& self, ZarCallEndReason reason) {
    // Indexed by the value of the reason, so the order has to match the enumeration: value 3 is
    // logged as ParticipantBusy.
    constexpr const char* kReasons[] = {"Ended",           "ConnectionFailed",    "ConnectionLost",
                                        "ParticipantBusy", "ParticipantRejected", "ParticipantEnded",
                                        "MiscError"};
    // A value beyond the table isn't logged, but still ends the call below.
    if (const auto index = static_cast<std::size_t>(reason); index < std::size(kReasons))
      self.log(std::string("DarodCallOnEndedCallback DAROD_CALLENDREASON_") + kReasons[index]);
    // Comes before the caller's function, which therefore finds the state Ended and the peer gone.
    self.end();
    if (ended) ended(reason);
  });
  callbacks.participantAdded =
      ZarWhileAlive(call, [](DarodCall& self, const auto& remote) { self.onPeerCreated(remote); });
  callbacks.participantRemoved = ZarWhileAlive(call, [](DarodCall& self, const auto&) { self.dropPeer(); });
  callbacks.networkChanged = ZarWhileAlive(call, [](DarodCall& self) { self.onNetworkChanged(); });
  callbacks.resources.sinkConfig = showSized;
  DarodEndpointRouteMediaCallbacks(endpoint, callbacks);
  return callbacks;
}

}  // namespace

std::shared_ptr<DarodCall> DarodCallConstruct(const std::shared_ptr<DarodEndpoint>& endpoint,
                                              std::shared_ptr<ZarUserMediaEndpoint> media,
                                              std::shared_ptr<ZarCallSignalling> signalling,
                                              bool signedInWithTenantToken,
                                              std::function<void(ZarCallEndReason)> ended) {
  if (!endpoint || !signalling) return nullptr;
  // Reads the contact's id now, because the signalling is moved away in the next statement.
  auto call = std::make_shared<DarodCall>(endpoint, signalling->remoteContact().id, signedInWithTenantToken);
  auto mediaCall =
      ZarCallConstruct(std::move(media), std::move(signalling), callbacksOf(endpoint, call, std::move(ended)));
  // The call hasn't been added to the endpoint yet, so there is nothing to undo.
  if (!mediaCall) return nullptr;
  {
    // The callbacks are already in place and may be reading this member on another thread.
    const std::lock_guard guard(call->lock);
    call->media = std::move(mediaCall);
  }
  call->log("DarodCallConstruct");
  // Only after the media call is stored, so the endpoint never gets a call without one.
  DarodEndpointAddConference(*endpoint, call);
  // Ended here and not in the destructor: its devices hold the call weakly, and still have to reach it meanwhile.
  return ZarHandleConstruct(call, [](DarodCall& ending) {
    // Does nothing if the call has ended already, for instance because the peer hung up.
    ending.end();
    ending.log("DarodCallDestruct");
  });
}

bool DarodCallPrepareMedia(DarodCall& call, DarodCall::Connect connect) {
  return call.prepareMedia(std::move(connect));
}

std::string DarodCallGetId(const DarodCall& call) { return call.id; }
// A snapshot taken under the lock, like the three others here; the state may have moved on by the
// time the caller looks at it.
DarodCallState DarodCallGetState(const DarodCall& call) { return call.read(call.state); }
std::shared_ptr<DarodParticipant> DarodCallGetPeer(const DarodCall& call) { return call.read(call.peer); }
unsigned DarodCallGetStaticSourceCount(const DarodCall& call) { return call.read(call.staticSources); }
