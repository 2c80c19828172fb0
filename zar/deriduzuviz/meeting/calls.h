// The incoming calls of all users who are or were signed in. Any thread may call.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "zar/client/usermediaendpoint.h"
#include "zar/deriduzuviz/calls.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"

struct DarodCalls;

std::shared_ptr<DarodCalls> DarodCallsConstruct();

/// The user whom a call is for.
struct DarodCallUser {
  std::shared_ptr<DarodEndpoint> endpoint{};
  std::shared_ptr<ZarUserMediaEndpoint> mediaEndpoint{};
  bool isTenantTokenLogin = false;
  std::function<std::vector<ZarLocalConnection>()> createMediaConnections{};
};
/// False when nobody takes it.
bool DarodCallsTake(DarodCalls& calls, const DarodCallUser& user, const std::shared_ptr<ZarIncomingCall>& signalling);

bool DarodCallsEnd(DarodCalls& calls, const std::string& id);
/// All of this user's, who takes no other from then on.
void DarodCallsEndFor(DarodCalls& calls, const std::shared_ptr<ZarUserMediaEndpoint>& mediaEndpoint);

// ---- Called by tests alone ----

/// Gives back the listener before, to be dropped under no lock.
[[nodiscard]] std::shared_ptr<const void> DarodCallsRegisterListener(DarodCalls& calls, DarodCallEvents events);

bool DarodCallsAccept(DarodCalls& calls, const std::string& id);
