// Conference control over the same endpoint as session signalling, and through a tunnel instead of a connection.
#include "tests/kit/manualclock.h"
#include "zar/cmcp/cmcp.xsd.h"
#include "zar/commands/commandendpoint.h"

namespace {

struct Traits {
  using Packet = ZarCmcpPacket;
  using Commands = ZarCmcpCommands;
  using Command = ZarCmcpCommand;
  using Replies = ZarCmcpReplies;
  using Reply = ZarCmcpReply;

  static constexpr const char* kName = "CMCP";
  static constexpr std::uint32_t kListVersion = 5;
  static bool acceptsListVersion(std::uint32_t version) { return version >= kListVersion; }
  static bool opensDialog(const ZarCmcpCommand::Payload& payload) {
    return payload.index() == ZarCmcpCommand::kConferenceJoin;
  }
  static const char* resultName(std::uint32_t) { return "refused"; }
  static std::string replyFrom(const ZarRemoteEntity& remote, const ZarCmcpCommands&) {
    return ZarRemoteEntityGetLocalUri(remote);
  }
};
using Endpoint = ZarCommandEndpoint<Traits>;

struct Member : ZarCommandDialog<Traits> {
  using ZarCommandDialog::ZarCommandDialog;
  void processRequest(const std::string&, const ZarCmcpCommand& command, ZarCmcpReply&) override {
    story += std::string(xml::chosenName(command)) + ' ';
  }
  std::string story;
};

// Hands the packets to the other side at once.
struct Tunnel : ZarTunnel {
  bool send(std::string packet, std::function<void(bool)> sent) override {
    packets.push_back(packet);
    ZarProtocolStackProcessPacketFromTunnel(*to, packet, back.lock());
    sent(true);
    return true;
  }
  ZarProtocolStack* to = nullptr;
  std::weak_ptr<ZarTunnel> back;
  std::vector<std::string> packets;
};

struct Sides : testing::Test {
  Sides() {
    there->to = &server->stack();
    there->back = back;
    back->to = &client->stack();
    back->back = there;
  }
  ~Sides() override {
    client->close();
    server->close();
  }

  std::shared_ptr<Endpoint> start(const std::string& uri) {
    const auto side = std::make_shared<Endpoint>();
    side->open(clock, [this](const Endpoint::Opening& opening) -> Endpoint::Opened {
      if (!Traits::opensDialog(opening.command.payload)) return zarResult::UnknownDialog;
      return member = opening.endpoint.create<Member>(opening.remote, "", opening.sender);
    });
    ZarProtocolStackRegisterTunnel(side->stack(), uri, {});
    ZarProtocolStackStart(side->stack());
    return side;
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<Endpoint> client = start("scip:client"), server = start("scip:server");
  const std::shared_ptr<Tunnel> there = std::make_shared<Tunnel>(), back = std::make_shared<Tunnel>();
  std::shared_ptr<Member> member;  // what the server made
};

}  // namespace

TEST_F(Sides, AMemberJoinsThroughATunnelAndIsHeardBothWays) {
  const auto remote = ZarProtocolStackGetRemoteByTunnel(client->stack(), "scip:server;tag=1", there);
  ZarRemoteEntityAppendLocalUri(*remote, ";tag=2");
  const auto own = client->create<Member>(remote, "", "");
  std::string ends;
  const auto note = [&](const ZarCmcpReply* reply, const std::string& from, bool) {
    ends += reply ? std::to_string(reply->result) + ' ' + from + ';' : "none;";
    if (reply) own->remoteId = *reply->dialogId.remote;
  };
  own->sendCommand(ZarCmcpConferenceJoin{.conference = "room"}, note);
  ASSERT_TRUE(member);
  EXPECT_EQ(ZarRemoteEntityGetAddress(*member->remote), "scip:client;tag=2");
  own->sendCommand(ZarCmcpConferenceLeave{.conference = "room"}, note);
  member->sendCommand(ZarCmcpConferenceAccept{}, note);
  EXPECT_EQ(ends, "200 scip:server;200 scip:server;200 scip:client;");
  EXPECT_EQ(member->story, "conferenceJoin conferenceLeave ");
  EXPECT_EQ(own->story, "conferenceAccept ");

  server->remove(member->id);
  own->sendCommand(ZarCmcpConferenceLeave{.conference = "room"}, note);
  EXPECT_TRUE(ends.ends_with("404 scip:server;")) << ends;
}

TEST_F(Sides, AnOlderVersionIsAnsweredWithOurs) {
  const auto remote = ZarProtocolStackGetRemoteByTunnel(client->stack(), "scip:server;tag=1", there);
  client->create<Member>(remote, "", "")->sendCommand(ZarCmcpConferenceJoin{.conference = "room"}, nullptr);
  auto old = there->packets.at(0);
  old.replace(old.find("version=\"5\""), 11, "version=\"4\"");
  member = nullptr;
  ZarProtocolStackProcessPacketFromTunnel(server->stack(), old, back);
  EXPECT_FALSE(member);
  const auto packet = xml::parse<ZarCmcpPacket>(back->packets.back());
  const auto& replies = std::get<ZarCmcpResponse>(packet->items.at(0)).replies;
  const auto& mismatch = std::get<ZarProtocolVersionMismatch>(replies.content);
  EXPECT_EQ(mismatch.id, "CMCP");
  EXPECT_EQ(mismatch.currentVersion, 5u);
}

TEST_F(Sides, WhatComesForAProgramBeforeItsCrashReachesNothingNew) {
  int answers = 0;
  const auto join = [&](Endpoint& endpoint) {
    const auto remote = ZarProtocolStackGetRemoteByTunnel(endpoint.stack(), "scip:server;tag=1", there);
    const auto own = endpoint.create<Member>(remote, "", "");
    own->sendCommand(ZarCmcpConferenceJoin{.conference = "room"}, [&](auto&&...) { ++answers; });
    return own;
  };
  join(*client);
  const auto former = member;
  const auto answer = back->packets.back();
  client->close();
  clock->advance(std::chrono::seconds(1));

  const auto again = start("scip:client");
  there->to = &client->stack();  // the server is slow to hear of the new member
  back->to = &again->stack();
  const auto own = join(*again);
  ZarProtocolStackProcessPacketFromTunnel(again->stack(), answer, there);
  EXPECT_EQ(answers, 1);

  there->to = &server->stack();
  std::uint32_t result = 0;
  former->sendCommand(ZarCmcpConferenceLeave{}, [&](const auto* reply, auto&&...) { result = reply->result; });
  EXPECT_EQ(result, zarResult::UnknownDialog);
  EXPECT_EQ(own->story, "");
  again->close();
}
