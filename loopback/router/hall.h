// The conferences of a router and who sits in them, whatever kind of session has brought its members.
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
struct RouterHall {
  explicit RouterHall(RouterOwner given) : owner(std::move(given)) {}

  /// Calls `act(seat)` under the lock, if there is that seat.
  template <class Act>
  void at(const std::string& address, Act act) {
    const ZarNotifier::Lock guard(outbox, lock);
    if (const auto seat = seats.find(address); seat != seats.end()) act(seat->second);
  }

  /// What a member of whoever has this seat asks for when it joins; see ZarCmcpJoinListener.
  ZarCmcpResult admitMember(const std::string& address, const std::shared_ptr<ZarCmcpServerMember>& member,
                            ZarCmcpConference& operations);
  std::vector<std::string> members(const std::string& conference) const;
  void setSelection(const std::string& address, std::vector<std::string> addresses);

  // With the lock held.
  RouterConference& conferenceOf(const std::string& name) {
    return conferences.try_emplace(name, outbox, !owner.runsMedia).first->second;
  }
  void setSources(RouterSeat& seat, std::vector<ZarSourceDescription> sources);
  void leave(RouterSeat& seat);
  template <class Function, class... Arguments>
  void tellOwner(const Function& function, Arguments... arguments) {
    if (function) outbox.post([&function, arguments...] { function(arguments...); });
  }

  const RouterOwner owner;
  mutable std::mutex lock;
  ZarNotifier outbox;
  std::map<std::string, RouterSeat> seats;  ///< by address
  std::map<std::string, RouterConference> conferences;

 private:
  /// Names a member without keeping it: news of one that has been replaced finds no seat.
  struct Ticket {
    std::string address;
    std::weak_ptr<ZarCmcpServerMember> member;
  };

  template <class Act>
  void atMember(const Ticket& ticket, Act act) {
    at(ticket.address, [&, member = ticket.member.lock()](RouterSeat& seat) {
      if (member && seat.member == member) act(seat);
    });
  }
  void join(const Ticket& ticket, const Admission& admission);
  ZarCmcpConference operationsFor(const Ticket& ticket);
};

}  // namespace loopback
