// Solving, and carrying the result to encoders and renderers.
#include <cinttypes>

#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/cpuscore.h"
#include "zar/client/resourcemanager/log.h"
#include "zar/client/resourcemanager/resourcemanager_impl.h"
#include "zar/client/resourcemanager/solver.h"

namespace {

// ZarFrameRateOf turns the frame interval of a capability into the frame rate PACE works with.
ZarPaceOperatingPoint pointOf(const ZarVideoCapability& format) {
  return {format.width, format.height, ZarFrameRateOf(format.frameInterval)};
}

// Mean encode factor of the video senders, cut to a whole number. A factor of 0 is left out so
// that it does not drag the mean down: 100, 0 and 151 give 251 / 2 = 125. With no usable sender
// the result is 0, which also avoids dividing by zero.
std::uint32_t averageEncodeFactor(const ZarResourceManagerSnapshot& snapshot) {
  std::uint64_t sum = 0, count = 0;
  for (const auto& sender : snapshot.senders) {
    const bool isVideo =
        sender.type == ZAR_SOURCETYPE_InteractiveVideo || sender.type == ZAR_SOURCETYPE_NoninteractiveVideo;
    if (!isVideo || sender.encodeFactor == 0) continue;
    sum += sender.encodeFactor;
    ++count;
  }
  return count == 0 ? 0 : static_cast<std::uint32_t>(sum / count);
}

// The flags are independent, so one update can write up to four lines.
void logRecommendation(const ZarPaceUpdateInfo& info) {
  const char* id = info.sourceId.c_str();
  const ZarVideoOperatingMode& mode = info.operatingMode;
  if (info.resolutionChange)
    ZAR_LOG(ZarResourceManagerLog, Info, "PACE callback requesting resolution change to (%ux%u) sourceId=%s",
            info.width, info.height, id);
  if (info.frameRateChange)
    ZAR_LOG(ZarResourceManagerLog, Info, "PACE callback requesting framerate change to %u fps for sourceId=%s",
            info.frameRate, id);
  if (info.bitrateRangeChange)
    ZAR_LOG(ZarResourceManagerLog, Info, "PACE callback indicating bitrate Range change to (%u,0) for sourceId=%s",
            info.minBitrate, id);
  if (info.operatingModeChange)
    ZAR_LOG(ZarResourceManagerLog, Info, "PACE callback requesting operating mode change to (%d,%d,%d) for sourceId=%s",
            static_cast<int>(mode.c), static_cast<int>(mode.b), static_cast<int>(mode.s), id);
}

}  // namespace

// shared_from_this() needs a manager that a std::shared_ptr already owns; otherwise it throws
// std::bad_weak_ptr. Snapshot and time are read once here, so every decision of a step rests on
// the same senders and the same moment.
ZarResourceStep::ZarResourceStep(ZarResourceManager& changed)
    : manager(changed.shared_from_this()),
      config(changed.options.config),
      state(changed.state),
      snapshot(changed.session.snapshot()),
      now(changed.options.clock->now()),
      guard_(changed.notifier, changed.lock) {}

// A plain reference is enough: the calls are made by a step, which holds the manager.
template <class Call>
void ZarResourceStep::post(Call call) {
  // The call is moved into the closure. The callers below capture copies of what they pass on, not
  // references into the step or its state, and new callers should do the same.
  manager->notifier.post([&owner = *manager, call = std::move(call)] { call(owner); });
}

// Judged by the snapshot, not by the constraints: a source with no sender there does not count as
// a camera, nor does noninteractive video. applyThroughPace then configures such a source
// directly.
bool ZarResourceStep::isCamera(const std::string& sourceId) const {
  const auto* sender = ZarFindSource(snapshot.senders, sourceId);
  return sender && sender->type == ZAR_SOURCETYPE_InteractiveVideo;
}

// Solves for the given constraints, which may be a trial copy rather than those in force. The
// video result is only returned, and the caller decides whether to apply it.
ZarVideoSourceConfigurations ZarResourceStep::solveSources(const ZarResourceConstraints& constraints) {
  ZarResourceManagerLogResourceConstraints(constraints, config.encodeParams);
  const ZarPixelBudget budget =
      ZarResourceManagerComputeEncodeBudget(constraints, config, averageEncodeFactor(snapshot));
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "Enc Pixel Rate: %" PRIu64 " (%" PRIu64 ", %" PRIu64 ")", budget.rate(),
          budget.processor, budget.bandwidth);
  // Unlike the video result, this is stored at once, even if the caller then drops the solution.
  state.applied.audioSourceConfigurations =
      ZarResourceManagerProcessAudioSourceConstraints(constraints.audioSourceConstraints);
  return ZarResourceManagerProcessVideoSourceConstraints(constraints, config.encodeParams, budget.rate(),
                                                         [&](const std::string& id) { return isCamera(id); });
}

// An empty solution fits too, because all_of is true for an empty range.
bool ZarResourceStep::allFit(const ZarVideoSourceConfigurations& solved) {
  return std::ranges::all_of(solved, &ZarVideoSourceConfiguration::active);
}

// Applies a solution only if every video source got room. Otherwise the sources keep their
// formats, only activity and failure are passed on, and false tells the caller not to keep the
// constraints it tried.
bool ZarResourceStep::updateSources(const ZarResourceConstraints& constraints, const char* failure) {
  const auto solved = solveSources(constraints);
  if (allFit(solved)) {
    applyThroughPace(solved);
    return true;
  }
  tellEncoders(ZarResourceManagerUpdateSourceActivity(state.applied.videoSourceConfigurations, solved));
  notifyFailure(solved, failure);
  return false;
}

// Gives every source its new format directly, cameras included, without waiting for PACE. The
// cameras' limits are still moved, so that PACE works from the same solution.
void ZarResourceStep::applyToAll(const ZarVideoSourceConfigurations& solved) {
  tellEncoders(ZarResourceManagerUpdateSourceConfiguration(state.applied.videoSourceConfigurations, solved,
                                                           [](const std::string&) { return true; }));
  limitCameras(solved);
  tellUpdate();
}

// Only sources that are not cameras get their format here. A camera gets a new limit instead, and
// its format follows when PACE answers through applyRecommendation.
void ZarResourceStep::applyThroughPace(const ZarVideoSourceConfigurations& solved) {
  tellEncoders(ZarResourceManagerUpdateSourceActivity(state.applied.videoSourceConfigurations, solved));
  tellEncoders(ZarResourceManagerUpdateSourceConfiguration(state.applied.videoSourceConfigurations, solved,
                                                           [&](const std::string& id) { return !isCamera(id); }));
  limitCameras(solved);
}

// Compares with the last limit, not with what the encoder runs: PACE may have gone there for reasons of its own, and
// without a new limit it would leave again when those end.
void ZarResourceStep::limitCameras(const ZarVideoSourceConfigurations& solved) {
  for (const ZarVideoSourceConfiguration& configuration : solved) {
    auto* source = ZarFindSource(state.sources, configuration.sourceId);
    const ZarPaceOperatingPoint limit = pointOf(configuration.format);
    // The exchange stores the new limit before the checks below, so a camera whose encoder is not
    // in use yet still has it when setUpPace asks. An unset limit differs from any point, so the
    // first one always counts as a change; solving 1280x720 at 30 twice stops here the second
    // time.
    if (!source || std::exchange(source->limit, limit) == limit) continue;
    if (source->encoder != ZarResourceState::Source::Encoder::InUse || !isCamera(source->sourceId)) continue;
    ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "Requesting new operating point from pace: %ux%u @ %u", limit.width,
            limit.height, limit.frameRate);
    // Only the current point is given. The allowed formats and the callback are left to setUpPace.
    post([setUp = ZarPaceSetUp{.sourceId = source->sourceId, .current = limit}](ZarResourceManager& owner) {
      owner.session.setUpPace(setUp);
    });
  }
}

// The error is logged each time, but the update callback is called only if some source's state
// really changed.
void ZarResourceStep::notifyFailure(const ZarVideoSourceConfigurations& solved, const char* failure) {
  ZAR_LOG(ZarResourceManagerLog, Error, "%s", failure);
  if (tellEncoders(ZarResourceManagerNotifySourceFail(state.applied.videoSourceConfigurations, solved))) tellUpdate();
}

// Takes over what PACE asks for one camera. The source may have been removed or lost its room
// before the request arrives, so it is looked up again and the request is dropped if it is gone or
// inactive. The changes are made to a copy, which leaves the applied configurations as the old
// side of the comparison at the end.
void ZarResourceStep::applyRecommendation(const ZarPaceUpdateInfo& info) {
  auto recommended = state.applied.videoSourceConfigurations;
  auto* configuration = ZarFindSource(recommended, info.sourceId);
  auto* source = ZarFindSource(state.constraints.videoSourceConstraints, info.sourceId);
  if (!configuration || !configuration->active() || !source) return;
  logRecommendation(info);

  ZarVideoCapability& format = configuration->format;
  ZAR_LOG(ZarResourceManagerLog, Info, "RM status (%ux%u) for, sourceId=%s", format.width, format.height,
          info.sourceId.c_str());
  if (info.resolutionChange) format = {info.width, info.height, format.frameInterval};
  // A rate of 0 has no frame interval, so the old interval stays.
  if (info.frameRateChange && info.frameRate > 0) format.frameInterval = ZarFrameIntervalOf(info.frameRate);
  if (info.bitrateRangeChange) configuration->paceBitrate = info.minBitrate;
  if (info.operatingModeChange) configuration->operatingMode = info.operatingMode;
  // Must follow the operating mode change, since it overrides what PACE asked for. The bound is
  // 2,073,600 pixels: 1920x1080 is just not above it, while 2560x1440 with 3,686,400 is.
  if (ZarPixelsOf(format) > 1920 * 1080) configuration->operatingMode.c = ZarVideoOperatingModeLevel::Low;
  // Calculated after the resolution change, because the thread count depends on the new size.
  configuration->encodingThreads =
      ZarResourceManagerGetEncoderThreadCount(format.width, format.height, state.constraints.processor);
  // Kept in the constraints too, since later solves start from them and not from the applied
  // configuration.
  source->operatingMode = configuration->operatingMode;

  // The filter is the reverse of the one in applyThroughPace: here only cameras may change.
  if (tellEncoders(ZarResourceManagerUpdateSourceConfiguration(state.applied.videoSourceConfigurations, recommended,
                                                               [&](const std::string& id) { return isCamera(id); })))
    tellUpdate();
  logUpdate("PACE Callback");
}

// Gives PACE the full picture of one camera: where it stands, which formats it may use and, when
// enabled, whom to call. Anything that is not a known camera is ignored.
void ZarResourceStep::setUpPace(const std::string& sourceId, bool enable) {
  const auto* constraints = ZarFindSource(state.constraints.videoSourceConstraints, sourceId);
  const auto* source = ZarFindSource(state.sources, sourceId);
  if (!constraints || !source || !isCamera(sourceId)) return;

  // `allowed` starts as an empty vector, not as an empty optional, because the loop below pushes
  // through it.
  ZarPaceSetUp setUp{.sourceId = sourceId, .current = source->limit, .allowed = std::vector<ZarPaceOperatingPoint>()};
  // `limit` is still unset if the source was added while another one had no room.
  const auto* applied = ZarFindSource(state.applied.videoSourceConfigurations, sourceId);
  if (!setUp.current && applied && applied->active()) setUp.current = pointOf(applied->format);
  for (const ZarVideoCapability& format : ZarVideoSourceGetAdmitted(*constraints, config.encodeParams))
    setUp.allowed->push_back(pointOf(format));
  // When not enabled, the set-up is still posted, but without a callback.
  if (enable) {
    // Both encoder modes have to be 2; one alone leaves degradation on.
    setUp.disableDegradation = constraints->firstEncoderMode == 2u && constraints->secondEncoderMode == 2u;
    // The callback holds the manager weakly. A shared pointer would keep the manager alive for as
    // long as the callback is kept, and the session that gets it belongs to the manager.
    setUp.callback = [weak = std::weak_ptr(manager)](const ZarPaceUpdateInfo& info) {
      const auto alive = weak.lock();
      if (!alive) return;
      // The pass is declared in the `if`, so it outlives the temporary step, including its
      // destructor.
      if (const auto pass = alive->paceGate.enter()) ZarResourceStep(*alive).applyRecommendation(info);
    };
  }
  post([setUp = std::move(setUp)](ZarResourceManager& owner) { owner.session.setUpPace(setUp); });
}

// Returns false, with the old sink configurations untouched, when the constraints cannot be
// solved.
bool ZarResourceStep::updateSinks() {
  // Bandwidth limits the number of sinks, not what each is given.
  const std::uint64_t pixelRate =
      ZarResourceManagerComputeDecodeBudget(state.constraints, config, snapshot.decodeFactor).processor;
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "Dec Pixel Rate: %" PRIu64, pixelRate);
  auto solved = ZarResourceManagerProcessVideoSinkConstraints(state.constraints.videoSinkConstraints, pixelRate);
  if (!solved) return false;

  for (auto& change :
       ZarResourceManagerApplySinkConfigurations(state.applied.videoSinkConfigurations, std::move(*solved))) {
    // Each sink has one gate, made at its first change and reused later. The posted call shares
    // ownership, so the gate stays valid even if its entry is removed first.
    auto entry = std::ranges::find(state.sinkGates, change.sink, &ZarResourceState::SinkGate::sink);
    if (entry == state.sinkGates.end())
      entry = state.sinkGates.insert(entry, {change.sink, std::make_shared<ZarCallbackGate>()});
    post([gate = entry->gate, change = std::move(change)](ZarResourceManager& owner) {
      // The gate is asked when the call runs, not when it is posted, so a gate that refuses by
      // then still stops the callback.
      if (const auto pass = gate->enter(); pass && owner.callbacks.sinkConfig) owner.callbacks.sinkConfig(change);
    });
  }
  return true;
}

// Without a maximum, or with a maximum of 0, there is nothing to report and the result is false.
// True means that a count was calculated, not that it changed.
bool ZarResourceStep::updateSinkCount() {
  const std::uint32_t maximum = state.constraints.maxVideoSinkCount.value_or(0);
  if (maximum == 0) return false;
  const std::uint64_t pixelRate =
      ZarResourceManagerComputeDecodeBudget(state.constraints, config, snapshot.decodeFactor).rate();
  const std::uint64_t perSink = config.encodeParams.sinkPixelRate;
  const auto configured = static_cast<std::uint32_t>(state.applied.videoSinkConfigurations.size());
  // The quotient is cut to whole sinks: a rate of 60,000,000 at 25,000,000 per sink gives 2.
  // sinkPixelRate must be above 0.
  const std::uint32_t count =
      state.sinkCount.add(pixelRate / perSink, maximum, configured, state.applied.videoSinkCount);
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info,
          "Calculated %u video sinks (%u): decode pixel rate %" PRIu64 ", rate / sink %" PRIu64 ", max sinks %u", count,
          configured, pixelRate, perSink, maximum);
  // The exchange comes first so that the count is stored even when nobody listens. The callback
  // hears only of changes.
  if (std::exchange(state.applied.videoSinkCount, count) != count && manager->callbacks.sinkCount)
    post([count](ZarResourceManager& owner) { owner.callbacks.sinkCount(count); });
  return true;
}

// The result says whether there were changes, not whether a callback was there to hear them.
bool ZarResourceStep::tellEncoders(const ZarEncoderChanges& changes) {
  if (manager->callbacks.encoderConfig)
    for (const ZarEncoderChange& change : changes)
      post([change](ZarResourceManager& owner) { owner.callbacks.encoderConfig(change); });
  return !changes.empty();
}

void ZarResourceStep::tellUpdate() {
  if (manager->callbacks.update) post([](ZarResourceManager& owner) { owner.callbacks.update(); });
}

void ZarResourceStep::passOnRequest(const std::string& sourceId, const ZarShowRequest& request) {
  post([sourceId, request](ZarResourceManager& owner) { owner.session.setShowRequest(sourceId, request); });
}

// A cpu usage of 0 can mean that nothing has been judged yet. An unset distribution is logged as
// 0, although followCpu treats it as 100.
void ZarResourceStep::logUpdate(const char* entryPoint) const {
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info,
          "Entry point: %s, cpu usage: %u, cpu distribution: %f, send bandwidth usage level: %s", entryPoint,
          state.cpu.lastJudged().value_or(0), state.constraints.cpuDistribution.effective().value_or(0),
          ZarUsageLevelGetName(state.sendLevel));
  ZarResourceManagerLogConfigurations(state.applied);
}
