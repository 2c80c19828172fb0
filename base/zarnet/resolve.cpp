#include "base/zarnet/resolve.h"

#include <netdb.h>
#include <netinet/in.h>
#include <resolv.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

#include <boost/asio/post.hpp>

#include "base/zarnet/deliver.h"
#include "platform/thread/thread.h"

namespace asio = boost::asio;

namespace {

/// The C library waits five seconds for a dead name server before it asks the next one, and nobody waits that long for
/// an address. This thread's look-ups ask sooner, and more often, so that a slow one still has its ten seconds.
void askNameServersSooner() {
  constexpr int kSeconds = 2, kRounds = 5;
  if (res_ninit(&_res) != 0) return;
  _res.retrans = std::min(_res.retrans, kSeconds);
  _res.retry = std::max(_res.retry, kRounds);
}

}  // namespace

void ZarSocketResolve(std::shared_ptr<asio::io_context> context, const std::string& host,
                      std::function<void(int, std::vector<asio::ip::address>)> found) {
  boost::system::error_code notNumeric;
  const auto address = asio::ip::make_address(host, notNumeric);
  if (!notNumeric) return found(0, {address});
  auto lookUp = [context = std::move(context), host, found]() mutable {
    askNameServersSooner();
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
