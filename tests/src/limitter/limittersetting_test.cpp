/*
 * Checks how a setting file is read: each case writes a variant of one good JSON text to a scratch
 * folder, reads it back and compares both the setting and the log. A file is taken whole and
 * silently, or it is dropped whole, with one log line and the built-in defaults. The second test
 * covers odd thresholds and windows that are accepted all the same.
 */
#include "src/limitter/limittersetting.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "tests/kit/logcapture.h"

namespace {

using namespace ovra5::core::conference::limitter;

// The values checked below differ from the defaults, so a result shows where it came from: one row
// instead of 18, a window of 3 instead of 5. The fraction of 5000.9 is cut off, giving 5000.
const std::string kGood = R"({
  "limitterOptions": [{"maxSendBitRateKbps": 5000.9, "maxReceiveBitRateKbps": 6000, "maxLocalCameraFrameRate": 25}],
  "systemCpuUsage": {
    "averageWindowSize": 3,
    "higherThreshold": {"value": 75, "interval": {"trigger": -1, "update": 2000}},
    "lowerThreshold": {"value": 40.5, "interval": {"trigger": 3000, "update": 4000}}}})";

// Replaces the first occurrence only, so the piece has to be long enough to hit the right place.
// One that isn't in the text fails the check, and then replace throws std::out_of_range.
std::string with(const std::string& what, const std::string& instead) {
  auto text = kGood;
  const auto at = text.find(what);
  EXPECT_NE(at, std::string::npos) << what;
  return text.replace(at, what.size(), instead);
}

TEST(LimitterSetting, AFileCountsAsAWhole) {
  const struct {
    const char* what;
    std::optional<std::string> text;
    // Null means the file has to be accepted without a log line. Otherwise this is a part of the
    // single line expected; for 1e999 just the general beginning is given, so the parser's own
    // wording isn't tied down.
    const char* complaint;
  } cases[] = {
      {"all there", kGood, nullptr},
      {"followed by other text", kGood + " and so on", nullptr},
      {"a stray comma behind the last value", with("4000}}}}", "4000}},}}"), nullptr},
      {"no file", std::nullopt, "it cannot be opened"},
      {"empty", "", "it holds no JSON object"},
      {"an array", "[" + kGood + "]", "it holds no JSON object"},
      {"byte-order mark", "\xEF\xBB\xBF" + kGood, "it holds no JSON object"},
      {"no row",
       with(R"({"maxSendBitRateKbps": 5000.9, "maxReceiveBitRateKbps": 6000, "maxLocalCameraFrameRate": 25})", ""),
       "limitterOptions: empty"},
      {"negative rate", with("6000", "-1"), "limitterOptions: maxReceiveBitRateKbps: -1 is out of range"},
      {"nothing to send", with("5000.9", "0"), "maxSendBitRateKbps: 0 is out of range"},
      {"nothing to receive", with("6000", "0.5"), "maxReceiveBitRateKbps: 0.5 is out of range"},
      {"no pictures", with("25", "0"), "maxLocalCameraFrameRate: 0 is out of range"},
      {"a limit for every load", with("75", "0"), "systemCpuUsage/higherThreshold: not above 0"},
      {"huge rate", with("6000", "4294967296"), "maxReceiveBitRateKbps: 4294967296 is out of range"},
      {"more than a double", with("6000", "1e999"), "failed to read setting file"},
      {"a window below none", with("\"averageWindowSize\": 3", "\"averageWindowSize\": -1"),
       "averageWindowSize: -1 is out of range"},
      {"huge interval", with("2000", "2147483648"), "higherThreshold: interval/update: 2147483648 is out of range"},
      {"a number as text", with("40.5", "\"40.5\""), "lowerThreshold: value: missing or of the wrong type"},
      {"a part missing", with("\"interval\": {\"trigger\": 3000, \"update\": 4000}", "\"other\": 1"),
       "lowerThreshold: interval/trigger: missing or of the wrong type"},
  };
  for (const auto& c : cases) {
    const test::LogCapture log;
    const test::ScratchFolder folder;
    const auto file = folder.path() / "setting.json";
    // Without a text no file is created, which is the "no file" case. The temporary stream closes
    // at the end of the statement, so the text is on disk before it is read.
    if (c.text) std::ofstream(file) << *c.text;
    const auto setting = readLimitterSetting(file);
    if (!c.complaint) {
      EXPECT_EQ(setting.limitterOptions, (std::vector<LimitterOption>{{5000, 6000, 25}})) << c.what;
      EXPECT_EQ(setting.averageWindowSize, 3u) << c.what;
      EXPECT_EQ(setting.higherThreshold.trigger, -1) << c.what;
      EXPECT_EQ(setting.lowerThreshold.value, 40.5) << c.what;
      EXPECT_EQ(setting.lowerThreshold.update, 4000) << c.what;
      EXPECT_EQ(log.lines().size(), 0u) << c.what;
    } else {
      // One bad value discards the good ones too: with a huge interval the row of 5000, 6000 and
      // 25 is valid, yet the 18 default rows come back.
      EXPECT_EQ(setting.limitterOptions.size(), 18u) << c.what;
      EXPECT_EQ(setting.averageWindowSize, 5u) << c.what;
      EXPECT_EQ(setting.higherThreshold.value, 80) << c.what;
      EXPECT_EQ(setting.lowerThreshold.trigger, 10000) << c.what;
      EXPECT_THAT(log.lines(), testing::ElementsAre(testing::HasSubstr(c.complaint))) << c.what;
      EXPECT_TRUE(log.contains("KtClientLimitterFactory::createDefault() : failed to read setting file")) << c.what;
    }
  }
}

TEST(LimitterSetting, UnusualValuesThatMeanSomethingAreTaken) {
  const test::ScratchFolder folder;
  const auto file = folder.path() / "setting.json";
  std::ofstream(file) << with("75", "100.5");
  EXPECT_EQ(readLimitterSetting(file).higherThreshold.value, 100.5) << "limits never get stricter";
  // Opening the stream again empties the file, and with() starts from the good text each time, so
  // the 100.5 from before is gone and the upper threshold is 75 again.
  std::ofstream(file) << with("40.5", "-5");
  EXPECT_EQ(readLimitterSetting(file).lowerThreshold.value, -5) << "limits are never eased";
  // Now the lower threshold lies above the upper one of 75; the reader accepts the overlap instead
  // of falling back to the defaults.
  std::ofstream(file) << with("40.5", "76");
  EXPECT_EQ(readLimitterSetting(file).lowerThreshold.value, 76) << "eased as soon as the load is below the upper one";
  std::ofstream(file) << with("\"averageWindowSize\": 3", "\"averageWindowSize\": 0");
  EXPECT_EQ(readLimitterSetting(file).averageWindowSize, 0u) << "no load counts";
}

}  // namespace
