#include "tests/kit/soundserver.h"

#include <cstdlib>
#include <stdexcept>

#include "tests/kit/wait.h"

namespace test {

SoundServer::SoundServer() {
  restart();
  setenv("PULSE_SERVER", address().c_str(), 1);
}

// Without "norewinds" the first recorded block comes after two seconds. The module for the socket is loaded last, so
// the server is ready once its socket exists.
void SoundServer::restart() {
  using Words = std::vector<std::string>;
  process_.emplace(
      Words{"pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1", "--disable-shm",
            "--realtime=no", "--high-priority=no", "--load=module-null-sink sink_name=speaker rate=48000 norewinds=1",
            "--load=module-null-sink sink_name=room rate=48000 norewinds=1",
            "--load=module-remap-source source_name=mic master=room.monitor",
            "--load=module-native-protocol-unix auth-anonymous=1 socket=" + (folder_ / "socket").string()},
      Words{"HOME=" + folder_.path().string(), "XDG_RUNTIME_DIR=" + folder_.path().string()});
  const auto answers = [this] { return Process({"pactl", "--server=" + address(), "info"}).wait() == 0; };
  if (!waitFor(answers, std::chrono::minutes(1))) throw std::runtime_error("no sound server: " + process_->errors());
}

std::string SoundServer::control(std::vector<std::string> arguments) const {
  arguments.insert(arguments.begin(), {"pactl", "--server=" + address()});
  return run(arguments);
}

}  // namespace test
