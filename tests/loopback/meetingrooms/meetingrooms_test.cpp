// Rooms and their people, who write their stanzas by hand.
#include "tests/kit/manualclock.h"
#include "tests/loopback/meetingrooms/person.h"
#include "tests/zar/xmpp/kit/stanzaswitch.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const std::string kCave = "cave_acme@muc.localhost",
                  kMessages = "xmlns='http://ktlite.local/ns/ZarXmppComponentMessage.xsd'";

class Rooms : public testing::Test {
 protected:
  std::shared_ptr<Person> connect(const std::string& name, const std::string& device = "1") {
    return Person::connect(server.connect(name + "@localhost/" + device), [this] { server.settle(); });
  }
  std::vector<std::string> inside(const std::string& room = kCave) const {
    std::vector<std::string> names;
    for (const auto& occupant : rooms.occupants(room)) names.push_back(occupant.nickname);
    return names;
  }
  static std::string administer(const std::string& item) {
    return "<query xmlns='http://jabber.org/protocol/muc#admin'><item " + item + "/></query>";
  }
  static std::string form(const std::string& field, const std::string& value) {
    return "<query xmlns='http://jabber.org/protocol/muc#owner'><x xmlns='jabber:x:data' type='submit'><field "
           "var='muc#roomconfig_" +
           field + "'><value>" + value + "</value></field></x></query>";
  }

  StanzaSwitch server;
  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  loopback::MeetingRooms rooms{{.stream = server.connect("muc.localhost"), .clock = clock}};
  const std::shared_ptr<Person> ann = connect("ann"), bob = connect("bob"), eve = connect("eve");
};

TEST_F(Rooms, LetInWhomTheirFormsAllow) {
  rooms.add({.name = "Cave_Acme",
             .form = {{"roomsecret", {"1234"}}, {"maxusers", {"2"}}, {"bannedlist", {"eve@localhost"}}}});
  rooms.add({.name = "club", .form = {{"membersonly", {"1"}}, {"memberlist", {"bob@localhost"}}}});
  const auto annsTablet = connect("ann", "2"), dan = connect("dan");
  struct Row {
    std::shared_ptr<Person> who;
    std::string occupant, password, outcome;
  };
  for (const auto& [who, occupant, password, outcome] :
       {Row{ann, kCave + "/Ann", "0000", "refused not-authorized"},
        Row{ann, kCave + "/Ann", "", "refused not-authorized"}, Row{eve, kCave + "/Eve", "1234", "refused forbidden"},
        Row{ann, kCave + "/Ann", "1234", "entered"}, Row{ann, kCave + "/Anna", "1234", "refused not-acceptable"},
        Row{annsTablet, kCave + "/Ann", "1234", "refused conflict"}, Row{bob, kCave + "/Bob", "1234", "entered"},
        Row{dan, kCave + "/Dan", "1234", "refused service-unavailable"},
        Row{ann, "club@muc.localhost/Ann", "", "refused registration-required"},
        Row{bob, "club@muc.localhost/Bob", "", "entered"}})
    EXPECT_EQ(who->enter(occupant, password), outcome) << occupant << ' ' << password;
  EXPECT_THAT(inside(), ElementsAre("Ann", "Bob"));
  bob->leave(kCave + "/Bob");
  EXPECT_EQ(dan->enter(kCave + "/Dan", "1234"), "entered");
}

TEST_F(Rooms, AreMadeByTheirFirstOccupantAndEndWithTheLast) {
  EXPECT_EQ(ann->enter(kCave + "/Ann"), "entered");
  EXPECT_EQ(ann->heard.take(), (Lines{"Ann comes: owner moderator 100 201 110", "subject "}));
  EXPECT_EQ(ann->ask(kCave, "set", form("roomname", "The Cave")), "");
  EXPECT_EQ(ann->heard.take(), Lines{"104"});

  bob->enter(kCave + "/Bob");
  EXPECT_EQ(bob->heard.take(),
            (Lines{"Ann comes: owner moderator", "Bob comes: none participant 100 110", "subject "}));
  EXPECT_EQ(ann->heard.take(), Lines{"Bob comes: none participant"});
  EXPECT_THAT(bob->ask(kCave, "get", "<query xmlns='http://jabber.org/protocol/disco#info'/>"),
              AllOf(HasSubstr("The Cave"), HasSubstr("muc_unsecured"), HasSubstr("muc_nonanonymous")));
  EXPECT_EQ(bob->ask(kCave, "set", form("roomsecret", "1")), "forbidden");
  EXPECT_EQ(bob->ask(kCave, "get", "<query xmlns='http://jabber.org/protocol/muc#owner'/>"), "forbidden");

  ann->leave(kCave + "/Ann");
  EXPECT_EQ(bob->heard.take(), Lines{"Ann goes: owner none"});
  EXPECT_EQ(ann->heard.take(), Lines{"Ann goes: owner none 110"});
  bob->leave(kCave + "/Bob");
  bob->enter(kCave + "/Bob");
  EXPECT_THAT(bob->heard.take(), Contains("Bob comes: owner moderator 100 201 110")) << "a new room (201)";
  EXPECT_EQ(bob->ask(kCave, "set", "<query xmlns='http://jabber.org/protocol/muc#owner'><destroy/></query>"), "");
  EXPECT_EQ(bob->heard.take(), Lines{"Bob goes: owner none 110 destroyed"});
  EXPECT_TRUE(inside().empty());
}

TEST_F(Rooms, CarryAndKeepWhatIsSaid) {
  ann->enter(kCave + "/Ann");
  ann->say("<message type='groupchat' id='7' to='" + kCave + "'><body>One</body></message>");
  ann->say("<message type='groupchat' id='8' to='" + kCave + "'><subject>Stones</subject></message>");
  bob->enter(kCave + "/Bob");
  EXPECT_THAT(bob->heard.take(), testing::IsSupersetOf(Lines{"Ann said One", "subject Stones"}));
  bob->leave(kCave + "/Bob");
  bob->enter(kCave + "/Bob", "", "<history seconds='0'/>");
  EXPECT_THAT(bob->heard.take(), AllOf(Contains("subject Stones"), Not(Contains("Ann said One"))));
  ann->heard.take();

  bob->say("<message type='groupchat' id='9' to='" + kCave + "'><body>Two</body></message>");
  bob->say("<message type='chat' to='" + kCave + "/Ann'><body>Psst</body></message>");
  EXPECT_EQ(ann->heard.take(), (Lines{"Bob says Two", "Bob whispers Psst"}));
  EXPECT_EQ(bob->heard.take(), Lines{"Bob says Two"});
  bob->say("<message type='groupchat' to='" + kCave + "'><subject>Bones</subject></message>");
  bob->say("<message type='chat' to='" + kCave + "/Dan'><body>Psst</body></message>");
  eve->say("<message type='groupchat' to='" + kCave + "'><body>Buy!</body></message>");
  EXPECT_EQ(bob->heard.take(), (Lines{"refused forbidden", "refused item-not-found"}));
  EXPECT_EQ(eve->heard.take(), Lines{"refused not-acceptable"});
  EXPECT_EQ(ann->heard.take(), Lines());

  const auto history = [&](const std::string& window, const std::string& apex) {
    return "<query xmlns='http://ktlite.local/ns/ZarXmppMucHistory.xsd'><gethistory " + window + ">" + apex +
           "</gethistory></query>";
  };
  const std::string one = "body=\"One\"", two = "body=\"Two\"", count = "count=\"2\"";
  const auto last = history("before='1'", "<apexmessageid>9</apexmessageid>");
  EXPECT_THAT(bob->ask(kCave, "set", last),
              AllOf(HasSubstr(count), HasSubstr(one), HasSubstr(two), HasSubstr("ofrom=\"ann@localhost/1\"")));
  EXPECT_THAT(bob->ask(kCave, "set", history("", "<apexmessageid>9</apexmessageid>")),
              AllOf(HasSubstr(count), Not(HasSubstr(one)), HasSubstr(two)));
  EXPECT_THAT(bob->ask(kCave, "set", history("after='1'", "<apextimestamp>1970-01-01T00:00:00Z</apextimestamp>")),
              AllOf(HasSubstr(count), HasSubstr(one), Not(HasSubstr(two))));
  EXPECT_EQ(bob->ask(kCave, "set", history("", "<apextimestamp>soon</apextimestamp>")), "bad-request");
  EXPECT_EQ(eve->ask(kCave, "set", last), "forbidden");

  const std::string cursors = "<query xmlns='http://ktlite.local/ns/ZarXmppMessageCursor.xsd'><getcursor/></query>";
  bob->leave(kCave + "/Bob");
  ann->say("<message type='groupchat' id='12' to='" + kCave + "'><body>Three</body></message>");
  EXPECT_THAT(ann->ask(kCave, "set", cursors), AllOf(HasSubstr("participant=\"" + kCave + "/Ann\" pos=\"12\""),
                                                     HasSubstr("participant=\"" + kCave + "/Bob\" pos=\"9\"")));
  EXPECT_EQ(eve->ask(kCave, "set", cursors), "forbidden");
}

TEST_F(Rooms, ObeyTheirModerators) {
  ann->enter(kCave + "/Ann");
  bob->enter(kCave + "/Bob");
  eve->enter(kCave + "/Eve");
  bob->heard.take();
  EXPECT_EQ(bob->ask(kCave, "set", administer("nick='Ann' role='none'")), "forbidden");
  EXPECT_EQ(ann->ask(kCave, "set", administer("nick='Bob' role='moderator'")), "");
  EXPECT_EQ(bob->ask(kCave, "set", administer("nick='Ann' role='none'")), "not-allowed");
  EXPECT_EQ(bob->ask(kCave, "set", administer("jid='eve@localhost' nick='Ann' role='none'")), "not-allowed");
  EXPECT_EQ(bob->ask(kCave, "set", administer("nick='Eve' role='none'")), "");
  EXPECT_EQ(bob->heard.take(), (Lines{"Bob comes: none moderator 110", "Eve goes: none none 307"}));
  EXPECT_EQ(eve->heard.lines("Eve goes"), Lines{"Eve goes: none none 307 110"});

  eve->enter(kCave + "/Eve");
  EXPECT_EQ(bob->ask(kCave, "set", administer("jid='eve@localhost' affiliation='outcast'")), "not-allowed");
  EXPECT_EQ(ann->ask(kCave, "set", administer("jid='eve@localhost' affiliation='outcast'")), "");
  EXPECT_EQ(eve->heard.lines("Eve goes"), Lines{"Eve goes: outcast none 301 110"});
  EXPECT_EQ(eve->enter(kCave + "/Eve"), "refused forbidden");
  EXPECT_EQ(ann->ask(kCave, "set", administer("jid='ann@localhost' affiliation='none'")), "conflict")
      << "the last owner can't give up the ownership";
  EXPECT_THAT(ann->ask(kCave, "get", administer("affiliation='outcast'")), HasSubstr("jid=\"eve@localhost\""));
  EXPECT_THAT(inside(), ElementsAre("Ann", "Bob"));
}

TEST_F(Rooms, AskPeopleInAndPassTheirAnswerOnlyToWhoeverAsked) {
  ann->enter(kCave + "/Ann");
  ann->ask(kCave, "set", form("roomsecret", "1234"));
  ann->heard.take();
  const std::string user = "'><x xmlns='http://jabber.org/protocol/muc#user'>";
  eve->say("<message to='" + kCave + user + "<decline to='ann@localhost/1'/></x></message>");
  eve->say("<message to='" + kCave + user + "<invite to='bob@localhost/1'/></x></message>");
  EXPECT_EQ(eve->heard.take(), Lines{"refused not-acceptable"});
  ann->say("<message to='" + kCave + user + "<invite to='bob@localhost/1'/></x></message>");
  EXPECT_EQ(bob->heard.take(), Lines{"invited by ann@localhost/1 with 1234"});
  bob->say("<message to='" + kCave + user + "<decline to='eve@localhost/1'/></x></message>");
  EXPECT_EQ(ann->heard.take(), Lines{"declined by bob@localhost"});
  EXPECT_EQ(eve->heard.take(), Lines());
}

TEST_F(Rooms, TellWhoIsStillInsideAndGiveUpTheSilent) {
  const std::string ping = "<ping xmlns='urn:xmpp:ping'/>";
  EXPECT_EQ(ann->ask(kCave + "/Ann", "get", ping), "not-acceptable");
  ann->enter(kCave + "/Ann");
  bob->enter(kCave + "/Bob");
  EXPECT_EQ(eve->ask(kCave + "/Ann", "get", ping), "not-acceptable");
  EXPECT_EQ(ann->ask(kCave + "/Anna", "get", ping), "item-not-found");
  bob->heard.take();
  for (int i = 0; i < 5; ++i) {
    clock->advance(15s);
    server.settle();
    EXPECT_EQ(bob->ask(kCave + "/Bob", "get", ping), "");
  }
  EXPECT_EQ(bob->heard.take(), Lines{"Ann goes: owner none 307 333"});
  EXPECT_EQ(ann->ask(kCave + "/Ann", "get", ping), "not-acceptable");
}

TEST_F(Rooms, ModerateDevicesAndHands) {
  ann->enter(kCave + "/Ann");
  bob->enter(kCave + "/Bob");
  eve->enter(kCave + "/Eve");
  const auto ask = [&](const std::shared_ptr<Person>& who, const std::string& body) {
    return who->ask(kCave, "set",
                    "<request " + kMessages + "><topic>r1</topic><message>{\"category\":\"moderation\",\"body\":{" +
                        body + "}}</message></request>");
  };
  const auto about = [](const std::string& nickname) { return ",\"participant\":\"" + kCave + '/' + nickname + '"'; };
  const std::string mute = "\"entity\":\"microphone\",\"action\":\"mute\"",
                    hand = "\"entity\":\"LectureMode\",\"action\":";
  for (const auto& one : {ann, bob, eve}) one->heard.take();

  EXPECT_THAT(ask(bob, mute + about("Ann")), AllOf(HasSubstr("<topic>r1<"), HasSubstr("unauthorized")));
  EXPECT_THAT(ask(ann, mute + about("Dan")), HasSubstr("invalidInput"));
  EXPECT_THAT(ask(ann, mute + about("Bob") + ",\"properties\":\"canUnmute\""), HasSubstr("&quot;ok&quot;"));
  EXPECT_THAT(bob->heard.take(), ElementsAre(AllOf(HasSubstr(kCave + " notifies"), HasSubstr("\"microphone\""),
                                                   HasSubstr("\"mute\""), HasSubstr("\"canUnmute\""))));
  EXPECT_EQ(eve->heard.take(), Lines());
  ask(ann, mute);
  EXPECT_EQ(bob->heard.take().size() + eve->heard.take().size(), 2u);
  EXPECT_EQ(ann->heard.take(), Lines()) << "the moderator who mutes all others isn't muted";

  EXPECT_THAT(ask(eve, hand + "\"RaiseHand\"" + about("Bob")), HasSubstr("unauthorized"));
  ask(bob, hand + "\"RaiseHand\"" + about("Bob"));
  EXPECT_THAT(ann->heard.take(), ElementsAre(HasSubstr("\"participants\":[\"" + kCave + "\\/Bob\"]")));
  ann->leave(kCave + "/Ann");
  ann->enter(kCave + "/Ann");
  EXPECT_THAT(ann->heard.take(), Contains(HasSubstr("raisedHands"))) << "a newcomer is told of the raised hands";
  bob->heard.take();
  ask(ann, hand + "\"DismissRaisedHand\"" + about("Bob"));
  EXPECT_THAT(bob->heard.take(), ElementsAre(HasSubstr("dismissRaisedHand")));
  EXPECT_THAT(ann->heard.take(), ElementsAre(HasSubstr("\"participants\":[]")));
}

TEST_F(Rooms, AreFoundByTheirKeys) {
  rooms.add({.name = "cave_acme", .key = "k1", .form = {{"roomname", {"The Cave"}}}});
  rooms.add({.name = "hidden"});
  const std::string space = "<query xmlns='http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd'>";
  const auto find = [&](const std::string& key) {
    return ann->ask("muc.localhost", "set",
                    space + "<search searchtype='room'><find><field name='ROOM_KEY' value='" + key +
                        "' compare='E'/></find><return offset='0' max='10'/></search></query>");
  };
  EXPECT_THAT(ann->ask("muc.localhost", "get", space + "<getfields searchtype='room'/></query>"),
              HasSubstr("ROOM_KEY"));
  EXPECT_THAT(find("k1"), AllOf(HasSubstr("count=\"1\""), HasSubstr("<value>" + kCave + "<")));
  for (const char* key : {"", "k2"}) EXPECT_THAT(find(key), HasSubstr("count=\"0\""));
  EXPECT_THAT(ann->ask("muc.localhost", "get", "<query xmlns='http://jabber.org/protocol/disco#items'/>"),
              Not(HasSubstr("muc.localhost")))
      << "only those that want to be public are listed";
}

}  // namespace
}  // namespace test
