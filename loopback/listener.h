// A port of this machine with a thread for each connection: simple, and as fast as tests need it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <thread>

namespace loopback {

class Listener {
 public:
  /// Serves one connection from its own thread; owns the socket that it is given. Exceptions end the connection.
  using Serve = std::function<void(int socket)>;

  explicit Listener(Serve serve);
  /// Ends every connection and waits for its thread.
  ~Listener();

  std::uint16_t port() const { return port_; }
  int accepted() const;  ///< connections so far
  int open() const;      ///< those that are still being served

  /// For threads that serve: false when the listener ended before the time was over.
  bool sleep(std::chrono::milliseconds time);

 private:
  struct Connection {
    int socket;
    std::thread thread;
    bool isOver = false;
  };
  void accept();

  const Serve serve_;
  const int socket_;
  std::uint16_t port_ = 0;
  mutable std::mutex mutex_;
  std::condition_variable stopped_;
  bool isStopped_ = false;
  int accepted_ = 0;
  std::list<Connection> connections_;
  std::thread thread_;
};

}  // namespace loopback
