/*
 * Wraps the sockets and connections of a lower transport and passes their calls on, except where a
 * failure is to be played. Sockets come from createSocket(), and their connections go through
 * adopt(), whether accepted or made by connect(). adopt() keeps a weak reference to each, by which
 * cut() later closes them. What is sent meets the silent flag first and then the tap, while what
 * comes in goes straight from the lower connection to the receiver.
 */
#include "loopback/router/faultytransport.h"

#include <utility>

namespace loopback {

class FaultyTransport::Connection final : public ZarConnection {
 public:
  Connection(std::shared_ptr<FaultyTransport> transport, std::shared_ptr<ZarConnection> lower)
      : transport_(std::move(transport)), lower_(std::move(lower)) {}

  void start(std::weak_ptr<ZarReceiver> receiver) override { lower_->start(std::move(receiver)); }
  bool send(std::span<const std::string_view> parts) override {
    // Reports success, so the sender can't tell that its bytes are lost. The tap doesn't see them
    // either.
    if (transport_->silent_) return true;
    if (transport_->tap_) {
      std::string bytes;
      for (const auto part : parts) bytes += part;
      transport_->tap_(bytes, *lower_);
    }
    return lower_->send(parts);
  }
  void close() override { lower_->close(); }
  void post(std::function<void()> task) override { lower_->post(std::move(task)); }
  ZarTransportAddress remoteAddress() const override { return lower_->remoteAddress(); }
  ZarTransportAddress localAddress() const override { return lower_->localAddress(); }
  void abort() override { lower_->abort(); }

 private:
  const std::shared_ptr<FaultyTransport> transport_;
  const std::shared_ptr<ZarConnection> lower_;
};

class FaultyTransport::Socket final : public ZarSocket {
 public:
  Socket(std::shared_ptr<FaultyTransport> transport, std::shared_ptr<ZarSocket> lower)
      : transport_(std::move(transport)), lower_(std::move(lower)) {}

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    return transport_->listening_ =
               lower_->listen([weak = std::weak_ptr(transport_), accepted](std::shared_ptr<ZarConnection> lower) {
                 // The callback holds the transport weakly, so it doesn't keep it alive by itself.
                 // A connection that comes in after the transport has gone is dropped.
                 if (const auto transport = weak.lock()) accepted(transport->adopt(std::move(lower)));
               });
  }

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    return transport_->adopt(lower_->connect(remote));
  }
  void open(std::function<void(int)> done) override { lower_->open(std::move(done)); }
  void stopListening() override { lower_->stopListening(); }
  ZarTransportAddress localAddress() const override { return lower_->localAddress(); }
  bool reaches(const ZarTransportAddress& remote) const override { return lower_->reaches(remote); }
  void setDscp(int value) override { lower_->setDscp(value); }
  ZarSocketBuffers ensureBuffers(ZarSocketBuffers least) override { return lower_->ensureBuffers(least); }

 private:
  const std::shared_ptr<FaultyTransport> transport_;
  const std::shared_ptr<ZarSocket> lower_;
};

std::shared_ptr<ZarSocket> FaultyTransport::createSocket(const ZarTransportAddress& local) {
  return std::make_shared<Socket>(shared_from_this(),
                                  lower_->createSocket({lower_, local.host, local.port, local.settings}));
}

std::shared_ptr<ZarConnection> FaultyTransport::adopt(std::shared_ptr<ZarConnection> lower) {
  const auto connection = std::make_shared<Connection>(shared_from_this(), std::move(lower));
  const std::lock_guard guard(lock_);
  // Clearing out dead entries at each adoption keeps the list from growing with connections long
  // gone.
  std::erase_if(connections_, [](const auto& known) { return known.expired(); });
  connections_.push_back(connection);
  return connection;
}

void FaultyTransport::cut() {
  std::unique_lock guard(lock_);
  const auto connections = std::exchange(connections_, {});
  // Closing happens without the lock, so whatever it sets off may call adopt() or cut() without
  // deadlock. The list was emptied, so a second cut() reaches just the connections adopted since.
  guard.unlock();
  for (const auto& weak : connections)
    if (const auto connection = weak.lock()) connection->close();
}

}  // namespace loopback
