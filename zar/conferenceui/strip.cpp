#include "zar/conferenceui/strip.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

using Strip = ZarConferenceTilesStrip;

constexpr double kTopSpeed = 4000, kFriction = 4000, kSpring = 200;
// No frames are drawn while a renderer is paused. All that time in one step would make the spring overshoot.
constexpr double kLongestStep = 0.1;

double secondsSinceMoved(Strip& strip, ovra5::Clock::Time now) {
  return std::chrono::duration<double>(now - std::exchange(strip.lastMoved, now)).count();
}

void stopAt(Strip& strip, double offset) {
  strip.offset = offset;
  strip.velocity = 0;
  strip.motion = Strip::Motion::Still;
}

}  // namespace

void ZarConferenceTilesLayoutStrip(Strip& strip, const ZarTileRect& rect, std::size_t tiles, ZarVideoSize cellAspect) {
  const bool isAtItsBeginning = !strip.canScrollLeft();
  strip.rect = rect;
  strip.tileWidth = static_cast<int>(std::int64_t{rect.height()} * cellAspect.width / cellAspect.height);
  const int length = static_cast<int>(tiles) * strip.tileWidth;
  const bool fits = length <= rect.width();
  strip.upper = fits ? rect.x0 + rect.width() / 2 - length / 2 : rect.x0;
  strip.lower = fits ? strip.upper : rect.x1 - length;
  if (strip.motion == Strip::Motion::Still || tiles == 0)
    stopAt(strip, isAtItsBeginning ? strip.upper : std::clamp(strip.offset, strip.lower, strip.upper));
}

ZarStripPlace ZarConferenceTilesPlaceInStrip(const Strip& strip, std::size_t index) {
  const ZarTileRect& rect = strip.rect;
  const int x = static_cast<int>(std::lround(strip.offset)) + static_cast<int>(index) * strip.tileWidth;
  const int near = std::clamp(x, rect.x0 - rect.width() - strip.tileWidth, rect.x1 + rect.width());
  return {.rect = {near, rect.y0, near + strip.tileWidth, rect.y1},
          .isInSight = x + strip.tileWidth > rect.x0 && x < rect.x1,
          .isScrolledOut = x != near};
}

void ZarConferenceTilesDragStrip(Strip& strip, int by, ovra5::Clock::Time now) {
  strip.offset += by;
  strip.velocity = std::clamp(by / std::max(secondsSinceMoved(strip, now), 1e-9), -kTopSpeed, kTopSpeed);
}

void ZarConferenceTilesScrollStrip(Strip& strip, ovra5::Clock::Time now) {
  if (strip.motion != Strip::Motion::Coasting) return;
  const double elapsed = std::min(secondsSinceMoved(strip, now), kLongestStep);
  const double before = std::exchange(strip.offset, strip.offset + strip.velocity * elapsed);
  if (before < strip.lower && strip.offset >= strip.lower) return stopAt(strip, strip.lower);
  if (before > strip.upper && strip.offset <= strip.upper) return stopAt(strip, strip.upper);

  if (const double beyond = strip.offset - std::clamp(strip.offset, strip.lower, strip.upper); beyond != 0) {
    strip.velocity -= beyond * kSpring * elapsed;
  } else if (std::abs(strip.velocity) > kFriction * elapsed) {
    strip.velocity -= std::copysign(kFriction * elapsed, strip.velocity);
  } else {
    stopAt(strip, strip.offset);
  }
}
