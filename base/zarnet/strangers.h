// The connections that have come in to a listener, which can't keep any number of them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/zarnet/transportaddress.h"

/// Who has to go when one more comes than there is room for.
enum class ZarCrowding {
  /// Of the host that has the most, the one that came first: strangers can't keep the others out.
  OldestOfMost,
  /// The one that came last and isn't its host's only one, which may be the newcomer: whoever is there can stay, also
  /// many at one address. Where every host has only one, the newcomer.
  Newest,
};

/// The hosts of one IPv6 network count as one.
template <class Connection>
class ZarStrangers {
 public:
  struct Entry {
    std::shared_ptr<Connection> connection;
    std::string host;  ///< or its network
  };

  explicit ZarStrangers(std::size_t most, ZarCrowding crowding = ZarCrowding::OldestOfMost)
      : most_(most), crowding_(crowding) {}

  /// Gives the one that has to go for it, for the caller to close; null while there is room.
  std::shared_ptr<Connection> add(std::shared_ptr<Connection> connection, const std::string& host) {
    all_.push_back({std::move(connection), ZarTransportAddressGetNetwork(host)});
    if (all_.size() <= most_) return nullptr;
    std::map<std::string_view, std::size_t> counts;
    for (const Entry& entry : all_) ++counts[entry.host];
    const auto countOf = [&](const Entry& entry) { return counts[entry.host]; };
    if (crowding_ == ZarCrowding::OldestOfMost) return take(std::ranges::max_element(all_, {}, countOf));
    const auto newest =
        std::find_if(all_.rbegin(), all_.rend(), [&](const Entry& entry) { return countOf(entry) > 1; });
    return take(std::prev(newest == all_.rend() ? all_.end() : newest.base()));
  }

  /// Null when it isn't there.
  std::shared_ptr<Connection> remove(const Connection* connection) {
    const auto found =
        std::ranges::find_if(all_, [&](const Entry& entry) { return entry.connection.get() == connection; });
    return found == all_.end() ? nullptr : take(found);
  }

  std::list<Entry> takeAll() { return std::exchange(all_, {}); }

  /// The longest there first.
  const std::list<Entry>& all() const { return all_; }

 private:
  std::shared_ptr<Connection> take(typename std::list<Entry>::iterator place) {
    auto taken = std::move(place->connection);
    all_.erase(place);
    return taken;
  }

  const std::size_t most_;
  const ZarCrowding crowding_;
  std::list<Entry> all_;
};
