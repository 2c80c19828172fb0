// Two calls that face each other, with the test as their signalling.
#include "zar/client/call.h"

#include <gmock/gmock.h>

#include "tests/kit/manualclock.h"
#include "tests/zar/client/kit/network.h"
#include "tests/zar/client/kit/person.h"

namespace {

using namespace std::chrono_literals;
using namespace testing;

struct Side final : ZarCallSignalling {
  void setListener(std::weak_ptr<ZarCallSignallingListener> given) override { listener = given; }
  ZarContact remoteContact() const override { return {.id = "scip:" + other->person->setUp.name}; }
  std::optional<std::string> remoteName() const override { return other->person->setUp.name; }
  std::optional<ZarSessionCapabilities> remoteCapabilities() const override { return other->capabilities; }

  // The first of the two to speak offers, and the other answers.
  bool setLocalCapabilities(const ZarSessionCapabilities& given) override {
    capabilities = given;
    capabilities->fromDescription = describes;
    if (!established || other->offering) return true;
    offering = true;
    other->tell().updated(true);
    offering = false;
    return true;
  }
  bool acceptUpdate() override { return other->tell().updated(false), true; }
  bool showSource(const std::string& id, const std::optional<ZarShowRequest>& request) override {
    return other->tell().showSource(id, request), true;
  }
  bool hideSource(const std::string& id) override { return other->tell().hideSource(id), true; }
  bool terminate(ZarSessionEndReason reason) override { return other->tell().terminated(reason), true; }
  void stop() override { stopped = true; }

  ZarCallSignallingListener& tell() { return *listener.lock(); }
  void share(const std::string& device) {
    person->share(std::bind_front(ZarCallCreateLocalSource, std::ref(*call)), device);
  }

  Side* other = nullptr;
  std::optional<test::Person> person;
  std::weak_ptr<ZarCallSignallingListener> listener;
  std::optional<ZarSessionCapabilities> capabilities;
  bool describes = true, established = false, offering = false, stopped = false;
  std::shared_ptr<ZarCall> call;
};

class Call : public Test {
 protected:
  Call() {
    open(ann, bob, "ann");
    open(bob, ann, "bob");
  }
  ~Call() override {
    for (Side* side : {&ann, &bob}) side->call.reset();
  }

  void open(Side& side, Side& other, const std::string& name) {
    side.other = &other;
    side.person.emplace(test::PersonSetUp{name, {.clock = clock, .transports = network->transports(leg)}});
    ZarCallCallbacks callbacks;
    side.person->listen(callbacks);
    callbacks.answered = [&] { side.person->note("answered"); };
    callbacks.ended = [&](ZarCallEndReason reason) {
      side.person->note("ended " + std::to_string(static_cast<int>(reason)));
    };
    side.call = ZarCallConstruct(side.person->endpoint, std::shared_ptr<Side>(&side, [](Side*) {}), callbacks);
  }

  void prepare() {
    for (Side* side : {&ann, &bob}) ASSERT_TRUE(ZarCallPrepareMedia(*side->call, side->person->connections));
  }

  void answer() {
    for (Side* side : {&ann, &bob}) side->tell().answered();
    ann.established = bob.established = true;
  }

  // The sources from which this side receives in a second.
  std::vector<std::string> receivedBy(Side& side) {
    for (int i = 0; i < 60; ++i, ++tick) {
      if (i == 10) side.person->takeReceived();
      for (Side* each : {&ann, &bob}) each->person->capture(tick);
      clock->advance(test::kSoundInterval);
    }
    std::vector<std::string> names;
    for (const auto& [name, frames] : side.person->takeReceived()) names.push_back(name);
    return names;
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::Network> network = std::make_shared<test::Network>();
  const std::shared_ptr<test::Leg> leg = std::make_shared<test::Leg>(*clock);
  Side ann, bob;
  int tick = 0;
};

TEST_F(Call, ConnectsCarriesMediaFollowsUpdatesAndEnds) {
  prepare();
  bob.share("microphone");
  answer();
  ann.tell().answered();
  EXPECT_THAT(ann.person->takeEvents(), ElementsAre("answered", "+bob", "+bob microphone"));
  EXPECT_EQ(ZarCallGetRemoteContact(*ann.call).id, "scip:bob");
  EXPECT_THAT(receivedBy(ann), IsEmpty());

  bob.share("camera");
  bob.share("screen");
  for (const char* name : {"bob microphone", "bob camera", "bob screen"})
    ZarRemoteSourceShow(*ann.person->remote(name), {});
  EXPECT_THAT(receivedBy(ann), ElementsAre("bob camera", "bob microphone", "bob screen"));
  EXPECT_TRUE(ZarClientMediaSessionGetAvailableSendBandwidth(ZarCallGetMediaSession(*bob.call)));

  const auto camera = ann.person->remote("bob camera");
  auto device = std::make_shared<int>();
  ZarRemoteSourceSetUserData(*camera, device);
  EXPECT_EQ(ZarRemoteSourceGetUserData(*camera), device);
  device = nullptr;
  EXPECT_FALSE(ZarRemoteSourceGetUserData(*camera)) << "the source must not keep the owner's data alive";

  ZarRemoteSourceHide(*ann.person->remote("bob screen"));
  ZarLocalSourceUnshare(*bob.person->local("microphone"));
  EXPECT_THAT(receivedBy(ann), ElementsAre("bob camera"));

  ann.tell().terminated(ZarSessionEndReason::RemoteTerminated);
  ann.tell().terminated(ZarSessionEndReason::Expired);
  clock->advance(60s);
  EXPECT_THAT(ann.person->takeEvents(), ElementsAre("+bob camera", "+bob screen", "-bob microphone", "-bob screen",
                                                    "-bob camera", "-bob", "ended 5"));
  EXPECT_THAT(bob.person->takeEvents(), ElementsAre("answered", "+ann", "session expired"));
  ann.call.reset();
  EXPECT_TRUE(ann.stopped);
}

TEST_F(Call, AFarEndWithOneConnectionGetsEverythingOnThatAndSendsSo) {
  auto& connections = bob.person->connections;
  for (const auto& stream : connections[1].description.streams) connections[0].description.streams.push_back(stream);
  connections.resize(1);
  prepare();
  for (const char* device : {"microphone", "camera", "screen"}) ann.share(device);
  answer();
  EXPECT_EQ(network->countOpen(), 2u);

  bob.share("microphone");
  ZarRemoteSourceShow(*ann.person->remote("bob microphone"), {});
  for (const char* name : {"ann microphone", "ann camera", "ann screen"})
    ZarRemoteSourceShow(*bob.person->remote(name), {});
  EXPECT_THAT(receivedBy(bob), ElementsAre("ann camera", "ann microphone", "ann screen"));
  EXPECT_THAT(receivedBy(ann), ElementsAre("bob microphone"));
}

TEST_F(Call, AFarEndWithoutDescriptionsIsShownEverythingUnasked) {
  ann.describes = false;
  prepare();
  bob.share("microphone");
  answer();
  bob.share("camera");
  EXPECT_THAT(receivedBy(ann), ElementsAre("bob camera", "bob microphone"));
}

TEST_F(Call, TheFarEndsBandwidthLimitsWhatIsSentAndNotWhatIsOffered) {
  prepare();
  ann.share("camera");
  bob.capabilities->bandwidth = 300'000;
  answer();
  ZarRemoteSourceShow(*bob.person->remote("ann camera"), {});
  receivedBy(bob);
  auto& session = ZarCallGetMediaSession(*ann.call);
  EXPECT_NEAR(ZarClientMediaSessionGetTotalSendBitRate(session), 300'000, 30'000);
  EXPECT_EQ(ZarClientMediaSessionGetMaxReceiveBandwidth(session), 100'000'000u);
}

TEST_F(Call, AShareOfLowLatencyIsShapedLikeACamera) {
  prepare();
  answer();
  bob.share("screen");
  ZarRemoteSourceShow(*ann.person->remote("bob screen"), {});
  ZarLocalSourceGetEncoder(*bob.person->local("screen"))->setCongested(true);
  EXPECT_TRUE(ZarLocalSourceSetLowLatency(*bob.person->local("screen"), true));
  ZarLocalSourceSetMaxEncodeBitRate(*bob.person->local("screen"), 500'000);
  EXPECT_THAT(receivedBy(ann), ElementsAre("bob screen"));
  auto& session = ZarCallGetMediaSession(*bob.call);
  EXPECT_NEAR(ZarClientMediaSessionGetSendStatistics(session, ZAR_SOURCETYPE_InteractiveVideo)->sentRate, 500'000,
              50'000);
  EXPECT_EQ(ZarClientMediaSessionGetSendBitRate(session, ZAR_SOURCETYPE_NoninteractiveVideo), 0u);
  auto& receiving = ZarCallGetMediaSession(*ann.call);
  EXPECT_NEAR(ZarClientMediaSessionGetReceiveBitRate(receiving, ZAR_SOURCETYPE_NoninteractiveVideo), 500'000, 50'000);
}

// This decoder requests no retransmission, so only error correction can bring a frame's last packet back.
TEST_F(Call, ReportedLossBringsErrorCorrectionWhichRestoresWhatIsLost) {
  prepare();
  answer();
  bob.share("camera");
  const auto camera = ann.person->remote("bob camera");
  ZarRemoteSourceShow(*camera, {});
  int frames = 0;
  leg->upward = [&](const ZarRtpPacket& packet) { return !packet.header.marker || ++frames % 2; };
  for (int second = 0; second < 10; ++second) receivedBy(ann);

  const auto figures = ZarRemoteSourceGetStatistics(*camera).value();
  EXPECT_GT(figures.packetsRestored, 0u);
  EXPECT_GE(figures.deliveredFrameRate, 24u);
  EXPECT_GT(ZarLocalSourceGetSenderStatistics(*bob.person->local("camera"))->cumulativeLost, 0);
}

TEST_F(Call, WithoutAPathItEndsForBoth) {
  leg->checksSlowly = true;
  prepare();
  answer();
  network->finishChecks(false);
  for (Side* side : {&ann, &bob}) EXPECT_EQ(side->person->takeEvents().back(), "ended 1");
}

TEST_F(Call, AnOfferThatChangesWhileItRingsEndsNothing) {
  ASSERT_TRUE(ZarCallPrepareMedia(*bob.call, bob.person->connections));
  ann.tell().updated(false);
  ASSERT_TRUE(ZarCallPrepareMedia(*ann.call, ann.person->connections));
  answer();
  EXPECT_THAT(ann.person->takeEvents(), ElementsAre("answered", "+bob"));
}

TEST_F(Call, OneThatIsNeverAnsweredEndsWithItsReason) {
  using enum ZarSessionEndReason;
  for (const auto& [cause, reason] : {std::pair{ConnectionFailure, 1},
                                      {NoResponse, 2},
                                      {RemoteIsBusy, 3},
                                      {RejectedDueToGlare, 4},
                                      {RemoteReject, 4},
                                      {TerminateCompleted, 0},
                                      {ProtocolViolation, 6}}) {
    ann.call.reset();
    open(ann, bob, "ann");
    bob.capabilities.emplace();
    ann.tell().terminated(cause);
    ann.tell().answered();
    EXPECT_THAT(ann.person->takeEvents(), ElementsAre("ended " + std::to_string(reason)));
  }
}

}  // namespace
