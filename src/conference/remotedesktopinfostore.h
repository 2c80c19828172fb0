#pragma once

#include <map>
#include <mutex>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "src/conference/remotedesktopinfo.h"

namespace ovra5 {

/// The desktops that other participants share, by sharing URI. Lookups come from any thread, changes from one at a
/// time.
class RemoteDesktopInfoStore {
 public:
  using Desktop = boost::shared_ptr<const RemoteDesktopInfo>;
  using Map = std::map<std::string, Desktop>;

  /// Replaces the one with the same URI. False when there are too many, or its names are too long.
  bool put(const Desktop& desktop);
  Desktop remove(const std::string& sharingURI);  ///< what was removed; empty when there was none
  Desktop find(const std::string& sharingURI) const;
  Map all() const;

  /// The whole map, at once and after every change.
  rxcpp::observable<Map> rxDesktops() const { return published_.get_observable(); }

 private:
  mutable std::mutex mutex_;
  Map desktops_;
  rxcpp::subjects::behavior<Map> published_{Map()};
};

}  // namespace ovra5
