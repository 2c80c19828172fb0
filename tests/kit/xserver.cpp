#include "tests/kit/xserver.h"

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <stdexcept>

namespace test {

namespace {

/// A display number of this process alone. By itself a server takes the lowest free one, so another test's server could
/// take ours during a restart.
std::string ownDisplay() {
  constexpr int kDisplaysPerProcess = 100;
  static std::atomic<int> count = 0;
  return ':' + std::to_string(getpid() * kDisplaysPerProcess + count++ % kDisplaysPerProcess);
}

}  // namespace

XServer::XServer(int width, int height)
    : size_(std::to_string(width) + 'x' + std::to_string(height) + "x24"), display_(ownDisplay()) {
  restart();
  setenv("DISPLAY", display_.c_str(), 1);
  // Whoever runs the tests may sit at a Wayland desktop.
  unsetenv("WAYLAND_DISPLAY");
  unsetenv("XDG_SESSION_TYPE");
}

XServer::~XServer() { stop(); }

void XServer::restart() {
  stop();
  process_.emplace(std::vector<std::string>{"Xvfb", display_, "-displayfd", "1", "-screen", "0", size_, "-nolisten",
                                            "tcp", "-noreset", "-extension", "GLX"});
  // It writes its number once it takes connections.
  if (!process_->readLine(std::chrono::minutes(1))) throw std::runtime_error("no X server: " + process_->errors());
}

void XServer::stop() {
  if (!process_) return;
  process_->signal();  // so that it removes its socket
  process_->wait();
}

}  // namespace test
