// What every device object is made of: a host, something that runs, and a reconfiguration that decides whether it must.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/zartask/notifier.h"
#include "base/zartask/whilealive.h"
#include "platform/thread/activity.h"
#include "zar/deriduzuviz/devices/host.h"

/// Whatever changes what a device should do only notes that and asks for a reconfiguration. Those run one after another
/// on the host's worker, and they alone start anything.
struct DarodDeviceObject : std::enable_shared_from_this<DarodDeviceObject> {
  DarodDeviceObject(const char* type, std::weak_ptr<DarodDeviceHost> host, std::string id, std::string name)
      : type(type), host(std::move(host)), id(std::move(id)), name_(std::move(name)) {}
  virtual ~DarodDeviceObject() = default;

  std::string name() const;
  bool isRunning() const;
  bool requestReconfigure();

  const char* const type;  ///< "DarodLocalCamera": log lines begin with it
  const std::weak_ptr<DarodDeviceHost> host;
  const std::string id;
  /// Guards all that changes, also in what derives from this. Calls that must keep their order go through `notifier`.
  mutable std::mutex lock;
  ZarNotifier notifier;
  std::atomic<bool> enabled = true;  ///< cleared under the lock

 protected:
  virtual void reconfigure() = 0;
  /// Nothing for a kind that the host doesn't know.
  virtual std::optional<DarodLocalDevice> handle() { return std::nullopt; }
  virtual bool schedule(std::function<void()> task);
  /// On the worker, when what ran has failed and was stopped. The next reconfiguration tries again.
  virtual void onBrokenOff() { report(DarodDeviceState::Error); }

  template <class Self>
  std::shared_ptr<Self> shared(Self* self) {
    return {shared_from_this(), self};
  }
  /// A callback that calls `function(*self, arguments...)` for as long as the device lives.
  template <class Self, class Function>
  auto whileAlive(Self* self, Function function) {
    return ZarWhileAlive(shared(self), function);
  }

  /// On the worker. A disabled device reports nothing.
  void report(DarodDeviceState state);

  /// Gives the failure callback for the next start. Those of earlier starts do nothing from then on.
  ZarFailureCallback beginAttempt();
  /// Keeps what was started, and calls `note` under the lock. False, and it is stopped, when the device was disabled
  /// meanwhile.
  bool adopt(std::unique_ptr<ZarActivity> started, const std::function<void()>& note = {});
  /// False when nothing ran.
  bool halt();
  /// Clears `enabled` and halts. False when that was done before.
  bool retire();

  std::string name_;
  std::unique_ptr<ZarActivity> activity_;

 private:
  std::atomic<bool> reconfigureWaits_ = false;
  unsigned attempt_ = 0;
};

/// Two as one. `source` feeds `consumer`, and is stopped first.
std::unique_ptr<ZarActivity> DarodChain(std::unique_ptr<ZarActivity> source, std::unique_ptr<ZarActivity> consumer);
