// In a room whose service speaks as the standard has it.
#include "tests/zar/xmpp/plugin/servedaccount.h"
#include "zar/cmcp/cmcp.xsd.h"
#include "zar/xmpp/plugin/roomhistory.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

const std::string kRoom = "cave_acme@muc.localhost", kOwn = kRoom + "/Ann", kBob = kRoom + "/Bob";

class RoomOfAccount : public ServedAccount {
 public:
  RoomOfAccount() {
    muc->answer("to=\"" + kRoom + "\" type=\"get\"><query xmlns=\"http://jabber.org/protocol/disco#info\"",
                "<query xmlns='http://jabber.org/protocol/disco#info'>"
                "<identity category='conference' type='text' name='Cave'/></query>");
    signIn();
    room = service->findOrCreateMembership("Cave_Acme@muc.localhost");
    room->setListener(heard);
  }

  /// The room's answer to an entrance: the presence of everybody who is there, the user's own last.
  void admit(const std::string& own = "<item affiliation='none' role='participant'/><status code='110'/>") {
    EXPECT_THAT(muc->heard.await("<presence"), HasSubstr("to=\"" + kOwn + "\""));
    present(kBob, "<item affiliation='owner' role='moderator' jid='bob@localhost/desk'/>");
    present(kOwn, own);
    server.settle();
  }
  void enter() {
    EXPECT_TRUE(room->join({}));
    admit();
    EXPECT_THAT(heard->lines("entered"), ElementsAre("entered"));
    muc->heard.take();
  }
  void present(const std::string& who, const std::string& user, const std::string& more = "") {
    muc->send("<presence to='ann@localhost/1' from='" + who + "'" + more +
              "><x xmlns='http://jabber.org/protocol/muc#user'>" + user + "</x></presence>");
  }
  void refuse(const std::string& condition) {
    muc->send("<presence to='ann@localhost/1' from='" + kOwn + "' type='error'><error type='cancel'><" + condition +
              " xmlns='urn:ietf:params:xml:ns:xmpp-stanzas'/></error></presence>");
    server.settle();
  }
  void say(const std::string& who, const std::string& rest) {
    muc->send("<message to='ann@localhost/1' from='" + who + "' " + rest + "</message>");
    server.settle();
  }
  static std::string error(const std::string& condition) {
    return "<error type='cancel'><" + condition + " xmlns='urn:ietf:params:xml:ns:xmpp-stanzas'/></error>";
  }

  std::shared_ptr<ZarRoomMembership> room;
};

TEST(XmppRoom, IsEnteredWithItsPinAndAFreeName) {
  RoomOfAccount t;
  EXPECT_FALSE(t.room->getReflector());
  EXPECT_FALSE(t.room->sendMessage("too early"));
  ASSERT_TRUE(t.room->join(ZarSecretText("1234")));
  EXPECT_FALSE(t.room->join({}));
  EXPECT_THAT(t.muc->heard.await("<presence"), HasSubstr("<password>1234</password>"));
  t.refuse("conflict");
  EXPECT_THAT(t.muc->heard.await("<presence", 2),
              AllOf(HasSubstr("to=\"" + kOwn + " (2)\""), HasSubstr("<password>1234</password>")));
  t.present(kBob, "<item affiliation='owner' role='moderator' jid='bob@localhost/desk'/>");
  EXPECT_THAT(t.heard->lines("entered"), IsEmpty());
  t.present(kOwn + " (2)", "<item affiliation='member' role='participant' jid='ann@localhost/1'/><status code='110'/>");
  t.server.settle();
  EXPECT_THAT(t.heard->lines("came"), ElementsAre("came " + kOwn + " (2) ann@localhost own clearance 1 trust 0",
                                                  "came " + kBob + " bob@localhost clearance 2 trust 0"));
  EXPECT_THAT(t.heard->lines("owner"), ElementsAre("owner " + kBob));
  const auto isKnownOnArrival = [&](const std::string& owner) {
    const auto all = t.heard->lines();
    const auto came = std::ranges::find_if(all, [&](const auto& line) { return line.starts_with("came " + owner); });
    return came != all.end() && std::find(all.begin(), came, "owner " + owner) != came;
  };
  EXPECT_TRUE(isKnownOnArrival(kBob));
  EXPECT_TRUE(t.heard->gets("properties Cave"));

  t.present(kBob, "<item affiliation='none' role='participant'/>");
  t.present(kRoom + "/Gil", "<item affiliation='none' role='visitor' jid='gil@elsewhere/1'/>");
  t.present(kBob, "<item affiliation='none' role='none'/>", " type='unavailable'");
  EXPECT_TRUE(t.heard->gets("went " + kBob));
  EXPECT_THAT(t.heard->lines("changed"), ElementsAre("changed " + kBob + " clearance 0"));
  EXPECT_THAT(t.heard->lines("came").back(), "came " + kRoom + "/Gil gil@elsewhere clearance 0 trust 1");
  t.present(kRoom + "/Zoe", "<item affiliation='owner' role='moderator'/>");
  t.server.settle();
  EXPECT_TRUE(isKnownOnArrival(kRoom + "/Zoe"));

  EXPECT_TRUE(t.room->leave());
  EXPECT_THAT(t.muc->heard.await("<presence", 3), HasSubstr("type=\"unavailable\""));
  EXPECT_THAT(t.heard->lines("left"), ElementsAre("left 0"));
}

/// Strict servers refuse "👋 Ada", and "שרה (2)".
TEST(XmppRoom, IsEnteredUnderTheAccountsNameWhereTheUsersWontDo) {
  RoomOfAccount t;
  ASSERT_TRUE(t.room->join({}));
  for (const char* condition : {"conflict", "bad-request", "conflict", "jid-malformed"}) t.refuse(condition);
  EXPECT_THAT(t.muc->heard.lines("<presence"),
              ElementsAre(HasSubstr("to=\"" + kOwn + "\""), HasSubstr("to=\"" + kOwn + " (2)\""),
                          HasSubstr("to=\"" + kRoom + "/ann\""), HasSubstr("to=\"" + kRoom + "/ann (2)\"")));
  const std::string unknown = "not entered " + std::to_string(static_cast<int>(ZarRoomEnterFailure::UnknownRoom));
  EXPECT_THAT(t.heard->lines("not entered"), ElementsAre(unknown))
      << "the nickname is proper, so the room's name must be malformed";

  ASSERT_TRUE(t.room->join({}));
  for (int taken = 0; taken < 20; ++taken) t.refuse("conflict");
  EXPECT_THAT(t.muc->heard.lines("<presence").back(), HasSubstr("to=\"" + kRoom + "/ann\""));
  t.refuse("bad-request");
  EXPECT_THAT(t.heard->lines("not entered"), ElementsAre(unknown, unknown));
}

TEST(XmppRoom, SaysWhyItCannotBeEntered) {
  const struct {
    const char* condition;
    ZarRoomEnterFailure failure;
  } rows[] = {
      {"not-authorized", ZarRoomEnterFailure::InvalidPassword},
      {"item-not-found", ZarRoomEnterFailure::UnknownRoom},
      {"gone", ZarRoomEnterFailure::UnknownRoom},
      {"not-allowed", ZarRoomEnterFailure::UnknownRoom},
      {"service-unavailable", ZarRoomEnterFailure::RoomFull},
      {"resource-constraint", ZarRoomEnterFailure::RoomFull},
      {"registration-required", ZarRoomEnterFailure::NotMember},
      {"forbidden", ZarRoomEnterFailure::Banned},
      {"policy-violation", ZarRoomEnterFailure::MiscRemoteError},
  };
  RoomOfAccount t;
  for (const auto& [condition, failure] : rows) {
    EXPECT_TRUE(t.room->join({}));
    t.refuse(condition);
    EXPECT_EQ(t.heard->lines("not entered").back(), "not entered " + std::to_string(static_cast<int>(failure)));
  }
  EXPECT_TRUE(t.room->join({}));
  t.clock->advance(31s);
  EXPECT_EQ(t.heard->lines("not entered").back(), "not entered 1");
  t.server.settle();
  EXPECT_THAT(t.muc->heard.lines("<presence").back(), HasSubstr("unavailable")) << "so that a late answer does nothing";
}

TEST(XmppRoom, SaysWhyItThrewTheUserOut) {
  const struct {
    const char* user;
    ZarRoomExitReason reason;
  } rows[] = {
      {"<status code='110'/><status code='307'/>", ZarRoomExitReason::Booted},
      {"<status code='301'/><status code='110'/>", ZarRoomExitReason::Booted},
      {"<status code='110'/><status code='332'/>", ZarRoomExitReason::ShuttingDown},
      {"<status code='110'/><status code='333'/>", ZarRoomExitReason::NoResponse},
      {"<destroy/>", ZarRoomExitReason::ShuttingDown},
      {"<status code='110'/>", ZarRoomExitReason::MiscRemoteError},
  };
  RoomOfAccount t;
  for (const auto& [user, reason] : rows) {
    t.heard->take();
    t.enter();
    t.present(kOwn, std::string("<item affiliation='none' role='none'/>") + user, " type='unavailable'");
    EXPECT_EQ(t.heard->await("left"), "left " + std::to_string(static_cast<int>(reason))) << user;
  }
  // A change of nickname isn't reported as a leave.
  t.heard->take();
  t.enter();
  t.present(kOwn, "<item nick='Annie' role='participant'/><status code='303'/><status code='110'/>",
            " type='unavailable'");
  t.present(kRoom + "/Annie", "<item role='participant'/><status code='110'/>");
  t.server.settle();
  EXPECT_THAT(t.heard->lines("left"), IsEmpty());
  t.say(kRoom + "/Annie", "type='groupchat'><body>it's me</body>");
  EXPECT_THAT(t.heard->lines("chat"), ElementsAre("chat " + kRoom + "/Annie (own) says it's me"));
}

/// The user leaves and joins again at once. The room confirms the leave only after the second join was sent.
TEST(XmppRoom, IsEnteredAgainAtOnce) {
  RoomOfAccount t;
  t.enter();
  EXPECT_TRUE(t.room->leave() && t.room->join({}));
  EXPECT_THAT(t.muc->heard.await("<presence"), HasSubstr("unavailable"));
  EXPECT_THAT(t.muc->heard.await("<presence", 2), Not(HasSubstr("unavailable")));
  t.present(kRoom + "/Ghost", "<item role='participant'/>");
  t.present(kOwn, "<item role='participant'/>");  // another occupant, who had this nickname before
  t.present(kOwn, "<item role='none'/><status code='110'/>", " type='unavailable'");
  t.heard->take();
  t.present(kOwn, "<item role='participant'/><status code='110'/>");
  t.server.settle();
  EXPECT_THAT(t.heard->lines("entered"), ElementsAre("entered"));
  EXPECT_THAT(t.heard->lines("came"), ElementsAre("came " + kOwn + " ? own clearance 0 trust 2"));
}

TEST(XmppRoom, PeopleChat) {
  RoomOfAccount t;
  t.enter();
  EXPECT_TRUE(t.room->sendMessage("a < b"));
  const std::string sent = t.muc->heard.await("<message");
  EXPECT_THAT(sent, AllOf(HasSubstr("to=\"" + kRoom + "\""), HasSubstr("type=\"groupchat\""),
                          HasSubstr("<body>a &lt; b</body>")));
  EXPECT_TRUE(t.room->sendPrivateMessage(kBob, "psst"));
  EXPECT_FALSE(t.room->sendPrivateMessage(kRoom + "/Nobody", "psst"));
  EXPECT_THAT(t.muc->heard.await("<message", 2),
              AllOf(HasSubstr("to=\"" + kBob + "\""), HasSubstr("type=\"chat\""), HasSubstr("urn:xmpp:receipts")));
  t.muc->heard.take();

  t.say(kRoom + "/Gone",
        "type='groupchat'><body>long ago</body>"
        "<delay xmlns='urn:xmpp:delay' from='" +
            kRoom + "' stamp='2002-09-10T23:08:25Z'/>");
  const std::string old = "<delay xmlns='urn:xmpp:delay' from='" + kRoom + "' stamp='2002-09-10T23:08:25Z'/>";
  t.say(kOwn, "type='groupchat'><body>of an old Ann</body>" + old);
  t.say(kOwn, "type='groupchat'><body>new</body><delay xmlns='urn:xmpp:delay' from='x' stamp='2002-09-10T23:08:25Z'/>");
  // A message that the server has delayed, while the connection was interrupted, is new.
  const std::string held = "<delay xmlns='urn:xmpp:delay' from='ann@localhost' stamp='2002-09-10T23:08:25Z'/>";
  t.say(kOwn, "type='groupchat' id='7'><body>mine</body>" + held);
  t.say(kBob, "type='groupchat' subtype='mediastart'><body>go</body>");
  t.say(kBob, "type='chat' id='12'><body>secret</body><request xmlns='urn:xmpp:receipts'/>" + held);
  t.say(kBob, "type='groupchat'><composing xmlns='http://jabber.org/protocol/chatstates'/>");
  t.say(kBob, "type='chat'><received xmlns='urn:xmpp:receipts' id='99'/>");
  t.say(kBob, "type='groupchat'><subject>News</subject>");
  t.say(kBob, "type='chat'><subject>Not for all</subject>");
  const std::string steer =
      "<fecc xmlns='http://ktlite.local/ns/ZarXmppFecc.xsd'><cmds source='old'><stop param=''/></cmds></fecc>";
  t.say(kBob, "type='groupchat'>" + steer);
  t.say(kBob, "type='normal'>" + steer + old);
  t.say(kBob,
        "type='normal'><fecc xmlns='http://ktlite.local/ns/ZarXmppFecc.xsd'><cmds source='cam'>"
        "<stop param=''/></cmds></fecc>");
  t.say(kRoom + "/Nobody",
        "type='normal'><fecc xmlns='http://ktlite.local/ns/ZarXmppFecc.xsd'>"
        "<cmds source='cam'><stop param=''/></cmds></fecc>");
  EXPECT_THAT(t.heard->lines("chat"),
              ElementsAre("chat " + kRoom + "/Gone says long ago", "chat " + kOwn + " says of an old Ann",
                          "chat " + kOwn + " (own) says new", "chat " + kOwn + " (own) says mine",
                          "chat " + kBob + " starts media go", "chat " + kBob + " whispers secret"));
  EXPECT_THAT(t.muc->heard.lines("<message"), ElementsAre(AllOf(HasSubstr("<received"), HasSubstr("id=\"12\""))));
  EXPECT_THAT(t.heard->lines("activity"), ElementsAre("activity " + kBob + " 2"));
  EXPECT_THAT(t.heard->lines("read"), ElementsAre("read " + kBob + " 99"));
  EXPECT_THAT(t.heard->lines("subject"), ElementsAre("subject News"));
  EXPECT_THAT(t.heard->lines("steer"), ElementsAre("steer cam 1 by Bob"));

  EXPECT_TRUE(t.room->controlCamera(kBob, "lens", {.commands = {ZarXmppFeccGo{"pan", -1, 300}, ZarXmppFeccStop{}}}));
  EXPECT_THAT(t.muc->heard.await("<message", 2),
              AllOf(HasSubstr("source=\"lens\""), HasSubstr("vel=\"-1.000000\" timeout=\"300\""), HasSubstr("<stop")));
  EXPECT_FALSE(t.room->controlCamera(kBob, "lens", {}));
  EXPECT_FALSE(t.room->controlCamera("nobody", "lens", {.commands = {ZarXmppFeccStop{}}}));

  // The next join asks only for the history that this visit hasn't seen.
  t.clock->advance(3s);
  t.muc->heard.take();
  EXPECT_TRUE(t.room->leave() && t.room->join({}));
  EXPECT_THAT(t.muc->heard.await("<presence", 2), HasSubstr("<history seconds=\"3\""));
}

TEST(XmppRoom, ServiceKeepsHistoryAndCursors) {
  RoomOfAccount t;
  t.enter();
  const auto history = std::dynamic_pointer_cast<ZarXmppRoomHistory>(t.room);
  Journal told;
  const auto done = [&](const auto& messages, std::int64_t count, ZarXmppHistoryResult result) {
    std::string line = std::to_string(static_cast<int>(result)) + " of " + std::to_string(count);
    for (const auto& one : messages)
      line += std::string(one.own ? " own" : "") + " [" + std::to_string(one.id) + ' ' + one.sender.id + ": " +
              one.text + ']';
    told.note(line);
  };
  const auto cursorsDone = [&](const ZarXmppRoomHistory::Cursors& cursors, ZarXmppHistoryResult result) {
    std::string line = std::to_string(static_cast<int>(result));
    for (const auto& [who, position] : cursors) line += ' ' + who + ' ' + std::to_string(position);
    told.note(line);
  };
  EXPECT_FALSE(history->getHistory({}, done)) << "it offers none";
  EXPECT_FALSE(history->getCursors({}, cursorsDone));

  t.muc->answer("to=\"muc.localhost\"",
                "<query xmlns='http://jabber.org/protocol/disco#info'>"
                "<feature var='http://ktlite.local/ns/ZarXmppMucHistory.xsd'/>"
                "<feature var='http://ktlite.local/ns/ZarXmppMessageCursor.xsd'/></query>");
  t.muc->send(
      "<iq id='1' type='set' to='ann@localhost/1'>"
      "<UpdateDisco xmlns='http://ktlite.local/ns/ZarXmppUpdateDisco.xsd'/></iq>");
  t.server.settle();
  t.muc->answer("<gethistory",
                "<query xmlns='http://ktlite.local/ns/ZarXmppMucHistory.xsd'><history count='9'>"
                "<item messageid='4' timestamp='2020-01-01T00:00:00Z' from='" +
                    kBob +
                    "' body='hi'/>"
                    "<item messageid='5' timestamp='2020-01-01T00:00:01Z' from='" +
                    kRoom +
                    "' body='rules'/>"
                    "<item messageid='6' timestamp='2020-01-01T00:00:02Z' from='" +
                    kRoom + "/X' body='who'/><item messageid='7' timestamp='2020-01-01T00:00:03Z' from='" + kRoom +
                    "/Annie' ofrom='ann@localhost/2' body='me'/><item messageid='8' timestamp='2020-01-01T00:00:04Z'"
                    " from='" +
                    kOwn + "' ofrom='mal@localhost/2' body='not me'/></history></query>");
  t.muc->answer("<getcursor",
                "<query xmlns='http://ktlite.local/ns/ZarXmppMessageCursor.xsd'><cursorpos>"
                "<participantpos participant='Bob' pos='-1'/></cursorpos></query>");
  EXPECT_TRUE(history->getHistory({.isByTime = true, .apex = 0, .before = 3}, done));
  EXPECT_TRUE(history->getCursors("Bob", cursorsDone));
  t.server.settle();
  EXPECT_THAT(
      t.muc->heard.lines("<iq"),
      Contains(AllOf(HasSubstr("before=\"3\""), HasSubstr("<apextimestamp>1970-01-01T00:00:00Z</apextimestamp>"))));
  t.muc->answer("<gethistory", RoomOfAccount::error("forbidden"));
  t.muc->answer("<getcursor", "");
  EXPECT_TRUE(history->getHistory({.apex = 8}, done));
  EXPECT_TRUE(history->getCursors({}, cursorsDone));
  t.server.settle();
  EXPECT_THAT(told.lines(), ElementsAre("0 of 9 [4 " + kBob + ": hi] [5 " + kRoom + ": rules] [6 : who] own [7 " +
                                            kRoom + "/Annie: me] [8 " + kOwn + ": not me]",
                                        "0 Bob -1", "2 of 0", "4"));
}

TEST(XmppRoom, ModeratorsActOnPeopleAndProperties) {
  RoomOfAccount t;
  t.enter();
  Journal told;
  const auto done = [&](ZarRoomChangeResult result) {
    told.note("change " + std::to_string(static_cast<int>(result)));
  };
  const auto next = [&] {
    t.server.settle();
    return t.muc->heard.take().at(0);
  };
  t.muc->answer("muc#admin", "");
  EXPECT_TRUE(t.room->disconnectParticipants({{kBob}}, "r1"));
  EXPECT_THAT(next(), AllOf(HasSubstr("role=\"none\""), HasSubstr("nick=\"Bob\"")));
  EXPECT_THAT(t.heard->await("app r1"),
              AllOf(HasSubstr("\"DisconnectOne\""), HasSubstr("\"ok\""), HasSubstr("/Bob\"")));
  EXPECT_TRUE(t.room->setClearances({{kBob, ZarRoomClearance::Outcast}}, {}, done));
  EXPECT_THAT(next(), AllOf(HasSubstr("affiliation=\"outcast\""), HasSubstr("jid=\"bob@localhost\"")));
  EXPECT_TRUE(t.room->setClearances({{"bob@localhost", ZarRoomClearance::Moderator}}, {}, done));
  EXPECT_THAT(next(), AllOf(HasSubstr("role=\"moderator\""), HasSubstr("nick=\"Bob\"")));
  t.present(kBob, "<item affiliation='none' role='moderator' jid='bob@localhost/desk'/>");
  t.server.settle();
  t.muc->answer("role=\"participant\"", RoomOfAccount::error("forbidden"));  // the first of two requests
  EXPECT_TRUE(t.room->setClearances({{"bob@localhost", ZarRoomClearance::Member}}, {}, done));
  t.server.settle();
  EXPECT_THAT(t.muc->heard.take(),
              ElementsAre(AllOf(HasSubstr("role=\"participant\""), HasSubstr("nick=\"Bob\"")),
                          AllOf(HasSubstr("affiliation=\"member\""), HasSubstr("jid=\"bob@localhost\""))));
  EXPECT_FALSE(t.room->setClearances({{"not@there", ZarRoomClearance::Moderator}}, {}, done));
  t.muc->answer("muc#admin", RoomOfAccount::error("forbidden"));
  EXPECT_TRUE(t.room->disconnectParticipants({}, "r2"));
  EXPECT_THAT(t.heard->await("app r2"), AllOf(HasSubstr("\"DisconnectAll\""), HasSubstr("\"unauthorized\"")));
  t.server.settle();
  EXPECT_THAT(t.muc->heard.take(), ElementsAre(HasSubstr("nick=\"Bob\""))) << "but not herself";

  t.muc->answer("muc#owner", RoomOfAccount::error("not-acceptable"));
  EXPECT_TRUE(t.room->setProperties({.membersOnly = true}, done));
  EXPECT_THAT(next(), AllOf(HasSubstr("type=\"submit\""), HasSubstr("muc#roomconfig_membersonly"), HasSubstr(">1<")));
  EXPECT_THAT(told.lines(), ElementsAre("change 0", "change 0", "change 3", "change 5"));
  EXPECT_TRUE(t.room->deleteRoom());
  EXPECT_TRUE(t.heard->gets("deleted 4"));

  // When the room says that its configuration has changed, its properties are read again.
  t.heard->take();
  t.say(kRoom, "type='groupchat'><x xmlns='http://jabber.org/protocol/muc#user'><status code='104'/></x>");
  EXPECT_TRUE(t.heard->gets("properties Cave"));
  t.server.settle();
  t.muc->heard.take();

  // Moderation that the standard doesn't have goes to the room as a message of our own.
  t.muc->answer("<topic>r3<",
                "<reply xmlns='http://ktlite.local/ns/ZarXmppComponentMessage.xsd'><topic>r3</topic>"
                "<message>{done}</message></reply>");
  EXPECT_TRUE(t.room->sendAppMessage("r3", "{\"category\":\"moderation\",\"body\":{\"action\":\"mute\"}}"));
  EXPECT_TRUE(t.heard->gets("app r3 {done}"));
  EXPECT_TRUE(
      t.room->sendAppMessage("r4", R"({"category":"moderation","body":{"action":"mute","participant":"somebody"}})"));
  EXPECT_THAT(t.heard->await("app r4"),
              AllOf(HasSubstr("\"mute\""), HasSubstr("\"miscServerError\""), HasSubstr("\"somebody\"")));
  const auto command = [&](const std::string& from, const std::string& message = "{mute}") {
    t.muc->heard.take();
    t.muc->send("<iq id='1' type='set' to='ann@localhost/1' from='" + from +
                "'><notify xmlns='http://ktlite.local/ns/ZarXmppComponentMessage.xsd'><topic>t</topic>"
                "<message>" +
                message + "</message></notify></iq>");
    t.server.settle();
    return t.muc->heard.take().at(0);
  };
  EXPECT_THAT(command(kRoom), HasSubstr("result"));
  EXPECT_EQ(command(kBob), "refused") << "else any occupant could send one";
  command(kRoom, R"({"category":"moderation","body":{"entity":"LectureMode","action":"raisedHands",
                     "participants":["A",1,"B"]}})");
  EXPECT_THAT(t.heard->lines("hands"), ElementsAre("hands A B"));
  EXPECT_THAT(t.heard->lines("app t"), ElementsAre("app t {mute}"));
}

TEST(XmppRoom, ItsFirstOccupantOpensItForTheOthers) {
  const struct {
    std::optional<bool> isOpen;
    const char *visitors, *identities;
  } rows[] = {{std::nullopt, "1", "anyone"}, {false, "0", "moderators"}};
  for (const auto& [isOpen, visitors, identities] : rows) {
    RoomOfAccount t;
    t.room = nullptr;
    t.room = t.service->createMembership(
        {.id = "cave_acme", .name = "New cave", .allowVisitors = isOpen, .whoisAnyone = isOpen});
    t.room->setListener(t.heard);
    EXPECT_EQ(t.room->roomKey(), kRoom);
    t.muc->answer("muc#roomconfig", RoomOfAccount::error("not-acceptable"));
    EXPECT_TRUE(t.room->createRoom());
    EXPECT_TRUE(t.heard->gets("created 0"));
    EXPECT_TRUE(t.room->join({}));
    t.admit("<item affiliation='owner' role='moderator'/><status code='110'/><status code='201'/>");
    const auto forms = t.muc->heard.lines("<iq");
    ASSERT_GE(forms.size(), 2u);
    const auto first = std::ranges::find_if(forms, [](const auto& one) { return one.find("muc#owner") != one.npos; });
    ASSERT_LT(first + 2, forms.end());
    EXPECT_THAT(*first,
                AllOf(HasSubstr(std::string("<field var=\"muc#roomconfig_allowvisitor\"><value>") + visitors + '<'),
                      HasSubstr(identities)));
    EXPECT_THAT(*(first + 1), AllOf(HasSubstr("New cave"), HasSubstr(identities), Not(HasSubstr("visitor"))))
        << "the service may know only the standard's fields";
    EXPECT_THAT(*(first + 2), AllOf(HasSubstr("type=\"submit\""), Not(HasSubstr("<field")))) << "else it stays closed";
  }
}

TEST(XmppRoom, PeopleInviteEachOther) {
  RoomOfAccount t;
  t.muc->answer("disco#info", "<query xmlns='http://jabber.org/protocol/disco#info'/>");
  t.enter();
  EXPECT_TRUE(t.room->invite({"cid@localhost"}));
  EXPECT_THAT(t.muc->heard.await("<message"), HasSubstr("<invite to=\"cid@localhost\">"));
  EXPECT_TRUE(t.heard->gets("invited cid@localhost 0"));

  const std::string other = "den_acme@muc.localhost";
  t.muc->send("<message to='ann@localhost/1' from='" + other +
              "'><x xmlns='http://jabber.org/protocol/muc#user'><invite from='bob@localhost/desk'><reason>Come"
              "</reason></invite><password>pw</password></x></message>");
  t.host->send("<message to='ann@localhost/1' from='" + other + "'><x xmlns='jabber:x:conference' jid='" + other +
               "'/></message>");
  t.server.settle();
  EXPECT_THAT(t.heard->lines("invited to"), ElementsAre("invited to " + other + " by bob@localhost: Come"));
  t.muc->heard.take();
  EXPECT_TRUE(t.heard->invitation()->rejectInvitation());
  EXPECT_THAT(t.muc->heard.await("<message"),
              AllOf(HasSubstr("to=\"" + other), HasSubstr("<decline to=\"bob@localhost\"")));
  EXPECT_FALSE(t.heard->invitation()->rejectInvitation());

  t.host->send("<message to='ann@localhost/1' from='bob@localhost/x'><x xmlns='jabber:x:conference' jid='" + other +
               "' password='pw2' reason='Now'/></message>");
  EXPECT_TRUE(t.heard->gets("invited to " + other + " by bob@localhost: Now"));
  EXPECT_TRUE(t.heard->invitation()->join({}));
  EXPECT_THAT(t.muc->heard.await("<presence"), HasSubstr("<password>pw2</password>"));
}

/// An invitation to a room that the user is already joining is neither reported nor declined.
TEST(XmppRoom, AnInvitationOnTheWayIntoTheRoomIsNoNews) {
  RoomOfAccount t;
  EXPECT_TRUE(t.room->join({}));
  t.host->send("<message to='ann@localhost/1' from='bob@localhost/x'><x xmlns='jabber:x:conference' jid='" + kRoom +
               "'/></message>");
  t.admit();
  EXPECT_THAT(t.heard->lines("invited to"), IsEmpty());
  EXPECT_THAT(t.heard->lines("entered"), ElementsAre("entered"));
}

TEST(XmppRoom, OnlyARoomSpeaksForItsInviters) {
  RoomOfAccount t;
  t.enter();
  const std::string invite =
      "<x xmlns='http://jabber.org/protocol/muc#user'><invite from='bob@localhost'/><password>pw</password></x>";
  const std::string direct = "<x xmlns='jabber:x:conference' jid='den_acme@muc.localhost'/>";
  t.host->send("<message to='ann@localhost/1' from='mal@localhost/x'>" + invite + "</message>");
  t.say(kBob, ">" + invite);
  t.say("den_acme@muc.localhost", ">" + invite + "<delay xmlns='urn:xmpp:delay' stamp='2002-09-10T23:08:25Z'/>");
  t.say(kBob, "type='groupchat'><body>come along</body>" + direct);
  EXPECT_THAT(t.heard->lines("invited to"), IsEmpty());
  EXPECT_THAT(t.heard->lines("chat"), ElementsAre("chat " + kBob + " says come along"));

  // Nor does a direct invitation, which anybody can send, replace a PIN that is known.
  EXPECT_TRUE(t.room->leave() && t.room->join(ZarSecretText("1234")) && t.room->leave());
  t.host->send("<message to='ann@localhost/1' from='mal@localhost/x'><x xmlns='jabber:x:conference' jid='" + kRoom +
               "' password='bad'/></message>");
  EXPECT_TRUE(t.heard->gets("invited to " + kRoom + " by mal@localhost: "));
  t.muc->heard.take();
  EXPECT_TRUE(t.room->join({}));
  EXPECT_THAT(t.muc->heard.await("<presence"), HasSubstr("<password>1234</password>"));
}

/// A direct invitation doesn't pass through the room, so its error comes from the invited user's server.
TEST(XmppRoom, ADirectInvitationFails) {
  struct Unknown : ZarXmppStreamListener {
    void openCompleted(ZarLogInResult) override {}
    void closed(ZarLogOutReason) override {}
    void messageReceived(const ZarXmppMessage& message) override {
      stream->send(recordOf<ZarXmppMessage>("<message to='ann@localhost/1' type='error' id='" + *message.id + "'>" +
                                            RoomOfAccount::error("item-not-found") + "</message>"));
    }
    std::shared_ptr<ZarXmppStream> stream;
  };
  RoomOfAccount t;
  const auto cid = std::make_shared<Unknown>();
  cid->stream = t.server.connect("cid@localhost");
  cid->stream->open(cid);
  EXPECT_TRUE(t.room->invite({"cid@localhost"}));
  t.server.settle();
  EXPECT_THAT(
      t.heard->lines("invited cid"),
      ElementsAre("invited cid@localhost " + std::to_string(static_cast<int>(ZarRoomInviteResult::UserUnavailable))));
}

/// The answers let the conference's focus forget dialogs that have ended here.
TEST(XmppRoom, CommandsForUnknownDialogsAreAnsweredOneByOne) {
  RoomOfAccount t;
  ZarXmppIq request{.to = "ann@localhost/1", .type = ZarXmppIqAttrsType::set};
  ZarCmcpCommands commands{.version = 5};
  auto& command = commands.command.emplace_back();
  command.dialogId = {.local = 1, .remote = 7};
  command.payload = ZarCmcpConferenceLeave{.conference = "a"};
  request.payload = commands;
  t.muc->send(xml::write(request, {.xmlns = "", .followsXmlns = true}));
  t.server.settle();
  EXPECT_THAT(t.muc->heard.await("result"), HasSubstr("404"));
}

TEST(XmppRoom, IsModeratedWithoutTheAdministrationOnceThatHasGone) {
  RoomOfAccount t;
  t.enter();
  const auto administration = std::make_shared<Component>(t.server.connect("admin.localhost"));
  administration->open();
  const auto hearsRequest = [&](const std::string& description, Component& target) {
    administration->answer("disco#info", description);
    administration->send(
        "<iq id='1' type='set' to='ann@localhost/1'>"
        "<UpdateDisco xmlns='http://ktlite.local/ns/ZarXmppUpdateDisco.xsd'/></iq>");
    t.server.settle();
    EXPECT_TRUE(t.room->sendAppMessage("1", "{}"));
    t.server.settle();
    return std::ranges::any_of(target.heard.lines("<iq"),
                               [](const auto& line) { return line.find("<request") != line.npos; });
  };
  EXPECT_TRUE(
      hearsRequest("<query xmlns='http://jabber.org/protocol/disco#info'>"
                   "<identity category='component' type='admin'/></query>",
                   *administration));
  EXPECT_TRUE(hearsRequest(RoomOfAccount::error("service-unavailable"), *t.muc));
}

TEST(XmppRoom, StaysAliveInSilenceAndNoticesItsEnd) {
  RoomOfAccount t;
  t.enter();
  t.heard->take();
  t.muc->answer("urn:xmpp:ping", "");
  for (int i = 0; i < 24; ++i) {
    t.clock->advance(5s);
    t.server.settle();
  }
  EXPECT_EQ(t.heard->lines("alive").size(), 24u);
  EXPECT_THAT(t.muc->heard.lines("<iq").back(), HasSubstr("to=\"" + kOwn + "\""));
  // The time without a connection doesn't count as silence.
  std::dynamic_pointer_cast<ZarXmppStreamListener>(t.service)->connectionStatusChanged(ZarConnectionStatus::Connected);
  EXPECT_EQ(t.heard->lines("alive").size(), 25u);
  // The room may be out of reach for a while.
  for (const char* condition : {"remote-server-timeout", "remote-server-not-found", "service-unavailable"}) {
    t.muc->answer("urn:xmpp:ping", RoomOfAccount::error(condition));
    t.clock->advance(5s);
    t.server.settle();
    EXPECT_THAT(t.heard->lines("left"), IsEmpty()) << condition;
  }
  t.muc->answer("urn:xmpp:ping", RoomOfAccount::error("not-acceptable"));
  t.clock->advance(5s);
  EXPECT_EQ(t.heard->await("left"), "left 1");
}

TEST(XmppRoom, WithoutAConferenceFailsAtOnce) {
  RoomOfAccount t;
  t.enter();
  EXPECT_TRUE(t.room->getReflector());
  EXPECT_EQ(t.heard->await("media"),
            "media failed " + std::to_string(static_cast<int>(ZarRoomMediaFailReason::NoConference)));
  t.server.settle();
  EXPECT_THAT(t.muc->heard.lines("<iq"), Not(Contains(HasSubstr("<stop")))) << "nothing was started";
  t.server.end("ann@localhost/1", ZarLogOutReason::ConnectionLost);
  EXPECT_EQ(t.heard->await("logout"), "logout 1");
  EXPECT_FALSE(t.room->join({}));
}

}  // namespace
}  // namespace test
