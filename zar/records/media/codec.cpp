/*
 * Compares, names and wraps media formats. Equality looks through the shared pointers into the
 * carried codecs, so two separately made codecs can be equal. The two wrappers share one helper,
 * and the name shown for a wrapped codec is built from what that helper puts into `bound`.
 */
#include "zar/records/media/codec.h"

#include <algorithm>
#include <array>

#include "base/bytes/anycase.h"

namespace {

// In the order of the enumerators, since both lookups convert between position and kind.
constexpr std::array kKindNames{"audio", "video", "application", "message", "text"};

// `carried` must not be null. The wrapper shares ownership of it and starts without parameters or
// feedback of its own.
std::shared_ptr<const ZarCodec> around(const char* name, std::shared_ptr<const ZarCodec> carried) {
  return std::make_shared<const ZarCodec>(ZarCodec{.kind = carried->kind,
                                                   .name = name,
                                                   .clockRate = carried->clockRate,
                                                   .channels = carried->channels,
                                                   .bound = {carried}});
}

}  // namespace

// A value outside the enumeration throws std::out_of_range.
const char* ZarMediaKindGetName(ZarMediaKind kind) { return kKindNames.at(static_cast<std::size_t>(kind)); }

std::optional<ZarMediaKind> ZarMediaKindFromName(std::string_view name) {
  const auto found = std::find(kKindNames.begin(), kKindNames.end(), name);
  if (found == kKindNames.end()) return std::nullopt;
  return static_cast<ZarMediaKind>(found - kKindNames.begin());
}

bool ZarCodec::operator==(const ZarCodec& other) const {
  // The carried codecs must match in number and order, so RED around one codec differs from RED
  // around another.
  return kind == other.kind && clockRate == other.clockRate && channels == other.channels &&
         ZarCodecIsNamed(*this, other.name) &&
         std::ranges::equal(bound, other.bound, [](const auto& one, const auto& another) { return *one == *another; });
}

bool ZarCodecIsNamed(const ZarCodec& codec, std::string_view name) { return ZarEqualInAnyCase(codec.name, name); }

std::string ZarCodecGetShownName(const ZarCodec& codec) {
  if (!ZarCodecIsNamed(codec, "RED") || codec.bound.empty()) return codec.name;
  return codec.bound.front()->name + " RED";
}

std::optional<std::uint8_t> ZarCodecGetStaticPayloadType(const ZarCodec& codec) {
  // The number is 0, so callers must test whether the optional has a value, not whether the number
  // is zero.
  if (ZarCodecIsNamed(codec, "PCMU") && codec.clockRate == 8000 && codec.channels == 1) return 0;
  return std::nullopt;
}

std::shared_ptr<const ZarCodec> ZarCodecConstructRed(std::shared_ptr<const ZarCodec> carried) {
  return around("RED", std::move(carried));
}

std::shared_ptr<const ZarCodec> ZarCodecConstructRtx(std::shared_ptr<const ZarCodec> carried) {
  return around("rtx", std::move(carried));
}
