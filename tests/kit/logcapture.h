// The log of a test: set up for as long as this object lives, and readable at any time.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/log/log.h"
#include "tests/kit/files.h"

namespace test {

class LogCapture {
 public:
  /// Both channels write lines up to `level`.
  explicit LogCapture(int level = ovra5::core::conference::logLevel::Debug);
  ~LogCapture();

  /// Everything written so far, one line each, in order.
  std::vector<std::string> lines() const;
  bool contains(std::string_view text) const;

 private:
  ScratchFolder folder_;
};

/// The lines of a log file; what follows the last line end counts as a line too.
std::vector<std::string> readLog(const std::filesystem::path& file);

}  // namespace test
