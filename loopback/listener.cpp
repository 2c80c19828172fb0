/*
 * Listens on a port that the system picks and runs the given function in a thread per connection.
 * The accepting thread adds connections to the list and clears away those that are over; the mutex
 * guards the list, the counters and the stop flag. To end, the destructor sets the flag and shuts
 * the sockets down, which wakes blocked threads, and then joins them.
 */
#include "loopback/listener.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <exception>
#include <system_error>
#include <utility>

#include "loopback/authority/host.h"

namespace loopback {

Listener::Listener(Serve serve) : serve_(std::move(serve)), socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  inet_pton(AF_INET, host().c_str(), &address.sin_addr);
  socklen_t size = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  if (socket_ < 0 || bind(socket_, any, size) != 0 || listen(socket_, SOMAXCONN) != 0 ||
      getsockname(socket_, any, &size) != 0) {
    // Kept before close(), which may change errno.
    const int error = errno;
    close(socket_);
    throw std::system_error(error, std::system_category(), "no port to listen on");
  }
  port_ = ntohs(address.sin_port);
  thread_ = std::thread(&Listener::accept, this);
}

// The lock is released before the joins, because each thread needs it to finish. The accepting
// thread is joined first; after that the list no longer grows and can be read without the lock.
Listener::~Listener() {
  {
    const std::lock_guard lock(mutex_);
    isStopped_ = true;
    shutdown(socket_, SHUT_RDWR);
    for (const auto& connection : connections_) shutdown(connection.socket, SHUT_RDWR);
  }
  stopped_.notify_all();
  thread_.join();
  for (auto& connection : connections_) connection.thread.join();
  close(socket_);
}

int Listener::accepted() const {
  const std::lock_guard lock(mutex_);
  return accepted_;
}

int Listener::open() const {
  const std::lock_guard lock(mutex_);
  return static_cast<int>(std::ranges::count(connections_, false, &Connection::isOver));
}

bool Listener::sleep(std::chrono::milliseconds time) {
  std::unique_lock lock(mutex_);
  return !stopped_.wait_for(lock, time, [this] { return isStopped_; });
}

void Listener::accept() {
  while (true) {
    const int socket = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0) {
      // The listener has ended, or the process is out of descriptors for the moment.
      if (sleep(std::chrono::milliseconds(10))) continue;
      return;
    }
    const std::lock_guard lock(mutex_);
    // A connection accepted just as the listener ends missed the destructor's shutdown, so its
    // thread could block the join forever.
    if (isStopped_) {
      close(socket);
      return;
    }
    ++accepted_;
    connections_.remove_if([](Connection& connection) {
      // isOver is the last thing a thread sets under the lock, so this join waits only for its
      // return.
      if (connection.isOver) connection.thread.join();
      return connection.isOver;
    });
    // The list keeps a descriptor of its own, so that ending a connection never meets a number that is used again.
    auto& connection = connections_.emplace_back(Connection{socket, {}});
    connection.thread = std::thread([this, &connection] {
      try {
        serve_(fcntl(connection.socket, F_DUPFD_CLOEXEC, 0));
      } catch (const std::exception&) {  // the usual end: the peer has gone
      }
      const std::lock_guard lock(mutex_);
      close(std::exchange(connection.socket, -1));
      connection.isOver = true;
    });
  }
}

}  // namespace loopback
