// What the application sees of cameras, microphones and speakers.
#pragma once

#include <mutex>

#include <boost/enable_shared_from_this.hpp>
#include <boost/weak_ptr.hpp>

#include "ktlite/devices.h"
#include "src/application/visits.h"
#include "src/darod/devicemirror.h"

namespace ovra5::core::conference {

/// Mirrors the adapter's devices while it runs. Must be owned by a boost::shared_ptr.
class KtDeviceConfigurationImpl final : public KtDeviceConfiguration,
                                        public boost::enable_shared_from_this<KtDeviceConfigurationImpl> {
 public:
  KtDeviceConfigurationImpl(const rxcpp::observe_on_one_worker& coordination,
                            boost::shared_ptr<ApplicationVisits> visits)
      : m_coordination(coordination), m_sink(std::move(visits)) {}
  ~KtDeviceConfigurationImpl() override;

  /// To be started before the adapter, which tells of each device only once.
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
  static Result forKind(const Trace& trace, KtDeviceType type, Body body);
  /// Empty, which the log tells, while nothing runs.
  boost::shared_ptr<IRxDeridUzuviz> adapter(const Trace& trace) const;

  ManagerLifecycle m_lifecycle{"KtDeviceConfigurationImpl", logLevel::Error, "Not running"};
  const rxcpp::observe_on_one_worker m_coordination;
  DeviceMirror<LocalSpeaker> m_speakers;
  DeviceMirror<LocalMicrophone> m_microphones;
  DeviceMirror<LocalCamera> m_cameras;
  SinkBox<IDeviceEventSink> m_sink;
  mutable std::mutex m_mutex;
  boost::shared_ptr<IRxDeridUzuviz> m_adapter;
};

}  // namespace ovra5::core::conference
