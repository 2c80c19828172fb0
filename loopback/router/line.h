// A transport in front of another, through which a server can be made to fail as a network does.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "base/zarnet/transport.h"

namespace loopback {

/// It acts on the connections that come in.
class Line final : public ZarTransport, public std::enable_shared_from_this<Line> {
 public:
  explicit Line(std::shared_ptr<ZarTransport> lower) : lower_(std::move(lower)) {}

  const std::string& name() const override { return lower_->name(); }
  bool isReliable() const override { return lower_->isReliable(); }
  bool keepsMessages() const override { return lower_->keepsMessages(); }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override;

  /// While it is silent, what is sent is taken and dropped.
  void setSilent(bool silent) { silent_ = silent; }
  /// Closes the connections that are open.
  void cut();
  /// Whether the last of its sockets that tried to listen could.
  bool isListening() const { return listening_; }

 private:
  class Socket;
  class Connection;

  const std::shared_ptr<ZarTransport> lower_;
  std::atomic<bool> silent_{false}, listening_{false};
  std::mutex lock_;
  std::vector<std::weak_ptr<ZarConnection>> connections_;
};

}  // namespace loopback
