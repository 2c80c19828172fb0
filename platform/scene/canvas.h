// Turns scenes into pixels. One thread at a time may use a canvas.
#pragma once

#include <memory>
#include <string>

#include "platform/scene/scene.h"

class ZarSceneCanvas {
 public:
  ZarSceneCanvas();
  ~ZarSceneCanvas();

  /// False when nothing was drawn: the scene is the one before, or of a size that no picture can have.
  bool draw(ZarScene scene);

  /// BGRA without padding, and with any alpha. Unlike other frames it changes, with the next `draw`. Empty at first.
  const ZarVideoFrame& pixels() const;

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

/// How wide a rectangle of this height has to be for all of the text.
double ZarSceneTextWidth(const std::string& text, double height);
