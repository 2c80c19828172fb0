// Small value types of the exported interface.
#pragma once

#include <cstdint>
#include <string>

#include <boost/optional.hpp>

#include "ktlite/export.h"

/// Result of the process-wide operations and of some operations of a client.
enum KtCODE_tag : std::int32_t {
  KT_SUCCESS = 0,
  KT_BAD_STATE = 2,  ///< the session is not in the state that the operation needs
  KT_FAILED = 4,     ///< refused, or a component failed to start
};

/// Log level, most severe first; a line is written when its level is at most the chosen one.
enum KtLogLevel : std::int32_t {
  KT_LOG_FATAL,
  KT_LOG_ERROR,
  KT_LOG_WARN,
  KT_LOG_INFO,
  KT_LOG_DEBUG,
  KT_LOG_SENT,
  KT_LOG_RECEIVED,
  KT_LOG_ENTER,
  KT_LOG_LEAVE,
};

/// Kind of platform the application runs on; the values are the application's, the engine reports them unchanged.
enum KtPlatformType : std::int32_t { KT_PLATFORM_DEFAULT = 701 };

/// Why something failed, ended or was refused.
struct KtErrorInfo_tag {
  std::int32_t category = 0;
  std::int32_t level = 0;
  std::int32_t errorNumber = 0;
  std::string additional;
  std::string description;
};

/// The password of a meeting, as the application prepared it; the service repeats the application's hashing.
struct KtPassword_tag {
  std::string password;
  std::int32_t hashType = 0;  ///< 0 plain text, 1 SHA-1
  std::uint32_t hashCount = 0;
  boost::optional<std::string> hashSalt;
};

struct KtSize_tag {
  std::int32_t width = 0;
  std::int32_t height = 0;
};

struct KtPoint_tag {
  std::int32_t x = 0;
  std::int32_t y = 0;
};

/// A rectangle in the units of the layout area; y grows downward.
struct KtLayoutRect_tag {
  double x = 0, y = 0, width = 0, height = 0;
  bool operator==(const KtLayoutRect_tag&) const = default;
};

/// Echo cancellation and automatic gain control of the local microphone.
struct VoiceProcessingSettings {
  bool echoCancellation = false;
  bool automaticGainControl = false;
};

/// What this client shares: 0 nothing, 1 a desktop, 2 an application window or images.
struct KtSharingState_tag {
  std::int32_t kind = 0;
  bool pointable = false;  ///< follows from the kind: true for 2 only. It doesn't say whether the others may point.
};
