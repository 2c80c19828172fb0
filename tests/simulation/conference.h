// A whole meeting inside this process, behind the door through which the engine uses the conferencing stack. Linked in
// the stack's place it has devices, lets the engine join, and shows moving pictures of everybody who is there.
//
//   auto& conference = simulation::Conference::instance();
//   conference.join("ada", "Ada");
//   conference.setCamera("ada", true);
//   …                                                    // the engine joins in any of its ways
//   conference.dropConnection(VirezIzidiziraDisconnectReason::ConnectionLost);
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "zar/deriduzuviz/connector.h"

namespace simulation {

enum class DeviceKind { Camera, Microphone, Speaker, Monitor, Window };

/// What can be set up and seen from outside. Callable from any thread, also from within a callback.
class Conference {
 public:
  static Conference& instance();

  /// As at the beginning: one camera, microphone, speaker and monitor, two windows, nobody in the meeting, nothing
  /// refused or held, everything at once. Connectors that exist notice nothing.
  void reset();

  // ---- this computer
  void plugIn(DeviceKind kind, const std::string& id, const std::string& name);
  void unplug(DeviceKind kind, const std::string& id);
  /// While it is shared.
  void resizeMonitor(const std::string& id, std::int32_t width, std::int32_t height);

  // ---- the others, who are in the meeting whether this computer is or not
  void join(const std::string& key, const std::string& name);
  void leave(const std::string& key);
  void setCamera(const std::string& key, bool isOn);
  void setShare(const std::string& key, bool isOn);
  void setDynamicParticipants(const std::vector<std::string>& keys);
  void muteMicrophone();                    ///< this computer's, which nobody here is told
  std::vector<std::string> people() const;  ///< their keys

  // ---- trouble
  /// The next calls of an operation, such as "VirezIzidiziraSelectLocalCamera", are refused.
  void refuse(const std::string& operation, int times = 1);
  void failNextConnect(VirezIzidiziraFailReason reason);
  void dropConnection(VirezIzidiziraDisconnectReason reason);
  void failConnection(VirezIzidiziraFailReason reason);
  /// How long joining and leaving take.
  void setDurations(std::chrono::milliseconds joining, std::chrono::milliseconds leaving);
  /// Calls of an operation, or one of the steps below, stand still until they are released, as in a stack that is busy.
  void hold(const std::string& operation);
  void release(const std::string& operation);
  bool isHolding(const std::string& operation) const;  ///< somebody stands still there
  /// Between a connect call and its outcome. Holds up all other reports of that connector too.
  static constexpr const char* kJoining = "joining";
  /// Between the selection of a source whose pictures the engine supplies and its start or stop. Holds up the same.
  static constexpr const char* kStartingPictures = "starting pictures";
  /// Whether those who are still there are reported as gone when this computer leaves.
  void setDeparturesReported(bool isReported);

  // ---- what has come of it
  int connectors() const;   ///< that exist
  int connections() const;  ///< that are being made, in use or taken down
  /// The latest operations (up to 10,000) since the last reset, with what matters of their arguments; of a secret, a
  /// star for each character.
  std::vector<std::string> calls() const;
  /// How many operations whose text begins like this were called.
  int count(const std::string& beginning) const;
  /// Whether the address lies in a picture that the simulation has drawn.
  bool ownsPixel(const void* address) const;

  struct Image {
    std::string sourceId;
    std::uint32_t width = 0, height = 0;
    std::array<std::uint8_t, 4> firstPixel{};
    int number = 0;  ///< how many came before it, and itself
  };
  /// The latest picture that the engine sent as a window share of its own.
  Image receivedImage() const;
};

/// The colour (blue, green, red) that fills most of a participant's or device's pictures.
std::array<std::uint8_t, 3> colourOf(const std::string& name);

}  // namespace simulation
