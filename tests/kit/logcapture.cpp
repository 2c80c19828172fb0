#include "tests/kit/logcapture.h"

#include <algorithm>
#include <stdexcept>

namespace test {

using ovra5::core::conference::ConferenceLogger;

LogCapture::LogCapture(int level) {
  ConferenceLogger::setThreshold(ConferenceLogger::kEngine, level);
  ConferenceLogger::setThreshold(ConferenceLogger::kStack, level);
  if (!ConferenceLogger::setup(folder_.path().c_str(), "test_", 1, 1u << 30, 0))
    throw std::runtime_error("a log is open already");
}

LogCapture::~LogCapture() { ConferenceLogger::shutdown(); }

std::vector<std::string> LogCapture::lines() const {
  return readLog(*std::filesystem::directory_iterator(folder_.path()));
}

bool LogCapture::contains(std::string_view text) const {
  const auto all = lines();
  return std::any_of(all.begin(), all.end(),
                     [&](const std::string& line) { return line.find(text) != std::string::npos; });
}

std::vector<std::string> readLog(const std::filesystem::path& file) {
  const std::string text = readFile(file);
  std::vector<std::string> lines;
  for (std::size_t begin = 0; begin < text.size();) {
    const std::size_t end = std::min(text.find("\r\n", begin), text.size());
    lines.push_back(text.substr(begin, end - begin));
    begin = end + 2;
  }
  return lines;
}

}  // namespace test
