// Signing in, and what the account has then: contacts, directories and the server's components.
#include "tests/zar/xmpp/plugin/servedaccount.h"

namespace test {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

TEST(XmppService, SignsInOnceAndEndsOnce) {
  ServedAccount t;
  EXPECT_EQ(t.service->logOut(), ZarLogOutStart::NotPossible);
  t.signIn();
  EXPECT_EQ(t.service->logIn(), ZarLogInStart::AlreadyStarted);
  t.server.end("ann@localhost/1", ZarLogOutReason::LoggedInElsewhere);
  EXPECT_EQ(t.heard->await("logout"), "logout 6");
  EXPECT_EQ(t.service->logOut(), ZarLogOutStart::NotPossible);
  EXPECT_EQ(t.service->logIn(), ZarLogInStart::Failed);
  EXPECT_FALSE(t.service->findOrCreateMembership("r@muc.localhost"));

  ServedAccount other;
  other.signIn();
  EXPECT_EQ(other.service->logOut(), ZarLogOutStart::Started);
  EXPECT_THAT(other.heard->lines("logout"), ElementsAre("logout 0"));
}

/// After a sign-out from inside the first report, no sign-in is reported.
TEST(XmppService, IsLeftBeforeItsSignInIsTold) {
  struct Hasty : Journal, ZarSignalingListener {
    void contactUpdated(const ZarContact&) override { service->logOut(); }
    void logInCompleted(ZarLogInResult, const ZarProperties&) override { note("login"); }
    void logOutCompleted(ZarLogOutReason) override { note("logout"); }
    VorizUzavXmppService* service = nullptr;
  };
  ServedAccount t;
  const auto hasty = std::make_shared<Hasty>();
  hasty->service = t.service.get();
  t.service->setListener(hasty);
  t.service->logIn();
  EXPECT_EQ(hasty->await("logout"), "logout");
  t.server.settle();
  EXPECT_THAT(hasty->lines(), ElementsAre("logout"));
}

TEST(XmppService, ContactsComeWithTheirCardsAndPresences) {
  ServedAccount t;
  t.account->answer("jabber:iq:roster",
                    "<query xmlns='jabber:iq:roster'>"
                    "<item jid='bob@localhost' name='Bobby' subscription='both'><group>Work</group></item>"
                    "<item jid='cid@localhost' subscription='none' ask='subscribe'/></query>");
  t.account->answer("vcard-temp", "<vCard xmlns='vcard-temp'><FN>Ann Ash</FN></vCard>");
  t.host->answer("bob@localhost",
                 "<vCard xmlns='vcard-temp'><FN>Bob Birch</FN><N><FAMILY>Birch</FAMILY></N>"
                 "<EMAIL><WORK/><PREF/><USERID>bob@birch.example</USERID></EMAIL>"
                 "<TEL><CELL/><NUMBER>123</NUMBER></TEL>"
                 "<PHOTO><TYPE>image/png</TYPE><BINVAL>iVBO\n  Rw0K</BINVAL></PHOTO></vCard>");
  t.signIn();
  EXPECT_TRUE(t.heard->gets("contact cid@localhost (cid@localhost) in 0 out 2 is 0 "));
  EXPECT_TRUE(t.heard->gets("contact ann@localhost (Ann Ash) in 0 out 0 is 0 "));
  const ZarContact bob = t.service->getContact("bob@localhost").value();
  EXPECT_EQ(bob.name, "Bob Birch");
  EXPECT_EQ(bob.rosterName, "Bobby");
  EXPECT_THAT(bob.groups, ElementsAre("Work"));
  EXPECT_THAT(bob.emailAddresses, ElementsAre(ZarContactAddress{"bob@birch.example", {"WORK", "PREF"}}));
  EXPECT_THAT(bob.telephoneNumbers, ElementsAre(ZarContactAddress{"123", {"CELL"}}));
  EXPECT_EQ(bob.photo, "data:image/png;base64,iVBORw0K");

  const auto says = [&](const std::string& presence) {
    t.account->send("<presence to='ann@localhost/1' from='bob@localhost" + presence);
    t.server.settle();
    return t.heard->lines("contact bob").back();
  };
  const std::string known = "contact bob@localhost (Bobby) in 3 out 3 is ";
  EXPECT_EQ(says("/desk'/>"), known + "4 ");
  EXPECT_EQ(says("/phone'><show>dnd</show><status>busy</status></presence>"), known + "4 ");
  EXPECT_EQ(says("/desk' type='unavailable'/>"), known + "1 busy");
  EXPECT_EQ(says("/phone' type='unavailable'/>"), known + "0 ");

  // Bob's account is deleted, and its server says nothing of his presence any more.
  EXPECT_EQ(says("/desk'/>"), known + "4 ");
  t.account->send(
      "<iq id='1' type='set' to='ann@localhost/1'><query xmlns='jabber:iq:roster'>"
      "<item jid='bob@localhost' name='Bobby' subscription='none'/></query></iq>");
  t.server.settle();
  EXPECT_EQ(t.heard->lines("contact bob").back(), "contact bob@localhost (Bobby) in 0 out 0 is 0 ");
}

TEST(XmppService, SubscriptionsGoBothWays) {
  ServedAccount t;
  t.signIn();
  const auto push = [&](const std::string& item) {
    t.account->send("<iq id='1' type='set' to='ann@localhost/1'><query xmlns='jabber:iq:roster'><item " + item +
                    "/></query></iq>");
    t.server.settle();
  };
  // Eve asks to see Ann's presence, and Ann adds her.
  t.account->send("<presence to='ann@localhost/1' from='eve@localhost' type='subscribe'/>");
  EXPECT_TRUE(t.heard->gets("contact eve@localhost (eve@localhost) in 2 out 0 is 0 "));
  t.host->heard.take();
  EXPECT_TRUE(t.service->addContact({.id = "Eve@Localhost/x", .rosterName = "Eve"}));
  t.server.settle();
  EXPECT_THAT(t.host->heard.lines("<presence"),
              ElementsAre(AllOf(HasSubstr("to=\"eve@localhost\""), HasSubstr("type=\"subscribe\"")),
                          HasSubstr("type=\"subscribed\"")));
  push("jid='eve@localhost' name='Eve' subscription='from' ask='subscribe'");
  EXPECT_TRUE(t.heard->gets("contact eve@localhost (Eve) in 3 out 2 is 0 "));
  EXPECT_FALSE(t.service->addContact({.id = "eve@localhost"}));

  // A contact whom the user has added may see the user's presence without asking the user.
  push("jid='fay@localhost' subscription='to'");
  t.host->heard.take();
  t.account->send("<presence to='ann@localhost/1' from='fay@localhost' type='subscribe'/>");
  EXPECT_THAT(t.host->heard.await("<presence"), HasSubstr("type=\"subscribed\""));

  EXPECT_TRUE(t.service->getContact("Eve@Localhost/x"));
  EXPECT_TRUE(t.service->removeContact("Eve@Localhost/x"));
  t.server.settle();
  EXPECT_THAT(t.account->heard.lines("<iq").back(), AllOf(HasSubstr("jid=\"eve@localhost\""), HasSubstr("remove")));
  push("jid='eve@localhost' subscription='remove'");
  EXPECT_TRUE(t.heard->gets("no contact eve@localhost"));
  EXPECT_FALSE(t.service->removeContact("eve@localhost"));
  EXPECT_FALSE(t.service->removeContact("ann@localhost"));

  // Only the account's own service may change the contact list.
  t.host->send(
      "<iq id='1' type='set' to='ann@localhost/1' from='mal@localhost/x'><query xmlns='jabber:iq:roster'>"
      "<item jid='mal@localhost' subscription='both'/></query></iq>");
  EXPECT_EQ(t.host->heard.await("refused"), "refused");
  EXPECT_FALSE(t.service->getContact("mal@localhost"));
}

TEST(XmppService, StrangersDontFillTheContacts) {
  ServedAccount t;
  t.host->answer("vcard-temp",
                 "<vCard xmlns='vcard-temp'><FN>Eve</FN><PHOTO><TYPE>image/png</TYPE><BINVAL>iVBO</BINVAL></PHOTO>"
                 "</vCard>");
  t.signIn();
  const auto say = [&](int who, const std::string& presence) {
    t.account->send("<presence to='ann@localhost/1' from='eve" + std::to_string(who) + "@localhost" + presence);
  };
  const auto get = [&](int who) {
    t.server.settle();
    return t.service->getContact("eve" + std::to_string(who) + "@localhost");
  };
  for (int who = 0; who <= 100; ++who) say(who, "' type='subscribe'/>");
  say(99, "/x'/>");
  const auto last = get(99);
  ASSERT_TRUE(last);
  EXPECT_EQ(last->name, "Eve");
  EXPECT_EQ(last->photo, "");
  EXPECT_THAT(last->presences, IsEmpty());
  EXPECT_FALSE(get(100));

  // A stranger who becomes a contact gets a photo, and no longer takes up a stranger's place.
  t.account->send(
      "<iq id='1' type='set' to='ann@localhost/1'><query xmlns='jabber:iq:roster'>"
      "<item jid='eve99@localhost' subscription='both'/></query></iq>");
  EXPECT_EQ(get(99)->photo, "data:image/png;base64,iVBO");
  say(100, "' type='subscribe'/>");
  EXPECT_TRUE(get(100));
}

TEST(XmppService, StrangersFromElsewhereDontLearnWhereTheUserIs) {
  ServedAccount t;
  const auto elsewhere = std::make_shared<Component>(t.server.connect("elsewhere.example"));
  elsewhere->open();
  t.signIn();
  t.account->send("<presence to='ann@localhost/1' from='mal@elsewhere.example' type='subscribe'/>");
  EXPECT_TRUE(t.heard->gets("contact mal@elsewhere.example (mal@elsewhere.example) in 2 out 0 is 0 "));
  t.server.settle();
  EXPECT_THAT(elsewhere->heard.lines(), IsEmpty());
  t.account->send(
      "<iq id='1' type='set' to='ann@localhost/1'><query xmlns='jabber:iq:roster'>"
      "<item jid='mal@elsewhere.example' subscription='from'/></query></iq>");
  EXPECT_THAT(elsewhere->heard.await("<iq"), HasSubstr("vcard-temp")) << "now he is a contact";
  t.server.settle();
}

TEST(XmppService, FindsRoomsFirstAndThenTheDirectories) {
  ServedAccount t;
  const auto directory = std::make_shared<Component>(t.server.connect("users.localhost"));
  directory->open();
  t.host->answer("disco#items",
                 "<query xmlns='http://jabber.org/protocol/disco#items'><item jid='users.localhost'/>"
                 "<item jid='muc.localhost'/><item jid='elsewhere.example'/></query>");
  directory->answer("disco#info",
                    "<query xmlns='http://jabber.org/protocol/disco#info'>"
                    "<feature var='jabber:iq:search'/>"
                    "<feature var='http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd'/></query>");
  directory->answer("jabber:iq:search",
                    "<query xmlns='jabber:iq:search'><instructions>Any</instructions><last/><email/></query>");
  directory->answer("searchtype=\"room\"",
                    "<query xmlns='http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd'><form><searchfields>"
                    "<queryfield name='ROOM_KEY' desc='Key'/></searchfields><returnfields><fielddescription name='id' "
                    "desc='Id' type='simple'/></returnfields><orderbyfields><fielddescription name='name' desc='Name' "
                    "type='simple'/></orderbyfields></form></query>");
  Journal rooms;
  t.service->setRoomServiceListener([&](const std::string& address) { rooms.note(address); });
  t.signIn();
  EXPECT_THAT(rooms.lines(), ElementsAre("muc.localhost"));
  EXPECT_EQ(t.service->findOrCreateMembership("Standup_Acme")->roomKey(), "standup_acme@muc.localhost");

  const auto users = t.service->searchServices(ZarSearchType::User);
  ASSERT_EQ(users.size(), 1u);
  EXPECT_TRUE(users[0].offersSimpleSearch && !users[0].offersAdvancedSearch);
  EXPECT_THAT(t.service->searchFields(), ElementsAre(ZarSearchFieldDescription{"last", "Family Name"},
                                                     ZarSearchFieldDescription{"email", "Email Address"}));
  const auto byKey = t.service->searchServices(ZarSearchType::Room);
  ASSERT_EQ(byKey.size(), 1u);
  EXPECT_EQ(byKey[0].advancedFields.at(0).name, "ROOM_KEY");
  EXPECT_EQ(byKey[0].orderbyFields.at(0).name, "name");
  EXPECT_THAT(t.service->searchServices(ZarSearchType::Message), IsEmpty());

  // A service that reports a change is asked again what it offers; a person isn't.
  directory->heard.take();
  directory->send(
      "<iq id='1' type='set' to='ann@localhost/1'>"
      "<UpdateDisco xmlns='http://ktlite.local/ns/ZarXmppUpdateDisco.xsd'/></iq>");
  EXPECT_THAT(directory->heard.await("<iq"), HasSubstr("disco#info"));
  t.host->send(
      "<iq id='1' type='set' to='ann@localhost/1' from='mal@localhost/x'>"
      "<UpdateDisco xmlns='http://ktlite.local/ns/ZarXmppUpdateDisco.xsd'/></iq>");
  EXPECT_EQ(t.host->heard.await("refused"), "refused");

  const auto change = [&](const std::string& features) {
    directory->answer("disco#info", "<query xmlns='http://jabber.org/protocol/disco#info'>" + features + "</query>");
    directory->send(
        "<iq id='1' type='set' to='ann@localhost/1'>"
        "<UpdateDisco xmlns='http://ktlite.local/ns/ZarXmppUpdateDisco.xsd'/></iq>");
    t.server.settle();
    return std::pair(t.service->searchServices(ZarSearchType::User).size(),
                     t.service->searchServices(ZarSearchType::Room).size());
  };
  EXPECT_EQ(change("<feature var='http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd'/>"), std::pair(0ul, 1ul));
  EXPECT_EQ(change(""), std::pair(0ul, 0ul));
}

TEST(XmppService, SeeksRoomsThatAreAwayAndSaysWhenThereAreNone) {
  const std::string away =
      "<error type='wait'><service-unavailable xmlns='urn:ietf:params:xml:ns:xmpp-stanzas'/></error>";
  const std::string back =
      "<query xmlns='http://jabber.org/protocol/disco#info'><feature var='http://jabber.org/protocol/muc'/></query>";
  for (const int seconds : {3, 60}) {
    ServedAccount t;
    t.muc->answer("disco#info", away);
    Journal rooms;
    t.service->setRoomServiceListener([&](const std::string& address) { rooms.note("in " + address); });
    t.signIn();
    for (int second = 0; second < seconds; ++second) {
      t.clock->advance(std::chrono::seconds(1));
      t.server.settle();
    }
    const bool isGivenUp = seconds == 60;
    EXPECT_EQ(rooms.take(), isGivenUp ? std::vector<std::string>{"in "} : std::vector<std::string>{});
    t.muc->answer("disco#info", back);
    if (isGivenUp)
      t.muc->send(
          "<iq id='1' type='set' to='ann@localhost/1'>"
          "<UpdateDisco xmlns='http://ktlite.local/ns/ZarXmppUpdateDisco.xsd'/></iq>");
    t.clock->advance(std::chrono::seconds(1));
    t.server.settle();
    EXPECT_THAT(rooms.lines(), ElementsAre("in muc.localhost"));
  }
}

TEST(XmppService, SearchesBothWaysAndSaysWhatCameOfIt) {
  ServedAccount t;
  const auto directory = std::make_shared<Component>(t.server.connect("users.localhost"));
  directory->open();
  t.host->answer("disco#items",
                 "<query xmlns='http://jabber.org/protocol/disco#items'>"
                 "<item jid='users.localhost'/></query>");
  directory->answer("disco#info",
                    "<query xmlns='http://jabber.org/protocol/disco#info'>"
                    "<feature var='jabber:iq:search'/></query>");
  directory->answer("jabber:iq:search", "<query xmlns='jabber:iq:search'><last/></query>");
  t.signIn();
  Journal found;
  const ZarSearchCallback done = [&](const ZarSearchResult& result) {
    std::string line = std::to_string(static_cast<int>(result.status)) + " of " + std::to_string(result.count);
    for (const auto& record : result.records)
      line += ' ' + ZarSearchRecordGet(record, "jid").value_or(ZarSearchRecordGet(record, "id").value_or("?"));
    found.note(line);
  };
  const auto ask = [&](const char* answer, auto request, std::int32_t start, std::int32_t size) {
    directory->answer("<last>Birch", answer);
    directory->answer("ROOM_KEY", answer);
    request.callback = done;
    EXPECT_TRUE(t.service->search(request, start, size));
    t.server.settle();
    return found.take().at(0);
  };
  const ZarSimpleSearchRequest byName{.fields = {{"last", "Birch"}}};
  const char* const two = "<query xmlns='jabber:iq:search'><item jid='bob@x'/><item jid='ben@x'/></query>";
  EXPECT_EQ(ask(two, byName, 0, 10), "0 of 2 bob@x ben@x");
  EXPECT_EQ(ask(two, byName, 1, 10), "0 of 2 ben@x");
  EXPECT_EQ(ask(two, byName, 0, 1), "0 of 2 bob@x");
  EXPECT_EQ(ask("<query xmlns='jabber:iq:search'/>", byName, 0, 10), "1 of 0");
  EXPECT_EQ(ask("", byName, 0, 10), "2 of 0");
  EXPECT_EQ(ask("<error type='auth'><forbidden xmlns='urn:ietf:params:xml:ns:xmpp-stanzas'/></error>", byName, 0, 10),
            "3 of 0");

  ZarSearchRequest byKey{.serviceAddress = "users.localhost", .searchType = ZarSearchType::Room};
  byKey.find.condition = ZarXmppAdvancedSearchFieldType{"ROOM_KEY", "abc"};
  EXPECT_EQ(ask("<query xmlns='http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd'><result count='7'><record>"
                "<recordfield name='id'><value>r_acme@muc.localhost</value></recordfield></record></result></query>",
                byKey, 5, 3),
            "0 of 7 r_acme@muc.localhost");
  EXPECT_THAT(directory->heard.lines("<iq").back(), AllOf(HasSubstr("searchtype=\"room\""), HasSubstr("offset=\"5\""),
                                                          HasSubstr("max=\"3\""), HasSubstr("value=\"abc\"")));
  byKey.serviceAddress.reset();
  EXPECT_FALSE(t.service->search(byKey, 0, 10)) << "no directory offers this";
}

TEST(XmppService, ComponentsAreHeardAndPeopleAreNot) {
  ServedAccount t;
  Journal said;
  t.service->setComponentHandler(
      {.introduced =
           [&](const std::string& from, const std::string& role, const ZarComponentProperties& own) {
             said.note(from + " is " + role + ' ' + own.name.value_or(""));
           },
       .requested = [&](const std::string& from, const std::string& topic,
                        const std::string& text) -> std::optional<std::string> {
         said.note(from + " asks " + topic + ' ' + text);
         return topic == "known" ? std::optional<std::string>("yes") : std::nullopt;
       }});
  t.signIn();
  constexpr char kSpace[] = "xmlns='http://ktlite.local/ns/ZarXmppComponentMessage.xsd'";
  const auto send = [&](const std::string& from, const std::string& payload) {
    t.host->heard.take();
    t.host->send("<iq id='1' type='set' to='ann@localhost/1' from='" + from + "'>" + payload + "</iq>");
    t.server.settle();
    return t.host->heard.take().at(0);
  };
  const auto request = [&](const std::string& topic) {
    return "<request " + std::string(kSpace) + "><topic>" + topic + "</topic><message>m</message></request>";
  };
  EXPECT_THAT(send("localhost", request("known")), AllOf(HasSubstr("<topic>known<"), HasSubstr("<message>yes<")));
  EXPECT_EQ(send("localhost", request("unknown")), "refused");
  EXPECT_EQ(send("mal@localhost/x", request("known")), "refused");
  EXPECT_THAT(send("localhost",
                   "<hello type='muc' xmlns='http://ktlite.local/ns/ZarXmppHello.xsd'>"
                   "<props xmlns='http://ktlite.local/ns/ZarProps.xsd'><name>M</name></props></hello>"),
              HasSubstr("result"));
  EXPECT_THAT(said.lines(), ElementsAre("localhost asks known m", "localhost asks unknown m", "localhost is muc M"));

  t.service->sendStatistics({.address = "focus@muc.localhost"}, "client_stats", "{}");
  t.server.settle();
  EXPECT_THAT(t.muc->heard.lines("<iq"),
              Contains(AllOf(HasSubstr("<notify"), HasSubstr("<topic>client_stats</topic>"))));
}

TEST(XmppService, IntroducesItselfAsItsRoleHasIt) {
  for (const std::string role : {"client", "muc", "svcs"}) {
    ServedAccount t(role);
    t.muc->answer("disco#info",
                  "<query xmlns='http://jabber.org/protocol/disco#info'>"
                  "<feature var='http://ktlite.local/ns/ZarXmppHello.xsd'/></query>");
    t.service->setComponentProperties({.loc = {{2141, 8382}}});
    t.signIn();
    const auto said = [&](const char* word) {
      std::size_t count = 0;
      for (const auto& line : t.muc->heard.lines("<iq")) count += line.find(word) != line.npos;
      return count;
    };
    EXPECT_EQ(said("<identify"), role == "muc" ? 1u : 0u);
    EXPECT_EQ(said("<hello"), role == "svcs" ? 1u : 0u);
    t.muc->send(
        "<iq id='1' type='get' to='ann@localhost/1'>"
        "<identify xmlns='http://ktlite.local/ns/ZarXmppHello.xsd'/></iq>");
    t.server.settle();
    EXPECT_EQ(said("<hello"), role == "svcs" ? 2u : 0u);
    if (role == "svcs") {
      EXPECT_THAT(t.muc->heard.lines("<iq").back(), HasSubstr("<lat>2141</lat><lon>8382</lon>"));
    }
    // A person isn't told the component's location.
    t.host->send(
        "<iq id='1' type='get' to='ann@localhost/1' from='mal@localhost/x'>"
        "<identify xmlns='http://ktlite.local/ns/ZarXmppHello.xsd'/></iq>");
    EXPECT_EQ(t.host->heard.await("refused"), "refused");
    EXPECT_THAT(t.host->heard.lines("<iq"), Not(Contains(HasSubstr("<hello"))));
    // A client sends its location with its presence.
    if (role == "client") {
      EXPECT_THAT(t.account->heard.lines("<presence").at(0), HasSubstr("<lat>2141</lat>"));
    }
  }
}

}  // namespace
}  // namespace test
