#include "zar/deriduzuviz/endpoint/viewcameras.h"

#include <algorithm>

#include "zar/deriduzuviz/log.h"

namespace {

constexpr std::uint64_t kLargest = std::numeric_limits<std::uint64_t>::max();

std::uint64_t twice(std::uint64_t size) { return size > kLargest / 2 ? kLargest : 2 * size; }

}  // namespace

void DarodViewCameras::assign(const DarodDevice& camera, std::uint64_t size) {
  std::erase_if(entries_, [&](const Entry& entry) { return entry.camera == camera; });
  entries_.push_back({camera, size});
  updateMediumSize(0);
}

void DarodViewCameras::remove(const DarodDevice& camera) {
  std::erase_if(entries_, [&](const Entry& entry) { return entry.camera == camera; });
  std::uint64_t smallest = kLargest;
  for (const Entry& entry : entries_)
    if (entry.size != 0) smallest = std::min(smallest, entry.size);
  setSmallest(smallest);
  updateMediumSize(0);
}

std::uint64_t DarodViewCameras::updateMediumSize(std::uint64_t size) {
  if (size != 0 && size < smallest_) setSmallest(size);
  const bool had = hasLarger_;
  hasLarger_ = entries_.size() > 1 &&
               std::ranges::any_of(entries_, [&](const Entry& entry) { return entry.size >= twice(smallest_); });
  if (had != hasLarger_)
    ZAR_LOG(DeridUzuvizLog, Info, "CameraAssignedToView %s in %zu",
            hasLarger_ ? "found larger window" : "didn't find larger window", entries_.size());
  return hasLarger_ ? twice(smallest_) : 0;
}

void DarodViewCameras::setSmallest(std::uint64_t size) {
  if (size == smallest_) return;
  ZAR_LOG(DeridUzuvizLog, Info, "CameraAssignedToView smallestWindowSize %llu -> %llu",
          static_cast<unsigned long long>(smallest_), static_cast<unsigned long long>(size));
  smallest_ = size;
}
