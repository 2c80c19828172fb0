#include "zar/xmpp/plugin/discovery.h"

#include <algorithm>

#include "zar/xmpp/address.h"
#include "zar/xmpp/answers.h"
#include "zar/xmpp/plugin/log.h"

namespace {

/// How long a service may take to answer, repeated requests included.
constexpr std::chrono::seconds kRoomServicePatience{10}, kPatience{30};
constexpr std::chrono::seconds kPause{1};
/// Stands for the list of services among those that are asked.
constexpr char kList[] = "";

}  // namespace

bool ZarXmppRemoteComponentOffers(const ZarXmppRemoteComponent& component, std::string_view feature) {
  return std::ranges::find(component.features, feature) != component.features.end();
}

ZarXmppDiscovery::ZarXmppDiscovery(std::shared_ptr<ZarXmppStream> stream, std::shared_ptr<ovra5::Clock> clock,
                                   ZarXmppLocalComponent local)
    : stream_(std::move(stream)),
      clock_(std::move(clock)),
      registry_(ZarXmppComponentManagement2Construct(std::move(local))) {}

void ZarXmppDiscovery::setListener(ZarXmppComponentListener listener) {
  ZarXmppComponentManagement2SetListener(*registry_, std::move(listener));
}

std::string ZarXmppDiscovery::server() const {
  const std::string address = stream_->address(), domain = ZarXmppDomain(address);
  return address.find('@') != address.npos ? domain : domain.substr(domain.find('.') + 1);
}

std::string ZarXmppDiscovery::preferredRooms() const { return "muc." + server(); }

void ZarXmppDiscovery::start(std::function<void(const std::string&)> roomsFound) {
  roomsFound_ = std::move(roomsFound);
  unanswered_ = {kList, preferredRooms()};
  ask(preferredRooms(), clock_->now() + kRoomServicePatience);
  askForServices();
}

void ZarXmppDiscovery::askForServices() {
  stream_->request({.to = server(), .type = ZarXmppIqAttrsType::get, .payload = ZarXmppDiscoItemsQuery{}},
                   [weak = weak_from_this()](const auto& answer) {
                     const auto self = weak.lock();
                     if (!self) return;
                     if (const auto* list = ZarXmppAnswerGet<ZarXmppDiscoItemsQuery>(answer)) {
                       for (const auto& item : list->item) {
                         if (item.jid != self->preferredRooms() && self->isService(item.jid)) self->ask(item.jid);
                       }
                     }
                     self->conclude(kList);
                   });
}

void ZarXmppDiscovery::ask(const std::string& address) {
  unanswered_.insert(address);
  ask(address, clock_->now() + kPatience);
}

void ZarXmppDiscovery::ask(const std::string& address, ovra5::Clock::Time until) {
  if (address == stream_->address()) {
    ZAR_XMPP_LOG(Info, "Ignoring self discovering: %s", address.c_str());
    return conclude(address);
  }
  stream_->request(
      {.to = address, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppDiscoInfoQuery{}},
      [weak = weak_from_this(), address, until](const auto& answer) {
        const auto self = weak.lock();
        if (!self) return;
        self->learn(address, ZarXmppAnswerGet<ZarXmppDiscoInfoQuery>(answer));
        // An error of the type "wait" may come from a component that restarts, so it is asked again.
        const auto* error = ZarXmppAnswerGetError(answer);
        const auto next = self->clock_->now() + kPause;
        if (!error || error->type != ZarXmppStanzaErrorAttrsType::wait || next >= until) return self->conclude(address);
        self->clock_->callAt(next, [weak, address, until] {
          if (const auto alive = weak.lock()) alive->ask(address, until);
        });
      },
      until - clock_->now());
}

void ZarXmppDiscovery::learn(const std::string& address, const ZarXmppDiscoInfoQuery* info) {
  const bool administers = info && std::ranges::any_of(info->identity, [](const auto& identity) {
                             return identity.category == "component" && identity.type == "admin";
                           });
  {
    const std::lock_guard guard(lock_);
    if (administers ? administration_.empty() : administration_ == address) {
      ZAR_XMPP_LOG(Info, "Admin component %s %s", address.c_str(), administers ? "added" : "removed");
      administration_ = administers ? address : "";
    }
  }
  ZarXmppComponentManagement2ConnectivityChanged(*registry_, address, info != nullptr);
  if (!info) return;
  ZarXmppRemoteComponent component{.name = address};
  for (const auto& feature : info->feature) component.features.push_back(feature.var);
  std::erase(rooms_, address);
  if (ZarXmppRemoteComponentOffers(component, zar_xmpp_muc_xsd.xmlns)) rooms_.push_back(address);
  ZarXmppComponentManagement2AddComponent(*registry_, std::move(component));
}

void ZarXmppDiscovery::conclude(const std::string& address) {
  unanswered_.erase(address);
  auto found = std::ranges::find(rooms_, preferredRooms());
  if (found == rooms_.end() && !unanswered_.contains(preferredRooms())) found = rooms_.begin();
  const bool hasRooms = found != rooms_.end();
  if (!roomsFound_ || (hasRooms ? !reportedRooms_.value_or("").empty() : reportedRooms_ || !unanswered_.empty()))
    return;
  reportedRooms_ = hasRooms ? *found : "";
  roomsFound_(*reportedRooms_);
}

bool ZarXmppDiscovery::isService(const std::string& address) const {
  const std::string domain = server();
  return !domain.empty() && address.find_first_of("@/") == address.npos &&
         (address == domain || address.ends_with('.' + domain));
}

bool ZarXmppDiscovery::offers(const std::string& service, std::string_view feature) const {
  const auto component = ZarXmppComponentManagement2FindComponent(*registry_, service);
  return component && ZarXmppRemoteComponentOffers(*component, feature);
}

std::string ZarXmppDiscovery::administration() const {
  const std::lock_guard guard(lock_);
  return administration_;
}

ZarXmppDiscoInfoQuery ZarXmppDiscovery::describe(const ZarXmppDiscoInfoQuery& question) const {
  const ZarXmppLocalComponent& local = ZarXmppComponentManagement2GetLocal(*registry_);
  ZarXmppDiscoInfoQuery answer{.node = question.node};
  for (const auto& [category, type] : local.identities) answer.identity.push_back({category, type, local.name});
  for (const auto& feature : local.features) answer.feature.push_back({feature});
  return answer;
}
