// The router between bare connections, which send and ask for exactly what a test says. Real rooms meet at it in
// tests/zar/client.
#include <gmock/gmock.h>

#include <list>
#include <set>

#include "loopback/router/media/mediarouter.h"
#include "tests/kit/manualclock.h"
#include "tests/zar/client/kit/network.h"
#include "tests/zar/codecs/media.h"
#include "zar/codecs/payload/videoformat.h"
#include "zar/mediapayload/connection/mediaconnection.h"
#include "zar/mediapayload/connection/offer.h"
#include "zar/mediapayload/connection/payloadtypes.h"

namespace {

using namespace std::chrono_literals;
using namespace testing;
using Wish = loopback::SourceWish::State;

// Checks which packets, reports and requests a media router passes between connections in a
// simulated network. Each End offers four sources and connects with the router's answer; the
// router publishes them under SSRCs of its own, which the tests use to say what Bob wants and what
// he should get. Ann does the sending, and callbacks collect what reaches each End until a test
// takes it. Time passes only through run, so a test sends or asks first, then runs the clock, then
// compares.
enum Source : std::uint32_t { kMicrophone = 1, kScreen, kCamera, kSecondCamera };  // also their SSRCs
enum Frame { kDelta, kKey };
// Every packet claims this one capture time, in early 1970, so a report made from the present time
// would be far off.
constexpr auto kCaptured = std::chrono::system_clock::time_point(1000h);

/// Has one connection for all its sources.
struct End {
  void send(Source source, std::uint16_t sequence, Frame frame = kDelta) {
    const auto codec = test::media::codecNamed(source == kMicrophone ? "PCMU" : "VP8");
    // The payload number comes from the router's answer; a codec that isn't in it makes value()
    // throw.
    const auto type = ZarMediaConnectionDescriptionFindNumber(answer, codec).value();
    // The lowest bit of the first byte of a VP8 frame is 0 in a key frame and 1 in others, so the
    // filling makes the bytes agree with the flag.
    const ZarBytes bytes(1000, frame == kKey ? 0 : 1);
    // Microphone packets are built the same way and differ in their payload number, which is
    // enough because the tests compare headers, not contents.
    auto payload = kZarVp8Payload.split({bytes, frame == kKey, {16, 16}, sequence}, kZarLargestPayload).at(0);
    // The timestamp tells at the other end which packet it is.
    ZarMediaConnectionSendRtp(
        *connection,
        {.packet = {{true, type, sequence, sequence, source}, ZarPayloadConstruct(payload)}, .captured = kCaptured});
  }

  void ask(ZarRtcpSubpacket feedback) {
    ZarRtcpSessionSendFeedback(ZarMediaConnectionGetRtcpSession(*connection), std::move(feedback));
  }

  /// These two give what has come since their last call.
  std::vector<ZarRtpHeader> takePackets() { return std::exchange(packets, {}); }
  template <class Kind>
  std::vector<Kind> take() {
    std::vector<Kind> found;
    // Takes out one kind and leaves the others in place for later calls. The predicate also does
    // the copying, which works because it is applied exactly once to each report.
    std::erase_if(reports, [&](const auto& report) {
      if (const auto* one = std::get_if<Kind>(&report)) found.push_back(*one);
      return std::holds_alternative<Kind>(report);
    });
    return found;
  }

  /// The latest that the router has said about this source.
  ZarShowMessage shown(Source source) const {
    // Reports are kept in order of arrival, so the last match wins; without any, the result is an
    // empty message. The SSRC compared is Ann's own, not the one under which the router publishes
    // the source.
    ZarShowMessage latest;
    for (const auto& report : reports)
      if (const auto* show = std::get_if<ZarRtcpPsfbAfbShow>(&report); show && show->mediaSsrc == source)
        latest = ZarShowMessageRead(show->entries).value();
    return latest;
  }

  // Sources count from 1 and are published in the order of the offer, so kCamera, which is 3, is
  // found at index 2. It throws while the router has published nothing for this end.
  std::uint32_t routed(Source source) const { return published.at(source - 1).stream().ssrc; }

  std::string name;
  std::shared_ptr<test::Leg> leg{};
  std::shared_ptr<ZarMediaConnection> connection{};
  ZarMediaConnectionDescription answer{};
  std::vector<ZarSourceDescription> published{};
  std::vector<ZarRtpHeader> packets{};
  std::vector<ZarRtcpSubpacket> reports{};
};

/// The sender's number of a packet, and the one under which it arrives.
auto isPacket(std::uint32_t sent, std::uint16_t arrived) {
  // send writes its number into the timestamp as well, and that survives when the router renumbers
  // the sequence.
  return AllOf(Field(&ZarRtpHeader::timestamp, sent), Field(&ZarRtpHeader::sequence, arrived));
}

class Forwarding : public Test {
 protected:
  End& join(const std::string& name, const std::string& conference = "meeting",
            const std::vector<std::string>& codecNames = {"VP8", "H264", "PCMU"}) {
    // The callbacks below keep a reference to this element, and so do the tests. A list leaves it
    // valid when others join.
    End& end = ends.emplace_back(End{name, std::make_shared<test::Leg>(*clock)});
    std::vector<std::shared_ptr<const ZarCodec>> codecs;
    for (const auto& codec : codecNames) codecs.push_back(std::make_shared<ZarCodec>(test::media::codecNamed(codec)));
    const auto nothing = [](auto&&...) {};
    end.connection = ZarMediaConnectionConstruct(
        {ZarLocalConnectionConstruct(1, ZarMediaType::Video, codecs, {{}}, false),
         name,
         name,
         {.clock = clock, .transports = network->transports(end.leg)},
         ZarAbaConstruct(clock, name, nothing),
         std::make_shared<ZarRateTracker>(),
         {.gathered = nothing,
          .connected = nothing,
          .rtp = [&end](auto&, auto& received) { end.packets.push_back(received.packet.header); },
          .rtcp = [&end](auto&, auto& report) { end.reports.push_back(report); }}});
    ZarMediaConnectionStart(*end.connection);

    std::vector<ZarSourceDescription> sources;
    // Has to follow the order of Source, because the SSRC is counted up from the position:
    // microphone 1, screen 2, cameras 3 and 4.
    for (const auto type : {ZAR_SOURCETYPE_InteractiveAudio, ZAR_SOURCETYPE_NoninteractiveVideo,
                            ZAR_SOURCETYPE_InteractiveVideo, ZAR_SOURCETYPE_InteractiveVideo}) {
      const std::uint32_t ssrc = sources.size() + 1;
      sources.push_back({.id = std::to_string(ssrc), .type = type, .streams = {{ssrc}}});
      ZarMediaConnectionAddLocalSource(*end.connection, sources.back());
    }
    const auto offer = ZarSessionCapabilitiesConstructFrom(
        sources, {*ZarMediaConnectionGetLocalDescription(*end.connection)}, kBandwidth);
    end.answer = router.answer(name, offer).value().connections->at(0);
    ZarMediaConnectionConnect(*end.connection, end.answer, true);
    // RTCP spaces its reports by the bandwidth it is given, so a generous share lets them out
    // within the short runs of the tests.
    ZarMediaConnectionAdaptRtcpBandwidth(*end.connection, 500'000);
    router.enter(name, conference);
    return end;
  }

  /// What Bob wants of a source of Ann's.
  void wish(Source source, Wish state) { router.show("bob", std::to_string(ann.routed(source)), {state}); }

  void run(std::chrono::milliseconds time = 150ms) {
    // Small steps let something that one step sets off take effect in a later one. A rest below 10
    // ms still costs a whole step.
    for (; time > 0ms; time -= 10ms) clock->advance(10ms);
  }

  /// One each 50 ms.
  void stream(int first, int last, Source source = kCamera) {
    for (int number = first; number <= last; ++number, run(50ms)) ann.send(source, number);
  }

  // Leaves Bob with packets 10 and 11 of the camera, not yet taken, so a test goes on with 12 or
  // skips it to make a loss.
  void beginPicture() {
    wish(kCamera, Wish::On);
    run();
    ann.send(kCamera, 10, kKey);
    run(1s);
    ann.send(kCamera, 11);
    run(1s);
    // Turning the camera on has its own requests and reports, which later counts must not include.
    ann.reports.clear();
  }

  // A repeated request keeps its number and a new one gets another, so the set counts distinct
  // requests, not packets. The call also removes them, which makes it useful for discarding.
  std::set<std::uint8_t> keyFrameRequests() {
    std::set<std::uint8_t> numbers;
    for (const auto& fir : ann.take<ZarRtcpPsfbFir>()) numbers.insert(fir.entries.at(0).sequence);
    return numbers;
  }

  static constexpr std::uint32_t kBandwidth = 1'000'000;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::Network> network = std::make_shared<test::Network>();
  // Declared before the router, whose event searches it, so it is also destroyed after the router.
  std::list<End> ends;
  loopback::MediaRouter router{{.environment = {.clock = clock, .transports = network->transports()},
                                .addresses = {{}},
                                .events = {.sources = [this](auto& address, auto& sources) {
                                  // Finds the end by name without checking, so join adds it to the
                                  // list before it asks the router for an answer, and names have
                                  // to be unique.
                                  std::ranges::find(ends, address, &End::name)->published = sources;
                                }}}};
  // Last of the members, because join uses the clock, the network, the list and the router.
  End &ann = join("ann"), &bob = join("bob");
};

TEST_F(Forwarding, ANewcomerGetsSsrcsOfItsOwnAndTheCodecsThatAllDecode) {
  // Cy can't decode H264. Bob joined earlier and keeps it in his answer; Dee comes later and is no
  // longer offered it.
  join("cy", "meeting", {"VP8", "PCMU"});
  const End& dee = join("dee");
  EXPECT_TRUE(ZarMediaConnectionDescriptionFindNumber(bob.answer, test::media::codecNamed("H264")));
  EXPECT_FALSE(ZarMediaConnectionDescriptionFindNumber(dee.answer, test::media::codecNamed("H264")));

  std::set<std::uint32_t> ssrcs;
  for (const End& end : ends)
    for (const auto& source : end.published) ssrcs.insert({source.stream().ssrc, *source.stream().secondarySsrc});
  // Four ends with four sources, each with a primary and a secondary SSRC, make 32 different
  // numbers.
  EXPECT_EQ(ssrcs.size(), 4u * 4 * 2);
}

TEST_F(Forwarding, WhoGetsWhat) {
  End& stranger = join("stranger", "another meeting");
  // Under Auto the microphone always passes, and the first camera only for a selected participant.
  // Off and On overrule the selection.
  const struct {
    Wish all;
    bool isSelected;
    std::vector<Source> sources;
  } cases[] = {{Wish::Auto, false, {kMicrophone}},
               {Wish::Auto, true, {kMicrophone, kCamera}},
               {Wish::Off, true, {}},
               {Wish::On, false, {kMicrophone, kScreen, kCamera, kSecondCamera}}};
  std::uint16_t number = 0;
  for (const auto& [all, isSelected, sources] : cases) {
    router.showSelected("bob", 0, isSelected);
    ++number;
    // All are sent as key frames, so that a source just turned on can pass at once. The order here
    // is also the one in which they are expected.
    for (const Source source : {kMicrophone, kScreen, kCamera, kSecondCamera}) {
      wish(source, all);
      ann.send(source, number, kKey);
    }
    run();
    std::vector<std::uint32_t> wanted, got;
    for (const Source source : sources) wanted.push_back(ann.routed(source));
    for (const auto& packet : bob.takePackets()) got.push_back(packet.ssrc);
    EXPECT_EQ(got, wanted) << number;
  }
  EXPECT_THAT(ann.packets, IsEmpty());
  EXPECT_THAT(stranger.packets, IsEmpty());
}

TEST_F(Forwarding, APictureResumesAtAKeyFrameUnderNumbersThatRunOn) {
  beginPicture();
  // A duplicate of the last packet, which must not reach Bob again.
  ann.send(kCamera, 11);
  run();
  EXPECT_THAT(bob.takePackets(), ElementsAre(isPacket(10, 10), isPacket(11, 11))) << "and nothing twice";
  wish(kCamera, Wish::Off);
  stream(12, 14);
  wish(kCamera, Wish::On);
  // These are all delta frames, so nothing passes yet although the camera is on again.
  stream(15, 19);
  ann.send(kCamera, 21);  // overtakes the key frame
  ann.send(kCamera, 20, kKey);
  run();
  // Bob's last number was 11, so key frame 20 becomes 12 and 21 becomes 13. Packet 21 came first,
  // yet is delivered after the key frame it depends on.
  EXPECT_THAT(bob.takePackets(), ElementsAre(isPacket(20, 12), isPacket(21, 13)));

  // The mask counts from the packet after 11, so its second bit means 13: this asks for 11 and 13,
  // and only 13 comes again.
  bob.ask(ZarRtcpRtpfbNack{1, ann.routed(kCamera), 11, 0b10});
  run();
  EXPECT_THAT(bob.takePackets(), ElementsAre(isPacket(21, 13))) << "and nothing from before the key frame";
}

TEST_F(Forwarding, RequestsForAKeyFrameShareOneThatEndsWhenItComes) {
  beginPicture();
  // Three requests with different numbers, 50 ms apart, while packets 12 to 14 go on; Ann should
  // see them as one.
  for (std::uint8_t request = 1; request <= 3; ++request) {
    bob.ask(ZarRtcpPsfbFir{1, 0, {{ann.routed(kCamera), request}}});
    stream(11 + request, 11 + request);
  }
  run(50ms);
  EXPECT_THAT(keyFrameRequests(), SizeIs(1));
  ann.send(kCamera, 15, kKey);
  run(30ms);
  // Discards requests that were still under way when the key frame came.
  keyFrameRequests();
  stream(16, 30);
  EXPECT_THAT(keyFrameRequests(), IsEmpty());

  wish(kCamera, Wish::Off);
  bob.ask(ZarRtcpPsfbFir{1, 0, {{ann.routed(kCamera), 4}}});
  stream(31, 35);
  EXPECT_THAT(keyFrameRequests(), IsEmpty()) << "Bob has turned this camera off";
}

TEST_F(Forwarding, ASenderIsAskedForASecondAndNotAfterAnOutage) {
  beginPicture();
  // Packet 12 is left out, so neither Bob nor the router has it.
  stream(13, 15);
  bob.ask(ZarRtcpRtpfbNack{1, ann.routed(kCamera), 12});
  // 25 packets take 1.25 seconds, longer than the second for which the router goes on asking.
  stream(16, 40);
  EXPECT_THAT(ann.take<ZarRtcpRtpfbNack>(), AllOf(Not(IsEmpty()), Each(Field(&ZarRtcpRtpfbNack::pid, 12))));
  EXPECT_THAT(keyFrameRequests(), IsEmpty()) << "no key frame while the packet may still be retransmitted";
  stream(41, 45);
  // The jump from 45 to 200 leaves out 154 packets, which counts as an outage: none of them is
  // asked for.
  stream(200, 205);
  EXPECT_THAT(ann.take<ZarRtcpRtpfbNack>(), IsEmpty());

  bob.ask(ZarRtcpRtpfbNack{1, ann.routed(kCamera), 199});
  stream(206, 210);
  EXPECT_THAT(keyFrameRequests(), SizeIs(1)) << "a key frame replaces the packet that the router doesn't have";

  // From 210 to 300 and from 300 to 390, 89 packets are missing each time. The first gap may still
  // be asked for, the second may not, hence the limit of 300 below.
  stream(300, 300);
  stream(390, 395);
  EXPECT_THAT(ann.take<ZarRtcpRtpfbNack>(), AllOf(Not(IsEmpty()), Each(Field(&ZarRtcpRtpfbNack::pid, Lt(300)))))
      << "two long gaps in a row are an outage too";
}

TEST_F(Forwarding, AShowIsRepeatedUntilItArrivesAndLeavesRoomForTheSound) {
  run(1s);
  // Everything towards Ann is lost from here on, so the first show can't arrive.
  ann.leg->down.change({.loss = 1});
  wish(kCamera, Wish::On);
  run(1s);
  // No new wish is made after this, so a show that Ann now has must be a repetition.
  ann.leg->down.change({.delay = 10ms});
  run(1s);
  EXPECT_EQ(ann.shown(kCamera).request.bandwidth, kBandwidth);
  // Once it has arrived, a further second must bring no more repetitions.
  ann.reports.clear();
  run(1s);
  EXPECT_THAT(ann.take<ZarRtcpPsfbAfbShow>(), IsEmpty());

  stream(1, 60, kMicrophone);  // 170 kbit/s
  // 20 packets a second with 1000 bytes each are 160 kbit/s, about 170 with headers. Of the
  // 1,000,000 that Ann offered, some 830,000 remain for the camera.
  EXPECT_NEAR(ann.shown(kCamera).request.bandwidth.value_or(0), 830'000, 50'000);
}

TEST_F(Forwarding, ReportsPassTheSendersClockOn) {
  beginPicture();
  // 389 packets keep the camera going for over 19 seconds, time enough for sender reports.
  stream(12, 400);
  const auto reports = bob.take<ZarRtcpSr>();
  ASSERT_THAT(reports, Not(IsEmpty()));
  EXPECT_EQ(reports.back().ssrc, ann.routed(kCamera));
  // The time in the report has to be near the capture time that Ann gave, not the time at which
  // the router sent it.
  EXPECT_LT(abs(ZarRtcpFromNtp(reports.back().ntpTimestamp) - kCaptured), 10s);
}

}  // namespace
