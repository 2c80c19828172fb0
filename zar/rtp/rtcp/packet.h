// RTCP packets as values, and their form on the wire: RFC 3550, the feedback of RFC 4585 and RFC 5104, and the stack's
// own messages. A compound packet is a list of subpackets.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes/bytes.h"

struct ZarRtcpReportBlock {
  std::uint32_t ssrc{};
  std::uint8_t fractionLost{};
  std::uint32_t cumulativeLost{};  ///< 24 bits, read without a sign
  std::uint32_t highestSequence{}, jitter{};
  std::uint32_t lastSr{}, delaySinceLastSr{};  ///< in 1/65536 s
  bool operator==(const ZarRtcpReportBlock&) const = default;
};

struct ZarRtcpSr {
  std::uint32_t ssrc{};
  std::uint64_t ntpTimestamp{};  ///< seconds since 1900 in the upper half; 0 when the sender knows no capture time
  std::uint32_t rtpTimestamp{}, packetCount{}, octetCount{};
  std::vector<ZarRtcpReportBlock> blocks{};
  ZarBytes extension{};
  bool operator==(const ZarRtcpSr&) const = default;
};

struct ZarRtcpRr {
  std::uint32_t ssrc{};
  std::vector<ZarRtcpReportBlock> blocks{};
  ZarBytes extension{};
  bool operator==(const ZarRtcpRr&) const = default;
};

enum class ZarRtcpSdesType : std::uint8_t { Cname = 1, Name, Email, Phone, Loc, Tool, Note, Priv };

struct ZarRtcpSdesItem {
  ZarRtcpSdesType type = ZarRtcpSdesType::Cname;
  std::string value{};  ///< at most 255 bytes
  bool operator==(const ZarRtcpSdesItem&) const = default;
};

struct ZarRtcpSdesChunk {
  std::uint32_t ssrc{};
  std::vector<ZarRtcpSdesItem> items{};
  bool operator==(const ZarRtcpSdesChunk&) const = default;
};

struct ZarRtcpSdes {
  std::vector<ZarRtcpSdesChunk> chunks{};
  bool operator==(const ZarRtcpSdes&) const = default;
};

struct ZarRtcpBye {
  std::vector<std::uint32_t> sources{};  ///< 1 to 31, though others may send none
  std::string reason{};                  ///< at most 255 bytes
  bool operator==(const ZarRtcpBye&) const = default;
};

struct ZarRtcpApp {
  std::uint32_t ssrc{};
  std::array<std::uint8_t, 4> name{};
  ZarBytes data{};
  bool operator==(const ZarRtcpApp&) const = default;
};

struct ZarRtcpUnknown {
  std::uint8_t packetType{}, subtype{};
  ZarBytes payload{};
  bool operator==(const ZarRtcpUnknown&) const = default;
};

// Transport-layer feedback.

/// Asks for `pid`, and for `pid` + 1 + i where bit i of `blp` is set. One that came with several such pairs is read as
/// several.
struct ZarRtcpRtpfbNack {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::uint16_t pid{}, blp{};
  bool operator==(const ZarRtcpRtpfbNack&) const = default;
};

struct ZarRtcpTmmbrEntry {
  std::uint32_t ssrc{};
  std::uint32_t request{};  ///< exponent, mantissa and overhead, packed
  bool operator==(const ZarRtcpTmmbrEntry&) const = default;
};

/// The stack's peers send it as format 2, others as the standard's 3.
struct ZarRtcpRtpfbTmmbr {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::vector<ZarRtcpTmmbrEntry> entries{};
  bool operator==(const ZarRtcpRtpfbTmmbr&) const = default;
};

struct ZarRtcpRtpfbFmt3 {
  std::uint32_t senderSsrc{}, mediaSsrc{}, value{};
  bool operator==(const ZarRtcpRtpfbFmt3&) const = default;
};

/// What a receiver has measured of the path. Times are microseconds.
struct ZarRtcpAbaValues {
  std::uint32_t timestamp{};  ///< the sender's own, from the timing element of a packet
  std::uint32_t delay{};      ///< how long ago that packet came
  std::uint32_t rate{};       ///< bits received per second
  std::uint32_t loss{};       ///< the loss event rate; 2^32 is 1
  std::uint32_t abaRate{};    ///< the receiver's estimate
  bool operator==(const ZarRtcpAbaValues&) const = default;
};

struct ZarRtcpRtpfbOldAbafb {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  ZarRtcpAbaValues values{};
  bool operator==(const ZarRtcpRtpfbOldAbafb&) const = default;
};

struct ZarRtcpRtpfbUnknown {
  std::uint8_t format{};
  std::uint32_t senderSsrc{}, mediaSsrc{};
  ZarBytes fci{};
  bool operator==(const ZarRtcpRtpfbUnknown&) const = default;
};

// Payload-specific feedback.

struct ZarRtcpPsfbPli {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  ZarBytes fci{};
  bool operator==(const ZarRtcpPsfbPli&) const = default;
};

struct ZarRtcpSliEntry {
  std::uint16_t first{}, number{};  ///< 13 bits each
  std::uint8_t pictureId{};         ///< 6 bits
  bool operator==(const ZarRtcpSliEntry&) const = default;
};

struct ZarRtcpPsfbSli {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::vector<ZarRtcpSliEntry> entries{};
  bool operator==(const ZarRtcpPsfbSli&) const = default;
};

struct ZarRtcpPsfbRpsi {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::uint8_t unusedBits{};  ///< in the last byte of `bits`
  std::uint8_t payloadType{};
  ZarBytes bits{};
  bool operator==(const ZarRtcpPsfbRpsi&) const = default;
};

struct ZarRtcpFirEntry {
  std::uint32_t ssrc{};
  std::uint8_t sequence{};
  bool operator==(const ZarRtcpFirEntry&) const = default;
};

struct ZarRtcpPsfbFir {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::vector<ZarRtcpFirEntry> entries{};
  bool operator==(const ZarRtcpPsfbFir&) const = default;
};

struct ZarRtcpTstEntry {
  std::uint32_t ssrc{};
  std::uint8_t sequence{};
  std::uint8_t index{};  ///< 5 bits
  bool operator==(const ZarRtcpTstEntry&) const = default;
};

struct ZarRtcpPsfbTstr {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::vector<ZarRtcpTstEntry> entries{};
  bool operator==(const ZarRtcpPsfbTstr&) const = default;
};

struct ZarRtcpPsfbTstn {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::vector<ZarRtcpTstEntry> entries{};
  bool operator==(const ZarRtcpPsfbTstn&) const = default;
};

struct ZarRtcpPsfbUnknown {
  std::uint8_t format{};
  std::uint32_t senderSsrc{}, mediaSsrc{};
  ZarBytes fci{};
  bool operator==(const ZarRtcpPsfbUnknown&) const = default;
};

// The stack's own messages, which travel as application-layer feedback.

struct ZarRtcpPsfbAfbAbafb {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  ZarRtcpAbaValues values{};
  std::int32_t averageDelayDifference{};               ///< how much the one-way delay grew …
  std::uint32_t averageArrivalDifference = 1'000'000;  ///< … over this time
  bool operator==(const ZarRtcpPsfbAfbAbafb&) const = default;
};

/// The available link bit rate.
struct ZarRtcpPsfbAfbAlbr {
  std::uint32_t senderSsrc{}, mediaSsrc{}, bitrate{};
  bool operator==(const ZarRtcpPsfbAfbAlbr&) const = default;
};

struct ZarRtcpShowEntry {
  std::uint8_t id{};  ///< 1 to 31
  std::uint64_t value{};
  bool operator==(const ZarRtcpShowEntry&) const = default;
};

/// Asks the sender of `mediaSsrc` to show or hide it.
struct ZarRtcpPsfbAfbShow {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::uint8_t sequence{};
  std::vector<ZarRtcpShowEntry> entries{};
  bool operator==(const ZarRtcpPsfbAfbShow&) const = default;
};

/// `senderSsrc` is the source that was to be shown.
struct ZarRtcpPsfbAfbShowAck {
  std::uint32_t senderSsrc{}, mediaSsrc{}, showSenderSsrc{};
  std::uint8_t sequence{};
  bool operator==(const ZarRtcpPsfbAfbShowAck&) const = default;
};

struct ZarRtcpLirEntry {
  std::uint32_t ssrc{};
  std::uint8_t layer{}, payloadType{};
  ZarBytes data{};
  bool operator==(const ZarRtcpLirEntry&) const = default;
};

/// Asks for an intra frame of one layer.
struct ZarRtcpPsfbAfbLir {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  std::vector<ZarRtcpLirEntry> entries{};
  bool operator==(const ZarRtcpPsfbAfbLir&) const = default;
};

struct ZarRtcpPsfbAfbUnknown {
  std::uint32_t senderSsrc{}, mediaSsrc{};
  ZarBytes fci{};
  bool operator==(const ZarRtcpPsfbAfbUnknown&) const = default;
};

using ZarRtcpSubpacket =
    std::variant<ZarRtcpSr, ZarRtcpRr, ZarRtcpSdes, ZarRtcpBye, ZarRtcpApp, ZarRtcpRtpfbNack, ZarRtcpRtpfbTmmbr,
                 ZarRtcpRtpfbFmt3, ZarRtcpRtpfbOldAbafb, ZarRtcpPsfbPli, ZarRtcpPsfbSli, ZarRtcpPsfbRpsi,
                 ZarRtcpPsfbFir, ZarRtcpPsfbTstr, ZarRtcpPsfbTstn, ZarRtcpPsfbAfbAbafb, ZarRtcpPsfbAfbAlbr,
                 ZarRtcpPsfbAfbShow, ZarRtcpPsfbAfbShowAck, ZarRtcpPsfbAfbLir, ZarRtcpPsfbAfbUnknown,
                 ZarRtcpRtpfbUnknown, ZarRtcpPsfbUnknown, ZarRtcpUnknown>;
using ZarRtcpPacket = std::vector<ZarRtcpSubpacket>;

/// With its header; 0 for a subpacket that can't be written.
std::size_t ZarRtcpSubpacketGetPacketLength(const ZarRtcpSubpacket& subpacket);

/// Appends it, or nothing. `padded` only sets the header's bit.
bool ZarRtcpSubpacketWritePacket(const ZarRtcpSubpacket& subpacket, ZarBytes& out, bool padded = false);

/// A subpacket that can't be read is left out. False when the datagram can't be divided into subpackets, and `packet`
/// then holds nothing of use. Subpackets that keep their kind keep their storage, so a packet that is used again and
/// again stops allocating.
bool ZarRtcpPacketAssignFromBuffer(ZarRtcpPacket& packet, ZarByteView datagram);

/// Makes `out` one datagram: all of `prefix`, then the subpackets from `next` on while they fit, at least one. `next`
/// moves past them.
bool ZarRtcpPacketGetPartialNetworkPacket(const ZarRtcpPacket& packet, std::size_t& next, std::size_t maxSize,
                                          const ZarRtcpPacket& prefix, ZarBytes& out);
