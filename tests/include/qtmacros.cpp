// The headers in an application whose toolkit has taken common words for itself, as Qt does.
#define signals public
#define slots
#define emit
#define foreach(variable, container) for (variable : container)
#define forever for (;;)

#include "ktlite/ktlite.h"

// The application still has its own meaning of the words.
class Window {
 signals:
  static constexpr int kResized = 1;
};
static_assert(Window::kResized == 1);
