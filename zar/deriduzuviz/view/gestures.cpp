#include "zar/deriduzuviz/view/gestures.h"

#include <cmath>
#include <mutex>

#include "base/zartimer/timer.h"
#include "zar/deriduzuviz/log.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

constexpr std::chrono::milliseconds kRepetition{500};
constexpr std::uint32_t kMoveMilliseconds = 600;

ZarXmppFeccCommands commandsOf(ZarCameraGesture gesture, const ZarCameraVector& vector) {
  ZarXmppFeccCommands all;
  for (const auto& [axis, value] : {std::pair("pan", vector.pan), {"tilt", vector.tilt}, {"zoom", vector.zoom}}) {
    if (gesture == ZarCameraGesture::Stop) all.commands.push_back(ZarXmppFeccStop{axis});
    if (value == 0) continue;
    if (gesture == ZarCameraGesture::Start) all.commands.push_back(ZarXmppFeccGo{axis, value, kMoveMilliseconds});
    if (gesture == ZarCameraGesture::Nudge) all.commands.push_back(ZarXmppFeccNudge{axis, value > 0 ? 1 : -1});
  }
  return all;
}

}  // namespace

ZarCameraVector DarodLocalRendererQuantizeDirection(const ZarCameraVector& vector) {
  const auto [pan, tilt, zoom] = vector;
  const auto signIf = [](bool counts, double value) { return counts ? std::copysign(1., value) : 0; };
  const bool isFar = pan * pan + tilt * tilt >= 0.25;
  return {signIf(isFar && std::abs(pan) >= std::abs(tilt), pan), signIf(isFar && std::abs(tilt) >= std::abs(pan), tilt),
          signIf(std::abs(zoom) >= 0.5, zoom)};
}

struct DarodCameraGestures::State {
  /// Sends the last commands, and again later if they begin a move.
  static void send(State& state) {
    std::unique_lock guard(state.lock);
    const DarodCameraControlHandler handler = state.handler;
    const ZarXmppFeccCommands commands = state.commands;
    if (state.repeats) ZarTimerStart(*state.timer, kRepetition);
    guard.unlock();
    if (handler) handler(commands);
  }

  bool isRemote = false;
  std::shared_ptr<ZarTimer> timer;

  std::mutex lock;
  DarodCameraControlHandler handler;
  ZarXmppFeccCommands commands;
  bool repeats = false;
};

DarodCameraGestures::DarodCameraGestures(std::shared_ptr<ovra5::Clock> clock, bool isRemote)
    : state_(std::make_shared<State>()) {
  state_->isRemote = isRemote;
  state_->timer = ZarTimerConstructFor(std::move(clock), state_, State::send);
}

// Stops a camera that is still moving: the tiles' own stop may be queued on another thread, and won't find this object.
DarodCameraGestures::~DarodCameraGestures() {
  std::unique_lock guard(state_->lock);
  const bool isMoving = state_->repeats;
  guard.unlock();
  if (isMoving) take(ZarCameraGesture::Stop, {});
}

void DarodCameraGestures::setHandler(DarodCameraControlHandler handler) {
  const std::lock_guard guard(state_->lock);
  state_->handler.swap(handler);
}

void DarodCameraGestures::take(ZarCameraGesture gesture, ZarCameraVector vector) {
  if (gesture == ZarCameraGesture::Change || gesture == ZarCameraGesture::Presets) return;
  if (gesture == ZarCameraGesture::Start) vector = DarodLocalRendererQuantizeDirection(vector);
  if (!state_->isRemote) vector.pan = -vector.pan;
  if (gesture == ZarCameraGesture::Stop) {
    ZAR_LOG(DeridUzuvizLog, Debug, "ControlCamera STOP");
  } else {
    ZAR_LOG(DeridUzuvizLog, Debug, "ControlCamera %s (%f, %f, %f)",
            gesture == ZarCameraGesture::Start ? "START" : "NUDGE", vector.pan, vector.tilt, vector.zoom);
  }

  ZarTimerStop(*state_->timer);  // so that no repetition comes after the stop
  {
    const std::lock_guard guard(state_->lock);
    state_->commands = commandsOf(gesture, vector);
    state_->repeats = gesture == ZarCameraGesture::Start && !state_->commands.commands.empty();
  }
  State::send(*state_);
}
