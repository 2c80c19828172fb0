/*
 * Pins the XML of records from the conference server, endpoint manager, portal and XMPP schemas.
 * Each document test fills a record by hand and gives it to expectDocument along with the text
 * that belongs to it, so a changed element name, order, default or namespace shows up as a
 * difference. Members left unset matter as much as the set ones, since some still appear with
 * their default and others must be absent. The last test needs no XML: it compares records with ==
 * where their types nest or can hold one of many messages.
 */
#include "tests/zar/schemas/documents.h"
#include "zar/conferenceserver/confdata.xsd.h"
#include "zar/conferenceserver/confmsg.xsd.h"
#include "zar/emcp/emcp.xsd.h"
#include "zar/portal/soap.xsd.h"
#include "zar/xmpp/xmpp.xsd.h"

namespace {

TEST(Documents, EndpointManager) {
  ZarCsEmcpParserMessage message{.Version = "1.0", .SenderId = "s", .MessageId = 9};
  // Two choices are nested here: the outer type gives the Notification element and the inner one
  // Heartbeat, which has no content but is written all the same.
  message.body = ZarCsEmcpParserNotifications{ZarCsEmcpParserHeartbeatNot{}};
  expectDocument(message, R"(<EmcpMessage xmlns="http://ktlite.local/ZarCsEmcpParser.xsd"><Version>1.0</Version>
  <SenderId>s</SenderId><MessageId>9</MessageId><Notification><Heartbeat></Heartbeat></Notification></EmcpMessage>)");
  // Only the body is replaced, so Version, SenderId and MessageId must come out as before. The
  // bytes 0, 255, 16 are 00 FF 10 in hex, which is AP8Q in base64; three bytes need no padding.
  message.body = ZarCsEmcpParserCommands{ZarCsEmcpParserJoinConfCom{
      .ConferenceId = "c", .DisplayName = "d", .Resume = true, .RouterId = "r", .AppInfo = {{0, 255, 16}}}};
  expectDocument(message, R"(<EmcpMessage xmlns="http://ktlite.local/ZarCsEmcpParser.xsd"><Version>1.0</Version>
  <SenderId>s</SenderId><MessageId>9</MessageId><Command><JoinConf><ConferenceId>c</ConferenceId>
  <DisplayName>d</DisplayName><Resume>true</Resume><RouterId>r</RouterId><AppInfo>AP8Q</AppInfo></JoinConf></Command>
  </EmcpMessage>)");
}

TEST(Documents, ConferenceMessagesAndData) {
  // The "<" in the text must be escaped, or it would begin a tag.
  expectDocument(ZarCsConfMsgParserMessage{.Version = "1.0.2",
                                           .MessageId = 7,
                                           .body = ZarCsConfMsgParserTextMsgType{.Text = "a < b", .Broadcast = true}},
                 R"(<ConfMsgMessage xmlns="http://ktlite.local/ns/ZarCsConfMsgParser.xsd"><Version>1.0.2</Version>
  <MessageId>7</MessageId><TextMsg><Text>a &lt; b</Text><Broadcast>true</Broadcast></TextMsg></ConfMsgMessage>)");
  // MessageId is not set, yet it is expected as 0, and the camera's InfoType as Add: required
  // members are written with their defaults.
  ZarCsConfDataParserMessage data{.Version = "1.0.1.0", .MessageType = ZarCsConfDataParserMessageTypes::Notify};
  data.CameraTable = {.Full = true, .Updates = {{{.AltId = "a", .CameraId = "c", .CameraStatus = "Ready"}}}};
  // Updates stands in the text even when it is empty, whereas a table that was never set does not
  // appear at all.
  data.RecorderTable = {.Full = true};
  expectDocument(data, R"(<ConfDataMessage xmlns="http://ktlite.local/ns/ZarCsConfDataParser.xsd">
  <Version>1.0.1.0</Version><MessageId>0</MessageId><MessageType>Notify</MessageType><CameraTable><Full>true</Full>
  <Updates><Cameras><InfoType>Add</InfoType><AltId>a</AltId><CameraId>c</CameraId><CameraStatus>Ready</CameraStatus>
  </Cameras></Updates></CameraTable><RecorderTable><Full>true</Full><Updates></Updates></RecorderTable>
  </ConfDataMessage>)");
}

TEST(Documents, Portal) {
  // The messages are in namespaces other than the envelope's, so each expected text declares its
  // own again inside Body.
  const auto envelope = [](std::string_view message) {
    return R"(<Envelope xmlns="http://schemas.xmlsoap.org/soap/envelope/"><Body>)" + std::string(message) +
           "</Body></Envelope>";
  };
  // Body can hold any of the messages, and the type of the one it is given decides the element.
  const auto body = [](auto message) { return ZarPortalSoapEnvelopeType{.Body = {std::move(message)}}; };
  // The index and not the value picks the element: 2, counted from 0, is extension. The quotes in
  // the PIN come out as &quot;.
  expectDocument(body(ZarPortalUserProtocolJoinConferenceRequest{
                     .choice = ZarPortalUserProtocolJoinConferenceRequest::Choice(std::in_place_index<2>, "1234"),
                     .PIN = "\"0\""}),
                 envelope(R"(<JoinConferenceRequest xmlns="http://ktlite.local/user/v1_1"><extension>1234</extension>
  <PIN>&quot;0&quot;</PIN></JoinConferenceRequest>)"));
  // A request without members still needs its element and namespace, as these alone say what is
  // asked.
  expectDocument(body(ZarPortalUserProtocolGetLoginAndWelcomeBannerRequest{}),
                 envelope(R"(<getLoginAndWelcomeBannerRequest xmlns="http://ktlite.local/user/v1_1">
  </getLoginAndWelcomeBannerRequest>)"));
  // The total is signed and keeps its minus. Only isLocked is set in RoomMode, but hasPIN is
  // written too, as false.
  expectDocument(body(ZarPortalUserProtocolSearchResponse{
                     .total = -1,
                     .Entity = {{.entityID = "e",
                                 .EntityType = ZarPortalUserProtocolEntityType::Room,
                                 .displayName = "d",
                                 .extension = "x",
                                 .RoomMode = ZarPortalUserProtocolRoomMode{.isLocked = true}}}}),
                 envelope(R"(<SearchResponse xmlns="http://ktlite.local/user/v1_1"><total>-1</total><Entity>
  <entityID>e</entityID><EntityType>Room</EntityType><displayName>d</displayName><extension>x</extension>
  <RoomMode><isLocked>true</isLocked><hasPIN>false</hasPIN></RoomMode></Entity></SearchResponse>)"));
  expectDocument(body(ZarPortalGuestProtocolLogInAsGuestRequest{.roomKey = "k", .guestName = "Eve"}),
                 envelope(R"(<LogInAsGuestRequest xmlns="http://ktlite.local/guest"><roomKey>k</roomKey>
  <guestName>Eve</guestName></LogInAsGuestRequest>)"));
  expectDocument(
      body(ZarPortalGeneralProtocolLogInTypeResponse{.LogInType = ZarPortalGeneralProtocolLogInType::CAC, .url = "u"}),
      envelope(R"(<LogInTypeResponse xmlns="http://ktlite.local/general"><LogInType>CAC</LogInType><url>u</url>
  </LogInTypeResponse>)"));
  // The element is CACLoginRequest although the record's type spells it differently, and the
  // LogInRequest inside keeps its own spelling.
  ZarPortalCACProtocolCacLogInRequestType card;
  card.LogInRequest.ClientType = ZarPortalCACProtocolClientType::I;
  card.endpointId = "e";
  expectDocument(body(card), envelope(R"(<CACLoginRequest xmlns="http://ktlite.local/cac"><LogInRequest>
  <ClientType>I</ClientType></LogInRequest><endpointId>e</endpointId></CACLoginRequest>)"));

  using Detail = ZarPortalUserProtocolErrorMessageDetail;
  // Fault belongs to the envelope's namespace and so declares none, while the fault inside detail
  // comes from the user namespace and must. Detail has to be given a value here, because the next
  // line reaches through it.
  ZarPortalSoapFaultType fault{.faultcode = "c", .faultstring = "s", .detail = Detail{}};
  // The constant names the alternative, and the string becomes its ErrorMessage.
  fault.detail->fault.emplace<Detail::kRoomNotFoundFault>("no such room");
  expectDocument(body(fault), envelope(R"(<Fault><faultcode>c</faultcode><faultstring>s</faultstring><detail>
  <RoomNotFoundFault xmlns="http://ktlite.local/user/v1_1"><ErrorMessage>no such room</ErrorMessage></RoomNotFoundFault>
  </detail></Fault>)"));
}

TEST(Documents, Xmpp) {
  using Search = ZarXmppAdvancedSearchQuery;
  ZarXmppAdvancedSearchSearchType search{.searchtype = ZarXmppAdvancedSearchSearchTypeAttrsSearchtype::room};
  // One field is used three times below, once directly in the "and" and twice in the "or" inside
  // it.
  const ZarXmppAdvancedSearchFieldType field{
      .name = "n", .value = "v", .compare = ZarXmppAdvancedSearchFieldTypeAttrsCompare::WM};
  // The list mixes fields and nested conditions, and their order must be kept in the text.
  search.find.condition = ZarXmppAdvancedSearchAndType{{field, ZarXmppAdvancedSearchOrType{{field, field}}}};
  // The underscore is there because return is a C++ keyword; the element is plain "return". Its
  // offset is not set and appears as 0.
  search.return_ = {.max = 10};
  ZarXmppIq iq{.id = "1", .to = "svc", .type = ZarXmppIqAttrsType::get};
  iq.payload.emplace<ZarXmppIq::kAdvancedSearch>(Search{search});
  expectDocument(iq,
                 R"(<iq xmlns="jabber:client" id="1" to="svc" type="get">
  <query xmlns="http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd"><search searchtype="room"><find><and>
  <field name="n" value="v" compare="WM"></field><or><field name="n" value="v" compare="WM"></field>
  <field name="n" value="v" compare="WM"></field></or></and></find>
  <return offset="0" max="10"></return></search></query></iq>)",
                 {.xmlns = "jabber:client"});

  ZarXmppMessage message{.to = "room", .type = ZarXmppMessageAttrsType::groupchat};
  // Extensions are records of known types, whereas extras are XML kept as text. The extra must
  // come out as it is, with its "<" unescaped, after the extensions and before the error.
  message.extensions = {ZarXmppBody{.text = "hi"}};
  message.extras = {"<x a=\"1\"></x>"};
  ZarXmppStanzaError error{.type = ZarXmppStanzaErrorAttrsType::cancel};
  // The condition has no content: its element name is the whole message, in a third namespace
  // besides those of the stanza and the error.
  error.condition.emplace<ZarXmppStanzaError::kItemNotFound>();
  // The error is copied, so its condition has to be chosen before this line.
  message.error = error;
  expectDocument(message,
                 R"(<message xmlns="jabber:client" to="room" type="groupchat">
  <body xmlns="http://ktlite.local/ns/ZarXmpp.xsd">hi</body><x a="1"></x>
  <error xmlns="http://ktlite.local/ns/ZarXmpp.xsd" type="cancel">
  <item-not-found xmlns="urn:ietf:params:xml:ns:xmpp-stanzas"></item-not-found></error></message>)",
                 {.xmlns = "jabber:client"});
}

// Also where a record can hold any other, or itself.
TEST(Records, AreEqualByContent) {
  using Search = ZarXmppAdvancedSearchAndType;
  // Builds a field in an "or" in an "and", so two searches differ only at the third level. Each
  // call makes its own records, and equality can't come from sharing them.
  const auto search = [](std::string value) {
    return Search{{ZarXmppAdvancedSearchOrType{{ZarXmppAdvancedSearchFieldType{.name = "n", .value = value}}}}};
  };
  EXPECT_TRUE(search("a") == search("a"));
  EXPECT_FALSE(search("a") == search("b"));

  // The same holds for a body, which picks one message out of many.
  const auto body = [](std::string room) {
    return ZarPortalSoapBodyType{ZarPortalUserProtocolDeleteRoomRequest{.roomID = room}};
  };
  EXPECT_TRUE(body("1") == body("1"));
  EXPECT_FALSE(body("1") == body("2"));
  // Both hold the room "1", but in different messages, so the kind of message must count as well
  // as its content.
  EXPECT_FALSE(body("1") == ZarPortalSoapBodyType{ZarPortalUserProtocolRemoveRoomPINRequest{.roomID = "1"}});
}

}  // namespace
