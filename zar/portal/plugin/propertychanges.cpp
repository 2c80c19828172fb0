#include "zar/portal/plugin/propertychanges.h"

#include <algorithm>

#include "base/tables/lookup.h"

namespace {

using enum ZarPortalChangeKind;
using Kind = ZarPortalChangeKind;
using Permission = ZarRoomPermission;

struct Medium {
  ZarRoomSourceKind source;
  Kind muteAll, unmuteAll, mute, unmute;
};

constexpr Medium kMedia[] = {{kZarRoomInteractiveAudio, MuteAllAudio, UnmuteAllAudio, MuteAudio, UnmuteAudio},
                             {kZarRoomInteractiveVideo, MuteAllVideo, UnmuteAllVideo, MuteVideo, UnmuteVideo}};

void planMutes(std::vector<ZarPortalChange>& plan, const ZarRoomProfiles& known, const ZarRoomProfiles& wanted,
               const Medium& medium) {
  const Permission everybody = wanted.defaults[medium.source];
  const bool changesAll = everybody != Permission::NotSet && everybody != known.defaults[medium.source];
  if (changesAll) plan.push_back({everybody == Permission::Disabled ? medium.muteAll : medium.unmuteAll});
  for (const Permission own : {Permission::Enabled, Permission::Disabled}) {
    if (changesAll && own == everybody) continue;
    auto users = ZarRoomProfilesGetUsersByValue(wanted, medium.source, own);
    std::ranges::reverse(users);
    for (auto& user : users)
      plan.push_back({own == Permission::Disabled ? medium.mute : medium.unmute, std::move(user)});
  }
}

}  // namespace

std::vector<ZarPortalChange> ZarPortalPlanChanges(const ZarRoomProperties& known, const ZarRoomProperties& wanted) {
  std::vector<ZarPortalChange> plan;
  const bool isRecording = known.recording.value_or(false);
  if (wanted.membersOnly && known.membersOnly && wanted.membersOnly != known.membersOnly)
    plan.push_back({*wanted.membersOnly ? Lock : Unlock});
  if (wanted.roomPin) plan.push_back({wanted.roomPin->empty() ? RemovePin : SetPin, {}, *wanted.roomPin});
  if (wanted.recording && *wanted.recording != isRecording)
    plan.push_back({isRecording ? StopRecording : StartRecording});
  if (isRecording && wanted.recordingPaused && *wanted.recordingPaused != known.recordingPaused.value_or(false))
    plan.push_back({*wanted.recordingPaused ? PauseRecording : ResumeRecording});
  for (const Medium& medium : kMedia) {
    if (wanted.profiles) planMutes(plan, known.profiles.value_or(ZarRoomProfiles{}), *wanted.profiles, medium);
  }
  std::ranges::stable_sort(plan, {}, &ZarPortalChange::kind);
  return plan;
}

void ZarPortalApplyChange(ZarRoomProperties& known, Kind kind) {
  if (kind == Lock || kind == Unlock) known.membersOnly = kind == Lock;
  if (kind == SetPin || kind == RemovePin) known.passwordProtected = kind == SetPin;
  if (kind == StartRecording || kind == StopRecording) known.recording = kind == StartRecording;
  if (kind == PauseRecording || kind == ResumeRecording) known.recordingPaused = kind == PauseRecording;
}

ZarRoomChangeResult ZarPortalChangeResultOf(ZarPortalStatus status) {
  using Status = ZarPortalStatus;
  using enum ZarRoomChangeResult;
  constexpr std::pair<Status, ZarRoomChangeResult> kRows[] = {
      {Status::Ok, Ok},
      {Status::InvalidAuthentication, Unauthorized},
      {Status::WrongPin, Unauthorized},
      {Status::AccessRestricted, Unauthorized},
      {Status::InvalidModeratorPinFormat, Unauthorized},
      {Status::ControlMeetingFault, Unauthorized},
      {Status::NotRoomOwner, NotOwner},
      {Status::ResourceNotAvailable, NotAcceptable},
      {Status::ConnectionFailed, MiscLocalError},
      {Status::UnexpectedAnswer, MiscLocalError},
  };
  return ZarLookUp(status, MiscRemoteError, kRows);
}
