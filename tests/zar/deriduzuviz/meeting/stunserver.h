// A reflector, as far as the latency test knows it.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/zarnet/sockets.h"
#include "zar/ice/stun.h"

namespace test {

/// Answers every Binding request, after letting so much of the test's time go by.
class StunServer {
 public:
  StunServer(const std::string& host, std::uint16_t port, std::function<void()> beforeAnswer)
      : socket_(udp_->createSocket({udp_, host, port, nullptr})) {
    EXPECT_TRUE(socket_->listen([this, beforeAnswer](std::shared_ptr<ZarConnection> connection) {
      const auto client = std::make_shared<Client>(connection, beforeAnswer, answered);
      clients_.push_back(client);
      connection->start(client);
    }));
  }
  ~StunServer() { socket_->stopListening(); }

  std::uint16_t port() const { return socket_->localAddress().port; }
  std::atomic<int> answered = 0;

 private:
  struct Client : ZarReceiver {
    Client(std::shared_ptr<ZarConnection> connection, std::function<void()> beforeAnswer, std::atomic<int>& answered)
        : connection(std::move(connection)), beforeAnswer(std::move(beforeAnswer)), answered(answered) {}
    void received(std::string_view data) override {
      ZarStunMessage answer{ZarStunClass::Success, ZarStunMethod::Binding, ZarStunRead(ZarAsBytes(data)).value().id};
      answer.addAddress(ZarStunAttribute::XorMappedAddress, {"127.0.0.9", 9});
      beforeAnswer();
      connection->send(ZarAsText(ZarStunWrite(answer)));
      ++answered;
    }
    void closed(int) override {}

    const std::shared_ptr<ZarConnection> connection;
    const std::function<void()> beforeAnswer;
    std::atomic<int>& answered;
  };

  const std::shared_ptr<ZarTransport> udp_ = ZarUdpTransportConstruct(ZarSocketEngineConstruct());
  std::vector<std::shared_ptr<Client>> clients_;
  const std::shared_ptr<ZarSocket> socket_;
};

}  // namespace test
