#include "src/localsharingselector/localsharingselector.h"

#include <algorithm>
#include <cstdlib>

#include <boost/make_shared.hpp>

namespace ovra5::core::conference {
namespace {

/// A monitor may have been moved since the stack found it, so the place that its display has now comes first.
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
        [](Self& self) { self.m_sink.notify(&IShareEventSink::onLocalMonitorListChanged); }, ignore);
    DeviceMirror<LocalWindowShare>::follow(
        run, m_coordination.pinned(), *rxDeridUzuviz,
        {{&Adapter::rxLocalWindowShareAdded},
         {&Adapter::rxLocalWindowShareRemoved},
         {&Adapter::rxLocalWindowShareSelected}},
        shared_from_this(), &Self::m_windows,
        [](Self& self) { self.m_sink.notify(&IShareEventSink::onLocalWindowShareListChanged); }, ignore);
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
  m_sink.set(sink);
}

boost::shared_ptr<IRxDeridUzuviz> LocalSharingSelector::adapter(const Trace& trace) const {
  const std::lock_guard lock(m_mutex);
  if (!m_adapter) trace.log(logLevel::Error, "Not running");
  return m_adapter;
}

std::vector<boost::shared_ptr<LocalMonitor>> LocalSharingSelector::getLocalMonitorList() const {
  const Trace trace("LocalSharingSelector::getLocalMonitorList() :");
  return adapter(trace) ? m_monitors.devices() : std::vector<boost::shared_ptr<LocalMonitor>>();
}
std::vector<boost::shared_ptr<LocalWindowShare>> LocalSharingSelector::getLocalWindowShareList() const {
  const Trace trace("LocalSharingSelector::getLocalWindowShareList() :");
  return adapter(trace) ? m_windows.devices() : std::vector<boost::shared_ptr<LocalWindowShare>>();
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
  return select("LocalSharingSelector::selectLocalMonitor() :", m_monitors, id, nullptr,
                [&](IRxDeridUzuviz& adapter) { return adapter.selectLocalMonitor(id); });
}
void LocalSharingSelector::unselectLocalMonitor() {
  select("LocalSharingSelector::unselectLocalMonitor() :", m_monitors, std::nullopt, "Already unselected",
         [](IRxDeridUzuviz& adapter) { return adapter.unselectLocalMonitor(); });
}
bool LocalSharingSelector::selectLocalWindowShare(const std::string& id) {
  return select("LocalSharingSelector::selectLocalWindowShare() :", m_windows, id, "Already selected",
                [&](IRxDeridUzuviz& adapter) { return adapter.selectLocalWindowShare(id); });
}
void LocalSharingSelector::unselectLocalWindowShare() {
  select("LocalSharingSelector::unselectLocalWindowShare() :", m_windows, std::nullopt, "Already unselected",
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
  const auto displays = m_listDisplays();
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
