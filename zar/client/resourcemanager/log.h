// The resource manager's log, and its long records of what it was given and what it made of that.
#pragma once

#include "base/zarlog/log.h"
#include "zar/client/resourcemanager/config.h"
#include "zar/client/resourcemanager/resourceconstraints.h"
#include "zar/client/resourcemanager/resourceupdate.h"

inline constinit ZarLogCategory ZarResourceManagerLog{"ZarResourceManager", "Resource manager logging"};
inline constinit ZarLogCategory ZarResourceManagerUpdatesLog{"ZarResourceManagerUpdates", "Resource Manager Updates"};
inline constinit ZarLogCategory ZarResourceManagerInputsLog{"ZarResourceManagerInputs", "Resource Manager Inputs"};

void ZarResourceManagerLogResourceConstraints(const ZarResourceConstraints& constraints,
                                              const ZarResourceManagerEncodeParams& params);
void ZarResourceManagerLogConfigurations(const ZarResourceUpdate& update);
