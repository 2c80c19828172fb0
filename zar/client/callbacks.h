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
#include "zar/mediapayload/connection/mediaconnection.h"

/// Which of the two has been silent for too long.
enum class ZarWatchdogKind { Membership, Session };

enum class ZarConnectionEvent { Gathered, Connected, NotConnected };

/// Where an owner may step in. They come like the second half of the callbacks below, some with every packet, and any
/// may be empty.
struct ZarMediaHooks {
  // These are asked first. True: the owner has dealt with it, and nothing else happens.
  std::function<bool(const ZarReceivedPacket&)> rtpReceived{};
  std::function<bool(const ZarSourceDescription&, std::uint16_t sequence)> nackReceived{};
  std::function<bool(const ZarSourceDescription&)> firReceived{};
  /// A remote source's decoder needs a whole picture. True: the owner asks the far end for it.
  std::function<bool(const ZarSourceDescription&)> firRequested{};
  /// A packet has an SSRC of no known source. True: by now there is one.
  std::function<bool(std::uint32_t ssrc, std::uint8_t payloadType)> unknownSource{};

  std::function<void(std::uint32_t connectionId, ZarConnectionEvent)> connectionEvent{};
  /// The estimates: `sendBandwidth` comes with each report of the far end, `receiveBandwidth` with each packet that
  /// tells its time. Nothing while unknown.
  std::function<void(std::optional<std::uint32_t> bitsPerSecond)> sendBandwidth{}, receiveBandwidth{};
  /// Handed to the network or to its queue; retransmissions and error correction too.
  std::function<void(const ZarSourceDescription&, const ZarRtpPacket&)> packetSent{};
  /// No longer part of the session.
  std::function<void(const ZarSourceDescription&)> senderEnded{}, receiverEnded{};
};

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
  /// This computer's interfaces have changed, or a path has broken: whoever gave the connections their addresses should
  /// set others. Without it the endpoint's are taken.
  std::function<void()> networkChanged{};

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
  ZarMediaHooks hooks{};
};
