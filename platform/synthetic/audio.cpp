#include "platform/synthetic/audio.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numbers>
#include <utility>

#include "platform/audio/mixer.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr ZarAudioFormat kSpeakerFormat{kZarFloat32, 48000, 1};
constexpr auto kBlock = ZarAudioMixer::kBlock;
constexpr auto kRemembered = 30s;

}  // namespace

bool ZarSyntheticMicrophone::setVolume(std::uint32_t percent) {
  volume_ = std::min(percent, 100u);
  return true;
}

bool ZarSyntheticMicrophone::setBoost(float decibels) {
  boost_ = decibels;
  return true;
}

void ZarSyntheticMicrophone::interrupt(bool interrupted) {
  const std::lock_guard guard(lock_);
  if (const auto intake = intake_.lock()) intake->interrupt(interrupted);
}

ZarStarted<> ZarSyntheticMicrophone::open(std::uint32_t sampleRate, std::uint32_t channels,
                                          std::shared_ptr<ZarAudioIntake> intake) {
  {
    const std::lock_guard guard(lock_);
    intake_ = intake;
  }
  const double amplitude = std::numbers::sqrt2 * std::pow(10, settings_.level / 20);
  const double turn = 2 * std::numbers::pi * settings_.frequency / sampleRate;
  const std::size_t length = ZarAudioFormat{.sampleRate = sampleRate}.samplesIn(kBlock);
  const auto tick = [=, block = std::vector<float>(length * channels), beeps = isClocked(),
                     phase = 0.](steady_clock::time_point due) mutable {
    const bool pauses = beeps && (due - kBlock).time_since_epoch() % 1s >= 500ms;
    for (std::size_t i = 0; i < length; ++i, phase += turn)
      std::fill_n(&block[i * channels], channels, pauses ? 0.f : static_cast<float>(amplitude * std::sin(phase)));
    phase = std::fmod(phase, 2 * std::numbers::pi);
    intake->take(block, due - kBlock);
    return true;
  };
  return run(kBlock, Lateness::CatchUp, tick, [intake](const std::string& error) { intake->fail(error); });
}

struct ZarSyntheticSpeaker::Memory {
  void add(std::span<const float> block) {
    const std::lock_guard guard(lock);
    recorded += kSpeakerFormat.durationOf(block.size());
    if (file) return file->append(block);
    auto& samples = sound.samples;
    const std::size_t kept = kSpeakerFormat.samplesIn(kRemembered);
    if (samples.size() >= 2 * kept) samples.erase(samples.begin(), samples.end() - static_cast<std::ptrdiff_t>(kept));
    samples.insert(samples.end(), block.begin(), block.end());
  }

  /// Until the record is at the same place in its second as the clock.
  void addSilenceUpTo(steady_clock::time_point time) {
    add(std::vector<float>(kSpeakerFormat.samplesIn((time.time_since_epoch() + 1s - recorded % 1s) % 1s)));
  }

  std::mutex lock;
  ZarSound sound{kSpeakerFormat.sampleRate};
  std::optional<ZarWavWriter> file;
  std::chrono::nanoseconds recorded{};  // only the running activity uses it
};

ZarSyntheticSpeaker::ZarSyntheticSpeaker(ZarSyntheticSpeakerSettings settings)
    : ZarAudioPlaybackDevice(kSpeakerFormat), settings_(std::move(settings)), memory_(std::make_shared<Memory>()) {}

ZarSound ZarSyntheticSpeaker::heard(std::chrono::nanoseconds last) const {
  const std::lock_guard guard(memory_->lock);
  if (memory_->file) return ZarWavRead(settings_.wavFile, last).value_or(memory_->sound);
  return memory_->sound.last(last);
}

void ZarSyntheticSpeaker::interrupt(bool interrupted) {
  std::unique_lock guard(lock_);
  const auto tell = onInterruption_;
  guard.unlock();
  if (tell) tell(interrupted);
}

ZarStarted<> ZarSyntheticSpeaker::open(std::shared_ptr<ZarAudioMixer> mixer, ZarFailureCallback onFailure,
                                       ZarInterruptionCallback onInterruption) {
  {
    const std::lock_guard guard(lock_);
    onInterruption_ = std::move(onInterruption);
  }
  if (!settings_.wavFile.empty()) {
    const std::lock_guard guard(memory_->lock);
    auto& file = memory_->file;
    if (!file || !file->isGood()) file.emplace(settings_.wavFile, kSpeakerFormat.sampleRate);
    if (!file->isGood()) return {.error = "can't write " + settings_.wavFile.string()};
  }
  const auto tick = [mixer, memory = memory_, isOutOfStep = isClocked()](steady_clock::time_point due) mutable {
    if (std::exchange(isOutOfStep, false)) memory->addSilenceUpTo(due);
    memory->add(mixer->mix(due).floats());
    return true;
  };
  return run(kBlock, Lateness::CatchUp, tick, std::move(onFailure));
}
