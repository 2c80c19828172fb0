// What a call and a room have in common: a media session with its watchdog, the local sources that are shared in it,
// and the announcing of participants and their sources.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/zartask/notifier.h"
#include "platform/network/addresswatch.h"
#include "zar/client/notice.h"
#include "zar/client/report.h"
#include "zar/client/sessioncontrol.h"
#include "zar/client/usermediaendpoint_impl.h"
#include "zar/records/media/capabilities.h"

class ZarMediaOwner : public ZarLocalSourceListener,
                      public ZarRemoteSourceListener,
                      public ZarMediaSessionListener,
                      public ZarNetworkListener,
                      public std::enable_shared_from_this<ZarMediaOwner> {
 public:
  enum class Kind { Call, Room };

  /// A participant, with what has been announced of it. Only ordered work touches the notices.
  struct Peer {
    std::shared_ptr<ZarRemoteParticipant> participant{};
    ZarNotice added{}, media{};
    std::vector<std::pair<std::shared_ptr<ZarRemoteSource>, ZarNotice>> sources{};
    std::vector<ZarSourceDescription> offered{};  ///< also those that were refused
  };

  explicit ZarMediaOwner(std::shared_ptr<ZarUserMediaEndpoint> endpoint) : endpoint_(std::move(endpoint)) {}

  /// The second half of the construction. False when the session can't be made.
  bool open(Kind kind, std::shared_ptr<const ZarMediaCallbacks> callbacks);

  ZarClientMediaSession& session() { return *session_; }
  /// Opens these connections, or else the endpoint's, and begins to gather.
  bool prepareMedia(const std::vector<ZarLocalConnection>& connections);
  std::shared_ptr<ZarLocalSource> createLocalSource(ZarLocalSourceSetUp setUp);
  std::vector<std::shared_ptr<ZarLocalSource>> localSources() const;

  /// New local addresses for the media. Before the far end has heard of any, gathering begins there at once. Afterwards
  /// the far end decides whether ICE may restart, so they wait for its next capabilities. This asks for those, or has
  /// the last ones repeated where it can't ask. Nothing happens when the addresses are unchanged and the
  /// media still have their paths. While there is no network, nothing is gathered and nobody asked.
  void setLocalAddresses(std::vector<ZarLocalAddress> addresses);

  /// Tells the far end of a change. If another thread is doing that, it tells this one too, and this returns at once.
  void publishCapabilities();

  void networkChanged() final;
  /// Paths that were found are watched. While ICE is to start anew with other addresses, failed checks only show that
  /// the old ones are gone.
  void connectivity(bool ok) final;
  /// As when a relay has restarted and forgotten its sockets: other paths are looked for.
  void pathLost() final { networkChanged(); }
  std::uint32_t allocateId() final;
  void sourceShared(const std::shared_ptr<ZarLocalSource>& source) override;
  void sourceUnshared(const std::shared_ptr<ZarLocalSource>& source) final;
  void sourceUpdated(const std::shared_ptr<ZarLocalSource>& source) final;
  void constraintsUpdated(const std::shared_ptr<ZarLocalSource>& source) final;
  std::size_t selectCodec(const std::shared_ptr<ZarLocalSource>& source,
                          const std::vector<std::shared_ptr<const ZarCodec>>& codecs) final;
  void showReceived(const std::string& sourceId, const ZarShowRequest& request) final;
  void hideReceived(const std::string& sourceId) final;

 protected:
  /// The first step of the destruction: nothing is reported from here on.
  void close();

  /// Asked under the lock: whether the far end wants to hear of changes now.
  virtual bool isPublishing() const = 0;
  /// Called under the lock when the network has changed and it isn't publishing. False when nothing is to be gathered.
  virtual bool returnToGathering() = 0;
  virtual void sendCapabilities(const ZarSessionCapabilities& capabilities) = 0;
  virtual void repeatRemoteCapabilities() = 0;
  virtual void pathNotFound() = 0;

  /// Hands the capabilities to `send` on this thread, whatever others are publishing, and gives its answer.
  bool offerCapabilities(const std::function<bool(const ZarSessionCapabilities&)>& send);

  /// Connects to the far end's connections, and has every source choose its codec.
  void applyRemoteCapabilities(const ZarSessionCapabilities& capabilities);
  void showLocalSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request);
  void hideLocalSource(const std::string& sourceId);

  /// Ordered work is done one piece after another with no lock held, by whichever thread finds none running. `queue`
  /// may be called under the lock, which fixes the order; `work_` is then flushed after unlocking.
  void queue(std::function<void()> work);
  void inOrder(std::function<void()> work);

  std::shared_ptr<ZarWatchdog> constructWatchdog(ZarWatchdogKind kind);

  /// The callback must be one of this owner's. Once the owner is destroyed, no "removed" is reported any more.
  template <class Callback, class... Arguments>
  ZarNotice noticeOf(std::vector<ZarNotice> parents, const char* name, const Callback& withdraw,
                     Arguments... arguments) {
    return std::make_shared<ZarNoticeLink>(std::move(parents), [=, &withdraw, owner = weak_from_this()] {
      if (const auto alive = owner.lock()) ZarClientReport(name, withdraw, arguments...);
    });
  }

  // Ordered work, all of them.
  std::shared_ptr<ZarRemoteParticipant> constructParticipant(ZarMembershipParticipant identity);
  void announce(Peer& peer, ZarNotice parent);
  /// While the participant isn't announced, its sources are received but not announced either.
  void updateSources(Peer& peer, const std::vector<ZarSourceDescription>& sources);
  /// Withdraws its sources and its media; the participant stays.
  void clearSources(Peer& peer);

  mutable std::mutex lock_;
  ZarNotifier work_;
  bool haveSourcesGone_ = false;  // since the refused ones were tried again; only `work_` uses it
  std::shared_ptr<ZarWatchdog> sessionWatchdog_;

 private:
  struct PathLoss final : ZarAddressWatch::Listener {
    void addressLost() override { isLost = true; }
    std::vector<std::pair<std::string, std::string>> paths;  // from host to host
    std::atomic<bool> isLost = false;
  };

  void watchPaths();
  bool hasLostPath();
  std::shared_ptr<ZarLocalSource> findLocalSource(const std::string& sourceId) const;
  bool isShared(const std::shared_ptr<ZarLocalSource>& source) const;
  ZarSessionCapabilities capabilities();

  const std::shared_ptr<ZarUserMediaEndpoint> endpoint_;
  Kind kind_ = Kind::Room;
  std::shared_ptr<const ZarMediaCallbacks> callbacks_;
  std::shared_ptr<ZarClientMediaSession> session_;

  std::vector<std::shared_ptr<ZarLocalSource>> localSources_;
  std::uint32_t lastId_ = 0;
  const std::shared_ptr<ZarAddressWatch> pathWatch_ = std::make_shared<ZarAddressWatch>();
  std::shared_ptr<PathLoss> pathLoss_ = std::make_shared<PathLoss>();  // of the paths that were found last
  std::vector<ZarLocalAddress> localAddresses_;
  std::optional<std::vector<ZarLocalAddress>> waitingAddresses_;
  bool usesEndpointAddresses_ = false;
  std::optional<std::vector<ZarMediaConnectionDescription>> remoteConnections_;  // as the far end has named them last
  bool restartsIce_ = false;                                                     // as it has said once
  std::uint64_t changes_ = 0;  // of what the capabilities are made from
  bool publishing_ = false;
};
