// A frame listener is a virtual renderer that shows one device.
#include <algorithm>
#include <utility>

#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/participants/localrenderer.h"

namespace {

using Callback = std::shared_ptr<const std::function<void(const DarodVideoFrame&)>>;

/// The present callback, under a lock of its own: frames take no other lock of the endpoint's.
class Slot {
 public:
  // Returns a copy of the pointer, so a frame under delivery keeps its function alive even if
  // exchange() replaces it meanwhile, and the function itself runs without this lock.
  Callback get() const {
    const std::lock_guard guard(lock_);
    return callback_;
  }

  // Hands the previous callback back instead of destroying it under the lock. Its callers move it
  // into a job for the notifier. A null callback ends delivery.
  Callback exchange(Callback callback) {
    const std::lock_guard guard(lock_);
    return std::exchange(callback_, std::move(callback));
  }

 private:
  mutable std::mutex lock_;
  Callback callback_;
};

/// A device that has come back with another handle is the same.
using Key = std::pair<DarodDeviceType, std::string>;

Key keyOf(const DarodDevice& device) { return {DarodDeviceGetType(device), DarodDeviceGetId(device)}; }

}  // namespace

// Ties one device to a virtual renderer and to the slot with its present callback. The renderer's
// frame function holds the slot and the gate but not this object, which owns the renderer: holding
// it would close a cycle of shared pointers, and neither would be destroyed.
struct DarodFrameListener {
  // The key is read from the parameter before that is moved into the member. This holds because
  // key is declared before device: members are initialized in the order of their declaration, not
  // of this list.
  DarodFrameListener(DarodDevice device, std::shared_ptr<ZarCallbackGate> gate)
      : key(keyOf(device)), device(std::move(device)) {
    const auto deliver = [slot = slot, gate = std::move(gate)](const auto&, const ZarVideoFrame& frame) {
      const auto callback = slot->get();
      // Null once endListeners() has emptied the slot: frames that still come while the device
      // waits to be detached stop here.
      if (!callback) return;
      // The pass belongs to the if statement, so it is held until the callback returns. Without a
      // pass the frame is dropped.
      if (const auto pass = gate->enter()) (*callback)(DarodVideoFrame(frame));
    };
    // The parameter of the same name has been moved from by now, hence this->.
    const auto id = DarodDeviceGetId(this->device);
    renderer = DarodLocalRendererConstructVirtual(id, id, {.onFrame = deliver});
  }

  const Key key;
  const DarodDevice device;
  const std::shared_ptr<Slot> slot = std::make_shared<Slot>();
  std::shared_ptr<DarodLocalRenderer> renderer;
};

namespace {

/// With the lock held. No frame is delivered from here on, although the device is detached later, by a queued call.
void endListeners(DarodEndpoint& endpoint, auto fits) {
  std::erase_if(endpoint.frameListeners, [&](const std::shared_ptr<DarodFrameListener>& listener) {
    if (!fits(*listener)) return false;
    // The job owns the listener and its dropped callback, so both outlive the removal from the
    // list, and the application's function isn't destroyed here with the lock held.
    endpoint.notifier.post([listener, dropped = listener->slot->exchange(nullptr)] {
      DarodDeviceRemoveFromLocalRenderer(listener->device, listener->renderer);
    });
    return true;
  });
}

// Local devices count while they are in the selection, remote ones while the endpoint can find
// them.
bool isThere(DarodEndpoint& endpoint, const DarodDevice& device) {
  return endpoint.selection.has(device) || DarodEndpointFindRemoteDevice(endpoint, device);
}

// Both register functions end here. False means that no listener was touched: there is no device,
// the endpoint has a composite view, or it doesn't know the device. True means that the listener
// is entered; the device is attached by a posted job, whose result isn't passed back.
bool listen(DarodEndpoint& endpoint, const DarodDevice& device, std::function<void(const DarodVideoFrame&)> onFrame,
            ZarVideoSize size, std::chrono::nanoseconds frameInterval) {
  if (DarodDeviceIsNone(device)) return false;
  if (endpoint.hasView) {
    ZAR_LOG(DeridUzuvizLog, Warning,
            "DarodEndpointRegister%sFrameListener %s Composite renderer is already set by DarodEndpointConstruct, can "
            "not render individual streams",
            DarodDeviceKindName(device).c_str(), DarodDeviceLogName(device).c_str());
    return false;
  }
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointRegister%sFrameListener %s", DarodDeviceKindName(device).c_str(),
          DarodDeviceLogName(device).c_str());
  // Made before locking, so that no renderer is built under the endpoint's lock. If the device
  // already has a listener this one goes unused, and being declared before the guard it is
  // destroyed after unlocking.
  const auto fresh = std::make_shared<DarodFrameListener>(device, endpoint.applicationGate);
  const auto callback = std::make_shared<Callback::element_type>(std::move(onFrame));

  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  // Checked under the lock that also covers the changes below. A refusal leaves the earlier
  // listeners as they were.
  if (!isThere(endpoint, device)) return false;
  // Ends the listener of an earlier handle of this device. One with the very same handle is
  // spared, so that the search below can find and reuse it.
  endListeners(endpoint, [&](const auto& other) { return other.key == fresh->key && other.device != device; });
  // The same device keeps its stream: a camera goes on capturing, and a sender is asked only for the new size.
  auto& listeners = endpoint.frameListeners;
  const auto kept = std::ranges::find(listeners, device, &DarodFrameListener::device);
  const auto listener = kept != listeners.end() ? *kept : listeners.emplace_back(fresh);
  // A kept listener has its new callback at once, while size and interval follow with the job, and
  // only if the device could be added to the renderer. The replaced callback travels along, to be
  // released outside the lock.
  endpoint.notifier.post([listener, size, frameInterval, replaced = listener->slot->exchange(callback)] {
    if (DarodDeviceAddToLocalRenderer(listener->device, listener->renderer, true))
      DarodDeviceSetPositionInLocalRenderer(listener->device, listener->renderer, size.width, size.height,
                                            frameInterval);
  });
  return true;
}

}  // namespace

std::string DarodDeviceKindName(const DarodDevice& device) {
  const auto type = DarodDeviceTypeToString(DarodDeviceGetType(device));
  // The part after the last underscore: "X_Camera" gives "Camera". Without an underscore, npos + 1
  // wraps to 0 and the whole name stays.
  return type.substr(type.rfind('_') + 1);
}

template <class Device>
bool DarodEndpointRegisterLocalFrameListener(DarodEndpoint& endpoint, DarodLocalFrameListener<Device> listener,
                                             const std::shared_ptr<Device>& device, std::uint32_t width,
                                             std::uint32_t height, std::chrono::nanoseconds frameInterval) {
  // This lambda is a valid function even if the listener is empty, so such a registration succeeds
  // and its frames are dropped by the check inside.
  auto onFrame = [listener = std::move(listener), device](const DarodVideoFrame& frame) {
    if (listener) listener(device, frame);
  };
  return listen(endpoint, device, std::move(onFrame), {width, height}, frameInterval);
}

template <class Device>
bool DarodEndpointRegisterRemoteFrameListener(DarodEndpoint& endpoint, DarodRemoteFrameListener<Device> listener,
                                              const std::shared_ptr<Device>& device, std::uint32_t width,
                                              std::uint32_t height, std::chrono::nanoseconds frameInterval) {
  // The entry found is read only under the lock, and the participant is copied out of it. The lock
  // has to be released before listen(), which takes it again and repeats the search, as the device
  // may have gone in between.
  std::unique_lock guard(endpoint.lock);
  const auto* known = DarodEndpointFindRemoteDevice(endpoint, device);
  const auto participant = known ? known->participant : nullptr;
  guard.unlock();
  auto onFrame = [listener = std::move(listener), device, participant](const DarodVideoFrame& frame) {
    if (listener) listener(device, participant, frame);
  };
  return participant && listen(endpoint, device, std::move(onFrame), {width, height}, frameInterval);
}

bool DarodEndpointUnregisterFrameListener(DarodEndpoint& endpoint, const DarodDevice& device) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointUnregister%sFrameListener", DarodDeviceKindName(device).c_str());
  const auto key = keyOf(device);
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  // Compared by key and not by handle, so a device that has come back since it was registered is
  // matched too. Finding nothing is no failure: the result is true either way.
  endListeners(endpoint, [&](const DarodFrameListener& listener) { return listener.key == key; });
  return true;
}

// Takes no lock itself, so the caller must hold the endpoint's. It is meant to run after devices
// have left the selection or the remote side; those still present keep their listeners.
void DarodEndpointEndOrphanedFrameListeners(DarodEndpoint& endpoint) {
  endListeners(endpoint, [&](const DarodFrameListener& listener) { return !isThere(endpoint, listener.device); });
}

#define INSTANTIATE(Side, Device)                                                                              \
  template bool DarodEndpointRegister##Side##FrameListener(DarodEndpoint&, Darod##Side##FrameListener<Device>, \
                                                           const std::shared_ptr<Device>&, std::uint32_t,      \
                                                           std::uint32_t, std::chrono::nanoseconds)
// The templates are defined in this source alone, so a device type needs a line here before other
// sources can link against it.
INSTANTIATE(Local, DarodLocalCamera);
INSTANTIATE(Local, DarodLocalMonitor);
INSTANTIATE(Local, DarodLocalWindowShare);
INSTANTIATE(Remote, DarodRemoteCamera);
INSTANTIATE(Remote, DarodRemoteWindowShare);
#undef INSTANTIATE
