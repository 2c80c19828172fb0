#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>

// An application has our headers, Boost and the standard library, and nothing else of what the engine is made of.
// (That each header compiles alone is shown by this program's having been built.)
TEST(ExportedHeaders, IncludeNothingButBoostAndEachOther) {
  const std::regex include(R"(\s*#\s*include\s+(.*\S)\s*)"), allowed(R"re(<[a-z0-9_]+>|<boost/.+>|"ktlite/.+")re");
  int headers = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(KTLITE_INCLUDE)) {
    if (!entry.is_regular_file()) continue;
    ++headers;
    std::ifstream lines(entry.path());
    for (std::string line; std::getline(lines, line);) {
      std::smatch what;
      if (!std::regex_match(line, what, include)) continue;
      EXPECT_TRUE(std::regex_match(what[1].str(), allowed)) << entry.path() << ": " << line;
    }
  }
  EXPECT_GT(headers, 0);
}
