/*
 * Merges, subtracts and replaces the source and connection lists of a capabilities record, and
 * names the reasons for ending a session. The public functions run one private template on the
 * sources and then on the connections, which both match items by id alone. An absent list differs
 * from an empty one throughout. Extensions, bandwidth and the flags of an existing record stay as
 * they are.
 */
#include "zar/records/media/capabilities.h"

#include <algorithm>
#include <array>

#include "base/tables/lookup.h"

namespace {

template <class Item>
using List = std::optional<std::vector<Item>>;

// Takes out the first item with the same id, whatever its other fields hold, and tells whether
// there was one.
template <class Item>
bool eraseSame(std::vector<Item>& items, const Item& item) {
  const auto found = std::ranges::find(items, item.id, &Item::id);
  if (found == items.end()) return false;
  items.erase(found);
  return true;
}

// News without a list changes nothing, while an empty one turns an absent list into an empty one
// and leaves existing items in place. With ids a, b in the list and b, c in the news, the result
// is b, c, a, with b as the news has it.
template <class Item>
void update(List<Item>& list, const List<Item>& news) {
  if (!news) return;
  auto others = std::move(list).value_or(std::vector<Item>{});
  for (const auto& item : *news) eraseSame(others, item);
  list = news;
  list->insert(list->end(), others.begin(), others.end());
}

template <class Item>
bool add(List<Item>& list, const List<Item>& addition) {
  if (!addition) return false;
  // From here on the list is present, even if the addition turns out to be empty.
  if (!list) list.emplace();
  const auto before = list->size();
  // An item whose id is already there is skipped, not refreshed, and this also drops a repeated id
  // within the addition.
  for (const auto& item : *addition)
    if (std::ranges::find(*list, item.id, &Item::id) == list->end()) list->push_back(item);
  return list->size() != before;
}

template <class Item>
bool remove(List<Item>& list, const List<Item>& removal) {
  bool any = false;
  // A list that loses its last item stays present and empty.
  if (list && removal)
    for (const auto& item : *removal) any |= eraseSame(*list, item);
  return any;
}

template <class Item>
bool replace(List<Item>& list, const List<Item>& replacement, ZarSessionCapabilitiesChanges::Of<Item>& changes) {
  const bool cameOrWent = list.has_value() != replacement.has_value();
  // The old items all start out as removed. The loop below takes back those whose id returns, so
  // old a, b and new b, c give removed a, kept b, added c.
  if (list) changes.removed = std::move(*list);
  list = replacement;
  if (!list) return cameOrWent;
  for (const auto& item : *list) (eraseSame(changes.removed, item) ? changes.kept : changes.added).push_back(item);
  // True for a non-empty new list even if it equals the old one, so callers that need the
  // difference must look at the three lists.
  return cameOrWent || !list->empty();
}

}  // namespace

ZarSessionCapabilities ZarSessionCapabilitiesConstructFrom(std::vector<ZarSourceDescription> sources,
                                                           std::vector<ZarMediaConnectionDescription> connections,
                                                           std::uint32_t bandwidth) {
  ZarSessionCapabilities capabilities{.bandwidth = bandwidth};
  if (!sources.empty()) capabilities.sources = std::move(sources);
  if (!connections.empty()) capabilities.connections = std::move(connections);
  return capabilities;
}

void ZarSessionCapabilitiesUpdate(ZarSessionCapabilities& capabilities, const ZarSessionCapabilities& news) {
  update(capabilities.sources, news.sources);
  update(capabilities.connections, news.connections);
}

bool ZarSessionCapabilitiesAdd(ZarSessionCapabilities& capabilities, const ZarSessionCapabilities& addition) {
  // Must be read before the add below, which makes an absent list present.
  const bool hadSources = capabilities.sources.has_value();
  const bool sourceAdded = add(capabilities.sources, addition.sources) && hadSources;
  // The call stands left of the operator so that it runs even when a source was added.
  return add(capabilities.connections, addition.connections) || sourceAdded;
}

bool ZarSessionCapabilitiesRemove(ZarSessionCapabilities& capabilities, const ZarSessionCapabilities& removal) {
  const bool sourceRemoved = remove(capabilities.sources, removal.sources);
  return remove(capabilities.connections, removal.connections) || sourceRemoved;
}

ZarSessionCapabilitiesChanges ZarSessionCapabilitiesReplace(ZarSessionCapabilities& capabilities,
                                                            const ZarSessionCapabilities& replacement) {
  ZarSessionCapabilitiesChanges changes;
  changes.any = replace(capabilities.sources, replacement.sources, changes.sources);
  changes.any |= replace(capabilities.connections, replacement.connections, changes.connections);
  return changes;
}

const char* ZarSessionEndReasonGetName(ZarSessionEndReason reason) {
  // The names are found by position, so they must keep the order of the enumerators.
  static constexpr std::array kNames{"Connection failure",
                                     "No response",
                                     "Protocol violation",
                                     "Unauthorized",
                                     "Remote is busy",
                                     "Rejected due to glare",
                                     "Remote reject",
                                     "Remote terminated",
                                     "Expired",
                                     "Miscellaneous local error",
                                     "Miscellaneous remote error",
                                     "Terminate completed"};
  return ZarNameAt(kNames, reason, "?");
}
