// Any bytes as each of a conference's event documents: whoever is in what is taken is there again after writing it.
#include <cstdlib>

#include "zar/cmcp/packages.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  if (const auto roster = ZarCmcpRosterRead(text, "scip:ann", "scip:me")) {
    const auto again = ZarCmcpRosterRead(ZarCmcpRosterWrite(roster->change, roster->full), "scip:ann", "scip:me");
    const auto counts = [](const auto& event) {
      return std::tuple(event.full, event.change.added.size(), event.change.updated.size(),
                        event.change.removed.size());
    };
    if (!again || counts(*again) != counts(*roster)) std::abort();
  }
  if (const auto meshes = ZarCmcpMeshesRead(text, "room"))
    if (!ZarCmcpMeshesRead(ZarCmcpMeshesWrite(meshes->change, meshes->full), "room")) std::abort();
  ZarCmcpSelectionRead(text);
  return 0;
}
