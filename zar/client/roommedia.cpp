#include "zar/client/clientroom_impl.h"

using State = ZarRoomMediaState;

std::optional<std::vector<ZarRoom::Action>> ZarRoom::step(const Cause& cause) {
  const auto taken = ZarRoomMediaStepOn(media_, cause.event);
  if (!taken) return std::nullopt;
  media_ = taken->next;

  const auto end = [this](auto report) {
    ++attempt_;
    ZarWatchdogStop(*sessionWatchdog_);
    queue([this, report] {
      resetMedia();
      react({Event::ResetDone});
      report();
    });
  };
  const auto fail = [&](ZarRoomMediaFailReason reason) {
    end([this, reason] { ZarClientReport("MediaEnableFailed", callbacks_->mediaEnableFailed, reason); });
  };
  const auto disable = [&](ZarRoomMediaDisableReason reason) {
    end([this, reason] { ZarClientReport("MediaDisabled", callbacks_->mediaDisabled, reason); });
  };

  std::vector<Action> requests;
  for (const Action action : taken->actions) {
    switch (action) {
      case Action::ReportReflector:
        queue([this, context = *cause.reflector] {
          ZarClientReport("ReflectorAcquired", callbacks_->reflectorAcquired, context);
        });
        break;
      case Action::ReportEnabled:
        ZarWatchdogStart(*sessionWatchdog_);
        // The router's signalling resets this watchdog, and has only just begun. That counts as its first word.
        ZarWatchdogStart(*membershipWatchdog_);
        peerAlive();
        queue([this] {
          mediaAnnounced_ = true;
          ZarClientReport("MediaEnabled", callbacks_->mediaEnabled);
        });
        break;
      case Action::EndSilently:
        end([] {});
        break;
      case Action::EndAsFailed:
        fail(cause.failed);
        break;
      case Action::EndAsFailedByIce:
        fail(ZarRoomMediaFailReason::MediaConnectionLost);
        break;
      case Action::EndAsDisabled:
        disable(cause.disabled);
        break;
      case Action::EndAsDisabledByIce:
        disable(ZarRoomMediaDisableReason::MediaConnectionLost);
        break;
      default:
        requests.push_back(action);
    }
  }
  return requests;
}

bool ZarRoom::perform(Action request, const std::vector<ZarLocalConnection>& connections) {
  switch (request) {
    case Action::AskForReflector:
      return membership->getReflector();
    case Action::Gather:
      return prepareMedia(connections);
    case Action::StartMedia:
      return offerCapabilities([this](const auto& capabilities) { return membership->startMedia(capabilities); });
    default:
      return membership->stopMedia();
  }
}

bool ZarRoom::request(Event event, const std::vector<ZarLocalConnection>& connections) {
  std::unique_lock guard(lock_);
  const ZarRoomMedia before = media_;
  const std::uint64_t attempt = attempt_;
  const auto requests = terminated_ ? std::nullopt : step({event});
  const State entered = media_.state;
  guard.unlock();
  if (!requests) {
    if (event == Event::GetReflector)
      ZAR_LOG(ZarClientLog, Error,
              "will not proceed, expect mediaState Disabled, actual %s, expect reflectorState Idle, actual %s",
              ZarRoomMediaStateGetName(before.state), ZarRoomMediaGetReflectorStateName(before));
    return false;
  }

  for (auto made = requests->begin(); made != requests->end(); ++made) {
    guard.lock();
    const bool ended = attempt != attempt_;
    guard.unlock();
    if (ended) break;
    if (perform(*made, connections)) continue;

    // The earlier requests go on. The refused one and those behind it were never begun, so their states are undone.
    guard.lock();
    if (attempt != attempt_) return false;
    if (media_.state == entered) media_.state = before.state;
    for (; made != requests->end(); ++made) {
      if (*made == Action::AskForReflector) media_.reflector = ZarRoomPreparation::Idle;
      if (*made == Action::Gather) media_.gathering = ZarRoomPreparation::Idle;
    }
    return false;
  }
  return true;
}

void ZarRoom::react(const Cause& cause) {
  std::unique_lock guard(lock_);
  const auto requests = step(cause).value_or(std::vector<Action>{});
  const std::uint64_t attempt = attempt_;
  guard.unlock();

  // Nobody waits for the answer to these, so a refusal ends the attempt.
  for (const Action request : requests) {
    if (perform(request, {})) continue;
    guard.lock();
    if (attempt == attempt_) step({Event::EnableFailed});
    guard.unlock();
  }
  work_.flush();
}

void ZarRoom::resetMedia() {
  mediaAnnounced_ = false;
  earlyEntries_.clear();
  for (auto peer = peers_.rbegin(); peer != peers_.rend(); ++peer) clearSources(*peer);
  ZarClientMediaSessionDisconnect(session());
}

void ZarRoom::reflectorAcquired(const ZarReflectorContext& context) {
  react({.event = Event::ReflectorAcquired, .reflector = &context});
}

void ZarRoom::mediaEnabled() {
  const auto identity = membership->remoteIdentity();
  ZarClientMediaSessionSetIsRemoteViverOvevidevid(
      session(), std::ranges::find(identity, ZarNameValuePair{"ViverOvevidevid", "2.0"}) != identity.end());
  const ZarNotifier::Lock guard(work_, lock_);
  if (joined_) step({Event::Enabled});
}

void ZarRoom::mediaEnableFailed(ZarRoomMediaFailReason reason) {
  const ZarNotifier::Lock guard(work_, lock_);
  const ZarRoomMedia before = media_;
  if (step({.event = Event::EnableFailed, .failed = reason}))
    ZAR_LOG(ZarClientLog, Debug, "mediaState: %s, getReflectorState: %s, mediaConnectionState: %s",
            ZarRoomMediaStateGetName(before.state), ZarRoomMediaGetReflectorStateName(before),
            ZarRoomMediaGetGatheringStateName(before));
  else if (before.state == State::Disabled)
    ZAR_LOG(ZarClientLog, Debug, "getReflectorState and mediaConnectionState are Idle, mediaState remains as Disabled");
  else
    ZAR_LOG(ZarClientLog, Error, "Unexpected mediaState: %d", static_cast<int>(before.state));
}

void ZarRoom::mediaDisabled(ZarRoomMediaDisableReason reason) { react({.event = Event::Disabled, .disabled = reason}); }

void ZarRoom::gathered() {
  // After new local addresses, the far end needs the new candidates.
  publishCapabilities();
  react({Event::Gathered});
}

void ZarRoom::pathNotFound() { react({Event::IceFailed}); }

bool ZarRoom::isPublishing() const { return media_.state == State::Enabling || media_.state == State::Enabled; }

void ZarRoom::sendCapabilities(const ZarSessionCapabilities& capabilities) {
  membership->setLocalCapabilities(capabilities);
}

void ZarRoom::capabilitiesWanted() {
  offerCapabilities([this](const auto& capabilities) { return membership->setLocalCapabilities(capabilities); });
}

void ZarRoom::remoteCapabilities(const ZarSessionCapabilities& capabilities) {
  if (const std::lock_guard guard(lock_); !isPublishing()) return;
  applyRemoteCapabilities(capabilities);
}

bool ZarRoomGetReflector(ZarRoom& room) { return room.request(ZarRoomMediaEvent::GetReflector); }

bool ZarRoomStartGathering(ZarRoom& room, const std::vector<ZarLocalConnection>& connections) {
  return room.request(ZarRoomMediaEvent::StartGathering, connections);
}

bool ZarRoomEnableMedia(ZarRoom& room, const std::vector<ZarLocalConnection>& connections) {
  return room.request(ZarRoomMediaEvent::Enable, connections);
}

bool ZarRoomDisableMedia(ZarRoom& room) { return room.request(ZarRoomMediaEvent::Disable); }
