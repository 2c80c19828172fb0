// What travels through live translation.
#pragma once

#include <stdexcept>
#include <string>

#include "ktlite/errors.h"
#include "ktlite/meetingrecords.h"

namespace ovra5::translation {

struct MicDeviceInfo {
  std::string deviceName, deviceId;
  bool isRequired = false;  ///< no other one will do at first
  bool operator==(const MicDeviceInfo&) const = default;
};

struct TranslatorParameter {
  TranslationLanguage from{}, to{};
  MicDeviceInfo mic{};
  bool micMute = false;

  bool isRecognitionOnly() const { return to.mCode.empty(); }
};

/// Ends a translation. Whoever throws it has written the details to the log.
struct TranslationFailure : std::runtime_error {
  explicit TranslationFailure(KtErrorReason_tag reason) : runtime_error(std::to_string(reason)), reason(reason) {}
  KtErrorReason_tag reason;
  bool mayPass = false;  ///< the service is busy, and may answer in a moment
};

}  // namespace ovra5::translation
