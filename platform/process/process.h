// Another program, run by this one.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <csignal>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ovra5::platform {

/// It is killed when this goes, and when the thread that started it ends.
class Process {
 public:
  /// `environment` holds "NAME=value" entries that are added to our own. Throws when there is no such program.
  explicit Process(const std::vector<std::string>& command, const std::vector<std::string>& environment = {});
  ~Process();
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  /// To its standard input.
  void write(std::string_view text);
  void closeInput();

  /// All that it has written so far. It never waits for a reader.
  std::string output() const;
  std::string errors() const;
  /// The next whole line of its output; nothing when it has ended, or none came in time.
  std::optional<std::string> readLine(std::chrono::milliseconds limit = std::chrono::seconds(30));

  void signal(int number = SIGTERM);
  /// Its exit status, or 128 and the signal that ended it; nothing while it is still running after the limit.
  std::optional<int> wait(std::chrono::milliseconds limit = std::chrono::seconds(30));

  pid_t id() const { return id_; }

 private:
  pid_t id_ = -1;
  int input_ = -1, output_ = -1, errors_ = -1;
  std::size_t linesEnd_ = 0;
  std::optional<int> status_;
};

/// Runs a program to its end and gives its output. Throws, with what it said, unless it succeeds.
std::string run(const std::vector<std::string>& command, const std::vector<std::string>& environment = {});

/// A port of 127.0.0.1 that was free just now, for a program that can't choose one and tell.
std::uint16_t freePort();
/// Whether something takes TCP connections at this port of 127.0.0.1.
bool isListening(std::uint16_t port);

}  // namespace ovra5::platform
