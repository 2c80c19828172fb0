// What codes mean, in tables.
#pragma once

#include <cstddef>
#include <iterator>
#include <utility>

/// The second of the row whose first is `code`: `ZarLookUp(status, Result::Failed, {{Status::Ok, Result::Done}, …})`.
template <class Code, class Result, std::size_t kCount>
Result ZarLookUp(Code code, Result otherwise, const std::pair<Code, Result> (&rows)[kCount]) {
  for (const auto& [known, result] : rows) {
    if (known == code) return result;
  }
  return otherwise;
}

/// The name at the place that a value of an enumeration has in it.
template <class Value>
const char* ZarNameAt(const auto& names, Value value, const char* otherwise) {
  const auto index = static_cast<std::size_t>(value);
  return index < std::size(names) ? names[index] : otherwise;
}
