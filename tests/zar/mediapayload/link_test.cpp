// Two estimators and two RTCP sessions, joined by a simulated path.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/kit/manualclock.h"
#include "tests/kit/simulatedlink.h"
#include "zar/mediapayload/aba.h"
#include "zar/rateshaper/trackers.h"
#include "zar/rtp/rtcp/session.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::nanoseconds;
using Settings = test::SimulatedLink::Settings;

namespace {

constexpr std::uint32_t kFullRate = 2'000'000;
constexpr std::size_t kPacketSize = 1200;
constexpr ZarRtpExtensionIds kIds{.timing = 6, .sessionSequence = 7};
constexpr Settings kSteady{.bitsPerSecond = 2'500'000, .queueBytes = 75'000, .delay = 20ms};

/// The sender paces its packets at its estimate.
class Path {
 public:
  Path(ZarAbaFeedbackForm form, Settings settings, std::uint32_t firstRate = kFullRate)
      : forward(*clock, settings), back_(*clock, {.delay = 20ms}) {
    sender = ZarAbaConstruct(clock, "sender", nullptr);
    receiver_ = ZarAbaConstruct(clock, "receiver",
                                [this](const auto& feedback) { ZarAbaFeedbackSend(feedback, *receiverRtcp_); });
    ZarAbaSetFeedbackForm(*receiver_, form);
    ZarAbaSetSendRate(*sender, firstRate);
    senderRtcp_ = ZarRtcpSessionConstruct(clock, {}, {.subpacketReceived = [this](const auto& each) { take(each); }});
    receiverRtcp_ = ZarRtcpSessionConstruct(clock, {.reducedSize = true}, {.sendPacket = [this](ZarByteView datagram) {
                                              back_.send(datagram.size(),
                                                         [this, copy = ZarBytes(datagram.begin(), datagram.end())] {
                                                           ZarRtcpSessionRtcpReceived(*senderRtcp_, copy, clock->now());
                                                         });
                                            }});
    ZarRtcpSessionSetLocalReceiver(*receiverRtcp_, 1);
  }

  std::uint32_t estimate() const { return ZarAbaGetSendRate(*sender).value(); }

  void start() {
    ZarRtcpSessionStartRtcp(*receiverRtcp_);
    send();
  }

  /// How long it took until the estimate passed the test; `limit` when it never did.
  milliseconds runUntil(milliseconds limit, const std::function<bool(std::uint32_t)>& test) {
    milliseconds time = 0ms;
    for (; time < limit && !test(estimate()); time += 10ms) clock->advance(10ms);
    return time;
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  test::SimulatedLink forward;
  std::shared_ptr<ZarAba> sender;
  std::vector<nanoseconds> queueingDelays;
  std::uint32_t lastLoss = 0;

 private:
  void send() {
    ZarRtpExtensionElements elements;
    ZarAbaStampPacket(*sender, elements);
    // As if the session had sent nearly 2^24 packets before.
    *elements.sessionSequence += (1 << 24) - 10'000;
    ZarBytes block;
    ZarRtpExtensionHeaderWrite(elements, kIds, block);
    queueingDelays.push_back(forward.queueingDelay());
    forward.send(kPacketSize, [this, block] { arrive(block); });
    clock->callAt(clock->now() + nanoseconds(8s) * kPacketSize / std::min(estimate(), kFullRate), [this] { send(); });
  }

  void arrive(const ZarBytes& block) {
    ZarRtpExtensionElements elements;
    ZarRtpExtensionHeaderParse(block, kIds, elements);
    received_.add(8 * kPacketSize, clock->now());
    ZarAbaRtpPacketReceived(*receiver_, {elements.timing.value(), elements.sessionSequence, 1, clock->now()},
                            received_.rate(clock->now()));
  }

  void take(const ZarRtcpSubpacket& subpacket) {
    if (const auto* feedback = std::get_if<ZarRtcpPsfbAfbAbafb>(&subpacket)) {
      ZarAbaFeedbackReceived(*sender, *feedback);
      lastLoss = feedback->values.loss;
    }
    if (const auto* feedback = std::get_if<ZarRtcpRtpfbOldAbafb>(&subpacket))
      ZarAbaOldFeedbackReceived(*sender, *feedback);
    if (const auto* feedback = std::get_if<ZarRtcpPsfbAfbAlbr>(&subpacket))
      ZarAbaSetSendRate(*sender, feedback->bitrate);
  }

  test::SimulatedLink back_;
  ZarRateWindow received_;
  std::shared_ptr<ZarAba> receiver_;
  std::shared_ptr<ZarRtcpSession> senderRtcp_, receiverRtcp_;
};

class AbaOnALink : public testing::TestWithParam<ZarAbaFeedbackForm> {};

TEST_P(AbaOnALink, FollowsALinkThatDropsAndReturns) {
  Path path(GetParam(), kSteady);
  path.start();
  path.clock->advance(20s);
  if (GetParam() != ZarAbaFeedbackForm::Albr) {
    EXPECT_LT(abs(ZarAbaGetRoundTripTime(*path.sender) - 43840us), 100us) << "both ways, and one packet's own time";
  }

  Settings narrow = kSteady;
  narrow.bitsPerSecond = 600'000;
  path.forward.change(narrow);
  const auto noticed = path.runUntil(20s, [](auto rate) { return rate < kFullRate; });
  const auto followed = noticed + path.runUntil(20s - noticed, [](auto rate) { return rate <= 600'000; });
  path.clock->advance(20s - followed);
  EXPECT_LE(noticed, 1s);
  EXPECT_LE(followed, 3s);

  path.queueingDelays.clear();
  const auto before = path.forward.counts();
  std::uint32_t lowest = UINT32_MAX, highest = 0;
  path.runUntil(40s, [&](std::uint32_t rate) {
    lowest = std::min(lowest, rate);
    highest = std::max(highest, rate);
    return false;
  });
  const auto delivered = (path.forward.counts().passedBytes - before.passedBytes) * 8 / 40;
  auto delays = path.queueingDelays;
  std::ranges::sort(delays);
  EXPECT_GE(lowest, 400'000u);
  EXPECT_LE(highest, 900'000u);
  EXPECT_GE(delivered, 520'000u);
  EXPECT_EQ(path.forward.counts().overflowed, before.overflowed);
  EXPECT_LE(delays[delays.size() / 2], 60ms);
  EXPECT_LE(delays.back(), 400ms);

  path.forward.change(kSteady);
  const auto returned = path.runUntil(60s, [](auto rate) { return rate >= kFullRate; });
  EXPECT_LE(returned, 20s);
  RecordProperty("figures", testing::PrintToString(std::vector<std::int64_t>{
                                noticed / 1ms, followed / 1ms, lowest, highest, static_cast<std::int64_t>(delivered),
                                delays[delays.size() / 2] / 1ms, delays.back() / 1ms, returned / 1ms}));
}

TEST_P(AbaOnALink, TakesNeitherLossNorJitterForCongestion) {
  Settings lossy = kSteady, jittery = kSteady;
  lossy.loss = 0.1;
  jittery.jitter = 30ms;
  for (const Settings& settings : {lossy, jittery}) {
    Path path(GetParam(), settings);
    // The send timestamp wraps after a minute.
    path.clock->advance(
        std::chrono::floor<milliseconds>((1ll << 32) * 1us - path.clock->now().time_since_epoch() - 1min));
    path.start();
    EXPECT_EQ(path.runUntil(120s, [](auto rate) { return rate <= 1'900'000; }), 120s) << settings.loss;
    if (GetParam() == ZarAbaFeedbackForm::Abafb) {
      EXPECT_NEAR(path.lastLoss / 4294967296.0, settings.loss / 2, settings.loss / 2.5)
          << "losses close together are one event";
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, AbaOnALink,
                         testing::Values(ZarAbaFeedbackForm::Abafb, ZarAbaFeedbackForm::Albr,
                                         ZarAbaFeedbackForm::OldAbafb));

TEST(AbaFromALowStart, FindsTheLinksRate) {
  Path path(ZarAbaFeedbackForm::Abafb, kSteady, 300'000);
  path.start();
  const auto time = path.runUntil(60s, [](auto rate) { return rate >= kFullRate; });
  EXPECT_GT(time, 5s);
  EXPECT_LE(time, 25s);
  RecordProperty("figures", std::to_string(time / 1ms));
}

}  // namespace
