#pragma once

#include "ktlite/layoutpolicy.h"

namespace ovra5::videoLayout {

/// The self view over another view: a quarter of the area in its bottom right corner.
KtLayoutRect_tag selfInset(const KtLayoutRect_tag& area, LayoutPolicy::Aspect aspect, double margin);

}  // namespace ovra5::videoLayout
