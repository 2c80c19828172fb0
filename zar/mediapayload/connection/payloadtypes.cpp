/*
 * Hands out RTP payload numbers from a bitset in which a taken number stays set. For each codec
 * without a number, assign calls take, which tries its choices in order and settles each through
 * claim, the one place that marks a number after construction. Two cursors walk the same table
 * from opposite sides, so repair codecs reach the dynamic range last and leave it to the others.
 */
#include "zar/mediapayload/connection/payloadtypes.h"

#include <algorithm>
#include <array>

#include "zar/mediapayload/connection/log.h"

namespace {

// The dynamic range first, then the unassigned numbers, then those of formats that nobody uses any more.
constexpr auto kDynamicOrder = [] {
  // The 93 places are what the constructor leaves free of the 128: 32 dynamic numbers, 29 from 63
  // down to 35, and the 32 listed below.
  std::array<std::uint8_t, 93> order{};
  auto next = order.begin();
  for (int number = 96; number <= 127; ++number) *next++ = number;
  for (int number = 63; number >= 35; --number) *next++ = number;
  for (const int number : {30, 29, 27, 24, 23, 22, 21, 20, 33, 32, 31, 28, 26, 25, 18, 17,
                           16, 15, 14, 13, 12, 9,  8,  7,  6,  5,  4,  3,  10, 11, 34, 0})
    *next++ = number;
  return order;
}();

constexpr std::size_t kFirstRepairPlace = 88;  // the number 3

}  // namespace

bool ZarCodecIsRepair(const ZarCodec& codec) {
  return ZarCodecIsNamed(codec, "ulpfec") || ZarCodecIsNamed(codec, "rtx");
}

// 64 to 95 would look like RTCP on a shared port (RFC 5761); 1, 2 and 19 are reserved.
ZarPayloadTypeManager::ZarPayloadTypeManager() : descending_(kFirstRepairPlace + 1) {
  used_.set(1).set(2).set(19);
  // Marked as used, they are refused even when the remote side asks for one: a request for 72
  // falls through to the codec's static number or the table.
  for (std::size_t number = 64; number <= 95; ++number) used_.set(number);
}

bool ZarPayloadTypeManager::claim(std::uint8_t number) {
  if (number >= used_.size() || used_[number]) return false;
  used_.set(number);
  return true;
}

std::optional<std::uint8_t> ZarPayloadTypeManager::take(const ZarCodec& codec, std::optional<std::uint8_t> requested) {
  if (requested) {
    if (claim(*requested)) return requested;
    ZAR_LOG(ZarMediaConnectionLog, Warning, "Could not echo remote payload type");
  }
  if (const auto fixed = ZarCodecGetStaticPayloadType(codec); fixed && claim(*fixed)) return fixed;

  const bool repair = ZarCodecIsRepair(codec);
  // The cursors never go back, since no number is released. The first repair codec tries place 88,
  // the number 3, then 4, 5 and so on; the first other codec tries 96.
  while (repair ? descending_ > 0 : ascending_ < kDynamicOrder.size())
    if (const auto number = kDynamicOrder[repair ? --descending_ : ascending_++]; claim(number)) return number;
  ZAR_LOG(ZarMediaConnectionLog, Error, "Exhausted payload types on connection");
  return std::nullopt;
}

void ZarPayloadTypeManager::assign(std::vector<ZarStreamEntry>& entries, const ZarMediaConnectionDescription* remote) {
  const auto find = [this](const ZarStreamEntry& entry) {
    return std::ranges::find_if(given_, [&](const ZarStreamEntry& given) { return *given.codec == *entry.codec; });
  };
  const auto give = [&](const ZarStreamEntry& entry, std::optional<std::uint8_t> requested) {
    if (find(entry) != given_.end()) return;
    if (const auto number = take(*entry.codec, requested)) given_.push_back({*number, entry.codec});
  };

  // Echoes go first, so that a codec which only this side has can't take a number that the remote
  // description uses. A codec numbered by an earlier call keeps that number, whatever the remote
  // side says now.
  if (remote)
    for (const auto& entry : entries)
      if (const auto echo = ZarMediaConnectionDescriptionFindNumber(*remote, *entry.codec)) give(entry, echo);
  for (const auto& entry : entries) give(entry, std::nullopt);

  // After this, find has a result for each entry that is left, and the next line may dereference
  // it.
  std::erase_if(entries, [&](const ZarStreamEntry& entry) { return find(entry) == given_.end(); });
  for (auto& entry : entries) entry.payloadType = find(entry)->payloadType;
}

std::vector<std::shared_ptr<const ZarCodec>> ZarCodecsWithoutRepeats(
    const std::vector<std::shared_ptr<const ZarCodec>>& codecs) {
  std::vector<std::shared_ptr<const ZarCodec>> distinct;
  for (const auto& codec : codecs)
    if (std::ranges::none_of(distinct, [&](const auto& kept) { return *kept == *codec; })) distinct.push_back(codec);
  return distinct;
}
