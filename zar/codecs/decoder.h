// Turns the packets of one remote source into frames, and says what it misses.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/frames/mediaframe.h"
#include "zar/rtp/packet.h"

/// Whom a decoder works for. It is called with no lock held: from inside `receive`, from the decoder's own thread and
/// from the clock's.
class ZarDecoderContext {
 public:
  /// In packets; concealed in frames.
  enum class Counter { Lost, Concealed, Reordered };

  virtual ~ZarDecoderContext() = default;

  /// Video as I420; audio as "in16" with the codec's rate and channels, without energy.
  virtual void frame(ZarMediaFrame frame) = 0;
  /// Decoded, but there is nothing to deliver.
  virtual void decoded(bool interpolated) = 0;
  virtual void count(Counter counter, unsigned amount) = 0;

  /// Each request stands until it is cleared; repeating it on the wire is the context's job.
  virtual void sendFir() = 0;
  virtual void clearFir() = 0;
  virtual void sendNack(std::uint16_t sequence) = 0;
  virtual void clearNack(std::uint16_t sequence) = 0;

  virtual std::optional<std::chrono::system_clock::time_point> presentationTime(std::uint32_t timestamp) = 0;
  virtual std::chrono::nanoseconds elapsedTime(std::uint32_t timestamp, std::uint32_t clockRate) = 0;
};

/// It may be dropped on any thread, its own included. A video decoder then waits for a frame that it is delivering on
/// another thread, two seconds at most.
class ZarDecoder {
 public:
  virtual ~ZarDecoder() = default;

  /// Packets may come late, twice or never, and the stream may begin anywhere. Audio is decoded at once, video on a
  /// thread of the decoder's own.
  virtual void receive(const ZarRtpPacket& packet) = 0;

  /// Ends the decoder without waiting. It gives no more frames, apart from one that it is delivering, and keeps the
  /// given reference to itself until its thread has ended.
  virtual void retire(std::shared_ptr<ZarDecoder>) {}

  /// How far back it asks for packets; 0 when it never does.
  virtual std::size_t nackWindow() const = 0;

  /// Pixels that it decodes in a second for each point of the CPU score; 0 for audio.
  virtual std::uint32_t cpuFactor() const { return 0; }
};
