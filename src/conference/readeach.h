#pragma once

#include <cstddef>
#include <exception>

#include "base/json/binding.h"
#include "base/log/log.h"

namespace ovra5 {

/// Calls `read` for each element of a list in which the service gathers what participants have sent. Those that it
/// throws at are left out, with one line in the log: one participant's malformed value must not cost anybody the rest.
template <class Read>
void readEach(const char* name, const json::value& list, Read read) {
  const auto& elements = list.get<picojson::array>();
  std::size_t malformed = 0;
  for (const auto& element : elements) {
    try {
      read(element);
    } catch (const std::exception&) {
      ++malformed;
    }
  }
  if (malformed > 0) {
    KT_LOG(logLevel::Error, "%s: %zu of %zu entries are malformed and left out.", name, malformed, elements.size());
  }
}

}  // namespace ovra5
