// A service and its sessions against a peer that is played by hand, in literal texts.
#include <deque>

#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/scip/scipdialog.h"
#include "zar/scip/scipservice.h"

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

const std::string kPeer = "scip:10.0.0.1:5060;transport=TCP", kOwn = "scip:me;transport=TCP";

const std::string kCaps = "<caps><bw>900</bw></caps>";
const std::string kUnusable =
    R"(<caps><con id="1" type="audio" profile="AVP"><comp type="RTP"><addr transport="SCTP"><val>10.0.0.1:1</val></addr></comp></con></caps>)";

/// Its addresses include the one that is being spoken to.
const std::string kOfRouter =
    R"(<caps><con id="1" type="audio" profile="AVP"><comp type="RTP"><addr transport="TLS"><val>10.0.0.1:443</val></addr>)"
    R"(<addr transport="UDP"><val>10.0.0.1:5000</val></addr></comp></con></caps>)";

const std::map<std::string, std::string> kCommands = {
    {"offer", "<sInit><dt>Peer</dt>" + kCaps + "</sInit>"},
    {"invite", "<sInit><dt>Peer</dt><caps><bw>901</bw></caps><ff>true</ff></sInit>"},
    {"offer!", "<sInit><dt>Peer</dt>" + kUnusable + "</sInit>"},
    {"refresh", "<sInit><dt>Peer</dt><exp>30</exp></sInit>"},
    {"shows",
     R"(<sInit><dt/><caps><rxsrc><sid>7</sid><p><fps>15</fps></p></rxsrc><rxsrc enabled="false"><sid>8</sid></rxsrc></caps></sInit>)"},
    {"moves",
     R"(<sInit><dt/><caps><con id="1" type="audio" profile="AVP"/><rxsrc><sid>7</sid><p><fps>15</fps></p></rxsrc></caps></sInit>)"},
    {"sAns", "<sAns><dt>Peer</dt>" + kCaps + "</sAns>"},
    {"sAns!", "<sAns><dt>Peer</dt>" + kUnusable + "</sAns>"},
    {"router's", "<sAns><dt>Peer</dt>" + kOfRouter + "</sAns>"},
    {"sUpd", "<sUpd>" + kCaps + "</sUpd>"},
    {"hides", R"(<sUpd><caps><rxsrc enabled="false"><sid>9</sid></rxsrc></caps></sUpd>)"},
    {"sAcc", "<sAcc/>"},
    {"sRej", "<sRej/>"},
    {"sTerm", "<sTerm/>"},
    {"chat", R"(<genCmd protocol="cmcp"><cnt>hi</cnt></genCmd>)"},
    {"tunnel", R"(<genCmd protocol="CMCP"><cnt>hi</cnt></genCmd>)"},
    {"reg", "<reg/>"},
    {"sub", "<sub><pkg>x</pkg></sub>"},
};

class Bench {
 public:
  Bench() {
    transports->registerTransport(transport);
    ZarScipServiceAddListener(*service, *ZarScipUriParse(kOwn), {transport, "", 0, nullptr});
    ZarServiceStart(*service);
    ZarScipSignalingConnectionLogin(ZarServiceGetSignalingConnection(*service));
  }
  ~Bench() { service.reset(); }

  ZarScipSessionListener listener() {
    return {
        .accepted = [this] { note("accepted"); },
        .terminated = [this](ZarSessionEndReason reason) { note("ended:" + std::to_string(static_cast<int>(reason))); },
        .terminateCompleted = [this] { note("completed"); },
        .remoteUpdated = [this](bool offer) { note(offer ? "offered" : "updated"); },
        .updateCompleted = [this](bool accepted) { note(accepted ? "taken" : "rejected"); },
        .showSource = [this](std::string id,
                             ZarShowRequest show) { note("show:" + id + '@' + std::to_string(*show.frameRate)); },
        .hideSource = [this](std::string id) { note("hide:" + id); },
        .genericCommandReceived = [this](std::string protocol, std::string content) { note(protocol + ':' + content); },
        .peerAlive = [this] { ++signsOfLife; },
        .getExpiry = [] { return std::chrono::nanoseconds(400s); }};
  }

  /// Words in kCommands are the peer's commands, numbers its replies to our oldest command ("200-" names no dialog),
  /// "+n" lets seconds go by, "cut" breaks the connection, "away" and "back" say whether there can be a new one, and
  /// the others are our operations. The story has what the listener heard, "false" for an operation,
  /// ">command(bandwidth)" for what we sent, and "=result" for our replies other than 200.
  std::string play(const std::string& script) {
    story.clear();
    std::istringstream words(script);
    for (std::string word; words >> word; collect()) {
      if (kCommands.contains(word))
        command(kCommands.at(word));
      else if (word[0] == '+')
        clock->advance(std::chrono::seconds(std::stoi(word)));
      else if (std::isdigit(word[0]))
        reply(word.substr(0, 3), !word.ends_with('-'));
      else if (!operate(word))
        note("false");
    }
    return story;
  }

  bool operate(const std::string& word) {
    if (word == "listen" || word == "busy" || word == "eager") {
      ZarServiceSetListener(*service, [this, word](const std::shared_ptr<ZarScipSession>& incoming, bool focus) {
        session = incoming;
        if (focus) note("focus");
        EXPECT_TRUE(ZarScipSessionSetListener(*session, listener()));
        if (word == "eager") operate("accept") && operate("caps");
        return word == "busy" ? ZarScipResultCode::Busy : ZarScipResultCode::Ok;
      });
      return true;
    }
    if (!session) session = ZarServiceCreateSession(*service, kPeer);
    if (word == "init") return ZarScipSessionSendInitiate(*session, listener());
    if (word == "caps") return ZarScipSessionSetLocalCapabilities(*session, {.bandwidth = ++bandwidth});
    if (word == "accept") return ZarScipSessionSendAccept(*session);
    if (word == "yes" || word == "no") return ZarScipSessionAcceptUpdate(*session, word == "yes");
    if (word == "term") return ZarScipSessionSendTerminate(*session);
    if (word == "hide") return ZarScipSessionHideSource(*session, "7");
    if (word == "say") return ZarScipSessionSendGenericCommand(*session, "app", "a&lt;b");
    if (word == "ask")
      return ZarScipSessionSendGenericCommand(*session, "app", "", [this](bool got) { note(got ? "got" : "lost"); });
    if (word == "inject")
      return ZarScipSessionSendGenericCommand(*session, "app", "</cnt></genCmd><sTerm/><genCmd><cnt>");
    if (word == "cut") connection->breakOff();
    if (word == "away" || word == "back") return isAway = word == "away", true;
    if (word == "stop") ZarScipSessionStop(*session);
    if (word == "halt") ZarServiceStop(*service);
    return word == "cut" || word == "stop" || word == "halt";
  }

  void command(const std::string& element, const std::string& attributes = " from=\"scip:peer\"") {
    if (!connection) connection = transport->sockets.at(0)->comeIn("10.0.0.1");
    send("<request transactionId=\"" + std::to_string(++requests) + "\"><commands version=\"1\"" + attributes +
         "><from>scip:relay</from><command><dialogId><local>77</local>" + (session ? "<remote>1</remote>" : "") +
         "</dialogId>" + element + "</command></commands></request>");
  }

  void reply(const std::string& result, bool named) {
    ASSERT_FALSE(open.empty());
    const auto number = open.front();
    open.pop_front();
    send("<response transactionId=\"" + std::to_string(number) +
         "\"><replies version=\"1\"><from>scip:focus</from><reply result=\"" + result +
         "\"><dialogId><local>1</local>" + (named ? "<remote>77</remote>" : "") +
         "</dialogId></reply></replies></response>");
  }

  void send(const std::string& item) {
    connection->packet("<packet srcUri=\"" + kPeer + "\" dstUri=\"" + kOwn + "\" version=\"2\">" + item + "</packet>");
  }

  void collect() {
    if (const auto& made = transport->sockets.at(0)->made; !made.empty() && connection != made.back())
      isAway ? (connection = made.back())->refuse() : (connection = made.back())->succeed();
    if (!connection) return;
    for (const auto& text : std::exchange(connection->packets, {})) {
      last = text;
      const auto packet = xml::parse<ZarScipPacket>(text);
      for (const auto& item : packet.value().items) {
        if (const auto* request = std::get_if<ZarScipRequest>(&item)) {
          open.push_back(request->transactionId);
          note('>' + describe(request->commands.command.at(0)));
        } else if (const auto result = std::get<1>(std::get<ZarScipResponse>(item).replies.content).at(0).result;
                   result != 200) {
          note('=' + std::to_string(result));
        }
      }
    }
  }

  static std::string describe(const ZarScipCommand& command) {
    std::string name(xml::chosenName(command));
    if (name.starts_with("session")) name.erase(0, 7);
    std::visit(
        [&](const auto& payload) {
          if constexpr (requires { payload.capabilities; })
            if (payload.capabilities && payload.capabilities->bandwidth)
              name += '(' + std::to_string(*payload.capabilities->bandwidth) + ')';
        },
        command.payload);
    return name;
  }

  void note(const std::string& word) { story += (story.empty() ? "" : " ") + word; }

  const std::shared_ptr<test::FakeTransport> transport = std::make_shared<test::FakeTransport>();
  const std::shared_ptr<ZarTransportManager> transports = std::make_shared<ZarTransportManager>();
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  std::shared_ptr<ZarScipService> service = ZarScipServiceConstruct(kOwn, clock, transports);
  std::shared_ptr<ZarScipSession> session;
  std::shared_ptr<test::FakeConnection> connection;
  std::deque<std::uint32_t> open;
  std::string story, last;
  std::uint32_t bandwidth = 0;
  int requests = 0, signsOfLife = 0;
  bool isAway = false;
};

struct Case {
  const char *script, *story;
  bool lives;
};

void check(const char* prelude, std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    SCOPED_TRACE(c.script);
    Bench bench;
    bench.play(prelude);
    EXPECT_EQ(bench.play(c.script), c.story);
    EXPECT_EQ(ZarServiceCountDialogs(*bench.service), c.lives ? 1u : 0u);
    if (!c.lives) {
      EXPECT_EQ(bench.play("+1000"), "") << "an end is told once, and no refresh follows it";
    }
  }
}

const char* const kActive = "init 200 sAns sAcc";

/// The words in capitals stand for what is long and comes often.
std::string spelledOut(std::string text) {
  const std::string space = "xmlns=\"http://ktlite.local/ns/Zar";
  for (const auto& [word, meaning] : std::map<std::string, std::string>{{"OWN", kOwn},
                                                                        {"PEER", kPeer},
                                                                        {"SCIP", space + "Scip.xsd\""},
                                                                        {"SCEL", space + "Scel.xsd\""},
                                                                        {"PROTOCOL", space + "Protocol.xsd\""}})
    for (std::size_t at; (at = text.find(word)) != text.npos;) text.replace(at, word.size(), meaning);
  return text;
}

}  // namespace

TEST(ScipSession, IsSetUpWithAnswersEarlyLateRefusedAndMissing) {
  check("", {{"caps init init", "false >Initiate(1) false", true},
             {"term say hide", "false false false", true},
             {"halt init", "false", false}});
  check("init", {
                    {"200 sAns sAcc", "updated accepted", true},
                    {"sAns sAcc 200 +100", "updated accepted >Initiate", true},
                    {"200 router's sAcc", "updated accepted", true},
                    {"200 sAcc sUpd offer refresh", "=407 =407 =407", true},
                    {"200 sRej", "ended:6", false},
                    {"200 sAns sAns sUpd", "updated =520 updated", true},
                    {"200 sAns sRej", "updated ended:6", false},
                    {"200 sAns!", "ended:2 =420", false},
                    {"200 sTerm sTerm", "ended:7 =404", false},
                    {"200-", "ended:2", false},
                    {"403", "ended:6", false},
                    {"404", "ended:9", false},
                    {"500", "ended:10", false},
                    {"502", "ended:7", false},
                    {"520", "ended:4", false},
                    {"521", "ended:5", false},
                    {"+30 200", "ended:1", false},
                    {"halt", "ended:1", false},
                    {"term 200", "completed", false},
                    {"term 520", "completed", false},
                    {"term +30", "completed", false},
                    {"term sAns 200", "completed =502", false},
                    {"200 term +29 sAns", "completed =502", false},
                    {"200 term +30", "completed", false},
                    {"stop 200 sAns", "=404", false},
                });
}

TEST(ScipSession, EndsOnce) {
  check(kActive, {
                     {"term term 200", ">Terminate false completed", false},
                     {"term +30", ">Terminate completed", false},
                     {"term sTerm offer refresh say 404", ">Terminate =502 =502 false completed", false},
                     {"term stop 200", ">Terminate", false},
                     {"+200 +80 term +25 +5", ">Initiate >Terminate completed", false},
                     {"halt term", "false", false},
                     {"sTerm term caps", "ended:7 false false", false},
                     {"+200 200 +100 +100 404", ">Initiate >Initiate ended:9", false},
                     {"+200 +100", ">Initiate >Initiate", true},
                     {"hide 404 say", ">Initiate ended:9 false", false},
                     {"say 404", ">genericCommand ended:9", false},
                     {"caps 404", ">Initiate(1) ended:9", false},
                     {"say 400", ">genericCommand", true},
                 });
}

TEST(ScipSession, TheLatestCapabilitiesAlwaysReachThePeer) {
  check("init", {
                    {"caps caps 200 sAns sAcc", "updated accepted >Initiate(2)", true},
                    {"caps 200 sAns caps 200 sAcc", "updated >Update(2) updated accepted", true},
                    {"200 sAns caps sAcc 407", "updated >Update(1) accepted >Initiate(1)", true},
                    {"200 sAns caps 407 sAcc", "updated >Update(1) accepted >Initiate(1)", true},
                    {"200 sAns caps caps sAcc 200", "updated >Update(1) accepted updated >Initiate(2)", true},
                    {"200 sAns caps sRej 200", "updated >Update(1) ended:6", false},
                });
  check(kActive,
        {
            {"caps 200 sAns sAcc", ">Initiate(1) updated taken", true},
            {"caps caps caps 200 sAns sAcc", ">Initiate(1) updated taken >Initiate(3)", true},
            {"caps caps 200 sAns sRej", ">Initiate(1) updated rejected >Initiate(2)", true},
            {"caps caps 421", ">Initiate(1) >Initiate(2)", true},
            {"caps caps +30", ">Initiate(1) >Initiate(2)", true},
            {"caps cut caps", ">Initiate(1) >Initiate(2)", true},
            {"caps caps cut caps caps +30", ">Initiate(1) >Initiate(3) >Initiate(4)", true},
            {"caps caps cut say refresh", ">Initiate(1) >genericCommand >Initiate(2)", true},
            {"caps 200 cut say refresh", ">Initiate(1) >genericCommand >Initiate(1)", true},
            {"caps 200 sAns caps cut say refresh", ">Initiate(1) updated >genericCommand >Initiate(2)", true},
            {"caps 200 cut say refresh sAns sAcc 200 200 sAns sAcc",
             ">Initiate(1) >genericCommand >Initiate(1) updated taken updated =407", true},
            {"caps 200 cut say refresh 200 421 sAns", ">Initiate(1) >genericCommand >Initiate(1) updated", true},
            {"caps 200 sAns cut caps sAns sAcc", ">Initiate(1) updated >Initiate(2) updated taken", true},
            {"cut away caps back +1 200", ">Initiate >Initiate(1)", true},
            {"cut away caps +1 +1 +1 +1 +1 +1 +1 +1 +1 +1 +1 caps back +1 200", ">Initiate >Initiate(2)", true},
            {"cut caps caps sAns sAcc", ">Initiate(1) updated taken >Initiate(2)", true},
            {"caps +30 +30", ">Initiate(1)", true},
            {"caps +30 refresh refresh", ">Initiate(1) >Initiate(1)", true},
            {"caps 420 refresh", ">Initiate(1)", true},
            {"caps 421 refresh 520 refresh", ">Initiate(1) >Initiate(1)", true},
            {"caps 421 refresh 520 +1 refresh", ">Initiate(1) >Initiate(1) >Initiate(1)", true},
            {"caps 421 refresh 200 sAcc caps", ">Initiate(1) >Initiate(1) updated taken >Initiate(2)", true},
            {"caps +30 caps sAns sAcc refresh", ">Initiate(1) >Initiate(2) updated taken", true},
            {"caps +10 sAns sAcc caps +20 sAns sAcc", ">Initiate(1) updated taken >Initiate(2) updated taken", true},
            {"caps 200 sAns! sAcc caps", ">Initiate(1) =420 taken >Initiate(2)", true},
            {"caps 200 sRej caps 200 sAcc caps", ">Initiate(1) rejected >Initiate(2) updated taken >Initiate(3)", true},
            {"caps +30 refresh 200 200 sRej caps", ">Initiate(1) >Initiate(1) rejected >Initiate(2)", true},
            {"caps 200 sAns cut caps sAcc 200 sAns sAcc caps sRej",
             ">Initiate(1) updated >Initiate(2) =407 updated taken >Initiate(3) rejected", true},
            {"caps caps offer 200 sAns sAcc caps yes",
             ">Initiate(1) offered updated taken >Answer(3) >Accept >Initiate(3)", true},
        });
}

TEST(ScipSession, AnswersThePeersChangesAndCommands) {
  check(kActive, {
                     {"moves caps yes", "offered show:7@15 >Answer(1) >Accept", true},
                     {"offer yes caps yes", "offered false >Answer(1) >Accept", true},
                     {"offer offer caps no 420", "offered =421 >Answer(1) >Reject", true},
                     {"offer caps +29 yes +2 offer caps yes", "offered >Answer(1) >Accept offered >Answer(2) >Accept", true},
                     {"offer! sUpd sAns sub refresh", "=420 =407 =520 =400", true},
                     {"shows hides chat tunnel", "show:7@15 hide:8 hide:9 cmcp:hi", true},
                     {"ask ask ask 200 400 +30", ">genericCommand >genericCommand >genericCommand got lost lost", true},
                     {"hide say inject", ">Initiate >genericCommand false", true},
                 });
}

TEST(ScipSession, ComesIn) {
  check("", {
                {"offer", "=500", false},
                {"busy offer caps", "=520 false", false},
                {"listen invite", "focus", true},
                {"listen offer!", "=420", false},
                {"listen refresh", "=407", false},
                {"reg sub", "=501 =501", false},
                {"listen offer accept offer caps sUpd accept 200 200", "false =407 >Answer(1) updated >Accept", true},
                {"eager offer 200 200 +200", ">Answer(1) >Accept >Initiate", true},
                {"eager offer 420 404", ">Answer(1) >Accept ended:9", false},
                {"eager offer 200 500", ">Answer(1) >Accept ended:10", false},
                {"eager offer +30", ">Answer(1) >Accept ended:1", false},
            });
}

TEST(ScipSession, TheLogTellsHowItsCommandsWereAnswered) {
  const test::StackLog log;
  for (const char* script : {"init 200 sAns sAcc term 200", "init 520", "init term", "init sAcc",
                             "init 200 sAns sAcc sRej caps cut caps sAcc sRej sAns"})
    Bench().play(script);
  for (const char* line :
       {"Received answer for the initiate from PEER", "Received a terminate-ack for session [1/77/outgoing] from PEER",
        "Destructing session [1/77/outgoing] from PEER",
        "Received an initiate-nack for session [1/0/outgoing] from PEER",
        "Terminate() deferred for session [1/0/outgoing] towards PEER",
        "Received accept for the initiate in an invalid state (initiating) from PEER",
        "Received reject for the initiate in an invalid state (active) from PEER",
        "Received accept for the re-initiate in an invalid out update state (initiating) from PEER",
        "Received reject for the re-initiate in an invalid out update state (initiating) from PEER",
        "Received answer for the re-initiate from PEER"})
    EXPECT_THAT(log.text(), HasSubstr(spelledOut(line) + '\n'));
}

TEST(ScipSubscription, GetsItsNotificationsUntilItEnds) {
  Bench bench;
  std::shared_ptr<ZarScipSubscription> subscription;
  ZarServiceSetSubscriptionListener(
      *bench.service, {.subscribed =
                           [&](const auto& incoming) {
                             subscription = incoming;
                             const auto& who = ZarScipSubscriptionGetSubscriber(*incoming);
                             bench.note(who.uri + ' ' + who.package + ' ' + who.resources.at(0));
                             return who.package == "news" ? ZarScipResultCode::Ok : ZarScipResultCode::UnknownPackage;
                           },
                       .ended = [&](const auto& gone) { bench.note(gone == subscription ? "over" : "?"); }});
  const auto subscribe = [&](const char* package) {
    bench.command(std::string("<sub><rsrc>hall</rsrc><pkg>") + package + "</pkg><dur>60</dur></sub>");
    bench.collect();
  };
  subscribe("gossip");
  EXPECT_FALSE(ZarScipSubscriptionSendNotify(*subscription, "hall", ""));
  subscribe("news");
  EXPECT_EQ(std::exchange(bench.story, ""), "scip:peer gossip hall =470 scip:peer news hall");

  EXPECT_FALSE(ZarScipSubscriptionSendNotify(*subscription, "hall", "</event>"));
  bench.connection->packets.clear();
  EXPECT_TRUE(ZarScipSubscriptionSendNotify(*subscription, "hall", "<door open=\"1\"/>"));
  ASSERT_EQ(bench.connection->packets.size(), 1u);
  EXPECT_THAT(
      bench.connection->packets[0],
      HasSubstr("<noti><rsrc>hall</rsrc><pkg>news</pkg><evt><door open=\"1\"/></evt><et>dummyEtag</et></noti>"));
  for (const char* element : {"<sUpd/>", "<unsub><rsrc>hall</rsrc><pkg>news</pkg></unsub>", "<unsub/>"}) {
    bench.send("<request transactionId=\"" + std::to_string(++bench.requests) +
               "\"><commands version=\"1\"><from/><command><dialogId><local>77</local><remote>2</remote></dialogId>" +
               element + "</command></commands></request>");
    bench.collect();
  }
  EXPECT_EQ(bench.story, ">notify =402 over =404");
  EXPECT_FALSE(ZarScipSubscriptionSendNotify(*subscription, "hall", ""));
  ZarScipSubscriptionEnd(*subscription);
  EXPECT_EQ(bench.story, ">notify =402 over =404") << "it ends once";
}

TEST(ScipSession, EndsAfterTheAnswersToConferenceControl) {
  for (const bool canSend : {true, false}) {
    Bench bench;
    ZarServiceSetConferenceListeners(*bench.service, {.join = [&](auto&&...) {
      EXPECT_TRUE(ZarScipSessionSendTerminate(*bench.session));
      EXPECT_TRUE(ZarScipSessionSendTerminate(*bench.session)) << "who gets false stops it silently";
      if (!canSend) ZarServiceStop(*bench.service);
      return ZarCmcpResult::UnknownConference;
    }});
    bench.play(kActive);
    bench.play("");
    bench.command(
        R"(<genCmd protocol="CMCP"><cnt><packet srcUri="scip:peer;tag=2" dstUri="scip:me;tag=1" version="2">)"
        R"(<request transactionId="1"><commands version="5"><from/><command><dialogId><local>5</local></dialogId>)"
        "<cJoin><c>room</c></cJoin></command></commands></request></packet></cnt></genCmd>");
    bench.collect();
    EXPECT_EQ(bench.story, canSend ? ">genericCommand >Terminate" : "completed");
    if (canSend) {
      EXPECT_EQ(bench.play("200 200"), "completed");
    }
  }
}

TEST(ScipSession, SpeaksTheseTexts) {
  Bench bench;
  bench.play("caps");
  auto& session = *bench.session;
  ZarScipSessionSetDisplayText(session, "Ann");
  ZarScipSessionSetIdentity(session, {{"app", "1.5"}});
  bench.play("init");
  EXPECT_EQ(bench.last,
            spelledOut(R"(<packet SCIP srcUri="OWN" dstUri="PEER" version="2"><request transactionId="1">)"
                       R"(<commands SCIP version="1" to="PEER" from="OWN"><from>OWN</from><command>)"
                       R"(<dialogId PROTOCOL><local>1</local></dialogId>)"
                       R"(<sInit><dt>Ann</dt><caps><bw SCEL>1</bw><ir SCEL>true</ir></caps>)"
                       R"(<id><n PROTOCOL>app</n><v PROTOCOL>1.5</v></id><ff>false</ff><to>PEER</to><epId>OWN</epId>)"
                       R"(</sInit></command></commands></request></packet>)"));
  EXPECT_FALSE(ZarScipSessionGetRemoteCapabilities(session));

  bench.play("200");
  bench.command("<sAns><dt>Focus</dt><caps/><id><n>a</n><v>1</v></id><id><n>a</n><v>2</v></id><ff>true</ff></sAns>");
  bench.play("sAcc offer! +200");
  EXPECT_THAT(bench.last, HasSubstr("to=\"scip:focus\""));
  EXPECT_THAT(bench.last, HasSubstr("<remote>77</remote></dialogId><sInit><dt>Ann</dt><exp>400</exp></sInit>"));
  EXPECT_EQ(bench.signsOfLife, 4);
  EXPECT_EQ(ZarScipSessionGetDialogId(session, true) + '/' + ZarScipSessionGetDialogId(session, false), "1/77");
  EXPECT_EQ(ZarScipSessionGetRemoteDisplayText(session), "Focus");
  EXPECT_TRUE(ZarScipSessionHasRemoteIdentity(session, "a", "1"));
  EXPECT_FALSE(ZarScipSessionHasRemoteIdentity(session, "a", "2"));
  EXPECT_EQ(ZarScipSessionGetRemoteCapabilities(session)->bandwidth, 100'000'000u)
      << "what can't be used changes nothing";

  bench.play("offer hide");
  EXPECT_EQ(ZarScipSessionGetRemoteCapabilities(session)->bandwidth, 900u);
  EXPECT_TRUE(ZarScipSessionGetRemoteCapabilities(session)->focus) << "it stays until the peer says otherwise";
  EXPECT_THAT(bench.last, HasSubstr("enabled=\"false\"><sid>7</sid></rxsrc>"));
  EXPECT_EQ(bench.play("invite"), "=421");
  EXPECT_EQ(ZarScipSessionGetRemoteCapabilities(session)->bandwidth, 901u) << "they stay although they were refused";

  const int heard = bench.signsOfLife;
  bench.play("term refresh sTerm");
  EXPECT_EQ(bench.signsOfLife, heard) << "nobody waits for them any more";
  ZarScipSessionStop(session);
  EXPECT_FALSE(ZarScipSessionGetRemoteCapabilities(session));
  EXPECT_EQ(ZarScipSessionGetRemoteDisplayText(session), "Focus");
}

TEST(ScipSession, WritesEachCommandInFull) {
  const std::string active = kActive, capabilities = "<caps><bw SCEL>1</bw><ir SCEL>true</ir></caps>";
  const std::pair<std::string, std::string> cases[] = {
      {"init 200 sAns caps", "<sUpd>" + capabilities + "</sUpd>"},
      {active + " caps", "<sInit><dt></dt>" + capabilities + "</sInit>"},
      {active + " offer caps", "<sAns><dt></dt>" + capabilities + "</sAns>"},
      {active + " offer caps yes", "<sAcc><epId>OWN</epId></sAcc>"},
      {active + " offer caps no", "<sRej></sRej>"},
      {active + " say", "<genCmd protocol=\"app\"><cnt>a&lt;b</cnt></genCmd>"},
      {active + " term", "<sTerm></sTerm>"},
  };
  for (const auto& [script, text] : cases) {
    Bench bench;
    bench.play(script);
    EXPECT_THAT(bench.last, HasSubstr("</dialogId>" + spelledOut(text) + "</command>"));
  }
}

TEST(ScipSession, AnInitiateNamesItsSenderOnlyWhenItsCommandsDoNot) {
  const std::tuple<const char*, const char*, std::string> cases[] = {
      {" from=\"scip:peer\" to=\"scip:alias\"", "scip:peer", "scip:alias"}, {"", "scip:named", kOwn}};
  for (const auto& [attributes, uri, own] : cases) {
    Bench bench;
    bench.play("listen");
    bench.command("<sInit><dt/>" + kCaps + "<epId>scip:named</epId></sInit>", attributes);
    EXPECT_EQ(ZarScipSessionGetRemoteUri(*bench.session), uri);
    EXPECT_EQ(ZarScipSessionGetRemoteContact(*bench.session).id, *attributes ? "scip:peer" : "scip:relay");
    EXPECT_EQ(ZarScipSessionGetPeerUri(*bench.session)->port, 5060);
    bench.play("caps accept");
    EXPECT_THAT(bench.last, HasSubstr("<sAcc><epId>" + own + "</epId></sAcc>"))
        << "it goes by the name that it was called by";
  }
}

TEST(ScipService, MayBeDroppedByAListenerWhileMoreCommandsWait) {
  Bench bench;
  const std::weak_ptr service = bench.service;
  bench.session = ZarServiceCreateSession(*bench.service, kPeer);
  ZarScipSessionSendInitiate(*bench.session,
                             {.terminated = [&](auto) { bench.session.reset(), bench.service.reset(); }});
  bench.collect();
  bench.play("200 sAns sAcc");
  const auto command = [](const std::string& dialog, const std::string& element) {
    return "<command><dialogId>" + dialog + "</dialogId>" + element + "</command>";
  };
  bench.send(R"(<request transactionId="9"><commands version="1" from="scip:peer"><from/>)" +
             command("<local>77</local><remote>1</remote>", "<sTerm/>") +
             command("<local>78</local>", kCommands.at("offer")) + "</commands></request>");
  EXPECT_TRUE(service.expired());
}

TEST(ScipService, MakesSessionsOnlyWhileLoggedIn) {
  Bench bench;
  auto& connection = ZarServiceGetSignalingConnection(*bench.service);
  ZarScipSignalingConnectionSetListener(connection, {[&] { bench.note("in"); }, [&] { bench.note("out"); }});
  EXPECT_EQ(ZarScipSignalingConnectionLogin(connection), ZarScipLoginResult::AlreadyLoggedIn);
  EXPECT_EQ(ZarScipSignalingConnectionLogout(connection), ZarScipLoginResult::Ok);
  EXPECT_EQ(ZarScipSignalingConnectionLogout(connection), ZarScipLoginResult::NotLoggedIn);
  EXPECT_FALSE(ZarServiceCreateSession(*bench.service, kPeer));
  EXPECT_EQ(ZarScipSignalingConnectionLogin(connection), ZarScipLoginResult::Ok);
  EXPECT_TRUE(ZarServiceCreateSession(*bench.service, kPeer));
  EXPECT_FALSE(ZarServiceCreateSession(*bench.service, "scip:router;transport=TLS"));
  EXPECT_EQ(bench.story, "out in");

  const auto nameless = ZarScipServiceConstruct("", bench.clock, bench.transports);
  ZarScipSignalingConnectionLogin(ZarServiceGetSignalingConnection(*nameless));
  EXPECT_THAT(*ZarScipSignalingConnectionGetUserName(ZarServiceGetSignalingConnection(*nameless)),
              testing::MatchesRegex("[A-Za-z0-9_-]{20}"));
}
