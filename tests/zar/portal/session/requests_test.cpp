#include "zar/portal/requests.h"

#include <libxml/xmlschemas.h>

#include <regex>

#include "tests/zar/portal/session/fixture.h"

#define USER(name) ZarPortalUserProtocol##name##Request

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct Requests : PortalTest {
  /// The status, once the request is through.
  template <class Request>
  int ask(Request request) {
    return complete([&](auto done) { return ZarPortalSessionPost(*session, request, done); });
  }
  int complete(auto post) {
    const auto nth = heard->lines("done").size() + 1;
    if (!post([done = noting("done")](Status status, const auto&...) { done(status); })) return 0;
    return std::atoi(heard->await("done", nth).c_str() + 5);
  }
  /// What stands inside the message's element.
  std::string sent(const std::string& action) const {
    const auto body = last(action).body;
    const auto begin = body.find('>', body.find("<Body>") + 6) + 1, end = body.rfind("</", body.find("</Body>") - 1);
    return end > begin ? body.substr(begin, end - begin) : "";
  }
  void expectAllValid() const {
    const std::unique_ptr<xmlSchemaParserCtxt, decltype(&xmlSchemaFreeParserCtxt)> parser(
        xmlSchemaNewParserCtxt(KTLITE_SOURCE_ROOT "/zar/portal/soap.xsd"), xmlSchemaFreeParserCtxt);
    const std::unique_ptr<xmlSchema, decltype(&xmlSchemaFree)> schema(xmlSchemaParse(parser.get()), xmlSchemaFree);
    ASSERT_TRUE(schema);
    const std::unique_ptr<xmlSchemaValidCtxt, decltype(&xmlSchemaFreeValidCtxt)> validator(
        xmlSchemaNewValidCtxt(schema.get()), xmlSchemaFreeValidCtxt);
    for (const auto& request : portal.requests()) {
      const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
          xmlReadDoc(BAD_CAST request.body.c_str(), nullptr, nullptr, 0), xmlFreeDoc);
      EXPECT_EQ(xmlSchemaValidateDoc(validator.get(), document.get()), 0) << request.body;
    }
  }
};

#define EXPECT_OK(call, ...) \
  EXPECT_EQ(complete([&](auto done) { return call(*session, __VA_ARGS__ __VA_OPT__(, ) done); }), 200)

TEST_F(Requests, EveryRowRoundTripsAndIsValid) {
  const auto bob = portal.addAccount({.name = "bob"});
  portal.change([](auto& conduct) { conduct.recorders = {"100", "999", "200"}; });
  settings.clientInfo = {
      {"ApplicationName", "App"}, {"extData", "x"}, {"extDataType", "1"}, {"conferenceReferenceNumber", "R"}};
  settings.endpointFeatures = {{"A", "Enable"}, {"B", "enable"}};
  signIn();
  enter();
  const auto seat = portal.seats(room).at(0).participantId;
  const auto all = [&](auto... requests) { ([&] { EXPECT_EQ(ask(requests), 200) << requests.xmlType.name; }(), ...); };
  all(USER(StartLectureMode){room}, USER(SetPresenter){room, seat}, USER(RemovePresenter){room, seat},
      USER(StopLectureMode){room}, USER(DismissRaisedHand){room, seat}, USER(DismissAllRaisedHand){room},
      USER(MuteAudio){room, seat, ""}, USER(MuteAudioLocal){room, seat}, USER(UnmuteAudio){room, seat, "7"},
      USER(MuteAudioServerAll){room, true}, USER(MuteAudioClientAll){room}, USER(StopVideo){room, seat},
      USER(MuteVideoLocal){room, seat}, USER(StartVideo){room, seat}, USER(MuteVideoServerAll){room, false},
      USER(MuteVideoClientAll){room}, USER(GetConferenceID){}, USER(CancelOutboundCall){room, bob},
      USER(CreateScheduledRoom){0, true}, USER(CreateRoomPIN){room, "1"}, USER(CreateRoomURL){room},
      USER(CreateWebcastPIN){room, "2"}, USER(CreateWebcastURL){room}, USER(CreateModeratorPIN){room, "3"},
      USER(CreateModeratorURL){room}, USER(RemoveRoomPIN){room}, USER(RemoveRoomURL){room},
      USER(RemoveWebcastPIN){room}, USER(RemoveWebcastURL){room}, USER(RemoveModeratorPIN){room},
      USER(RemoveModeratorURL){room}, USER(LockRoom){room}, USER(UnlockRoom){room},
      USER(GetModeratorURLWithToken){room}, USER(GetInviteContent){room, true}, USER(StartRecording){room, "", true},
      USER(PauseRecording){room, 7}, USER(ResumeRecording){room, 7}, USER(StopRecording){room, 7},
      USER(GetRecordingProfiles){}, USER(UpdatePassword){"new"}, USER(AddToMyContacts){bob},
      USER(RemoveFromMyContacts){bob}, USER(LogoutAllOtherSessions){});
  EXPECT_OK(ZarPortalSessionSetHandRaised, true);
  EXPECT_OK(ZarPortalSessionSetHandRaised, false);
  EXPECT_OK(ZarPortalSessionSearch, "a", ZarPortalEntityType::Room, {1, 2});
  EXPECT_OK(ZarPortalSessionSearchMyContacts, "", std::nullopt, {0, 200});
  EXPECT_OK(ZarPortalSessionSearchMembers, "a@", ZarPortalMemberFilter::ByEmail, {3, 4});
  EXPECT_OK(ZarPortalSessionSearchRooms, "A", ZarPortalRoomFilter::ByOwnerName, {5, 6});
  EXPECT_OK(ZarPortalSessionGetEntityDetails, {.entityId = bob}, false);
  EXPECT_OK(ZarPortalSessionGetEntityDetails, {.entityId = bob}, true);
  EXPECT_OK(ZarPortalSessionGetEntityByRoomKey, "room-key");
  EXPECT_OK(ZarPortalSessionGetRooms, ann);
  EXPECT_OK(ZarPortalSessionGetOwnRooms);
  EXPECT_OK(ZarPortalSessionRefresh, ZarPortalKnowledge::Version);
  EXPECT_OK(ZarPortalSessionGetRoomParticipants, room);
  EXPECT_OK(ZarPortalSessionGetLectureModeParticipants, room, "", {}, "");
  EXPECT_OK(ZarPortalSessionInviteToConference, room, "User_" + ann, "");
  EXPECT_OK(ZarPortalSessionCreatePublicRoom, "new");
  EXPECT_OK(ZarPortalSessionCreateTestCallRoom);
  all(USER(LeaveConference){room, seat}, USER(DisconnectConferenceAll){room}, USER(DeleteRoom){room});
  EXPECT_EQ(
      complete([&](auto done) { return ZarPortalSessionMakeCall(*session, {.entityId = ann}, done) == Status::Ok; }),
      200);
  expectAllValid();

  EXPECT_EQ(
      last("lockRoom").body,
      R"(<?xml version="1.0" encoding="UTF-8"?><Envelope xmlns="http://schemas.xmlsoap.org/soap/envelope/"><Body>)"
      R"(<LockRoomRequest xmlns="http://ktlite.local/user/v1_1"><roomID>102</roomID></LockRoomRequest></Body></Envelope>)");
  EXPECT_EQ(last("lockRoom").header("user-agent"), "App");
  const std::string conference = "<conferenceID>102</conferenceID>",
                    participant = "<participantID>" + seat + "</participantID>";
  const std::pair<const char*, std::string> literals[] = {
      {"logIn",
       "<ClientType>W</ClientType><returnEndpointBehavior>true</returnEndpointBehavior><returnAuthToken>true</"
       "returnAuthToken>"},
      {"linkEndpoint",
       "<EID>endpoint-1</EID><clientType>W</clientType><applicationName>App</applicationName><pak2>true</pak2>"},
      {"setEndpointDetails",
       "<EID>endpoint-1</EID><EndpointFeature><feature>A</feature><enable>true</enable></"
       "EndpointFeature><EndpointFeature><feature>B</feature><enable>false</enable></"
       "EndpointFeature><applicationName>App</applicationName><extData>x</extData><extDataType>1</extDataType>"},
      {"joinConference",
       conference + "<referenceNumber>R</referenceNumber><extData>x</extData><extDataType>1</extDataType>"},
      {"muteAudio", conference + participant},
      {"unmuteAudio", conference + participant + "<moderatorPIN>7</moderatorPIN>"},
      {"setPresenter", conference + participant + "<moderatorPIN></moderatorPIN>"},
      {"inviteToConference", conference + "<entityID>101</entityID><moderatorPIN></moderatorPIN>"},
      {"createScheduledRoom",
       "<recurring>0</recurring><setPIN>true</setPIN><returnHtmlContent>true</returnHtmlContent>"},
      {"startRecording", conference + "<recorderPrefix>999</recorderPrefix><webcast>true</webcast>"},
      {"search", "<Filter><start>1</start><limit>2</limit><EntityType>Room</EntityType><query>a</query></Filter>"},
      {"getOwnRoom", "<Filter><start>0</start><limit>1000000</limit><EntityType>Room</EntityType></Filter>"},
      {"searchMembers",
       "<query>a@</query><queryField>email</queryField><memberType>Member</memberType><start>3</start><limit>4</"
       "limit>"},
      {"searchRooms",
       "<query>A</query><queryField>ownerName</queryField><roomType>Personal|Legacy</roomType><start>5</"
       "start><limit>6</limit>"},
      {"getLectureModeParticipants", conference + "<Filter><start>0</start><limit>20</limit><query></query></Filter>"},
  };
  for (const auto& [action, content] : literals) EXPECT_EQ(sent(action), content) << action;
}

TEST_F(Requests, WhatALoginLearnsIsAskedForAnew) {
  const auto bob = portal.addAccount({.name = "bob"});
  portal.addRoom({.name = "retro", .ownerId = bob});
  signIn();
  ZarPortalSessionGetOwnRooms(*session, [&](Status, const auto& list) {
    for (const auto& one : list.entities) heard->note("room " + one.displayName);
  });
  const auto banners = countOf("getLoginAndWelcomeBanner");
  EXPECT_OK(ZarPortalSessionRefresh, ZarPortalKnowledge::Banners);
  EXPECT_EQ(countOf("getLoginAndWelcomeBanner"), banners);
  EXPECT_THAT(heard->lines("room"), ElementsAre("room standup"));

  portal.change([](auto& conduct) { conduct.features = {{"WelcomeBanner", true}, {"VP9", true}}; });
  EXPECT_OK(ZarPortalSessionRefresh, ZarPortalKnowledge::Features);
  EXPECT_OK(ZarPortalSessionRefresh, ZarPortalKnowledge::Banners);
  EXPECT_EQ(countOf("getLoginAndWelcomeBanner"), banners + 1);
  ASSERT_TRUE(ZarPortalSessionReadTenantCapabilities(
      *session, [diary = heard](const ZarProperties& all) { diary->note("VP9 " + all.at("VP9")); }));
  EXPECT_EQ(heard->await("VP9"), "VP9 enabled");
  EXPECT_FALSE(ZarPortalSessionIsFeatureEnabled(*session, "SDK220"));
}

TEST_F(Requests, AGuestHasTheRoomOfTheLoginAndLittleElse) {
  portal.changeRoom(room, [](auto& own) { own.pin = "12"; });
  signIn({Kind::Guest, "Gil", "room-key"});
  EXPECT_EQ(ask(USER(LockRoom){room}), 1009);
  EXPECT_EQ(complete([&](auto done) { return ZarPortalSessionGetEntityByRoomKey(*session, "other", done); }), 1006);
  ZarPortalSessionGetEntityByRoomKey(*session, "room-key", [&](Status, const auto& list) {
    heard->note("room " + list.entities.at(0).displayName + numberOf(list.entities.at(0).hasPin) +
                numberOf(list.entities.at(0).isLocked));
  });
  EXPECT_EQ(heard->await("room"), "room standup10");
  EXPECT_EQ(actions().back(), "setEndpointDetails");

  startJoin("21");
  EXPECT_EQ(heard->await("joined"), "joined 1015");
  startJoin("12");
  EXPECT_EQ(heard->await("router"), "router 0");
  EXPECT_OK(ZarPortalSessionSetHandRaised, true);
  EXPECT_TRUE(portal.seats(room).at(0).isHandRaised);
  EXPECT_OK(ZarPortalSessionSetHandRaised, false);
  EXPECT_OK(ZarPortalSessionCreateTestCallRoom);
  expectAllValid();
}

TEST_F(Requests, AGuestsRoomHasAnIdThoughThePortalDoesNotNameIt) {
  portal.script("logInAsGuest", [](const auto&, const auto& own) {
    auto answer = own();
    answer.body = std::regex_replace(answer.body, std::regex("<room(Display)?Name>[^<]*</room(Display)?Name>"), "");
    return answer;
  });
  signIn({Kind::Guest, "Gil", "room-key"});
  ZarPortalSessionGetEntityByRoomKey(*session, "room-key", [&](Status, const auto& list) {
    heard->note(list.entities.at(0).entityId.empty() ? "room without an id" : "room with an id");
  });
  EXPECT_EQ(heard->await("room"), "room with an id");
}

TEST_F(Requests, EveryFaultGivesItsCode) {
  signIn();
  const auto codeOf = [&](const char* kind, const char* text) {
    answer("lockRoom", ConferencePortal::fault(kind, text));
    return ask(USER(LockRoom){room});
  };
  const std::pair<const char*, int> kinds[] = {{"WrongPINFault", 1015},
                                               {"ConferenceLockedFault", 1016},
                                               {"ResourceNotAvailableFault", 1018},
                                               {"AccessRestrictedFault", 1019},
                                               {"InvalidModeratorPINFormatFault", 1020},
                                               {"ControlMeetingFault", 1021},
                                               {"ScheduledRoomCreationFault", 1022},
                                               {"EndpointNotBoundFault", 1023},
                                               {"InPointToPointCallFault", 1024},
                                               {"PrefixNotConfiguredException", 1025},
                                               {"FeatureNotAvailableFault", 1026},
                                               {"RavidOridozNotAvailableFault", 1027},
                                               {"PrefixNotConfiguredFault", 1028}};
  for (const auto& [kind, code] : kinds) EXPECT_EQ(codeOf(kind, "Room is full"), code) << kind;
  for (const auto& [kind, code] : {std::pair{"GeneralFault", 1029},
                                   {"InvalidArgumentFault", 1030},
                                   {"RoomNotFoundFault", 1013},
                                   {"NewFault", 1013}}) {
    EXPECT_EQ(codeOf(kind, "room is full"), code) << kind;
    EXPECT_EQ(codeOf(kind, "The Room is full."), 1041) << kind;
  }
  const std::pair<const char*, int> strings[] = {{"WrongPinFault", 1015},
                                                 {"GeneralFault: Wrong PIN", 1015},
                                                 {"Conference is Locked", 1016},
                                                 {"GeneralFault: Room is full", 1029},
                                                 {"Operation not found", 1031},
                                                 {"InvalidArgumentFault", 1030},
                                                 {"Extension is invalid", 1032},
                                                 {"You are not an owner of room 1", 1043},
                                                 {"Unexpected subelement", 1033},
                                                 {"RoomDisabledFault", 1034},
                                                 {"Room is disabled", 1034},
                                                 {"Room for the roomKey k is disabled", 1034},
                                                 {"Room for the roomKey k", 1013},
                                                 {"The endpoint reference (EPR) for the operation not found", 1035},
                                                 {"Failed to place Direct Call", 1036},
                                                 {"UserNotFoundFaultException", 1037},
                                                 {"User not found", 1037},
                                                 {"Invalid User", 1037},
                                                 {"Federation not allowed for this tenant", 1038},
                                                 {"All Lines in use", 1039},
                                                 {"All Ports in use, please try later", 1039},
                                                 {"EndpointNotBoundFault", 1040},
                                                 {"Endpoint not bound to the user requesting the operation", 1040},
                                                 {"Room capacity has been reached", 1041},
                                                 {"invalid.room", 1042},
                                                 {"invalid room", 1042},
                                                 {"Invalid room", 1042},
                                                 {"Conference ID is invalid", 1042},
                                                 {"Room exist for name = n", 1007},
                                                 {"Display name already exists.", 1007},
                                                 {"Room not found for roomKey = k", 1045},
                                                 {"as per the limit", 1048},
                                                 {"not allowed to create", 1049},
                                                 {"Failed to Invite", 1053},
                                                 {"invited member is not Online", 1054},
                                                 {"Invalid Member", 1054}};
  for (const auto& [text, code] : strings) EXPECT_EQ(codeOf("RoomNotFoundFault", text), code) << text;
  for (const auto& [kind, text, code] :
       {std::tuple{"WrongPinFault", "Falsche PIN", 1015}, {"AccessRestrictedFault", "Room is disabled", 1034}}) {
    answer("lockRoom", ConferencePortal::fault(kind, text, true));  // as a guest gets it
    EXPECT_EQ(ask(USER(LockRoom){room}), code) << text;
  }

  // Other servers write entries of their own beside the portal's.
  for (const std::string detail : {"<WrongPINFault/><a:hostname xmlns:a='urn:a'>h</a:hostname>",
                                   "<exceptionName>E</exceptionName><WrongPINFault><code>4</code></WrongPINFault>"}) {
    answer("lockRoom", {.status = 500,
                        .body = "<Envelope><Body><Fault><faultcode/><faultstring/><detail>" + detail +
                                "</detail></Fault></Body></Envelope>"});
    EXPECT_EQ(ask(USER(LockRoom){room}), 1015) << detail;
  }

  for (const loopback::Answer& unreadable : {loopback::Answer{.status = 500, .body = "<html/>"},
                                             {.body = "<Envelope><Body><UnlockRoomResponse/></Body></Envelope>"}}) {
    answer("lockRoom", unreadable);
    EXPECT_EQ(ask(USER(LockRoom){room}), 1011);
  }
  for (const auto& [text, code] : {std::pair{"Room is full", 1041}, {"No", 1011}}) {
    const auto fault =
        "<Envelope><Body><Fault><faultstring>" + std::string(text) + "</faultstring></Fault></Body></Envelope>";
    answer("lockRoom", {.status = 500, .body = fault});  // without a detail
    EXPECT_EQ(ask(USER(LockRoom){room}), code) << text;
  }
  EXPECT_EQ(ask(USER(GetConferenceID){}), 1011);  // in none
  EXPECT_EQ(
      complete([&](auto done) { return ZarPortalSessionGetEntityDetails(*session, {.entityId = "7"}, false, done); }),
      1008);
  EXPECT_EQ(complete([&](auto done) { return ZarPortalSessionInviteToConference(*session, room, "User_", "", done); }),
            1010);
}

TEST_F(Requests, WhatMustNotHappenTwiceIsNotSentAgainWhenAKeptConnectionBreaks) {
  const auto bob = portal.addAccount({.name = "bob"});
  signIn();
  const auto breakAfter = [&](const std::string& action) {
    portal.script(action, [](const auto&, const auto& own) -> loopback::Answer {
      own();
      throw std::runtime_error("closes the connection without a byte");
    });
  };
  const auto expectOnce = [&](const std::string& action, auto post) {
    EXPECT_EQ(ask(USER(GetRecordingProfiles){}), 200);  // so that there is a kept connection
    breakAfter(action);
    EXPECT_EQ(complete(post), 1002) << action;
    EXPECT_EQ(countOf(action), 1) << action;
  };
  const auto posting = [&](auto request) {
    return [&, request](auto done) { return ZarPortalSessionPost(*session, request, done); };
  };
  expectOnce("inviteToConference",
             [&](auto done) { return ZarPortalSessionInviteToConference(*session, room, "User_" + bob, "", done); });
  expectOnce("createPublicRoom", [&](auto done) { return ZarPortalSessionCreatePublicRoom(*session, "new", done); });
  expectOnce("createTestCallRoom", [&](auto done) { return ZarPortalSessionCreateTestCallRoom(*session, done); });
  expectOnce("createScheduledRoom", posting(USER(CreateScheduledRoom){0, true}));
  expectOnce("startRecording", posting(USER(StartRecording){room}));
  expectOnce("directCall",
             [&](auto done) { return ZarPortalSessionMakeCall(*session, {.entityId = bob}, done) == Status::Ok; });

  EXPECT_EQ(ask(USER(GetRecordingProfiles){}), 200);
  breakAfter("lockRoom");
  EXPECT_EQ(ask(USER(LockRoom){room}), 1002);
  EXPECT_GT(countOf("lockRoom"), 1);  // sent again: twice does no harm, and the kept connection may have died unnoticed
}

TEST_F(Requests, RefusedCredentialsLogOutWhereTheRowSaysSo) {
  signIn();
  answer("lockRoom", {.status = 401});
  answer("deleteRoom", {.status = 401});
  EXPECT_EQ(ask(USER(LockRoom){room}), 1006);
  hold("unlockRoom");
  ZarPortalSessionPost(*session, USER(UnlockRoom){room});
  ZarPortalSessionPost(*session, USER(DeleteRoom){room});
  ASSERT_TRUE(ZarPortalSessionPost(*session, USER(RemoveRoomPIN){room},
                                   [&](Status status, const auto*) { heard->note("behind " + numberOf(status)); }));
  release();
  EXPECT_EQ(heard->await("lost"), "lost 14");
  EXPECT_EQ(heard->await("behind"), "behind 1010");
  EXPECT_EQ(countOf("removeRoomPIN"), 0);
}

TEST_F(Requests, ThirtyTwoMayWait) {
  signIn();
  hold("lockRoom");
  ZarPortalSessionPost(*session, USER(LockRoom){room});
  ASSERT_TRUE(eventually([&] { return countOf("lockRoom") == 1; }));
  int taken = 0;
  for (int i = 0; i < 40; ++i) taken += ZarPortalSessionPost(*session, USER(UnlockRoom){room});
  EXPECT_EQ(taken, 32);
  EXPECT_EQ(startJoin(), Status::InternalFailure);
  EXPECT_EQ(state(), State::Active);
}

TEST_F(Requests, EndpointDetailsThatCameTooEarlyAreSentAfterTheNextBind) {
  answer("setEndpointDetails", ConferencePortal::fault("EndpointNotBoundFault", ""));
  portal.change([](auto& conduct) { conduct.version = "portal-3.4.6(1)"; });
  settings.clientInfo = {{"extData", "x"}};
  signIn();
  EXPECT_THAT(last("setEndpointDetails").body, Not(HasSubstr("extData")));
  portal.script("setEndpointDetails", {});
  for (std::size_t binds = 2; binds <= 3; ++binds) {
    wakeUp();
    heard->await("connectivity 0", binds);
    settle();
    EXPECT_EQ(countOf("setEndpointDetails"), 2);
  }
}

}  // namespace
}  // namespace test
