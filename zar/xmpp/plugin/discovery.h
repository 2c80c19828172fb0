// Which services the server of a sign-in has, and what each can do (XEP-0030). What was found lies in the registry of
// components, whose listener hears of each that is new or has changed.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/timer/clock.h"
#include "zar/xmpp/componentmanagement.h"
#include "zar/xmpp/stream/stream.h"

/// `feature`: a namespace, such as `zar_xmpp_muc_xsd.xmlns` of those that have a room.
bool ZarXmppRemoteComponentOffers(const ZarXmppRemoteComponent& component, std::string_view feature);

class ZarXmppDiscovery : public std::enable_shared_from_this<ZarXmppDiscovery> {
 public:
  ZarXmppDiscovery(std::shared_ptr<ZarXmppStream> stream, std::shared_ptr<ovra5::Clock> clock,
                   ZarXmppLocalComponent local);

  void setListener(ZarXmppComponentListener listener);

  /// Discovers all services; the stream must be open. `roomsFound` gets the address of the one that has the rooms:
  /// "muc.<server>", or another if that doesn't answer. It gets an empty address when there is none, and is called
  /// again if one appears later.
  void start(std::function<void(const std::string& address)> roomsFound);
  /// Asks one service, perhaps again.
  void ask(const std::string& address);

  /// Whether this is the address of the server or of one of its components, and not a user's.
  bool isService(const std::string& address) const;
  bool offers(const std::string& service, std::string_view feature) const;
  /// Where moderation requests go; empty when the server has no such component.
  std::string administration() const;

  /// This side's answer to a discovery.
  ZarXmppDiscoInfoQuery describe(const ZarXmppDiscoInfoQuery& question) const;

 private:
  /// The domain of the server that this side's account or component belongs to.
  std::string server() const;
  std::string preferredRooms() const;
  void askForServices();
  void ask(const std::string& address, ovra5::Clock::Time until);
  void learn(const std::string& address, const ZarXmppDiscoInfoQuery* info);
  /// The discovery of this address has ended, with an answer or without.
  void conclude(const std::string& address);

  const std::shared_ptr<ZarXmppStream> stream_;
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::shared_ptr<ZarXmppComponentManagement2> registry_;
  mutable std::mutex lock_;
  std::string administration_;

  // Only events of the stream use these.
  std::function<void(const std::string&)> roomsFound_;
  std::set<std::string> unanswered_;  ///< who hasn't answered yet
  std::vector<std::string> rooms_;    ///< the services that have rooms
  std::optional<std::string> reportedRooms_;
};
