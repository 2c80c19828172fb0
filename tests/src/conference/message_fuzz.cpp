// One message of the meeting service per line: in an established session, and in one that waits for its first state.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "tests/src/conference/fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  test::Fixture joined, joining;
  joined.join();
  joining.connect();
  joining.peer().open();
  std::string_view text(reinterpret_cast<const char*>(data), size);
  while (!text.empty()) {
    const auto line = text.substr(0, text.find('\n'));
    joined.peer().receive(std::string(line));
    joining.peer().receive(std::string(line));
    text.remove_prefix(std::min(text.size(), line.size() + 1));
  }
  return 0;
}
