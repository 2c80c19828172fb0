// Any bytes can be read as the machine's settings, and do no harm to the lines that follow them.
#include <cstdlib>

#include "platform/settings/settingsstore.h"
#include "tests/kit/files.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto file = test::fileInMemory();
  test::writeFile(file, std::string(data, data + size) + "\n[Last]\nValue = 7\n");
  if (ovra5::platform::SettingsStore(file).number("Last", "Value") != 7u) std::abort();
  return 0;
}
