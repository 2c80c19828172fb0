#include "zar/portal/plugin/service.h"

#include "tests/zar/portal/session/fixture.h"
#include "zar/portal/plugin/search.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Condition = ZarXmppAdvancedSearchFieldType;

struct ServiceJournal : Journal, ZarSignalingListener {
  void logInCompleted(ZarLogInResult result, const ZarProperties&) override { note("in " + numberOf(result)); }
  void logOutCompleted(ZarLogOutReason reason) override { note("out " + numberOf(reason)); }
  void authTypesReceived(ZarAuthTypesResult result, const std::vector<ZarAuthType>&) override {
    note("types " + numberOf(result));
  }
  void responseReceived(const ZarProperties& response) override { note("response " + response.at("Result.URL")); }
  void recordingProfilesReceived(const Texts& profiles, const Texts& prefixes, ZarRecordingProfilesResult) override {
    note("profiles " + profiles.at(0) + '/' + prefixes.at(0));
  }
  void contactUpdated(const ZarContact& contact) override {
    note("contact " + contact.name + ' ' + numberOf(ZarContactGetPresence(contact).state) +
         numberOf(contact.outgoingSubscription) + contact.photo);
  }
  void contactRemoved(const std::string& id) override { note("contact removed " + id); }
};

struct Service : PortalTest {
  ~Service() override { service = nullptr; }
  void start(ZarPortalLogInCredentials credentials = {Kind::Password, "ann", kPassword}) {
    service = ZarPortalServiceCreate(settings, credentials);
    service->setListener(told);
    ASSERT_EQ(service->logIn(), ZarLogInStart::Started);
  }
  void signIn(ZarPortalLogInCredentials credentials = {Kind::Password, "ann", kPassword}) {
    start(credentials);
    ASSERT_EQ(told->await("in"), "in 0");
  }
  /// Notes status, count and that field of each record.
  ZarSearchCallback noting(const std::string& field) {
    return [diary = told, field](const ZarSearchResult& result) {
      std::string line = "found " + numberOf(result.status) + '/' + numberOf(result.count);
      for (const auto& record : result.records) line += ' ' + ZarSearchRecordGet(record, field).value_or("?");
      diary->note(line);
    };
  }
  template <class Request>
  std::string find(const Request& request) {
    const auto nth = told->lines("found").size() + 1;
    return service->search(request, 0, 10) ? told->await("found", nth) : "refused";
  }
  std::string findUser(const char* field, const std::string& value) {
    return find(ZarSimpleSearchRequest{.fields = {{field, value}}, .callback = noting("FN")});
  }
  std::string findRoom(ZarXmppAdvancedSearchFindType::Condition condition, const char* field = "name") {
    return find(ZarSearchRequest{.find = {condition}, .searchType = ZarSearchType::Room, .callback = noting(field)});
  }

  const std::string bob = portal.addAccount({.name = "Bob", .email = "Ann's friend@example.test"});
  const std::shared_ptr<ServiceJournal> told = std::make_shared<ServiceJournal>();
  std::shared_ptr<ZarPortalService> service;
};

TEST_F(Service, ServesOneSignIn) {
  start({Kind::Password, "ann", "wrong"});
  EXPECT_EQ(told->await("in"), "in 7");
  EXPECT_EQ(service->logIn(), ZarLogInStart::Failed);  // the credentials are gone
  EXPECT_EQ(service->logOut(), ZarLogOutStart::NotPossible);

  portal.change([](auto& conduct) { conduct.features["HTMLChangePswd"] = true; });
  start();
  EXPECT_EQ(service->logIn(), ZarLogInStart::AlreadyStarted);
  EXPECT_EQ(told->await("in", 2), "in 0");
  EXPECT_EQ(service->userId(), "User_" + ann);
  service->sendRequest({{"Request", "GetPasswordResetURL"}});
  EXPECT_EQ(told->await("response"), "response https://" + portal.address() + "/password");
  service->getRecordingServiceProfiles();
  EXPECT_EQ(told->await("profiles"), "profiles Recorder 100/100");
  portal.unbind(kEndpoint);
  EXPECT_EQ(told->await("out"), "out 6");

  hold("logIn");
  start();
  EXPECT_EQ(service->logOut(), ZarLogOutStart::CancellingLogIn);
  release();
  EXPECT_EQ(told->await("out", 2), "out 0");

  answer("logIn", {.delay = 1h});
  start();
  service->stop();
  EXPECT_EQ(told->lines("in").back(), "in 11");
}

TEST_F(Service, ReportsALoginThatWaitedBehindAFailedQuestionForTheLoginTypes) {
  std::atomic<bool> isWaiting = false;
  portal.script("getLogInType", [&](const auto&, const auto&) {
    eventually([&] { return isWaiting.load(); });
    return loopback::Answer{.status = 503};
  });
  service = ZarPortalServiceCreate(settings, {Kind::Password, "ann", kPassword});
  service->setListener(told);
  service->getAuthTypes();
  EXPECT_EQ(service->logIn(), ZarLogInStart::Started);
  isWaiting = true;
  EXPECT_EQ(told->await("types"), "types 7");
  EXPECT_EQ(told->await("in"), "in 0");
}

TEST_F(Service, CanSignOutLaterWhenTooManyRequestsWereWaiting) {
  hold("searchMyContacts");
  signIn();
  ASSERT_TRUE(eventually([&] { return countOf("searchMyContacts") == 1; }));
  for (int i = 0; i < 32; ++i) EXPECT_TRUE(service->getRecordingServiceProfiles());
  EXPECT_EQ(service->logOut(), ZarLogOutStart::NotPossible);
  release();
  told->await("profiles");
  ASSERT_EQ(service->logOut(), ZarLogOutStart::Started);
  EXPECT_EQ(told->await("out"), "out 0");
}

TEST_F(Service, PollsNoContactsInTheBackground) {
  hold("logIn");
  start();
  service->setBackgroundMode(true);
  release();
  ASSERT_EQ(told->await("in"), "in 0");
  findUser("uid", bob);  // answered after any poll that was sent
  EXPECT_EQ(countOf("searchMyContacts"), 0);
  service->setBackgroundMode(false);
  clock->runOut(30s);
  EXPECT_EQ(told->await("contact"), "contact Ann 43");
}

TEST_F(Service, SearchesPersonalRoomsWhereTheTenantHasThem) {
  const struct {
    const char *version, *lastTypes;
    bool hasPersonalRooms;
    const char* favourites;
  } cases[] = {{"portal-3.4.13(1)", ">Public|Legacy<", false, "found 0/2 TOPIC"},
               {"portal-3.4.13(1)", ">Personal|Public|Legacy<", true, "found 0/2 PERSONAL PERSONAL TOPIC"},
               {"portal-3.4.4(1)", ">Personal|Legacy<", true, "found 0/2 PERSONAL PERSONAL TOPIC"}};
  const auto later = portal.addRoom({});
  portal.changeAccount(ann, [&](auto& account) { account.contacts = {bob, later}; });
  for (std::size_t nth = 0; const auto& one : cases) {
    portal.change([&](auto& conduct) {
      conduct.version = one.version;
      conduct.features["PersonalRoom"] = one.hasPersonalRooms;
    });
    start();
    ASSERT_EQ(told->await("in", ++nth), "in 0");
    findRoom(ZarXmppAdvancedSearchOrType{{Condition{"any", "stand"}}});
    EXPECT_THAT(last("searchRooms").body, testing::HasSubstr(one.lastTypes));
    EXPECT_EQ(findRoom(Condition{"favorite", "1"}, "type"), one.favourites);
  }
}

TEST(Presence, FollowsTheStatusAndThenTheMode) {
  using enum ZarPortalMemberStatus;
  using Mode = ZarPortalMemberMode;
  using Type = ZarPortalEntityType;
  const std::tuple<Type, ZarPortalMemberStatus, Mode, int> cases[] = {{Type::Member, Offline, Mode::Away, 0},
                                                                      {Type::Member, Busy, Mode::Away, 1},
                                                                      {Type::Member, BusyInOwnRoom, Mode::Available, 1},
                                                                      {Type::Member, Online, Mode::DoNotDisturb, 1},
                                                                      {Type::Member, Ringing, Mode::Away, 3},
                                                                      {Type::Member, Online, Mode::Available, 4},
                                                                      {Type::Room, Offline, Mode::Available, 4},
                                                                      {Type::Legacy, Busy, Mode::Away, 3}};
  for (int row = 0; const auto& [type, status, mode, presence] : cases) {
    const auto found = ZarPortalEntityGetPresence({.entityType = type, .memberStatus = status, .memberMode = mode});
    EXPECT_EQ(static_cast<int>(found), presence) << row++;
  }
}

TEST_F(Service, ReportsAContactOnlyWhenItChanges) {
  portal.changeAccount(ann, [&](auto& account) { account.contacts = {bob}; });
  signIn();
  told->await("contact", 2);
  clock->runOut(30s);
  ASSERT_TRUE(eventually([&] { return countOf("searchMyContacts") == 2; }));
  EXPECT_EQ(findUser("uid", bob), "found 0/1 Bob");  // answered after the poll
  EXPECT_THAT(told->lines("contact"), ElementsAre("contact Ann 43", "contact Bob 03"));

  EXPECT_FALSE(service->addContact({.id = "User_" + bob}));
  EXPECT_TRUE(service->removeContact("User_" + bob));
  EXPECT_EQ(told->await("contact", 3), "contact Bob 00");
  EXPECT_EQ(told->await("contact", 4), "contact removed User_" + bob);
  EXPECT_TRUE(service->addContact({.id = "User_" + bob}));
  EXPECT_EQ(told->await("contact", 5), "contact Bob 03");
}

TEST_F(Service, AsksOnceForAUserThatTwoWant) {
  signIn();
  hold("getEntityDetailsByEntityID");
  for (const std::string& id :
       {"User_" + bob, "User_" + bob, std::string("User_7"), std::string("Guest_1"), std::string("other")}) {
    service->getContactFromServer(id, [this](const auto& contact, ZarContactResult result) {
      told->note("got " + numberOf(result) + (contact ? contact->id : ""));
    });
  }
  release();
  told->await("got", 5);
  EXPECT_THAT(told->lines("got"),
              ElementsAre("got 0Guest_1", "got 3", "got 0User_" + bob, "got 0User_" + bob, "got 4"));
  EXPECT_EQ(countOf("getEntityDetailsByEntityID"), 2);
}

TEST_F(Service, AJoinGetsThroughBehindTwoHundredThumbnails) {
  std::set<std::string> many;
  for (int i = 0; i < 200; ++i) many.insert(portal.addAccount({.name = "user" + std::to_string(i)}));
  portal.changeAccount(ann, [&](auto& account) { account.contacts = many, account.thumbnail = "AAAA"; });
  portal.change([](auto& conduct) { conduct.features["ThumbnailPhoto"] = true; });
  PortalTest::signIn();
  hold("getEntityDetailsByEntityID");
  const auto contacts = ZarPortalContactManagementConstruct(session, [diary = told] { return diary; });
  ZarPortalContactManagementStart(*contacts);
  ASSERT_TRUE(eventually([&] { return countOf("getEntityDetailsByEntityID") == 1; }));
  EXPECT_EQ(startJoin(), Status::Ok);
  release();
  EXPECT_EQ(heard->await("joined"), "joined 200");
  EXPECT_EQ(actions().at(12), "joinConference");
  EXPECT_EQ(told->await("contact Ann", 2), "contact Ann 43data:image/jpeg;base64,AAAA");
  EXPECT_TRUE(eventually([&] { return countOf("getEntityDetailsByEntityID") == 201; }));
  ZarPortalSessionStop(*session);
}

TEST_F(Service, AnswersEverySearchThatItTakes) {
  portal.changeAccount(ann, [&](auto& account) { account.contacts = {bob, room}; });
  signIn();
  hold("searchMembers");
  for (int i = 0; i < 2; ++i)
    EXPECT_TRUE(
        service->search(ZarSimpleSearchRequest{.fields = {{"displayName", "Ann"}}, .callback = noting("FN")}, 0, 10));
  release();
  told->await("found", 2);
  EXPECT_THAT(told->lines("found"), ElementsAre("found 0/1 Ann", "found 0/1 Ann"));

  EXPECT_EQ(findUser("uid", "User_" + bob), "found 0/1 Bob");
  EXPECT_EQ(findUser("uid", "User_7"), "found 3/0");
  EXPECT_EQ(findRoom(Condition{"ROOM_KEY", "room-key"}, "id"), "found 0/1 " + room);
  EXPECT_EQ(findRoom(Condition{"ROOM_KEY", "other"}), "found 1/0");
  EXPECT_EQ(findRoom(Condition{"favorite", "1"}), "found 0/2 standup");
  EXPECT_EQ(findRoom(ZarXmppAdvancedSearchOrType{{Condition{"any", "stand"}}}, "owner"), "found 0/1 User_" + ann);
  EXPECT_EQ(findRoom(ZarXmppAdvancedSearchAndType{}), "refused");
  EXPECT_EQ(findRoom(Condition{"name", "standup"}), "refused");
}

TEST_F(Service, AsksAnOldPortalByNameAndByAddress) {
  portal.change([](auto& conduct) { conduct.version = "portal-3.4.4(1)"; });
  portal.changeAccount(ann, [](auto& account) { account.email = "Ann@example.test"; });
  signIn();
  EXPECT_EQ(findUser("displayName", "Ann"), "found 0/2 Ann Bob");
}

TEST_F(Service, ShowsAGuestTheOneRoomAndPollsNothing) {
  signIn({Kind::Guest, "Gil", "room-key"});
  EXPECT_EQ(findRoom(Condition{"ROOM_KEY", "room-key"}, "owner"), "found 0/1 Guest_");
  EXPECT_EQ(findRoom(Condition{"favorite", "1"}), "refused");
  EXPECT_EQ(countOf("searchMyContacts"), 0);
}

TEST(SearchRecords, DescribeARoom) {
  const auto flat = [](const ZarPortalEntity& entity) {
    std::string text;
    for (const auto& field : ZarPortalRoomRecordOf(entity).recordfield)
      text += field.name + '=' + std::get<1>(field.value).at(0) + ' ';
    return text;
  };
  EXPECT_EQ(flat({.entityId = "1",
                  .entityType = ZarPortalEntityType::Room,
                  .ownerId = "2",
                  .displayName = "N",
                  .extension = "3",
                  .description = "D",
                  .language = ZarPortalLanguage::zhCN,
                  .canJoinMeeting = true,
                  .isLocked = false,
                  .hasPin = true}),
            "id=1 type=TOPIC name=N language=zh_CN subject=D public=1 favorite=0 owner=User_2 passwordProtected=1 "
            "roleChangeAllowed=0 membersOnly=0 maxParticipants=1 extension=3 ");
  EXPECT_EQ(flat({.entityType = ZarPortalEntityType::Legacy,
                  .language = ZarPortalLanguage::zhTW,
                  .hasModeratorPin = true,
                  .isInMyContacts = true,
                  .roomType = "personal",
                  .ownerName = "O"}),
            "id= type=PERSONAL name=O language=en subject= public=1 favorite=1 owner=User_ passwordProtected=0 "
            "roleChangeAllowed=1 membersOnly=1 maxParticipants=0 extension= ");
}

}  // namespace
}  // namespace test
