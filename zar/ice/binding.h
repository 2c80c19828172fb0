// One STUN Binding request: how a server sees us, and how long it takes to answer.
//
//   probe = ZarStunBindingStart(udp->createSocket({udp, "", 0, nullptr})->connect(server), clock, [](auto answer) { …
//   });
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/records/media/candidate.h"

struct ZarStunAnswer {
  std::chrono::nanoseconds roundTrip{};    ///< from the first transmission; finding the server's address doesn't count
  std::optional<ZarHostAndPort> mapped{};  ///< nothing when the server answered with an error
};

/// Dropping the last reference gives the request up and closes its connection. That doesn't wait: a `done` that was
/// about to be called on another thread may still come.
struct ZarStunBinding;

/// Starts `connection`, which keeps messages apart, and repeats the request until it is answered. `done` is called
/// once, never from in here; with nothing when the server can't be reached or was silent for 39.5 s.
std::shared_ptr<ZarStunBinding> ZarStunBindingStart(std::shared_ptr<ZarConnection> connection,
                                                    std::shared_ptr<ovra5::Clock> clock,
                                                    std::function<void(std::optional<ZarStunAnswer>)> done);
