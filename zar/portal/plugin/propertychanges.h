// From the properties that a room should have to the requests that the portal takes, one after another.
#pragma once

#include <string>
#include <vector>

#include "zar/portal/status.h"
#include "zar/service/membership.h"

/// In the order in which they are sent.
enum class ZarPortalChangeKind {
  StopRecording,
  Lock,
  Unlock,
  SetPin,
  RemovePin,
  MuteAllAudio,
  UnmuteAllAudio,
  MuteAllVideo,
  UnmuteAllVideo,
  UnmuteAudio,
  MuteAudio,
  UnmuteVideo,
  MuteVideo,
  StartRecording,
  PauseRecording,
  ResumeRecording,
};

struct ZarPortalChange {
  ZarPortalChangeKind kind;
  std::string participantId{};  ///< for the four that concern one
  ZarSecretText pin{};

  bool operator==(const ZarPortalChange&) const = default;
};

std::vector<ZarPortalChange> ZarPortalPlanChanges(const ZarRoomProperties& known, const ZarRoomProperties& wanted);

/// What a change that the portal has made means for the properties.
void ZarPortalApplyChange(ZarRoomProperties& known, ZarPortalChangeKind kind);

/// Also for clearances and favourites.
ZarRoomChangeResult ZarPortalChangeResultOf(ZarPortalStatus status);
