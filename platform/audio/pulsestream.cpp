#include "platform/audio/pulsestream.h"

#include <mutex>
#include <stdexcept>
#include <vector>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr pa_usec_t kRecordedPiece = 10 * PA_USEC_PER_MSEC;
constexpr pa_usec_t kPlaybackLatency = 40 * PA_USEC_PER_MSEC;
constexpr std::uint32_t kServersChoice = UINT32_MAX;

class Stream final : public ZarActivity {
 public:
  /// All are called under the library's lock.
  struct Handlers {
    std::function<void(pa_stream*, std::size_t bytes)> transfer;
    ZarFailureCallback fail;
    ZarInterruptionCallback interrupt;
  };

  Stream(std::shared_ptr<ZarPulseConnection> connection, Handlers handlers)
      : connection_(std::move(connection)), handlers_(std::move(handlers)) {}

  ~Stream() override {
    if (!stream_) return;
    const ZarPulseConnection::Lock lock(*connection_);
    pa_stream_set_read_callback(stream_, nullptr, nullptr);
    pa_stream_set_write_callback(stream_, nullptr, nullptr);
    pa_stream_set_suspended_callback(stream_, nullptr, nullptr);
    // A stream can't be ended before the server has confirmed it. One that we gave up waiting for lives on in the
    // context, and would keep the microphone open.
    const auto endIfReady = [](pa_stream* stream, void*) {
      if (pa_stream_get_state(stream) == PA_STREAM_READY) pa_stream_disconnect(stream);
    };
    pa_stream_set_state_callback(stream_, endIfReady, nullptr);
    endIfReady(stream_, nullptr);
    pa_stream_unref(stream_);
  }

  /// Gives what went wrong, or nothing.
  std::optional<std::string> connect(ZarPulseConnection::Kind kind, const std::string& device,
                                     const pa_sample_spec& samples) {
    const bool records = kind == ZarPulseConnection::Kind::Source;
    const ZarPulseConnection::Lock lock(*connection_);
    stream_ = pa_stream_new(connection_->context(), records ? "Recording" : "Playback", &samples, nullptr);
    if (!stream_) return connection_->lastError();
    pa_stream_set_state_callback(
        stream_, [](pa_stream*, void* self) { static_cast<Stream*>(self)->onState(); }, this);
    (records ? pa_stream_set_read_callback : pa_stream_set_write_callback)(
        stream_,
        [](pa_stream* stream, std::size_t bytes, void* self) {
          static_cast<Stream*>(self)->handlers_.transfer(stream, bytes);
        },
        this);
    pa_stream_set_suspended_callback(
        stream_,
        [](pa_stream* stream, void* self) {
          static_cast<Stream*>(self)->handlers_.interrupt(pa_stream_is_suspended(stream) > 0);
        },
        this);

    const auto bytesIn = [&](pa_usec_t time) { return static_cast<std::uint32_t>(pa_usec_to_bytes(time, &samples)); };
    const pa_buffer_attr buffer{.maxlength = kServersChoice,
                                .tlength = bytesIn(kPlaybackLatency),
                                .prebuf = kServersChoice,
                                .minreq = bytesIn(kRecordedPiece),
                                .fragsize = bytesIn(kRecordedPiece)};
    constexpr auto kFlags = static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE |
                                                           PA_STREAM_AUTO_TIMING_UPDATE | PA_STREAM_INTERPOLATE_TIMING);
    const int result = records ? pa_stream_connect_record(stream_, device.c_str(), &buffer, kFlags)
                               : pa_stream_connect_playback(stream_, device.c_str(), &buffer, kFlags, nullptr, nullptr);
    if (result < 0) return connection_->lastError();
    if (!connection_->waitUntil([this] { return pa_stream_get_state(stream_) != PA_STREAM_CREATING; }))
      return "the sound server doesn't answer";
    isRunning_ = pa_stream_get_state(stream_) == PA_STREAM_READY;
    if (!isRunning_) return connection_->lastError();
    if (pa_stream_is_suspended(stream_) > 0) handlers_.interrupt(true);  // only later changes are called back
    return std::nullopt;
  }

 private:
  void onState() {
    connection_->signal();
    if (!PA_STREAM_IS_GOOD(pa_stream_get_state(stream_)) && std::exchange(isRunning_, false))
      handlers_.fail(connection_->lastError());
  }

  const std::shared_ptr<ZarPulseConnection> connection_;
  const Handlers handlers_;
  pa_stream* stream_ = nullptr;
  bool isRunning_ = false;
};

/// Between the device and the next sample that is read or written; `guess` until the server has told.
std::chrono::microseconds latencyOf(pa_stream* stream, pa_usec_t guess) {
  pa_usec_t latency = 0;
  int isNegative = 0;
  if (pa_stream_get_latency(stream, &latency, &isNegative) < 0) return std::chrono::microseconds(guess);
  return std::chrono::microseconds(latency) * (isNegative ? -1 : 1);
}

void read(pa_stream* stream, ZarAudioIntake& intake) {
  for (;;) {
    const auto recorded = steady_clock::now() - latencyOf(stream, kRecordedPiece);
    const void* data = nullptr;
    std::size_t bytes = 0;
    if (pa_stream_peek(stream, &data, &bytes) < 0 || bytes == 0) return;
    if (data) intake.take({static_cast<const float*>(data), bytes / sizeof(float)}, recorded);  // null is a gap
    pa_stream_drop(stream);
  }
}

/// Whole blocks, so a little more than was asked for.
void write(pa_stream* stream, std::size_t wanted, ZarAudioMixer& mixer) {
  auto heard = steady_clock::now() + latencyOf(stream, kPlaybackLatency / 2);
  for (std::size_t written = 0; written < wanted; heard += ZarAudioMixer::kBlock) {
    const ZarAudioFrame block = mixer.mix(heard);
    const auto bytes = std::as_bytes(block.floats());
    if (pa_stream_write(stream, bytes.data(), bytes.size(), nullptr, 0, PA_SEEK_RELATIVE) < 0) return;
    written += bytes.size();
  }
}

pa_sample_spec floatSamples(std::uint32_t sampleRate, std::uint32_t channels) {
  return {PA_SAMPLE_FLOAT32NE, sampleRate, static_cast<std::uint8_t>(channels)};
}

struct Playback final : ZarActivity {
  std::unique_ptr<ZarActivity> stream;
  std::unique_ptr<ZarActivity> messenger;  // makes the callbacks, which the library's thread must not do
};

struct PlaybackStatus {
  void update(const std::function<void(PlaybackStatus&)>& what) {
    const std::lock_guard guard(lock);
    what(*this);
    reader->wake();
  }

  const std::shared_ptr<ZarWaiter> reader = std::make_shared<ZarWaiter>();
  std::mutex lock;
  std::optional<std::string> error;
  bool isInterrupted = false;
};

}  // namespace

ZarStarted<> ZarPulseRecord(std::shared_ptr<ZarPulseConnection> connection, const std::string& source,
                            std::uint32_t sampleRate, std::uint32_t channels, std::shared_ptr<ZarAudioIntake> intake) {
  auto stream = std::make_unique<Stream>(
      std::move(connection), Stream::Handlers{[intake](pa_stream* stream, std::size_t) { read(stream, *intake); },
                                              [intake](const std::string& error) { intake->fail(error); },
                                              [intake](bool interrupted) { intake->interrupt(interrupted); }});
  if (auto error = stream->connect(ZarPulseConnection::Kind::Source, source, floatSamples(sampleRate, channels)))
    return {.error = std::move(*error)};
  return {std::move(stream)};
}

ZarStarted<> ZarPulsePlay(std::shared_ptr<ZarPulseConnection> connection, const std::string& sink,
                          std::shared_ptr<ZarAudioMixer> mixer, ZarFailureCallback onFailure,
                          ZarInterruptionCallback onInterruption) {
  const auto status = std::make_shared<PlaybackStatus>();
  auto stream = std::make_unique<Stream>(
      std::move(connection),
      Stream::Handlers{
          [mixer](pa_stream* stream, std::size_t bytes) { write(stream, bytes, *mixer); },
          [status](const std::string& error) { status->update([&](PlaybackStatus& now) { now.error = error; }); },
          [status](bool interrupted) {
            status->update([&](PlaybackStatus& now) { now.isInterrupted = interrupted; });
          }});
  const ZarAudioFormat format = mixer->format();
  if (auto error =
          stream->connect(ZarPulseConnection::Kind::Sink, sink, floatSamples(format.sampleRate, format.channels)))
    return {.error = std::move(*error)};

  const auto tell = [status, onInterruption = std::move(onInterruption)](ZarWaiter& waiter) {
    for (bool wasInterrupted = false; waiter.wait();) {
      std::unique_lock guard(status->lock);
      if (status->error) throw std::runtime_error(*status->error);
      const bool now = status->isInterrupted;
      guard.unlock();
      if (std::exchange(wasInterrupted, now) != now && onInterruption) onInterruption(now);
    }
  };
  auto playback = std::make_unique<Playback>();
  playback->stream = std::move(stream);
  playback->messenger = ZarStartThread("AudioPlayback", tell, std::move(onFailure), status->reader);
  return {std::move(playback)};
}
