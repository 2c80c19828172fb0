/*
 * Turns the media sources of one remote party into devices, keeps the list of them and links the
 * media session with the owner. Calls that add, update or remove a source work on the entries
 * under the lock and post what the owner is to hear to a notifier. Frames look up their device by
 * source and reach it without the participant's lock. Now and then a frame also starts a lip sync,
 * which reads the delays of the microphones' speaker streams and gives the cameras a common delay
 * window. Once the devices are disabled, new sources are refused.
 */
#include "zar/deriduzuviz/participants/participant.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "base/zartask/notifier.h"
#include "platform/text/text.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/remotemicrophone.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"
#include "zar/deriduzuviz/participants/remotevideo.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kLipSyncPeriod = 3s;

// Other source types yield nothing, and DarodParticipantAddRemoteSource then makes no entry, so
// later calls for such a source find no device.
std::optional<DarodDevice> constructDevice(DarodRemoteDeviceSetup setup) {
  switch (ZarRemoteSourceGetDescription(*setup.source)->type) {
    case ZAR_SOURCETYPE_InteractiveAudio:
      return DarodRemoteMicrophoneConstruct(std::move(setup));
    case ZAR_SOURCETYPE_InteractiveVideo:
      return DarodRemoteCameraConstruct(std::move(setup));
    case ZAR_SOURCETYPE_NoninteractiveVideo:
      return DarodRemoteWindowShareConstruct(std::move(setup));
    default:
      return std::nullopt;
  }
}

/// The device's new state by its source's description; nothing when there is nothing to report.
std::optional<DarodDeviceState> takeState(const DarodDevice& device, const ZarSourceDescription& description) {
  // A camera returns from this branch on each path, so it reports changes of control alone and
  // never Paused or Resumed. Without camera control in the description, or when the setter returns
  // false, there is no report.
  if (const auto camera = DarodDeviceAs<DarodRemoteCamera>(device)) {
    if (!description.cameraControl || !DarodRemoteCameraSetControlCapabilities_(*camera, *description.cameraControl))
      return std::nullopt;
    return DarodRemoteCameraIsControllable(*camera) ? DarodDeviceState::Controllable
                                                    : DarodDeviceState::NotControllable;
  }
  const auto paused = ZarSourceDescriptionIsPaused(description);
  // Only a microphone gets past this line. A window share therefore reports nothing between Added
  // and Removed.
  if (!paused || DarodDeviceGetType(device) != DarodDeviceType::RemoteMicrophone) return std::nullopt;
  return *paused ? DarodDeviceState::Paused : DarodDeviceState::Resumed;
}

}  // namespace

struct DarodParticipant : std::enable_shared_from_this<DarodParticipant> {
  // The source is the key and is compared by address; holding it here keeps that address from
  // being reused while the entry lasts. Posted reports carry their own copy of the entry, so they
  // still work after it has been erased.
  struct Entry {
    std::shared_ptr<const ZarRemoteSource> source;
    DarodDevice device;
  };

  // Members are initialised in the order of their declaration, and each step leans on an earlier
  // one: identity comes from remote, userId from identity, signallingUserId from userId. The
  // parameter is empty after the move, hence this->remote.
  DarodParticipant(std::shared_ptr<ZarRemoteParticipant> remote, std::weak_ptr<DarodRoomOrCall> owner,
                   std::shared_ptr<ovra5::Clock> clock, bool signedInWithTenantToken)
      : remote(std::move(remote)),
        identity(ZarRemoteParticipantGetIdentity(*this->remote)),
        userId(identity.userId.value_or("")),
        signallingUserId(signedInWithTenantToken ? DarodSignallingUserIdOf(userId) : std::nullopt),
        owner(std::move(owner)),
        clock(std::move(clock)) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodParticipantConstruct %s", name());
  }

  ~DarodParticipant() { ZAR_LOG(DeridUzuvizLog, Info, "DarodParticipantDestruct %s", name()); }

  const char* name() const { return identity.displayName.c_str(); }

  // Copies the matching devices out under the lock, so that callers use them without holding it. A
  // device removed meanwhile stays alive through the returned pointer.
  template <class Device>
  std::vector<std::shared_ptr<Device>> all() const {
    std::vector<std::shared_ptr<Device>> found;
    const std::lock_guard guard(lock);
    for (const auto& entry : entries)
      if (auto device = DarodDeviceAs<Device>(entry.device)) found.push_back(std::move(device));
    return found;
  }

  // The owner is held weakly, so an event that comes after its end is dropped. shared_from_this()
  // needs a participant that a shared_ptr holds, as DarodParticipantConstruct provides.
  void tell(const DarodDevice& device, DarodDeviceState state) {
    if (const auto to = owner.lock()) to->remoteDeviceEvent(device, shared_from_this(), state);
  }

  // The three below need the lock.

  auto find(const ZarRemoteSource& source) {
    return std::ranges::find(entries, &source, [](const Entry& entry) { return entry.source.get(); });
  }

  // The description is read when the task runs, not when it is posted, so the report has the state
  // of that moment. The entry is captured by value because the list may have changed by then.
  void reportState(const Entry& entry) {
    reports.post([self = shared_from_this(), entry] {
      if (const auto state = takeState(entry.device, *ZarRemoteSourceGetDescription(*entry.source)))
        self->tell(entry.device, *state);
    });
  }

  void reportRemoved(const Entry& entry) {
    reports.post([self = shared_from_this(), entry] {
      // The device is disabled before the owner hears Removed, so the owner isn't told of the end
      // of a device that is still asked for.
      if (auto* video = DarodDeviceGetRemoteVideo(entry.device)) DarodRemoteVideoDisable(*video);
      if (const auto microphone = DarodDeviceAs<DarodRemoteMicrophone>(entry.device))
        DarodRemoteMicrophoneDisable(*microphone);
      self->tell(entry.device, DarodDeviceState::Removed);
    });
  }

  /// A null handle when it has none.
  DarodDevice deviceOf(const ZarRemoteSource& source) {
    const std::lock_guard guard(lock);
    const auto entry = find(source);
    return entry == entries.end() ? DarodDevice() : entry->device;
  }

  // Lets a frame start a sync at most once per period; the first call passes because lastSync is
  // empty. After a sync at 10 s, a frame at 12.9 s is turned away and one at 13 s passes. Test and
  // update share one hold of the lock, so of two frames arriving together only one gets true.
  bool beginLipSync() {
    const auto now = clock->now();
    const std::lock_guard guard(lock);
    if (lastSync && now - *lastSync < kLipSyncPeriod) return false;
    lastSync = now;
    return true;
  }

  // Must be called without the lock, since all() takes it and std::mutex isn't recursive.
  void syncSources() const {
    ZAR_LOG(DeridUzuvizLog, Debug, "DarodParticipantSyncSources  %s", name());
    std::vector<std::chrono::nanoseconds> delays;
    std::optional<DarodFrameArrival> voice;
    bool isHeard = false;
    for (const auto& microphone : all<DarodRemoteMicrophone>()) {
      for (const auto& stream : DarodRemoteMicrophoneGetLocalSpeakerStreamStats(*microphone)) {
        delays.emplace_back(stream.delay);
        isHeard = isHeard || stream.isActive;
      }
      if (isHeard && !DarodRemoteMicrophoneIsUnprocessed(*microphone))
        voice = DarodRemoteMicrophoneGetLastFrame(*microphone);
    }
    for (const auto& camera : all<DarodRemoteCamera>()) {
      // The window comes from the streams of all microphones together, so each camera gets the
      // same one. Without any stream the list is empty and the window is 0 to 75 ms.
      DarodRemoteCameraSetStreamDelay(*camera, DarodLipSyncWindow(delays));
      if (voice) DarodRemoteCameraSetMicrophoneDeltaStats(*camera, *voice);
    }
  }

  const std::shared_ptr<ZarRemoteParticipant> remote;
  // A reference obtained from remote, which is declared above it and so is initialised earlier and
  // destroyed later.
  const ZarMembershipParticipant& identity;
  const std::string userId;
  const std::optional<std::string> signallingUserId;
  const std::weak_ptr<DarodRoomOrCall> owner;
  const std::shared_ptr<ovra5::Clock> clock;

  // Guards entries, isDisabled and lastSync. The members above are const and are read without it.
  mutable std::mutex lock;
  ZarNotifier reports;
  std::vector<Entry> entries;
  // Set by DarodParticipantDisableDevices and not cleared again.
  bool isDisabled = false;
  std::optional<ovra5::Clock::Time> lastSync;
};

std::shared_ptr<DarodParticipant> DarodParticipantConstruct(std::shared_ptr<ZarRemoteParticipant> remote,
                                                            std::weak_ptr<DarodRoomOrCall> owner,
                                                            std::shared_ptr<ovra5::Clock> clock,
                                                            bool signedInWithTenantToken) {
  auto participant = std::make_shared<DarodParticipant>(std::move(remote), std::move(owner), std::move(clock),
                                                        signedInWithTenantToken);
  // This can't move into the constructor: the shared_ptr that is handed over exists only after
  // make_shared has returned.
  ZarRemoteParticipantSetUserData(*participant->remote, participant);
  return participant;
}

std::shared_ptr<DarodParticipant> DarodParticipantOf(const ZarRemoteParticipant& remote) {
  // The cast isn't checked, so the user data of a remote participant must be a DarodParticipant
  // and nothing else.
  return std::static_pointer_cast<DarodParticipant>(ZarRemoteParticipantGetUserData(remote));
}

std::string DarodParticipantGetId(const DarodParticipant& participant) { return participant.identity.id; }
std::string DarodParticipantGetName(const DarodParticipant& participant) { return participant.identity.displayName; }
std::string DarodParticipantGetUserId(const DarodParticipant& participant) {
  // Falls back to the plain id when the sign-in was without a tenant token or the id doesn't have
  // the rewritten form.
  return participant.signallingUserId.value_or(participant.userId);
}
std::string DarodParticipantGetInitials(const DarodParticipant& participant) {
  return DarodInitialsOf(participant.identity.displayName);
}

bool DarodParticipantIsLocal(const DarodParticipant& participant) { return participant.identity.local; }
bool DarodParticipantIsRecording(const DarodParticipant& participant) {
  return ZarRemoteParticipantGetFlags(*participant.remote).recording;
}
bool DarodParticipantIsHidden(const DarodParticipant& participant) {
  return ZarRemoteParticipantGetFlags(*participant.remote).hidden;
}
bool DarodParticipantIsSelectable(const DarodParticipant& participant) {
  return ZarRemoteParticipantGetFlags(*participant.remote).selectable;
}

std::vector<std::shared_ptr<DarodRemoteCamera>> DarodParticipantGetRemoteCameras(const DarodParticipant& participant) {
  return participant.all<DarodRemoteCamera>();
}
std::vector<std::shared_ptr<DarodRemoteMicrophone>> DarodParticipantGetRemoteMicrophones(
    const DarodParticipant& participant) {
  return participant.all<DarodRemoteMicrophone>();
}
std::vector<std::shared_ptr<DarodRemoteWindowShare>> DarodParticipantGetRemoteWindowShares(
    const DarodParticipant& participant) {
  return participant.all<DarodRemoteWindowShare>();
}

void DarodParticipantAddRemoteSource(DarodParticipant& participant, const std::shared_ptr<ZarRemoteSource>& source) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodParticipantAddRemoteSource %s", participant.name());
  if (participant.identity.local) return;
  // Made before the lock is taken, so a source that turns out to be a duplicate costs a device
  // that is dropped again on return. The device gets the participant weakly; a shared_ptr would
  // form a cycle through the entries.
  const auto device = constructDevice({source, participant.weak_from_this(), participant.owner, participant.clock});
  if (!device) return;

  const ZarNotifier::Lock guard(participant.reports, participant.lock);
  // DarodParticipantDisableDevices sets the flag and empties the list under this same lock. A
  // source added at the same time is therefore either removed there or refused here.
  if (participant.isDisabled || participant.find(*source) != participant.entries.end()) return;
  participant.entries.push_back({source, *device});
  // Added is posted ahead of the state, so the news of the device is queued before the news that
  // it is paused, for example.
  participant.reports.post(
      [self = participant.shared_from_this(), device] { self->tell(*device, DarodDeviceState::Added); });
  participant.reportState(participant.entries.back());
}

void DarodParticipantUpdateRemoteSource(DarodParticipant& participant, const ZarRemoteSource& source) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodParticipantUpdateRemoteSource %s", participant.name());
  const ZarNotifier::Lock guard(participant.reports, participant.lock);
  // A source that never became a device, or has been removed, is passed over.
  if (const auto entry = participant.find(source); entry != participant.entries.end()) participant.reportState(*entry);
}

void DarodParticipantRemoveRemoteSource(DarodParticipant& participant, const ZarRemoteSource& source) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodParticipantRemoveRemoteSource %s", participant.name());
  const ZarNotifier::Lock guard(participant.reports, participant.lock);
  const auto entry = participant.find(source);
  if (entry == participant.entries.end()) return;
  // The report copies the entry, so it has to come before the erase, which makes the iterator
  // invalid.
  participant.reportRemoved(*entry);
  participant.entries.erase(entry);
}

void DarodParticipantDisableDevices(DarodParticipant& participant) {
  const ZarNotifier::Lock guard(participant.reports, participant.lock);
  participant.isDisabled = true;
  // Works from the back, so the removals are posted in the reverse order of arrival. A second call
  // finds the list empty and reports nothing.
  for (; !participant.entries.empty(); participant.entries.pop_back())
    participant.reportRemoved(participant.entries.back());
}

void DarodParticipantAddFrame_(DarodParticipant& participant, const ZarRemoteSource& source,
                               const ZarMediaFrame& frame) {
  // The lock is free again once deviceOf returns, so a device busy with a frame doesn't hold up
  // changes to the list. A frame that arrives after its source was removed finds no device and is
  // dropped.
  const auto device = participant.deviceOf(source);
  if (const auto* picture = std::get_if<ZarVideoFrame>(&frame)) {
    if (auto* video = DarodDeviceGetRemoteVideo(device)) DarodRemoteVideoAddFrame(*video, *picture);
  } else if (const auto microphone = DarodDeviceAs<DarodRemoteMicrophone>(device)) {
    // std::get throws if the frame holds neither a picture nor audio, so a further kind of frame
    // would need a branch of its own.
    DarodRemoteMicrophoneAddFrame(*microphone, std::get<ZarAudioFrame>(frame));
  }
  // Comes after the delivery, so that the sync already sees the arrival of this frame. A frame
  // whose source has no device can start a sync too.
  if (participant.beginLipSync()) participant.syncSources();
}

void DarodParticipantOnDecoderCreated_(DarodParticipant& participant, const ZarRemoteSource& source,
                                       const ZarCodec& codec) {
  const auto microphone = DarodDeviceAs<DarodRemoteMicrophone>(participant.deviceOf(source));
  const auto owner = participant.owner.lock();
  // Does nothing for a source that isn't an unprocessed microphone, or once the owner is gone.
  if (owner && microphone && DarodRemoteMicrophoneIsUnprocessed(*microphone))
    owner->unprocessedAudioCodecChosen(DarodCodecIsOpus(codec));
}

void DarodParticipantUpdateDebugShowParams_(DarodParticipant& participant, const ZarRemoteSource& source,
                                            const DarodShowParams& params) {
  const auto device = participant.deviceOf(source);
  if (auto* video = DarodDeviceGetRemoteVideo(device)) DarodRemoteVideoUpdateDebugShowParams(*video, params);
}

DarodParticipantStats DarodParticipantGetStats(const DarodParticipant& participant) {
  DarodParticipantStats stats{participant.identity.displayName, participant.identity.id, participant.userId};
  const auto append = [](auto& list, auto record) {
    // A device without a record is left out, so a list may be shorter than the number of devices.
    // A microphone gives none while it has no recent frame, for instance.
    if (record) list.push_back(std::move(*record));
  };
  for (const auto& camera : participant.all<DarodRemoteCamera>())
    append(stats.remoteCameraStats, DarodRemoteVideoGetStats(DarodRemoteVideoOf(*camera)));
  for (const auto& microphone : participant.all<DarodRemoteMicrophone>())
    append(stats.remoteMicrophoneStats, DarodRemoteMicrophoneGetStats(*microphone));
  for (const auto& share : participant.all<DarodRemoteWindowShare>())
    append(stats.remoteWindowShareStats, DarodRemoteVideoGetStats(DarodRemoteVideoOf(*share)));
  return stats;
}

std::string DarodInitialsOf(const std::string& name) {
  // Wide text lets the code take whole letters; the first byte of an accented letter in UTF-8
  // would be a broken string.
  const std::wstring letters = ovra5::platform::toWide(name);
  std::wstring initials = letters.substr(0, 1);
  // For "Ann Lee" the space is at 3 and the next other character at 4, which gives "AL"; several
  // spaces in a row are skipped. For "Ann" the first search gives npos, the second then finds
  // nothing, and "A" remains.
  if (const auto second = letters.find_first_not_of(L' ', letters.find(L' ')); second != std::wstring::npos)
    initials += letters[second];
  return ovra5::platform::toUtf8(initials);
}

std::optional<std::string> DarodSignallingUserIdOf(const std::string& userId) {
  const auto tenant = userId.rfind('@');
  if (tenant == std::string::npos) return std::nullopt;
  std::string user = userId.substr(0, tenant);
  const auto domain = user.rfind('_');
  if (domain == std::string::npos) return std::nullopt;
  user[domain] = '@';
  return user;
}

DarodDelayWindow DarodLipSyncWindow(std::span<const std::chrono::nanoseconds> audioDelays) {
  constexpr std::chrono::nanoseconds kWidth = 150ms, kLatest = 500ms;
  std::chrono::nanoseconds sum{};
  std::int64_t known = 0;
  for (const auto delay : audioDelays) {
    sum += delay;
    // An unknown delay adds 0 to the sum and isn't counted, so it doesn't pull the average down.
    known += delay != 0ns;
  }
  // Also keeps the division below from dividing by zero.
  if (known == 0) return {0ns, kWidth / 2};
  // The average is the upper end of the window unless a limit applies. Delays of 200, 0 and 400 ms
  // average 300 ms and give 150 to 300 ms. An average of 100 ms gives 0 to 150 ms, and one of 900
  // ms is held to 500 to 650 ms.
  const auto minimum = std::clamp(sum / known - kWidth, 0ns, kLatest);
  return {minimum, minimum + kWidth};
}
