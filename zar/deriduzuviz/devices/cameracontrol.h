// How a camera is steered.
#pragma once

#include <functional>

struct ZarXmppFeccCommands;  // zar/xmpp/fecc.xsd.h

struct DarodCameraControlCapabilities {
  bool panTiltHasRubberBand = false, panTiltHasContinuousMove = false, panTiltHasNudge = false;
  bool zoomHasRubberBand = false, zooomHasContinuousMove = false, zoomHasNudge = false;
  bool hasPhotoCapture = false;

  bool canMove() const { return panTiltHasContinuousMove || panTiltHasNudge || zooomHasContinuousMove || zoomHasNudge; }
  bool operator==(const DarodCameraControlCapabilities&) const = default;
};

/// Takes what the controls over a preview ask for. The commands' `source` is not looked at.
using DarodCameraControlHandler = std::function<void(const ZarXmppFeccCommands&)>;
