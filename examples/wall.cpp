/*
 * Keeps the latest frame, place and name of each view and paints them as one picture with cairo.
 * Handlers connected in add() change the panes under a mutex, on whatever thread the signal comes.
 * draw() and places() work on the sorted copy from shown(), so painting doesn't hold up those
 * handlers. save() runs the same draw() on an image in memory and therefore needs no window.
 */
#include "wall.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <sstream>
#include <tuple>

namespace {

constexpr double kRadius = 8, kGap = 4;

// Adds a rectangle with rounded corners to the path, clockwise from the top right. cairo_arc joins
// each corner to the one before by a straight line, which makes the sides.
void outline(cairo_t* to, double x, double y, double width, double height, double radius) {
  // Without this the first arc would be joined to a point left over from earlier drawing.
  cairo_new_sub_path(to);
  cairo_arc(to, x + width - radius, y + radius, radius, -M_PI / 2, 0);
  cairo_arc(to, x + width - radius, y + height - radius, radius, 0, M_PI / 2);
  cairo_arc(to, x + radius, y + height - radius, radius, M_PI / 2, M_PI);
  cairo_arc(to, x + radius, y + radius, radius, M_PI, M_PI * 3 / 2);
  cairo_close_path(to);
}

// `left` and `bottom` are the lower left corner of the dark plate, not of the text. At size 14 the
// plate is 25.2 high, and the text begins 8.4 from the left with its baseline 7.7 above the
// bottom.
void drawName(cairo_t* to, const std::string& name, double left, double bottom, double textSize) {
  cairo_text_extents_t size;
  cairo_select_font_face(to, "sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
  cairo_set_font_size(to, textSize);
  cairo_text_extents(to, name.c_str(), &size);
  outline(to, left, bottom - 1.8 * textSize, size.x_advance + 1.2 * textSize, 1.8 * textSize, textSize / 2);
  cairo_set_source_rgba(to, 0, 0, 0, 0.55);
  cairo_fill(to);
  cairo_move_to(to, left + 0.6 * textSize, bottom - 0.55 * textSize);
  cairo_set_source_rgb(to, 1, 1, 1);
  cairo_show_text(to, name.c_str());
}

}  // namespace

void Wall::add(const boost::shared_ptr<ovra5::IVideoRenderer>& view) {
  // The handlers stay connected for as long as the view exists, so they refer to it weakly.
  const auto change = [this, weak = boost::weak_ptr<ovra5::IVideoRenderer>(view)](auto apply) {
    const std::lock_guard lock(mutex_);
    // Once the view is gone, lock() gives null, nothing is found and the change is dropped.
    const auto found = panes_.find(weak.lock());
    if (found != panes_.end()) apply(found->second);
  };
  {
    const std::lock_guard lock(mutex_);
    // The pane is entered before the handlers are connected, so that their first call finds it.
    panes_[view] = {.rect = view->getRect(),
                    .name = view->getDisplayName(),
                    .isShare = view->isContent(),
                    .isSelf = view->isSelf(),
                    .pixels = {}};
  }
  view->connectRectSignal([=](const KtLayoutRect_tag& rect) { change([&](Pane& pane) { pane.rect = rect; }); });
  view->connectDisplayNameSignal([=](const std::string& name) { change([&](Pane& pane) { pane.name = name; }); });
  view->connectRawFrameSignal([=](const VideoRawFrame_tag& frame) {
    change([&](Pane& pane) {
      // The participant is known from the frames, so until one has come the person counts as being
      // without a picture.
      pane.participantId = frame.participantId;
      pane.width = static_cast<int>(frame.width);
      pane.height = static_cast<int>(frame.height);
      // Multiplied as size_t, since the product might not fit the frame's own number type.
      pane.pixels.resize(std::size_t{frame.width} * frame.height * 4);
      // Rows of the frame are `pitch` bytes apart, which may be more than width * 4. They are
      // copied one by one to lie close together, as draw() expects.
      for (std::size_t y = 0; y < frame.height; ++y)
        std::memcpy(&pane.pixels[y * frame.width * 4], frame.pixels + y * frame.pitch, std::size_t{frame.width} * 4);
    });
  });
  view->connectDisposeSignal([this, weak = boost::weak_ptr<ovra5::IVideoRenderer>(view)] {
    // Keeps the view alive past the erase, so that its destructor doesn't run while the mutex is
    // held.
    const auto gone = weak.lock();  // released after the lock
    const std::lock_guard lock(mutex_);
    panes_.erase(gone);
  });
}

void Wall::setPeople(const std::vector<boost::shared_ptr<KtParticipantWrapper_tag>>& people) {
  const std::lock_guard lock(mutex_);
  people_ = people;
}

std::string Wall::peopleWithoutPicture() const {
  const std::lock_guard lock(mutex_);
  std::string names;
  for (const auto& person : people_) {
    // A share doesn't count: someone who shows only a screen is still listed.
    const bool hasPicture = std::ranges::any_of(panes_, [&](const auto& entry) {
      return !entry.second.isShare && entry.second.participantId == person->participantID;
    });
    if (!hasPicture) names += (names.empty() ? "" : ", ") + person->displayName;
  }
  return names;
}

std::vector<Wall::Pane> Wall::shown() const {
  std::vector<Pane> panes;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [view, pane] : panes_) {
      // Leaves out panes that have no frame or no place yet; draw() divides by the frame's size.
      if (pane.width > 0 && pane.rect.width > 0) panes.push_back(pane);
    }
  }
  // The own view comes last, for it may lie over another one.
  const auto order = [](const Pane& pane) { return std::tuple(pane.isSelf, pane.rect.x, pane.rect.y); };
  std::sort(panes.begin(), panes.end(), [&](const Pane& a, const Pane& b) { return order(a) < order(b); });
  return panes;
}

std::vector<std::string> Wall::places() const {
  std::vector<std::string> list;
  for (const auto& pane : shown()) {
    std::ostringstream line;
    line << pane.title() << ": " << std::lround(pane.rect.width) << " x " << std::lround(pane.rect.height) << " at "
         << std::lround(pane.rect.x) << ", " << std::lround(pane.rect.y);
    list.push_back(line.str());
  }
  return list;
}

void Wall::draw(cairo_t* to) const {
  cairo_set_source_rgb(to, 0.09, 0.10, 0.12);
  cairo_paint(to);

  for (auto& pane : shown()) {
    // A share is shown whole; a camera fills its place.
    const double fits[] = {(pane.rect.width - kGap) / pane.width, (pane.rect.height - kGap) / pane.height};
    // A 640 x 480 frame in a place of 324 x 184 has 320 x 180 to fill, so the fits are 0.5 and
    // 0.375. A camera takes 0.5 and becomes 320 x 240, of which 30 are cut off above and below. A
    // share takes 0.375 and becomes 240 x 180, centred.
    const double scale = pane.isShare ? std::min(fits[0], fits[1]) : std::max(fits[0], fits[1]);
    const double width = std::min(pane.rect.width - kGap, pane.width * scale);
    const double height = std::min(pane.rect.height - kGap, pane.height * scale);
    const double left = pane.rect.x + (pane.rect.width - width) / 2,
                 top = pane.rect.y + (pane.rect.height - height) / 2;

    // The surface uses the pane's pixels without copying them, so it must not outlive the pane.
    // Both last for this round.
    const std::shared_ptr<cairo_surface_t> frame(
        cairo_image_surface_create_for_data(pane.pixels.data(), CAIRO_FORMAT_RGB24, pane.width, pane.height,
                                            pane.width * 4),
        cairo_surface_destroy);
    // Clip and scale apply up to the restore; the name is then drawn unscaled and uncut.
    cairo_save(to);
    outline(to, left, top, width, height, kRadius);
    cairo_clip(to);
    cairo_translate(to, left + (width - pane.width * scale) / 2, top + (height - pane.height * scale) / 2);
    cairo_scale(to, scale, scale);
    cairo_set_source_surface(to, frame.get(), 0, 0);
    cairo_pattern_set_filter(cairo_get_source(to), CAIRO_FILTER_GOOD);
    cairo_paint(to);
    cairo_restore(to);
    // A twelfth of the height, within limits: 180 gives 15.
    drawName(to, pane.title(), left + kRadius, top + height - kRadius, std::clamp(height / 12, 11.0, 16.0));
  }
  constexpr double kTextSize = 14;
  const auto others = peopleWithoutPicture();
  // The plate's bottom is one plate height below the margin, so its top is at kRadius.
  if (!others.empty()) drawName(to, "Without a picture: " + others, kRadius, kRadius + 1.8 * kTextSize, kTextSize);
}

bool Wall::save(const std::string& pngFile, int width, int height) const {
  const std::shared_ptr<cairo_surface_t> picture(cairo_image_surface_create(CAIRO_FORMAT_RGB24, width, height),
                                                 cairo_surface_destroy);
  const std::shared_ptr<cairo_t> to(cairo_create(picture.get()), cairo_destroy);
  draw(to.get());
  // Errors in creating the surface show up here too, as cairo hands them on in the status.
  return cairo_surface_write_to_png(picture.get(), pngFile.c_str()) == CAIRO_STATUS_SUCCESS;
}
