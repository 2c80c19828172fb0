#include "base/zarnet/engine.h"

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <string_view>

#include <boost/asio/post.hpp>

namespace asio = boost::asio;

ZarSocketEngine::ZarSocketEngine(unsigned count)
    : context(std::make_shared<asio::io_context>(static_cast<int>(count))), work(context->get_executor()) {}

void ZarSocketEngine::start(unsigned count) {
  threads.reserve(count);
  for (unsigned i = 0; i < count; ++i) {
    threads.emplace_back("Sockets-" + std::to_string(i), context, [](asio::io_context& events) {
      for (bool hasEnded = false; !hasEnded;) {
        try {
          events.run();
          hasEnded = true;
        } catch (const std::exception& failure) {
          ZAR_LOG(ZarTransportLog, Error, "A task of a connection failed: %s", failure.what());
        }
      }
    });
  }
}

ZarSocketEngine::~ZarSocketEngine() {
  work.reset();
  if (!context->get_executor().running_in_this_thread()) {
    ZarThread::end(threads, kZarSocketCloseLimit + ZarThread::kPatience);
  } else {  // its connections end behind the handler that drops it
    for (ZarThread& thread : threads) thread.detach();
  }
}

std::shared_ptr<ZarSocketEngine> ZarSocketEngineConstruct(unsigned threads) {
  auto engine = std::make_shared<ZarSocketEngine>(threads);
  engine->start(threads);
  return engine;
}

void ZarSocketResolve(std::shared_ptr<asio::io_context> context, const std::string& host,
                      std::function<void(int, std::vector<asio::ip::address>)> found) {
  boost::system::error_code notNumeric;
  const auto address = asio::ip::make_address(host, notNumeric);
  if (!notNumeric) return found(0, {address});
  auto lookUp = [context = std::move(context), host, found]() mutable {
    addrinfo hints{}, *list = nullptr;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_ADDRCONFIG;
    const int error = getaddrinfo(host.c_str(), nullptr, &hints, &list);
    std::vector<asio::ip::address> addresses;
    for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
      if (entry->ai_family == AF_INET) {
        const auto* v4 = reinterpret_cast<const sockaddr_in*>(entry->ai_addr);
        addresses.push_back(asio::ip::address_v4(ntohl(v4->sin_addr.s_addr)));
      } else if (entry->ai_family == AF_INET6) {
        const auto* v6 = reinterpret_cast<const sockaddr_in6*>(entry->ai_addr);
        asio::ip::address_v6::bytes_type bytes;
        std::copy(std::begin(v6->sin6_addr.s6_addr), std::end(v6->sin6_addr.s6_addr), bytes.begin());
        addresses.push_back(asio::ip::address_v6(bytes, v6->sin6_scope_id));
      }
    }
    if (list) freeaddrinfo(list);
    if (error) ZAR_LOG(ZarTransportLog, Warning, "%s: %s", host.c_str(), gai_strerror(error));
    asio::post(*context, [found = std::move(found), addresses = std::move(addresses)] {
      found(addresses.empty() ? EHOSTUNREACH : 0, addresses);
    });
  };
  try {
    ZarThread::startAlone("Look-up", std::move(lookUp));
  } catch (const std::system_error& noThread) {
    found(noThread.code().value(), {});
  }
}

std::string ZarSocketHost(const asio::ip::address& address) {
  const bool mapped = address.is_v6() && address.to_v6().is_v4_mapped();
  return mapped ? asio::ip::make_address_v4(asio::ip::v4_mapped, address.to_v6()).to_string() : address.to_string();
}

bool ZarSocketReaches(const std::string& local, const std::string& remote) {
  boost::system::error_code noLocal, noRemote;
  const auto from = asio::ip::make_address(local, noLocal);
  const auto to = asio::ip::make_address(remote, noRemote);
  return noLocal || noRemote || from.is_v6() == to.is_v6();
}

void ZarSocketSetDscp(int descriptor, bool v6, int value) {
  if (value < 0) return;
  const int field = value << 2;  // the lower two bits of the byte are the network's
  // A socket of both families has a mark for each.
  bool isMarked = setsockopt(descriptor, IPPROTO_IP, IP_TOS, &field, sizeof field) == 0;
  if (v6) isMarked = setsockopt(descriptor, IPPROTO_IPV6, IPV6_TCLASS, &field, sizeof field) == 0;
  if (!isMarked) ZAR_LOG(ZarTransportLog, Warning, "The packets cannot be marked with %d (error %d)", value, errno);
}
