#include "src/adjust/adjusterrules.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include <boost/make_shared.hpp>

#include "src/adjust/ktclientadjuster.h"
#include "tests/kit/logcapture.h"

namespace {

using namespace ovra5::core::conference;
using namespace ovra5::core::conference::adjust;
using std::to_string;

/// Keeps what is in force.
struct Engine final : IKtClientAdjustable, IKtClientAlarmable {
  explicit Engine(const AdjusterInputs& in)
      : local(in.localCameraViewCount), remote(in.remoteCameraCount), sharing(in.sharingViewCount) {}

  bool changeLocalCameraVideoQuality(unsigned width, unsigned height, unsigned frameRate) override {
    camera = to_string(width) + "x" + to_string(height) + "@" + to_string(frameRate);
    return true;
  }
  bool changeMaxSendBitRateKbps(unsigned kbps) override {
    send = kbps;
    return true;
  }
  bool changeMaxReceiveBitRateKbps(unsigned kbps) override {
    receive = kbps;
    return true;
  }
  void changeMaxRemoteCameraViewCount(unsigned count) override { remoteViews = count; }
  rxcpp::observable<unsigned> rxLocalCameraViewCount() override { return local.get_observable(); }
  rxcpp::observable<unsigned> rxRemoteCameraCount() override { return remote.get_observable(); }
  rxcpp::observable<unsigned> rxSharingViewCount() override { return sharing.get_observable(); }

  void alarmTxDownsamplingResolutionCpu(bool isAlarmed) override { alarms["tx"] = isAlarmed; }
  void alarmTxRecudedFpsCpu(bool isAlarmed) override { alarms["fps"] = isAlarmed; }
  void alarmRxSourcesReducedCPU(bool isAlarmed) override { alarms["rxCpu"] = isAlarmed; }
  void alarmRxSourcesReducedBandWidth(bool isAlarmed) override { alarms["rxRate"] = isAlarmed; }
  void alarmRxResolutionReducedCPU(bool isAlarmed) override { alarms["rxResolution"] = isAlarmed; }

  rxcpp::subjects::behavior<unsigned> local, remote, sharing;
  std::string camera;
  unsigned send = 0, receive = 0, remoteViews = 0;
  std::map<std::string, bool> alarms;
};

/// What a running adjuster makes of the inputs: the values applied (views with and without the local one), and behind
/// "!" each alarm that is raised.
std::string summary(const AdjusterInputs& in, const AdjusterSetting& setting = {}) {
  const rxcpp::schedulers::test_scheduler scheduler;
  const auto engine = boost::make_shared<Engine>(in);
  KtClientAdjuster adjuster(rxcpp::observe_on_one_worker(scheduler), setting);
  unsigned views = 0;
  adjuster.rxInternalInformation().subscribe([&](const auto& record) { views = record.adjustedMaxViewCount; });
  adjuster.start(engine, engine);
  scheduler.run_until_idle();

  const auto& resolution = in.manualMaxLocalCameraResolution;
  adjuster.changeMaxLocalCameraResolution(resolution.getWidth(), resolution.getHeight());
  adjuster.changeMaxLocalCameraFrameRate(in.manualMaxLocalCameraFrameRate);
  adjuster.changeManualLocalCameraVideoQuality(in.manualLocalCameraVideoQuality);
  adjuster.changeMaxCameraViewCount(in.manualMaxCameraViewCount);
  adjuster.changeSendMaxBitRateKbps(in.manualMaxSendBitRateKbps);
  adjuster.changeReceiveMaxBitRateKbps(in.manualMaxReceiveBitRateKbps);
  adjuster.limitLocalCameraResolution(in.limitedLocalCameraResolution);
  adjuster.limitLocalCameraFrameRate(in.limitedLocalCameraFrameRate);
  adjuster.limitCameraViewCount(in.limitedCameraViewCount);
  adjuster.limitSendBitRateKbps(in.limitedSendBitRateKbps);
  adjuster.limitReceiveBitRateKbps(in.limitedReceiveBitRateKbps);
  scheduler.run_until_idle();

  std::string text = engine->camera + " send " + to_string(engine->send) + " receive " + to_string(engine->receive) +
                     " views " + to_string(views) + "/" + to_string(engine->remoteViews);
  for (const auto& [name, isAlarmed] : engine->alarms) {
    if (isAlarmed) text += " !" + name;
  }
  return text;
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
       "1280x1440@30 send 10240 receive 10240 views 16/16 !tx"},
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
       "1920x1080@20 send 10240 receive 10240 views 16/16 !fps"},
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
       "1920x1080@30 send 1500 receive 10240 views 16/16 !tx"},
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
       "1920x1080@30 send 10440 receive 4450 views 16/16 !tx"},
      {"nothing above the greatest number",
       [](In& i) {
         i.sharingViewCount = 1;
         i.manualMaxSendBitRateKbps = i.limitedSendBitRateKbps.value = 0xFFFFFFFF;
       },
       "1920x1080@30 send 4294967295 receive 10440 views 16/16"},
      {"the receive rate has the last word on the shared alarm",
       [](In& i) {
         i.limitedSendBitRateKbps = {1, 1500};
         i.manualMaxReceiveBitRateKbps = 9000;
       },
       "1920x1080@30 send 1500 receive 9000 views 16/16"},
      {"nothing is to be sent", [](In& i) { i.manualMaxSendBitRateKbps = 0; },
       "1920x1080@30 send 0 receive 10240 views 16/16"},

      // views, with 8 remote cameras unless the case says otherwise
      {"a part of a view is none", [](In& i) { i.manualMaxReceiveBitRateKbps = 749; },
       "1920x1080@30 send 10240 receive 749 views 3/3 !rxRate"},
      {"no alarm while no camera is missing",
       [](In& i) {
         i.manualMaxReceiveBitRateKbps = 600;
         i.limitedCameraViewCount = {1, 3};
         i.remoteCameraCount = 3;
       },
       "1920x1080@30 send 10240 receive 600 views 3/3"},
      {"the load leaves only the local view",
       [](In& i) {
         i.limitedCameraViewCount = {1, 1};
         i.localCameraViewCount = 1;
       },
       "1920x1080@30 send 10240 receive 10240 views 1/0 !rxCpu"},
      {"by receive rate",
       [](In& i) {
         i.manualMaxReceiveBitRateKbps = 1000;
         i.localCameraViewCount = 1;
       },
       "1920x1080@30 send 10240 receive 1000 views 6/5 !rxRate"},
      {"without the share's part",
       [](In& i) {
         i.manualMaxReceiveBitRateKbps = 600;
         i.sharingViewCount = 1;
       },
       "1920x1080@30 send 10440 receive 800 views 3/3 !rxRate"},
      {"one view however low the rate",
       [](In& i) {
         i.manualMaxReceiveBitRateKbps = 100;
         i.localCameraViewCount = 1;
       },
       "1920x1080@30 send 10240 receive 100 views 2/1 !rxRate"},
      {"both reasons",
       [](In& i) {
         i.manualMaxCameraViewCount = 9;
         i.limitedCameraViewCount = {1, 6};
         i.manualMaxReceiveBitRateKbps = 750;
       },
       "1920x1080@30 send 10240 receive 750 views 4/4 !rxCpu !rxRate"},
      {"the load lowered the receive rate",
       [](In& i) {
         i.limitedReceiveBitRateKbps = {1, 750};
       },
       "1920x1080@30 send 10240 receive 750 views 4/4 !rxCpu !rxRate !tx"},
      {"the wish is the lowest",
       [](In& i) {
         i.manualMaxCameraViewCount = 5;
         i.limitedCameraViewCount = {1, 9};
       },
       "1920x1080@30 send 10240 receive 10240 views 5/5"},
      {"a rate that just allows the wish is no reason",
       [](In& i) {
         i.manualMaxCameraViewCount = 4;
         i.manualMaxReceiveBitRateKbps = 750;
       },
       "1920x1080@30 send 10240 receive 750 views 4/4"},
      {"no view at all",
       [](In& i) {
         i.manualMaxCameraViewCount = 0;
         i.localCameraViewCount = 1;
       },
       "1920x1080@30 send 10240 receive 10240 views 0/0"},
  };
  for (const auto& c : cases) {
    AdjusterInputs in;
    in.remoteCameraCount = 8;
    c.change(in);
    EXPECT_EQ(summary(in), c.result) << c.what;
  }
  AdjusterInputs greedy;
  greedy.manualMaxReceiveBitRateKbps = greedy.limitedReceiveBitRateKbps.value = 0xFFFFFFFF;
  greedy.localCameraViewCount = 1;
  EXPECT_EQ(summary(greedy, {0, 1, 0}), "1920x1080@30 send 10240 receive 4294967295 views 16/15");
}

TEST(AdjusterSetting, AFileCountsAsAWhole) {
  const auto file = [](const std::string& audio, const std::string& view, const std::string& sharing) {
    return R"({"audioOnlyBandWidth": )" + audio + R"(, "remoteParticipantBandWidth": )" + view +
           R"(, "sharingBandWidth": )" + sharing + "}";
  };
  const struct {
    std::optional<std::string> text;
    const char* complaint;
  } cases[] = {
      {file("100.9", "300", R"(0, "more": [])") + " tail", nullptr},
      {std::nullopt, "it cannot be opened"},
      {"", "it holds no JSON object"},
      {"[" + file("100", "300", "0") + "]", "it holds no JSON object"},
      {R"({"audioOnlyBandWidth": 100, "remoteParticipantBandWidth": 300})",
       "sharingBandWidth: missing or of the wrong type"},
      {file("100", "300", R"("200")"), "sharingBandWidth: missing or of the wrong type"},
      {file("100", "0", "200"), "remoteParticipantBandWidth: 0 is out of range"},
      {file("100", "0.5", "200"), "remoteParticipantBandWidth: 0.5 is out of range"},
      {file("-1", "300", "200"), "audioOnlyBandWidth: -1 is out of range"},
      {file("1", "3", "4294967296"), "sharingBandWidth: 4294967296 is out of range"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text.value_or("no file"));
    const test::LogCapture log;
    const test::ScratchFolder folder;
    if (c.text) test::writeFile(folder / "setting.json", *c.text);
    const auto setting = readAdjusterSetting(folder / "setting.json");
    const std::array values{setting.audioOnlyBandWidth, setting.remoteParticipantBandWidth, setting.sharingBandWidth};
    if (c.complaint) {
      EXPECT_THAT(values, testing::ElementsAre(150, 150, 200));
      EXPECT_THAT(log.lines(), testing::ElementsAre(testing::HasSubstr(c.complaint)));
      EXPECT_TRUE(log.contains("KtClientAdjuster::readSetting() : failed to read setting file"));
    } else {
      EXPECT_THAT(values, testing::ElementsAre(100, 300, 0));
      EXPECT_THAT(log.lines(), testing::IsEmpty());
    }
  }
}

}  // namespace
