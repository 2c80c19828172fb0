// Notification that the machine has woken from sleep.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

/// Calls `woken` on a thread of its own, within about `interval` after each sleep, with how long that was. Dropping it
/// ends that, and waits for a call that is running on another thread, two seconds at most.
struct ZarPowerMonitor;

/// How long the machine has slept since it was started.
std::chrono::nanoseconds ZarPowerGetTimeAsleep();

std::shared_ptr<ZarPowerMonitor> ZarPowerMonitorConstruct(
    std::function<void(std::chrono::nanoseconds)> woken,
    std::function<std::chrono::nanoseconds()> timeAsleep = ZarPowerGetTimeAsleep,
    std::chrono::milliseconds interval = std::chrono::seconds(1));
