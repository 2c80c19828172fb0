// The connections that strangers have made to a listener, as long as it doesn't know them well enough to keep them all.
#pragma once

#include <algorithm>
#include <cstddef>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

/// It has room for so many. For one more, the host that has the most gives up the one that it has had the longest, so
/// that no host can keep the others out.
template <class Connection>
class ZarStrangers {
 public:
  struct Entry {
    std::shared_ptr<Connection> connection;
    std::string host;
  };

  explicit ZarStrangers(std::size_t most) : most_(most) {}

  /// Gives the one that has to go for it, for the caller to close; null while there is room.
  std::shared_ptr<Connection> add(std::shared_ptr<Connection> connection, std::string host) {
    all_.push_back({std::move(connection), std::move(host)});
    if (all_.size() <= most_) return nullptr;
    std::map<std::string_view, std::size_t> counts;
    for (const Entry& entry : all_) ++counts[entry.host];
    return take(std::ranges::max_element(all_, {}, [&](const Entry& entry) { return counts[entry.host]; }));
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
  std::list<Entry> all_;
};
