// Any bytes as a session description: what is taken can be compared, and is taken again after writing it.
#include <cstdlib>

#include "base/xml/xml.h"
#include "zar/scel/translation.h"

namespace {

std::optional<ZarSessionCapabilities> read(std::string_view text) {
  const auto scel = xml::parse<ZarScelCapabilities>(text);
  return scel ? ZarSessionCapabilitiesConstructFromScel(*scel) : std::nullopt;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  const auto capabilities = read(text);
  if (!capabilities) return 0;
  if (read(text) != capabilities) std::abort();
  const auto written = xml::write(ZarScelCapabilitiesConstructFromGeneric(*capabilities));
  // A host name with brackets in it can't be read back.
  if (text.find_first_of("[]&") == text.npos && !read(written)) std::abort();
  return 0;
}
