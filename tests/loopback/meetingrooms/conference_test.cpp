// From a room into its conference and back, through a real server: Jingle, conference control, and packets that travel.
#include <atomic>

#include "base/timer/timerservice.h"
#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/loopback/meetingrooms/person.h"
#include "tests/zar/codecs/media.h"
#include "zar/codecs/payload/videoformat.h"
#include "zar/mediapayload/connection/mediaconnection.h"
#include "zar/mediapayload/connection/offer.h"
#include "zar/xmpp/session/controltunnel.h"
#include "zar/xmpp/session/jinglesession.h"
#include "zar/xmpp/stream/connect.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

const std::string kCave = "cave_acme@muc.localhost", kFocus = "focus@muc.localhost";
constexpr char kToken[] = "token";
constexpr std::uint32_t kCamera = 5;  // also its SSRC

/// A person with a camera.
class Attendee final : public ZarCallSignallingListener, public std::enable_shared_from_this<Attendee> {
 public:
  Attendee(const std::string& name, const std::shared_ptr<ZarXmppStream>& stream, const ZarLocalAddress& local)
      : name(name), person(Person::connect(stream)) {
    ZarCmcpSignalingStackAddListener(*control, "client");
    ZarCmcpSignalingStackStart(*control);
    person->onRequest([this](const ZarXmppIq& iq) { return sessions.receive(iq) || tunnel->receive(iq); });
    const auto nothing = [](auto&&...) {};
    const auto codec = std::make_shared<ZarCodec>(media::codecNamed("VP8"));
    connection =
        ZarMediaConnectionConstruct({ZarLocalConnectionConstruct(1, ZarMediaType::Video, {codec}, {local}, true),
                                     name,
                                     name,
                                     {.clock = clock},
                                     ZarAbaConstruct(clock, name, nothing),
                                     std::make_shared<ZarRateTracker>(),
                                     {.gathered = [this](auto&&...) { heard.note("gathered"); },
                                      .connected = [this](auto&&...) { heard.note("connected"); },
                                      .rtp = [this](auto&&...) { ++packets; },
                                      .rtcp = nothing}});
    ZarMediaConnectionAddLocalSource(*connection, camera);
    ZarMediaConnectionStart(*connection);
    EXPECT_TRUE(heard.gets("gathered"));
  }
  ~Attendee() override {
    person->onRequest([](const auto&) { return false; });
    ZarMediaConnectionStop(*connection);
    ZarCmcpSignalingStackStop(*control);
  }

  std::string occupant() const { return kCave + '/' + name; }

  /// Into the room, and to its conference.
  void start() {
    EXPECT_EQ(person->enter(occupant()), "entered");
    const std::string route =
        person->ask(kCave, "set",
                    "<start xmlns='http://ktlite.local/ns/ZarXmppMucMedia.xsd'><loc lat='35.5' lon='139.25'/></start>");
    const auto id = route.find("id=\"") + 4;
    EXPECT_THAT(route, HasSubstr("reflector=\"" + kFocus + '"'));
    conference = route.substr(id, route.find('"', id) - id);
  }
  void offer() {
    session = sessions.create(kFocus);
    session->setListener(weak_from_this());
    session->setLocalCapabilities(ZarSessionCapabilitiesConstructFrom(
        {camera}, {*ZarMediaConnectionGetLocalDescription(*connection)}, 1'000'000));
    session->initiate();
  }
  void join() {
    member = ZarCmcpSignalingStackCreateClientMember(*control, {tunnel, occupant(), session->id()}, conference);
    ZarCmcpClientMemberSetDisplayText(*member, name);
    ZarCmcpClientMemberJoin(
        *member, {.joinCompleted = [this](auto result) { heard.note("join " + std::to_string(int(result))); },
                  .leaveCompleted = [this](bool) { heard.note("left"); },
                  .removed = [this](auto) { heard.note("removed"); },
                  .rosterSet = [this](const auto& roster) { note("has ", roster); },
                  .rosterModified =
                      [this](const ZarCmcpRosterChange& change) {
                        note("comes ", change.added);
                        note("goes ", change.removed);
                      },
                  .selectedParticipantsChanged =
                      [this](const auto& ids) { heard.note("sees " + (ids.empty() ? "nobody" : ids.front())); }});
  }
  void attend() {
    start();
    offer();
    ASSERT_TRUE(heard.gets("answered"));
    ZarMediaConnectionConnect(*connection, session->remoteCapabilities()->connections->at(0), true);
    join();
    ASSERT_TRUE(heard.gets("join 0"));
    ASSERT_TRUE(heard.gets("connected"));
  }

  /// A whole picture in one packet.
  void film(std::uint16_t number) {
    const auto answer = session->remoteCapabilities()->connections->at(0);
    const auto type = ZarMediaConnectionDescriptionFindNumber(answer, media::codecNamed("VP8")).value();
    auto payload = kZarVp8Payload.split({ZarBytes(100, 0), true, {16, 16}, number}, kZarLargestPayload).at(0);
    ZarMediaConnectionSendRtp(*connection,
                              {.packet = {{true, type, number, number, kCamera}, ZarPayloadConstruct(payload)},
                               .captured = std::chrono::system_clock::now()});
  }

  const std::string name;
  const ZarSourceDescription camera{
      .id = "cam", .name = "Camera", .type = ZAR_SOURCETYPE_InteractiveVideo, .streams = {{kCamera}}};
  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  const std::shared_ptr<Person> person;
  const std::shared_ptr<ZarCmcpSignalingStack> control = ZarCmcpSignalingStackConstruct(clock);
  const std::shared_ptr<ZarXmppControlTunnel> tunnel = ZarXmppControlTunnelConstruct(person->stream, control, kFocus);
  ZarJingleSessions sessions{{.stream = person->stream, .clock = clock, .displayName = name}};
  std::shared_ptr<ZarMediaConnection> connection;
  std::shared_ptr<ZarJingleSession> session;
  std::shared_ptr<ZarCmcpClientMember> member;
  std::string conference;
  std::atomic<int> packets{0};
  Journal heard;

 private:
  void answered() override { heard.note("answered"); }
  void terminated(ZarSessionEndReason reason) override {
    heard.note(std::string("ended: ") + ZarSessionEndReasonGetName(reason));
  }
  void updated(bool) override {}
  void showSource(const std::string&, const std::optional<ZarShowRequest>&) override {}
  void hideSource(const std::string&) override {}
  void peerAlive() override {}
  std::chrono::nanoseconds sessionExpiry() override { return 60s; }

  void note(const std::string& what, const std::vector<ZarRosterEntry>& entries) {
    for (const auto& one : entries) heard.note(what + one.displayText + (one.local ? " (own)" : ""));
  }
};

class Conferences : public testing::Test {
 protected:
  Conferences() { ovra5::tls::trustAlso(authority.file()); }
  ~Conferences() override { ovra5::tls::trustAlso(""); }

  std::shared_ptr<Attendee> connect(const std::string& name) {
    const ZarXmppServer at{.host = server.kHost, .port = server.ports().wss, .tcp = tcp};
    return std::make_shared<Attendee>(
        name, ZarXmppClientStreamConstruct(at, {ZarXmppAddressNormalize(name + "@localhost"), kToken}), local);
  }
  loopback::MeetingRooms::Occupant seen(const Attendee& one) const {
    for (auto& occupant : rooms.occupants(kCave))
      if (occupant.nickname == one.name) return occupant;
    return {};
  }

  loopback::Authority authority;
  loopback::XmppServer server{authority, {.accounts = {{"ann", kToken}, {"bob", kToken}, {"eve", kToken}}}};
  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct();
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(engine);
  const ZarLocalAddress local{{ZarUdpTransportConstruct(engine), "127.0.0.1", 0, nullptr}, 0};
  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  loopback::MeetingRooms rooms{
      {.stream = ZarXmppComponentStreamConstruct({.host = "127.0.0.1", .port = server.ports().component, .tcp = tcp},
                                                 "muc.localhost", server.componentSecret()),
       .clock = clock,
       .media = {local}}};
};

TEST_F(Conferences, BringPicturesToWhoeverIsInTheRoom) {
  const auto ann = connect("Ann"), bob = connect("Bob");
  ann->attend();
  EXPECT_TRUE(ann->heard.gets("has Ann (own)"));
  bob->attend();
  EXPECT_TRUE(ann->heard.gets("comes Bob"));
  EXPECT_TRUE(ann->heard.gets("sees " + bob->occupant()));
  EXPECT_TRUE(bob->heard.gets("has Ann"));
  EXPECT_EQ(seen(*ann).location, (ZarXmppMucMediaLocation{35.5, 139.25}));

  ZarCmcpClientMemberSelectVideo(*bob->member, {{0, true, {}}}, false);
  std::uint16_t number = 0;
  EXPECT_TRUE(waitFor([&] {
    ann->film(++number);
    std::this_thread::sleep_for(20ms);
    return bob->packets > 2;
  }));
  EXPECT_GT(seen(*ann).media.received[ZAR_SOURCETYPE_InteractiveVideo].packets, 2u);

  EXPECT_EQ(ann->person->ask(kFocus, "set",
                             "<notify xmlns='http://ktlite.local/ns/ZarXmppComponentMessage.xsd'><topic>stats</topic>"
                             "<message>{}</message></notify>"),
            "");
  EXPECT_EQ(seen(*ann).statistics, (std::map<std::string, std::string>{{"stats", "{}"}}));

  ZarCmcpClientMemberLeave(*bob->member);
  EXPECT_TRUE(bob->heard.gets("left"));
  EXPECT_TRUE(ann->heard.gets("goes Bob"));
  bob->session->terminate();
  EXPECT_TRUE(bob->heard.gets("ended: Terminate completed"));
  EXPECT_FALSE(seen(*bob).isInConference);
}

TEST_F(Conferences, EndForWhoeverIsThrownOutOrVanishes) {
  const auto ann = connect("Ann"), bob = connect("Bob");
  ann->attend();
  bob->attend();
  EXPECT_TRUE(ann->heard.gets("comes Bob"));
  ann->person->ask(kCave, "set",
                   "<query xmlns='http://jabber.org/protocol/muc#admin'><item nick='Bob' role='none'/></query>");
  EXPECT_TRUE(ann->heard.gets("goes Bob"));
  EXPECT_TRUE(bob->heard.gets("removed"));
  EXPECT_EQ(bob->heard.await("ended"), "ended: Remote terminated");
  EXPECT_TRUE(seen(*ann).isInConference);

  rooms.endConference(kCave);
  EXPECT_TRUE(ann->person->heard.gets("the conference of " + kCave + " has failed"));
  EXPECT_TRUE(ann->heard.gets("removed"));
  EXPECT_FALSE(seen(*ann).isInConference);
  // The server tells the room of a client that has gone without a word.
  ann->person->stream->close();
  EXPECT_TRUE(waitFor([&] { return rooms.occupants(kCave).empty(); }));
}

TEST_F(Conferences, AreClosedToStrangers) {
  const auto ann = connect("Ann"), eve = connect("Eve");
  ann->attend();
  const std::string start = "<start xmlns='http://ktlite.local/ns/ZarXmppMucMedia.xsd'/>";
  EXPECT_EQ(eve->person->ask(kCave, "set", start), "forbidden");
  eve->offer();
  EXPECT_EQ(eve->heard.await("ended"), "ended: Remote reject");
  eve->conference = ann->conference;
  eve->join();
  EXPECT_THAT(eve->heard.await("join"), testing::Ne("join 0"));

  // Who is in one room can't join the conference of another.
  eve->person->enter("den@muc.localhost/Eve");
  eve->person->ask("den@muc.localhost", "set", start);
  eve->heard.take();
  eve->offer();
  EXPECT_TRUE(eve->heard.gets("answered"));
  eve->join();
  EXPECT_EQ(eve->heard.await("join"), "join 4");
}

}  // namespace
}  // namespace test
