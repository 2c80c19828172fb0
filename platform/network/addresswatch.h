// Ends the connections of an address that this computer has lost, as when it changes its network: their packets can't
// leave any more, and the system would wait a quarter of an hour before it says so.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

struct ZarNetworkInterfaceMonitor;

class ZarAddressWatch : public std::enable_shared_from_this<ZarAddressWatch> {
 public:
  class Listener {
   public:
    virtual ~Listener() = default;
    /// On a thread of the watch's own.
    virtual void addressLost() = 0;
  };

  /// `address` is numeric, and not a loopback one.
  void add(std::string address, std::weak_ptr<Listener> listener);

 private:
  struct Entry {
    std::string address;
    std::weak_ptr<Listener> listener;
  };

  void interfacesChanged(const std::vector<std::string>& present);

  std::mutex lock_;
  std::vector<Entry> entries_;
  std::vector<std::string> known_;
  std::shared_ptr<ZarNetworkInterfaceMonitor> monitor_;  // from the first entry on
};
