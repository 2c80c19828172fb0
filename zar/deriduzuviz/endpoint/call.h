// A call between two endpoints: the counterpart of a room. Its one peer's devices go to the endpoint's speaker and
// view, and the endpoint's selected sources are sent from the answer to the end.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "zar/client/call.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"

/// Dropping the last reference ends it, and leaves nothing of it in the endpoint.
struct DarodCall;

/// Null when the media call can't be made. `ended` is called once, unless the call is dropped before.
std::shared_ptr<DarodCall> DarodCallConstruct(const std::shared_ptr<DarodEndpoint>& endpoint,
                                              std::shared_ptr<ZarUserMediaEndpoint> media,
                                              std::shared_ptr<ZarCallSignalling> signalling,
                                              bool signedInWithTenantToken = false,
                                              std::function<void(ZarCallEndReason)> ended = {});

// ---- Called by tests alone ----

/// Opens the connections that `connect` makes. After a change of this computer's network it is called again, for where
/// they may go on.
bool DarodCallPrepareMedia(DarodCall& call, std::function<std::vector<ZarLocalConnection>()> connect);

/// The far end's address.
std::string DarodCallGetId(const DarodCall& call);

enum class DarodCallState { Calling, Entered, Ended };
DarodCallState DarodCallGetState(const DarodCall& call);

/// Null while it has none.
std::shared_ptr<DarodParticipant> DarodCallGetPeer(const DarodCall& call);
/// How many of the peer's cameras and shares are shown statically.
unsigned DarodCallGetStaticSourceCount(const DarodCall& call);
