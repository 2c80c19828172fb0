// What the application sees of cameras, microphones and speakers.
#pragma once

#include <mutex>

#include <boost/enable_shared_from_this.hpp>
#include <boost/weak_ptr.hpp>

#include "ktlite/devices.h"
#include "src/darod/devicemirror.h"

namespace ovra5::core::conference {

class KtDeviceConfigurationImpl final : public KtDeviceConfiguration,
                                        public boost::enable_shared_from_this<KtDeviceConfigurationImpl> {
 public:
  explicit KtDeviceConfigurationImpl(const rxcpp::observe_on_one_worker& coordination) : m_coordination(coordination) {}
  ~KtDeviceConfigurationImpl() override {
    const Trace trace("KtDeviceConfigurationImpl::~KtDeviceConfigurationImpl() :");
    stop();
  }

  bool start(const boost::shared_ptr<IRxDeridUzuviz>& rxDeridUzuviz);
  void unsubscribe() { m_lifecycle.unsubscribe(); }  ///< the lists stay as they are
  void stop();
  /// Stays across stops and starts.
  void setDeviceEventSink(const boost::weak_ptr<IDeviceEventSink>& sink);

  bool getCurrentDeviceId(KtDeviceType type, std::string& id) const override;
  bool getCurrentDeviceName(KtDeviceType type, std::string& name) const override;
  DeviceList getDeviceList(KtDeviceType type) const override;
  bool selectDevice(KtDeviceType type, const std::string& deviceId) override;
  bool selectDefaultDevice(KtDeviceType type) override;
  bool unselectDevice(KtDeviceType type) override;

 private:
  template <class Model>
  struct Kind;
  static const Kind<LocalSpeaker> kSpeakers;
  static const Kind<LocalMicrophone> kMicrophones;
  static const Kind<LocalCamera> kCameras;

  template <class Model>
  void follow(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter, const Kind<Model>& kind);
  template <class Result, class Body>
  Result forKind(const Trace& trace, KtDeviceType type, Result refused, Body body) const;
  template <class... Arguments>
  void notify(void (IDeviceEventSink::*event)(Arguments...), const std::decay_t<Arguments>&... arguments) const;
  boost::shared_ptr<IRxDeridUzuviz> adapter() const;

  ManagerLifecycle m_lifecycle{"KtDeviceConfigurationImpl", logLevel::Error, "Not running"};
  const rxcpp::observe_on_one_worker m_coordination;
  DeviceMirror<LocalSpeaker> m_speakers;
  DeviceMirror<LocalMicrophone> m_microphones;
  DeviceMirror<LocalCamera> m_cameras;
  mutable std::mutex m_mutex;
  boost::shared_ptr<IRxDeridUzuviz> m_adapter;
  boost::weak_ptr<IDeviceEventSink> m_sink;
};

}  // namespace ovra5::core::conference
