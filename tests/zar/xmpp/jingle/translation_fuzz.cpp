// Any bytes as a Jingle content: what is taken has whole keys and can be compared, and writing and reading it again
// loses no format and no source.
#include "base/xml/xml.h"
#include "tests/kit/require.h"
#include "zar/xmpp/jingle/translation.h"

using test::require;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto content = xml::parse<ZarJingleContent>({reinterpret_cast<const char*>(data), size});
  if (!content) return 0;
  const auto taken = ZarSessionCapabilitiesConstructFromJingle({*content});
  require(taken == ZarSessionCapabilitiesConstructFromJingle({*content}));
  if (!taken.connections) return 0;

  const auto& connection = taken.connections->front();
  for (const auto& key : connection.masterKeys) require(key.key.size() >= 16 && key.salt.size() == 14);
  const auto sources = taken.sources.value_or(std::vector<ZarSourceDescription>());
  const auto written = ZarJingleContentConstructFromGeneric(connection, sources);
  if (!written) return 0;
  const auto parsed = xml::parse<ZarJingleContent>(xml::write(*written));
  require(parsed.has_value());
  const auto again = ZarSessionCapabilitiesConstructFromJingle({*parsed});
  require(again.sources.value_or(std::vector<ZarSourceDescription>()).size() == sources.size());
  require((again.connections ? again.connections->front().streams.size() : 0) == connection.streams.size());
  return 0;
}
