// Turns the frames of one local source into the payloads of RTP packets.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/frames/mediaframe.h"
#include "zar/codecs/pace/pace.h"
#include "zar/records/media/codec.h"
#include "zar/records/media/encoderconfiguration.h"
#include "zar/records/media/showrequest.h"
#include "zar/rtp/packet.h"

/// Leaves room for RTP, its extensions, RTX or FEC, SRTP and TURN within the 1,280 bytes that every path carries.
inline constexpr std::size_t kZarLargestPayload = 1100;

struct ZarEncodedPacket {
  ZarPayload payload{};
  std::uint32_t timestampStep{};  ///< 0 but for a frame's first packet
  bool firstOfFrame = false;
  bool marker = false;
  bool cacheable = false;
  bool intra = false;       ///< part of a key frame
  bool intraStart = false;  ///< its first packet
  bool protect = false;     ///< by FEC, in groups of `fecGroup`
  std::uint8_t fecGroup{};
  std::uint8_t dropCategory{};  ///< 0 for key frames and audio, else 1
  std::uint8_t packetClass{};   ///< likewise
  std::chrono::system_clock::time_point captured{};
};

class ZarEncoderSink {
 public:
  virtual ~ZarEncoderSink() = default;

  /// One at a time and in order: from inside `encode`, or from a thread of the encoder's own when it repeats a picture.
  virtual void send(ZarEncodedPacket packet) = 0;
  /// The far end's number for a codec that RED carries.
  virtual std::optional<std::uint8_t> payloadType(const ZarCodec& codec) = 0;
};

/// Every operation but `encode` may come from any thread, also from inside `send`: it stores a wish for the next
/// frame, and never waits for a running `encode`. What doesn't concern its kind of media does nothing.
class ZarEncoder {
 public:
  /// Rates are in bits per second, and allow for the headers of RTP, UDP and IP.
  struct State {
    std::uint32_t minimum{}, maximum{};
    std::uint32_t preferred{};  ///< what the best picture that is allowed takes
    std::uint32_t current{};    ///< what it spends now, which is no more than the encoded size needs
    unsigned quality{};         ///< from 1 to 5; from 3 on a share's text is readable
    unsigned spatialLayers = 1, temporalLayers = 1;
    std::size_t cacheSize{};    ///< the packets worth keeping for retransmission
    ZarVideoSize size{};        ///< of the last picture that it encoded, which may be smaller than the frame was
    std::uint32_t cpuFactor{};  ///< pixels that it encodes in a second for each point of the CPU score; 0 for audio
  };

  virtual ~ZarEncoder() = default;

  virtual const ZarCodec& codec() const = 0;
  virtual State state() const = 0;

  /// Sends before it returns. False for a frame that it can't take; one that it leaves out on purpose is no failure.
  virtual bool encode(const ZarMediaFrame& frame) = 0;

  /// Forgets the past: the next frame is a key frame.
  virtual void reset() = 0;
  /// Answered at most once in 500 ms; with the last picture, when no frame comes for as long.
  virtual void requestIntra() = 0;

  /// 0 when the sender pauses: it passes no frames until there is a rate again.
  virtual void setTargetBitRate(std::uint32_t bitsPerSecond) = 0;
  virtual void setShowRequest(const ZarShowRequest& request) = 0;
  /// While frames wait in the shaper, new ones are left out.
  virtual void setCongested(bool congested) = 0;
  /// Whether a packet that the far end misses still is of use to it, by its sequence number.
  virtual bool isWorthRepeating(std::uint16_t) const { return true; }
  /// In 256ths, from receiver reports.
  virtual void setLoss(std::uint8_t fraction) = 0;

  virtual void configure(const ZarEncoderConfiguration& configuration) = 0;
  virtual void setOpus(unsigned intervalMs, unsigned lossPercent, unsigned rateMultiplier) = 0;

  /// What a good picture of this size and rate takes. 0 for audio.
  virtual std::uint32_t estimateKbps(unsigned width, unsigned height, double fps) const = 0;
  /// PACE's recommendations come from inside `encode`.
  virtual void setUpPace(const ZarPaceSetUp& setUp) = 0;
};
