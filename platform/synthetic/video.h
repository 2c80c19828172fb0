// A camera, a screen and a window that show the numbered picture of picture.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/camera/videocapturer.h"
#include "platform/screen/screen.h"
#include "platform/synthetic/syntheticdevice.h"

/// 16:9 from 180 lines up to `mostLines`, as I420 at 30 and 15 frames a second.
std::vector<ZarVideoCapturerCapability> ZarSyntheticCameraCapabilities(std::uint32_t mostLines = 1080);

// The camera takes these over when it is made and keeps them unchanged; each start gives its tick
// a copy.
struct ZarSyntheticCameraSettings {
  std::string id = "synthetic-camera", name = "Synthetic camera";
  std::uint32_t picture = 0;
  // `start` chooses from these and fails when none suits, so an empty list makes a camera that
  // can't start.
  std::vector<ZarVideoCapturerCapability> capabilities = ZarSyntheticCameraCapabilities();
  std::shared_ptr<ZarCameraMotors> motors{};
  ZarCameraPosition position = ZarCameraPosition::External;
  // Only reported. The picture is drawn upright in the chosen size whatever stands here.
  unsigned rotation = 0;
  /// In place of the picture, which is always I420.
  std::function<std::optional<ZarVideoFrame>(const ZarVideoCaptureFormat&, std::uint32_t number)> draw{};
};

/// Its frames are numbered from 0, and count on after a new start.
class ZarSyntheticCamera final : public ZarVideoCapturer, public ZarSyntheticDevice {
 public:
  explicit ZarSyntheticCamera(ZarSyntheticCameraSettings settings = {}) : settings_(std::move(settings)) {}

  std::string id() const override { return settings_.id; }
  std::string name() const override { return settings_.name; }
  std::vector<ZarVideoCapturerCapability> capabilities() const override { return settings_.capabilities; }
  std::shared_ptr<ZarCameraMotors> motors() const override { return settings_.motors; }
  ZarCameraPosition position() const override { return settings_.position; }
  unsigned rotation() const override { return settings_.rotation; }
  ZarVideoCapture start(const ZarVideoCaptureFormat& wanted, FrameCallback onFrame,
                        ZarFailureCallback onFailure) override;

 private:
  // Constant, so the getters need no lock.
  const ZarSyntheticCameraSettings settings_;
  // Shared by the ticks of all starts, which is why the numbers go on: after frames 0 to 9 a new
  // start begins with 10. Atomic, because an old run may still be in a tick when the next one
  // begins.
  const std::shared_ptr<std::atomic<std::uint32_t>> frames_ = std::make_shared<std::atomic<std::uint32_t>>();
};

/// What a synthetic screen or window looks like at the moment.
struct ZarSyntheticSurface {
  std::string name = "Synthetic";
  // Width and height are also the size of the frames, so a change of them resizes the next frame.
  // The position is only reported.
  ZarDesktopRect rect{0, 0, 1280, 720};
  std::uint32_t picture = 0;
  ZarWindowCondition condition = ZarWindowCondition::Ok;
};

// What screen and window have in common: a surface that can be changed from any thread while it is
// captured. The derived classes add their identity and the form in which frames are handed on.
class ZarSyntheticShare : public ZarSyntheticDevice {
 public:
  ZarSyntheticSurface surface() const;
  /// Shows from the next frame on. Telling a manager is the caller's job.
  void change(ZarSyntheticSurface surface);

 protected:
  explicit ZarSyntheticShare(ZarSyntheticSurface surface);
  // Protected and not virtual, so nobody can delete a screen or window through this base.
  ~ZarSyntheticShare() = default;
  ZarStarted<> capture(std::chrono::nanoseconds interval, ZarWindowCapturer::FrameCallback onFrame,
                       ZarFailureCallback onFailure);

 private:
  // The lock guards both the surface and the counter, which can therefore be a plain integer,
  // unlike the camera's.
  struct Shown {
    std::mutex lock;
    ZarSyntheticSurface surface;
    std::uint32_t frames = 0;
  };
  // Held by the ticks as well, so a run can finish its frame after the share is gone. A second
  // start counts on from the same number.
  const std::shared_ptr<Shown> shown_ = std::make_shared<Shown>();
};

// Its id is fixed, while name and rectangle come from the surface at the moment of the call. Two
// calls can thus see different surfaces if a change falls between them.
class ZarSyntheticScreen final : public ZarScreen, public ZarSyntheticShare {
 public:
  explicit ZarSyntheticScreen(std::string id = "synthetic-screen", ZarSyntheticSurface surface = {})
      : ZarSyntheticShare(std::move(surface)), id_(std::move(id)) {}

  std::string id() const override { return id_; }
  std::string name() const override { return surface().name; }
  ZarDesktopRect rect() const override { return surface().rect; }
  ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame, ZarFailureCallback onFailure) override;

 private:
  const std::string id_;
};

// Passes conditions on together with the frames, unlike the screen. `title` and `rect` follow the
// surface and are empty once it is closed.
class ZarSyntheticWindow final : public ZarWindowCapturer, public ZarSyntheticShare {
 public:
  explicit ZarSyntheticWindow(Description description = {.number = 1}, ZarSyntheticSurface surface = {})
      : ZarSyntheticShare(std::move(surface)), description_(std::move(description)) {}

  Description description() const override { return description_; }
  std::optional<std::string> title() const override;
  std::optional<ZarDesktopRect> rect() const override;
  ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame, ZarFailureCallback onFailure) override {
    return capture(interval, std::move(onFrame), std::move(onFailure));
  }

 private:
  // Stays as it was given: a `change` of the surface's name shows in `title`, but not here.
  const Description description_;
};
