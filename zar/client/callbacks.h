// What calls and rooms alike tell their owner.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/client/localsource.h"
#include "zar/client/remoteparticipant.h"
#include "zar/client/resourcemanager/resourcemanager.h"
#include "zar/mediapayload/connection/localconnection.h"

/// Which of the two has been silent for 30 seconds.
enum class ZarWatchdogKind { Membership, Session };

/// Any may be empty. None is called with a lock held, and each may call back in. They are given once, at the
/// construction, and should hold their owner weakly.
struct ZarMediaCallbacks {
  using Participant = const std::shared_ptr<ZarRemoteParticipant>&;
  using RemoteSource = const std::shared_ptr<ZarRemoteSource>&;
  using LocalSource = const std::shared_ptr<ZarLocalSource>&;

  // These come one after another, as do the callbacks that a call or room adds. Whatever was added is removed, in
  // the reverse order: sources before their participant, participants before the end of the call or room.
  std::function<void(Participant)> participantAdded{}, participantRemoved{};
  std::function<void(RemoteSource)> remoteSourceAdded{}, remoteSourceUpdated{}, remoteSourceRemoved{};
  std::function<void(ZarWatchdogKind)> watchdogExpired{};

  // These come on the threads of the network, the codecs and the timers, also at the same time.
  std::function<void(RemoteSource, const ZarMediaFrame&)> mediaReceived{};
  std::function<void(LocalSource, const std::optional<ZarShowRequest>&)> sourceShow{};
  std::function<void(LocalSource)> sourceHide{};
  /// An index into the codecs; one beyond them, or no callback, means the first.
  std::function<std::size_t(LocalSource, const std::vector<std::shared_ptr<const ZarCodec>>&)> selectCodec{};
  std::function<void(LocalSource, const std::shared_ptr<ZarEncoder>&)> encoderCreated{}, encoderDestroyed{};
  std::function<void(RemoteSource, const ZarCodec&)> decoderCreated{}, decoderDestroyed{};
  /// For want of bandwidth.
  std::function<void(const std::string& sourceName, bool paused)> encoderPaused{};
  std::function<void(const ZarTransportError&)> transportError{};
  ZarResourceManagerCallbacks resources{};
};
