// The incoming connections of a listener, up to a limit.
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

/// Which connection is closed when there is one too many.
enum class ZarEvictionPolicy {
  /// The oldest of the host that has the most, so that one host can't keep the others out.
  OldestOfBusiestHost,
  /// The newest of those whose host has several, which may be the one just added; if no host has several, the one just
  /// added. So older connections stay, even many from one address.
  Newest,
};

/// The hosts of one IPv6 network count as one.
template <class Connection>
class ZarIncomingConnections {
 public:
  struct Entry {
    std::shared_ptr<Connection> connection;
    std::string host;  ///< or its network
  };

  explicit ZarIncomingConnections(std::size_t most, ZarEvictionPolicy policy = ZarEvictionPolicy::OldestOfBusiestHost)
      : most_(most), policy_(policy) {}

  /// Returns the connection that the caller must close to make room, or null.
  std::shared_ptr<Connection> add(std::shared_ptr<Connection> connection, const std::string& host) {
    all_.push_back({std::move(connection), ZarTransportAddressGetNetwork(host)});
    if (all_.size() <= most_) return nullptr;
    std::map<std::string_view, std::size_t> counts;
    for (const Entry& entry : all_) ++counts[entry.host];
    const auto countOf = [&](const Entry& entry) { return counts[entry.host]; };
    if (policy_ == ZarEvictionPolicy::OldestOfBusiestHost) return take(std::ranges::max_element(all_, {}, countOf));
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
  const ZarEvictionPolicy policy_;
  std::list<Entry> all_;
};
