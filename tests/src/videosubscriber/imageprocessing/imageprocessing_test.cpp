/*
 * Runs real pictures through the image processing manager and checks colours, sizes, refusals,
 * stopping and the handling of lost devices. Conversion wraps one processer: it sends a frame,
 * waits for the callback on the other thread, and hands back a copy of the result, so most tests
 * read like plain function calls. Tests about timing subscribe to a processer directly and hold
 * its callback or count its pictures. Expected colours come from a separate floating-point formula
 * and are compared with a small tolerance.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>

#include "src/videosubscriber/imageprocessing/dx9imageprocessingmanager.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/picture.h"
#include "tests/kit/wait.h"

namespace ovra5::core::conference::videoSubscriber::imageProcessing {
namespace {

using platform::PixelAdapter;
using platform::PixelDevice;
using test::Picture;
using Format = Picture::Format;
using Colour = Picture::Colour;

// A copy of the pixels without the padding between rows, which can be examined after the callback
// has returned.
struct Image {
  explicit Image(const TemporaryBgraImage& from) : width(from.width), height(from.height), rows(height) {
    for (std::uint32_t y = 0; y < height; ++y) {
      rows[y].resize(width);
      // The offset is computed as a signed pointer difference, so that it neither wraps at 32 bits
      // in a large picture nor breaks with a negative pitch.
      std::memcpy(rows[y].data(), from.pixels + std::ptrdiff_t(y) * from.pitch, width * 4);
    }
  }
  // The order matters: rows is sized from the height member, which has to be set before it.
  std::uint32_t width, height;
  std::vector<std::vector<Colour>> rows;
};

/// One processer whose pictures arrive here.
class Conversion {
 public:
  Conversion(IImageProcessingManager& manager, Format format)
      : processer(format == Format::I420 ? manager.createI420ImageProcesser() : manager.createBgraImageProcesser()) {
    EXPECT_TRUE(processer->start());
    processer->rxBgraImage().subscribe(
        lifetime_, [this](const TemporaryBgraImage& image) { store(Image(image)); }, [this] { isCompleted = true; });
  }
  // Waits for the completion because the callbacks write into this object; its members must not go
  // while one may still run.
  ~Conversion() {
    processer->stop();
    EXPECT_TRUE(test::waitFor([this] { return isCompleted.load(); }));
  }

  // Gives nothing if the frame is still refused when the wait runs out, or if no picture arrives
  // within ten seconds.
  std::optional<Image> operator()(const TemporaryLocalVideoFrame& frame) {
    // Frames are refused until the last picture's callback has returned, so this tries again.
    if (!test::waitFor([&] { return processer->process(frame); })) return std::nullopt;
    std::unique_lock lock(mutex_);
    // The picture may have arrived before this wait begins. The condition looks at latest_ itself,
    // so an early notification isn't lost.
    arrived_.wait_for(lock, std::chrono::seconds(10), [this] { return latest_.has_value(); });
    // Emptied here, or the next call would take this picture for its own.
    return std::exchange(latest_, std::nullopt);
  }
  std::optional<Image> operator()(const Picture& picture) { return (*this)(picture.frame()); }

  const boost::shared_ptr<IImageProcesser> processer;
  std::atomic<bool> isCompleted{false};

 private:
  void store(Image image) {
    const std::lock_guard lock(mutex_);
    latest_ = std::move(image);
    arrived_.notify_one();
  }

  rxcpp::composite_subscription lifetime_;
  std::mutex mutex_;
  std::condition_variable arrived_;
  std::optional<Image> latest_;
};

class ImageProcessing : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(manager.start()); }
  Dx9ImageProcessingManager manager;
};

/// BT.601, video range.
Colour toBgra(const Colour& yuv) {
  // For {235, 128, 128}, y is 1.164 * 219 = 254.9 and both chroma terms are zero, which gives
  // white; a luma of 16 gives black.
  const double y = 1.164 * (yuv[0] - 16), u = yuv[1] - 128.0, v = yuv[2] - 128.0;
  // Clamping comes before the cast, since a value of 300 would otherwise wrap to 44.
  const auto part = [](double value) { return std::uint8_t(std::lround(std::clamp(value, 0.0, 255.0))); };
  return {part(y + 2.018 * u), part(y - 0.391 * u - 0.813 * v), part(y + 1.596 * v), 255};
}

// Compares all four channels, alpha included. The tolerance leaves the converter free to round
// differently from the doubles above.
testing::AssertionResult isNear(const Colour& actual, const Colour& expected, int tolerance = 3) {
  for (int i = 0; i < 4; ++i) {
    if (std::abs(actual[i] - expected[i]) > tolerance) {
      return testing::AssertionFailure() << "blue, green, red, alpha " << testing::PrintToString(actual)
                                         << " instead of " << testing::PrintToString(expected);
    }
  }
  return testing::AssertionSuccess();
}

TEST_F(ImageProcessing, ConvertsColours) {
  Conversion i420(manager, Format::I420), bgra(manager, Format::BGRA);
  // Steps of 51 hit 0 and 255 exactly: six values for each part, 216 colours. Many lie outside the
  // video range or the BGRA cube and have to be clamped instead of wrapping.
  for (int y = 0; y < 256; y += 51) {
    for (int u = 0; u < 256; u += 51) {
      for (int v = 0; v < 256; v += 51) {
        const Colour colour{std::uint8_t(y), std::uint8_t(u), std::uint8_t(v)};
        const auto image = i420(Picture(Format::I420, 16, 2, colour));
        ASSERT_TRUE(image);
        // The last pixel of the last row, where a mistake in handling the end of a row would show.
        ASSERT_TRUE(isNear(image->rows[1][15], toBgra(colour))) << y << " " << u << " " << v;
      }
    }
  }
  // Black and white have to be exact, without tolerance. BGRA pictures pass through unchanged,
  // even their alpha.
  EXPECT_EQ(i420(Picture(Format::I420, 2, 2, {16, 128, 128}))->rows[0][0], (Colour{0, 0, 0, 255}));
  EXPECT_EQ(i420(Picture(Format::I420, 2, 2, {235, 128, 128}))->rows[0][0], (Colour{255, 255, 255, 255}));
  EXPECT_EQ(bgra(Picture(Format::BGRA, 3, 3, {1, 2, 3, 4}))->rows[2][2], (Colour{1, 2, 3, 4}));
}

TEST_F(ImageProcessing, FitsTheMaximumSize) {
  // A limit of zero leaves that direction free, and nothing is enlarged. The tighter limit decides
  // and the other side is rounded down: 1280 x 720 at height 200 gets 1280 * 200 / 720 = 355. A
  // side never falls below one pixel, so 2000 x 10 within 100 x 100 becomes 100 x 1.
  const struct {
    std::uint32_t width, height, maxWidth, maxHeight, outputWidth, outputHeight;
  } cases[] = {
      {1280, 720, 0, 0, 1280, 720},
      {1280, 720, 640, 640, 640, 360},
      {1280, 720, 320, 240, 320, 180},
      {1280, 720, 0, 200, 355, 200},
      {1280, 720, 640, 0, 640, 360},
      {1280, 720, 2000, 2000, 1280, 720},
      {640, 480, 1280, 720, 640, 480},
      {641, 361, 320, 320, 320, 180},
      {2000, 10, 100, 100, 100, 1},
      {3, 2001, 0, 20, 1, 20},
      {1, 1, 5, 5, 1, 1},
      {1920, 1080, 1, 1, 1, 1},
  };
  for (const Format format : {Format::I420, Format::BGRA}) {
    // The same processer goes through all the sizes, so anything left over from an earlier, larger
    // picture would show in a later one.
    Conversion convert(manager, format);
    const Colour colour = format == Format::I420 ? Colour{180, 90, 200} : Colour{10, 200, 90, 255};
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.width << " x " << c.height << " into " << c.maxWidth << " x "
                                      << c.maxHeight);
      convert.processer->setMaximumSize(c.maxWidth, c.maxHeight);
      const auto image = convert(Picture(format, c.width, c.height, colour));
      ASSERT_TRUE(image);
      EXPECT_EQ(std::pair(image->width, image->height), std::pair(c.outputWidth, c.outputHeight));
      // A picture of one colour stays so up to its last corner. One pixel has no chroma of its own.
      const Colour expected = format == Format::BGRA    ? colour
                              : c.width * c.height == 1 ? toBgra({colour[0], 128, 128})
                                                        : toBgra(colour);
      // The first and last rows are checked over their full width, which includes all four
      // corners.
      for (const auto* row : {&image->rows.front(), &image->rows.back()}) {
        for (const Colour& pixel : *row) ASSERT_TRUE(isNear(pixel, expected));
      }
    }
  }
}

// Four quarters of different colours, in frames that change their size from one to the next.
TEST_F(ImageProcessing, KeepsEdgesInTheirPlaces) {
  // Given as luma and chroma, indexed by lower half and then right half. BGRA pictures are made
  // from the same values through toBgra(), so both formats share one expectation.
  const Colour quarters[2][2] = {{{81, 90, 240}, {145, 54, 34}}, {{41, 240, 110}, {210, 16, 146}}};
  for (const Format format : {Format::I420, Format::BGRA}) {
    Conversion convert(manager, format);
    // The last size repeats the first, to see that the processer finds its way back after the odd
    // ones.
    for (const auto& [width, height] : {std::pair(160u, 90u), std::pair(161u, 91u), std::pair(33u, 301u),
                                        std::pair(439u, 31u), std::pair(160u, 90u)}) {
      // For a height of 90 these are no limit, 60, 30 and 18: ratios of 1.5, 3 and 5.
      for (const std::uint32_t maxHeight : {0u, height * 2 / 3, height / 3, height / 5}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << " to height " << maxHeight);
        const Picture picture(format, width, height, [&, w = width, h = height](std::uint32_t x, std::uint32_t y) {
          const Colour& yuv = quarters[y >= h / 2][x >= w / 2];
          return format == Format::I420 ? yuv : toBgra(yuv);
        });
        convert.processer->setMaximumSize(0, maxHeight);
        const auto image = convert(picture);
        ASSERT_TRUE(image);
        for (std::uint32_t y = 0; y < image->height; ++y) {
          for (std::uint32_t x = 0; x < image->width; ++x) {
            // Colours may run into each other for three pixels at an edge.
            const auto side = [](std::uint32_t at, std::uint32_t size) {
              // Gives -1 near the middle, otherwise 0 for the first half and 1 for the second.
              // With a size of 160, pixels 77 to 82 are left out: the centre of 76 lies 3.5 from
              // the middle, that of 77 only 2.5. A side of seven pixels or fewer is all edge.
              return std::abs(at + 0.5 - size / 2.0) <= 3 ? -1 : at >= size / 2;
            };
            const int right = side(x, image->width), bottom = side(y, image->height);
            if (right < 0 || bottom < 0) continue;
            ASSERT_TRUE(isNear(image->rows[y][x], toBgra(quarters[bottom][right]))) << x << ", " << y;
          }
        }
      }
    }
  }
}

/// Bytes that end where the program may read no further.
class GuardedBytes {
 public:
  // Room for the bytes plus one page that can't be touched. With pages of 4096, 5000 bytes take
  // 5000 / 4096 + 2 = 3 pages; the last begins at 8192, so the bytes start at 3192 and end right
  // before it.
  explicit GuardedBytes(std::size_t size) : page_(sysconf(_SC_PAGESIZE)), length_((size / page_ + 2) * page_) {
    start_ =
        static_cast<std::uint8_t*>(mmap(nullptr, length_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    // Reading even one byte too many now kills the test program, so no expectation is needed to
    // notice it.
    mprotect(start_ + length_ - page_, page_, PROT_NONE);
    bytes = start_ + length_ - page_ - size;
  }
  // Unmaps from start_, since bytes points somewhere inside the mapping.
  ~GuardedBytes() { munmap(start_, length_); }
  const std::uint8_t* bytes;

 private:
  std::size_t page_, length_;
  std::uint8_t* start_;
};

TEST_F(ImageProcessing, ReadsNothingBeyondTheFrame) {
  for (const Format format : {Format::I420, Format::BGRA}) {
    Conversion convert(manager, format);
    for (const auto& [width, height] : {std::pair(641u, 361u), std::pair(640u, 360u), std::pair(17u, 3u),
                                        std::pair(2u, 2u), std::pair(1u, 7u), std::pair(7u, 1u)}) {
      for (const std::uint32_t pitchSlack : {0u, 5u}) {
        // The last row of a plane need not be followed by the rest of its pitch.
        const auto sizeOf = [&](std::uint32_t rowBytes, std::uint32_t rows) {
          // For 17 bytes, a slack of 5 and 3 rows this is 22 * 2 + 17 = 61, not 66. A picture one
          // pixel high has no chroma rows; without the special case, rows - 1 would wrap around.
          return rows == 0 ? 0 : std::size_t(rowBytes + pitchSlack) * (rows - 1) + rowBytes;
        };
        const std::uint32_t rowBytes = format == Format::I420 ? width : width * 4;
        // Chroma planes are halved and rounded down: 641 x 361 has chroma of 320 x 180, so the
        // last column and row have none of their own.
        const GuardedBytes first(sizeOf(rowBytes, height)), second(sizeOf(width / 2, height / 2)),
            third(sizeOf(width / 2, height / 2));
        TemporaryLocalVideoFrame frame{format,
                                       width,
                                       height,
                                       first.bytes,
                                       rowBytes + pitchSlack,
                                       second.bytes,
                                       width / 2 + pitchSlack,
                                       third.bytes,
                                       width / 2 + pitchSlack};
        // Takes about a dozen heights from a tall picture and each one from a small picture: steps
        // of 28 for 361, steps of 1 for 3.
        for (std::uint32_t maxHeight = 0; maxHeight <= height; maxHeight += 1 + height / 13) {
          convert.processer->setMaximumSize(0, maxHeight);
          ASSERT_TRUE(convert(frame)) << width << " x " << height << " to height " << maxHeight;
        }
      }
    }
  }
}

TEST_F(ImageProcessing, RefusesWhatIsNoFrame) {
  const Picture i420(Format::I420, 64, 64), bgra(Format::BGRA, 64, 64);
  // Changes one field in a copy of the frame. The planes still point into the picture, which
  // therefore has to outlive it.
  const auto changed = [](const Picture& picture, auto member, auto value) {
    auto frame = picture.frame();
    frame.*member = value;
    return frame;
  };
  using Frame = TemporaryLocalVideoFrame;
  Conversion convertI420(manager, Format::I420), convertBgra(manager, Format::BGRA);
  // One fault at a time in an otherwise good frame: a side of zero, a pitch one byte short of its
  // row, a pitch beyond the signed range, a missing plane, a width far beyond the pitch, and a
  // frame of the other format.
  for (const Frame& frame :
       {changed(i420, &Frame::width, 0), changed(i420, &Frame::height, 0), changed(i420, &Frame::pitch0, 63),
        changed(i420, &Frame::pitch1, 31), changed(i420, &Frame::pitch2, 0), changed(i420, &Frame::pitch0, 0x80000000),
        changed(i420, &Frame::plane0, nullptr), changed(i420, &Frame::plane2, nullptr),
        changed(i420, &Frame::width, 0x7fffffff), bgra.frame()}) {
    EXPECT_FALSE(convertI420.processer->process(frame));
  }
  // Four bytes for each of 0x40000001 pixels wrap to 4 in 32 bits, so a check done in 32 bits
  // would accept this width with an ordinary pitch.
  for (const Frame& frame : {changed(bgra, &Frame::pitch0, 255), changed(bgra, &Frame::width, 0x40000001),
                             changed(bgra, &Frame::plane0, nullptr), i420.frame()}) {
    EXPECT_FALSE(convertBgra.processer->process(frame));
  }
  // A refused frame must not occupy the processer: good ones still pass afterwards.
  EXPECT_TRUE(convertI420(i420));
  EXPECT_TRUE(convertBgra(bgra));
}

TEST_F(ImageProcessing, TakesOneFrameAtATimeUntilItIsStopped) {
  const Picture picture(Format::BGRA, 8, 8);
  const auto processer = manager.createBgraImageProcesser();
  // Nothing is accepted before start(), and a second start() is refused.
  EXPECT_FALSE(processer->process(picture.frame()));
  EXPECT_TRUE(processer->start());
  EXPECT_FALSE(processer->start());

  std::atomic<int> images{0}, completions{0};
  std::atomic<bool> mayReturn{false};
  processer->rxBgraImage().subscribe(
      [&](const TemporaryBgraImage&) {
        ++images;
        // Holds the processing thread inside the callback, which keeps the first picture in use
        // while the test tries a second frame and stops the processer.
        test::waitFor([&] { return mayReturn.load(); });
      },
      [&] { ++completions; });
  EXPECT_TRUE(processer->process(picture.frame()));
  EXPECT_TRUE(test::waitFor([&] { return images == 1; }));
  EXPECT_FALSE(processer->process(picture.frame())) << "the picture is still being read";
  processer->stop();
  processer->stop();
  // The completion can't have come yet, because the callback is still held. It follows once that
  // returns, and only once in spite of the two stops.
  EXPECT_EQ(completions, 0);
  mayReturn = true;
  EXPECT_TRUE(test::waitFor([&] { return completions == 1; }));
  EXPECT_FALSE(processer->process(picture.frame()));
  EXPECT_EQ(images, 1);
}

TEST_F(ImageProcessing, StopServesWhatIsQueuedAndEndsTheOthers) {
  const Picture picture(Format::I420, 320, 180);
  std::vector<boost::shared_ptr<IImageProcesser>> processers;
  std::atomic<int> images{0}, completions{0};
  for (int i = 0; i < 16; ++i) {
    processers.push_back(manager.createI420ImageProcesser());
    processers.back()->start();
    processers.back()->rxBgraImage().subscribe([&](const TemporaryBgraImage&) { ++images; }, [&] { ++completions; });
    // The limit of one frame is for each processer, so sixteen of them can have one frame each in
    // the queue.
    EXPECT_TRUE(processers.back()->process(picture.frame()));
  }
  manager.stop();
  // Checked without waiting: when stop() returns, the queued frames have been served and all
  // completions delivered.
  EXPECT_EQ(images, 16);
  EXPECT_EQ(completions, 16);
  EXPECT_FALSE(processers[0]->process(picture.frame()));
  // A stopped manager makes no processers until it is started again.
  EXPECT_EQ(manager.createI420ImageProcesser(), nullptr);

  EXPECT_TRUE(manager.start());
  EXPECT_TRUE(Conversion(manager, Format::I420)(picture));
}

// The application may drop the last reference to everything from inside a picture.
TEST(ImageProcessingManager, MayEndOnItsOwnThread) {
  const Picture picture(Format::I420, 32, 32);
  auto manager = createImageProcessingManager();
  const auto processer = manager->createI420ImageProcesser();
  processer->start();
  std::atomic<bool> isCompleted{false};
  // The callback runs on the manager's own thread, so an end that simply joined that thread would
  // wait for itself. The test thread leaves the manager alone once the frame is sent, and the
  // completion must still arrive.
  processer->rxBgraImage().subscribe([&](const TemporaryBgraImage&) { manager.reset(); }, [&] { isCompleted = true; });
  EXPECT_TRUE(processer->process(picture.frame()));
  EXPECT_TRUE(test::waitFor([&] { return isCompleted.load(); }));
}

/// The software device, which can be lost and counts its converters.
struct ShakyDevice final : PixelDevice {
  // The real conversion is left to the software device; the count shows when the manager makes a
  // new converter and when it keeps the one it has.
  std::unique_ptr<platform::PixelConverter> createConverter(const platform::PixelConversion& conversion) override {
    ++converters;
    return device->createConverter(conversion);
  }
  State state() override { return current; }
  void reset() override { current = State::Usable; }

  // Relies on the software adapter being the last in the list.
  const std::shared_ptr<PixelDevice> device = platform::pixelAdapters().back().createDevice();
  // Atomic, because the test changes the state while the processing thread may be asking for it.
  std::atomic<State> current{State::Usable};
  std::atomic<int> converters{0};
};

TEST(ImageProcessingManager, TakesTheFirstAdapterThatWorks) {
  const test::LogCapture log;
  const auto broken = [] { return std::shared_ptr<PixelDevice>(); };
  const auto device = std::make_shared<ShakyDevice>();

  // An adapter that yields no device counts as unusable. With no other to try, start() fails and
  // leaves nothing for stop() to end.
  Dx9ImageProcessingManager none({PixelAdapter{{}, broken}});
  EXPECT_FALSE(none.start());
  EXPECT_TRUE(log.contains("Failed to select Direct3D adapter"));
  EXPECT_TRUE(log.contains("Dx9ImageProcessingManager::start() : Failed to start an image processing thread."));
  none.stop();
  EXPECT_TRUE(log.contains("Dx9ImageProcessingManager::stop() : Not running"));

  // The first adapter fails, so the manager has to go on to the second.
  Dx9ImageProcessingManager manager({PixelAdapter{{}, broken}, PixelAdapter{{}, [&] { return device; }}});
  EXPECT_TRUE(manager.start());
  EXPECT_FALSE(manager.start());
  EXPECT_TRUE(log.contains("Dx9ImageProcessingManager::start() : Alread running"));

  // Memory for pictures is taken once for each combination of sizes.
  Conversion convert(manager, Format::I420);
  for (int i = 0; i < 50; ++i) ASSERT_TRUE(convert(Picture(Format::I420, 64, 36)));
  EXPECT_EQ(device->converters, 1);
}

TEST(ImageProcessingManager, GoesOnWhenALostDeviceIsBack) {
  const Picture picture(Format::I420, 64, 36);
  const auto device = std::make_shared<ShakyDevice>();
  Dx9ImageProcessingManager manager({PixelAdapter{{}, [&] { return device; }}});
  ASSERT_TRUE(manager.start());
  {
    // The inner block ends the conversion before the manager: its destructor waits for a
    // completion that the manager's thread delivers.
    Conversion convert(manager, Format::I420);
    ASSERT_TRUE(convert(picture));

    device->current = PixelDevice::State::Lost;
    // Repeated, since the callback of the picture before may not have returned yet. The frame is
    // accepted although the device is lost.
    ASSERT_TRUE(test::waitFor([&] { return convert.processer->process(picture.frame()); }));
    // The frame accepted above still waits for the device and keeps its place, so a second one is
    // refused.
    EXPECT_FALSE(convert.processer->process(picture.frame()));
    device->current = PixelDevice::State::NeedsReset;
    // The frame that met the reset is gone; the next one gets a new converter.
    EXPECT_TRUE(convert(picture));
    EXPECT_EQ(device->converters, 2);

    // Lost again, this time with a frame still waiting when the manager is stopped.
    device->current = PixelDevice::State::Lost;
    ASSERT_TRUE(test::waitFor([&] { return convert.processer->process(picture.frame()); }));
    manager.stop();  // doesn't wait for the device
  }
}

}  // namespace
}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
