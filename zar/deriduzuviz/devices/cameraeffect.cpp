#include "zar/deriduzuviz/devices/cameraeffect.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "zar/deriduzuviz/devices/framethreads.h"

using std::chrono::steady_clock;

namespace {

constinit ZarLogCategory DarodCameraEffectLog{"DarodCameraEffect", "Camera background effect"};

constexpr std::size_t kEventsWaiting = 16;
constexpr double kSlowMs = 66;

struct LoadEffect {
  DarodCameraEffectInfo info;
};
struct SetIntensity {
  std::uint32_t intensity;
};
struct SetTexture {
  std::string file;
};
using Consumer = std::function<void(const ZarVideoFrame&)>;
struct ProcessFrame {
  ZarVideoFrame frame;
  std::weak_ptr<const Consumer> consumer;  ///< gone when its camera has given up the effect
  steady_clock::time_point handedOver;
};
using Event = std::variant<LoadEffect, SetIntensity, SetTexture, ProcessFrame>;
constexpr const char* kEventNames[] = {
    "DAROD_CAMERAEFFECTEVENTTYPE_LoadEffect", "DAROD_CAMERAEFFECTEVENTTYPE_SetIntensity",
    "DAROD_CAMERAEFFECTEVENTTYPE_SetTexture", "DAROD_CAMERAEFFECTEVENTTYPE_ProcessFrame"};
static_assert(std::size(kEventNames) == std::variant_size_v<Event>);

struct Times {
  void add(steady_clock::duration time) {
    const double ms = std::chrono::duration<double, std::milli>(time).count();
    sum += ms;
    most = std::max(most, ms);
  }
  double sum = 0, most = 0;
};

/// The stack's levels count the other way.
int engineLevelOf(int level) { return 4 - level; }

}  // namespace

struct DarodCameraEffect : std::enable_shared_from_this<DarodCameraEffect> {
  struct Place {
    const DarodVideoSource* camera;
    std::shared_ptr<const Consumer> consumer;
  };
  struct Run {
    std::shared_ptr<DarodCameraEffectEngine> engine;
    std::shared_ptr<ZarQueue<Event>> events = std::make_shared<ZarQueue<Event>>(kEventsWaiting);
    std::unique_ptr<ZarActivity> worker;
    std::atomic<bool> isEnding = false;
  };

  ~DarodCameraEffect() {
    ZAR_LOG(DarodCameraEffectLog, Info, "DarodCameraEffectImplDestruct");
    run = nullptr;
    ZAR_LOG(DarodCameraEffectLog, Debug, "DarodCameraEffect destructed");
  }

  std::shared_ptr<Run> current() const {
    const std::lock_guard guard(lock);
    return run;
  }

  bool post(Event event) const {
    const std::size_t type = event.index();
    const auto now = current();
    if (now && !now->isEnding && now->events->tryPush(std::move(event))) {
      ZAR_LOG(DarodCameraEffectLog, Debug, "Event pushed, queue size: %zu", now->events->size());
      return true;
    }
    ZAR_LOG(DarodCameraEffectLog, Warning, "Fail to push event %s", kEventNames[type]);
    return false;
  }

  void handle(Run& now, const Event& event) {
    if (const auto* const load = std::get_if<LoadEffect>(&event)) {
      const bool isLoaded = now.engine->load(load->info);
      if (!isLoaded) ZAR_LOG(DarodCameraEffectLog, Error, "Fail to load the effect");
      isIdle = isReady = isLoaded && !now.isEnding;
    } else if (const auto* const intensity = std::get_if<SetIntensity>(&event)) {
      now.engine->setIntensity(intensity->intensity);
    } else if (const auto* const texture = std::get_if<SetTexture>(&event)) {
      now.engine->setTexture(texture->file);
    } else {
      process(now, std::get<ProcessFrame>(event));
    }
  }

  void process(Run& now, const ProcessFrame& given) {
    const auto began = steady_clock::now();
    const auto processed = now.engine->process(given.frame);
    const auto ended = steady_clock::now();
    if (const auto to = given.consumer.lock(); to && processed) (*to)(*processed);
    {
      const std::lock_guard guard(lock);
      effectTimes.add(ended - began);
      frameTimes.add(steady_clock::now() - given.handedOver);
      ++frames;
    }
    isIdle = !now.isEnding;
  }

  mutable std::mutex lock;
  std::shared_ptr<Run> run;
  std::vector<Place> line;                               ///< the first one has the effect
  std::atomic<const DarodVideoSource*> first = nullptr;  ///< its camera; atomic, since every frame reads it
  int logLevel = 3;
  std::atomic<bool> isReady = false;
  std::atomic<bool> isIdle = false;  ///< it can take a frame
  Times effectTimes, frameTimes;
  unsigned frames = 0, dropped = 0;
};

std::shared_ptr<DarodCameraEffect> DarodCameraEffectConstruct() {
  auto effect = std::make_shared<DarodCameraEffect>();
  ZAR_LOG(DarodCameraEffectLog, Debug, "DarodCameraEffectConstruct successful");
  return effect;
}

bool DarodCameraEffectStart(DarodCameraEffect& effect, std::shared_ptr<DarodCameraEffectEngine> engine,
                            DarodCameraEffectInfo info) {
  const auto run = std::make_shared<DarodCameraEffect::Run>();
  run->engine = std::move(engine);
  run->events->tryPush(LoadEffect{std::move(info)});
  std::unique_lock guard(effect.lock);
  for (std::optional<int> applied; !effect.run && applied != effect.logLevel;) {
    applied = effect.logLevel;
    guard.unlock();
    run->engine->setLogLevel(engineLevelOf(*applied));
    guard.lock();
  }
  if (effect.run) return false;
  const auto handle = [weak = effect.weak_from_this(), weakRun = std::weak_ptr(run)](const Event& event) {
    const auto self = weak.lock();
    const auto now = weakRun.lock();
    if (self && now) self->handle(*now, event);
  };
  run->worker = std::make_unique<DarodFrameThreads<Event>>("DarodCameraEffect", 1, run->events, handle);
  effect.run = run;
  return true;
}

bool DarodCameraEffectStop(DarodCameraEffect& effect) {
  const auto run = effect.current();
  if (!run || run->isEnding.exchange(true)) {
    ZAR_LOG(DarodCameraEffectLog, Warning, "DarodCameraEffect is already stopped");
    return true;
  }
  // Drop new frames until the last one has left the effect: shown without it, they would overtake that one.
  effect.isIdle = false;
  run->worker.reset();
  effect.isIdle = effect.isReady = false;
  {
    const std::lock_guard guard(effect.lock);
    effect.run = nullptr;
  }
  ZAR_LOG(DarodCameraEffectLog, Info, "DarodCameraEffect stopped");
  return true;
}

bool DarodCameraEffectIsReady(const DarodCameraEffect& effect) { return effect.isReady; }

bool DarodCameraEffectSetIntensity(DarodCameraEffect& effect, std::uint32_t intensity) {
  return effect.post(SetIntensity{intensity});
}

bool DarodCameraEffectSetTexture(DarodCameraEffect& effect, const std::string& file) {
  return effect.post(SetTexture{file});
}

bool DarodCameraEffectSetLogLevel(DarodCameraEffect& effect, int level) {
  if (level < 1 || level > 4) return false;
  std::unique_lock guard(effect.lock);
  effect.logLevel = level;
  const auto run = effect.run;
  guard.unlock();
  if (run) run->engine->setLogLevel(engineLevelOf(level));
  return true;
}

std::unique_ptr<ZarActivity> DarodCameraEffectRegister(const std::shared_ptr<DarodCameraEffect>& effect,
                                                       const DarodVideoSource* camera,
                                                       std::function<void(const ZarVideoFrame&)> onProcessed) {
  using Place = DarodCameraEffect::Place;
  struct Registration final : ZarActivity {
    Registration(std::shared_ptr<DarodCameraEffect> effect, std::shared_ptr<const Consumer> consumer)
        : effect(std::move(effect)), consumer(std::move(consumer)) {}
    ~Registration() override {
      const std::lock_guard guard(effect->lock);
      std::erase_if(effect->line, [this](const Place& place) { return place.consumer == consumer; });
      effect->first = effect->line.empty() ? nullptr : effect->line.front().camera;
    }
    const std::shared_ptr<DarodCameraEffect> effect;
    const std::shared_ptr<const Consumer> consumer;  // it may have the last reference to its camera
  };
  auto registration = std::make_unique<Registration>(effect, std::make_shared<const Consumer>(std::move(onProcessed)));
  const std::lock_guard guard(effect->lock);
  const auto own = std::ranges::find(effect->line, camera, &Place::camera);
  effect->line.insert(own == effect->line.end() ? own : std::next(own), {camera, registration->consumer});
  effect->first = effect->line.front().camera;
  return registration;
}

bool DarodCameraEffectIsFor(const DarodCameraEffect& effect, const DarodVideoSource* camera) {
  return effect.first == camera;
}

bool DarodCameraEffectProcessFrame(DarodCameraEffect& effect, const DarodVideoSource* camera,
                                   const ZarVideoFrame& frame) {
  std::unique_lock guard(effect.lock);
  const bool isItsTurn = !effect.line.empty() && effect.line.front().camera == camera;
  const auto consumer = isItsTurn ? effect.line.front().consumer : nullptr;
  guard.unlock();
  if (!consumer) return false;
  if (!effect.isIdle.exchange(false)) {
    ZAR_LOG(DarodCameraEffectLog, Debug, "Processing already in progress. Drop frame.");
    guard.lock();
    ++effect.dropped;
    return false;
  }
  if (effect.post(ProcessFrame{frame, consumer, steady_clock::now()})) return true;
  ZAR_LOG(DarodCameraEffectLog, Warning, "Fail to process frame: post event failed.");
  const auto run = effect.current();
  effect.isIdle = run && !run->isEnding;
  return false;
}

DarodCameraEffectStats DarodCameraEffectGetAndResetStats(DarodCameraEffect& effect) {
  std::unique_lock guard(effect.lock);
  const auto inEffect = std::exchange(effect.effectTimes, {}), inAll = std::exchange(effect.frameTimes, {});
  const unsigned frames = std::max(std::exchange(effect.frames, 0), 1u), dropped = std::exchange(effect.dropped, 0);
  guard.unlock();
  const DarodCameraEffectStats stats{.averageFrameProcessingTime = inAll.sum / frames,
                                     .maxFrameProcessingTime = inAll.most,
                                     .averageEffectProcessingTime = inEffect.sum / frames,
                                     .maxEffectProcessingTime = inEffect.most,
                                     .framesDropped = dropped};
  if (std::max(stats.averageFrameProcessingTime, stats.averageEffectProcessingTime) > kSlowMs)
    ZAR_LOG(DarodCameraEffectLog, Warning, "Average background substruction is %f and frame processing is %f",
            stats.averageEffectProcessingTime, stats.averageFrameProcessingTime);
  return stats;
}
