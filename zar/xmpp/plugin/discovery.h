// Which services the server of a sign-in has, and what each can do (XEP-0030). What was found lies in the registry of
// components, whose listener hears of each that is new or has changed.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "zar/xmpp/componentmanagement.h"
#include "zar/xmpp/stream/stream.h"

/// `feature`: a namespace, such as `zar_xmpp_muc_xsd.xmlns` of those that have a room.
bool ZarXmppRemoteComponentOffers(const ZarXmppRemoteComponent& component, std::string_view feature);

class ZarXmppDiscovery : public std::enable_shared_from_this<ZarXmppDiscovery> {
 public:
  ZarXmppDiscovery(std::shared_ptr<ZarXmppStream> stream, ZarXmppLocalComponent local);

  void setListener(ZarXmppComponentListener listener);

  /// Asks the service of rooms first, and then all others. Once the stream is open.
  void start();
  /// Asks one service, perhaps again.
  void ask(const std::string& address);

  /// Whether only the server, or one of its components, can speak from this address.
  bool isService(const std::string& address) const;
  bool offers(const std::string& service, std::string_view feature) const;
  /// Where moderation requests go; empty when the server has no such component.
  std::string administration() const;

  /// What this side answers.
  ZarXmppDiscoInfoQuery describe(const ZarXmppDiscoInfoQuery& question) const;

 private:
  /// Where this side has its account, or is a component.
  std::string server() const;
  void askThen(const std::string& address, std::chrono::seconds patience, std::function<void(ZarXmppDiscovery&)> then);
  void learn(const std::string& address, const ZarXmppDiscoInfoQuery& info);
  void askForServices();

  const std::shared_ptr<ZarXmppStream> stream_;
  const std::shared_ptr<ZarXmppComponentManagement2> registry_;
  mutable std::mutex lock_;
  std::string administration_;
};
