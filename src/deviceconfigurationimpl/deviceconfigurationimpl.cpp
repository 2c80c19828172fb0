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

const KtDeviceConfigurationImpl::Kind<LocalSpeaker> KtDeviceConfigurationImpl::kSpeakers = {
    "LocalSpeaker",
    &KtDeviceConfigurationImpl::m_speakers,
    {&Adapter::rxLocalSpeakerAdded, &Adapter::rxLocalSpeakerRemoved, &Adapter::rxLocalSpeakerSelected},
    &Adapter::selectLocalSpeaker,
    &Adapter::selectDefaultLocalSpeaker,
    &Adapter::unselectLocalSpeaker,
    &Sink::onSpeakerListChanged,
    &Sink::onSpeakerSelected,
    &Sink::onSpeakerUnselected};
const KtDeviceConfigurationImpl::Kind<LocalMicrophone> KtDeviceConfigurationImpl::kMicrophones = {
    "LocalMicrophone",
    &KtDeviceConfigurationImpl::m_microphones,
    {&Adapter::rxLocalMicrophoneAdded, &Adapter::rxLocalMicrophoneRemoved, &Adapter::rxLocalMicrophoneSelected},
    &Adapter::selectLocalMicrophone,
    &Adapter::selectDefaultLocalMicrophone,
    &Adapter::unselectLocalMicrophone,
    &Sink::onMicrophoneListChanged,
    &Sink::onMicrophoneSelected,
    &Sink::onMicrophoneUnselected};
const KtDeviceConfigurationImpl::Kind<LocalCamera> KtDeviceConfigurationImpl::kCameras = {
    "LocalCamera",
    &KtDeviceConfigurationImpl::m_cameras,
    {&Adapter::rxLocalCameraAdded, &Adapter::rxLocalCameraRemoved, &Adapter::rxLocalCameraSelected},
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
        for (const auto& device : (self.*kind.mirror).devices())
          KT_LOG(logLevel::Info, "Current %s : \"%s\" : \"%s\"", kind.noun, device->getName().c_str(),
                 device->getId().c_str());
        self.notify(kind.onListChanged);
      },
      [&kind](Self& self, const boost::shared_ptr<Model>& device) {
        KT_LOG(logLevel::Info, "Selected %s : \"%s\"", kind.noun, device ? device->getId().c_str() : "none");
        device ? self.notify(kind.onSelected, device->getId()) : self.notify(kind.onUnselected);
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
Result KtDeviceConfigurationImpl::forKind(Trace::Name operation, KtDeviceType type, Result refused, Body body) const {
  const Trace trace(operation, ": type = %d", type);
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
  return forKind("KtDeviceConfigurationImpl::getCurrentDeviceId()", type, false,
                 [&](const auto&, const auto& mirror, auto&) {
                   const auto selected = mirror.selectedId();
                   if (selected) id = *selected;
                   return selected.has_value();
                 });
}

bool KtDeviceConfigurationImpl::getCurrentDeviceName(KtDeviceType type, std::string& name) const {
  return forKind(
      "KtDeviceConfigurationImpl::getCurrentDeviceName()", type, false, [&](const auto&, const auto& mirror, auto&) {
        const auto devices = mirror.devices();
        const auto selected = mirror.selectedId();
        const auto found =
            std::find_if(devices.begin(), devices.end(), [&](const auto& each) { return each->getId() == selected; });
        if (found != devices.end()) name = (*found)->getName();
        return found != devices.end();
      });
}

KtDeviceConfiguration::DeviceList KtDeviceConfigurationImpl::getDeviceList(KtDeviceType type) const {
  return forKind("KtDeviceConfigurationImpl::getDeviceList()", type, DeviceList(),
                 [](const auto&, const auto& mirror, auto&) {
                   DeviceList list;
                   for (const auto& device : mirror.devices()) list.emplace_back(device->getId(), device->getName());
                   return list;
                 });
}

bool KtDeviceConfigurationImpl::selectDevice(KtDeviceType type, const std::string& deviceId) {
  return forKind("KtDeviceConfigurationImpl::selectDevice()", type, false,
                 [&](const auto& kind, const auto& mirror, IRxDeridUzuviz& adapter) {
                   return mirror.selectedId() == deviceId || (adapter.*kind.select)(deviceId);
                 });
}

bool KtDeviceConfigurationImpl::selectDefaultDevice(KtDeviceType type) {
  return forKind(
      "KtDeviceConfigurationImpl::selectDefaultDevice()", type, false,
      [](const auto& kind, const auto&, IRxDeridUzuviz& adapter) { return (adapter.*kind.selectDefault)(); });
}

bool KtDeviceConfigurationImpl::unselectDevice(KtDeviceType type) {
  return forKind("KtDeviceConfigurationImpl::unselectDevice()", type, false,
                 [](const auto& kind, const auto& mirror, IRxDeridUzuviz& adapter) {
                   return !mirror.selectedId() || (adapter.*kind.unselect)();
                 });
}

}  // namespace ovra5::core::conference
