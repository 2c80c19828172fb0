// Which devices this computer has and uses, as one value. `DarodSelectionStepOn` is all that may happen to it, and
// `DarodWiringOf` all that follows from it. Neither touches a device.
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <variant>
#include <vector>

#include "base/rules/step.h"
#include "zar/deriduzuviz/participants/selecteddevices.h"
#include "zar/deriduzuviz/virtualvideosource.h"

enum class DarodMediaMode { Idle, GreenRoom, Live };

/// Which of its own sources this computer shows in the view.
struct DarodPreviews {
  bool cameraInGreenRoom = true, cameraWhenLive = true;
  bool windowInGreenRoom = false, windowWhenLive = false;  ///< also shares that the application draws
  bool monitorWhenLive = false;
};

/// Wherever there may be no device, that is `DarodDevice()`.
struct DarodSelection {
  struct Kind {
    std::vector<DarodDevice> detected{};  ///< in the order of their arrival
    DarodDevice selected{};
    DarodDevice byDefault{};  ///< the system's choice; of the cameras the last automatic one
    DarodDevice content{};    ///< the camera or microphone that is sent as a share
    bool autoSelect = true;   ///< the selection follows `byDefault`
    /// The name of a chosen camera, microphone or speaker that has gone. Bluetooth headsets do so for a moment when
    /// they change their profile, and may come back with another id.
    std::string missed{};
    std::vector<DarodDevice> leftBehind{};  ///< the others that were there when it went
    bool privacy = false;
    bool withSound = false;    ///< the selected monitor or window was shared with the computer's sound
    bool isMonitored = false;  ///< the selected microphone is heard on the speaker in the green room
  };
  /// Cameras, microphones, monitors, windows and speakers: the first five types.
  static constexpr std::size_t kKinds = 5;

  Kind& of(DarodDeviceType type) { return kinds[static_cast<std::size_t>(type)]; }
  const Kind& of(DarodDeviceType type) const { return kinds[static_cast<std::size_t>(type)]; }
  /// Whether it has been detected or created, and hasn't gone.
  bool has(const DarodDevice& device) const;

  std::array<Kind, kKinds> kinds{};
  bool isListingCameras = false;  ///< those that are there at the start are still being reported
  std::vector<DarodDevice> suspended{};
  std::vector<DarodDevice> virtualSources{};
  std::vector<DarodDevice> virtualWindows{};  ///< all of them are shared
  DarodDevice virtualCamera{}, virtualShare{}, virtualMicrophone{};
  DarodDevice view{};
  DarodPreviews previews{};
  DarodMediaMode mode = DarodMediaMode::Idle;
  bool moderatorMutedCamera = false;
  bool sharingAllowed = true;
};

struct DarodSelectionEvents {
  /// `Added` and `Removed` too; a virtual source has only these two.
  struct StateChanged {
    DarodDevice device;
    DarodDeviceState state;
  };
  // In these two a null handle says of which kind there is to be none.
  struct Select {
    DarodDevice device;
    bool withSound = false;
    bool isMonitored = false;
  };
  struct SelectAsContent {
    DarodDevice device;
  };
  struct SelectDefault {
    DarodDeviceType type;
  };
  struct SelectVirtual {
    DarodVirtualVideoSourceType type;
    DarodDevice source;
  };
  struct SelectVirtualMicrophone {
    DarodDevice source;
  };
  struct SetPreviews {
    DarodPreviews previews;
  };
  /// While it is set no camera is selected automatically, so that only the last of them is switched on.
  struct SetListingCameras {
    bool listing;
  };
  struct SetPrivacy {
    DarodDeviceType type;
    bool privacy;
  };
  struct SetView {
    DarodDevice renderer;
  };
  struct SetMode {
    DarodMediaMode mode;
  };
  struct SetModeratorCameraMute {
    bool muted;
  };
  struct SetSharingAllowed {
    bool allowed;
  };
  /// The endpoint goes: nothing is left.
  struct End {};

  using Any = std::variant<StateChanged, Select, SelectAsContent, SelectDefault, SelectVirtual, SelectVirtualMicrophone,
                           SetPreviews, SetListingCameras, SetPrivacy, SetView, SetMode, SetModeratorCameraMute,
                           SetSharingAllowed, End>;
};

enum class DarodSelectionResult {
  Done,
  Unchanged,        ///< a privacy or a virtual source that was so already
  NothingSelected,  ///< a privacy that is kept for the next device
  NoDefault,        ///< but the first to come is selected
  Unknown,          ///< a device that isn't there
  OnlyPresenter,
  TooMany,
};

/// What the listener of one of the five kinds is told.
struct DarodSelectionReport {
  enum class What { Added, Removed, Selected, State };
  What what;
  DarodDeviceType type;
  DarodDevice device;
  DarodDeviceState state = DarodDeviceState::Added;
};

struct DarodSelectionStep {
  DarodSelection next;
  ovra5::rules::Actions<DarodSelectionReport> actions{};  ///< telling these is all that there is to do
  DarodSelectionResult result = DarodSelectionResult::Done;
};

DarodSelectionStep DarodSelectionStepOn(const DarodSelection& selection, const DarodSelectionEvents::Any& event);

struct DarodWiring {
  struct Audio {
    DarodDevice device{};
    bool muted = false;
    bool operator==(const Audio&) const = default;
  };

  DarodSelectedDevices conference{};     ///< what rooms and calls get, but for the computer's sound
  std::vector<DarodDevice> previewed{};  ///< in the view
  std::vector<DarodDevice> monitored{};  ///< on the speaker
  DarodDevice view{};
  Audio microphone{}, speaker{};
  bool live = false;
  bool sharesSound = false;
  DarodDevice defaultSpeaker{};  ///< the one whose sound that is
};

DarodWiring DarodWiringOf(const DarodSelection& selection);
