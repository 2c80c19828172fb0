#include <deque>

#include <gmock/gmock.h>

#include "base/zarnet/sockets.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "tests/zar/client/kit/network.h"
#include "zar/mediapayload/connection/mediaconnection.h"
#include "zar/mediapayload/connection/offer.h"
#include "zar/mediapayload/connection/payloadtypes.h"
#include "zar/mediapayload/connection/showmessage.h"
#include "zar/mediapayload/connection/streamrepair.h"

namespace {

using namespace std::chrono_literals;
using namespace testing;

std::shared_ptr<const ZarCodec> codec(const char* name, std::uint32_t rate = 90000) {
  return std::make_shared<const ZarCodec>(
      ZarCodec{rate == 90000 ? ZarMediaKind::Video : ZarMediaKind::Audio, name, rate});
}

std::vector<int> takeAll(const ZarCodec& kind) {
  ZarPayloadTypeManager manager;
  std::vector<int> numbers;
  while (const auto number = manager.take(kind)) numbers.push_back(*number);
  return numbers;
}

TEST(PayloadTypes, CodecsAndRepairsTakeTheirNumbersFromOppositeEnds) {
  const auto media = takeAll(*codec("VP8")), repairs = takeAll(*codec("rtx"));
  ASSERT_THAT(media, SizeIs(93));
  EXPECT_THAT((std::array{media[0], media[31], media[32], media[60], media[61], media[92]}),
              ElementsAre(96, 127, 63, 35, 30, 0));
  EXPECT_THAT(media, Each(Not(AnyOf(1, 2, 19, AllOf(Ge(64), Le(95))))));
  ASSERT_THAT(repairs, SizeIs(89));
  EXPECT_THAT(std::vector(repairs.begin(), repairs.begin() + 8), ElementsAre(3, 4, 5, 6, 7, 8, 9, 12));
}

TEST(PayloadTypes, ACodecKeepsItsNumberAndANewOneEchoesTheFarEnds) {
  ZarPayloadTypeManager manager;
  std::vector<ZarStreamEntry> entries{{1, codec("VP8")}, {2, codec("ulpfec")}};
  manager.assign(entries, nullptr);
  entries.insert(entries.end(),
                 {{0, codec("H264")}, {0, codec("OPUS", 48000)}, {0, codec("SPEEX", 16000)}, {0, codec("PCMU", 8000)}});
  const ZarMediaConnectionDescription remote{
      .streams = {{110, codec("VP8")}, {97, codec("OPUS", 48000)}, {96, codec("SPEEX", 16000)}}};
  manager.assign(entries, &remote);

  std::vector<int> numbers;
  for (const auto& entry : entries) numbers.push_back(entry.payloadType);
  EXPECT_THAT(numbers, ElementsAre(96, 3, 99, 97, 98, 0));
}

TEST(Offer, TheFirstKindOfBandwidthFeedbackHolds) {
  using enum ZarAbaFeedbackForm;
  const auto formOf = [](std::vector<ZarRtcpFeedbackDescription> feedback, bool none = false) {
    return ZarMediaConnectionDescriptionGetAbaFeedbackForm({.feedback = feedback, .noFeedback = none});
  };
  EXPECT_EQ(formOf({{"nack"}, {"albr"}, {"abafb"}}), Albr);
  EXPECT_EQ(formOf({{"abafb"}, {"albr"}}), Abafb);
  EXPECT_EQ(formOf({}), Abafb);
  EXPECT_EQ(formOf({{"albr"}}, true), OldAbafb);
}

TEST(ShowMessage, EachWishHasItsOwnEntry) {
  const std::vector<ZarRtcpShowEntry> entries{{1, 1},  {2, 20}, {3, 30}, {4, 40},   {5, 50},   {6, 60},
                                              {7, 70}, {8, 80}, {9, 90}, {10, 100}, {11, 110}, {12, 120}};
  const ZarShowMessage message{true, {20, {{30, 40}}, 50, 60, 70, {{80, 90}}, 100, 110, 120}};
  EXPECT_THAT(ZarShowMessageWrite(message), UnorderedElementsAreArray(entries));
  EXPECT_EQ(ZarShowMessageRead(entries), message);
  EXPECT_EQ(ZarShowMessageRead({{1, 0}, {3, 30}, {9, 90}, {13, 1}}), ZarShowMessage{});
  EXPECT_EQ(ZarShowMessageRead({{5, 50}}), std::nullopt);
}

TEST(Nack, AsksForOneToSeventeenPackets) {
  EXPECT_THAT(ZarRtcpNackGetSequences({.pid = 65534, .blp = 0x8002}), ElementsAre(65534, 0, 14));
  EXPECT_THAT(ZarRtcpNackGetSequences({.pid = 9, .blp = 0xFFFF}), SizeIs(17));
}

class Connection : public Test {
 protected:
  Connection() {
    ZarMediaConnectionDescriptionAddExtensionHeaders(setUp.local.description);
    leg->upward = [this](const ZarRtpPacket& packet) { return sent.push_back(packet), true; };
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::Leg> leg = std::make_shared<test::Leg>(*clock);
  std::vector<ZarRtpPacket> sent;
  ZarMediaConnectionSetUp setUp{
      .local = ZarLocalConnectionConstruct(1, ZarMediaType::Video, {codec("VP8")}, {}, true),
      .cname = std::string(255, 'c'),
      .environment = {.clock = clock, .transports = std::make_shared<test::Network>()->transports(leg)},
      .aba = ZarAbaConstruct(clock, "test", [](auto&) {}),
      .sessionReceiveRate = std::make_shared<ZarRateTracker>(),
      .events = {[](auto&, bool) {}, [](auto&, bool) {}, [](auto&, auto&) {}, [](auto&, auto&) {}}};
};

TEST_F(Connection, RefusesWhatItCouldNotSpeak) {
  EXPECT_TRUE(ZarMediaConnectionConstruct(setUp));
  const std::function<void(ZarMediaConnectionSetUp&)> faults[]{
      [](auto& spoiled) { spoiled.cname += 'c'; },
      [](auto& spoiled) { spoiled.displayName.assign(256, 'n'); },
      [](auto& spoiled) { spoiled.local.description.components[0].id = 5; },
      [](auto& spoiled) { spoiled.local.description.headerExtensions->front().id = 15; },
  };
  for (const auto& spoil : faults) {
    ZarMediaConnectionSetUp spoiled = setUp;
    spoil(spoiled);
    EXPECT_FALSE(ZarMediaConnectionConstruct(spoiled)) << &spoil - faults;
  }
}

TEST_F(Connection, SendsUnderTheFarEndsExtensionIdsAndCountsOverAllConnections) {
  const auto first = ZarMediaConnectionConstruct(setUp), second = ZarMediaConnectionConstruct(setUp);
  for (const auto& connection : {first, second}) ZarMediaConnectionStart(*connection);
  auto far = *ZarMediaConnectionGetLocalDescription(*first);
  EXPECT_THAT(far.masterKeys,
              ElementsAre(AllOf(Field(&ZarMasterKey::key, SizeIs(32)), Field(&ZarMasterKey::salt, SizeIs(14)))));
  EXPECT_NE(far.masterKeys, ZarMediaConnectionGetLocalDescription(*second)->masterKeys);

  const ZarOutgoingPacket packet{{{.payloadType = 96}, ZarPayloadConstruct({1, 2, 3})}, ZarRtpAudioEnergy{-30, true}};
  EXPECT_EQ(ZarMediaConnectionSendRtp(*first, packet), 0u) << "not connected yet";
  far.headerExtensions->at(0).id = 15;
  far.headerExtensions->at(1).id = 2;
  for (const auto& connection : {first, second}) ZarMediaConnectionConnect(*connection, far, true);
  for (const auto& connection : {first, second})
    EXPECT_EQ(ZarMediaConnectionSendRtp(*connection, packet), 12u + 12 + 3 + 28);
  far.headerExtensions.reset();
  ZarMediaConnectionConnect(*first, far, true);
  ZarMediaConnectionSendRtp(*first, packet);

  ASSERT_THAT(sent, SizeIs(3));
  EXPECT_THAT(sent[0].header.extension->bytes, ElementsAre(0x22, 0, 0, 1, 0x80, 0x80 | 30, 0, 0));
  EXPECT_THAT(sent[1].header.extension->bytes, ElementsAre(0x22, 0, 0, 2, 0x80, 0x80 | 30, 0, 0));
  EXPECT_EQ(sent[2].header.extension, std::nullopt);
}

TEST_F(Connection, LetsGoOfBothStreamsOfASourceThatEndsButNotOfItsOwnReports) {
  const auto connection = ZarMediaConnectionConstruct(setUp);
  for (const ZarSourceStream stream : {ZarSourceStream{5, 6}, ZarSourceStream{kZarLocalRtcpSsrc, 7}}) {
    const ZarSourceDescription source{.streams = {stream}};
    ZarMediaConnectionAddLocalSource(*connection, source);
    ZarMediaConnectionRemoveLocalSource(*connection, source);
  }
  EXPECT_EQ(leg->endedStreams, 3);
}

// Whoever is alone receives no media, and some far ends don't report either.
TEST_F(Connection, AnAnswerOnItsPathCountsAsActivity) {
  std::atomic<int> connected = 0, activity = 0;
  setUp.events.connected = [&](auto&, bool ok) { connected += ok; };
  setUp.events.activity = [&] { ++activity; };
  setUp.environment.transports = [](auto options, auto events) {
    events.rtcp = {};
    return ZarMediaTransportConstruct(std::move(options), std::move(events));
  };
  const auto udp = ZarUdpTransportConstruct(ZarSocketEngineConstruct());
  const auto one = ZarMediaConnectionConstruct(setUp), other = ZarMediaConnectionConstruct(setUp);
  for (const auto& connection : {one, other})
    ASSERT_TRUE(ZarMediaConnectionStart(*connection, {{{{udp, "127.0.0.1", 0, nullptr}}}}));
  ZarMediaConnectionConnect(*one, *ZarMediaConnectionGetLocalDescription(*other), true);
  ZarMediaConnectionConnect(*other, *ZarMediaConnectionGetLocalDescription(*one), false);
  ASSERT_TRUE(test::waitFor([&] {
    clock->advance(20ms);
    return connected == 2;
  }));
  EXPECT_EQ(activity, 0);
  clock->advance(5s);
  EXPECT_TRUE(test::waitFor([&] { return activity >= 2; }));
}

// The network adds no delay, but the reading thread is held up now and then, and catches up slowly.
TEST_F(Connection, APacketThatHasWaitedInThisComputerIsNoSignOfCongestion) {
  const auto network = std::make_shared<test::Network>();
  setUp.environment.transports = network->transports(leg);
  const auto connection = ZarMediaConnectionConstruct(setUp);
  ZarMediaConnectionStart(*connection);
  const auto port = ZarMediaConnectionGetLocalDescription(*connection)->components[0].addresses.front().port;
  ZarRtpHeader header{.payloadType = 96, .ssrc = 5, .extension = ZarRtpExtension()};
  std::deque<std::pair<ovra5::Clock::Time, ZarBytes>> unread;
  for (std::uint32_t time = 0; time < 30'000; time += 5, clock->advance(5ms)) {
    const ZarRtpExtensionElements elements{.timing = ZarRtpTiming{0, 1000 * time},
                                           .sessionSequence = ++header.sequence};
    header.extension->bytes.clear();
    ZarRtpExtensionHeaderWrite(elements, {.timing = 6, .sessionSequence = 7}, header.extension->bytes);
    unread.emplace_back(clock->now(), ZarRtpPacketWrite({header, ZarPayloadConstruct(ZarBytes(1200))}));
    for (int reads = 0; reads < 2 && time % 1500 >= 150 && !unread.empty(); ++reads, unread.pop_front())
      network->inject(port, unread.front().second, false, unread.front().first);
  }
  EXPECT_GT(ZarAbaGetReceiveRate(*setUp.aba), 10'000'000u) << "five times as much as comes";
}

TEST_F(Connection, ErrorCorrectionRestoresThePacketWithTheHeaderThatLeft) {
  const auto connection = ZarMediaConnectionConstruct(setUp);
  ZarMediaConnectionStart(*connection);
  ZarMediaConnectionConnect(*connection, *ZarMediaConnectionGetLocalDescription(*connection), true);
  clock->advance(7ms);

  ZarFecEncoder encoder;
  ZarOutgoingPacket outgoing{{{.marker = true, .payloadType = 96, .sequence = 5}, ZarPayloadConstruct({1, 2, 3})}};
  ZarMediaConnectionAddDummyExtensionHeaders(*connection, outgoing);
  const auto parity = encoder.add(outgoing.packet, 1).at(0);
  outgoing.protectedBy = encoder.latest();
  ZarMediaConnectionSendRtp(*connection, outgoing);
  ZarFecDecoder decoder;
  decoder.addMedia({{.sequence = 4}});
  EXPECT_THAT(decoder.addFec({{.sequence = 1}, parity->write()}),
              ElementsAre(Field(&ZarRtpPacket::header, sent.at(0).header)));
}

}  // namespace
