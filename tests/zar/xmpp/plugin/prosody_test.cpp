// Rooms and contacts of a real server, whose own room service is the referee.
#include "base/timer/timerservice.h"
#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/kit/accountjournal.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/stream/connect.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;

class Prosody : public testing::Test {
 protected:
  struct Person {
    ~Person() { service->stop(); }

    std::shared_ptr<ZarRoomMembership> use(const std::string& id) {
      auto room = service->findOrCreateMembership(id);
      room->setListener(heard);
      return room;
    }
    /// Enters, and says how that went.
    std::string enter(const std::shared_ptr<ZarRoomMembership>& room, const std::optional<ZarSecretText>& pin = {}) {
      heard->take();
      EXPECT_TRUE(room->join(pin));
      const auto outcome = [&] { return heard->lines("entered").size() + heard->lines("not entered").size() != 0; };
      EXPECT_TRUE(waitFor(outcome));
      return heard->lines("entered").empty() ? heard->lines("not entered").at(0) : "entered";
    }

    std::string id;
    std::shared_ptr<ZarXmppStream> stream;
    const std::shared_ptr<AccountJournal> heard = std::make_shared<AccountJournal>();
    std::shared_ptr<VorizUzavXmppService> service;
  };

  Prosody() { ovra5::tls::trustAlso(authority.file()); }
  ~Prosody() override { ovra5::tls::trustAlso(""); }

  std::unique_ptr<Person> signIn(const std::string& name, const std::string& role = "client") {
    auto person = std::make_unique<Person>();
    person->id = name + "_acme@localhost";
    person->stream =
        role == "client"
            ? ZarXmppClientStreamConstruct({.host = "localhost", .port = server.ports().wss, .tcp = tcp},
                                           {person->id, "token of " + name, name + "'s desk"})
            : ZarXmppComponentStreamConstruct({.host = "127.0.0.1", .port = server.ports().component, .tcp = tcp},
                                              "muc.localhost", server.componentSecret());
    person->service = VorizUzavXmppServiceCreate(
        {.stream = person->stream, .clock = clock, .displayName = name, .isSecure = true, .role = role});
    person->service->setListener(person->heard);
    person->service->logIn();
    EXPECT_EQ(person->heard->await("login"), "login 0") << server.log();
    return person;
  }

  loopback::Authority authority;
  loopback::XmppServer server{authority, {.accounts = {{"ann_acme", "token of ann"}, {"bob_acme", "token of bob"}}}};
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  const std::string cave = "ＣAVÉ_Acme@rooms.localhost", in = "cavé_acme@rooms.localhost/";
};

TEST_F(Prosody, HasRoomsWithPinChatHistoryAndModerators) {
  const auto ann = signIn("ann"), bob = signIn("bob");
  const auto anns = ann->use(cave), bobs = bob->use(cave);
  ASSERT_EQ(ann->enter(anns), "entered") << server.log();
  EXPECT_TRUE(ann->heard->gets("came " + in + "ann " + ann->id + " own clearance 2 trust 0"));
  EXPECT_TRUE(ann->heard->gets("owner " + in + "ann"));
  ann->heard->await("properties");

  Journal told;
  const auto changed = [&](ZarRoomChangeResult result) {
    told.note("change " + std::to_string(static_cast<int>(result)));
  };
  ann->heard->take();
  EXPECT_TRUE(anns->setProperties({.name = "The Cave", .language = "de", .passwordProtected = true, .roomPin = "1234"},
                                  changed));
  EXPECT_EQ(told.await("change"), "change 0");
  EXPECT_TRUE(ann->heard->gets("properties The Cave"));
  EXPECT_TRUE(anns->getProperties([&](const std::optional<ZarRoomProperties>& all, auto) {
    told.note("language " + (all ? all->language.value_or("?") : "unknown"));
  }));
  EXPECT_EQ(told.await("language"), "language de");

  EXPECT_EQ(bob->enter(bobs, "0000"), "not entered 2");
  EXPECT_TRUE(anns->sendMessage("Who is there?"));
  EXPECT_TRUE(ann->heard->gets("chat " + in + "ann (own) says Who is there?"));
  ASSERT_EQ(bob->enter(bobs, "1234"), "entered");
  EXPECT_TRUE(bob->heard->gets("chat " + in + "ann says Who is there?")) << "it is kept for those who come later";
  EXPECT_TRUE(bob->heard->gets("properties The Cave"));
  EXPECT_TRUE(ann->heard->gets("came " + in + "bob " + bob->id + " clearance 0 trust 0"));

  EXPECT_TRUE(bobs->sendMessage("<me> & \"you\""));
  EXPECT_TRUE(ann->heard->gets("chat " + in + "bob says <me> & \"you\""));
  EXPECT_TRUE(anns->sendPrivateMessage(in + "bob", "psst"));
  EXPECT_TRUE(bob->heard->gets("chat " + in + "ann whispers psst"));
  EXPECT_THAT(ann->heard->await("read"), HasSubstr("read " + in + "bob "));

  EXPECT_TRUE(bobs->setProperties({.membersOnly = true}, changed));
  EXPECT_EQ(told.await("change", 2), "change 3");
  EXPECT_TRUE(bobs->getReflector());
  EXPECT_EQ(bob->heard->await("media"), "media failed 12") << "there is no conference behind these rooms";

  EXPECT_TRUE(anns->disconnectParticipants({{in + "bob"}}, "out"));
  EXPECT_EQ(bob->heard->await("left"), "left 3");
  EXPECT_THAT(ann->heard->await("app out"), HasSubstr("\"ok\""));
  EXPECT_TRUE(ann->heard->gets("went " + in + "bob"));
  EXPECT_TRUE(anns->setClearances({{bob->id, ZarRoomClearance::Outcast}}, {}, changed));
  EXPECT_EQ(told.await("change", 3), "change 0");
  EXPECT_EQ(bob->enter(bobs, "1234"), "not entered 6");
  EXPECT_TRUE(anns->deleteRoom());
  EXPECT_TRUE(ann->heard->gets("deleted 0"));
  EXPECT_EQ(ann->heard->await("left"), "left 4");
}

TEST_F(Prosody, KeepsPeopleApartAndAlive) {
  const auto ann = signIn("ann"), bob = signIn("bob");
  const auto anns = ann->use(cave), bobs = bob->use(cave);
  ASSERT_EQ(ann->enter(anns), "entered");
  ann->heard->take();
  EXPECT_EQ(ann->heard->await("alive"), "alive") << "the room passes on one's ping to oneself";
  ann->heard->await("properties");
  EXPECT_TRUE(anns->invite({bob->id}));
  EXPECT_TRUE(ann->heard->gets("invited " + bob->id + " 0"));
  EXPECT_THAT(bob->heard->await("invited"), HasSubstr("by " + ann->id));
  EXPECT_EQ(bob->enter(bobs), "entered");
  EXPECT_TRUE(bobs->leave() && bobs->join({}));
  EXPECT_TRUE(bob->heard->gets("entered", 2));
  EXPECT_TRUE(ann->heard->gets("came " + in + "bob " + bob->id + " clearance 0 trust 0", 2));
}

TEST_F(Prosody, HasComponentsThatIntroduceThemselves) {
  Journal told;
  const auto services = signIn("services", "svcs"), ann = signIn("ann");
  services->service->setRoomServiceListener([&](const std::string& address) { told.note("rooms " + address); });
  EXPECT_TRUE(told.gets("rooms rooms.localhost"));
  ann->service->setComponentHandler({.introduced = [&](const std::string& from, const std::string& role, const auto&) {
    told.note(from + ' ' + role);
  }});
  services->stream->request(
      {.to = ann->stream->address(), .type = ZarXmppIqAttrsType::set, .payload = ZarXmppHelloHello{.type = "svcs"}},
      [](const auto&) {});
  EXPECT_TRUE(told.gets("muc.localhost svcs"));
}

TEST_F(Prosody, KeepsTheContacts) {
  const auto ann = signIn("ann"), bob = signIn("bob");
  EXPECT_TRUE(ann->service->addContact({.id = bob->id, .rosterName = "Bobby"}));
  EXPECT_TRUE(bob->heard->gets("contact " + ann->id + " (" + ann->id + ") in 2 out 0 is 0 "));
  EXPECT_TRUE(bob->service->addContact({.id = ann->id}));
  EXPECT_TRUE(ann->heard->gets("contact " + bob->id + " (Bobby) in 3 out 3 is 4 "));
  EXPECT_TRUE(bob->heard->gets("contact " + ann->id + " (" + ann->id + ") in 3 out 3 is 4 "));
  bob->service->logOut();
  EXPECT_TRUE(ann->heard->gets("contact " + bob->id + " (Bobby) in 3 out 3 is 0 "));
  EXPECT_TRUE(ann->service->removeContact(bob->id));
  EXPECT_TRUE(ann->heard->gets("no contact " + bob->id));
}

}  // namespace
}  // namespace test
