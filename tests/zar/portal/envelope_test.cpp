// The envelope as a portal writes and expects it.
#include <malloc.h>

#include "tests/zar/schemas/documents.h"
#include "zar/portal/soap.xsd.h"

namespace {

using Envelope = ZarPortalSoapEnvelopeType;

constexpr char kUser[] = "http://ktlite.local/user/v1_1";
constexpr char kGuest[] = "http://ktlite.local/guest";
constexpr char kGeneral[] = "http://ktlite.local/general";
constexpr char kCard[] = "http://ktlite.local/cac";

static_assert(!std::is_constructible_v<ZarPortalSoapBodyType::Message, ZarPortalUserProtocolEntity>,
              "a record that is no message would be sent as an empty body");

std::string element(const std::string& name, const std::string& xmlns, const std::string& inside = "") {
  return "<" + name + " xmlns=\"" + xmlns + "\">" + inside + "</" + name + ">";
}

std::string envelope(const std::string& message) {
  return element("Envelope", "http://schemas.xmlsoap.org/soap/envelope/", "<Body>" + message + "</Body>");
}

template <class Request>
void expectRequest(Request request, const std::string& name, const std::string& inside) {
  expectDocument(Envelope{.Body = {std::move(request)}}, envelope(element(name, kUser, inside)));
}

TEST(Envelope, CarriesTheRequestsOfASession) {
  expectRequest(
      ZarPortalUserProtocolLogInRequest{
          .ClientType = ZarPortalUserProtocolClientType::W, .returnEndpointBehavior = true, .returnAuthToken = false},
      "LogInRequest", R"(<ClientType>W</ClientType><returnEndpointBehavior>true</returnEndpointBehavior>
  <returnAuthToken>false</returnAuthToken>)");
  expectRequest(
      ZarPortalUserProtocolSetEndpointDetailsRequest{
          .EID = "e", .EndpointFeature = {{"a", true}, {"b", false}}, .extDataType = -1},
      "SetEndpointDetailsRequest", R"(<EID>e</EID><EndpointFeature><feature>a</feature><enable>true</enable>
  </EndpointFeature><EndpointFeature><feature>b</feature><enable>false</enable></EndpointFeature>
  <extDataType>-1</extDataType>)");
  expectRequest(ZarPortalUserProtocolSearchRequest{.Filter = {.start = 0,
                                                              .limit = 1000000,
                                                              .EntityType = ZarPortalUserProtocolEntityType::Room,
                                                              .query = "<a> & 'b'"}},
                "SearchRequest", R"(<Filter><start>0</start><limit>1000000</limit><EntityType>Room</EntityType>
  <query>&lt;a> &amp; 'b'</query></Filter>)");
  ZarPortalUserProtocolInviteToConferenceRequest invitation{.conferenceID = "c", .moderatorPIN = ""};
  invitation.invitee.emplace<ZarPortalUserProtocolInviteToConferenceRequest::kInvite>("555");
  expectRequest(invitation, "InviteToConferenceRequest",
                "<conferenceID>c</conferenceID><invite>555</invite><moderatorPIN></moderatorPIN>");
  expectRequest(ZarPortalUserProtocolMuteAudioServerAllRequest{}, "muteAudioServerAllRequest",
                "<conferenceID></conferenceID><muteState>false</muteState>");
}

TEST(Envelope, WritesANumberWithoutANameAsNothingButOkAlways) {
  const auto inside = [](auto record) { return xml::write(record, {.element = "r"}); };
  EXPECT_EQ(inside(ZarPortalUserProtocolUpdateLanguageRequest{.Language = ZarPortalUserProtocolLanguage{15}}),
            element("r", kUser, "<Language></Language>"));
  EXPECT_EQ(inside(ZarPortalUserProtocolLockRoomResponse{.OK = ZarPortalUserProtocolOK{7}}),
            element("r", kUser, "<OK>OK</OK>"));
}

TEST(Envelope, KeepsItsHeaderAndUnknownElementsButNoAttributes) {
  const auto read =
      xml::parse<Envelope>(R"(<Envelope unparsed="x"><Header>a&amp;b<c:d>e</c:d></Header><Body/><x/><y/></Envelope>)");
  ASSERT_TRUE(read);
  EXPECT_EQ(xml::chosenNumber(read->Body), 0u);
  EXPECT_EQ(xml::write(*read), element("Envelope", "http://schemas.xmlsoap.org/soap/envelope/",
                                       "<Header>a&amp;b<c:d>e</c:d></Header><Body></Body><x></x><y></y>"));
}

TEST(Envelope, IsReadWithPrefixesUpToTheFirstNul) {
  const std::string text = R"(<?xml version="1.0" encoding="UTF-8"?>
    <e:Envelope xmlns:e="http://schemas.xmlsoap.org/soap/envelope/" xmlns:u="http://ktlite.local/guest">
      <e:Header/>
      <e:Body>
        <u:LogInResponse xmlns:u="http://ktlite.local/user/v1_1">
          <u:pak>key</u:pak>
          <u:loctag/>
          <u:endpointBehavior><u:publicChat>1</u:publicChat></u:endpointBehavior>
          <u:authToken>token</u:authToken>
        </u:LogInResponse>
      </e:Body>
    </e:Envelope>)";
  const auto read = xml::parse<Envelope>(text + '\0' + "rest of a buffer");
  ASSERT_TRUE(read);
  const ZarPortalUserProtocolLogInResponse expected{
      .pak = "key", .loctag = "", .endpointBehavior = {{.publicChat = 1}}, .authToken = "token"};
  const auto* response = read->Body.message.get<ZarPortalUserProtocolLogInResponse>();
  ASSERT_TRUE(response);
  EXPECT_TRUE(*response == expected) << xml::write(*response);
  EXPECT_FALSE(read->Body.message.get<ZarPortalCACProtocolLogInResponse>());
}

TEST(Envelope, TellsTheKindOfItsMessageByNameAndNamespace) {
  constexpr std::uint32_t kRefused = 0;
  const struct {
    const char *name, *xmlns;
    std::uint32_t kind;
  } cases[] = {
      {"LogInRequest", kCard, 2},
      {"CACLoginRequest", kCard, 5},
      {"LogInTypeRequest", kGeneral, 7},
      {"disconnectConferenceAllRequest", kUser, 33},
      {"LogInRequest", kUser, 64},
      {"CreateTestcallRoomRequest", kUser, 116},
      {"GetPortalVersionResponse", kGuest, 120},
      {"GetPortalVersionResponse", kUser, 160},
      {"LogInResponse", "", 174},
      {"DeleteScheduledRoomResponse", kUser, 223},
      {"CACLoginResponse", kCard, 229},
      {"Fault", "urn:any", 232},
      {"LogInRequest", kGuest, kRefused},
      {"DisconnectConferenceAllRequest", kUser, kRefused},
      {"Entity", kUser, kRefused},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(element(one.name, one.xmlns));
    const auto read = xml::parse<Envelope>(envelope(element(one.name, one.xmlns)));
    ASSERT_EQ(read.has_value(), one.kind != kRefused);
    if (read) {
      EXPECT_EQ(xml::chosenNumber(read->Body), one.kind);
    }
  }
}

TEST(Envelope, TellsTheKindOfAFault) {
  const std::pair<std::string, std::uint32_t> cases[] = {{"InvalidArgumentFault", 2},
                                                         {"WrongPINFault", 4},
                                                         {"ConferenceLockedFault", 5},
                                                         {"ResourceNotAvailableFault", 7},
                                                         {"TestcallRoomCreationFault", 25}};
  for (const auto& [name, kind] : cases) {
    // A portal writes the members of a fault in no namespace.
    const auto read = xml::parse<Envelope>(
        R"(<e:Envelope xmlns:e="http://schemas.xmlsoap.org/soap/envelope/"><e:Body><e:Fault>)"
        "<faultcode>e:Server</faultcode><faultstring>No</faultstring><detail>" +
        element(name, kUser, "<ErrorMessage>no</ErrorMessage>") + "</detail></e:Fault></e:Body></e:Envelope>");
    ASSERT_TRUE(read) << name;
    const auto* fault = read->Body.message.get<ZarPortalSoapFaultType>();
    ASSERT_TRUE(fault && fault->detail) << name;
    EXPECT_EQ(fault->faultstring, "No");
    EXPECT_EQ(xml::chosenNumber(*fault->detail), kind);
  }
  // The other services number their faults differently.
  ZarPortalGuestProtocolErrorMessageDetail guest;
  guest.fault.emplace<ZarPortalGuestProtocolErrorMessageDetail::kTestcallRoomCreationFault>();
  EXPECT_EQ(xml::chosenNumber(guest), 22u);
}

TEST(Envelope, IsRefusedForAnElementThatHasNoPlace) {
  for (const std::string& message : {
           element("PortalPrefixResponse", kUser, "<portalPrefix/><new/>"),
           element("GetPortalVersionResponse", kUser, "<portalVersion><major/></portalVersion>"),
           element("LinkEndpointResponse", kCard, "<Entity><new/></Entity>"),
       })
    EXPECT_FALSE(xml::parse<Envelope>(envelope(message))) << message;
}

/// What parser and record take from the heap once the whole message has been read.
std::size_t heapFor(const std::string& message) {
  const auto inUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const std::string text = "<Envelope><Body>" + message;
  const std::size_t before = inUse();
  xml::StreamParser<Envelope> parser([](Envelope&&) {});
  EXPECT_TRUE(parser.feed(text, false));
  return inUse() - before;
}

TEST(Envelope, TakesMemoryForWhatItHoldsNotForWhatItCouldHold) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "a sanitizer has a heap of its own";
#endif
  constexpr std::size_t kForAnyDocument = 16 << 10;  // nearly all of it is expat's
  EXPECT_LT(heapFor(element("LockRoomResponse", kUser, "<OK>OK</OK>")), kForAnyDocument);

  for (const int count : {100, 10'000}) {
    std::string entities;
    for (int i = 0; i < count; ++i)
      entities +=
          "<Entity><entityID>1000</entityID><EntityType>Member</EntityType><displayName>Somebody with a name"
          "</displayName><extension>5551234</extension><emailAddress>somebody@example.org</emailAddress></Entity>";
    EXPECT_LT(heapFor(element("SearchResponse", kUser, entities)), kForAnyDocument + 10 * entities.size());
  }
}

}  // namespace
