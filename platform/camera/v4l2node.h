// One opened device node, and what is built on it. Only this module includes it.
#pragma once

#include <linux/videodev2.h>

#include <filesystem>
#include <memory>
#include <vector>

#include "platform/camera/videocapturer.h"

class ZarV4l2Node {
 public:
  explicit ZarV4l2Node(const std::filesystem::path& path);
  ZarV4l2Node(const ZarV4l2Node&) = delete;
  ZarV4l2Node& operator=(const ZarV4l2Node&) = delete;
  ~ZarV4l2Node();

  int descriptor() const { return descriptor_; }
  /// 0, or the number of the error; that of opening when the node isn't open.
  int call(unsigned long request, void* argument) const;
  /// Throws a `std::system_error` that names `what`.
  void require(unsigned long request, void* argument, const char* what) const;

 private:
  const int descriptor_, openError_;
};

/// In the formats that frames can be converted from.
std::vector<ZarVideoCapturerCapability> ZarV4l2ListCapabilities(const ZarV4l2Node& node);

/// Throws a `std::system_error`.
ZarVideoCapture ZarV4l2Capture(const std::filesystem::path& path, const ZarVideoCaptureFormat& wanted,
                               ZarVideoCapturer::FrameCallback onFrame, ZarFailureCallback onFailure);

/// Where the maker has built it in, if the driver knows.
ZarCameraPosition ZarV4l2FindPosition(const ZarV4l2Node& node);
unsigned ZarV4l2FindRotation(const ZarV4l2Node& node);

/// Null when the camera has none.
std::shared_ptr<ZarCameraMotors> ZarV4l2FindMotors(const std::filesystem::path& path, const ZarV4l2Node& node);

/// The kernel's code for a format as ours, and back; "NULL" and 0 for one that we can't read.
ZarFourCC ZarV4l2ToFourCC(std::uint32_t pixelFormat);
std::uint32_t ZarV4l2FromFourCC(ZarFourCC format);
/// 0 for a fraction that is none.
std::chrono::nanoseconds ZarV4l2ToInterval(v4l2_fract seconds);
