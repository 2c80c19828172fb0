// The way of one connect call, up through the steps of a join and down its layers again, as a rule without effects.
#pragma once

#include <optional>
#include <variant>

#include "base/rules/step.h"
#include "zar/deriduzuviz/connector.h"

enum class VirezIzidiziraState {
  Ready,
  EstablishingConnection,
  FindingResource,
  ConnectingToResource,
  EnablingMedia,
  Connected,
  Disconnecting,
};

/// What a join has built, each on top of the one before.
enum class DarodJoinLayer { Nothing, SignIn, Membership, Media };

struct DarodJoin {
  VirezIzidiziraState state = VirezIzidiziraState::Ready;
  DarodJoinLayer held = DarodJoinLayer::Nothing;
  // What the application will hear at the end: the failure if there is one, else the reason.
  std::optional<VirezIzidiziraFailReason> failure{};
  VirezIzidiziraDisconnectReason reason = VirezIzidiziraDisconnectReason::Disconnected;
};

enum class DarodJoinProgress { Connect, SignedIn, RoomCreated, Entered, RouteAcquired, MediaEnabled };

struct DarodJoinFailed {
  VirezIzidiziraFailReason reason;
};

/// This layer is gone, and those above it: by request, by itself, or because it refused the request to go.
struct DarodJoinLayerEnded {
  DarodJoinLayer layer;
  VirezIzidiziraDisconnectReason reason = VirezIzidiziraDisconnectReason::Disconnected;
};

struct DarodJoinDisconnect {};
struct DarodJoinWatchdog {};

using DarodJoinEvent =
    std::variant<DarodJoinProgress, DarodJoinFailed, DarodJoinLayerEnded, DarodJoinDisconnect, DarodJoinWatchdog>;

enum class DarodJoinAction {
  SignIn,
  FindRoom,
  EnterRoom,
  AcquireRoute,
  EnableMedia,
  ReportConnected,
  BeginTeardown,
  // Each of these three is answered by `DarodJoinLayerEnded`, or else by the watchdog.
  DisableMedia,
  LeaveRoom,
  SignOut,  ///< after letting go of the room
  Finish,   ///< let go of all that is left, become ready, and report
};

using DarodJoinStep = ovra5::rules::Step<DarodJoin, DarodJoinAction>;

/// Nothing: the event has no meaning in this state.
std::optional<DarodJoinStep> DarodJoinStepOn(DarodJoin join, const DarodJoinEvent& event);

const char* VirezIzidiziraStateToString(VirezIzidiziraState state);
