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

  // Most owners have no hooks, so a packet takes no lock for them.
  template <class... Parameters, class... Arguments>
  void report(const char* name, std::function<void(Parameters...)> ZarMediaHooks::*hook, const Arguments&... values) {
    const auto& present = callbacks->hooks.*hook;
    if (!present) return;
    if (const auto pass = gate.enter()) ZarClientReport(name, present, values...);
  }
  template <class... Parameters, class... Arguments>
  bool ask(const char* name, std::function<bool(Parameters...)> ZarMediaHooks::*hook, const Arguments&... values) {
    const auto& present = callbacks->hooks.*hook;
    if (!present) return false;
    const auto pass = gate.enter();
    return pass && ZarClientAsk(name, present, values...);
  }

  template <class... Parameters, class... Arguments>
  void tell(void (ZarMediaSessionListener::*event)(Parameters...), Arguments&&... arguments) {
    const auto owner = listener.lock();
    if (const auto pass = gate.enter(); pass && owner) ((*owner).*event)(std::forward<Arguments>(arguments)...);
  }
};
