#pragma once

#include <atomic>
#include <mutex>

#include "zar/mediapayload/connection/log.h"
#include "zar/mediapayload/connection/mediaconnection.h"
#include "zar/mediapayload/connection/payloadtypes.h"

struct ZarMediaConnection : std::enable_shared_from_this<ZarMediaConnection> {
  /// What a packet needs to know of one end's description.
  struct End {
    std::shared_ptr<const ZarMediaConnectionDescription> description{};
    ZarRtpExtensionIds extensionIds{};

    std::uint32_t clockRateOf(std::uint8_t payloadType) const;
  };

  ~ZarMediaConnection();

  End localEnd() const;
  End remoteEnd() const;

  /// An answer that has come too early: the transport takes none before it has its own candidates.
  struct EarlyAnswer {
    ZarMediaEnd end;
    bool controlling;
  };

  void receiveRtp(ZarByteView datagram, ovra5::Clock::Time arrival, std::optional<ovra5::Clock::Time> seen);
  void receiveRtcp(ZarByteView datagram, ovra5::Clock::Time arrival);
  /// Gives `sent` back.
  bool noteSending(bool sent, bool isRtcp);

  // These never change.
  std::uint32_t id = 0;
  ZarMediaType mediaType = ZarMediaType::Audio;
  std::string label, cname, displayName;
  std::shared_ptr<ovra5::Clock> clock;
  std::shared_ptr<ZarAba> aba;
  std::shared_ptr<ZarRateTracker> sessionReceiveRate;
  ZarMediaConnectionEvents events;
  std::optional<ZarSrtpKey> key;
  std::shared_ptr<ZarMediaTransport> transport;
  std::shared_ptr<ZarRtcpSession> rtcp;

  ZarRateTracker sendRate, receiveRate;
  std::atomic<bool> connected = false, enabled = false, stopped = false;
  std::atomic<bool> rtpFailing = false, rtcpFailing = false;
  std::atomic<bool> gathering = false, checking = false;

  mutable std::mutex lock;
  End local, remote;
  std::optional<EarlyAnswer> earlyAnswer;
  std::vector<ZarLocalAddress> addresses;
  ZarPayloadTypeManager payloadTypes;
  ZarQos qos;
};
