#include "src/deviceconfigurationimpl/deviceconfigurationimpl.h"

#include <algorithm>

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
    &KtDeviceConfigurationImpl::m_speakers,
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
    &KtDeviceConfigurationImpl::m_microphones,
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
    &KtDeviceConfigurationImpl::m_cameras,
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

bool KtDeviceConfigurationImpl::start(const boost::shared_ptr<IRxDeridUzuviz>& rxDeridUzuviz) {
  return m_lifecycle.start(rxDeridUzuviz != nullptr, "rxDeridUzuviz is nullptr", [&](const ManagerLifecycle::Run& run) {
    {
      const std::lock_guard lock(m_mutex);
      m_adapter = rxDeridUzuviz;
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
      run, m_coordination.pinned(), adapter, kind.streams, shared_from_this(), kind.mirror,
      [&kind](Self& self) {
        KT_LOG(logLevel::Info, "Current %s List : Start", kind.noun);
        for (const auto& device : (self.*kind.mirror).devices())
          KT_LOG(logLevel::Info, "     \"%s\" : \"%s\"", device->getName().c_str(), device->getId().c_str());
        KT_LOG(logLevel::Info, "Current %s List : End", kind.noun);
        self.notify(kind.onListChanged);
      },
      [&kind](Self& self, const boost::shared_ptr<Model>& device) {
        if (device) {
          KT_LOG(logLevel::Info, "Selected %s : name = \"%s\", id = \"%s\"", kind.noun, device->getName().c_str(),
                 device->getId().c_str());
          self.notify(kind.onSelected, device->getId());
        } else {
          KT_LOG(logLevel::Info, "Selected %s : none", kind.noun);
          self.notify(kind.onUnselected);
        }
      });
}

void KtDeviceConfigurationImpl::stop() {
  m_lifecycle.stop([&] {
    boost::shared_ptr<IRxDeridUzuviz> gone;
    m_cameras.clear();
    m_microphones.clear();
    m_speakers.clear();
    const std::lock_guard lock(m_mutex);
    gone.swap(m_adapter);
  });
}

void KtDeviceConfigurationImpl::setDeviceEventSink(const boost::weak_ptr<IDeviceEventSink>& sink) {
  const Trace trace("KtDeviceConfigurationImpl::setDeviceEventSink()");
  const std::lock_guard lock(m_mutex);
  m_sink = sink;
}

template <class... Arguments>
void KtDeviceConfigurationImpl::notify(void (IDeviceEventSink::*event)(Arguments...),
                                       const std::decay_t<Arguments>&... arguments) const {
  boost::shared_ptr<IDeviceEventSink> sink;
  {
    const std::lock_guard lock(m_mutex);
    sink = m_sink.lock();
  }
  if (sink) (sink.get()->*event)(arguments...);
}

// ---- the application's operations

boost::shared_ptr<IRxDeridUzuviz> KtDeviceConfigurationImpl::adapter() const {
  const std::lock_guard lock(m_mutex);
  return m_adapter;
}

/// Calls `body(kind, mirror, adapter)`, unless the type is none or nothing runs.
template <class Result, class Body>
Result KtDeviceConfigurationImpl::forKind(const Trace& trace, KtDeviceType type, Result refused, Body body) const {
  const auto adapter = this->adapter();
  if (!adapter) {
    trace.log(logLevel::Error, "Not running");
    return refused;
  }
  const auto call = [&](const auto& kind) { return body(kind, this->*kind.mirror, *adapter); };
  switch (type) {
    case KT_DEVICE_SPEAKER:
      return call(kSpeakers);
    case KT_DEVICE_MICROPHONE:
      return call(kMicrophones);
    case KT_DEVICE_CAMERA:
      return call(kCameras);
  }
  trace.log(logLevel::Error, "Invalid type : %d", type);
  return refused;
}

bool KtDeviceConfigurationImpl::getCurrentDeviceId(KtDeviceType type, std::string& id) const {
  const Trace trace("KtDeviceConfigurationImpl::getCurrentDeviceId()");
  const auto selected = forKind(trace, type, std::optional<std::string>(),
                                [](const auto&, const auto& mirror, auto&) { return mirror.selectedId(); });
  return tellCurrent(trace, "id", selected, id);
}

bool KtDeviceConfigurationImpl::getCurrentDeviceName(KtDeviceType type, std::string& name) const {
  const Trace trace("KtDeviceConfigurationImpl::getCurrentDeviceName()");
  const auto selected = forKind(trace, type, std::optional<std::string>(), [](const auto&, const auto& mirror, auto&) {
    const auto devices = mirror.devices();
    const auto id = mirror.selectedId();
    const auto found =
        std::find_if(devices.begin(), devices.end(), [&](const auto& each) { return each->getId() == id; });
    return found == devices.end() ? std::nullopt : std::optional((*found)->getName());
  });
  return tellCurrent(trace, "name", selected, name);
}

KtDeviceConfiguration::DeviceList KtDeviceConfigurationImpl::getDeviceList(KtDeviceType type) const {
  return forKind("KtDeviceConfigurationImpl::getDeviceList()", type, DeviceList(),
                 [type](const auto&, const auto& mirror, auto&) {
                   DeviceList list;
                   for (const auto& device : mirror.devices()) {
                     list.emplace_back(device->getId(), device->getName());
                     KT_LOG(logLevel::Info, "  type = %d  device[%s] : %s", type, device->getId().c_str(),
                            device->getName().c_str());
                   }
                   return list;
                 });
}

bool KtDeviceConfigurationImpl::selectDevice(KtDeviceType type, const std::string& deviceId) {
  const Trace trace("KtDeviceConfigurationImpl::selectDevice()");
  const auto log = [&](const char* what) {
    KT_LOG(logLevel::Info, "selectDevice : %stype = %d, deviceId = %s", what, type, deviceId.c_str());
  };
  log("");
  return forKind(trace, type, false, [&](const auto& kind, const auto& mirror, IRxDeridUzuviz& adapter) {
    const bool isSelected = mirror.isSettled(deviceId);
    log(isSelected ? "already selected. " : "selecting. ");
    return isSelected || mirror.request(deviceId, [&] { return (adapter.*kind.select)(deviceId); });
  });
}

bool KtDeviceConfigurationImpl::selectDefaultDevice(KtDeviceType type) {
  return forKind("KtDeviceConfigurationImpl::selectDefaultDevice()", type, false,
                 [](const auto& kind, const auto& mirror, IRxDeridUzuviz& adapter) {
                   return mirror.request("", [&] { return (adapter.*kind.selectDefault)(); });  // whichever that is
                 });
}

bool KtDeviceConfigurationImpl::unselectDevice(KtDeviceType type) {
  return forKind("KtDeviceConfigurationImpl::unselectDevice()", type, false,
                 [type](const auto& kind, const auto& mirror, IRxDeridUzuviz& adapter) {
                   const bool isUnselected = mirror.isSettled(std::nullopt);
                   KT_LOG(logLevel::Info, "selectDevice : %s. type = %d",
                          isUnselected ? "already unselected" : "unselecting", type);
                   return isUnselected || mirror.request(std::nullopt, [&] { return (adapter.*kind.unselect)(); });
                 });
}

}  // namespace ovra5::core::conference
