// The states of a room's media. Before it can be enabled, the route to the router must be acquired and the local
// addresses gathered, in either order.
#pragma once

#include <optional>

#include "base/rules/step.h"

enum class ZarRoomMediaState { Disabled, WaitPrelims, WaitStart, Enabling, Enabled, Disabling, IceFailed, Resetting };

/// Of the route, and of the addresses.
enum class ZarRoomPreparation { Idle, Running, Done };

struct ZarRoomMedia {
  ZarRoomMediaState state = ZarRoomMediaState::Disabled;
  ZarRoomPreparation reflector = ZarRoomPreparation::Idle;
  ZarRoomPreparation gathering = ZarRoomPreparation::Idle;
  bool announced = false;  ///< the owner has heard that it is enabled

  bool operator==(const ZarRoomMedia&) const = default;
};

enum class ZarRoomMediaEvent {
  // from the owner
  GetReflector,
  StartGathering,
  Enable,
  Disable,
  // from the membership
  ReflectorAcquired,
  Enabled,
  EnableFailed,
  Disabled,
  // from the media session
  Gathered,
  IceFailed,
  // from the network, when it has changed
  AddressesChanged,
  // from the room itself
  ResetDone,
};

enum class ZarRoomMediaAction {
  // requests, which may be refused
  AskForReflector,
  Gather,
  StartMedia,
  StopMedia,
  // reports; each of the last five first resets the media, and ResetDone comes between the two
  ReportReflector,
  ReportEnabled,
  EndSilently,
  EndAsFailed,
  EndAsFailedByIce,
  EndAsDisabled,
  EndAsDisabledByIce,
};

using ZarRoomMediaStep = ovra5::rules::Step<ZarRoomMedia, ZarRoomMediaAction>;

/// Nothing when the event doesn't fit the state.
std::optional<ZarRoomMediaStep> ZarRoomMediaStepOn(ZarRoomMedia media, ZarRoomMediaEvent event);

const char* ZarRoomMediaStateGetName(ZarRoomMediaState state);
const char* ZarRoomMediaGetReflectorStateName(const ZarRoomMedia& media);
const char* ZarRoomMediaGetGatheringStateName(const ZarRoomMedia& media);
