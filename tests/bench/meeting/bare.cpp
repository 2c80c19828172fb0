/*
 * Replays the media work of a meeting without a client around it, and adds up the processor time
 * of its parts. `measureBare` runs `Pictures` and `Sounds` on a thread each, and `pace` calls
 * their `step` at the real intervals. Each step prepares its input uncounted, then passes the work
 * of sending and receiving to `charge`, which books the time of the calling thread. Both media use
 * a `Wire` for each direction. The other two functions stand apart: one times a first picture by
 * the wall clock, the other the synthetic devices by the clock of the whole process.
 */
#include "tests/bench/meeting/bare.h"

#include <cmath>
#include <ctime>
#include <deque>
#include <numbers>
#include <thread>

#include <benchmark/benchmark.h>

#include "base/bytes/bigendian.h"
#include "platform/audio/mixer.h"
#include "platform/audio/voiceprocessor.h"
#include "platform/codecs/audiocodec.h"
#include "platform/codecs/videocodec.h"
#include "platform/synthetic/devices.h"
#include "platform/synthetic/picture.h"
#include "zar/srtp/srtp.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr ZarVideoSize kSent{1280, 720}, kReceived{640, 360};
constexpr ZarPictureCompressor::Rate kSentRate{1'700'000, 150, 30}, kReceivedRate{600'000, 150, 30};
constexpr unsigned kEffort = 2;  // what the resource manager grants on a desktop computer
constexpr auto kFrame = 33'333us, kPacketOfSound = 20'000us;
// The payload limit also sizes the buffer for a coded sound. The header is RTP's fixed part,
// without contributing sources.
constexpr std::size_t kPayload = 1100, kHeader = 12;

double secondsOf(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

template <class Work>
void charge(double& account, Work work) {
  // Subtracting the start and adding the end needs no extra variable: 0.5 s in the account with
  // the clock going from 2.0 to 2.003 leaves 0.503. The clock covers this thread only, so work
  // that an encoder hands to threads of its own isn't counted.
  account -= secondsOf(CLOCK_THREAD_CPUTIME_ID);
  work();
  account += secondsOf(CLOCK_THREAD_CPUTIME_ID);
}

/// One direction under SRTP.
class Wire {
 public:
  // Cuts a frame into sealed packets: 2500 bytes become pieces of 1100, 1100 and 300, each behind
  // its own header. An empty frame gives no packets.
  std::vector<ZarBytes> protect(ZarByteView frame) {
    std::vector<ZarBytes> packets;
    for (std::size_t at = 0; at < frame.size(); at += kPayload) {
      ZarBytes& packet = packets.emplace_back(kHeader);
      // RTP version 2, with no padding, extension or contributing sources.
      packet[0] = 0x80;
      // SRTP derives its packet index from this number, so it must advance with every packet; it
      // wraps after 65535.
      ZarStoreBigEndian(&packet[2], ++sequence_);
      const auto piece = frame.subspan(at, std::min(kPayload, frame.size() - at));
      packet.insert(packet.end(), piece.begin(), piece.end());
      ZarSrtpProtect(*out_, ZarSrtpPacketKind::Rtp, packet);
    }
    return packets;
  }

  void unprotect(std::vector<ZarBytes>& packets) {
    // Works in place. Each packet may pass only once, since SRTP refuses a repeated index as a
    // replay.
    for (ZarBytes& packet : packets) ZarSrtpUnprotect(*in_, ZarSrtpPacketKind::Rtp, packet);
  }

 private:
  // Must stay above the two contexts: members are initialized in the order of declaration, and
  // both take this key.
  const ZarSrtpKey key_ = ZarSrtpKeyGenerate();
  const std::shared_ptr<ZarSrtp> out_ = ZarSrtpConstruct(key_, ZarSrtpDirection::Send);
  const std::shared_ptr<ZarSrtp> in_ = ZarSrtpConstruct(key_, ZarSrtpDirection::Receive);
  std::uint16_t sequence_ = 0;
};

class Pictures {
 public:
  explicit Pictures(const BareMeeting& meeting) : meeting_(meeting) {
    const auto compressor = meeting.isModern ? ZarVp9Compressor : ZarH264Compressor;
    own_ = compressor({.size = kSent, .effort = kEffort}, kSentRate);
    others_ = compressor({.size = kReceived, .effort = kEffort}, kReceivedRate);
    // A decoder for each picture received, since each keeps reference frames of its own.
    for (int i = 0; i < meeting.pictures; ++i)
      decompressors_.push_back(meeting.isModern ? ZarVp9Decompressor() : ZarH264Decompressor());
  }

  void step(std::uint32_t number, BareCosts& costs) {
    // Drawn outside `charge`, as the camera's work isn't part of sending.
    const auto taken = ZarPictureDraw({1, number}, kSent, pool_);
    charge(costs.sending, [&] {
      out_.protect(own_->compress(*taken, number * kFrame, false).value().bytes);
      show(*taken, meeting_.ownShownLines);
    });
    // One encoder stands in for all the other senders, and its time isn't charged, because their
    // own machines would bear it.
    const auto coded = others_->compress(*ZarPictureDraw({2, number}, kReceived, pool_), number * kFrame, false)->bytes;
    // Copied, because the last decoder needs the bytes several steps later. The newest is in
    // front: with four decoders, step 10 gives frame 10 to the first and frame 7 to the last. The
    // last one starts at step 3 with frame 0, so each decoder gets the stream from its beginning
    // and without gaps.
    latest_.emplace_front(coded.begin(), coded.end());
    if (latest_.size() > decompressors_.size()) latest_.pop_back();
    // Each decoder is one frame behind the one before it. To decode the same bytes several times in a row would profit
    // from warm caches and branch prediction, as no client does.
    for (std::size_t i = 0; i < latest_.size(); ++i) {
      auto packets = in_.protect(latest_[i]);
      charge(costs.receiving, [&] {
        in_.unprotect(packets);
        // Reads the bytes as they were before sealing. The packets only serve to charge the
        // unprotecting, and joining them again isn't counted.
        const auto decoded = decompressors_[i]->decompress(latest_[i]);
        if (decoded.picture) show(*decoded.picture, meeting_.shownLines);
      });
    }
  }

 private:
  void show(const ZarVideoFrame& picture, std::uint32_t lines) {
    // Only ever scales down. The multiplication comes first because 16 / 9 alone would be 1 in
    // integers: 180 lines give a width of 320.
    const auto scaled = lines < picture.height ? ZarVideoFrameScale(picture, {lines * 16 / 9, lines}, pool_) : picture;
    benchmark::DoNotOptimize(ZarVideoFrameToBGRA(scaled.value(), pool_));
  }

  const BareMeeting meeting_;
  ZarBufferPool pool_;
  Wire out_, in_;
  std::unique_ptr<ZarPictureCompressor> own_, others_;
  std::deque<ZarBytes> latest_;  // of the others' frames
  std::vector<std::unique_ptr<ZarPictureDecompressor>> decompressors_;
};

class Sounds {
 public:
  explicit Sounds(const BareMeeting& meeting) : format_{kZarFloat32, meeting.isModern ? 48000u : 32000u, 1} {
    const auto compressor = meeting.isModern ? ZarOpusCompressor : ZarSpeexCompressor;
    own_ = compressor(format_);
    others_ = compressor(format_);
    for (int i = 0; i < meeting.sounds; ++i)
      decompressors_.push_back(meeting.isModern ? ZarOpusDecompressor(format_) : ZarSpeexDecompressor(format_));
    processor_.configure({.voice = true, .autoGain = true, .echoReference = speaker_});
  }

  void step(std::uint32_t number, BareCosts& costs) {
    // 20 ms are 960 samples at 48 kHz and 640 at 32 kHz.
    std::vector<float> samples(format_.samplesIn(kPacketOfSound));
    // The index counts on over the packets, so the tone has no jump between them: at 48 kHz,
    // packet 2 starts at sample 1920.
    for (std::size_t i = 0; i < samples.size(); ++i)
      samples[i] = static_cast<float>(
          0.14 * std::sin(2 * std::numbers::pi * 530 * double(number * samples.size() + i) / format_.sampleRate));
    // Used twice: `coded` is a view into it, so the own sound may be compressed into it only after
    // all decoders are done.
    std::uint8_t room[kPayload];
    const ZarByteView coded(room, others_->compress(samples, room));
    for (const auto& decompressor : decompressors_) {
      auto packets = in_.protect(coded);
      charge(costs.receiving, [&] {
        in_.unprotect(packets);
        benchmark::DoNotOptimize(decompressor->decompress(coded));
      });
    }

    const auto now = steady_clock::now();
    // The sound is played and mixed before `process` runs, so that the echo reference already
    // holds it for the same times. This is uncharged, as it is the speaker's part.
    played_->play(ZarAudioFrameOf(std::span<const float>(samples), format_));
    for (const int half : {0, 1}) speaker_->mixer().mix(now + half * ZarVoiceProcessor::kBlock);
    charge(costs.sending, [&] {
      for (const int half : {0, 1}) {
        processor_.process(std::span(samples).subspan(half * samples.size() / 2, samples.size() / 2),
                           now + half * ZarVoiceProcessor::kBlock);
      }
      out_.protect({room, own_->compress(samples, room)});
    });
  }

 private:
  // Declared first, since the processor's initializer reads it, as `played_` does `speaker_`.
  const ZarAudioFormat format_;
  const std::shared_ptr<ZarSyntheticSpeaker> speaker_ = std::make_shared<ZarSyntheticSpeaker>();
  const std::shared_ptr<ZarAudioPlaybackStream> played_ = speaker_->addStream();
  ZarVoiceProcessor processor_{format_.sampleRate, format_.channels};
  Wire out_, in_;
  std::unique_ptr<ZarSoundCompressor> own_, others_;
  std::vector<std::unique_ptr<ZarSoundDecompressor>> decompressors_;
};

/// The first second, with its key frames and allocations, isn't counted.
template <class Medium>
BareCosts pace(Medium medium, std::chrono::microseconds interval, std::chrono::seconds time) {
  BareCosts costs, ignored;
  const auto begin = steady_clock::now();
  // Ten seconds of sound make 550 steps, of which the first 50 go to `ignored` and 500 count.
  for (std::uint32_t number = 0; number * interval < time + 1s; ++number) {
    // Measured from the beginning, not from the last step, so delays don't add up; after an
    // overrun the next steps follow without a pause until they have caught up.
    std::this_thread::sleep_until(begin + number * interval);
    medium.step(number, number * interval < 1s ? ignored : costs);
  }
  return costs;
}

}  // namespace

std::chrono::duration<double> measureBareFirstPicture() {
  ZarBufferPool pool;
  const auto picture = ZarPictureDraw({}, kSent, pool).value();
  // The picture is drawn before the clock starts, while making both codecs falls within the time.
  const auto begin = steady_clock::now();
  const auto compressor = ZarH264Compressor({.size = kSent, .effort = kEffort}, kSentRate);
  const auto decompressor = ZarH264Decompressor();
  ZarVideoFrameToBGRA(decompressor->decompress(compressor->compress(picture, 0us, true)->bytes).picture.value(), pool);
  return steady_clock::now() - begin;
}

double measureDevices(std::chrono::seconds time) {
  const auto devices = ZarSyntheticDevicesFrom("lines=720");
  // The three results are held until the return, so that the devices run through the whole
  // measurement.
  const auto capture = devices.camera->start({kSent, kFrame}, [](auto&) {}, {});
  const auto recording = devices.microphone->start(devices.microphone->format(), {}, [](auto&) {}, {});
  const auto playback = devices.speaker->start({});
  // Leaves the cost of starting out of the figure.
  std::this_thread::sleep_for(1s);
  const double before = secondsOf(CLOCK_PROCESS_CPUTIME_ID);
  std::this_thread::sleep_for(time);
  return (secondsOf(CLOCK_PROCESS_CPUTIME_ID) - before) / static_cast<double>(time.count());
}

BareCosts measureBare(const BareMeeting& meeting, std::chrono::seconds time) {
  BareCosts sounds;
  std::thread beside([&] { sounds = pace(Sounds(meeting), kPacketOfSound, time); });
  // The medium is built directly in the parameter of `pace`, without a move, and its set-up is
  // over before the clock there begins.
  const BareCosts pictures = pace(Pictures(meeting), kFrame, time);
  // Only after this may `sounds` be read, which the other thread writes.
  beside.join();
  const auto seconds = static_cast<double>(time.count());
  // Divides by the counted time alone, without the first second: 1.3 s of work in 10 s is a share
  // of 0.13.
  return {(pictures.sending + sounds.sending) / seconds, (pictures.receiving + sounds.receiving) / seconds};
}
