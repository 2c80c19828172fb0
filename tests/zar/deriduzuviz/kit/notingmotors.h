#pragma once

#include "platform/camera/videocapturer.h"
#include "tests/kit/journal.h"

namespace test {

/// A camera's motors that know only the nudge, and write down what they are told.
struct NotingMotors final : ZarCameraMotors {
  Abilities abilities() const override { return {.panTiltNudge = true}; }
  bool movePanTilt(int, int) override { return false; }
  bool moveZoom(int) override { return false; }
  std::optional<Position> position() override { return std::nullopt; }
  bool moveTo(Position) override { return false; }
  bool nudge(int pan, int tilt, int) override {
    journal.note("nudge " + std::to_string(pan) + ' ' + std::to_string(tilt));
    return true;
  }
  void setNudgeTimes(NudgeTimes given) override {
    std::string line;
    for (const auto time : {given.pan, given.tilt, given.zoom})
      line += ' ' + std::to_string(time / std::chrono::milliseconds(1));
    journal.note("times" + line);
  }
  Journal journal;
};

}  // namespace test
