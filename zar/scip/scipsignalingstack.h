// The session signalling of this endpoint: its listen addresses, its peers and its dialogs.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/timer/clock.h"
#include "base/zarnet/transportmanager.h"
#include "zar/scip/scipdialog.h"
#include "zar/scip/scipuri.h"

struct ZarCmcpSignalingStack;

/// Dropping it stops it and lets its dialogs go.
struct ZarScipSignalingStack;

/// `opener` makes the dialog for a command that opens one (see ZarScipTraits::opensDialog), or refuses it. Without an
/// opener all are refused.
std::shared_ptr<ZarScipSignalingStack> ZarScipSignalingStackConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                                      std::shared_ptr<ZarTransportManager> transports,
                                                                      ZarScipEndpoint::Opener opener);

/// Marks the packets of the listeners that are added from now on.
void ZarScipSignalingStackSetDscp(ZarScipSignalingStack& stack, int value);

/// Null while the stack runs. Whether the address can be had shows when the stack starts.
std::shared_ptr<ZarSocket> ZarScipSignalingStackAddListener(ZarScipSignalingStack& stack, const ZarScipUri& uri,
                                                            const ZarTransportAddress& address,
                                                            ZarStackAccess access = ZarStackAccess::Listens);

bool ZarScipSignalingStackStart(ZarScipSignalingStack& stack);
void ZarScipSignalingStackStop(ZarScipSignalingStack& stack);

/// The peer of that URI, which is reached at `where`, or else at the URI's own host, port and transport. Null, with a
/// line in the log, when there is no such way.
std::shared_ptr<ZarRemoteEntity> ZarScipSignalingStackGetRemote(ZarScipSignalingStack& stack, const ZarScipUri& uri,
                                                                std::optional<ZarTransportAddress> where = {});

/// Where dialogs are made.
ZarScipEndpoint& ZarScipSignalingStackGetEndpoint(ZarScipSignalingStack& stack);

/// The conference control that travels in its sessions. It starts, stops and ends with this stack.
const std::shared_ptr<ZarCmcpSignalingStack>& ZarScipSignalingStackGetCmcp(ZarScipSignalingStack& stack);
