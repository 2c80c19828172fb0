/*
 * Makes the frames of the synthetic camera, screen and window, one for each tick of
 * `ZarSyntheticDevice::run`. A tick holds copies and shared pointers, not the device, so it
 * doesn't depend on the object that started it. The camera keeps one format for the whole run,
 * while screen and window go through `capture`, which looks up the surface before each frame and
 * so follows every `change`.
 */
#include "platform/synthetic/video.h"

#include "platform/synthetic/picture.h"

using namespace std::chrono_literals;

std::vector<ZarVideoCapturerCapability> ZarSyntheticCameraCapabilities(std::uint32_t mostLines) {
  std::vector<ZarVideoCapturerCapability> capabilities;
  for (const std::uint32_t lines : {180, 270, 360, 540, 720, 1080, 2160}) {
    // The list ascends, so the first size that is too high ends it: 1079 stops at 720 lines, and
    // less than 180 gives no size at all.
    if (lines > mostLines) break;
    capabilities.push_back({{lines * 16 / 9, lines}});
    for (const auto interval : {33'333'333ns, 66'666'666ns})
      capabilities.back().ranges.push_back({.shortest = interval, .longest = interval, .formats = {kZarI420}});
  }
  return capabilities;
}

ZarVideoCapture ZarSyntheticCamera::start(const ZarVideoCaptureFormat& wanted, FrameCallback onFrame,
                                          ZarFailureCallback onFailure) {
  const auto format = ZarVideoCaptureFormatChoose(settings_.capabilities, wanted);
  if (!format) return {{.error = "the camera doesn't offer this size"}};
  const auto tick = [settings = settings_, format = *format, frames = frames_, pool = ZarBufferPool(),
                     isClocked = isClocked(), onFrame = std::move(onFrame)](auto due) mutable {
    // By the time it was due, not the present, so a late tick doesn't shift the number. A clocked
    // run leaves the counter alone.
    const std::uint32_t number = isClocked ? ZarPictureNumberAt(due) : (*frames)++;
    // Before the drawing, so that the time it takes counts as part of the frame's age.
    const auto times = ZarFrameTimes::now();
    auto frame =
        settings.draw ? settings.draw(format, number) : ZarPictureDraw({settings.picture, number}, format.size, pool);
    if (frame) {
      frame->times = times;
      onFrame(*frame);
    }
    return true;
  };
  return {run(format->frameInterval, Lateness::Skip, tick, std::move(onFailure)), *format};
}

ZarSyntheticShare::ZarSyntheticShare(ZarSyntheticSurface surface) { change(std::move(surface)); }

ZarSyntheticSurface ZarSyntheticShare::surface() const {
  const std::lock_guard guard(shown_->lock);
  return shown_->surface;
}

void ZarSyntheticShare::change(ZarSyntheticSurface surface) {
  const std::lock_guard guard(shown_->lock);
  shown_->surface = std::move(surface);
}

ZarStarted<> ZarSyntheticShare::capture(std::chrono::nanoseconds interval, ZarWindowCapturer::FrameCallback onFrame,
                                        ZarFailureCallback onFailure) {
  const auto tick = [shown = shown_, pool = ZarBufferPool(), onFrame = std::move(onFrame)](auto) mutable {
    std::unique_lock guard(shown->lock);
    // Copied so that the lock is free during drawing and in `onFrame`, which may therefore call
    // `surface` or `change`.
    const ZarSyntheticSurface surface = shown->surface;
    const std::uint32_t number = shown->frames++;
    guard.unlock();

    std::optional<ZarVideoFrame> frame;
    // In any other condition the receiver gets the condition without a frame. The number has moved
    // on all the same.
    if (surface.condition == ZarWindowCondition::Ok || surface.condition == ZarWindowCondition::NotVisible)
      frame = ZarPictureDraw({surface.picture, number}, {surface.rect.width, surface.rect.height}, pool);
    if (frame) {
      frame->times = ZarFrameTimes::now();
      frame = ZarVideoFrameToBGRA(*frame, pool);
    }
    onFrame(surface.condition, frame);
    // The receiver has been told of the closing once; after that the run ends without a failure.
    return surface.condition != ZarWindowCondition::Closed;
  };
  return run(interval, Lateness::Skip, tick, std::move(onFailure));
}

ZarStarted<> ZarSyntheticScreen::start(std::chrono::nanoseconds interval, FrameCallback onFrame,
                                       ZarFailureCallback onFailure) {
  // A screen's receiver knows no conditions, so ticks without a frame pass unnoticed.
  const auto handOn = [onFrame = std::move(onFrame)](ZarWindowCondition, const std::optional<ZarVideoFrame>& frame) {
    if (frame) onFrame(*frame);
  };
  return capture(interval, handOn, std::move(onFailure));
}

std::optional<std::string> ZarSyntheticWindow::title() const {
  // One copy for both questions, so that condition and name belong to the same moment.
  const ZarSyntheticSurface now = surface();
  return now.condition == ZarWindowCondition::Closed ? std::nullopt : std::optional(now.name);
}

std::optional<ZarDesktopRect> ZarSyntheticWindow::rect() const {
  const ZarSyntheticSurface now = surface();
  return now.condition == ZarWindowCondition::Closed ? std::nullopt : std::optional(now.rect);
}
