#include "zar/xmpp/plugin/discovery.h"

#include <algorithm>

#include "zar/xmpp/address.h"
#include "zar/xmpp/plugin/answers.h"
#include "zar/xmpp/plugin/log.h"

namespace {

/// The other services don't wait longer than this for that of the rooms.
constexpr std::chrono::seconds kRoomServicePatience{10}, kPatience{30};

const std::string kRoomServicePrefix = "muc.";

}  // namespace

bool ZarXmppRemoteComponentOffers(const ZarXmppRemoteComponent& component, std::string_view feature) {
  return std::ranges::find(component.features, feature) != component.features.end();
}

ZarXmppDiscovery::ZarXmppDiscovery(std::shared_ptr<ZarXmppStream> stream, ZarXmppLocalComponent local)
    : stream_(std::move(stream)), registry_(ZarXmppComponentManagement2Construct(std::move(local))) {}

void ZarXmppDiscovery::setListener(ZarXmppComponentListener listener) {
  ZarXmppComponentManagement2SetListener(*registry_, std::move(listener));
}

std::string ZarXmppDiscovery::server() const {
  const std::string address = stream_->address(), domain = ZarXmppDomain(address);
  return address.find('@') != address.npos ? domain : domain.substr(domain.find('.') + 1);
}

void ZarXmppDiscovery::start() {
  askThen(kRoomServicePrefix + server(), kRoomServicePatience, [](ZarXmppDiscovery& self) { self.askForServices(); });
}

void ZarXmppDiscovery::askForServices() {
  const std::string domain = server();
  stream_->request({.to = domain, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppDiscoItemsQuery{}},
                   [weak = weak_from_this(), rooms = kRoomServicePrefix + domain](const auto& answer) {
                     const auto self = weak.lock();
                     const auto* list = ZarXmppAnswerGet<ZarXmppDiscoItemsQuery>(answer);
                     if (!self || !list) return;
                     for (const auto& item : list->item) {
                       if (item.jid != rooms && self->isService(item.jid)) self->ask(item.jid);
                     }
                   });
}

void ZarXmppDiscovery::ask(const std::string& address) {
  askThen(address, kPatience, [](ZarXmppDiscovery&) {});
}

void ZarXmppDiscovery::askThen(const std::string& address, std::chrono::seconds patience,
                               std::function<void(ZarXmppDiscovery&)> then) {
  if (address == stream_->address()) {
    ZAR_XMPP_LOG(Info, "Ignoring self discovering: %s", address.c_str());
    return then(*this);
  }
  stream_->request(
      {.to = address, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppDiscoInfoQuery{}},
      [weak = weak_from_this(), address, then](const auto& answer) {
        const auto self = weak.lock();
        if (!self) return;
        const auto* info = ZarXmppAnswerGet<ZarXmppDiscoInfoQuery>(answer);
        ZarXmppComponentManagement2ConnectivityChanged(*self->registry_, address, info != nullptr);
        if (info) self->learn(address, *info);
        then(*self);
      },
      patience);
}

void ZarXmppDiscovery::learn(const std::string& address, const ZarXmppDiscoInfoQuery& info) {
  ZarXmppRemoteComponent component{.name = address};
  for (const auto& feature : info.feature) component.features.push_back(feature.var);
  const bool administers = std::ranges::any_of(
      info.identity, [](const auto& identity) { return identity.category == "component" && identity.type == "admin"; });
  {
    const std::lock_guard guard(lock_);
    if (administers ? administration_.empty() : administration_ == address) {
      ZAR_XMPP_LOG(Info, "Admin component %s %s", address.c_str(), administers ? "added" : "removed");
      administration_ = administers ? address : "";
    }
  }
  ZarXmppComponentManagement2AddComponent(*registry_, std::move(component));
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
