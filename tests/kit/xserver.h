#pragma once

#include "tests/kit/process.h"

namespace test {

/// A display server without hardware or window manager, which $DISPLAY names from now on.
class XServer {
 public:
  explicit XServer(int width = 1280, int height = 720);
  ~XServer();

  /// For a test that takes the server away.
  Process& process() { return *process_; }
  /// Ends it if it still runs, and starts another under the same number.
  void restart();

 private:
  void stop();

  const std::string size_, display_;
  std::optional<Process> process_;
};

}  // namespace test
