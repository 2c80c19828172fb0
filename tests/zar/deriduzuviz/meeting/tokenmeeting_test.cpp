// Whole meetings of people who have only a host and a token: through a real server, in rooms that have conferences.
#include <gmock/gmock.h>

#include <list>
#include <regex>
#include <set>

#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/forwardproxy.h"
#include "loopback/meetingrooms/meetingrooms.h"
#include "loopback/xmppserver/xmppserver.h"
#include "platform/synthetic/video.h"
#include "tests/kit/journal.h"
#include "tests/kit/process.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/meeting/forwarder.h"
#include "tests/meeting/frametiming.h"
#include "tests/zar/deriduzuviz/kit/notingmotors.h"
#include "tests/zar/deriduzuviz/meeting/person.h"
#include "tests/zar/deriduzuviz/meeting/stunserver.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/deriduzuviz/meeting/room_impl.h"
#include "zar/xmpp/fecc.xsd.h"
#include "zar/xmpp/stream/connect.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using Participant = std::shared_ptr<DarodParticipant>;

constexpr auto kPatience = 60s;
const std::string kLounge = "lounge_acme@muc.localhost";

std::string tokenOf(const std::string& name) { return loopback::tenantTokenOf(name + "@acme", name + "'s secret"); }

VirezIzidiziraConnectionEvents connectionEvents(const std::shared_ptr<Journal>& heard) {
  const auto noting = [heard](const std::string& what) {
    return [=](auto reason) { heard->note(what + std::to_string(static_cast<int>(reason))); };
  };
  return {[heard] { heard->note("connected"); }, noting("failed "), noting("disconnected ")};
}

/// What somebody's screen shows of the others: "Bob's camera", "Bob's window".
class ShownVideos {
 public:
  struct View {
    FrameTiming timing{};
    ZarPictureLabel label{};
    int changes = 0;
    double psnr = 0;
  };

  void show(const std::string& source, const ZarVideoFrame& frame) {
    const auto label = ZarPictureRead(frame);
    const auto psnr = ZarPicturePsnr(frame);
    const std::lock_guard guard(lock_);
    View& view = views_[source];
    view.timing.add(frame);
    if (!label) return;
    view.changes += view.label.number != label->number;
    view.label = *label;
    view.psnr = psnr.value_or(0);
  }
  View of(const std::string& source) {
    const std::lock_guard guard(lock_);
    return views_[source];
  }
  void mark() {
    const std::lock_guard guard(lock_);
    for (auto& [source, view] : views_) view.timing.mark();
  }

 private:
  std::mutex lock_;
  std::map<std::string, View> views_;
};

/// What an attendee's callbacks use. They may outlast the attendee.
struct CallbackState {
  const std::shared_ptr<Journal> heard = std::make_shared<Journal>();
  const std::shared_ptr<ShownVideos> seen = std::make_shared<ShownVideos>();
  const std::shared_ptr<NotingMotors> motors = std::make_shared<NotingMotors>();
};

/// Somebody with every device, whose camera shows the picture of this number, and a window the next one.
class Attendee : public Person, public CallbackState {
 public:
  Attendee(std::string name, std::uint32_t picture, std::uint16_t probePort)
      : Attendee(std::move(name), picture, probePort, CallbackState()) {}

  void connect(const std::string& host, const std::string& room = "lounge") {
    EXPECT_TRUE(VirezIzidiziraConnect(*connector, host, tokenOf(account()), name, room, connectionEvents(heard)));
  }
  [[nodiscard]] testing::AssertionResult join(const std::string& host) {
    const long before = heard->count("connected");
    connect(host);
    return heard->gets("connected", before + 1);
  }
  [[nodiscard]] testing::AssertionResult leave() {
    const long before = heard->count("disconnected 0");
    VirezIzidiziraDisconnect(*connector);
    return heard->gets("disconnected 0", before + 1);
  }

  [[nodiscard]] testing::AssertionResult sees(const Attendee& other, const std::string& device = "camera") const {
    constexpr double kGoodPsnr = 25;
    const std::string source = other.name + "'s " + device;
    const int before = seen->of(source).changes;
    ShownVideos::View view;
    const bool isSeen = waitFor(
        [&] {
          view = seen->of(source);
          return view.changes > before + 2 && view.label.picture == other.picture + (device == "window") &&
                 view.psnr > kGoodPsnr;
        },
        kPatience);
    return testing::AssertionResult(isSeen) << name << " has " << view.changes - before << " new pictures of " << source
                                            << ", number " << view.label.picture << " at " << view.psnr << " dB";
  }
  [[nodiscard]] testing::AssertionResult hears(const Attendee& other) const {
    return testing::AssertionResult(Person::hears(other.pitch)) << name << " doesn't hear " << other.name;
  }
  bool hearsNothingOf(const Attendee& other) const {
    constexpr double kInaudible = -60;
    return waitFor([&] { return speaker->heard(500ms).toneLevel(other.pitch) < kInaudible; }, kPatience);
  }

  /// Shares the attendee's window.
  void share() {
    const auto select = [](VirezIzidizira& sharer, const std::shared_ptr<DarodLocalWindowShare>& window) {
      return VirezIzidiziraSelectLocalWindowShareAdvanced(sharer, window);
    };
    VirezIzidiziraRegisterLocalWindowShareEventListener(*connector,
                                                        {selecting<DarodLocalWindowShare>(select), {}, {}, {}});
  }
  DarodRoom& room() const {
    const std::lock_guard guard(connector->core->lock);
    return *connector->core->attempt->room;
  }
  bool say(const std::string& text) const { return room().membership->sendMessage(text); }
  /// As the room knows it.
  std::string address() const { return kLounge + '/' + name; }
  bool moderate(const std::string& entity, const std::string& action, const Attendee& whom) const {
    return room().membership->sendAppMessage("request",
                                             DarodRoomComposeModeration(whom.address(), entity, action, false));
  }
  Participant find(const Attendee& other) const {
    const auto all = DarodRoomGetParticipants_(room());
    const auto found =
        std::ranges::find(all, other.name, [](const auto& one) { return DarodParticipantGetName(*one); });
    return found == all.end() ? nullptr : *found;
  }

  const std::string name;
  const std::uint32_t picture;

 private:
  Attendee(std::string given, std::uint32_t number, std::uint16_t probePort, const CallbackState& callbacks)
      : Person(400 + 130 * number, furnish(number, probePort, callbacks)),
        CallbackState(callbacks),
        name(std::move(given)),
        picture(number) {
    VirezIzidiziraRegisterLocalCameraEventListener(
        *connector, {selecting<DarodLocalCamera>(VirezIzidiziraSelectLocalCamera), {}, {}, {}});
    VirezIzidiziraRegisterRemoteCameraEventListener(
        *connector, {watching<DarodRemoteCamera>("camera", VirezIzidiziraRegisterRemoteCameraFrameListener)});
    VirezIzidiziraRegisterRemoteWindowShareEventListener(
        *connector, {watching<DarodRemoteWindowShare>("window", VirezIzidiziraRegisterRemoteWindowShareFrameListener)});
  }

  static VirezIzidiziraSetup furnish(std::uint32_t number, std::uint16_t probePort, const CallbackState& callbacks) {
    VirezIzidiziraSetup setup{.view = {.remoteParticipants = 4}, .logFileFilter = "none"};
    setup.services.probePort = probePort;
    setup.managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>(ZarSyntheticCameraSettings{
        .picture = number, .capabilities = ZarSyntheticCameraCapabilities(180), .motors = callbacks.motors}));
    setup.managers.windows->list().add(std::make_shared<ZarSyntheticWindow>(
        ZarWindowCapturer::Description{.number = 1}, ZarSyntheticSurface{"Slides", {0, 0, 640, 360}, number + 1}));
    const auto nameOf = [](const Participant& who) { return who ? DarodParticipantGetName(*who) : "somebody"; };
    DarodRoomEvents& events = setup.roomEvents.emplace();
    events.onMessageReceived = [=, heard = callbacks.heard](const Participant& sender, const ZarChatMessage& message) {
      heard->note(nameOf(sender) + ": " + message.text);
    };
    events.onMessageAcknowledged = [heard = callbacks.heard](const ZarChatMessage& own) {
      heard->note("said: " + own.text);
    };
    events.onConferenceHostStatusChanged = [=, heard = callbacks.heard](const Participant& host, bool joined) {
      heard->note((joined ? "host " : "no host ") + nameOf(host));
    };
    events.onModerationResult = [=, heard = callbacks.heard](const Participant& whom, const auto& outcome) {
      heard->note("outcome " + std::to_string(static_cast<int>(outcome.result)) + " of " + nameOf(whom));
    };
    events.onHandRaised = [=, heard = callbacks.heard](const std::vector<Participant>& raised) {
      std::string line = "hands:";
      for (const auto& who : raised) line += ' ' + nameOf(who);
      heard->note(line);
    };
    return setup;
  }

  /// Watches each device of the others as soon as it is there.
  template <class Device, class Listen>
  std::function<void(const std::shared_ptr<Device>&, const Participant&)> watching(const std::string& kind,
                                                                                   Listen listen) {
    return [weak = std::weak_ptr(connector), seen = seen, kind, listen](const std::shared_ptr<Device>& device,
                                                                        const Participant&) {
      const auto show = [seen, kind](const auto&, const Participant& who, const DarodVideoFrame& frame) {
        seen->show(DarodParticipantGetName(*who) + "'s " + kind, frame.frame);
      };
      if (const auto alive = weak.lock()) listen(*alive, show, device, 320, 180, 66ms);
    };
  }

  std::string account() const {
    std::string lowered = name;
    lowered[0] = static_cast<char>(std::tolower(lowered[0]));
    return lowered;
  }
};

class TokenMeeting : public testing::Test {
 protected:
  explicit TokenMeeting(std::shared_ptr<ovra5::Clock> given = std::make_shared<ovra5::TimerService>())
      : clock(std::move(given)) {
    VirezIzidiziraInitialize();
    ovra5::tls::trustAlso(authority.file());
  }
  ~TokenMeeting() override {
    attendees.clear();
    ovra5::tls::trustAlso("");
    VirezIzidiziraUninitialize();
  }

  Attendee& bring(const std::string& name) {
    return attendees.emplace_back(name, static_cast<std::uint32_t>(2 * attendees.size() + 1), reflector.port());
  }
  Attendee& join(const std::string& name) {
    Attendee& who = bring(name);
    EXPECT_TRUE(who.join(secure)) << server.log();
    return who;
  }
  loopback::MeetingRooms::Occupant occupant(const Attendee& who) const {
    for (auto& one : rooms.occupants(kLounge))
      if (one.nickname == who.name) return one;
    return {};
  }

  const std::shared_ptr<ovra5::Clock> clock;
  loopback::Authority authority;
  StunServer reflector{"127.0.0.1", 0, [] {}};
  loopback::XmppServer server{
      authority,
      {.accounts = {{"ann_acme", tokenOf("ann")}, {"bob_acme", tokenOf("bob")}},
       .reflectors = R"({"pools":[{"location":{"lat":35.5,"lon":-0.25},"reflectors":[{"fqdn":"127.0.0.1"}]}]})"}};
  const std::string secure = "localhost:" + std::to_string(server.ports().wss);

  /// All that the rooms and the server say to each other, in the clear.
  std::string wiretap() const {
    const std::lock_guard guard(lock);
    return overheard;
  }
  mutable std::mutex lock;
  std::string overheard;
  Forwarder wire{server.ports().component, [this](std::string_view bytes) {
                   const std::lock_guard guard(lock);
                   overheard += bytes;
                 }};

  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct();
  loopback::MeetingRooms rooms{{.stream = ZarXmppComponentStreamConstruct(
                                    {.host = "127.0.0.1", .port = wire.port(), .tcp = ZarTcpTransportConstruct(engine)},
                                    "muc.localhost", server.componentSecret()),
                                .clock = clock,
                                .media = {{{ZarUdpTransportConstruct(engine), "127.0.0.1", 0, nullptr}, 0}}}};
  std::list<Attendee> attendees;
};

TEST_F(TokenMeeting, IsSeenHeardAndReadByAllUntilTheyLeave) {
  const Attendee &ann = join("Ann"), &bob = join("Bob");
  for (auto& one : attendees) one.share();
  for (const auto& [one, other] : {std::pair(&ann, &bob), std::pair(&bob, &ann)}) {
    EXPECT_TRUE(one->sees(*other));
    EXPECT_TRUE(one->hears(*other));
    EXPECT_TRUE(one->sees(*other, "window"));
    EXPECT_TRUE(one->say("Hello"));
    EXPECT_TRUE(one->heard->gets("said: Hello"));
    EXPECT_TRUE(other->heard->gets(one->name + ": Hello"));
  }
  for (auto& one : attendees) EXPECT_TRUE(one.leave());
  EXPECT_TRUE(waitFor([&] { return rooms.occupants(kLounge).empty(); }));

  rooms.add({.name = "closet_acme", .form = {{"maxusers", {"1"}}}});
  attendees.front().connect(secure, "closet");
  EXPECT_TRUE(ann.heard->gets("connected", 2));
  attendees.back().connect(secure, "closet");
  EXPECT_EQ(bob.heard->await("failed"),
            "failed " + std::to_string(static_cast<int>(VirezIzidiziraFailReason::ResourceFull)));
}

TEST_F(TokenMeeting, IsTheSameBehindEveryDoor) {
  const Attendee& ann = join("Ann");
  Attendee& bob = bring("Bob");
  loopback::ForwardProxy proxy;
  proxy.setCredentials("clerk", "proxy password");
  for (const std::string& host : {"ws://localhost:" + std::to_string(server.ports().ws),
                                  "xmpp://localhost:" + std::to_string(server.ports().xmpp), secure}) {
    SCOPED_TRACE(host);
    if (host == secure) {
      VirezIzidiziraSetWebProxyTransportAddress(*bob.connector, "127.0.0.1", proxy.port());
      VirezIzidiziraSetWebProxyAddressCredentials(*bob.connector, "127.0.0.1", "clerk", "proxy password");
    }
    const auto before = wiretap().size();
    ASSERT_TRUE(bob.join(host)) << server.log();
    const std::string said = wiretap(), offer = said.substr(said.find("session-initiate", before));
    EXPECT_EQ(offer.find("inline:") < offer.find("</jingle>"), !host.starts_with("ws:")) << "the keys of the media";
    EXPECT_TRUE(ann.sees(bob) && ann.hears(bob) && bob.sees(ann) && bob.hears(ann));
    EXPECT_TRUE(bob.leave());
  }
  EXPECT_EQ(proxy.forwarded(), 2) << "for the list of reflectors, and for the stream";
}

TEST_F(TokenMeeting, SurvivesTwentySecondsWithoutItsServer) {
  constexpr std::chrono::milliseconds kCut = 20s, kPause = 500ms;
  Forwarder toAnn(server.ports().wss), toBob(server.ports().wss);
  Attendee &ann = bring("Ann"), &bob = bring("Bob");
  ASSERT_TRUE(ann.join("localhost:" + std::to_string(toAnn.port())));
  ASSERT_TRUE(bob.join("localhost:" + std::to_string(toBob.port())));
  ASSERT_TRUE(ann.sees(bob) && bob.sees(ann));
  for (auto& one : attendees) one.seen->mark();

  Lines lines;
  const auto speak = [&](std::chrono::steady_clock::duration time) {
    for (const auto end = std::chrono::steady_clock::now() + time; std::chrono::steady_clock::now() < end;) {
      lines.push_back(std::to_string(lines.size()));
      for (auto& one : attendees) EXPECT_TRUE(one.say(lines.back()));
      std::this_thread::sleep_for(kPause);
    }
  };
  speak(1s);
  toAnn.failNow(Fault::Killed);
  toBob.failNow(Fault::Silent);
  speak(kCut);
  toAnn.mend();
  toBob.mend();
  speak(1s);
  for (const auto& [one, other] : {std::pair(&ann, &bob), std::pair(&bob, &ann)}) {
    for (const std::string& whose : std::initializer_list<std::string>{"said: ", other->name + ": "}) {
      EXPECT_TRUE(one->heard->gets(whose + lines.back())) << one->name;
      Lines expected = lines;
      for (auto& line : expected) line.insert(0, whose);
      EXPECT_EQ(one->heard->lines(whose), expected) << one->name;
    }
    EXPECT_LT(one->seen->of(other->name + "'s camera").timing.longestStill(), kCut / 2) << one->name;
    EXPECT_THAT(one->heard->lines("disconnected"), testing::IsEmpty());
  }
}

TEST_F(TokenMeeting, ObeysItsModeratorAndShowsRaisedHands) {
  const StackLog log;
  const Attendee& ann = join("Ann");  // it is her room
  VirezIzidiziraSetAdvancedOptions(*ann.connector, R"({"PTZ":true})");
  const Attendee& bob = join("Bob");
  ASSERT_TRUE(ann.hears(bob));
  for (const auto& one : attendees) EXPECT_THAT(one.heard->lines("host"), ElementsAre("host Ann"));

  EXPECT_TRUE(bob.moderate("LectureMode", "RaiseHand", bob));
  EXPECT_TRUE(ann.heard->gets("hands: Bob"));
  ann.connector->core->worker->post([&] { DarodRoomDismissRaisedHand(ann.room(), ann.find(bob)); });
  EXPECT_TRUE(ann.heard->gets("hands:"));
  EXPECT_THAT(log.text(),
              AllOf(HasSubstr(ann.address() + " dismiss raised hand"), HasSubstr("VorizUzavOnEncoderCreated, user"),
                    HasSubstr("VorizUzavOnDecoderCreated [")));

  std::shared_ptr<ZarRemoteSource> camera;
  EXPECT_TRUE(waitFor(
      [&] {
        for (const auto& participant : ZarRoomGetParticipants(*ann.room().media)) {
          for (const auto& source : ZarRemoteParticipantGetRemoteSources(*participant))
            if (ZarRemoteSourceGetDescription(*source)->cameraControl) camera = source;
        }
        return camera != nullptr;
      },
      kPatience));
  ASSERT_TRUE(camera);
  EXPECT_TRUE(ZarRemoteSourceControlCamera(*camera, {.commands = {ZarXmppFeccNudge{"pan", 1}}}));
  EXPECT_TRUE(bob.motors->journal.gets("nudge 1 0"));

  EXPECT_TRUE(ann.moderate("microphone", "mute", bob));
  EXPECT_TRUE(ann.heard->gets("outcome 0 of Bob", 2)) << "after that for the raised hand";
  EXPECT_TRUE(ann.hearsNothingOf(bob));
  EXPECT_TRUE(ann.sees(bob));
}

TEST_F(TokenMeeting, TellsItsRoomsWhereItsPeopleAreAndHowTheyFare) {
  const Attendee& ann = join("Ann");
  EXPECT_EQ(occupant(ann).location, (ZarXmppMucMediaLocation{35.5, -0.25}));
  std::string statistics;
  EXPECT_TRUE(
      waitFor([&] { return !(statistics = occupant(ann).statistics["client_stats_compressed"]).empty(); }, kPatience));
  EXPECT_THAT(statistics, HasSubstr("\"conferenceId\""));
}

TEST_F(TokenMeeting, KeepsItsSecretsOutOfTheLog) {
  const StackLog log;
  constexpr char kPin[] = "no-one-knows-4711";
  Journal told;
  const Attendee &ann = join("Ann"), &bob = join("Bob");
  EXPECT_TRUE(ann.sees(bob));
  EXPECT_TRUE(ann.room().membership->setProperties({.passwordProtected = true, .roomPin = kPin},
                                                   [&](auto) { told.note("changed"); }));
  EXPECT_TRUE(told.gets("changed"));
  EXPECT_TRUE(ann.room().membership->invite({"bob_acme@localhost"}));
  for (auto& one : attendees) EXPECT_TRUE(one.leave());

  std::set<std::string> secrets{kPin, server.componentSecret()};
  for (const char* name : {"ann", "bob"}) secrets.insert({tokenOf(name), name + std::string("'s secret")});
  const std::string said = wiretap();
  const std::regex keys(R"re(pwd=["']([^"']+)|inline:([^"'|]+))re");
  for (auto key = std::sregex_iterator(said.begin(), said.end(), keys); key != std::sregex_iterator(); ++key)
    secrets.insert((*key)[1].matched ? (*key)[1] : (*key)[2]);
  EXPECT_GE(secrets.size(), 6u + 2 * 4) << "each has two connections, with a password and a key";

  const std::string text = log.text();
  EXPECT_THAT(text, HasSubstr("DarodRoomOnMediaReflectorAcquired"));
  for (const auto& secret : secrets) {
    const auto place = text.find(secret);
    EXPECT_EQ(place, text.npos) << secret << " in " << text.substr(text.rfind('\n', place) + 1, 300);
  }
}

/// Eight seconds go by in one.
class FastClock final : public ovra5::Clock {
 public:
  static constexpr int kHaste = 8;

  Time now() const override { return start_ + kHaste * (real_.now() - start_); }
  TaskId callAt(Time due, Task task) override {
    return real_.callAt(start_ + (due - start_) / kHaste, std::move(task));
  }
  bool cancel(const TaskId& id) override { return real_.cancel(id); }

 private:
  ovra5::TimerService real_;
  const Time start_ = real_.now();
};

class SilentMeeting : public TokenMeeting {
 protected:
  SilentMeeting() : TokenMeeting(std::make_shared<FastClock>()) {}
};

TEST_F(SilentMeeting, ThrowsNobodyOutWithinTwoMinutes) {
  std::map<std::string, std::pair<std::shared_ptr<VirezIzidizira>, std::shared_ptr<Journal>>> silent;
  for (const std::string name : {"ann", "bob"}) {
    auto& [connector, heard] = silent[name];
    heard = std::make_shared<Journal>();
    connector = VirezIzidiziraConstruct({.logFileFilter = "none", .clock = clock});
    VirezIzidiziraConnect(*connector, secure, tokenOf(name), name, "lounge", connectionEvents(heard));
    EXPECT_TRUE(heard->gets("connected"));
  }
  std::this_thread::sleep_for(120s / FastClock::kHaste);
  EXPECT_EQ(rooms.occupants(kLounge).size(), 2u);
  for (const auto& one : rooms.occupants(kLounge)) EXPECT_TRUE(one.isInConference) << one.nickname;
  for (const auto& [name, one] : silent) EXPECT_THAT(one.second->lines(), ElementsAre("connected")) << name;
}

TEST(LoopbackProgram, ServesWhoeverHasItsToken) {
  Process program({LOOPBACK_PROGRAM});
  std::map<std::string, std::string> told;
  for (auto line = program.readLine(); line && !line->empty(); line = program.readLine()) {
    const auto end = line->find("  "), begin = line->find_first_not_of(' ', end);
    told[line->substr(0, end)] = line->substr(begin);
  }
  VirezIzidiziraInitialize();
  ovra5::tls::trustAlso(told["Authority"]);
  const auto heard = std::make_shared<Journal>();
  const auto connector = VirezIzidiziraConstruct(4, "none", "");
  VirezIzidiziraConnect(*connector, told["XMPP server"], told["Token"], "Ann", told["XMPP room"],
                        connectionEvents(heard));
  EXPECT_TRUE(heard->gets("connected")) << program.errors();
  VirezIzidiziraDisconnect(*connector);
  EXPECT_TRUE(heard->gets("disconnected 0"));
  ovra5::tls::trustAlso("");
  VirezIzidiziraUninitialize();
}

}  // namespace
}  // namespace test
