/*
 * Takes a member through joining, acting and leaving. A join has two steps: `admitMember` asks the
 * owner and hands out the operations, and `join` runs later as their `admitted` operation and
 * enters the endpoint into a conference. Each operation looks its endpoint up again by address and
 * member, so one that comes after `leave` finds nothing. Endpoints and conferences change under
 * the registry's lock, and the owner hears of it through the outbox.
 */
#include "loopback/router/registry.h"

namespace loopback {

// The owner is asked before the lock is taken, so it may call the router. `result` stays NoSession
// when `at` finds no endpoint. Nothing is reserved here, which is why `join` checks again for
// another member.
ZarCmcpResult RouterRegistry::admitMember(const std::string& address,
                                          const std::shared_ptr<ZarCmcpServerMember>& member,
                                          ZarCmcpConference& operations) {
  const auto info = ZarCmcpServerMemberGetInfo(*member);
  const auto admission = owner.admitMember ? owner.admitMember(info) : Admission{};
  if (admission.result != ZarCmcpResult::Ok) return admission.result;
  const MemberRef ref{address, member};
  operations = operationsFor(ref);
  // On Hold `admitted` stays unset, so `join` doesn't run and the endpoint gets no member.
  if (admission.verdict != Admission::Verdict::Hold)
    operations.admitted = [this, ref, admission] { join(ref, admission); };
  auto result = ZarCmcpResult::NoSession;
  at(address, [&](RouterEndpoint& endpoint) {
    result = endpoint.member ? ZarCmcpResult::AlreadyInConference : ZarCmcpResult::Ok;
  });
  return result;
}

// Of two joins that both passed `admitMember`, the first to get here sets `endpoint.member` and
// the second is rejected. If the endpoint has gone meanwhile, `accepted` stays false too.
void RouterRegistry::join(const MemberRef& ref, const Admission& admission) {
  const auto member = ref.member.lock();
  const auto info = ZarCmcpServerMemberGetInfo(*member);
  bool accepted = false;
  at(ref.address, [&](RouterEndpoint& endpoint) {
    accepted = !endpoint.member && admission.verdict == Admission::Verdict::Accept;
    if (!accepted) return;
    endpoint.member = member;
    endpoint.conference = info.conference;
    const auto name = info.displayText || !endpoint.session ? info.displayText
                                                            : ZarScipSessionGetRemoteDisplayText(*endpoint.session);
    endpoint.entry.displayText = name.value_or("");
    endpoint.entry.flags = info.flags;
    // Posted before the conference's own `join`, so whatever that puts into the same outbox comes
    // after the acceptance.
    outbox.post([member] { ZarCmcpServerMemberAccept(*member); });
    conferenceOf(endpoint.conference).join(endpoint, admission);
    tellOwner(owner.joined, endpoint.address, endpoint.conference);
  });
  if (!accepted) ZarCmcpServerMemberReject(*member);
}

ZarCmcpConference RouterRegistry::operationsFor(const MemberRef& ref) {
  // Wraps `act` as an operation that gets the endpoint and its conference, while it is in that conference.
  const auto whileJoined = [this, ref](auto act) {
    return [this, ref, act](const auto&... arguments) {
      atMember(ref, [&](RouterEndpoint& endpoint) { act(endpoint, conferenceOf(endpoint.conference), arguments...); });
    };
  };
  ZarCmcpConference operations;
  // `leave` empties `endpoint.member`, so if both events come, the second fails the check in
  // `atMember`.
  const auto gone = whileJoined([this](RouterEndpoint& endpoint, RouterConference&, auto...) { leave(endpoint); });
  operations.terminated = gone;
  operations.left = gone;
  operations.updated =
      whileJoined([](RouterEndpoint& endpoint, RouterConference& conference, ZarParticipantFlags flags) {
        endpoint.entry.flags = flags;
        conference.update(endpoint);
      });
  operations.subscribed =
      whileJoined([](RouterEndpoint& endpoint, RouterConference& conference, ZarCmcpPackage package) {
        if (package == ZarCmcpPackage::Participant) conference.sendRoster(endpoint);
        if (package == ZarCmcpPackage::SelectedParticipant) conference.sendSelection(endpoint);
      });
  operations.genericData = whileJoined([](RouterEndpoint& endpoint, RouterConference& conference, const auto& command) {
    conference.receive(endpoint, command);
  });
  operations.selectAudio = whileJoined([this](RouterEndpoint& endpoint, RouterConference&, std::uint32_t count) {
    tellOwner(owner.selectAudio, endpoint.address, count);
  });
  // Written out because `whileJoined` returns nothing. The result is true even if the member has
  // left.
  operations.selectVideo = [this, ref](const auto& requests) {
    atMember(ref, [&](RouterEndpoint& endpoint) { tellOwner(owner.selectVideo, endpoint.address, requests); });
    return true;
  };
  operations.showSource = [this, ref](const std::string& sourceId, ZarCmcpStreamState state, const auto& request) {
    // An owner that runs the media makes every source count as known. Otherwise the conference
    // decides, and a member that has left gets UnknownSource. The owner is told of a joined
    // member's wish even when the source is unknown.
    bool known = owner.runsMedia;
    atMember(ref, [&](RouterEndpoint& endpoint) {
      if (!known)
        known = conferenceOf(endpoint.conference).show(endpoint, sourceId, state == ZarCmcpStreamState::on, request);
      tellOwner(owner.show, endpoint.address, sourceId, state, request);
    });
    return known ? ZarCmcpResult::Ok : ZarCmcpResult::UnknownSource;
  };
  return operations;
}

void RouterRegistry::leave(RouterEndpoint& endpoint) {
  if (!endpoint.member) return;
  auto& conference = conferenceOf(endpoint.conference);
  conference.leave(endpoint);
  // `conference` dangles after this, so nothing below may use it.
  if (conference.isBlank()) conferences.erase(endpoint.conference);
  // The move also leaves `endpoint.member` null, which makes a second `leave` return at once.
  outbox.post([last = std::move(endpoint.member)] {});  // released after unlocking
  tellOwner(owner.left, endpoint.address, endpoint.conference);
}

void RouterRegistry::setSources(RouterEndpoint& endpoint, std::vector<ZarSourceDescription> sources) {
  if (endpoint.entry.sources == sources) return;
  endpoint.entry.sources = std::move(sources);
  if (endpoint.member) conferenceOf(endpoint.conference).update(endpoint);
}

std::vector<std::string> RouterRegistry::members(const std::string& conference) const {
  const std::lock_guard guard(lock);
  const auto found = conferences.find(conference);
  // Looks up with `find`, as `conferenceOf` would create the conference.
  return found == conferences.end() ? std::vector<std::string>() : found->second.addresses();
}

void RouterRegistry::setSelection(const std::string& address, std::vector<std::string> addresses) {
  at(address, [&](RouterEndpoint& endpoint) {
    // Kept even without a member, for when one joins.
    endpoint.selection = std::move(addresses);
    if (endpoint.member) conferenceOf(endpoint.conference).sendSelection(endpoint);
  });
}

}  // namespace loopback
