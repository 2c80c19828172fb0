#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "zar/scip/scipsignalingstack.h"

using namespace std::chrono_literals;

namespace {

const std::string kRouter = "scip:10.0.0.1:5060;transport=TCP", kOwn = "scip:me@10.0.0.2:5070;transport=TCP";

// Writes down what reaches it, and refuses what it is told to refuse.
struct TestDialog : ZarScipDialog {
  using ZarScipDialog::ZarScipDialog;

  void processRequest(const std::string&, const ZarScipCommand& command, ZarScipReply& reply) override {
    story += std::string(xml::chosenName(command)) + ' ';
    if (command.payload.index() == ZarScipCommand::kSessionReject) reply.result = 407;
    if (command.payload.index() == ZarScipCommand::kSessionAccept) throw std::runtime_error("cannot accept");
  }
  void onRefreshRefused(std::uint32_t result) override { story += "refused:" + std::to_string(result) + ' '; }

  std::string story;
};

class Scip : public testing::Test {
 protected:
  Scip() {
    transports->registerTransport(transport);
    ZarScipSignalingStackSetDscp(*stack, 46);
    ZarScipSignalingStackAddListener(*stack, *ZarScipUriParse(kOwn), {transport, "10.0.0.2", 5070, nullptr});
    EXPECT_TRUE(ZarScipSignalingStackStart(*stack));
    EXPECT_EQ(socket().dscp, 46);
  }

  test::FakeSocket& socket() { return *transport->sockets.at(0); }
  std::shared_ptr<TestDialog> dialog() {
    return ZarScipSignalingStackGetEndpoint(*stack).create<TestDialog>(
        ZarScipSignalingStackGetRemote(*stack, *ZarScipUriParse(kRouter)), "me", "router", clock);
  }

  static std::string cover(const std::string& items, const std::string& source = kRouter) {
    const auto envelope = ZarScipProtocol().makeEnvelope(source, kOwn);
    return envelope.header + items + envelope.trailer;
  }
  static std::string reply(int number, int result) {
    return cover("<response transactionId=\"" + std::to_string(number) +
                 "\"><replies version=\"1\"><from>r</from><reply result=\"" + std::to_string(result) +
                 "\"><dialogId><local>1</local><remote>77</remote></dialogId></reply></replies></response>");
  }

  const std::shared_ptr<test::FakeTransport> transport = std::make_shared<test::FakeTransport>();
  const std::shared_ptr<ZarTransportManager> transports = std::make_shared<ZarTransportManager>();
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  std::vector<std::shared_ptr<TestDialog>> opened;
  std::shared_ptr<ZarScipSignalingStack> stack =
      ZarScipSignalingStackConstruct(clock, transports, [this](const ZarScipEndpoint::Opening& opening) {
        opened.push_back(opening.endpoint.create<TestDialog>(opening.remote, opening.commands.to.value_or(""),
                                                             opening.sender, clock));
        return opened.back();
      });
};

}  // namespace

TEST(ScipUri, ReadsAndWrites) {
  struct Case {
    const char* text;
    ZarScipUri uri;
    const char* written;  // null: as it was read
  };
  for (const Case& c :
       {Case{"scip:me@host:5060;transport=TLS", {"me", "host", 5060, "TLS"}, nullptr},
        Case{"scip:host", {"", "host", 0, ""}, nullptr},
        Case{"scip:a@[::1]:7;x=y;transport=TCP/rest", {"a", "::1", 7, "TCP"}, "scip:a@[::1]:7;transport=TCP"},
        Case{"scip:host:x", {"", "host", 0, ""}, "scip:host"}}) {
    const auto uri = ZarScipUriParse(c.text);
    ASSERT_TRUE(uri) << c.text;
    EXPECT_EQ(std::tie(uri->user, uri->host, uri->port, uri->transport),
              std::tie(c.uri.user, c.uri.host, c.uri.port, c.uri.transport))
        << c.text;
    EXPECT_EQ(ZarScipUriFormat(*uri), c.written ? c.written : c.text);
  }
  for (const char* text : {"sip:host", "SCIP:host", "host", "scip:host:70000", "scip:[::1"})
    EXPECT_FALSE(ZarScipUriParse(text)) << text;
}

// Dialog 1 belongs to the router, whose own number for it is 77.
TEST_F(Scip, AnswersCommandLists) {
  const auto own = dialog();
  own->remoteId = 77;
  struct Case {
    const char *peer, *atomic, *commands;  // each: [remote id]/[local id]:element
    const char* replies;                   // each: result(local/remote)
    const char* story;                     // of dialog 1
  };
  for (const Case& c : {
           Case{"router", "", "1/77:sUpd", "200(77/1)", "sessionUpdate "},
           Case{"router", "", "9/77:sUpd", "404(77/9)", ""},                // no such dialog
           Case{"router", "", "1/78:sUpd", "404(78/1)", ""},                // not the number that it has given
           Case{"stranger", "", "1/77:sUpd", "404(77/1)", ""},              // not its dialog
           Case{"router", "", "/5:sAns", "404(5/)", ""},                    // opens nothing
           Case{"router", "", "1/77:sAcc", "500(77/1)", "sessionAccept "},  // fails inside
           Case{"router", "2", "1/77:sUpd 1/77:sRej 1/77:sUpd", "200(77/1) 407(77/1)", "sessionUpdate sessionReject "},
           Case{"router", "1", "1/77:sRej 1/77:sUpd", "407(77/1) 200(77/1)", "sessionReject sessionUpdate "},
           Case{"router", "", "/5:sInit", "200(5/2)", ""},
           Case{"stranger", "", "2/5:sUpd", "404(5/2)", ""},
           Case{"router", "", "2/5:sUpd", "200(5/2)", ""},
       }) {
    SCOPED_TRACE(std::string(c.peer) + ' ' + c.commands);
    std::string request = "<request transactionId=\"3\"><commands version=\"1\" to=\"hint\"" +
                          (*c.atomic ? " atomic=\"" + std::string(c.atomic) + '"' : "") + "><from>them</from>";
    std::istringstream commands(c.commands);
    for (std::string command; commands >> command;) {
      const auto slash = command.find('/'), colon = command.find(':');
      const auto remote = command.substr(0, slash), local = command.substr(slash + 1, colon - slash - 1);
      request += "<command><dialogId><local>" + local + "</local>" +
                 (remote.empty() ? "" : "<remote>" + remote + "</remote>") + "</dialogId><" +
                 command.substr(colon + 1) + "/></command>";
    }
    const bool isRouter = c.peer == std::string("router");
    const auto connection = socket().comeIn(isRouter ? "10.0.0.1" : "10.0.0.6");
    own->story.clear();
    connection->packet(cover(request + "</commands></request>", isRouter ? kRouter : "scip:stranger"));
    ASSERT_EQ(connection->packets.size(), 1u);
    const auto packet = xml::parse<ZarScipPacket>(connection->packets[0]);
    const auto& response = std::get<ZarScipResponse>(packet->items.at(0));
    EXPECT_EQ(response.transactionId, 3u);
    EXPECT_EQ(response.replies.from, "hint");
    std::string replies;
    for (const auto& reply : std::get<ZarScipReplies::kReply>(response.replies.content))
      replies += std::to_string(reply.result) + '(' + std::to_string(reply.dialogId.local) + '/' +
                 (reply.dialogId.remote ? std::to_string(*reply.dialogId.remote) : "") + ") ";
    EXPECT_EQ(replies, std::string(c.replies) + ' ');
    EXPECT_EQ(own->story, c.story);
  }
  ASSERT_EQ(opened.size(), 1u);
  EXPECT_EQ(opened[0]->story, "sessionInitiate sessionUpdate ");
  EXPECT_EQ(opened[0]->localUri, "hint");
  EXPECT_EQ(opened[0]->remoteUri(), "them");
}

TEST_F(Scip, NoDialogIsOpenedUnderAnOverlongUri) {
  const auto connection = socket().comeIn("10.0.0.1");
  const std::string overlong(3000, 'u');
  for (const auto& [from, to] : {std::pair<std::string, std::string>(overlong, "me"), {"them", overlong}}) {
    connection->packet(cover("<request><commands to=\"" + to + "\"><from>" + from +
                             "</from><command><sInit/></command></commands></request>"));
    EXPECT_THAT(connection->packets.back(), testing::HasSubstr("result=\"400\""));
  }
  EXPECT_TRUE(opened.empty());
}

TEST_F(Scip, CommandsEndOnceWithWhatThePeerMadeOfThem) {
  const auto own = dialog();
  std::string ends;
  const auto send = [&](ZarScipCommand::Payload payload) {
    return own->sendCommand(
        std::move(payload), [&](const ZarScipReply* reply, const std::string& from, bool noResponse) {
          ends += (reply ? std::to_string(reply->result) + from : noResponse ? "none" : "bogus") + ' ';
        });
  };
  EXPECT_FALSE(send(ZarScipSessionUpdate{})) << "the peer's number is not known yet";
  EXPECT_TRUE(send(ZarScipSessionInitiate{}));
  EXPECT_TRUE(send(ZarScipSessionInitiate{}));
  EXPECT_TRUE(send(ZarScipSessionInitiate{}));
  const auto connection = socket().made.at(0);
  connection->succeed();
  connection->packet(reply(1, 420));
  connection->packet(
      cover("<response transactionId=\"2\"><replies version=\"1\"><from>r</from><verMis id=\"SCIP\" "
            "currentVersion=\"2\"/></replies></response>"));
  clock->advance(30s);
  EXPECT_EQ(ends, "420r bogus none ");
}

TEST_F(Scip, RefreshesWhileThePeerIsSilent) {
  const auto own = dialog();
  ZarScipDialogStartRefresher(*own, ZarScipSessionInitiate{}, 60s);
  ZarScipDialogStartRefresher(*own, ZarScipSessionInitiate{}, 1s);  // runs already
  clock->advance(60s);
  auto connection = socket().made.at(0);
  connection->succeed();
  const auto sent = [&] { return std::exchange(connection->packets, {}).size(); };
  EXPECT_EQ(sent(), 1u);
  connection->packet(reply(1, 200));
  clock->advance(60s);
  EXPECT_EQ(sent(), 0u) << "the answer counts as a sign of life";
  clock->advance(60s);
  EXPECT_EQ(sent(), 1u);
  clock->advance(60s);
  EXPECT_EQ(sent(), 0u);
  EXPECT_TRUE(connection->closed) << "no answer, so it may be dead";
  connection = socket().made.at(1);
  clock->advance(60s);
  EXPECT_FALSE(connection->closed) << "it is still being opened";
  connection->succeed();
  EXPECT_EQ(sent(), 1u) << "both that have waited, in one packet";
  clock->advance(60s);
  EXPECT_EQ(sent(), 1u);
  EXPECT_FALSE(connection->closed) << "the peer seems to be slow";
  connection->packet(reply(5, 404));
  EXPECT_EQ(own->story, "refused:404 ");
  clock->advance(10min);
  EXPECT_EQ(sent(), 0u);
}

TEST_F(Scip, ADialogEndsOnceHoweverManyRefreshesAreRefused) {
  const auto own = dialog();
  ZarScipDialogStartRefresher(*own, ZarScipSessionInitiate{}, 5s);
  clock->advance(10s);
  const auto connection = socket().made.at(0);
  connection->succeed();
  connection->packet(reply(1, 404));
  connection->packet(reply(2, 405));
  EXPECT_EQ(own->story, "refused:404 ");
}

TEST_F(Scip, TriesAPeerEachSecondThatCannotBeReachedButNotForLong) {
  const auto own = dialog();
  ZarScipDialogStartRefresher(*own, ZarScipSessionInitiate{}, 60s);
  std::size_t refused = 0;
  const auto triesWithin = [&](std::chrono::seconds time) {
    const auto before = refused;
    for (; time > 0s; time -= 1s) {
      clock->advance(1s);
      for (; refused < socket().made.size(); ++refused) socket().made.at(refused)->refuse();
    }
    return refused - before;
  };
  EXPECT_EQ(triesWithin(60s), 1u);
  EXPECT_EQ(triesWithin(3s), 3u) << "as before a new network has its route";
  EXPECT_EQ(triesWithin(6s), 6u);
  EXPECT_EQ(triesWithin(239s), 3u) << "the peer seems to be down, for everybody";
  clock->advance(1s);
  socket().made.back()->succeed();
  socket().made.back()->packet(reply(14, 200));
  clock->advance(119s);
  EXPECT_EQ(socket().made.back()->packets.size(), 1u);
}

TEST_F(Scip, APeerIsReachedWhereItsUriOrTheCallerSays) {
  const auto remoteOf = [&](const char* uri, std::optional<ZarTransportAddress> where = {}) {
    return ZarScipSignalingStackGetRemote(*stack, *ZarScipUriParse(uri), std::move(where));
  };
  EXPECT_FALSE(remoteOf("scip:router:5060;transport=SCTP"));
  EXPECT_FALSE(remoteOf("scip:;transport=TCP"));
  const auto remote = remoteOf("scip:router:5060;transport=SCTP", {{transport, "10.0.0.8", 443, nullptr}});
  ASSERT_TRUE(remote);
  ZarScipSignalingStackGetEndpoint(*stack)
      .create<TestDialog>(remote, "", "", clock)
      ->sendCommand(ZarScipSessionInitiate{}, nullptr);
  EXPECT_EQ(ZarTransportAddressFormat(socket().made.at(0)->remote), "10.0.0.8:443");
}

TEST_F(Scip, ADialogThatComesAfterTheEndIsNotKept) {
  const auto early = dialog();
  stack.reset();
  const std::weak_ptr late = early->endpoint->create<TestDialog>(early->remote, "", "", clock);
  EXPECT_TRUE(late.expired());
}
