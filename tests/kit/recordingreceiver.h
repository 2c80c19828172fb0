// Both ends of a connection of the stack, for tests that watch what arrives.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/zarlog/log.h"
#include "base/zarnet/transport.h"
#include "tests/kit/wait.h"

namespace test {

class RecordingReceiver : public ZarReceiver {
 public:
  struct Record {
    std::vector<int> connected, closed;  ///< the statuses, of which each list should hold one at most
    std::string text;
    std::vector<std::size_t> pieces;
  };

  void connected(int status) override {
    const std::lock_guard guard(lock_);
    record_.connected.push_back(status);
  }
  void received(std::string_view data) override {
    const std::lock_guard guard(lock_);
    record_.text += data;
    record_.pieces.push_back(data.size());
  }
  void closed(int status) override {
    const std::lock_guard guard(lock_);
    record_.closed.push_back(status);
  }

  Record record() const {
    const std::lock_guard guard(lock_);
    return record_;
  }

  // These wait. A status that doesn't come is -1.
  int awaitConnected() const { return first(&Record::connected); }
  int awaitClosed() const { return first(&Record::closed); }
  bool hears(const std::string& text) const {
    return waitFor(
        [&] {
          const std::lock_guard guard(lock_);
          return record_.text.find(text) != text.npos;
        },
        kPatience);
  }

 private:
  static constexpr std::chrono::seconds kPatience{30};

  int first(std::vector<int> Record::*statuses) const {
    return waitFor([&] { return !(record().*statuses).empty(); }, kPatience) ? (record().*statuses).front() : -1;
  }

  mutable std::mutex lock_;
  Record record_;
};

/// A connection that has been started.
struct Caller {
  Caller(ZarSocket& socket, const ZarTransportAddress& remote) : connection(socket.connect(remote)) {
    connection->start(heard);
  }
  Caller(const std::shared_ptr<ZarTransport>& transport, const std::string& host, std::uint16_t port,
         std::shared_ptr<const ZarTransportSettings> settings = nullptr)
      : Caller(*transport->createSocket({transport, "", 0, std::move(settings)}), {transport, host, port, nullptr}) {}

  const std::shared_ptr<RecordingReceiver> heard = std::make_shared<RecordingReceiver>();
  std::shared_ptr<ZarConnection> connection;
};

/// Drops its connection at the first answer, unless another thread has done so.
class Dropper : public RecordingReceiver {
 public:
  void received(std::string_view data) override {
    hold(nullptr);
    RecordingReceiver::received(data);
  }

  void hold(std::shared_ptr<ZarConnection> connection) {
    const std::lock_guard guard(lock_);
    connection_.swap(connection);  // the old one ends after the lock
  }
  std::shared_ptr<ZarConnection> connection() const {
    const std::lock_guard guard(lock_);
    return connection_;
  }

 private:
  mutable std::mutex lock_;
  std::shared_ptr<ZarConnection> connection_;
};

/// Listens at 127.0.0.1 and sends everything back.
class EchoServer {
 public:
  struct Peer final : RecordingReceiver {
    void received(std::string_view data) override {
      RecordingReceiver::received(data);
      connection->send(data);
    }
    std::shared_ptr<ZarConnection> connection;
  };

  explicit EchoServer(const std::shared_ptr<ZarTransport>& transport,
                      std::shared_ptr<const ZarTransportSettings> settings = nullptr)
      : socket_(transport->createSocket({transport, "127.0.0.1", 0, std::move(settings)})) {
    EXPECT_TRUE(socket_->listen([weak = std::weak_ptr(peers_)](std::shared_ptr<ZarConnection> connection) {
      const auto peers = weak.lock();
      if (!peers) return;
      const auto peer = std::make_shared<Peer>();
      peer->connection = std::move(connection);
      peer->connection->start(peer);
      const std::lock_guard guard(peers->lock);
      peers->all.push_back(peer);
    }));
  }

  std::uint16_t port() const { return socket_->localAddress().port; }
  std::vector<std::shared_ptr<Peer>> peers() const {
    const std::lock_guard guard(peers_->lock);
    return peers_->all;
  }

 private:
  struct Peers {
    std::mutex lock;
    std::vector<std::shared_ptr<Peer>> all;
  };
  const std::shared_ptr<Peers> peers_ = std::make_shared<Peers>();
  const std::shared_ptr<ZarSocket> socket_;
};

/// Everything that the stack logs while this lives, at every level.
class StackLog {
 public:
  std::string text() const {
    const std::lock_guard guard(lock_);
    return text_;
  }

 private:
  mutable std::mutex lock_;
  std::string text_;
  const std::shared_ptr<ZarLogConsumer> consumer_ =
      ZarLogConsumerConstruct("leave", [this](const ZarLogRecord& record) {
        const std::lock_guard guard(lock_);
        text_ += record.message + '\n';
      });
};

}  // namespace test
