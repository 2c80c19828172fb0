// What this computer can share, and what it does share.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <boost/enable_shared_from_this.hpp>
#include <boost/weak_ptr.hpp>

#include "ktlite/devices.h"
#include "platform/displays/displays.h"
#include "src/application/calltracker.h"
#include "src/darod/devicemirror.h"

namespace ovra5::core::conference {

/// Mirrors the adapter's monitors and windows while it runs. Must be owned by a boost::shared_ptr.
class LocalSharingSelector : public boost::enable_shared_from_this<LocalSharingSelector> {
 public:
  using DisplayLister = std::function<std::vector<platform::Display>()>;

  LocalSharingSelector(const rxcpp::observe_on_one_worker& coordination,
                       boost::shared_ptr<ApplicationCallTracker> callTracker,
                       DisplayLister listDisplays = platform::listDisplays)
      : coordination_(coordination), listDisplays_(std::move(listDisplays)), sink_(std::move(callTracker)) {}
  virtual ~LocalSharingSelector();

  /// To be started before the adapter, which tells of each monitor and window only once.
  bool start(const boost::shared_ptr<IRxDeridUzuviz>& rxDeridUzuviz);
  void unsubscribe() { lifecycle_.unsubscribe(); }  ///< the lists stay as they are
  void stop();
  /// Stays across stops and starts.
  virtual void setShareEventSink(const boost::weak_ptr<IShareEventSink>& sink);

  // Selecting is true when the request was accepted or nothing had to be done.
  virtual std::vector<boost::shared_ptr<LocalMonitor>> getLocalMonitorList() const;
  virtual bool selectLocalMonitor(const std::string& id);
  virtual void unselectLocalMonitor();
  virtual std::vector<boost::shared_ptr<LocalWindowShare>> getLocalWindowShareList() const;
  virtual bool selectLocalWindowShare(const std::string& id);
  virtual void unselectLocalWindowShare();

  /// Never null; with titles and places as they are now.
  boost::shared_ptr<const KtWindowsAndDesktops> getWindowsAndDesktops() const;

  // ---- a share whose pictures the application supplies; it can be fed while it is selected

  virtual bool createVirtualWindowShare(const std::string& id, const std::string& name);
  virtual bool destroyVirtualWindowShare(const std::string& id);
  virtual bool selectVirtualWindowShare(const std::string& id);
  virtual bool unselectVirtualWindowShare();
  virtual bool putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra, std::uint32_t size,
                                                  std::uint32_t width, std::uint32_t height);

 private:
  /// Empty, with a line in the log, while nothing runs.
  boost::shared_ptr<IRxDeridUzuviz> adapter(const Trace& trace) const;
  template <class Model, class Ask>
  bool select(const Trace& trace, DeviceMirror<Model>& mirror, const std::optional<std::string>& id,
              const char* settled, Ask&& ask);

  ManagerLifecycle lifecycle_{"LocalSharingSelector", logLevel::Error};
  const rxcpp::observe_on_one_worker coordination_;
  const DisplayLister listDisplays_;
  DeviceMirror<LocalMonitor> monitors_;
  DeviceMirror<LocalWindowShare> windows_;
  SinkBox<IShareEventSink> sink_;
  mutable std::mutex mutex_;
  boost::shared_ptr<IRxDeridUzuviz> adapter_;
};

}  // namespace ovra5::core::conference
