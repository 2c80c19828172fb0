// What the transports of this folder share. Boost.Asio stays behind this header.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/address.hpp>

#include "base/zarnet/deliver.h"
#include "base/zarnet/sockets.h"
#include "platform/network/addresswatch.h"
#include "platform/thread/thread.h"

/// How long a closed connection still tries to send what is queued. A caller's last words have half a minute.
inline constexpr std::chrono::seconds kZarSocketCloseLimit{2};

struct ZarSocketEngine {
  explicit ZarSocketEngine(unsigned count);
  /// Apart from the constructor, so that the destructor ends the first threads when a later one fails to start.
  void start(unsigned count);
  /// Waits until the connections, which are all closing by now, have sent what they still can.
  ~ZarSocketEngine();

  const std::shared_ptr<boost::asio::io_context> context;
  boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work;
  std::vector<ZarThread> threads;
  const std::shared_ptr<ZarAddressWatch> addresses = std::make_shared<ZarAddressWatch>();
};

/// Shared by a transport and all its connections.
struct ZarTrafficCounters {
  void addSent(std::size_t bytes) { sent.fetch_add(bytes, std::memory_order_relaxed); }
  void addReceived(std::size_t bytes) { received.fetch_add(bytes, std::memory_order_relaxed); }

  std::atomic<std::uint64_t> sent{0}, received{0};
};

/// The transport whose sockets are of this class. A stream is reliable; datagrams keep messages apart.
template <class Socket>
class ZarSocketTransport final : public ZarTransport {
 public:
  explicit ZarSocketTransport(std::shared_ptr<ZarSocketEngine> engine) : engine_(std::move(engine)) {}

  const std::string& name() const override { return name_; }
  bool isReliable() const override { return Socket::kIsStream; }
  bool keepsMessages() const override { return !Socket::kIsStream; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override {
    return std::make_shared<Socket>(engine_, counters_, local);
  }
  ZarTraffic traffic() const override { return {counters_->sent, counters_->received}; }

 private:
  const std::shared_ptr<ZarSocketEngine> engine_;
  const std::shared_ptr<ZarTrafficCounters> counters_ = std::make_shared<ZarTrafficCounters>();
  const std::string name_ = Socket::kName;
};

/// Binds a socket to the numeric `host` through `bind(address, oneFamily, status)`. Without a host: to all IPv6 and
/// IPv4 addresses, or only the IPv4 ones where there is no IPv6.
template <class Bind>
boost::system::error_code ZarSocketBind(const std::string& host, Bind bind) {
  namespace ip = boost::asio::ip;
  boost::system::error_code status;
  const auto address = host.empty() ? ip::address(ip::address_v6::any()) : ip::make_address(host, status);
  if (!status) bind(address, !host.empty(), status);
  if (status && host.empty()) bind(ip::address_v4::any(), true, status);
  return status;
}

/// The numeric address in its shortest form. IPv4-mapped ones, as dual-stack sockets have them, become plain IPv4.
std::string ZarSocketHost(const boost::asio::ip::address& address);

/// Whether a socket bound to `local` can send to `remote`. Names and the empty local address fit everything.
bool ZarSocketReaches(const std::string& local, const std::string& remote);

/// Marks what is sent from now on. Does nothing for a negative value.
void ZarSocketSetDscp(int descriptor, bool v6, int value);
