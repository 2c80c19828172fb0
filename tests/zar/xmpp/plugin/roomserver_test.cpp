// A service that has rooms of its own, and the users who ask it. Both ends are our own code.
#include "zar/xmpp/plugin/roomserver.h"

#include "tests/zar/xmpp/plugin/servedaccount.h"
#include "zar/xmpp/refusal.h"

namespace test {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Midnight UTC on 1 January 2020, counted in nanoseconds since 1970: 1,577,836,800 seconds times
// 1,000,000,000.
constexpr std::int64_t kNewYear2020 = 1'577'836'800'000'000'000;
const std::string kHost = "muc.localhost", kRoom = "cave_acme@" + kHost;

// Puts the room service and its clients on one in-memory switch, with a shared manual clock. Calls
// only start an exchange; server.settle() has to run before its outcome is checked. Callbacks on
// the serving side write to asked and those on the calling side to told, so a test can compare
// both ends of the same request.
class RoomServer : public testing::Test {
 protected:
  // The body runs before members are destroyed, so services stop and the last traffic settles
  // while the switch, clock and journals still exist.
  ~RoomServer() override {
    for (const auto& one : services) one->stop();
    server.settle();
  }

  // Connects a service at the address, logs it in and settles, so the login exchange has been
  // handled before the caller gets it. The fixture also keeps a pointer in services, so a caller
  // may drop the result, as the initialiser of rooms does.
  std::shared_ptr<VorizUzavXmppService> signIn(const std::string& address, const std::string& role) {
    services.push_back(VorizUzavXmppServiceCreate(
        {.stream = server.connect(address), .clock = clock, .displayName = "Ann", .role = role}));
    services.back()->logIn();
    server.settle();
    return services.back();
  }

  StanzaSwitch server;
  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  std::vector<std::shared_ptr<VorizUzavXmppService>> services;
  // This initialiser calls signIn(), which uses server, clock and services, so it must be declared
  // after all three. It also makes the muc service the first entry of services in every test.
  const std::shared_ptr<ZarXmppRoomServer> rooms = signIn(kHost, "muc")->roomServer();
  Journal asked, told;
};

TEST_F(RoomServer, AnswersWhatIsAskedOfItsRooms) {
  using Refusal = ZarXmppStanzaError;
  const auto forbidden = ZarXmppRefusal<Refusal::kForbidden>();
  ZarXmppRoomProviders providers;
  // Notes the request before deciding, so a refused one still appears in asked. Requests by time
  // get messages; those around an id are refused.
  providers.history = [&](const std::string& room, const std::string& from,
                          const ZarXmppHistoryRequest& wanted) -> ZarXmppProvided<ZarXmppKeptMessages> {
    asked.note("history of " + room + " by " + from + (wanted.isByTime ? " at " : " around ") +
               std::to_string(wanted.apex) + " -" + std::to_string(wanted.before) + " +" +
               std::to_string(wanted.after));
    if (!wanted.isByTime) return forbidden;
    // The 9 is the total reported to the caller, independent of the two messages returned. The
    // first message reaches Ann as coming from the room address plus /Bob, not from
    // bob@localhost/2; the second has no nickname and comes from the bare room address.
    return ZarXmppKeptMessages{
        {{.id = 4, .time = kNewYear2020, .nickname = "Bob", .sender = "bob@localhost/2", .text = "hi"},
         {.id = -5, .time = kNewYear2020, .type = ZarChatMessage::Type::MediaStop, .text = "over"}},
        9};
  };
  // Echoes the first participant asked for with position 7 and adds a name containing "<", which
  // must survive the trip through XML. With no participants it returns no cursors, which the
  // caller sees as result 4.
  providers.cursors =
      [&](const std::string&, const std::string&,
          const std::vector<std::string>& participants) -> ZarXmppProvided<ZarXmppRoomHistory::Cursors> {
    if (participants.empty()) return ZarXmppRoomHistory::Cursors();
    return ZarXmppRoomHistory::Cursors{{participants.at(0), 7}, {"B<b", -1}};
  };
  // Only rooms get a form with fields. The empty form for other types is why the user search below
  // lists no service.
  providers.searchForm = [&](const std::string&, const std::string&,
                             ZarSearchType type) -> ZarXmppProvided<ZarSearchForm> {
    if (type != ZarSearchType::Room) return ZarSearchForm();
    ZarSearchForm form{.searchFields = {{"size", "Size", {"big"}, ZarXmppAdvancedSearchQueryFieldTypeAttrsType::set}}};
    form.returnFields.emplace_back().name = "id";
    form.orderbyFields.emplace_back().name = "age";
    return form;
  };
  // std::get requires the condition to be a single field comparison, as the search below sets it;
  // another alternative would throw. The count of 8 is the total, while only one record is
  // returned.
  providers.search = [&](const std::string& service, const std::string& from, const ZarSearchRequest& wanted,
                         ZarXmppSearchPage page) -> ZarXmppProvided<ZarSearchResult> {
    const auto& field = std::get<ZarXmppAdvancedSearchFieldType>(wanted.find.condition);
    asked.note("search of " + service + " by " + from + " for " + field.value + " from " + std::to_string(page.start) +
               " on " + std::to_string(page.size));
    ZarSearchResult result{.records = {{}}, .count = 8};
    ZarSearchRecordAdd(result.records[0], "id", kRoom);
    return result;
  };
  rooms->setProviders(providers);
  const auto ann = signIn("ann@localhost/1", "client");

  const auto history = std::dynamic_pointer_cast<ZarXmppRoomHistory>(ann->findOrCreateMembership(kRoom));
  const auto got = [&](const std::vector<ZarChatMessage>& messages, std::int64_t count, ZarXmppHistoryResult result) {
    std::string line = std::to_string(static_cast<int>(result)) + " of " + std::to_string(count);
    for (const auto& one : messages)
      line += " [" + std::to_string(one.id) + ' ' + one.sender.id + ' ' + std::to_string(static_cast<int>(one.type)) +
              ' ' + one.text + ']';
    told.note(line);
  };
  const auto gotCursors = [&](const ZarXmppRoomHistory::Cursors& cursors, ZarXmppHistoryResult result) {
    std::string line = "cursors " + std::to_string(static_cast<int>(result));
    for (const auto& [who, position] : cursors) line += ' ' + who + ' ' + std::to_string(position);
    told.note(line);
  };
  // The return value only says that the request was taken; the answer comes through the callback
  // during settle(). All four requests are pending together, and their answers are expected in the
  // order asked.
  EXPECT_TRUE(history->getHistory({.isByTime = true, .apex = kNewYear2020, .before = 3, .after = 2}, got));
  // Without isByTime the apex is a message id, and before and after stay 0, so the provider notes
  // "around 13 -0 +0". Its refusal arrives as result 2 with a total of 0.
  EXPECT_TRUE(history->getHistory({.apex = 13}, got));
  EXPECT_TRUE(history->getCursors("Ann", gotCursors));
  EXPECT_TRUE(history->getCursors({}, gotCursors));
  server.settle();
  EXPECT_THAT(told.take(), ElementsAre("0 of 9 [4 " + kRoom + "/Bob 0 hi] [-5 " + kRoom + " 2 over]", "2 of 0",
                                       "cursors 0 Ann 7 B<b -1", "cursors 4"));

  EXPECT_TRUE(ann->searchServices(ZarSearchType::User).empty());
  const auto directories = ann->searchServices(ZarSearchType::Room);
  // Has to be an ASSERT, because the checks after it index the first entry.
  ASSERT_EQ(directories.size(), 1u);
  EXPECT_THAT(directories[0].advancedFields,
              ElementsAre(ZarSearchFieldDescription{
                  "size", "Size", {"big"}, ZarXmppAdvancedSearchQueryFieldTypeAttrsType::set}));
  EXPECT_EQ(directories[0].orderbyFields.at(0).name, "age");
  ZarSearchRequest search{
      .searchType = ZarSearchType::Room, .callback = [&](const ZarSearchResult& found) {
        told.note(std::to_string(found.count) + " with " + ZarSearchRecordGet(found.records.at(0), "id").value_or("?"));
      }};
  search.find.condition = ZarXmppAdvancedSearchFieldType{"size", "big"};
  // Start 5 and size 3 arrive in the provider's page, noted as "from 5 on 3".
  EXPECT_TRUE(ann->search(search, 5, 3));
  server.settle();
  EXPECT_THAT(told.take(), ElementsAre("8 with " + kRoom));
  const std::string by = " by ann@localhost/1";
  EXPECT_THAT(asked.take(), ElementsAre("history of " + kRoom + by + " at " + std::to_string(kNewYear2020) + " -3 +2",
                                        "history of " + kRoom + by + " around 13 -0 +0",
                                        "search of " + kHost + by + " for big from 5 on 3"));
}

TEST_F(RoomServer, ServesConferencesForWhoeverSetsItsListeners) {
  const auto bob = signIn("bob@localhost/1", "client")->roomServer();
  // Builds a callback that notes a label and the result code. The trailing generic pack lets one
  // lambda fit both created and modified, whatever else they pass; the label is captured by value
  // because the callback outlives this call.
  const auto noting = [this](const std::string& what) {
    return [this, what](ZarCmcpControlResult result, const auto&...) {
      told.note(what + ' ' + std::to_string(static_cast<int>(result)));
    };
  };
  // Asks for a conference and settles, returning the controller so that the second caller can go
  // on to modify it. It runs once before listeners are set, giving code 2, and once after, giving
  // 0.
  const auto create = [&] {
    auto controller = bob->createConferenceCreator(
        kHost, {.created = noting("created"),
                .modified = noting("modified"),
                .joined = [this](const ZarCmcpJoined& joined) { told.note("joined " + joined.resource); }});
    EXPECT_TRUE(ZarCmcpConferenceControllerCreate(*controller, {.name = "Hall"}));
    server.settle();
    return controller;
  };
  create();
  EXPECT_THAT(told.take(), ElementsAre("created 2")) << "there is no service for conferences yet";

  // The listeners store the server-side objects here, so the test can later send to the client
  // through them.
  std::shared_ptr<ZarCmcpServerConference> conference;
  std::shared_ptr<ZarCmcpServerSubscriber> subscriber;
  rooms->setConferenceListeners(
      {.subscription = {.subscribe =
                            [&](const auto& subscribed, const auto&, const ZarCmcpSubscribe& request) {
                              subscriber = subscribed;
                              asked.note(request.package + " of " + request.resource.at(1));
                              return ZarCmcpResult::Ok;
                            }},
       .create = [&](const auto& created, const auto&, ZarCmcpConferenceHandler& handler) {
         conference = created;
         // The handler is filled in while the conference is being created; later changes to that
         // conference then arrive at this function.
         handler.modify = [this](const ZarCmcpConferenceModify& change) {
           asked.note("modify " + change.name);
           return ZarCmcpResult::Ok;
         };
         return ZarCmcpResult::Ok;
       }});
  const auto controller = create();
  EXPECT_TRUE(ZarCmcpConferenceControllerModify(*controller, "1", "Big hall"));
  server.settle();
  EXPECT_TRUE(ZarCmcpServerConferenceSendJoined(*conference, {.conf = "1", .resource = "Cid"}));
  server.settle();
  EXPECT_THAT(told.take(), ElementsAre("created 0", "modified 0", "joined Cid"));
  EXPECT_THAT(asked.take(), ElementsAre("modify Big hall"));

  const auto subscription = bob->subscribe(kHost, "news", {"hall", "yard"},
                                           {.notified = [this](const std::string& resource, const std::string& event) {
                                             told.note(resource + ' ' + event);
                                             return ZarCmcpResult::Ok;
                                           }});
  server.settle();
  // Two resources were requested but the listener ran once, with both in its list; it notes the
  // second, yard.
  EXPECT_THAT(asked.take(), ElementsAre("news of yard"));
  EXPECT_TRUE(ZarCmcpServerSubscriberNotify(*subscriber, "yard", "<a/>"));
  server.settle();
  EXPECT_THAT(told.take(), ElementsAre("yard <a/>"));
}

TEST_F(RoomServer, TellsARoomOfItsMedia) {
  const std::string hall = "hall@rooms.localhost";
  // A bare component takes the room's address, so the test can read the stanzas sent there as
  // text.
  const auto room = std::make_shared<Component>(server.connect(hall));
  room->open();
  // The send happens while the argument is evaluated, before the body runs. settle() then delivers
  // it, and at(0) throws if the room heard nothing.
  const auto hears = [&](bool isSent) {
    EXPECT_TRUE(isSent);
    server.settle();
    return room->heard.take().at(0);
  };
  using Property = ZarXmppConferenceProperty;
  // The C++ type of each value picks the type attribute: double, uint or int. Nested names are
  // joined with a dot, so video inside limits is sent as limits.video, and 0.5 is written with ten
  // decimals.
  const std::vector<Property> limits{{"video", 0.5}, {"cameras", std::uint32_t{3}}, {"shift", std::int32_t{-1}}};
  EXPECT_THAT(hears(rooms->sendConference(hall, "focus@x", "c1",
                                          {{"limits", limits}, {"on", true}, {"turn", std::string("t")}})),
              AllOf(HasSubstr("type=\"set\""), HasSubstr("reflector=\"focus@x\" id=\"c1\""),
                    HasSubstr("name=\"limits.video\" value=\"0.5000000000\" type=\"double\""),
                    HasSubstr("name=\"limits.cameras\" value=\"3\" type=\"uint\""),
                    HasSubstr("name=\"limits.shift\" value=\"-1\" type=\"int\""),
                    HasSubstr("name=\"on\" value=\"true\" type=\"bool\""),
                    HasSubstr("name=\"turn\" value=\"t\" type=\"string\"")));
  EXPECT_THAT(hears(rooms->sendMediaState(hall, 0)), HasSubstr("media=\"conference_failed\""));
  EXPECT_THAT(hears(rooms->sendMediaState(hall, 2)), HasSubstr("media=\"enabled\""));
  for (const auto& [type, subtype] : {std::pair(ZarChatMessage::Type::MediaStart, "subtype=\"mediastart\""),
                                      {ZarChatMessage::Type::MediaStop, "subtype=\"mediastop\""}})
    EXPECT_THAT(hears(rooms->sendMessage(hall, type, "now")),
                AllOf(HasSubstr("type=\"groupchat\""), HasSubstr(subtype), HasSubstr(">now<")));
  EXPECT_THAT(hears(rooms->sendMessage(hall, ZarChatMessage::Type::Chat, "now")), Not(HasSubstr("subtype")));

  // services.front() is the muc service signed in by the fixture. No client signs in during this
  // test, so none adds presence of its own to the journal.
  services.front()->setComponentProperties({.name = "Hall"});
  server.settle();
  EXPECT_THAT(server.journal(), testing::Each(Not(HasSubstr("<presence")))) << "servers take none from a component";
}

}  // namespace
}  // namespace test
