// What the trade-off profiles mean to the resource manager.
#pragma once

#include "zar/client/resourcemanager/config.h"
#include "zar/deriduzuviz/devices/tradeoffprofile.h"

ZarResourceManagerConfig DarodTradeOffProfileGetConfig(DarodTradeOffProfile profile);
