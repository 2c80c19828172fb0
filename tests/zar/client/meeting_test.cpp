// Rooms that meet at a router, with real codecs where a picture or a tone is judged.
#include "tests/zar/client/kit/meeting.h"

#include <gmock/gmock.h>

#include <set>
#include <thread>

#include "tests/kit/wait.h"
#include "tests/zar/codecs/media.h"
#include "zar/client/mediasession_impl.h"
#include "zar/codecs/frameassembler.h"

namespace {

using namespace std::chrono_literals;
using namespace testing;
using test::Meeting;
using Member = Meeting::Member;

double pitchOf(const test::Person::Received& received) {
  if (received.sounds.empty()) return 0;
  return test::media::pitchOf(test::media::samplesOf(received.sounds), received.sounds.front().format.sampleRate);
}

std::vector<std::string> namesOf(const std::map<std::string, test::Person::Received>& received) {
  std::vector<std::string> names;
  for (const auto& [name, frames] : received) names.push_back(name);
  return names;
}

std::vector<std::string> eventsLike(test::Person& person, const std::string& prefix) {
  auto events = person.takeEvents();
  std::erase_if(events, [&](const std::string& event) { return !event.starts_with(prefix); });
  return events;
}

/// Holds the stepped clock until the real decoder's thread has delivered what can be decoded, so that a picture's time
/// is the network's doing and not the machine's.
class PunctualDecoder final : public ZarDecoder {
 public:
  PunctualDecoder(std::shared_ptr<ZarDecoder> real, const ZarVideoPayloadFormat& format, ovra5::Clock& clock,
                  const std::atomic<std::size_t>& delivered)
      : real_(std::move(real)), clock_(clock), delivered_(delivered), assembler_(format), due_(delivered) {}

  void receive(const ZarRtpPacket& packet) override {
    real_->receive(packet);
    assembler_.tick(clock_.now());
    due_ += assembler_.add(packet, clock_.now()).frames.size();
    if (!test::waitFor([&] { return delivered_ >= due_; })) ADD_FAILURE() << "frame " << due_-- << " isn't delivered";
  }
  std::size_t nackWindow() const override { return real_->nackWindow(); }
  std::uint32_t cpuFactor() const override { return real_->cpuFactor(); }

 private:
  const std::shared_ptr<ZarDecoder> real_;
  ovra5::Clock& clock_;
  const std::atomic<std::size_t>& delivered_;
  ZarFrameAssembler assembler_;
  std::size_t due_;
};

/// Somebody who sends nothing and sees one picture at a time.
Member& joinToWatch(Meeting& meeting, const std::string& name) {
  Member& viewer = meeting.join(name, 660, {});
  auto& plugIns = ZarUserMediaEndpointGetCodecPlugIns(*viewer.endpoint);
  for (const auto& [codecName, format] :
       {std::pair{"VP8", &kZarVp8Payload}, {"preVP9", &kZarVp9Payload}, {"H264", &kZarH264Payload}})
    plugIns.setDecoder(codecName, [&, format, real = plugIns.find(codecName).decoder](auto& codec, auto context) {
      return std::make_shared<PunctualDecoder>(real(codec, context), *format, *meeting.clock, viewer.pictureCount);
    });
  return viewer;
}

bool seesWithin(Meeting& meeting, Member& viewer, const std::string& source, std::chrono::milliseconds limit) {
  viewer.takeReceived();
  meeting.run(limit);
  return viewer.countPictures(source) > 0;
}

ZarVideoFrame latestPicture(Meeting& meeting, Member& viewer, const std::string& source) {
  meeting.run(200ms);
  const auto pictures = viewer.takeReceived()[source].pictures;
  return pictures.empty() ? ZarVideoFrame{} : pictures.back();
}

TEST(Meeting, ThreeRoomsHearAndSeeEachOtherOverIceAndSrtp) {
  Meeting meeting({.real = true, .videoCodec = "preVP9"});
  const std::vector<Member*> members{&meeting.join("ann", 440), &meeting.join("bob", 660), &meeting.join("cy", 880)};
  const auto forEachPair = [&](auto check) {
    bool all = true;
    for (Member* viewer : members)
      for (Member* sender : members) all &= viewer == sender || check(*viewer, *sender, sender->setUp.name);
    return all;
  };
  ASSERT_TRUE(test::waitFor([&] {
    return forEachPair([](Member& viewer, Member&, const auto& name) { return viewer.show(name + " camera"); });
  }));

  std::map<Member*, std::map<std::string, test::Person::Received>> received;
  const auto arrivesWell = [&](Member& viewer, Member& sender, const std::string& device) {
    const auto& pictures = received[&viewer][sender.setUp.name + " " + device].pictures;
    return pictures.size() > 5 && pictures.back().size() == test::kPictureSize &&
           sender.psnrOf(device, pictures.back()) >= 30;
  };
  // A busy machine has bad seconds; one good one shows that it works.
  const auto hasGoodSecond = [&](const std::function<bool()>& isGood) {
    for (int second = 0; second < 60; ++second) {
      meeting.run(1s);
      for (Member* member : members) received[member] = member->takeReceived();
      if (isGood()) return true;
    }
    return false;
  };
  EXPECT_TRUE(hasGoodSecond([&] {
    return forEachPair([&](Member& viewer, Member& sender, const std::string& name) {
      const double pitch = pitchOf(received[&viewer][name + " microphone"]);
      return arrivesWell(viewer, sender, "camera") && std::abs(pitch - sender.setUp.tone) < 15;
    });
  }));
  EXPECT_THAT(namesOf(received[members[0]]), ElementsAre("bob camera", "bob microphone", "cy camera", "cy microphone"));
  EXPECT_LT(members[2]->psnrOf("camera", received[members[0]]["bob camera"].pictures.back()), 25)
      << "can't tell them apart";

  for (const auto& record : ZarClientMediaSessionGetConnectionPaths(ZarRoomGetMediaSession(*members[0]->room))) {
    ASSERT_TRUE(record.path);
    EXPECT_EQ(record.path->remote.host, "127.0.0.1");
    EXPECT_EQ(record.interfaceType, ZarNetworkInterfaceType::Loopback);
  }

  members[1]->share("screen");
  ASSERT_TRUE(test::waitFor([&] { return members[2]->show("bob screen"); }));
  EXPECT_TRUE(hasGoodSecond([&] { return arrivesWell(*members[2], *members[1], "screen"); }));
  EXPECT_THAT(namesOf(received[members[0]]), Not(Contains("bob screen")));
}

class EachCodec : public TestWithParam<std::string> {};

TEST_P(EachCodec, APictureComesWithinASecondOfTheShowAndGoesWithinASecondOfTheHide) {
  Meeting meeting({.videoCodec = GetParam()});
  Member &ann = meeting.join("ann", 440, {"camera"}), &bob = joinToWatch(meeting, "bob"),
         &cy = joinToWatch(meeting, "cy");
  std::size_t sent = 0, toBob = 0;
  ann.leg->upward = [&](auto&) { return ++sent; };
  bob.leg->downward = [&](auto&) { return ++toBob; };
  meeting.run(1s);
  EXPECT_EQ(sent, 0u) << "nobody has asked for it";

  bob.show("ann camera");
  ASSERT_TRUE(seesWithin(meeting, bob, "ann camera", 1s));
  EXPECT_GE(ann.psnrOf("camera", latestPicture(meeting, bob, "ann camera")), 30);
  const auto figuresOf = [](Member& member) {
    return ZarRoomGetMediaSession(*member.room).resourceManagerInterface().snapshot();
  };
  const std::uint32_t encodeFactor = figuresOf(ann).senders.at(0).encodeFactor;
  EXPECT_GE(encodeFactor, 2970u) << "less would make pictures smaller than the machine can send";
  EXPECT_EQ(encodeFactor > 2970, GetParam() != "preVP9") << "the others cost less";
  EXPECT_GT(figuresOf(bob).decodeFactor, 0u);

  // The stream is running, so these two need a key frame of their own.
  cy.show("ann camera");
  ASSERT_TRUE(seesWithin(meeting, cy, "ann camera", 1s));
  const auto keyFrames = [&] { return ZarLocalSourceGetSenderStatistics(*ann.local("camera"))->intraStartsSent; };
  const auto keyFramesBefore = keyFrames();
  for (Member* viewer : {&bob, &cy}) ZarRemoteSourceHide(*viewer->remote("ann camera"));
  for (Member* viewer : {&bob, &cy}) viewer->show("ann camera");
  meeting.run(1s);
  EXPECT_EQ(keyFrames(), keyFramesBefore) << "nothing was left out, as when a view changes its size";

  ZarRemoteSourceHide(*bob.remote("ann camera"));
  meeting.run(100ms);
  toBob = 0;
  meeting.run(1s);
  EXPECT_EQ(toBob, 0u);
  bob.show("ann camera");
  ASSERT_TRUE(seesWithin(meeting, bob, "ann camera", 1s));
  const auto resumed = bob.takeReceived()["ann camera"].pictures;
  for (const auto& picture : resumed) EXPECT_GE(ann.psnrOf("camera", picture), 28);

  for (Member* viewer : {&bob, &cy}) ZarRemoteSourceStop(*viewer->remote("ann camera"));
  meeting.run(1s);
  sent = 0;
  meeting.run(1s);
  EXPECT_EQ(sent, 0u);
  EXPECT_EQ(ZarLocalSourceSendFrame(*ann.local("camera"), ZarVideoFrame{}), ZarSendResult::NotShown);
  bob.show("ann camera");
  EXPECT_TRUE(seesWithin(meeting, bob, "ann camera", 1s));
}

INSTANTIATE_TEST_SUITE_P(Meeting, EachCodec, Values("preVP9", "VP8", "H264"), [](auto& info) { return info.param; });

TEST(Meeting, TheLargestRequestDecidesTheSizeThatIsSent) {
  Meeting meeting({.videoCodec = "VP8"});
  Member& ann = meeting.join("ann", 440, {"camera"});
  Member &bob = joinToWatch(meeting, "bob"), &cy = joinToWatch(meeting, "cy");
  bob.show("ann camera", {.size = {{160, 90}}});
  ASSERT_TRUE(seesWithin(meeting, bob, "ann camera", 1s));
  EXPECT_EQ(latestPicture(meeting, bob, "ann camera").size(), (ZarVideoSize{160, 90}));
  const auto figures = ZarLocalSourceGetSenderStatistics(*ann.local("camera")).value();
  EXPECT_EQ((ZarVideoSize{figures.width, figures.height}), (ZarVideoSize{160, 90}));

  cy.show("ann camera", {.size = {{320, 180}}});
  meeting.run(1s);
  EXPECT_EQ(latestPicture(meeting, bob, "ann camera").size(), test::kPictureSize);
}

TEST(Meeting, APauseReachesTheOthersAndDisturbsNoOtherStream) {
  Meeting meeting({});
  Member &ann = meeting.join("ann"), &bob = meeting.join("bob");
  meeting.run(1s);
  bob.takeEvents();
  bob.takeReceived();
  const auto encoder = ZarLocalSourceGetEncoder(*ann.local("microphone"));

  ZarLocalSourceSetAttribute(*ann.local("camera"), "paused", "true");
  ZarLocalSourceNotifyUpdated(*ann.local("camera"));
  meeting.run(1s);
  EXPECT_THAT(eventsLike(bob, "paused"), ElementsAre("paused ann camera"));
  EXPECT_EQ(ZarLocalSourceGetEncoder(*ann.local("microphone")), encoder);
  const auto sounds = bob.takeReceived()["ann microphone"].sounds;
  EXPECT_EQ(sounds.size(), 50u);
  EXPECT_THAT(sounds, Each(Field(&ZarAudioFrame::interpolated, false)));

  const ZarNameValuePairs others{{"content-semantic", "interactive-video"}};
  ZarLocalSourceSetAttributes(*ann.local("camera"), others);
  ZarLocalSourceNotifyUpdated(*ann.local("camera"));
  EXPECT_EQ(ZarRemoteSourceGetDescription(*bob.remote("ann camera"))->attributes, others);
}

TEST(Meeting, TheLoudestIsReportedOnceHeardFirstAndSelectedFirst) {
  Meeting meeting({});
  Member &ann = meeting.join("ann", 440), &bob = meeting.join("bob", 660), &cy = meeting.join("cy", 880);
  const auto speak = [&](Member& speaker, std::chrono::milliseconds duration) {
    for (Member* member : {&ann, &bob, &cy}) member->volume = member == &speaker ? 1 : 0.01;
    meeting.run(duration);
  };
  ZarRoomSetSelectionLimit(*ann.room, 1);
  ZarRoomGetMembership(*ann.room).showSelected({{0, true}}, false);
  speak(bob, 1500ms);
  EXPECT_THAT(eventsLike(ann, "loudest"), ElementsAre("loudest bob"));
  speak(bob, 3s);
  speak(cy, 400ms);
  speak(bob, 2s);
  EXPECT_THAT(ann.takeEvents(), IsEmpty());
  EXPECT_THAT(namesOf(ann.takeReceived()), ElementsAre("bob camera", "bob microphone", "cy microphone"));

  speak(cy, 1500ms);
  EXPECT_THAT(ann.takeEvents(), UnorderedElementsAre("loudest cy", "selected 1: bob 0> cy >0"));
  ZarRoomSetMaxAudioSources(*ann.room, 1);
  meeting.run(100ms);
  ann.takeReceived();
  meeting.run(1s);
  EXPECT_THAT(namesOf(ann.takeReceived()), ElementsAre("cy camera", "cy microphone"));

  ZarRoomDisableMedia(*ann.room);
  ann.enableMedia();
  speak(cy, 1500ms);
  EXPECT_THAT(eventsLike(ann, "loudest"), ElementsAre("loudest cy")) << "reported again after a restart";
}

TEST(Meeting, EachReceiverGetsItsOwnPayloadNumbersAlsoInsideRed) {
  Meeting meeting({});
  meeting.join("ann", 440, {"microphone"});
  Member& bob = meeting.add("bob");
  std::ranges::reverse(bob.connections[1].description.streams);
  bob.enableMedia();
  meeting.run(1s);
  EXPECT_EQ(ZarCodecGetShownName(*ZarRemoteSourceGetCodec(*bob.remote("ann microphone"))), "OPUS RED");
  EXPECT_NEAR(pitchOf(bob.takeReceived()["ann microphone"]), 440, 10);
}

struct Repairs {
  const char* name;
  bool rtx, fec;
};

class UnderLoss : public TestWithParam<Repairs> {};

TEST_P(UnderLoss, NoPictureStandsStillForASecondAlsoWhereTheNumbersWrap) {
  Meeting meeting({.videoCodec = "VP8", .takesCodec = [](const ZarCodec& codec) {
                     return codec.name == "rtx" ? GetParam().rtx : codec.name != "ulpfec" || GetParam().fec;
                   }});
  Member &ann = meeting.add("ann"), &bob = joinToWatch(meeting, "bob");
  std::weak_ptr<ZarEncoderSink> sink;
  auto& plugIns = ZarUserMediaEndpointGetCodecPlugIns(*ann.endpoint);
  plugIns.setEncoder("VP8", [&, real = plugIns.find("VP8").encoder](auto& codec, bool isShare, auto given) {
    return real(codec, isShare, sink = given);
  });
  ann.enableMedia();
  ann.share("camera");
  bob.show("ann camera");

  // Before the router has seen any, the sender's numbers are used up by packets that its shaper refuses.
  std::optional<std::uint16_t> sequence;
  ann.leg->upward = [&](const ZarRtpPacket& packet) { return !(sequence = packet.header.sequence); };
  ASSERT_TRUE(meeting.runUntil([&] { return sequence.has_value(); }, 2s));
  meeting.run(200ms);
  for (int number = *sequence; number < 65535 - 150; ++number) sink.lock()->send({.dropCategory = 8});
  meeting.run(100ms);

  const auto ssrc = ZarRemoteSourceGetDescription(*bob.remote("ann camera"))->stream().ssrc;
  std::set<std::uint16_t> numbers;
  std::set<std::uint8_t> upRepairTypes;
  std::size_t downRepairs = 0;
  ann.leg->upward = [&](const ZarRtpPacket& packet) {
    if (packet.header.ssrc == 2) upRepairTypes.insert(packet.header.payloadType);
    return true;
  };
  bob.leg->downward = [&](const ZarRtpPacket& packet) {
    if (packet.header.ssrc == ssrc) numbers.insert(packet.header.sequence);
    downRepairs += packet.header.ssrc != ssrc;
    return true;
  };
  ASSERT_TRUE(meeting.runUntil([&] { return bob.countPictures("ann camera") > 0; }, 1s));
  ASSERT_FALSE(numbers.contains(0)) << "the wrap is to come under loss";
  for (auto* link : {&ann.leg->up, &ann.leg->down, &bob.leg->up, &bob.leg->down})
    link->change({.delay = 10ms, .jitter = 8ms, .keepsOrder = false, .loss = 0.05});

  const auto begun = meeting.clock->now();
  meeting.run(20s);
  auto received = bob.takeReceived()["ann camera"];
  received.pictureTimes.push_back(meeting.clock->now());
  auto last = begun;
  for (const auto time : received.pictureTimes) EXPECT_LT((time - std::exchange(last, time)) / 1ms, 1000);
  EXPECT_GT(received.pictures.size(), 400u);
  EXPECT_GE(ann.psnrOf("camera", received.pictures.back()), 28);

  EXPECT_TRUE(numbers.contains(65535) && numbers.contains(0));
  EXPECT_GT(ZarLocalSourceGetSenderStatistics(*ann.local("camera"))->packetsRetransmitted, 0u);
  EXPECT_EQ(downRepairs > 0, GetParam().rtx);
  EXPECT_EQ(upRepairTypes.size(), 0u + GetParam().rtx + GetParam().fec);
}

INSTANTIATE_TEST_SUITE_P(Meeting, UnderLoss,
                         Values(Repairs{"Rtx", true, false}, Repairs{"Plain", false, false},
                                Repairs{"RtxAndFec", true, true}),
                         [](auto& info) { return info.param.name; });

// This viewer's decoder requests no retransmission.
TEST(Meeting, TheRouterAsksForWhatItMissesUntilItComes) {
  Meeting meeting({});
  Member &ann = meeting.join("ann", 440, {"camera"}), &bob = meeting.join("bob", 660, {});
  bob.show("ann camera");
  meeting.run(1s);
  int offered = 0, repairs = 0;
  std::set<std::uint16_t> numbers;
  ann.leg->upward = [&](const ZarRtpPacket& packet) {
    return packet.header.ssrc == 1 ? ++offered != 5 : ++repairs > 2;
  };
  bob.leg->downward = [&](const ZarRtpPacket& packet) { return numbers.insert(packet.header.sequence), true; };
  meeting.run(400ms);
  EXPECT_EQ(numbers.size(), *numbers.rbegin() - *numbers.begin() + 1u);
  meeting.run(1s);
  EXPECT_EQ(repairs, 3);
}

TEST(Meeting, AViewersRepeatedRequestsDoNotFloodItsLine) {
  Meeting meeting({.videoCodec = "VP8"});
  Member &ann = meeting.join("ann", 440, {"camera"}), &bob = joinToWatch(meeting, "bob");
  bob.leg->down.change({.delay = 300ms});
  bob.show("ann camera");
  meeting.run(3s);
  const auto ssrc = ZarRemoteSourceGetDescription(*bob.remote("ann camera"))->stream().ssrc;
  int losing = 1, repairs = 0;
  bob.leg->downward = [&](const ZarRtpPacket& packet) {
    repairs += packet.header.ssrc != ssrc;
    return --losing < 0;
  };
  meeting.run(2s);
  EXPECT_THAT(repairs, AnyOf(1, 2));

  // After an outage it gets one key frame, and no packets that are seconds old.
  const auto keyFrames = [&] { return ZarLocalSourceGetSenderStatistics(*ann.local("camera"))->intraStartsSent; };
  const auto before = keyFrames();
  bob.leg->down.change({.delay = 10ms});
  losing = 500;
  ASSERT_TRUE(meeting.runUntil([&] { return losing < 0; }, 30s));
  meeting.run(3s);
  EXPECT_LT(repairs, 100);
  EXPECT_EQ(keyFrames(), before + 1);

  // With this delay a retransmission would come after the receiver has given up waiting, so there is none.
  bob.leg->down.change({.delay = 700ms});
  meeting.run(10s);
  losing = 1, repairs = 0;
  meeting.run(3s);
  EXPECT_EQ(repairs, 0);
}

/// Asks for a key frame once, and never gets one.
class WaitingDecoder final : public ZarDecoder {
 public:
  explicit WaitingDecoder(std::weak_ptr<ZarDecoderContext> context) : context_(std::move(context)) {}

  void receive(const ZarRtpPacket&) override {
    if (const auto context = std::exchange(context_, {}).lock()) context->sendFir();
  }
  std::size_t nackWindow() const override { return 0; }

 private:
  std::weak_ptr<ZarDecoderContext> context_;
};

TEST(Meeting, AKeyFrameIsAskedForAgainAfterALongSilenceOfItsSource) {
  Meeting meeting({});
  Member &ann = meeting.join("ann", 440, {"camera"}), &bob = meeting.add("bob", 660);
  ZarUserMediaEndpointGetCodecPlugIns(*bob.endpoint).setDecoder("VP8", [](auto&, auto context) {
    return std::make_shared<WaitingDecoder>(context);
  });
  bob.enableMedia();
  bob.show("ann camera");
  const auto requests = [&] { return ZarRemoteSourceGetStatistics(*bob.remote("ann camera"))->intraRequestsSent; };
  meeting.run(2s);
  EXPECT_EQ(requests(), 1u);
  ann.leg->upward = [](auto&) { return false; };
  meeting.run(20s);
  EXPECT_EQ(requests(), 1u);
  ann.leg->upward = nullptr;
  meeting.run(1s);
  EXPECT_EQ(requests(), 2u);
}

struct Bottleneck {
  const char* name;
  bool atSender;
};

class WhenALinkFalls : public TestWithParam<Bottleneck> {};

TEST_P(WhenALinkFalls, TheRateFollowsAndReturnsWhileTheSoundGoesOn) {
  Meeting meeting({});
  Member &ann = meeting.join("ann"), &bob = meeting.join("bob", 660, {});
  bob.show("ann camera");
  auto& link = GetParam().atSender ? ann.leg->up : bob.leg->down;
  const auto sendRate = [&] { return ZarClientMediaSessionGetTotalSendBitRate(ZarRoomGetMediaSession(*ann.room)); };

  link.change({.bitsPerSecond = 2'500'000, .delay = 20ms});
  meeting.run(10s);
  EXPECT_GT(sendRate(), 1'800'000u);

  link.change({.bitsPerSecond = 600'000, .delay = 20ms});
  EXPECT_TRUE(meeting.runUntil([&] { return sendRate() <= 600'000; }, 3s));
  meeting.run(10s);
  const auto overflowed = link.counts().overflowed;
  bob.takeReceived();
  std::uint64_t sum = 0;
  for (int second = 0; second < 20; ++second) {
    meeting.run(1s);
    EXPECT_LT(sendRate(), 850'000u);
    sum += sendRate();
  }
  EXPECT_THAT(sum / 20, AllOf(Gt(420'000u), Lt(620'000u)));
  EXPECT_EQ(link.counts().overflowed, overflowed);
  EXPECT_GT(std::ranges::count(bob.takeReceived()["ann microphone"].sounds, false, &ZarAudioFrame::interpolated), 970);

  link.change({.bitsPerSecond = 2'500'000, .delay = 20ms});
  EXPECT_TRUE(meeting.runUntil([&] { return sendRate() > 1'800'000; }, 30s)) << sendRate();
}

TEST(Meeting, PicturesReturnAfterALineWasTooThinForThem) {
  Meeting meeting({.videoCodec = "VP8"});
  Member &ann = meeting.join("ann"), &bob = joinToWatch(meeting, "bob");
  bob.show("ann camera");
  for (const auto& [kbps, time] : {std::pair(1000, 10s), {150, 20s}, {5000, 20s}}) {
    ann.leg->up.change({.bitsPerSecond = kbps * 1000u, .queueBytes = 250'000, .delay = 20ms});
    meeting.run(time);
  }
  bob.takeReceived();
  meeting.run(10s);
  EXPECT_GT(bob.countPictures("ann camera"), 200u);
}

TEST(Meeting, ACameraDoesNotDelayTheSoundWhereTheLineIsTooThinForBoth) {
  Meeting meeting({.videoCodec = "VP8"});
  Member &ann = meeting.join("ann"), &bob = joinToWatch(meeting, "bob");
  bob.show("ann camera");
  auto& line = ann.leg->up;
  line.change({.bitsPerSecond = 140'000, .queueBytes = 75'000, .delay = 20ms});  // a queue of up to 4.3 s
  meeting.run(60s);
  std::chrono::nanoseconds sum{};
  for (int second = 0; second < 60; ++second) {
    meeting.run(1s);
    sum += line.queueingDelay();
  }
  EXPECT_LT(sum / 60, 1500ms);
}

// As on a Wi-Fi that others use, too.
TEST(Meeting, PicturesGoOnWhereTheDelayIsLongerNowAndThen) {
  constexpr ZarVideoSize kSize{640, 360};
  Meeting meeting({.videoCodec = "VP8"});
  Member &ann = meeting.join("ann", 440, {"microphone"}), &bob = joinToWatch(meeting, "bob");
  const auto camera = ZarRoomCreateLocalSource(
      *ann.room, {.type = ZAR_SOURCETYPE_InteractiveVideo,
                  .name = "ann camera",
                  .constraints = ZarVideoSourceConstraints{.capabilities = std::vector{ZarVideoSourceCapability{
                                                               kSize.width, kSize.height, {{40ms, 40ms}}}}}});
  ZarLocalSourceSetUserData(*camera, camera);
  ZarLocalSourceShare(*camera);
  bob.show("ann camera");
  std::vector<ZarVideoFrame> scene;  // drawn once, since that takes longer than all the rest
  for (int i = 0; i < 100; ++i) scene.push_back(test::media::scene(kSize, i));
  constexpr int kEnd = 120 * 25;
  for (int i = 0; i < kEnd; ++i) {
    if (i == kEnd - 250) bob.takeReceived();
    const bool isSlow = i % 125 >= 117;  // for 0.3 of 5 s
    ann.leg->up.change({.bitsPerSecond = 10'000'000, .queueBytes = 250'000, .delay = isSlow ? 140ms : 20ms});
    ZarVideoFrame picture = scene[i % scene.size()];
    picture.times = {meeting.clock->now().time_since_epoch(), std::chrono::system_clock::now()};
    ZarLocalSourceSendFrame(*camera, picture);
    meeting.run(40ms);
  }
  EXPECT_GT(bob.countPictures("ann camera"), 200u);
}

TEST(Meeting, AMutedPersonsPicturesReturnTooAfterANarrowLine) {
  Meeting meeting({});
  Member &ann = meeting.join("ann"), &bob = meeting.join("bob", 660, {});
  ann.isMuted = true;
  bob.show("ann camera");
  ann.leg->up.change({.bitsPerSecond = 300'000, .delay = 20ms});
  meeting.run(10s);
  ann.leg->up.change({.bitsPerSecond = 2'500'000, .delay = 20ms});
  const auto sendRate = [&] { return ZarClientMediaSessionGetTotalSendBitRate(ZarRoomGetMediaSession(*ann.room)); };
  EXPECT_TRUE(meeting.runUntil([&] { return sendRate() > 1'800'000; }, 60s)) << sendRate();
}

INSTANTIATE_TEST_SUITE_P(Meeting, WhenALinkFalls, Values(Bottleneck{"Up", true}, Bottleneck{"Down", false}),
                         [](auto& info) { return info.param.name; });

/// Small print from this line on.
ZarVideoFrame drawPrint(std::uint32_t line) {
  constexpr std::uint32_t kWidth = 1280, kHeight = 720, kLetterWidth = 8, kRows = 5, kStrokes = 5;
  ZarBufferPool pool;
  const auto page = ZarVideoFrameAllocate(kZarI420, {kWidth, kHeight}, pool).value();
  std::fill_n(page.data(0), kWidth * kHeight * 3 / 2, 128);
  for (std::uint32_t top = 0; top < kHeight; top += 18, ++line) {
    std::mt19937 text(line);
    const auto length = text() % (kWidth / kLetterWidth);
    for (std::uint32_t x = 0; x < length * kLetterWidth; x += kLetterWidth) {
      const std::uint32_t letter = text() % 30 * 0x9E3779B1;  // the first is a space
      for (std::uint32_t stroke = 0; stroke < kRows * kStrokes; ++stroke) {
        if (!(letter >> stroke & 1)) continue;
        const auto at = page.data(0) + (top + stroke / kStrokes * 2) * kWidth + x + stroke % kStrokes;
        at[0] = at[kWidth] = 16;
      }
    }
  }
  return page.frame;
}

struct Presentation {
  const char* name;
  std::uint64_t bitsPerSecond;
  std::uint32_t scrolledLines;  ///< from one picture to the next
  std::size_t leastPictures;
};

class ASharedPage : public TestWithParam<Presentation> {};

TEST_P(ASharedPage, LosesFewPicturesAndDisturbsNeitherCameraNorSound) {
  constexpr auto kInterval = 320ms;
  constexpr std::uint32_t kPages = 5, kPictures = 20;
  Meeting meeting({.videoCodec = "preVP9"});
  Member &ann = meeting.join("ann"), &bob = joinToWatch(meeting, "bob");
  ann.leg->up.change({.bitsPerSecond = GetParam().bitsPerSecond, .delay = 20ms});
  bob.show("ann camera");
  meeting.run(5s);

  const ZarVideoSourceCapability format{1280, 720, {{kInterval, kInterval}}};
  const auto share = ZarRoomCreateLocalSource(
      *ann.room, {.type = ZAR_SOURCETYPE_NoninteractiveVideo,
                  .name = "ann page",
                  .constraints = ZarVideoSourceConstraints{.capabilities = std::vector{format}}});
  ZarLocalSourceSetUserData(*share, share);
  ZarLocalSourceShare(*share);
  bob.show("ann page");
  for (std::uint32_t page = 0; page < kPages; ++page) {
    bob.takeReceived();
    ZarVideoFrame picture = drawPrint(1000 * page);
    for (std::uint32_t i = 0; i < kPictures; ++i) {
      if (GetParam().scrolledLines > 0) picture = drawPrint(1000 * page + i * GetParam().scrolledLines);
      picture.times = {meeting.clock->now().time_since_epoch(), std::chrono::system_clock::now()};
      ZarLocalSourceSendFrame(*share, picture);
      meeting.run(kInterval);
      EXPECT_LT(ann.leg->up.queueingDelay(), 300ms) << "so long the sound waits";
    }
    // The decoders have threads of their own, which a busy machine holds up.
    for (auto last = ~std::size_t{0}; last != bob.countPictures("ann page");) {
      last = bob.countPictures("ann page");
      std::this_thread::sleep_for(100ms);
    }
    auto received = bob.takeReceived();
    const auto& pictures = received["ann page"].pictures;
    ASSERT_GE(pictures.size(), GetParam().leastPictures) << "page " << page;
    if (GetParam().scrolledLines == 0) {
      EXPECT_GE(test::media::psnr(picture, pictures.back()), 29) << "page " << page;
    }
    EXPECT_GT(received["ann camera"].pictures.size(), 100u) << "of 160";
    EXPECT_GT(std::ranges::count(received["ann microphone"].sounds, false, &ZarAudioFrame::interpolated), 310);
  }
}

INSTANTIATE_TEST_SUITE_P(Meeting, ASharedPage,
                         Values(Presentation{"ScrolledOnAFastLine", 5'000'000, 40, 13},
                                Presentation{"TurnedOnAThinLine", 300'000, 0, 9}),
                         [](auto& info) { return info.param.name; });

TEST(Meeting, FramesAreFilledUpOnlyWhileSomethingHoldsTheCameraBack) {
  Meeting meeting({.videoCodec = "VP8"});
  Member &ann = meeting.join("ann"), &bob = joinToWatch(meeting, "bob");
  int filled = 0;
  ann.leg->upward = [&](const ZarRtpPacket& packet) { return filled += test::media::endsInFilling(packet), true; };
  const auto filledIn = [&](std::chrono::seconds time) {
    filled = 0;
    meeting.run(time);
    return filled;
  };
  bob.show("ann camera");
  EXPECT_EQ(filledIn(1s), 0);
  // The encoder could send much larger pictures, so this size uses little of its rate, as a calm scene does.
  ZarLocalSourceGetEncoder(*ann.local("camera"))->setUpPace({.allowed = {{{1920, 1080, 25}, {320, 180, 25}}}});
  EXPECT_EQ(filledIn(40s), 0);

  ZarRoomSetMaxReceiveBandwidth(*bob.room, 2'500'000);
  EXPECT_GT(filledIn(6s), 50);
  EXPECT_EQ(filledIn(20s), 0) << "no filling while the limit stands still";
}

TEST(Meeting, ALimitPausesThePictureButNeverTheSound) {
  Meeting meeting({});
  Member &ann = meeting.join("ann"), &bob = meeting.join("bob", 660, {});
  bob.show("ann camera");
  meeting.run(2s);
  auto& session = ZarRoomGetMediaSession(*ann.room);

  ZarClientMediaSessionSetMaxSendBandwidth(session, 400'000);
  meeting.run(2s);
  EXPECT_THAT(ZarClientMediaSessionGetTotalSendBitRate(session), AllOf(Gt(300'000u), Lt(410'000u)));

  ZarClientMediaSessionSetMaxSendBandwidth(session, 10'000);
  meeting.run(1s);
  bob.takeReceived();
  meeting.run(1s);
  EXPECT_EQ(ZarLocalSourceSendFrame(*ann.local("camera"), ZarVideoFrame{}), ZarSendResult::Paused);
  EXPECT_THAT(namesOf(bob.takeReceived()), ElementsAre("ann microphone"));

  ZarClientMediaSessionSetMaxSendBandwidth(session, 1'000'000);
  EXPECT_TRUE(seesWithin(meeting, bob, "ann camera", 500ms));
  EXPECT_THAT(eventsLike(ann, "bits suffice"), ElementsAre("bits suffice for ann camera"));

  ZarRoomSetMaxReceiveBandwidth(*bob.room, 200'000);
  meeting.run(2s);
  EXPECT_LT(ZarClientMediaSessionGetSendBitRate(session, ZAR_SOURCETYPE_InteractiveVideo), 210'000u);

  ZarLocalSourceSetMaxEncodeBitRate(*ann.local("microphone"), 1000);
  meeting.run(200ms);
  EXPECT_TRUE(seesWithin(meeting, bob, "ann camera", 1s));
  EXPECT_EQ(bob.takeReceived()["ann microphone"].sounds.size(), 50u);
}

TEST(Meeting, ASilentPictureLosesItsDecoderWhileOthersGoOn) {
  Meeting meeting({});
  meeting.join("ann", 440, {"camera", "screen"});
  Member& bob = meeting.join("bob", 660, {});
  for (const char* source : {"ann camera", "ann screen"}) bob.show(source);
  meeting.run(1s);
  ZarRemoteSourceHide(*bob.remote("ann screen"));
  meeting.run(4900ms);
  EXPECT_TRUE(ZarRemoteSourceGetCodec(*bob.remote("ann screen")));
  meeting.run(400ms);
  EXPECT_FALSE(ZarRemoteSourceGetCodec(*bob.remote("ann screen")));
  EXPECT_TRUE(ZarRemoteSourceGetCodec(*bob.remote("ann camera")));

  bob.show("ann screen");
  EXPECT_TRUE(seesWithin(meeting, bob, "ann screen", 1s));
}

TEST(Meeting, AloneARoomLastsButInSilenceItExpires) {
  Meeting meeting({});
  Member& ann = meeting.join("ann", 440, {});
  ann.takeEvents();
  meeting.run(90s);
  EXPECT_THAT(ann.takeEvents(), IsEmpty());

  // Its last packet came up to 8 s ago, and the next one may come as late after a gap of 25 s.
  ann.leg->down.change({.loss = 1});
  meeting.run(29s);
  EXPECT_THAT(ann.takeEvents(), IsEmpty());
  meeting.run(9100ms);
  EXPECT_THAT(ann.takeEvents(), ElementsAre("session expired"));

  // Its last word came up to 5 s ago. In life that may be 15 s before a gap of 25 s, and the next one 5 s after it.
  meeting.signallingAlive = false;
  meeting.run(45s);
  EXPECT_THAT(ann.takeEvents(), IsEmpty());
  meeting.run(10s);
  EXPECT_THAT(ann.takeEvents(), ElementsAre("membership expired"));
}

TEST(Meeting, AGapMayBeginRightAfterTheJoin) {
  Meeting meeting({});
  Member& ann = meeting.join("ann", 440, {});
  meeting.signallingAlive = false;
  ann.takeEvents();
  meeting.run(40s);
  EXPECT_THAT(ann.takeEvents(), IsEmpty());
  meeting.run(10s);
  EXPECT_THAT(ann.takeEvents(), ElementsAre("membership expired"));
}

TEST(Meeting, SourcesThatStaySharedAreSentAgainAfterTheMediaComesBack) {
  Meeting meeting({});
  Member &ann = meeting.join("ann"), &bob = meeting.join("bob", 660, {});
  meeting.run(1s);
  const auto& session = ZarRoomGetMediaSession(*ann.room);
  ASSERT_TRUE(
      meeting.runUntil([&] { return ZarClientMediaSessionGetAvailableSendBandwidth(session).has_value(); }, 5s));
  ASSERT_TRUE(ZarRoomDisableMedia(*ann.room));
  EXPECT_EQ(ZarClientMediaSessionGetAvailableSendBandwidth(session), std::nullopt) << "it belonged to the old path";
  EXPECT_EQ(meeting.network->countOpen(), 6u);
  EXPECT_EQ(ZarLocalSourceSendFrame(*ann.local("camera"), ZarVideoFrame{}), ZarSendResult::NotConnected);

  ASSERT_TRUE(ann.enableMedia());
  bob.show("ann camera");
  bob.takeReceived();
  meeting.run(1s);
  EXPECT_THAT(namesOf(bob.takeReceived()), ElementsAre("ann camera", "ann microphone"));
}

}  // namespace
