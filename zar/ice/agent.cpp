#include "zar/ice/agent.h"

#include <algorithm>

#include "base/bytes/anycase.h"
#include "base/bytes/random.h"

using namespace std::chrono_literals;
using Attribute = ZarStunAttribute;
using Type = ZarCandidate::Type;

namespace {

constexpr std::size_t kUfragLength = 8, kPasswordLength = 24;  // 47 and 142 bits; the RFC asks for 24 and 128
constexpr std::size_t kMostPairs = 100, kMostEarlyChecks = 32;
constexpr std::size_t kMostOfferedPairs = 80;  // leaves room for the addresses that only the far end's checks reveal

constexpr auto kPace = 20ms;
constexpr auto kFirstPatience = 100ms;  // doubles three times
constexpr auto kDeadline = 10s;
constexpr auto kKeepAlive = 5s;
// How long a valid pair waits for a better one. A relay costs delay for the whole meeting, so it waits longer.
constexpr auto kDirectGrace = 100ms, kRelayGrace = 1000ms;

std::uint32_t typePreference(Type type) {
  constexpr std::array<std::uint32_t, 4> kByType{126, 100, 110, 0};
  return kByType.at(static_cast<std::size_t>(type));
}

/// Section 5.7.2.
std::uint64_t pairPriority(std::uint64_t ofControlling, std::uint64_t ofControlled) {
  return (std::min(ofControlling, ofControlled) << 32) + 2 * std::max(ofControlling, ofControlled) +
         (ofControlling > ofControlled);
}

bool isIpv6(const std::string& host) { return host.find(':') != std::string::npos; }

}  // namespace

ZarIceCredentials ZarIceCredentialsGenerate() { return {ZarRandomText(kUfragLength), ZarRandomText(kPasswordLength)}; }

std::uint32_t ZarIcePriority(Type type, unsigned rank, int component) {
  return typePreference(type) << 24 | (0xFFFF - std::min(rank, 0xFFFFu)) << 8 | static_cast<unsigned>(255 - component);
}

bool ZarIceCandidatesFit(const ZarCandidate& local, const ZarCandidate& remote) {
  return ZarEqualInAnyCase(remote.transport, "UDP") && remote.port != 0 && isIpv6(local.host) == isIpv6(remote.host);
}

ZarIceAgent::ZarIceAgent(ZarIceCredentials local, std::vector<Base> bases, std::uint64_t tieBreaker)
    : local_(std::move(local)), bases_(std::move(bases)), tieBreaker_(tieBreaker) {}

ZarIceAgent::Actions ZarIceAgent::connect(ZarIceCredentials remote,
                                          const std::vector<std::vector<ZarCandidate>>& candidates, bool controlling,
                                          Time now) {
  remote_ = std::move(remote);
  controlling_ = controlling;
  components_ = static_cast<int>(candidates.size());
  state_ = State::Checking;
  nextCheck_ = now;
  deadline_ = now + kDeadline;

  pairs_.clear();
  pairWith(candidates);

  Actions actions;
  // Takes up the checks that came before these credentials were signalled. After two ICE restarts of the far end, some
  // may be from its next credentials; they are kept.
  for (const ReceivedCheck& received : std::exchange(earlyChecks_, {})) {
    if (received.ufrag != remote_.ufrag) {
      earlyChecks_.push_back(received);
      continue;
    }
    earlyChecks_.clear();  // earlier checks are from older credentials
    triggerCheck(received, now, actions);
  }
  advance(now, actions);
  return actions;
}

ZarIceAgent::Actions ZarIceAgent::addCandidates(const std::vector<std::vector<ZarCandidate>>& candidates, Time now) {
  Actions actions;
  if (state_ != State::Checking || !pairWith(candidates)) return actions;
  deadline_ = now + kDeadline;
  advance(now, actions);
  return actions;
}

bool ZarIceAgent::pairWith(const std::vector<std::vector<ZarCandidate>>& candidates) {
  bool isNew = false;
  for (const Base& base : bases_) {
    if (base.component >= std::min<int>(components_, candidates.size())) continue;
    for (ZarCandidate candidate : candidates[base.component]) {
      const auto host = ZarNumericHost(candidate.host);
      if (!host || !ZarIceCandidatesFit(base.candidate, candidate)) continue;
      candidate.host = *host;
      Pair pair{base, std::move(candidate)};
      if (findPair(pair.route())) continue;
      isNew = true;
      pairs_.push_back(std::move(pair));
      sortPairs();
      if (pairs_.size() <= kMostOfferedPairs) continue;
      // There are too many pairs: removes the worst one whose checks haven't begun.
      const auto worst = std::ranges::find_if(pairs_.rbegin(), pairs_.rend(), &Pair::isWaiting);
      if (worst != pairs_.rend()) pairs_.erase(std::next(worst).base());
    }
  }
  return isNew;
}

ZarIceAgent::Actions ZarIceAgent::receive(const ZarIceRoute& route, ZarByteView datagram, Time now) {
  Actions actions;
  const auto message = ZarStunRead(datagram);
  if (!message || message->method != ZarStunMethod::Binding) return actions;
  if (message->kind == ZarStunClass::Request && ZarStunIsSignedBy(datagram, ZarAsBytes(local_.password))) {
    answer(route, *message, now, actions);
  } else if (Pair* pair = findPair(route); pair && pair->check && pair->check->id == message->id &&
                                           message->isResponse() &&
                                           ZarStunIsSignedBy(datagram, ZarAsBytes(remote_.password))) {
    conclude(*pair, *message, now, actions);
  } else {
    return actions;
  }
  advance(now, actions);
  return actions;
}

ZarIceAgent::Actions ZarIceAgent::tick(Time now) {
  Actions actions;
  if (state_ == State::Checking && now >= deadline_) {
    state_ = State::Failed;
    pairs_.clear();
  }
  for (Pair& pair : pairs_) {
    if (!pair.check || pair.check->due > now) continue;
    // Ordinary checks go on to the deadline: the far end may not have opened its side yet.
    if (pair.check->sent < kZarStunTransmissions || (state_ == State::Checking && !pair.check->nominating)) {
      transmit(pair, now, actions);
      continue;
    }
    pair.failCheck();
    // The nominating check has failed, perhaps in a short outage. Another pair may be nominated now, but this one goes
    // back to ordinary checks.
    if (state_ == State::Checking && pair.result == Pair::Result::Failed) pair.result = Pair::Result::Open;
  }
  if (state_ == State::Connected && now >= nextKeepAlive_) {
    nextKeepAlive_ = now + kKeepAlive;
    for (int component = 0; component < components_; ++component) {
      const auto selected = selection(component);
      if (!selected) continue;
      Pair& pair = *findPair(selected->route);
      begin(pair, false, now, actions);
      // It is sent once, and may be answered until the next one.
      pair.check->sent = kZarStunTransmissions;
      pair.check->due = nextKeepAlive_;
    }
  }
  advance(now, actions);
  return actions;
}

void ZarIceAgent::lose(const ZarIceRoute& route) {
  Pair* pair = findPair(route);
  if (!pair) return;
  const auto selected = selection(pair->base.component);
  pair->check.reset();
  pair->result = Pair::Result::Failed;
  if (state_ == State::Connected && selected && selected->route == route) {
    state_ = State::Failed;
    pairs_.clear();
  }
}

std::optional<ZarIceAgent::Time> ZarIceAgent::nextTick() const {
  if (state_ != State::Checking && state_ != State::Connected) return std::nullopt;
  Time next = state_ == State::Checking ? deadline_ : nextKeepAlive_;
  for (const Pair& pair : pairs_) {
    if (pair.check) next = std::min(next, pair.check->due);
    if (pair.isWaiting() && state_ == State::Checking) next = std::min(next, nextCheck_);
  }
  for (int component = 0; component < components_; ++component)
    if (const auto chosen = nominee(component)) next = std::min(next, chosen->second);
  return next;
}

std::optional<ZarIceAgent::Selection> ZarIceAgent::selection(int component) const {
  for (const Pair& pair : pairs_)
    if (pair.base.component == component && pair.result == Pair::Result::Valid && pair.nominated)
      return Selection{pair.route(), pair.remote, pair.mapped};
  return std::nullopt;
}

bool ZarIceAgent::uses(const ZarIceRoute& route) const {
  return std::ranges::find(pairs_, route, &Pair::route) != pairs_.end() ||
         std::ranges::find(earlyChecks_, route, &ReceivedCheck::route) != earlyChecks_.end();
}

void ZarIceAgent::answer(const ZarIceRoute& route, const ZarStunMessage& request, Time now, Actions& actions) {
  const std::string prefix = local_.ufrag + ":";
  const auto user = request.text(Attribute::Username);
  const auto priority = request.number32(Attribute::Priority);
  if (!user || !user->starts_with(prefix) || !priority) return;
  const ReceivedCheck received{route, std::string(user->substr(prefix.size())), *priority,
                               request.find(Attribute::UseCandidate).has_value()};
  const bool known = (state_ == State::Checking || state_ == State::Connected) && received.ufrag == remote_.ufrag;

  const bool agreed = !known || resolveRoleConflict(request);
  ZarStunMessage response{.kind = agreed ? ZarStunClass::Success : ZarStunClass::Error, .id = request.id};
  if (agreed)
    response.addAddress(Attribute::XorMappedAddress, route.remote);
  else
    response.addError(kZarStunRoleConflict, "Role Conflict");
  actions.send.emplace_back(route, ZarStunWrite(response, ZarAsBytes(local_.password)));
  if (!agreed) return;
  if (known) return triggerCheck(received, now, actions);

  const auto same = [&](const ReceivedCheck& other) { return other.route == route && other.ufrag == received.ufrag; };
  if (const auto found = std::ranges::find_if(earlyChecks_, same); found != earlyChecks_.end()) {
    found->nominates = found->nominates || received.nominates;
  } else if (earlyChecks_.size() < kMostEarlyChecks) {
    earlyChecks_.push_back(received);
  }
}

/// Resolves role conflicts (section 7.2.1.1). False when the far end is the one that must change its role.
bool ZarIceAgent::resolveRoleConflict(const ZarStunMessage& request) {
  const auto theirs = request.number64(controlling_ ? Attribute::IceControlling : Attribute::IceControlled);
  if (!theirs) return true;
  const bool weControl = tieBreaker_ >= *theirs;
  if (weControl == controlling_) return false;
  setRole(weControl);
  return true;
}

/// Learns the address that a check came from, and answers with a triggered check (sections 7.2.1.3 to 7.2.1.5).
void ZarIceAgent::triggerCheck(const ReceivedCheck& received, Time now, Actions& actions) {
  if (!findPair(received.route)) {
    const auto base = std::ranges::find(bases_, received.route.base, &Base::number);
    if (base == bases_.end() || base->component >= components_ || pairs_.size() == kMostPairs) return;
    pairs_.push_back({*base,
                      {.host = received.route.remote.host,
                       .port = received.route.remote.port,
                       .priority = received.priority,
                       .type = Type::PeerReflexive}});
    sortPairs();
  }
  Pair& pair = *findPair(received.route);
  actions.trust.push_back(received.route);
  pair.nominated = pair.nominated || received.nominates;
  if (pair.result == Pair::Result::Valid) return;
  pair.result = Pair::Result::Open;
  if (!pair.check) return begin(pair, false, now, actions);
  pair.check->sent = 0;
  transmit(pair, now, actions);
}

void ZarIceAgent::conclude(Pair& pair, const ZarStunMessage& response, Time now, Actions& actions) {
  const Check check = *std::exchange(pair.check, std::nullopt);
  if (response.error() == kZarStunRoleConflict) {
    const ZarIceRoute route = pair.route();
    setRole(!check.controlling);
    if (Pair& moved = *findPair(route); moved.result == Pair::Result::Open) begin(moved, false, now, actions);
    return;
  }
  const auto mapped = response.address(Attribute::XorMappedAddress);
  if (response.kind != ZarStunClass::Success || !mapped) return pair.failCheck();
  if (state_ == State::Connected && pair.result == Pair::Result::Valid) {
    // When the far end sees us at another address, its media still go to the old one, and are lost.
    actions.isAlive = *mapped == pair.mapped;
    return;
  }
  if (std::exchange(pair.result, Pair::Result::Valid) != Pair::Result::Valid) pair.validSince = now;
  pair.mapped = *mapped;
  pair.nominated = pair.nominated || check.nominating;
  actions.trust.push_back(pair.route());
}

void ZarIceAgent::begin(Pair& pair, bool nominating, Time now, Actions& actions) {
  pair.check = Check{ZarStunTransactionIdGenerate(), controlling_, nominating};
  transmit(pair, now, actions);
}

void ZarIceAgent::transmit(Pair& pair, Time now, Actions& actions) {
  Check& check = *pair.check;
  ZarStunMessage request{.id = check.id};
  request.addText(Attribute::Username, remote_.ufrag + ":" + local_.ufrag)
      .add32(Attribute::Priority, typePreference(Type::PeerReflexive) << 24 | (pair.base.candidate.priority & 0xFFFFFF))
      .add64(check.controlling ? Attribute::IceControlling : Attribute::IceControlled, tieBreaker_);
  if (check.nominating) request.add(Attribute::UseCandidate);
  actions.send.emplace_back(pair.route(), ZarStunWrite(request, ZarAsBytes(remote_.password)));
  check.due = now + kFirstPatience * (1 << std::min(check.sent++, 3u));
}

void ZarIceAgent::advance(Time now, Actions& actions) {
  if (state_ != State::Checking) return;
  bool complete = true;
  for (int component = 0; component < components_; ++component) {
    complete = complete && selection(component);
    if (const auto chosen = nominee(component); chosen && chosen->second <= now)
      begin(pairs_[chosen->first], true, now, actions);
  }
  if (complete) {
    state_ = State::Connected;
    nextKeepAlive_ = now + kKeepAlive;
    // Nominated pairs are still checked: a far end that nominates with every check may settle on a better one, which we
    // have yet to validate.
    for (Pair& pair : pairs_)
      if (!pair.nominated) pair.check.reset();
  } else if (const auto next = std::ranges::find_if(pairs_, &Pair::isWaiting);
             next != pairs_.end() && nextCheck_ <= now) {
    nextCheck_ = now + kPace;
    begin(*next, false, now, actions);
  }
}

std::optional<std::pair<std::size_t, ZarIceAgent::Time>> ZarIceAgent::nominee(int component) const {
  const auto underWay = [&](const Pair& pair) {
    return pair.base.component == component && pair.check && pair.check->nominating;
  };
  if (state_ != State::Checking || !controlling_ || selection(component) || std::ranges::any_of(pairs_, underWay))
    return std::nullopt;
  bool betterIsOpen = false;
  for (std::size_t i = 0; i < pairs_.size(); ++i) {
    const Pair& pair = pairs_[i];
    if (pair.base.component != component) continue;
    betterIsOpen = betterIsOpen || pair.result == Pair::Result::Open;
    if (pair.result != Pair::Result::Valid) continue;
    const bool relayed = pair.base.candidate.type == Type::Relayed || pair.remote.type == Type::Relayed;
    return std::pair(i, pair.validSince + (!betterIsOpen ? 0ms : relayed ? kRelayGrace : kDirectGrace));
  }
  return std::nullopt;
}

void ZarIceAgent::setRole(bool controlling) {
  controlling_ = controlling;
  sortPairs();
}

void ZarIceAgent::sortPairs() {
  std::ranges::stable_sort(pairs_, std::greater(), [this](const Pair& pair) {
    const std::uint32_t ours = pair.base.candidate.priority, theirs = pair.remote.priority;
    return controlling_ ? pairPriority(ours, theirs) : pairPriority(theirs, ours);
  });
}

ZarIceAgent::Pair* ZarIceAgent::findPair(const ZarIceRoute& route) {
  const auto found = std::ranges::find(pairs_, route, &Pair::route);
  return found == pairs_.end() ? nullptr : &*found;
}
