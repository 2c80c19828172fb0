// From the room to its conference and back, with a conference that answers over Jingle and CMCP.
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/xmpp/plugin/servedaccount.h"
#include "zar/xmpp/session/controltunnel.h"
#include "zar/xmpp/session/jinglesession.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

const std::string kRoom = "cave_acme@muc.localhost", kOwn = kRoom + "/Ann", kFocus = "focus@muc.localhost";

ZarSessionCapabilities capabilitiesOf(const std::string& camera) {
  const ZarMediaConnectionDescription video{.id = 1, .mediaType = ZarMediaType::Video, .iceUfrag = "u"};
  return {.sources = {{{.id = camera, .name = "Camera", .type = ZAR_SOURCETYPE_InteractiveVideo}}},
          .connections = {{video}},
          .bandwidth = 1};
}

/// The far end: one session, one member.
class Focus : public ZarXmppStreamListener,
              public ZarCallSignallingListener,
              public std::enable_shared_from_this<Focus> {
 public:
  Focus(std::shared_ptr<ZarXmppStream> given, const std::shared_ptr<ovra5::Clock>& clock)
      : stream(std::move(given)), control(ZarCmcpSignalingStackConstruct(clock)) {
    ZarCmcpSignalingStackAddListener(*control, "focus");
    ZarCmcpSignalingStackSetListeners(*control, {.join = [this](const auto& joining, ZarCmcpConference& conference) {
      return admit(joining, conference);
    }});
    ZarCmcpSignalingStackStart(*control);
    sessions = std::make_unique<ZarJingleSessions>(
        ZarJingleSettings{.stream = stream, .clock = clock, .arrived = [this](const auto& arrived) { take(arrived); }});
    tunnel = ZarXmppControlTunnelConstruct(stream, control, "ann@localhost/1");
  }

  void answered() override { journal.note("answered"); }
  void terminated(ZarSessionEndReason) override { journal.note("session ended"); }
  void updated(bool) override { journal.note("updated " + session->remoteCapabilities()->sources->at(0).id); }
  void showSource(const std::string& id, const std::optional<ZarShowRequest>&) override { journal.note("show " + id); }
  void hideSource(const std::string& id) override { journal.note("hide " + id); }
  void peerAlive() override {}
  std::chrono::nanoseconds sessionExpiry() override { return 30s; }

  Journal journal;  // outlives whoever writes to it
  const std::shared_ptr<ZarXmppStream> stream;
  const std::shared_ptr<ZarCmcpSignalingStack> control;
  std::unique_ptr<ZarJingleSessions> sessions;
  std::shared_ptr<ZarXmppControlTunnel> tunnel;
  std::shared_ptr<ZarJingleSession> session;
  std::shared_ptr<ZarCmcpServerMember> member;
  ZarCmcpResult verdict = ZarCmcpResult::Ok;
  bool declines = false;

 private:
  void openCompleted(ZarLogInResult) override {}
  void closed(ZarLogOutReason) override {}
  bool requestReceived(const ZarXmppIq& request) override {
    return sessions->receive(request) || tunnel->receive(request);
  }

  void take(const std::shared_ptr<ZarJingleSession>& arrived) {
    session = arrived;
    session->setListener(weak_from_this());
    if (declines) return void(session->terminate(ZarSessionEndReason::RemoteIsBusy));
    session->setLocalCapabilities(capabilitiesOf("router"));
    session->accept();
  }

  ZarCmcpResult admit(const std::shared_ptr<ZarCmcpServerMember>& joining, ZarCmcpConference& conference) {
    const ZarCmcpMemberInfo info = ZarCmcpServerMemberGetInfo(*joining);
    journal.note("join " + info.conference + " as " + info.displayText.value_or("") +
                 (info.session == session->id() ? " in its session" : ""));
    if (verdict != ZarCmcpResult::Ok) return verdict;
    member = joining;
    conference.admitted = [this] { ZarCmcpServerMemberAccept(*member); };
    conference.terminated = [this](auto) { journal.note("member left"); };
    conference.selectAudio = [this](std::uint32_t count) { journal.note("audio " + std::to_string(count)); };
    conference.subscribed = [this](ZarCmcpPackage package) {
      if (package == ZarCmcpPackage::Participant) ZarCmcpServerMemberNotifyRoster(*member, {{.participantId = kOwn}});
    };
    return verdict;
  }
};

class Conference : public ServedAccount {
 public:
  Conference() {
    focus->stream->open(focus);
    muc->answer("<start",
                "<conf xmlns='http://ktlite.local/ns/ZarXmppMucMedia.xsd' reflector='" + kFocus + "' id='c1'/>");
    muc->answer("<stop", "");
    service->setComponentProperties({.loc = {{2141, -30}}});
    signIn();
    room = service->findOrCreateMembership(kRoom);
    room->setListener(heard);
    room->setMaxAudioSources(3);
    EXPECT_TRUE(room->join({}));
    muc->send("<presence to='ann@localhost/1' from='" + kOwn +
              "'><x xmlns='http://jabber.org/protocol/muc#user'>"
              "<item role='participant'/><status code='110'/></x></presence>");
    EXPECT_TRUE(heard->gets("entered"));
  }

  std::string startMedia() {
    const auto before = heard->lines("media").size(), routes = heard->lines("route").size();
    EXPECT_TRUE(room->getReflector());
    EXPECT_EQ(heard->await("route", routes + 1), "route " + kFocus + " c1");
    EXPECT_TRUE(room->startMedia(capabilitiesOf("cam")));
    return heard->await("media", before + 1);
  }

  const std::shared_ptr<Focus> focus = std::make_shared<Focus>(server.connect(kFocus), clock);
  std::shared_ptr<ZarRoomMembership> room;
};

TEST(XmppMedia, IsStartedAndStoppedInOrder) {
  const StackLog log;
  Conference t;
  EXPECT_FALSE(t.room->startMedia({})) << "there is no route yet";
  for (int i = 0; i < 2; ++i) {
    t.heard->take();
    ASSERT_EQ(t.startMedia(), "media enabled");
    EXPECT_TRUE(t.heard->gets("remote"));
    EXPECT_TRUE(t.heard->gets("roster 1 0 0"));
    EXPECT_TRUE(t.focus->journal.gets("audio 3"));
    EXPECT_TRUE(t.focus->journal.gets("join c1 as Ann in its session"));
    EXPECT_TRUE(t.room->setMaxAudioSources(5));
    EXPECT_TRUE(t.focus->journal.gets("audio 5"));
    t.room->setMaxAudioSources(3);

    t.focus->session->showSource("cam", {});
    EXPECT_TRUE(t.heard->gets("show cam"));
    EXPECT_TRUE(t.room->setLocalCapabilities(capabilitiesOf("other")));
    t.focus->session->setLocalCapabilities(capabilitiesOf("share"));
    t.server.settle();
    EXPECT_THAT(t.server.journal(), Contains(HasSubstr("content-accept")));
    // Unchanged capabilities aren't reported again, unless the room asks for that.
    t.heard->take();
    t.room->repeatRemoteCapabilities();
    EXPECT_THAT(t.heard->lines("remote"), ElementsAre("remote"));

    EXPECT_TRUE(t.room->stopMedia());
    EXPECT_TRUE(t.heard->gets("media disabled 0"));
    EXPECT_TRUE(t.focus->journal.gets("session ended"));
    EXPECT_TRUE(t.focus->journal.gets("member left"));
    t.focus->journal.take();
  }
  EXPECT_THAT(log.text(), Not(HasSubstr("No response received"))) << "it waits for the conference's farewell";
  t.server.settle();
  std::vector<std::string> order;
  for (const std::string& line : t.server.journal()) {
    for (const char* word : {"<start", "session-initiate", "session-accept", "<conferenceJoin", "<conferenceAccept",
                             "<conferenceLeave", "session-terminate", "<stop"}) {
      if (line.find(word) != line.npos) order.push_back(word);
    }
  }
  order.resize(order.size() / 2);
  EXPECT_THAT(order, ElementsAre("<start", "session-initiate", "session-accept", "<conferenceJoin", "<conferenceAccept",
                                 "<conferenceLeave", "session-terminate", "<stop"));
  EXPECT_THAT(t.muc->heard.lines("<iq"), Contains(HasSubstr("lat=\"35.683333\" lon=\"-0.500000\"")));
}

TEST(XmppMedia, EachBrokenLegIsReportedOnceAndTheNextJoinWorks) {
  using Failed = ZarRoomMediaFailReason;
  using Disabled = ZarRoomMediaDisableReason;
  const auto failed = [](Failed reason) { return "media failed " + std::to_string(static_cast<int>(reason)); };
  const auto disabled = [](Disabled reason) { return "media disabled " + std::to_string(static_cast<int>(reason)); };
  Conference t;
  const auto mediaAfter = [&](const std::function<void()>& cause) {
    const auto before = t.heard->lines("media").size();
    cause();
    return t.heard->await("media", before + 1);
  };
  t.focus->declines = true;
  EXPECT_EQ(t.startMedia(), failed(Failed::RoomFull));
  t.focus->declines = false;
  t.focus->verdict = ZarCmcpResult::ConferenceFull;
  EXPECT_EQ(t.startMedia(), failed(Failed::RoomFull));
  t.focus->verdict = ZarCmcpResult::Ok;

  ASSERT_EQ(t.startMedia(), "media enabled");
  EXPECT_EQ(mediaAfter([&] { ZarCmcpServerMemberLeave(*t.focus->member, ZarCmcpLeaveReason::ShuttingDown); }),
            disabled(Disabled::ServerShuttingDown));
  ASSERT_EQ(t.startMedia(), "media enabled");
  EXPECT_EQ(mediaAfter([&] { t.focus->session->terminate(); }), disabled(Disabled::SessionTerminated));
  ASSERT_EQ(t.startMedia(), "media enabled");
  const std::string state = "<state xmlns='http://ktlite.local/ns/ZarXmppMucMedia.xsd' media='conference_failed'/>";
  const auto fail = [&](const std::string& from) {
    t.muc->send("<iq id='1' type='set' to='ann@localhost/1' from='" + from + "'>" + state + "</iq>");
    t.server.settle();
  };
  fail(kRoom + "/Mal");
  EXPECT_EQ(t.muc->heard.lines("refused").size(), 1u) << "else any occupant could end the conference";
  EXPECT_EQ(mediaAfter([&] { fail(kRoom); }), disabled(Disabled::ConferenceDestroyed));

  // The room may name the conference after its answer.
  t.muc->answer("<start", "");
  EXPECT_TRUE(t.room->getReflector());
  t.server.settle();
  t.muc->send("<iq id='1' type='set' to='ann@localhost/1' from='" + kRoom +
              "'><conf xmlns='http://ktlite.local/ns/ZarXmppMucMedia.xsd' reflector='" + kFocus + "' id='c2'/></iq>");
  ASSERT_TRUE(t.heard->gets("route " + kFocus + " c2"));
  EXPECT_EQ(mediaAfter([&] { t.room->startMedia(capabilitiesOf("cam")); }), "media enabled");
  EXPECT_EQ(mediaAfter([&] { t.room->leave(); }), disabled(Disabled::Disabled));
  EXPECT_TRUE(t.heard->gets("left 0"));
  t.server.settle();
  EXPECT_THAT(t.muc->heard.lines("<presence").back(), HasSubstr("unavailable"));
}

/// The conference still lists such a person, and so has nothing new to say.
TEST(XmppMedia, WhoeverComesBackHasTheSourcesOfBefore) {
  Conference t;
  ASSERT_EQ(t.startMedia(), "media enabled");
  ASSERT_TRUE(t.heard->gets("roster 1 0 0"));
  const std::string bob = kRoom + "/Bob";
  const auto present = [&](const std::string& type) {
    t.heard->take();
    t.muc->send("<presence to='ann@localhost/1' from='" + bob + "'" + type +
                "><x xmlns='http://jabber.org/protocol/muc#user'><item role='participant'/></x></presence>");
    t.server.settle();
  };
  present("");
  EXPECT_THAT(t.heard->lines("roster"), IsEmpty());
  ZarCmcpServerMemberNotifyRoster(*t.focus->member, {{.participantId = kOwn}, {.participantId = bob}});
  ZarCmcpServerMemberNotifySelectedParticipants(*t.focus->member, {{.participantId = bob}});
  ASSERT_TRUE(t.heard->gets("selected " + bob));
  present(" type='unavailable'");
  present("");
  EXPECT_THAT(t.heard->take(), ElementsAre(HasSubstr("came " + bob), "roster 1 0 0", "selected " + bob));
}

/// Only the end of the sign-in is reported, which has the reason, and not the loss of the media.
TEST(XmppMedia, EndsSilentlyWithTheSignIn) {
  Conference t;
  ASSERT_EQ(t.startMedia(), "media enabled");
  t.heard->take();
  t.server.end("ann@localhost/1", ZarLogOutReason::LoggedInElsewhere);
  EXPECT_EQ(t.heard->await("logout"), "logout 6");
  EXPECT_THAT(t.heard->lines("media"), IsEmpty());
  EXPECT_THAT(t.heard->lines("left"), IsEmpty());
}

}  // namespace
}  // namespace test
