// A microphone, or the sound that the computer plays.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "platform/devicemanager/devicemanager.h"
#include "platform/frames/audioframe.h"

class ZarAudioPlaybackDevice;

struct ZarVoiceProcessing {
  bool voice = false;  ///< takes out noise and rumble, and tells speech from silence
  bool autoGain = false;
  /// What this device plays is taken out of the recording.
  std::shared_ptr<ZarAudioPlaybackDevice> echoReference{};
  /// Until that has proved to work, the recording is silent while the device is heard.
  bool preferSilence = false;

  bool operator==(const ZarVoiceProcessing&) const = default;
};

/// Neither operation waits or calls back.
class ZarAudioRecording : public ZarActivity {
 public:
  /// Holds from the next frame on.
  virtual void setProcessing(const ZarVoiceProcessing& processing) = 0;
  /// Forgets what has been recorded and is in no frame yet.
  virtual void clear() = 0;
};

/// Where a device puts what it records. No call waits or calls anybody, so any lock may be held.
class ZarAudioIntake {
 public:
  virtual ~ZarAudioIntake() = default;
  /// Any number of interleaved samples, and when the first of them reached the device.
  virtual void take(std::span<const float> samples, std::chrono::steady_clock::time_point recorded) = 0;
  virtual void fail(const std::string& error) = 0;
  virtual void interrupt(bool interrupted) = 0;
};

/// Cutting into frames and voice processing are the same for all devices; a device only opens its stream.
class ZarAudioCapturer {
 public:
  using FrameCallback = std::function<void(const ZarAudioFrame&)>;
  static constexpr std::chrono::milliseconds kFrameInterval{20};

  virtual ~ZarAudioCapturer() = default;

  virtual std::string id() const = 0;
  virtual std::string name() const = 0;
  /// The format that suits it best.
  virtual ZarAudioFormat format() const = 0;

  /// The system's setting, in percent. Nothing, and false, when it can't be reached.
  virtual std::optional<std::uint32_t> volume() = 0;
  virtual bool setVolume(std::uint32_t percent) = 0;

  /// How far the device amplifies what it hears, in decibels. Nothing, and false, for one that doesn't tell.
  virtual std::optional<float> boost() { return std::nullopt; }
  virtual bool setBoost(float /*decibels*/) { return false; }

  /// Frames of `kFrameInterval` with their energy, on a thread of the recording, in any format whose rate is a multiple
  /// of 100. Several recordings may run at once, each with its own format and processing.
  ZarStarted<ZarAudioRecording> start(const ZarAudioFormat& format, const ZarVoiceProcessing& processing,
                                      FrameCallback onFrame, ZarFailureCallback onFailure,
                                      ZarInterruptionCallback onInterruption = {});

 protected:
  virtual ZarStarted<> open(std::uint32_t sampleRate, std::uint32_t channels,
                            std::shared_ptr<ZarAudioIntake> intake) = 0;
  /// False for a device whose sound is to arrive as it is, whatever is asked for.
  virtual bool isProcessed() const { return true; }
};

using ZarAudioCapturerManager = ZarDeviceManager<ZarAudioCapturer>;
