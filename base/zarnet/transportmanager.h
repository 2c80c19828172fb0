// The transports that addresses may name, in any case: a URI may have "transport=tls".
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/bytes/anycase.h"
#include "base/zarnet/transport.h"

class ZarTransportManager {
 public:
  /// False when the name is taken.
  bool registerTransport(std::shared_ptr<ZarTransport> transport) {
    const std::lock_guard guard(lock_);
    return transports_.emplace(ZarLowerCase(transport->name()), transport).second;
  }

  void unregisterTransport(const std::string& name) {
    const std::lock_guard guard(lock_);
    transports_.erase(ZarLowerCase(name));
  }

  /// Null when no transport has that name.
  std::shared_ptr<ZarTransport> getTransport(const std::string& name) const {
    const std::lock_guard guard(lock_);
    const auto found = transports_.find(ZarLowerCase(name));
    return found == transports_.end() ? nullptr : found->second;
  }

 private:
  mutable std::mutex lock_;
  std::map<std::string, std::shared_ptr<ZarTransport>> transports_;  ///< by their names in lower case
};
