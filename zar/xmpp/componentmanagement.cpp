#include "zar/xmpp/componentmanagement.h"

#include <map>
#include <mutex>

#include "base/zartask/callbackgate.h"

struct ZarXmppComponentManagement2 {
  explicit ZarXmppComponentManagement2(ZarXmppLocalComponent local) : local(std::move(local)) {}
  ~ZarXmppComponentManagement2() { gate.close(); }

  template <class Function, class... Arguments>
  void report(Function ZarXmppComponentListener::*function, const Arguments&... arguments) {
    const auto pass = gate.enter();
    std::unique_lock guard(lock);
    const auto call = pass ? listener.*function : nullptr;
    guard.unlock();
    if (call) call(arguments...);
  }

  const ZarXmppLocalComponent local;
  ZarCallbackGate gate;
  mutable std::mutex lock;
  std::map<std::string, std::shared_ptr<const ZarXmppRemoteComponent>> components;
  ZarXmppComponentListener listener;
};

std::shared_ptr<ZarXmppComponentManagement2> ZarXmppComponentManagement2Construct(ZarXmppLocalComponent local) {
  return std::make_shared<ZarXmppComponentManagement2>(std::move(local));
}

void ZarXmppComponentManagement2SetListener(ZarXmppComponentManagement2& registry, ZarXmppComponentListener listener) {
  registry.gate.close();
  const std::lock_guard guard(registry.lock);
  std::swap(registry.listener, listener);
  registry.gate.open();
}

void ZarXmppComponentManagement2AddComponent(ZarXmppComponentManagement2& registry, ZarXmppRemoteComponent component) {
  const auto added = std::make_shared<const ZarXmppRemoteComponent>(std::move(component));
  {
    const std::lock_guard guard(registry.lock);
    auto& known = registry.components[added->name];
    if (known && *known == *added) return;
    known = added;
  }
  registry.report(&ZarXmppComponentListener::addedOrChanged, added);
}

std::shared_ptr<const ZarXmppRemoteComponent> ZarXmppComponentManagement2FindComponent(
    const ZarXmppComponentManagement2& registry, const std::string& name) {
  const std::lock_guard guard(registry.lock);
  const auto found = registry.components.find(name);
  return found == registry.components.end() ? nullptr : found->second;
}

void ZarXmppComponentManagement2ConnectivityChanged(ZarXmppComponentManagement2& registry, const std::string& name,
                                                    bool connected) {
  if (const auto component = ZarXmppComponentManagement2FindComponent(registry, name))
    registry.report(&ZarXmppComponentListener::connectivityChanged, component, connected);
}

const ZarXmppLocalComponent& ZarXmppComponentManagement2GetLocal(const ZarXmppComponentManagement2& registry) {
  return registry.local;
}
