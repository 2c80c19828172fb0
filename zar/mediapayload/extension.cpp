/*
 * Reads and writes RTP header extensions in the one-byte form of RFC 8285, where a head byte holds
 * the id in its upper half and the data size less one in its lower half. A table has one row per
 * kind of element, with its allowed sizes and a function for each direction. The parser finds the
 * row by the id that the connection gave it; the writer goes through the rows in table order.
 */
#include "zar/mediapayload/extension.h"

#include <algorithm>

#include "base/bytes/bigendian.h"
#include "zar/mediapayload/log.h"

namespace {

using Elements = ZarRtpExtensionElements;

constexpr std::uint8_t kLastId = 14;
constexpr std::uint32_t kMax24Bits = 0xFFFFFF;

struct Row {
  std::uint8_t ZarRtpExtensionIds::*id;
  std::size_t minSize, maxSize;
  void (*read)(ZarByteReader data, Elements& elements);
  bool (*write)(const Elements& elements, ZarByteWriter data);  // false when it is absent
};

constexpr Row kRows[] = {
    {&ZarRtpExtensionIds::timing, 7, 7,
     [](ZarByteReader data, Elements& elements) {
       // The braces matter: they fix the order of the two reads, which the arguments of an
       // ordinary call wouldn't.
       elements.timing = ZarRtpTiming{data.u24(), data.u32()};
     },
     [](const Elements& elements, ZarByteWriter data) {
       // A round trip that is too long for 24 bits is sent as the largest value, so it doesn't
       // wrap to a short one.
       if (const auto& timing = elements.timing)
         data.u24(std::min(timing->roundTripTime, kMax24Bits)).u32(timing->sendTimestamp);
       return elements.timing.has_value();
     }},
    {&ZarRtpExtensionIds::sessionSequence, 3, 3,
     [](ZarByteReader data, Elements& elements) { elements.sessionSequence = data.u24(); },
     [](const Elements& elements, ZarByteWriter data) {
       if (elements.sessionSequence) data.u24(*elements.sessionSequence);
       return elements.sessionSequence.has_value();
     }},
    {&ZarRtpExtensionIds::energy, 1, 1,  // as in RFC 6464
     [](ZarByteReader data, Elements& elements) {
       // The level travels without its sign, below the voice bit: 0x9E is -30 dBFS with voice.
       const std::uint8_t byte = data.u8();
       elements.energy = ZarRtpAudioEnergy{-(byte & 0x7F), byte >= 0x80};
     },
     [](const Elements& elements, ZarByteWriter data) {
       if (const auto& energy = elements.energy)
         data.u8(static_cast<std::uint8_t>((energy->voice ? 0x80 : 0) | -std::clamp(energy->dbfs, -127, 0)));
       return elements.energy.has_value();
     }},
    {&ZarRtpExtensionIds::selectedSource, 1, 16,
     [](ZarByteReader data, Elements& elements) {
       elements.selectedSource.emplace(data.rest().begin(), data.rest().end());
     },
     [](const Elements& elements, ZarByteWriter data) {
       if (elements.selectedSource) data.append(*elements.selectedSource);
       return elements.selectedSource.has_value();
     }},
    {&ZarRtpExtensionIds::selectedGeneration, 3, 3,
     [](ZarByteReader data, Elements& elements) {
       // The size check before the call makes sure that exactly three bytes are copied.
       std::ranges::copy(data.rest(), elements.selectedGeneration.emplace().begin());
     },
     [](const Elements& elements, ZarByteWriter data) {
       if (elements.selectedGeneration) data.append(*elements.selectedGeneration);
       return elements.selectedGeneration.has_value();
     }},
};

bool fits(const Row& row, std::size_t size) { return size >= row.minSize && size <= row.maxSize; }

}  // namespace

bool ZarRtpExtensionHeaderParse(ZarByteView block, const ZarRtpExtensionIds& ids, Elements& elements) {
  bool taken = false;
  for (ZarByteReader bytes(block); !bytes.rest().empty();) {
    const std::uint8_t head = bytes.u8();
    const unsigned id = head >> 4, length = head & 0x0F;
    // A zero byte is padding and has no data, so it can stand between elements as well as at the
    // end.
    if (head == 0) continue;
    if (id == 0) {
      ZAR_LOG(ZarMediaPayloadLog, Debug, "Non-padding extension header byte %x has ID field 0", length);
      break;
    }
    if (id > kLastId) {
      ZAR_LOG(ZarMediaPayloadLog, Debug, "Extension ID 15 encountered; terminating parse");
      break;
    }
    // The data is one byte longer than the length field says: a length of 6 needs 7 bytes, and
    // with 6 left the walk ends. Elements read before that stay, and still count in the result.
    if (bytes.rest().size() <= length) {
      ZAR_LOG(ZarMediaPayloadLog, Debug,
              "Extension header length is wrong: field length is %u, only %zu bytes remain in compound header", length,
              bytes.rest().size());
      break;
    }
    const ZarByteView data = bytes.take(length + 1);
    // The id is 1 to 14 here, so a row whose id is 0, which means not in use, can't match. If an
    // id comes twice, the later element overwrites the earlier.
    const Row* row = std::ranges::find(kRows, id, [&](const Row& each) { return ids.*each.id; });
    if (row == std::end(kRows)) {
      ZAR_LOG(ZarMediaPayloadLog, Debug, "Extension header had unknown ID %u", id);
    } else if (fits(*row, data.size())) {
      row->read(ZarByteReader(data), elements);
      taken = true;
    }
  }
  return taken;
}

bool ZarRtpExtensionHeaderWrite(const Elements& elements, const ZarRtpExtensionIds& ids, ZarBytes& block) {
  block.clear();
  block.reserve(16);  // timing, session sequence and energy
  for (const Row& row : kRows) {
    const std::uint8_t id = ids.*row.id;
    if (id == 0) continue;
    // An index rather than a pointer, because the block may move as it grows.
    const std::size_t head = block.size();
    // Holds the place of the head byte, which needs the size of the data that follows. An absent
    // element takes it away again.
    block.push_back(0);
    if (!row.write(elements, ZarByteWriter(block))) {
      block.pop_back();
      continue;
    }
    const std::size_t size = block.size() - head - 1;
    // An empty selected source, or one of more than 16 bytes, fails the whole block, which then
    // holds only part of the elements and isn't to be sent.
    if (id > kLastId || !fits(row, size)) return false;
    // Timing with id 3 has 7 bytes, which gives 0x36.
    block[head] = static_cast<std::uint8_t>(id << 4 | (size - 1));
  }
  // Extensions are counted in 32-bit words. The added zeros read as padding: 14 bytes become 16,
  // while 16 stay 16 and an empty block stays empty.
  block.resize((block.size() + 3) / 4 * 4);
  return true;
}
