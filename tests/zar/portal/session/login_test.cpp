#include <fstream>
#include <future>

#include "base/bytes/base64.h"
#include "base/xml/xml.h"
#include "base/zarlog/log.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/portal/session/fixture.h"
#include "zar/portal/loginanswer.h"
#include "zar/vcap/vcap20.xsd.h"

namespace test {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;
using Bind = ConferencePortal::Conduct::Bind;
using Login = PortalTest;

std::string credentialsIn(const loopback::Request& request) {
  const auto header = request.header("authorization");
  return header.empty() ? "" : std::string(ZarAsText(ZarBase64Decode(header.substr(6)).value()));
}

TEST_F(Login, WithAPasswordEndsBoundOnOneConnection) {
  portal.changeAccount(ann, [](auto& account) { account.type = "OPERATOR"; });
  const StackLog log;
  construct();
  ZarPortalSessionSetLocationTag(*session, "Attic");
  signIn({Kind::Password, "ann@tenant", kPassword});

  EXPECT_THAT(heard->lines(), ElementsAre("connectivity 0", "token ann", "login 200", "settled"));
  EXPECT_THAT(actions(), ElementsAre("getPortalVersion", "logIn", "getPortalFeatures", "getLoginAndWelcomeBanner",
                                     "linkEndpoint", "myAccount", "setEndpointDetails", "getUserAccountType",
                                     "getRecordingProfiles", "getRavidOridozLibrary"));
  EXPECT_EQ(portal.connections(), 1);
  EXPECT_TRUE(portal.isBound(kEndpoint));
  EXPECT_EQ(state(), State::Active);
  EXPECT_EQ(portal.manager().endpoint(kEndpoint)->join.LocationTag, "Attic");
  EXPECT_THAT(log.text(), HasSubstr("Portal location tag Default overridden to Attic"));

  const auto token = ZarPortalAccessTokenRead(heard->token).value();
  EXPECT_EQ(token, (ZarPortalAccessToken{"ann", true, kEndpoint, token.authToken, "https://" + portal.address()}));
  EXPECT_EQ(credentialsIn(last("getPortalVersion")), "");
  EXPECT_EQ(credentialsIn(last("logIn")), "ann:pass-word");
  EXPECT_EQ(credentialsIn(last("getPortalFeatures")), token.authToken);
  EXPECT_EQ(last("logIn").contentType, "text/xml; charset=utf-8");

  EXPECT_THAT(heard->capabilities, IsSupersetOf(ZarProperties{{"MinimumPinLength", "4"},
                                                              {"MaximumPinLength", "12"},
                                                              {"OpusAudio", "enabled"},
                                                              {"VP9", "disabled"},
                                                              {"ScheduledRoom2", "disabled"},
                                                              {"LoginBannerData", "Welcome"},
                                                              {"DSCPSignaling", "24"},
                                                              {"mediaAudio", "46"},
                                                              {"mediaVideo", "34"},
                                                              {"mediaData", "18"},
                                                              {"maxSendBandWidth", "100000000"},
                                                              {"maxRecvBandWidth", "200000000"}}));
  EXPECT_EQ(ZarPortalSessionGetTenantCapabilities(*session), heard->capabilities);
  const auto account = ZarPortalSessionGetAccount(*session);
  EXPECT_EQ(account.myEntity->entityId, ann);
  EXPECT_EQ(account.type, ZarPortalAccountType::Operator);
  EXPECT_EQ(account.replayLibraryUrl, "https://" + portal.address() + "/replay?site=1&token=replay%2B%2Ftoken");
  EXPECT_TRUE(account.isNetworkSecure);
}

TEST(Logins, EveryOtherWayEndsBound) {
  const struct {
    const char* name;
    std::function<ZarPortalLogInCredentials(PortalTest&)> prepare;
    Texts firstActions;
    bool logsOthersOut = false;
  } ways[] = {
      {"guest",
       [](auto&) {
         return ZarPortalLogInCredentials{Kind::Guest, "Gil", "room-key"};
       },
       {"getPortalVersion", "logInAsGuest", "getPortalFeatures", "LinkEndpointToGuestRequest", "setEndpointDetails"}},
      {"guest without a room",
       [](auto&) {
         return ZarPortalLogInCredentials{Kind::Guest, "Gil"};
       },
       {"getPortalVersion", "createTestCallRoom", "logInAsGuest"}},
      {"card",
       [](auto& t) {
         t.portal.change([](auto& conduct) { conduct.cardHolder = "ann"; });
         return ZarPortalLogInCredentials{Kind::AccessCard};
       },
       {"getPortalVersion", "cacLogIn", "getPortalFeatures"},
       true},
      {"SAML",
       [](auto& t) {
         return ZarPortalLogInCredentials{Kind::Saml, "", t.portal.samlKey(t.ann)};
       },
       {"getPortalVersion", "getPortalFeatures", "getLoginAndWelcomeBanner", "linkEndpoint", "myAccount",
        "generateAuthToken"},
       true},
      {"extended data",
       [](auto&) {
         return ZarPortalLogInCredentials{Kind::ExtData, "", "ext-data"};
       },
       {"getPortalVersion", "/api/v1/user/login", "getPortalFeatures"}},
      {"a portal without tokens",
       [](auto& t) {
         t.portal.change([](auto& conduct) { conduct.version = "portal-3.4.4(9)"; });
         return ZarPortalLogInCredentials{Kind::Password, "ann", kPassword};
       },
       {"getPortalVersion", "logIn", "getPortalFeatures", "getLoginAndWelcomeBanner", "linkEndpoint", "myAccount",
        "generateAuthToken"}},
      {"authority as text",
       [](auto& t) {
         std::ifstream file(std::exchange(t.settings.authorityFile, ""));
         std::getline(file, t.settings.authorityText, '\0');
         return ZarPortalLogInCredentials{Kind::Password, "ann", kPassword};
       },
       {"getPortalVersion", "logIn"}},
  };
  for (const auto& way : ways) {
    SCOPED_TRACE(way.name);
    PortalTest t;
    const auto credentials = way.prepare(t);
    t.signIn(credentials);
    EXPECT_TRUE(t.portal.isBound(kEndpoint));
    auto actions = t.actions();
    actions.resize(way.firstActions.size());
    EXPECT_EQ(actions, way.firstActions);
    EXPECT_EQ(t.countOf("logoutAllOtherSessions"), way.logsOthersOut);
    if (credentials.kind == Kind::Guest) continue;

    // The token that it has brought signs the user in again.
    ASSERT_EQ(t.heard->await("token"), "token ann");
    EXPECT_EQ(t.logIn({Kind::AccessToken, "", t.heard->token}), "login 200");
    EXPECT_TRUE(t.portal.isBound(kEndpoint));
  }
}

TEST(Logins, AManagerWithoutAnAddressCallsTheEndpoint) {
  for (const bool isSecure : {true, false}) {
    PortalTest t({.isManagerPlain = !isSecure});
    t.portal.change([](auto& conduct) { conduct.managerAddress = ""; });
    EXPECT_EQ(t.logIn(), "login 1005") << "the client has no port to which the manager could connect";

    const StackLog log;
    const auto& own = t.portal.certificate();
    t.settings.managerListener = {.address = "127.0.0.1:0"};
    if (isSecure) t.settings.managerListener = {"127.0.0.1:0", own.certificateFile, own.keyFile, "localhost"};
    t.session = nullptr;
    t.startLogIn();
    const std::string before = "listening at ";
    ASSERT_TRUE(eventually([&] { return log.text().find(before) != std::string::npos; }));
    const std::string told = log.text().substr(log.text().find(before) + before.size());
    t.portal.manager().call(kEndpoint, told.substr(0, told.find(' ')));
    EXPECT_EQ(t.heard->await("login", 2), "login 200");
    EXPECT_TRUE(t.portal.isBound(kEndpoint));
    EXPECT_EQ(ZarPortalSessionGetAccount(*t.session).isNetworkSecure, isSecure);
  }
}

TEST(Logins, AGatewaySignsInAndJoinsInJson) {
  PortalTest t({.isManagerPlain = true});
  t.settings.gatewayMode = ZarPortalGatewayMode::Json;
  t.settings.endpoint = "endpointId:endpoint-1~displayName:Hall \"A\"~other:x~sourceIp:192.0.2.1~endpointModel:M";
  t.portal.changeRoom(t.room, [](auto& room) { room.pin = "12"; });
  ASSERT_EQ(t.logIn(), "login 200");
  EXPECT_TRUE(t.portal.isBound(kEndpoint));
  EXPECT_FALSE(ZarPortalSessionSearchMyContacts(*t.session, "", {}, {}, [](Status, const auto&) {}));

  t.startJoin("21");
  EXPECT_EQ(t.heard->await("joined"), "joined 1015");
  t.startJoin("12");
  EXPECT_EQ(t.heard->await("joined", 2), "joined 200");
  EXPECT_EQ(t.last("//gatewayService/joinFromLegacy.json").body,
            R"({"dialString":")" + t.room +
                R"(","pin":"12","prefix":"","directCallFlag":false,"endpointGuid":"endpoint-1",)"
                R"("fromDisplayName":"Hall \"A\"","deviceModel":"M","endpointPublicIpAddress":"192.0.2.1"})");
  EXPECT_THAT(t.actions(), Each(HasSubstr("gatewayService"))) << "the other services know nobody of that name";
}

TEST(Logins, EachBrokenStepGivesOneResultAndNoSecretIsLogged) {
  Journal log;
  const auto consumer = ZarLogConsumerConstruct("leave", [&](const ZarLogRecord& record) { log.note(record.message); });
  using Break = std::function<void(PortalTest&)>;
  const auto with = [](const char* action, loopback::Answer fixed) -> Break {
    return [=](auto& t) { t.answer(action, fixed); };
  };
  const auto conduct = [](std::function<void(ConferencePortal::Conduct&)> edit) -> Break {
    return [=](auto& t) { t.portal.change(edit); };
  };
  const loopback::Answer foreign{.body = "<Envelope><Body><LockRoomResponse/></Body></Envelope>"};
  const loopback::Answer cutOff{.body = "<Envelope><Body/></Envelope>", .isCutOff = true};
  const ZarPortalLogInCredentials guest{Kind::Guest, "Gil", "room-key"}, external{Kind::ExtData, "", "ext-data"};
  const struct {
    const char* name;
    Break breaks;
    int code;
    bool logsOut = false;
    ZarPortalLogInCredentials credentials{Kind::Password, "ann", kPassword};
  } cases[] = {
      {"version 503", with("getPortalVersion", {.status = 503}), 1050},
      {"version fault", with("getPortalVersion", ConferencePortal::fault("GeneralFault", "User not found", true)),
       1037},
      {"version foreign", with("getPortalVersion", foreign), 1004},
      {"version too old", conduct([](auto& c) { c.version = "portal-3.3.99(1)"; }), 1057},
      {"wrong password", [](auto&) {}, 1006, false, {Kind::Password, "ann", "pass-word2"}},
      {"logIn 503", with("logIn", {.status = 503}), 1050},
      {"logIn fault", with("logIn", ConferencePortal::fault("GeneralFault", "No")), 1004},
      {"logIn cut off", with("logIn", cutOff), 1002},
      {"logIn foreign", with("logIn", foreign), 1004},
      {"logIn redirects nowhere", with("logIn", {.status = 302}), 1004},
      {"silence", [](auto& t) { t.settings.httpLimit = 300ms, t.answer("getPortalVersion", {.delay = 1h}); }, 1003},
      {"nobody there", [](auto& t) { t.settings.portal = "127.0.0.1:1"; }, 1002},
      {"foreign authority", [](auto& t) { t.settings.authorityFile = ""; }, 1056},
      {"features 401", with("getPortalFeatures", {.status = 401}), 1006, true},
      {"features 503", with("getPortalFeatures", {.status = 503}), 1004, true},
      {"banner 401", with("getLoginAndWelcomeBanner", {.status = 401}), 1006},
      {"link fault", with("linkEndpoint", ConferencePortal::fault("AccessRestrictedFault", "No")), 1019, true},
      {"link cut off", with("linkEndpoint", cutOff), 1002, true},
      {"manager without port", conduct([](auto& c) { c.managerAddress = "manager@127.0.0.1"; }), 1005, true},
      {"manager without address", conduct([](auto& c) { c.managerAddress = "manager@;transport=TLS"; }), 1004},
      {"refused bind", conduct([](auto& c) { c.bind = Bind::Refused; }), 1023},
      {"myAccount foreign", with("myAccount", foreign), 1004},
      {"guest's unknown room", [](auto&) {}, 1045, false, {Kind::Guest, "Gil", "other"}},
      {"guest's link", with("LinkEndpointToGuestRequest", {.status = 503}), 1050, false, guest},
      {"token without portal",
       [](auto&) {},
       1010,
       false,
       {Kind::AccessToken, "", R"({"username":"a","endpointId":"e","authToken":"pass-word"})"}},
      {"SAML key that is none", [](auto&) {}, 1010, false, {Kind::Saml, "", "pass-word"}},
      {"no card", [](auto&) {}, 1006, false, {Kind::AccessCard}},
      {"extended data refused", [](auto&) {}, 401, false, {Kind::ExtData, "", "pass-word"}},
      {"extended data with a header in it", [](auto&) {}, 1002, false, {Kind::ExtData, "", "ext-data\r\nX: y"}},
      {"REST reply without success", with("/api/v1/user/login", {.body = R"({"status":"no"})"}), 1001, false, external},
      {"gateway refused",
       [](auto& t) { t.settings.gatewayMode = ZarPortalGatewayMode::Json; },
       1006,
       false,
       {Kind::Password, "ann", "x"}},
  };
  Texts secrets{kPassword, "ext-data"};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    PortalTest t;
    one.breaks(t);
    EXPECT_EQ(t.logIn(one.credentials), "login " + std::to_string(one.code));
    ZarPortalSessionPostReset(*t.session, t.noting("reset"));
    t.heard->await("reset");
    EXPECT_EQ(t.heard->lines("login").size(), 1u);
    EXPECT_EQ(t.countOf("logOut"), one.logsOut);
    EXPECT_EQ(t.state(), State::Idle);
    // A second connection is only ever the REST client's, or follows one that was cut.
    EXPECT_LE(t.portal.connections(), one.credentials.kind == Kind::ExtData || one.code == 1002 ? 2 : 1);
    for (const auto& request : t.portal.requests()) {
      if (!request.header("authorization").starts_with("Basic ") || credentialsIn(request) == "ann:x") continue;
      secrets.push_back(request.header("authorization").substr(6));
      secrets.push_back(credentialsIn(request).substr(credentialsIn(request).find(':') + 1));
    }
  }
  ASSERT_THAT(log.lines(), Contains(HasSubstr("SOAP request URI")));
  for (const auto& line : log.lines()) {
    for (const auto& secret : secrets) ASSERT_THAT(line, Not(HasSubstr(secret)));
  }
}

TEST(Logins, ACertificateForAnotherHostIsRefused) {
  loopback::Authority authority;
  PortalTest t({.certificate = authority.issue({"other.example"})});
  t.settings.authorityFile = authority.file();
  EXPECT_EQ(t.logIn(), "login 1056");
  EXPECT_THAT(t.actions(), IsEmpty());
}

TEST(Logins, PlainHttpIsSpokenOnlyWhenTheAddressSaysSo) {
  PortalTest unnamed({.isWebPlain = true});
  EXPECT_EQ(unnamed.logIn(), "login 1055");
  const std::string plainToken = R"({"username":"a","endpointId":"e","authToken":"t","portal":"http://x"})";
  EXPECT_EQ(unnamed.logIn({Kind::AccessToken, "", plainToken}), "login 1055");
  EXPECT_THAT(unnamed.actions(), IsEmpty());

  PortalTest named({.isWebPlain = true});
  named.settings.portal = "http://" + named.portal.address();
  EXPECT_EQ(named.logIn(), "login 200");
  const auto requests = named.portal.requests();
  EXPECT_EQ(requests.at(1).action + credentialsIn(requests.at(1)), "logIn");  // the password waits for the 401
  EXPECT_EQ(credentialsIn(requests.at(2)), "ann:pass-word");
}

TEST(Logins, WhatNeedsTlsMovesAPlainPortalToItsUsualPort) {
  PortalTest t({.isWebPlain = true});
  t.settings.portal = "http://" + t.portal.address();
  const ZarPortalLogInCredentials ways[] = {
      {Kind::AccessCard},
      {Kind::Saml, "", t.portal.samlKey(t.ann)},
      {Kind::AccessToken, "", R"({"username":"a","endpointId":"e","authToken":"t","portal":"https://x"})"}};
  for (const auto& way : ways) {
    const StackLog log;
    t.session = nullptr;
    EXPECT_THAT(t.logIn(way), testing::StartsWith("login 10"));
    EXPECT_THAT(log.text(), HasSubstr("SOAP request URI: https://127.0.0.1/services/"));
  }
  EXPECT_THAT(t.actions(), IsEmpty());
}

TEST_F(Login, FollowsARedirectOnlyToTheSameHostAndNeverOutOfTls) {
  ConferencePortal plain({.isWebPlain = true}), elsewhere({.certificate = portal.certificate()});
  const std::string service = "/services/v1_1/VodezIdivarOzuzAzizevu", port = elsewhere.address().substr(9);
  for (const auto& target : {"https://localhost" + port, "http://" + plain.address()}) {
    answer("logIn", {.status = 302, .headers = {{"Location", target + service}}});
    EXPECT_EQ(logIn(), "login 1004") << target;
  }
  EXPECT_EQ(plain.connections() + elsewhere.connections(), 0);

  portal.script("logIn", {});
  plain.script("getPortalVersion", [&](const auto& request, const auto&) {
    return loopback::Answer{.status = 308, .headers = {{"Location", "https://" + portal.address() + request.path}}};
  });
  settings.portal = "http://" + plain.address();
  session = nullptr;
  EXPECT_EQ(logIn(), "login 200");
  EXPECT_EQ(plain.requests().size(), 1u);
}

TEST(Logins, APortalThatIsUnavailableInPlainIsTriedUnderTlsOnce) {
  const StackLog log;
  PortalTest t({.isWebPlain = true});
  t.settings.portal = "http://" + t.portal.address();
  t.answer("getPortalVersion", {.status = 503});
  EXPECT_THAT(t.logIn(), testing::AnyOf("login 1002", "login 1003")) << "what came of the second attempt";
  EXPECT_THAT(log.text(), HasSubstr("SOAP request URI: https://127.0.0.1/services/"));
  EXPECT_EQ(t.portal.requests().size(), 1u);

  t.portal.script("getPortalVersion", {});
  EXPECT_EQ(t.logIn(), "login 200") << "nothing answered over HTTPS, so the address stays";
}

TEST(Logins, ABindThatDoesNotComeEndsAfterThirtySeconds) {
  for (const auto& [bind, ending] : {std::pair{Bind::Never, "lost 13"}, {Bind::Unacknowledged, "login 1023"}}) {
    PortalTest t;
    Journal log;
    t.portal.change([bind = bind](auto& conduct) { conduct.bind = bind; });
    const auto consumer =
        ZarLogConsumerConstruct("info", [&](const ZarLogRecord& record) { log.note(record.message); });
    t.startLogIn();
    log.await(bind == Bind::Never ? "epclient connection established" : "The challenge was answered");
    t.clock->runOut(30s);
    EXPECT_EQ(t.heard->await("lo"), ending);
    EXPECT_EQ(t.state(), State::Idle);
    t.session = nullptr;
    EXPECT_THAT(t.heard->lines(), ElementsAre(ending));
  }
}

TEST(Logins, AreOverWhenTheManagerBindsTheUserBeforeItStartsItsUpdates) {
  for (const bool awaitsAnswer : {true, false}) {
    SCOPED_TRACE(awaitsAnswer);
    PortalTest t;
    auto& manager = t.portal.manager();
    manager.setConduct({.join = ZarCsEmcpParserRejectCodeType::WaitAuthorization});
    t.portal.change([](auto& conduct) { conduct.bind = Bind::Never; });
    const auto request = [&](const auto& payload) {
      const auto text = xml::write(VCAP20Message{.message = VCAP20RequestMessage{.payload = payload}});
      EXPECT_TRUE(manager.command(kEndpoint, ZarCsEmcpParserAppMsgCom{.AppMsg = ZarBytes(text.begin(), text.end())}));
    };
    const auto startUpdates = [&] { EXPECT_TRUE(manager.command(kEndpoint, ZarCsEmcpParserStartUpdatesCom())); };
    // Holds up the session until the updates have started.
    t.heard->onEach([&](const std::string& line) {
      if (line.starts_with("control")) eventually([&] { return manager.endpoint(kEndpoint)->isRunning; });
    });
    t.startLogIn();
    ASSERT_TRUE(eventually([&] { return manager.endpoint(kEndpoint).has_value(); }));
    if (!awaitsAnswer) request(VCAP20MediaControlRequest{.MediaChannel = {{}}});
    request(VCAP20BindUserRequest());
    if (!awaitsAnswer) startUpdates();
    request(VCAP20BindUserAckRequest{.bindSuccess = true});
    EXPECT_EQ(t.heard->await("login"), "login 200");
    if (awaitsAnswer) startUpdates();
    EXPECT_FALSE(waitFor([&] { return t.clock->isSetTo(30s); }, 300ms)) << "waits for another bind";
  }
}

TEST_F(Login, GivesUpOnAManagerThatStaysSilent) {
  portal.manager().setConduct({.isSilent = true});
  startLogIn();
  ASSERT_TRUE(eventually([&] { return state() == State::Connecting; }));
  eventually([&] {
    clock->advance(1s);
    return !heard->lines("login").empty();
  });
  EXPECT_THAT(heard->lines(), ElementsAre("login 1046"));
  EXPECT_EQ(state(), State::Idle);
}

TEST_F(Login, EventsThatFindNoRoomBehindAListenerAreLogged) {
  const StackLog log;
  std::promise<void> release;
  heard->onEach([released = release.get_future().share()](const std::string& line) {
    if (line.starts_with("login")) released.wait();
  });
  ASSERT_EQ(logIn(), "login 200");
  const auto change = [&] { changeInterfaces(settings.system.getInterfaces()); };
  for (int count = 0; count < 4000; ++count) change();
  EXPECT_THAT(log.text(), Not(HasSubstr("tasks waiting")));
  for (int count = 0; count < 100; ++count) change();
  EXPECT_THAT(log.text(), HasSubstr("has 4096 tasks waiting; dropping another"));
  release.set_value();
}

TEST_F(Login, LogsOutAtThePortalOnlyWhenAsked) {
  for (const bool invalidates : {false, true}) {
    signIn();
    ZarPortalSessionPostLogOut(*session, invalidates, noting("out"));
    EXPECT_EQ(heard->await("out", 1 + invalidates), "out 200");
    EXPECT_EQ(countOf("logOut"), invalidates);
    EXPECT_TRUE(eventually([&] { return !portal.isBound(kEndpoint); }));
    EXPECT_FALSE(ZarPortalSessionGetAccount(*session).myEntity);
    const std::string token = heard->token;
    EXPECT_EQ(logIn({Kind::AccessToken, "", token}), invalidates ? "login 1006" : "login 200");
  }
}

TEST_F(Login, TellsTheLoginTypeAndARoomWithoutOne) {
  construct();
  std::size_t asked = 0;
  for (const auto& [type, expected] : {std::pair{"PORTAL", "200 1"},
                                       {"FACEBOOK_OAUTH2_CLIENT", "200 1"},
                                       {"SAML_BROWSER", "200 7"},
                                       {"CAC", "200 8"},
                                       {"NEW", "200 1"}}) {
    answer("getLogInType", {.body = std::string("<Envelope><Body><LogInTypeResponse><LogInType>") + type +
                                    "</LogInType><url>u</url></LogInTypeResponse></Body></Envelope>"});
    ZarPortalSessionGetLogInType(*session, [&](Status status, const auto& types) {
      heard->note("type " + numberOf(status) + ' ' + (types.empty() ? "" : numberOf(types[0].kind)));
    });
    EXPECT_EQ(heard->await("type", ++asked), std::string("type ") + expected);
  }
  ZarPortalSessionGetEntityDetailsByRoomKey(*session, "room-key", [&](Status, const auto& found) {
    heard->note("room " + found.entityId + found.displayName);
  });
  EXPECT_EQ(heard->await("room"), "room " + room + "standup");
}

}  // namespace
}  // namespace test
