// Calls back when it hasn't been reset for its interval.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/timer/clock.h"

/// Any thread may call, with any lock held: nothing here waits for the callback. It expires once for each start.
struct ZarWatchdog;

std::shared_ptr<ZarWatchdog> ZarWatchdogConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                  std::chrono::nanoseconds interval, std::function<void()> expired);

/// Does nothing while it runs.
void ZarWatchdogStart(ZarWatchdog& watchdog);
void ZarWatchdogStop(ZarWatchdog& watchdog);

/// Begins the interval anew, now or later, if it runs. Takes no lock, so that every packet may call it.
void ZarWatchdogReset(ZarWatchdog& watchdog, std::chrono::nanoseconds later = {});

/// Stops it for good.
void ZarWatchdogDisable(ZarWatchdog& watchdog);

std::chrono::nanoseconds ZarWatchdogGetInterval(const ZarWatchdog& watchdog);
