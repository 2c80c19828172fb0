// What may change the picture of a camera on its way to the streams, such as another background. The library has no
// engine for that, so the effect rests, and cameras send their pictures as they are, until somebody starts it with one.
//
// Any thread may call.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/frames/videoframe.h"
#include "platform/thread/activity.h"
#include "zar/deriduzuviz/statistics/statistics.h"

enum class DarodCameraEffectType { None, Blur, VirtualBackground };

struct DarodCameraEffectInfo {
  DarodCameraEffectType type = DarodCameraEffectType::None;
  std::uint32_t blurIntensity = 5;
  std::string texture{};  ///< the file of a background
};

/// The work itself. Each call comes from the effect's own thread, one after another.
class DarodCameraEffectEngine {
 public:
  virtual ~DarodCameraEffectEngine() = default;

  virtual bool load(const DarodCameraEffectInfo& info) = 0;
  virtual void setIntensity(std::uint32_t intensity) = 0;
  virtual void setTexture(const std::string& file) = 0;
  /// Gives a frame of the same size, or nothing to drop it.
  virtual std::optional<ZarVideoFrame> process(const ZarVideoFrame& frame) = 0;
  /// Its own level, from 0 for all to 3 for errors only. The one call that comes from any thread.
  virtual void setLogLevel(int level) = 0;
};

struct DarodCameraEffect;
struct DarodVideoSource;

std::shared_ptr<DarodCameraEffect> DarodCameraEffectConstruct();

/// True also when nothing ran. The frame that is being processed still reaches its camera, before any unprocessed one.
bool DarodCameraEffectStop(DarodCameraEffect& effect);
bool DarodCameraEffectIsReady(const DarodCameraEffect& effect);

/// From 1 for errors to 4 for everything; 3 at first. Others are refused.
bool DarodCameraEffectSetLogLevel(DarodCameraEffect& effect, int level);

/// Queues the camera for the effect, which one camera has at a time; the others send unprocessed pictures until it is
/// their turn. They aren't refused, since the user's own view often holds the last camera for a moment longer than the
/// meeting. A camera that registers again is placed next to itself. Dropping the result gives up the place; a frame
/// that is being delivered may still come.
std::unique_ptr<ZarActivity> DarodCameraEffectRegister(const std::shared_ptr<DarodCameraEffect>& effect,
                                                       const DarodVideoSource* camera,
                                                       std::function<void(const ZarVideoFrame&)> onProcessed);
/// Whether that camera is the first in the line.
bool DarodCameraEffectIsFor(const DarodCameraEffect& effect, const DarodVideoSource* camera);

/// False, and the frame is dropped, while another one is being worked on, and when it isn't this camera's turn.
bool DarodCameraEffectProcessFrame(DarodCameraEffect& effect, const DarodVideoSource* camera,
                                   const ZarVideoFrame& frame);

/// Times are in milliseconds. They are counted anew after each call.
DarodCameraEffectStats DarodCameraEffectGetAndResetStats(DarodCameraEffect& effect);

// ---- Called by tests alone ----

/// Ready as soon as the engine has loaded. False while another one runs.
bool DarodCameraEffectStart(DarodCameraEffect& effect, std::shared_ptr<DarodCameraEffectEngine> engine,
                            DarodCameraEffectInfo info);

// For an effect that runs.
bool DarodCameraEffectSetIntensity(DarodCameraEffect& effect, std::uint32_t intensity);
bool DarodCameraEffectSetTexture(DarodCameraEffect& effect, const std::string& file);
