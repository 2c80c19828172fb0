#include "zar/codecs/frameassembler.h"

#include <sstream>

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

constexpr std::uint16_t kFirst = 65533;

/// Frame n has the packets 2n and 2n + 1, in VP8 without picture ids.
ZarRtpPacket packetOf(int number, bool key) {
  const bool first = number % 2 == 0;
  return {{!first, 96, static_cast<std::uint16_t>(kFirst + number), static_cast<std::uint32_t>(number / 2)},
          ZarPayloadConstruct({static_cast<std::uint8_t>(first ? 0x10 : 0), !key})};
}

/// Steps: "4" a packet, "4k" the first of a key frame, "4p" padding, "5n" no marker, "+500" milliseconds, "error" of
/// the decoder.
std::string play(const std::string& steps) {
  ZarFrameAssembler assembler(kZarVp8Payload);
  ZarFrameAssembler::Time now;
  std::string said;
  std::istringstream words(steps);
  for (std::string step; words >> step;) {
    ZarFrameAssembler::Actions actions;
    if (step == "error") {
      actions = assembler.awaitKey();
    } else if (step[0] == '+') {
      actions = assembler.tick(now += std::chrono::milliseconds(std::stoi(step)));
    } else {
      ZarRtpPacket packet = packetOf(std::stoi(step), step.ends_with('k'));
      if (step.ends_with('p')) packet.payload = ZarPayloadConstruct({});
      if (step.ends_with('n')) packet.header.marker = false;
      actions = assembler.add(packet, now);
    }
    const auto number = [](std::uint16_t sequence) {
      return std::to_string(static_cast<std::uint16_t>(sequence - kFirst));
    };
    for (const auto sequence : actions.clear) said += " clear" + number(sequence);
    for (const auto sequence : actions.ask) said += " ask" + number(sequence);
    if (actions.wantsKey) said += *actions.wantsKey ? " fir" : " nofir";
    for (const auto& frame : actions.frames) said += (frame.key ? " K" : " F") + std::to_string(frame.timestamp);
  }
  return said.empty() ? said : said.substr(1);
}

TEST(FrameAssembler, AsksForWhatIsMissingAndGivesOnlyWhatCanBeDecoded) {
  const std::pair<const char*, const char*> cases[] = {
      {"0k 1 2 3 3 2 4 5 +9000", "K0 F1 F2"},
      {"0k 1 4 5 6 3 2 7", "K0 ask2 ask3 clear3 clear2 F1 F2 F3"},
      {"0k 1 3 +999 2", "K0 ask2 clear2 F1"},
      {"0k 1 3 +600 5 +400 2 4 6 7 8k 9 10 11", "K0 ask2 ask4 clear2 clear4 fir nofir K4 F5"},
      {"0k 1 3 4k 5 2", "K0 ask2 clear2 K2"},  // a key frame makes the gap unimportant
      {"0k 1 3 +800 4k 6 +200 5 7", "K0 ask2 ask5 clear2 fir clear5 nofir K2 F3"},
      {"2 3 4 5 6k 8 7 9", "fir ask7 clear7 nofir K3 F4"},
      {"3 0k 1 2", "fir ask1 ask2 clear1 nofir K0 clear2 F1"},
      {"0k 1 2 +999 +1", "K0 fir"},  // the end of the last frame never comes
      {"0k 1 2 3n 4 5", "K0 fir"},   // a pause that began in the middle of a frame
      {"0k 1 2p 3p 4 5 6p +9000", "K0 F2"},
      {"0k 1 2 3 error 4 5 6k 7", "K0 F1 fir nofir K3"},
      {"0k 1 3 2000 2001 2002k 2003", "K0 ask2 clear2 fir nofir K1001"},
      {"0k 1 200 201 202k 203", "K0 fir nofir K101"},
      {"3000k 3001 10 3002 3003 20 21 22k 23", "K1500 F1501 fir nofir K11"},  // a straggler, then a new beginning
  };
  for (const auto& [steps, said] : cases) EXPECT_EQ(play(steps), said) << steps;
}

TEST(FrameAssembler, AsksForTheKeyFrameThatAStreamWithParametersBeganWithout) {
  ZarFrameAssembler assembler(kZarH264Payload);
  // Two units in one packet: sequence parameters, and a slice that refers to earlier pictures.
  const ZarPayload payload = ZarPayloadConstruct({24, 0, 1, 0x67, 0, 1, 0x41});
  EXPECT_EQ(assembler.add({{.marker = true, .sequence = 7}, payload}, {}).wantsKey, true);
}

TEST(FrameAssembler, HoldsLittleOfAStreamThatNeverCompletesAFrame) {
  for (const auto& [stride, size] : {std::pair(1, 10), {1, 60'000}, {3, 1000}}) {
    ZarFrameAssembler assembler(kZarVp8Payload);
    const ZarPayload payload = ZarPayloadConstruct(ZarBytes(size, 0x10));
    std::size_t standing = 0;
    for (int i = 0; i < 20'000; ++i) {
      const auto actions = assembler.add({{.sequence = static_cast<std::uint16_t>(i * stride)}, payload}, {});
      standing += actions.ask.size() - actions.clear.size();
      ASSERT_LE(standing, 128u);
      ASSERT_LE(payload.use_count(), std::min(4100, (8 << 20) / size + 2));
    }
  }
}

}  // namespace
