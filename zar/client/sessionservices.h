// What the senders and receivers of one media session share. A packet finds all that it needs here, and so never takes
// the session's lock.
#pragma once

#include <atomic>
#include <memory>

#include "base/zartask/callbackgate.h"
#include "zar/client/report.h"
#include "zar/client/sessioncontrol.h"
#include "zar/mediapayload/aba.h"
#include "zar/mediapayload/energyranker.h"
#include "zar/rateshaper/bandwidthmanager.h"

/// The meaning of the bandwidth manager's trackers, in bits.
enum ZarSessionTracker : std::size_t {
  kZarReceivedBits = 0,
  kZarSentBits = 1,
  kZarRetransmittedBits = 2,
  kZarEncodedBits = 5,
};

struct ZarSessionServices {
  std::shared_ptr<ovra5::Clock> clock;
  std::shared_ptr<const ZarCodecPlugInTable> codecs;
  std::shared_ptr<const ZarMediaCallbacks> callbacks;
  std::weak_ptr<ZarMediaSessionListener> listener;
  std::shared_ptr<ZarAba> aba;
  std::shared_ptr<ZarBandwidthManager> bandwidth;
  std::shared_ptr<ZarResourceManager> resources;
  std::shared_ptr<ZarEnergyRanker> localRanker, remoteRanker;

  std::atomic<std::optional<std::uint32_t>> loudestSsrc{};
  ZarCallbackGate gate;  ///< around every call to the owner

  template <class Callback, class... Arguments>
  void report(const char* name, Callback ZarMediaCallbacks::*callback, Arguments&&... arguments) {
    if (const auto pass = gate.enter())
      ZarClientReport(name, (*callbacks).*callback, std::forward<Arguments>(arguments)...);
  }

  template <class... Parameters, class... Arguments>
  void tell(void (ZarMediaSessionListener::*event)(Parameters...), Arguments&&... arguments) {
    const auto owner = listener.lock();
    if (const auto pass = gate.enter(); pass && owner) ((*owner).*event)(std::forward<Arguments>(arguments)...);
  }
};
