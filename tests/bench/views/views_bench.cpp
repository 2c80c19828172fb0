// The way of a frame through image processing, beside the library calls that it can't do without; and the layout.
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include <array>
#include <atomic>
#include <memory>
#include <vector>

#include <boost/make_shared.hpp>

#include "ktlite/videosubscriber.h"
#include "src/videosubscriber/imageprocessing/dx9imageprocessingmanager.h"
#include "src/videosubscriber/layout/layout.h"
#include "tests/kit/picture.h"

namespace {

using namespace ovra5::core::conference;
using ovra5::videoLayout::Layout;
using test::Picture;

// Measures how fast I420 frames become BGRA pictures, through the processing manager and through
// libyuv alone, and how long a layout takes. This function makes the input for both conversions:
// noise from a fixed seed, the same in every run. Bare does all its work on the calling thread,
// whereas Processed offers frames to views and counts the pictures that come back through their
// subscriptions. Both take their sizes from one table, so their results can be paired.
Picture noise(std::uint32_t width, std::uint32_t height) {
  std::uint32_t state = 1;
  return Picture(Picture::Format::I420, width, height, [&](std::uint32_t, std::uint32_t) {
    // Unsigned overflow wraps, which the generator relies on. The colours come from the upper
    // bytes, because the lowest bits of such a sequence repeat after a few steps.
    state = state * 1664525 + 1013904223;
    return Picture::Colour{std::uint8_t(state >> 24), std::uint8_t(state >> 16), std::uint8_t(state >> 8)};
  });
}

/// One copy of the frame, then libyuv's own shrinking and conversion; {width, height, output width, output height}.
void Bare(benchmark::State& state) {
  const int width = state.range(0), height = state.range(1), toWidth = state.range(2), toHeight = state.range(3);
  const Picture picture = noise(width, height);
  const auto& frame = picture.frame();
  const auto planesOf = [](int w, int h) {
    return std::vector<std::vector<std::uint8_t>>{
        std::vector<std::uint8_t>(w * h), std::vector<std::uint8_t>(w * h / 4), std::vector<std::uint8_t>(w * h / 4)};
  };
  auto copy = planesOf(width, height), small = planesOf(toWidth, toHeight);
  std::vector<std::uint8_t> bgra(toWidth * toHeight * 4);
  for (auto _ : state) {
    libyuv::I420Copy(frame.plane0, frame.pitch0, frame.plane1, frame.pitch1, frame.plane2, frame.pitch2, copy[0].data(),
                     width, copy[1].data(), width / 2, copy[2].data(), width / 2, width, height);
    auto* from = &copy;
    // Comparing widths is enough, as the sizes in kConversions change both sides or neither.
    // Without scaling, the conversion reads the copy itself.
    if (toWidth != width) {
      // The box filter serves for a third of the width or less: 320 * 3 is 960 and fits into 1280,
      // while 640 * 3 is 1920 and takes the bilinear one.
      libyuv::I420Scale(copy[0].data(), width, copy[1].data(), width / 2, copy[2].data(), width / 2, width, height,
                        small[0].data(), toWidth, small[1].data(), toWidth / 2, small[2].data(), toWidth / 2, toWidth,
                        toHeight, toWidth * 3 <= width ? libyuv::kFilterBox : libyuv::kFilterBilinear);
      from = &small;
    }
    libyuv::I420ToARGB((*from)[0].data(), toWidth, (*from)[1].data(), toWidth / 2, (*from)[2].data(), toWidth / 2,
                       bgra.data(), toWidth * 4, toWidth, toHeight);
    benchmark::DoNotOptimize(bgra.data());
  }
  state.SetItemsProcessed(state.iterations());
}

/// Offers frames without a pause; each iteration is one that was taken. The last argument is the number of views that
/// take turns.
void Processed(benchmark::State& state) {
  videoSubscriber::imageProcessing::Dx9ImageProcessingManager manager;
  manager.start();
  const Picture picture = noise(state.range(0), state.range(1));
  std::vector<boost::shared_ptr<videoSubscriber::imageProcessing::IImageProcesser>> views(state.range(4));
  // Atomic, so that the subscriptions may count on a thread other than the one that compares the
  // total.
  std::atomic<std::int64_t> pictures{0};
  for (auto& view : views) {
    view = manager.createI420ImageProcesser();
    view->start();
    view->setMaximumSize(state.range(2), state.range(3));
    view->rxBgraImage().subscribe([&](const TemporaryBgraImage&) { ++pictures; });
  }
  std::size_t next = 0;
  for (auto _ : state) {
    // Takes the views in turn: with four, the fifth frame goes to the first view again.
    const auto& view = views[next++ % views.size()];
    // A refused frame is offered again at once, so this waiting adds to the processor time as
    // well.
    while (!view->process(picture.frame())) {
    }
  }
  // Must come before the comparison, which needs the pictures of all taken frames to be counted.
  manager.stop();
  if (pictures != state.iterations()) state.SkipWithError("a frame that was taken brought no picture");
  state.SetItemsProcessed(state.iterations());
}

const std::vector<std::vector<std::int64_t>> kConversions = {
    {1280, 720, 1280, 720}, {1280, 720, 640, 360}, {1280, 720, 853, 480}, {1280, 720, 320, 180}};

void bareConversions(benchmark::internal::Benchmark* run) {
  for (const auto& sizes : kConversions) run->Args(sizes);
}
void processedConversions(benchmark::internal::Benchmark* run) {
  // Copied, not referenced, because the loop below changes it.
  for (auto sizes : kConversions) {
    for (const int viewCount : {1, 4}) {
      // Cuts off the view count of the round before, so {1280, 720, 640, 360} is run with 1 and
      // then with 4 as its fifth argument.
      sizes.resize(4);
      sizes.push_back(viewCount);
      run->Args(sizes);
    }
  }
  run->Args({640, 360, 640, 360, 16});  // sixteen views at 30 frames a second: 480 times the processor time
}
// Counts the processor time of the whole process, so that work on the manager's threads is
// included.
BENCHMARK(Bare)->Apply(bareConversions)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK(Processed)->Apply(processedConversions)->MeasureProcessCPUTime()->UseRealTime();

struct Target : Layout::ILayoutTarget {
  void setLayoutRect(const KtLayoutRect_tag& r) override { rect = r; }
  KtLayoutRect_tag rect;
};

/// Sixteen views, a share and the self view among them, under each policy.
void LayOut(benchmark::State& state) {
  using ovra5::IVideoSubscriber;
  // The array holds pointers, so the reference stays valid when the array is gone. Its five
  // entries must match the range given to DenseRange below.
  const auto& policy =
      *std::array{&IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY, &IVideoSubscriber::FLAT_LAYOUT_POLICY,
                  &IVideoSubscriber::FULL_FLAT_LAYOUT_POLICY, &IVideoSubscriber::Mobile_FLAT_LAYOUT_POLICY,
                  &IVideoSubscriber::Mobile_FULL_FLAT_LAYOUT_POLICY}[state.range(0)];
  Layout layout(policy);
  Layout::Targets targets;
  // Fourteen targets, the share and the self view make the sixteen that remake() is told of.
  for (int i = 0; i < 14; ++i) targets.push_back(boost::make_shared<Target>());
  const auto sharing = boost::make_shared<Target>(), self = boost::make_shared<Target>();
  for (auto _ : state) {
    layout.remake(14, 16, {0, 0, 1600, 900}, true, true);
    layout.applyTo(targets, sharing, self);
  }
}
BENCHMARK(LayOut)->DenseRange(0, 4);

}  // namespace
