// What the endpoint needs of a room or a call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "zar/deriduzuviz/endpoint/options.h"
#include "zar/deriduzuviz/participants/selecteddevices.h"

struct DarodConferenceSettings {
  std::optional<std::uint32_t> maxSendBitRate{}, maxReceiveBitRate{};  ///< absent: the application has set none
  bool dropWhiteboardMessages = false;
  std::vector<std::string> messageClasses{"MSGCLASS_HUNTER"};
  bool receiveRawMessages = false;
  DarodLowBandwidthSettings lowBandwidth{};

  bool operator==(const DarodConferenceSettings&) const = default;
};

/// The endpoint calls without its lock, and may be called back. The two `…Changed` come first when the conference is
/// added, then at every change, one after another and in order. Only a room needs more than the first.
class DarodConference {
 public:
  virtual ~DarodConference() = default;

  /// Empty when the conference is removed.
  virtual void selectionChanged(const DarodSelectedDevices& selection) = 0;
  virtual void settingsChanged(const DarodConferenceSettings&) {}

  /// The user has lifted a privacy: resume what a moderator has paused. False only when that is not allowed.
  virtual bool requestToSpeak() { return true; }
  virtual bool requestToResumeVideo() { return true; }

  /// How many remote cameras and shares there are now; told only while the low-bandwidth mode is enabled.
  virtual void remoteVideoSourcesCounted(std::size_t) {}
};
