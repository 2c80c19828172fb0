// Ends the connections that a change of network has cut off. Either their address is gone, or their packets now leave
// by another interface, as into the tunnel of a VPN, where nobody knows that address. The system would wait a quarter
// of an hour before it says so.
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
    /// Once, on a thread of the watch's own.
    virtual void addressLost() = 0;
  };

  /// For a connection that works now. Its addresses are numeric, and not loopback ones.
  void add(std::string local, std::string remote, std::weak_ptr<Listener> listener);

 private:
  struct Entry {
    std::string local, remote;
    std::string interface;  // by which its packets left at first
    std::weak_ptr<Listener> listener;
  };

  static bool isDiverted(const Entry& entry);

  void networkChanged(const std::vector<std::string>& present);

  std::mutex lock_;
  std::vector<Entry> entries_;
  std::vector<std::string> known_;
  std::shared_ptr<ZarNetworkInterfaceMonitor> monitor_;  // from the first entry on
};
