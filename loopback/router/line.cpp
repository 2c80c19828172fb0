/*
 * Wraps the listening side of a lower transport, so that accepted connections can be silenced or
 * cut. A Socket puts a Connection round each one that its lower socket accepts and records it
 * weakly in the Line, where cut() finds it. Connections made by connect() are handed out as the
 * lower socket gives them, so neither setSilent() nor cut() touches them.
 */
#include "loopback/router/line.h"

#include <utility>

namespace loopback {

class Line::Connection final : public ZarConnection {
 public:
  Connection(std::shared_ptr<Line> line, std::shared_ptr<ZarConnection> lower)
      : line_(std::move(line)), lower_(std::move(lower)) {}

  void start(std::weak_ptr<ZarReceiver> receiver) override { lower_->start(std::move(receiver)); }
  // The flag is looked at first: while it is set, the lower connection gets nothing and the sender
  // is told true. What comes in isn't held back.
  bool send(std::span<const std::string_view> parts) override { return line_->silent_ || lower_->send(parts); }
  void close() override { lower_->close(); }
  void post(std::function<void()> task) override { lower_->post(std::move(task)); }
  ZarTransportAddress remoteAddress() const override { return lower_->remoteAddress(); }
  ZarTransportAddress localAddress() const override { return lower_->localAddress(); }

 private:
  const std::shared_ptr<Line> line_;
  const std::shared_ptr<ZarConnection> lower_;
};

class Line::Socket final : public ZarSocket {
 public:
  Socket(std::shared_ptr<Line> line, std::shared_ptr<ZarSocket> lower)
      : line_(std::move(line)), lower_(std::move(lower)) {}

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    return line_->listening_ =
               lower_->listen([weak = std::weak_ptr(line_), accepted](std::shared_ptr<ZarConnection> lower) {
                 const auto line = weak.lock();
                 if (!line) return;
                 const auto connection = std::make_shared<Connection>(line, std::move(lower));
                 {
                   // The lock ends before accepted() is called, so the callee may use cut()
                   // without waiting for a lock that its own thread holds.
                   const std::lock_guard guard(line->lock_);
                   std::erase_if(line->connections_, [](const auto& known) { return known.expired(); });
                   line->connections_.push_back(connection);
                 }
                 accepted(connection);
               });
  }

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override { return lower_->connect(remote); }
  void stopListening() override { lower_->stopListening(); }
  ZarTransportAddress localAddress() const override { return lower_->localAddress(); }
  bool reaches(const ZarTransportAddress& remote) const override { return lower_->reaches(remote); }
  void setDscp(int value) override { lower_->setDscp(value); }

 private:
  const std::shared_ptr<Line> line_;
  const std::shared_ptr<ZarSocket> lower_;
};

std::shared_ptr<ZarSocket> Line::createSocket(const ZarTransportAddress& local) {
  // The address is rebuilt round the lower transport, with host, port and settings as given.
  return std::make_shared<Socket>(shared_from_this(),
                                  lower_->createSocket({lower_, local.host, local.port, local.settings}));
}

void Line::cut() {
  std::unique_lock guard(lock_);
  // Taking the list out first lets the closing run unlocked; a connection accepted meanwhile goes
  // into the new list and stays open.
  const auto connections = std::exchange(connections_, {});
  guard.unlock();
  for (const auto& weak : connections)
    if (const auto connection = weak.lock()) connection->close();
}

}  // namespace loopback
