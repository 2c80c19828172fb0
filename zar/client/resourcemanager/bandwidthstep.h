// When the sources use much less or more than the network gives, one of them moves by one format.
#pragma once

#include <optional>

#include "zar/client/resourcemanager/config.h"
#include "zar/client/resourcemanager/resourceconstraints.h"
#include "zar/client/resourcemanager/resourceupdate.h"

/// The source's own limit, else the tables'.
std::uint32_t ZarVideoSourceGetHighestFrameRate(const ZarVideoSourceConstraints& source,
                                                const ZarResourceManagerEncodeParams& params);

/// The next size in that direction. Only where there is none, the next of a quarter, a third, a half, three quarters
/// and all of the highest frame rate.
std::optional<ZarVideoCapability> ZarVideoSourceChooseStep(const ZarVideoSourceConstraints& source,
                                                           const ZarResourceManagerEncodeParams& params,
                                                           const ZarVideoCapability& current, bool increase);

/// The budget whose split by preference gives this source `pixelRate`, and every other what it has now.
std::uint64_t ZarResourceManagerComputeRequiredPixelRate(const ZarResourceConstraints& constraints,
                                                         const ZarVideoSourceConfigurations& current,
                                                         const std::string& sourceId, double pixelRate);

double ZarPixelRateOf(const ZarVideoCapability& format);
