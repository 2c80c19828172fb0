#pragma once

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/devicemanager/devicemanager.h"
#include "tests/kit/wait.h"

namespace test {

/// Listens to a manager and notes its events as "added Camera".
template <class Device>
class DeviceEvents {
 public:
  template <class NameOf>
  DeviceEvents(ZarDeviceManager<Device>& manager, NameOf nameOf) : manager_(manager) {
    manager.start([this, nameOf](ZarDeviceEvent event, const std::shared_ptr<Device>& device) {
      constexpr const char* kWords[] = {"added ", "removed ", "default ", "changed ", "in use ", "available "};
      const std::string text = kWords[static_cast<int>(event)] + std::invoke(nameOf, *device);
      const std::lock_guard guard(lock_);
      events_.push_back(text);
    });
  }
  ~DeviceEvents() { manager_.stop(); }

  /// Waits for so many, and gives all that have come since the last call.
  std::vector<std::string> next(std::size_t count) {
    const auto haveCome = [&] {
      const std::lock_guard guard(lock_);
      return events_.size() >= count;
    };
    waitFor(haveCome, std::chrono::seconds(30));
    const std::lock_guard guard(lock_);
    return std::exchange(events_, {});
  }

 private:
  ZarDeviceManager<Device>& manager_;
  std::mutex lock_;
  std::vector<std::string> events_;
};

}  // namespace test
