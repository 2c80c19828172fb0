// A stream that stands on another one: TLS, a web proxy's tunnel, a relay's. What they share is here: the connection
// queues what is sent until it is open, gives up opening after 20 s (10 s for a peer that came in, or sooner for want
// of room), and reports one outcome. A kind of layer adds only its protocol, as three steps without threads or sockets.
#pragma once

#include <cstddef>
#include <functional>
#include <limits>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/timer/clock.h"
#include "base/zarlog/log.h"
#include "base/zarnet/transport.h"

struct ZarLayerStep {
  std::string_view upward{};  ///< for the receiver; stays valid until the layer's next `received`
  bool opens = false;         ///< the connection is open from here on
  int failure = 0;            ///< if not 0 it ends with this status, after `upward`
  bool redials = false;       ///< before it is open: drop the connection below and `begin` again on a new one
  bool hasMore = false;       ///< `received` is called again, with nothing, for the next piece
};

/// The protocol of one connection. Its steps run under the connection's lock, so that bytes reach `below` in the order
/// in which they were made.
class ZarLayer {
 public:
  virtual ~ZarLayer() = default;

  /// The connection below is open.
  virtual ZarLayerStep begin(ZarConnection& below) = 0;
  virtual ZarLayerStep received(ZarConnection& below, std::string_view data) = 0;
  /// Only once it is open. Anything but 0 is the status with which the connection ends: a stream must have no hole.
  virtual int send(ZarConnection& below, std::span<const std::string_view> parts) = 0;
};

/// What a layer makes of one socket.
struct ZarLayerSocketPlan {
  /// If not 0, every connection fails with it and the socket doesn't listen.
  int failure = 0;
  std::shared_ptr<const ZarTransportSettings> lowerSettings{};  ///< for the local address below
  /// Where every connection below goes; without a host, to the remote address itself.
  ZarTransportAddress via{};
  std::function<std::unique_ptr<ZarLayer>(const ZarTransportAddress& remote)> outgoing{};
  /// Without it, the bytes of peers that come in pass unchanged. Such a peer is handed on when its layer has opened.
  std::function<std::unique_ptr<ZarLayer>()> incoming{};
};

struct ZarLayerKind {
  std::string name;    ///< of the transport
  const char* plugIn;  ///< what its `plugInName` begins with
  ZarLogCategory& log;
  const char* title;  ///< what log lines call it: "TLS" for "TLS connection %p"
  std::function<ZarLayerSocketPlan(const ZarTransportAddress& local)> plan;
  std::size_t largestPiece = std::numeric_limits<std::size_t>::max();  ///< that a receiver is given at once
  bool keepsMessages = false;  ///< each send and each `upward` is one; for connections that go out
  bool isSecure = false;       ///< all that it carries is protected up to the peer, as by TLS
};

/// Without a clock it takes the process's.
std::shared_ptr<ZarTransport> ZarLayerTransportConstruct(ZarLayerKind kind, std::shared_ptr<ZarTransport> lower,
                                                         std::shared_ptr<ovra5::Clock> clock);

/// Whether the topmost layer of a connection is secure; false for one that has none.
bool ZarLayerIsSecure(const ZarConnection& connection);

/// Shows the layers of a connection, each under its lock, from the top down. Does nothing for one that has none.
void ZarLayerInspect(const ZarConnection& connection, const std::function<void(const ZarLayer&)>& inspect);
