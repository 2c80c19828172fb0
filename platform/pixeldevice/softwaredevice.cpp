#include <libyuv.h>

#include <new>

#include "platform/pixeldevice/pixeldevice.h"

namespace ovra5::platform {
namespace {

constexpr std::uint32_t kMaxSide = 16384;  // sizes in bytes stay below 2^31

/// Memory of one plane; rows begin on cache lines.
class Plane {
 public:
  Plane() = default;
  Plane(int rowBytes, int rows) : stride_((rowBytes + kAlignment - 1) / kAlignment * kAlignment), rows_(rows) {
    bytes_.reset(
        static_cast<std::uint8_t*>(::operator new(std::size_t(stride_) * rows_, std::align_val_t(kAlignment))));
  }

  operator PixelPlane() const { return {data(), stride()}; }
  std::uint8_t* data() const { return bytes_.get(); }
  int stride() const { return stride_; }

 private:
  static constexpr int kAlignment = 64;
  struct Free {
    void operator()(std::uint8_t* bytes) const { ::operator delete(bytes, std::align_val_t(kAlignment)); }
  };

  int stride_ = 0, rows_ = 0;
  std::unique_ptr<std::uint8_t, Free> bytes_;
};

/// Does all the work in `upload`, while the source picture is there and still in the processor's cache: copying it for
/// another core would cost a good part of what converting it does.
class SoftwareConverter final : public PixelConverter {
 public:
  explicit SoftwareConverter(const PixelConversion& conversion)
      : isI420_(conversion.source == PixelConversion::Source::I420),
        width_(conversion.width),
        height_(conversion.height),
        outputWidth_(conversion.outputWidth),
        outputHeight_(conversion.outputHeight),
        isShrinking_(width_ != outputWidth_ || height_ != outputHeight_),
        isChromaUsable_(!isShrinking_ && width_ % 2 == 0 && height_ % 2 == 0),
        picture_(outputWidth_ * 4, outputHeight_) {
    if (isI420_ && isShrinking_) y_ = Plane(outputWidth_, outputHeight_);
    if (isI420_ && !isChromaUsable_) {
      u_ = Plane(half(outputWidth_), half(outputHeight_));
      v_ = Plane(half(outputWidth_), half(outputHeight_));
    }
    if (isHalvedFirst(width_, height_, outputWidth_, outputHeight_)) {
      const int pixelBytes = isI420_ ? 1 : 4;
      halves_[0] = Plane(width_ / 2 * pixelBytes, height_ / 2);
      halves_[1] = Plane(width_ / 4 * pixelBytes, height_ / 4);
    }
  }

  void upload(const PixelPlane* planes) override {
    if (!isI420_) {
      shrink(planes[0], width_, height_, picture_, outputWidth_, outputHeight_);
      return;
    }
    PixelPlane y = planes[0], u = planes[1], v = planes[2];
    if (isShrinking_) y = shrink(y, width_, height_, y_, outputWidth_, outputHeight_);
    if (!isChromaUsable_) {
      u = takeChroma(u, u_);
      v = takeChroma(v, v_);
    }
    libyuv::I420ToARGBMatrix(y.rows, y.stride, u.rows, u.stride, v.rows, v.stride, picture_.data(), picture_.stride(),
                             &libyuv::kYuvI601Constants, outputWidth_, outputHeight_);
  }

  PixelPlane convert() override { return picture_; }

 private:
  static int half(int size) { return (size + 1) / 2; }

  static bool isHalvedFirst(int width, int height, int toWidth, int toHeight) {
    width /= 2;
    height /= 2;
    return width >= toWidth && height >= toHeight && (width > toWidth || height > toHeight);
  }

  /// Interpolation looks at two neighbours in each direction. Halving the picture before, as long as enough is left,
  /// makes every pixel count, and is faster than interpolating in the large one.
  PixelPlane shrink(PixelPlane from, int width, int height, const Plane& to, int toWidth, int toHeight) const {
    for (int i = 0; isHalvedFirst(width, height, toWidth, toHeight); i ^= 1) {
      scale(from, width & ~1, height & ~1, halves_[i], width / 2, height / 2);
      from = halves_[i];
      width /= 2;
      height /= 2;
    }
    scale(from, width, height, to, toWidth, toHeight);
    return to;
  }

  void scale(const PixelPlane& from, int width, int height, const Plane& to, int toWidth, int toHeight) const {
    if (isI420_) {
      libyuv::ScalePlane(from.rows, from.stride, width, height, to.data(), to.stride(), toWidth, toHeight,
                         libyuv::kFilterBilinear);
    } else {
      libyuv::ARGBScale(from.rows, from.stride, width, height, to.data(), to.stride(), toWidth, toHeight,
                        libyuv::kFilterBilinear);
    }
  }

  /// Sources round the size of odd chroma planes down, the conversion wants it rounded up.
  PixelPlane takeChroma(const PixelPlane& from, const Plane& to) const {
    const int width = width_ / 2, height = height_ / 2;
    const int toWidth = half(outputWidth_), toHeight = half(outputHeight_);
    if (width == 0 || height == 0) {
      libyuv::SetPlane(to.data(), to.stride(), toWidth, toHeight, 128);  // no colour
    } else if (isShrinking_) {
      shrink(from, width, height, to, toWidth, toHeight);
    } else {
      libyuv::CopyPlane(from.rows, from.stride, to.data(), to.stride(), width, height);
      for (int y = 0; toWidth > width && y < height; ++y) {
        std::uint8_t* last = to.data() + std::size_t(y) * to.stride() + width;
        *last = last[-1];
      }
      if (toHeight > height) {
        std::uint8_t* last = to.data() + std::size_t(height) * to.stride();
        libyuv::CopyPlane(last - to.stride(), to.stride(), last, to.stride(), toWidth, 1);
      }
    }
    return to;
  }

  const bool isI420_;
  const int width_, height_, outputWidth_, outputHeight_;
  const bool isShrinking_, isChromaUsable_;
  const Plane picture_;
  Plane y_, u_, v_, halves_[2];
};

class SoftwareDevice final : public PixelDevice {
 public:
  std::unique_ptr<PixelConverter> createConverter(const PixelConversion& c) override {
    for (const std::uint32_t side : {c.width, c.height, c.outputWidth, c.outputHeight}) {
      if (side == 0 || side > kMaxSide) return nullptr;
    }
    try {
      return std::make_unique<SoftwareConverter>(c);
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
  }
  State state() override { return State::Usable; }
  void reset() override {}
};

}  // namespace

std::vector<PixelAdapter> pixelAdapters() {
  return {{{{"Driver", "libyuv"},
            {"Description", "Conversion on the processor"},
            {"DriverVersion", std::to_string(LIBYUV_VERSION)},
            {"MaxTextureWidth", std::to_string(kMaxSide)},
            {"MaxTextureHeight", std::to_string(kMaxSide)}},
           [] { return std::make_shared<SoftwareDevice>(); }}};
}

}  // namespace ovra5::platform
