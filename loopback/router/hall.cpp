/*
 * Seats members in conferences and carries their requests to the conference and to the router's
 * owner. admitMember() asks the owner and hands back a set of operations; join(), run as the
 * admitted one, then fills the seat. The other operations hold a ticket with a weak reference, and
 * reach the seat only while it still has that very member. Seats change under the one lock, while
 * news for the owner is posted to the outbox.
 */
#include "loopback/router/hall.h"

namespace loopback {

ZarCmcpResult RouterHall::admitMember(const std::string& address, const std::shared_ptr<ZarCmcpServerMember>& member,
                                      ZarCmcpConference& operations) {
  const auto info = ZarCmcpServerMemberGetInfo(*member);
  const auto admission = owner.admitMember ? owner.admitMember(info) : Admission{};
  if (admission.result != ZarCmcpResult::Ok) return admission.result;
  const Ticket ticket{address, member};
  operations = operationsFor(ticket);
  // A held member gets no admitted operation, so nothing here seats or rejects it.
  if (admission.verdict != Admission::Verdict::Hold)
    operations.admitted = [this, ticket, admission] { join(ticket, admission); };
  // Stays as it is when no seat has this address, since at() then doesn't call the function.
  auto result = ZarCmcpResult::NoSession;
  at(address, [&](RouterSeat& seat) { result = seat.member ? ZarCmcpResult::AlreadyInConference : ZarCmcpResult::Ok; });
  return result;
}

void RouterHall::join(const Ticket& ticket, const Admission& admission) {
  const auto member = ticket.member.lock();
  const auto info = ZarCmcpServerMemberGetInfo(*member);
  bool accepted = false;
  at(ticket.address, [&](RouterSeat& seat) {
    // Looked at again, as the seat may have been taken since admitMember() found it free.
    accepted = !seat.member && admission.verdict == Admission::Verdict::Accept;
    if (!accepted) return;
    seat.member = member;
    seat.conference = info.conference;
    const auto name =
        info.displayText || !seat.session ? info.displayText : ZarScipSessionGetRemoteDisplayText(*seat.session);
    seat.entry.displayText = name.value_or("");
    seat.entry.flags = info.flags;
    // Posted ahead of what the conference posts in join(), so the member is accepted before it is
    // told anything.
    outbox.post([member] { ZarCmcpServerMemberAccept(*member); });
    conferenceOf(seat.conference).join(seat, admission);
    tellOwner(owner.joined, seat.address, seat.conference);
  });
  // Also reached when the address no longer has a seat.
  if (!accepted) ZarCmcpServerMemberReject(*member);
}

ZarCmcpConference RouterHall::operationsFor(const Ticket& ticket) {
  // Wraps `act` as an operation that gets the member's seat and conference, while the member has a seat.
  const auto seated = [this, ticket](auto act) {
    return [this, ticket, act](const auto&... arguments) {
      atMember(ticket, [&](RouterSeat& seat) { act(seat, conferenceOf(seat.conference), arguments...); });
    };
  };
  ZarCmcpConference operations;
  // Both endings share this. Whichever comes first empties the seat, so the second finds no
  // matching member and does nothing. leave() may erase the conference, so the reference to it
  // mustn't be used afterwards.
  const auto gone = seated([this](RouterSeat& seat, RouterConference&, auto...) { leave(seat); });
  operations.terminated = gone;
  operations.left = gone;
  operations.updated = seated([](RouterSeat& seat, RouterConference& conference, ZarParticipantFlags flags) {
    seat.entry.flags = flags;
    conference.update(seat);
  });
  operations.subscribed = seated([](RouterSeat& seat, RouterConference& conference, ZarCmcpPackage package) {
    if (package == ZarCmcpPackage::Participant) conference.sendRoster(seat);
    if (package == ZarCmcpPackage::SelectedParticipant) conference.sendSelection(seat);
  });
  operations.genericData = seated(
      [](RouterSeat& seat, RouterConference& conference, const auto& command) { conference.receive(seat, command); });
  operations.selectAudio = seated([this](RouterSeat& seat, RouterConference&, std::uint32_t count) {
    tellOwner(owner.selectAudio, seat.address, count);
  });
  operations.selectVideo = [this, ticket](const auto& requests) {
    atMember(ticket, [&](RouterSeat& seat) { tellOwner(owner.selectVideo, seat.address, requests); });
    return true;
  };
  operations.showSource = [this, ticket](const std::string& sourceId, ZarCmcpStreamState state, const auto& request) {
    // When the owner runs the media, the conference isn't searched and the answer is Ok. Otherwise
    // show() decides, and without a seat the source stays unknown.
    bool known = owner.runsMedia;
    atMember(ticket, [&](RouterSeat& seat) {
      if (!known) known = conferenceOf(seat.conference).show(seat, sourceId, state == ZarCmcpStreamState::on, request);
      tellOwner(owner.show, seat.address, sourceId, state, request);
    });
    return known ? ZarCmcpResult::Ok : ZarCmcpResult::UnknownSource;
  };
  return operations;
}

void RouterHall::leave(RouterSeat& seat) {
  if (!seat.member) return;
  auto& conference = conferenceOf(seat.conference);
  conference.leave(seat);
  // A conference that still has tables of its own stays, even without members.
  if (conference.isBlank()) conferences.erase(seat.conference);
  // The move leaves seat.member null, which marks the seat as free.
  outbox.post([last = std::move(seat.member)] {});  // released after unlocking
  tellOwner(owner.left, seat.address, seat.conference);
}

void RouterHall::setSources(RouterSeat& seat, std::vector<ZarSourceDescription> sources) {
  if (seat.entry.sources == sources) return;
  seat.entry.sources = std::move(sources);
  if (seat.member) conferenceOf(seat.conference).update(seat);
}

std::vector<std::string> RouterHall::members(const std::string& conference) const {
  const std::lock_guard guard(lock);
  // Looked up with find(), as conferenceOf() would create the conference.
  const auto found = conferences.find(conference);
  return found == conferences.end() ? std::vector<std::string>() : found->second.addresses();
}

void RouterHall::setSelection(const std::string& address, std::vector<std::string> addresses) {
  at(address, [&](RouterSeat& seat) {
    seat.selection = std::move(addresses);
    if (seat.member) conferenceOf(seat.conference).sendSelection(seat);
  });
}

}  // namespace loopback
