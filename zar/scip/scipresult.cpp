#include "zar/scip/scipresult.h"

#include "zar/commands/resultnames.h"

const char* ZarScipResultGetName(std::uint32_t result) {
  using enum ZarScipResultCode;
  return ZarCommandResultGetName<ZarScipResultCode>(result, {{CapabilitiesNotSupported, "Capabilities not supported"},
                                                             {UpdateInProgress, "Update already in progress"},
                                                             {Busy, "Busy"},
                                                             {Glare, "Glare"}});
}
