#include <algorithm>

#include "base/bytes/bigendian.h"
#include "platform/codecs/h264syntax.h"
#include "zar/codecs/payload/videoformat.h"

namespace {

constexpr std::uint8_t kAggregation = 24, kFragment = 28;  // STAP-A, FU-A
constexpr std::uint8_t kFirstReserved = 30;
constexpr std::uint8_t kForbidden = 0x80, kImportance = 0x60, kFirstFragment = 0x80, kLastFragment = 0x40;
constexpr std::size_t kFragmentHeaderSize = 2, kLengthSize = 2;
constexpr std::uint32_t kStartCode = 1;

void fragment(ZarByteView unit, std::size_t limit, std::vector<ZarBytes>& payloads) {
  const std::vector<ZarByteView> parts = ZarSplitEvenly(unit.subspan(1), limit - kFragmentHeaderSize);
  for (std::size_t i = 0; i < parts.size(); ++i) {
    ZarBytes& payload = payloads.emplace_back();
    payload.reserve(kFragmentHeaderSize + parts[i].size());
    ZarByteWriter(payload)
        .u8((unit[0] & kImportance) | kFragment)
        .u8((i == 0 ? kFirstFragment : 0) | (i + 1 == parts.size() ? kLastFragment : 0) | ZarH264UnitType(unit[0]))
        .append(parts[i]);
  }
}

ZarBytes aggregate(std::span<const ZarByteView> units) {
  ZarBytes payload{kAggregation};
  for (const ZarByteView unit : units) {
    payload[0] = std::max<std::uint8_t>(payload[0], (unit[0] & kImportance) | kAggregation);
    ZarByteWriter(payload).u16(static_cast<std::uint16_t>(unit.size())).append(unit);
  }
  return payload;
}

std::vector<ZarBytes> split(const ZarCodedFrame& frame, std::size_t limit) {
  const std::vector<ZarByteView> all = ZarH264SplitUnits(frame.bytes);
  std::vector<ZarBytes> payloads;
  for (std::span<const ZarByteView> units(all); !units.empty();) {
    std::size_t together = 0;
    for (std::size_t size = 1; together < units.size() && (size += kLengthSize + units[together].size()) <= limit;)
      ++together;
    if (together > 1)
      payloads.push_back(aggregate(units.first(together)));
    else if (units[0].size() <= limit)
      payloads.emplace_back(units[0].begin(), units[0].end());
    else
      fragment(units[0], limit, payloads);
    units = units.subspan(std::max<std::size_t>(together, 1));
  }
  return payloads;
}

/// A NAL unit, or a fragment of one.
struct Part {
  std::uint8_t header;
  ZarByteView body;
  bool begins = true, ends = true;
};

/// Calls `visit(part)` until it gives false. False then, or for a malformed payload.
template <class Visit>
bool forEachPart(ZarByteView payload, Visit visit) {
  ZarByteReader reader(payload);
  const std::uint8_t header = reader.u8(), type = ZarH264UnitType(header);
  if (!reader.ok() || (header & kForbidden)) return false;
  if (type == 0 || type >= kFirstReserved) return true;  // to be ignored (section 5.4); senders of SVC use 30 and 31
  if (type < kAggregation) return visit(Part{header, reader.rest()});
  if (reader.rest().empty()) return false;
  if (type == kFragment) {
    const std::uint8_t flags = reader.u8();
    return visit(Part{static_cast<std::uint8_t>((header & kImportance) | ZarH264UnitType(flags)), reader.rest(),
                      (flags & kFirstFragment) != 0, (flags & kLastFragment) != 0});
  }
  while (type == kAggregation && !reader.rest().empty()) {
    const ZarByteView unit = reader.take(reader.u16());
    if (unit.empty() || !visit(Part{unit[0], unit.subspan(1)})) return false;
  }
  return type == kAggregation;
}

std::optional<ZarVideoPiece> inspect(ZarByteView payload) {
  ZarVideoPiece piece;
  const bool sound = forEachPart(payload, [&](const Part& part) {
    piece.opensKey = piece.opensKey || (part.begins && ZarH264UnitType(part.header) == kZarH264SequenceParameters);
    piece.holdsKey = piece.holdsKey || ZarH264UnitType(part.header) == kZarH264KeySlice;
    return true;
  });
  return sound ? std::optional(piece) : std::nullopt;
}

std::optional<ZarBytes> join(std::span<const ZarByteView> payloads) {
  ZarBytes frame;
  bool inUnit = false;
  const auto append = [&](const Part& part) {
    if (part.begins == inUnit) return false;
    if (part.begins) ZarByteWriter(frame).u32(kStartCode).u8(part.header);
    ZarByteWriter(frame).append(part.body);
    inUnit = !part.ends;
    return true;
  };
  const bool sound = std::ranges::all_of(payloads, [&](ZarByteView payload) { return forEachPart(payload, append); });
  return sound && !inUnit ? std::optional(std::move(frame)) : std::nullopt;
}

void fill(ZarBytes& frame, std::size_t count) {
  constexpr std::uint8_t kFillerData = 12, kFillerByte = 0xFF, kStopBit = 0x80;
  ZarByteWriter(frame).u32(kStartCode).u8(kFillerData);
  frame.insert(frame.end(), count, kFillerByte);
  frame.push_back(kStopBit);
}

}  // namespace

const ZarVideoPayloadFormat kZarH264Payload{split, inspect, join, fill};
