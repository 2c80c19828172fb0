#include "zar/rtp/rtcp/session.h"

#include <gmock/gmock.h>

#include <random>
#include <set>
#include <thread>

#include "base/timer/timerservice.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/processortime.h"
#include "tests/kit/simulatedlink.h"
#include "tests/kit/wait.h"
#include "zar/packetcache/packetcache.h"
#include "zar/rtp/rtcp/schedule.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using Time = ovra5::Clock::Time;

namespace {

constexpr std::uint32_t kOwn = 1, kFar = 2, kSource = 77;

/// A session, what it has sent, and a link to another one.
struct End {
  struct Datagram {
    Time time;
    std::size_t size;
    ZarRtcpPacket packet;
  };

  End(std::shared_ptr<test::ManualClock> stepped, std::uint32_t ssrc, ZarRtcpSessionSettings settings = {})
      : clock(stepped), link(*stepped, {.delay = 20ms}) {
    if (!settings.seed) settings.seed = ssrc * 0x123456789ABull;
    session = ZarRtcpSessionConstruct(
        clock, settings,
        {.sendPacket = [this](ZarByteView datagram) { send(datagram); },
         .subpacketReceived = [this](const ZarRtcpSubpacket& subpacket) { received(subpacket); },
         .abandonedFeedback = [this](std::uint32_t id) { events.push_back("abandoned " + std::to_string(id)); },
         .localMemberRemoved = [this](std::uint32_t id) { events.push_back("local " + std::to_string(id)); },
         .remoteMemberRemoved = [this](std::uint32_t id) { events.push_back("remote " + std::to_string(id)); }});
    ZarRtcpSessionSetLocalReceiver(*session, ssrc);
    ZarRtcpSessionSetLocalMemberSdesItem(*session, ssrc, ZarRtcpSdesType::Cname, "end");
    ZarRtcpSessionStartRtcp(*session);
  }

  void send(ZarByteView datagram) {
    sent.push_back({clock->now(), datagram.size(), {}});
    EXPECT_TRUE(ZarRtcpPacketAssignFromBuffer(sent.back().packet, datagram));
    if (far)
      link.send(datagram.size(), [this, copy = ZarBytes(datagram.begin(), datagram.end())] {
        ZarRtcpSessionRtcpReceived(*far->session, copy, clock->now());
      });
  }

  bool give(const ZarRtcpSubpacket& subpacket) {
    ZarBytes datagram;
    ZarRtcpSubpacketWritePacket(subpacket, datagram);
    return ZarRtcpSessionRtcpReceived(*session, datagram, clock->now());
  }

  void hear(std::uint32_t ssrc, std::uint16_t sequence, std::uint32_t timestamp = 0) {
    ZarRtcpSessionRtpReceived(*session, {.sequence = sequence, .timestamp = timestamp, .ssrc = ssrc}, clock->now(),
                              90000);
  }

  /// All of one kind that leave during this time.
  template <class Kind>
  std::vector<Kind> during(std::chrono::milliseconds time) {
    sent.clear();
    clock->advance(time);
    std::vector<Kind> found;
    for (const Datagram& datagram : sent)
      for (const ZarRtcpSubpacket& subpacket : datagram.packet)
        if (const auto* each = std::get_if<Kind>(&subpacket)) found.push_back(*each);
    return found;
  }

  /// Up to the next regular report.
  ZarRtcpPacket nextReport() {
    for (sent.clear(); sent.empty();) clock->advance(1ms);
    return sent.front().packet;
  }

  std::shared_ptr<test::ManualClock> clock;
  test::SimulatedLink link;
  End* far = nullptr;
  std::vector<Datagram> sent;
  std::vector<std::string> events;
  std::function<void(const ZarRtcpSubpacket&)> received = [](auto&) {};
  std::shared_ptr<ZarRtcpSession> session;
};

/// "SR15 RR1 SDES2": each with the length of its list.
std::string shape(const ZarRtcpPacket& packet) {
  std::string text;
  for (const ZarRtcpSubpacket& each : packet) {
    text += text.empty() ? "" : " ";
    if (auto* sr = std::get_if<ZarRtcpSr>(&each)) text += "SR" + std::to_string(sr->blocks.size());
    if (auto* rr = std::get_if<ZarRtcpRr>(&each)) text += "RR" + std::to_string(rr->blocks.size());
    if (auto* sdes = std::get_if<ZarRtcpSdes>(&each)) text += "SDES" + std::to_string(sdes->chunks.size());
    if (auto* bye = std::get_if<ZarRtcpBye>(&each)) text += "BYE" + std::to_string(bye->sources.size());
    if (text.empty() || text.back() == ' ') text += "FB";
  }
  return text;
}

class RtcpSession : public testing::Test {
 protected:
  std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  End own{clock, kOwn};
  ZarRtcpSession& session = *own.session;
};

TEST_F(RtcpSession, ReportsAtOnceAndThenAtRandomIntervals) {
  const Time start = clock->now();
  clock->advance(30min);
  EXPECT_EQ(own.sent.front().time, start);
  EXPECT_EQ(shape(own.sent.front().packet), "RR0 SDES1");
  std::set<std::chrono::nanoseconds> gaps;
  for (std::size_t i = 1; i < own.sent.size(); ++i) gaps.insert(own.sent[i].time - own.sent[i - 1].time);
  EXPECT_THAT(*gaps.begin(), testing::AllOf(testing::Ge(2500ms), testing::Lt(3s)));
  EXPECT_THAT(*gaps.rbegin(), testing::AllOf(testing::Gt(7s), testing::Le(8s)));
}

TEST(RtcpSchedule, OneLongReportSlowsFeedbackDownByASixteenthOfItself) {
  ZarRtcpSchedule schedule(5s, 8'000, 1);
  schedule.countSent(100);
  schedule.countSent(1700);
  EXPECT_EQ(schedule.feedbackInterval(), 200ms);
}

TEST_F(RtcpSession, FeedbackJustBeforeAReportPutsThatOffByOneStep) {
  const auto other = std::make_shared<test::ManualClock>();
  End quiet(other, kOwn);  // a second session, which draws the same intervals
  quiet.nextReport();
  quiet.nextReport();
  const Time due = quiet.sent.front().time;

  clock->advance(std::chrono::floor<std::chrono::milliseconds>(due - clock->now()) - 6ms);
  own.sent.clear();
  ZarRtcpSessionSendAvailableLinkBitrate(session, 1);
  clock->advance(1s);
  ASSERT_EQ(own.sent.size(), 2u);
  EXPECT_EQ(shape(own.sent[0].packet), "RR0 SDES1 FB");
  EXPECT_LT(own.sent[0].time, due);
  EXPECT_EQ(shape(own.sent[1].packet), "RR0 SDES1");
  EXPECT_THAT(own.sent[1].time - due, testing::AllOf(testing::Gt(5ms), testing::Lt(30ms)));
}

TEST_F(RtcpSession, ReportsWhatWasSentAndHeard) {
  clock->advance(1ms);
  const std::chrono::system_clock::time_point captured(1'700'000'000s + 500ms);
  const Time sentAt = clock->now();
  ZarRtcpSessionRtpSent(session, {.timestamp = 1000, .ssrc = kOwn}, 100, captured, 90000);
  ZarRtcpSessionRtpSent(session, {.timestamp = 5, .ssrc = kOwn}, 50, std::nullopt, 0);  // sent again: no association
  own.give(ZarRtcpSr{.ssrc = kSource, .ntpTimestamp = 0x1111222233334444});
  for (const std::uint16_t sequence : {65534, 65535, 2, 3, 4}) own.hear(kSource, sequence);
  clock->advance(16ms);  // 1,440 ticks late
  own.hear(kSource, 5);

  const auto report = std::get<ZarRtcpSr>(own.nextReport().front());
  const auto since = own.sent.front().time - sentAt;
  EXPECT_EQ(report.ntpTimestamp >> 32, 1'700'000'000 + 2'208'988'800u + (since + 500ms) / 1s);
  EXPECT_EQ(ZarRtcpFromNtp(report.ntpTimestamp), captured + since);
  EXPECT_EQ(report.rtpTimestamp, 1000 + since * 90000 / 1s);
  EXPECT_EQ(std::pair(report.packetCount, report.octetCount), std::pair(2u, 150u));
  const auto held = static_cast<std::uint32_t>(since * 65536 / 1s);
  EXPECT_THAT(report.blocks, ElementsAre(ZarRtcpReportBlock{kSource, 64, 2, 0x10005, 90, 0x22223333, held}));
  EXPECT_EQ(ZarRtcpSessionGetLossFraction(session, kSource), 1u << 30);
  EXPECT_EQ(shape(own.nextReport()), "RR0 SDES1") << "silence is not reported on";
}

TEST_F(RtcpSession, MeasuresTheRoundTripHoweverLongPacketsWaitedToBeSent) {
  End far(clock, kFar);
  own.far = &far;
  far.far = &own;
  const std::chrono::system_clock::time_point epoch(1'700'000'000s);
  for (int i = 0; i < 300; ++i) {
    ZarRtcpSessionRtpSent(session, {.ssrc = kOwn}, 100, epoch + i * 100ms - i % 7 * 30ms, 90000);
    far.hear(kOwn, i);
    clock->advance(100ms);
  }
  EXPECT_LT(abs(ZarRtcpSessionGetRoundTripTime(session, kFar).value() - 40ms), 1ms);
}

TEST_F(RtcpSession, ALateAnswerMovesTheRoundTripByAnEighth) {
  ZarRtcpSessionRtpSent(session, {.ssrc = kOwn}, 100, std::chrono::system_clock::time_point(1'700'000'000s), 90000);
  const auto report = own.during<ZarRtcpSr>(0ms).at(0);
  const ZarRtcpRr answer{
      kFar,
      {{.ssrc = kOwn, .lastSr = static_cast<std::uint32_t>(report.ntpTimestamp >> 16), .delaySinceLastSr = 65536}}};
  for (const auto& [wait, estimate] : {std::pair(1040ms, 40ms), std::pair(80ms, 50ms)}) {
    clock->advance(wait);
    own.give(answer);
    EXPECT_EQ(ZarRtcpSessionGetRoundTripTime(session, kFar), estimate);
  }
}

TEST_F(RtcpSession, EveryLostPacketIsAskedForAndFoundInTheCacheAcrossTheWrap) {
  End sender(clock, kSource);
  own.far = &sender;
  test::SimulatedLink media(*clock, {.delay = 20ms, .loss = 0.1});
  ZarRtpPacketCache cache;
  ZarRtpPacketCacheSetSize(cache, 100);
  std::set<std::uint16_t> lost, asked, arrived;

  std::uint16_t expected = 64000;
  own.hear(kSource, expected - 1);
  ASSERT_TRUE(ZarRtcpSessionSetNackWindow(session, kSource, 100));
  const auto transmit = [&](std::uint16_t sequence) {
    return media.send(100, [&, sequence] {
      own.hear(kSource, sequence);
      arrived.insert(sequence);
      for (; ZarRtpSequenceDistance(sequence, expected) >= 0; ++expected)
        if (expected != sequence) ZarRtcpSessionSendNack(session, kSource, expected);
    });
  };
  sender.received = [&](const ZarRtcpSubpacket& subpacket) {
    const auto* nack = std::get_if<ZarRtcpRtpfbNack>(&subpacket);
    for (int i = 0; nack && i <= 16; ++i) {
      if (i > 0 && !(nack->blp >> (i - 1) & 1)) continue;
      const auto sequence = static_cast<std::uint16_t>(nack->pid + i);
      const auto* entry = ZarRtpPacketCacheGetEntry(cache, sequence);
      ASSERT_TRUE(entry) << sequence;
      asked.insert(sequence);
      transmit(entry->packet.header.sequence);
    }
  };

  for (int i = 0; i < 3000; ++i) {
    const auto sequence = static_cast<std::uint16_t>(64000 + i);
    if (i == 2990) media.change({.delay = 20ms});  // only a later packet shows a loss
    ZarRtpPacketCacheAddEntry(cache, {{.sequence = sequence}}, true, false, clock->now());
    if (!transmit(sequence)) lost.insert(sequence);
    clock->advance(10ms);
  }
  clock->advance(500ms);
  EXPECT_GT(lost.size(), 250u);
  EXPECT_EQ(asked, lost);
  EXPECT_EQ(arrived.size(), 3000u);
  EXPECT_EQ(ZarRtcpSessionGetNumNacksSent(session, kSource), lost.size());
}

TEST_F(RtcpSession, NacksArePackedRepeatedAndKeptToTheirWindow) {
  using Nack = ZarRtcpRtpfbNack;
  EXPECT_FALSE(ZarRtcpSessionSetNackWindow(session, kSource, 30)) << "not heard yet";
  own.hear(kSource, 98);
  clock->advance(1s);
  ZarRtcpSessionSetNackWindow(session, kSource, 30);
  own.hear(kSource, 99);
  EXPECT_TRUE(ZarRtcpSessionSendNack(session, kSource, 99));
  ZarRtcpSessionSendNack(session, kSource, 100);
  for (std::uint16_t sequence = 105; sequence <= 117; ++sequence) ZarRtcpSessionSendNack(session, kSource, sequence);
  EXPECT_FALSE(ZarRtcpSessionSendNack(session, kSource, 87));
  own.hear(kSource, 118);
  EXPECT_THAT(own.during<Nack>(5ms), ElementsAre(Nack{kOwn, kSource, 100, 0xFFF0}, Nack{kOwn, kSource, 117, 0}));
  EXPECT_EQ(ZarRtcpSessionGetLossFraction(session, kSource), (std::uint64_t{18} << 32) / 20);

  ZarRtcpSessionSetNackWindow(session, kSource, 4);
  ZarRtcpSessionClearNack(session, kSource, 116);
  own.hear(kSource, 117);
  EXPECT_TRUE(ZarRtcpSessionIsNackPending(session, kSource, 115));
  ZarRtcpSessionSetSessionBandwidth(session, 250'000);
  EXPECT_THAT(own.during<Nack>(500ms), testing::AllOf(testing::SizeIs(testing::AllOf(testing::Ge(3), testing::Le(5))),
                                                      testing::Each(Nack{kOwn, kSource, 115, 0})))
      << "some answer each of them";
  std::size_t copies = 0;
  for (std::uint32_t news = 1; news <= 50; ++news) {
    ZarRtcpSessionSendAvailableLinkBitrate(session, news);
    copies += own.during<Nack>(10ms).size();
  }
  EXPECT_LE(copies, 5u) << "and other feedback takes none along";
  own.hear(kSource, 119);
  EXPECT_THAT(own.during<Nack>(200ms), testing::IsEmpty());
  for (const std::uint16_t sequence : {120, 122, 123}) own.hear(kSource, sequence);
  EXPECT_EQ(ZarRtcpSessionGetLossFraction(session, kSource), 1u << 30) << "what has left the window is not lost";
}

TEST_F(RtcpSession, FollowsASourceThatBeginsAnewButNotItsStragglers) {
  clock->advance(1ms);
  own.hear(kSource, 20'000);
  ZarRtcpSessionSetNackWindow(session, kSource, 100);
  for (const std::uint16_t sequence : {20'001, 500, 20'002, 501}) own.hear(kSource, sequence);
  EXPECT_FALSE(ZarRtcpSessionSendNack(session, kSource, 502));
  EXPECT_EQ(std::get<ZarRtcpRr>(own.nextReport().front()).blocks.at(0).highestSequence, 20'002u);

  for (const std::uint16_t sequence : {600, 601, 603}) own.hear(kSource, sequence);
  EXPECT_TRUE(ZarRtcpSessionSendNack(session, kSource, 602));
  ZarRtcpSessionClearNack(session, kSource, 602);
  const auto block = std::get<ZarRtcpRr>(own.nextReport().front()).blocks.at(0);
  EXPECT_EQ(std::pair(block.highestSequence, block.cumulativeLost), std::pair(603u, 1u));
  EXPECT_EQ(block.delaySinceLastSr, 0u) << "it has sent no SR";

  for (int copy = 0; copy < 3; ++copy) own.hear(kSource, 603);
  EXPECT_EQ(std::get<ZarRtcpRr>(own.nextReport().front()).blocks.at(0).cumulativeLost, 0u) << "duplicates are no gain";
  own.hear(kSource, 1603);
  EXPECT_EQ(std::get<ZarRtcpRr>(own.nextReport().front()).blocks.at(0).highestSequence, 1603u) << "a long loss";
}

TEST_F(RtcpSession, AFirRepeatsWithOneNumberUntilItIsClearedOrItsSourceFallsSilent) {
  const auto fir = [](std::uint8_t number) { return ZarRtcpPsfbFir{kOwn, 0, {{kSource, number}}}; };
  own.hear(kSource, 0);
  ZarRtcpSessionSendFir(session, kSource);
  std::size_t bytes = 0;
  for (std::uint16_t i = 1; i <= 100; ++i) {  // through several regular reports
    own.hear(kSource, i);
    EXPECT_THAT(own.during<ZarRtcpPsfbFir>(200ms),
                testing::AllOf(testing::SizeIs(testing::AllOf(testing::Ge(1), testing::Le(3))), testing::Each(fir(1))));
    for (const auto& datagram : own.sent) {
      bytes += datagram.size + 28;
      const bool isReport = !std::get<ZarRtcpRr>(datagram.packet.front()).blocks.empty();
      EXPECT_TRUE(!isReport || holds_alternative<ZarRtcpPsfbFir>(datagram.packet.back())) << "each report has it";
    }
  }
  EXPECT_LE(bytes * 8 / 20, 25'000u) << "the bandwidth";
  ZarRtcpSessionClearFir(session, kSource);
  EXPECT_THAT(own.during<ZarRtcpPsfbFir>(1s), testing::IsEmpty());

  ZarRtcpSessionSendFir(session, kSource);
  EXPECT_THAT(own.during<ZarRtcpPsfbFir>(17s), testing::Each(fir(2)));
  EXPECT_THAT(own.events, ElementsAre("abandoned 77"));
  EXPECT_FALSE(ZarRtcpSessionIsFirPending(session, kSource));
}

TEST_F(RtcpSession, OnlyTheNewestEstimateWaitsAndIsToldHowLong) {
  End reduced(clock, kOwn, {.reducedSize = true});
  clock->advance(1s);
  for (End* end : {&own, &reduced}) {
    for (const std::uint32_t rate : {100, 200}) {
      ZarRtcpSessionSendAbaFeedback(*end->session, {.rate = rate}, -3, 4);
      ZarRtcpSessionSendOldAbaFeedback(*end->session, {.delay = rate - 100});
      ZarRtcpSessionSendAvailableLinkBitrate(*end->session, rate);
    }
  }
  clock->advance(5ms);
  EXPECT_EQ(shape(own.sent.back().packet), "RR0 SDES1 FB FB FB FB");
  EXPECT_EQ(reduced.sent.back().packet,
            (ZarRtcpPacket{ZarRtcpPsfbAfbAbafb{kOwn, 0, {.delay = 5000, .rate = 200}, -3, 4},
                           ZarRtcpRtpfbOldAbafb{kOwn, 0, {.delay = 5000}}, ZarRtcpPsfbAfbAlbr{kOwn, 0, 200},
                           ZarRtcpRtpfbOldAbafb{kOwn, 0, {.delay = 100}}}));

  End plain(clock, kOwn, {.profile = ZarRtcpProfile::Avp});
  EXPECT_FALSE(ZarRtcpSessionSendAvailableLinkBitrate(*plain.session, 1));
  EXPECT_FALSE(ZarRtcpSessionSendFir(*plain.session, kSource));
}

TEST_F(RtcpSession, OfTooMuchWaitingFeedbackTheOldestIsDropped) {
  for (std::uint32_t ssrc = 0; ssrc < 300; ++ssrc) ZarRtcpSessionSendFeedback(session, ZarRtcpPsfbPli{kOwn, ssrc});
  const auto sent = own.during<ZarRtcpPsfbPli>(1s);
  ASSERT_EQ(sent.size(), 256u);
  EXPECT_EQ(std::pair(sent.front().mediaSsrc, sent.back().mediaSsrc), std::pair(44u, 299u));
}

TEST_F(RtcpSession, AcknowledgesTheNewestShowOfEachSource) {
  using Ack = ZarRtcpPsfbAfbShowAck;
  clock->advance(1s);
  int handedOn = 0;
  own.received = [&](auto&) { ++handedOn; };
  for (const auto& show :
       std::vector<ZarRtcpPsfbAfbShow>{{kFar, 5, 255}, {kFar, 5, 1}, {kFar, 5, 0}, {kFar, 6, 9}, {3, 6, 2}})
    own.give(show);
  EXPECT_THAT(own.during<Ack>(1s), ElementsAre(Ack{5, 0, kFar, 1}, Ack{6, 0, 3, 2}));
  EXPECT_EQ(handedOn, 5);
}

TEST_F(RtcpSession, LongCompoundsAreSplitIntoValidOnes) {
  const auto shapes = [&] {
    std::vector<std::string> texts;
    for (const auto& datagram : std::exchange(own.sent, {})) {
      EXPECT_LE(datagram.size, 1272u);
      texts.push_back(shape(datagram.packet));
    }
    return texts;
  };
  for (std::uint32_t ssrc = 100; ssrc < 146; ++ssrc) own.hear(ssrc, 0);
  for (std::uint32_t ssrc = 2; ssrc <= 31; ++ssrc)
    ZarRtcpSessionSetLocalMemberSdesItem(session, ssrc, ZarRtcpSdesType::Cname, std::string(ssrc <= 6 ? 300 : 5, 'x'));
  ZarRtcpSessionRtpSent(session, {.ssrc = 2}, 1, std::nullopt, 8000);
  ZarRtcpSessionSendFeedback(session, ZarRtcpPsfbPli{.fci = ZarBytes(900)});
  clock->advance(0ms);
  EXPECT_THAT(shapes(), ElementsAre("RR15 RR15 RR15 RR1 SR0", "RR0 SDES5", "RR0 SDES15 SDES11", "RR0 SDES1 FB"));

  EXPECT_FALSE(ZarRtcpSessionRemoveAllLocalMembers(session, std::string(256, 'x')));
  EXPECT_TRUE(ZarRtcpSessionRemoveAllLocalMembers(session, "Session closed"));
  EXPECT_THAT(shapes(), ElementsAre("RR0 SDES5", "RR0 SDES15 SDES11 BYE15 BYE15 BYE1"));
  clock->advance(1min);
  EXPECT_THAT(shapes(), testing::IsEmpty());
}

TEST_F(RtcpSession, OfVeryManyLocalMembersOnlyThoseThatSendAreDescribed) {
  for (std::uint32_t ssrc = 2; ssrc <= 65; ++ssrc)
    ZarRtcpSessionSetLocalMemberSdesItem(session, ssrc, ZarRtcpSdesType::Cname, "end");
  ZarRtcpSessionRtpSent(session, {.ssrc = 9}, 1, std::nullopt, 8000);
  EXPECT_EQ(shape(own.nextReport()), "RR0 SR0 SDES2");
}

TEST_F(RtcpSession, AByeEndsAMemberOnBothSides) {
  End far(clock, kFar);
  own.far = &far;
  ZarRtcpSessionSetLocalMemberSdesItem(session, kSource, ZarRtcpSdesType::Cname, "end");
  ZarRtcpSessionSendFir(*far.session, kSource);
  EXPECT_FALSE(ZarRtcpSessionRemoveLocalMember(session, 99));
  EXPECT_TRUE(ZarRtcpSessionRemoveLocalMember(session, kOwn));
  EXPECT_EQ(ZarRtcpSessionGetNumLocalMembers(session), 1u);
  EXPECT_EQ(ZarRtcpSessionGetLocalReceiver(session), kSource);
  far.hear(kSource, 0);
  EXPECT_TRUE(ZarRtcpSessionRemoveLocalMember(session, kSource));
  clock->advance(1s);
  EXPECT_THAT(own.events, ElementsAre("local 1", "local 77"));
  EXPECT_THAT(far.events, ElementsAre("remote 1", "remote 77"));
  EXPECT_FALSE(ZarRtcpSessionIsFirPending(*far.session, kSource));
}

TEST_F(RtcpSession, BandwidthZeroStopsItAndItStartsAgain) {
  clock->advance(1s);
  ZarRtcpSessionSendFir(session, kSource);
  ZarRtcpSessionSetSessionBandwidth(session, 0);
  EXPECT_THAT(own.during<ZarRtcpRr>(1min), testing::IsEmpty());
  EXPECT_FALSE(ZarRtcpSessionIsFirPending(session, kSource));
  EXPECT_FALSE(own.give(ZarRtcpRr{kFar}));
  EXPECT_FALSE(ZarRtcpSessionStartRtcp(session));

  ZarRtcpSessionSetSessionBandwidth(session, 10'000);
  EXPECT_EQ(own.during<ZarRtcpRr>(0ms).size(), 1u);
  EXPECT_TRUE(own.give(ZarRtcpRr{kFar}));
  EXPECT_FALSE(own.during<ZarRtcpRr>(8s).empty());
}

TEST_F(RtcpSession, EverNewSourcesPushOutTheLongestSilent) {
  ZarRtcpSessionStopRtcp(session);
  for (std::uint32_t ssrc = 100; ssrc < 2200; ++ssrc) {
    own.hear(ssrc, 0);
    own.hear(kSource, 0);
    clock->advance(1ms);
  }
  EXPECT_FALSE(ZarRtcpSessionSetNackWindow(session, 100, 1));
  EXPECT_TRUE(ZarRtcpSessionSetNackWindow(session, 2199, 1));
  EXPECT_TRUE(ZarRtcpSessionSetNackWindow(session, kSource, 1));
}

TEST_F(RtcpSession, ANewSourceCostsNoMoreWhenMoreAreKnownThanAreKept) {
  std::uint32_t ssrc = 1000;
  const auto costOfThousand = [&] {
    ZarRtcpSdes strangers;
    ZarRtcpPacket packet;
    for (int i = 0; i < 1000; ++i) {
      strangers.chunks.push_back({++ssrc, {{ZarRtcpSdesType::Cname, ""}}});
      if (strangers.chunks.size() == 25) packet.emplace_back(std::exchange(strangers, {}));
    }
    std::size_t next = 0;
    ZarBytes datagram;
    ZarRtcpPacketGetPartialNetworkPacket(packet, next, 65000, {}, datagram);
    return test::processorTimeOf([&] { ZarRtcpSessionRtcpReceived(session, datagram, clock->now()); });
  };
  const auto first = costOfThousand();
  for (int i = 0; i < 4; ++i) costOfThousand();
  EXPECT_LT(costOfThousand() / 1us, 5 * (first / 1us));
}

TEST(RtcpSessionStorage, APacketIsReadIntoTheMemoryOfTheOneBefore) {
  ZarRtcpSession* receiver = nullptr;
  std::vector<std::size_t> capacities;
  ZarBytes large, small;
  for (int i = 0; i < 8; ++i) ZarRtcpSubpacketWritePacket(ZarRtcpRr{kFar}, large);
  ZarRtcpSubpacketWritePacket(ZarRtcpRr{kFar}, small);
  const auto clock = std::make_shared<test::ManualClock>();
  const auto session = ZarRtcpSessionConstruct(clock, {}, {.packetReceived = [&](const ZarRtcpPacket& packet, Time) {
                                                 capacities.push_back(packet.capacity());
                                                 if (packet.size() > 1)
                                                   ZarRtcpSessionRtcpReceived(*receiver, small, {});
                                                 EXPECT_EQ(packet.front(), ZarRtcpSubpacket(ZarRtcpRr{kFar}));
                                               }});
  receiver = session.get();
  for (const auto* datagram : {&large, &small, &small}) ZarRtcpSessionRtcpReceived(*session, *datagram, {});
  ASSERT_EQ(capacities.size(), 4u);
  EXPECT_LT(capacities[1], 8u) << "the other one was still being read";
  EXPECT_GE(std::min(capacities[2], capacities[3]), 8u);
}

TEST(RtcpSessionThreads, EverythingAtRandomAlsoFromCallbacks) {
  const auto clock = std::make_shared<ovra5::TimerService>();
  std::atomic<int> sent = 0;
  std::atomic<bool> storming = true;
  ZarRtcpSession* session = nullptr;
  const auto act = [&] {
    thread_local std::mt19937 random(std::random_device{}());
    const std::uint32_t ssrc = 2 + random() % 3;
    const auto sequence = static_cast<std::uint16_t>(random() % 50);
    const std::function<void()> actions[] = {
        [&] { ZarRtcpSessionStartRtcp(*session); },
        [&] { ZarRtcpSessionStopRtcp(*session); },
        [&] { ZarRtcpSessionSetSessionBandwidth(*session, random() % 4 * 1'000'000); },
        [&] { ZarRtcpSessionRtpSent(*session, {.ssrc = ssrc}, 1, std::chrono::system_clock::now(), 8000); },
        [&] { ZarRtcpSessionRtpReceived(*session, {.sequence = sequence, .ssrc = ssrc}, clock->now(), 8000); },
        [&] { ZarRtcpSessionSetNackWindow(*session, ssrc, random() % 40); },
        [&] { ZarRtcpSessionSendNack(*session, ssrc, sequence); },
        [&] { ZarRtcpSessionSendFir(*session, ssrc); },
        [&] { ZarRtcpSessionSendAvailableLinkBitrate(*session, 1); },
        [&] { ZarRtcpSessionRemoveLocalMember(*session, ssrc); }};
    if (storming) actions[random() % std::size(actions)]();
  };
  const auto loopBack = [&](ZarByteView datagram) {
    ++sent;
    ZarRtcpSessionRtcpReceived(*session, datagram, clock->now());
  };
  const auto owner = ZarRtcpSessionConstruct(clock, {.regularInterval = 2ms},
                                             {.sendPacket = loopBack,
                                              .subpacketReceived = [&](auto&) { act(); },
                                              .remoteMemberRemoved = [&](auto) { act(); }});
  session = owner.get();
  ZarRtcpSessionSetLocalMemberSdesItem(*session, 1, ZarRtcpSdesType::Cname, "storm");
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        for (int k = 0; k < 4000; ++k) act();
      });
  }
  storming = false;
  // The session's timers must still run, once the last callback's own action is through.
  const int before = sent;
  EXPECT_TRUE(test::waitFor([&] {
    ZarRtcpSessionSetSessionBandwidth(*session, 1'000'000);
    ZarRtcpSessionStartRtcp(*session);
    return sent > before + 20;
  }));
}

}  // namespace
