// The media router's three subjects: its clients (mediarouter.cpp), who gets what (routing.cpp), and the packets
// (forwarding.cpp).
//
// One lock guards everything. Connections may be used under it, since sending never calls back; they are started,
// connected and stopped outside.
#pragma once

#include <condition_variable>
#include <list>
#include <map>
#include <mutex>

#include "base/zartask/notifier.h"
#include "base/zartimer/timer.h"
#include "loopback/router/media/mediarouter.h"
#include "zar/client/loudestspeaker.h"
#include "zar/client/mediaclock.h"
#include "zar/mediapayload/connection/mediaconnection.h"
#include "zar/mediapayload/connection/streamrepair.h"
#include "zar/rtp/sequencewindow.h"

namespace loopback {

struct MediaClient;

/// One source, as one other client gets it.
struct Subscription {
  SourceWish wish{};
  bool wanted = false;
  /// The first sequence number that is forwarded. Nothing after a packet was left out, until one comes with which a
  /// decoder can begin.
  std::optional<std::int64_t> from{};
  std::int64_t shift = 0;                     ///< from the source's numbers to the receiver's
  std::optional<std::int64_t> highestSent{};  ///< in the receiver's numbers
  std::uint16_t rtxSequence = 0;
  std::map<std::int64_t, ovra5::Clock::Time> resent{};  ///< the source's numbers that may still be on their way again
};

struct RoutedSource {
  struct Packet {
    ZarRtpPacket rtp;
    std::optional<ZarRtpAudioEnergy> energy;
    std::shared_ptr<const ZarCodec> codec;
    ovra5::Clock::Time arrival;
  };

  /// What its sender was told last.
  struct Show {
    ZarShowMessage message{};
    std::uint8_t sequence = 0;
    bool acknowledged = true;
    std::optional<ovra5::Clock::Time> sent{};
  };

  RoutedSource(MediaClient& sender, const ZarSourceDescription& offered, ZarSourceStream routed);

  bool isVideo() const { return ZarSourceTypeGetMediaKind(offered.type) == ZarMediaKind::Video; }
  ZarSourceDescription published() const;

  MediaClient& sender;
  ZarSourceDescription offered;
  const ZarSourceStream routed;
  std::map<MediaClient*, Subscription> subscriptions;

  ZarStreamRepair repair;
  ZarMediaClock clock;
  ZarSequenceWindow<std::optional<Packet>> history;
  std::map<std::int64_t, ovra5::Clock::Time> missing;  // what its sender is asked for, and since when
  ZarRateWindow bitRate;                               // of what is forwarded
  Show show;
  std::optional<ovra5::Clock::Time> intraAsked;
  double level = -127;  // smoothed, in dBFS
  ovra5::Clock::Time heard;
};

struct MediaClient {
  /// Of the source's own type, or else the first.
  ZarMediaConnection& connectionFor(ZarSourceType type) const;

  std::string address;
  std::shared_ptr<ZarAba> aba;
  std::vector<std::shared_ptr<ZarMediaConnection>> connections;  // never empty, and never changed

  std::size_t gathering = 0;  // connections
  std::optional<std::string> conference;
  std::uint32_t bandwidth = 0;
  std::list<RoutedSource> sources;
  std::uint32_t audioCount = 3;
  std::map<std::uint32_t, ZarShowRequest> generations;  // those that are on
  ZarLoudestSpeakerRun run;
  MediaCounts counts;
  std::vector<std::string> selection;  // as it was told
};

struct MediaRouter::State : std::enable_shared_from_this<State> {
  explicit State(MediaRouterSettings settings) : settings(std::move(settings)) {}

  ovra5::Clock::Time now() const { return settings.environment.clock->now(); }

  // All of these are called under the lock.

  MediaClient* find(const std::string& address);
  /// The members of its conference without it, the latest loudest first.
  std::vector<MediaClient*> othersOf(const MediaClient& client) const;
  /// A source of somebody else in its conference, by the router's primary SSRC.
  RoutedSource* findRouted(const MediaClient& receiver, std::uint32_t ssrc);

  /// Decides anew who gets what, and tells the senders and the owner what has changed. Only the tick stops a picture
  /// that nobody wants: a viewer changes its size by hiding and showing it, which shouldn't cost a key frame.
  void route(bool stopsUnseen = false);
  void findLoudest();
  void unsubscribe(RoutedSource& source, MediaClient& receiver);

  void receiveRtp(MediaClient& client, ZarMediaConnection& connection, const ZarReceivedPacket& received);
  void receiveRtcp(MediaClient& client, const ZarRtcpSubpacket& subpacket);
  /// Requests within half a second share one FIR.
  void askForIntra(RoutedSource& source);
  void expireRequests(RoutedSource& source);

  const MediaRouterSettings settings;
  std::shared_ptr<ZarTimer> timer;
  ZarNotifier events;

  std::mutex lock;
  std::condition_variable gathered;
  std::list<std::shared_ptr<MediaClient>> clients;  // the latest loudest first, then in the order of their coming
  /// Far above those that clients count for themselves, and above the router's own, 1.
  std::uint32_t nextSsrc = 0x10000;
};

}  // namespace loopback
