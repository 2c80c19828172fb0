// One party of a room or call. It turns the party's sources into cameras, shares and microphones, tells its owner of
// them, and keeps its pictures in step with its voice. zar/deriduzuviz/participants.h has what the application reads.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/timer/clock.h"
#include "platform/frames/mediaframe.h"
#include "zar/client/remoteparticipant.h"
#include "zar/deriduzuviz/participants.h"
#include "zar/deriduzuviz/participants/roomorcall.h"
#include "zar/deriduzuviz/statistics/statistics.h"

/// It becomes the user data of `remote`, weakly: its owner keeps it. After a sign-in with a tenant token its user id is
/// the signalling one.
std::shared_ptr<DarodParticipant> DarodParticipantConstruct(std::shared_ptr<ZarRemoteParticipant> remote,
                                                            std::weak_ptr<DarodRoomOrCall> owner,
                                                            std::shared_ptr<ovra5::Clock> clock,
                                                            bool signedInWithTenantToken = false);

/// Null when it has none, or none any more.
std::shared_ptr<DarodParticipant> DarodParticipantOf(const ZarRemoteParticipant& remote);

std::string DarodParticipantGetInitials(const DarodParticipant& participant);
bool DarodParticipantIsRecording(const DarodParticipant& participant);
bool DarodParticipantIsHidden(const DarodParticipant& participant);
bool DarodParticipantIsSelectable(const DarodParticipant& participant);

// In the order of their arrival.
std::vector<std::shared_ptr<DarodRemoteCamera>> DarodParticipantGetRemoteCameras(const DarodParticipant& participant);
std::vector<std::shared_ptr<DarodRemoteWindowShare>> DarodParticipantGetRemoteWindowShares(
    const DarodParticipant& participant);

// What the media session tells (DarodRouteMediaCallbacks does the calling). This computer's own participant has no
// devices, nor has a source of another type than these three.
void DarodParticipantAddRemoteSource(DarodParticipant& participant, const std::shared_ptr<ZarRemoteSource>& source);
void DarodParticipantUpdateRemoteSource(DarodParticipant& participant, const ZarRemoteSource& source);
void DarodParticipantRemoveRemoteSource(DarodParticipant& participant, const ZarRemoteSource& source);
void DarodParticipantAddFrame_(DarodParticipant& participant, const ZarRemoteSource& source,
                               const ZarMediaFrame& frame);
void DarodParticipantOnDecoderCreated_(DarodParticipant& participant, const ZarRemoteSource& source,
                                       const ZarCodec& codec);

/// What the sender of a picture has been asked for; only the statistics read it.
struct DarodShowParams {
  std::uint32_t width = 0, height = 0, frameRate = 0;
  std::uint64_t pixelRate = 0;
};
void DarodParticipantUpdateDebugShowParams_(DarodParticipant& participant, const ZarRemoteSource& source,
                                            const DarodShowParams& params);

/// For the end of a meeting, ahead of the media session: every device is disabled and reported as removed, and no
/// source becomes a device any more.
void DarodParticipantDisableDevices(DarodParticipant& participant);

DarodParticipantStats DarodParticipantGetStats(const DarodParticipant& participant);

// ---- the rules

/// The first character, and the first of the second word.
std::string DarodInitialsOf(const std::string& name);

/// "ann_example.org@tenant" is "ann@example.org": signing in with a tenant token has rewritten it.
std::optional<std::string> DarodSignallingUserIdOf(const std::string& userId);

/// How long pictures may be held back so that they meet their sound.
struct DarodDelayWindow {
  std::chrono::nanoseconds minimum{}, maximum{};
  bool operator==(const DarodDelayWindow&) const = default;
};
/// A delay of 0 is one that isn't known.
DarodDelayWindow DarodLipSyncWindow(std::span<const std::chrono::nanoseconds> audioDelays);

// ---- Called by tests alone ----

/// In the order of their arrival.
std::vector<std::shared_ptr<DarodRemoteMicrophone>> DarodParticipantGetRemoteMicrophones(
    const DarodParticipant& participant);
