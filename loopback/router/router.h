// A router's signalling: it takes the sessions of endpoints, lets them into conferences, keeps each conference's roster
// and tables, and passes chat and camera control on. Who may join, and all that has to do with media, is its owner's.
//
//   loopback::Router router({.addresses = {{tcp, "127.0.0.1"}, {tls, "127.0.0.1", 0, certificate}}});
//   ZarServiceCreateSession(*service, router.uri("TLS"));
//
// An endpoint is known by its address, the URI that its session comes from. A new session takes the place of an older
// one of the same address.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/cmcp/cmcpresult.h"
#include "zar/cmcp/servermember.h"
#include "zar/conferenceserver/confdata/confdata.h"
#include "zar/records/media/capabilities.h"
#include "zar/scip/scipresult.h"

namespace loopback {

/// What becomes of a join, and what the others then read in the table of participants.
struct Admission {
  enum class Verdict { Accept, Reject, Hold };  ///< Hold: the join is answered 200, and nothing follows

  ZarCmcpResult result = ZarCmcpResult::Ok;  ///< anything else refuses it at once
  Verdict verdict = Verdict::Accept;
  std::string endpointId{};  ///< the address when empty
  std::optional<std::string> userId{};
  ZarCsClientType clientType = ZarCsClientType::None;
  ZarCsClearance clearance = ZarCsClearance::None;
  ZarCsJob job = ZarCsJob::None;
};

/// Any function may be empty. They are called without a lock and may call the router, but not destroy it; all but the
/// first two one at a time and in order.
struct RouterOwner {
  /// Without these everybody is admitted, and a conference exists as soon as it is named.
  std::function<ZarScipResultCode(const std::string& address)> admitSession{};
  std::function<Admission(const ZarCmcpMemberInfo& member)> admitMember{};  ///< its name is the address

  /// The answer to an endpoint's first offer, which comes before it names its conference, and to each later one.
  /// Nothing ends the session at the first, and rejects a later one. Without it the answer has only a bandwidth.
  std::function<std::optional<ZarSessionCapabilities>(const std::string& address, const ZarSessionCapabilities& offer)>
      answer{};
  std::function<void(const std::string& address, const std::string& conference)> joined{};
  std::function<void(const std::string& address, const std::string& conference)> left{};
  /// Once for each session that was admitted, after `left`; but not for those that end with the router.
  std::function<void(const std::string& address)> sessionEnded{};

  // What a member wants to receive.
  std::function<void(const std::string& address, const std::string& sourceId, ZarCmcpStreamState,
                     const std::optional<ZarShowRequest>&)>
      show{};
  std::function<void(const std::string& address, std::uint32_t count)> selectAudio{};
  std::function<void(const std::string& address, const std::vector<ZarCmcpGenerationRequest>&)> selectVideo{};

  /// True: the sources in the roster and the selections are only what `setSources` and `setSelection` say. False: a
  /// member has the sources of its offer, its selection is the others in the order of their joining, and a source is
  /// asked for while somebody shows it.
  bool runsMedia = false;
};

struct RouterSettings {
  /// Where it listens, with any stream transport; TLS has its certificate in the address's settings.
  std::vector<ZarTransportAddress> addresses{};
  RouterOwner owner{};
  ZarNameValuePairs identity{};           ///< goes with each answer
  std::shared_ptr<ovra5::Clock> clock{};  ///< one of its own when null
  /// A session that is silent for this long has ended. An endpoint in a room is heard every 15 s.
  std::chrono::seconds silenceLimit{60};
};

/// Its operations may be called from any thread. Those that name an address do nothing when it has no session.
class Router {
 public:
  /// Throws when it can't listen at every address.
  explicit Router(RouterSettings settings);
  /// Nobody is told. Waits for the owner's calls that are running.
  ~Router();

  /// "scip:127.0.0.1:40123;transport=TLS", for the listener on that transport or the first. Throws when there is none.
  std::string uri(const std::string& transport = {}) const;

  /// The addresses, in the order of their joining.
  std::vector<std::string> members(const std::string& conference) const;
  /// 0 when every session has ended.
  std::size_t countDialogs() const;

  // For the owner of the media. The first two may come before the endpoint has joined.
  void setSources(const std::string& address, std::vector<ZarSourceDescription> sources);
  void setSelection(const std::string& address, std::vector<std::string> addresses);
  /// Asks the endpoint for one of its sources, by the id in its offer; without a request, to hide it.
  void showSource(const std::string& address, const std::string& sourceId,
                  const std::optional<ZarShowRequest>& request);
  /// Offers the endpoint other capabilities.
  void reinitiate(const std::string& address, const ZarSessionCapabilities& capabilities);

  /// Changes the conference's tables, such as its recorders, and tells its members what has changed.
  void publish(const std::string& conference, const ZarCsConfDataMessage& updates);
  /// Takes the member out of its conference. Its session goes on.
  void remove(const std::string& address, ZarCmcpLeaveReason reason = ZarCmcpLeaveReason::Booted);
  void terminate(const std::string& address);

  /// While it is silent all that it sends is lost.
  void setSilent(bool silent);
  /// Closes every connection. The sessions go on when their endpoints connect again. What is sent until then is lost;
  /// but they are then given tables, roster and selection anew.
  void cutConnections();

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace loopback
