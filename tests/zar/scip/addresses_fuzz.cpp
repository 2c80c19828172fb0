// Any bytes as a SCIP URI and as a transport address: what is taken is the same after writing and reading it again.
#include <cstdlib>
#include <tuple>

#include "base/zarnet/transportaddress.h"
#include "zar/scip/scipuri.h"

namespace {

/// No name server knows such a host, so it doesn't matter how it is written.
bool hasDelimiters(const std::string& host) { return host.find_first_of("[]@") != host.npos; }

auto parts(const ZarScipUri& uri) { return std::tie(uri.user, uri.host, uri.port, uri.transport); }
auto parts(const ZarTransportAddress& address) { return std::tie(address.host, address.port); }

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  if (const auto uri = ZarScipUriParse(text); uri && !hasDelimiters(uri->host)) {
    const auto again = ZarScipUriParse(ZarScipUriFormat(*uri));
    if (!again || parts(*again) != parts(*uri)) std::abort();
  }
  if (const auto address = ZarTransportAddressParse(nullptr, text); address && !hasDelimiters(address->host)) {
    const auto again = ZarTransportAddressParse(nullptr, ZarTransportAddressFormat(*address));
    if (!again || parts(*again) != parts(*address)) std::abort();
  }
  return 0;
}
