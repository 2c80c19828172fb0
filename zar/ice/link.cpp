#include "zar/ice/link.h"

#include <cerrno>

namespace {

constexpr std::size_t kMostWaiting = 128;

}  // namespace

void ZarIceLink::attach(std::shared_ptr<ZarConnection> connection, bool accepted) {
  connection_ = std::move(connection);
  if (accepted) connected(0);
  connection_->start(weak_from_this());
}

bool ZarIceLink::send(ZarByteView datagram) {
  if (!open_) {
    const std::lock_guard guard(lock_);
    if (!open_) {
      if (waiting_.size() == kMostWaiting) return false;
      waiting_.emplace_back(ZarAsText(datagram));
      return true;
    }
  }
  return connection_->send(ZarAsText(datagram));
}

void ZarIceLink::connected(int status) {
  if (status != 0) return closed(status);
  // It opens only when nothing waits any more, so that no datagram overtakes another.
  while (!open_) {
    std::vector<std::string> waiting;
    {
      const std::lock_guard guard(lock_);
      waiting.swap(waiting_);
      open_ = waiting.empty();
    }
    for (const std::string& datagram : waiting) connection_->send(datagram);
  }
}

void ZarIceLink::received(std::string_view data) {
  if (const auto listener = listener_.lock()) listener->linkReceived(*this, ZarAsBytes(data), std::nullopt);
}

void ZarIceLink::receivedDatagram(std::string_view data, ovra5::Clock::Time seen) {
  if (const auto listener = listener_.lock()) listener->linkReceived(*this, ZarAsBytes(data), seen);
}

void ZarIceLink::closed(int status) {
  if (const auto listener = listener_.lock()) listener->linkLost(*this, status != 0 ? status : ECONNRESET);
}
