/*
 * Defines two log categories, one shared object of each for the program.
 */
#pragma once

#include "zar/deriduzuviz/log.h"

inline constinit ZarLogCategory VirezIzidiziraLog{"VirezIzidizira", "Client Connector library"};
inline constinit ZarLogCategory ZarAnalyticsLog{"ZarAnalytics", "Analytics Mechanism."};
