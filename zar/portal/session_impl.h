// What the files of the portal session share.
//
// Two serial workers and one mutex. The command worker does all that waits for the portal or a name server, and calls
// completions. The event worker takes what timers, the machine and the endpoint manager report, and calls the
// listeners. A function that takes `Locked` runs under the mutex and calls nobody; one that takes the session doesn't.
#pragma once

#include <array>
#include <chrono>
#include <mutex>
#include <set>

#include "base/http/client.h"
#include "base/zartask/callbackgate.h"
#include "base/zartask/notifier.h"
#include "base/zartask/threadpool.h"
#include "platform/network/url.h"
#include "zar/conferenceserver/epclient/epclient.h"
#include "zar/emcp/connectioncheck.h"
#include "zar/networkservice/networkservice.h"
#include "zar/portal/log.h"
#include "zar/portal/requests.h"
#include "zar/portal/route.h"
#include "zar/portal/session.h"
#include "zar/portal/texts.h"

namespace portalsession {

using namespace std::chrono_literals;
using Session = ZarPortalSession;
using State = ZarPortalSessionState;
using Event = ZarPortalSessionEvent;
using Status = ZarPortalStatus;
using EndpointStatus = ZarCsEmcpParserEndpointStatusType;

class Locked;
using Step = std::function<void(Locked&)>;
using Task = std::function<void(Session&)>;

/// A timer whose expiry is an event, and is void when the timer was stopped or set again before its turn came.
struct Alarm {
  ovra5::Clock::TaskId task{};
  std::uint64_t round = 0;
  bool isSet = false;
};

enum class LoginPhase { None, Authenticating, Linking, Finishing };

/// All that belongs to one sign-in, and is forgotten with it.
struct User {
  ZarPortalLogInKind kind = ZarPortalLogInKind::None;
  std::string name{};
  ZarSecretText password{}, authToken{}, accessKey{}, roomKey{};
  bool isTokenAlone = false;
  ZarPortalAbilities abilities{};
  std::vector<std::pair<std::string, bool>> features{};
  ZarProperties capabilities{};

  std::optional<ZarPortalGuest> guest{};
  std::optional<ZarPortalEntity> entity{};
  ZarPortalAccountType accountType = ZarPortalAccountType::User;
  std::string recorderPrefix{};
  ZarSecretText replayLibraryUrl{};

  ZarPortalManagerAddress manager{};
  ZarPortalRelayAddress relay{};
  std::string locationTag{}, externalAddress{};
  bool resendsEndpointDetails = false;
};

enum ProxyTarget : std::size_t { kPortal, kManager, kRelay, kRouter };

/// What the system has said about the web proxy in front of one server.
struct Discovery {
  std::string url{};
  std::optional<ZarWebProxyEntry> found{};  ///< without a host: there is none
  std::vector<Step> waiting{};
  Alarm limit{};
};

/// The way to the endpoint manager, and the client on it.
struct Link {
  std::uint64_t number = 0;  ///< what an older client or test reports is dropped
  std::shared_ptr<ZarCsEpClient> client{};
  std::shared_ptr<ZarCsEmcpConnectionCheck> check{};
  ZarPortalRouteType route = ZarPortalRouteType::Direct;
  std::optional<bool> answersDirectly{};
  bool rechecksDirect = false;  ///< the test has only timed out
  bool isBeingMade = false;     ///< from a restart's first step, or a login's last, until the client is started
  bool isBound = false, restartsAfterCall = false;
  bool bindsFirst = false;  ///< the manager has bound the user, and has yet to start its updates
  unsigned failures = 0;
  Alarm testLimit{}, poll{}, bindLimit{}, bindAckLimit{}, resolvePause{};
};

/// The router that the endpoint manager has named.
struct Router {
  ZarPortalJoinRequest request{};  ///< as for the direct path
  ZarPortalRouterInfo info{};
  ZarPortalRouteType route = ZarPortalRouteType::Direct;
  bool wasRetried = false;
};

struct Call {
  std::uint64_t number = 0;  ///< what belongs to an older join is dropped
  ZarPortalEntity room{};
  std::optional<Router> router{};
  bool isRinging = false;
  std::optional<std::string> ringConference{};
  Alarm ringLimit{};
};

struct Network {
  std::set<std::string> addresses{};  ///< the valid ones
  bool hasSlept = false, wasInConference = false, hasReported = false;
  Alarm gapLimit{};
  ZarPortalSystem::Watch interfaces{}, wakeUps{};
};

struct Guarded {
  State state = State::Idle;
  LoginPhase phase = LoginPhase::None;
  std::uint64_t signIn = 0;  ///< counts on when one begins or ends
  std::weak_ptr<ZarPortalSessionListener> listener{};
  std::weak_ptr<ZarPortalRoomListener> roomListener{};

  ZarUrl portal{};  ///< as configured, or where a portal has answered under TLS
  ZarPortalEndpoint endpoint{};
  ZarPortalInfoList clientInfo{}, endpointFeatures{};
  std::string ownLocationTag{};
  std::string chosenRecorderPrefix{};
  unsigned waitingCommands = 0;
  bool mayRetryWebProxy = true;

  User user{};
  std::array<Discovery, 4> discoveries{};
  Link link{};
  Call call{};
  Network network{};
};

}  // namespace portalsession

struct ZarPortalSession : std::enable_shared_from_this<ZarPortalSession> {
  explicit ZarPortalSession(ZarPortalSettings given);

  const ZarPortalSettings settings;
  ovra5::http::Client http;
  const std::shared_ptr<ZarNetworkService> rest;
  const std::shared_ptr<ZarTransportManager> transports = std::make_shared<ZarTransportManager>();
  ZarCallbackGate gate;  ///< around every task of the two workers
  ZarWorker commands, events;

 private:
  friend class portalsession::Locked;
  std::mutex lock_;
  ZarNotifier outbox_;
  portalsession::Guarded guarded_;
};

namespace portalsession {

/// The only way to what the mutex guards: `Locked(session)->state`. Such a temporary holds the lock to the end of its
/// statement, which therefore calls nothing that takes it.
class Locked {
 public:
  explicit Locked(Session& owner) : session(owner), guard_(owner.outbox_, owner.lock_) {}

  Guarded* operator->() const { return &session.guarded_; }
  /// For a call that doesn't wait and doesn't reach a listener. It is made after unlocking, in order with its like.
  void afterwards(std::function<void()> call) const { session.outbox_.post(std::move(call)); }

  Session& session;

 private:
  const ZarNotifier::Lock guard_;
};

// ---- session.cpp

/// These three take no lock. After the stop nothing is run.
void onEventWorker(const std::weak_ptr<Session>& session, Task task);
void onEventWorker(const std::weak_ptr<Session>& session, Step step);
void onCommandWorker(Session& session, Task task);
/// The same for what is void once this sign-in has ended.
void duringSignIn(Locked& s, Task command);
bool isClosing(Session& session);

void setAlarm(Locked& s, Alarm& alarm, std::chrono::nanoseconds after, Step expired);
void stopAlarm(Locked& s, Alarm& alarm);

/// False when the event means nothing now. The listener hears the reason when activity begins or ends.
bool changeState(Locked& s, Event event, std::optional<ZarPortalConnectivity> reason = {});
/// Logs why not.
bool isActive(Locked& s);
void tell(Locked& s, std::function<void(ZarPortalSessionListener&)> notice);
/// Never null.
std::shared_ptr<ZarPortalRoomListener> roomListener(Session& session);

/// Ends the sign-in at once; the command worker then leaves the endpoint manager and forgets the user.
void endSignIn(Locked& s, std::optional<ZarPortalConnectivity> reason = {});
/// The same, and tells the listener: with `status` during a login, else with `reason`.
void failSignIn(Locked& s, Status status, ZarPortalLostReason reason);
void loseSession(Locked& s, ZarPortalLostReason reason);
/// On the command worker.
void reset(Session& session, bool tellsPortal, ZarPortalDone done = {});

// ---- exchange.cpp, all on the command worker

/// With its response exactly when the status is Ok.
template <class Response>
struct Outcome {
  Status status = Status::Ok;
  xml::AnyRecord response{};

  explicit operator bool() const { return status == Status::Ok; }
  const Response* operator->() const { return response.get<Response>(); }
  const Response& operator*() const { return *response.get<Response>(); }
};

Outcome<xml::AnyRecord> sendRequest(Session& session, const ZarPortalMessage& request);

template <class Request>
Outcome<typename ZarPortalRequest<Request>::Response> ask(Session& session, Request request) {
  auto [status, response] = sendRequest(session, ZarPortalMessage(std::move(request)));
  return {status, std::move(response)};
}

/// A portal that has been spoken to in plain is from now on at the port that is usual for TLS.
void moveToTls(Session& session);
/// A GET, or with a body a POST. The reply is there with Ok.
Status askGateway(Session& session, const char* path, const ZarSecretText& body, ovra5::http::Reply& reply);
/// The value of the first entry with that name.
std::optional<std::string> infoValue(const ZarPortalInfoList& list, std::string_view name);
inline constexpr char kDefaultApplicationName[] = "DeridUzuviz";

// ---- commands.cpp

struct Command {
  int kind = 0;
  bool isForGuests = false, mayLogOut = true;
  /// May be run twice, or not at all.
  std::function<Status(Session&)> run{};
  ZarPortalDone complete{};
};

/// With what the row says of it.
Command commandFor(const ZarPortalRequestRow& row, std::function<Status(Session&)> run, ZarPortalDone complete = {});
bool post(Session& session, const Command& command);
/// For the session's own requests, which are never refused.
void postFollowUp(Locked& s, Command command);
/// Only posts `task`: it may run while nobody is signed in, and completes by itself.
bool postUnchecked(Session& session, int kind, const Task& task);

// ---- login.cpp, account.cpp

/// Reports the result, unless the login has done so.
void finishLogin(Locked& s, Status status);
/// These ask the portal.
Status readVersion(Session& session, ZarPortalLogInKind kind);
Status readFeatures(Session& session);
Status readBanners(Session& session);
Status linkEndpoint(Session& session);
Status logOut(Session& session);
void completeLogin(Session& session);
void logCapabilities(const ZarProperties& all);
Command setEndpointDetails();
Command readReplayLibrary();

// ---- requests.cpp, directory.cpp

/// An exchange, with what the session adds to some requests and learns from some answers.
Outcome<xml::AnyRecord> perform(Session& session, const ZarPortalMessage& request);
Status lookUp(Session& session, ZarPortalEntity& entity);

// ---- webproxy.cpp

/// The proxy in front of this server, without a host when there is none. Nothing while that isn't known.
std::optional<ovra5::http::Proxy> knownWebProxy(Locked& s, ProxyTarget target, const std::string& url);
/// `then` runs at once when it is known, else on the event worker as soon as it is.
void discoverWebProxy(Locked& s, ProxyTarget target, const std::string& url, Step then);
void forgetWebProxy(Locked& s, ProxyTarget target);
/// On the command worker: runs `task` there, now or as soon as the portal's proxy is known.
void withPortalProxy(Session& session, Task task);
ZarCsProxyInfo proxyInfoFor(ZarPortalRouteType route, ZarCsProxyServer relay,
                            const std::optional<ovra5::http::Proxy>& proxy);

// ---- link.cpp, managerevents.cpp, binding.cpp

enum class RestartReason { NoCommunication = 100, NetworkInterfaceChanged, DirectRouteFound };

const std::string& locationTag(Locked& s);
void startLink(Locked& s);
void restartLink(Locked& s, RestartReason reason);
/// True in a conference: it goes on while a restarted manager binds everybody, and the link is made anew after it.
bool goesOnUnbound(Locked& s);
/// Nothing that its client reports counts from now on, and its timers stop.
void abandonLink(Locked& s);
/// Takes leave of the endpoint manager, and waits a moment for its answer.
void closeLink(Session& session);
void recheckDirectRoute(Locked& s);
/// Counts one failure to reach the endpoint manager; true, and the link is restarted, when there were too many.
bool countFailure(Locked& s, const char* why);
/// Names the conference that the session is in: for the endpoint manager a status without one means that it has left.
EndpointStatus withConference(Locked& s, EndpointStatus status = {});
/// Tells the endpoint manager what this endpoint is doing.
void announce(Locked& s, EndpointStatus status = {});
ZarCsEpClientCallbacks clientCallbacks(Locked& s);
void onAppMessage(Session& session, ZarCsEpClient& client, const ZarCsEpClientCommand& command,
                  const std::string& text);

// ---- join.cpp, ring.cpp, network.cpp

void onJoinCommand(Session& session, ZarCsEpClient& client, const ZarCsEpClientCommand& command,
                   const ZarCsEmcpParserJoinConfCom& join);
void onLeaveCommand(Session& session);
void leave(Locked& s);
/// The router and the signalling's transport; nobody is told.
void forgetRouter(Locked& s);
void onRing(Session& session, ZarCsEpClient& client, const ZarCsEpClientCommand& command,
            const ZarCsEmcpParserStartRingCom& ring);
void onRingStop(Session& session);
void watchNetwork(Session& session);

}  // namespace portalsession
