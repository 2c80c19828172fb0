#include "zar/deriduzuviz/endpoint/tradeoff.h"

ZarResourceManagerConfig DarodTradeOffProfileGetConfig(DarodTradeOffProfile profile) {
  ZarResourceManagerConfig config;
  auto& params = config.utilizationParams;
  const auto set = [&](std::uint32_t high, std::uint32_t low, std::uint32_t numerator, std::uint32_t denominator) {
    params.cpuHigh = high;
    params.cpuLow = low;
    params.cpuMultiplierNumerator = numerator;
    params.cpuMultiplierDenominator = denominator;
  };
  switch (profile) {
    case DarodTradeOffProfile::High:
      set(99, 85, 8, 1);
      config.sendRateParams.rateFactorDenominator = 2;
      break;
    case DarodTradeOffProfile::Medium:
      break;
    case DarodTradeOffProfile::Low:
      set(75, 60, 1, 4);
      break;
    case DarodTradeOffProfile::LowAlt:
      set(60, 45, 1, 4);
      break;
  }
  return config;
}
