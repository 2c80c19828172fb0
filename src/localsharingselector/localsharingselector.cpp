#include "src/localsharingselector/localsharingselector.h"

#include <algorithm>
#include <cstdlib>

#include <boost/make_shared.hpp>

namespace ovra5::core::conference {
namespace {

KtDesktopInfo describe(const LocalMonitor& monitor, const std::vector<PlatformDisplay>& displays) {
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

bool LocalSharingSelector::start(const boost::shared_ptr<IRxDeridUzuviz>& rxDeridUzuviz) {
  return m_lifecycle.start(rxDeridUzuviz != nullptr, "rxDeridUzuviz is nullptr", [&](const ManagerLifecycle::Run& run) {
    {
      const std::lock_guard lock(m_mutex);
      m_adapter = rxDeridUzuviz;
    }
    using Self = LocalSharingSelector;
    using Adapter = IRxDeridUzuviz;
    const auto ignore = [](Self&, const auto&) {};
    DeviceMirror<LocalMonitor>::follow(
        run, m_coordination.pinned(), *rxDeridUzuviz,
        {{&Adapter::rxLocalMonitorAdded}, {&Adapter::rxLocalMonitorRemoved}, {&Adapter::rxLocalMonitorSelected}},
        shared_from_this(), &Self::m_monitors,
        [](Self& self) { self.notify(&IShareEventSink::onLocalMonitorListChanged); }, ignore);
    DeviceMirror<LocalWindowShare>::follow(
        run, m_coordination.pinned(), *rxDeridUzuviz,
        {{&Adapter::rxLocalWindowShareAdded},
         {&Adapter::rxLocalWindowShareRemoved},
         {&Adapter::rxLocalWindowShareSelected}},
        shared_from_this(), &Self::m_windows,
        [](Self& self) { self.notify(&IShareEventSink::onLocalWindowShareListChanged); }, ignore);
    return true;
  });
}

void LocalSharingSelector::stop() {
  m_lifecycle.stop([&] {
    boost::shared_ptr<IRxDeridUzuviz> gone;
    m_monitors.clear();
    m_windows.clear();
    const std::lock_guard lock(m_mutex);
    gone.swap(m_adapter);
  });
}

void LocalSharingSelector::setShareEventSink(const boost::weak_ptr<IShareEventSink>& sink) {
  const Trace trace("LocalSharingSelector::setShareEventSink()");
  const std::lock_guard lock(m_mutex);
  m_sink = sink;
}

void LocalSharingSelector::notify(void (IShareEventSink::*event)()) const {
  boost::shared_ptr<IShareEventSink> sink;
  {
    const std::lock_guard lock(m_mutex);
    sink = m_sink.lock();
  }
  if (sink) (sink.get()->*event)();
}

boost::shared_ptr<IRxDeridUzuviz> LocalSharingSelector::adapter(const Trace& trace) const {
  const std::lock_guard lock(m_mutex);
  if (!m_adapter) trace.log(logLevel::Error, "Not running");
  return m_adapter;
}

template <class Body>
bool LocalSharingSelector::command(const Trace& trace, Body&& body) const {
  const auto adapter = this->adapter(trace);
  return adapter && body(*adapter);
}

std::vector<boost::shared_ptr<LocalMonitor>> LocalSharingSelector::getLocalMonitorList() const {
  const Trace trace("LocalSharingSelector::getLocalMonitorList() :");
  return adapter(trace) ? m_monitors.devices() : std::vector<boost::shared_ptr<LocalMonitor>>();
}
std::vector<boost::shared_ptr<LocalWindowShare>> LocalSharingSelector::getLocalWindowShareList() const {
  const Trace trace("LocalSharingSelector::getLocalWindowShareList() :");
  return adapter(trace) ? m_windows.devices() : std::vector<boost::shared_ptr<LocalWindowShare>>();
}

/// Selects a monitor or a window, or none, unless that is so already.
template <class Model, class Ask>
bool LocalSharingSelector::select(const Trace& trace, const DeviceMirror<Model>& mirror,
                                  const std::optional<std::string>& id, Ask&& ask) const {
  return command(trace, [&](IRxDeridUzuviz& adapter) {
    if (!mirror.isSettled(id)) return mirror.request(id, [&] { return ask(adapter); });
    trace.log(logLevel::Debug, "Already %s", id ? "selected" : "unselected");
    return true;
  });
}

bool LocalSharingSelector::selectLocalMonitor(const std::string& id) {
  return select("LocalSharingSelector::selectLocalMonitor() :", m_monitors, id,
                [&](IRxDeridUzuviz& adapter) { return adapter.selectLocalMonitor(id); });
}
void LocalSharingSelector::unselectLocalMonitor() {
  select("LocalSharingSelector::unselectLocalMonitor() :", m_monitors, std::nullopt,
         [](IRxDeridUzuviz& adapter) { return adapter.unselectLocalMonitor(); });
}
bool LocalSharingSelector::selectLocalWindowShare(const std::string& id) {
  return select("LocalSharingSelector::selectLocalWindowShare() :", m_windows, id,
                [&](IRxDeridUzuviz& adapter) { return adapter.selectLocalWindowShare(id); });
}
void LocalSharingSelector::unselectLocalWindowShare() {
  select("LocalSharingSelector::unselectLocalWindowShare() :", m_windows, std::nullopt,
         [](IRxDeridUzuviz& adapter) { return adapter.unselectLocalWindowShare(); });
}

boost::shared_ptr<const KtWindowsAndDesktops> LocalSharingSelector::getWindowsAndDesktops() const {
  const Trace trace("LocalSharingSelector::getWindowsAndDesktops() :");
  const auto all = boost::make_shared<KtWindowsAndDesktops>();
  if (!adapter(trace)) return all;
  trace.log(logLevel::Debug, "Begin list local window share");
  for (const auto& window : m_windows.devices()) {
    const KtWindowInfo& info = all->windows.emplace_back(describe(*window));
    trace.log(logLevel::Debug, "\"%s\", \"%s\", \"%s\"", info.id.c_str(), info.name.c_str(),
              info.applicationName.c_str());
  }
  trace.log(logLevel::Debug, "End list local window share");
  const auto displays = m_listDisplays ? m_listDisplays() : std::vector<PlatformDisplay>();
  trace.log(logLevel::Debug, "Begin list local minotor");
  for (const auto& monitor : m_monitors.devices()) {
    const KtDesktopInfo& info = all->desktops.emplace_back(describe(*monitor, displays));
    trace.log(logLevel::Debug, "\"%s\", \"%s\", (%d, %d, %u, %u)", info.id.c_str(), info.name.c_str(), info.x, info.y,
              info.width, info.height);
  }
  trace.log(logLevel::Debug, "End list local minotor");
  return all;
}

// ---- shares fed by the application

namespace {

bool finish(Trace& trace, bool isDone) {
  trace.exit(". return= %s ", isDone ? "true" : "false");
  return isDone;
}

}  // namespace

bool LocalSharingSelector::createVirtualWindowShare(const std::string& id, const std::string& name) {
  Trace trace({"LocalSharingSelector::createVirtualWindowShare() :"}, ". id = \"%s\", name = \"%s\"", id.c_str(),
              name.c_str());
  return finish(trace,
                command(trace, [&](IRxDeridUzuviz& adapter) { return adapter.createVirtualWindowShare(id, name); }));
}
bool LocalSharingSelector::destroyVirtualWindowShare(const std::string& id) {
  Trace trace({"LocalSharingSelector::destroyVirtualWindowShare() :"}, ". id = \"%s\"", id.c_str());
  return finish(trace, command(trace, [&](IRxDeridUzuviz& adapter) { return adapter.destroyVirtualWindowShare(id); }));
}
bool LocalSharingSelector::selectVirtualWindowShare(const std::string& id) {
  Trace trace({"LocalSharingSelector::selectVirtualWindowShare() :"}, ". id = \"%s\"", id.c_str());
  return finish(trace, command(trace, [&](IRxDeridUzuviz& adapter) { return adapter.selectVirtualWindowShare(id); }));
}
bool LocalSharingSelector::unselectVirtualWindowShare() {
  Trace trace("LocalSharingSelector::unselectVirtualWindowShare() :");
  return finish(trace, command(trace, [](IRxDeridUzuviz& adapter) { return adapter.unselectVirtualWindowShare(); }));
}
bool LocalSharingSelector::putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra,
                                                              std::uint32_t size, std::uint32_t width,
                                                              std::uint32_t height) {
  const auto adapter = this->adapter(nullptr);
  if (!adapter) KT_LOG(logLevel::Error, "LocalSharingSelector::putVirtualWindowShareImageWithBgra() : Not running");
  return adapter && adapter->putVirtualWindowShareImageWithBgra(id, bgra, size, width, height);
}

}  // namespace ovra5::core::conference
