#include "zar/rtp/fec.h"

#include <algorithm>
#include <bit>

#include "base/bytes/bigendian.h"
#include "base/zarlog/log.h"

// Parity is kept in the order of the FEC header, so that most of it travels as it stands:
//
//   0, 1            2, 3     4 … 7      8, 9                          10 …
//   flags and type  unused   timestamp  length behind the fixed header  everything behind the fixed header

namespace {

constinit ZarLogCategory ZarFecLog{"ZarFec", "Forward Error Correction"};

constexpr std::size_t kRecoverySize = 10, kTimestampAt = 4, kLengthAt = 8;
constexpr std::uint8_t kExtendedHeader = 0x80, kLongMask = 0x40, kRecoveredFlags = 0x3F, kRtpVersion = 0x80;
constexpr int kShortMaskBits = 16, kLongMaskBits = ZarFecEncoder::kLargestGroup;
constexpr std::size_t kMostGroups = 64;

void addAt(ZarBytes& parity, std::size_t offset, ZarByteView bytes) {
  if (parity.size() < offset + bytes.size()) parity.resize(offset + bytes.size());
  std::uint8_t* to = parity.data() + offset;
  for (const std::uint8_t byte : bytes) *to++ ^= byte;
}

/// Adding a packet twice takes it out again.
void addToParity(ZarBytes& parity, const ZarRtpHeader& header, ZarByteView payload) {
  ZarBytes head;
  head.reserve(ZarRtpHeaderSize(header));
  ZarRtpHeaderWrite(header, head);
  const ZarByteView variable = ZarByteView(head).subspan(kZarRtpFixedHeaderSize);
  ZarStoreBigEndian(&head[kLengthAt], static_cast<std::uint16_t>(variable.size() + payload.size()));
  addAt(parity, 0, ZarByteView(head).first(kRecoverySize));
  addAt(parity, kRecoverySize, variable);
  addAt(parity, kRecoverySize + variable.size(), payload);
}

}  // namespace

bool ZarFecPacket::protects(std::uint16_t sequence) const {
  const int offset = ZarRtpSequenceDistance(sequence, base_);
  return offset >= 0 && offset < kLongMaskBits && (mask_ >> offset & 1);
}

bool ZarFecPacket::replaceHeader(const ZarRtpHeader& before, const ZarRtpHeader& sent) {
  const std::lock_guard guard(lock_);
  if (!protects(before.sequence) || before.sequence != sent.sequence ||
      ZarRtpHeaderSize(before) != ZarRtpHeaderSize(sent))
    return false;
  addToParity(parity_, before, {});
  addToParity(parity_, sent, {});
  return true;
}

ZarPayload ZarFecPacket::write() const {
  const std::lock_guard guard(lock_);
  const bool isLong = mask_ >> kShortMaskBits != 0;
  std::uint64_t mask = 0;  // on the wire the base is the highest bit
  for (int offset = 0; offset < kLongMaskBits; ++offset) mask = mask << 1 | (mask_ >> offset & 1);

  const ZarByteView parity(parity_), body = parity.subspan(kRecoverySize);
  ZarBytes out;
  out.reserve(parity.size() + 8);
  ZarByteWriter writer(out);
  writer.u8((parity[0] & kRecoveredFlags) | (isLong ? kLongMask : 0))
      .u8(parity[1])
      .u16(base_)
      .append(parity.subspan(kTimestampAt, kRecoverySize - kTimestampAt))
      .u16(static_cast<std::uint16_t>(body.size()))
      .u16(static_cast<std::uint16_t>(mask >> 32));
  if (isLong) writer.u32(static_cast<std::uint32_t>(mask));
  writer.append(body);
  return ZarPayloadConstruct(std::move(out));
}

std::uint32_t ZarFecPacket::timestamp() const {
  const std::lock_guard guard(lock_);
  return timestamp_;
}

std::vector<std::shared_ptr<ZarFecPacket>> ZarFecEncoder::add(const ZarRtpPacket& packet, std::uint8_t group) {
  std::vector<std::shared_ptr<ZarFecPacket>> complete;
  int offset = open_ ? ZarRtpSequenceDistance(packet.header.sequence, latest_->base_) : 0;
  if (open_ && (offset < 0 || offset >= kLongMaskBits || latest_->protects(packet.header.sequence))) {
    complete.push_back(latest_);
    open_ = false;
  }
  if (!open_) {
    latest_ = std::make_shared<ZarFecPacket>();
    latest_->base_ = packet.header.sequence;
    offset = 0;
  }

  const std::lock_guard guard(latest_->lock_);
  latest_->mask_ |= std::uint64_t{1} << offset;
  latest_->timestamp_ = packet.header.timestamp;
  addToParity(latest_->parity_, packet.header, packet.bytes());
  open_ = !packet.header.marker && std::popcount(latest_->mask_) < std::min(group, kLargestGroup);
  if (!open_) complete.push_back(latest_);
  return complete;
}

std::vector<ZarRtpPacket> ZarFecDecoder::addMedia(const ZarRtpPacket& packet) {
  if (media_.size() == 0) media_.resize(kWindow);
  // The packet is older than the window. Either the stream has restarted, or the packet is too late to be of use, and
  // clearing only leaves a group or two unprotected.
  if (media_.started() && media_.extend(packet.header.sequence) < media_.oldest()) {
    media_.clear();
    groups_.clear();
  }
  ssrc_ = packet.header.ssrc;
  keep(media_.extend(packet.header.sequence), packet);
  return restore();
}

std::vector<ZarRtpPacket> ZarFecDecoder::addFec(const ZarRtpPacket& packet) {
  ZarByteReader reader(packet.bytes());
  const ZarByteView recovery = reader.take(kRecoverySize);
  const std::uint16_t length = reader.u16();
  if (!reader.ok() || (recovery[0] & kExtendedHeader) || !media_.started()) return {};
  std::uint64_t mask = std::uint64_t{reader.u16()} << 32;
  if (recovery[0] & kLongMask) mask |= reader.u32();
  const ZarByteView body = reader.take(length);
  if (!reader.ok()) return {};

  const std::int64_t base = media_.extend(ZarLoadBigEndian<std::uint16_t>(&recovery[2]));
  if (base > media_.latest() + std::int64_t{kWindow}) return {};
  Group group;
  for (int offset = 0; offset < kLongMaskBits; ++offset)
    if (mask >> (kLongMaskBits - 1 - offset) & 1) group.members.push_back(base + offset);
  if (group.members.empty()) return {};
  ZarByteWriter(group.parity).append(recovery).append(body);

  if (groups_.size() == kMostGroups) groups_.pop_front();
  groups_.push_back(std::move(group));
  return restore();
}

void ZarFecDecoder::keep(std::int64_t number, const ZarRtpPacket& packet) {
  media_.advance(number, [](const auto&) {});
  if (auto& slot = *media_.find(number); !slot) slot = packet;
}

std::vector<ZarRtpPacket> ZarFecDecoder::restore() {
  std::vector<ZarRtpPacket> restored;
  const auto isMissing = [this](std::int64_t number) {
    const auto* slot = media_.find(number);
    return !slot || !*slot;
  };
  for (auto group = groups_.begin(); group != groups_.end();) {
    const bool outlived = group->members.front() < media_.oldest();
    const auto lacking = std::ranges::count_if(group->members, isMissing);
    if (!outlived && lacking > 1) {
      ++group;
      continue;
    }
    const Group done = std::move(*group);
    group = groups_.erase(group);
    if (outlived || lacking == 0) continue;

    const std::int64_t missing = *std::ranges::find_if(done.members, isMissing);
    if (auto packet = restore(done, missing)) {
      ZAR_LOG(ZarFecLog, Debug, "Restored packet %d of source %u from %zu others", packet->header.sequence, ssrc_,
              done.members.size() - 1);
      keep(missing, *packet);
      restored.push_back(std::move(*packet));
      ++restored_;
      group = groups_.begin();  // another group may have waited for just this one
    }
  }
  return restored;
}

std::optional<ZarRtpPacket> ZarFecDecoder::restore(const Group& group, std::int64_t missing) const {
  ZarBytes rest = group.parity;
  for (const std::int64_t number : group.members) {
    if (number == missing) continue;
    const ZarRtpPacket& member = **media_.find(number);
    addToParity(rest, member.header, member.bytes());
  }
  const std::size_t length = ZarLoadBigEndian<std::uint16_t>(&rest[kLengthAt]);
  if (kRecoverySize + length > group.parity.size()) return std::nullopt;
  // The shorter packet was filled up with zeros. Anything else there means that a member is not what was protected.
  const ZarByteView covered = ZarByteView(rest).first(group.parity.size());
  if (std::ranges::any_of(covered.subspan(kRecoverySize + length), [](auto byte) { return byte != 0; }))
    return std::nullopt;

  ZarBytes wire;
  ZarByteWriter(wire)
      .u8(kRtpVersion | (rest[0] & kRecoveredFlags))
      .u8(rest[1])
      .u16(static_cast<std::uint16_t>(missing))
      .append(covered.subspan(kTimestampAt, 4))
      .u32(ssrc_)
      .append(covered.subspan(kRecoverySize, length));
  return ZarRtpPacketRead(wire);
}
