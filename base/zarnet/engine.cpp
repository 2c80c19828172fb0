#include "base/zarnet/engine.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <string_view>

namespace asio = boost::asio;
using namespace std::chrono_literals;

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
    ZarThread::end(threads, kZarSocketCloseLimit + 500ms);  // a farewell in a gap of the network goes on without it
  } else {  // a handler on one of these threads has dropped it: they can't be waited for
    for (ZarThread& thread : threads) thread.detach();
  }
}

std::shared_ptr<ZarSocketEngine> ZarSocketEngineConstruct(unsigned threads) {
  auto engine = std::make_shared<ZarSocketEngine>(threads);
  engine->start(threads);
  return engine;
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
  const int field = value << 2;  // the lower two bits are for ECN
  // A dual-stack socket has one setting for IPv4 and one for IPv6.
  bool isMarked = setsockopt(descriptor, IPPROTO_IP, IP_TOS, &field, sizeof field) == 0;
  if (v6) isMarked = setsockopt(descriptor, IPPROTO_IPV6, IPV6_TCLASS, &field, sizeof field) == 0;
  if (!isMarked) ZAR_LOG(ZarTransportLog, Warning, "The packets cannot be marked with %d (error %d)", value, errno);
}
