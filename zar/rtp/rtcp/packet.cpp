#include "zar/rtp/rtcp/packet.h"

#include <optional>

#include "zar/rtp/rtcp/layouts.h"

using rtcpwire::OwnCode;
using rtcpwire::Reader;
using rtcpwire::Writer;

namespace {

constexpr std::size_t kHeaderSize = 4;
constexpr std::size_t kNackSize = 12, kNackPairSize = 4;  // with its first pair, and of each further one
constexpr std::size_t kMaxSubpacketSize = 4 * 65536;
constexpr std::uint8_t kVersion = 0x80, kVersionBits = 0xC0, kPaddedBit = 0x20;
constexpr std::uint8_t kRtpfb = 205, kPsfb = 206, kAfb = 15;
constexpr std::uint8_t kNack = 1, kTmmbr = 2, kStandardTmmbr = 3;

/// How a kind is known on the wire. What is absent matches everything.
struct Kind {
  std::optional<std::uint8_t> packetType{}, format{};
  std::optional<OwnCode> code{};
};

// In the order of the variant, which has the catch-alls last.
constexpr Kind kKinds[] = {{200},
                           {201},
                           {202},
                           {203},
                           {204},
                           {kRtpfb, kNack},
                           {kRtpfb, kTmmbr},
                           {kRtpfb, 3},
                           {kRtpfb, 30},
                           {kPsfb, 1},
                           {kPsfb, 2},
                           {kPsfb, 3},
                           {kPsfb, 4},
                           {kPsfb, 5},
                           {kPsfb, 6},
                           {kPsfb, kAfb, OwnCode::Abafb},
                           {kPsfb, kAfb, OwnCode::Albr},
                           {kPsfb, kAfb, OwnCode::Show},
                           {kPsfb, kAfb, OwnCode::ShowAck},
                           {kPsfb, kAfb, OwnCode::Lir},
                           {kPsfb, kAfb},
                           {kRtpfb},
                           {kPsfb},
                           {}};
static_assert(std::size(kKinds) == std::variant_size_v<ZarRtcpSubpacket>);

std::size_t kindOf(std::uint8_t packetType, std::uint8_t count, ZarByteView body) {
  // The standard's TMMBR has the number of a message of the stack's, which is half an entry long.
  if (packetType == kRtpfb && count == kStandardTmmbr && body.size() % 8 == 0) count = kTmmbr;
  std::optional<OwnCode> code;
  if (body.size() >= 12 && ZarLoadBigEndian<std::uint16_t>(&body[8]) == rtcpwire::kOwnIdentifier)
    code = OwnCode{ZarLoadBigEndian<std::uint16_t>(&body[10])};
  const auto matches = [&](const Kind& kind) {
    return kind.packetType.value_or(packetType) == packetType && kind.format.value_or(count) == count &&
           (!kind.code || kind.code == code);
  };
  return static_cast<std::size_t>(std::ranges::find_if(kKinds, matches) - kKinds);
}

template <std::size_t... kIndex>
void become(ZarRtcpSubpacket& subpacket, std::size_t kind, std::index_sequence<kIndex...>) {
  if (subpacket.index() != kind) ((kIndex == kind ? void(subpacket.emplace<kIndex>()) : void()), ...);
}

std::uint8_t packetTypeOf(const ZarRtcpSubpacket& subpacket) {
  const auto* unknown = std::get_if<ZarRtcpUnknown>(&subpacket);
  return unknown ? unknown->packetType : *kKinds[subpacket.index()].packetType;
}

Writer write(const ZarRtcpSubpacket& subpacket, std::uint8_t* body) {
  Writer writer(body);
  std::visit([&](const auto& each) { fields(writer, each); }, subpacket);
  return writer;
}

bool read(ZarRtcpSubpacket& subpacket, std::uint8_t packetType, std::uint8_t count, ZarByteView body) {
  become(subpacket, kindOf(packetType, count, body), std::make_index_sequence<std::size(kKinds)>());
  if (auto* unknown = std::get_if<ZarRtcpUnknown>(&subpacket)) unknown->packetType = packetType;
  Reader reader(count, body);
  std::visit([&](auto& each) { fields(reader, each); }, subpacket);
  return reader.ok() && reader.left() == 0;
}

/// Nothing when the count at the end can't be true. Padding that fills up a word is left to the subpacket.
std::optional<ZarByteView> withoutPadding(ZarByteView body) {
  const std::size_t padding = body.empty() ? 0 : body.back();
  if (padding == 0 || padding > body.size()) return std::nullopt;
  return body.first(body.size() - padding / 4 * 4);
}

/// Makes a NACK of each further pair of the last one, and gives the new count. A datagram has room for a few hundred; a
/// thousand would ask for far more packets than a sender keeps.
std::size_t readFurtherPairs(ZarRtcpPacket& packet, std::size_t count, ZarByteView pairs) {
  constexpr std::size_t kMostSubpackets = 1000;
  for (; !pairs.empty() && count < kMostSubpackets; pairs = pairs.subspan(kNackPairSize)) {
    auto nack = std::get<ZarRtcpRtpfbNack>(packet[count - 1]);
    nack.pid = ZarLoadBigEndian<std::uint16_t>(&pairs[0]);
    nack.blp = ZarLoadBigEndian<std::uint16_t>(&pairs[2]);
    Reader::slot(packet, count++) = nack;
  }
  return count;
}

}  // namespace

std::size_t ZarRtcpSubpacketGetPacketLength(const ZarRtcpSubpacket& subpacket) {
  const Writer measured = write(subpacket, nullptr);
  const std::size_t length = kHeaderSize + measured.size();
  return measured.ok() && length % 4 == 0 && length <= kMaxSubpacketSize ? length : 0;
}

bool ZarRtcpSubpacketWritePacket(const ZarRtcpSubpacket& subpacket, ZarBytes& out, bool padded) {
  const std::size_t length = ZarRtcpSubpacketGetPacketLength(subpacket);
  if (length == 0) return false;
  out.resize(out.size() + length);
  std::uint8_t* const header = out.data() + out.size() - length;
  const std::uint8_t count = write(subpacket, header + kHeaderSize).count();
  header[0] = kVersion | (padded ? kPaddedBit : 0) | kKinds[subpacket.index()].format.value_or(count);
  header[1] = packetTypeOf(subpacket);
  ZarStoreBigEndian(header + 2, static_cast<std::uint16_t>(length / 4 - 1));
  return true;
}

bool ZarRtcpPacketAssignFromBuffer(ZarRtcpPacket& packet, ZarByteView datagram) {
  ZarByteReader bytes(datagram);
  std::size_t count = 0;
  do {
    const std::uint8_t first = bytes.u8();
    const std::uint8_t packetType = bytes.u8(), format = first & 0x1F;
    std::optional body = bytes.take(std::size_t{4} * bytes.u16());
    if (!bytes.ok() || (first & kVersionBits) != kVersion) return false;
    if (first & kPaddedBit) {
      // Unlike the standard's, the stack's padding lies behind the subpacket's length, and that subpacket is left out.
      const ZarByteView behind = bytes.rest();
      if (!behind.empty() && (behind[0] & kVersionBits) != kVersion && behind.size() <= INT8_MAX &&
          behind.back() == behind.size())
        break;
      body = withoutPadding(*body);
    }
    if (!body) continue;
    const bool isNack = packetType == kRtpfb && format == kNack;
    const std::size_t whole = isNack ? std::min(body->size(), kNackSize) : body->size();
    if (read(Reader::slot(packet, count), packetType, format, body->first(whole)))
      count = readFurtherPairs(packet, count + 1, body->subspan(whole));
  } while (!bytes.rest().empty());
  packet.resize(count);
  return true;
}

bool ZarRtcpPacketGetPartialNetworkPacket(const ZarRtcpPacket& packet, std::size_t& next, std::size_t maxSize,
                                          const ZarRtcpPacket& prefix, ZarBytes& out) {
  if (next >= packet.size()) return false;
  out.clear();
  for (const ZarRtcpSubpacket& subpacket : prefix)
    if (!ZarRtcpSubpacketWritePacket(subpacket, out)) return false;

  for (const std::size_t first = next; next < packet.size(); ++next) {
    const std::size_t length = ZarRtcpSubpacketGetPacketLength(packet[next]);
    if (length == 0) return false;
    if (out.size() + length > maxSize) {
      if (next > first) break;
      ZAR_LOG(ZarRtcpLog, Warning,
              "Partial network packet must violate maxSize %zu: first subpacket %zu (type %u) is %zu bytes (after %zu "
              "byte prefix)",
              maxSize, first, packetTypeOf(packet[first]), length, out.size());
    }
    ZarRtcpSubpacketWritePacket(packet[next], out);
  }
  return true;
}
