// Into a room, to its router and back, and every way in which that can break.
#include <dlfcn.h>
#include <sys/socket.h>

#include <random>
#include <thread>

#include "tests/kit/blackhole.h"
#include "tests/meeting/forwarder.h"
#include "tests/zar/portal/plugin/roomfixture.h"

namespace test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAreArray;

std::atomic<bool> mayListen = true;

TEST(PortalJoining, TwoMembersAndAGuestMeetTwice) {
  for (const bool byAddress : {false, true}) {
    RoomTest t;
    for (const char* name : {"Ann", "Bob", "Gil"}) t.arrive(name, byAddress);
    std::map<std::string, Texts> came, went;
    for (const bool leavesRoom : {false, true}) {
      std::map<std::string, std::string> ids;
      for (Person& person : t.people) {
        ASSERT_EQ(person.enter(), kEnabled);
        ids[person.name] = byAddress ? t.addressOf(person) : person.userId;
      }
      for (Person& person : t.people) {
        ASSERT_TRUE(person.sees(3));
        auto roster = person.heard->known([](auto& all) { return all.roster; });
        Texts others;
        for (Person& other : t.people) {
          const std::string& id = ids[other.name];
          came[person.name].push_back("came " + id + ' ' + other.name + (&other == &person ? " own" : "") +
                                      (other.name == "Gil" ? " guest" : ""));
          went[person.name].push_back("went " + id);
          if (&other != &person) others.push_back(id);
          ASSERT_EQ(roster[id].sources.size(), 2u);
          EXPECT_EQ(roster[id].sources[1].name, other.name + "'s camera");
        }
        EXPECT_TRUE(eventually([&] {
          const auto selections = person.heard->lines("selected");
          return !selections.empty() && selections.back() == "selected" + listOf(others);
        }));
        EXPECT_THAT(person.heard->lines("owner"), Contains("owner User_" + t.ann));
      }
      std::size_t staying = 3;
      for (Person& person : t.people) {
        ASSERT_TRUE(person.sees(staying--));
        EXPECT_EQ(person.mediaAfter([&] { leavesRoom ? person.membership->leave() : person.membership->stopMedia(); }),
                  lineOf(Disabled::Disabled));
      }
      EXPECT_TRUE(t.isEmpty());
      EXPECT_TRUE(eventually([&] { return t.portal.seats(t.room).empty(); }));
    }
    for (Person& person : t.people) {
      EXPECT_THAT(person.heard->lines("came"), UnorderedElementsAreArray(came[person.name]));
      EXPECT_THAT(person.heard->lines("went"), UnorderedElementsAreArray(went[person.name]));
      EXPECT_EQ(person.heard->lines("media").size(), 4u);
      const std::weak_ptr held = std::exchange(person.membership, nullptr);
      EXPECT_TRUE(eventually([&] { return held.expired(); }));
    }
  }
}

TEST(PortalJoining, EachBrokenLegIsReportedOnceAndTheNextJoinWorks) {
  RoomTest t;
  Person& bob = t.arrive("Bob");
  const auto refusedBy = [&](auto member, auto value) {
    return [&, member, value] {
      t.portal.changeRoom(t.room, [&](auto& room) { room.*member = value; });
      const auto report = bob.enter("0000");
      t.portal.changeRoom(t.room, [&](auto& room) { room.*member = {}; });
      return report;
    };
  };
  const auto endedBy = [&](std::function<void()> cause) {
    return [&, cause] { return bob.enter() == kEnabled ? bob.mediaAfter(cause) : "no media to end"; };
  };
  using Room = ConferencePortal::Room;
  const struct {
    const char* name;
    std::function<std::string()> run;
    std::string report;
  } rows[] = {
      {"wrong PIN", refusedBy(&Room::pin, "1234"), lineOf(Failed::InvalidPassword)},
      {"locked", refusedBy(&Room::isLocked, true), lineOf(Failed::ConferenceLocked)},
      {"full", refusedBy(&Room::isFull, true), lineOf(Failed::RoomFull)},
      {"disabled", refusedBy(&Room::isDisabled, true), lineOf(Failed::RoomDisabled)},
      {"nobody listens at the router's address",
       [&] {
         t.nameRouter("scip:127.0.0.1:1;transport=TLS");
         return bob.enter();
       },
       lineOf(Failed::ConnectionError)},
      {"a router's address that is none",
       [&] {
         t.nameRouter("sip:127.0.0.1");
         return bob.enter();
       },
       lineOf(Failed::MiscLocalError)},
      {"join rejected",
       [&] {
         t.verdict = RoomTest::Verdict::Reject;
         return bob.enter();
       },
       lineOf(Failed::InvalidPassword)},
      {"conference full",
       [&] {
         t.admission = ZarCmcpResult::ConferenceFull;
         return bob.enter();
       },
       lineOf(Failed::RoomFull)},
      {"asked to leave before media",
       [&] {
         bob.findRoute();
         return bob.mediaAfter([&] { t.portal.remove(bob.endpoint); });
       },
       lineOf(Failed::Rejected)},
      {"left before media",
       [&] {
         bob.findRoute();
         return bob.mediaAfter([&] { bob.membership->leave(); });
       },
       lineOf(Failed::Cancelled)},
      {"asked to leave", endedBy([&] { t.portal.remove(bob.endpoint); }), lineOf(Disabled::Booted)},
      {"removed", endedBy([&] { t.router.remove(t.addressOf(bob), ZarCmcpLeaveReason::ShuttingDown); }),
       lineOf(Disabled::ServerShuttingDown)},
      {"session ended", endedBy([&] { t.router.terminate(t.addressOf(bob)); }),
       lineOf(Disabled::SignalingConnectionLost)},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.name);
    const auto before = bob.heard->lines("media failed").size() + bob.heard->lines("media disabled").size();
    ASSERT_EQ(row.run(), row.report);
    EXPECT_TRUE(t.isEmpty());
    EXPECT_TRUE(eventually([&] { return !t.seatOf(bob); }));
    t.nameRouter(t.router.uri());
    t.verdict = RoomTest::Verdict::Accept;
    t.admission = ZarCmcpResult::Ok;
    ASSERT_EQ(endedBy([&] { bob.membership->stopMedia(); })(), lineOf(Disabled::Disabled));
    EXPECT_EQ(bob.heard->lines("media failed").size() + bob.heard->lines("media disabled").size(), before + 2);
  }
}

TEST_F(RoomTest, AMemberOpensNoPort) {
  Person& bob = arrive("Bob");
  mayListen = false;
  EXPECT_EQ(bob.enter(), kEnabled);
  mayListen = true;
}

TEST_F(RoomTest, AManagerThatNamesNoRouterIsGivenUp) {
  Person& bob = arrive("Bob");
  portal.change([](auto& conduct) { conduct.holdsJoins = true; });
  ASSERT_TRUE(bob.membership->join({}) && bob.membership->getReflector());
  bob.read();
  bob.clock->advance(29s);
  EXPECT_THAT(bob.heard->lines("media"), IsEmpty());
  bob.clock->advance(1s);
  EXPECT_EQ(bob.heard->await("media"), lineOf(Failed::MiscRemoteError));
  portal.change([](auto& conduct) { conduct.holdsJoins = false; });
  EXPECT_EQ(bob.enter(), kEnabled);
  EXPECT_EQ(bob.heard->lines("media").size(), 2u);
}

TEST_F(RoomTest, ASilentRouterIsTriedOnceMoreThroughTheRelay) {
  Person& bob = arrive("Bob");
  silentSession = 0;
  ASSERT_TRUE(bob.findRoute() && bob.membership->startMedia(bob.capabilities));
  ASSERT_TRUE(eventually([&] { return sessions == 1; }));
  bob.read();
  bob.clock->advance(30s);
  EXPECT_EQ(bob.heard->await("media"), kEnabled);
  EXPECT_EQ(relay.counts().tunnels, 1);
  EXPECT_TRUE(bob.sees(1));
}

TEST_F(RoomTest, ARouterWhosePortIsBlockedIsSoonTriedThroughTheRelay) {
  portal.change([&](auto& conduct) { conduct.relayAddress = "127.0.0.1:" + numberOf(relay.port()); });
  auto address = ZarScipUriParse(router.uri()).value();
  address.host = "127.0.0.2";  // where there is no relay either
  const BlackHole blocked(address.port);
  nameRouter(ZarScipUriFormat(address));
  Person& bob = arrive("Bob");
  ASSERT_TRUE(bob.findRoute() && bob.membership->startMedia(bob.capabilities));
  bob.clock->runOut(8s);
  EXPECT_EQ(bob.heard->await("media"), lineOf(Failed::ConnectionError));
}

TEST_F(RoomTest, ARouterThatIsReachedButSlowIsLeftAlone) {
  portal.change([&](auto& conduct) { conduct.relayAddress = "127.0.0.1:" + numberOf(relay.port()); });
  auto address = ZarScipUriParse(router.uri()).value();
  Forwarder busy(address.port);
  busy.failNow(Fault::Hung);
  address.port = busy.port();
  nameRouter(ZarScipUriFormat(address));
  Person& bob = arrive("Bob");
  ASSERT_TRUE(bob.findRoute() && bob.membership->startMedia(bob.capabilities));
  ASSERT_TRUE(eventually([&] { return busy.exchanges() == 1; })) << "the TLS handshake has begun";
  bob.clock->runOut(8s);
  busy.mend();
  EXPECT_EQ(bob.heard->await("media"), kEnabled);
  EXPECT_EQ(relay.counts().tunnels, 0);
}

TEST_F(RoomTest, ARouterThatNeitherPathReachesIsReportedOnce) {
  Person& bob = arrive("Bob");
  silentSession = 0;
  relay.refuse(true);
  ASSERT_TRUE(bob.findRoute() && bob.membership->startMedia(bob.capabilities));
  ASSERT_TRUE(eventually([&] { return sessions == 1; }));
  bob.read();
  bob.clock->advance(30s);
  bob.heard->await("media");
  EXPECT_EQ(bob.enter(), kEnabled);
  EXPECT_THAT(bob.heard->lines("media"), ElementsAre(lineOf(Failed::ConnectionError), kEnabled));
}

TEST_F(RoomTest, ALostInterfaceEndsTheMediaUntilOneIsBack) {
  Person& bob = seat("Bob");
  bob.read();
  EXPECT_EQ(bob.mediaAfter([&] {
    bob.changeInterfaces({});
    bob.clock->runOut(28s);
  }),
            lineOf(Disabled::SignalingConnectionLost));
  EXPECT_EQ(bob.enter(), lineOf(Failed::ConnectionError));
  const auto connections = bob.heard->lines("connection 0").size();
  bob.changeInterfaces(settings.system.getInterfaces());
  ASSERT_EQ(bob.heard->await("connection 0", connections + 1), "connection 0");
  EXPECT_EQ(bob.enter(), kEnabled);
  EXPECT_EQ(bob.heard->lines("media").size(), 4u);
}

TEST_F(RoomTest, WhoLeavesWhileTheNetworkIsAwayWaitsForNoAnswer) {
  Person& bob = seat("Bob");
  bob.read();
  router.setSilent(true);
  bob.changeInterfaces({});
  ASSERT_TRUE(eventually([&] { return bob.clock->isSetTo(28s); }));
  EXPECT_EQ(bob.mediaAfter([&] { bob.membership->stopMedia(); }), lineOf(Disabled::Disabled));
  EXPECT_TRUE(isEmpty());
  EXPECT_TRUE(eventually([&] { return !seatOf(bob); }));
}

TEST(PortalJoining, WhoeverLeavesWithoutANetworkJoinsAgainWithTheNext) {
  using Stage = std::pair<const char*, std::function<void(RoomTest&, Person&)>>;
  const Stage stages[] = {
      {"the router is known", [](RoomTest&, Person& bob) { ASSERT_TRUE(bob.findRoute()); }},
      {"the router is asked",
       [](RoomTest& t, Person& bob) {
         t.silentSession = 0;
         ASSERT_TRUE(bob.findRoute() && bob.membership->startMedia(bob.capabilities));
         ASSERT_TRUE(eventually([&] { return t.sessions == 1; }));
       }},
      {"media", [](RoomTest&, Person& bob) { ASSERT_EQ(bob.enter(), kEnabled); }},
      {"stopping",
       [](RoomTest& t, Person& bob) {
         ASSERT_EQ(bob.enter(), kEnabled);
         bob.read();
         t.router.setSilent(true);
         ASSERT_TRUE(bob.membership->stopMedia());
       }},
  };
  for (const auto& [name, reach] : stages) {
    for (const bool sleeps : {false, true}) {
      SCOPED_TRACE(std::string(name) + (sleeps ? ", then asleep" : ""));
      RoomTest t;
      std::function<void(std::chrono::nanoseconds)> wakeUp;
      t.settings.system.watchWakeUps = [&](auto woken) { return wakeUp = woken, nullptr; };
      Person& bob = t.arrive("Bob");
      reach(t, bob);
      const auto links = bob.heard->lines("connection 0").size();
      bob.changeInterfaces({});
      if (sleeps) wakeUp(90s);
      EXPECT_TRUE(bob.membership->leave());
      EXPECT_EQ(bob.heard->await("left"), "left");
      EXPECT_EQ(bob.heard->lines("media failed").size() + bob.heard->lines("media disabled").size(), 1u);
      t.router.setSilent(false);
      bob.changeInterfaces(t.settings.system.getInterfaces());
      ASSERT_EQ(bob.heard->await("connection 0", links + 1), "connection 0");
      EXPECT_TRUE(eventually([&] { return !t.seatOf(bob); }));
      EXPECT_EQ(bob.enter(), kEnabled);
      EXPECT_EQ(t.portal.seats(t.room).size(), 1u);
    }
  }
}

TEST_F(RoomTest, SigningOutEndsAMembershipForGood) {
  Person &bob = seat("Bob"), &cat = arrive("Cat");
  ASSERT_TRUE(cat.findRoute());
  EXPECT_EQ(bob.mediaAfter([&] { bob.service->logOut(); }), lineOf(Disabled::SignalingConnectionLost));
  EXPECT_EQ(cat.mediaAfter([&] { portal.unbind(cat.endpoint); }), lineOf(Failed::SignalingConnectionLost));
  for (Person* person : {&bob, &cat}) {
    ASSERT_EQ(person->heard->await("logout"), "logout");
    ZarRoomMembership& dead = *person->membership;
    EXPECT_FALSE(dead.join({}) || dead.getReflector() || dead.stopMedia() || dead.leave() || dead.invite({"User_1"}));
  }
  EXPECT_TRUE(isEmpty());
}

TEST_F(RoomTest, AConferenceNumberUnlikeTheRoomsIdBecomesItsKey) {
  portal.changeRoom(room, [](auto& it) { it.conferenceNumber = 777; });
  Person& bob = seat("Bob");
  EXPECT_EQ(bob.membership->roomKey(), "777");
  EXPECT_EQ(bob.service->findOrCreateMembership("777"), bob.membership);
  EXPECT_NE(bob.service->findOrCreateMembership(room), bob.membership);
}

TEST_F(RoomTest, TheRoomThatWasLeftBehindDoesNotDisturbTheNext) {
  Person& bob = seat("Bob");
  const auto other = portal.addRoom({.name = "retro"});
  const auto first = bob.membership;
  bob.use(bob.service->findOrCreateMembership(other));
  const auto firstHeard = std::make_shared<RoomJournal>();
  first->setListener(firstHeard);
  ASSERT_EQ(bob.enter(), kEnabled);
  EXPECT_EQ(firstHeard->await("media"), lineOf(Disabled::Disabled));
  EXPECT_TRUE(first->leave());
  bob.read();
  EXPECT_TRUE(bob.membership->sendMessage("The portal session is still in its conference."));
}

TEST_F(RoomTest, AMembershipThatIsDroppedInItsOwnCallbackLeavesTheRouter) {
  Person& gil = seat("Gil");  // for a guest the callback comes from inside the call
  ASSERT_TRUE(gil.membership->getProperties([&](auto&&...) {
    std::exchange(gil.membership, nullptr)->terminate(gil.heard.get());
    gil.heard->note("dropped");
  }));
  EXPECT_EQ(gil.heard->await("dropped"), "dropped");
  EXPECT_TRUE(isEmpty());
  EXPECT_THAT(gil.heard->lines("media"), ElementsAre(kEnabled));
}

TEST_F(RoomTest, RoomAndRouterHearEachOther) {
  Person &ann = seat("Ann"), &bob = arrive("Bob");
  ASSERT_TRUE(bob.membership->setMaxAudioSources(3));
  ASSERT_EQ(bob.enter(), kEnabled);
  EXPECT_EQ(wishes.await("audio"), "audio 3");
  EXPECT_THAT(bob.membership->remoteIdentity(), Contains(ZarNameValuePair{"technology", "loopback"}));

  ASSERT_TRUE(bob.sees(2));
  const auto camera = bob.heard->known([&](auto& all) { return all.roster[ann.userId].sources.at(1).id; });
  ASSERT_TRUE(bob.membership->showSource(camera, ZarShowRequest{}));
  EXPECT_EQ(ann.heard->await("show"), "show 11");
  ASSERT_TRUE(bob.membership->hideSource(camera));
  EXPECT_EQ(ann.heard->await("hide"), "hide 11");

  // The router's offer is answered with what the listener sets meanwhile.
  bob.heard->onEach([&](const std::string& line) {
    if (line == "answer wanted") bob.membership->setLocalCapabilities({.sources = {{{.id = "29"}}}, .bandwidth = 1});
  });
  router.reinitiate(addressOf(bob), {.bandwidth = 4000});
  EXPECT_EQ(bob.heard->await("remote 4000"), "remote 4000");
  EXPECT_TRUE(eventually(
      [&] { return ann.heard->known([&](auto& all) { return all.roster[bob.userId].sources.size(); }) == 1; }));
}

/// As after a dead connection with which the news was lost that he had left: his new listing is refused.
TEST_F(RoomTest, WhoComesBackIsSeenThoughTheFormerSelfIsStillListed) {
  Person &bob = seat("Bob", true), &cid = arrive("Cid");
  bob.clock->advance(3s);
  ZarCsConfDataMessage message;
  message.ParticipantTable.emplace().Updates.Participants.push_back({.AltId = "former",
                                                                     .EndpointId = cid.endpoint,
                                                                     .ParticipantUri = "scip:former",
                                                                     .ClientType = "None",
                                                                     .Clearance = "None",
                                                                     .Job = "None",
                                                                     .VideoBlocked = false,
                                                                     .AudioBlocked = false,
                                                                     .ShareBlocked = false});
  router.publish(conference, message);
  ASSERT_EQ(cid.enter(), kEnabled);
  bob.clock->runOut(3s);
  EXPECT_TRUE(bob.sees(2));
}

TEST_F(RoomTest, AQuietRouterIsAskedForSignsOfLife) {
  Person& bob = seat("Bob");
  bob.read();
  const auto signs = bob.heard->lines("alive").size();
  // The router is asked after each quarter of the listener's 30 s in which it was silent. In the first it wasn't.
  bob.clock->advance(15s);
  EXPECT_EQ(bob.heard->await("alive", signs + 1), "alive");
}

TEST_F(RoomTest, RandomRequestsFromEverywhereLeaveNothingBehind) {
  for (const char* name : {"Ann", "Bob", "Gil"}) arrive(name);
  const auto stir = [](Person& person, unsigned choice) {
    ZarRoomMembership& it = *person.membership;
    switch (choice % 10) {
      case 0:
        return it.leave();
      case 1:
        return it.stopMedia();
      case 2:
        return it.sendMessage("hello");
      case 3:
        return it.getProperties([](auto&&...) {});
      case 4:
        return it.setLocalCapabilities(person.capabilities);
      default:
        return it.join({}) && it.getReflector();
    }
  };
  std::atomic<bool> isOver = false;
  std::atomic<unsigned> turn = 0;
  {
    std::vector<std::jthread> threads;
    for (Person& person : people) {
      person.heard->onEach([&](const std::string& line) {
        if (isOver) return;
        if (line == "route") person.membership->startMedia(person.capabilities);
        if (const unsigned number = turn++ * 2654435761u >> 16; number % 7 == 0) stir(person, number / 7);
      });
      for (int twice = 0; twice < 2; ++twice) {
        threads.emplace_back([&, random = std::minstd_rand(threads.size() + 1)]() mutable {
          for (int i = 0; i < 60; ++i) {
            stir(person, random());
            std::this_thread::sleep_for(std::chrono::milliseconds(random() % 80));
          }
        });
      }
    }
  }
  isOver = true;
  for (Person& person : people) {
    // A callback may still be at work, and the portal may still be answering what was given up.
    EXPECT_TRUE(eventually([&] {
      const auto routes = person.heard->lines("route").size();
      person.membership->leave();
      return person.membership->join({}) && person.membership->getReflector() &&
             waitFor([&] { return person.heard->lines("route").size() > routes; }, 3s) &&
             person.membership->startMedia(person.capabilities) &&
             waitFor([&] { return person.membership->setDynamicViewPolicy(false); }, 5s);
    })) << person.name;
  }
  for (Person& person : people) person.membership->leave();
  EXPECT_TRUE(isEmpty());
  for (Person& person : people) {
    EXPECT_TRUE(eventually([&] { return person.heard->lines("came").size() == person.heard->lines("went").size(); }));
    const auto reports = person.heard->lines("media");
    for (std::size_t i = 0; i + 1 < reports.size(); ++i) {
      if (reports[i] != kEnabled) continue;
      EXPECT_THAT(reports[i + 1], testing::StartsWith("media disabled"));
    }
  }
  people.clear();  // their listeners use what is declared here
}

}  // namespace
}  // namespace test

/// The system's, unless a test forbids it.
extern "C" int listen(int socket, int backlog) noexcept {
  static const auto ask = reinterpret_cast<decltype(&listen)>(dlsym(RTLD_NEXT, "listen"));
  if (test::mayListen) return ask(socket, backlog);
  errno = EACCES;
  return -1;
}
