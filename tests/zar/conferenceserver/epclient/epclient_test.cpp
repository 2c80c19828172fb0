// The endpoint client and the EMCP client under it, on a stepped clock. The test plays the manager, in plain text.
#include "zar/conferenceserver/epclient/epclient.h"

#include <numeric>

#include "loopback/authority/authority.h"
#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/conferenceserver/epclient/link.h"
#include "zar/conferenceserver/tls/tlstransport.h"

using namespace std::chrono_literals;
using State = ZarCsEpClientState;
using Status = ZarCsEpClientStatus;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

std::string element(const std::string& name, const std::string& content = {}) {
  return '<' + name + '>' + content + "</" + name + '>';
}

std::string between(const std::string& text, const std::string& before, const std::string& after) {
  const auto start = text.find(before) + before.size();
  return text.substr(start, text.find(after, start) - start);
}

std::string messageFrom(const std::string& sender, const std::string& body, const std::string& id = "1",
                        const std::string& version = "1.6.2") {
  return element("EmcpMessage",
                 element("Version", version) + element("SenderId", sender) + element("MessageId", id) + body);
}

std::string connectFor(const std::string& endpoint) {
  return element("Command", element("Connect", element("EndpointId", endpoint)));
}

std::string refusal(const std::string& code) { return element("MessageError", code); }

const std::string kSession = "<Version>3</Version><SessionId>s-1</SessionId><ParticipantId>p-1</ParticipantId>";
const std::string kRefused = "<ResultCode>unknown</ResultCode>";

struct Endpoint {
  explicit Endpoint(ZarCsEpClientSettings settings = {.epId = "ep"}) {
    settings.network.clock = clock;
    settings.network.tcp = tcp;
    const auto keep = [this](const ZarCsEpClientCommand& command, const std::string& what) {
      open = command;
      told.push_back(what);
    };
    client = ZarCsEpClientConstruct(
        settings,
        {.startUpdates = [this] { told.push_back("startUpdates"); },
         .joinConf =
             [=](auto& command, auto& join) {
               keep(command, "joinConf " + *join.ConferenceId + *join.DisplayName + *join.RouterId);
             },
         .leaveConf = [this] { told.push_back("leaveConf"); },
         .startRing = [=](auto& command, auto& ring) { keep(command, "startRing " + *ring.Source); },
         .stopRing = [this] { told.push_back("stopRing"); },
         .startAlert = [=](auto& command, auto& alert) { keep(command, "startAlert " + *alert.Target); },
         .stopAlert = [this](auto reason) { told.push_back("stopAlert " + std::to_string(static_cast<int>(reason))); },
         .endpointStatus = [] { return ZarCsEmcpParserEndpointStatusType{.Ringing = true}; },
         .appMsg = [=](auto& command, auto& text) { keep(command, "appMsg " + text); },
         .statusChanged = [this](Status status, State state) { changes.emplace_back(status, state); }});
  }

  void start() {
    ZarCsEpClientChangeVmAddress(*client, "vm", "manager.example:17992");
    ZarCsEpClientStart(*client);
    stream().succeed();
  }
  void join(const std::string& rejectCode = "OK") {
    acknowledge("ConnCheck");
    acknowledge("Join", kSession + element("RejectCode", rejectCode));
  }
  void run() {
    start();
    join();
    EXPECT_EQ(command("StartUpdates"), element("Response", element("StartUpdates")));
    EXPECT_THAT(std::exchange(told, {}), ElementsAre("startUpdates"));
  }

  /// The manager, or another host, connects.
  void call(const std::string& host) { caller = tcp->sockets.at(0)->comeIn(host); }

  test::FakeConnection& stream() { return caller ? *caller : *tcp->made().back(); }
  void say(const std::string& id, const std::string& body, const std::string& version = "1.6.2") {
    stream().packet(messageFrom("vm", body, id, version));
  }
  std::string lastId() { return between(stream().packets.back(), "<MessageId>", "<"); }
  std::string lastBody() { return between(stream().packets.back(), "</MessageId>", "</EmcpMessage>"); }

  /// Acknowledges the last message, which must be this notification.
  void acknowledge(const std::string& name, const std::string& content = {}) {
    ASSERT_THAT(lastBody(), testing::StartsWith("<Notification><" + name + '>'));
    say(lastId(), element("Acknowledgement", element(name, content)));
  }
  /// Sends a command, and gives the body of the answer that comes back at once.
  std::string ask(const std::string& body, const std::string& version = "1.6.2") {
    const auto before = stream().packets.size();
    say("4711", body, version);
    if (stream().packets.size() == before) return {};
    EXPECT_EQ(lastId(), "4711");
    return lastBody();
  }
  std::string command(const std::string& name, const std::string& content = {}) {
    return ask(element("Command", element(name, content)));
  }

  std::pair<Status, State> condition() {
    State state;
    const Status status = ZarCsEpClientGetStatus(*client, &state);
    return {status, state};
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::FakeTransport> tcp = std::make_shared<test::FakeTransport>();
  std::shared_ptr<test::FakeConnection> caller;  // the manager's connection, when it has called
  std::vector<std::string> told;
  std::vector<std::pair<Status, State>> changes;
  ZarCsEpClientCommand open;
  std::shared_ptr<ZarCsEpClient> client;
};

struct EpClient : testing::Test, Endpoint {};

/// An endpoint to which its manager connects.
struct Called : Endpoint {
  explicit Called(std::optional<ZarCsTlsSettings> tls = {})
      : Endpoint({.epId = "ep", .network = {.listen = ZarCsListenAddress{"127.0.0.1:17992", std::move(tls)}}}) {
    ZarCsEpClientStart(*client);
  }
};

/// Calls over TLS. The test carries the bytes.
class SecureCaller {
 public:
  SecureCaller(Endpoint& endpoint, const std::string& host, const ZarCsTlsSettings& settings) {
    const auto below = std::make_shared<test::FakeTransport>();
    const auto tls = ZarCsTlsTransportConstruct(below, {}, endpoint.clock);
    connection_ = tls->createSocket({tls, "", 0, ZarCsTlsSettingsShare(settings)})->connect({tls, "localhost", 1, {}});
    connection_->start(heard_);
    near_ = below->made().at(0);
    endpoint.call(host);
    far_ = std::exchange(endpoint.caller, nullptr);
    near_->succeed();
  }

  /// All that has come back so far.
  std::string ask(const std::string& text) {
    const auto header = ZarFrameHeader(static_cast<std::uint32_t>(text.size()));
    connection_->send(std::string(header.begin(), header.end()) + text);
    while (carry(*near_, *far_, sent_) || carry(*far_, *near_, received_)) continue;
    return heard_->record().text;
  }

 private:
  static bool carry(const test::FakeConnection& from, test::FakeConnection& to, std::size_t& carried) {
    const std::string bytes = from.raw.substr(carried);
    carried = from.raw.size();
    if (!bytes.empty()) to.bytes(bytes);
    return !bytes.empty();
  }

  const std::shared_ptr<test::RecordingReceiver> heard_ = std::make_shared<test::RecordingReceiver>();
  std::shared_ptr<ZarConnection> connection_;
  std::shared_ptr<test::FakeConnection> near_, far_;
  std::size_t sent_ = 0, received_ = 0;
};

}  // namespace

void PrintTo(Status status, std::ostream* out) { *out << ZarCsEpClientStatusToString(status); }
void PrintTo(State state, std::ostream* out) { *out << ZarCsEpClientStateToString(state); }

TEST(EpClientJoin, SpeaksTheseWords) {
  Endpoint endpoint({"ep", "3.1", "Desk", "Lobby", "203.0.113.5", "10.0.0.5", 5});
  endpoint.start();
  endpoint.stream().packet(
      R"(<EmcpMessage xmlns="http://ktlite.local/ZarCsEmcpParser.xsd"><Version>1.6.2</Version><SenderId>vm</SenderId>)"
      "<MessageId>0</MessageId><Acknowledgement><ConnCheck></ConnCheck></Acknowledgement></EmcpMessage>");
  EXPECT_EQ(
      endpoint.stream().packets.at(1),
      R"(<EmcpMessage xmlns="http://ktlite.local/ZarCsEmcpParser.xsd"><Version>1.6.2</Version><SenderId>ep</SenderId>)"
      "<MessageId>1</MessageId><Notification><Join><Version>3.1</Version><LocalAddress>10.0.0.5</LocalAddress>"
      "<EndpointName>Desk</EndpointName><LocationTag>Lobby</LocationTag><ExternalAddress>203.0.113.5</ExternalAddress>"
      "<HeartbeatTimeout>20</HeartbeatTimeout></Join></Notification></EmcpMessage>");
  EXPECT_EQ(ZarCsEpClientGetParticipantId(*endpoint.client), std::nullopt);
  endpoint.acknowledge("Join", kSession);
  EXPECT_EQ(ZarCsEpClientGetParticipantId(*endpoint.client), "p-1");
  endpoint.clock->advance(20s);
  EXPECT_EQ(endpoint.condition().first, Status::NoComms) << "after 20 s, not 5 or 40";
}

TEST(EpClientJoin, EveryRejectCodeHasItsOutcome) {
  struct Case {
    const char* code;
    State state;
    Status atOnce, later;
  };
  for (const Case& c : {Case{"OK", State::WaitStartUpdating, Status::OK, Status::OK},
                        Case{"WaitAuthorization", State::WaitStartUpdating, Status::OK, Status::OK},
                        Case{"BadVersion", State::Idle, Status::BadVersion, Status::BadVersion},
                        Case{"BadSessionId", State::Idle, Status::BadSessionId, Status::BadSessionId},
                        Case{"ContactLost", State::Joining, Status::OK, Status::ContactLost},
                        Case{"SystemError", State::Joining, Status::OK, Status::VmSysErr},
                        Case{"Unheard", State::Idle, Status::BadComms, Status::BadComms}}) {
    SCOPED_TRACE(c.code);
    Endpoint endpoint;
    endpoint.start();
    for (int tick = 0; tick < 3; ++tick) {
      if (endpoint.condition().second == State::Joining) endpoint.join(c.code);
      EXPECT_EQ(endpoint.condition(), std::pair(c.atOnce, c.state));
      endpoint.clock->advance(10s);
    }
    EXPECT_EQ(endpoint.condition(), std::pair(c.later, c.state));
    EXPECT_EQ(endpoint.changes.size(), c.later == Status::OK ? 0u : 1u);
    EXPECT_EQ(ZarCsEpClientGetParticipantId(*endpoint.client).has_value(), c.state == State::WaitStartUpdating);
  }
}

TEST(EpClientRunning, HeartbeatsAndResetsHaveTheirOutcomes) {
  struct Case {
    const char *heartbeat, *reset;
    Status status;
    State state = State::Idle;
  };
  for (const Case& c :
       {Case{"OK", nullptr, Status::OK, State::Running}, Case{"Rejoin", nullptr, Status::OK, State::Joining},
        Case{"NotAuthorized", nullptr, Status::BadComms}, Case{"Unheard", nullptr, Status::BadComms},
        Case{"OK", "reboot", Status::RebootRequested}, Case{"OK", "shutdown", Status::ShutdownRequested},
        Case{"OK", "restart", Status::RestartRequested}, Case{"OK", "clear", Status::ClearRequested},
        Case{"OK", "unheard", Status::BadComms}}) {
    Endpoint endpoint;
    endpoint.run();
    endpoint.clock->advance(10s);
    endpoint.acknowledge("Heartbeat", element("HeartbeatStatus", c.heartbeat));
    if (c.reset) {
      EXPECT_EQ(endpoint.command("Reset", element("ResetType", c.reset)), element("Response", element("Reset")));
    }
    EXPECT_EQ(endpoint.condition(), std::pair(c.status, c.state));
    if (c.status != Status::OK) {
      EXPECT_THAT(endpoint.changes, ElementsAre(endpoint.condition()));
    } else if (c.state == State::Joining) {
      endpoint.acknowledge("ConnCheck");
      EXPECT_THAT(endpoint.lastBody(), HasSubstr("<SessionId>s-1<"));
    }
  }
}

TEST_F(EpClient, WaitsForItsAuthorization) {
  start();
  join("WaitAuthorization");
  EXPECT_FALSE(ZarCsEpClientSendEndpointChanged(*client, {}));
  EXPECT_TRUE(ZarCsEpClientSendAppEvent(*client, "allowed"));
  for (int tick = 0; tick < 3; ++tick) {
    EXPECT_THAT(changes, IsEmpty());
    clock->advance(10s);
    acknowledge("Heartbeat", element("HeartbeatStatus", "NotAuthorized"));
  }
  clock->advance(10s);
  acknowledge("Heartbeat");
  EXPECT_THAT(changes, ElementsAre(std::pair(Status::LongAuthWait, State::WaitStartUpdating),
                                   std::pair(Status::OK, State::WaitStartUpdating)));
}

TEST_F(EpClient, ASilentManagerIsTriedEverMoreRarely) {
  run();
  clock->advance(39s);
  EXPECT_THAT(changes, IsEmpty());
  clock->advance(1s);
  EXPECT_THAT(changes, ElementsAre(std::pair(Status::NoComms, State::Running)));
  EXPECT_TRUE(tcp->made()[0]->closed);

  std::vector<int> minutes;  // attempts in each
  for (int minute = 0; minute < 31; ++minute) {
    const int before = std::stoi(lastId());
    for (int tick = 0; tick < 6; ++tick) {
      if (!stream().closed) stream().succeed();
      clock->advance(10s);
    }
    minutes.push_back(std::stoi(lastId()) - before);
  }
  EXPECT_EQ(minutes[0], 6);
  EXPECT_EQ(minutes[1], 3);
  EXPECT_THAT(std::accumulate(minutes.begin() + 15, minutes.end(), 0), testing::AllOf(testing::Ge(5), testing::Le(8)));
  EXPECT_THAT(tcp->made().size(), testing::AllOf(testing::Ge(10u), testing::Le(17u)))
      << "a new connection after 120 s at most";
  EXPECT_EQ(changes.size(), 1u);

  ZarCsEpClientChangeVmAddress(*client, "vm", "other.example:1");
  EXPECT_EQ(changes.back(), std::pair(Status::OK, State::Joining));
  EXPECT_EQ(stream().remote.host, "other.example");
}

TEST(EpClientBackoff, SpreadsSixAttemptsOverEachBand) {
  const auto pattern = [](std::uint32_t count, std::uint32_t random, int ticks) {
    std::string text;
    while (ticks--) text += ZarCsEpLinkTickBackoff(count, random) ? 'x' : '.';
    return text;
  };
  EXPECT_EQ(pattern(0, 0, 31),
            "xxxxxx"
            "x.x.x.x.x.x."
            "x...x...x...x");
  EXPECT_EQ(pattern(0, 3, 23),
            "xxxxxx"
            "xx.x.x.x.x."
            "xx...x");
  EXPECT_EQ(std::ranges::count(pattern(1'000'000, 0, 4 * 2048), 'x'), 4);
}

TEST_F(EpClient, GoesOnBeatingAfterAnAddressChangeDuringAHeartbeat) {
  run();
  clock->advance(10s);
  ZarCsEpClientSendAppEvent(*client, "of the old contact", [](bool, bool) { ADD_FAILURE(); });
  EXPECT_FALSE(ZarCsEpClientChangeVmAddress(*client, "", "nameless.example:1"));
  EXPECT_EQ(condition().second, State::Running);
  EXPECT_TRUE(ZarCsEpClientChangeVmAddress(*client, "vm", "other.example:1"));
  stream().succeed();
  join();
  for (int tick = 0; tick < 6; ++tick) {
    clock->advance(10s);
    acknowledge("Heartbeat");
  }
  EXPECT_THAT(changes, IsEmpty());
  ZarCsEpClientChangeVmAddress(*client, "", "");
  EXPECT_EQ(condition().second, State::WaitConnect);
  EXPECT_TRUE(stream().closed);
}

TEST(EpClientCommands, AreServedOnlyInTheirStates) {
  struct Case {
    std::string name, content, told;
    bool needsRunning;
    std::function<bool(ZarCsEpClient&, const ZarCsEpClientCommand&, bool)> answer{};
    std::string answered{};
  };
  const Case cases[] = {
      {"JoinConf",
       "<ConferenceId>c</ConferenceId><DisplayName>d</DisplayName><Resume>true</Resume><RouterId>r</RouterId>",
       "joinConf cdr", true, ZarCsEpClientJoinConfResponse},
      {"LeaveConf", "", "leaveConf", true},
      {"StartRing", "<Source>s</Source>", "startRing s", true, ZarCsEpClientStartRingResponse},
      {"StopRing", "", "stopRing", true},
      {"StartAlert", "<Target>t</Target>", "startAlert t", true, ZarCsEpClientStartAlertResponse},
      {"StopAlert", "<ReasonCode>Busy</ReasonCode>", "stopAlert 2", true},
      {"AppMsg", "<AppMsg>aGk=</AppMsg>", "appMsg hi", false,
       [](auto& client, auto& command, bool accept) {
         return ZarCsEpClientAppMsgResponse(client, command, accept, "ho");
       },
       "<ResultData>aG8=</ResultData>"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const auto response = [&](const std::string& content) { return element("Response", element(c.name, content)); };
    Endpoint endpoint;
    endpoint.start();
    EXPECT_EQ(endpoint.command(c.name, c.content), response(kRefused));
    endpoint.clock->advance(10s);
    endpoint.join();
    EXPECT_EQ(endpoint.command(c.name, c.content), c.needsRunning ? response(kRefused) : "");
    endpoint.command("StartUpdates");
    endpoint.told.clear();
    EXPECT_EQ(endpoint.command(c.name, c.content), c.answer ? "" : response(""));
    EXPECT_THAT(endpoint.told, ElementsAre(c.told));
    if (!c.content.empty()) {
      EXPECT_EQ(endpoint.command(c.name, c.content.substr(0, c.content.rfind('<', c.content.rfind('<') - 1))),
                element("MessageError", "BadMessage"));
    }
    if (!c.answer) continue;
    for (const bool accept : {true, false}) {
      EXPECT_TRUE(c.answer(*endpoint.client, endpoint.open, accept));
      EXPECT_EQ(endpoint.lastBody(), response((accept ? "" : kRefused) + c.answered));
    }
    ZarCsEpClientExit(*endpoint.client);
    EXPECT_TRUE(c.answer(*endpoint.client, endpoint.open, true));
    EXPECT_EQ(endpoint.lastBody(), response(kRefused + c.answered)) << "no longer running";
    endpoint.stream().breakOff();
    EXPECT_FALSE(c.answer(*endpoint.client, endpoint.open, true));
  }
}

TEST_F(EpClient, RefusesWhatAManagerMustNotSay) {
  start();
  EXPECT_EQ(command("EndpointStatus"), "");
  EXPECT_THAT(command("StartUpdates"), HasSubstr(kRefused));
  clock->advance(10s);
  join();
  EXPECT_THAT(command("EndpointStatus"), HasSubstr("<status><Ringing>true</Ringing>"));
  command("StartUpdates");
  EXPECT_EQ(command("StartUpdates"), element("Response", element("StartUpdates")));
  EXPECT_EQ(ask("<Command><LeaveConf/></Command>", "1.7"), element("MessageError", "BadVersion"));
  EXPECT_EQ(command("Reset"), element("MessageError", "BadMessage"));
  EXPECT_EQ(command("Unheard"), element("MessageError", "BadMessage"));
  EXPECT_EQ(ask("<Notification><Exit/></Notification>"), element("MessageError", "NotificationUnexpected"));
  for (const char* body :
       {"<Response><Reset/></Response>", "<Acknowledgement><Exit/></Acknowledgement>", "<Unheard/>", "<Command/>", "<"})
    EXPECT_EQ(ask(body), "") << body;
  EXPECT_THAT(command("Connect", element("EndpointId", "ep")), HasSubstr("<ConnectOk>true<"));
  EXPECT_EQ(condition(), std::pair(Status::OK, State::Running));
  EXPECT_THAT(told, ElementsAre("startUpdates"));
  EXPECT_THAT(command("Connect", element("EndpointId", "other")), HasSubstr("<ConnectOk>false<"));
  EXPECT_EQ(condition(), std::pair(Status::BadConnect, State::Idle));
}

TEST_F(EpClient, ReportsEachNotificationOnce) {
  const auto note = [this](bool received, bool accepted) {
    told.push_back(accepted ? "accepted" : received ? "rejected" : "lost");
  };
  EXPECT_FALSE(ZarCsEpClientSendAppEvent(*client, "early", note));
  EXPECT_FALSE(ZarCsEpClientExit(*client));
  run();
  const std::tuple<std::string, const char*, const char*> cases[] = {
      {"<Acknowledgement><AppEvent/></Acknowledgement>", "1.6", "accepted"},
      {"<Acknowledgement><AppEvent>" + kRefused + "</AppEvent></Acknowledgement>", "1.6", "rejected"},
      {"<Acknowledgement><Heartbeat/></Acknowledgement>", "1.6", "lost"},
      {"<MessageError>SysError</MessageError>", "1.6", "lost"},
      {"<Acknowledgement><AppEvent/></Acknowledgement>", "1.7", "lost"},
  };
  for (const auto& [answer, version, outcome] : cases) {
    EXPECT_TRUE(ZarCsEpClientSendAppEvent(*client, "hi", note));
    EXPECT_EQ(lastBody(), "<Notification><AppEvent><AppEventMsg>aGk=</AppEventMsg></AppEvent></Notification>");
    for (int twice = 0; twice < 2; ++twice) say(lastId(), answer, version);
    clock->advance(7999ms);
    EXPECT_EQ(told.empty(), version == std::string("1.7")) << "an answer in this version counts as none";
    clock->advance(1ms);
    EXPECT_THAT(std::exchange(told, {}), ElementsAre(outcome)) << answer;
    clock->advance(2s);
    acknowledge("Heartbeat");
  }
  EXPECT_TRUE(ZarCsEpClientSendEndpointChanged(*client, {.ConferenceId = "c"},
                                               [&](bool received) { note(received, received); }));
  acknowledge("EndpointChanged");
  EXPECT_THAT(told, ElementsAre("accepted"));
}

TEST(EpClientExit, EndsIdleEitherWay) {
  for (const std::string manager : {"answers", "is silent", "is unreachable"}) {
    Endpoint endpoint;
    endpoint.run();
    endpoint.stream().broken = manager == "is unreachable";
    EXPECT_TRUE(ZarCsEpClientExit(*endpoint.client));
    if (manager == "answers") endpoint.acknowledge("Exit");
    endpoint.clock->advance(1min);
    EXPECT_THAT(endpoint.changes,
                ElementsAre(std::pair(manager == "answers" ? Status::ExitAcked : Status::ExitFailed, State::Idle)));
    endpoint.client = nullptr;
    EXPECT_TRUE(endpoint.stream().closed);
  }
}

TEST_F(EpClient, AJoinThatIsAcknowledgedWithoutSessionDoesNotCount) {
  start();
  acknowledge("ConnCheck");
  acknowledge("Join", "<Version>3</Version>");
  EXPECT_EQ(condition().second, State::Joining);
}

TEST(EpClientCalled, JoinsTheManagerThatAsksForIt) {
  Called endpoint;
  EXPECT_EQ(endpoint.condition(), std::pair(Status::OK, State::WaitConnect));
  const test::StackLog log;

  endpoint.call("10.6.6.6");
  EXPECT_EQ(endpoint.command("LeaveConf"), refusal("ConnectExpected"));
  EXPECT_EQ(endpoint.command("Connect"), refusal("BadMessage"));
  EXPECT_THAT(endpoint.ask(connectFor("other")), HasSubstr("<ConnectOk>false<"));
  EXPECT_EQ(endpoint.ask(refusal("SysError")), "");
  EXPECT_THAT(log.text(), testing::Not(HasSubstr("spurious")));
  EXPECT_EQ(endpoint.ask("<Acknowledgement><Join/></Acknowledgement>"), "");
  EXPECT_THAT(log.text(), HasSubstr("EmcpClient ep: acknowledgement received from unknown contact vm.\n"));
  EXPECT_EQ(endpoint.condition(), std::pair(Status::OK, State::WaitConnect)) << "a stranger can't end the waiting";

  endpoint.call("10.0.0.1");
  endpoint.stream().packet(
      R"(<EmcpMessage xmlns="http://ktlite.local/ZarCsEmcpParser.xsd"><Version>1.6.2</Version><SenderId>vm</SenderId>)"
      "<MessageId>7</MessageId><Command><Connect><EndpointId>ep</EndpointId></Connect></Command></EmcpMessage>");
  const std::string begin =
      R"(<EmcpMessage xmlns="http://ktlite.local/ZarCsEmcpParser.xsd"><Version>1.6.2</Version><SenderId>ep</SenderId>)";
  EXPECT_THAT(endpoint.stream().packets,
              ElementsAre(begin + "<MessageId>7</MessageId><Response><Connect><ConnectOk>true</ConnectOk></Connect>"
                                  "</Response></EmcpMessage>",
                          begin + "<MessageId>0</MessageId><Notification><ConnCheck></ConnCheck></Notification>"
                                  "</EmcpMessage>"));
  EXPECT_THAT(log.text(), HasSubstr("EpClient ep: Connect received from vm on :0, sending join.\n"));
  endpoint.join();
  endpoint.command("StartUpdates");
  EXPECT_EQ(endpoint.condition(), std::pair(Status::OK, State::Running));

  const auto first = endpoint.caller;
  endpoint.call("10.6.6.6");
  EXPECT_EQ(endpoint.ask(connectFor("ep")), refusal("BadConnection")) << "another host uses the manager's name";
  endpoint.stream().packet(messageFrom("other", connectFor("ep")));
  EXPECT_EQ(endpoint.lastBody(), refusal("BadSenderId"));
  EXPECT_FALSE(first->closed);

  first->breakOff();
  endpoint.call("10.0.0.1");
  EXPECT_THAT(endpoint.ask(connectFor("ep")), HasSubstr("<ConnectOk>true<"));
  EXPECT_EQ(endpoint.condition().second, State::Running) << "the manager is back before it was missed";
  endpoint.clock->advance(10s);
  endpoint.acknowledge("Heartbeat");
  endpoint.stream().breakOff();
  endpoint.clock->advance(1min);
  EXPECT_EQ(endpoint.condition(), std::pair(Status::NoComms, State::WaitConnect));
  endpoint.call("10.0.0.9");
  endpoint.say("9", connectFor("ep"));
  EXPECT_THAT(endpoint.stream().packets, ElementsAre(HasSubstr("<ConnectOk>true<"), HasSubstr("<ConnCheck>")));
  EXPECT_EQ(endpoint.condition(), std::pair(Status::OK, State::Joining));

  Endpoint outgoing({.epId = "ep", .network = {.listen = ZarCsListenAddress{"127.0.0.1:17992"}}});
  ZarCsEpClientChangeVmAddress(*outgoing.client, "vm", "manager.example:17992");
  ZarCsEpClientStart(*outgoing.client);
  outgoing.call("10.0.0.1");
  outgoing.stream().packet(messageFrom("other", connectFor("ep")));
  EXPECT_EQ(outgoing.lastBody(), refusal("BadConnection")) << "this endpoint connects to its manager itself";
}

TEST(EpClientCalled, AConnectThatComesTooLateIsAnError) {
  Called endpoint;
  endpoint.call("10.0.0.1");
  auto& held = endpoint.caller->heldTasks.emplace();
  endpoint.clock->advance(20s);
  EXPECT_EQ(endpoint.ask(connectFor("ep")), refusal("SysError")) << "the connection is about to be closed";
  for (const auto& task : std::exchange(held, {})) task();
  EXPECT_TRUE(endpoint.caller->closed);
  endpoint.call("10.0.0.1");
  EXPECT_EQ(endpoint.condition().second, State::WaitConnect);
  endpoint.say("1", connectFor("ep"));
  EXPECT_EQ(endpoint.condition().second, State::Joining);
}

TEST(EpClientCalled, BelievesAManagerThatProvesItself) {
  loopback::Authority authority;
  const auto as = [&](const char* name) {
    const auto issued = authority.issue({name});
    return ZarCsTlsSettings{
        .authorityFile = authority.file(), .certificateFile = issued.certificateFile, .privateKeyFile = issued.keyFile};
  };
  auto own = as("localhost");
  own.serverName = "manager.example";
  own.requireClientCertificate = true;
  const auto manager = as("manager.example");
  const test::StackLog log;
  Called endpoint(own), other(own);
  SecureCaller first(endpoint, "10.0.0.1", manager), second(endpoint, "10.0.0.9", manager);
  EXPECT_THAT(first.ask(messageFrom("vm", connectFor("ep"))), HasSubstr("<ConnectOk>true<"));
  EXPECT_THAT(second.ask(messageFrom("vm", connectFor("ep"))), HasSubstr("<ConnectOk>true<")) << "from another host";
  EXPECT_EQ(endpoint.condition().second, State::Joining);

  SecureCaller mistaken(other, "10.0.0.1", manager);
  EXPECT_THAT(mistaken.ask(messageFrom("vm", connectFor("another"))), HasSubstr("<ConnectOk>false<"));
  EXPECT_EQ(other.condition(), std::pair(Status::BadConnect, State::Idle));
  EXPECT_THAT(log.text(), HasSubstr("EpClient ep: Connect received but VM expected a different endpoint "
                                    "(endpointId:another, vmId:vm, localAddress::0).\n"));
}

TEST(EpClientCalled, StrangersCantFillTheLog) {
  Called endpoint;
  endpoint.call("10.0.0.1");
  endpoint.say("1", connectFor("ep"));
  ASSERT_EQ(endpoint.condition().second, State::Joining);
  std::size_t lines = 0, bytes = 0;
  const auto consumer = ZarLogConsumerConstruct("warning", [&](const ZarLogRecord& record) {
    ++lines;
    bytes += record.message.size();
  });
  endpoint.call("10.6.6.6");
  const std::string overlong(500'000, 'x');
  for (int i = 0; i < 2000; ++i) {
    const auto text = [&](const char* usual) { return i % 500 ? usual : overlong; };
    endpoint.stream().packet(element(text("Unheard")));
    endpoint.stream().packet(messageFrom(text("vm"), connectFor("ep")));
    endpoint.stream().packet(messageFrom("vm", connectFor("ep"), "1", text("1.7")));
  }
  EXPECT_LT(lines, 600u);
  EXPECT_LT(bytes, 100'000u);
}
