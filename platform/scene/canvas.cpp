/*
 * Draws scenes with cairo into one frame that stays with the canvas. A draw that differs from the
 * last one replaces the frame if the size has changed, then paints the background and the items by
 * rising depth, each through Brush in coordinates of its own. Video pictures are scaled and
 * converted before cairo copies them. The results stay in the state until the next draw, which
 * takes over those that it can use again.
 */
#include "platform/scene/canvas.h"

#include <cairo/cairo.h>
#include <libyuv.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>

#include "platform/scene/lettering.h"

namespace {

// In units of the icon's square, so strokes scale with the icon: in one 32 pixels wide they are
// 2.5 wide.
constexpr double kIconSide = 64, kIconLineWidth = 5;

using Context = std::unique_ptr<cairo_t, decltype(&cairo_destroy)>;
using Surface = std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)>;

// The surface borrows the frame's pixels, which must stay in place as long as cairo refers to it.
// cairo takes a pointer to writable data even for a surface that is only read, hence the cast.
Surface surfaceOver(const ZarVideoFrame& frame, cairo_format_t format) {
  return {cairo_image_surface_create_for_data(const_cast<std::uint8_t*>(frame.planes[0].data), format, frame.width,
                                              frame.height, frame.planes[0].pitch),
          cairo_surface_destroy};
}

// ---- icons

void trace(cairo_t* to, std::string_view path) {
  const char *next = path.data(), *const end = next + path.size();
  while (next != end) {
    const char word = *next++;
    // In "M 1 2 L 3 4" the blank before L is tried as a third number; that fails, leaves 0 and
    // stops at the L. After the six numbers of a C the blank is read as a word instead, which
    // matches nothing.
    int n[6]{};
    for (int* number = n; number != std::end(n) && next != end && *next == ' '; ++number)
      next = std::from_chars(next + 1, end, *number).ptr;
    if (word == 'M') cairo_move_to(to, n[0], n[1]);
    if (word == 'L') cairo_line_to(to, n[0], n[1]);
    if (word == 'C') cairo_curve_to(to, n[0], n[1], n[2], n[3], n[4], n[5]);
    // Without a new sub-path cairo would draw a line from the current point to the start of the
    // circle.
    if (word == 'O') cairo_new_sub_path(to), cairo_arc(to, n[0], n[1], n[2], 0, 2 * std::numbers::pi);
    if (word == 'Z') cairo_close_path(to);
  }
}

// ---- pictures

/// A picture as it goes to the window. cairo's own scaling takes several times as long as libyuv's.
struct Prepared {
  ZarSceneVideo source;
  ZarVideoFrame pixels;
};

/// For libyuv's functions from one BGRA picture to another of its size.
std::optional<ZarVideoFrame> changed(const std::optional<ZarVideoFrame>& from, auto how, ZarBufferPool& pool) {
  // Nothing in gives nothing out, so that callers can chain steps and check the last result alone.
  const auto to = from ? ZarVideoFrameAllocate(kZarBGRA, from->size(), pool) : std::nullopt;
  if (!to) return std::nullopt;
  how(from->planes[0].data, from->planes[0].pitch, to->data(0), to->pitch(0), from->width, from->height);
  return to->frame;
}

// Scaling comes before the conversion, which then has only the target's pixels to handle.
// Mirroring needs BGRA and so comes last.
std::optional<ZarVideoFrame> prepare(const ZarSceneVideo& video, ZarVideoSize size, ZarBufferPool& pool) {
  const auto scaled = ZarVideoFrameScale(video.frame, video.part, size, pool);
  const auto pixels = scaled ? ZarVideoFrameToBGRA(*scaled, pool) : std::nullopt;
  return video.isMirrored ? changed(pixels, libyuv::ARGBMirror, pool) : pixels;
}

/// Draws one item, in a context whose origin is the item's top left corner and whose units are pixels.
struct Brush {
  cairo_t* to;
  // Width and height are whole and above 0, as paint() sees to; alpha runs from 0 to 1.
  double width, height, scale, alpha;
  ZarBufferPool& pool;
  const std::vector<Prepared>& preparedBefore;
  std::vector<Prepared>& prepared;

  // Fills with whatever source is set: the item's colour, or the picture when the overload for
  // videos calls it.
  void operator()(const ZarSceneFill&) const {
    cairo_rectangle(to, 0, 0, width, height);
    cairo_fill(to);
  }

  void operator()(const ZarSceneBorder& border) const {
    const double line = border.width * scale;
    cairo_set_line_width(to, line);
    // A stroke spreads by half its width to both sides of the path. With a line of 4 in an item
    // 100 wide the path runs from 2 to 98, and the ink from 0 to 100.
    cairo_rectangle(to, line / 2, line / 2, width - line, height - line);
    cairo_stroke(to);
  }

  void operator()(const ZarSceneText& label) const {
    const ZarLettering lettering(to, height);
    const std::wstring text = lettering.shortened(ZarLettersOf(label.text), width);
    cairo_rectangle(to, 0, 0, width, height);
    cairo_clip(to);
    // The y is that of the baseline: height 20, ascent 14 and descent 4 give 15, so the letters
    // span 1 to 19.
    cairo_move_to(to, label.align == ZarSceneText::Align::Left ? 0 : std::round((width - lettering.widthOf(text)) / 2),
                  std::round((height + lettering.ascent() - lettering.descent()) / 2));
    lettering.show(text);
    // cairo_restore doesn't bring back the path, so the current point behind the text would stay
    // for the next item.
    cairo_new_path(to);
  }

  void operator()(const ZarSceneIcon& icon) const {
    cairo_scale(to, width / kIconSide, height / kIconSide);
    // With this rule an inner path cuts a hole whichever way the two run.
    cairo_set_fill_rule(to, CAIRO_FILL_RULE_EVEN_ODD);
    trace(to, icon.filled);
    cairo_fill(to);
    cairo_set_line_width(to, kIconLineWidth);
    cairo_set_line_cap(to, CAIRO_LINE_CAP_ROUND);
    cairo_set_line_join(to, CAIRO_LINE_JOIN_ROUND);
    trace(to, icon.stroked);
    cairo_stroke(to);
  }

  void operator()(const ZarSceneVideo& video) const {
    const ZarVideoSize size{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
    const auto known = std::ranges::find_if(
        preparedBefore, [&](const Prepared& one) { return one.source == video && one.pixels.size() == size; });
    const auto pixels = known != preparedBefore.end() ? known->pixels : prepare(video, size, pool);
    if (!pixels) return;
    // Known pictures are added again too, since the list from before goes away when this draw
    // ends.
    prepared.push_back({video, *pixels});
    // cairo keeps its own reference to the surface, so the temporary may end here. RGB24 ignores
    // the alpha byte, and the item's alpha has no effect on a video.
    cairo_set_source_surface(to, surfaceOver(*pixels, CAIRO_FORMAT_RGB24).get(), 0, 0);
    cairo_pattern_set_filter(cairo_get_source(to), CAIRO_FILTER_NEAREST);
    (*this)(ZarSceneFill{});
  }

  void operator()(const ZarSceneImage& image) const {
    // cairo's ARGB32 expects colours already multiplied by their alpha.
    const auto pixels = changed(ZarVideoFrameToBGRA(image.frame, pool), libyuv::ARGBAttenuate, pool);
    if (!pixels) return;
    cairo_scale(to, width / pixels->width, height / pixels->height);
    const Surface surface = surfaceOver(*pixels, CAIRO_FORMAT_ARGB32);
    cairo_set_source_surface(to, surface.get(), 0, 0);
    cairo_paint_with_alpha(to, alpha);
  }
};

bool isInSight(const ZarScene& scene, const ZarSceneRect& rect) {
  const auto [x, y] = ZarSceneToWindow(scene, rect.centre());
  const ZarScenePoint up = scene.camera.up();
  const double width = rect.width() * scene.camera.scale, height = rect.height() * scene.camera.scale;
  // The size of the upright box around the turned item. All distances are doubled to avoid halves:
  // in a window 800 wide, an item 100 wide centred at -40 gives 880 < 900 and is drawn; at -50 it
  // no longer is.
  const double across = std::abs(width * up.y) + std::abs(height * up.x),
               down = std::abs(width * up.x) + std::abs(height * up.y);
  return std::abs(2 * x - scene.size.width) < scene.size.width + across &&
         std::abs(2 * y - scene.size.height) < scene.size.height + down;
}

void setColor(cairo_t* to, ZarColor color) {
  cairo_set_source_rgba(to, color.red / 255., color.green / 255., color.blue / 255., color.alpha / 255.);
}

}  // namespace

struct ZarSceneCanvas::State {
  void paint(cairo_t* to);

  ZarScene scene;
  ZarVideoFrame pixels;
  ZarBufferPool pool;
  std::vector<Prepared> prepared;
};

void ZarSceneCanvas::State::paint(cairo_t* to) {
  setColor(to, scene.background);
  cairo_paint(to);

  std::vector<const ZarSceneItem*> items;
  for (const ZarSceneItem& item : scene.items) items.push_back(&item);
  // A stable sort keeps the later of two equal depths on top, which is also the one that
  // ZarSceneHitTest picks.
  std::ranges::stable_sort(items, {}, &ZarSceneItem::depth);

  const std::vector<Prepared> before = std::exchange(prepared, {});
  const ZarScenePoint up = scene.camera.up();
  const double scale = scene.camera.scale;
  const auto whole = [scale](double place) { return std::round(place * scale); };
  for (const ZarSceneItem* item : items) {
    // Edges lie between pixels, so that neighbours neither overlap nor leave a seam.
    const ZarSceneRect& rect = item->rect;
    // At scale 1.5, items from 0 to 1 and from 1 to 2 cover pixels 0 to 2 and 2 to 3. An item that
    // rounds to no width or height is left out.
    const double width = whole(rect.x1) - whole(rect.x0), height = whole(rect.y1) - whole(rect.y0);
    if (!(width > 0 && height > 0) || !isInSight(scene, rect)) continue;
    const auto [x, y] = ZarSceneToWindow(scene, {whole(rect.x0) / scale, whole(rect.y1) / scale});
    // Turns the item's axes with the camera; for an upright one, with up at (0, 1), it only moves
    // the origin. floor(x + 0.5) rounds halves the same way on both sides of 0, unlike std::round.
    const cairo_matrix_t placed{up.y, -up.x, up.x, up.y, std::floor(x + 0.5), std::floor(y + 0.5)};
    cairo_save(to);
    cairo_set_matrix(to, &placed);
    setColor(to, item->color);
    std::visit(Brush{to, width, height, scale, item->color.alpha / 255., pool, before, prepared}, item->shape);
    cairo_restore(to);
  }
}

ZarSceneCanvas::ZarSceneCanvas() : state_(std::make_unique<State>()) {}
ZarSceneCanvas::~ZarSceneCanvas() = default;

bool ZarSceneCanvas::draw(ZarScene scene) {
  State& state = *state_;
  if (scene == state.scene) return false;
  if (scene.size != state.pixels.size()) {
    ZarBufferPool once;
    const auto fresh = ZarVideoFrameAllocate(kZarBGRA, scene.size, once);
    // The old scene is still in place here, so after a failure it goes on matching the old pixels.
    if (!fresh) return false;
    state.pixels = fresh->frame;
  }
  state.scene = std::move(scene);
  const Surface surface = surfaceOver(state.pixels, CAIRO_FORMAT_RGB24);
  state.paint(Context(cairo_create(surface.get()), cairo_destroy).get());
  return true;
}

const ZarVideoFrame& ZarSceneCanvas::pixels() const { return state_->pixels; }

double ZarSceneTextWidth(const std::string& text, double height) {
  // cairo measures text only in a context, and a context needs a surface, if only of one pixel.
  const Surface surface(cairo_image_surface_create(CAIRO_FORMAT_RGB24, 1, 1), cairo_surface_destroy);
  const Context context(cairo_create(surface.get()), cairo_destroy);
  return std::ceil(ZarLettering(context.get(), height).widthOf(ZarLettersOf(text)));
}
