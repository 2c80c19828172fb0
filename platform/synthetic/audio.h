// A microphone that hears a tone, and a speaker that records what it plays.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>

#include "platform/audio/audiocapturer.h"
#include "platform/audio/audioplayback.h"
#include "platform/synthetic/sound.h"
#include "platform/synthetic/syntheticdevice.h"

struct ZarSyntheticMicrophoneSettings {
  std::string id = "synthetic-microphone", name = "Synthetic microphone";
  double frequency = 440;  ///< 0 for silence
  double level = -20;      ///< in dBFS
  ZarAudioFormat format{};
  /// Voice processing takes a steady tone for noise or echo, so it is left out unless this is set.
  bool isProcessed = false;
};

/// Its volume and its boost can be set and read, and change nothing.
class ZarSyntheticMicrophone final : public ZarAudioCapturer, public ZarSyntheticDevice {
 public:
  explicit ZarSyntheticMicrophone(ZarSyntheticMicrophoneSettings settings = {}) : settings_(std::move(settings)) {}

  std::string id() const override { return settings_.id; }
  std::string name() const override { return settings_.name; }
  ZarAudioFormat format() const override { return settings_.format; }
  std::optional<std::uint32_t> volume() override { return volume_; }
  bool setVolume(std::uint32_t percent) override;
  std::optional<float> boost() override { return boost_; }
  bool setBoost(float decibels) override;

  /// What is running now is interrupted, or goes on.
  void interrupt(bool interrupted);

 private:
  ZarStarted<> open(std::uint32_t sampleRate, std::uint32_t channels, std::shared_ptr<ZarAudioIntake> intake) override;
  bool isProcessed() const override { return settings_.isProcessed; }

  const ZarSyntheticMicrophoneSettings settings_;
  std::atomic<std::uint32_t> volume_ = 100;
  std::atomic<float> boost_ = 0;
  std::mutex lock_;
  std::weak_ptr<ZarAudioIntake> intake_;  ///< the last one
};

struct ZarSyntheticSpeakerSettings {
  std::string id = "synthetic-speaker", name = "Synthetic speaker";
  /// If given, all that it plays is written there and not kept in memory, from its first start on; `ZarWavRead` reads
  /// it.
  std::filesystem::path wavFile{};
};

/// One channel at 48 kHz. While it is stopped it records nothing, not even silence.
class ZarSyntheticSpeaker final : public ZarAudioPlaybackDevice, public ZarSyntheticDevice {
 public:
  explicit ZarSyntheticSpeaker(ZarSyntheticSpeakerSettings settings = {});

  std::string id() const override { return settings_.id; }
  std::string name() const override { return settings_.name; }

  /// The end of what it has played. It remembers half a minute at least.
  ZarSound heard(std::chrono::nanoseconds last = std::chrono::seconds(30)) const;

  /// What is running now is interrupted, or goes on.
  void interrupt(bool interrupted);

 private:
  struct Memory;
  ZarStarted<> open(std::shared_ptr<ZarAudioMixer> mixer, ZarFailureCallback onFailure,
                    ZarInterruptionCallback onInterruption) override;

  const ZarSyntheticSpeakerSettings settings_;
  const std::shared_ptr<Memory> memory_;
  std::mutex lock_;
  ZarInterruptionCallback onInterruption_;
};
