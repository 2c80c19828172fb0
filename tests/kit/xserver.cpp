#include "tests/kit/xserver.h"

#include <cstdlib>
#include <stdexcept>

namespace test {

XServer::XServer(int width, int height)
    : process_({"Xvfb", "-displayfd", "1", "-screen", "0", std::to_string(width) + "x" + std::to_string(height) + "x24",
                "-nolisten", "tcp", "-noreset", "-extension", "GLX"}) {
  // The server picks a free number and writes it once it takes connections.
  const auto number = process_.readLine(std::chrono::minutes(1));
  if (!number) throw std::runtime_error("no X server: " + process_.errors());
  setenv("DISPLAY", (":" + *number).c_str(), 1);
}

XServer::~XServer() {
  process_.signal();  // so that it removes its socket
  process_.wait();
}

}  // namespace test
