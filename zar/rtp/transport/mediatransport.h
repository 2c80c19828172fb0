// Carries the RTP and RTCP packets of one media connection: ICE finds the way, SRTP protects them.
//
//   start(local addresses, key) … gathered -> local() goes to the far end -> connect(its end) … connected -> send
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes/bytes.h"
#include "base/timer/clock.h"
#include "zar/ice/localaddress.h"
#include "zar/records/media/candidate.h"

/// Any thread may call any operation, also from an event. Dropping the last reference stops it.
class ZarMediaTransport {
 public:
  /// They come with no lock held, and possibly before the operation that caused them has returned. Any may be empty.
  struct Events {
    std::function<void(bool ok)> gathered{};   ///< false when no address gave a candidate
    std::function<void(bool ok)> connected{};  ///< false when no path answered within ten seconds
    /// In clear and authenticated, valid during the call. `arrival` is the clock's time when it was read, and `seen`
    /// when it had reached this computer, if that is known.
    std::function<void(ZarByteView packet, ovra5::Clock::Time arrival, std::optional<ovra5::Clock::Time> seen)> rtp{};
    std::function<void(ZarByteView packet, ovra5::Clock::Time arrival)> rtcp{};
    std::function<void(int error)> failed{};  ///< the path in use broke, as when its relay is lost
    std::function<void()> alive{};            ///< ICE has had an answer on the path in use; every few seconds
  };

  /// Pending: the event follows, once, unless a newer call of the same operation or `stop` overtakes it.
  enum class Result { Refused, Done, Pending };

  virtual ~ZarMediaTransport() = default;

  /// Gathers candidates, for five seconds at most; an address that fails doesn't fail the others. `key` is the one we
  /// send with; without one the media is plain. Called again it restarts ICE with new credentials, and media keeps its
  /// path and its key until the next `connect`.
  virtual Result start(const std::vector<ZarLocalAddress>& addresses, std::optional<ZarSrtpKey> key) = 0;

  virtual ZarMediaEnd local() const = 0;

  /// With the credentials and the key of the last call it only takes up what is new among the addresses, and is Done,
  /// or still Pending. Refused before the gathering has ended, when only one of the ends has a key, and for an unknown
  /// suite. Where either end has no ICE, media goes to the first candidate.
  virtual Result connect(const ZarMediaEnd& remote, bool controlling) = 0;

  /// Never wait. False while there is no checked path, and when the packet didn't leave.
  virtual bool sendRtp(ZarByteView packet) = 0;
  virtual bool sendRtcp(ZarByteView packet) = 0;
  /// Lets go, in time, of what is kept for an SSRC that was sent.
  virtual void endStream(std::uint32_t ssrc) = 0;

  /// Cheap when the value is the one in force.
  virtual void setDscp(int value) = 0;
  /// Enlarges the buffers of the sockets that are open to at least these sizes.
  virtual void ensureBuffers(std::size_t receive, std::size_t send) = 0;

  /// Component 0 is RTP, 1 is RTCP; when they share a port they share the path. Nothing until it is connected.
  virtual std::optional<ZarMediaPath> path(int component) const = 0;

  /// For good. No event begins afterwards; one that runs on another thread is waited for, two seconds at most.
  virtual void stop() = 0;
};

struct ZarMediaTransportOptions {
  std::shared_ptr<ovra5::Clock> clock{};
  std::string label{};  ///< begins its log lines
  bool ice = true;
  bool rtcpMux = true;
  std::string stunServer{};  ///< "host" or "host:port"; empty for none
};

/// Null when the STUN server's name can't be read.
std::shared_ptr<ZarMediaTransport> ZarMediaTransportConstruct(ZarMediaTransportOptions options,
                                                              ZarMediaTransport::Events events);
