// The portal session's rules, without a portal.
#include <gmock/gmock.h>

#include "base/bytes/base64.h"
#include "zar/networkservice/restlogin.h"
#include "zar/portal/bindanswer.h"
#include "zar/portal/loginanswer.h"
#include "zar/portal/route.h"
#include "zar/portal/user.xsd.h"

namespace {

using Kind = ZarPortalLogInKind;
using testing::ElementsAre;
using testing::IsSupersetOf;

TEST(Rules, AVersionSaysWhatThePortalCan) {
  const std::tuple<const char*, Kind, const char*> cases[] = {
      {"p-3.3.99(1)", Kind::Password, "0000000"}, {"p-3.4.4(1)", Kind::Password, "1000000"},
      {"p-3.4.4(1)", Kind::Saml, "0000000"},      {"p-3.4.5(1)", Kind::Saml, "1100000"},
      {"p-3.4.7(1)", Kind::Guest, "1111000"},     {"p-3.4.8(1)", Kind::Password, "1111100"},
      {"p-3.4.10(1)", Kind::Password, "1111110"}, {"p-3.4.13(1)", Kind::Password, "1111111"},
      {"p-3.4.13(1)", Kind::Saml, "1111011"},     {"p-4.0.0(1)", Kind::Password, "1111101"},
      {"p-3.4.13", Kind::Password, "0000000"},    {")", Kind::Password, "0000000"}};
  for (const auto& [version, kind, expected] : cases) {
    const auto can = ZarPortalVersionRead(version, kind);
    std::string flags;
    for (const bool flag : {can.isSupported, can.tenantCapabilities, can.endpointBehavior, can.htmlInviteContent,
                            can.authToken, can.featureAdditionalInfo, can.extData})
      flags += '0' + flag;
    EXPECT_EQ(flags, expected) << version;
  }
}

TEST(Rules, ReadAddresses) {
  using Manager = ZarPortalManagerAddress;
  const std::pair<const char*, std::optional<Manager>> managers[] = {
      {"vm1@h:1;transport=TLS&vpTLS=true", Manager{"vm1", "h:1", true, true}},
      {"h:1;transport=tls", Manager{{}, "h:1", true, false}},
      {"h:1", Manager{{}, "h:1"}},
      {"h:1;transport=TCP", Manager{{}, "h:1", false, false}},
      {"h:1;x&y=yes", Manager{{}, "h:1", {}, false}},
      {"vm1@;transport=TLS", {}}};
  for (const auto& [text, expected] : managers) EXPECT_EQ(ZarPortalManagerAddressRead(text), expected) << text;
  for (const char* text : {"[vm@h:1;a=b]", "[vm@h:1]"})
    EXPECT_EQ(ZarPortalGatewayConnectRead(text), (Manager{"vm", "h:1"}));
  EXPECT_FALSE(ZarPortalGatewayConnectRead("[h:1]"));

  const std::pair<const char*, ZarPortalRelayAddress> relays[] = {
      {"h:8443;x", {"h", 8443}}, {"192.0.2.7", {"", 443}}, {"h:0", {"h", 443}}};
  for (const auto& [text, expected] : relays) EXPECT_EQ(ZarPortalRelayAddressRead(text), expected) << text;
}

TEST(Rules, ReadRouterInformationUpTo511Bytes) {
  std::string text =
      "<inviterEntityID>6</inviterEntityID><minMediaPort>1</"
      "minMediaPort><maxMediaPort>2<vrProxyConfig>x<conferenceId>4<recurring>5";
  text.resize(511, ' ');
  EXPECT_EQ(ZarPortalRouterInfoRead(text), (ZarPortalRouterInfo{1, 2, true, 4, 5, 6}));
  EXPECT_EQ(ZarPortalRouterInfoRead(text + ' '), (ZarPortalRouterInfo{50000, 65535}));
  EXPECT_EQ(ZarPortalRouterInfoRead("<minMediaPort></minMediaPort><vrProxyConfig>AUTO<"), ZarPortalRouterInfo());
}

TEST(Rules, ChooseTheRoute) {
  using enum ZarPortalRouteType;
  using enum ZarPortalRouteQuestion;
  const std::pair<ZarPortalRouteFacts, std::variant<ZarPortalRouteType, ZarPortalRouteQuestion>> cases[] = {
      {{true}, WebProxyForManager},
      {{false, false}, Direct},
      {{false, true}, WebProxy},
      {{true, false}, DirectTest},
      {{true, false, true, true}, Direct},
      {{true, false, {}, false}, WebProxyForRelay},
      {{true, false, false, false}, ReravEdaza},
      {{true, false, true, false}, WebProxyAndReravEdaza},
      {{true, true}, WebProxyForRelay},
      {{true, true, false}, ReravEdaza},
      {{true, true, true}, WebProxyAndReravEdaza}};
  for (int row = 0; const auto& [facts, expected] : cases) EXPECT_EQ(ZarPortalRouteToManager(facts), expected) << row++;
}

TEST(Rules, CountOnlyAddressesThatLeadSomewhere) {
  using enum ZarNetworkInterfaceType;
  const std::vector<ZarNetworkInterface> all = {{"lo", Loopback, "127.0.0.1", false, true, {0, 0}},
                                                {"t", Tunneled, "2001:db8::1", true, true},
                                                {"a", Wired, "169.254.0.1", false, true, {0x00, 0x1A, 0x2B, 3, 4, 5}},
                                                {"a", Wired, "febf::1", true, true},
                                                {"b", WiFi, "192.0.2.1", false, false}};
  EXPECT_THAT(ZarPortalValidAddresses(all, false), ElementsAre("2001:db8::1"));
  EXPECT_THAT(ZarPortalValidAddresses(all, true), ElementsAre("127.0.0.1", "2001:db8::1"));
  EXPECT_EQ(ZarPortalEndpointIdMake(all, 1099), "01A2B345-3E8");
}

TEST(Rules, LateEventsDoNotUndoAState) {
  using enum ZarPortalSessionState;
  using Event = ZarPortalSessionEvent;
  for (int event = 0; event <= static_cast<int>(Event::Closed); ++event)
    EXPECT_FALSE(ZarPortalSessionStepOn(Closing, Event(event))) << event;
  for (const auto& [state, event] : {std::pair{Active, Event::JoinAccepted},
                                     {InConference, Event::Bound},
                                     {InConference, Event::LinkLost},
                                     {InConference, Event::LinkUp},
                                     {Idle, Event::NetworkLost},
                                     {Idle, Event::Bound},
                                     {Connecting, Event::Left}}) {
    EXPECT_FALSE(ZarPortalSessionStepOn(state, event)) << static_cast<int>(event);
  }
}

TEST(Rules, AnswerAChallenge) {
  // By Python's hmac module.
  EXPECT_EQ(ZarPortalSessionMakeChallengeResponse(std::string(35, 'c'), "key"),
            "3f0f4b54caea81df448e96c44a01d6a9328141c532b568b4eabc35a400da68a0835ba9");
}

TEST(LoginAnswers, OfTheUserServiceStopAtTheFirstMissingLimit) {
  const auto answer = ZarPortalLoginAnswerRead(ZarPortalUserProtocolLogInResponse{
      .maximumPINLength = 12,
      .minMediaPort = 1,
      .endpointBehavior = {{.windowSizeWidth = 640, .publicChat = 1, .topIframeUrl = "u"}}});
  const auto& all = answer.value().capabilities;
  EXPECT_THAT(all, IsSupersetOf(ZarProperties{{"MaximumPinLength", "12"},
                                              {"EndpointBehavior\\.WindowSizeWidth", "640"},
                                              {"EndpointBehavior\\.PublicChat", "1"},
                                              {"EndpointBehavior\\.LeftPanel", "0"},
                                              {"EndpointBehavior\\.TopIframeUrl", "u"}}));
  EXPECT_FALSE(all.contains("MinMediaPort") || all.contains("EndpointBehavior\\.WindowSizeHeight") ||
               answer->authToken);
}

TEST(LoginAnswers, InJson) {
  EXPECT_EQ(ZarRestLoginEncode({.clientType = "W",
                                .returnPortalVersion = false,
                                .returnServiceAddress = false,
                                .returnPairingAttribute = false}),
            R"({"loginRequest":{"ClientType":"W","returnAuthToken":"true","returnUserRole":"true"}})");
  EXPECT_FALSE(ZarRestLoginDecode(R"({"status":true})"));
  const auto rest = ZarPortalLoginAnswerRead(
      ZarRestLoginDecode(R"({"status":"success","data":{"loginResponse":{"vmaddress":"h:1","pak2":"k",
      "minMediaPort":"1","maxMediaPort":5000,"endpointBehavior":{"label":"L","lockUserName":1,"preIframeUrl":7}}}})")
          .value());
  EXPECT_THAT(rest.capabilities, IsSupersetOf(ZarProperties{{"MaxMediaPort", "5000"},
                                                            {"EndpointBehavior\\.Label", "L"},
                                                            {"EndpointBehavior\\.LockUserName", "1"},
                                                            {"EndpointBehavior\\.WindowSizeHeight", "0"}}));
  EXPECT_FALSE(rest.capabilities.contains("MinMediaPort") ||
               rest.capabilities.contains("EndpointBehavior\\.PreIframeUrl"));

  const auto saml = [](std::string_view json) { return ZarPortalSamlKeyRead(ZarBase64Encode(ZarAsBytes(json))); };
  const auto key =
      saml(
          R"({"username":"u","vmAddr":"m@h:1;t=TLS","accessKey":"k","tlsProxy":"true","proxyAddr":"r:2","minPinLen":3,"vrProxyConfig":"AUTO"})")
          .value();
  EXPECT_EQ(std::tuple(*key.userName, *key.accessKey, *key.manager, *key.relay),
            std::tuple("u", "k", ZarPortalManagerAddress{"m", "h:1", true, true}, ZarPortalRelayAddress{"r", 2}));
  EXPECT_EQ(key.capabilities, (ZarProperties{{"MinimumPinLength", "3"}, {"DuzevArazovProxyConfig", "AUTO"}}));
  EXPECT_FALSE(saml(R"({"username":"u","vmAddr":"h:1"})"));

  EXPECT_EQ(ZarPortalAccessTokenWrite({"u\"", true, "e", "t", "p"}),
            R"({"username":"u\"","reusable":true,"endpointId":"e","authToken":"t","portal":"p"})");
}

TEST(Entities, TakeEachMemberToItsPlace) {
  using Record = ZarPortalUserProtocolEntity;
  using Entity = ZarPortalEntity;
  const Record record{.entityID = "1",
                      .participantID = "2",
                      .EntityType = ZarPortalUserProtocolEntityType::Room,
                      .ownerID = "3",
                      .displayName = "4",
                      .extension = "5",
                      .emailAddress = "6",
                      .tenant = "7",
                      .description = "8",
                      .MemberStatus = ZarPortalUserProtocolMemberStatus::Busy,
                      .MemberMode = ZarPortalUserProtocolMemberMode::Away,
                      .RoomStatus = ZarPortalUserProtocolRoomStatus::Occupied,
                      .RoomMode = {{.roomURL = "9", .hasPIN = true, .roomPIN = "10"}},
                      .phone1 = "11",
                      .phone2 = "12",
                      .phone3 = "13",
                      .department = "14",
                      .title = "15"};
  const Entity entity{.entityId = "1",
                      .participantId = "2",
                      .entityType = ZarPortalEntityType::Room,
                      .ownerId = "3",
                      .displayName = "4",
                      .extension = "5",
                      .emailAddress = "6",
                      .tenant = "7",
                      .description = "8",
                      .memberStatus = ZarPortalMemberStatus::Busy,
                      .memberMode = ZarPortalMemberMode::Away,
                      .roomStatus = ZarPortalRoomStatus::Occupied,
                      .hasRoomUrl = true,
                      .roomUrl = "9",
                      .isLocked = false,
                      .hasPin = true,
                      .roomPin = "10",
                      .title = "15",
                      .department = "14",
                      .phone1 = "11",
                      .phone2 = "12",
                      .phone3 = "13"};
  const std::pair<std::optional<bool> Record::*, bool Entity::*> flags[] = {
      {&Record::canCallDirect, &Entity::canCallDirect},
      {&Record::canJoinMeeting, &Entity::canJoinMeeting},
      {&Record::canRecordMeeting, &Entity::canRecordMeeting},
      {&Record::canControl, &Entity::canControl},
      {&Record::isInMyContacts, &Entity::isInMyContacts},
      {&Record::audio, &Entity::audio},
      {&Record::video, &Entity::video},
      {&Record::appshare, &Entity::appshare}};
  for (int row = 0; const auto& [from, to] : flags) {
    auto given = record;
    auto expected = entity;
    given.*from = expected.*to = true;
    EXPECT_TRUE(ZarPortalEntityConstructFrom(given) == expected) << row++;
  }
}

TEST(Entities, AreMadeFromTheNameOfTheirType) {
  using enum ZarPortalEntityType;
  for (const auto& [name, type] : {std::pair("legacy", Legacy), {"room", Room}, {"Room", Member}, {"", Member}}) {
    const ZarPortalEntity expected{.entityId = "7",
                                   .entityType = type,
                                   .displayName = "Hall",
                                   .extension = "123",
                                   .roomStatus = ZarPortalRoomStatus::Empty,
                                   .isLocked = false};
    EXPECT_TRUE(ZarPortalEntityConstructFromTypeName("7", name, "123", "Hall") == expected) << name;
  }
}

TEST(Entities, WithoutARoomModeAreLockedAndTellTheirThumbnailsTime) {
  const std::pair<const char*, std::int64_t> times[] = {{"1970-01-02T00:00:01Z", 86'401'000'000'000},
                                                        {"1970-01-01T02:00:00.25+01:30", 1'800'250'000'000},
                                                        {"1970-02-30T00:00:00", 0},
                                                        {"soon", 0}};
  for (const auto& [text, time] : times) {
    const auto entity = ZarPortalEntityConstructFrom(ZarPortalUserProtocolEntityDetails{.thumbnailUpdateTime = text});
    EXPECT_EQ(entity.thumbnailUpdateTime, time) << text;
    EXPECT_TRUE(entity.isLocked && entity.thumbnail.empty());
  }
  const auto room = ZarPortalEntityConstructFrom(ZarPortalUserProtocolEntity{.RoomMode = {{.roomPIN = "stale"}}});
  EXPECT_TRUE(!room.isLocked && room.roomPin.empty());
}

}  // namespace
