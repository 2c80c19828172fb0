// The components of an XMPP server that have been discovered, and what this side answers to a discovery.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

struct ZarXmppRemoteComponent {
  std::string name{};
  std::vector<std::string> features{};

  bool operator==(const ZarXmppRemoteComponent&) const = default;
};

struct ZarXmppLocalComponent {
  std::string name{};
  std::vector<std::pair<std::string, std::string>> identities{};
  std::vector<std::string> features{};
};

/// Its operations may be called from any thread. Dropping it waits for the listener's calls on other threads.
struct ZarXmppComponentManagement2;

/// Called without a lock. Either may be empty.
struct ZarXmppComponentListener {
  std::function<void(const std::shared_ptr<const ZarXmppRemoteComponent>&)> addedOrChanged{};
  std::function<void(const std::shared_ptr<const ZarXmppRemoteComponent>&, bool connected)> connectivityChanged{};
};

std::shared_ptr<ZarXmppComponentManagement2> ZarXmppComponentManagement2Construct(ZarXmppLocalComponent local);

/// Waits for the former listener's calls on other threads. What happens meanwhile is not reported.
void ZarXmppComponentManagement2SetListener(ZarXmppComponentManagement2& registry, ZarXmppComponentListener listener);

/// Replaces the one of its name. It is reported when it is new, or differs.
void ZarXmppComponentManagement2AddComponent(ZarXmppComponentManagement2& registry, ZarXmppRemoteComponent component);

/// Null for an unknown name.
std::shared_ptr<const ZarXmppRemoteComponent> ZarXmppComponentManagement2FindComponent(
    const ZarXmppComponentManagement2& registry, const std::string& name);

/// An unknown name is ignored.
void ZarXmppComponentManagement2ConnectivityChanged(ZarXmppComponentManagement2& registry, const std::string& name,
                                                    bool connected);

const ZarXmppLocalComponent& ZarXmppComponentManagement2GetLocal(const ZarXmppComponentManagement2& registry);
