#pragma once

#include "tests/kit/process.h"

namespace test {

/// A display server without hardware or window manager, which $DISPLAY names from now on.
class XServer {
 public:
  explicit XServer(int width = 1280, int height = 720);
  ~XServer();

  /// For a test that takes the server away.
  Process& process() { return process_; }

 private:
  Process process_;
};

}  // namespace test
