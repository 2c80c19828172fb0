#include "src/adjust/adjusterrules.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "tests/kit/logcapture.h"

namespace {

using namespace ovra5::core::conference;
using namespace ovra5::core::conference::adjust;
using namespace ovra5::core::conference::limitter;

std::string text(const types::VideoResolution& r) {
  return std::to_string(r.getWidth()) + "x" + std::to_string(r.getHeight());
}
template <class T>
std::string text(const LimitedValue<T>& v) {
  std::string number;
  if constexpr (std::is_same_v<T, types::VideoResolution>)
    number = text(v.value);
  else
    number = std::to_string(v.value);
  return number + (v.isLimited & limitedBy::Cpu ? "C" : "") + (v.isLimited & limitedBy::ReceiveBitRate ? "B" : "");
}

/// What is applied, with the reasons behind each value: C for the processor load, B for the receive bit rate.
std::string summary(const AdjusterInputs& in, const AdjusterSetting& setting = {}) {
  const auto out = adjustedFor(in, setting);
  return text(out.localCameraVideoQuality.resolution) + "@" + text(out.localCameraVideoQuality.frameRate) + " send " +
         text(out.maxSendBitRateKbps) + " receive " + text(out.maxReceiveBitRateKbps) + " views " +
         text(out.maxViewCounts.maxViewCount) + "/" + text(out.maxViewCounts.maxRemoteCameraViewCount);
}

TEST(AdjusterRules, EveryCombinationOfWishLimitAndCount) {
  using In = AdjusterInputs;
  const struct {
    const char* what;
    void (*change)(In&);
    const char* result;
  } cases[] = {
      {"start values", [](In&) {}, "1920x1080@30 send 10240 receive 10240 views 16/16"},
      {"local view", [](In& i) { i.localCameraViewCount = 1; }, "1920x1080@30 send 10240 receive 10240 views 16/15"},

      // camera quality
      {"each side has its own maximum",
       [](In& i) {
         i.manualMaxLocalCameraResolution.set(1280, 1440);
         i.manualMaxLocalCameraFrameRate = 15;
       },
       "1280x1080@15 send 10240 receive 10240 views 16/16"},
      {"the smaller picture is taken whole",
       [](In& i) {
         i.limitedLocalCameraResolution = {1, {1280, 1440}};
       },
       "1280x1440C@30 send 10240 receive 10240 views 16/16"},
      {"as many pixels are no limit",
       [](In& i) {
         i.manualLocalCameraVideoQuality = {1280, 720, 30};
         i.limitedLocalCameraResolution = {1, {960, 960}};
       },
       "1280x720@30 send 10240 receive 10240 views 16/16"},
      {"pixel counts beyond 32 bits",
       [](In& i) {
         i.manualLocalCameraVideoQuality = {65536, 65537, 30};
         i.manualMaxLocalCameraResolution.set(65536, 65537);
       },
       "1920x1080@30 send 10240 receive 10240 views 16/16"},
      {"limited frame rate",
       [](In& i) {
         i.limitedLocalCameraFrameRate = {1, 20};
       },
       "1920x1080@20C send 10240 receive 10240 views 16/16"},
      {"wish below the limit",
       [](In& i) {
         i.limitedLocalCameraFrameRate = {1, 20};
         i.manualLocalCameraVideoQuality = {640, 360, 20};
       },
       "640x360@20 send 10240 receive 10240 views 16/16"},

      // bit rates
      {"limited send rate",
       [](In& i) {
         i.manualMaxSendBitRateKbps = 2000;
         i.limitedSendBitRateKbps = {1, 1500};
       },
       "1920x1080@30 send 1500C receive 10240 views 16/16"},
      {"an equal limit is none",
       [](In& i) {
         i.manualMaxSendBitRateKbps = 2000;
         i.limitedSendBitRateKbps = {1, 2000};
       },
       "1920x1080@30 send 2000 receive 10240 views 16/16"},
      {"a limit without reason counts all the same",
       [](In& i) {
         i.limitedSendBitRateKbps = {0, 900};
       },
       "1920x1080@30 send 900 receive 10240 views 16/16"},
      {"a share needs its own",
       [](In& i) {
         i.sharingViewCount = 1;
         i.limitedReceiveBitRateKbps = {1, 4250};
       },
       "1920x1080@30 send 10440 receive 4450C views 16/16"},
      {"nothing above the greatest number",
       [](In& i) {
         i.sharingViewCount = 1;
         i.manualMaxSendBitRateKbps = i.limitedSendBitRateKbps.value = 0xFFFFFFFF;
       },
       "1920x1080@30 send 4294967295 receive 10440 views 16/16"},

      // views
      {"by receive rate",
       [](In& i) {
         i.manualMaxReceiveBitRateKbps = 1000;
         i.localCameraViewCount = 1;
       },
       "1920x1080@30 send 10240 receive 1000 views 6B/5B"},
      {"without the share's part",
       [](In& i) {
         i.manualMaxReceiveBitRateKbps = 600;
         i.sharingViewCount = 1;
       },
       "1920x1080@30 send 10440 receive 800 views 3B/3B"},
      {"one view however low the rate",
       [](In& i) {
         i.manualMaxReceiveBitRateKbps = 100;
         i.localCameraViewCount = 1;
       },
       "1920x1080@30 send 10240 receive 100 views 2B/1B"},
      {"both reasons",
       [](In& i) {
         i.manualMaxCameraViewCount = 9;
         i.limitedCameraViewCount = {1, 6};
         i.manualMaxReceiveBitRateKbps = 750;
       },
       "1920x1080@30 send 10240 receive 750 views 4CB/4CB"},
      {"the load lowered the receive rate",
       [](In& i) {
         i.limitedReceiveBitRateKbps = {1, 750};
       },
       "1920x1080@30 send 10240 receive 750C views 4CB/4CB"},
      {"the wish is the lowest",
       [](In& i) {
         i.manualMaxCameraViewCount = 5;
         i.limitedCameraViewCount = {1, 9};
       },
       "1920x1080@30 send 10240 receive 10240 views 5/5"},
      {"no view at all",
       [](In& i) {
         i.manualMaxCameraViewCount = 0;
         i.localCameraViewCount = 1;
       },
       "1920x1080@30 send 10240 receive 10240 views 0/0"},
  };
  for (const auto& c : cases) {
    AdjusterInputs in;
    c.change(in);
    EXPECT_EQ(summary(in), c.result) << c.what;
  }
  AdjusterInputs greedy;
  greedy.manualMaxReceiveBitRateKbps = greedy.limitedReceiveBitRateKbps.value = 0xFFFFFFFF;
  greedy.localCameraViewCount = 1;
  EXPECT_EQ(summary(greedy, {0, 1, 0}), "1920x1080@30 send 10240 receive 4294967295 views 16/15");
}

TEST(AdjusterSetting, AFileCountsAsAWhole) {
  const struct {
    const char* text;
    std::array<std::uint32_t, 3> expected;
  } cases[] = {
      {R"({"audioOnlyBandWidth": 100.9, "remoteParticipantBandWidth": 300, "sharingBandWidth": 0, "more": []} tail)",
       {100, 300, 0}},
      {"", {150, 150, 200}},
      {R"({"audioOnlyBandWidth": 100, "remoteParticipantBandWidth": 300})", {150, 150, 200}},
      {R"({"audioOnlyBandWidth": 100, "remoteParticipantBandWidth": 300, "sharingBandWidth": "200"})", {150, 150, 200}},
      {R"({"audioOnlyBandWidth": 100, "remoteParticipantBandWidth": 0, "sharingBandWidth": 200})", {150, 150, 200}},
      {R"({"audioOnlyBandWidth": -1, "remoteParticipantBandWidth": 300, "sharingBandWidth": 200})", {150, 150, 200}},
      {R"({"audioOnlyBandWidth": 1, "remoteParticipantBandWidth": 3, "sharingBandWidth": 4294967296})",
       {150, 150, 200}},
  };
  for (const auto& c : cases) {
    const test::LogCapture log;
    const test::ScratchFolder folder;
    std::ofstream(folder.path() / "setting.json") << c.text;
    const auto setting = readAdjusterSetting(folder.path() / "setting.json");
    EXPECT_EQ((std::array{setting.audioOnlyBandWidth, setting.remoteParticipantBandWidth, setting.sharingBandWidth}),
              c.expected)
        << c.text;
    EXPECT_EQ(log.lines().size(), c.expected[0] == 150 ? 1u : 0u) << c.text;
  }
}

}  // namespace
