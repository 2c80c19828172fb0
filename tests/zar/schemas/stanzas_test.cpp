// The extensions that ride in XMPP stanzas, each as a peer writes it, and what a stanza makes of odd content.
#include "tests/zar/schemas/documents.h"
#include "zar/xmpp/jingle/view.xsd.h"
#include "zar/xmpp/xmpp.xsd.h"

namespace {

const xml::WriteOptions kInStream{.xmlns = "jabber:client", .followsXmlns = true};

void expectPayload(ZarXmppIq::Payload payload, std::string_view text) {
  expectDocument(ZarXmppIq{.id = "1", .type = ZarXmppIqAttrsType::set, .payload = std::move(payload)},
                 R"(<iq xmlns="jabber:client" id="1" type="set">)" + std::string(text) + "</iq>", kInStream);
}

TEST(Stanzas, CarryWhatComponentsSay) {
  expectPayload(ZarXmppComponentMessageReply{.topic = "t", .message = "m"},
                R"(<reply xmlns="http://ktlite.local/ns/ZarXmppComponentMessage.xsd">
  <topic>t</topic><message>m</message></reply>)");
  expectPayload(ZarXmppUpdateDiscoUpdateDisco{},
                R"(<UpdateDisco xmlns="http://ktlite.local/ns/ZarXmppUpdateDisco.xsd"></UpdateDisco>)");
  const ZarComponentProperties props{
      .name = "n", .loc = ZarGeoCoords{.lat = -1, .lon = 2}, .poolId = "p", .id = {{.name = "a", .version = "1"}}};
  expectPayload(ZarXmppHelloHello{.type = "svcs", .props = props},
                R"(<hello xmlns="http://ktlite.local/ns/ZarXmppHello.xsd" type="svcs">
  <props xmlns="http://ktlite.local/ns/ZarProps.xsd"><name>n</name><loc><lat>-1</lat><lon>2</lon></loc>
  <pool_id>p</pool_id><id><name xmlns="http://ktlite.local/ns/ZarProtocol.xsd">a</name>
  <version xmlns="http://ktlite.local/ns/ZarProtocol.xsd">1</version></id></props></hello>)");
}

TEST(Stanzas, CarryTheMediaOfARoom) {
  expectPayload(ZarXmppMucMediaStart{.ip = {"127.0.0.1"}, .loc = ZarXmppMucMediaLocation{.lat = 35.5, .lon = 139.25}},
                R"(<start xmlns="http://ktlite.local/ns/ZarXmppMucMedia.xsd"><ip>127.0.0.1</ip>
  <loc lat="35.500000" lon="139.250000"></loc></start>)");
  expectPayload(
      ZarXmppMucMediaConference{.reflector = "r",
                                .id = "c",
                                .prop = {{.name = "n", .value = "1", .type = ZarXmppMucMediaPropertyType::uint}}},
      R"(<conf xmlns="http://ktlite.local/ns/ZarXmppMucMedia.xsd" reflector="r" id="c">
  <prop name="n" value="1" type="uint"></prop></conf>)");
  expectPayload(ZarXmppMucMediaState{.media = ZarXmppMucMediaStateAttrsMedia::conferenceFailed},
                R"(<state xmlns="http://ktlite.local/ns/ZarXmppMucMedia.xsd" media="conference_failed"></state>)");
  const ZarJingleViewParameters params{.framerate = 30, .minFrameRate = 15, .unparsedAttribute = "p"};
  expectDocument(ZarJingleView{.unparsedAttribute = "v",
                               .source = {{.id = "s", .enable = true, .unparsedAttribute = "s", .params = params}}},
                 R"(<view xmlns="http://ktlite.local/ns/ZarJingleSource.xsd" unparsed="v">
  <source id="s" enable="true" unparsed="s"><params framerate="30" minFrameRate="15" unparsed="p"></params></source>
  </view>)");
}

TEST(Stanzas, TellQueriesApartByTheirNamespace) {
  const ZarXmppMucHistoryItemType item{.messageid = -1,
                                       .timestamp = "t",
                                       .from = "room/a",
                                       .type = ZarXmppMucHistoryMessageType::mediastop,
                                       .body = "b"};
  expectPayload(ZarXmppMucHistoryQuery{.request = ZarXmppMucHistoryHistoryType{.count = 9, .item = {item}}},
                R"(<query xmlns="http://ktlite.local/ns/ZarXmppMucHistory.xsd"><history count="9">
  <item messageid="-1" timestamp="t" from="room/a" type="mediastop" body="b"></item></history></query>)");
  const ZarXmppMessageCursorCursorPosType cursors{.participantpos = {{.participant = "a", .pos = 5'000'000'000}}};
  expectPayload(ZarXmppMessageCursorQuery{.request = cursors},
                R"(<query xmlns="http://ktlite.local/ns/ZarXmppMessageCursor.xsd"><cursorpos>
  <participantpos participant="a" pos="5000000000"></participantpos></cursorpos></query>)");
  expectPayload(ZarXmppRosterQuery{.item = {{.jid = "a", .subscription = ZarXmppRosterSubscription::both}}},
                R"(<query xmlns="jabber:iq:roster"><item jid="a" subscription="both"></item></query>)");
  const std::string version = R"(<query xmlns="jabber:iq:version"></query>)";
  expectPayload(version, version);
}

TEST(Stanzas, CarryCameraControl) {
  const ZarXmppFeccCommands commands{
      .source = "camera",
      .commands = {ZarXmppFeccGo{.param = "pan", .vel = -1, .timeout = 200}, "<spin></spin>", ZarXmppFeccStop{},
                   ZarXmppFeccNudge{.param = "tilt", .nudges = -2}, ZarXmppFeccSet{.param = "zoom", .val = 0.5}}};
  expectDocument(
      ZarXmppMessage{.type = ZarXmppMessageAttrsType::normal, .extensions = {ZarXmppFeccMessage{.cmds = commands}}},
      R"(<message xmlns="jabber:client" type="normal"><fecc xmlns="http://ktlite.local/ns/ZarXmppFecc.xsd">
  <cmds source="camera"><go param="pan" vel="-1.000000" timeout="200"></go><spin></spin><stop param=""></stop>
  <nudge param="tilt" nudges="-2"></nudge><set param="zoom" val="0.500000"></set></cmds></fecc></message>)",
      kInStream);
}

TEST(Stanzas, PresenceEntersARoom) {
  const ZarXmppMucElement room{.history = ZarXmppMucHistoryLimits{.maxstanzas = 20}, .password = "p"};
  expectDocument(ZarXmppPresence{.to = "room/a", .items = {ZarXmppShow::dnd, std::int8_t{-1}, room}},
                 R"(<presence xmlns="jabber:client" to="room/a">
  <show>dnd</show><priority>-1</priority>
  <x xmlns="http://jabber.org/protocol/muc"><history maxstanzas="20"></history><password>p</password></x></presence>)",
                 kInStream);
  // A server knows a component's stanzas by the stream's namespace, which they must not repeat.
  expectDocument(ZarXmppPresence{.items = {ZarXmppShow::dnd, room}},
                 R"(<presence><show>dnd</show><x xmlns="http://jabber.org/protocol/muc"><history maxstanzas="20">
  </history><password>p</password></x></presence>)",
                 {.xmlns = "", .followsXmlns = true});
}

TEST(Stanzas, PresenceOfAnUnknownTypeIsNotAvailable) {
  const auto presence = xml::parse<ZarXmppPresence>(R"(<presence type="gone"/>)");
  ASSERT_TRUE(presence);
  EXPECT_EQ(presence->type, ZarXmppPresenceAttrsType::error);
}

TEST(Stanzas, MessageKeepsItsBodyWhereverItStands) {
  const auto message = xml::parse<ZarXmppMessage>(flat(R"(<message xmlns="jabber:client"><delay xmlns="urn:xmpp:delay" stamp="s"/>
  <error type="wait"><conflict xmlns="urn:ietf:params:xml:ns:xmpp-stanzas"/></error><body>hi</body></message>)"));
  ASSERT_TRUE(message && message->error);
  EXPECT_TRUE(message->extensions == std::vector<ZarXmppMessage::Extensions>{ZarXmppBody{.text = "hi"}});
  EXPECT_TRUE(message->extras == std::vector<ZarXmppMessage::Extras>{ZarXmppDelayElement{.stamp = "s"}});
  EXPECT_EQ(message->error->condition.index(), ZarXmppStanzaError::kConflict);
}

TEST(Stanzas, ApplicationsOwnErrorIsNoDefinedCondition) {
  const auto iq = xml::parse<ZarXmppIq>(R"(<iq type="error"><error><forbidden xmlns="urn:x"/></error></iq>)");
  ASSERT_TRUE(iq && iq->error);
  EXPECT_TRUE(std::holds_alternative<std::monostate>(iq->error->condition));
}

// Servers put what newer extensions ask for into older ones.
TEST(Stanzas, UnknownElementHidesNothingBehindIt) {
  const struct {
    std::string_view sent, understood;
  } cases[] = {
      {R"(<vCard xmlns="vcard-temp"><URL>u<x/></URL><FN>Ann</FN><ORG><ORGNAME>o</ORGNAME><FN>o</FN></ORG>
  <TEL><WORK/><PREFIX/><NUMBER>1</NUMBER></TEL><BDAY/><EMAIL><USERID>a@b</USERID></EMAIL></vCard>)",
       R"(<vCard xmlns="vcard-temp"><FN>Ann</FN><EMAIL><USERID>a@b</USERID></EMAIL>
  <TEL><WORK></WORK><NUMBER>1</NUMBER></TEL></vCard>)"},
      {R"(<query xmlns="http://jabber.org/protocol/muc#owner"><x xmlns="jabber:x:data" type="form">
  <field var="lang"><validate xmlns="urn:v" datatype="xs:language"><range/></validate><value>de</value></field></x>
  </query>)",
       R"(<query xmlns="http://jabber.org/protocol/muc#owner"><x xmlns="jabber:x:data" type="form">
  <field var="lang"><value>de</value></field></x></query>)"},
      {R"(<jingle xmlns="urn:xmpp:jingle:1" action="session-terminate" sid="s"><reason><why xmlns="urn:x">w</why>
  <busy/><text>t</text></reason></jingle>)",
       R"(<jingle xmlns="urn:xmpp:jingle:1" action="session-terminate" sid="s"><reason><busy></busy><text>t</text>
  </reason></jingle>)"},
  };
  for (const auto& [sent, understood] : cases) {
    const auto iq = xml::parse<ZarXmppIq>(R"(<iq id="1" type="result">)" + flat(sent) + "</iq>");
    ASSERT_TRUE(iq) << sent;
    EXPECT_EQ(xml::write(*iq, {.xmlns = ""}), R"(<iq id="1" type="result">)" + flat(understood) + "</iq>");
  }
}

// Read in part, such a search would ask for something other than what was meant.
TEST(Stanzas, SearchIsTakenWholeOrNotAtAll) {
  const std::string field = R"(<field name="n" value="v"/>)";
  const std::string fields = R"(<fielddescription name="n" desc="d" type="simple"/>)";
  const auto search = [](const std::string& condition, const std::string& rest = R"(<return offset="0" max="1"/>)") {
    return R"(<search searchtype="room"><find>)" + condition + "</find>" + rest + "</search>";
  };
  const auto form = [&](const std::string& rest) {
    return R"(<form><searchfields><queryfield name="n" desc="d"/></searchfields><returnfields>)" + fields +
           "</returnfields>" + rest + "</form>";
  };
  const struct {
    std::string content;
    bool taken;
  } cases[] = {
      {search(field), true},
      {search(field, ""), false},
      {search(field, R"(<limit/><return offset="0" max="1"/>)"), false},
      {search(""), false},
      {search(field + field), false},
      {search("<and>" + field + "<or>" + field + field + field + "</or></and>"), true},
      {search("<and>" + field + "</and>"), false},
      {search("<or>" + field + "<and/></or>"), false},
      {search("<and>" + field + field + "<not>" + field + "</not></and>"), false},
      {form("<orderbyfields>" + fields + "</orderbyfields>"), true},
      {form("<orderbyfields/>"), false},
      {form(""), false},
      {R"(<result count="0"/>)", true},
      {R"(<result count="1"><record><recordfield name="n"/></record></result>)", true},
      {R"(<result count="1"><record/></result>)", false},
      {"", false},
  };
  for (const auto& [content, taken] : cases) {
    const std::string query =
        R"(<query xmlns="http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd">)" + content + "</query>";
    EXPECT_EQ(xml::parse<ZarXmppAdvancedSearchQuery>(query).has_value(), taken) << query;
    EXPECT_EQ(xml::parse<ZarXmppIq>("<iq>" + query + "</iq>").has_value(), taken) << query;
  }
}

}  // namespace
