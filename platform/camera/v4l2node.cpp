#include "platform/camera/v4l2node.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

using namespace std::chrono_literals;

namespace {

using Range = ZarVideoCapturerCapability::Range;

constexpr std::pair<std::uint32_t, ZarFourCC> kFormats[] = {
    {V4L2_PIX_FMT_YUV420, kZarI420},
    {V4L2_PIX_FMT_NV12, kZarNV12},
    {V4L2_PIX_FMT_NV21, ZarFourCCOf("NV21")},
    {V4L2_PIX_FMT_YUYV, kZarYUY2},
    {V4L2_PIX_FMT_UYVY, kZarUYVY},
    {V4L2_PIX_FMT_MJPEG, kZarMJPG},
    {V4L2_PIX_FMT_BGR24, ZarFourCCOf("24BG")},
    {V4L2_PIX_FMT_RGB24, ZarFourCCOf("raw ")},
};

// What is tried on a camera that offers any size within limits.
constexpr ZarVideoSize kUsualSizes[] = {{320, 180},  {640, 360},   {640, 480},  {960, 540},
                                        {1280, 720}, {1920, 1080}, {3840, 2160}};

// For a camera that doesn't tell.
constexpr auto kUsualInterval = 33'333'333ns;

/// Asks for entry 0, 1, 2 and so on, until the driver has no more.
template <class Entry>
std::vector<Entry> enumerate(const ZarV4l2Node& node, unsigned long request, Entry question) {
  constexpr std::uint32_t kMostEntries = 256;
  std::vector<Entry> entries;
  for (; question.index < kMostEntries; ++question.index) {
    Entry entry = question;
    if (node.call(request, &entry) != 0) break;
    entries.push_back(entry);
  }
  return entries;
}

std::vector<ZarVideoSize> sizesOf(const ZarV4l2Node& node, std::uint32_t pixelFormat) {
  v4l2_frmsizeenum question{};
  question.pixel_format = pixelFormat;
  std::vector<ZarVideoSize> sizes;
  for (const v4l2_frmsizeenum& entry : enumerate(node, VIDIOC_ENUM_FRAMESIZES, question)) {
    if (entry.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
      sizes.push_back({entry.discrete.width, entry.discrete.height});
      continue;
    }
    const v4l2_frmsize_stepwise& limits = entry.stepwise;
    const auto fits = [](std::uint32_t side, std::uint32_t least, std::uint32_t most, std::uint32_t step) {
      return side >= least && side <= most && (side - least) % std::max(step, 1u) == 0;
    };
    std::ranges::copy_if(kUsualSizes, std::back_inserter(sizes), [&](ZarVideoSize size) {
      return fits(size.width, limits.min_width, limits.max_width, limits.step_width) &&
             fits(size.height, limits.min_height, limits.max_height, limits.step_height);
    });
    if (sizes.empty()) sizes.push_back({limits.max_width, limits.max_height});
  }
  std::erase_if(sizes, [](ZarVideoSize size) {
    return std::min(size.width, size.height) == 0 || std::max(size.width, size.height) > kZarMaxPictureSide;
  });
  return sizes;
}

std::vector<Range> rangesOf(const ZarV4l2Node& node, std::uint32_t pixelFormat, ZarVideoSize size) {
  v4l2_frmivalenum question{};
  question.pixel_format = pixelFormat;
  question.width = size.width;
  question.height = size.height;
  std::vector<Range> ranges;
  for (const v4l2_frmivalenum& entry : enumerate(node, VIDIOC_ENUM_FRAMEINTERVALS, question)) {
    const Range range = entry.type == V4L2_FRMIVAL_TYPE_DISCRETE
                            ? Range{ZarV4l2ToInterval(entry.discrete), ZarV4l2ToInterval(entry.discrete)}
                            : Range{ZarV4l2ToInterval(entry.stepwise.min), ZarV4l2ToInterval(entry.stepwise.max),
                                    ZarV4l2ToInterval(entry.stepwise.step)};
    if (range.shortest > 0s && range.shortest <= range.longest) ranges.push_back(range);
  }
  if (ranges.empty()) ranges.push_back({kUsualInterval, kUsualInterval});
  return ranges;
}

template <class Item, class IsSame>
Item& findOrAdd(std::vector<Item>& items, const Item& item, IsSame isSame) {
  const auto found = std::ranges::find_if(items, isSame);
  return found != items.end() ? *found : items.emplace_back(item);
}

}  // namespace

ZarV4l2Node::ZarV4l2Node(const std::filesystem::path& path)
    : descriptor_(open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)), openError_(descriptor_ < 0 ? errno : 0) {}

ZarV4l2Node::~ZarV4l2Node() {
  if (descriptor_ >= 0) close(descriptor_);
}

int ZarV4l2Node::call(unsigned long request, void* argument) const {
  if (descriptor_ < 0) return openError_;
  while (ioctl(descriptor_, request, argument) < 0)
    if (errno != EINTR) return errno;
  return 0;
}

void ZarV4l2Node::require(unsigned long request, void* argument, const char* what) const {
  if (const int error = call(request, argument)) throw std::system_error(error, std::generic_category(), what);
}

std::vector<ZarVideoCapturerCapability> ZarV4l2ListCapabilities(const ZarV4l2Node& node) {
  v4l2_fmtdesc question{};
  question.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  std::vector<ZarVideoCapturerCapability> capabilities;
  for (const v4l2_fmtdesc& offered : enumerate(node, VIDIOC_ENUM_FMT, question)) {
    const ZarFourCC format = ZarV4l2ToFourCC(offered.pixelformat);
    if (format == kZarNoFormat) continue;
    for (const ZarVideoSize size : sizesOf(node, offered.pixelformat)) {
      auto& ranges = findOrAdd(capabilities, {size}, [&](const auto& other) { return other.size == size; }).ranges;
      for (const Range& range : rangesOf(node, offered.pixelformat, size)) {
        const auto isSame = [&](const Range& other) {
          return other.shortest == range.shortest && other.longest == range.longest;
        };
        findOrAdd(ranges, range, isSame).formats.push_back(format);
      }
    }
  }
  return capabilities;
}

namespace {

std::optional<std::int32_t> valueOf(const ZarV4l2Node& node, std::uint32_t id) {
  v4l2_queryctrl range{};
  range.id = id;
  v4l2_control control{id, 0};
  if (node.call(VIDIOC_QUERYCTRL, &range) != 0 || node.call(VIDIOC_G_CTRL, &control) != 0) return std::nullopt;
  return control.value;
}

}  // namespace

ZarCameraPosition ZarV4l2FindPosition(const ZarV4l2Node& node) {
  const auto value = valueOf(node, V4L2_CID_CAMERA_ORIENTATION);
  return value == V4L2_CAMERA_ORIENTATION_FRONT  ? ZarCameraPosition::Front
         : value == V4L2_CAMERA_ORIENTATION_BACK ? ZarCameraPosition::Back
                                                 : ZarCameraPosition::External;
}

/// The driver tells how far to turn it counterclockwise.
unsigned ZarV4l2FindRotation(const ZarV4l2Node& node) {
  const std::int32_t degrees = valueOf(node, V4L2_CID_CAMERA_SENSOR_ROTATION).value_or(0);
  return degrees < 0 || degrees % 90 != 0 ? 0 : (360 - degrees % 360) % 360;
}

ZarFourCC ZarV4l2ToFourCC(std::uint32_t pixelFormat) {
  for (const auto& [kernels, ours] : kFormats)
    if (kernels == pixelFormat) return ours;
  return kZarNoFormat;
}

std::uint32_t ZarV4l2FromFourCC(ZarFourCC format) {
  for (const auto& [kernels, ours] : kFormats)
    if (ours == format) return kernels;
  return 0;
}

std::chrono::nanoseconds ZarV4l2ToInterval(v4l2_fract seconds) {
  return seconds.denominator ? std::chrono::nanoseconds(1s) * seconds.numerator / seconds.denominator : 0s;
}
