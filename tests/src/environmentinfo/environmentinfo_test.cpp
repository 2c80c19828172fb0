/*
 * Checks the environment report from end to end: a settings file is written into a scratch home
 * folder, the report is logged from it, and the captured lines are compared with patterns in their
 * order. `report` strips the frame of each line, so the patterns describe the bare text. A second
 * test asks the platform functions directly and compares their figures with one another, as the
 * true values depend on the machine.
 */
#include "src/environmentinfo/environmentinfo.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "platform/system/system.h"
#include "tests/kit/logcapture.h"

using ovra5::platform::SettingsStore;

namespace {

/// The report's "label : value" texts.
std::vector<std::string> report(const SettingsStore& settings) {
  test::LogCapture log;
  ovra5::core::conference::EnvironmentInfo::log(settings);
  std::vector<std::string> texts;
  for (const auto& line : log.lines()) {
    std::smatch parts;
    // A line that doesn't fit fails the test but still adds an empty text, so the lines after it
    // keep their places.
    const std::regex shape(R"(.* INFO AppGui\t\t(.*) \[ovra5::core::conference::EnvironmentInfo::log, .*\])");
    EXPECT_TRUE(std::regex_match(line, parts, shape)) << line;
    texts.push_back(parts[1]);
  }
  return texts;
}

TEST(EnvironmentInfo, ReportsTheMachineAndItsSettings) {
  const test::ScratchFolder home;
  // XDG_CONFIG_HOME would take precedence over HOME, so it has to go before the settings are
  // opened.
  unsetenv("XDG_CONFIG_HOME");
  ASSERT_EQ(setenv("HOME", home.path().c_str(), 1), 0);
  std::filesystem::create_directories(home / ".config/ktlite");
  test::writeFile(home / ".config/ktlite/settings",
                  "MigrateProxy = 1\n"  // in no section
                  "[Internet Settings]\r\n"
                  "ProxyEnable = 1 \n"
                  "ProxyServer = \"proxy = \"a\":8080\"\n"
                  "ProxyOverride = 12\n"              // not a text
                  "AutoConfigURL = \"unterminated\n"  //
                  "[Internet Settings/Connections]\n"
                  "DefaultConnectionSettings = hex: 46 00 00 00 00 00 00 00 09\n"
                  "SavedLegacySettings = hex: 46 00 00 00 00 00 00 00\n");  // a byte short
  const auto texts = report(SettingsStore::ofUser());

  // Unreadable entries are reported as unknown instead of being skipped. ProxyServer loses just
  // its outer quotes. The byte at index 8 is 09, with two bits set, and two flags are 1; the
  // second value has eight bytes, so index 8 doesn't exist.
  const char* const shapes[] = {R"(OS Version : \d+\.\d+\.\d+)",
                                "SP Version : 0\\.0",
                                "OS Name : .+",
                                "CPU Brand : .+",
                                R"(Physical Memory \(Total\)     : \d+)",
                                R"(Physical Memory \(Available\) : \d+)",
                                R"(Virtual Memory \(Total\)      : \d+)",
                                R"(Virtual Memory \(Available\)  : \d+)",
                                R"(Page File \(Total\)           : \d+)",
                                R"(Page File \(Available\)       : \d+)",
                                "IE MigrateProxy : unknown",
                                "IE ProxyEnable : 1",
                                "IE ProxyServer : proxy = \"a\":8080",
                                "IE ProxyOverride : unknown",
                                "IE AutoConfigURL : unknown",
                                R"(IE DefaultConnectionSettings\[8\] : Nothing = 1, WPAD = 1, PAC = 0, Manual = 0)",
                                R"(IE SavedLegacySettings\[8\] : unknown)"};
  // Must stop the test, since the loop indexes `shapes` by the number of texts.
  ASSERT_EQ(texts.size(), std::size(shapes));
  for (std::size_t i = 0; i < texts.size(); ++i)
    EXPECT_TRUE(std::regex_match(texts[i], std::regex(shapes[i]))) << texts[i] << "\nfor " << shapes[i];
}

TEST(EnvironmentInfo, FiguresAgreeWithThemselves) {
  const auto memory = ovra5::platform::memoryStatus();
  ASSERT_TRUE(memory);
  EXPECT_GT(memory->physicalAvailable, 0u);
  EXPECT_GT(memory->physicalTotal, memory->physicalAvailable);
  EXPECT_GT(memory->virtualTotal, memory->virtualAvailable);
  // Equality is allowed because a machine without swap has zero for both.
  EXPECT_GE(memory->swapTotal, memory->swapAvailable);
  EXPECT_EQ(ovra5::platform::programPath().filename(), "test_src_environmentinfo");
}

}  // namespace
