// What peers may send and how it is understood. Each document is read and written again, with long names.
#include <gtest/gtest.h>

#include "base/xml/xml.h"
#include "zar/conferenceserver/confdata.xsd.h"
#include "zar/conferenceserver/confmsg.xsd.h"
#include "zar/emcp/emcp.xsd.h"
#include "zar/portal/soap.xsd.h"
#include "zar/scip/scip.xsd.h"
#include "zar/vcap/vcap20.xsd.h"
#include "zar/xmpp/xmpp.xsd.h"

namespace {

/// Nothing when the document is refused. Records without an element of their own stand in one named "r".
template <class Record>
std::string again(std::string_view text) {
  const auto record = xml::parse<Record>(text);
  if (!record) return "refused";
  const bool own = !Record::xmlType.element.text.empty();
  return xml::write(*record, {.element = own ? "" : "r", .xmlns = ""});
}

struct Case {
  std::string_view why;
  std::string (*read)(std::string_view);
  std::string text, result;
};

void PrintTo(const Case& one, std::ostream* out) { *out << one.why; }

class Reading : public testing::TestWithParam<Case> {};

TEST_P(Reading, GivesWhatThePeerMeant) { EXPECT_EQ(GetParam().read(GetParam().text), GetParam().result); }

constexpr auto kInitiate = again<ZarScipSessionInitiate>;
constexpr auto kTerminate = again<ZarScipSessionTerminate>;
constexpr auto kRooms = again<ZarPortalUserProtocolSearchRoomsRequest>;
constexpr auto kSoap = again<ZarPortalSoapEnvelopeType>;
constexpr auto kMessage = again<ZarCsConfMsgParserMessage>;

constexpr char kScip[] = " xmlns=\"http://ktlite.local/ns/ZarScip.xsd\"";
constexpr char kUser[] = " xmlns=\"http://ktlite.local/user/v1_1\"";
constexpr char kConfMsg[] = " xmlns=\"http://ktlite.local/ns/ZarCsConfMsgParser.xsd\"";

/// "#" stands for a declaration of the family's namespace.
std::string with(std::string_view xmlns, std::string_view text) {
  std::string result;
  for (const char letter : text) letter == '#' ? result += xmlns : result += letter;
  return result;
}

INSTANTIATE_TEST_SUITE_P(
    Signalling, Reading,
    testing::Values(
        Case{"long and short names mix", kInitiate, "<r><dt>a</dt><conferenceList>b</conferenceList><ff>true</ff></r>",
             with(kScip,
                  "<r><displayText#>a</displayText><conferenceList#>b</conferenceList>"
                  "<focusFlag#>true</focusFlag></r>")},
        Case{"prefixes and namespaces don't matter", kTerminate, R"(<q:r xmlns:q="urn:q"><q:rsn>1</q:rsn></q:r>)",
             with(kScip, "<r><reason#>1</reason></r>")},
        Case{"TRUE is true", kInitiate, "<r><ff>TRUE</ff></r>",
             with(kScip, "<r><displayText#></displayText><focusFlag#>true</focusFlag></r>")},
        Case{"1 is false", kInitiate, "<r><ff>1</ff></r>",
             with(kScip, "<r><displayText#></displayText><focusFlag#>false</focusFlag></r>")},
        Case{"a zero makes a number octal", kTerminate, "<r><rsn>010</rsn></r>",
             with(kScip, "<r><reason#>8</reason></r>")},
        Case{"0x makes it hexadecimal", kTerminate, "<r><rsn> +0x10 </rsn></r>",
             with(kScip, "<r><reason#>16</reason></r>")},
        Case{"a word is 0", kTerminate, "<r><rsn>abc</rsn></r>", with(kScip, "<r><reason#>0</reason></r>")},
        Case{"too large a number is the largest", kTerminate, "<r><rsn>99999999999999999999999</rsn></r>",
             with(kScip, "<r><reason#>4294967295</reason></r>")},
        Case{"a minus counts from the end", kTerminate, "<r><rsn>-1</rsn></r>",
             with(kScip, "<r><reason#>4294967295</reason></r>")},
        Case{"a late member is an unknown one", kTerminate, "<r><rsn>1</rsn><who>x</who></r>",
             with(kScip, "<r><reason#>1</reason><who>x</who></r>")},
        Case{"so is one after an unknown one, and a second one", kTerminate,
             "<r><who>a</who><who>b</who><reason>1</reason></r>",
             with(kScip, "<r><who#>a</who><who>b</who><reason>1</reason></r>")},
        Case{"unknown elements are kept, written anew", kTerminate,
             R"(<r><x:new xmlns:x="urn:x" a='"&lt;&apos;&amp;' ><b/><![CDATA[<]]&gt;>]]></x:new></r>)",
             R"(<r><x:new a="&quot;&lt;&apos;&amp;" xmlns:x="urn:x"><b></b>&lt;]]&amp;gt;></x:new></r>)"},
        Case{"what would end a section early is escaped again", kTerminate, "<r><new>]]&gt;</new></r>",
             "<r><new>]]&gt;</new></r>"},
        Case{"unknown attributes are dropped", again<ZarScipSubscribeAck>, R"(<r unparsed="x"><dur>1</dur></r>)",
             with(kScip, "<r><duration#>1</duration></r>")},
        Case{"text between elements is dropped", kTerminate, "<r> a <rsn>1</rsn> b </r>",
             with(kScip, "<r><reason#>1</reason></r>")},
        Case{
            "a message of another protocol is kept as it is", again<ZarScipGenericCommand>,
            R"(<r protocol="P"><cnt><packet xmlns="urn:p" v="1">&lt;&amp;</packet> &gt;</cnt></r>)",
            with(kScip, R"(<r protocol="P"><content#><packet xmlns="urn:p" v="1">&lt;&amp;</packet> ></content></r>)")},
        Case{"defaults of missing attributes", again<ZarScipCommands>, R"(<r version="1"></r>)",
             with(kScip, R"(<r atomic="0" version="1"><from#></from></r>)")},
        Case{"an unknown word is the first one", again<ZarScipCredentials>, R"(<r type="Token" key="k"></r>)",
             R"(<r type="password" key="k"></r>)"},
        Case{"what fits is kept when the rest doesn't", again<ZarScipCommands>,
             "<r><from>a</from><new><from>b</from></new><command><dialogId><local>1</local></dialogId></command></r>",
             with(kScip, R"(<r atomic="0" version="0"><from#>a</from></r>)")},
        Case{"an element inside a text ends it", kTerminate, "<r><who>a<b>c</b>d</who><rsn>1</rsn></r>",
             with(kScip, "<r><who#>a</who><reason#>1</reason></r>")},
        Case{"another root", again<ZarScipPacket>, "<pack/>", "refused"},
        Case{"malformed", kTerminate, "<r><who></r>", "refused"},
        Case{"cut short", kTerminate, "<r><who>a</who>", "refused"},
        Case{"a document type", kTerminate, R"(<!DOCTYPE r [<!ENTITY e "x">]><r><who>&e;</who></r>)", "refused"}));

INSTANTIATE_TEST_SUITE_P(
    Portal, Reading,
    testing::Values(
        Case{"wide numbers are decimal", kRooms, "<SearchRoomsRequest><query/><start>010</start></SearchRoomsRequest>",
             with(kUser, "<SearchRoomsRequest><query#></query><start#>10</start></SearchRoomsRequest>")},
        Case{
            "a member in another namespace is an unknown element", kRooms,
            with(kUser, R"(<SearchRoomsRequest#><query>q</query><limit xmlns="urn:x">1</limit></SearchRoomsRequest>)"),
            with(kUser, R"(<SearchRoomsRequest><query#>q</query><limit xmlns="urn:x">1</limit></SearchRoomsRequest>)")},
        Case{"the namespace tells messages of one name apart", kSoap,
             R"(<Envelope><Body><LogInRequest xmlns="http://ktlite.local/user/v1_1"><returnAuthToken>true)"
             R"(</returnAuthToken></LogInRequest></Body></Envelope>)",
             with(kUser, R"(<Envelope><Body xmlns="http://schemas.xmlsoap.org/soap/envelope/"><LogInRequest#>)"
                         "<returnAuthToken>true</returnAuthToken></LogInRequest></Body></Envelope>")},
        Case{"without one the first of the name is meant", kSoap, "<Envelope><Body><LogInRequest/></Body></Envelope>",
             R"(<Envelope><Body xmlns="http://schemas.xmlsoap.org/soap/envelope/">)"
             R"(<LogInRequest xmlns="http://ktlite.local/cac"></LogInRequest></Body></Envelope>)"},
        Case{
            "an unknown element before the body hides it", kSoap, "<Envelope><x/><Body/></Envelope>",
            R"(<Envelope><Body xmlns="http://schemas.xmlsoap.org/soap/envelope/"></Body><x></x><Body></Body></Envelope>)"},
        Case{"an unknown message", kSoap, "<Envelope><Body><x/></Body></Envelope>", "refused"},
        Case{"two messages", kSoap, "<Envelope><Body><Fault/><Fault/></Body></Envelope>", "refused"},
        Case{"a header with elements", kSoap, "<Envelope><Header><x/></Header><Body/></Envelope>",
             R"(<Envelope><Header xmlns="http://schemas.xmlsoap.org/soap/envelope/"><x/></Header>)"
             R"(<Body xmlns="http://schemas.xmlsoap.org/soap/envelope/"></Body></Envelope>)"}));

INSTANTIATE_TEST_SUITE_P(
    Others, Reading,
    testing::Values(
        Case{"an unknown code is no success", again<VCAP20Message>,
             "<Root><Response><ResponseCode>Fine</ResponseCode></Response></Root>",
             R"(<Root><Response xmlns="http://ktlite.local/ns/VCAP20.xsd"><RequestID>0</RequestID>)"
             "<ResponseCode>Error</ResponseCode></Response></Root>"},
        Case{"endpoint control takes no unknown message", again<VCAP20Message>, "<Root><Nothing/></Root>", "refused"},
        Case{"a conference message", kMessage,
             with(kConfMsg,
                  "<ConfMsgMessage#><Version>2</Version><MessageId>1</MessageId><Visca><CameraId/>"
                  "<MsgType>Custom</MsgType><Msg>no base64!</Msg></Visca></ConfMsgMessage>"),
             with(kConfMsg,
                  "<ConfMsgMessage><Version#>2</Version><MessageId#>1</MessageId><Visca#>"
                  "<CameraId></CameraId><MsgType>Custom</MsgType><Msg></Msg></Visca></ConfMsgMessage>")},
        Case{"an unknown command moves no camera", kMessage,
             "<ConfMsgMessage><Version/><MessageId/><Camera><CameraId/><Command>Jump</Command></Camera></"
             "ConfMsgMessage>",
             with(kConfMsg,
                  "<ConfMsgMessage><Version#></Version><MessageId#>0</MessageId><Camera#>"
                  "<CameraId></CameraId><Command></Command></Camera></ConfMsgMessage>")},
        Case{"one without its number", kMessage,
             "<ConfMsgMessage><Version/><TextMsg><Text/></TextMsg></ConfMsgMessage>", "refused"},
        Case{"one with an unfinished member", kMessage,
             "<ConfMsgMessage><Version/><MessageId/><TextMsg/></ConfMsgMessage>", "refused"},
        Case{"one in another namespace", kMessage,
             R"(<ConfMsgMessage xmlns="urn:x"><Version/><MessageId/><a/></ConfMsgMessage>)", "refused"},
        Case{"the endpoint manager may escape a whole document", again<ZarCsEmcpParserMessage>,
             "&lt;EmcpMessage&gt;&lt;SenderId&gt;a &amp;amp; b&lt;/SenderId&gt;&lt;/EmcpMessage&gt;",
             with(R"( xmlns="http://ktlite.local/ZarCsEmcpParser.xsd")",
                  "<EmcpMessage><Version#></Version><SenderId#>a &amp; "
                  "b</SenderId><MessageId#>0</MessageId></EmcpMessage>")},
        Case{
            "a language that nobody knows loses no message", again<ZarXmppMessage>,
            R"(<message lang="de"><y/><body lang="en">a</body></message>)",
            R"(<message type="normal"><body xmlns="http://ktlite.local/ns/ZarXmpp.xsd" lang="en">a</body><y></y></message>)"},
        Case{
            "the parts of a search come in any order", again<ZarXmppAdvancedSearchSearchType>,
            R"(<r><return max="1"><orderby><orderbyfield name="a"/></orderby><returnfield name="b"/>)"
            R"(<orderby direction="descending"><orderbyfield name="c"/></orderby></return>)"
            R"(<find><field name="d" value="e"/></find></r>)",
            with(R"( xmlns="http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd")",
                 R"(<r searchtype="user"><find#><field name="d" value="e" compare="SE"></field></find>)"
                 R"(<return# offset="0" max="1"><returnfield name="b" offset="0"></returnfield>)"
                 R"(<orderby direction="ascending"><orderbyfield name="a"></orderbyfield></orderby>)"
                 R"(<orderby direction="descending"><orderbyfield name="c"></orderbyfield></orderby></return></r>)")}));

TEST(Encoding, IsUtf8WhateverADocumentDeclares) {
  std::vector<std::string> names;
  xml::StreamParser<ZarScipPacket> in([&](ZarScipPacket&& packet) { names.push_back(packet.srcUri); });
  for (const std::string encoding : {"ASCII", "utf-16", "UTF-8"}) {
    const auto document = "<?xml version='1.0' encoding='" + encoding + "'?><packet srcUri='Jürgen'/>";
    EXPECT_TRUE(in.feed(document, true));
    names.push_back(xml::parse<ZarScipPacket>(document).value_or(ZarScipPacket()).srcUri);
  }
  // Only a whole document may be in another one.
  names.push_back(xml::parse<ZarScipPacket>("<?xml version='1.0' encoding='ISO-8859-1'?><packet srcUri='J\xfcrgen'/>")
                      .value_or(ZarScipPacket())
                      .srcUri);
  EXPECT_EQ(names, std::vector<std::string>(7, "Jürgen"));
}

TEST(Limits, OfAList) {
  std::string text = "<GetEntityByEntityIDRequest>";
  for (int i = 0; i < 201; ++i) text += "<entityID>a</entityID>";
  const auto request =
      xml::parse<ZarPortalUserProtocolGetEntityByEntityIDRequest>(text + "</GetEntityByEntityIDRequest>");
  ASSERT_TRUE(request);
  EXPECT_EQ(request->entityID.size(), 200u);
  EXPECT_EQ(request->unparsed, std::vector<std::string>{"<entityID>a</entityID>"});
}

}  // namespace
