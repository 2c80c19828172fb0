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
        {&Adapter::rxLocalMonitorAdded, &Adapter::rxLocalMonitorRemoved, &Adapter::rxLocalMonitorSelected},
        shared_from_this(), &Self::m_monitors,
        [](Self& self) { self.notify(&IShareEventSink::onLocalMonitorListChanged); }, ignore);
    DeviceMirror<LocalWindowShare>::follow(
        run, m_coordination.pinned(), *rxDeridUzuviz,
        {&Adapter::rxLocalWindowShareAdded, &Adapter::rxLocalWindowShareRemoved, &Adapter::rxLocalWindowShareSelected},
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

bool LocalSharingSelector::selectLocalMonitor(const std::string& id) {
  return command({"LocalSharingSelector::selectLocalMonitor()", ": id = %s", id.c_str()}, [&](IRxDeridUzuviz& adapter) {
    return m_monitors.selectedId() == id || m_monitors.accept(id, adapter.selectLocalMonitor(id));
  });
}
void LocalSharingSelector::unselectLocalMonitor() {
  command("LocalSharingSelector::unselectLocalMonitor()",
          [&](IRxDeridUzuviz& adapter) { return m_monitors.selectedId() && adapter.unselectLocalMonitor(); });
}
bool LocalSharingSelector::selectLocalWindowShare(const std::string& id) {
  return command(
      {"LocalSharingSelector::selectLocalWindowShare()", ": id = %s", id.c_str()},
      [&](IRxDeridUzuviz& adapter) {
        return m_windows.selectedId() == id || m_windows.accept(id, adapter.selectLocalWindowShare(id));
      });
}
void LocalSharingSelector::unselectLocalWindowShare() {
  command("LocalSharingSelector::unselectLocalWindowShare()",
          [&](IRxDeridUzuviz& adapter) { return m_windows.selectedId() && adapter.unselectLocalWindowShare(); });
}

boost::shared_ptr<const KtWindowsAndDesktops> LocalSharingSelector::getWindowsAndDesktops() const {
  const Trace trace("LocalSharingSelector::getWindowsAndDesktops() :");
  const auto all = boost::make_shared<KtWindowsAndDesktops>();
  if (!adapter(trace)) return all;
  for (const auto& window : m_windows.devices()) all->windows.push_back(describe(*window));
  const auto displays = m_listDisplays ? m_listDisplays() : std::vector<PlatformDisplay>();
  for (const auto& monitor : m_monitors.devices()) all->desktops.push_back(describe(*monitor, displays));
  return all;
}

// ---- shares fed by the application

bool LocalSharingSelector::createVirtualWindowShare(const std::string& id, const std::string& name) {
  return command(
      {"LocalSharingSelector::createVirtualWindowShare()", ": id = \"%s\", name = \"%s\"", id.c_str(), name.c_str()},
      [&](IRxDeridUzuviz& adapter) { return adapter.createVirtualWindowShare(id, name); });
}
bool LocalSharingSelector::destroyVirtualWindowShare(const std::string& id) {
  return command({"LocalSharingSelector::destroyVirtualWindowShare()", ": id = \"%s\"", id.c_str()},
                 [&](IRxDeridUzuviz& adapter) { return adapter.destroyVirtualWindowShare(id); });
}
bool LocalSharingSelector::selectVirtualWindowShare(const std::string& id) {
  return command({"LocalSharingSelector::selectVirtualWindowShare()", ": id = \"%s\"", id.c_str()},
                 [&](IRxDeridUzuviz& adapter) { return adapter.selectVirtualWindowShare(id); });
}
bool LocalSharingSelector::unselectVirtualWindowShare() {
  return command("LocalSharingSelector::unselectVirtualWindowShare()",
                 [](IRxDeridUzuviz& adapter) { return adapter.unselectVirtualWindowShare(); });
}
bool LocalSharingSelector::putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra,
                                                              std::uint32_t size, std::uint32_t width,
                                                              std::uint32_t height) {
  const boost::shared_ptr<IRxDeridUzuviz> adapter = [&] {
    const std::lock_guard lock(m_mutex);
    return m_adapter;
  }();
  return adapter && adapter->putVirtualWindowShareImageWithBgra(id, bgra, size, width, height);
}

}  // namespace ovra5::core::conference
