// What converts and shrinks the pictures of the views: a graphics card, or the processor in its place.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace ovra5::platform {

/// One conversion to BGRA, for as long as its sizes stay the same.
struct PixelConversion {
  enum class Source { I420, Bgra };

  Source source = Source::I420;
  std::uint32_t width = 0, height = 0;
  std::uint32_t outputWidth = 0, outputHeight = 0;  ///< never larger than the source

  bool operator==(const PixelConversion&) const = default;
};

/// Rows of bytes, the top one first.
struct PixelPlane {
  const std::uint8_t* rows = nullptr;
  std::int32_t stride = 0;
};

class PixelConverter {
 public:
  virtual ~PixelConverter() = default;

  /// Takes a picture over; the planes are not needed afterwards. I420 has three, of which the last two have half the
  /// width and height, rounded down; BGRA has one.
  virtual void upload(const PixelPlane* planes) = 0;

  /// The converted picture, valid until the next upload. Without rows when the device doesn't give it back.
  virtual PixelPlane convert() = 0;
};

class PixelDevice {
 public:
  enum class State { Usable, Lost, NeedsReset };

  virtual ~PixelDevice() = default;

  /// Null when the device can't do it. Different converters may be used by different threads at the same time.
  virtual std::unique_ptr<PixelConverter> createConverter(const PixelConversion& conversion) = 0;

  /// A graphics card may be taken away for a while, and then works again only after a reset. All its converters must be
  /// gone by then.
  virtual State state() = 0;
  virtual void reset() = 0;
};

/// A device that this computer has.
struct PixelAdapter {
  std::vector<std::pair<std::string, std::string>> properties;  ///< names and values for the log
  std::function<std::shared_ptr<PixelDevice>()> createDevice;   ///< null when it fails
};

/// Best first. The last one converts on the processor and always works.
std::vector<PixelAdapter> pixelAdapters();

}  // namespace ovra5::platform
