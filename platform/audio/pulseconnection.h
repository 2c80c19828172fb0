// A connection to a PulseAudio server, with questions that wait for their answer. Only this module includes it.
#pragma once

#include <pulse/pulseaudio.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/thread/activity.h"

/// The library calls back on its own thread and under its lock. Such callbacks only copy and wake somebody: they own no
/// reference to the connection, and call nothing outside this module.
class ZarPulseConnection {
 public:
  struct Device {
    std::uint32_t index = 0;
    std::string name{}, description{};
    std::string monitor{};  ///< of a sink
    bool isDefault = false;
  };
  enum class Kind { Source, Sink };
  struct Volume {
    pa_cvolume channels{};
    pa_volume_t base = PA_VOLUME_NORM;  ///< at which the hardware leaves the signal as it is
  };

  /// Held around every call of the library.
  class Lock {
   public:
    explicit Lock(const ZarPulseConnection& connection) : loop_(connection.loop_) { pa_threaded_mainloop_lock(loop_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
    ~Lock() { pa_threaded_mainloop_unlock(loop_); }

   private:
    pa_threaded_mainloop* const loop_;
  };

  /// Null when no server answers.
  static std::shared_ptr<ZarPulseConnection> connect();
  ZarPulseConnection(const ZarPulseConnection&) = delete;
  ZarPulseConnection& operator=(const ZarPulseConnection&) = delete;
  ~ZarPulseConnection();

  bool isAlive() const;
  /// The waiter is woken when a device or a default changes, and when the connection is lost.
  void wakeOnChange(std::weak_ptr<ZarWaiter> waiter);

  /// Without the monitors of sinks. Nothing when the server doesn't answer.
  std::optional<std::vector<Device>> list(Kind kind);
  std::optional<Volume> sourceVolume(const std::string& name);
  bool setSourceVolume(const std::string& name, const pa_cvolume& volume);

  // For streams, which hold the lock.
  pa_context* context() const { return context_; }
  std::string lastError() const { return pa_strerror(pa_context_errno(context_)); }
  /// Looks again after every `signal`. False when the server takes too long.
  bool waitUntil(const std::function<bool()>& isDone);
  void signal() { pa_threaded_mainloop_signal(loop_, 0); }

 private:
  ZarPulseConnection() = default;
  bool finish(pa_operation* operation);
  void wakeWatchers();

  pa_threaded_mainloop* loop_ = nullptr;
  pa_context* context_ = nullptr;
  std::vector<std::weak_ptr<ZarWaiter>> watchers_;
  std::string microphone_;  ///< the default
};
