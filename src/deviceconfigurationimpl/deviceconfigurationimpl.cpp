#include "src/deviceconfigurationimpl/deviceconfigurationimpl.h"

namespace ovra5::core::conference {

/// The operations of one kind, on both sides.
template <class Model>
struct KtDeviceConfigurationImpl::Kind {
  const char* noun;
  DeviceMirror<Model> KtDeviceConfigurationImpl::*mirror;
  typename DeviceMirror<Model>::Streams streams;
  bool (IRxDeridUzuviz::*select)(const std::string& id);
  bool (IRxDeridUzuviz::*selectDefault)();
  bool (IRxDeridUzuviz::*unselect)();
  void (IDeviceEventSink::*onListChanged)();
  void (IDeviceEventSink::*onSelected)(const std::string& id);
  void (IDeviceEventSink::*onUnselected)();
};

using Adapter = IRxDeridUzuviz;
using Sink = IDeviceEventSink;

namespace {

/// Hands over what is known of the selected device, if there is one.
bool tellCurrent(const Trace& trace, const char* what, const std::optional<std::string>& known, std::string& to) {
  trace.log(logLevel::Debug, "Device %s", known ? "Selected" : "Unselected");
  if (!known) return false;
  trace.log(logLevel::Debug, "%s : %s", what, known->c_str());
  to = *known;
  return true;
}

}  // namespace

const KtDeviceConfigurationImpl::Kind<LocalSpeaker> KtDeviceConfigurationImpl::kSpeakers = {
    "LocalSpeaker",
    &KtDeviceConfigurationImpl::speakers_,
    {{&Adapter::rxLocalSpeakerAdded, "rxLocalSpeakerAdded()::subscribe()"},
     {&Adapter::rxLocalSpeakerRemoved, "rxLocalSpeakerRemoved()::subscribe()"},
     {&Adapter::rxLocalSpeakerSelected, "rxLocalSpeakerSelected()::subscribe()"}},
    &Adapter::selectLocalSpeaker,
    &Adapter::selectDefaultLocalSpeaker,
    &Adapter::unselectLocalSpeaker,
    &Sink::onSpeakerListChanged,
    &Sink::onSpeakerSelected,
    &Sink::onSpeakerUnselected};
const KtDeviceConfigurationImpl::Kind<LocalMicrophone> KtDeviceConfigurationImpl::kMicrophones = {
    "LocalMicrophone",
    &KtDeviceConfigurationImpl::microphones_,
    {{&Adapter::rxLocalMicrophoneAdded, "rxLocalMicrophoneAdded()::subscribe()"},
     {&Adapter::rxLocalMicrophoneRemoved, "rxLocalMicrophoneRemoved()::subscribe()"},
     {&Adapter::rxLocalMicrophoneSelected, "rxLocalMicrophoneSelected()::subscribe()"}},
    &Adapter::selectLocalMicrophone,
    &Adapter::selectDefaultLocalMicrophone,
    &Adapter::unselectLocalMicrophone,
    &Sink::onMicrophoneListChanged,
    &Sink::onMicrophoneSelected,
    &Sink::onMicrophoneUnselected};
const KtDeviceConfigurationImpl::Kind<LocalCamera> KtDeviceConfigurationImpl::kCameras = {
    "LocalCamera",
    &KtDeviceConfigurationImpl::cameras_,
    {{&Adapter::rxLocalCameraAdded, "rxLocalCameraAdded()::subscribe()"},
     {&Adapter::rxLocalCameraRemoved, "rxLocalCameraRemoved()::subscribe()"},
     {&Adapter::rxLocalCameraSelected, "rxLocalCameraSelected()::subscribe()"}},
    &Adapter::selectLocalCamera,
    &Adapter::selectDefaultLocalCamera,
    &Adapter::unselectLocalCamera,
    &Sink::onCameraListChanged,
    &Sink::onCameraSelected,
    &Sink::onCameraUnselected};

// ---- following the adapter

KtDeviceConfigurationImpl::~KtDeviceConfigurationImpl() {
  const Trace trace("KtDeviceConfigurationImpl::~KtDeviceConfigurationImpl() :");
  unsubscribe();
  stop();
}

bool KtDeviceConfigurationImpl::start(const boost::shared_ptr<IRxDeridUzuviz>& rxDeridUzuviz) {
  return lifecycle_.start(rxDeridUzuviz != nullptr, "rxDeridUzuviz is nullptr", [&](const ManagerLifecycle::Run& run) {
    {
      const std::lock_guard lock(mutex_);
      adapter_ = rxDeridUzuviz;
    }
    follow(run, *rxDeridUzuviz, kCameras);
    follow(run, *rxDeridUzuviz, kMicrophones);
    follow(run, *rxDeridUzuviz, kSpeakers);
    return true;
  });
}

template <class Model>
void KtDeviceConfigurationImpl::follow(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter,
                                       const Kind<Model>& kind) {
  using Self = KtDeviceConfigurationImpl;
  DeviceMirror<Model>::follow(
      run, coordination_.pinned(), adapter, kind.streams, shared_from_this(), kind.mirror,
      [&kind](Self& self) {
        KT_LOG(logLevel::Info, "Current %s List : Start", kind.noun);
        for (const auto& device : (self.*kind.mirror).devices())
          KT_LOG(logLevel::Info, "     \"%s\" : \"%s\"", device->getName().c_str(), device->getId().c_str());
        KT_LOG(logLevel::Info, "Current %s List : End", kind.noun);
        self.sink_.notify(kind.onListChanged);
      },
      [&kind](Self& self, const boost::shared_ptr<Model>& device) {
        if (device) {
          KT_LOG(logLevel::Info, "Selected %s : name = \"%s\", id = \"%s\"", kind.noun, device->getName().c_str(),
                 device->getId().c_str());
          self.sink_.notify(kind.onSelected, device->getId());
        } else {
          KT_LOG(logLevel::Info, "Selected %s : none", kind.noun);
          self.sink_.notify(kind.onUnselected);
        }
      });
}

void KtDeviceConfigurationImpl::stop() {
  lifecycle_.stop([&] {
    boost::shared_ptr<IRxDeridUzuviz> gone;
    cameras_.clear();
    microphones_.clear();
    speakers_.clear();
    const std::lock_guard lock(mutex_);
    gone.swap(adapter_);
  });
}

void KtDeviceConfigurationImpl::setDeviceEventSink(const boost::weak_ptr<IDeviceEventSink>& sink) {
  const Trace trace("KtDeviceConfigurationImpl::setDeviceEventSink()");
  sink_.set(sink);
}

// ---- the application's operations

boost::shared_ptr<IRxDeridUzuviz> KtDeviceConfigurationImpl::adapter(const Trace& trace) const {
  const std::lock_guard lock(mutex_);
  if (!adapter_) trace.log(logLevel::Error, "Not running");
  return adapter_;
}

/// The result of `body(kind)`; an empty one for a type that doesn't exist.
template <class Result, class Body>
Result KtDeviceConfigurationImpl::forKind(const Trace& trace, KtDeviceType type, Body body) {
  switch (type) {
    case KT_DEVICE_SPEAKER:
      return body(kSpeakers);
    case KT_DEVICE_MICROPHONE:
      return body(kMicrophones);
    case KT_DEVICE_CAMERA:
      return body(kCameras);
  }
  trace.log(logLevel::Error, "Invalid type : %d", type);
  return Result();
}

bool KtDeviceConfigurationImpl::getCurrentDeviceId(KtDeviceType type, std::string& id) const {
  const Trace trace("KtDeviceConfigurationImpl::getCurrentDeviceId()");
  if (!adapter(trace)) return false;
  const auto selected = forKind<std::optional<std::string>>(
      trace, type, [this](const auto& kind) { return (this->*kind.mirror).selectedId(); });
  return tellCurrent(trace, "id", selected, id);
}

bool KtDeviceConfigurationImpl::getCurrentDeviceName(KtDeviceType type, std::string& name) const {
  const Trace trace("KtDeviceConfigurationImpl::getCurrentDeviceName()");
  if (!adapter(trace)) return false;
  const auto selected = forKind<std::optional<std::string>>(trace, type, [this](const auto& kind) {
    const auto device = (this->*kind.mirror).selected();
    return device ? std::optional(device->getName()) : std::nullopt;
  });
  return tellCurrent(trace, "name", selected, name);
}

KtDeviceConfiguration::DeviceList KtDeviceConfigurationImpl::getDeviceList(KtDeviceType type) const {
  const Trace trace("KtDeviceConfigurationImpl::getDeviceList()");
  if (!adapter(trace)) return {};
  const auto list = forKind<DeviceList>(trace, type, [this](const auto& kind) {
    DeviceList entries;
    for (const auto& device : (this->*kind.mirror).devices()) entries.emplace_back(device->getId(), device->getName());
    return entries;
  });
  for (const auto& [id, name] : list) {
    KT_LOG(logLevel::Info, "  type = %d  device[%s] : %s", type, id.c_str(), name.c_str());
  }
  return list;
}

bool KtDeviceConfigurationImpl::selectDevice(KtDeviceType type, const std::string& deviceId) {
  const Trace trace("KtDeviceConfigurationImpl::selectDevice()");
  KT_LOG(logLevel::Info, "selectDevice : type = %d, deviceId = %s", type, deviceId.c_str());
  const auto adapter = this->adapter(trace);
  if (!adapter) return false;
  return forKind<bool>(trace, type, [&](const auto& kind) {
    auto& mirror = this->*kind.mirror;
    const bool isSelected = mirror.isSettled(deviceId);
    KT_LOG(logLevel::Info, "selectDevice : %s. type = %d, deviceId = %s", isSelected ? "already selected" : "selecting",
           type, deviceId.c_str());
    const auto ask = [&] { return (*adapter.*kind.select)(deviceId); };
    // The stack may have selected it in place of one that has gone, and must know that it is wanted now.
    return isSelected ? ask() : mirror.request(deviceId, ask);
  });
}

bool KtDeviceConfigurationImpl::selectDefaultDevice(KtDeviceType type) {
  const Trace trace("KtDeviceConfigurationImpl::selectDefaultDevice()");
  const auto adapter = this->adapter(trace);
  if (!adapter) return false;
  return forKind<bool>(trace, type, [&](const auto& kind) {
    return (this->*kind.mirror).requestDefault([&] { return (*adapter.*kind.selectDefault)(); });
  });
}

bool KtDeviceConfigurationImpl::unselectDevice(KtDeviceType type) {
  const Trace trace("KtDeviceConfigurationImpl::unselectDevice()");
  const auto adapter = this->adapter(trace);
  if (!adapter) return false;
  return forKind<bool>(trace, type, [&](const auto& kind) {
    auto& mirror = this->*kind.mirror;
    const bool isUnselected = mirror.isSettled(std::nullopt);
    KT_LOG(logLevel::Info, "selectDevice : %s. type = %d", isUnselected ? "already unselected" : "unselecting", type);
    const auto ask = [&] { return (*adapter.*kind.unselect)(); };
    if (!isUnselected) return mirror.request(std::nullopt, ask);
    ask();  // the device may only have gone, and the stack must know that the next one isn't wanted
    return true;
  });
}

}  // namespace ovra5::core::conference
