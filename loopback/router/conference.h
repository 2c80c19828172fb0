// One conference of the router: who is in it, and what each of them is told. Its owner guards it with a lock; what is
// to be sent is posted to the owner's outbox.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/zartask/notifier.h"
#include "loopback/router/router.h"
#include "zar/scip/scipsession.h"

namespace loopback {

/// An endpoint that has a session.
struct RouterEndpoint {
  const std::string address;
  const std::shared_ptr<ZarScipSession> session;
  ovra5::Clock::Time lastHeard;
  std::uint32_t connections;        ///< that it had made when it was last heard
  ZarSessionCapabilities answer{};  ///< the latest
  ZarRosterEntry entry{.participantId = address};
  std::vector<std::string> selection{};

  // While it is in a conference.
  std::shared_ptr<ZarCmcpServerMember> member{};
  std::string conference{};
  bool hasRoster = false;
  std::map<std::string, std::set<std::string>> viewers{};  ///< the addresses that show each of its sources
};

class RouterConference {
 public:
  /// `selects`: it makes each member's selection itself.
  RouterConference(ZarNotifier& outbox, bool selects) : outbox_(outbox), selects_(selects) {}

  /// The endpoint has its member, which has been accepted.
  void join(RouterEndpoint& endpoint, const Admission& admission);
  void leave(RouterEndpoint& endpoint);

  /// The endpoint's entry, or its selection, has changed.
  void update(const RouterEndpoint& endpoint);
  void sendSelection(const RouterEndpoint& endpoint);
  void sendRoster(RouterEndpoint& endpoint);
  /// All as it now stands, for a member that may have missed something.
  void catchUp(RouterEndpoint& endpoint);

  /// Asks the source's owner for it, or to hide it when its last viewer has gone. False when no other member has it.
  bool show(const RouterEndpoint& viewer, const std::string& sourceId, bool on,
            const std::optional<ZarShowRequest>& request);

  void receive(const RouterEndpoint& sender, ZarCmcpGenericCommand command);
  void publish(const ZarCsConfDataMessage& updates);

  std::vector<std::string> addresses() const;
  /// True when it has neither members nor tables of its own, so that it can be deleted.
  bool isBlank() const;

 private:
  void tell(const ZarCmcpRosterChange& change);
  void select();
  void send(const RouterEndpoint& endpoint, ZarCmcpGenericCommand command);
  ZarCmcpGenericCommand numbered(ZarCsConfDataMessage message);
  void publishCameras(const RouterEndpoint& owner, const ZarCsConfDataParserCameraTableType& table);
  void dropViewer(RouterEndpoint& owner, const std::string& sourceId, const std::string& viewer);

  ZarNotifier& outbox_;
  const bool selects_;
  std::vector<RouterEndpoint*> members_;  // in the order of their joining
  ZarCsConfData data_;
  std::uint32_t nextNumber_ = 0;
};

}  // namespace loopback
