// The conferences of a router and the endpoints that are in them, whatever kind of session has brought its members.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "loopback/router/conference.h"

namespace loopback {

/// Everything is decided under one lock and done through one outbox, so all members hear of changes in the same order.
struct RouterRegistry {
  explicit RouterRegistry(RouterOwner given) : owner(std::move(given)) {}

  /// Calls `act(endpoint)` under the lock, if there is that endpoint.
  template <class Act>
  void at(const std::string& address, Act act) {
    const ZarNotifier::Lock guard(outbox, lock);
    if (const auto endpoint = endpoints.find(address); endpoint != endpoints.end()) act(endpoint->second);
  }

  /// What a member of this endpoint asks for when it joins; see ZarCmcpJoinListener.
  ZarCmcpResult admitMember(const std::string& address, const std::shared_ptr<ZarCmcpServerMember>& member,
                            ZarCmcpConference& operations);
  std::vector<std::string> members(const std::string& conference) const;
  void setSelection(const std::string& address, std::vector<std::string> addresses);

  // With the lock held.
  RouterConference& conferenceOf(const std::string& name) {
    return conferences.try_emplace(name, outbox, !owner.runsMedia).first->second;
  }
  void setSources(RouterEndpoint& endpoint, std::vector<ZarSourceDescription> sources);
  void leave(RouterEndpoint& endpoint);
  template <class Function, class... Arguments>
  void tellOwner(const Function& function, Arguments... arguments) {
    if (function) outbox.post([&function, arguments...] { function(arguments...); });
  }

  const RouterOwner owner;
  mutable std::mutex lock;
  ZarNotifier outbox;
  std::map<std::string, RouterEndpoint> endpoints;  ///< by address
  std::map<std::string, RouterConference> conferences;

 private:
  /// Refers to a member without keeping it: events of one that has been replaced find no endpoint.
  struct MemberRef {
    std::string address;
    std::weak_ptr<ZarCmcpServerMember> member;
  };

  template <class Act>
  void atMember(const MemberRef& ref, Act act) {
    at(ref.address, [&, member = ref.member.lock()](RouterEndpoint& endpoint) {
      if (member && endpoint.member == member) act(endpoint);
    });
  }
  void join(const MemberRef& ref, const Admission& admission);
  ZarCmcpConference operationsFor(const MemberRef& ref);
};

}  // namespace loopback
