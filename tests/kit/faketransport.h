// A transport without a network: the test sees what is sent, and makes connections succeed, speak and break.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/zarnet/packetframer.h"
#include "base/zarnet/transport.h"

namespace test {

struct FakeConnection final : ZarConnection {
  void start(std::weak_ptr<ZarReceiver> to) override { receiver = std::move(to); }
  bool send(std::span<const std::string_view> parts) override {
    if (closed || broken) return false;
    for (const auto part : parts) raw += part;
    for (const auto part : parts)
      framer.feed(part, [this](std::string_view run, bool last) {
        text += run;
        if (last) packets.push_back(std::exchange(text, {}));
      });
    return true;
  }
  std::size_t backlog() const override { return waiting; }
  void close() override { closed = true; }
  void abort() override { closed = aborted = true; }
  void post(std::function<void()> task) override { heldTasks ? heldTasks->push_back(std::move(task)) : task(); }
  ZarTransportAddress remoteAddress() const override { return remote; }
  ZarTransportAddress localAddress() const override { return {}; }

  // What the test does to it.
  void succeed() { receiver.lock()->connected(0); }
  void refuse() { receiver.lock()->connected(1); }
  void breakOff() {
    broken = true;
    if (const auto target = receiver.lock()) target->closed(1);
  }
  void hangUp() {
    broken = true;
    const auto target = receiver.lock();
    if (!closed && target) target->closed(0);
  }
  void bytes(std::string_view data) {
    const auto target = receiver.lock();
    if (!closed && target) target->received(data);
  }
  void packet(const std::string& text) {
    const auto header = ZarFrameHeader(static_cast<std::uint32_t>(text.size()));
    bytes(std::string(header.begin(), header.end()) + text);
  }

  std::weak_ptr<ZarReceiver> receiver;
  ZarTransportAddress remote;
  std::string raw;  // every byte that was sent
  ZarPacketFramer framer;
  std::string text;
  std::vector<std::string> packets;  // as they were sent
  bool closed = false;               // from this side
  bool aborted = false;              // without sending what was queued
  bool broken = false;
  std::size_t waiting = 0;                                      // bytes that the system hasn't taken
  std::optional<std::vector<std::function<void()>>> heldTasks;  // if there, what is posted waits in it
};

struct FakeSocket final : ZarSocket {
  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    const auto connection = std::make_shared<FakeConnection>();
    connection->remote = {nullptr, remote.host, remote.port, nullptr};  // the transport holds this connection
    made.push_back(connection);
    return connection;
  }
  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> handler) override {
    accepted = std::move(handler);
    return canListen;
  }
  void stopListening() override { accepted = nullptr; }
  ZarTransportAddress localAddress() const override { return {}; }
  bool reaches(const ZarTransportAddress& remote) const override { return remote.host != "unreachable"; }
  void setDscp(int value) override { dscp = value; }

  /// A peer connects.
  std::shared_ptr<FakeConnection> comeIn(const std::string& host) {
    const auto connection = std::make_shared<FakeConnection>();
    connection->remote = {nullptr, host, 40000, nullptr};
    accepted(connection);
    return connection;
  }

  std::vector<std::shared_ptr<FakeConnection>> made;  // the connections that went out
  std::function<void(std::shared_ptr<ZarConnection>)> accepted;
  bool canListen = true;
  int dscp = -1;
};

struct FakeTransport final : ZarTransport {
  const std::string& name() const override {
    static const std::string name = "TCP";
    return name;
  }
  bool isReliable() const override { return true; }
  bool keepsMessages() const override { return false; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress&) override {
    sockets.push_back(std::make_shared<FakeSocket>());
    return sockets.back();
  }

  /// The connections that went out, socket by socket.
  std::vector<std::shared_ptr<FakeConnection>> made() const {
    std::vector<std::shared_ptr<FakeConnection>> all;
    for (const auto& socket : sockets) all.insert(all.end(), socket->made.begin(), socket->made.end());
    return all;
  }

  std::vector<std::shared_ptr<FakeSocket>> sockets;
};

}  // namespace test
