#include "platform/screen/pipewirestream.h"

#include <gtest/gtest.h>
#include <spa/buffer/buffer.h>
#include <spa/buffer/meta.h>
#include <spa/param/video/raw.h>

/// For a shared window some desktops send the whole screen, with the window's place in it.
TEST(PictureStream, OfASharedWindowItsOwnPartIsShown) {
  std::uint8_t pixels[6][8][4]{};  // each tells its place
  for (std::uint8_t y = 0; y < 6; ++y)
    for (std::uint8_t x = 0; x < 8; ++x) pixels[y][x][0] = x, pixels[y][x][1] = y;
  spa_chunk chunk{.offset = 0, .size = sizeof pixels, .stride = sizeof pixels[0], .flags = 0};
  spa_data data{};
  data.maxsize = sizeof pixels;
  data.data = pixels;
  data.chunk = &chunk;
  spa_meta_region window{{{3, 2}, {4, 3}}};
  spa_meta meta{.type = SPA_META_VideoCrop, .size = sizeof window, .data = &window};
  spa_buffer buffer{.n_metas = 1, .n_datas = 1, .metas = &meta, .datas = &data};
  spa_video_info_raw format{};
  format.format = SPA_VIDEO_FORMAT_BGRx;
  format.size = {8, 6};

  ZarBufferPool pool;
  const auto picture = ZarPipeWireFrameOf(buffer, format, pool);
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->size(), (ZarVideoSize{4, 3}));
  EXPECT_EQ(picture->planes[0].data[0], 3);
  EXPECT_EQ(picture->planes[0].data[1], 2);
}
