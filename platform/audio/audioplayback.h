// A speaker.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/devicemanager/devicemanager.h"
#include "platform/frames/audioframe.h"

class ZarAudioMixer;

/// One of the sounds that a speaker mixes, until it is dropped. From any thread; nothing here waits or calls back.
class ZarAudioPlaybackStream {
 public:
  struct Statistics {
    std::chrono::nanoseconds delay{};  ///< until a frame that is played now is heard
    /// The buffer collects `low` before it plays, which is never less than `lowest`. Above `highest` it hurries back to
    /// `high`, and it never holds more than `max`.
    std::chrono::nanoseconds lowestThreshold{}, lowThreshold{}, highThreshold{}, highestThreshold{}, maxThreshold{};
    std::chrono::nanoseconds played{};      ///< in all
    std::chrono::nanoseconds lastPlayed{};  ///< the steady clock's time when it was last heard; 0 for never
    std::uint64_t underruns = 0, overruns = 0;
    int lastEnergy = kZarSilentEnergy;
    bool isActive = false;  ///< it is being heard
  };

  virtual ~ZarAudioPlaybackStream() = default;

  /// Each frame may have another format.
  virtual void play(const ZarAudioFrame& frame) = 0;
  /// On at first. Off, for frames that come evenly, it keeps the smallest reserve and doesn't adapt it.
  virtual void setDejitter(bool on) = 0;
  virtual Statistics statistics() const = 0;
};

/// Mixing is the same for all devices; a device only opens its stream and takes from the mixer what it plays.
class ZarAudioPlaybackDevice {
 public:
  explicit ZarAudioPlaybackDevice(const ZarAudioFormat& format);
  virtual ~ZarAudioPlaybackDevice() = default;

  virtual std::string id() const = 0;
  virtual std::string name() const = 0;
  ZarAudioFormat format() const;

  /// Plays the streams, or silence. What they held from before is forgotten. For one user at a time.
  ZarStarted<> start(ZarFailureCallback onFailure, ZarInterruptionCallback onInterruption = {});
  /// Forgets what the streams hold and nobody has heard yet.
  void clear();
  /// Muted, the streams run on unheard.
  void setMuted(bool muted);
  std::shared_ptr<ZarAudioPlaybackStream> addStream();

  ZarAudioMixer& mixer() { return *mixer_; }

 protected:
  virtual ZarStarted<> open(std::shared_ptr<ZarAudioMixer> mixer, ZarFailureCallback onFailure,
                            ZarInterruptionCallback onInterruption) = 0;

 private:
  const std::shared_ptr<ZarAudioMixer> mixer_;
};

using ZarAudioPlaybackManager = ZarDeviceManager<ZarAudioPlaybackDevice>;
