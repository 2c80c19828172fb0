// One message of the meeting service per line, in an established session.
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "tests/src/conference/fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  test::Fixture f;
  f.connect();
  auto& peer = f.peer();
  peer.open();
  peer.receive(test::established());
  std::string_view text(reinterpret_cast<const char*>(data), size);
  while (!text.empty()) {
    const auto line = text.substr(0, text.find('\n'));
    peer.receive(std::string(line));
    text.remove_prefix(std::min(text.size(), line.size() + 1));
  }
  return 0;
}
