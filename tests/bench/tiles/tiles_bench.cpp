// One frame of nine 720p pictures in a 720p window, up to the pixels that go to the server.
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include "platform/scene/canvas.h"
#include "platform/synthetic/picture.h"
#include "tests/kit/manualclock.h"
#include "zar/conferenceui/tiles.h"

namespace {

using namespace std::chrono_literals;

// Compares scaling and converting nine pictures by libyuv alone with drawing the same nine through
// the tiles view and the canvas. Both take their pictures from makeFrames, drawn before the timing
// starts. OneFrame builds the view with one stream for each participant and draws 40 frames to
// settle before it measures.
constexpr int kTiles = 9;

std::vector<ZarVideoFrame> makeFrames() {
  ZarBufferPool pool;
  std::vector<ZarVideoFrame> frames;
  // One picture more than there are tiles, so that the rotation in OneFrame gives each tile
  // another picture in every frame.
  for (std::uint32_t i = 0; i <= kTiles; ++i) frames.push_back(*ZarPictureDraw({i, i}, {1280, 720}, pool));
  return frames;
}

void BareScalingAndConverting(benchmark::State& state) {
  // Three across and three down make 1260 by 708, which fits the window.
  constexpr int kWidth = 420, kHeight = 236;
  const auto frames = makeFrames();
  // Each chroma plane has a quarter of the luma's 99,120 bytes, and the pixels take four bytes
  // each.
  std::vector<std::uint8_t> y(kWidth * kHeight), u(y.size() / 4), v(u.size()), pixels(4 * y.size());
  for (auto _ : state) {
    for (int i = 0; i < kTiles; ++i) {
      const auto& from = frames[i].planes;
      libyuv::I420Scale(from[0].data, from[0].pitch, from[1].data, from[1].pitch, from[2].data, from[2].pitch, 1280,
                        720, y.data(), kWidth, u.data(), kWidth / 2, v.data(), kWidth / 2, kWidth, kHeight,
                        libyuv::kFilterBox);
      libyuv::I420ToARGB(y.data(), kWidth, u.data(), kWidth / 2, v.data(), kWidth / 2, pixels.data(), 4 * kWidth,
                         kWidth, kHeight);
    }
  }
}
BENCHMARK(BareScalingAndConverting)->Unit(benchmark::kMillisecond);

/// With this many new pictures in each frame.
void OneFrame(benchmark::State& state) {
  const auto frames = makeFrames();
  const auto clock = std::make_shared<test::ManualClock>();
  const auto tiles = ZarConferenceTilesConstructEx({.clock = clock});
  const auto view = ZarConferenceTilesCreateView(*tiles);
  ZarConferenceTilesViewSetRect(*view, {0, 0, 1280, 720}, {}, true);
  ZarConferenceTilesShowAudioMeters(*tiles, true);
  std::vector<std::shared_ptr<ZarConferenceTilesStream>> streams;
  for (int i = 0; i < kTiles; ++i) {
    const auto participant = ZarConferenceTilesCreateParticipant(*tiles, "Participant " + std::to_string(i), true);
    streams.push_back(ZarConferenceTilesParticipantCreateStream(*participant, "", ZarTileSource::Camera));
  }

  ZarSceneCanvas canvas;
  std::size_t number = 0;
  const auto frame = [&](int fresh) {
    ++number;
    // In frame 1 tile 8 gets picture 9, in frame 2 picture 0. Tiles from fresh on get nothing new.
    for (int i = 0; i < fresh; ++i) ZarConferenceTilesStreamSetFrame(*streams[i], frames[(i + number) % frames.size()]);
    // The clock moves only here, so the same time passes between frames however long the drawing
    // takes.
    clock->advance(33ms);
    canvas.draw(ZarConferenceTilesViewDrawFrame(*view));
  };
  while (number < 40) frame(kTiles);
  for (auto _ : state) frame(state.range(0));
}
// With 0 no stream gets a new picture, which leaves the cost of drawing alone.
BENCHMARK(OneFrame)->Arg(kTiles)->Arg(0)->Unit(benchmark::kMillisecond);

}  // namespace
