/*
 * Runs the statistics window and lets other threads start, show, hide and stop it.
 * `ZarStatisticsWindow` holds the reading function and at most one open window, whose callbacks go
 * to a `Content`. On the window's thread `Content` reads the figures once a second, lays them out
 * again when something has changed, and follows the wheel. There are two locks: the window's is
 * taken first, and `Content` takes its own just for the cells.
 */
#include "zar/client/statisticswindow/statisticswindow.h"

#include <mutex>

#include "platform/window/window.h"
#include "zar/client/statisticswindow/page.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kRefreshPeriod = 1s;
constexpr auto kResponseTime = 50ms;  // to a new size or the wheel
/// In points. At first it is wide enough for every column.
constexpr ZarVideoSize kFirstSize{1480, 620}, kMinimumSize{655, 494};

/// What the window's thread works with.
class Content {
 public:
  Content(std::function<ZarStatisticsFigures()> read, std::shared_ptr<ovra5::Clock> clock)
      : read_(std::move(read)), clock_(std::move(clock)) {}

  // Events merely mark the scene as stale, so that many of them between two frames cost one
  // layout.
  void onEvent(const ZarWindowEvent& event) {
    if (const auto* resized = std::get_if<ZarWindowResized>(&event)) {
      window_ = *resized;
      isStale_ = true;
    }
    const auto* const mouse = std::get_if<ZarMouseEvent>(&event);
    if (!mouse || mouse->type != ZarMouseEvent::Type::Wheel) return;
    if (const auto list = ZarSceneHitTest(scene_, {1. * mouse->x, 1. * mouse->y})) {
      std::size_t& firstRow = scrolling_[list->tag];
      // Signed, as the result may fall below zero: row 2 less 3 steps becomes 0, not a huge
      // number. The upper limit is applied by the layout, which knows how many rows fit.
      firstRow = std::max<std::ptrdiff_t>(static_cast<std::ptrdiff_t>(firstRow) - mouse->wheelSteps, 0);
      isStale_ = true;
    }
  }

  // Gives nothing when the last scene still holds.
  std::optional<ZarScene> onFrame() {
    if (const auto now = clock_->now(); now >= nextRefresh_) {
      // Counted from now and not from the time that was due, so a delay isn't followed by a burst
      // of reads.
      nextRefresh_ = now + kRefreshPeriod;
      // Read and formatted before the lock is taken, so that `cells()` doesn't wait for a slow
      // read.
      ZarStatisticsCells fresh = ZarStatisticsCellsOf(read_());
      const std::lock_guard guard(lock_);
      cells_ = std::move(fresh);
      isStale_ = true;
    }
    if (!std::exchange(isStale_, false)) return std::nullopt;
    // The cells are read here without the lock, since this thread is the one that writes them. The
    // scene is kept for the hit test of the wheel.
    return scene_ = ZarStatisticsWindowLayout(cells_, window_.size, window_.scale, scrolling_);
  }

  /// From any thread.
  ZarStatisticsCells cells() const {
    const std::lock_guard guard(lock_);
    return cells_;
  }

 private:
  const std::function<ZarStatisticsFigures()> read_;
  const std::shared_ptr<ovra5::Clock> clock_;
  ovra5::Clock::Time nextRefresh_;
  ZarWindowResized window_;
  ZarStatisticsScrolling scrolling_{};
  ZarScene scene_;
  bool isStale_ = false;

  // Guards `cells_` alone; the members above belong to the window's thread.
  mutable std::mutex lock_;
  ZarStatisticsCells cells_;
};

}  // namespace

struct ZarStatisticsWindow {
  struct Running {
    std::function<ZarStatisticsFigures()> read{};  ///< empty once it is stopped
    std::shared_ptr<Content> content{};
    std::unique_ptr<ZarWindow> window{};
  };

  std::shared_ptr<ovra5::Clock> clock;
  mutable std::mutex lock;
  Running running;
};

std::shared_ptr<ZarStatisticsWindow> ZarStatisticsWindowStart(std::function<ZarStatisticsFigures()> read,
                                                              std::shared_ptr<ovra5::Clock> clock) {
  const auto window = std::make_shared<ZarStatisticsWindow>();
  window->clock = std::move(clock);
  window->running.read = std::move(read);
  return window;
}

void ZarStatisticsWindowStop(ZarStatisticsWindow& window) {
  std::unique_lock guard(window.lock);
  // Taken out under the lock but destroyed after it is released, at the end of the function. The
  // window goes first, as the last member, and then the content and the function.
  const auto ended = std::exchange(window.running, {});
  guard.unlock();
}

bool ZarStatisticsWindowShow(ZarStatisticsWindow& window) {
  auto& running = window.running;
  const auto isOpen = [&] { return running.window && !running.window->isGone(); };
  // Both are declared before the guard, so they are destroyed after it has unlocked. After the
  // swaps they hold what was there before, or else the new window that came too late.
  std::shared_ptr<Content> content;
  std::unique_ptr<ZarWindow> spare;
  std::unique_lock guard(window.lock);
  if (running.read && !isOpen()) {
    content = std::make_shared<Content>(running.read, window.clock);
    // The window is opened without the lock, so other calls need not wait for it.
    guard.unlock();
    spare = ZarWindow::open({.title = "Client Statistics",
                             .size = kFirstSize,
                             .minimumSize = kMinimumSize,
                             .frameInterval = kResponseTime,
                             .onEvent = [content](const ZarWindowEvent& event) { content->onEvent(event); },
                             .onFrame = [content] { return content->onFrame(); }});
    guard.lock();
    // Another thread may have stopped or shown the window meanwhile.
    if (spare && running.read && !isOpen()) {
      running.content.swap(content);
      running.window.swap(spare);
    }
  }
  if (isOpen()) running.window->setShown(true);
  return isOpen();
}

void ZarStatisticsWindowHide(ZarStatisticsWindow& window) {
  const std::lock_guard guard(window.lock);
  // The window stays open though hidden, so its cells can still be read and the next show uses it
  // again.
  if (window.running.window) window.running.window->setShown(false);
}

ZarStatisticsCells ZarStatisticsWindowGetCells(const ZarStatisticsWindow& window) {
  const std::lock_guard guard(window.lock);
  // Empty before the first show and after the stop.
  return window.running.content ? window.running.content->cells() : ZarStatisticsCells{};
}
