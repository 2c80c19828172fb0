// Conference control in requests: both ends against each other, and what a stranger says.
#include "base/timer/timerservice.h"
#include "tests/kit/journal.h"
#include "tests/zar/xmpp/kit/stanzaswitch.h"
#include "zar/xmpp/session/controltunnel.h"

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

namespace {

const std::string kClient = "ann@localhost/1", kFocus = "focus@muc.localhost";

/// One end: its stream, its stack of conference control, and the tunnel to the other end.
struct End : ZarXmppStreamListener {
  End(test::StanzaSwitch& server, const std::string& address, const std::string& peer, const std::string& own = {})
      : stream(server.connect(address)), tunnel(ZarXmppControlTunnelConstruct(stream, stack, peer, own)) {
    ZarCmcpSignalingStackAddListener(*stack, "me");
    ZarCmcpSignalingStackStart(*stack);
  }
  ~End() override { ZarCmcpSignalingStackStop(*stack); }

  void openCompleted(ZarLogInResult) override {}
  void closed(ZarLogOutReason) override {}
  bool requestReceived(const ZarXmppIq& request) override {
    return tunnel->receive(request) || (second && second->receive(request));
  }

  const std::shared_ptr<ZarCmcpSignalingStack> stack =
      ZarCmcpSignalingStackConstruct(std::make_shared<ovra5::TimerService>());
  const std::shared_ptr<ZarXmppStream> stream;
  const std::shared_ptr<ZarXmppControlTunnel> tunnel;
  std::shared_ptr<ZarXmppControlTunnel> second;
};

struct Meeting : testing::Test {
  Meeting() {
    client->stream->open(client);
    focus->stream->open(focus);
    const auto join = [this](const auto& joining, ZarCmcpConference& conference) {
      const auto info = ZarCmcpServerMemberGetInfo(*joining);
      if (info.conference == "locked") return ZarCmcpResult::PermissionDenied;
      journal.note(info.name + " joins " + info.conference + " in session " + info.session.value_or(""));
      // The member owns these callbacks.
      const std::weak_ptr member = joining;
      conference.admitted = [member] { ZarCmcpServerMemberAccept(*member.lock()); };
      conference.subscribed = [member, info](ZarCmcpPackage package) {
        if (package == ZarCmcpPackage::Participant)
          ZarCmcpServerMemberNotifyRoster(*member.lock(), {{.participantId = info.conference + "/Ann"}});
      };
      conference.terminated = [this, info](auto) { journal.note(info.conference + " left"); };
      return ZarCmcpResult::Ok;
    };
    ZarCmcpSignalingStackSetListeners(*focus->stack, {.join = join});
  }
  ~Meeting() override { server.settle(); }

  std::shared_ptr<ZarCmcpClientMember> join(const std::string& conference) {
    auto member = ZarCmcpSignalingStackCreateClientMember(
        *client->stack, {client->second ? client->second : client->tunnel, conference + "/Ann", "s1"}, conference);
    EXPECT_TRUE(ZarCmcpClientMemberJoin(
        *member, {.joinCompleted =
                      [this, conference](ZarCmcpJoinResult result) {
                        journal.note(conference + " result " + std::to_string(static_cast<int>(result)));
                      },
                  .leaveCompleted = [this, conference](bool) { journal.note(conference + " completed"); },
                  .removed =
                      [this, conference](auto cause) {
                        journal.note(conference + " removed " + std::to_string(static_cast<int>(cause)));
                      },
                  .rosterSet =
                      [this, conference](const std::vector<ZarRosterEntry>& roster) {
                        journal.note(conference + (roster.at(0).local ? " has me" : " has somebody"));
                      }}));
    server.settle();
    return member;
  }

  test::Journal journal;
  test::StanzaSwitch server;
  const std::shared_ptr<End> client = std::make_shared<End>(server, kClient, kFocus);
  const std::shared_ptr<End> focus = std::make_shared<End>(server, "muc.localhost", kClient, kFocus);
};

}  // namespace

TEST_F(Meeting, AClientIsInTwoConferences) {
  const auto first = join("a");
  client->second = ZarXmppControlTunnelConstruct(client->stream, client->stack, kFocus);
  const auto second = join("b");
  EXPECT_EQ(journal.take(), (test::Lines{"ann@localhost/1 joins a in session s1", "a result 0", "a has me",
                                         "ann@localhost/1 joins b in session s1", "b result 0", "b has me"}));
  // Nothing but lists of commands and of replies travels.
  EXPECT_THAT(server.journal(), Contains(AllOf(HasSubstr("<iq"), HasSubstr("<commands"), HasSubstr("onferenceJoin"))));
  EXPECT_THAT(server.journal(), Not(Contains(HasSubstr("<packet"))));

  EXPECT_TRUE(ZarCmcpClientMemberLeave(*first));
  server.settle();
  EXPECT_EQ(journal.take(), (test::Lines{"a left", "a completed"}));
  client->second->close();
  EXPECT_EQ(journal.take(), test::Lines{"b removed 0"});
  EXPECT_FALSE(ZarCmcpClientMemberLeave(*second));
}

TEST_F(Meeting, RefusalsAndStrangers) {
  join("locked");
  EXPECT_EQ(journal.take(), test::Lines{"locked result 3"});

  // Commands from a stranger are refused, whatever dialog they name.
  const auto member = join("a");
  journal.take();
  const auto mallory = server.connect("mallory@localhost/1");
  mallory->open({});
  ZarCmcpCommands leave{.version = 5};
  auto& command = leave.command.emplace_back();
  command.dialogId = {.local = 1, .remote = 1};
  command.payload = ZarCmcpConferenceLeave{.conference = "a"};
  for (const auto& victim : {kFocus, kClient})
    mallory->request({.to = victim, .type = ZarXmppIqAttrsType::set, .payload = leave},
                     [&](const auto& answer) { journal.note(answer->error ? "refused" : "obeyed"); });
  server.settle();
  EXPECT_EQ(journal.take(), (test::Lines{"refused", "refused"}));

  // A focus that doesn't take requests any more refuses them as a whole.
  focus->tunnel->close();
  journal.take();
  join("b");
  EXPECT_EQ(journal.take(), test::Lines{"b result 8"});
}
