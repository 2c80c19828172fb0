// What a reconfiguration has a microphone do.
#pragma once

struct DarodMicrophoneSituation {
  bool hasStreams = false, selected = false, paused = false, running = false;
};

enum class DarodMicrophoneAction {
  None,
  Start,
  Stop,
  Mute,  ///< it goes on capturing for its streams, so that unmuting is heard at once
  GoOn,
};

constexpr DarodMicrophoneAction DarodLocalMicrophoneNextAction(DarodMicrophoneSituation now) {
  using enum DarodMicrophoneAction;
  const bool mustRun = !now.paused && (now.hasStreams || now.selected);
  if (mustRun) return now.running ? GoOn : Start;
  if (!now.running) return None;
  return now.paused && now.selected && now.hasStreams ? Mute : Stop;
}
