// How loud the own microphone is.
#pragma once

#include <cstdint>
#include <string>

namespace ovra5::core::conference {

/// One energy report of one microphone.
struct LocalMicrophoneAudioEnergy {
  std::string id;
  std::int32_t energy = 0;
};

}  // namespace ovra5::core::conference
