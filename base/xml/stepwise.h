// For documents that are one long list, whose items are of use only after they have been turned into something else.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/xml/record.h"

namespace xml {

namespace detail {
bool parseStepwise(const Type& type, void* record, std::string_view text, std::function<void()> childEnded);
}

/// Like xml::parse, but each item of `list` goes to `take(Item&&)` as soon as it is complete, and the list stays empty:
/// the records of a whole document take several times its size. A document may yet be refused after some of its items.
template <class Record, class Item, class Take>
std::optional<Record> parseStepwise(std::string_view text, std::vector<Item> Record::*list, Take take) {
  std::optional<Record> record(std::in_place);
  const auto childEnded = [&items = (*record).*list, &take] {
    for (Item& item : items) take(std::move(item));
    items.clear();
  };
  if (!detail::parseStepwise(Record::xmlType, &*record, text, childEnded)) record.reset();
  return record;
}

}  // namespace xml
