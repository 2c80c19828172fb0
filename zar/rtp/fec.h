// Forward error correction (RFC 5109, one level): the parity of a group of packets restores any one of them.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "zar/rtp/packet.h"
#include "zar/rtp/sequencewindow.h"

/// The parity of one group. Any thread may use it.
class ZarFecPacket {
 public:
  /// Follows a header that changed between protection and sending, as its extension elements do. False, with nothing
  /// changed, when the packet is not of this group or the header has another size now.
  bool replaceHeader(const ZarRtpHeader& before, const ZarRtpHeader& sent);

  /// The payload as it stands now: take it when the packet leaves, after those that it protects.
  ZarPayload write() const;

  /// Of the last packet that it protects.
  std::uint32_t timestamp() const;

 private:
  friend class ZarFecEncoder;

  bool protects(std::uint16_t sequence) const;

  mutable std::mutex lock_;
  std::uint16_t base_ = 0;
  std::uint64_t mask_ = 0;  // bit n: base + n
  std::uint32_t timestamp_ = 0;
  ZarBytes parity_;
};

/// For one stream. The caller keeps threads apart.
class ZarFecEncoder {
 public:
  static constexpr std::uint8_t kLargestGroup = 48;

  /// A group ends with its `group`th packet, or with a marker. Gives the FEC packets that are complete now, to be sent
  /// after this one.
  std::vector<std::shared_ptr<ZarFecPacket>> add(const ZarRtpPacket& packet, std::uint8_t group);

  /// The FEC packet that protects what was added last, complete or not: the one whose `replaceHeader` follows it.
  const std::shared_ptr<ZarFecPacket>& latest() const { return latest_; }

 private:
  std::shared_ptr<ZarFecPacket> latest_;
  bool open_ = false;
};

/// For one stream. Both operations give the packets that could be restored. The caller keeps threads apart.
class ZarFecDecoder {
 public:
  static constexpr std::size_t kWindow = 256;

  /// Restored packets get the SSRC of the media. A packet must come with the header under which it was protected: a
  /// retransmission whose extension elements were written anew restores its neighbours with wrong elements.
  std::vector<ZarRtpPacket> addMedia(const ZarRtpPacket& packet);
  std::vector<ZarRtpPacket> addFec(const ZarRtpPacket& packet);

  std::uint64_t restoredCount() const { return restored_; }

 private:
  struct Group {
    std::vector<std::int64_t> members;
    ZarBytes parity;
  };

  void keep(std::int64_t number, const ZarRtpPacket& packet);
  std::vector<ZarRtpPacket> restore();
  std::optional<ZarRtpPacket> restore(const Group& group, std::int64_t missing) const;

  ZarSequenceWindow<std::optional<ZarRtpPacket>> media_;  // without slots until it is used
  std::deque<Group> groups_;                              // those that still lack more than one packet
  std::uint32_t ssrc_ = 0;
  std::uint64_t restored_ = 0;
};
