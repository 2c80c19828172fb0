// Threads whose end never hangs on what they run, be that a device or the application.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

/// Whoever ends it waits for a while and then goes on, so its body may outlast its owner. Therefore the body captures
/// nothing: all that it uses is a state, which the thread holds until it ends. What the body throws is logged.
///
///   ZarThread worker("PortalSession", tasks, [](Tasks& tasks) { tasks.run(); });
class ZarThread {
 public:
  /// How long an end waits for what is still running.
  static constexpr std::chrono::seconds kPatience{2};

  ZarThread() = default;
  /// Debuggers and `top -H` show the first fifteen characters of the name. Throws std::system_error when the system has
  /// no thread to give.
  template <class State>
  ZarThread(const std::string& name, std::shared_ptr<State> state, std::decay_t<void (*)(State&)> body)
      : ZarThread(name, [state = std::move(state), body] { body(*state); }) {}
  ZarThread(ZarThread&&) = default;
  ZarThread& operator=(ZarThread&&) = default;
  ~ZarThread() = default;  ///< ends it, as does giving it another thread

  /// Begins one that nobody waits for. It owns all that it captures.
  static void startAlone(const std::string& name, std::function<void()> body) {
    ZarThread(name, std::move(body)).detach();
  }

  /// The state is released when this returns, except that the thread may end itself. Logs when it gives up, and is then
  /// false.
  bool end(std::chrono::nanoseconds atMost = kPatience);
  /// The same for all of them together.
  static bool end(std::vector<ZarThread>& threads, std::chrono::nanoseconds atMost = kPatience);
  /// Lets it end by itself.
  void detach();

  /// Writes a line to the log, which lies above this.
  static inline std::atomic<void (*)(const std::string& line)> log{nullptr};

 private:
  struct Running;
  ZarThread(const std::string& name, std::function<void()> body);

  std::shared_ptr<Running> running_;
};
