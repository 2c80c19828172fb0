// A transport in front of another, through which a server can be made to fail as a network does.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "base/zarnet/transport.h"

namespace loopback {

class FaultyTransport final : public ZarTransport, public std::enable_shared_from_this<FaultyTransport> {
 public:
  /// Sees what is about to be sent, and may itself send on the connection below. It runs on the senders' threads.
  using Tap = std::function<void(std::string_view bytes, ZarConnection& lower)>;

  explicit FaultyTransport(std::shared_ptr<ZarTransport> lower) : lower_(std::move(lower)) {}

  const std::string& name() const override { return lower_->name(); }
  bool isReliable() const override { return lower_->isReliable(); }
  bool keepsMessages() const override { return lower_->keepsMessages(); }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override;

  /// While it is silent, what is sent is taken and dropped.
  void setSilent(bool silent) { silent_ = silent; }
  /// Once, and before there are connections.
  void setTap(Tap tap) { tap_ = std::move(tap); }
  /// Closes the connections that are open.
  void cut();
  /// Whether the last of its sockets that tried to listen could.
  bool isListening() const { return listening_; }

 private:
  class Socket;
  class Connection;

  std::shared_ptr<ZarConnection> adopt(std::shared_ptr<ZarConnection> lower);

  const std::shared_ptr<ZarTransport> lower_;
  Tap tap_;
  std::atomic<bool> silent_{false}, listening_{false};
  std::mutex lock_;
  std::vector<std::weak_ptr<ZarConnection>> connections_;
};

}  // namespace loopback
