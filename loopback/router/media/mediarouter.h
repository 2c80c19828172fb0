// A router's media: it takes the sources of its clients and forwards their packets to the others of their conference,
// as those ask. It decodes nothing, and has no signalling: its owner carries offers, requests and events.
//
//   answer(address, offer) … enter(address, conference) … show, selectAudio, showSelected … leave -> close
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "loopback/router/media/wishes.h"
#include "zar/ice/localaddress.h"
#include "zar/mediapayload/connection/environment.h"
#include "zar/records/media/capabilities.h"
#include "zar/rtp/packet.h"

namespace loopback {

/// Either may be empty. They come one at a time and in order, without a lock, and may call the router.
struct MediaRouterEvents {
  /// A client's sources as the roster is to list them, under the router's ids and SSRCs.
  std::function<void(const std::string& address, const std::vector<ZarSourceDescription>&)> sources{};
  /// The others of its conference; whoever was the loudest last comes first.
  std::function<void(const std::string& address, const std::vector<std::string>& selected)> selection{};
};

struct MediaRouterSettings {
  ZarMediaEnvironment environment{};         ///< its clock is required
  std::vector<ZarLocalAddress> addresses{};  ///< each connection of each client takes a port on these
  MediaRouterEvents events{};
  /// Which of the offered codecs it answers with, "rtx" and "ulpfec" among them. Without it, all.
  std::function<bool(const ZarCodec&)> takesCodec{};
  std::uint32_t bandwidth = 100'000'000;  ///< the most that a client may send
};

/// The RTP packets of one client, repairs among them, and the bytes of their payloads.
struct MediaCounts {
  struct Flow {
    std::uint64_t packets = 0, bytes = 0;
  };
  std::map<ZarSourceType, Flow> received, sent;  ///< by the router
};

/// Any thread may call. A client is known by its address; an operation for an unknown one does nothing.
class MediaRouter {
 public:
  explicit MediaRouter(MediaRouterSettings settings);
  /// Nobody is told. Waits for an event that is running.
  ~MediaRouter();

  /// The first offer makes the client, and is answered with the codecs that all present clients decode. Later ones
  /// change its sources, and get the same connections again. Nothing when those can't be made.
  std::optional<ZarSessionCapabilities> answer(const std::string& address, const ZarSessionCapabilities& offer);

  /// Only within a conference does a client send and receive.
  void enter(const std::string& address, const std::string& conference);
  void leave(const std::string& address);
  /// Ends its connections too, and forgets it.
  void close(const std::string& address);

  /// `sourceId` is the roster's.
  void show(const std::string& address, const std::string& sourceId, const SourceWish& wish);
  /// How many of the loudest microphones it hears; 3 until it says.
  void selectAudio(const std::string& address, std::uint32_t count);
  /// The first camera of whoever has this place in its selection.
  void showSelected(const std::string& address, std::uint32_t generation, bool on,
                    const std::optional<ZarShowRequest>& request = {});

  MediaCounts counts(const std::string& address) const;

  /// As if this client had sent it, in this codec, from its first source of this type. Its number counts from the
  /// newest of that source.
  void forge(const std::string& address, ZarSourceType type, const ZarCodec& codec, ZarRtpPacket packet);

  struct State;

 private:
  const std::shared_ptr<State> state_;
};

}  // namespace loopback
