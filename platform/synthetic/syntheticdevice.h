// What a test can do with any synthetic device.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/thread/activity.h"

/// From any thread.
class ZarSyntheticDevice {
 public:
  ZarSyntheticDevice();

  /// While this is set, every start fails.
  void refuseToStart(bool refuse);
  /// What is running now fails.
  void breakDown();

  /// How many frames (or, for sound, blocks of 10 ms) it really makes in a second, whatever it was asked for; nothing
  /// for as many as it was asked for. At 0 it makes only those of `step`.
  void setRealRate(std::optional<double> perSecond);
  /// From its next start on it keeps to the steady clock, which all processes share, so that the far end can tell how
  /// long things have travelled. A camera numbers its frames by their time (`ZarPictureAge`), a microphone beeps in the
  /// first half of every second, and a speaker's record begins at a whole second (`ZarSound::beepDelays`).
  void setClocked(bool clocked);
  /// Makes this many more, and returns when it has. False when it isn't running, or stops meanwhile.
  bool step(unsigned count = 1);

  bool isRunning() const;
  /// The starts that have succeeded, and the interval that the last of them asked for.
  unsigned starts() const;
  std::chrono::nanoseconds interval() const;

 protected:
  enum class Lateness { Skip, CatchUp };
  /// Is told the time for which it is due. False ends the activity in silence.
  using Tick = std::function<bool(std::chrono::steady_clock::time_point)>;

  ~ZarSyntheticDevice() = default;
  bool isClocked() const;
  ZarStarted<> run(std::chrono::nanoseconds interval, Lateness lateness, Tick tick, ZarFailureCallback onFailure);

 private:
  struct State;
  const std::shared_ptr<State> state_;
};
