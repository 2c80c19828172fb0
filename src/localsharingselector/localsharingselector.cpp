#include "src/localsharingselector/localsharingselector.h"

#include <algorithm>
#include <cstdlib>

#include <boost/make_shared.hpp>

namespace ovra5::core::conference {
namespace {

/// A monitor may have been moved since the stack found it, so the present place of its display is preferred.
KtDesktopInfo describe(const LocalMonitor& monitor, const std::vector<platform::Display>& displays) {
  KtDesktopInfo desktop;
  desktop.id = monitor.getId();
  desktop.name = monitor.getName();
  const auto display =
      std::find_if(displays.begin(), displays.end(), [&](const auto& each) { return each.id == desktop.id; });
  if (display != displays.end()) {
    desktop.x = display->x;
    desktop.y = display->y;
    desktop.width = display->width;
    desktop.height = display->height;
  } else {
    const auto rect = monitor.getScreenRect();
    desktop.x = rect.left;
    desktop.y = rect.top;
    desktop.width = static_cast<std::uint32_t>(rect.right - rect.left);
    desktop.height = static_cast<std::uint32_t>(rect.bottom - rect.top);
  }
  return desktop;
}

KtWindowInfo describe(const LocalWindowShare& window) {
  // The low half of the number; a window's number may be written as a negative one.
  const auto handle = static_cast<std::uint32_t>(std::strtoull(window.getId().c_str(), nullptr, 10));
  return {window.getId(), window.getUpdatedName(), window.getApplicationName(), handle};
}

}  // namespace

LocalSharingSelector::~LocalSharingSelector() {
  const Trace trace("LocalSharingSelector::~LocalSharingSelector() :");
  unsubscribe();
  stop();
}

bool LocalSharingSelector::start(const boost::shared_ptr<IRxDeridUzuviz>& rxDeridUzuviz) {
  return lifecycle_.start(rxDeridUzuviz != nullptr, "rxDeridUzuviz is nullptr", [&](const ManagerLifecycle::Run& run) {
    {
      const std::lock_guard lock(mutex_);
      adapter_ = rxDeridUzuviz;
    }
    using Self = LocalSharingSelector;
    using Adapter = IRxDeridUzuviz;
    const auto ignore = [](Self&, const auto&) {};
    DeviceMirror<LocalMonitor>::follow(
        run, coordination_.pinned(), *rxDeridUzuviz,
        {{&Adapter::rxLocalMonitorAdded}, {&Adapter::rxLocalMonitorRemoved}, {&Adapter::rxLocalMonitorSelected}},
        shared_from_this(), &Self::monitors_,
        [](Self& self) { self.sink_.notify(&IShareEventSink::onLocalMonitorListChanged); }, ignore);
    DeviceMirror<LocalWindowShare>::follow(
        run, coordination_.pinned(), *rxDeridUzuviz,
        {{&Adapter::rxLocalWindowShareAdded},
         {&Adapter::rxLocalWindowShareRemoved},
         {&Adapter::rxLocalWindowShareSelected}},
        shared_from_this(), &Self::windows_,
        [](Self& self) { self.sink_.notify(&IShareEventSink::onLocalWindowShareListChanged); }, ignore);
    return true;
  });
}

void LocalSharingSelector::stop() {
  lifecycle_.stop([&] {
    boost::shared_ptr<IRxDeridUzuviz> gone;
    monitors_.clear();
    windows_.clear();
    const std::lock_guard lock(mutex_);
    gone.swap(adapter_);
  });
}

void LocalSharingSelector::setShareEventSink(const boost::weak_ptr<IShareEventSink>& sink) {
  const Trace trace("LocalSharingSelector::setShareEventSink()");
  sink_.set(sink);
}

boost::shared_ptr<IRxDeridUzuviz> LocalSharingSelector::adapter(const Trace& trace) const {
  const std::lock_guard lock(mutex_);
  if (!adapter_) trace.log(logLevel::Error, "Not running");
  return adapter_;
}

std::vector<boost::shared_ptr<LocalMonitor>> LocalSharingSelector::getLocalMonitorList() const {
  const Trace trace("LocalSharingSelector::getLocalMonitorList() :");
  return adapter(trace) ? monitors_.devices() : std::vector<boost::shared_ptr<LocalMonitor>>();
}
std::vector<boost::shared_ptr<LocalWindowShare>> LocalSharingSelector::getLocalWindowShareList() const {
  const Trace trace("LocalSharingSelector::getLocalWindowShareList() :");
  return adapter(trace) ? windows_.devices() : std::vector<boost::shared_ptr<LocalWindowShare>>();
}

/// Selects a monitor or a window, or none, unless that is so already: then the log gets the line `settled`, if any.
template <class Model, class Ask>
bool LocalSharingSelector::select(const Trace& trace, DeviceMirror<Model>& mirror, const std::optional<std::string>& id,
                                  const char* settled, Ask&& ask) {
  const auto adapter = this->adapter(trace);
  if (!adapter) return false;
  if (!mirror.isSettled(id)) return mirror.request(id, [&] { return ask(*adapter); });
  if (settled) trace.log(logLevel::Debug, "%s", settled);
  return true;
}

bool LocalSharingSelector::selectLocalMonitor(const std::string& id) {
  return select("LocalSharingSelector::selectLocalMonitor() :", monitors_, id, nullptr,
                [&](IRxDeridUzuviz& adapter) { return adapter.selectLocalMonitor(id); });
}
void LocalSharingSelector::unselectLocalMonitor() {
  select("LocalSharingSelector::unselectLocalMonitor() :", monitors_, std::nullopt, "Already unselected",
         [](IRxDeridUzuviz& adapter) { return adapter.unselectLocalMonitor(); });
}
bool LocalSharingSelector::selectLocalWindowShare(const std::string& id) {
  return select("LocalSharingSelector::selectLocalWindowShare() :", windows_, id, "Already selected",
                [&](IRxDeridUzuviz& adapter) { return adapter.selectLocalWindowShare(id); });
}
void LocalSharingSelector::unselectLocalWindowShare() {
  select("LocalSharingSelector::unselectLocalWindowShare() :", windows_, std::nullopt, "Already unselected",
         [](IRxDeridUzuviz& adapter) { return adapter.unselectLocalWindowShare(); });
}

boost::shared_ptr<const KtWindowsAndDesktops> LocalSharingSelector::getWindowsAndDesktops() const {
  const Trace trace("LocalSharingSelector::getWindowsAndDesktops() :");
  const auto all = boost::make_shared<KtWindowsAndDesktops>();
  if (!adapter(trace)) return all;
  trace.log(logLevel::Debug, "Begin list local window share");
  for (const auto& window : windows_.devices()) {
    const KtWindowInfo& info = all->windows.emplace_back(describe(*window));
    trace.log(logLevel::Debug, "\"%s\", \"%s\", \"%s\"", info.id.c_str(), info.name.c_str(),
              info.applicationName.c_str());
  }
  trace.log(logLevel::Debug, "End list local window share");
  const auto displays = listDisplays_();
  trace.log(logLevel::Debug, "Begin list local minotor");
  for (const auto& monitor : monitors_.devices()) {
    const KtDesktopInfo& info = all->desktops.emplace_back(describe(*monitor, displays));
    trace.log(logLevel::Debug, "\"%s\", \"%s\", (%d, %d, %u, %u)", info.id.c_str(), info.name.c_str(), info.x, info.y,
              info.width, info.height);
  }
  trace.log(logLevel::Debug, "End list local minotor");
  return all;
}

// ---- shares fed by the application

namespace {

/// Puts the result into the last line.
bool finish(Trace& trace, bool isDone) {
  trace.exit(". return= %s ", isDone ? "true" : "false");
  return isDone;
}

}  // namespace

bool LocalSharingSelector::createVirtualWindowShare(const std::string& id, const std::string& name) {
  Trace trace({"LocalSharingSelector::createVirtualWindowShare() :"}, ". id = \"%s\", name = \"%s\"", id.c_str(),
              name.c_str());
  const auto adapter = this->adapter(trace);
  return adapter && finish(trace, adapter->createVirtualWindowShare(id, name));
}
bool LocalSharingSelector::destroyVirtualWindowShare(const std::string& id) {
  Trace trace({"LocalSharingSelector::destroyVirtualWindowShare() :"}, ". id = \"%s\"", id.c_str());
  const auto adapter = this->adapter(trace);
  return adapter && finish(trace, adapter->destroyVirtualWindowShare(id));
}
bool LocalSharingSelector::selectVirtualWindowShare(const std::string& id) {
  Trace trace({"LocalSharingSelector::selectVirtualWindowShare() :"}, ". id = \"%s\"", id.c_str());
  const auto adapter = this->adapter(trace);
  return adapter && finish(trace, adapter->selectVirtualWindowShare(id));
}
bool LocalSharingSelector::unselectVirtualWindowShare() {
  Trace trace("LocalSharingSelector::unselectVirtualWindowShare() :");
  const auto adapter = this->adapter(trace);
  return adapter && finish(trace, adapter->unselectVirtualWindowShare());
}
bool LocalSharingSelector::putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra,
                                                              std::uint32_t size, std::uint32_t width,
                                                              std::uint32_t height) {
  // Comes with every picture, so only a refusal is logged.
  if (const auto adapter = this->adapter(nullptr)) {
    return adapter->putVirtualWindowShareImageWithBgra(id, bgra, size, width, height);
  }
  KT_LOG(logLevel::Error, "LocalSharingSelector::putVirtualWindowShareImageWithBgra() : Not running");
  KT_LOG(logLevel::Debug, "LocalSharingSelector::putVirtualWindowShareImageWithBgra() : Exit");
  return false;
}

}  // namespace ovra5::core::conference
