// What a member does in a room: properties, moderation, chat, cameras and invitations.
#include "base/zarlog/log.h"
#include "tests/zar/portal/plugin/roomfixture.h"
#include "zar/conferenceserver/confclient/confclient.h"
#include "zar/portal/soap.h"
#include "zar/portal/soap.xsd.h"

namespace test {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using Changed = ZarRoomChangeResult;
using Clearance = ZarRoomClearance;

class InRoom : public RoomTest {
 public:
  /// The requests about the room since the last call.
  Texts asked() {
    const Texts all = actions();
    const std::set<std::string> unasked = {"searchMyContacts", "getRecordingProfiles", "getRavidOridozLibrary"};
    Texts recent(all.begin() + std::exchange(seen_, std::ssize(all)), all.end());
    std::erase_if(recent, [&](const auto& action) { return unasked.contains(action); });
    return recent;
  }

  /// The result that `request` gives to its callback.
  static std::string resultOf(Person& person, const std::function<void(ZarRoomMembership::ChangeCallback)>& request) {
    const auto nth = person.heard->lines("changed").size() + 1;
    request([diary = person.heard](Changed result) { diary->note(lineOf(result)); });
    return person.heard->await("changed", nth);
  }
  static std::string lineOf(Changed result) { return "changed " + numberOf(result); }
  static std::string change(Person& person, const ZarRoomProperties& wanted) {
    return resultOf(person, [&](auto done) { person.membership->setProperties(wanted, done); });
  }
  static std::string askForRole(Person& person, const std::string& pin) {
    return resultOf(person, [&](auto done) {
      EXPECT_TRUE(person.membership->setClearances({{person.userId, Clearance::Moderator}}, {pin}, done));
    });
  }

  static std::string moderation(const std::string& entity, const std::string& action, const std::string& whom = {},
                                bool canUnmute = false) {
    return R"({"category":"moderation","body":{"entity":")" + entity + R"(","action":")" + action + '"' +
           (whom.empty() ? "" : R"(,"participant":")" + whom + '"') +
           (canUnmute ? R"(,"properties":"canUnmute")" : "") + "}}";
  }
  /// Gives the result.
  static std::string moderate(Person& person, const std::string& message) {
    const auto nth = person.heard->lines("app request").size() + 1;
    return person.membership->sendAppMessage("request", message) ? person.heard->await("app request", nth) : "refused";
  }

 private:
  std::ptrdiff_t seen_ = 0;
};

auto hasMember(const std::string& name, const std::string& value) {
  return HasSubstr('"' + name + "\":\"" + value + '"');
}

// ---- properties

TEST_F(InRoom, PropertiesAreReadAsFarAsTheRightsGo) {
  Person &gil = seat("Gil"), &bob = seat("Bob"), &owner = seat("Ann");
  portal.changeRoom(room, [](auto& it) { it.isLocked = true, it.moderatorPin = "77"; });
  for (Person& person : people) person.read();
  asked();

  const auto ofGuest = gil.read().first;
  EXPECT_THAT(asked(), IsEmpty());
  EXPECT_EQ(ofGuest.name, "standup");
  EXPECT_EQ(ofGuest.secureConnection, true);

  const auto ofMember = bob.read().first;
  EXPECT_THAT(asked(), ElementsAre("getEntityByEntityId"));
  EXPECT_EQ(ofMember.name, "standup");
  EXPECT_EQ(ofMember.type, ZarRoomType::Topic);
  EXPECT_EQ(ofMember.membersOnly, true);
  EXPECT_EQ(ofMember.passwordProtected, false);
  EXPECT_EQ(ofMember.hasModeratorPin, true);
  EXPECT_EQ(ofMember.roomUrl, "https://" + portal.address() + "/join/room-key");
  EXPECT_THAT(*ofMember.clearances, testing::UnorderedElementsAre(std::pair(owner.userId, Clearance::Owner),
                                                                  std::pair(bob.userId, Clearance::Member)));
  EXPECT_FALSE(ofMember.moderatorUrl || ofMember.invitation);

  // The invitation is kept, until the PIN that it names is changed.
  const auto ofOwner = owner.read().first;
  EXPECT_THAT(asked(), ElementsAre("getEntityByEntityId", "getModeratorUrlWithToken", "getLectureModeParticipants"));
  EXPECT_EQ(ofOwner.moderatorUrl, "https://" + portal.address() + "/moderate/" + room);
  const auto text = "Join " + *ofMember.roomUrl;
  EXPECT_EQ(ofOwner.invitation, (ZarRoomInvitation{text, "A meeting", "<p>" + text + "</p>"}));
  EXPECT_EQ(change(owner, {.roomPin = "4321"}), lineOf(Changed::Ok));
  EXPECT_EQ(portal.room(room).pin, "4321");
  EXPECT_EQ(owner.read().first.passwordProtected, true);
  EXPECT_THAT(asked(), testing::Contains("getInviteContent"));

  answer("getModeratorUrlWithToken", ConferencePortal::fault("GeneralFault", "No"));
  const auto [partial, result] = owner.read();
  EXPECT_EQ(result, ZarRoomGetPropertiesResult::Ok);
  EXPECT_FALSE(partial.moderatorUrl);
  answer("getEntityByEntityId", ConferencePortal::fault("GeneralFault", "No"));
  EXPECT_EQ(owner.read().second, ZarRoomGetPropertiesResult::MiscLocalError);
}

TEST_F(InRoom, ALongLectureListIsReadInPagesWhileTheyBringNews) {
  portal.script("getLectureModeParticipants", [](const loopback::Request& request, const auto&) {
    const auto message = ZarPortalSoapRead(request.body);
    const auto filter = *message.get<ZarPortalUserProtocolGetLectureModeParticipantsRequest>()->Filter;
    ZarPortalUserProtocolGetLectureModeParticipantsResponse page{.total = 250};
    for (auto i = *filter.start; i < std::min<int>(250, *filter.start + *filter.limit); ++i)
      page.LectureModeParticipant.push_back({.entityID = numberOf(1000 + i), .participantID = numberOf(5000 + i)});
    return loopback::Answer{.body = ZarPortalSoapWrite(ZarPortalSoapBodyType::Message(page))};
  });
  Person& owner = arrive("Ann");
  owner.read();
  EXPECT_EQ(countOf("getLectureModeParticipants"), 13);
  moderate(owner, moderation("camera", "mute", "User_1249"));
  EXPECT_THAT(last("stopVideo").body, HasSubstr("participantID>5249<"));
  owner.read();
  EXPECT_EQ(countOf("getLectureModeParticipants"), 14);
}

TEST_F(InRoom, AChangeIsSentInOrderAndEndsAtItsFirstFailure) {
  Person &owner = seat("Ann"), &bob = seat("Bob");
  owner.read(), bob.read();
  EXPECT_EQ(change(bob, {.membersOnly = true}), lineOf(Changed::Unauthorized));
  ASSERT_EQ(change(owner, {.recording = true}), lineOf(Changed::Ok));
  EXPECT_TRUE(portal.room(room).isRecorded);
  owner.read();  // names the recorder

  ZarRoomProperties wanted{.membersOnly = true, .recording = false, .profiles = ZarRoomProfiles{}};
  wanted.profiles->defaults[kZarRoomInteractiveAudio] = ZarRoomPermission::Disabled;
  for (const std::string& user : {bob.userId, std::string("User_gone")})
    ZarRoomProfilesSetValue(*wanted.profiles, user, kZarRoomInteractiveAudio, ZarRoomPermission::Enabled);
  answer("lockRoom", ConferencePortal::fault("UnheardOfFault", "What?"));
  asked();
  EXPECT_EQ(change(owner, wanted), lineOf(Changed::MiscRemoteError));
  EXPECT_THAT(asked(), ElementsAre("stopRecording", "lockRoom"));
  EXPECT_THAT(last("stopRecording").body, HasSubstr("recorderID>7<"));

  hold("lockRoom");
  EXPECT_TRUE(owner.membership->setProperties(
      wanted, [diary = owner.heard](Changed it) { diary->note("first " + numberOf(it)); }));
  EXPECT_EQ(change(owner, {.roomPin = "1"}), lineOf(Changed::NotAcceptable));
  release();
  EXPECT_EQ(owner.heard->await("first"), "first 0");
  EXPECT_THAT(asked(), ElementsAre("lockRoom", "muteAudioServerAll", "unmuteAudio"));
  EXPECT_TRUE(portal.room(room).isLocked);
  EXPECT_FALSE(seatOf(owner)->audio);
  EXPECT_TRUE(seatOf(bob)->audio);
}

TEST_F(InRoom, RecordersAndTheRefreshChangeThePropertiesUntilTheMediaEnds) {
  Person& bob = seat("Bob");
  const auto addRecorder = [&](const std::string& id, const std::string& status) {
    ZarCsConfDataMessage message;
    message.RecorderTable.emplace().Updates.Recorders.push_back(
        {ZarCsConfDataParserItemType::Add, id, "1", "name", "type", "", "source", status, "scip:" + id});
    router.publish(conference, message);
  };
  addRecorder("recorder", "Recording Paused");
  ASSERT_TRUE(eventually([&] { return bob.heard->properties().recording == true; }));
  EXPECT_EQ(bob.heard->properties().recordingPaused, true);
  EXPECT_EQ(bob.heard->properties().webcasting, false);
  addRecorder("another", "Recording WebCasting");
  ASSERT_TRUE(eventually([&] { return bob.heard->properties().webcasting == true; }));
  EXPECT_EQ(bob.heard->properties().recordingPaused, true);

  portal.changeRoom(room, [](auto& it) { it.isLocked = true; });
  bob.clock->advance(30s);
  EXPECT_TRUE(eventually([&] { return bob.heard->properties().membersOnly == true; }));
  EXPECT_EQ(bob.heard->properties().recording, true);

  bob.mediaAfter([&] { bob.membership->stopMedia(); });
  EXPECT_EQ(bob.read().first.recording, false);
}

// ---- moderation

TEST_F(InRoom, EachModerationGivesItsRequestAndItsResult) {
  Person &owner = seat("Ann", true), &bob = seat("Bob");
  owner.read(), bob.read();
  const struct {
    const char *entity, *action;
    bool isForBob, canUnmute;
    const char *request, *detail = "";
  } rows[] = {
      {"microphone", "mute", true, false, "muteAudio"},
      {"microphone", "mute", true, true, "muteAudioLocal"},
      {"microphone", "mute", false, false, "muteAudioServerAll", "muteState>true<"},
      {"microphone", "mute", false, true, "muteAudioClientAll"},
      {"microphone", "unmute", true, false, "unmuteAudio"},
      {"microphone", "unmute", false, false, "muteAudioServerAll", "muteState>false<"},
      {"camera", "mute", true, false, "stopVideo"},
      {"camera", "mute", true, true, "muteVideoLocal"},
      {"camera", "mute", false, false, "muteVideoServerAll", "muteState>true<"},
      {"camera", "mute", false, true, "muteVideoClientAll"},
      {"camera", "unmute", true, false, "startVideo"},
      {"camera", "unmute", false, false, "muteVideoServerAll", "muteState>false<"},
      {"LectureMode", "StartLecture", false, false, "startLectureMode"},
      {"LectureMode", "SetPresenter", true, false, "setPresenter"},
      {"LectureMode", "RemovePresenter", true, false, "removePresenter"},
      {"LectureMode", "RaiseHand", true, false, "raiseHand"},
      {"LectureMode", "UnraiseHand", true, false, "unraiseHand"},
      {"LectureMode", "DismissRaisedHand", true, false, "dismissRaisedHand"},
      {"LectureMode", "DismissAllRaisedHands", true, false, "dismissAllRaisedHands"},
      {"LectureMode", "StopLecture", false, false, "stopLectureMode"},
  };
  asked();
  for (const auto& row : rows) {
    SCOPED_TRACE(row.request);
    const auto result =
        moderate(owner, moderation(row.entity, row.action, row.isForBob ? addressOf(bob) : "", row.canUnmute));
    EXPECT_THAT(result, AllOf(hasMember("category", "moderationResult"), hasMember("action", row.action),
                              hasMember("status", "ok")));
    EXPECT_EQ(testing::Value(result, hasMember("participant", bob.userId)), row.isForBob);
    EXPECT_THAT(asked(), ElementsAre(row.request));
    const auto body = last(row.request).body;
    EXPECT_THAT(body, HasSubstr(row.detail));
    if (body.find("participantID") == body.npos) continue;
    EXPECT_THAT(body, HasSubstr("participantID>" + seatOf(bob)->participantId + '<'));
  }

  const auto setPin = [](const std::string& pin) {
    return R"({"category":"moderationAuthorization","body":{"role":"moderator","action":"SetModeratorPin",)"
           R"("authorizationType":"passCode","authorizationValue":")" +
           pin + "\"}}";
  };
  EXPECT_THAT(moderate(owner, setPin("letters")), hasMember("status", "invalidInput"));
  EXPECT_THAT(moderate(owner, setPin("77")), hasMember("status", "ok"));
  EXPECT_EQ(portal.room(room).moderatorPin, "77");

  // An unknown user id is refused, even while there is a presenter.
  moderate(owner, moderation("LectureMode", "SetPresenter", bob.userId));
  ASSERT_TRUE(eventually([&] { return owner.membership->presenter() == seatOf(bob)->address; }));
  asked();
  EXPECT_EQ(moderate(owner, moderation("microphone", "mute", "User_unknown")), "refused");
  EXPECT_EQ(moderate(owner, "{"), "refused");
  EXPECT_THAT(moderate(owner, moderation("LectureMode", "RemovePresenter", owner.membership->presenter())),
              hasMember("participant", bob.userId));
  EXPECT_THAT(asked(), ElementsAre("removePresenter"));

  EXPECT_TRUE(owner.membership->disconnectParticipants(Texts{"User_unknown", bob.userId}, "out"));
  EXPECT_THAT(owner.heard->await("app out"), AllOf(hasMember("action", "DisconnectOne"), hasMember("status", "ok")));
  EXPECT_EQ(bob.heard->await("media disabled"), test::lineOf(Disabled::Booted));
  EXPECT_TRUE(owner.membership->disconnectParticipants(std::nullopt, "all"));
  EXPECT_EQ(owner.heard->await("media disabled"), test::lineOf(Disabled::Booted));
}

TEST_F(InRoom, TheRoleIsWonByPinAndLostByARefusal) {
  portal.changeRoom(room, [](auto& it) { it.moderatorPin = "77"; });
  Person &bob = seat("Bob"), &gil = seat("Gil");
  const auto clearance = [&] { return ZarRoomPropertiesGetClearance(bob.heard->properties(), bob.userId); };
  EXPECT_FALSE(gil.membership->setClearances({{gil.userId, Clearance::Moderator}}, {"77"}, [](auto) {}));
  EXPECT_EQ(askForRole(bob, "78"), lineOf(Changed::Unauthorized));
  EXPECT_EQ(clearance(), Clearance::NonMember);
  ASSERT_EQ(askForRole(bob, "77"), lineOf(Changed::Ok));
  EXPECT_EQ(clearance(), Clearance::Moderator);

  ASSERT_THAT(moderate(gil, moderation("LectureMode", "RaiseHand", gil.userId)), hasMember("status", "ok"));
  bob.clock->advance(10s);
  EXPECT_EQ(bob.heard->await("hands"), "hands " + gil.userId);
  EXPECT_THAT(moderate(bob, moderation("LectureMode", "DismissRaisedHand", gil.userId)), hasMember("status", "ok"));
  EXPECT_THAT(gil.heard->await("app placeholder"), hasMember("action", "dismissRaisedHand"));

  portal.changeRoom(room, [](auto& it) { it.moderatorPin = "88"; });
  EXPECT_THAT(moderate(bob, moderation("camera", "mute")), hasMember("status", "unauthorized"));
  EXPECT_EQ(clearance(), Clearance::NonMember);
  const auto polls = countOf("getLectureModeParticipants");
  bob.clock->advance(10s);
  bob.read();
  EXPECT_EQ(countOf("getLectureModeParticipants"), polls);
}

TEST_F(InRoom, MutesAndLectureModeArrive) {
  Person &owner = seat("Ann"), &bob = seat("Bob");
  std::size_t orders = 0;
  const auto orderAfter = [&](const std::string& message) {
    moderate(owner, message);
    return bob.heard->await("app placeholder", ++orders);
  };
  const auto becomes = [&](ZarRoomSourceKind kind, ZarRoomPermission value) {
    return eventually([&] {
      const auto profiles = bob.heard->properties().profiles.value_or(ZarRoomProfiles{});
      return ZarRoomProfilesGetEffective(profiles, bob.userId, kind) == value;
    });
  };
  const auto isOrder = [](const char* entity, const char* action) {
    return AllOf(hasMember("entity", entity), hasMember("action", action), testing::Not(HasSubstr("canUnmute")));
  };
  EXPECT_THAT(orderAfter(moderation("microphone", "mute", bob.userId, true)),
              AllOf(hasMember("action", "mute"), hasMember("properties", "canUnmute")));
  EXPECT_THAT(orderAfter(moderation("camera", "mute", bob.userId)), isOrder("camera", "mute"));
  EXPECT_TRUE(becomes(kZarRoomInteractiveVideo, ZarRoomPermission::Disabled));
  EXPECT_TRUE(becomes(kZarRoomInteractiveAudio, ZarRoomPermission::NotSet));
  EXPECT_THAT(orderAfter(moderation("camera", "unmute", bob.userId)), isOrder("camera", "unmute"));
  EXPECT_TRUE(becomes(kZarRoomInteractiveVideo, ZarRoomPermission::Enabled));

  EXPECT_THAT(orderAfter(moderation("LectureMode", "SetPresenter", owner.userId)), isOrder("microphone", "mute"));
  EXPECT_TRUE(becomes(kZarRoomInteractiveAudio, ZarRoomPermission::Disabled));
  EXPECT_EQ(bob.heard->properties().lectureMode, true);
  EXPECT_EQ(bob.membership->presenter(), seatOf(owner)->address);
  EXPECT_EQ(bob.heard->lines("presenter").size(), 1u);
  EXPECT_THAT(orderAfter(moderation("LectureMode", "StopLecture")), isOrder("microphone", "unmute"));
  EXPECT_TRUE(becomes(kZarRoomInteractiveAudio, ZarRoomPermission::Enabled));
  EXPECT_EQ(bob.heard->properties().lectureMode, false);
}

// ---- chat and cameras

TEST_F(InRoom, ChatReachesEverybodyOrOne) {
  Person &ann = seat("Ann"), &bob = seat("Bob", true), &gil = seat("Gil");
  ann.read();
  std::string longest;
  for (int i = 0; i < 1024; ++i) longest += "€";
  const std::string special = "SpecialMessage::msgClass:MSGCLASS_HUNTER:msgType:MSGTYPE_PRIVATE:msgExtraData:";
  ZarRoomMembership& from = *ann.membership;
  EXPECT_FALSE(from.sendMessage(longest + '!'));
  EXPECT_FALSE(from.sendPrivateMessage(bob.userId, longest + '!'));
  EXPECT_FALSE(from.sendPrivateMessage("User_unknown", "lost"));
  EXPECT_FALSE(from.sendMessage(special + "User_unknown:messageBody:lost"));
  EXPECT_TRUE(from.sendPrivateMessage(bob.userId, "<psst & co>"));
  EXPECT_TRUE(from.sendMessage(special + gil.userId + ":messageBody:" + longest + '!'));
  EXPECT_TRUE(from.sendMessage(longest));

  for (Person* person : {&bob, &gil}) person->heard->await("chat", 2);
  const std::string toBob = "chat " + addressOf(ann) + " Ann ", toGil = "chat " + ann.userId + " Ann ";
  EXPECT_THAT(bob.heard->lines("chat"), ElementsAre(toBob + "whispers <psst & co>", toBob + "says " + longest));
  EXPECT_THAT(gil.heard->lines("chat"), ElementsAre(toGil + "whispers " + longest + '!', toGil + "says " + longest));
}

std::optional<ZarCameraControlCapabilities> cameraOf(Person& viewer, const Person& owner) {
  return viewer.heard->known([&](auto& all) {
    const auto entry = all.roster.find(owner.userId);
    return entry == all.roster.end() ? std::nullopt : entry->second.sources.at(1).cameraControl;
  });
}

TEST_F(InRoom, ACameraIsPublishedAndSteered) {
  Person &ann = seat("Ann"), &bob = arrive("Bob");
  ZarCameraControlCapabilities camera{.id = "front"};
  camera.parameters["pan-tilt"]["nudge"] = {{-5, 5}};
  camera.parameters["zoom"]["relative"];
  bob.capabilities.sources->at(1).cameraControl = camera;
  ASSERT_EQ(bob.enter(), kEnabled);
  camera.parameters["pan-tilt"]["nudge"].reset();  // a publication has no ranges
  ASSERT_TRUE(eventually([&] { return cameraOf(ann, bob) == camera; }));

  using Commands = decltype(ZarXmppFeccCommands::commands);
  const auto steer = [&](const std::string& id, Commands commands) {
    return ann.membership->controlCamera(bob.userId, id, {.commands = std::move(commands)});
  };
  EXPECT_FALSE(steer("front", {}));
  EXPECT_FALSE(steer("front", {ZarXmppFeccNudge{"roll", 1}}));
  EXPECT_FALSE(ann.membership->controlCamera("User_unknown", "front", {.commands = {ZarXmppFeccStop{}}}));
  EXPECT_TRUE(steer("front", {ZarXmppFeccNudge{"pan", 0}, ZarXmppFeccGo{"tilt", 0.5, 700}, ZarXmppFeccStop{}}));
  EXPECT_TRUE(steer("camera", {ZarXmppFeccNudge{"zoom", 3}}));
  bob.heard->await("steer", 4);
  EXPECT_THAT(bob.heard->lines("steer"),
              ElementsAre("steer front by Ann nudge pan -1", "steer front by Ann go tilt 1 700",
                          "steer front by Ann stop", "steer front by Ann nudge zoom 1"));
}

TEST_F(InRoom, AFirstGenerationCameraThatCameBeforeItsParticipantIsNudgedByAStart) {
  Person &ann = seat("Ann"), &bob = arrive("Bob");
  ASSERT_TRUE(bob.findRoute());
  ZarCsConfDataMessage message;
  message.CameraTable.emplace().Updates.Cameras.push_back(
      {ZarCsConfDataParserItemType::Add, ZarCsConfDataAltIdFromUri(addressOf(bob)), "old", "name", "",
       ZarCsConfClientCameraControlConstructString(zarCameraControl::Camera), "", "Ready", addressOf(bob)});
  router.publish(conference, message);
  ASSERT_EQ(bob.startMedia(), kEnabled);
  ASSERT_TRUE(ann.sees(2) && bob.sees(2));
  const auto camera = cameraOf(ann, bob);
  ASSERT_TRUE(camera && camera->firstGeneration && camera->parameters.at("zoom").contains("nudge"));

  // Both generations reach the listener as a nudge: only the log tells them apart.
  const auto log = std::make_shared<Journal>();
  const auto consumer =
      ZarLogConsumerConstruct("info@ZarCsConfClient", [log](const ZarLogRecord& record) { log->note(record.message); });
  EXPECT_TRUE(ann.membership->controlCamera(bob.userId, "old", {.commands = {ZarXmppFeccNudge{"tilt", -2}}}));
  EXPECT_EQ(bob.heard->await("steer"), "steer old by Ann nudge tilt -1");
  EXPECT_THAT(log->await("ConfClientConfMsgRecvdCameraControl"), HasSubstr("Received Start command"));
}

// ---- invitations and rooms

TEST_F(InRoom, AnInvitationIsRejectedCancelledOrAccepted) {
  Person &owner = seat("Ann"), &bob = arrive("Bob");
  const auto offline = "User_" + portal.addAccount({.name = "cat"});
  bob.read();
  bob.membership.reset();
  std::size_t rings = 0;
  const auto ring = [&] {
    EXPECT_TRUE(owner.membership->invite({offline, bob.userId}));
    EXPECT_EQ(bob.heard->await("ring", ++rings), "ring " + owner.userId + "/Ann: invited to conference by");
    return bob.heard->known([](auto& all) { return std::exchange(all.ring, nullptr); });
  };
  const auto isLetGo = [](Membership& membership) {
    const std::weak_ptr held = std::exchange(membership, nullptr);
    return eventually([&] { return held.expired(); });
  };

  Membership offered = ring();
  ASSERT_TRUE(offered);
  const auto inviter = bob.heard->known([](auto& all) { return all.inviter; });
  EXPECT_EQ(ZarContactGetPresence(inviter).state, ZarPresenceState::Available);
  EXPECT_EQ(owner.heard->await("invited"), "invited " + offline + ' ' + numberOf(ZarRoomInviteResult::UserUnavailable));
  EXPECT_EQ(owner.heard->await("invited", 2), "invited " + bob.userId + " 0");
  const auto announced = portal.announcements(bob.endpoint).size();
  EXPECT_TRUE(offered->rejectInvitation());
  ASSERT_TRUE(eventually([&] { return portal.announcements(bob.endpoint).size() >= announced + 2; }));
  EXPECT_EQ(portal.announcements(bob.endpoint)[announced].LastRing, ZarCsEmcpParserLastRingReasonType::Rejected);
  EXPECT_TRUE(isLetGo(offered));

  offered = ring();
  EXPECT_TRUE(owner.membership->cancelInvite(bob.userId));
  EXPECT_EQ(bob.heard->await("cancelled"), "cancelled " + room);
  EXPECT_FALSE(offered->rejectInvitation()) << "this call is over, and another may be ringing by now";
  EXPECT_TRUE(isLetGo(offered));
  EXPECT_TRUE(owner.membership->cancelInvite("dial:555"));
  owner.read();
  EXPECT_THAT(last("cancelOutboundCall").body, HasSubstr(">555<"));

  answer("getEntityByEntityId", ConferencePortal::fault("AccessRestrictedFault", "No"));
  bob.use(ring());
  EXPECT_EQ(bob.enter(), kEnabled);
  EXPECT_TRUE(owner.sees(2));
  EXPECT_EQ(countOf("joinConference"), 1);
  EXPECT_TRUE(isLetGo(bob.membership));
  EXPECT_TRUE(owner.sees(1));
}

TEST_F(InRoom, WhoLeavesWhileHearingOfAnotherIsGone) {
  Person &ann = seat("Ann"), &bob = arrive("Bob");
  ann.heard->onEach([&](const std::string& line) {
    if (line.starts_with("came ")) ann.membership->leave();
  });
  EXPECT_EQ(bob.enter(), kEnabled);
  EXPECT_EQ(ann.heard->await("left"), "left");
  EXPECT_TRUE(eventually([&] { return router.members(conference).size() == 1; }));
  EXPECT_TRUE(bob.sees(1));
}

TEST_F(InRoom, ACallFromOutsideIsADirectCall) {
  Person& bob = arrive("Bob");
  portal.ring(bob.endpoint, "Call: 555", room);
  ASSERT_EQ(bob.heard->await("ring"), "ring 555/555: Invited to conference by 555");
  bob.use(bob.heard->known([](auto& all) { return all.ring; }));
  EXPECT_THAT(bob.membership->roomKey(), StartsWith("LegacyDirectCall_"));
  const auto properties = bob.read().first;
  EXPECT_EQ(properties.name, "LegacyDirectCall");
  EXPECT_EQ(properties.directCall, true);
  EXPECT_EQ(bob.enter(), kEnabled);
}

TEST_F(InRoom, AContactIsCalledAndMetOnceItAnswers) {
  Person &ann = arrive("Ann"), &bob = arrive("Bob");
  EXPECT_FALSE(ann.service->call(bob.userId));
  ASSERT_TRUE(ann.service->addContact({.id = bob.userId}));
  ASSERT_TRUE(eventually([&] { return ann.service->getContact(bob.userId).has_value(); }));
  std::size_t rings = 0;
  const auto call = [&] {
    ann.use(ann.service->call(bob.userId));
    EXPECT_TRUE(ann.membership->join({}) && ann.membership->getReflector());
    EXPECT_EQ(bob.heard->await("ring", ++rings), "ring " + ann.userId + "/Ann: invited to conference by");
    return bob.heard->known([](auto& all) { return std::exchange(all.ring, nullptr); });
  };
  EXPECT_EQ(ann.mediaAfter([&] { call()->rejectInvitation(); }), test::lineOf(Failed::Rejected));

  // A call may ring for longer than the endpoint manager may take to name a router.
  bob.use(call());
  ASSERT_TRUE(eventually([&] { return ann.clock->isSetTo(300s); }));
  ann.clock->advance(31s);
  ASSERT_EQ(bob.enter(), kEnabled);
  ASSERT_EQ(ann.heard->await("route"), "route");

  // The end of the ringing stops neither the start of the media nor the media.
  const ZarCsEmcpParserStopAlertCom stop{ZarCsEmcpParserStopAlertReasonType::Busy};
  std::atomic<bool> isAnswered = false;
  EXPECT_EQ(ann.mediaAfter([&] {
    portal.manager().command(ann.endpoint, stop, [&](const auto*) { isAnswered = true; });
    EXPECT_TRUE(eventually([&] { return isAnswered.load(); }));
    ann.membership->startMedia(ann.capabilities);
  }),
            kEnabled);
  EXPECT_TRUE(ann.sees(2) && bob.sees(2));
  portal.manager().command(ann.endpoint, stop);
  EXPECT_EQ(ann.mediaAfter([&] { portal.remove(ann.endpoint); }), test::lineOf(Disabled::Booted));
}

TEST_F(InRoom, RoomsAreCreatedUnderThePortalsKeyAndDeleted) {
  Person& bob = arrive("Bob");
  std::size_t nth = 0;
  const auto create = [&](const ZarRoomProperties& wanted) {
    bob.use(bob.service->createMembership(wanted));
    EXPECT_TRUE(bob.membership->createRoom());
    return bob.heard->await("created", ++nth);
  };
  EXPECT_EQ(create({.name = "standup"}), "created " + numberOf(ZarRoomCreateResult::DuplicateName));
  for (const auto type : {ZarRoomType::Topic, ZarRoomType::Scheduled, ZarRoomType::TestCallPersonal}) {
    const bool isScheduled = type == ZarRoomType::Scheduled;
    ASSERT_EQ(create({.name = "retro", .passwordProtected = true, .type = type}), "created 0");
    const auto key = bob.membership->roomKey();
    EXPECT_EQ("User_" + portal.room(key).ownerId, bob.userId);
    EXPECT_EQ(portal.room(key).name == "retro", type == ZarRoomType::Topic);
    EXPECT_EQ(portal.room(key).pin.empty(), !isScheduled);
    EXPECT_EQ(bob.service->findOrCreateMembership(key), bob.membership);
    EXPECT_EQ(bob.service->roomEntity(key).value().entityType, ZarPortalEntityType::Room);
    EXPECT_EQ(bob.read().first.invitation->htmlContent.empty(), isScheduled);  // a scheduled room brings its own text
  }

  const auto key = bob.membership->roomKey();
  EXPECT_TRUE(bob.membership->setFavorite(true) && bob.membership->setFavorite(false));
  bob.heard->await("favorite", 2);
  EXPECT_THAT(bob.heard->lines("favorite"), ElementsAre("favorite 1 0", "favorite 0 0"));
  EXPECT_THAT(last("addToMyContacts").body, HasSubstr('>' + key + '<'));
  EXPECT_EQ(countOf("removeFromMyContacts"), 1);

  answer("deleteRoom", ConferencePortal::fault("GeneralFault", "No"));
  EXPECT_TRUE(bob.membership->deleteRoom());
  EXPECT_EQ(bob.heard->await("deleted"), "deleted " + numberOf(ZarRoomDeleteResult::MiscError));
  EXPECT_EQ(bob.service->findOrCreateMembership(key), bob.membership);
  portal.script("deleteRoom", nullptr);
  EXPECT_TRUE(bob.membership->deleteRoom());
  EXPECT_EQ(bob.heard->await("deleted", 2), "deleted 0");
  EXPECT_NE(bob.service->findOrCreateMembership(key), bob.membership);
}

}  // namespace
}  // namespace test
