#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <set>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/bytes/bigendian.h"
#include "platform/codecs/h264syntax.h"
#include "platform/codecs/videocodec.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "tests/zar/codecs/media.h"
#include "zar/codecs/shells.h"
#include "zar/rtp/fec.h"
#include "zar/rtp/rtx.h"

using namespace std::chrono_literals;
using namespace test::media;
using testing::ElementsAre;

namespace {

constexpr ZarVideoSize kSmall{320, 180};

class Video : public testing::TestWithParam<std::string> {
 protected:
  /// One frame's time passes before each.
  std::vector<Sender::Sent> encode(const ZarVideoFrame& frame) {
    clock->advance(34ms);
    EXPECT_TRUE(ends.encoder->encode(frame));
    return ends.sender->take();
  }
  std::vector<Sender::Sent> next(ZarVideoSize size = kSmall) { return encode(scene(size, index++)); }

  void deliver(const std::vector<Sender::Sent>& packets) {
    for (const auto& sent : packets) ends.decoder->receive(sent.rtp);
  }

  /// Nothing when the encoder has left the frame out.
  std::optional<ZarVideoFrame> carry(const std::vector<Sender::Sent>& packets) {
    const std::size_t before = received().pictures.size();
    deliver(packets);
    if (packets.empty() || !test::waitFor([&] { return received().pictures.size() > before; })) return std::nullopt;
    return received().pictures.back();
  }

  static bool isKey(const std::vector<Sender::Sent>& packets) {
    return !packets.empty() && packets[0].encoded.intraStart;
  }
  Receiver::Received received() const { return ends.receiver->received(); }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  Ends ends{codecNamed(GetParam()), clock};
  int index = 0;
};

std::string nameOf(const testing::TestParamInfo<std::string>& info) {
  return info.param == "H264-SVC" ? "H264SVC" : info.param;
}
INSTANTIATE_TEST_SUITE_P(, Video, testing::Values("preVP9", "H264-SVC", "VP8", "H264"), nameOf);

// For what the shell does alike for every codec.
class VideoShell : public Video {};
INSTANTIATE_TEST_SUITE_P(, VideoShell, testing::Values("VP8"), nameOf);

TEST_P(Video, CarriesAMovingPictureAtTheTargetRate) {
  constexpr int kSettling = 30, kMeasured = 60;
  ends.encoder->setTargetBitRate(1'500'000);
  double bytes = 0, decibels = 0;
  int shown = 0;
  for (int i = 0; i < kSettling + kMeasured; ++i) {
    const ZarVideoFrame frame = scene({1280, 720}, i);
    const auto packets = encode(frame);
    const auto picture = carry(packets);
    for (const auto& sent : packets) ASSERT_LE(sent.rtp.bytes().size(), kZarLargestPayload);
    if (i < kSettling || !picture) continue;
    ASSERT_EQ(indexOf(*picture), i);
    for (const auto& sent : packets) bytes += ZarRtpPacketSize(sent.rtp) + 28;
    decibels += psnr(frame, *picture);
    ++shown;
  }
  std::printf("%s: %.0f kbit/s, %.1f dB, %d frames, quality %u\n", GetParam().c_str(),
              bytes * 8 * 30 / kMeasured / 1000, decibels / shown, shown, ends.encoder->state().quality);
  EXPECT_GE(shown, kMeasured * 9 / 10);
  EXPECT_GE(decibels / shown, 30);
  EXPECT_NEAR(bytes * 8 * 30 / kMeasured, 1'500'000, 225'000);
  EXPECT_EQ(received().firs, 0);
}

TEST_P(Video, FollowsALowerTargetAndALowerFrameRate) {
  constexpr ZarVideoSize kSize{640, 360};
  for (int i = 0; i < 15; ++i) next(kSize);
  ends.encoder->setTargetBitRate(250'000);
  ends.encoder->setShowRequest({.frameRate = 15});
  for (int i = 0; i < 90; ++i) next(kSize);
  double bytes = 0;
  int frames = 0;
  for (int i = 0; i < 120; ++i) {
    for (const auto& sent : next(kSize)) {
      bytes += ZarRtpPacketSize(sent.rtp) + 28;
      frames += sent.encoded.marker;
    }
  }
  EXPECT_NEAR(bytes * 8 / 4, 250'000, 37'500);
  EXPECT_THAT(frames, testing::AllOf(testing::Ge(54), testing::Le(60)));
}

TEST_P(Video, TakesOddSizesAndOtherFormatsAndChangesInMidStream) {
  const bool isH264 = GetParam().starts_with("H264");
  ZarBufferPool pool;
  for (const ZarVideoSize size : {ZarVideoSize{321, 181}, {160, 90}, {479, 270}, {321, 181}}) {
    for (int i = 0; i < 3; ++i) {
      const ZarVideoFrame frame = scene(size, index++);
      const auto packets = encode(size.width == 160 ? ZarVideoFrameToBGRA(frame, pool).value() : frame);
      EXPECT_EQ(isKey(packets), i == 0);
      const auto picture = carry(packets);
      if (packets.empty() && i > 0) continue;
      ASSERT_TRUE(picture);
      EXPECT_EQ(picture->size(), isH264 ? (ZarVideoSize{size.width & ~1u, size.height & ~1u}) : size);
      EXPECT_GE(psnr(frame, *picture), 26);
    }
  }
  EXPECT_TRUE(carry(next({3, 5})));
  EXPECT_EQ(carry(next({4200, 64})).value().size(), (ZarVideoSize{2100, 32}));
}

TEST_P(Video, CarriesAShareOnSeveralThreads) {
  Ends share(codecNamed(GetParam()), clock, true);
  share.encoder->configure({.operatingMode = ZarVideoOperatingMode{ZarVideoOperatingModeLevel::High}, .threads = 2});
  ZarVideoFrame frame = scene({640, 360}, 0);
  for (int i = 0; i < 20; ++i, frame.times.elapsed += 200ms) ASSERT_TRUE(share.encoder->encode(frame));
  std::size_t frames = 0;
  for (const auto& sent : share.sender->take()) {
    share.decoder->receive(sent.rtp);
    frames += sent.encoded.marker;
  }
  ASSERT_TRUE(test::waitFor([&] { return share.receiver->received().pictures.size() == frames; }));
  EXPECT_GE(psnr(frame, share.receiver->received().pictures.back()), 33);
  EXPECT_GE(share.encoder->state().quality, 3u);
}

// Every picture that is shown must be the very one that a decoder without loss has shown.
TEST_P(Video, NeverShowsADamagedPictureAndRecoversByRtxFecOrAKeyFrame) {
  enum class Repair { Rtx, Fec, None };
  for (const Repair repair : {Repair::Rtx, Repair::Fec, Repair::None}) {
    SCOPED_TRACE(static_cast<int>(repair));
    Ends clean(codecNamed(GetParam()), clock), lossy(codecNamed(GetParam()), clock);
    std::mt19937 random(7);
    std::map<std::uint16_t, ZarRtpPacket> cache;
    std::set<std::uint16_t> withheld;
    std::optional<ZarRtpPacket> overtaken;
    ZarFecEncoder protector;
    ZarFecDecoder restorer;
    std::size_t frames = 0;
    const auto arrive = [&](const ZarRtpPacket& packet) {
      lossy.decoder->receive(packet);
      for (const auto& restored : restorer.addMedia(packet)) lossy.decoder->receive(restored);
    };

    constexpr int kFrames = 100;
    for (int i = 0; i < kFrames; ++i) {
      clock->advance(34ms);
      if (lossy.receiver->received().firStands) clean.encoder->requestIntra();
      if (repair == Repair::Rtx) {
        for (const std::uint16_t sequence : lossy.receiver->received().pending) {
          const auto [number, payload] = ZarRtxUnwrap(ZarRtxWrap(cache.at(sequence))).value();
          ASSERT_EQ(number, sequence);
          arrive({cache.at(sequence).header, payload});
        }
      }
      ASSERT_TRUE(clean.encoder->encode(scene({480, 270}, i)));
      const bool rough = i > 0 && i < kFrames - 40;
      bool groupHasLoss = false;
      for (const auto& [encoded, packet] : clean.sender->take()) {
        frames += encoded.marker;
        clean.decoder->receive(packet);
        cache[packet.header.sequence] = packet;
        const auto fate = rough ? random() % 10 : 9;
        if (fate == 0 && !std::exchange(groupHasLoss, true)) {
          withheld.insert(packet.header.sequence);
        } else if (fate == 1 && !overtaken) {
          withheld.insert(packet.header.sequence);
          overtaken = packet;
        } else {
          arrive(packet);
          if (fate == 2) arrive(packet);
          if (overtaken) arrive(*std::exchange(overtaken, std::nullopt));
        }
        for (const auto& fec : protector.add(packet, 4)) {
          groupHasLoss = false;
          if (repair != Repair::Fec) continue;
          for (const auto& restored : restorer.addFec({{}, fec->write()})) lossy.decoder->receive(restored);
        }
      }
      ASSERT_TRUE(test::waitFor([&] { return clean.receiver->received().pictures.size() == frames; }));
      // The clock mustn't run away from it on a busy machine: a decoder that is late asks for a key frame too.
      ASSERT_TRUE(test::waitFor([&] {
        const auto got = lossy.receiver->received();
        const int shown = got.pictures.empty() ? 0 : indexOf(got.pictures.back());
        return got.firStands || !got.pending.empty() || shown > i - 10;
      }));
    }

    const auto reference = clean.receiver->received().pictures;
    ASSERT_TRUE(test::waitFor([&] {
      const auto pictures = lossy.receiver->received().pictures;
      return !pictures.empty() && indexOf(pictures.back()) == indexOf(reference.back());
    }));
    const Receiver::Received got = lossy.receiver->received();
    for (const ZarVideoFrame& picture : got.pictures) {
      const auto original = std::ranges::find(reference, indexOf(picture), indexOf);
      ASSERT_NE(original, reference.end());
      ASSERT_GT(psnr(*original, picture), 100) << indexOf(picture);
    }
    ASSERT_GT(withheld.size(), 5u);
    EXPECT_EQ(std::set(got.asked.begin(), got.asked.end()).size(), got.asked.size());
    EXPECT_THAT(got.asked, testing::IsSubsetOf(withheld));
    EXPECT_TRUE(got.pending.empty());
    EXPECT_FALSE(got.firStands);
    EXPECT_EQ(got.firs > 0, repair == Repair::None);
    EXPECT_EQ(got.pictures.size() == reference.size(), repair != Repair::None);
  }
}

TEST_P(Video, AsksForAKeyFrameWhenAPauseWasClosedOrAFrameIsBroken) {
  ASSERT_TRUE(carry(next()));
  for (int i = 0; i < 20; ++i) carry(next());

  // As a router does it: what it didn't forward leaves no gap in the numbers.
  std::uint16_t skipped = 0;
  for (int i = 0; i < 3; ++i) skipped += next().size();
  const auto shifted = [&] {
    auto packets = next();
    for (auto& sent : packets) sent.rtp.header.sequence -= skipped;
    return packets;
  };
  const auto recovers = [&] {
    ASSERT_TRUE(test::waitFor([&] { return received().firStands; }));
    const std::size_t before = received().pictures.size();
    deliver(shifted());
    clock->advance(500ms);
    ends.encoder->requestIntra();
    const auto picture = carry(shifted());
    ASSERT_TRUE(picture);
    EXPECT_EQ(indexOf(*picture), index - 1);
    EXPECT_EQ(received().pictures.size(), before + 1);
    EXPECT_FALSE(received().firStands);
  };
  deliver(shifted());
  recovers();

  ends.encoder->reset();
  auto broken = shifted();
  ZarBytes head(*broken[0].rtp.payload);
  std::fill(head.begin() + (GetParam() == "preVP9" ? 9 : 5), head.end(), 0);
  broken[0].rtp.payload = ZarPayloadConstruct(head);
  deliver(broken);
  recovers();
}

TEST_P(VideoShell, MarksPacketsForCacheShaperAndProtection) {
  ZarVideoFrame first = scene(kSmall, 10);
  first.times.timestamp = std::chrono::system_clock::time_point(123s);
  const auto key = encode(first);
  ASSERT_GT(key.size(), 1u);
  for (std::size_t i = 0; i < key.size(); ++i) {
    const ZarEncodedPacket& packet = key[i].encoded;
    EXPECT_TRUE(packet.intra && packet.cacheable && !packet.protect);
    EXPECT_EQ(std::tuple(packet.intraStart, packet.firstOfFrame, packet.marker),
              std::tuple(i == 0, i == 0, i + 1 == key.size()));
    EXPECT_EQ(packet.dropCategory + packet.packetClass, 0);
    EXPECT_EQ(packet.captured, first.times.timestamp);
  }
  ends.encoder->setLoss(5);
  const ZarEncodedPacket later = encode(scene(kSmall, 13)).at(0).encoded;
  EXPECT_EQ(later.timestampStep, 9000u);
  EXPECT_TRUE(!later.intra && later.protect && later.fecGroup > 0);
  EXPECT_EQ(std::tuple(later.dropCategory, later.packetClass), std::tuple(1, 1));
  EXPECT_FALSE(ends.encoder->encode(tone(440, {}, 0)));
}

TEST_P(VideoShell, SpacesKeyFramesAndRepeatsAStillPicture) {
  std::vector<int> keys;
  for (int i = 0; i < 40; ++i) {
    ends.encoder->requestIntra();
    if (isKey(next())) keys.push_back(i);
  }
  EXPECT_THAT(keys, ElementsAre(0, 15, 30));

  clock->advance(499ms);
  EXPECT_TRUE(ends.sender->take().empty());
  clock->advance(1ms);
  std::vector<Sender::Sent> repeated;
  ASSERT_TRUE(test::waitFor([&] {
    std::ranges::move(ends.sender->take(), std::back_inserter(repeated));
    return !repeated.empty() && repeated.back().encoded.marker;
  }));
  EXPECT_TRUE(isKey(repeated));
  EXPECT_EQ(repeated[0].encoded.timestampStep, 45000u);
  EXPECT_GE(psnr(scene(kSmall, 39), carry(repeated).value()), 28);

  index += 15;
  EXPECT_FALSE(isKey(next()));
  ends.encoder->reset();
  EXPECT_TRUE(isKey(next()));
}

TEST_P(VideoShell, ObeysShowRequestAndCongestion) {
  ends.encoder->setShowRequest({.size = {{300, 150}}, .bandwidth = 200'000});
  EXPECT_EQ(carry(next({1280, 720})).value().size(), kSmall);
  EXPECT_EQ(ends.encoder->state().preferred, 200'000u);
  ends.encoder->setCongested(true);
  EXPECT_TRUE(next({1280, 720}).empty());
  ends.encoder->setCongested(false);
  EXPECT_TRUE(carry(next({1280, 720})));
}

TEST_P(Video, ACalmPictureThatIsHeldBackFillsItsRateWhileThatMoves) {
  ends.encoder->setUpPace({.allowed = {{{1280, 720, 30}, {320, 180, 30}}}});
  const auto rateOfASecond = [&] {
    double bits = 0;
    for (int i = 0; i < 30; ++i) {
      ZarVideoFrame frame = scene(kSmall, 0);
      frame.times = scene(kSmall, index++).times;
      const auto packets = encode(frame);
      for (const auto& sent : packets) bits += 8 * (sent.rtp.bytes().size() + 56);
      EXPECT_GE(psnr(frame, carry(packets).value()), 30);
    }
    return bits;
  };
  ends.encoder->setTargetBitRate(1'000'000);
  EXPECT_NEAR(rateOfASecond(), 1'000'000, 100'000);
  clock->advance(5s);
  EXPECT_LT(rateOfASecond(), 300'000) << "no filling once the target rate stands still";
  clock->advance(23s);
  EXPECT_NEAR(rateOfASecond(), 1'000'000, 100'000) << "the filling is tried again after half a minute";
  clock->advance(5s);
  ends.encoder->setTargetBitRate(1'200'000);
  EXPECT_NEAR(rateOfASecond(), 1'200'000, 100'000);
  ends.encoder->setTargetBitRate(ends.encoder->state().preferred);
  EXPECT_LT(rateOfASecond(), 300'000) << "no filling at the preferred rate, which is no limit";
}

TEST_P(VideoShell, DrivesPaceAndLeavesItRoomToStepUp) {
  std::vector<ZarPaceUpdateInfo> updates;
  ends.encoder->setShowRequest({.minBandwidth = 50'000});
  ends.encoder->setUpPace({.callback =
                               [&](const ZarPaceUpdateInfo& update) {
                                 if (update.resolutionChange) updates.push_back(update);
                                 ends.encoder->configure({.minBitRate = 60'000});
                               },
                           .current = {{640, 360, 30}},
                           .allowed = {{{640, 360, 30}, {320, 180, 30}}}});
  ends.encoder->configure({.format = {{320, 180, 33'333'333ns}}});
  const std::uint32_t preferred = ends.encoder->state().preferred;
  EXPECT_EQ(preferred, ends.encoder->estimateKbps(640, 360, 30) * 1200);
  ends.encoder->setTargetBitRate(preferred);
  EXPECT_EQ(ends.encoder->state().current, preferred) << "or the estimate of the bandwidth would stay where it is";
  ends.encoder->setShowRequest({.size = {{320, 180}}, .minBandwidth = 50'000});
  EXPECT_EQ(ends.encoder->state().current, ends.encoder->estimateKbps(320, 180, 30) * 1200);
  const auto run = [&](int seconds) {
    for (int i = 0; i < seconds; ++i) {
      clock->advance(1s);
      next();
    }
  };
  run(6);
  ASSERT_FALSE(updates.empty());
  EXPECT_EQ(std::tuple(updates[0].fromWidth, updates[0].width), std::tuple(320u, 640u));
  EXPECT_EQ(ends.encoder->state().minimum, 60'000u);

  ends.encoder->setTargetBitRate(ends.encoder->estimateKbps(640, 360, 30) * 700);
  run(60);
  updates.clear();
  run(6);
  EXPECT_FALSE(updates.empty()) << "a poor receiver gains nothing by a smaller picture, which has one layer as well";
}

TEST_P(VideoShell, TakesWishesFromAnyThreadAndLetsTheDecoderGoFromItsOwn) {
  const auto wish = [encoder = ends.encoder.get()] {
    encoder->requestIntra();
    encoder->setTargetBitRate(encoder->state().preferred);
    encoder->setShowRequest({});
    encoder->setLoss(20);
  };
  ends.sender->onSend = wish;
  std::jthread other([&](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(1ms)) {
      wish();
      clock->advance(300ms);
    }
  });

  for (int i = 0; i < 20; ++i) ASSERT_TRUE(ends.encoder->encode(scene(kSmall, i)));
  std::atomic<bool> fed = false, dropped = false;
  ends.receiver->onFrame = [&] {
    test::waitFor([&] { return fed.load(); });
    ends.decoder.reset();
    dropped = true;
  };
  deliver(ends.sender->take());
  fed = true;
  ASSERT_TRUE(test::waitFor([&] { return dropped && received().pictures.size() == 1; }));
  ends.encoder->setCongested(true);
  ends.encoder->encode(scene(kSmall, 20));  // returns when no picture is being repeated
}

/// Takes as long as the test says, on its clock, and leaves every frame out.
class SlowCompressor final : public ZarPictureCompressor {
 public:
  static std::unique_ptr<ZarPictureCompressor> construct(const Setup& setup, const Rate&) {
    return std::make_unique<SlowCompressor>(setup.size);
  }
  explicit SlowCompressor(ZarVideoSize size) : pixels_(size.width * size.height) {}

  bool setRate(const Rate&) override { return true; }
  unsigned threads() const override { return 1; }
  std::optional<Output> compress(const ZarVideoFrame&, std::chrono::microseconds, bool) override {
    clock->advance(std::chrono::round<std::chrono::milliseconds>(pixels_ * timePerPixel));
    return Output{};
  }

  static inline std::shared_ptr<test::ManualClock> clock;
  static inline std::chrono::nanoseconds timePerPixel;

 private:
  const unsigned pixels_;
};

TEST(VideoEncoder, AsksForASmallerPictureWhileItCannotKeepUp) {
  constexpr std::array<ZarVideoSize, 4> kSizes{{{640, 360}, {480, 270}, {320, 180}, {160, 90}}};
  static constexpr ZarVideoCodecRow kSlow{
      "slow", nullptr, &kZarVp8Payload, {.pixelsPerThread = 640 * 360 / 2}, SlowCompressor::construct, nullptr};
  const auto clock = SlowCompressor::clock = std::make_shared<test::ManualClock>();
  const auto encoder = ZarVideoEncoderConstruct(kSlow, codecNamed("VP8"), false, std::make_shared<Sender>(), clock);
  ZarVideoSize size = kSizes[0];
  int changes = 0;
  const auto configure = [&] { encoder->configure({.format = {{size.width, size.height, 33'333'333ns}}}); };
  configure();
  std::vector<ZarPaceOperatingPoint> allowed;
  for (const auto& [width, height] : kSizes) allowed.push_back({width, height, 30});
  encoder->setUpPace({.callback =
                          [&](const ZarPaceUpdateInfo& update) {
                            changes += update.resolutionChange;
                            if (update.resolutionChange) size = {update.width, update.height};
                            configure();
                          },
                      .current = allowed[0],
                      .allowed = allowed});
  encoder->setTargetBitRate(encoder->state().preferred);

  auto due = clock->now();
  ZarVideoFrame frame = scene(size, 0);
  const auto sizeAfter = [&](std::chrono::seconds time, std::chrono::nanoseconds timePerPixel,
                             const ZarShowRequest& request = {}) {
    encoder->setShowRequest(request);
    SlowCompressor::timePerPixel = timePerPixel;
    for (int i = 0; i < 30 * time.count(); ++i) {
      if (frame.size() != size) frame = scene(size, 0);
      frame.times.elapsed = clock->now().time_since_epoch();
      EXPECT_TRUE(encoder->encode(frame));
      due = std::max(due + 33ms, clock->now());
      clock->advance((due - clock->now()) / 1ms * 1ms);
    }
    return size;
  };
  EXPECT_EQ(sizeAfter(20s, 100ns), kSizes[0]) << "23 ms of 33";
  EXPECT_EQ(sizeAfter(15s, 200ns), kSizes[1]) << "46 ms";
  EXPECT_EQ(sizeAfter(60s, 150ns), kSizes[1]) << "19 ms, and it would be 35";
  EXPECT_EQ(sizeAfter(60s, 110ns), kSizes[0]) << "14 ms, and now 25";

  const ZarShowRequest small{.size = {{320, 180}}};
  EXPECT_EQ(sizeAfter(20s, 500ns, small), kSizes[0]) << "halved, 29 ms";
  EXPECT_EQ(sizeAfter(15s, 700ns, small), kSizes[3]) << "the next smaller frames would be encoded as they are";
  EXPECT_EQ(sizeAfter(99s, 20ns, small), kSizes[2]) << "all that is wanted";
  EXPECT_EQ(sizeAfter(99s, 20ns), kSizes[0]);

  // The encoder expects a second thread to help, which it doesn't.
  encoder->configure({.threads = 2});
  changes = 0;
  sizeAfter(300s, 140ns);
  EXPECT_GT(changes, 2);
  EXPECT_LT(changes, 15) << "each time it takes longer to try again";
}

std::set<std::filesystem::path> runningThreads() {
  return {std::filesystem::directory_iterator("/proc/self/task"), {}};
}

TEST(Compressor, Vp9TakesMoreThreadsOnlyWhileItFallsBehind) {
  std::thread([] {}).join();  // some tools start a thread of their own with a program's first
  constexpr ZarVideoSize kSize{1280, 720};
  const auto threadsAt = [&](std::uint32_t framesPerSecond) {
    constexpr std::uint32_t kBitsPerFrame = 200'000;
    const auto before = runningThreads();
    const auto compressor = ZarVp9Compressor(
        {.size = kSize, .threads = 3}, {framesPerSecond * kBitsPerFrame, 150, static_cast<double>(framesPerSecond)});
    const auto decompressor = ZarVp9Decompressor();
    for (int i = 0; i < 12; ++i) {
      const auto frame = scene(kSize, i);
      const auto output = compressor->compress(frame, i * 33ms, false).value();
      EXPECT_EQ(output.key, i == 0);
      EXPECT_GE(psnr(frame, decompressor->decompress(output.bytes).picture.value()), 30);
    }
    auto own = runningThreads();
    std::erase_if(own, [&](const auto& thread) { return before.contains(thread); });
    EXPECT_EQ(own.size(), compressor->threads() - 1);
    return own.size();
  };
  EXPECT_EQ(threadsAt(1), 0u);
  EXPECT_EQ(threadsAt(2000), 2u) << "beside the caller's";
}

TEST(Decompressor, RefusesAFrameThatHoldsMoreThanOnePicture) {
  for (const auto& [compressor, decompressor] :
       {std::pair(&ZarH264Compressor, &ZarH264Decompressor), {&ZarVp9Compressor, &ZarVp9Decompressor}}) {
    const auto sender = compressor({.size = kSmall, .threads = 2}, {1'000'000, 100, 30});
    const auto take = [&](int time) {
      const auto bytes = sender->compress(scene(kSmall, 0), time * 33ms, time == 0).value().bytes;
      return ZarBytes(bytes.begin(), bytes.end());
    };
    const auto isSound = [&, key = take(0), receiver = decompressor()](const ZarBytes& frame) {
      return receiver->decompress(key).sound && receiver->decompress(frame).sound;
    };
    const ZarBytes next = take(1);
    EXPECT_TRUE(isSound(next));
    ZarBytes several = next;
    for (int time = 2; time < 20; ++time) std::ranges::copy(take(time), std::back_inserter(several));
    EXPECT_FALSE(isSound(several));

    // A frame that repeats its second slice a hundred times.
    const auto slices = ZarH264SplitUnits(next);
    if (compressor != &ZarH264Compressor) continue;
    ASSERT_EQ(slices.size(), 2u);
    ZarBytes repeated = next;
    for (int i = 0; i < 100; ++i) ZarByteWriter(repeated).u32(1).append(slices[1]);
    EXPECT_FALSE(isSound(repeated));
  }
}

TEST_P(VideoShell, TheDecodersLogTellsHowFastTheStreamsClockRuns) {
  std::string last;
  auto log = ZarLogConsumerConstruct("none debug@ZarCodec", [&](auto& line) { last = line.message; });
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(carry(next()));
  log.reset();
  EXPECT_THAT(last, testing::EndsWith("runs at 88235 Hz")) << "a frame of 3,000 ticks comes every 34 ms";
}

TEST_P(VideoShell, RetiresWithoutWaitingForTheFrameThatItDelivers) {
  std::atomic<bool> delivering = false, held = true;
  ends.receiver->onFrame = [&] {
    delivering = true;
    test::waitFor([&] { return !held; }, 60s);
  };
  deliver(next({64, 48}));
  ASSERT_TRUE(test::waitFor([&] { return delivering.load(); }));
  const std::weak_ptr<ZarDecoder> retired = ends.decoder;
  const auto begun = std::chrono::steady_clock::now();
  ends.decoder->retire(ends.decoder);
  deliver(next({64, 48}));
  ends.decoder.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 1s);
  EXPECT_FALSE(retired.expired());
  held = false;
  EXPECT_TRUE(test::waitFor([&] { return retired.expired(); }));
  EXPECT_EQ(received().pictures.size(), 1u);
}

TEST_P(VideoShell, AsksForAnotherKeyFrameWhenOneComesTooLateForASlowDecoder) {
  std::atomic<bool> delivering = false, held = true;
  ends.receiver->onFrame = [&] {
    delivering = true;
    test::waitFor([&] { return !held; }, 60s);
  };
  deliver(next({64, 48}));
  ASSERT_TRUE(test::waitFor([&] { return delivering.load(); }));
  for (int i = 0; i < 12; ++i) deliver(next({64, 48}));
  next({64, 48});  // is lost
  for (int i = 0; i < 35; ++i) deliver(next({64, 48}));
  ASSERT_TRUE(test::waitFor([&] { return received().firStands; }));
  ends.encoder->requestIntra();
  const auto key = next({64, 48});
  for (int i = 0; i < 5; ++i) deliver(next({64, 48}));
  deliver(key);
  EXPECT_TRUE(received().firStands) << "with those behind it, too many wait";
  held = false;
  ends.decoder.reset();
}

TEST_P(VideoShell, AsksForAKeyFrameWhenTheDecoderFallsBehind) {
  for (const bool keyComes : {true, false}) {
    std::atomic<bool> delivering = false, held = true;
    ends.receiver->onFrame = [&] {
      delivering = true;
      test::waitFor([&] { return !held; }, 60s);
    };
    const std::size_t before = received().pictures.size();
    deliver(next({64, 48}));
    ASSERT_TRUE(test::waitFor([&] { return delivering.load(); }));
    for (int i = 0; i < 28; ++i) deliver(next({64, 48}));
    EXPECT_FALSE(received().firStands);
    for (int i = 0; i < 3; ++i) deliver(next({64, 48}));
    EXPECT_TRUE(received().firStands) << "after a second";
    if (keyComes) {
      ends.encoder->requestIntra();
      deliver(next({64, 48}));
    }
    for (int i = 0; i < 20; ++i) deliver(next({64, 48}));
    EXPECT_EQ(received().firStands, !keyComes);
    held = false;
    const std::size_t shown = keyComes ? 1 + 21 : 1 + 31 + 20;
    EXPECT_TRUE(test::waitFor([&] { return received().pictures.size() == before + shown; }))
        << "a key frame takes the place of what waited; without one nothing is left out";
    EXPECT_EQ(indexOf(received().pictures.back()), index - 1);
    ends.receiver->onFrame = nullptr;
  }

  // Frames that were shown no longer count against the limit.
  for (int i = 0; i < 3; ++i) {
    auto large = next({64, 48});
    ZarBytes bytes(*large.back().rtp.payload);
    bytes.resize(6 << 20);
    large.back().rtp.payload = ZarPayloadConstruct(std::move(bytes));
    EXPECT_TRUE(carry(large));
  }
  ends.decoder.reset();
}

}  // namespace
