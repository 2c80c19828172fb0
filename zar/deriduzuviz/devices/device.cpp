#include <utility>

#include "zar/deriduzuviz/devices/device_impl.h"
#include "zar/deriduzuviz/log.h"

std::string DarodDeviceObject::name() const {
  const std::lock_guard guard(lock);
  return name_;
}

bool DarodDeviceObject::isRunning() const {
  const std::lock_guard guard(lock);
  return activity_ != nullptr;
}

bool DarodDeviceObject::schedule(std::function<void()> task) {
  const auto owner = host.lock();
  return owner && owner->postTask(std::move(task));
}

bool DarodDeviceObject::requestReconfigure() {
  if (reconfigureWaits_.exchange(true)) return true;
  const bool isQueued = schedule(whileAlive(this, [](DarodDeviceObject& device) {
    device.reconfigureWaits_ = false;
    if (device.enabled) device.reconfigure();
  }));
  if (!isQueued) reconfigureWaits_ = false;
  return isQueued;
}

void DarodDeviceObject::report(DarodDeviceState state) {
  const auto owner = host.lock();
  if (const auto device = handle(); device && owner && enabled) owner->reportState(*device, state);
}

ZarFailureCallback DarodDeviceObject::beginAttempt() {
  const auto breakOff = [attempt = ++attempt_](DarodDeviceObject& device, const std::string& error) {
    if (attempt != device.attempt_ || !device.halt()) return;
    ZAR_LOG(DeridUzuvizLog, Error, "%s %s broke off: %s", device.type, device.name().c_str(), error.c_str());
    device.onBrokenOff();
  };
  return whileAlive(this, [breakOff](DarodDeviceObject& device, const std::string& error) {
    device.schedule(std::bind(device.whileAlive(&device, breakOff), error));
  });
}

bool DarodDeviceObject::adopt(std::unique_ptr<ZarActivity> started, const std::function<void()>& note) {
  const std::lock_guard guard(lock);  // unlocks before `started` is destroyed
  if (!enabled) return false;
  activity_.swap(started);
  if (note) note();
  return true;
}

bool DarodDeviceObject::halt() {
  std::unique_ptr<ZarActivity> ending;
  const std::lock_guard guard(lock);
  ending.swap(activity_);
  return ending != nullptr;
}

bool DarodDeviceObject::retire() {
  {
    const std::lock_guard guard(lock);
    if (!enabled.exchange(false)) return false;
  }
  halt();
  return true;
}

std::unique_ptr<ZarActivity> DarodChain(std::unique_ptr<ZarActivity> source, std::unique_ptr<ZarActivity> consumer) {
  struct Chain final : ZarActivity {
    std::unique_ptr<ZarActivity> consumer, source;
  };
  auto chain = std::make_unique<Chain>();
  chain->consumer = std::move(consumer);
  chain->source = std::move(source);
  return chain;
}
