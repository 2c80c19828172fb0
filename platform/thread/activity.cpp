#include "platform/thread/activity.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <system_error>

#include "platform/thread/thread.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

struct ZarWaiter::State {
  const int bell = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  std::atomic<bool> stopped = false;
};

ZarWaiter::ZarWaiter() : state_(std::make_unique<State>()) {
  if (state_->bell < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
}

ZarWaiter::~ZarWaiter() { close(state_->bell); }

bool ZarWaiter::wait(Time until, int descriptor) {
  if (isStopped()) return false;
  const auto left = std::clamp<std::chrono::nanoseconds>(until - steady_clock::now(), 0s, 24h);
  const timespec limit{left / 1s, (left % 1s).count()};
  pollfd watched[] = {{state_->bell, POLLIN, 0}, {descriptor, POLLIN, 0}};
  eventfd_t rings;
  if (ppoll(watched, 2, &limit, nullptr) > 0 && watched[0].revents) eventfd_read(state_->bell, &rings);
  return !isStopped();
}

bool ZarWaiter::sleepUntil(Time time) {
  while (steady_clock::now() < time)
    if (!wait(time)) return false;
  return !isStopped();
}

bool ZarWaiter::sleepToNextTick(Time& tick, std::chrono::nanoseconds interval) {
  tick = std::max(tick + std::min<std::chrono::nanoseconds>(interval, 24h), steady_clock::now());
  return sleepUntil(tick);
}

bool ZarWaiter::isStopped() const { return state_->stopped; }

void ZarWaiter::wake() { eventfd_write(state_->bell, 1); }

void ZarWaiter::stop() {
  state_->stopped = true;
  wake();
}

namespace {

struct Work {
  void run() {
    try {
      body(*waiter);
    } catch (const std::exception& failure) {
      body = nullptr;  // releases the device before `onFailure`, which may start it again
      if (waiter->isStopped()) return;
      if (!onFailure) throw;
      onFailure(failure.what());
    }
  }

  std::function<void(ZarWaiter&)> body;
  const ZarFailureCallback onFailure;
  const std::shared_ptr<ZarWaiter> waiter;
};

class Running final : public ZarActivity {
 public:
  Running(const std::string& name, const std::shared_ptr<Work>& work)
      : waiter_(work->waiter), thread_(name, work, [](Work& begun) { begun.run(); }) {}
  ~Running() override { waiter_->stop(); }

 private:
  const std::shared_ptr<ZarWaiter> waiter_;
  const ZarThread thread_;
};

}  // namespace

std::unique_ptr<ZarActivity> ZarStartThread(const std::string& name, std::function<void(ZarWaiter&)> body,
                                            ZarFailureCallback onFailure, std::shared_ptr<ZarWaiter> waiter) {
  return std::make_unique<Running>(
      name, std::shared_ptr<Work>(new Work{std::move(body), std::move(onFailure), std::move(waiter)}));
}
