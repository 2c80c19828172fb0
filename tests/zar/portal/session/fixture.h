// A portal session against the loopback portal, on a clock and a machine that the test controls.
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <mutex>

#include "loopback/conferenceportal/conferenceportal.h"
#include "tests/kit/journal.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "zar/portal/directory.h"

namespace test {

using namespace std::chrono_literals;
using Status = ZarPortalStatus;
using State = ZarPortalSessionState;
using Kind = ZarPortalLogInKind;
using Texts = std::vector<std::string>;
using loopback::ConferencePortal;

inline constexpr auto kPatience = 20s;
inline constexpr char kEndpoint[] = "endpoint-1", kPassword[] = "pass-word";

template <class Condition>
bool eventually(Condition condition) {
  return waitFor(condition, kPatience);
}

std::string numberOf(auto value) { return std::to_string(static_cast<int>(value)); }

/// The other members may be read once the line that goes with them is there.
struct SessionJournal : Journal, ZarPortalSessionListener, ZarPortalRoomListener {
  void loginResult(Status status, const ZarProperties& given) override {
    capabilities = given;
    note("login " + numberOf(status));
  }
  void tokenReceived(const std::string& name, const ZarSecretText& given) override {
    token = given;
    note("token " + name);
  }
  void sessionLost(ZarPortalLostReason reason) override { note("lost " + numberOf(reason)); }
  void connectivityChanged(ZarPortalConnectivity reason) override { note("connectivity " + numberOf(reason)); }
  void ringStarted(const ZarPortalRing& ring) override {
    note("ring " + ring.caller + ' ' + numberOf(ring.conferenceNumber) + ' ' + numberOf(ring.inviterEntityId) +
         (ring.isDirectCall ? " direct" : ""));
  }
  void ringStopped() override { note("stopped ringing"); }
  void ringExpired() override { note("expired ring"); }
  void alertStopped(ZarPortalAlertEnd end) override { note("alert " + numberOf(end)); }
  void routerDiscovered(const ZarReflectorContext& context, std::uint32_t number) override {
    reflector = context;
    note("router " + numberOf(number));
  }
  bool joinRequested(const ZarPortalJoinRequest& request) override {
    const bool accepts = refusals-- <= 0;
    join = request;
    note("signalling " + request.router.transport);
    return accepts;
  }
  void mediaEnableFailed() override { note("media failed"); }
  void mediaControl(ZarPortalMediaCommand command, ZarPortalMediaType type) override {
    note("control " + numberOf(command) + ' ' + numberOf(type));
  }
  void lectureModeChanged(bool isOn, const std::string& presenter, bool mutes) override {
    note("lecture " + numberOf(isOn) + ' ' + numberOf(mutes) + (presenter.empty() ? "" : " presented"));
  }
  void handDismissed() override { note("hand dismissed"); }

  ZarProperties capabilities;
  std::string token;
  ZarReflectorContext reflector;
  ZarPortalJoinRequest join;
  std::atomic<int> refusals = 0;
};

/// Knows which timers are set on it. The session sets them on threads of its own, so a test must wait for them.
class WatchedClock : public ManualClock {
 public:
  TaskId callAt(Time due, Task task) override {
    const auto id = ManualClock::callAt(due, std::move(task));
    const std::lock_guard guard(lock_);
    set_.insert(id);
    return id;
  }
  bool cancel(const TaskId& id) override {
    {
      const std::lock_guard guard(lock_);
      set_.erase(id);
    }
    return ManualClock::cancel(id);
  }
  bool isSetTo(std::chrono::seconds span) {
    const std::lock_guard guard(lock_);
    return std::ranges::count(set_, now() + span, &TaskId::due) != 0;
  }
  /// Lets that much time go by, once a timer is set to it.
  void runOut(std::chrono::seconds span) {
    ASSERT_TRUE(eventually([&] { return isSetTo(span); })) << "no timer of " << span.count() << " s";
    advance(span);
  }

 private:
  std::mutex lock_;
  std::set<TaskId> set_;
};

inline ZarNetworkInterface wired(const std::string& address) {
  return {"eth0", ZarNetworkInterfaceType::Wired, address, false, true};
}

class PortalTest : public testing::Test {
 public:
  explicit PortalTest(ConferencePortal::Options options = {}) : portal(std::move(options)) {
    settings.system.getInterfaces = [] {
      return ZarPortalSystem::Interfaces{{"lo", ZarNetworkInterfaceType::Loopback, "127.0.0.1", false, true}};
    };
    settings.system.watchInterfaces = [this](auto changed) { return changeInterfaces = changed, nullptr; };
    settings.system.watchWakeUps = [this](auto woken) { return wakeAfter = woken, nullptr; };
  }
  void TestBody() override {}  // so that a table's rows can each have one of their own

  void construct() {
    session = ZarPortalSessionConstruct(settings);
    ZarPortalSessionSetListener(*session, heard);
    ZarPortalSessionSetRoomListener(*session, heard);
  }
  void startLogIn(ZarPortalLogInCredentials credentials = {Kind::Password, "ann", kPassword}) {
    if (!session) construct();
    ASSERT_TRUE(ZarPortalSessionLogIn(*session, credentials));
  }
  std::string logIn(ZarPortalLogInCredentials credentials = {Kind::Password, "ann", kPassword}) {
    const auto before = heard->lines("login").size();
    startLogIn(credentials);
    return heard->await("login", before + 1);
  }
  /// Signs in and waits for the requests that follow.
  void signIn(ZarPortalLogInCredentials credentials = {Kind::Password, "ann", kPassword}) {
    ASSERT_EQ(logIn(credentials), "login 200");
    settle();
  }
  /// Returns when the commands that were waiting have run.
  void settle() {
    const auto nth = heard->lines("settled").size() + 1;
    const auto done = [diary = heard](Status, const ZarPortalEntity&) { diary->note("settled"); };
    ASSERT_TRUE(ZarPortalSessionGetEntityDetails(*session, {.entityId = "Scheduled_1"}, false, done));  // sends nothing
    heard->await("settled", nth);
  }

  ZarPortalDone noting(const std::string& name) {
    return [diary = heard, name](Status status) { diary->note(name + ' ' + numberOf(status)); };
  }
  Status startJoin(const std::string& pin = {}) {
    return ZarPortalSessionJoinAsync(*session, {.entityId = room}, pin, noting("joined"));
  }
  /// Joins, and waits until the router is known.
  void enter() {
    const auto nth = heard->lines("joined").size() + 1, routers = heard->lines("router").size();
    ASSERT_EQ(startJoin(), Status::Ok);
    ASSERT_EQ(heard->await("joined", nth), "joined 200");
    ASSERT_THAT(heard->await("router", routers + 1), testing::StartsWith("router"));
  }

  State state() { return ZarPortalSessionGetState(*session); }
  Texts actions() const {
    Texts all;
    for (const auto& request : portal.requests()) all.push_back(request.action);
    return all;
  }
  auto countOf(const std::string& action) const { return std::ranges::count(actions(), action); }
  loopback::Request last(const std::string& action) const {
    loopback::Request found;
    for (const auto& request : portal.requests()) {
      if (request.action == action) found = request;
    }
    return found;
  }
  void answer(const std::string& action, loopback::Answer fixed) {
    portal.script(action, [fixed](const auto&, const auto&) { return fixed; });
  }
  /// The portal does its work, and holds its answer back until `release`.
  void hold(const std::string& action) {
    portal.script(action, [isOpen = isReleased_](const auto&, const auto& own) {
      const auto result = own();
      eventually([&] { return isOpen->load(); });
      return result;
    });
  }
  void release() { *isReleased_ = true; }
  ~PortalTest() override { release(); }

  ConferencePortal portal;
  const std::string ann = portal.addAccount(
      {.name = "ann", .password = kPassword, .displayName = "Ann", .email = "ann@example.test", .extData = "ext-data"});
  const std::string room = portal.addRoom({.key = "room-key", .name = "standup", .ownerId = ann});
  const std::shared_ptr<WatchedClock> clock = std::make_shared<WatchedClock>();
  ZarPortalSettings settings{.portal = portal.address(),
                             .authorityFile = portal.authorityFile(),
                             .endpoint = kEndpoint,
                             .system = {.clock = clock}};
  std::function<void(const ZarPortalSystem::Interfaces&)> changeInterfaces;
  void wakeUp() { wakeAfter(std::chrono::seconds(90)); }
  std::function<void(std::chrono::nanoseconds)> wakeAfter;
  const std::shared_ptr<SessionJournal> heard = std::make_shared<SessionJournal>();
  std::shared_ptr<ZarPortalSession> session;

 private:
  const std::shared_ptr<std::atomic<bool>> isReleased_ = std::make_shared<std::atomic<bool>>();
};

}  // namespace test
