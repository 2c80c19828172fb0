#pragma once

#include <string>

#include "ktlite/statistics.h"

namespace ovra5::core::conference {

class DarodStatisticsInfoParser {
 public:
  /// Strict: every key of ktlite/statisticsfields.h must be there and have its type; others are ignored. After false,
  /// which is logged, the record may be partly filled.
  static bool parse(KtDarodStatisticsInfo& statistics, const std::string& json);
};

}  // namespace ovra5::core::conference
