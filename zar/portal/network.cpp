// Keeping the link to the endpoint manager through changes of the network, and through sleep.
#include <algorithm>
#include <cstdlib>

#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

constexpr char kRemainVariable[] = "DAROD_REMAIN_IN_CONF_UPON_NETWORKINTERFACE_INTERRUPTION";

/// How long a conference survives without a network. A change of the Wi-Fi takes seconds, and between two access points
/// the carrier is lost for a moment. A tunnel takes up to 25 s, after which the network has to be found again. The
/// media survive a little more.
constexpr auto kLongestGap = 28s;

/// Ends a conference together with the network. Its router is forgotten here, since a leave is refused from now on.
void loseNetwork(Locked& s) {
  if (changeState(s, Event::NetworkLost, ZarPortalConnectivity::NoValidInterfaces)) forgetRouter(s);
}

void onAllLost(Locked& s) {
  s->network.wasInConference |= s->state == State::InConference;
  ZAR_PORTAL_LOG(Warning, "OnNetworkInterfaceChangeReceived: No valid interfaces available.");
  if (const char* remains = std::getenv(kRemainVariable); remains && std::string_view(remains) == "TRUE") {
    ZAR_PORTAL_LOG(Info, "Ignore network interface interruption based on environmental variable %s", kRemainVariable);
    return;
  }
  if (s->state != State::InConference) return loseNetwork(s);
  setAlarm(s, s->network.gapLimit, kLongestGap, loseNetwork);
}

/// Asks the endpoint manager whether it still hears us.
void probe(Locked& s) {
  ZAR_PORTAL_LOG(Info, "Valid interfaces available. Calling ZarCsEpClientSendEndpointChanged to test VM connectivity");
  changeState(s, Event::LinkLost, ZarPortalConnectivity::NoCommunication);
  const auto answered = [weak = s.session.weak_from_this(), number = s->link.number](bool isAcknowledged) {
    onEventWorker(weak, [=](Locked& later) {
      if (later->link.number != number) return;
      if (!isAcknowledged) return restartLink(later, RestartReason::NetworkInterfaceChanged);
      if (later->link.isBound && !later->network.addresses.empty())
        changeState(later, Event::ProbeAcknowledged, ZarPortalConnectivity::Connected);
    });
  };
  s.afterwards([client = s->link.client, status = withConference(s), answered] {
    if (!ZarCsEpClientSendEndpointChanged(*client, status, answered)) answered(false);
  });
}

/// A client that isn't running retries by itself, so it is only restarted when that was put off during a call.
void onChanged(Locked& s) {
  if (s->state == State::Idle || s->state == State::InConference) return;
  const bool wasInConference = std::exchange(s->network.wasInConference, false);
  if (std::exchange(s->network.hasSlept, false) || s->link.restartsAfterCall)
    return restartLink(s, RestartReason::NetworkInterfaceChanged);
  auto state = ZarCsEpClientState::NotStarted;
  if (!s->link.client || ZarCsEpClientGetStatus(*s->link.client, &state) != ZarCsEpClientStatus::OK ||
      state != ZarCsEpClientState::Running)
    return;
  if (wasInConference) return restartLink(s, RestartReason::NetworkInterfaceChanged);
  probe(s);
}

/// True when they differ from those known so far.
bool takeAddresses(Locked& s, const ZarPortalSystem::Interfaces& interfaces) {
  auto valid = ZarPortalValidAddresses(interfaces, ZarHostIsLoopback(s->portal.host));
  if (valid == s->network.addresses) return false;
  std::string list;
  for (const auto& address : valid) list += (list.empty() ? "" : ",") + address;
  ZAR_PORTAL_LOG(Info, "Valid network interface addresses of machine are: %s", list.c_str());
  s->network.addresses = std::move(valid);
  return true;
}

void onInterfaces(Locked& s, const ZarPortalSystem::Interfaces& interfaces) {
  s->network.hasReported = true;
  const auto known = s->network.addresses;
  if (!takeAddresses(s, interfaces)) return;
  stopAlarm(s, s->network.gapLimit);
  // A further address cuts nothing off. It often comes moments after the first, when a join may be under way.
  if (!known.empty() && std::ranges::includes(s->network.addresses, known)) return;
  s->network.addresses.empty() ? onAllLost(s) : onChanged(s);
}

void onWakeUp(Session& session, std::chrono::nanoseconds asleep) {
  // The monitor notices the sleep when it is over.
  const auto seconds = std::chrono::round<std::chrono::seconds>(asleep).count();
  ZAR_PORTAL_LOG(Warning, "Recieved system SLEEP event (%lld s)", static_cast<long long>(seconds));
  ZAR_PORTAL_LOG(Warning, "Recieved system WAKE event");
  // A conference outlives a short sleep as it does a gap between two networks.
  if (asleep < kLongestGap && Locked(session)->state == State::InConference) return;
  ZAR_PORTAL_LOG(Warning, "Report NoValidNetworkInterfaces as we are waking up from sleep");
  const auto interfaces = session.settings.system.getInterfaces();  // the monitor tells only of changes
  Locked s(session);
  loseNetwork(s);
  s->network.hasSlept = true;
  s->network.addresses.clear();
  onInterfaces(s, interfaces);
}

}  // namespace

void watchNetwork(Session& session) {
  const auto& system = session.settings.system;
  const auto weak = session.weak_from_this();
  auto interfaces = system.watchInterfaces([weak](const ZarPortalSystem::Interfaces& now) {
    onEventWorker(weak, [now](Locked& s) { onInterfaces(s, now); });
  });
  auto wakeUps = system.watchWakeUps([weak](std::chrono::nanoseconds asleep) {
    onEventWorker(weak, Task([asleep](Session& session) { onWakeUp(session, asleep); }));
  });
  const auto present = system.getInterfaces();  // read after the watch has begun, so that no change is missed
  Locked s(session);
  if (!s->network.hasReported && !takeAddresses(s, present)) ZAR_PORTAL_LOG(Warning, "No valid interfaces!");
  s->network.interfaces = std::move(interfaces);
  s->network.wakeUps = std::move(wakeUps);
}

}  // namespace portalsession
