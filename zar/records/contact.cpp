/*
 * Keeps a contact's presences sorted as they are added, so that the getters need only look at the
 * front entry. Without entries they fall back to the base presence, null or the marker time.
 */
#include "zar/records/contact.h"

#include <algorithm>
#include <chrono>
#include <tuple>

std::int64_t ZarWallClockNow() {
  return std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
}

std::optional<ZarContact> ZarContactConstruct(std::string id) {
  if (id.empty()) return std::nullopt;
  return ZarContact{.id = std::move(id)};
}

const std::string& ZarContactGetDisplayName(const ZarContact& contact) {
  for (const std::string* name : {&contact.rosterName, &contact.nickname, &contact.name}) {
    if (!name->empty()) return *name;
  }
  return contact.id;
}

void ZarContactAddPresence(ZarContact& contact, std::string resource, ZarPresence presence, std::int64_t time) {
  auto& all = contact.presences;
  // The resource's former entry goes even when its time is later than the new one's.
  std::erase_if(all, [&](const ZarContactPresence& entry) { return entry.resource == resource; });
  const auto outranked = std::ranges::find_if(all, [&](const ZarContactPresence& entry) {
    // State counts before time: Available at 5 goes before Away at 9, but after Available at 7. A
    // full tie goes behind the entry already there.
    return std::tie(presence.state, time) > std::tie(entry.presence.state, entry.time);
  });
  all.insert(outranked, {std::move(resource), std::move(presence), time});
}

void ZarContactMergePresences(ZarContact& contact, ZarContact& source) {
  // Merging a contact with itself would change the list while the loop runs over it.
  if (&contact == &source) return;
  for (const auto& [resource, presence, time] : source.presences) {
    ZarContactAddPresence(contact, resource, presence, time);
  }
  source.presences = contact.presences;
}

const ZarPresence& ZarContactGetPresence(const ZarContact& contact) {
  return contact.presences.empty() ? contact.basePresence : contact.presences.front().presence;
}

const std::string* ZarContactGetPresenceResource(const ZarContact& contact) {
  return contact.presences.empty() ? nullptr : &contact.presences.front().resource;
}

std::int64_t ZarContactGetPresenceTime(const ZarContact& contact) {
  return contact.presences.empty() ? kZarNoPresenceTime : contact.presences.front().time;
}
