#pragma once

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <vector>
// It needs <cstdio> before it.
#include <jpeglib.h>

#include "platform/frames/videoframe.h"

namespace test {

/// An I420 frame as a camera would compress it (4:2:2). With `share` below 1 its end is cut off.
inline ZarVideoFrame asJpeg(const ZarVideoFrame& frame, double share = 1) {
  jpeg_compress_struct jpeg;
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&jpeg, &bytes, &size);
  jpeg.image_width = frame.width;
  jpeg.image_height = frame.height;
  jpeg.input_components = 3;
  jpeg.in_color_space = JCS_YCbCr;
  jpeg_set_defaults(&jpeg);
  jpeg.comp_info[0].v_samp_factor = 1;
  jpeg_start_compress(&jpeg, TRUE);
  std::vector<JSAMPLE> row(frame.width * 3);
  const ZarVideoPlane luma = frame.planes[0], cb = frame.planes[1], cr = frame.planes[2];
  for (std::size_t y = 0; y < frame.height; ++y) {
    JSAMPLE* start = row.data();
    for (std::size_t x = 0; x < frame.width; ++x) {
      start[3 * x] = luma.data[y * luma.pitch + x];
      start[3 * x + 1] = cb.data[y / 2 * cb.pitch + x / 2];
      start[3 * x + 2] = cr.data[y / 2 * cr.pitch + x / 2];
    }
    jpeg_write_scanlines(&jpeg, &start, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  return *ZarVideoFrameWrap(kZarMJPG, frame.size(), {bytes, static_cast<std::size_t>(size * share)},
                            std::shared_ptr<void>(bytes, std::free));
}

}  // namespace test
