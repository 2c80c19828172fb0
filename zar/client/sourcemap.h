// The senders, or the receivers, of a session: by their source's id, and by either of its SSRCs.
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "zar/client/log.h"
#include "zar/records/media/source.h"

/// An `Entry` has a `description()` that never changes. Any thread may call.
template <class Entry>
class ZarSourceMap {
 public:
  using Handle = std::shared_ptr<Entry>;

  /// "local" and "Local", for the log.
  ZarSourceMap(const char* side, const char* capitalSide) : side_(side), capitalSide_(capitalSide) {}

  /// False when its id or one of its SSRCs is taken.
  bool insert(const Handle& entry) {
    // The pointer reads into the entry's own description, so `description()` must return a
    // reference to something that lasts, not a temporary.
    const char* id = entry->description().id.c_str();
    const auto [ssrc, secondary, connection] = entry->description().stream();
    const std::lock_guard guard(lock_);
    // Everything is checked before anything is stored, so a refused entry leaves both containers
    // as they were. A source whose two SSRCs are equal, say 7 and 7, is refused as well.
    if (position(id) != entries_.end() || bySsrc_.contains(ssrc) ||
        (secondary && (secondary == ssrc || bySsrc_.contains(*secondary)))) {
      const std::string more = secondary ? " and/or secondary ssrc " + std::to_string(*secondary) : "";
      ZAR_LOG(ZarClientLog, Error, "Register of %s source '%s' failed. Source with primary ssrc %u%s already exists.",
              side_, id, ssrc, more.c_str());
      return false;
    }
    entries_.push_back(entry);
    // The same handle goes under both SSRCs, so a lookup by either one leads to the same entry.
    bySsrc_[ssrc] = entry;
    ZAR_LOG(ZarClientLog, Info, "%s source id %s registered.", capitalSide_, id);
    ZAR_LOG(ZarClientLog, Info, "%s primary ssrc %u registered.", capitalSide_, ssrc);
    if (!secondary) return true;
    bySsrc_[*secondary] = entry;
    ZAR_LOG(ZarClientLog, Info, "%s secondary ssrc %u registered.", capitalSide_, *secondary);
    return true;
  }

  /// Null when it isn't there.
  Handle remove(const std::string& id) {
    const std::lock_guard guard(lock_);
    const auto found = position(id);
    if (found == entries_.end()) {
      ZAR_LOG(ZarClientLog, Warning, "Cannot unregister %s source %s. Not found.", side_, id.c_str());
      return nullptr;
    }
    // Copied before the erase, which destroys the handle in the vector and makes `found` invalid.
    // The caller gets this copy, so the entry isn't destroyed under the lock.
    Handle entry = *found;
    entries_.erase(found);
    // The keys to erase come from the entry itself. Had its description changed since `insert`,
    // the old SSRCs would stay taken.
    const ZarSourceStream stream = entry->description().stream();
    bySsrc_.erase(stream.ssrc);
    ZAR_LOG(ZarClientLog, Info, "%s source %s unregistered.", capitalSide_, id.c_str());
    ZAR_LOG(ZarClientLog, Info, "%s ssrc %u unregistered.", capitalSide_, stream.ssrc);
    if (!stream.secondarySsrc) return entry;
    bySsrc_.erase(*stream.secondarySsrc);
    ZAR_LOG(ZarClientLog, Info, "%s secondary ssrc %u unregistered.", capitalSide_, *stream.secondarySsrc);
    return entry;
  }

  Handle find(const std::string& id) const {
    const std::lock_guard guard(lock_);
    const auto found = position(id);
    return found == entries_.end() ? nullptr : *found;
  }

  Handle find(std::uint32_t ssrc) const {
    const std::lock_guard guard(lock_);
    const auto found = bySsrc_.find(ssrc);
    return found == bySsrc_.end() ? nullptr : found->second;
  }

  /// In the order of their coming.
  std::vector<Handle> all() const {
    const std::lock_guard guard(lock_);
    // A copy, so the caller can walk through it without the lock; entries removed meanwhile stay
    // alive in it.
    return entries_;
  }

 private:
  // The caller must hold `lock_`, and keep it for as long as it uses the iterator.
  auto position(std::string_view id) const {
    return std::ranges::find_if(entries_, [&](const Handle& entry) { return entry->description().id == id; });
  }

  const char* const side_;
  const char* const capitalSide_;
  mutable std::mutex lock_;
  // Keeps the order of insertion, which the map doesn't have.
  std::vector<Handle> entries_;
  std::unordered_map<std::uint32_t, Handle> bySsrc_;
};
