/*
 * Keeps the connections between devices in step with a description of what is wanted. A setter
 * edits the situation through `change`, which derives the full list of links with `linksOf`,
 * compares it with the list of the last change, and queues the undoing of links that dropped out,
 * then the making of new ones. A link carries the function that makes and undoes it, so the
 * comparison needs no knowledge of cameras or speakers. One lock guards situation and links, and
 * the queue keeps the calls in the order of the changes.
 */
#include "zar/deriduzuviz/participants/selecteddevices.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "base/zartask/notifier.h"
#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/participants/localrenderer.h"
#include "zar/deriduzuviz/participants/remoterenderer.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"

namespace {

using Type = DarodDeviceType;

/// All that decides which links there are.
struct Situation {
  bool isMeeting = false, lobby = false, closed = false;
  DarodSelectedDevices selection{};
  std::shared_ptr<DarodRemoteRenderer> renderer{};
  std::shared_ptr<DarodRemoteSpeaker> speaker{};
  std::vector<DarodDevice> remoteDevices{};
  DarodParticipants participants{};
};

// Equal only when function, both ends, flag and participant agree. A microphone reselected with
// `asContent` switched is thus a different link: the old one is undone and a new one made.
struct Link {
  using Kind = void (*)(const Link& link, bool on);

  Link(Kind set, DarodDevice from, DarodDevice to, bool asContent = false,
       std::shared_ptr<DarodParticipant> participant = nullptr)
      : set(set), from(std::move(from)), to(std::move(to)), asContent(asContent), participant(std::move(participant)) {}
  bool operator==(const Link&) const = default;

  Kind set;
  DarodDevice from, to;
  bool asContent;
  std::shared_ptr<DarodParticipant> participant;
};

// ---- the kinds of link

void sendPictures(const Link& link, bool on) {
  auto& source = *DarodDeviceGetVideoSource(link.from);
  const auto sink = DarodRemoteRendererGetSink(DarodDeviceAs<DarodRemoteRenderer>(link.to));
  on ? DarodVideoSourceAddToRemoteRenderer(source, sink) : DarodVideoSourceRemoveFromRemoteRenderer(source, *sink);
}

void sendSound(const Link& link, bool on) {
  auto& source = *DarodDeviceGetAudioSource(link.from);
  const auto sink = DarodRemoteSpeakerGetSink(DarodDeviceAs<DarodRemoteSpeaker>(link.to));
  on ? DarodAudioSourceAddToRemoteSpeaker(source, sink) : DarodAudioSourceRemoveFromRemoteSpeaker(source, *sink);
}

void cancelEcho(const Link& link, bool on) {
  DarodLocalMicrophoneSetEchoCancellation(*DarodDeviceAs<DarodLocalMicrophone>(link.from),
                                          DarodDeviceAs<DarodLocalSpeaker>(link.to), on);
}

// A template parameter keeps the signature of `Kind`; `linksOf` picks false in a meeting and true
// in a call.
template <bool isAskedFor>
void play(const Link& link, bool on) {
  const auto speaker = DarodDeviceAs<DarodLocalSpeaker>(link.to);
  on ? DarodDeviceAddToLocalSpeaker(link.from, speaker, isAskedFor)
     : DarodDeviceRemoveFromLocalSpeaker(link.from, speaker);
}

template <bool isAskedFor>
void show(const Link& link, bool on) {
  const auto renderer = DarodDeviceAs<DarodLocalRenderer>(link.to);
  on ? DarodDeviceAddToLocalRenderer(link.from, renderer, isAskedFor)
     : DarodDeviceRemoveFromLocalRenderer(link.from, renderer);
}

void giveTile(const Link& link, bool on) {
  auto& renderer = *DarodDeviceAs<DarodLocalRenderer>(link.to);
  on ? DarodLocalRendererAddParticipantIfAudioTiles(renderer, *link.participant)
     : DarodLocalRendererRemoveParticipant(renderer, DarodParticipantGetId(*link.participant));
}

/// A moderator's pause withdraws a camera, unless that is a share, and marks every microphone: it stops all sound.
void followPause(const Link& link) {
  // A virtual video source matches neither branch, as its link ends in a renderer, so a pause
  // changes nothing for it here.
  if (const auto camera = DarodDeviceAs<DarodLocalCamera>(link.from)) {
    const auto sink = DarodRemoteRendererGetSink(DarodDeviceAs<DarodRemoteRenderer>(link.to));
    // The state is read when the queued call runs, not when the listener fired. If a pause and a
    // resume both come before that, both calls find the sink not paused and resume.
    if (!sink->isPaused()) {
      DarodLocalCameraResumeRemoteRenderer(*camera, *sink);
    } else if (!link.asContent) {
      DarodLocalCameraPauseRemoteRenderer(*camera, *sink);
    }
  } else if (const auto speaker = DarodDeviceAs<DarodRemoteSpeaker>(link.to)) {
    const auto sink = DarodRemoteSpeakerGetSink(speaker);
    if (const auto microphone = DarodDeviceAs<DarodLocalMicrophone>(link.from)) {
      sink->isPaused() ? DarodLocalMicrophonePauseRemoteSpeaker(*microphone, *sink)
                       : DarodLocalMicrophoneResumeRemoteSpeaker(*microphone, *sink);
    } else if (!sink->isPaused()) {
      // A virtual source has no resume, and a stream made during the pause stays paused. So its stream is made anew.
      sendSound(link, false);
      sendSound(link, true);
    }
  }
}

// Ignores `asContent`: a local camera that is sent as a share is held back in the lobby too.
bool isCamera(const DarodDevice& device) {
  if (const auto source = DarodDeviceAs<DarodVirtualVideoSource>(device))
    return DarodVirtualVideoSourceGetType(*source) == DarodVirtualVideoSourceType::Camera;
  return DarodDeviceGetType(device) == Type::LocalCamera;
}

// The order is that of making. For a selection of microphone and speaker, with a destination and
// two remote microphones, a meeting gives four links: sound, echo and two of `play<false>`. A call
// gives three, without echo and with `play<true>`.
std::vector<Link> linksOf(const Situation& now) {
  std::vector<Link> links;
  if (now.closed) return links;
  for (const auto& selected : now.selection) {
    const DarodDevice& device = selected.device;
    if (DarodDeviceGetVideoSource(device)) {
      if (now.renderer && !(now.lobby && isCamera(device)))
        links.emplace_back(sendPictures, device, now.renderer, selected.asContent);
    } else if (DarodDeviceGetAudioSource(device)) {
      if (now.speaker) links.emplace_back(sendSound, device, now.speaker, selected.asContent);
    } else if (DarodDeviceGetType(device) == Type::LocalSpeaker) {
      for (const auto& other : now.selection)
        if (now.isMeeting && DarodDeviceGetType(other.device) == Type::LocalMicrophone && !other.asContent)
          links.emplace_back(cancelEcho, other.device, device);
      for (const auto& remote : now.remoteDevices)
        if (DarodDeviceGetType(remote) == Type::RemoteMicrophone)
          links.emplace_back(now.isMeeting ? play<false> : play<true>, remote, device);
    } else if (DarodDeviceGetType(device) == Type::LocalRenderer && !now.lobby) {
      // Tiles precede pictures, so within one change a participant's tile is added first and, as
      // undoing runs in reverse, goes last.
      for (const auto& participant : now.participants)
        links.emplace_back(giveTile, DarodDevice(), device, false, participant);
      for (const auto& remote : now.remoteDevices)
        if (DarodDeviceGetRemoteVideo(remote))
          links.emplace_back(now.isMeeting ? show<false> : show<true>, remote, device);
    }
  }
  return links;
}

bool has(const auto& list, const auto& item) { return std::ranges::find(list, item) != list.end(); }

}  // namespace

struct DarodAttachments : std::enable_shared_from_this<DarodAttachments> {
  explicit DarodAttachments(bool isMeeting) : situation{isMeeting} {}

  // Queued calls hold a reference to the attachments, so none is waiting now.
  ~DarodAttachments() {
    // Called directly, because `shared_from_this` would throw in a destructor and so nothing can
    // be queued through `change`.
    for (; !links.empty(); links.pop_back()) links.back().set(links.back(), false);
  }

  void change(const std::function<void(Situation&)>& how) {
    Situation before;  // destroyed after unlocking: it may have last references
    const ZarNotifier::Lock guard(notifier, lock);
    before = situation;
    how(situation);
    logDestination(before.renderer, situation.renderer);
    logDestination(before.speaker, situation.speaker);
    auto wanted = linksOf(situation);
    // With links A, B and wanted B, C this queues A off, then C on, and leaves B alone. Undoing
    // comes first so that a link that differs just in its flag does not remove what its successor
    // has attached.
    for (auto link = links.rbegin(); link != links.rend(); ++link)
      if (!has(wanted, *link)) notifier.post([self = shared_from_this(), link = *link] { link.set(link, false); });
    for (const auto& link : wanted)
      if (!has(links, link)) notifier.post([self = shared_from_this(), link] { link.set(link, true); });
    // Recorded even if the queued calls have yet to run: the next change compares with what the
    // queue will lead to.
    links = std::move(wanted);
  }

  /// Under the lock.
  template <class FarEnd>
  void logDestination(const std::shared_ptr<FarEnd>& before, const std::shared_ptr<FarEnd>& now) {
    if (before == now) return;
    notifier.post([before, now] {
      if (before) DarodFarEndLogAttached(DarodFarEndOf(*before), false);
      if (now) DarodFarEndLogAttached(DarodFarEndOf(*now), true);
    });
  }

  // The listener holds a weak reference, since the situation owns the far end and a strong one
  // would close a cycle.
  void watchPause(DarodFarEnd& farEnd, Link::Kind kind) {
    DarodFarEndSetPauseListener(farEnd, [weak = weak_from_this(), kind] {
      const auto self = weak.lock();
      if (!self) return;
      const ZarNotifier::Lock guard(self->notifier, self->lock);
      // `links` and the queue change under one lock, so this call is queued after the making of
      // its link and before a later undoing.
      for (const auto& link : self->links)
        if (link.set == kind) self->notifier.post([self, link] { followPause(link); });
    });
  }

  std::mutex lock;
  ZarNotifier notifier;
  Situation situation;
  std::vector<Link> links;
};

std::shared_ptr<DarodAttachments> DarodAttachmentsConstruct(bool isMeeting) {
  return std::make_shared<DarodAttachments>(isMeeting);
}

void DarodAttachmentsSetSelection(DarodAttachments& attachments, DarodSelectedDevices selection) {
  attachments.change([&](Situation& now) { now.selection = std::move(selection); });
}

void DarodAttachmentsSetDestination(DarodAttachments& attachments, std::shared_ptr<DarodRemoteRenderer> renderer,
                                    std::shared_ptr<DarodRemoteSpeaker> speaker) {
  // Must precede `change`, which moves the pointers away. The listener is then in place when the
  // new links are listed, so a pause from then on finds them.
  if (renderer) attachments.watchPause(DarodFarEndOf(*renderer), sendPictures);
  if (speaker) attachments.watchPause(DarodFarEndOf(*speaker), sendSound);
  attachments.change([&](Situation& now) {
    now.renderer = std::move(renderer);
    now.speaker = std::move(speaker);
  });
}

void DarodAttachmentsSetLobby(DarodAttachments& attachments, bool lobby) {
  // Leaving the lobby adds cameras, tiles and remote pictures; sound links are the same in and out
  // of it.
  attachments.change([&](Situation& now) { now.lobby = lobby; });
}

void DarodAttachmentsOnRemoteDeviceEvent(DarodAttachments& attachments, const DarodDevice& device,
                                         DarodDeviceState state) {
  if (state != DarodDeviceState::Added && state != DarodDeviceState::Removed) return;
  attachments.change([&](Situation& now) {
    // Erased first even when adding, so a repeated `Added` leaves one entry. Two entries would
    // yield two equal links, and both would be made.
    std::erase(now.remoteDevices, device);
    if (state == DarodDeviceState::Added) now.remoteDevices.push_back(device);
  });
}

void DarodAttachmentsSetParticipantPresent(DarodAttachments& attachments,
                                           const std::shared_ptr<DarodParticipant>& participant, bool present) {
  attachments.change([&](Situation& now) {
    std::erase(now.participants, participant);
    if (present) now.participants.push_back(participant);
  });
}

std::vector<std::shared_ptr<DarodLocalRenderer>> DarodAttachmentsGetRenderers(DarodAttachments& attachments) {
  std::vector<std::shared_ptr<DarodLocalRenderer>> renderers;
  const std::lock_guard guard(attachments.lock);
  // Goes by the selection, not the links, so renderers are returned in the lobby too, where
  // nothing is linked to them.
  for (const auto& selected : attachments.situation.selection)
    if (auto renderer = DarodDeviceAs<DarodLocalRenderer>(selected.device)) renderers.push_back(std::move(renderer));
  return renderers;
}

void DarodAttachmentsClose(DarodAttachments& attachments) {
  // Resets the rest as well, which drops the references to devices and far ends. No setter clears
  // `closed`, so later calls change the situation but yield no links.
  attachments.change([](Situation& now) { now = {.closed = true}; });
}
