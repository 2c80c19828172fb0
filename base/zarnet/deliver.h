// How every transport calls its receivers.
#pragma once

#include <exception>
#include <memory>

#include "base/zarlog/log.h"
#include "base/zarnet/transport.h"

inline constinit ZarLogCategory ZarTransportLog{"ZarTransport", "Transports"};

/// Calls an event of the receiver, and catches what it throws. False when the receiver has gone or failed, so that the
/// connection can end.
template <class Event>
bool ZarSocketDeliver(const std::weak_ptr<ZarReceiver>& receiver, Event event) {
  const auto target = receiver.lock();
  if (!target) return false;
  try {
    event(*target);
    return true;
  } catch (const std::exception& failure) {
    ZAR_LOG(ZarTransportLog, Error, "The receiver of a connection failed: %s", failure.what());
    return false;
  }
}
