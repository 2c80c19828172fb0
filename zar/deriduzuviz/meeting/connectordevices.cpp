// The door's operations on devices and people. The endpoint does the work; the connector keeps the log of it.
#include "zar/deriduzuviz/meeting/connector_impl.h"

namespace {

using std::chrono::nanoseconds;

/// Logs the call of an operation, and gives the endpoint, which carries it out.
DarodEndpoint& logCall(VirezIzidizira& connector, const char* operation) {
  // `operation` is the caller's `__func__`, so the line names the public function. Taken in here,
  // `__func__` would give the name of this helper for all of them.
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called", operation);
  // Read without the connector's lock, since the pointer stays the same from the moment the
  // application has its handle.
  return *connector.core->endpoint;
}

// For the operations that switch privacy. The flag given here serves the log alone, and the caller
// passes it to the endpoint once more.
DarodEndpoint& logCall(VirezIzidizira& connector, const char* operation, bool privacy) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, privacy : %s", operation, DarodBoolToString(privacy));
  return *connector.core->endpoint;
}

DarodEndpoint& logCall(VirezIzidizira& connector, const char* operation, const DarodDevice& device, std::uint32_t width,
                       std::uint32_t height, nanoseconds frameInterval) {
  // The interval is written in whole nanoseconds, so about 30 frames a second show as 33333333.
  // The cast is needed because `%lld` wants a long long, while the type behind `count()` differs
  // between platforms.
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, width : %u, height : %u, frameInterval : %lld, device : %s", operation,
          width, height, static_cast<long long>(frameInterval.count()), DarodDeviceLogName(device).c_str());
  return *connector.core->endpoint;
}

/// Remote devices are reported on the media's threads, so the first may come while the report that the media is enabled
/// still waits in the worker's queue.
bool hasMedia(VirezIzidizira& connector, const char* operation) {
  // Held while the state is read, because the worker changes the attempt under this lock.
  std::unique_lock guard(connector.core->lock);
  if (connector.core->state() == VirezIzidiziraState::EnablingMedia) return true;
  // DarodConnectorIfIn takes the same lock, and a std::mutex can't be locked twice by one thread,
  // so without this line the next one would hang.
  guard.unlock();
  // Any state but EnablingMedia and Connected ends here, with false and a complaint in the name of
  // `operation`. The answer holds for the moment of the test, as the lock isn't kept for the
  // caller.
  return DarodConnectorIfIn(*connector.core, VirezIzidiziraState::Connected, operation);
}

// Takes any device callback for which no closer overload exists, and ignores what follows the
// device, such as its state. An empty device pointer is allowed here and gives "NULL".
template <class Device, class... Rest>
std::string subjectOf(const std::shared_ptr<Device>& device, const Rest&...) {
  return device ? DarodDeviceLogName(device) : "NULL";
}

// More specialised than the template above, so it wins when the second argument is a participant.
// A device "Front" of a participant "Ann" gives "Front@Ann". The owner is dereferenced untested
// and must not be null.
template <class Device, class... Rest>
std::string subjectOf(const std::shared_ptr<Device>& device, const std::shared_ptr<DarodParticipant>& owner,
                      const Rest&...) {
  return DarodDeviceGetName(device) + '@' + DarodParticipantGetName(*owner);
}

// Not a template, so it is preferred over the first one when a participant is the only argument.
// It needs a participant that isn't null.
std::string subjectOf(const std::shared_ptr<DarodParticipant>& participant) {
  return DarodParticipantGetName(*participant);
}

/// From now on the callback first writes "VirezIzidiziraOn<kind><event> <name>".
template <class... Arguments>
void addLogLine(std::function<void(Arguments...)>& callback, const char* kind, const char* event) {
  // The capture is built before the assignment, so the application's callback has moved into
  // `listener` by the time the wrapper takes its place. `kind` and `event` are kept as bare
  // pointers and must outlive the callback, which string literals do.
  callback = [listener = std::move(callback), kind, event](Arguments... arguments) {
    ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOn%s%s %s", kind, event, subjectOf(arguments...).c_str());
    // An application may leave a callback unset. The wrapper is set even then, so the event still
    // reaches the log, and only this call is left out.
    if (listener) listener(arguments...);
  };
}

// Shared by the device kinds: wraps the callbacks in its own copy of the set, then gives that to
// the endpoint. `kind` becomes part of the logged names, so "LocalCamera" leads to
// "VirezIzidiziraOnLocalCameraAdded".
template <class Events>
bool registerEvents(VirezIzidizira& connector, const char* kind, Events events) {
  // The name is put together from `kind`, since `__func__` would be that of this template. `kind`
  // must therefore match the middle of the public function's name.
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraRegister%sEventListener called", kind);
  addLogLine(events.onAdded, kind, "Added");
  addLogLine(events.onRemoved, kind, "Removed");
  addLogLine(events.onStateUpdated, kind, "StateUpdated");
  // Decided at compile time: event sets without an `onSelected` member skip this line and still
  // compile.
  if constexpr (requires { events.onSelected; }) addLogLine(events.onSelected, kind, "Selected");
  // Must come after the wrapping, because the set is moved away here.
  return DarodEndpointRegisterEventListener(*connector.core->endpoint, std::move(events));
}

}  // namespace

// Replaces the participant callbacks in two places: in the connector, and in the room if there is
// one now. Both happen under one lock, so the worker can't change the room in between and leave it
// with the older set.
bool VirezIzidiziraRegisterParticipantEventListener(VirezIzidizira& handle, DarodParticipantEvents events) {
  logCall(handle, __func__);
  addLogLine(events.onJoined, "Participant", "Added");
  addLogLine(events.onLeft, "Participant", "Removed");
  // Writes one line for each participant shown, with its place in the list, so three of them give
  // 0, 1 and 2. An empty list writes nothing, yet the listener is told of it.
  events.onDynamicParticipantChanged = [listener = std::move(events.onDynamicParticipantChanged)](const auto& shown) {
    for (std::size_t i = 0; i < shown.size(); ++i)
      ZAR_LOG(VirezIzidiziraLog, Debug, "VirezIzidiziraOnDynamicParticipantChanged %zu - %s", i,
              DarodParticipantGetName(*shown[i]).c_str());
    if (listener) listener(shown);
  };
  // Wrapped by hand, as this event is logged at the Debug level and `addLogLine` writes at Info.
  // `loudest` is dereferenced for its name and so must not be null.
  events.onLoudestParticipantChanged = [listener = std::move(events.onLoudestParticipantChanged)](const auto& loudest) {
    ZAR_LOG(VirezIzidiziraLog, Debug, "VirezIzidiziraOnLoudestParticipantChanged %s",
            DarodParticipantGetName(*loudest).c_str());
    if (listener) listener(loudest);
  };
  // Built before the lock is taken, to keep the allocation out of it. From here on `events` is
  // moved from, and the set is read through `kept`.
  auto kept = std::make_shared<const DarodParticipantEvents>(std::move(events));

  DarodConnector& connector = *handle.core;
  std::shared_ptr<const void> replaced;  // like `kept` in the end, it is dropped after the lock
  // Declared last, so it is destroyed first: the lock is free again before `replaced` and `kept`
  // let go of the old callbacks. Those may own objects of the application whose destructors call
  // the connector, which would hang if the lock were still held.
  const std::lock_guard guard(connector.lock);
  // Without an attempt, or with one that has no room, only the connector's own set changes.
  if (connector.attempt && connector.attempt->room)
    replaced = DarodRoomRegisterParticipantEventListener(*connector.attempt->room, *kept);
  // After the swap `kept` holds the previous set, which goes when the function returns.
  connector.participantEvents.swap(kept);
  return true;
}

bool VirezIzidiziraRegisterCallEventListener(VirezIzidizira& connector, DarodCallEvents events) {
  logCall(connector, __func__);
  // What the registration gives back lives until the end of this function, which takes no
  // connector lock itself. The return value is true in each case and says nothing about an earlier
  // listener.
  const auto replaced = DarodCallsRegisterListener(*connector.core->calls, std::move(events));
  return true;
}

// The state of the connector isn't tested here. `calls` is made together with the connector, so it
// is there before the first connect call too, and its answer is passed on as it is.
bool VirezIzidiziraAcceptCall(VirezIzidizira& connector, const std::string& callId) {
  logCall(connector, __func__);
  return DarodCallsAccept(*connector.core->calls, callId);
}

bool VirezIzidiziraEndCall(VirezIzidizira& connector, const std::string& callId) {
  logCall(connector, __func__);
  return DarodCallsEnd(*connector.core->calls, callId);
}

bool VirezIzidiziraReportLocalParticipantOnJoined(VirezIzidizira& connector, bool report) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, reportLocalParticipant : %s", __func__, DarodBoolToString(report));
  // The flag is written under the connector's lock, and only while no connect call is under way. A
  // connector without an attempt counts as Ready, so this works before the first connect call and
  // again after the last has finished.
  return DarodConnectorIfIn(*connector.core, VirezIzidiziraState::Ready, __func__,
                            [&] { connector.core->reportLocalParticipantOnJoined = report; });
}

bool VirezIzidiziraRegisterLocalCameraEventListener(VirezIzidizira& connector,
                                                    DarodLocalDeviceEvents<DarodLocalCamera> events) {
  return registerEvents(connector, "LocalCamera", std::move(events));
}

bool VirezIzidiziraRegisterLocalMicrophoneEventListener(VirezIzidizira& connector,
                                                        DarodLocalDeviceEvents<DarodLocalMicrophone> events) {
  return registerEvents(connector, "LocalMicrophone", std::move(events));
}

bool VirezIzidiziraRegisterLocalSpeakerEventListener(VirezIzidizira& connector,
                                                     DarodLocalDeviceEvents<DarodLocalSpeaker> events) {
  return registerEvents(connector, "LocalSpeaker", std::move(events));
}

bool VirezIzidiziraRegisterLocalMonitorEventListener(VirezIzidizira& connector,
                                                     DarodLocalDeviceEvents<DarodLocalMonitor> events) {
  return registerEvents(connector, "LocalMonitor", std::move(events));
}

bool VirezIzidiziraRegisterLocalWindowShareEventListener(VirezIzidizira& connector,
                                                         DarodLocalDeviceEvents<DarodLocalWindowShare> events) {
  return registerEvents(connector, "LocalWindowShare", std::move(events));
}

bool VirezIzidiziraRegisterVirtualVideoSourceEventListener(VirezIzidizira& connector,
                                                           DarodVirtualVideoSourceEvents events) {
  // It comes with every frame, so it is only set when the application has a callback for it.
  if (events.onBufferReleased) {
    // `listener` is called without a test, because the condition above has found it set. Whatever
    // follows the source is passed on as it came, and only the source's name is logged, at the
    // Debug level.
    events.onBufferReleased = [listener = std::move(events.onBufferReleased)](const auto& source, auto... buffer) {
      ZAR_LOG(VirezIzidiziraLog, Debug, "VirezIzidiziraOnVirtualVideoSourceExternalMediaBufferReleased %s",
              DarodVirtualVideoSourceGetName(*source).c_str());
      listener(source, buffer...);
    };
  }
  // Adds the log lines for the other events and leaves `onBufferReleased` alone, so that one had
  // to be wrapped before the set is moved.
  return registerEvents(connector, "VirtualVideoSource", std::move(events));
}

bool VirezIzidiziraRegisterRemoteCameraEventListener(VirezIzidizira& connector,
                                                     DarodRemoteDeviceEvents<DarodRemoteCamera> events) {
  // Registering for remote devices isn't tied to a state, unlike the remote frame listeners below,
  // so an application can do it before it connects.
  return registerEvents(connector, "RemoteCamera", std::move(events));
}

bool VirezIzidiziraRegisterRemoteWindowShareEventListener(VirezIzidizira& connector,
                                                          DarodRemoteDeviceEvents<DarodRemoteWindowShare> events) {
  return registerEvents(connector, "RemoteWindowShare", std::move(events));
}

bool VirezIzidiziraRegisterLocalCameraFrameListener(VirezIzidizira& connector,
                                                    DarodLocalFrameListener<DarodLocalCamera> listener,
                                                    const std::shared_ptr<DarodLocalCamera>& camera,
                                                    std::uint32_t width, std::uint32_t height,
                                                    nanoseconds frameInterval) {
  // `logCall` writes the line and supplies the endpoint as the first argument. C++ doesn't fix the
  // order in which arguments are evaluated, so `logCall` must not use `listener`, which is moved
  // in the same call.
  return DarodEndpointRegisterLocalFrameListener(logCall(connector, __func__, camera, width, height, frameInterval),
                                                 std::move(listener), camera, width, height, frameInterval);
}

bool VirezIzidiziraUnregisterLocalCameraFrameListener(VirezIzidizira& connector,
                                                      const std::shared_ptr<DarodLocalCamera>& camera) {
  return DarodEndpointUnregisterFrameListener(logCall(connector, __func__), camera);
}

bool VirezIzidiziraRegisterLocalMonitorFrameListener(VirezIzidizira& connector,
                                                     DarodLocalFrameListener<DarodLocalMonitor> listener,
                                                     const std::shared_ptr<DarodLocalMonitor>& monitor,
                                                     std::uint32_t width, std::uint32_t height,
                                                     nanoseconds frameInterval) {
  return DarodEndpointRegisterLocalFrameListener(logCall(connector, __func__, monitor, width, height, frameInterval),
                                                 std::move(listener), monitor, width, height, frameInterval);
}

bool VirezIzidiziraUnregisterLocalMonitorFrameListener(VirezIzidizira& connector,
                                                       const std::shared_ptr<DarodLocalMonitor>& monitor) {
  return DarodEndpointUnregisterFrameListener(logCall(connector, __func__), monitor);
}

bool VirezIzidiziraRegisterLocalWindowShareFrameListener(VirezIzidizira& connector,
                                                         DarodLocalFrameListener<DarodLocalWindowShare> listener,
                                                         const std::shared_ptr<DarodLocalWindowShare>& window,
                                                         std::uint32_t width, std::uint32_t height,
                                                         nanoseconds frameInterval) {
  return DarodEndpointRegisterLocalFrameListener(logCall(connector, __func__, window, width, height, frameInterval),
                                                 std::move(listener), window, width, height, frameInterval);
}

bool VirezIzidiziraUnregisterLocalWindowShareFrameListener(VirezIzidizira& connector,
                                                           const std::shared_ptr<DarodLocalWindowShare>& window) {
  return DarodEndpointUnregisterFrameListener(logCall(connector, __func__), window);
}

bool VirezIzidiziraRegisterRemoteCameraFrameListener(VirezIzidizira& connector,
                                                     DarodRemoteFrameListener<DarodRemoteCamera> listener,
                                                     const std::shared_ptr<DarodRemoteCamera>& camera,
                                                     std::uint32_t width, std::uint32_t height,
                                                     nanoseconds frameInterval) {
  // The state is tested first, and `&&` stops there if it doesn't fit: then neither the "called"
  // line is written nor the endpoint reached. A local camera has no such test, as it exists
  // without a meeting.
  return hasMedia(connector, __func__) &&
         DarodEndpointRegisterRemoteFrameListener(logCall(connector, __func__, camera, width, height, frameInterval),
                                                  std::move(listener), camera, width, height, frameInterval);
}

bool VirezIzidiziraUnregisterRemoteCameraFrameListener(VirezIzidizira& connector,
                                                       const std::shared_ptr<DarodRemoteCamera>& camera) {
  // Tied to the same two states as the registration. In any other state it returns false and the
  // endpoint isn't asked.
  return hasMedia(connector, __func__) && DarodEndpointUnregisterFrameListener(logCall(connector, __func__), camera);
}

bool VirezIzidiziraRegisterRemoteWindowShareFrameListener(VirezIzidizira& connector,
                                                          DarodRemoteFrameListener<DarodRemoteWindowShare> listener,
                                                          const std::shared_ptr<DarodRemoteWindowShare>& window,
                                                          std::uint32_t width, std::uint32_t height,
                                                          nanoseconds frameInterval) {
  return hasMedia(connector, __func__) &&
         DarodEndpointRegisterRemoteFrameListener(logCall(connector, __func__, window, width, height, frameInterval),
                                                  std::move(listener), window, width, height, frameInterval);
}

bool VirezIzidiziraUnregisterRemoteWindowShareFrameListener(VirezIzidizira& connector,
                                                            const std::shared_ptr<DarodRemoteWindowShare>& window) {
  return hasMedia(connector, __func__) && DarodEndpointUnregisterFrameListener(logCall(connector, __func__), window);
}

bool VirezIzidiziraRegisterLocalMicrophoneEnergyListener(VirezIzidizira& connector,
                                                         DarodLocalMicrophoneEnergyListener listener) {
  return DarodEndpointRegisterLocalMicrophoneEnergyListener(logCall(connector, __func__), std::move(listener));
}

bool VirezIzidiziraUnregisterLocalMicrophoneEnergyListener(VirezIzidizira& connector) {
  // There is no separate call for removal: a null listener, given to the same endpoint function,
  // takes the place of the old one.
  return DarodEndpointRegisterLocalMicrophoneEnergyListener(logCall(connector, __func__), nullptr);
}

bool VirezIzidiziraSelectLocalCamera(VirezIzidizira& connector, const std::shared_ptr<DarodLocalCamera>& camera) {
  // The pointer is passed on untested, so the endpoint decides what an empty one means.
  return DarodEndpointSelectLocalCamera(logCall(connector, __func__), camera);
}

bool VirezIzidiziraSelectDefaultCamera(VirezIzidizira& connector) {
  return DarodEndpointSelectDefaultCamera(logCall(connector, __func__));
}

bool VirezIzidiziraSetCameraPrivacy(VirezIzidizira& connector, bool privacy) {
  return DarodEndpointSetCameraPrivacy(logCall(connector, __func__, privacy), privacy);
}

bool VirezIzidiziraSelectLocalMicrophone(VirezIzidizira& connector,
                                         const std::shared_ptr<DarodLocalMicrophone>& microphone) {
  return DarodEndpointSelectLocalMicrophone(logCall(connector, __func__), microphone);
}

bool VirezIzidiziraSelectDefaultMicrophone(VirezIzidizira& connector) {
  return DarodEndpointSelectDefaultMicrophone(logCall(connector, __func__));
}

bool VirezIzidiziraSetMicrophonePrivacy(VirezIzidizira& connector, bool privacy) {
  // `privacy` is given twice, once for the log line and once for the endpoint. The connector keeps
  // no copy of it.
  return DarodEndpointSetMicrophonePrivacy(logCall(connector, __func__, privacy), privacy);
}

bool VirezIzidiziraSelectLocalSpeaker(VirezIzidizira& connector, const std::shared_ptr<DarodLocalSpeaker>& speaker) {
  return DarodEndpointSelectLocalSpeaker(logCall(connector, __func__), speaker);
}

bool VirezIzidiziraSelectDefaultSpeaker(VirezIzidizira& connector) {
  return DarodEndpointSelectDefaultSpeaker(logCall(connector, __func__));
}

bool VirezIzidiziraSetSpeakerPrivacy(VirezIzidizira& connector, bool privacy) {
  return DarodEndpointSetSpeakerPrivacy(logCall(connector, __func__, privacy), privacy);
}

bool VirezIzidiziraSelectLocalMonitorAdvanced(VirezIzidizira& connector,
                                              const std::shared_ptr<DarodLocalMonitor>& monitor,
                                              const DarodShareOptions& options) {
  // Goes to the endpoint directly, without a "called" line from here.
  return DarodEndpointSelectLocalMonitorAdvanced(*connector.core->endpoint, monitor, options);
}

bool VirezIzidiziraSelectLocalWindowShareAdvanced(VirezIzidizira& connector,
                                                  const std::shared_ptr<DarodLocalWindowShare>& window,
                                                  const DarodShareOptions& options) {
  return DarodEndpointSelectLocalWindowShareAdvanced(*connector.core->endpoint, window, options);
}

bool VirezIzidiziraCreateVirtualVideoSource(VirezIzidizira& connector, DarodVirtualVideoSourceType type,
                                            const std::string& id, const std::string& name) {
  // The type is logged as its number, and the cast makes it the int that `%d` expects.
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, DarodVirtualVideoSourceType : %d, id : %s, name : %s", __func__,
          static_cast<int>(type), id.c_str(), name.c_str());
  return DarodEndpointCreateVirtualVideoSource(*connector.core->endpoint, type, id, name);
}

bool VirezIzidiziraDestroyVirtualVideoSource(VirezIzidizira& connector,
                                             const std::shared_ptr<DarodVirtualVideoSource>& source) {
  // Written before the endpoint is asked, so the id and name are in the log even if it refuses.
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, virtaul video source id : %s, virtaul video source name : %s", __func__,
          DarodDeviceGetId(source).c_str(), DarodDeviceGetName(source).c_str());
  return DarodEndpointDestroyVirtualVideoSource(*connector.core->endpoint, source);
}

bool VirezIzidiziraSelectVirtualSourceWindowShare(VirezIzidizira& connector,
                                                  const std::shared_ptr<DarodVirtualVideoSource>& source) {
  return DarodEndpointSelectVirtualSourceWindowShare(logCall(connector, __func__), source);
}
