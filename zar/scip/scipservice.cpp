#include "zar/scip/scipservice.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "base/bytes/base64.h"
#include "base/bytes/random.h"
#include "zar/scip/scipsession_impl.h"
#include "zar/scip/scipsignalingstack.h"
#include "zar/scip/scipsubscription_impl.h"

struct ZarScipSignalingConnection {
  const std::string userName;
  mutable std::mutex lock{};
  bool loggedIn = false;
  ZarScipSignalingConnectionListener listener{};
};

struct ZarScipService {
  ZarScipService(std::string userName, std::shared_ptr<ovra5::Clock> clock)
      : clock(std::move(clock)), connection{std::move(userName)} {}
  // Stops the stack before the members are destroyed, since incoming commands use them.
  ~ZarScipService() { ZarScipSignalingStackStop(*stack); }

  ZarScipEndpoint::Opened open(const ZarScipEndpoint::Opening& opening);
  const std::shared_ptr<ZarCmcpSignalingStack>& cmcp() { return ZarScipSignalingStackGetCmcp(*stack); }

  const std::shared_ptr<ovra5::Clock> clock;
  ZarScipSignalingConnection connection;
  std::mutex lock;
  ZarScipServiceListener listener;
  ZarScipSubscriptionListener subscriptionListener;
  std::shared_ptr<ZarScipSignalingStack> stack;
};

namespace {

/// This side is no registrar.
class Registration final : public ZarCommandDialog<ZarScipTraits> {
 public:
  using ZarCommandDialog::ZarCommandDialog;

  void processRequest(const std::string&, const ZarScipCommand&, ZarScipReply& reply) override {
    ZAR_LOG(ZarSignalingLog, Debug, "SCIP registration \"Peer Alive\" triggered for %s.", localUri.c_str());
    reply.result = static_cast<std::uint32_t>(ZarScipResultCode::NotImplemented);
    endpoint->remove(id);
  }
};

/// Twenty letters of the URL-safe Base64 alphabet.
std::string randomUserName() {
  auto name = ZarBase64Encode(ZarRandomBytes(15));
  std::replace(name.begin(), name.end(), '+', '-');
  std::replace(name.begin(), name.end(), '/', '_');
  return name;
}

bool setLoggedIn(ZarScipSignalingConnection& connection, bool loggedIn) {
  std::unique_lock guard(connection.lock);
  if (std::exchange(connection.loggedIn, loggedIn) == loggedIn) return false;
  const auto tell = loggedIn ? connection.listener.loggedIn : connection.listener.loggedOut;
  guard.unlock();
  if (tell) tell();
  return true;
}

/// Makes something that runs through the session's tunnel.
template <class Make>
auto through(ZarScipSession& session, Make make) {
  auto made = make(session.getTunnel());
  if (session.tunnelClosed) {
    session.closeTunnel();  // once more, for what has just been made
    made = nullptr;
  }
  return made;
}

}  // namespace

ZarScipEndpoint::Opened ZarScipService::open(const ZarScipEndpoint::Opening& opening) {
  const auto kind = opening.command.payload.index();
  if (kind == ZarScipCommand::kRegister_) return opening.endpoint.create<Registration>(opening.remote, "", "");
  std::unique_lock guard(lock);
  const auto takesSubscription = subscriptionListener;
  const auto admit = listener;
  guard.unlock();
  if (kind == ZarScipCommand::kSubscribe)
    return opening.endpoint.create<ZarScipSubscription>(opening.remote, "", "", takesSubscription);
  if (opening.sender.empty() && ZarRemoteEntityGetAddress(*opening.remote).empty()) return zarResult::ServerError;
  ZarScipSession::Arrival arrival{.admit = admit, .anonymous = !opening.commands.fromAttribute};
  auto localUri = opening.commands.to ? opening.commands.to : ZarScipSignalingConnectionGetUserName(connection);
  return opening.endpoint.create<ZarScipSession>(opening.remote, localUri.value_or(""), opening.sender, clock, cmcp(),
                                                 std::move(arrival));
}

std::shared_ptr<ZarScipService> ZarScipServiceConstruct(std::string userName, std::shared_ptr<ovra5::Clock> clock,
                                                        std::shared_ptr<ZarTransportManager> transports) {
  const auto service =
      std::make_shared<ZarScipService>(userName.empty() ? randomUserName() : std::move(userName), clock);
  // The commands before this one may have made the owner drop the service.
  const auto open = [weak = std::weak_ptr(service)](const auto& opening) -> ZarScipEndpoint::Opened {
    if (const auto self = weak.lock()) return self->open(opening);
    return zarResult::ServerError;
  };
  service->stack = ZarScipSignalingStackConstruct(std::move(clock), std::move(transports), open);
  return service;
}

void ZarScipServiceSetDscp(ZarScipService& service, int value) { ZarScipSignalingStackSetDscp(*service.stack, value); }

std::shared_ptr<ZarSocket> ZarScipServiceAddListener(ZarScipService& service, const ZarScipUri& uri,
                                                     const ZarTransportAddress& address, ZarStackAccess access) {
  return ZarScipSignalingStackAddListener(*service.stack, uri, address, access);
}

bool ZarServiceStart(ZarScipService& service) { return ZarScipSignalingStackStart(*service.stack); }

void ZarServiceStop(ZarScipService& service) {
  const auto stack = service.stack;  // a listener that hears of it may drop the service
  ZarScipSignalingStackStop(*stack);
}

std::shared_ptr<ZarScipSession> ZarServiceCreateSession(ZarScipService& service, const std::string& target,
                                                        std::optional<ZarTransportAddress> where) {
  const auto userName = ZarScipSignalingConnectionGetUserName(service.connection);
  if (!userName) return nullptr;
  const auto uri = ZarScipUriParse(target);
  if (!uri) {
    ZAR_LOG(ZarSignalingLog, Error, "Not a valid SCIP URI.");
    return nullptr;
  }
  auto remote = ZarScipSignalingStackGetRemote(*service.stack, *uri, std::move(where));
  if (!remote) return nullptr;
  return ZarScipSignalingStackGetEndpoint(*service.stack)
      .create<ZarScipSession>(std::move(remote), *userName, target, service.clock, service.cmcp(), std::nullopt);
}

std::shared_ptr<ZarCmcpClientMember> ZarServiceCreateMember(ZarScipService& service, ZarScipSession& session,
                                                            std::string conference, std::optional<ZarCmcpMeshId> mesh) {
  return through(session, [&](const std::shared_ptr<ZarTunnel>& tunnel) {
    const ZarCmcpCarrier carrier{.tunnel = tunnel,
                                 .userName = ZarScipSignalingConnectionGetUserName(service.connection).value_or(""),
                                 .session = ZarScipSessionGetDialogId(session, false)};
    return ZarCmcpSignalingStackCreateClientMember(*service.cmcp(), carrier, std::move(conference), std::move(mesh));
  });
}

std::shared_ptr<ZarCmcpConferenceController> ZarServiceCreateConferenceCreator(ZarScipService& service,
                                                                               ZarScipSession& session,
                                                                               ZarCmcpControllerListener listener) {
  return through(session, [&](const std::shared_ptr<ZarTunnel>& tunnel) {
    return ZarCmcpSignalingStackCreateConferenceCreator(*service.cmcp(), tunnel, std::move(listener));
  });
}

void ZarServiceSetListener(ZarScipService& service, ZarScipServiceListener listener) {
  const std::lock_guard guard(service.lock);
  service.listener.swap(listener);
}

void ZarServiceSetSubscriptionListener(ZarScipService& service, ZarScipSubscriptionListener listener) {
  const std::lock_guard guard(service.lock);
  std::swap(service.subscriptionListener, listener);
}

void ZarServiceSetConferenceListeners(ZarScipService& service, ZarCmcpServerListeners listeners) {
  ZarCmcpSignalingStackSetListeners(*service.cmcp(), std::move(listeners));
}

std::size_t ZarServiceCountDialogs(ZarScipService& service) {
  return ZarScipSignalingStackGetEndpoint(*service.stack).dialogs().size() +
         ZarCmcpSignalingStackCountDialogs(*service.cmcp());
}

ZarScipSignalingConnection& ZarServiceGetSignalingConnection(ZarScipService& service) { return service.connection; }

void ZarScipSignalingConnectionSetListener(ZarScipSignalingConnection& connection,
                                           ZarScipSignalingConnectionListener listener) {
  const std::lock_guard guard(connection.lock);
  std::swap(connection.listener, listener);
}

ZarScipLoginResult ZarScipSignalingConnectionLogin(ZarScipSignalingConnection& connection) {
  return setLoggedIn(connection, true) ? ZarScipLoginResult::Ok : ZarScipLoginResult::AlreadyLoggedIn;
}

ZarScipLoginResult ZarScipSignalingConnectionLogout(ZarScipSignalingConnection& connection) {
  return setLoggedIn(connection, false) ? ZarScipLoginResult::Ok : ZarScipLoginResult::NotLoggedIn;
}

std::optional<std::string> ZarScipSignalingConnectionGetUserName(const ZarScipSignalingConnection& connection) {
  const std::lock_guard guard(connection.lock);
  return connection.loggedIn ? std::optional(connection.userName) : std::nullopt;
}
