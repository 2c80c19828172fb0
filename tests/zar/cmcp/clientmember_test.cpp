#include "base/zarlog/log.h"
#include "tests/zar/cmcp/scriptedpeer.h"
#include "zar/cmcp/meshpackage.xsd.h"

using testing::HasSubstr;

namespace {

std::string notify(const std::string& event) {
  return "<noti><rsrc>room</rsrc><pkg/><evt>" + event + "</evt><et/></noti>";
}

// The member is dialog 1; its subscriptions follow.
struct Client : test::ScriptedPeer {
  explicit Client(std::optional<ZarCmcpMeshId> mesh = {})
      : member(ZarCmcpSignalingStackCreateClientMember(*stack, {tunnel, "scip:ann", "77"}, "room", std::move(mesh))) {}
  ~Client() override { ZarCmcpClientMemberAbort(*member); }

  bool act(const std::string& word) override {
    if (word == "plain") return peerUri = "scip:peer", true;  // the server's commands now come without our tag
    if (word == "join") return ZarCmcpClientMemberJoin(*member, listener());
    if (word == "leave") return ZarCmcpClientMemberLeave(*member);
    if (word == "abort") return ZarCmcpClientMemberAbort(*member), true;
    if (word == "say") return ZarCmcpClientMemberSendGenericCommand(*member, {.protocol = "p", .content = "<a/>"});
    if (word == "spoil") return ZarCmcpClientMemberSendGenericCommand(*member, {.protocol = "p", .content = "a<b"});
    if (word == "hide") return ZarCmcpClientMemberUpdateFlags(*member, {.hidden = true});
    if (word == "show" || word == "other") return ZarCmcpClientMemberShowSource(*member, word, {});
    if (word == "small" || word == "large")
      return ZarCmcpClientMemberShowSource(*member, "show", ZarShowRequest{.frameRate = word == "small" ? 15 : 30});
    if (word == "off") return ZarCmcpClientMemberHideSource(*member, "show");
    if (word == "loud") return ZarCmcpClientMemberSelectAudio(*member, 3);
    if (word == "again") return ZarCmcpClientMemberRepeatUnanswered(*member), true;
    if (word == "anew") return ZarCmcpClientMemberCatchUp(*member), true;
    if (word == "roster") return command(2, notify("<content status=\"full\"><p><uri>x</uri></p></content>"));
    if (word == "garbage") return command(2, notify("text"));
    if (word.starts_with("cLeave:")) return command(1, "<cLeave><c>room</c><rsn>" + word.substr(7) + "</rsn></cLeave>");
    return command(1, '<' + word + "/>");
  }

  ZarCmcpMemberListener listener() {
    return {.joinCompleted = [this](auto result) { note("joined", result); },
            .leaveCompleted = [this](bool cleanly) { note("left", cleanly); },
            .removed = [this](auto cause) { note("removed", cause); },
            .rosterSet = [this](auto entries) { note("roster", entries.size()); },
            .rosterModified = [this](auto change) { roster = change; },
            .selectedParticipantsChanged = [this](auto ids) { selected = ids; },
            .meshesSet = [this](auto all) { note("meshes", all.size()); },
            .meshesModified = [this](auto change) { meshes = change; },
            .genericCommandReceived = [this](auto command) { note("from:" + command.source.value_or("server")); }};
  }

  const std::shared_ptr<ZarCmcpClientMember> member;
  ZarCmcpRosterChange roster;
  ZarCmcpMeshChange meshes;
  std::vector<std::string> selected;
};

const char* const kActive = "join 200 cAcc 200 200";

}  // namespace

TEST(CmcpClientMember, JoinsWithAnswersEarlyLateRefusedAndMissing) {
  test::playAll<Client>(
      "",
      {{"leave say join join", "false false >Join false", 3}, {"break join", "false", 0}, {"close join", "false", 0}});
  test::playAll<Client>("join", {
                                    {"200 cAcc", "joined:0 >subscribe >subscribe", 3},
                                    {"cAcc 500 cAcc cRej cDestroy", "joined:0 >subscribe >subscribe =407 =407 =402", 3},
                                    {"200 cLeave:901 say", "=407 false", 3},
                                    {"200 cRej", "joined:3", 0},
                                    {"200 plain cRej", "joined:3", 0},
                                    {"cRej 200", "joined:3", 0},
                                    {"+30 200", "joined:1", 0},
                                    {"close", "joined:1", 0},
                                    {"200 close", "joined:1", 0},
                                    {"200-", "joined:2", 0},
                                    {"403", "joined:3", 0},
                                    {"460", "joined:4", 0},
                                    {"560", "joined:5", 0},
                                    {"461", "joined:6", 0},
                                    {"404", "joined:7", 0},
                                    {"501", "joined:8", 0},
                                    {"abort 200 cAcc", "=404", 0},
                                });
}

TEST(CmcpClientMember, LeavesAtAnyMoment) {
  test::playAll<Client>(
      "join", {
                  {"leave leave 200 200", "false >Leave left:1", 0},
                  {"leave break 200", "left:0", 0},
                  {"leave 460", "left:1", 0},
                  {"leave cAcc 200", "left:1 =405", 0},
                  {"200 leave cAcc 404", ">Leave =405 left:1", 0},
                  // Its subscriptions are not answered yet.
                  {"200 cAcc leave 200 200 200 200 200",
                   "joined:0 >subscribe >subscribe >Leave >unsubscribe >unsubscribe left:1", 0},
                  {"200 cAcc leave 200 472 200 200", "joined:0 >subscribe >subscribe >Leave >unsubscribe left:0", 0},
                  {"200 cAcc 200 470 leave", "joined:0 >subscribe >subscribe false >unsubscribe >Leave", 0},
              });
  test::playAll<Client>(
      kActive,
      {
          {"leave 200 200", ">unsubscribe >unsubscribe >Leave", 1},
          {"leave roster cLeave:901 hide 200 404 200", ">unsubscribe >unsubscribe >Leave =405 false left:1", 0},
          {"leave 200 200 +30", ">unsubscribe >unsubscribe >Leave left:0", 0},
          {"leave +30", ">unsubscribe >unsubscribe >Leave left:0", 0},
          {"genc leave genc", "from:server >unsubscribe >unsubscribe >Leave", 3},
          {"leave close", ">unsubscribe >unsubscribe >Leave left:0", 0},
          {"leave abort 200 200 200", ">unsubscribe >unsubscribe >Leave", 0},
          {"break leave", "false", 0},
          {"cLeave:901 leave roster", "removed:4 false =404", 0},
          {"cLeave:902", "removed:5", 0},
          {"cLeave:903", "removed:2", 0},
          {"cLeave:904", "removed:3", 0},
          {"close", "removed:0", 0},
          {"roster garbage say spoil hide", "roster:1 =471 >genericCommand false >Update", 3},
      });
}

TEST(CmcpClientMember, AsksAgainForASubscriptionThatNobodyAnswers) {
  test::playAll<Client>("join 200 cAcc", {{"+30 +3 200 200", ">subscribe >subscribe", 3},
                                          {"500 200 +3 200", ">subscribe", 3},
                                          {"501 200 +3", "", 2},
                                          {"+30 roster +3", "roster:1 >subscribe", 3},
                                          {"roster +30 +3 roster", "roster:1 >subscribe roster:1", 3},
                                          {"break +3 +3", "", 3},
                                          {"+30 leave 200 200 200", ">Leave left:0", 0},
                                          {"+30 abort +3", "", 0},
                                          {"+30 close +3", "removed:0", 0},
                                          {"leave +30", ">Leave left:0", 0}});
  test::playAll<Client>("join 200 break cAcc", {{"+3 +3", "", 3}, {"+3 abort", "", 0}});
  // And in good time for one that would end.
  test::playAll<Client>(kActive, {{"+1199 +1 200 200 +1200", ">subscribe >subscribe >subscribe >subscribe", 3},
                                  {"leave 200 200 200 +1200", ">unsubscribe >unsubscribe >Leave left:1", 0}});
}

TEST(CmcpClientMember, SubscribesAnewWhenNewsMayBeLostOrTheServerHasForgotten) {
  const std::string ended = ">unsubscribe >unsubscribe";
  test::playAll<Client>(kActive,
                        {{"anew anew 200 200 200 roster", (ended + " >subscribe >subscribe roster:1").c_str(), 3},
                         {"anew roster +30 200 200 200 200 +1200",
                          (ended + " roster:1 >subscribe >subscribe >subscribe >subscribe").c_str(), 3},
                         {"anew leave 200 200 200", (ended + " >Leave left:1").c_str(), 0},
                         {"break anew", "", 3},
                         {"+1200 404 200 404", ">subscribe >subscribe >unsubscribe >subscribe", 3}});
}

TEST(CmcpClientMember, AsksAgainForWhatItWantsToReceiveUntilItIsAnswered) {
  test::playAll<Client>(kActive, {{"show again 200 again", ">Show >Show", 3},
                                  {"show 460 again", ">Show", 3},
                                  {"show off again", ">Show >Show >Show", 3},
                                  {"show 500 +3 503 +3 200 +3 again", ">Show >Show >Show", 3},
                                  {"show 500 off 200 +3", ">Show >Show", 3},
                                  {"show 501 +3", ">Show", 3},
                                  {"loud 500 leave +3", ">ShowSelected >unsubscribe >unsubscribe >Leave", 3},
                                  {"show +30 again", ">Show >Show", 3},
                                  {"break show again close", "false removed:0", 0},
                                  {"show other loud 200 again", ">Show >Show >ShowSelected >ShowSelected >Show", 3}});
  Client client;
  client.play(kActive);
  EXPECT_EQ(client.play("show off 200 again"), ">Show >Show >Show") << "the answer was for the first";
  EXPECT_THAT(client.sent(), HasSubstr("<state>off</state>"));
}

TEST(CmcpClientMember, DoesNotAskForASourceThatIsShownAlready) {
  test::playAll<Client>(kActive, {{"show show 200 show other", ">Show >Show", 3},
                                  {"show 200 off show show", ">Show >Show >Show", 3},
                                  {"show 460 show", ">Show >Show", 3},
                                  {"show +30 show", ">Show >Show", 3},
                                  {"show 200 anew show", ">Show >unsubscribe >unsubscribe >Show", 3},
                                  {"break show show", "false false", 3}});
}

TEST(CmcpClientMember, KeepsBackSizesThatFollowOneAnotherFast) {
  test::playAll<Client>(kActive, {{"show small large small large +1 200 200 200 +1", ">Show >Show >Show", 3},
                                  {"small +1 large", ">Show >Show", 3},
                                  {"small large off +1", ">Show >Show", 3},
                                  {"small large off small +1", ">Show >Show >Show", 3},
                                  {"small large leave +1", ">Show >unsubscribe >unsubscribe >Leave", 3}});
  Client client;
  client.play(kActive);
  EXPECT_EQ(client.play("small large small large +1"), ">Show >Show");
  EXPECT_THAT(client.sent(), HasSubstr("<fps>30</fps>"));
}

TEST(CmcpClientMember, ReadsWhatTheServerTells) {
  Client client(ZarCmcpMeshId{"m", 0});
  client.play("join");
  EXPECT_THAT(client.sent(), HasSubstr("<mid>m</mid>"));
  client.play("200 cAcc 200 200 200");
  client.command(2, notify(R"(<content status="partial">
    <p><uri>scip:ann@home</uri><dt>Ann</dt><c>scip:ann</c><dur>3</dur><evt>join</evt>
       <src id="5" type="video"/><src id="6" type="smell"/></p>
    <p><uri>)" + client.ownUri +
                           R"(</uri><dt>Old</dt><c>scip:other</c><dur>12</dur><evt>update</evt></p>
    <p><uri>scip:bob</uri><dt>Bob</dt><c>scip:ann</c><dur>15 min</dur><evt>leave</evt><src id="7" type="audio"/></p></content>)"));
  const ZarSourceDescription camera{.id = "5", .type = ZAR_SOURCETYPE_InteractiveVideo, .streams = {{5}}};
  EXPECT_EQ(client.roster, (ZarCmcpRosterChange{
                               .added = {{"scip:ann", "scip:ann@home", "Ann", {camera}, true, {.recording = true}}},
                               .updated = {{client.ownUri, "", "Old", {}, true, {.hidden = true, .selectable = false}}},
                               .removed = {{"scip:bob", "", "Bob"}}}));

  client.command(3,
                 notify(R"(<content><c>room</c><sp generation="0" id="a">x</sp><sp generation="1">b</sp></content>)"));
  EXPECT_THAT(client.selected, testing::ElementsAre("a", "b"));

  const ZarMeshPkgMeshPackage package{.meshes = {{.id = "m1",
                                                  .gateway = "g",
                                                  .foci = {{.id = "f1", .contactUri = {"scip:f"}, .version = 3},
                                                           {.id = "f2", .event = ZarMeshPkgFocusEvent::leave}},
                                                  .event = ZarMeshPkgMeshEvent::update},
                                                 {.id = "m2", .event = ZarMeshPkgMeshEvent::remove}}};
  client.command(4, notify(xml::write(package)));
  EXPECT_EQ(client.meshes, (ZarCmcpMeshChange{.updated = {{"m1", "g", {{"f1", "", "room", {"scip:f"}, 3}}, {"f2"}}},
                                              .removed = {"m2"}}));

  client.story.clear();
  client.command(4, notify(xml::write(ZarMeshPkgMeshPackage{.status = ZarMeshPkgMeshPackageAttrsStatus::full})));
  EXPECT_EQ(std::exchange(client.story, {}), "meshes:0");
  for (const std::string source : {"", " source=\"\"", " source=\"scip:bob\""})
    client.command(1, "<genc protocol=\"p\"" + source + "><cnt/></genc>");
  EXPECT_EQ(client.story, "from:server from:server from:scip:bob");
  EXPECT_EQ(client.play("leave 200 200 200 200"), ">unsubscribe >unsubscribe >unsubscribe >Leave left:1");
}

TEST(CmcpClientMember, SeesWhoeverADocumentNamesLast) {
  const auto entry = [](const std::string& id, const std::string& event) {
    return "<p><uri>" + id + "</uri><evt>" + event + "</evt></p>";
  };
  Client client;
  client.play(kActive);
  const auto tell = [&](const std::string& status, const std::string& entries) {
    client.command(2, notify("<content status=\"" + status + "\">" + entries + "</content>"));
  };
  tell("partial", entry("a", "leave") + entry("b", "leave") + entry("a", "join"));
  EXPECT_THAT(client.roster.added, testing::ElementsAre(testing::Field(&ZarRosterEntry::participantId, "a")));
  EXPECT_THAT(client.roster.removed, testing::ElementsAre(testing::Field(&ZarRosterEntry::participantId, "b")));
  tell("partial", entry("a", "join") + entry("a", "leave"));
  EXPECT_EQ(client.roster.removed.size(), 1u);

  client.story.clear();
  tell("full", entry("a", "update") + entry("b", "join") + entry("c", "leave"));
  EXPECT_EQ(client.story, "roster:2");
}

TEST(CmcpClientMember, SpeaksTheseTexts) {
  Client client(ZarCmcpMeshId{"m", 4});
  auto& member = *client.member;
  ZarCmcpClientMemberSetDisplayText(member, "Ann");
  ZarCmcpClientMemberSetLocalConferenceId(member, "here");
  ZarCmcpClientMemberSetGhostMode(member, ZarCmcpGhostMode::noGen);
  ZarCmcpClientMemberUpdateFlags(member, {.recording = true, .hidden = false, .selectable = true});
  client.play("hide join");
  EXPECT_EQ(
      client.last,
      R"(<packet xmlns="http://ktlite.local/ns/ZarCmcp.xsd" srcUri=")" + client.ownUri + R"(" dstUri=")" +
          client.peerUri + R"(" version="2"><request transactionId="1">)" +
          R"(<commands xmlns="http://ktlite.local/ns/ZarCmcp.xsd" version="5" from="scip:ann"><from>)" + client.ownUri +
          R"(</from><command><dialogId xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><local>1)" +
          R"(</local></dialogId><cJoin gm="noGen" recording="true" hidden="true"><c>room</c><mid version="4">m</mid>)" +
          "<localConferenceId>here</localConferenceId><session>77</session><dt>Ann</dt></cJoin>"
          "</command></commands></request></packet>");
  EXPECT_THAT(client.ownUri + client.peerUri,
              testing::MatchesRegex("scip:me;tag=[0-9A-F]{16}scip:peer;tag=[0-9A-F]{16}"));
  EXPECT_FALSE(ZarCmcpClientMemberSetDisplayText(member, "Bob"));
  EXPECT_FALSE(ZarCmcpClientMemberSelectAudio(member, 3)) << "the server's dialog isn't known yet";
  client.play("200 cAcc");
  EXPECT_THAT(client.sent(), HasSubstr("<sub><rsrc>room</rsrc><pkg>mesh</pkg><dur>3600</dur></sub>"));

  const ZarShowRequest slow{.frameRate = 5};
  ZarCmcpClientMemberSelectVideo(member, {{2, true}, {96, true}, {0, true, slow}, {2, false, slow}}, false);
  EXPECT_THAT(
      client.sent(),
      HasSubstr(R"(<vid><gen id="0" state="on"><par><fps>5</fps></par></gen><gen id="2" state="off"></gen></vid>)"));
  ZarCmcpClientMemberSelectVideo(member, {{94, true}}, true);
  EXPECT_THAT(
      client.sent(),
      HasSubstr(
          R"(<gen id="93" state="off"></gen><gen id="94" state="on"></gen><gen id="95" state="off"></gen></vid>)"));

  const auto expect = [&](bool sent, const std::string& text) {
    EXPECT_TRUE(sent);
    EXPECT_THAT(client.sent(), HasSubstr("</dialogId>" + text + "</command>"));
  };
  expect(ZarCmcpClientMemberSelectAudio(member, 3),
         "<cShowSel><aud><ct>3</ct><pl>loudestSpeaker</pl></aud></cShowSel>");
  expect(ZarCmcpClientMemberSetSelfViewPolicy(member, ZarCmcpSelfViewPolicy::ShowSelfIfNoOther),
         R"(<cShowSel><vid policy="Show Self If No Other"></vid></cShowSel>)");
  expect(ZarCmcpClientMemberSetDynamicViewPolicy(member, true),
         R"(<cShowSel><vid dynamicViewPolicy="Show Even If Statically Viewed"></vid></cShowSel>)");
  expect(ZarCmcpClientMemberBlockParticipants(member, {"x"}, {"y"}),
         R"(<cShowSel><vid><block id="x" on="true"></block><block id="y" on="false"></block></vid></cShowSel>)");
  expect(ZarCmcpClientMemberShowSource(member, "a", slow),
         "<cShow><sid>a</sid><state>on</state><p><fps>5</fps></p></cShow>");
  expect(ZarCmcpClientMemberShowSourceAutomatically(member, "a"), "<cShow><sid>a</sid><state>auto</state></cShow>");
  expect(ZarCmcpClientMemberHideSource(member, "a"), "<cShow><sid>a</sid><state>off</state></cShow>");
  expect(client.act("say"), R"(<genc protocol="p" source="scip:ann"><cnt><a/></cnt></genc>)");
  expect(client.act("hide"), R"(<cUpd hidden="true"></cUpd>)");
  expect(client.act("leave"), "<cLeave><c>room</c></cLeave>");
}

TEST(CmcpClientMember, TheLogSaysWhyASubscriptionWasRefused) {
  std::string log;
  const auto consumer = ZarLogConsumerConstruct("warning", [&](const ZarLogRecord& record) { log += record.message; });
  for (const auto& [answer, number] :
       {std::pair("+30", 1), {"200-", 2}, {"403", 3}, {"470", 4}, {"472", 5}, {"460", 7}, {"500", 8}}) {
    Client client;
    log.clear();
    client.play(std::string("join 200 cAcc ") + answer);
    EXPECT_THAT(log, HasSubstr("subscribe failed with " + std::to_string(number)));
  }
}
