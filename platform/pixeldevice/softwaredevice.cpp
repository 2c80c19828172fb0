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
  Plane(int rowBytes, int rows) : m_stride((rowBytes + kAlignment - 1) / kAlignment * kAlignment), m_rows(rows) {
    m_bytes.reset(
        static_cast<std::uint8_t*>(::operator new(std::size_t(m_stride) * m_rows, std::align_val_t(kAlignment))));
  }

  operator PixelPlane() const { return {data(), stride()}; }
  std::uint8_t* data() const { return m_bytes.get(); }
  int stride() const { return m_stride; }

 private:
  static constexpr int kAlignment = 64;
  struct Free {
    void operator()(std::uint8_t* bytes) const { ::operator delete(bytes, std::align_val_t(kAlignment)); }
  };

  int m_stride = 0, m_rows = 0;
  std::unique_ptr<std::uint8_t, Free> m_bytes;
};

/// Does all the work in `upload`, while the source picture is there and still in the processor's cache: copying it for
/// another core would cost a good part of what converting it does.
class SoftwareConverter final : public PixelConverter {
 public:
  explicit SoftwareConverter(const PixelConversion& conversion)
      : m_isI420(conversion.source == PixelConversion::Source::I420),
        m_width(conversion.width),
        m_height(conversion.height),
        m_outputWidth(conversion.outputWidth),
        m_outputHeight(conversion.outputHeight),
        m_isShrinking(m_width != m_outputWidth || m_height != m_outputHeight),
        m_isChromaUsable(!m_isShrinking && m_width % 2 == 0 && m_height % 2 == 0),
        m_picture(m_outputWidth * 4, m_outputHeight) {
    if (m_isI420 && m_isShrinking) m_y = Plane(m_outputWidth, m_outputHeight);
    if (m_isI420 && !m_isChromaUsable) {
      m_u = Plane(half(m_outputWidth), half(m_outputHeight));
      m_v = Plane(half(m_outputWidth), half(m_outputHeight));
    }
    if (isHalvedFirst(m_width, m_height, m_outputWidth, m_outputHeight)) {
      const int pixelBytes = m_isI420 ? 1 : 4;
      m_halves[0] = Plane(m_width / 2 * pixelBytes, m_height / 2);
      m_halves[1] = Plane(m_width / 4 * pixelBytes, m_height / 4);
    }
  }

  void upload(const PixelPlane* planes) override {
    if (!m_isI420) {
      shrink(planes[0], m_width, m_height, m_picture, m_outputWidth, m_outputHeight);
      return;
    }
    PixelPlane y = planes[0], u = planes[1], v = planes[2];
    if (m_isShrinking) y = shrink(y, m_width, m_height, m_y, m_outputWidth, m_outputHeight);
    if (!m_isChromaUsable) {
      u = takeChroma(u, m_u);
      v = takeChroma(v, m_v);
    }
    libyuv::I420ToARGBMatrix(y.rows, y.stride, u.rows, u.stride, v.rows, v.stride, m_picture.data(), m_picture.stride(),
                             &libyuv::kYuvI601Constants, m_outputWidth, m_outputHeight);
  }

  PixelPlane convert() override { return m_picture; }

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
      scale(from, width & ~1, height & ~1, m_halves[i], width / 2, height / 2);
      from = m_halves[i];
      width /= 2;
      height /= 2;
    }
    scale(from, width, height, to, toWidth, toHeight);
    return to;
  }

  void scale(const PixelPlane& from, int width, int height, const Plane& to, int toWidth, int toHeight) const {
    if (m_isI420) {
      libyuv::ScalePlane(from.rows, from.stride, width, height, to.data(), to.stride(), toWidth, toHeight,
                         libyuv::kFilterBilinear);
    } else {
      libyuv::ARGBScale(from.rows, from.stride, width, height, to.data(), to.stride(), toWidth, toHeight,
                        libyuv::kFilterBilinear);
    }
  }

  /// Sources round the size of odd chroma planes down, the conversion wants it rounded up.
  PixelPlane takeChroma(const PixelPlane& from, const Plane& to) const {
    const int width = m_width / 2, height = m_height / 2;
    const int toWidth = half(m_outputWidth), toHeight = half(m_outputHeight);
    if (width == 0 || height == 0) {
      libyuv::SetPlane(to.data(), to.stride(), toWidth, toHeight, 128);  // no colour
    } else if (m_isShrinking) {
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

  const bool m_isI420;
  const int m_width, m_height, m_outputWidth, m_outputHeight;
  const bool m_isShrinking, m_isChromaUsable;
  const Plane m_picture;
  Plane m_y, m_u, m_v, m_halves[2];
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
