// The life of a resource manager, its inputs and its figures.
#include "base/timer/timerservice.h"
#include "base/zartask/handle.h"
#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/log.h"
#include "zar/client/resourcemanager/resourcemanager_impl.h"
#include "zar/client/resourcemanager/solver.h"

using Encoder = ZarResourceState::Source::Encoder;

namespace {

// Number of tradeoff levels a source gets when a show request sets a tradeoff and no dynamic level
// count is there yet.
constexpr std::uint32_t kShowTradeoffLevels = 5;

// Fills the dynamic part only when the limit has no effective value, so repeated calls never
// overwrite a limit that was set.
template <class T>
void giveDefault(ZarLimit<T>& limit, T value) {
  if (!limit.effective()) limit.dynamicValue = value;
}

/// True when the request has changed something.
bool applyRequest(ZarVideoSourceConstraints& source, const ZarShowRequest& request) {
  // A missing wish leaves the limit alone. Otherwise the wish is stored, and the result tells
  // whether the old dynamic value differed: going from 5 to 7 gives true, a second 7 gives false.
  const auto take = [&](std::optional<std::uint32_t> wish, ZarLimit<std::uint32_t>& limit) {
    return wish && std::exchange(limit.dynamicValue, wish) != wish;
  };
  // Both results are stored before they are combined; calling `take` inside the `||` would skip
  // the tradeoff whenever the preference had changed.
  const bool preference = take(request.preference, source.preference);
  const bool tradeoff = take(request.temporalSpatialTradeoff, source.temporalSpatialTradeoff);
  if (preference)
    ZAR_LOG(ZarResourceManagerLog, Info, "Show param change. Setting new preference for source: %s, preference: %u",
            source.sourceId.c_str(), *request.preference);
  if (tradeoff) {
    if (source.tradeoffLevels.dynamicValue.value_or(0) == 0) source.tradeoffLevels.dynamicValue = kShowTradeoffLevels;
    ZAR_LOG(ZarResourceManagerLog, Info,
            "Show param change. Setting new temporal spatial tradeoff for source: %s, value: %u",
            source.sourceId.c_str(), *request.temporalSpatialTradeoff);
  }
  return preference || tradeoff;
}

// Waits for a running callback, but only as long as the thread patience allows, then logs and goes
// on. Call it without the manager's lock, because the callback may itself call the manager and
// need that lock.
void closeGate(ZarCallbackGate& gate) {
  if (!gate.close(ZarThread::kPatience))
    ZAR_LOG(ZarResourceManagerLog, Warning, "A callback of the resource manager has not returned; going on without it");
}

}  // namespace

ZarResourceManager::ZarResourceManager(ZarResourceManagerOptions givenOptions, ZarResourceManagerSession session,
                                       ZarResourceManagerCallbacks callbacks)
    : options(std::move(givenOptions)), session(std::move(session)), callbacks(std::move(callbacks)) {
  // Reads the member, because `givenOptions` has been moved from by now.
  state.constraints = options.constraints;
  state.constraints.processor = options.processor;
}

std::shared_ptr<ZarResourceManager> ZarResourceManagerConstruct(ZarResourceManagerOptions options,
                                                                ZarResourceManagerSession session,
                                                                ZarResourceManagerCallbacks callbacks) {
  if (!ZarResourceManagerConfigIsValid(options.config)) return nullptr;
  if (!options.clock) options.clock = std::make_shared<ovra5::TimerService>();
  const auto manager =
      std::make_shared<ZarResourceManager>(std::move(options), std::move(session), std::move(callbacks));
  // Made here and not in the constructor, because the timer needs the shared pointer to the
  // manager, which exists only after make_shared.
  manager->timer = ZarTimerConstructFor(manager->options.clock, manager, ZarResourceManagerComputeUtilization);
  // Runs when the last reference is dropped. The PACE gate closes first, then the stop ends the
  // measuring and closes the sink gates, and the notifier closes last.
  return ZarHandleConstruct(manager, [](ZarResourceManager& ending) {
    closeGate(ending.paceGate);
    ZarResourceManagerStop(ending);
    ending.notifier.close();
  });
}

void ZarResourceManagerStart(ZarResourceManager& manager) {
  const std::lock_guard guard(manager.lock);
  // The exchange makes a second start do nothing while the manager runs.
  if (!std::exchange(manager.running, true)) ZarTimerStart(*manager.timer, {});
}

void ZarResourceManagerStop(ZarResourceManager& manager) {
  std::unique_lock guard(manager.lock);
  // Of several callers that stop at once, only the one that clears the flag does the rest.
  if (!std::exchange(manager.running, false)) return;
  ZarResourceState& state = manager.state;
  // Taken out before the state is replaced, because the gates are still needed for the waiting
  // below.
  const auto sinkGates = std::move(state.sinkGates);
  // Only the single-layer flag and the processor survive. The other constraints go back to their
  // defaults, not to those in the options; the flag is read before the assignment overwrites it.
  state = {.constraints = {.singleLayer = state.constraints.singleLayer, .processor = manager.options.processor}};
  // The waits below run unlocked: a callback or measurement under way may need this lock to
  // finish, and holding it would block both sides.
  guard.unlock();
  for (const auto& entry : sinkGates) closeGate(*entry.gate);
  ZarTimerStop(*manager.timer);
  guard.lock();
  // The lock was free during the waits, so another thread may have called start in between.
  if (manager.running) ZarTimerStart(*manager.timer, {});  // started again meanwhile: that timer has been stopped
}

void ZarResourceManagerSetSingleLayer(ZarResourceManager& manager, bool singleLayer) {
  const std::lock_guard guard(manager.lock);
  manager.state.constraints.singleLayer = singleLayer;
}

bool ZarResourceManagerAddVideoSourceConstraints(ZarResourceManager& manager, ZarVideoSourceConstraints source) {
  if (!manager.options.enabled) return false;
  ZarResourceStep step(manager);
  ZarResourceState& state = step.state;
  // The first source begins a sending period: missing limits get their defaults, the send samples
  // start afresh and the usage level returns to normal. Removing the last source ends the period.
  if (state.sources.empty()) {
    giveDefault(state.constraints.cpuDistribution, 100.0F);
    giveDefault(state.constraints.maxVideoSendBitrate, step.config.sendRateParams.maxVideoBitrate);
    state.send.start(step.now);
    state.sendHold = true;
    state.sendLevel = ZarUsageLevel::Normal;
    state.normalSince = step.now;
  }
  // A source added twice keeps its entry, and with it the encoder state and the last show request.
  // Its new constraints are refused with a warning, yet solving goes on with the old ones.
  if (!ZarFindSource(state.sources, source.sourceId)) state.sources.push_back({source.sourceId});
  ZarResourceManagerConstraintsAddVideoSourceConstraints(state.constraints, std::move(source));

  const auto solved = step.solveSources(state.constraints);
  // A solution is applied only when every source fits. Otherwise the failure is reported, but the
  // source stays recorded and the result is still true.
  if (step.allFit(solved)) {
    step.applyToAll(solved);
    step.logUpdate("Local Source Added");
  } else {
    step.notifyFailure(solved, "Unable to satisfy constraints.");
  }
  return true;
}

bool ZarResourceManagerUpdateVideoSourceConstraints(ZarResourceManager& manager, ZarVideoSourceConstraints source) {
  if (!manager.options.enabled) return false;
  ZarResourceStep step(manager);
  // Copied because `source` is moved into the constraints before the id is last used.
  const std::string sourceId = source.sourceId;
  // Apply the last show request again, since the far end won't repeat it.
  if (const auto* known = ZarFindSource(step.state.sources, sourceId); known && known->request)
    applyRequest(source, *known->request);
  // For an unknown source this only warns; the steps below still run and the result is true.
  ZarResourceManagerConstraintsUpdateVideoSourceConstraints(step.state.constraints, std::move(source));
  step.setUpPace(sourceId, false);
  step.updateSources(step.state.constraints);
  return true;
}

bool ZarResourceManagerRemoveVideoSourceConstraints(ZarResourceManager& manager, const std::string& sourceId) {
  if (!manager.options.enabled) return false;
  ZarResourceStep step(manager);
  ZarResourceState& state = step.state;
  ZarResourceManagerConstraintsRemoveVideoSourceConstraints(state.constraints, sourceId);
  std::erase_if(state.sources, [&](const auto& source) { return source.sourceId == sourceId; });
  // Counterpart of the set-up on the first source: with nothing left to send, the sampling stops
  // and the hold is lifted.
  if (state.sources.empty()) {
    state.send.stop();
    state.sendHold = false;
  }
  return step.updateSources(state.constraints);
}

// Brings a new encoder up to date: first the configuration, then the PACE set-up, then the stored
// show request.
void ZarResourceManagerSetEncoderCreated(ZarResourceManager& manager, const std::string& sourceId) {
  ZarResourceStep step(manager);
  auto* source = ZarFindSource(step.state.sources, sourceId);
  // An unknown source, or one whose encoder is already in use, needs nothing more.
  if (!source || source->encoder == Encoder::InUse) return;
  // True only for the source's first encoder. One that follows a destroyed encoder comes from
  // `Gone`, and gets no `tellUpdate` below.
  const bool first = std::exchange(source->encoder, Encoder::InUse) == Encoder::Awaited;
  ZAR_LOG(ZarResourceManagerLog, Info,
          first ? "Setup PACE callback for encoder of source: %s" : "Reporting encoder change for source: %s",
          sourceId.c_str());
  // A new encoder knows nothing of the last one's configuration, so it gets all of it.
  if (auto* configuration = ZarFindSource(step.state.applied.videoSourceConfigurations, sourceId)) {
    // Clears the value in the applied record itself, so the bitrate from the previous encoder's
    // PACE isn't carried over.
    configuration->paceBitrate = 0;
    step.tellEncoders({ZarVideoSourceConfigurationAnnounce(*configuration)});
  }
  if (first) step.tellUpdate();
  step.setUpPace(sourceId, true);
  // A request that came before the encoder had no effect in the session, so it is passed on again
  // now.
  if (source->request) step.passOnRequest(sourceId, *source->request);
}

void ZarResourceManagerSetEncoderDestroyed(ZarResourceManager& manager, const std::string& sourceId) {
  const std::lock_guard guard(manager.lock);
  auto* source = ZarFindSource(manager.state.sources, sourceId);
  // A source still waiting for its first encoder stays `Awaited`, so that encoder will still count
  // as the first.
  if (source && source->encoder == Encoder::InUse) source->encoder = Encoder::Gone;
}

void ZarResourceManagerSetSourceShow(ZarResourceManager& manager, const std::string& sourceId,
                                     const ZarShowRequest& request) {
  ZarResourceStep step(manager);
  auto* source = ZarFindSource(step.state.sources, sourceId);
  // The request is stored even when there is no encoder yet, for use when one is created. An
  // unchanged request skips the solving but is still passed on below.
  if (source && std::exchange(source->request, request) != request) {
    ZAR_LOG(ZarResourceManagerLog, Info, "Reporting show param change for source: %s", sourceId.c_str());
    if (source->encoder == Encoder::Awaited)
      ZAR_LOG(ZarResourceManagerLog, Debug, "Show happened before encoder created.");
    // The result is used without a null check: this relies on each entry in `state.sources` having
    // a constraint record, which adding and removing maintain by changing both lists.
    if (applyRequest(*ZarFindSource(step.state.constraints.videoSourceConstraints, sourceId), request))
      step.updateSources(step.state.constraints, "Unable to satisfy encode constraints.");
  }
  step.passOnRequest(sourceId, request);
}

bool ZarResourceManagerUpdateVideoSinkConstraints(ZarResourceManager& manager, ZarVideoSinkConstraints sink) {
  if (!manager.options.enabled) return false;
  const std::lock_guard guard(manager.lock);
  // Passes a copy, because the log line below still reads `sink`.
  const bool replaced = ZarResourceManagerConstraintsSetVideoSinkConstraints(manager.state.constraints, sink);
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "%s video sink constraint for source %s", replaced ? "Updated" : "Added",
          ZarVideoSinkConstraintsToString(sink).c_str());
  return true;
}

bool ZarResourceManagerRemoveVideoSinkConstraints(ZarResourceManager& manager, const ZarVideoSinkId& sink) {
  if (!manager.options.enabled) return false;
  std::unique_lock guard(manager.lock);
  ZarResourceState& state = manager.state;
  // With neither sink constraints nor a maximum count, there is nothing to remove.
  if (state.constraints.videoSinkConstraints.empty() && !state.constraints.maxVideoSinkCount) return false;
  ZarResourceManagerConstraintsRemoveVideoSinkConstraints(state.constraints, sink);
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "Removed video sink constraint for source %s", sink.name.c_str());
  // Forget its configuration: if it comes back with the same constraints, that must be reported again.
  std::erase_if(state.applied.videoSinkConfigurations, [&](const auto& each) { return each.sink == sink; });

  const auto entry = std::ranges::find(state.sinkGates, sink, &ZarResourceState::SinkGate::sink);
  // Without a gate there is no callback to wait for.
  if (entry == state.sinkGates.end()) return true;
  // Kept in a local of its own, because erasing the entry ends its hold on the gate while the wait
  // is still to come.
  const auto gate = entry->gate;
  state.sinkGates.erase(entry);
  // Unlocked before waiting, since the sink's callback may call the manager.
  guard.unlock();
  closeGate(*gate);
  return true;
}

bool ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(ZarResourceManager& manager) {
  if (!manager.options.enabled) return false;
  ZarResourceStep step(manager);
  // The sink constraints may arrive without any local source, so the processor share is defaulted
  // here as well.
  giveDefault(step.state.constraints.cpuDistribution, 100.0F);
  giveDefault(step.state.constraints.maxVideoRecvBitrate, step.config.recvRateParams.maxVideoBitrate);
  if (!step.updateSinks()) {
    ZAR_LOG(ZarResourceManagerUpdatesLog, Error, "Failed processing sink constraints after rendering update.");
    return false;
  }
  step.logUpdate("Sink Updated");
  return true;
}

bool ZarResourceManagerSetMaxSinkCount(ZarResourceManager& manager, std::uint32_t count) {
  if (!manager.options.enabled) return false;
  ZarResourceStep step(manager);
  ZarResourceConstraints& constraints = step.state.constraints;
  // Tests whether a count was set before, not its value: an earlier 0 counts as set. Only the very
  // first count fills in the defaults and starts the receive samples.
  if (!std::exchange(constraints.maxVideoSinkCount, count)) {
    giveDefault(constraints.cpuDistribution, 100.0F);
    giveDefault(constraints.maxVideoRecvBitrate, step.config.recvRateParams.maxVideoBitrate);
    step.state.receive.start(step.now);
  }
  if (!step.updateSinkCount()) {
    ZAR_LOG(ZarResourceManagerLog, Error, "ZarResourceManagerProcessConstraints failed when setting sink count to %u.",
            count);
    return false;
  }
  ZAR_LOG(ZarResourceManagerLog, Debug, "Set max video sinks to %u", count);
  step.logUpdate("Sink Count Changed");
  return true;
}

void ZarResourceManagerAddSendSample(ZarResourceManager& manager, std::optional<std::uint32_t> available,
                                     std::uint32_t usage) {
  const std::lock_guard guard(manager.lock);
  // The time is read under the lock, so samples from several threads are added in the order of
  // their readings.
  manager.state.send.add(available, usage, manager.options.clock->now());
}

void ZarResourceManagerAddRecvSample(ZarResourceManager& manager, std::optional<std::uint32_t> available,
                                     std::uint32_t usage) {
  const std::lock_guard guard(manager.lock);
  manager.state.receive.add(available, usage, manager.options.clock->now());
}

std::uint32_t ZarResourceManagerGetAverageCpuUsage(ZarResourceManager& manager) {
  const std::lock_guard guard(manager.lock);
  return manager.state.cpu.average();
}

std::uint32_t ZarResourceManagerGetAvailableEncodeCpu(ZarResourceManager& manager) {
  const std::lock_guard guard(manager.lock);
  // Negative values become 0 and fractions are cut off, so 79.9 gives 79.
  return static_cast<std::uint32_t>(std::max(0.0F, manager.state.constraints.cpuDistribution.effective().value_or(0)));
}

// One distribution covers both.
std::uint32_t ZarResourceManagerGetAvailableDecodeCpu(ZarResourceManager& manager) {
  return ZarResourceManagerGetAvailableEncodeCpu(manager);
}

std::uint32_t ZarResourceManagerGetAvailableRecvBandwidth(ZarResourceManager& manager) {
  const ZarResourceManagerConfig& config = manager.options.config;
  const std::lock_guard guard(manager.lock);
  // Without a maximum count, room for one sink is what is asked for.
  const std::uint64_t wanted = manager.state.constraints.maxVideoSinkCount.value_or(1);
  // Guards the division below and keeps the clamp's bounds in order, as its lower one is 1.
  if (wanted == 0) return 100;
  // How many sinks of the configured pixel rate fit into the bandwidth budget. With 4 wanted, room
  // for 3 gives 75; room for none is raised to 1 and gives 25, and room for 9 is capped to 100.
  const std::uint64_t room = ZarResourceManagerComputeDecodeBudget(manager.state.constraints, config, 0).bandwidth /
                             config.encodeParams.sinkPixelRate;
  return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(room, 1, wanted) * 100 / wanted);
}

// Compares the newest bandwidth estimate with what all sources would need at their most expensive
// candidate formats.
std::uint32_t ZarResourceManagerGetAvailableSendBandwidth(ZarResourceManager& manager) {
  std::unique_lock guard(manager.lock);
  const std::uint64_t availableKbps = manager.state.send.newestAvailable().value_or(0) / 1000;
  // Copied so that the lock can be released before the session is asked for estimates; its
  // functions may take locks of their own.
  const auto sources = manager.state.constraints.videoSourceConstraints;
  guard.unlock();
  // No estimate, or one below 1000 bits per second, which the division turns into 0, is reported
  // as full availability.
  if (availableKbps == 0) return 100;

  std::uint64_t neededKbps = 0;
  for (const ZarVideoSourceConstraints& source : sources) {
    std::uint32_t largest = 0;
    for (const auto& [width, height, interval] :
         ZarVideoSourceGetCandidates(source, manager.options.config.encodeParams)) {
      // From nanoseconds per frame to a rate: 20,000,000 gives 50.
      const double frameRate = 1e9 / static_cast<double>(interval.count());
      // A candidate without an estimate counts as 0, so it never raises the need.
      largest = std::max(largest, manager.session.estimateKbps(source.sourceId, width, height, frameRate).value_or(0));
    }
    neededKbps += largest;
  }
  // With 1,500,000 bits per second available and 2000 kbps needed, 1500 * 100 / 2000 gives 75. The
  // result stays between 1 and 100, and no known need gives 100, which also avoids dividing by
  // zero.
  return neededKbps == 0
             ? 100
             : static_cast<std::uint32_t>(std::clamp<std::uint64_t>(availableKbps * 100 / neededKbps, 1, 100));
}
