// Any bytes become wide text that holds nothing but characters, and so stays the same on its way to UTF-8 and back.
#include <cstdint>
#include <cstdlib>

#include "platform/text/text.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace ovra5::platform;
  const auto wide = toWide({reinterpret_cast<const char*>(data), size});
  if (wide.size() > size || toWide(toUtf8(wide)) != wide) std::abort();
  return 0;
}
