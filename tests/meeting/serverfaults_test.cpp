// A server fails, during a join or in the meeting. Each case has a whole service to itself, and since most of them only
// wait, they run side by side. FAULT_CASES is a regular expression that picks cases by their names.
#include <deque>
#include <iomanip>
#include <iostream>
#include <regex>
#include <thread>

#include "tests/kit/soak.h"
#include "tests/kit/sockets.h"
#include "tests/meeting/attendees.h"
#include "tests/meeting/forwarder.h"

namespace {

using namespace std::literals;
using std::chrono::steady_clock;
using test::Attendee, test::Fault, test::Forwarder;
using testing::AnyOfArray, testing::ElementsAre;

/// `kMedia` is the router's UDP alone, which can only fall silent.
enum Server { kPortal, kManager, kRouter, kRelay, kSignalling, kMedia };
constexpr const char* kServerNames[] = {"portal", "manager", "router", "relay", "signalling", "media"};
constexpr const char* kFaultNames[] = {"killed", "silent", "hung", "cut", "garbled"};
constexpr int kInTheMeeting = 0;

constexpr std::size_t kSideBySide = test::kHasFigures ? 8 : 1;  // a sanitizer makes each client many times the load

/// The signalling waits a minute for the meeting's state, and then another for its farewell.
constexpr auto kLongestWait = 150s;
/// For a meeting whose media have gone: the client gives them half a minute.
constexpr auto kLongestDeadMeeting = test::kHasFigures ? 60s : 90s;

struct Case {
  Server server;
  Fault fault;
  int exchange;

  std::string name() const {
    return std::string(kServerNames[server]) + '-' + kFaultNames[int(fault)] + '-' +
           (exchange == kInTheMeeting ? "meeting" : std::to_string(exchange));
  }

  bool takesTheMedia() const { return server >= kRouter && server != kSignalling && lasts(fault); }
  bool mustEnd() const { return takesTheMedia() || (server == kSignalling && fault == Fault::Killed); }
  bool mustGoOn() const { return exchange == kInTheMeeting && !mustEnd(); }

  /// The long form outlasts the time-outs of client and router before it believes that a meeting goes on.
  std::chrono::seconds watch() const {
    if (mustEnd()) return kLongestDeadMeeting;
    return !test::isSoak() ? 3s : exchange == kInTheMeeting || server == kRouter ? 70s : 40s;
  }

  /// See ktlite/errors.h. The engine knows only the stack's first seven reasons by number.
  std::vector<std::string> fittingEndings() const {
    if (server == kSignalling) return {"40001/310600", "40001/312400", "40005/311500"};
    // A router ends a session whose answer isn't acknowledged. After that it doesn't know the session, which the client
    // counts as a local error.
    if (server == kRouter && !lasts(fault)) return {"20006/1100100", "20006/1110200", "20006/1110600", "50000/410000"};
    return {"20006/1100000", "20006/1100100", "20006/1100200", "20006/1100300", "20006/1100400",  // not connected
            "20006/1110000", "20006/1110200",                                                     // lost
            "50000/410000"};
  }
};

/// A service with a forwarder in front of each server.
class ForwardedSetup : public test::MeetingSetup {
 public:
  ForwardedSetup() {
    isModest = true;
    for (const auto port : ports_) forwarders.emplace_back(port);
    forwarders.emplace_back(0);  // for the media: gets no connections, and only keeps the state of their fault
    service.meetings().with([&](loopback::State& state) {
      state.grantMedia = [this, grant = state.grantMedia](const auto& visitor, const auto& room) {
        auto access = grant(visitor, room);
        access.portalAddress = portalAddress_;
        return access;
      };
    });
    useForwarders(true);
  }
  ~ForwardedSetup() {
    attendees.clear();
    service.meetings().with([](loopback::State& state) { state.grantMedia = nullptr; });
  }

  /// Clients that join from now on are given the forwarders' addresses, or else the servers' own.
  void useForwarders(bool isThrough) {
    const auto at = [&](Server server) {
      return "127.0.0.1:" + std::to_string(isThrough ? forwarders[server].port() : ports_[server]);
    };
    service.meetings().with([&](loopback::State& state) {
      portalAddress_ = "https://" + at(kPortal) + '/';
      state.conferenceAddress = "wss://" + at(kSignalling) + '/';
    });
    conferencing.portal().change([&](auto& conduct) {
      conduct.managerAddress = "manager@" + at(kManager) + ";transport=TLS&relayTLS=true";
      conduct.routerAddress = "scip:" + at(kRouter) + ";transport=TLS";
      conduct.relayAddress = at(kRelay);
    });
  }

  /// Also silences the router's UDP where that goes with the fault.
  void fail(Server server, Fault fault) {
    forwarders[server].failNow(fault);
    if (server == kMedia || (server == kRouter && lasts(fault))) conferencing.mediaTransport().setSilent(true);
  }

  std::deque<Forwarder> forwarders;

 private:
  const std::array<std::uint16_t, kMedia> ports_{
      test::portOf(conferencing.portal().address()), conferencing.portal().manager().port(),
      test::portOf(conferencing.router().uri()), conferencing.relay().port(), test::portOf(signalling.address())};
  std::string portalAddress_;
};

bool waitFor(steady_clock::duration limit, const std::function<bool()>& condition) {
  for (const auto end = steady_clock::now() + limit; !condition(); std::this_thread::sleep_for(250ms)) {
    if (steady_clock::now() > end) return false;
  }
  return true;
}

double secondsSince(steady_clock::time_point time) {
  return std::chrono::duration<double>(steady_clock::now() - time).count();
}

/// Waits until no exchange follows: sources are still being announced when the application hears that it has joined.
void awaitQuiet(const Forwarder& forwarder) {
  for (int before = -1; before != forwarder.exchanges(); std::this_thread::sleep_for(2s))
    before = forwarder.exchanges();
}

void meet(Attendee& one, Attendee& other) {
  EXPECT_TRUE(one.sees(other));
  EXPECT_TRUE(one.hears(other));
  EXPECT_TRUE(other.sees(one));
  EXPECT_TRUE(other.hears(one));
}

void play(const Case& row) {
  ForwardedSetup setup;
  auto& forwarder = setup.forwarders[row.server];
  auto& ada = setup.start("Ada-" + row.name());
  const auto hasEnded = [&] { return !ada.look().endings.empty(); };
  const auto isThrough = [&] { return ada.look().state != "joining"; };
  if (row.server != kRelay) ada.tell("udp");
  forwarder.failAt(row.exchange, row.fault);
  if (row.server == kMedia && row.exchange != kInTheMeeting) setup.fail(row.server, row.fault);
  setup.startJoin(ada);
  ASSERT_TRUE(waitFor(kLongestWait, [&] { return forwarder.hasFailed() || isThrough(); }));
  if (row.exchange == kInTheMeeting) awaitQuiet(setup.forwarders[kRouter]);
  setup.fail(row.server, row.fault);
  const auto failure = steady_clock::now();

  ASSERT_TRUE(waitFor(kLongestWait, isThrough));
  const bool ends = waitFor(row.watch(), hasEnded);
  std::ostringstream story;
  story << std::fixed << std::setprecision(1) << row.name();
  if (ends) story << " ends with " << ada.look().endings.front() << " after " << secondsSince(failure) << " s";
  ASSERT_FALSE(ends ? row.mustGoOn() : row.mustEnd()) << story.str();

  setup.conferencing.mediaTransport().setSilent(false);
  setup.useForwarders(false);
  auto& ben = setup.join("Ben-" + row.name());
  if (!ends) {
    meet(ada, ben);
    const auto farewell = steady_clock::now();
    ada.tell("go");
    ASSERT_TRUE(waitFor(kLongestWait, hasEnded));
    story << " goes on, and is left in " << secondsSince(farewell) << " s";
  }

  forwarder.mend();
  setup.useForwarders(true);
  const auto again = steady_clock::now();
  setup.startJoin(ada);
  waitFor(kLongestWait, isThrough);
  story << "; the next join takes " << secondsSince(again) << " s\n";
  std::cout << story.str() << std::flush;
  ASSERT_EQ(ada.look().state, "joined");
  meet(ada, ben);
  EXPECT_THAT(ada.look().endings, ElementsAre(AnyOfArray(ends ? row.fittingEndings() : std::vector{"12000/600000"s})));
}

std::vector<Case> someCases() {
  std::vector<Case> cases = {{kRouter, Fault::Killed, kInTheMeeting},
                             {kSignalling, Fault::Killed, kInTheMeeting},
                             {kManager, Fault::Killed, kInTheMeeting},
                             {kPortal, Fault::Killed, 5}};
  if (!test::kHasFigures) return cases;
  cases.insert(cases.begin(), {{kMedia, Fault::Silent, kInTheMeeting},
                               {kRouter, Fault::Silent, 2},
                               {kManager, Fault::Hung, 4},
                               {kPortal, Fault::Silent, 2}});
  cases.insert(cases.end(), {{kPortal, Fault::Silent, kInTheMeeting},
                             {kRelay, Fault::Cut, kInTheMeeting},
                             {kRouter, Fault::Garbled, kInTheMeeting},
                             {kSignalling, Fault::Cut, kInTheMeeting}});
  return cases;
}

/// An undisturbed join shows how many exchanges there are.
std::vector<Case> everyCase() {
  ForwardedSetup setup;
  auto& ada = setup.start("Ada");
  setup.startJoin(ada);
  setup.awaitState(ada, "joined");
  std::vector<Case> cases = {{kMedia, Fault::Silent, kInTheMeeting}, {kMedia, Fault::Silent, 1}};
  for (const auto server : {kSignalling, kPortal, kManager, kRouter, kRelay}) {
    for (const auto fault : {Fault::Killed, Fault::Silent, Fault::Hung, Fault::Cut, Fault::Garbled})
      cases.push_back({server, fault, kInTheMeeting});
    for (int exchange = 1; exchange <= setup.forwarders[server].exchanges(); ++exchange) {
      for (const auto fault : {Fault::Killed, exchange % 3 ? Fault::Silent : Fault::Hung, Fault::Cut})
        cases.push_back({server, fault, exchange});
    }
  }
  return cases;
}

TEST(ServerFaults, TheMeetingGoesOnOrEndsOnceAndTheNextJoinWorks) {
  const char* const wanted = std::getenv("FAULT_CASES");
  auto cases = test::isSoak() ? everyCase() : someCases();
  std::erase_if(cases, [&](const Case& row) { return wanted && !std::regex_search(row.name(), std::regex(wanted)); });
  ASSERT_FALSE(cases.empty());
  std::atomic<std::size_t> next = 0;
  std::vector<std::jthread> players;
  while (players.size() < std::min(kSideBySide, cases.size())) {
    players.emplace_back([&] {
      for (std::size_t own; (own = next++) < cases.size();) {
        SCOPED_TRACE(cases[own].name());
        EXPECT_NO_THROW(play(cases[own]));
      }
    });
    std::this_thread::sleep_for(500ms);  // a start is the most work
  }
}

}  // namespace
