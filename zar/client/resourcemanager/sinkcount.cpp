/*
 * Smooths samples of the available room into a count that moves in steps, judged twice in each
 * round of the sample ring.
 */
#include "zar/client/resourcemanager/sinkcount.h"

#include <algorithm>
#include <cinttypes>
#include <numeric>

#include "zar/client/resourcemanager/log.h"

std::uint32_t ZarSinkCountSampler::add(std::uint64_t sample, std::uint32_t maximum, std::uint32_t configured,
                                       std::optional<std::uint32_t> count) {
  const auto room = static_cast<std::uint32_t>(std::clamp<std::uint64_t>(sample, 1, maximum));
  if (!count) {
    samples_.fill(room);
    return room;
  }

  // At index 0 the window is the whole ring, at 15 it is samples 0 to 14; elsewhere the last
  // answer stands.
  const std::size_t index = std::exchange(next_, (next_ + 1) % samples_.size());
  samples_[index] = room;
  const bool full = index == 0;
  if (!full && index != samples_.size() / 2) {
    ZAR_LOG(ZarResourceManagerLog, Debug, "Tile sample: %u", room);
    return *count;
  }

  const std::size_t window = full ? samples_.size() : index;
  const std::uint64_t average = std::accumulate(samples_.begin(), samples_.begin() + window, std::uint64_t{0}) / window;
  const std::uint64_t old = *count;
  // With 8 configured and an average of 4 the answer is (8 + 12) / 4 = 5. A rise from 4 towards 5
  // gives (5 + 12 + 3) / 4 = 5; without the 3 it would stay at 4.
  const std::uint64_t answer = average < configured    ? (configured + 3 * average) / 4
                               : average < old         ? (old + average) / 2
                               : average > old && full ? std::min<std::uint64_t>(maximum, (average + 3 * old + 3) / 4)
                                                       : old;
  ZAR_LOG(ZarResourceManagerLog, Info, "Tile change update (%zu), raw: %" PRIu64 ", old: %" PRIu64 ", new: %" PRIu64,
          index, average, old, answer);
  return static_cast<std::uint32_t>(answer);
}
