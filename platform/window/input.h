// What the user does in a window. Places are counted from its top left corner.
#pragma once

#include <cstdint>

struct ZarMouseEvent {
  enum class Type { Press, Release, Move, Wheel };

  Type type = Type::Move;
  int x = 0, y = 0;
  int wheelSteps = 0;  ///< above 0: away from the user
};

struct ZarTouchEvent {
  enum class Type { Start, Move, End };

  Type type = Type::Move;
  std::uint32_t id = 0;
  int x = 0, y = 0;
};
