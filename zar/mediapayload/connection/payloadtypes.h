// The payload numbers of one connection's codecs. A codec keeps its number for good, and no number is given twice.
#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <vector>

#include "zar/records/media/connectiondescription.h"

class ZarPayloadTypeManager {
 public:
  ZarPayloadTypeManager();

  /// The requested number where it is free, else the codec's static one, else the next dynamic one. Nothing when all
  /// are taken.
  std::optional<std::uint8_t> take(const ZarCodec& codec, std::optional<std::uint8_t> requested = {});

  /// Numbers the entries in their order. Those that `remote` has too go first, and get its numbers. An entry for which
  /// no number is left is removed.
  void assign(std::vector<ZarStreamEntry>& entries, const ZarMediaConnectionDescription* remote);

 private:
  bool claim(std::uint8_t number);

  std::bitset<128> used_;
  std::size_t ascending_ = 0;  // the next place in the order of dynamic numbers
  std::size_t descending_;     // one above the next place for "ulpfec" and "rtx"
  std::vector<ZarStreamEntry> given_;
};

/// "ulpfec" or "rtx": carries no media of its own, and travels on a source's secondary SSRC.
bool ZarCodecIsRepair(const ZarCodec& codec);

/// Of equal codecs the first stays.
std::vector<std::shared_ptr<const ZarCodec>> ZarCodecsWithoutRepeats(
    const std::vector<std::shared_ptr<const ZarCodec>>& codecs);
