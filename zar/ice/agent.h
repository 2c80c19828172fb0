// The connectivity checks of ICE (RFC 5245) for one media stream. It has no socket, thread or clock: each step is given
// the time and says what is to be done.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "base/timer/clock.h"
#include "zar/ice/stun.h"
#include "zar/records/media/candidate.h"

struct ZarIceCredentials {
  std::string ufrag{};
  ZarSecretText password{};

  bool operator==(const ZarIceCredentials&) const = default;
};

ZarIceCredentials ZarIceCredentialsGenerate();

/// `rank` orders the local addresses of one type, the best first. Components count from 0.
std::uint32_t ZarIcePriority(ZarCandidate::Type type, unsigned rank, int component);

/// Whether a socket at `local` can send to `remote`: UDP, and one address family.
bool ZarIceCandidatesFit(const ZarCandidate& local, const ZarCandidate& remote);

/// From one of our sockets, by its number, to one remote address.
struct ZarIceRoute {
  unsigned base{};
  ZarHostAndPort remote{};

  auto operator<=>(const ZarIceRoute&) const = default;
};

class ZarIceAgent {
 public:
  using Time = ovra5::Clock::Time;

  /// One of our sockets, with its host or relayed candidate.
  struct Base {
    unsigned number{};
    int component{};
    ZarCandidate candidate{};
  };

  enum class State { Idle, Checking, Connected, Failed };

  struct Selection {
    ZarIceRoute route{};
    ZarCandidate remote{};
    ZarHostAndPort mapped{};  ///< the base as the far end sees it

    bool operator==(const Selection&) const = default;
  };

  struct Actions {
    std::vector<std::pair<ZarIceRoute, ZarBytes>> send{};
    std::vector<ZarIceRoute> trust{};  ///< an authentic check or response has come this way, so media is accepted there
    bool isAlive = false;              ///< the path in use has answered, and still leads back to us
  };

  /// It answers checks from now on, also before it knows the far end. Of two agents that claim one role, the one with
  /// the greater `tieBreaker` controls.
  ZarIceAgent(ZarIceCredentials local, std::vector<Base> bases, std::uint64_t tieBreaker);

  /// Begins the checks, or begins them anew. `candidates` has one list for each component that is to be connected.
  Actions connect(ZarIceCredentials remote, const std::vector<std::vector<ZarCandidate>>& candidates, bool controlling,
                  Time now);
  /// The far end has named more addresses, in lists like those of `connect`. Those that are known are left alone, and
  /// once a path has been chosen it stays.
  Actions addCandidates(const std::vector<std::vector<ZarCandidate>>& candidates, Time now);
  /// What isn't signed with the right password changes nothing and gets no answer.
  Actions receive(const ZarIceRoute& route, ZarByteView datagram, Time now);
  Actions tick(Time now);
  /// The route broke. If it was selected, the agent has failed.
  void lose(const ZarIceRoute& route);

  std::optional<Time> nextTick() const;
  State state() const { return state_; }
  bool isControlling() const { return controlling_; }
  /// The best route that has answered our check and was nominated.
  std::optional<Selection> selection(int component) const;
  bool uses(const ZarIceRoute& route) const;

 private:
  struct Check {
    ZarStunTransactionId id{};
    bool controlling = false, nominating = false;
    unsigned sent = 0;
    Time due{};
  };

  struct Pair {
    enum class Result { Open, Valid, Failed };

    Base base{};
    ZarCandidate remote{};
    Result result = Result::Open;
    std::optional<Check> check{};
    bool nominated = false;
    ZarHostAndPort mapped{};
    Time validSince{};

    ZarIceRoute route() const { return {base.number, {remote.host, remote.port}}; }
    /// A pair that carries media is not given up for one check.
    void failCheck() {
      check.reset();
      if (result != Result::Valid || !nominated) result = Result::Failed;
    }
    bool isWaiting() const { return result == Result::Open && !check; }
  };

  /// A check of the far end's that we have answered.
  struct ReceivedCheck {
    ZarIceRoute route{};
    std::string ufrag{};
    std::uint32_t priority{};
    bool nominates = false;
  };

  /// False when there was nothing new among them.
  bool pairWith(const std::vector<std::vector<ZarCandidate>>& candidates);
  void answer(const ZarIceRoute& route, const ZarStunMessage& request, Time now, Actions& actions);
  bool resolveRoleConflict(const ZarStunMessage& request);
  void triggerCheck(const ReceivedCheck& received, Time now, Actions& actions);
  void conclude(Pair& pair, const ZarStunMessage& response, Time now, Actions& actions);

  void begin(Pair& pair, bool nominating, Time now, Actions& actions);
  void transmit(Pair& pair, Time now, Actions& actions);
  void advance(Time now, Actions& actions);
  /// The pair to nominate for this component, and from when on.
  std::optional<std::pair<std::size_t, Time>> nominee(int component) const;

  void setRole(bool controlling);
  void sortPairs();
  Pair* findPair(const ZarIceRoute& route);

  ZarIceCredentials local_, remote_;
  std::vector<Base> bases_;
  std::uint64_t tieBreaker_;
  State state_ = State::Idle;
  bool controlling_ = false;
  int components_ = 0;
  std::vector<Pair> pairs_;                 // the best first
  std::vector<ReceivedCheck> earlyChecks_;  // from credentials that haven't been signalled yet
  Time nextCheck_{}, deadline_{}, nextKeepAlive_{};
};
