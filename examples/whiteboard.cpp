#include "whiteboard.h"

#include <cairo/cairo.h>

#include <memory>

namespace {

constexpr int kWidth = 1280, kHeight = 720;
constexpr double kMargin = 90;

}  // namespace

void shareWhiteboard(ovra5::KtClient& client) {
  client.shareImageData(kWidth, kHeight);
  client.willStartSharingRequest({}, SharingType::Application, false);
}

bool drawWhiteboard(ovra5::KtClient& client, const std::string& text) {
  const std::shared_ptr<cairo_surface_t> board(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kWidth, kHeight),
                                               cairo_surface_destroy);
  const std::shared_ptr<cairo_t> context(cairo_create(board.get()), cairo_destroy);
  cairo_t* const to = context.get();
  cairo_set_source_rgb(to, 0.98, 0.98, 0.96);
  cairo_paint(to);

  cairo_set_source_rgb(to, 0.1, 0.15, 0.3);
  cairo_select_font_face(to, "sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
  cairo_set_font_size(to, 56);
  cairo_move_to(to, kMargin, 1.5 * kMargin);
  cairo_show_text(to, text.c_str());

  cairo_set_source_rgb(to, 0.15, 0.45, 0.8);
  cairo_set_line_width(to, 8);
  cairo_move_to(to, kMargin, kHeight - kMargin);
  cairo_curve_to(to, 0.4 * kWidth, 0.2 * kHeight, 0.6 * kWidth, kHeight, kWidth - kMargin, 0.35 * kHeight);
  cairo_stroke(to);

  cairo_surface_flush(board.get());
  return client.putLegacyWhiteboardImage(cairo_image_surface_get_data(board.get()), kWidth, kHeight,
                                         kWidth * kHeight * 4);
}
