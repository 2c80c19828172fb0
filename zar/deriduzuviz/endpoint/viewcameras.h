// The remote cameras that an application shows in views of its own, with the sizes of those views in pixels. When some
// are at least twice as large as the smallest, pictures for smaller ones needn't be as smooth.
#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "zar/deriduzuviz/participants/device.h"

class DarodViewCameras {
 public:
  /// Again for one that is there changes its size.
  void assign(const DarodDevice& camera, std::uint64_t size);
  void remove(const DarodDevice& camera);

  /// From here on a view isn't small; 0 when all are alike. `size` is that of one more view.
  std::uint64_t updateMediumSize(std::uint64_t size);

 private:
  struct Entry {
    DarodDevice camera;
    std::uint64_t size;
  };

  void setSmallest(std::uint64_t size);

  std::vector<Entry> entries_;
  std::uint64_t smallest_ = std::numeric_limits<std::uint64_t>::max();
  bool hasLarger_ = false;
};
