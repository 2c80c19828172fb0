#include "zar/deriduzuviz/devices/shares.h"

#include <atomic>
#include <utility>

#include "zar/deriduzuviz/devices/framethreads.h"
#include "zar/deriduzuviz/devices/sharesource_impl.h"
#include "zar/deriduzuviz/devices/videorules.h"
#include "zar/deriduzuviz/log.h"
#include "zar/records/media/framerate.h"

using std::chrono::nanoseconds;

namespace {

constexpr DarodShareKind kMonitor{.type = "DarodLocalMonitor",
                                  .discreteSetter = "SetDiscreteConstraints_",
                                  .frameHandler = "CallbackFromZarDesktopCapturer"};
constexpr DarodShareKind kWindow{.type = "DarodLocalWindowShare",
                                 .discreteSetter = "SetDiscreteConstraints_",
                                 .frameHandler = "CallbackFrame",
                                 .beforeColon = ""};

constexpr std::size_t kFramesWaitingForConversion = 3;

}  // namespace

/// A share whose pictures come from a capture, which has to be started anew for another interval.
struct DarodCapturedShare : DarodShareSource {
  using DarodShareSource::DarodShareSource;

 protected:
  virtual ZarStarted<> start(nanoseconds interval) = 0;

  void retune(std::optional<nanoseconds> interval) override {
    if (!interval) {
      if (!halt()) return;
      ZAR_LOG(DeridUzuvizLog, Info, "%s %s Stopped", type, id.c_str());
      return report(DarodDeviceState::Stopped);
    }
    if (isRunning() && interval == captureInterval_) return;
    const bool ran = halt();
    if (ran) {
      ZAR_LOG(DeridUzuvizLog, Info, "%s %s Reconfigure From framerate: %u", type, id.c_str(),
              ZarFrameRateOf(captureInterval_));
    }
    auto capture = start(*interval);
    if (!capture) {
      ZAR_LOG(DeridUzuvizLog, Error, "%s %s failed to start with framerate: %u: %s", type, id.c_str(),
              ZarFrameRateOf(*interval), capture.error.c_str());
      return report(DarodDeviceState::ConfigureError);
    }
    adopt(std::move(capture.activity), [&] { captureInterval_ = *interval; });
    ZAR_LOG(DeridUzuvizLog, Info, "%s %s %s framerate: %u", type, id.c_str(), ran ? "Reconfigured To" : "Started with",
            ZarFrameRateOf(*interval));
    report(ran ? DarodDeviceState::ConfigureSuccess : DarodDeviceState::Started);
  }
};

struct DarodLocalMonitor final : DarodCapturedShare {
  DarodLocalMonitor(const std::shared_ptr<DarodDeviceHost>& host, const std::shared_ptr<ZarScreen>& screen)
      : DarodCapturedShare(kMonitor, host, screen->id(), screen->name()), screen_(screen), rect_(screen->rect()) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMonitorConstruct %s", name_.c_str());
  }
  ~DarodLocalMonitor() override { ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMonitorDestruct %s", name_.c_str()); }

  ZarDesktopRect rect() const {
    const std::lock_guard guard(lock);
    return rect_;
  }

  void update(std::shared_ptr<ZarScreen> screen) {
    std::string newName = screen->name();
    const ZarDesktopRect newRect = screen->rect();
    {
      const std::lock_guard guard(lock);
      screen_.swap(screen);
      name_ = std::move(newName);
      rect_ = newRect;
    }
    isUpdated_ = true;
    requestReconfigure();
  }

 private:
  std::optional<DarodLocalDevice> handle() override { return shared(this); }

  ZarVideoSize expectedSize() override {
    const ZarDesktopRect now = rect();
    return {now.width, now.height};
  }

  void retune(std::optional<nanoseconds> interval) override {
    if (isUpdated_.exchange(false) && interval && halt())
      ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMonitor %s Stopped due to Update", id.c_str());
    DarodCapturedShare::retune(interval);
  }

  ZarStarted<> start(nanoseconds interval) override {
    std::unique_lock guard(lock);
    const auto screen = screen_;
    const unsigned threads = DarodLocalMonitorThreadCount(rect_.height, interval);
    guard.unlock();
    ZAR_LOG(DeridUzuvizLog, Info, "setting number of threads in pool to %u", threads);

    DarodFrameConverter converter(
        "DarodLocalMonitor Convert", threads, kFramesWaitingForConversion,
        [pool = pool_](const ZarVideoFrame& frame) mutable { return ZarVideoFrameToI420(frame, pool); },
        whileAlive(this, &DarodLocalMonitor::deliver));
    const auto onFrame = [add = converter.add](const ZarVideoFrame& frame) {
      if (!add(frame)) ZAR_LOG(DeridUzuvizLog, Error, "DarodLocalMonitor ZarThreadPoolExecute failed");
    };
    auto capture = screen->start(interval, onFrame, beginAttempt());
    if (capture) capture.activity = DarodChain(std::move(capture.activity), std::move(converter.running));
    return capture;
  }

  std::shared_ptr<ZarScreen> screen_;
  ZarDesktopRect rect_;
  std::atomic<bool> isUpdated_ = false;
};

struct DarodLocalWindowShare final : DarodCapturedShare {
  DarodLocalWindowShare(const std::shared_ptr<DarodDeviceHost>& host, const std::shared_ptr<ZarWindowCapturer>& window)
      : DarodCapturedShare(kWindow, host, std::to_string(window->description().number), window->title().value_or("")),
        capturer(window),
        lastTitle_(name_) {
    ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalWindowShareConstruct %s", id.c_str());
  }
  ~DarodLocalWindowShare() override { ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalWindowShareDestruct %s", id.c_str()); }

  std::string subject() const override { return id; }

  /// The last one that could be read.
  std::string updatedTitle() {
    const auto title = enabled ? capturer->title() : std::nullopt;
    const std::lock_guard guard(lock);
    return lastTitle_ = title.value_or(lastTitle_);
  }

  const std::shared_ptr<ZarWindowCapturer> capturer;

 private:
  std::optional<DarodLocalDevice> handle() override { return shared(this); }

  ZarVideoSize expectedSize() override {
    const ZarDesktopRect now = capturer->rect().value_or(ZarDesktopRect{});
    return {now.width, now.height};
  }

  ZarStarted<> start(nanoseconds interval) override {
    return capturer->start(interval, whileAlive(this, &DarodLocalWindowShare::onFrame), beginAttempt());
  }

  void onFrame(ZarWindowCondition condition, const std::optional<ZarVideoFrame>& frame) {
    if (condition == ZarWindowCondition::Minimized || condition == ZarWindowCondition::Closed) return;
    if (const bool isVisible = condition == ZarWindowCondition::Ok; wasVisible_.exchange(isVisible) != isVisible) {
      schedule(std::bind(whileAlive(this, &DarodLocalWindowShare::report),
                         isVisible ? DarodDeviceState::Unsuspended : DarodDeviceState::Suspended));
    }
    if (!frame) return;
    const ZarVideoSize even{frame->width & ~1u, frame->height & ~1u};
    if (const auto converted = ZarVideoFrameScale(*frame, {0, 0, even.width, even.height}, even, pool_))
      deliver(*converted);
  }

  std::string lastTitle_;
  std::atomic<bool> wasVisible_ = true;
};

std::shared_ptr<DarodLocalMonitor> DarodLocalMonitorConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                              std::shared_ptr<ZarScreen> screen) {
  return screen ? std::make_shared<DarodLocalMonitor>(host, screen) : nullptr;
}

DarodVideoSource& DarodVideoSourceOf(DarodLocalMonitor& monitor) { return monitor; }
std::string DarodLocalMonitorGetId(const DarodLocalMonitor& monitor) { return monitor.id; }
std::string DarodLocalMonitorGetName(const DarodLocalMonitor& monitor) { return monitor.name(); }

DarodScreenRect DarodLocalMonitorGetScreenRect(const DarodLocalMonitor& monitor) {
  const auto [x, y, width, height] = monitor.rect();
  return {x, y, x + static_cast<std::int32_t>(width), y + static_cast<std::int32_t>(height)};
}

bool DarodLocalMonitorIsScreen(const DarodLocalMonitor& monitor, const ZarScreen& screen) {
  return monitor.enabled && monitor.id == screen.id();
}

bool DarodLocalMonitorUpdateIfScreen(DarodLocalMonitor& monitor, std::shared_ptr<ZarScreen> screen) {
  if (!screen || !DarodLocalMonitorIsScreen(monitor, *screen)) return false;
  monitor.update(std::move(screen));
  return true;
}

bool DarodLocalMonitorSetFrameInterval(DarodLocalMonitor& monitor, nanoseconds interval) {
  return monitor.setFrameInterval(interval);
}

bool DarodLocalMonitorSetBoundsConstraints(DarodLocalMonitor& monitor, const DarodFrameBounds& bounds) {
  return monitor.setBounds(bounds);
}

bool DarodLocalMonitorSetDiscreteConstraints_(DarodLocalMonitor& monitor, const DarodDiscreteFrames& frames) {
  return monitor.setDiscrete(frames);
}

std::shared_ptr<DarodLocalWindowShare> DarodLocalWindowShareConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                                      std::shared_ptr<ZarWindowCapturer> capturer) {
  return capturer ? std::make_shared<DarodLocalWindowShare>(host, capturer) : nullptr;
}

DarodVideoSource& DarodVideoSourceOf(DarodLocalWindowShare& window) { return window; }
std::string DarodLocalWindowShareGetId(const DarodLocalWindowShare& window) { return window.id; }
std::string DarodLocalWindowShareGetName(const DarodLocalWindowShare& window) { return window.name(); }
std::string DarodLocalWindowShareGetUpdatedName(DarodLocalWindowShare& window) { return window.updatedTitle(); }
std::string DarodLocalWindowShareGetPreviewLabel(const DarodLocalWindowShare& window) { return window.previewLabel(); }
void DarodLocalWindowShareSetPreviewLabel(DarodLocalWindowShare& window, const std::string& label) {
  window.setPreviewLabel(label);
}

std::string DarodLocalWindowShareGetApplicationName(const DarodLocalWindowShare& window) {
  return window.capturer->description().applicationName;
}

bool DarodLocalWindowShareIsWindowCapturer(const DarodLocalWindowShare& window, const ZarWindowCapturer& capturer) {
  return window.enabled && window.capturer.get() == &capturer;
}

bool DarodLocalWindowShareSetFrameInterval(DarodLocalWindowShare& window, nanoseconds interval) {
  return window.setFrameInterval(interval);
}

bool DarodLocalWindowShareSetBoundsConstraints(DarodLocalWindowShare& window, const DarodFrameBounds& bounds) {
  return window.setBounds(bounds);
}

bool DarodLocalWindowShareSetDiscreteConstraints_(DarodLocalWindowShare& window, const DarodDiscreteFrames& frames) {
  return window.setDiscrete(frames);
}
