#include "platform/audio/voiceprocessor.h"

// The older library knows its options by the addresses of symbols, which it must share with us (see src/ktlite.map).
#pragma GCC visibility push(default)
#if __has_include(<modules/audio_processing/include/audio_processing.h>)
#include <modules/audio_processing/include/audio_processing.h>
#define HAS_CONFIG  // the library's second generation
#else
#include <webrtc/modules/audio_processing/include/audio_processing.h>
#endif
#pragma GCC visibility pop

#include <algorithm>
#include <vector>

#include "platform/audio/mixer.h"
#include "platform/frames/audioconverter.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

namespace {

// The canceller is shown the speaker's sound this long before its echo can come: early enough for any error of the
// two clocks, and always by the same time, which it needs to settle.
constexpr auto kReferenceLead = 40ms;
// The longest delay that it accepts.
constexpr nanoseconds kLongestDelay = 500ms;

#ifdef HAS_CONFIG
using Processing = rtc::scoped_refptr<webrtc::AudioProcessing>;

Processing createProcessing() { return webrtc::AudioProcessingBuilder().Create(); }

void choose(webrtc::AudioProcessing& processing, const ZarVoiceProcessing& wanted) {
  webrtc::AudioProcessing::Config config;
  config.pipeline.multi_channel_capture = true;  // or all channels would be mixed into one
  config.echo_canceller.enabled = wanted.echoReference != nullptr;
  config.high_pass_filter.enabled = wanted.voice;
  config.noise_suppression.enabled = wanted.voice;
  config.voice_detection.enabled = wanted.voice;
  // Not gain_controller1, which the older library has: in this one it raises a voice by 6 dB at most.
  config.gain_controller2.enabled = wanted.autoGain;
  config.gain_controller2.adaptive_digital.enabled = true;
  processing.ApplyConfig(config);
}

bool hearsVoice(webrtc::AudioProcessing& processing) {
  return processing.GetStatistics().voice_detected.value_or(false);
}
#else
using Processing = std::unique_ptr<webrtc::AudioProcessing>;

Processing createProcessing() {
  webrtc::Config config;
  config.Set(new webrtc::ExtendedFilter(true));
  config.Set(new webrtc::DelayAgnostic(true));     // many speakers are later than the sound server knows
  config.Set(new webrtc::ExperimentalAgc(false));  // that one wants to move the system's volume
  config.Set(new webrtc::ExperimentalNs(false));   // that one suppresses the keyboard, and some speech with it
  Processing processing(webrtc::AudioProcessing::Create(config));
  processing->gain_control()->set_mode(webrtc::GainControl::kAdaptiveDigital);
  return processing;
}

void choose(webrtc::AudioProcessing& processing, const ZarVoiceProcessing& wanted) {
  processing.echo_cancellation()->Enable(wanted.echoReference != nullptr);
  processing.high_pass_filter()->Enable(wanted.voice);
  processing.noise_suppression()->Enable(wanted.voice);
  processing.voice_detection()->Enable(wanted.voice);
  processing.gain_control()->Enable(wanted.autoGain);
}

bool hearsVoice(webrtc::AudioProcessing& processing) { return processing.voice_detection()->stream_has_voice(); }
#endif

/// Whether what comes out of the canceller may still be echo. Most echoes are found at once, but that of a speaker
/// which is later than it says takes a quarter of a minute. The proof is a second in which the speaker is heard and
/// nothing comes out. A microphone that is never quiet can't give it, so the doubt ends in any case.
class EchoDoubt {
 public:
  void played(const ZarAudioFrame& block) {
    if (!isOver_ && ZarAudioEnergy(block) > kAudible) audibleUntil_ = block.times.elapsed + kLongestDelay;
  }

  /// Of each block that comes out.
  bool isJustified(std::span<const float> block, nanoseconds recorded) {
    if (isOver_ || recorded >= audibleUntil_) return false;
    heard_ += ZarVoiceProcessor::kBlock;
    clean_ = ZarAudioEnergy(block) > kAudible ? 0s : clean_ + ZarVoiceProcessor::kBlock;
    isOver_ = clean_ >= 1s || heard_ >= 25s;
    return true;
  }

 private:
  static constexpr int kAudible = -50;

  nanoseconds audibleUntil_{}, heard_{}, clean_{};
  bool isOver_ = false;
};

}  // namespace

struct ZarVoiceProcessor::State {
  State(std::uint32_t sampleRate, std::uint32_t channels)
      : recording(static_cast<int>(sampleRate), static_cast<int>(channels)), planar(recording.num_samples()) {
    for (std::uint32_t channel = 0; channel < channels; ++channel)
      planes.push_back(&planar[channel * recording.num_frames()]);
  }

  void showReference(std::span<const float> block, std::uint32_t sampleRate) {
    const webrtc::StreamConfig config(static_cast<int>(sampleRate), 1);
    played.assign(block.begin(), block.end());
    float* const plane = played.data();
    processing->ProcessReverseStream(&plane, config, config, &plane);
  }

  /// Gives the canceller what the speaker plays up to `kReferenceLead` after `recorded`. Returns how long after
  /// `recorded` the last of it is heard.
  nanoseconds showReferenceFor(nanoseconds recorded) {
    const ZarAudioFormat speaker = wanted.echoReference->format();
    while (const auto block = reference->take(recorded + kReferenceLead)) {
      shownUntil = block->times.elapsed;
      if (wanted.preferSilence) doubt.played(*block);
      if (shownUntil > recorded - kLongestDelay) showReference(toMono->convert(*block), speaker.sampleRate);
    }
    if (shownUntil + kLongestDelay < recorded) {
      // The speaker is stopped. Without this silence the canceller would reuse the last sound again and again.
      showReference(std::vector<float>(speaker.samplesIn(kBlock)), speaker.sampleRate);
      return kReferenceLead;
    }
    return std::clamp<nanoseconds>(shownUntil - recorded, 0s, kLongestDelay);
  }

  const webrtc::StreamConfig recording;
  ZarVoiceProcessing wanted;
  Processing processing;  // null while there is nothing to do
  std::vector<float> planar, played;
  std::vector<float*> planes;
  std::shared_ptr<ZarEchoReference> reference;
  std::optional<ZarAudioConverter> toMono;
  nanoseconds shownUntil{};
  EchoDoubt doubt;
};

ZarVoiceProcessor::ZarVoiceProcessor(std::uint32_t sampleRate, std::uint32_t channels)
    : state_(std::make_unique<State>(sampleRate, channels)) {}

ZarVoiceProcessor::~ZarVoiceProcessor() = default;

void ZarVoiceProcessor::configure(const ZarVoiceProcessing& wanted) {
  State& state = *state_;
  if (wanted == state.wanted) return;
  const bool isOtherSpeaker = wanted.echoReference != state.wanted.echoReference;
  state.wanted = wanted;
  if (isOtherSpeaker) {
    state.reference = wanted.echoReference ? wanted.echoReference->mixer().addEchoReference() : nullptr;
    if (state.reference) state.toMono.emplace(wanted.echoReference->format().sampleRate, 1);
    state.doubt = {};
  }
  if (wanted == ZarVoiceProcessing{}) {
    state.processing = nullptr;
    return;
  }
  // What it has learnt about one speaker's echo is wrong for another's.
  if (isOtherSpeaker || !state.processing) state.processing = createProcessing();
  choose(*state.processing, wanted);
}

std::optional<bool> ZarVoiceProcessor::process(std::span<float> block, std::chrono::steady_clock::time_point recorded) {
  State& state = *state_;
  if (!state.processing || block.size() != state.planar.size()) return std::nullopt;
  const nanoseconds delay = state.reference ? state.showReferenceFor(recorded.time_since_epoch()) : 0s;
  state.processing->set_stream_delay_ms(static_cast<int>(delay / 1ms));  // it forgets this after every block

  const std::size_t channels = state.planes.size();
  for (std::size_t i = 0; i < block.size(); ++i) state.planes[i % channels][i / channels] = block[i];
  if (state.processing->ProcessStream(state.planes.data(), state.recording, state.recording, state.planes.data()) != 0)
    return std::nullopt;
  for (std::size_t i = 0; i < block.size(); ++i) block[i] = state.planes[i % channels][i / channels];
  if (state.wanted.preferSilence && state.doubt.isJustified(block, recorded.time_since_epoch()))
    std::ranges::fill(block, 0.f);
  if (!state.wanted.voice) return std::nullopt;
  return hearsVoice(*state.processing);
}
