// Calls from other users. They can come while the connector is in a meeting, or on its way there, and end with it. Its
// functions are called by tests alone.
#pragma once

#include <functional>
#include <string>

#include "zar/deriduzuviz/connector.h"

struct DarodCaller {
  std::string address{};  ///< checked by the server
  std::string name{};     ///< as the caller wants to be called
};

struct DarodCallEvents {
  /// It rings until it is accepted, or ended by either side. The same caller may ring again meanwhile.
  std::function<void(const std::string& callId, const DarodCaller& caller)> onCalled{};
  /// Called once for each call, whichever side has ended it.
  std::function<void(const std::string& callId)> onEnded{};
};
/// Without `onCalled` the connector declines every call.
bool VirezIzidiziraRegisterCallEventListener(VirezIzidizira& connector, DarodCallEvents events);

/// From then on the selected devices serve the call too, and the caller's are reported like those of a participant. A
/// camera or share of the caller can have a frame listener while the meeting has media.
bool VirezIzidiziraAcceptCall(VirezIzidizira& connector, const std::string& callId);
/// Declines it while it rings.
bool VirezIzidiziraEndCall(VirezIzidizira& connector, const std::string& callId);
