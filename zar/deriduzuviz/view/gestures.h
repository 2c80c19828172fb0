// What the controls on a tile ask of a camera.
#pragma once

#include <memory>

#include "zar/conferenceui/tiles.h"
#include "zar/deriduzuviz/devices/cameracontrol.h"

/// Snaps to the nearer axis, or to both exactly between them; 0 near the middle. All values become -1, 0 or 1.
ZarCameraVector DarodLocalRendererQuantizeDirection(const ZarCameraVector& vector);

/// Turns the gestures on one stream into commands. A move lasts little more than half a second at the camera, so it is
/// asked for again until it stops.
class DarodCameraGestures {
 public:
  DarodCameraGestures(std::shared_ptr<ovra5::Clock> clock, bool isRemote);
  /// Stops a move that is going on.
  ~DarodCameraGestures();

  /// It is called under no lock, for repetitions on the clock's thread.
  void setHandler(DarodCameraControlHandler handler);
  /// One at a time.
  void take(ZarCameraGesture gesture, ZarCameraVector vector);

 private:
  struct State;
  const std::shared_ptr<State> state_;
};
