// What the application sees of cameras, microphones and speakers.
#pragma once

#include <mutex>

#include <boost/enable_shared_from_this.hpp>
#include <boost/weak_ptr.hpp>

#include "ktlite/devices.h"
#include "src/application/calltracker.h"
#include "src/darod/devicemirror.h"

namespace ovra5::core::conference {

/// Mirrors the adapter's devices while it runs. Must be owned by a boost::shared_ptr.
class KtDeviceConfigurationImpl final : public KtDeviceConfiguration,
                                        public boost::enable_shared_from_this<KtDeviceConfigurationImpl> {
 public:
  KtDeviceConfigurationImpl(const rxcpp::observe_on_one_worker& coordination,
                            boost::shared_ptr<ApplicationCallTracker> callTracker)
      : coordination_(coordination), sink_(std::move(callTracker)) {}
  ~KtDeviceConfigurationImpl() override;

  /// To be started before the adapter, which tells of each device only once.
  bool start(const boost::shared_ptr<IRxDeridUzuviz>& rxDeridUzuviz);
  void unsubscribe() { lifecycle_.unsubscribe(); }  ///< the lists stay as they are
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
  /// Empty, with a line in the log, while nothing runs.
  boost::shared_ptr<IRxDeridUzuviz> adapter(const Trace& trace) const;

  ManagerLifecycle lifecycle_{"KtDeviceConfigurationImpl", logLevel::Error, "Not running"};
  const rxcpp::observe_on_one_worker coordination_;
  DeviceMirror<LocalSpeaker> speakers_;
  DeviceMirror<LocalMicrophone> microphones_;
  DeviceMirror<LocalCamera> cameras_;
  SinkBox<IDeviceEventSink> sink_;
  mutable std::mutex mutex_;
  boost::shared_ptr<IRxDeridUzuviz> adapter_;
};

}  // namespace ovra5::core::conference
