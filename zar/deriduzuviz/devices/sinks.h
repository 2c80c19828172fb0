// Where the pictures and the sound of this computer go: to a room or call, or to a renderer here. A source makes one
// stream in each sink that it is added to, and tells sinks apart by their address; it keeps both until it is removed.
//
// Sources call sinks and streams under none of their locks, from any thread, and may be called back from inside. Frames
// of one source come one after another. One that was already on its way may still reach a stream that has been taken
// out; a stream that must not pass it on closes a gate of its own.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/frames/audioframe.h"
#include "platform/frames/videoframe.h"
#include "zar/deriduzuviz/devices/cameracontrol.h"
#include "zar/deriduzuviz/devices/host.h"
#include "zar/deriduzuviz/statistics/statistics.h"
#include "zar/records/media/constraints.h"
#include "zar/records/media/source.h"

// ---- pictures to the far end

/// A `DarodRemoteRendererStream`.
class DarodRemoteVideoStream {
 public:
  virtual ~DarodRemoteVideoStream() = default;

  /// Whether it is shared afterwards. Either may be called when it is so already.
  virtual bool enable() = 0;
  virtual void disable() = 0;
  /// Always I420.
  virtual void sendFrame(const ZarVideoFrame& frame) = 0;

  virtual void setConstraints(const ZarVideoSourceConstraints& constraints) = 0;
  virtual void setLowLatencyProfile(bool on) = 0;
  virtual void setTargetBitRate(std::uint32_t bitsPerSecond) = 0;
  virtual void setCameraControlCapabilities(const std::string& id, const DarodCameraControlCapabilities& can) = 0;

  /// What its encoder asks for; nothing before the first configuration.
  virtual std::optional<std::chrono::nanoseconds> minFrameInterval() const = 0;
  virtual void resetLastFrameTime() = 0;
  virtual DarodRemoteRendererStreamStats stats() const = 0;
};

/// A `DarodRemoteRenderer`.
class DarodRemoteVideoSink {
 public:
  virtual ~DarodRemoteVideoSink() = default;

  virtual std::string name() const = 0;
  virtual bool isPaused() const = 0;
  /// A stream that is not enabled yet, or null. It calls `onConfigured` when its encoder has a new size or rate.
  virtual std::shared_ptr<DarodRemoteVideoStream> createStream(const std::string& name, ZarSourceType type,
                                                               const ZarVideoSourceConstraints& constraints,
                                                               std::function<void()> onConfigured) = 0;
};

// ---- pictures to a preview or a frame listener

/// A `DarodLocalRendererStream`.
class DarodLocalVideoStream {
 public:
  virtual ~DarodLocalVideoStream() = default;

  /// Always I420, at the source's size.
  virtual void onFrame(const ZarVideoFrame& frame) = 0;
  /// Takes it out of its renderer.
  virtual void stop() = 0;

  virtual void setLabel(const std::string& label, bool isStreamLabel) = 0;
  virtual void setCameraControl(bool show, DarodCameraControlHandler handler) = 0;
  virtual bool setPosition(std::int32_t x, std::int32_t y, std::uint32_t width, std::uint32_t height,
                           std::chrono::nanoseconds frameInterval) = 0;
  virtual DarodLocalRendererStreamStats stats() const = 0;
};

/// A `DarodLocalRenderer`.
class DarodLocalVideoSink {
 public:
  virtual ~DarodLocalVideoSink() = default;

  virtual std::string name() const = 0;
  /// Makes a static stream and adds it; null when the renderer refuses. The stream calls `onChanged` when it wants
  /// another size or rate. One that keeps `device` keeps it alive until the device is removed from here or disabled.
  virtual std::shared_ptr<DarodLocalVideoStream> addStream(const DarodLocalDevice& device,
                                                           std::function<void()> onChanged) = 0;
};

// ---- sound to the far end

/// A `DarodRemoteSpeakerStream`.
class DarodRemoteAudioStream {
 public:
  virtual ~DarodRemoteAudioStream() = default;

  /// May be called when it is shared already.
  virtual bool share() = 0;
  /// Called before it is dropped. A frame that is being sent may keep the stream alive for a moment longer.
  virtual void unshare() = 0;
  virtual void sendFrame(const ZarAudioFrame& frame) = 0;

  virtual void setCapability(const ZarAudioFormat& format, std::chrono::nanoseconds frameInterval) = 0;
  virtual void setPaused(bool paused) = 0;
  /// Unprocessed sound is content, such as music; the other is a voice.
  virtual void setSignalType(bool unprocessed) = 0;
  virtual DarodRemoteSpeakerStreamStats stats() const = 0;
};

/// A `DarodRemoteSpeaker`.
class DarodRemoteAudioSink {
 public:
  virtual ~DarodRemoteAudioSink() = default;

  virtual std::string name() const = 0;
  virtual bool isPaused() const = 0;
  virtual bool isClientCanResume() const = 0;
  /// A stream of interactive audio that is not shared yet, or null.
  virtual std::shared_ptr<DarodRemoteAudioStream> createStream(const std::string& name) = 0;
};
