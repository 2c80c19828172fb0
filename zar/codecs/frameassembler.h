// Makes whole video frames of packets that come late, twice or never, and decides what to ask the sender for. It has no
// thread or clock: each step is given the time and says what is to be done.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "base/timer/clock.h"
#include "zar/codecs/payload/videoformat.h"
#include "zar/rtp/packet.h"
#include "zar/rtp/streamrestart.h"

class ZarFrameAssembler {
 public:
  using Time = ovra5::Clock::Time;

  /// No packet further back than this is asked for.
  static constexpr std::int64_t kWindow = 1024;

  struct Frame {
    std::vector<ZarPayload> payloads{};
    std::uint32_t timestamp{};
    bool key = false;
  };

  struct Actions {
    std::vector<Frame> frames{};  ///< each is a key frame, or follows the one before it without a gap
    std::vector<std::uint16_t> ask{}, clear{};
    std::optional<bool> wantsKey{};  ///< ask for a key frame, or stop asking
    unsigned lost = 0, reordered = 0;
  };

  explicit ZarFrameAssembler(const ZarVideoPayloadFormat& format) : format_(format) {}

  Actions add(const ZarRtpPacket& packet, Time now);
  /// Gives up what is overdue.
  Actions tick(Time now);
  /// A frame couldn't be decoded: none follows up to the next key frame.
  Actions awaitKey();

  std::optional<Time> nextTick() const;

 private:
  struct Entry {
    ZarPayload payload;
    std::uint32_t timestamp;
    bool marker;
    std::optional<ZarVideoPiece> piece;  // nothing when it is malformed

    /// Padding, which only takes a sequence number.
    bool isFiller() const { return !payload || payload->empty(); }
    bool endsFrame() const { return marker && !isFiller(); }
    bool opensKey() const { return piece && piece->opensKey; }
  };

  void begin(std::int64_t number, Actions& actions);
  void miss(std::int64_t from, std::int64_t end, Time now, Actions& actions);
  /// Where the key frame begins that this packet has completed, if it has.
  std::optional<std::int64_t> completedKey(std::int64_t number) const;
  void drain(bool atKey, Actions& actions);
  std::optional<Frame> take(std::int64_t end, bool key);
  void giveUp(std::int64_t number, Actions& actions);
  void skipTo(std::int64_t number, Actions& actions);
  void setWantsKey(bool wants, Actions& actions);

  const ZarVideoPayloadFormat& format_;
  // Sequence numbers don't wrap here.
  std::map<std::int64_t, Entry> packets_;
  std::map<std::int64_t, Time> missing_;  // and since when
  std::size_t bytes_ = 0;
  std::optional<std::int64_t> newest_;
  std::int64_t oldest_ = 0;   // that came since the stream began
  std::int64_t next_ = 0;     // all before it is done with
  std::int64_t scanned_ = 0;  // from `next_` up to it nothing is missing, and no frame ends
  bool decodable_ = false;    // the frame at `next_` follows the last one given out
  bool wantsKey_ = false;
  std::optional<std::uint8_t> pictureId_;
  Time lastArrival_{};
  ZarStreamRestart restart_;
};
