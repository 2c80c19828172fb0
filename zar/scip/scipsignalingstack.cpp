#include "zar/scip/scipsignalingstack.h"

#include <optional>
#include <utility>

#include "zar/cmcp/cmcpsignalingstack.h"
#include "zar/protocolstack/packetstream.h"

namespace {

std::optional<ZarTransportAddress> BuildAddressFromScipUri(const ZarScipUri& uri,
                                                           const ZarTransportManager& transports) {
  if (uri.host.empty()) {
    ZAR_LOG(ZarSignalingLog, Error, "Not a valid SCIP URI.");
    return std::nullopt;
  }
  auto transport = transports.getTransport(uri.transport);
  if (!transport) {
    ZAR_LOG(ZarSignalingLog, Error, "Transport %s not registered.", uri.transport.c_str());
    return std::nullopt;
  }
  return ZarTransportAddress{std::move(transport), uri.host, uri.port, nullptr};
}

ZarScipEndpoint::Opened openDialog(const ZarScipEndpoint::Opener& opener, const ZarScipEndpoint::Opening& opening) {
  const auto& payload = opening.command.payload;
  const auto& to = opening.commands.to;
  if (!ZarScipTraits::opensDialog(payload)) return zarResult::UnknownDialog;
  if (!ZarUriIsAcceptable(opening.sender) || (to && !ZarUriIsAcceptable(*to)))
    return static_cast<std::uint32_t>(ZarScipResultCode::MiscClientError);
  if (opener) return opener(opening);
  return payload.index() == ZarScipCommand::kSubscribe ? zarResult::UnknownDialog : zarResult::ServerError;
}

}  // namespace

struct ZarScipSignalingStack {
  ~ZarScipSignalingStack() {
    endpoint->close();
    ZarCmcpSignalingStackStop(*cmcp);
  }

  const std::shared_ptr<ZarScipEndpoint> endpoint;
  const std::shared_ptr<ZarTransportManager> transports;
  const std::shared_ptr<ZarCmcpSignalingStack> cmcp;
  std::optional<int> dscp{};
};

std::shared_ptr<ZarScipSignalingStack> ZarScipSignalingStackConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                                      std::shared_ptr<ZarTransportManager> transports,
                                                                      ZarScipEndpoint::Opener opener) {
  const auto endpoint = std::make_shared<ZarScipEndpoint>();
  endpoint->open(clock, [opener = std::move(opener)](const auto& opening) { return openDialog(opener, opening); });
  return std::shared_ptr<ZarScipSignalingStack>(
      new ZarScipSignalingStack{endpoint, std::move(transports), ZarCmcpSignalingStackConstruct(std::move(clock))});
}

void ZarScipSignalingStackSetDscp(ZarScipSignalingStack& stack, int value) { stack.dscp = value; }

std::shared_ptr<ZarSocket> ZarScipSignalingStackAddListener(ZarScipSignalingStack& stack, const ZarScipUri& uri,
                                                            const ZarTransportAddress& address, ZarStackAccess access) {
  const auto text = ZarScipUriFormat(uri);
  const auto listener = ZarProtocolStackAddListener(stack.endpoint->stack(), text, address, {}, access);
  if (!listener) {
    ZAR_LOG(ZarSignalingLog, Error, "Could not bind to SCIP signaling address %s. (Port in use?)", text.c_str());
    return nullptr;
  }
  ZAR_LOG(ZarSignalingLog, Debug, "Added listener: %s", text.c_str());
  if (stack.dscp) listener->setDscp(*stack.dscp);
  ZarCmcpSignalingStackAddListener(*stack.cmcp, text);
  return listener;
}

bool ZarScipSignalingStackStart(ZarScipSignalingStack& stack) {
  if (!ZarCmcpSignalingStackStart(*stack.cmcp)) return false;
  if (ZarProtocolStackStart(stack.endpoint->stack())) return true;
  ZarCmcpSignalingStackStop(*stack.cmcp);
  return false;
}

void ZarScipSignalingStackStop(ZarScipSignalingStack& stack) {
  ZarProtocolStackStop(stack.endpoint->stack());
  ZarCmcpSignalingStackStop(*stack.cmcp);
}

std::shared_ptr<ZarRemoteEntity> ZarScipSignalingStackGetRemote(ZarScipSignalingStack& stack, const ZarScipUri& uri,
                                                                std::optional<ZarTransportAddress> where) {
  if (!where) where = BuildAddressFromScipUri(uri, *stack.transports);
  return where ? ZarProtocolStackGetRemote(stack.endpoint->stack(), ZarScipUriFormat(uri), *where) : nullptr;
}

ZarScipEndpoint& ZarScipSignalingStackGetEndpoint(ZarScipSignalingStack& stack) { return *stack.endpoint; }

const std::shared_ptr<ZarCmcpSignalingStack>& ZarScipSignalingStackGetCmcp(ZarScipSignalingStack& stack) {
  return stack.cmcp;
}
