// Jingle sessions against a peer that is played by hand, and against each other.
#include <sstream>

#include "base/timer/timerservice.h"
#include "base/xml/xml.h"
#include "tests/kit/journal.h"
#include "tests/kit/manualclock.h"
#include "tests/zar/xmpp/kit/stanzaswitch.h"
#include "zar/xmpp/refusal.h"
#include "zar/xmpp/session/jinglesession.h"

using namespace std::chrono_literals;
using End = ZarSessionEndReason;

namespace {

const std::string kOwn = "ann@localhost/1", kPeer = "bob@localhost/1";

/// A video connection, and these sources.
ZarSessionCapabilities capabilitiesWith(const std::string& sources, const std::string& ufrag = "u") {
  const std::vector<ZarCandidate> addresses{{.host = "192.0.2.1", .port = 1}};
  const ZarMediaConnectionDescription video{
      .id = 1,
      .mediaType = ZarMediaType::Video,
      .iceUfrag = ufrag,
      .components = {{kZarRtpComponent, addresses}, {kZarRtcpComponent, addresses}}};
  ZarSessionCapabilities capabilities{.connections = {{video}}, .bandwidth = 1};
  for (const char id : sources) {
    if (!capabilities.sources) capabilities.sources.emplace();
    capabilities.sources->push_back(
        {.id = std::string(1, id), .name = "Camera", .type = ZAR_SOURCETYPE_InteractiveVideo});
  }
  return capabilities;
}

std::string textOf(const std::optional<ZarSessionCapabilities>& capabilities) {
  if (!capabilities) return "nothing";
  std::string text;
  if (capabilities->connections)
    for (const auto& connection : *capabilities->connections) text += connection.iceUfrag.value_or("") + ':';
  if (capabilities->sources)
    for (const auto& source : *capabilities->sources) text += source.id;
  return text;
}

/// Notes what a session tells.
struct Owner : ZarCallSignallingListener {
  explicit Owner(test::Journal& journal, std::string mark = {}) : journal(journal), mark(std::move(mark)) {}

  void answered() override { journal.note(mark + "answered"); }
  void terminated(End reason) override { journal.note(mark + "ended:" + ZarSessionEndReasonGetName(reason)); }
  void updated(bool offer) override {
    journal.note(mark + (offer ? "offered:" : "updated:") + textOf(session->remoteCapabilities()));
  }
  void showSource(const std::string& id, const std::optional<ZarShowRequest>& request) override {
    journal.note(mark + "show:" + id + (request && request->size ? '@' + std::to_string(request->size->width) : ""));
  }
  void hideSource(const std::string& id) override { journal.note(mark + "hide:" + id); }
  void peerAlive() override { ++signsOfLife; }
  std::chrono::nanoseconds sessionExpiry() override { return 40s; }

  test::Journal& journal;
  const std::string mark;
  std::atomic<int> signsOfLife{0};
  std::shared_ptr<ZarJingleSession> session;
};

std::string messageWith(const std::string& action, const std::string& sid, const std::string& content) {
  return "<jingle xmlns='urn:xmpp:jingle:1' action='" + action + "' sid='" + sid + "'>" + content + "</jingle>";
}

std::string candidateOf(int component, int port) {
  return "<candidate component='" + std::to_string(component) +
         "' foundation='1' generation='0' id='1' network='0' ip='192.0.2.1' port='" + std::to_string(port) +
         "' priority='1' protocol='udp' type='host'/>";
}

std::string contentWith(const std::string& sources, const std::string& transport = "",
                        const std::string& candidates = candidateOf(1, 1) + candidateOf(2, 2)) {
  std::string text =
      "<content creator='initiator' name='1'><description xmlns='urn:xmpp:jingle:apps:rtp:1' media='video'>";
  for (const char id : sources)
    text += "<source xmlns='urn:xmpp:jingle:apps:rtp:src-desc:1' name='" + std::string(1, id) +
            "' cname='c' content='interactive video'/>";
  return text + "</description><transport xmlns='urn:xmpp:jingle:transports:ice-udp:1'" + transport + '>' + candidates +
         "</transport></content>";
}

const std::map<std::string, std::pair<std::string, std::string>> kMessages = {
    {"offer", {"session-initiate", contentWith("p", " ufrag='r'")}},
    {"offerAlone", {"session-initiate", contentWith("p", " ufrag='r'", "")}},
    {"answerAlone", {"session-accept", contentWith("p", " ufrag='r'", "")}},
    {"empty", {"session-initiate", ""}},
    {"answer", {"session-accept", "<name>Bob</name>" + contentWith("p", " ufrag='r'")}},
    {"add", {"content-add", contentWith("q")}},
    {"remove", {"content-remove", contentWith("p")}},
    {"restart", {"content-modify", contentWith("", " ufrag='s'")}},
    {"taken", {"content-accept", contentWith("pq", " ufrag='r'")}},
    {"bye", {"session-terminate", "<reason><success/></reason>"}},
    {"busy", {"session-terminate", "<reason><busy/><text>Later</text></reason>"}},
    {"decline", {"session-terminate", "<reason><decline/></reason>"}},
    {"ping", {"session-info", ""}},
    {"ring", {"session-info", "<ringing xmlns='urn:xmpp:jingle:apps:rtp:info:1'/>"}},
    {"swap", {"transport-replace", contentWith("")}},
    {"nonsense", {"session-sing", ""}},
    {"view",
     {"session-info",
      "<view xmlns='http://ktlite.local/ns/ZarJingleSource.xsd'><source id='a' enable='true'><params width='640'"
      " height='360'/></source><source id='b' enable='true'><params width='640'/></source><source id='c'/>"
      "<source id='d' enable='false'/></view>"}}};

class Bench : public ZarXmppStreamListener {
 public:
  Bench() {
    own->open(ownEnd);
    peer->open(peerEnd);
  }
  ~Bench() override { server.settle(); }

  /// Words in kMessages are the peer's messages; "hold" keeps its answers back, "conflict", "gone", "away" and "late"
  /// give another one next, and "go" gives those that it held. "+n" lets seconds go by. The other words are our
  /// operations. The story has what the peer got, ">action:sources" and "=condition" of a refusal, and behind a "|"
  /// what our owner heard, with "false" for an operation.
  std::string play(const std::string& script) {
    std::istringstream words(script);
    for (std::string word; words >> word; server.settle()) {
      if (const auto message = kMessages.find(word); message != kMessages.end())
        say(message->second.first, message->second.second);
      else if (word[0] == '+')
        clock->advance(std::chrono::seconds(std::stoi(word)));
      else if (!act(word))
        heard.note("false");
    }
    std::string story;
    for (const auto& line : got.take()) story += line + ' ';
    story += '|';
    for (const auto& line : heard.take()) story += ' ' + line;
    return story;
  }

  bool act(const std::string& word) {
    if (word == "hold" || word == "conflict" || word == "gone" || word == "away" || word == "late")
      return !(conduct = word).empty();
    if (word == "go") {
      conduct.clear();
      for (const auto& request : std::exchange(held, {})) peer->reply(request);
      return true;
    }
    auto& session = owner->session;
    if (!session) {
      session = sessions.create(kPeer);
      session->setListener(owner);
    }
    if (word == "init") return session->initiate();
    if (word == "accept") return session->accept();
    if (word == "yes") return session->acceptUpdate();
    if (word.starts_with("caps:")) return session->setLocalCapabilities(capabilitiesWith(word.substr(5)));
    if (word == "iceRestart") return session->setLocalCapabilities(capabilitiesWith("a", "v"));
    if (word == "again") return session->repeatRemoteCapabilities(), true;
    if (word == "show") return session->showSource("p", ZarShowRequest{.frameRate = 15});
    if (word == "glance") return session->showSource("p", ZarShowRequest{});
    if (word == "hide") return session->hideSource("p");
    if (word == "hideOther") return session->hideSource("q");
    if (word == "cut") return own->close(), true;
    if (word == "term") return session->terminate();
    if (word == "refuse") return session->terminate(End::RemoteIsBusy);
    if (word == "stop") return session->stop(), true;
    return false;
  }

  void say(const std::string& action, const std::string& content) {
    const auto sid = owner->session ? owner->session->id() : "a0";
    const auto message = xml::parse<ZarJingle>(messageWith(action, sid, content));
    ASSERT_TRUE(message) << action;
    peer->request({.to = kOwn, .type = ZarXmppIqAttrsType::set, .payload = *message}, [this](const auto& answer) {
      if (!answer || !answer->error) return;
      const auto text = xml::write(*answer->error);
      for (const auto* condition : {"tie-break", "unknown-session", "out-of-order", "unsupported-info", "bad-request",
                                    "feature-not-implemented", "service-unavailable"})
        if (text.find(condition) != text.npos) return got.note(std::string("=") + condition);
      got.note(text);
    });
  }

  bool requestReceived(const ZarXmppIq& request) override {
    const auto& message = std::get<ZarXmppIq::kJingle>(request.payload);
    std::string line = '>' + std::string(xml::text(message.action));
    if (message.reason) line += ':' + std::to_string(message.reason->condition.index());
    for (const auto& content : message.content) {
      if (content.transport && content.transport->ufrag) line += ':' + *content.transport->ufrag;
      if (!content.description) continue;
      for (const auto& source : content.description->source) line += ':' + source.name;
    }
    for (const auto& source : message.view.value_or(ZarJingleView{}).source) {
      line += (source.enable == true ? '+' : '-') + source.id;
      if (source.params) line += '@' + std::to_string(source.params->framerate.value_or(0));
    }
    got.note(line);
    const auto how = conduct == "hold" ? conduct : std::exchange(conduct, "");
    using Error = ZarXmppStanzaError;
    if (how == "hold") return held.push_back(request), true;
    if (how == "conflict") return peer->refuse(request, ZarXmppRefusal<Error::kConflict, Error::kTieBreak>());
    if (how == "gone") return false;
    if (how == "away") return peer->refuse(request, ZarXmppRefusal<Error::kRemoteServerNotFound>());
    if (how == "late") return peer->refuse(request, ZarXmppRefusal<Error::kRemoteServerTimeout>());
    return peer->reply(request);
  }
  void openCompleted(ZarLogInResult) override {}
  void closed(ZarLogOutReason) override {}

  struct OwnEnd : ZarXmppStreamListener {
    explicit OwnEnd(Bench& bench) : bench(bench) {}
    void openCompleted(ZarLogInResult) override {}
    void closed(ZarLogOutReason) override {}
    bool requestReceived(const ZarXmppIq& request) override { return bench.sessions.receive(request); }
    Bench& bench;
  };

  test::Journal got, heard;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<Owner> owner = std::make_shared<Owner>(heard);
  std::string conduct;
  std::vector<ZarXmppIq> held;
  test::StanzaSwitch server;
  const std::shared_ptr<ZarXmppStream> own = server.connect(kOwn), peer = server.connect(kPeer);
  const std::shared_ptr<OwnEnd> ownEnd = std::make_shared<OwnEnd>(*this);
  const std::shared_ptr<Bench> peerEnd{this, [](Bench*) {}};
  ZarJingleSessions sessions{{.stream = own, .clock = clock, .arrived = [this](const auto& session) {
                                owner->session = session;
                                session->setListener(owner);
                              }}};
};

const std::string kCall = "caps:a init answer", kCalled = ">session-initiate:u:a";
const std::string kTaken = "offer accept caps:a", kTook = ">session-accept:u:a";

}  // namespace

TEST(JingleSession, GoesItsWay) {
  const std::pair<std::string, std::string> kStories[] = {
      // The capabilities may be set before or after the call that sends them.
      {kCall + " term", kCalled + " >session-terminate:14 | answered ended:Terminate completed"},
      {"init caps:a answer bye", kCalled + " | answered ended:Remote terminated"},
      {kTaken + " bye bye", kTook + " =unknown-session | answered ended:Remote terminated"},
      {"offer caps:a accept accept", kTook + " | answered false"},

      {"caps:a init busy", kCalled + " | ended:Remote is busy"},
      {"caps:a init decline answer", kCalled + " =unknown-session | ended:Remote reject"},
      {"offer refuse", ">session-terminate:2 | ended:Terminate completed"},
      {"caps:a gone init", kCalled + " | ended:Connection failure"},
      {"caps:a conflict init", kCalled + " | ended:Rejected due to glare"},
      {kCall + " stop bye", kCalled + " =unknown-session | answered"},

      // Messages that don't fit the session's state are refused and change nothing.
      {"bye empty", "=unknown-session =bad-request |"},
      {"caps:a init add offer answer answer", kCalled + " =out-of-order =out-of-order =out-of-order | answered"},
      {kCall + " ping ring swap nonsense",
       kCalled + " =unsupported-info =feature-not-implemented =feature-not-implemented | answered"},
      {"caps:a show yes", "| false false"},

      {kCall + " view show glance hide",
       kCalled + " >session-info+p@15 >session-info+p >session-info-p | answered show:a@640 show:b hide:d"},
      {kCall + " gone show", kCalled + " >session-info+p@15 | answered ended:Connection failure"},

      {kCall + " cut show", kCalled + " | answered ended:Connection failure"},

      {kCall + " +10 +9 +1 gone +10 +10",
       kCalled + " >session-info >session-info >session-info | answered ended:Connection failure"},
      // Also while it rings.
      {"offer +10 gone +10 accept", ">session-info >session-info | ended:Connection failure false"},
      {"caps:a init +10 busy +10", kCalled + " >session-info | ended:Remote is busy"},
  };
  for (const auto& [script, story] : kStories) {
    SCOPED_TRACE(script);
    EXPECT_EQ(Bench().play(script), story);
  }
}

TEST(JingleSession, ChangesTravelOnTheirOwn) {
  const std::pair<std::string, std::string> kStories[] = {
      {"caps:a caps:ab caps:b iceRestart",
       ">content-add:b >content-remove:a >content-remove:b >content-modify:v >content-add:a |"},
      // While one change is unanswered, later ones wait, and are sent as one.
      {"hold caps:ab caps:abc caps:abd go", ">content-add:b >content-add:d |"},
      {"add yes yes remove restart", ">content-accept:u:a | offered:r:pq false updated:r:q updated:s:q"},
      {"caps:a again", "| updated:r:p"},
      {"caps:ab taken", ">content-add:b | updated:r:pq"},
  };
  for (const auto& [script, story] : kStories) {
    SCOPED_TRACE(script);
    Bench bench;
    EXPECT_EQ(bench.play(kCall), kCalled + " | answered");
    EXPECT_EQ(bench.owner->session->remoteName(), "Bob");
    EXPECT_EQ(bench.play(script), story);
  }
  // When two changes cross, the initiator's holds, and the responder sends its own again.
  Bench initiator, responder;
  initiator.play(kCall), responder.play(kTaken);
  EXPECT_EQ(initiator.play("hold caps:ab add remove go add"), ">content-add:b =tie-break | updated:r: offered:r:q");
  EXPECT_EQ(responder.play("hold caps:ab add go conflict caps:abc"),
            ">content-add:b >content-add:c >content-add:c | offered:r:pq");
}

/// While the peer's server is away, media may still flow. A peer that is back before the watchdog ends the session gets
/// the changes that it has missed.
TEST(JingleSession, OutlivesAnAbsenceOfThePeersServer) {
  Bench bench;
  bench.play(kCall);
  for (const std::string how : {"away", "late"}) {
    const int before = bench.owner->signsOfLife;
    EXPECT_EQ(bench.play(how + " +10"), ">session-info |");
    EXPECT_EQ(bench.owner->signsOfLife, before) << how;
  }
  EXPECT_EQ(bench.play("away caps:ab +10"), ">content-add:b >session-info >content-add:b |");
  EXPECT_EQ(bench.play("show away hide +10"), ">session-info+p@15 >session-info-p >session-info >session-info-p |");
  EXPECT_EQ(bench.play("add hideOther show away +10 +10 +10"),
            ">session-info-q >session-info+p@15 >session-info >session-info >session-info+p@15-q >session-info |"
            " offered:r:pq")
      << "all of them, and once";
  EXPECT_EQ(bench.play("remove away +10 +10"), ">session-info >session-info >session-info-q | updated:r:q");
  EXPECT_EQ(bench.play("hide away +10 +10"), ">session-info-p >session-info >session-info >session-info-q |")
      << "p had gone before it was hidden";
}

/// Other makers' clients send their ICE candidates one by one, and some before the answer.
TEST(JingleSession, CandidatesMayComeLater) {
  const auto trickle = [](Bench& bench, int component, int port, const std::string& name = "1",
                          const std::string& ufrag = "r") {
    bench.say("transport-info", "<content creator='initiator' name='" + name +
                                    "'><transport xmlns='urn:xmpp:jingle:transports:ice-udp:1' ufrag='" + ufrag +
                                    "' pwd='p'>" + candidateOf(component, port) + "</transport></content>");
    bench.server.settle();
  };
  for (const std::string begin : {"caps:a init", "offerAlone"}) {
    SCOPED_TRACE(begin);
    Bench bench;
    bench.play(begin);
    trickle(bench, 1, 1);
    trickle(bench, 2, 2);
    trickle(bench, 2, 3, "unknown");
    EXPECT_EQ(bench.play(""), "|") << "no candidate can be tried yet";
    bench.play(begin == "offerAlone" ? "accept caps:a" : "answerAlone");
    trickle(bench, 1, 4);
    EXPECT_EQ(bench.play(""), "| updated:r:p");
    const auto ports = [&] {
      const auto capabilities = bench.owner->session->remoteCapabilities();
      std::multiset<int> all;
      for (const auto& component : capabilities->connections->at(0).components)
        for (const auto& address : component.addresses) all.insert(address.port + 10 * component.id);
      return all;
    };
    EXPECT_EQ(ports(), (std::multiset<int>{1, 4, 12}));

    std::string second = contentWith("", " ufrag='r'", "");
    bench.say("content-add", second.replace(second.find("name='1'"), 8, "name='2'"));
    bench.server.settle();
    EXPECT_EQ(bench.play(""), "| offered:p");
    trickle(bench, 1, 5);
    trickle(bench, 1, 1, "2");
    EXPECT_EQ(bench.play(""), "|") << "the other can't be tried yet";
    trickle(bench, 2, 2, "2");
    EXPECT_EQ(bench.play(""), "| updated:r:r:p");

    std::string sources = contentWith("p");
    bench.say("content-remove", sources.replace(sources.find("name='1'"), 8, "name='video'"));
    trickle(bench, 1, 6);
    EXPECT_EQ(bench.play(""), "| updated:r:r: updated:r:r:") << "candidates don't bring a source back";
    trickle(bench, 1, 7, "1", "s");
    trickle(bench, 2, 8, "1", "s");
    EXPECT_EQ(ports(), (std::multiset<int>{7, 18})) << "the others belong to other credentials";
  }
  for (const bool arePrompt : {true, false}) {
    Bench bench;
    EXPECT_EQ(bench.play("caps:a init answerAlone"), kCalled + " | answered");
    EXPECT_EQ(textOf(bench.owner->session->remoteCapabilities()), "p") << "a connection without addresses would fail";
    trickle(bench, 1, 1);
    if (arePrompt) trickle(bench, 2, 2);
    EXPECT_EQ(bench.play(""), arePrompt ? "| updated:r:p" : "|");
    EXPECT_EQ(bench.play("+10"), arePrompt ? ">session-info |" : ">session-info | updated:r:p")
        << "and now it may fail";
  }
}

TEST(JingleSession, OfTwoOffersAtOnceTheLowerIdHolds) {
  // Our session id consists of letters and digits, so " " is lower and "~" is higher.
  for (const auto& [sid, outcome] : {std::pair(" ", "rings |"), std::pair("~", "=tie-break |")}) {
    Bench bench;
    bench.play("hold caps:a init");
    const auto message = xml::parse<ZarJingle>(messageWith("session-initiate", sid, contentWith("p")));
    bench.peer->request({.to = kOwn, .type = ZarXmppIqAttrsType::set, .payload = *message},
                        [&](const auto& answer) { bench.got.note(answer->error ? "=tie-break" : "rings"); });
    bench.server.settle();
    EXPECT_EQ(bench.play(""), outcome);
  }
}

TEST(JingleSession, TwoEndsAgree) {
  test::Journal journal;
  test::StanzaSwitch server;
  const auto clock = std::make_shared<ovra5::TimerService>();
  struct End : ZarXmppStreamListener {
    void openCompleted(ZarLogInResult) override {}
    void closed(ZarLogOutReason) override {}
    bool requestReceived(const ZarXmppIq& request) override { return sessions->receive(request); }
    std::unique_ptr<ZarJingleSessions> sessions;
  };
  const auto ann = std::make_shared<End>(), bob = std::make_shared<End>();
  const auto annsOwner = std::make_shared<Owner>(journal, "ann "), bobsOwner = std::make_shared<Owner>(journal, "bob ");
  const auto annsStream = server.connect(kOwn), bobsStream = server.connect(kPeer);
  annsStream->open(ann), bobsStream->open(bob);
  ann->sessions = std::make_unique<ZarJingleSessions>(
      ZarJingleSettings{.stream = annsStream, .clock = clock, .displayName = "Ann"});
  bob->sessions = std::make_unique<ZarJingleSessions>(ZarJingleSettings{
      .stream = bobsStream, .clock = clock, .displayName = "Bob", .arrived = [&](const auto& session) {
        bobsOwner->session = session;
        session->setListener(bobsOwner);
        auto focus = capabilitiesWith("b");
        focus.focus = true;
        session->setLocalCapabilities(focus);
        session->accept();
      }});
  annsOwner->session = ann->sessions->create(kPeer);
  annsOwner->session->setListener(annsOwner);
  EXPECT_EQ(annsOwner->session->remoteName(), std::nullopt);
  annsOwner->session->setLocalCapabilities(capabilitiesWith("a"));
  annsOwner->session->initiate();
  server.settle();
  EXPECT_EQ(annsOwner->session->remoteName(), "Bob");
  EXPECT_EQ(bobsOwner->session->remoteName(), "Ann");
  EXPECT_EQ(bobsOwner->session->remoteContact().id, kOwn);
  EXPECT_TRUE(annsOwner->session->remoteCapabilities()->focus);

  // Both change at the same time, many times.
  std::thread other([&] {
    for (int i = 0; i < 50; ++i) bobsOwner->session->setLocalCapabilities(capabilitiesWith(i % 2 ? "b" : "bcd"));
  });
  for (int i = 0; i < 50; ++i) annsOwner->session->setLocalCapabilities(capabilitiesWith(i % 2 ? "ae" : "f"));
  other.join();
  server.settle();
  EXPECT_EQ(textOf(annsOwner->session->remoteCapabilities()), "u:b");
  EXPECT_EQ(textOf(bobsOwner->session->remoteCapabilities()), "u:ae");

  annsOwner->session->showSource("b", ZarShowRequest{.size = {{640, 360}}});
  EXPECT_TRUE(journal.gets("bob show:b@640"));

  bobsOwner->session->terminate(ZarSessionEndReason::RemoteReject);
  server.settle();
  const std::weak_ptr over = std::exchange(annsOwner->session, nullptr);
  EXPECT_TRUE(over.expired());
  EXPECT_EQ(journal.lines("ann ended"), test::Lines{"ann ended:Remote reject"});
  EXPECT_EQ(journal.lines("bob ended"), test::Lines{"bob ended:Terminate completed"});
}
