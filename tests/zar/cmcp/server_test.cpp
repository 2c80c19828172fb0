// The server's dialogs against a scripted participant, and both ends of conference control against each other.
#include "tests/zar/cmcp/scriptedpeer.h"
#include "zar/cmcp/packages.h"

using Result = ZarCmcpResult;
using testing::HasSubstr;

namespace {

// The member is dialog 1; the subscription is 2.
struct Server : test::ScriptedPeer {
  // Runs before member, provided and the inherited story are destroyed, so callbacks that capture
  // this still find them if stopping the stack sets any off.
  ~Server() override { ZarCmcpSignalingStackStop(*stack); }

  // Chooses how joins are answered. The word is captured by copy because the callback runs on a
  // later cJoin, when the argument is gone. "listen" itself leaves the join undecided, for
  // "accept" or "reject" to settle afterwards.
  void listen(const std::string& how) {
    // member is stored first, since act() and the terminate call below dereference it while this
    // callback is still running.
    const auto join = [this, how](const std::shared_ptr<ZarCmcpServerMember>& joining, ZarCmcpConference& conference) {
      member = joining;
      conference.terminated = [this](auto reason) { note("terminated", reason); };
      conference.left = [this] { note("left"); };
      conference.subscribed = [this](auto package) { note("subscribed", package); };
      // "fickle" accepts and then returns an error. The scenes expect just "=460" and no
      // ">Accept", so an acceptance made in here isn't sent ahead of the callback's own verdict.
      if (how == "eager" || how == "fickle") act("accept");
      if (how == "hostile") act("reject");
      // Accepted and then ended before the join has returned: the conference hears "terminated:5"
      // and the peer gets 403, although Ok is returned.
      if (how == "late") act("accept"), ZarCmcpServerMemberTerminate(*member);
      return how == "fickle" ? Result::UnknownConference : Result::Ok;
    };
    // Notes the name given with the request, which is the "scip:claimed" of the command's from
    // attribute. The package "news" is granted and other packages are refused, which the peer sees
    // as 403.
    const auto subscribe = [this](const auto& subscriber, const std::string& name, const ZarCmcpSubscribe& request) {
      provided = subscriber;
      note(name);
      return request.package == "news" ? Result::Ok : Result::PermissionDenied;
    };
    ZarCmcpSignalingStackSetListeners(
        *stack, {.join = join, .subscription = {subscribe, [this](auto&&...) { note("ended"); }}});
  }

  // Returns what the stack's call returned, so that play() notes "false" for a refusal; calls
  // followed by ", true" have no verdict to give. Words on the member need a join first, and
  // "tell:" needs a subscription that reached the provider, or the pointers are null.
  bool act(const std::string& word) override {
    if (word == "listen" || word == "eager" || word == "fickle" || word == "hostile" || word == "late")
      return listen(word), true;
    if (word == "accept") return ZarCmcpServerMemberAccept(*member);
    if (word == "reject") return ZarCmcpServerMemberReject(*member);
    if (word == "boot") return ZarCmcpServerMemberLeave(*member, ZarCmcpLeaveReason::Booted);
    if (word == "say") return ZarCmcpServerMemberSendGenericData(*member, {.protocol = "p"});
    // A bare "&" is not well-formed XML. The scene expects false and no ">genericCommand" for it.
    if (word == "spoil") return ZarCmcpServerMemberSendGenericData(*member, {.protocol = "p", .content = "&"});
    if (word == "nobody") return ZarCmcpServerMemberNotifyRoster(*member, {}), true;
    if (word == "select") return ZarCmcpServerMemberNotifySelectedParticipants(*member, {{"id", "uri"}}), true;
    // Five is the length of "tell:", so "tell:<a/>" notifies "<a/>" and a plain "tell:" tries an
    // empty text.
    if (word.starts_with("tell:")) return ZarCmcpServerSubscriberNotify(*provided, "r", word.substr(5));
    // "again" repeats the join inside the dialog that already exists, by naming our end of it,
    // where "cJoin" leaves our end out and so opens one.
    if (word == "cJoin" || word == "again") return command(1, "<cJoin><c>room</c></cJoin>", word == "cJoin");
    if (word == "cCreate") return command(1, "<cCreate/>", true);
    if (word.starts_with("cLeave:")) return command(1, "<cLeave><c>" + word.substr(7) + "</c></cLeave>");
    if (word == "cUnsub") return command(2, "<cUnsub/>");
    if (word == "bare") return command(2, "<sub><pkg>participant</pkg></sub>", true);
    // "participant@room" subscribes to the package participant of the resource room. It opens the
    // peer's dialog 102, apart from the member's 101, so both can be open together.
    if (const auto at = word.find('@'); at != word.npos)
      return command(2, "<sub><rsrc>" + word.substr(at + 1) + "</rsrc><pkg>" + word.substr(0, at) + "</pkg></sub>",
                     true);
    // Any other word becomes an empty element in the member's dialog, "cUpd" giving <cUpd/>. A
    // misspelt word is therefore sent too, and shows up as an unexpected reply rather than as
    // "false".
    return command(1, '<' + word + "/>");
  }

  // Shared, so the member can still be called after its dialog has ended, as in "reject accept",
  // where the late accept must give false.
  std::shared_ptr<ZarCmcpServerMember> member;
  std::shared_ptr<ZarCmcpServerSubscriber> provided;
};

/// Two stacks whose tunnels hand the packets over at once.
struct Pair : testing::Test {
  // Delivers inside send(), so a whole exchange, replies included, is over when the call that
  // began it returns. The tests can therefore check results without waiting or moving the clock.
  // The completion callback isn't used.
  struct Tunnel final : ZarTunnel {
    bool send(std::string packet, std::function<void(bool)>) override {
      ZarCmcpSignalingStackProcessTunnelPacket(*to, back.lock(), packet);
      return true;
    }
    ZarCmcpSignalingStack* to = nullptr;
    // Weak because the two tunnels point at each other; with shared pointers neither would ever be
    // freed. It is handed over as the tunnel a packet came by, which gives the receiver its way to
    // reply.
    std::weak_ptr<ZarTunnel> back;
  };

  // there carries the client's packets to the server and back carries the server's to the client.
  // They are wired here because the tunnels are constructed before the stacks that they deliver
  // to.
  Pair() {
    for (auto* stack : {client.get(), server.get()}) {
      ZarCmcpSignalingStackAddListener(*stack, stack == client.get() ? "scip:client" : "scip:server");
      ZarCmcpSignalingStackStart(*stack);
    }
    there->to = server.get();
    there->back = back;
    back->to = client.get();
    back->back = there;
  }

  // Writes the values with spaces between and closes the entry with a bar: note("audio", 4) gives
  // "audio 4 | ". Scoped enums have no stream output of their own, so they are written as their
  // numbers.
  template <class... Values>
  void note(const Values&... values) {
    const auto print = [this]<class Value>(const Value& value) {
      if constexpr (std::is_enum_v<Value>)
        story << static_cast<int>(value) << ' ';
      else
        story << value << ' ';
    };
    (print(values), ...);
    story << "| ";
  }
  // Empties the story as it reads it, so each expectation covers just what happened since the one
  // before.
  std::string told() { return std::exchange(story, {}).str(); }
  // Sums both ends, so zero shows that neither side kept a dialog that the other had dropped.
  std::size_t dialogs() {
    return ZarCmcpSignalingStackCountDialogs(*client) + ZarCmcpSignalingStackCountDialogs(*server);
  }

  std::ostringstream story;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<Tunnel> there = std::make_shared<Tunnel>(), back = std::make_shared<Tunnel>();
  const std::shared_ptr<ZarCmcpSignalingStack> client = ZarCmcpSignalingStackConstruct(clock),
                                               server = ZarCmcpSignalingStackConstruct(clock);
};

}  // namespace

TEST(CmcpServerMember, IsAdmittedAndEndsOnce) {
  // With an empty prelude a scene has no listeners until its own first word sets them, hence the
  // 501s of the first one. In the second, the seven words after cJoin match the seven outcomes in
  // order: three replies, a refused boot, the acceptance, and two refusals because the join is
  // already settled.
  test::playAll<Server>(
      "", {
              {"cJoin cCreate news@room", "=501 =501 =470", 0},
              {"listen cJoin again cUpd cAcc boot accept accept reject", "=407 =404 =402 false >Accept false false", 1},
              {"listen cJoin reject accept", ">Reject false", 0},
              {"listen cJoin cLeave:room", "terminated:3", 0},
              {"listen cJoin break accept", "terminated:0 false", 0},
              {"fickle cJoin", "=460", 0},
              {"hostile cJoin", "=403", 0},
              {"late cJoin", "terminated:5 =403", 0},
              {"eager cJoin 404", ">Accept terminated:3", 0},
              {"eager cJoin 403", ">Accept terminated:6", 0},
              {"eager cJoin 500", ">Accept terminated:7", 0},
              {"eager cJoin +30", ">Accept terminated:1", 0},
          });
  // The prelude gets the member accepted and confirmed; play() clears the story, so its ">Accept"
  // doesn't show below. Once we have sent a leave, its end is told as "left" whether the peer
  // confirms it, leaves as well, stays silent for 30 seconds or can't be reached.
  test::playAll<Server>("eager cJoin 200", {
                                               {"cLeave:hall cShow say spoil", "=460 =501 >genericCommand false", 1},
                                               {"cLeave:room say", "terminated:3 false", 0},
                                               {"boot say 200", ">Leave false left", 0},
                                               {"boot cLeave:room 405", ">Leave left", 0},
                                               {"boot +30", ">Leave left", 0},
                                               {"break boot", "left false", 0},
                                               {"close", "terminated:5", 0},
                                           });
}

TEST(CmcpServerSubscriber, FindsItsMemberOrItsProvider) {
  // Subscriptions to the room's own packages reach the member's conference, and other packages
  // reach the provider. Repeats are judged against the last text that the peer confirmed: after
  // "200" the same <a/> gives false, but it is sent again once <b/> has gone out. While
  // unconfirmed, the same text may be repeated, and a notification unanswered for 30 seconds
  // doesn't end the subscription.
  test::playAll<Server>(
      "eager cJoin 200",
      {
          {"select selectedParticipant@room select cUnsub", "subscribed:1 >notify", 1},
          {"participant@room nobody select", "subscribed:0", 2},
          {"mesh@room mesh@room", "subscribed:2 subscribed:2", 2},
          {"participant@hall bare", "=472 =472", 1},
          {"participant@room cLeave:room", "subscribed:0 terminated:3", 0},
          {"news@room tell:<a/> tell: tell:<a cUnsub cUnsub", "scip:claimed >notify false false ended =404", 1},
          {"news@room tell:<a/> 200 tell:<a/> tell:<b/> tell:<a/>", "scip:claimed >notify false >notify >notify", 2},
          {"news@room tell:<a/> tell:<a/> +30 tell:<a/>", "scip:claimed >notify >notify >notify", 2},
          {"news@room close", "scip:claimed terminated:5 ended", 0},
          {"secrets@room", "scip:claimed =403", 1},
      });
  // From here one server lives through all the steps, so their order matters: each subscription
  // stays open for the steps after it.
  Server server;
  // The package is in lower case here and has a capital P in the scene above; both spellings are
  // taken.
  server.play("eager cJoin 200 selectedparticipant@room select");
  EXPECT_EQ(ZarCmcpServerMemberGetInfo(*server.member).name, "scip:peer") << "not the name that it claims";
  EXPECT_THAT(
      server.sent(),
      HasSubstr(
          R"(<evt><content version="72"><c>room</c><sp active="true" generation="0" id="id">uri</sp></content></evt><et>dummyEtag</et>)"));
  // The same selection now goes out with its id as the element's text in place of the uri, and
  // without an id attribute.
  ZarCmcpServerMemberSetPlainSelection(*server.member, true);
  server.play("select");
  EXPECT_THAT(server.sent(), HasSubstr(R"(generation="0">id</sp>)"));
  server.play("participant@room");
  // Ann has every field filled in, while bob has just an id, which then also serves as his uri and
  // display text. The differing flags show in <dur>: 15 for hers, 1 for the defaults.
  ZarCmcpServerMemberNotifyRoster(*server.member, {{"id", "uri", "Ann", {}, false, {true, true, false}}, {"bob"}});
  EXPECT_THAT(server.sent(),
              HasSubstr(R"(<noti><rsrc>room</rsrc><pkg>participant</pkg><evt><content version="72" status="full">)"
                        "<p><uri>uri</uri><dt>Ann</dt><c>id</c><dur>15</dur><evt>join</evt></p>"
                        "<p><uri>bob</uri><dt>bob</dt><c>bob</c><dur>1</dur><evt>join</evt></p></content></evt>"));
  server.play("mesh@room");
  // The final true marks the list as complete, which becomes status="full"; the pair test below
  // passes false to send a change.
  ZarCmcpServerMemberNotifyConferenceFoci(*server.member, {.added = {{"m1", "g", {{"f", "Focus", "hall", {"u"}}}}}},
                                          true);
  EXPECT_THAT(server.sent(),
              HasSubstr("<content status=\"full\"><p><id>m1</id><gw>g</gw><f><id>f</id><ref>Focus</ref><evt>join</evt>"
                        "<ct>u</ct><cId>hall</cId></f><evt>add</evt></p></content>"));
  server.play("news@room break tell:<a/>");
  // No word of the script mends the tunnel, so it is done by hand. The refused <a/> must not count
  // as delivered, or the repeat would be held back as old news.
  server.tunnel->broken = false;
  EXPECT_EQ(server.play("tell:<a/>"), ">notify") << "the peer hasn't got it yet";
  // Runs once, inside the failing send, which has already settled on failure before this mends the
  // tunnel. The inner <b/> goes through and the outer call then returns false. play() notes that
  // result before it collects packets, hence "false >notify".
  server.tunnel->whileSending = [&] {
    server.tunnel->broken = false;
    EXPECT_TRUE(ZarCmcpServerSubscriberNotify(*server.provided, "r", "<b/>"));
  };
  EXPECT_EQ(server.play("break tell:<b/>"), "false >notify") << "nor what fails while it is told again";
  server.play("boot");
  EXPECT_THAT(server.sent(), HasSubstr("<cLeave><c>room</c><rsn>903</rsn></cLeave>"));
  // Set after sent() has collected, because collect() takes peerUri from each packet of ours and
  // would overwrite it. The subscription is sent before the next collect, so it does come from the
  // stranger.
  server.peerUri = "scip:stranger;tag=3";
  EXPECT_EQ(server.play("participant@room"), "=472");
}

TEST(CmcpPackages, KnowTheVersionsOfTheirSchemas) {
  using enum ZarCmcpPackage;
  // The first entry is spelled out as a std::pair so that the type of the braced ones after it can
  // be deduced. The 72 that the notifications above carry doesn't count as current for any of the
  // three.
  for (const auto& [package, version] : {std::pair(Participant, 4u), {SelectedParticipant, 2u}, {Mesh, 2u}}) {
    EXPECT_TRUE(ZarCmcpPackageIsCurrentVersion(package, version));
    EXPECT_FALSE(ZarCmcpPackageIsCurrentVersion(package, 72) || ZarCmcpPackageIsCurrentVersion(package, {}));
  }
}

// The callbacks refer to locals of this body, while the stacks belong to the fixture and outlive
// it. The member therefore has to leave, and both ends to drop their dialogs, before the test
// returns.
TEST_F(Pair, AMembersWishesReachItsConferenceAndItsNewsTheMember) {
  std::shared_ptr<ZarCmcpServerMember> served;
  // served is set before the callbacks are filled in, because admitted accepts through it.
  ZarCmcpSignalingStackSetListeners(*server, {.join = [&](const auto& member, ZarCmcpConference& conference) {
    served = member;
    conference = {
        .admitted = [&] { ZarCmcpServerMemberAccept(*served); },
        .updated = [&](auto flags) { note("flags", flags.recording, flags.hidden, flags.selectable); },
        .showSource = [&](auto id, auto state,
                          auto show) { return note("show", id, state, show ? *show->frameRate : 0), Result::Ok; },
        .selectAudio = [&](auto count) { note("audio", count); },
        .selectVideo = [&](auto all) { return note("video", all.at(0).id, all[0].on, *all[0].show->frameRate), true; },
        .setSelfViewPolicy = [&](auto policy) { note("self", policy); },
        .setDynamicViewPolicy = [&](bool even) { note("dynamic", even); },
        .blockParticipants = [&](auto block, auto unblock) { note("block", block.at(0), unblock.at(0)); }};
    return Result::Ok;
  }});
  const auto member =
      ZarCmcpSignalingStackCreateClientMember(*client, {there, "scip:ann", ""}, "room", ZarCmcpMeshId{"m"});
  ZarCmcpRosterChange roster;
  ZarCmcpMeshChange meshes;
  // Set before joining, this is not told as an update of its own, but it is kept. The recording
  // update then arrives as "flags 1 0 0", with selectable still off, and the next one as "flags 1
  // 0 1": each call changes just the fields it names.
  ZarCmcpClientMemberUpdateFlags(*member, {.selectable = false});
  ASSERT_TRUE(ZarCmcpClientMemberJoin(*member, {.leaveCompleted = [&](bool cleanly) { note("left", cleanly); },
                                                .rosterModified = [&](auto change) { roster = change; },
                                                .meshesModified = [&](auto change) { meshes = change; }}));
  ZarCmcpClientMemberUpdateFlags(*member, {.recording = true});
  ZarCmcpClientMemberUpdateFlags(*member, {.selectable = true});
  // The three ways of showing a source arrive as states 0, 1 and 2. The last number is the frame
  // rate, written as 0 where no request came along, so "b" reads "show b 1 0".
  ZarCmcpClientMemberShowSource(*member, "a", ZarShowRequest{.frameRate = 5});
  ZarCmcpClientMemberHideSource(*member, "b");
  ZarCmcpClientMemberShowSourceAutomatically(*member, "c");
  ZarCmcpClientMemberSelectAudio(*member, 4);
  ZarCmcpClientMemberSelectVideo(*member, {{6, true, ZarShowRequest{.frameRate = 7}}}, false);
  ZarCmcpClientMemberSetSelfViewPolicy(*member, ZarCmcpSelfViewPolicy::ShowSelfIfNoOther);
  ZarCmcpClientMemberSetDynamicViewPolicy(*member, true);
  ZarCmcpClientMemberBlockParticipants(*member, {"x"}, {"y"});
  EXPECT_EQ(
      told(),
      "flags 1 0 0 | flags 1 0 1 | show a 0 5 | show b 1 0 | show c 2 0 | audio 4 | video 6 1 7 | self 2 | dynamic 1 | "
      "block x y | ");

  // One entry of each kind, with different fields filled or left empty. Comparing whole structures
  // shows that both survive being written by one stack and read by the other.
  const ZarCmcpRosterChange change{
      .added = {{"scip:ann", "scip:home", "Ann", {{.id = "9", .name = "Mic"}}, true, {.recording = true}}},
      .updated = {{"b", "", "Bob", {}, false, {.hidden = true}}},
      .removed = {{"c", "", "Cy", {}, false, {.selectable = false}}}};
  ZarCmcpServerMemberNotifyRosterChange(*served, change);
  EXPECT_EQ(roster, change);
  const ZarCmcpMeshChange foci{.added = {{"m1", "g", {{"f", "Focus", "hall", {"u1", "u2"}, 2}}}},
                               .updated = {{"m2", {}, {}, {"gone"}}},
                               .removed = {"m3"}};
  ZarCmcpServerMemberNotifyConferenceFoci(*served, foci, false);
  EXPECT_EQ(meshes, foci);

  // The server's reply comes back within this call, so the leave is already complete, and clean,
  // when told() is read.
  EXPECT_TRUE(ZarCmcpClientMemberLeave(*member));
  EXPECT_EQ(told(), "left 1 | ");
  EXPECT_EQ(dialogs(), 0u);
}

TEST_F(Pair, AControllerCreatesChangesAndDestroysAConference) {
  std::shared_ptr<ZarCmcpServerConference> served;
  // The server's create callback compares what arrives with this, so a field lost or altered on
  // the way would turn the creation into a refusal.
  const ZarCmcpConferenceCreate description{
      .name = "Hall",
      .id = "abc",
      .profile = ZarCmcpProfile{{.interactiveAudio = false}, {{"ann", {.interactiveVideo = true}}}}};
  // The destroy handler captures the conference by value, so the conference's own handler keeps it
  // alive. That loop has to be broken when the conference ends, which the use count near the end
  // checks.
  ZarCmcpSignalingStackSetListeners(
      *server, {.create = [&](const auto& conference, const auto& asked, ZarCmcpConferenceHandler& handler) {
        served = conference;
        handler = {
            .modify = [&](const auto& modify) { return note("modify", modify.name), Result::Ok; },
            .destroy = [&, conference](const auto&) { return note("destroy"), Result::PermissionDenied; },
            .mesh = [&](const auto& mesh) { return note("mesh", mesh.source.node, *mesh.meshId.version), Result::Ok; },
            .addUser = [&](const auto& user) { return user.id == "ann" ? Result::Ok : Result::PermissionDenied; }};
        return asked == description ? Result::Ok : Result::ShuttingDown;
      }});
  const ZarCmcpControllerListener listener{
      .created = [&](auto result, auto asked, auto name) { note("created", result, asked.name, name.value_or("-")); },
      .modified = [&](auto result, auto id) { note("modified", result, id); },
      .destroyed = [&](auto id) { note("destroyed", id); },
      .meshed = [&](auto result, auto where, auto id) { note("meshed", result, where.node, id); },
      .unmeshed = [&](auto result, auto where,
                      auto id) { note("unmeshed", result, where.node, id.value, id.version.value_or(0)); },
      .userAdded = [&](auto result, auto user) { note("added", result, user.resource); },
      .joined = [&](auto who) { note("joined", who.resource); },
      .left = [&](auto who) { note("left", who.resource); }};

  // "Other" differs from the description, so the server refuses it: the result is 2, the "-"
  // stands for a missing name, and no dialog is left.
  auto controller = ZarCmcpSignalingStackCreateConferenceCreator(*client, there, listener);
  ZarCmcpConferenceControllerCreate(*controller, {.name = "Other"});
  EXPECT_EQ(told(), "created 2 Other - | ");
  EXPECT_EQ(dialogs(), 0u);

  controller = ZarCmcpSignalingStackCreateConferenceCreator(*client, there, listener);
  // Nothing has been created yet, so this must be refused here; "Early" doesn't appear in the
  // story below.
  EXPECT_FALSE(ZarCmcpConferenceControllerModify(*controller, "abc", "Early"));
  ZarCmcpConferenceControllerCreate(*controller, description);
  ZarCmcpConferenceControllerModify(*controller, "abc", "Big hall");
  ZarCmcpConferenceControllerAddUser(*controller, {"abc", "phone", "ann"});
  ZarCmcpConferenceControllerAddUser(*controller, {"abc", "desk", "bob"});
  // The server's Ok doesn't yet count as meshed: "mesh here 3" is noted by its handler, and the
  // controller hears "meshed" after the server sends it below. Unmeshing has no handler, so that
  // fails at once with 2, its absent version written as 0.
  ZarCmcpConferenceControllerMesh(*controller, {{"abc", "here"}, {"def", "there"}, {"m", 3}});
  ZarCmcpConferenceControllerUnmesh(*controller, {{"abc", "here"}, {"def", "there"}, "m"});
  EXPECT_EQ(told(),
            "created 0 Hall abc | modify Big hall | modified 0 abc | added 0 phone | added 2 desk | mesh here 3 | "
            "unmeshed 2 there m 0 | ");
  EXPECT_THAT(ZarCmcpServerConferenceGetCreator(*served), testing::StartsWith("scip:client;tag="));

  ZarCmcpServerConferenceSendMeshed(*served, {{"def", "there"}, "m"});
  ZarCmcpServerConferenceSendUnmeshed(*served, {{"def", "there"}, {"m", 4}});
  ZarCmcpServerConferenceSendJoined(*served, {"abc", "phone"});
  ZarCmcpServerConferenceSendLeft(*served, {"abc", "desk"});
  // The handler answers PermissionDenied, yet the controller is still told "destroyed" and both
  // dialogs go: a refusal doesn't keep the conference.
  ZarCmcpConferenceControllerDestroy(*controller, "abc");
  EXPECT_EQ(told(), "meshed 0 there m | unmeshed 0 there m 4 | joined phone | left desk | destroy | destroyed abc | ");
  EXPECT_EQ(dialogs(), 0u);
  EXPECT_EQ(served.use_count(), 1) << "its handler held it";

  // The returned controller is dropped at the end of this statement, before it has created
  // anything.
  ZarCmcpSignalingStackCreateConferenceCreator(*client, there, listener);
  EXPECT_EQ(dialogs(), 0u) << "a controller ends when it is dropped";
}

TEST_F(Pair, AnythingCanBeSubscribedTo) {
  std::shared_ptr<ZarCmcpServerSubscriber> served;
  const auto subscribe = [&](const auto& subscriber, const std::string&, const ZarCmcpSubscribe& request) {
    served = subscriber;
    for (const auto& resource : request.resource) note("asks", request.package, resource);
    return request.package == "news" ? Result::Ok : Result::PermissionDenied;
  };
  ZarCmcpSignalingStackSetListeners(
      *server,
      {.subscription = {subscribe, [&](auto&, auto&, const auto& request) { note("ended", request.package); }}});
  const ZarCmcpNotificationListener listener{
      .notified = [&](const auto& resource, const auto& event) { return note(resource, event), Result::Ok; },
      .failed = [&](auto why) { note("failed", why); }};
  // The subscription is requested and granted within this call, so served is set for the
  // notification that follows. That has to come before "secrets", whose request replaces served.
  auto news = ZarCmcpSignalingStackCreateClientSubscription(*client, there, "news", {"here", "there"}, listener);
  EXPECT_TRUE(ZarCmcpServerSubscriberNotify(*served, "there", "<a/>"));
  EXPECT_EQ(told(), "asks news here | asks news there | there <a/> | ");
  const auto secrets = ZarCmcpSignalingStackCreateClientSubscription(*client, there, "secrets", {"here"}, listener);
  // Dropping the handle is what unsubscribes. There is "ended news" but no "ended secrets", since
  // a refused subscription never began.
  news = nullptr;
  EXPECT_EQ(told(), "asks secrets here | failed 3 | ended news | ");
  EXPECT_EQ(dialogs(), 0u);
}

TEST(CmcpServerConference, IsCreatedOnce) {
  Server server;
  ZarCmcpSignalingStackSetListeners(*server.stack,
                                    {.create = [&](auto&&...) { return server.note("made"), Result::Ok; }});
  server.play("cCreate");
  // Sent directly, since play() would clear "made" from the story. It names our end of the dialog,
  // so it is a second creation in the same one and gets 407, as a repeated join does.
  server.command(1, "<cCreate/>");
  EXPECT_EQ(server.story, "made =407");
}

TEST(CmcpController, ACreationThatNamesNoDialogHasFailed) {
  Server peer;
  const auto controller = ZarCmcpSignalingStackCreateConferenceCreator(
      *peer.stack, peer.tunnel, {.created = [&](auto result, auto&&...) { peer.note("created", result); }});
  ZarCmcpConferenceControllerCreate(*controller, {});
  // The command was sent outside play(), so it must be collected before the peer can reply to it;
  // reply() insists on an open command.
  peer.collect();
  // The result is 200, but the reply leaves out the peer's number for the dialog. The creation is
  // told as failed and the dialog is dropped.
  EXPECT_EQ(peer.play("200-"), "created:1");
  EXPECT_EQ(ZarCmcpSignalingStackCountDialogs(*peer.stack), 0u);
}

TEST(CmcpController, WhatWaitsToBeToldGoesToTheNextListener) {
  Server peer;
  std::shared_ptr<ZarCmcpConferenceController> controller;
  // Runs while "joined" is being told. The peer's "left" arrives in the middle of it, and the
  // listener is then replaced. The old one has no left callback, so "next" shows that the news
  // waited for joined to return and went to the listener set by then.
  const auto handOver = [&](auto) {
    peer.command(1, "<left/>");
    ZarCmcpConferenceControllerSetListener(*controller, {.left = [&](auto) { peer.note("next"); }});
  };
  controller = ZarCmcpSignalingStackCreateConferenceCreator(*peer.stack, peer.tunnel, {.joined = handOver});
  ZarCmcpConferenceControllerCreate(*controller, {});
  peer.collect();
  EXPECT_EQ(peer.play("200 joined"), "next");
}
