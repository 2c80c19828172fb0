#pragma once

#include "tests/kit/files.h"
#include "tests/kit/process.h"

namespace test {

/// A private sound server without a card, which $PULSE_SERVER names from now on. Its default speaker is "speaker",
/// heard at "speaker.monitor". What is played into "room" arrives at the default microphone, "mic". All run at 48 kHz.
class SoundServer {
 public:
  SoundServer();

  /// What $PULSE_SERVER says.
  std::string address() const { return "unix:" + (folder_ / "socket").string(); }

  /// Runs `pactl` with these arguments and gives its output.
  std::string control(std::vector<std::string> arguments) const;

  /// For a test that takes the server away.
  Process& process() { return *process_; }
  /// Kills it if it still runs, and starts another at the same address.
  void restart();

 private:
  ScratchFolder folder_;
  std::optional<Process> process_;
};

}  // namespace test
