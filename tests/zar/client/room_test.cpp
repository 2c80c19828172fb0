// One room, whose membership the test plays.
#include <gmock/gmock.h>

#include <set>

#include "base/zarlog/log.h"
#include "base/zarnet/sockets.h"
#include "tests/kit/wait.h"
#include "tests/zar/client/kit/meeting.h"
#include "tests/zar/client/kit/scriptedmembership.h"
#include "tests/zar/codecs/media.h"
#include "zar/client/sessioncontrol.h"
#include "zar/codecs/encoder.h"
#include "zar/codecs/payload/red.h"
#include "zar/mediapayload/connection/showmessage.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using namespace testing;
using Strings = std::vector<std::string>;

// Notes the requests, and refuses those that it is told to.
struct Membership : test::ScriptedMembership {
  bool ask(const std::string& request) {
    requests.push_back(request);
    return request != refuses;
  }
  bool offer(const char* request, const ZarSessionCapabilities& capabilities) {
    offered = capabilities;
    if (onOffer) onOffer();
    return ask(request);
  }

  bool getReflector() override { return ask("reflector"); }
  bool stopMedia() override { return ask("stop"); }
  bool startMedia(const ZarSessionCapabilities& capabilities) override { return offer("start", capabilities); }
  bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) override {
    return offer("offer", capabilities);
  }
  void repeatRemoteCapabilities() override {
    if (repeats) room()->remoteCapabilities({.connections = offered.connections, .fromDescription = true});
  }
  bool setMaxAudioSources(std::uint32_t count) override { return ask("audio " + std::to_string(count)); }
  bool showSource(const std::string& id, const std::optional<ZarShowRequest>&) override { return ask("on " + id); }
  bool showSourceAutomatically(const std::string& id) override { return ask("auto " + id); }
  bool hideSource(const std::string& id) override { return ask("off " + id); }
  bool controlCamera(const std::string& who, const std::string& camera, const ZarXmppFeccCommands&) override {
    return ask("steer " + who + " " + camera);
  }

  ZarNameValuePairs remoteIdentity() const override { return identity; }

  ZarNameValuePairs identity;
  Strings requests;
  std::string refuses;
  ZarSessionCapabilities offered;
  bool repeats = false;  // its router answers only what is new
  std::function<void()> onOffer;
};

ZarSourceDescription source(const std::string& name, std::uint32_t ssrc) {
  return {.id = name, .name = name, .type = ZAR_SOURCETYPE_InteractiveVideo, .streams = {{ssrc, ssrc + 1}}};
}

class Room : public Test {
 protected:
  Room() { open({"ann", {.clock = clock, .transports = network->transports(leg)}}); }

  void open(test::PersonSetUp setUp) {
    room.reset();
    ann.emplace(std::move(setUp));
    auto callbacks = test::roomCallbacksOf(*ann);
    callbacks.hooks = hooks;
    callbacks.networkChanged = [this] {
      if (!addresses.empty()) ZarRoomSetLocalAddresses(*room, addresses);
    };
    room = ZarRoomConstruct(ann->endpoint, membership, std::move(callbacks));
    tell().joined();
    ann->takeEvents();
  }

  ZarRoomMembershipListener& tell() { return *membership->room(); }

  // The far end has the same codecs under the same numbers.
  ZarSessionCapabilities answer() const {
    return {.connections = membership->offered.connections, .fromDescription = true};
  }

  // Words for what the owner, the membership and the network do. A request with "!" behind it must be refused.
  void play(const std::string& script) {
    const std::map<std::string, std::function<bool()>> requests{
        {"Reflector", [&] { return ZarRoomGetReflector(*room); }},
        {"Gather", [&] { return ZarRoomStartGathering(*room, ann->connections); }},
        {"GatherNothing", [&] { return ZarRoomStartGathering(*room); }},
        {"Enable", [&] { return ZarRoomEnableMedia(*room, ann->connections); }},
        {"Disable", [&] { return ZarRoomDisableMedia(*room); }}};
    const std::map<std::string, std::function<void()>> events{
        {"acquired", [&] { tell().reflectorAcquired({}); }},
        {"gathered", [&] { network->finishGathering(); }},
        {"answer", [&] { tell().remoteCapabilities(answer()); }},
        {"enabled", [&] { tell().mediaEnabled(); }},
        {"failed", [&] { tell().mediaEnableFailed(ZarRoomMediaFailReason::RoomFull); }},
        {"stopped", [&] { tell().mediaDisabled(ZarRoomMediaDisableReason::Disabled); }},
        {"booted", [&] { tell().mediaDisabled(ZarRoomMediaDisableReason::Booted); }},
        {"iceFailed", [&] { network->finishChecks(false); }},
        {"twoPorts", [&] { leg->freePorts = 2; }},
        {"enoughPorts", [&] { leg->freePorts = INT_MAX; }},
        {"left", [&] { tell().left(ZarRoomExitReason::Booted); }},
        {"joined", [&] { tell().joined(); }}};
    std::istringstream words(script);
    for (std::string word; words >> word;) {
      const bool refused = word.ends_with('!');
      if (word.starts_with("refuse:"))
        membership->refuses = word.substr(7);
      else if (const auto request = requests.find(word.substr(0, word.size() - refused)); request != requests.end())
        EXPECT_EQ(request->second(), !refused) << word;
      else
        events.at(word)();
    }
  }

  void enable() {
    play("Enable acquired answer enabled");
    ann->takeEvents();
    membership->requests.clear();
  }

  std::shared_ptr<ZarLocalSource> share(const std::string& device) {
    return ann->share(std::bind_front(ZarRoomCreateLocalSource, std::ref(*room)), device);
  }

  void inject(std::size_t connection, const ZarBytes& datagram, bool isRtcp) {
    const auto& rtp = membership->offered.connections->at(connection).components[0];
    network->inject(rtp.addresses.front().port, datagram, isRtcp);
  }
  void report(ZarRtcpSubpacket feedback) {
    ZarBytes datagram;
    std::size_t next = 0;
    ZarRtcpPacketGetPartialNetworkPacket({std::move(feedback)}, next, 1000, {}, datagram);
    inject(0, datagram, true);
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::Network> network = std::make_shared<test::Network>();
  const std::shared_ptr<test::Leg> leg = std::make_shared<test::Leg>(*clock);
  const std::shared_ptr<Membership> membership = std::make_shared<Membership>();
  ZarMediaHooks hooks;                     // of rooms that are opened from now on
  std::vector<ZarLocalAddress> addresses;  // that the room's owner sets when it hears of a change
  std::optional<test::Person> ann;
  std::shared_ptr<ZarRoom> room;
};

TEST_F(Room, NotesWhetherTheFarEndIsOfItsOwnTechnology) {
  for (const char* version : {"2.0", "1.0"}) {
    membership->identity = {{"technology", "loopback"}, {"ViverOvevidevid", version}};
    play("Enable acquired answer enabled");
    EXPECT_EQ(ZarClientMediaSessionIsRemoteViverOvevidevid(ZarRoomGetMediaSession(*room)), version == "2.0"s);
    play("booted");
  }
}

TEST_F(Room, EveryAttemptEndsInOneReportAndTheNextOneWorks) {
  leg->gathersSlowly = leg->checksSlowly = true;
  const std::string enabling = "Enable acquired gathered answer ", enabled = enabling + "enabled ";
  const struct {
    std::string script;
    Strings reports, requests;
  } cases[]{
      // The ways to media.
      {"Reflector Reflector! acquired Gather Gather! gathered Enable Enable! enabled enabled Reflector! booted",
       {"reflector", "enabled", "disabled 3"},
       {"reflector", "start"}},
      {"Gather gathered Reflector acquired Enable enabled booted",
       {"reflector", "enabled", "disabled 3"},
       {"reflector", "start"}},
      {"Reflector acquired Gather Enable gathered enabled booted",
       {"reflector", "enabled", "disabled 3"},
       {"reflector", "start"}},
      {"Enable gathered acquired enabled failed booted booted", {"enabled", "disabled 3"}, {"reflector", "start"}},
      // A stop in each state.
      {"Disable! stopped failed", {}, {}},
      {"Enable Disable Disable! acquired gathered stopped", {"disabled 0"}, {"reflector", "stop"}},
      {"Reflector acquired Gather gathered Disable stopped", {"reflector", "disabled 0"}, {"reflector", "stop"}},
      {enabling + "Disable enabled iceFailed stopped", {"disabled 0"}, {"reflector", "start", "stop"}},
      {enabling + "Disable failed stopped", {"disabled 0"}, {"reflector", "start", "stop"}},
      {enabled + "Disable stopped stopped", {"enabled", "disabled 0"}, {"reflector", "start", "stop"}},
      // A failure in each.
      {"Reflector failed acquired failed", {"failed 2"}, {"reflector"}},
      {"Enable failed gathered acquired", {"failed 2"}, {"reflector"}},
      {enabling + "failed enabled", {"failed 2"}, {"reflector", "start"}},
      {enabling + "iceFailed Disable! enabled stopped failed", {"failed 14"}, {"reflector", "start", "stop"}},
      {enabling + "iceFailed failed stopped", {"failed 14"}, {"reflector", "start", "stop"}},
      {enabled + "iceFailed stopped", {"enabled", "disabled 2"}, {"reflector", "start", "stop"}},
      {enabled + "left joined", {"enabled", "disabled 0", "exited 3", "entered"}, {"reflector", "start"}},
      // Refusals.
      {"refuse:reflector Reflector! Enable!", {}, {"reflector", "reflector"}},
      {"GatherNothing! Gather failed", {"failed 2"}, {}},
      {"twoPorts Gather! gathered enoughPorts", {}, {}},
      {"Reflector acquired Gather gathered refuse:start Enable! refuse: Enable failed",
       {"reflector", "failed 2"},
       {"reflector", "start", "start"}},
      {"refuse:start Enable acquired gathered failed", {"failed 17"}, {"reflector", "start"}},
      {enabled + "refuse:stop Disable! refuse: Disable stopped",
       {"enabled", "disabled 0"},
       {"reflector", "start", "stop", "stop"}},
      {enabled + "refuse:stop iceFailed stopped", {"enabled", "disabled 2"}, {"reflector", "start", "stop"}},
  };
  for (const auto& [script, reports, requests] : cases) {
    SCOPED_TRACE(script);
    membership->requests.clear();
    play(script);
    EXPECT_EQ(ann->takeEvents(), reports);
    EXPECT_EQ(membership->requests, requests);
    EXPECT_EQ(network->countOpen(), 0u);

    play("refuse: " + enabled + "Disable stopped");
    ASSERT_THAT(ann->takeEvents(), ElementsAre("enabled", "disabled 0"));
  }
}

TEST_F(Room, TheMediaCanBeEnabledAgainFromTheReportOfItsEnd) {
  ann->onEvent = [&](const std::string& event) {
    if (event == "disabled 3") play("Enable acquired answer enabled");
  };
  enable();
  play("booted");
  EXPECT_THAT(ann->takeEvents(), ElementsAre("disabled 3", "enabled"));
  EXPECT_EQ(network->countOpen(), 3u);
}

TEST_F(Room, AnAnswerThatCanNeverConnectFailsTheAttempt) {
  const ZarLocalAddress here{{ZarUdpTransportConstruct(ZarSocketEngineConstruct()), "127.0.0.1", 0, nullptr}, 0};
  open({.name = "ann", .environment = {.clock = clock}, .addresses = {here}, .secure = true});
  const std::pair<const char*, std::function<void(ZarMediaConnectionDescription&)>> faults[]{
      {"no key", [](auto& connection) { connection.masterKeys.clear(); }},
      {"a foreign cipher", [](auto& connection) { connection.components[0].encryption->mode = "F8"; }},
      {"a key identifier in every packet", [](auto& connection) { connection.masterKeys[0].mkiLength = 4; }},
      {"keys that are derived anew", [](auto& connection) { connection.masterKeys[0].keyDerivationRate = 16; }},
      {"no RTCP component", [](auto& connection) { connection.components.pop_back(); }},
      {"other connections", [](auto& connection) { connection.id += 10; }},
  };
  for (const auto& [what, spoil] : faults) {
    membership->requests.clear();
    play("Enable acquired");
    ZarSessionCapabilities spoiled = answer();
    for (auto& connection : *spoiled.connections) spoil(connection);
    tell().remoteCapabilities(spoiled);
    EXPECT_THAT(membership->requests, ElementsAre("reflector", "start", "stop")) << what;
    play("stopped");
    EXPECT_THAT(ann->takeEvents(), ElementsAre("failed 14")) << what;
  }

  membership->requests.clear();
  play("Enable acquired");
  ZarSessionCapabilities terse = answer();
  for (auto& connection : *terse.connections)
    for (auto& component : connection.components)
      component.encryption->keyLength = component.authentication->tagLength = 0;
  tell().remoteCapabilities(terse);
  EXPECT_THAT(membership->requests, ElementsAre("reflector", "start")) << "the lengths may be left out";
}

TEST_F(Room, AnAnswerFromInsideTheShareFindsItsSender) {
  enable();
  membership->onOffer = [&] {
    tell().remoteCapabilities(answer());
    tell().showSource(membership->offered.sources->back().id, std::nullopt);
  };
  const auto microphone = share("microphone"), camera = share("camera");
  EXPECT_EQ(ZarLocalSourceSendFrame(*camera, ZarVideoFrame{}), ZarSendResult::Sent);
  EXPECT_EQ(ZarCodecGetShownName(ZarLocalSourceGetEncoder(*microphone)->codec()), "OPUS RED");
  EXPECT_THAT(*membership->offered.sources,
              ElementsAre(Field(&ZarSourceDescription::streams, ElementsAre(ZarSourceStream{1, 2})),
                          Field(&ZarSourceDescription::streams, ElementsAre(ZarSourceStream{3, 4}))));
  EXPECT_EQ(ZarLocalSourceShare(*camera), ZarShareResult::Failed);

  // An answer without the camera's codec removes its encoder.
  ZarSessionCapabilities silent = answer();
  std::erase_if(silent.connections->front().streams, [](const auto& entry) { return entry.codec->name == "VP8"; });
  tell().remoteCapabilities(silent);
  EXPECT_EQ(ZarLocalSourceSendFrame(*camera, ZarVideoFrame{}), ZarSendResult::NoEncoder);
}

TEST_F(Room, ANewSourceTakesItsCodecFromTheLastAnswerThatNamedAny) {
  enable();
  const auto camera = share("camera");
  tell().remoteCapabilities({.fromDescription = true});
  EXPECT_TRUE(ZarLocalSourceGetEncoder(*camera));
}

TEST_F(Room, AShareHasAConnectionOfItsOwnWhichIsMarkedAsWasAskedBeforehand) {
  ZarClientMediaSessionSetQos(ZarRoomGetMediaSession(*room), ZarMediaType::Application, {.precedence{26}});
  enable();
  const auto camera = share("camera"), screen = share("screen");
  tell().remoteCapabilities(answer());
  for (const auto& [source, dscp] : {std::pair{camera, -1}, {screen, 26}}) {
    tell().showSource(ZarLocalSourceGetDescription(*source).id, std::nullopt);
    ZarLocalSourceSendFrame(*source, ZarVideoFrame{});
    clock->advance(1s);
    EXPECT_EQ(leg->dscp, dscp);
  }
}

TEST_F(Room, FeedbackCountsOnlyForThePrimaryStream) {
  enable();
  const auto camera = share("camera");
  tell().remoteCapabilities(answer());
  // A key frame that the shaper drops is no longer under way.
  tell().showSource("1", std::nullopt);
  ZarLocalSourceSendFrame(*camera, ZarVideoFrame{});
  tell().hideSource("1");
  clock->advance(1s);
  tell().showSource("1", std::nullopt);

  for (const std::uint32_t ssrc : {1, 2}) {
    report(ZarRtcpRr{9, {{.ssrc = ssrc, .fractionLost = static_cast<std::uint8_t>(ssrc), .cumulativeLost = 0xFFFFFD}}});
    report(ZarRtcpPsfbFir{9, 0, {{ssrc, static_cast<std::uint8_t>(ssrc)}}});
    report(ZarRtcpRtpfbNack{9, ssrc, 7, 3});  // for three packets
  }
  const auto figures = ZarLocalSourceGetSenderStatistics(*camera).value();
  EXPECT_EQ(std::tuple(figures.fractionLost, figures.cumulativeLost, figures.firsAnswered, figures.nacksReceived),
            std::tuple(1, -3, 1u, 3u));
}

TEST_F(Room, ARequestIsAnsweredOnceAndAgainWhenTheAnswerMustBeLost) {
  enable();
  const auto camera = share("camera");
  tell().remoteCapabilities(answer());
  std::set<std::uint32_t> frames;
  std::vector<std::uint16_t> sent, repairs;
  leg->upward = [&](const ZarRtpPacket& packet) {
    (packet.header.ssrc == 1 ? sent : repairs).push_back(packet.header.sequence);
    frames.insert(packet.header.timestamp);
    return false;
  };
  const auto send = [&] { ZarLocalSourceSendFrame(*camera, ZarVideoFrame{}); };
  tell().showSource("1", std::nullopt);
  send();
  clock->advance(20ms);
  send();
  tell().hideSource("1");
  tell().showSource("1", std::nullopt);
  send();
  clock->advance(20ms);
  ASSERT_THAT(frames, SizeIs(2)) << "hiding the source drops the frames that wait";

  const std::uint16_t next = sent.back() + 1;
  const auto ask = [&] { report(ZarRtcpRtpfbNack{9, 1, next}); };
  send();
  ask();
  clock->advance(20ms);
  EXPECT_THAT(repairs, IsEmpty()) << "the packet hasn't left yet, so it isn't sent again";
  for (int i = 0; i < 4; ++i, clock->advance(30ms)) ask();
  ASSERT_THAT(repairs, SizeIs(2));
  EXPECT_EQ(repairs[1], repairs[0] + 1);

  const auto answersTo = [&](std::uint8_t request) {
    report(ZarRtcpPsfbFir{9, 0, {{1, request}}});
    return ZarLocalSourceGetSenderStatistics(*camera)->firsAnswered;
  };
  EXPECT_EQ(answersTo(1), 1u);
  clock->advance(80ms);
  send();
  clock->advance(50ms);
  EXPECT_EQ(answersTo(1), 1u) << "the key frame has only just left";
  clock->advance(60ms);
  EXPECT_EQ(answersTo(1), 2u);

  // A PLI asks for the same, without a number.
  clock->advance(110ms);
  for (int i = 0; i < 3; ++i) report(ZarRtcpPsfbPli{9, 1});
  EXPECT_EQ(ZarLocalSourceGetSenderStatistics(*camera)->firsAnswered, 3u);
  EXPECT_EQ(answersTo(1), 3u) << "request number 1 was answered before";
}

TEST_F(Room, ARequestToHideThatArrivesLateDoesNotUndoTheNextToShow) {
  enable();
  const auto camera = share("camera");
  tell().remoteCapabilities(answer());
  const auto ask = [&](std::uint8_t sequence, bool shown, std::uint32_t asker = 9) {
    report(ZarRtcpPsfbAfbShow{asker, 1, sequence, ZarShowMessageWrite({shown})});
    return ZarLocalSourceSendFrame(*camera, ZarVideoFrame{});
  };
  EXPECT_EQ(ask(255, true), ZarSendResult::Sent);
  EXPECT_EQ(ask(1, true), ZarSendResult::Sent);
  EXPECT_EQ(ask(0, false), ZarSendResult::Sent);
  EXPECT_EQ(ask(5, false), ZarSendResult::NotShown);
  EXPECT_EQ(ask(1, true), ZarSendResult::Sent) << "the router counts anew";
  EXPECT_EQ(ask(2, false), ZarSendResult::NotShown);
  EXPECT_EQ(ask(3, true), ZarSendResult::Sent);
  EXPECT_EQ(ask(1, false, 8), ZarSendResult::NotShown) << "another asker has a count of its own";
}

TEST_F(Room, WhileTwoFramesWaitNewOnesAreLeftOut) {
  enable();
  const auto camera = share("camera");
  tell().remoteCapabilities(answer());
  tell().showSource("1", std::nullopt);
  std::set<std::uint32_t> frames;
  leg->upward = [&](const ZarRtpPacket& packet) { return frames.insert(packet.header.timestamp), false; };
  for (int round = 0; round < 2; ++round, frames.clear()) {
    for (int i = 0; i < 3; ++i) ZarLocalSourceSendFrame(*camera, ZarVideoFrame{});
    clock->advance(20ms);
    EXPECT_THAT(frames, SizeIs(2));
  }
}

TEST_F(Room, AnEstimateNeverStaysBelowWhatTheEncodersNeed) {
  enable();
  const auto camera = share("camera");
  tell().remoteCapabilities(answer());
  tell().showSource("1", std::nullopt);
  ZarLocalSourceSendFrame(*camera, ZarVideoFrame{});
  const auto estimateAfter = [&](const ZarRtcpSubpacket& told) {
    report(told);
    clock->advance(100ms);
    return ZarClientMediaSessionGetAvailableSendBandwidth(ZarRoomGetMediaSession(*room));
  };
  const ZarRtcpRr halfIsLost{9, {{.ssrc = 1, .fractionLost = 128}}};
  const std::uint32_t minimum = ZarLocalSourceGetEncoder(*camera)->state().minimum;
  EXPECT_EQ(estimateAfter(halfIsLost), std::nullopt) << "of the very first pictures";
  clock->advance(2s);
  EXPECT_EQ(estimateAfter(halfIsLost), minimum);
  EXPECT_EQ(estimateAfter(ZarRtcpPsfbAfbAlbr{9, 0, 1000}), minimum);
}

TEST_F(Room, RtcpTakesATwentiethOfWhatIsReceivedButNoMoreThanAFifthOfWhatIsSent) {
  enable();
  share("camera");
  tell().remoteCapabilities(answer());
  ZarClientMediaSessionSetMaxSendBandwidth(ZarRoomGetMediaSession(*room), 100'000);
  leg->upward = [](auto&) { return false; };  // so that the link counts RTCP alone
  std::uint8_t shows = 0;
  const auto rtcpRate = [&](std::size_t received, bool isSending) {
    constexpr std::size_t kHeaders = 40;
    const auto media =
        ZarRtpPacketWrite({{.payloadType = 96, .ssrc = 9}, ZarPayloadConstruct(ZarBytes(received / 1600 - kHeaders))});
    isSending ? tell().showSource("1", std::nullopt) : tell().hideSource("1");
    std::uint64_t before = 0;
    for (int step = 0; step < 2400; ++step, clock->advance(5ms)) {
      if (step == 400) before = leg->up.counts().offeredBytes;
      inject(0, media, false);
      report(ZarRtcpPsfbAfbShow{9, 77, ++shows});  // there is always something to acknowledge
      if (step % 4 == 0) ann->capture(step / 4);
    }
    return (leg->up.counts().offeredBytes - before) * 8 / 10;
  };
  const auto isWithin = [](std::uint64_t share) { return AllOf(Gt(share / 2), Le(share)); };
  EXPECT_THAT(rtcpRate(800'000, false), isWithin(40'000));
  EXPECT_THAT(rtcpRate(800'000, true), isWithin(20'000));
  EXPECT_THAT(rtcpRate(80'000, false), isWithin(10'000)) << "the least that it gets";
}

TEST_F(Room, PlainOpusTakesTheSessionsSettings) {
  ZarClientMediaSessionSetOpusSettings(ZarRoomGetMediaSession(*room), {.packetInterval = 40});
  enable();
  share("microphone");
  ZarSessionCapabilities plain = answer();
  std::erase_if(plain.connections->at(1).streams, [](const auto& entry) { return entry.codec->name != "OPUS"; });
  tell().remoteCapabilities(plain);
  tell().showSource("1", std::nullopt);
  int sent = 0;
  leg->upward = [&](auto&) { return ++sent < 0; };
  for (int tick = 0; tick < 50; ++tick, clock->advance(test::kSoundInterval)) ann->capture(tick);
  EXPECT_EQ(sent, 25);
}

TEST_F(Room, ACodecThatOnlyTheFarEndHasIsPassedOver) {
  enable();
  const auto camera = share("camera"), microphone = share("microphone");
  ZarSessionCapabilities modern = answer();
  for (auto& connection : *modern.connections)
    for (const ZarMediaKind kind : {ZarMediaKind::Audio, ZarMediaKind::Video})
      connection.streams.insert(connection.streams.begin(), {120, std::make_shared<ZarCodec>(ZarCodec{kind, "new"})});
  tell().remoteCapabilities(modern);
  EXPECT_TRUE(ZarLocalSourceGetEncoder(*camera));
  EXPECT_TRUE(ZarLocalSourceGetEncoder(*microphone));
}

TEST_F(Room, NothingOfAnEndedAttemptReachesTheNext) {
  enable();
  tell().rosterChanged({{.participantId = "b", .sources = {source("b1", 10)}}}, {}, {});
  const ZarSessionCapabilities late = answer();
  play("booted");
  tell().remoteCapabilities(late);

  enable();
  tell().participantsChanged({{"b"}}, {}, {});
  EXPECT_THAT(ann->takeEvents(), ElementsAre("+b"));
}

TEST_F(Room, TheBandwidthInARoutersAnswerIsOnlyAForm) {
  enable();
  ZarSessionCapabilities formal = answer();
  formal.bandwidth = 1000;
  tell().remoteCapabilities(formal);
  EXPECT_EQ(ZarClientMediaSessionGetRemoteMaxBandwidth(ZarRoomGetMediaSession(*room)), 100'000'000u);
}

TEST_F(Room, AnUnshareFromInsideTheShareIsNotLost) {
  enable();
  membership->onOffer = [&] { ZarLocalSourceUnshare(*ann->local("camera")); };
  share("camera");
  EXPECT_THAT(ZarRoomGetLocalSources(*room), IsEmpty());
  EXPECT_EQ(membership->offered.sources, std::nullopt);
}

TEST_F(Room, NewAddressesWaitForTheChecksAndThenReachTheFarEnd) {
  leg->checksSlowly = true;
  enable();
  const auto before = membership->offered.connections->front().iceUfrag;
  ZarClientMediaSessionSetLocalTransportAddresses(ZarRoomGetMediaSession(*room), {{}});
  EXPECT_THAT(membership->requests, IsEmpty());
  network->finishChecks(true);
  EXPECT_THAT(membership->requests, ElementsAre("offer"));
  EXPECT_NE(membership->offered.connections->front().iceUfrag, before);
}

TEST_F(Room, AfterAChangeOfNetworkIceStartsAnewIfTheRouterAgrees) {
  const auto ufrag = [&] { return membership->offered.connections->front().iceUfrag; };
  const auto moveTo = [&](const char* host) { ZarRoomSetLocalAddresses(*room, {{{nullptr, host, 0, nullptr}}}); };
  play("Enable acquired");
  ZarSessionCapabilities agreed = answer(), refused = agreed;
  refused.iceRestartSupported = false;
  tell().remoteCapabilities(refused);
  play("enabled");
  ann->takeEvents();
  membership->requests.clear();
  const auto before = ufrag();
  moveTo("127.0.0.2");
  tell().remoteCapabilities(refused);
  tell().remoteCapabilities(agreed);
  EXPECT_THAT(membership->requests, ElementsAre("offer")) << "it only asks for an ICE restart";
  EXPECT_EQ(ufrag(), before);

  leg->gathersSlowly = true;
  moveTo("127.0.0.3");
  tell().remoteCapabilities(agreed);
  tell().remoteCapabilities(agreed);
  EXPECT_THAT(ann->takeEvents(), IsEmpty()) << "an answer during the gathering is no failure";
  network->finishGathering();
  moveTo("127.0.0.3");
  EXPECT_THAT(membership->requests, ElementsAre("offer", "offer", "offer"));
  EXPECT_NE(ufrag(), before);

  leg->gathersSlowly = false;
  leg->checksSlowly = true;
  const ZarSessionCapabilities nothingNew{.fromDescription = true, .iceRestartSupported = false};
  // The first end that follows a restart is new, but there is no new word about ICE.
  for (const auto& [host, next] : {std::pair("127.0.0.5", refused), {"127.0.0.6", nothingNew}}) {
    const auto last = ufrag();
    moveTo(host);
    tell().remoteCapabilities(nothingNew);
    EXPECT_NE(ufrag(), last) << "an answer may leave out what hasn't changed";
    tell().remoteCapabilities(next);
    EXPECT_TRUE(ZarClientMediaSessionGetConnectionPaths(ZarRoomGetMediaSession(*room)).front().pending)
        << "the router's end is checked with the new one, even if it has stayed the same";
    network->finishChecks(true);
  }

  // The next attempt uses the addresses of the moment at which it begins, and its router may be another.
  leg->checksSlowly = false;
  moveTo("127.0.0.4");
  play("booted Enable acquired");
  const auto next = ufrag();
  tell().remoteCapabilities(refused);
  play("enabled");
  moveTo("127.0.0.7");
  tell().remoteCapabilities(refused);
  EXPECT_EQ(ufrag(), next);
}

TEST_F(Room, AfterAChangeOfNetworkARouterThatAnswersOnlyNewsIsNotAwaited) {
  enable();
  membership->repeats = true;
  const auto ufrag = [&] { return membership->offered.connections->front().iceUfrag; };
  auto before = ufrag();
  ZarRoomSetLocalAddresses(*room, {{{nullptr, "127.0.0.2", 0, nullptr}}});
  EXPECT_NE(ufrag(), before);

  for (const char* interface : {"127.0.0.2", "127.0.0.3"}) {
    before = ufrag();
    ZarRoomSetLocalAddresses(*room, {{.address = {}, .interfaces = {interface}}});
    EXPECT_NE(ufrag(), before) << "also for a relay's address, which names no host";
  }

  before = ufrag();
  ZarRoomSetLocalAddresses(*room, {{}});
  EXPECT_EQ(ufrag(), before) << "without a network the relay can't be reached";
  ZarRoomSetLocalAddresses(*room, {{.address = {}, .interfaces = {"127.0.0.3"}}});
  EXPECT_NE(ufrag(), before) << "the same network is back, but the connection to the relay was lost";
}

TEST_F(Room, AfterAChangeOfNetworkNobodyHearsOfTheOldOneForTheFirstTime) {
  const auto move = [&] { ZarRoomSetLocalAddresses(*room, {{{nullptr, "127.0.0.2", 0, nullptr}}}); };
  const auto offeredStart = [&] { return membership->offered.connections->front().iceUfrag; };
  play("Gather");
  move();
  ZarRoomSetLocalAddresses(*room, {{}});
  play("Enable acquired");
  EXPECT_EQ(membership->requests.back(), "start") << "the network may never come back";
  play("booted");

  play("Gather");
  move();
  play("Enable acquired answer enabled");
  EXPECT_EQ(offeredStart(), "2") << "the network changed after the gathering";

  play("booted");
  leg->gathersSlowly = true;
  play("Enable acquired");
  move();
  membership->requests.clear();
  play("gathered");
  EXPECT_THAT(membership->requests, IsEmpty());
  play("gathered answer enabled");
  EXPECT_THAT(membership->requests, ElementsAre("start"));
  EXPECT_EQ(offeredStart(), "2") << "the network changed during the gathering";

  play("booted Gather Reflector acquired gathered");
  move();
  membership->requests.clear();
  play("Enable");
  EXPECT_THAT(membership->requests, IsEmpty());
  play("gathered");
  EXPECT_THAT(membership->requests, ElementsAre("start"));
  EXPECT_EQ(offeredStart(), "2") << "the network changed before another gathering";
}

TEST_F(Room, ChecksOverANetworkThatHasBeenLeftAreNoFailure) {
  leg->checksSlowly = true;
  play("Enable acquired");
  ZarRoomSetLocalAddresses(*room, {{{nullptr, "127.0.0.2", 0, nullptr}}});
  membership->requests.clear();
  play("answer enabled");
  EXPECT_THAT(membership->requests, IsEmpty()) << "the old network may still be there";
  play("iceFailed");
  EXPECT_THAT(membership->requests, ElementsAre("offer"));
  EXPECT_EQ(membership->offered.connections->front().iceUfrag, "2");
  play("answer iceFailed");
  EXPECT_THAT(membership->requests, ElementsAre("offer", "stop")) << "failed checks over the new network end the media";

  play("stopped Enable acquired");
  ZarRoomSetLocalAddresses(*room, {{{nullptr, "127.0.0.3", 0, nullptr}}});
  membership->requests.clear();
  play("answer");
  EXPECT_THAT(membership->requests, IsEmpty()) << "nor has the next attempt's first answer found the network left";
}

TEST_F(Room, AfterAChangeOfNetworkAPathThatWasLostIsNotCheckedAgain) {
  enable();
  leg->checksSlowly = true;  // as through a relay, whose connection goes with the network
  ZarRoomSetLocalAddresses(*room, {{{nullptr, "127.0.0.2", 0, nullptr}}});
  play("answer");
  EXPECT_THAT(membership->requests, ElementsAre("offer", "offer")) << "checks would delay the ICE restart by 10 s";
  EXPECT_EQ(membership->offered.connections->front().iceUfrag, "2");

  play("answer");
  network->finishChecks(true);
  membership->requests.clear();
  ZarRoomSetLocalAddresses(*room, {{}});
  play("answer iceFailed");
  EXPECT_THAT(membership->requests, IsEmpty()) << "an answer that was on its way finds no network to connect over";
  ZarRoomSetLocalAddresses(*room, {{{nullptr, "127.0.0.2", 0, nullptr}}});
  play("answer");
  EXPECT_EQ(membership->offered.connections->front().iceUfrag, "3");
}

TEST_F(Room, ChecksEndWithTheirNetworkAndNotTheMedia) {
  leg->checksSlowly = true;
  const auto move = [&](const char* host) { ZarRoomSetLocalAddresses(*room, {{{nullptr, host, 0, nullptr}}}); };
  for (auto& connection : ann->connections) connection.addresses = {{{nullptr, "127.0.0.2", 0, nullptr}}};
  play("Enable acquired answer enabled");
  ZarRoomSetLocalAddresses(*room, {});
  membership->requests.clear();
  play("iceFailed");
  EXPECT_THAT(membership->requests, IsEmpty()) << "the next network may have a path";
  move("127.0.0.3");
  play("answer");
  EXPECT_EQ(membership->offered.connections->front().iceUfrag, "2");
  play("answer iceFailed");
  EXPECT_EQ(membership->requests.back(), "stop") << "it has none";

  play("stopped Enable acquired");
  ZarRoomSetLocalAddresses(*room, {{}});
  membership->requests.clear();
  play("answer enabled");
  move("127.0.0.4");
  play("answer");
  EXPECT_EQ(membership->offered.connections->front().iceUfrag, "2") << "the first answer came without a network";
  play("Disable stopped Enable acquired");

  move("127.0.0.5");
  ZarSessionCapabilities unreachable = answer();
  for (auto& connection : *unreachable.connections)
    for (auto& component : connection.components) component.addresses.clear();
  membership->requests.clear();
  tell().remoteCapabilities(unreachable);
  EXPECT_THAT(membership->requests, ElementsAre("offer")) << "nor does a refusal over the old network end the media";
}

TEST_F(Room, WithoutCandidatesInTheMiddleOfAChangeItGathersAgain) {
  enable();
  leg->gathersSlowly = true;
  ZarRoomSetLocalAddresses(*room, {{{nullptr, "127.0.0.2", 0, nullptr}}});
  play("answer");
  membership->requests.clear();
  for (const auto pause : {1s, 2s, 4s}) {
    network->finishGathering(false);  // as when the connections to a relay break at once
    play("answer");                   // whatever for
    clock->advance(pause - 100ms);
    EXPECT_THAT(membership->requests, IsEmpty());
    clock->advance(100ms);
  }
  play("gathered answer");
  EXPECT_THAT(membership->requests, ElementsAre("offer"));
  EXPECT_EQ(membership->offered.connections->front().iceUfrag, "5");
  EXPECT_THAT(ann->takeEvents(), IsEmpty());
}

TEST_F(Room, APathThatBrokeIsLookedForAnew) {
  enable();
  addresses = {{{nullptr, "127.0.0.2", 0, nullptr}}};
  ZarRoomSetLocalAddresses(*room, addresses);
  play("answer answer");
  membership->requests.clear();
  ZarRoomSetLocalAddresses(*room, addresses);
  EXPECT_THAT(membership->requests, IsEmpty());
  network->breakPaths();  // as a relay's connection does, which doesn't outlive its address
  play("answer");
  EXPECT_THAT(membership->requests, testing::Each("offer"));
  EXPECT_EQ(membership->offered.connections->front().iceUfrag, "3");
}

TEST_F(Room, ItsOwnerMayStepIn) {
  Strings told;
  int sent = 0;
  bool isMine = true;
  const auto note = [&](const char* what, auto value) { told.push_back(what + std::to_string(value)); };
  hooks.connectionEvent = [&](std::uint32_t id, auto event) { note("connection ", 10 * id + int(event)); };
  hooks.sendBandwidth = [&](auto rate) { note("send ", rate.value()); };
  hooks.receiveBandwidth = [&](auto rate) { note("receive ", rate.value_or(0)); };
  hooks.packetSent = [&](auto&, auto&) { ++sent; };
  hooks.nackReceived = [&](auto&, std::uint16_t sequence) { return note("nack ", sequence), isMine; };
  hooks.firReceived = [&](auto& camera) { return note("fir ", camera.stream().ssrc), isMine; };
  hooks.rtpReceived = [&](auto& packet) { return packet.packet.header.sequence == 1; };
  hooks.unknownSource = [&](std::uint32_t ssrc, std::uint8_t) {
    note("unknown ", ssrc);
    tell().rosterChanged({{.participantId = "b", .sources = {source("b1", ssrc)}}}, {}, {});
    return true;
  };
  hooks.senderEnded = [&](auto& description) { note("sender ", description.stream().ssrc); };
  hooks.receiverEnded = [&](auto& description) { note("receiver ", description.stream().ssrc); };
  open({"ann", {.clock = clock, .transports = network->transports(leg)}});
  enable();
  EXPECT_THAT(told, ElementsAre("connection 10", "connection 20", "connection 30", "connection 11", "connection 21",
                                "connection 31"));
  told.clear();

  leg->upward = [](auto&) { return false; };
  const auto camera = share("camera");
  tell().remoteCapabilities(answer());
  told.clear();
  tell().showSource("1", std::nullopt);
  ZarLocalSourceSendFrame(*camera, ZarVideoFrame{});
  clock->advance(100ms);
  EXPECT_GT(sent, 0);
  for (const bool mine : {true, false}) {
    isMine = mine;
    report(ZarRtcpRtpfbNack{9, 1, 7});
    report(ZarRtcpPsfbFir{9, 0, {{1, 1}}});
    const auto figures = ZarLocalSourceGetSenderStatistics(*camera).value();
    EXPECT_EQ(figures.nacksReceived + 10 * figures.firsAnswered, mine ? 0u : 11u);
  }
  report(ZarRtcpPsfbAfbAlbr{9, 0, 500'000});

  tell().participantsChanged({{"b"}}, {}, {});
  for (const std::uint16_t sequence : {1, 2}) {
    const ZarRtpExtension timing{kZarRtpOneByteProfile, {0x66, 0, 0, 0, 0, 0, 0, 1}};
    inject(0, ZarRtpPacketWrite({{true, 96, sequence, 0, 20, {}, timing}, ZarPayloadConstruct({1})}), false);
  }
  EXPECT_EQ(ann->countPictures("b1"), 1u) << "the owner took the other packet";
  tell().rosterChanged({}, {}, {{"b"}});
  ZarLocalSourceUnshare(*camera);
  EXPECT_THAT(told, ElementsAre("nack 7", "fir 1", "nack 7", "fir 1", "send 500000", "receive 0", "unknown 20",
                                "receive 0", "receiver 20", "sender 1"));
}

TEST_F(Room, ItsOwnerMayAskForWholePicturesInItsOwnWay) {
  int asked = 0;
  hooks.firRequested = [&](auto& camera) { return ++asked == 1 && camera.stream().ssrc == 20; };
  open({"ann", {.clock = clock, .transports = network->transports(leg)}});
  auto& codecs = ZarUserMediaEndpointGetCodecPlugIns(*ann->endpoint);
  std::shared_ptr<ZarDecoderContext> decoder;
  codecs.setDecoder("VP8", [&, usual = codecs.find("VP8").decoder](auto& codec, auto context) {
    decoder = context.lock();
    return usual(codec, context);
  });
  enable();
  tell().participantsChanged({{"b"}}, {}, {});
  tell().rosterChanged({{.participantId = "b", .sources = {source("b1", 20)}}}, {}, {});
  inject(0, ZarRtpPacketWrite({{true, 96, 1, 0, 20, {}}, ZarPayloadConstruct({1})}), false);
  ASSERT_TRUE(decoder);
  for (int i = 0; i < 3; ++i) decoder->sendFir();
  EXPECT_EQ(asked, 3);
  EXPECT_EQ(ZarRemoteSourceGetStatistics(*ann->remote("b1"))->intraRequestsSent, 2u)
      << "the owner handled the first one, and the third repeats the second";
}

TEST_F(Room, FramesHaveThePlaceThatTheRouterHasGivenTheirSource) {
  auto& offer = ann->connections[0].description;
  offer.headerExtensionsWanted = false;
  offer.headerExtensions = {{{"http://ktlite.local/ns/rtp/source", 1}, {"http://ktlite.local/ns/rtp/generation", 2}}};
  enable();
  tell().participantsChanged({{"b"}}, {}, {});
  tell().rosterChanged({{.participantId = "b", .sources = {source("b1", 20)}}}, {}, {});
  const auto receive = [&](std::uint16_t sequence, const std::optional<ZarRtpExtension>& extension) {
    inject(0, ZarRtpPacketWrite({{true, 96, sequence, 0, 20, {}, extension}, ZarPayloadConstruct({1})}), false);
    const auto picture = ann->takeReceived()["b1"].pictures.at(0);
    return std::tuple(picture.generationRank, picture.generationRound, picture.generationSize);
  };
  EXPECT_EQ(receive(1, std::nullopt), std::tuple(-1, -1, 0u));
  const ZarRtpExtension elements{kZarRtpOneByteProfile, {0x12, 'b', 'o', 'b', 0x22, 3, 9, 200}};
  EXPECT_EQ(receive(2, elements), std::tuple(3, 200, 9u));
  EXPECT_EQ(receive(3, std::nullopt), std::tuple(3, 200, 9u)) << "the values hold until a packet brings others";
  EXPECT_EQ(ZarRemoteSourceGetStatistics(*ann->remote("b1"))->selectedSource, "bob");
}

TEST_F(Room, WhatWasAddedIsRemovedInTheReverseOrder) {
  enable();
  tell().rosterChanged({{.participantId = "b", .sources = {source("b1", 10), source("b2", 20)}},
                        {.participantId = "gone", .sources = {source("g1", 40)}}},
                       {}, {});
  tell().rosterChanged({}, {}, {{"gone"}});
  tell().participantsChanged(
      {{"c"}, {"b", "Bob"}, {"b", "Twin"}, {""}, {.id = "gone", .contact = {{.id = "x", .name = "Gil"}}}}, {}, {});
  tell().rosterChanged({{.participantId = "c", .sources = {source("c1", 30), source("thief", 21)}}}, {}, {});
  EXPECT_THAT(ann->takeEvents(), ElementsAre("+c", "+Bob", "+media Bob", "+b1", "+b2", "+Gil", "+media c", "+c1"));

  const auto held = ann->remote("b1");
  ZarRoomTerminate(*room);
  EXPECT_THAT(ann->takeEvents(), ElementsAre("-b2", "-b1", "-media Bob", "-c1", "-media c", "disabled 4", "-Gil",
                                             "-Bob", "-c", "exited 0"));
  play("Reflector! joined");
  EXPECT_THAT(ann->takeEvents(), IsEmpty());

  room.reset();
  EXPECT_FALSE(ZarRemoteSourceShow(*held, {}));
  EXPECT_EQ(ZarRemoteSourceGetStatistics(*held), std::nullopt);
}

TEST_F(Room, ASourceWithOtherSsrcsIsAnotherSource) {
  enable();
  tell().participantsChanged({{"b"}}, {}, {});
  tell().rosterChanged({{.participantId = "b", .sources = {source("one", 10), source("two", 20)}}}, {}, {});
  const auto one = ann->remote("one");
  ann->takeEvents();

  tell().rosterChanged(
      {}, {{.participantId = "b", .sources = {source("one", 20), source("two", 10)}, .flags = {.hidden = true}}}, {});
  EXPECT_THAT(ann->takeEvents(), ElementsAre("flags b", "-two", "-one", "+one", "+two"));
  EXPECT_EQ(ZarRemoteSourceGetStatistics(*one), std::nullopt);

  const auto packet = ZarRtpPacketWrite({{true, 96, 1, 0, 20}, ZarPayloadConstruct({1})});
  inject(1, packet, false);
  EXPECT_EQ(ZarRemoteSourceGetCodec(*ann->remote("one")), nullptr) << "there that number is an audio codec's";
  inject(0, packet, false);
  EXPECT_EQ(ann->countPictures("one"), 1u);
}

TEST_F(Room, ASourceMayHaveTheSsrcsOfOneThatGoesAtTheSameTime) {
  enable();
  tell().participantsChanged({{"a"}, {"b"}, {"c"}}, {}, {});
  tell().rosterChanged({{.participantId = "b", .sources = {source("share", 10)}}}, {}, {});
  tell().rosterChanged({}, {{.participantId = "a", .sources = {source("share", 10)}}, {.participantId = "b"}}, {});
  EXPECT_TRUE(ann->remote("share"));
  tell().rosterChanged({{.participantId = "c", .sources = {source("cam", 10)}}}, {}, {{.participantId = "a"}});
  EXPECT_TRUE(ann->remote("cam"));
  tell().rosterChanged({{.participantId = "b", .sources = {source("brief", 20)}}}, {}, {{.participantId = "b"}});
  EXPECT_FALSE(ann->remote("brief")) << "its owner has come and gone";
}

TEST_F(Room, ASourceMayHaveTheSsrcsOfOneThatGoesLater) {
  enable();
  tell().participantsChanged({{"a"}, {"b"}, {"c"}}, {}, {});
  tell().rosterChanged({{.participantId = "a", .sources = {source("first", 10)}}}, {}, {});
  tell().rosterChanged({{.participantId = "b", .sources = {source("second", 10)}}}, {}, {});
  tell().rosterChanged({{.participantId = "c", .sources = {source("third", 10)}}}, {}, {});
  tell().rosterChanged({}, {}, {{.participantId = "a"}});
  EXPECT_TRUE(ann->remote("second"));
  tell().participantsChanged({}, {}, {{"b"}});
  EXPECT_TRUE(ann->remote("third"));
}

TEST_F(Room, TakesNoEndlessListOfSources) {
  enable();
  tell().participantsChanged({{"b"}}, {}, {});
  ZarRosterEntry entry{.participantId = "b"};
  for (std::uint32_t i = 0; i < 1000; ++i) entry.sources.push_back(source("s" + std::to_string(i), 10 + 2 * i));
  tell().rosterChanged({entry}, {}, {});
  EXPECT_TRUE(ann->remote("s63"));
  EXPECT_FALSE(ann->remote("s64"));
}

/// Somebody else has a camera, on 10 and 11, and may send it in two codecs.
class RoomOfTwoCodecs : public Room {
 protected:
  RoomOfTwoCodecs() {
    open({.name = "ann", .environment = {.clock = clock, .transports = network->transports(leg)}, .videoCodec = "VP8"});
    ann->connections[0] = ZarLocalConnectionConstruct(1, ZarMediaType::Video, {vp8, h264}, {{}}, false);
    enable();
    tell().participantsChanged({{"b"}}, {}, {});
    tell().rosterChanged({{.participantId = "b", .sources = {source("cam", 10)}}}, {}, {});
  }

  std::string codecAfter(const ZarCodec& codec, ZarRtpPacket packet) {
    const auto type = ZarMediaConnectionDescriptionFindNumber(membership->offered.connections->at(0), codec);
    packet.header.payloadType = type.value();
    if (packet.header.ssrc < 10) packet.header.ssrc = 10;
    inject(0, ZarRtpPacketWrite(packet), false);
    const auto present = ZarRemoteSourceGetCodec(*ann->remote("cam"));
    return present ? present->name : "none";
  }
  std::string codecAfter(const ZarCodec& codec, const ZarBytes& payload) {
    return codecAfter(codec, {{.marker = true, .sequence = ++sequence}, ZarPayloadConstruct(payload)});
  }

  const std::shared_ptr<const ZarCodec> vp8 = std::make_shared<ZarCodec>(test::media::codecNamed("VP8")),
                                        h264 = std::make_shared<ZarCodec>(test::media::codecNamed("H264"));
  std::uint16_t sequence = 0;
};

TEST_F(RoomOfTwoCodecs, AnotherOneIsTakenWithItsKeyFrameAndAtMostOnceInASecond) {
  struct IdleDecoder final : ZarDecoder {
    void receive(const ZarRtpPacket&) override {}
    std::size_t nackWindow() const override { return 0; }
  };
  for (const char* name : {"VP8", "H264"})
    ZarUserMediaEndpointGetCodecPlugIns(*ann->endpoint).setDecoder(name, [](auto&, auto) {
      return std::make_shared<IdleDecoder>();
    });

  const ZarBytes vp8Key{0x10, 0}, vp8Delta{0x10, 1}, h264Key{0x67, 1}, h264Delta{0x41, 1};
  EXPECT_EQ(codecAfter(*vp8, vp8Key), "VP8");
  EXPECT_EQ(codecAfter(*h264, h264Delta), "VP8");
  EXPECT_EQ(codecAfter(*h264, h264Key), "H264");
  EXPECT_EQ(codecAfter(*vp8, vp8Key), "H264") << "within a second of the last change";
  clock->advance(1s);
  EXPECT_EQ(codecAfter(*h264, h264Delta), "H264");
  EXPECT_EQ(codecAfter(*vp8, vp8Delta), "H264") << "a late frame of the old codec";
  EXPECT_EQ(codecAfter(*ZarCodecConstructRtx(vp8), {{.ssrc = 11}, ZarPayloadConstruct({0, 7, 0x10, 0})}), "H264");
  EXPECT_EQ(codecAfter(*vp8, vp8Key), "VP8");
  clock->advance(1s);
  EXPECT_EQ(codecAfter(*h264, h264Delta), "H264") << "VP8 has ended, and H264's key frame was lost";
}

TEST_F(RoomOfTwoCodecs, AChangeDoesNotWaitForTheFrameThatIsBeingDelivered) {
  std::atomic<bool> delivering = false, held = true, done = false;
  ann->onMedia = [&](auto&) {
    delivering = true;
    test::waitFor([&] { return !held; }, 60s);
    done = true;
  };
  test::media::Ends ends(*vp8, clock);
  ASSERT_TRUE(ends.encoder->encode(test::media::scene(test::kPictureSize, 0)));
  for (const auto& sent : ends.sender->take()) codecAfter(*vp8, sent.rtp);
  ASSERT_TRUE(test::waitFor([&] { return delivering.load(); }));

  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(codecAfter(*h264, ZarBytes{0x67, 1}), "H264");
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 1s);
  clock->advance(1s);
  const auto codecAfterAnother = [&] { return codecAfter(*vp8, ZarBytes{0x10, 0}); };
  EXPECT_EQ(codecAfterAnother(), "H264") << "only one old decoder may still be busy";
  held = false;
  EXPECT_TRUE(test::waitFor([&] { return done && codecAfterAnother() == "VP8"; }));
}

TEST_F(RoomOfTwoCodecs, PacketsThatFitNowhereDoNotFillTheLog) {
  codecAfter(*vp8, ZarBytes{0x10, 0});
  std::atomic<int> lines = 0;
  const auto log = ZarLogConsumerConstruct("warning", [&](auto&) { ++lines; });
  for (int i = 0; i < 500; ++i) {
    for (const std::uint32_t ssrc : {10, 11, 12})
      inject(0, ZarRtpPacketWrite({{.payloadType = 127, .ssrc = ssrc}, ZarPayloadConstruct({1})}), false);
    for (const ZarRtcpSubpacket& request :
         {ZarRtcpSubpacket(ZarRtcpRtpfbNack{9, 77}), ZarRtcpSubpacket(ZarRtcpPsfbPli{9, 77}),
          ZarRtcpSubpacket(ZarRtcpPsfbTstr{9, 0, {{3, 4, 5}}})})
      report(request);
  }
  EXPECT_THAT(lines.load(), AllOf(Ge(4), Lt(50)));

  const auto camera = share("camera");
  tell().remoteCapabilities(answer());
  tell().showSource(ZarLocalSourceGetDescription(*camera).id, std::nullopt);
  network->breakPaths();
  lines = 0;
  for (int tick = 0; tick < 200; ++tick, clock->advance(test::kSoundInterval)) ann->capture(tick);
  EXPECT_THAT(lines.load(), AllOf(Ge(1), Lt(20)));
}

TEST_F(Room, NoSoundIsMissedWhereItsFormChangesOften) {
  enable();
  ZarSourceDescription microphone = source("voice", 10);
  microphone.type = ZAR_SOURCETYPE_InteractiveAudio;
  tell().participantsChanged({{"b"}}, {}, {});
  tell().rosterChanged({{.participantId = "b", .sources = {microphone}}}, {}, {});

  const ZarCodec red = test::media::codecNamed("OPUS RED"), pcmu = test::media::codecNamed("PCMU");
  test::media::Ends modern(red, clock), old(pcmu, clock);
  std::uint16_t sequence = 0;
  const auto give = [&](const ZarCodec& codec, ZarByteView payload) {
    const auto type = ZarMediaConnectionDescriptionFindNumber(membership->offered.connections->at(1), codec);
    const ZarRtpHeader header{false, type.value(), ++sequence, sequence * 960u, 10};
    inject(1, ZarRtpPacketWrite({header, ZarPayloadCopy(payload)}), false);
  };
  const auto play = [&](auto givePacket) {
    for (int i = 0; i < 100; ++i, clock->advance(test::kSoundInterval)) {
      const ZarAudioFrame sound = test::media::tone(440, ZarAudioFormat{kZarFloat32}, i);
      modern.encoder->encode(sound);
      old.encoder->encode(sound);
      givePacket(i, *modern.sender->take().front().rtp.payload, *old.sender->take().front().rtp.payload);
    }
    return ann->takeReceived()["voice"].sounds;
  };

  const auto sometimesWithoutRedundancy = play([&](int i, ZarByteView redundant, ZarByteView) {
    i % 5 == 0 ? give(*red.bound.front(), ZarRedRead(redundant)->back().bytes) : give(red, redundant);
  });
  EXPECT_EQ(sometimesWithoutRedundancy.size(), 100u);
  EXPECT_NEAR(test::media::pitchOf(test::media::samplesOf(sometimesWithoutRedundancy), 48000), 440, 2);
  const auto ofTwoPeople = play(
      [&](int i, ZarByteView redundant, ZarByteView plain) { i % 20 < 10 ? give(red, redundant) : give(pcmu, plain); });
  EXPECT_EQ(ofTwoPeople.size(), 100u);
}

TEST_F(Room, RequestsForASourceGoToTheMembership) {
  enable();
  ZarSourceDescription steerable = source("cam", 10);
  steerable.cameraControl = {.id = "ptz"};
  tell().participantsChanged({{"b"}}, {}, {});
  tell().rosterChanged({{.participantId = "b", .sources = {steerable, source("fixed", 20)}}}, {}, {});

  ZarRemoteSource& camera = *ann->remote("cam");
  EXPECT_TRUE(ZarRemoteSourceShow(camera, {}) && ZarRemoteSourceStop(camera) && ZarRemoteSourceHide(camera) &&
              ZarRemoteSourceControlCamera(camera, {}));
  const auto fixed = ann->remote("fixed");
  EXPECT_FALSE(ZarRemoteSourceControlCamera(*fixed, {}));
  tell().rosterChanged({}, {{.participantId = "b", .sources = {steerable}}}, {});
  EXPECT_FALSE(ZarRemoteSourceShow(*fixed, {}));
  EXPECT_TRUE(ZarRemoteSourceHide(*fixed)) << "the far end may still send it, or have it again under the same id";
  play("left");
  ZarRoomSetMaxAudioSources(*room, 5);
  play("joined");
  EXPECT_THAT(membership->requests,
              ElementsAre("on cam", "auto cam", "off cam", "steer b ptz", "auto fixed", "audio 5"));
}

TEST_F(Room, TheSelectionIsReportedAsItsChanges) {
  tell().participantsChanged({{.id = "me", .local = true}, {"b"}, {"c"}, {"d"}}, {}, {});
  ann->takeEvents();
  tell().selectedParticipantsChanged({"me", "d", "unknown", "b", "c"});
  ZarRoomSetSelectionLimit(*room, 2);
  tell().selectedParticipantsChanged({"b", "b", "d", "c"});
  tell().selectedParticipantsChanged({"b", "d", "c"});
  tell().participantsChanged({}, {}, {{"b"}});
  play("left");
  EXPECT_THAT(ann->takeEvents(),
              ElementsAre("selected 2: b >1 d >0", "selected 2: b 1>0 d 0>1", "selected 2: b 0> c >1 d 1>0", "-b",
                          "selected 0: c 1> d 0>", "-d", "-c", "-me", "exited 3"));
}

TEST_F(Room, WithoutIceOnlyTheMembershipExpires) {
  open({"ann", {.clock = clock, .usesIce = false, .transports = network->transports(leg)}});
  enable();
  clock->advance(90s);
  EXPECT_THAT(ann->takeEvents(), ElementsAre("membership expired"));
}

}  // namespace
