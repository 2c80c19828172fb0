// Any bytes as the stack's statistics fill the record or are refused.
#include "src/darod/statisticsparser.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  KtDarodStatisticsInfo statistics;
  ovra5::core::conference::DarodStatisticsInfoParser::parse(statistics, std::string(data, data + size));
  return 0;
}
