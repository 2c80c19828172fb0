// The connection that serves one route.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/zarnet/transport.h"
#include "zar/ice/agent.h"

/// It takes datagrams even before it has a connection: it is created under its owner's lock, where none can be made.
class ZarIceLink final : public ZarReceiver, public std::enable_shared_from_this<ZarIceLink> {
 public:
  class Listener {
   public:
    virtual ~Listener() = default;
    /// `seen`: when it reached this computer, if the system has noted that.
    virtual void linkReceived(const ZarIceLink& link, ZarByteView datagram, std::optional<ovra5::Clock::Time> seen) = 0;
    virtual void linkLost(const ZarIceLink& link, int status) = 0;
  };

  ZarIceLink(ZarIceRoute route, std::weak_ptr<Listener> listener)
      : route(std::move(route)), listener_(std::move(listener)) {}

  /// Starts the connection; once. One that was accepted is open already.
  void attach(std::shared_ptr<ZarConnection> connection, bool accepted);

  /// Keeps a few datagrams while the connection is on its way.
  bool send(ZarByteView datagram);

  const ZarIceRoute route;
  std::atomic<bool> trusted{false};  ///< media may come in

 private:
  void connected(int status) override;
  void received(std::string_view data) override;
  void receivedDatagram(std::string_view data, ovra5::Clock::Time seen) override;
  void closed(int status) override;

  const std::weak_ptr<Listener> listener_;
  std::shared_ptr<ZarConnection> connection_;  // read only once it is open
  std::atomic<bool> open_{false};
  std::mutex lock_;
  std::vector<std::string> waiting_;
};
