#include "loopback/router/media/wishes.h"

#include <algorithm>
#include <cstdlib>

namespace loopback {
namespace {

// Without a minimum of its own, a sender takes the maximum for its minimum too.
constexpr std::uint32_t kLeastBandwidth = 50'000;
// An encoder that uses less than this share of its limit isn't held back by it.
constexpr double kUnlimitedShare = 0.75;

std::uint32_t larger(std::uint32_t one, std::uint32_t other) { return std::max(one, other); }

ZarShowRequest::Size larger(ZarShowRequest::Size one, ZarShowRequest::Size other) {
  return {larger(one.width, other.width), larger(one.height, other.height)};
}

template <class Value>
std::optional<Value> largest(const std::vector<Viewer>& viewers, std::optional<Value> ZarShowRequest::*field) {
  Value most{};
  for (const auto& viewer : viewers) {
    if (!(viewer.request.*field)) return std::nullopt;
    most = larger(most, *(viewer.request.*field));
  }
  return most;
}

}  // namespace

std::uint32_t bandwidthPerPicture(std::uint32_t bandwidth, const std::vector<std::uint32_t>& rates) {
  if (rates.empty()) return bandwidth;
  const std::uint32_t equalPart = bandwidth / rates.size();
  std::uint32_t left = bandwidth, limited = 0;
  for (const std::uint32_t rate : rates) {
    if (rate < equalPart * kUnlimitedShare)
      left -= rate;
    else
      ++limited;
  }
  return limited ? left / limited : equalPart;
}

ZarShowMessage combineViewers(const std::vector<Viewer>& viewers) {
  if (viewers.empty()) return {};
  return {true,
          {.size = largest(viewers, &ZarShowRequest::size),
           .frameRate = largest(viewers, &ZarShowRequest::frameRate),
           .pixelRate = largest(viewers, &ZarShowRequest::pixelRate),
           .bandwidth = std::max(std::ranges::min(viewers, {}, &Viewer::bandwidth).bandwidth, kLeastBandwidth),
           .minBandwidth = kLeastBandwidth}};
}

bool isWorthSending(const ZarShowMessage& told, const ZarShowMessage& wanted) {
  ZarShowMessage otherwise = wanted;
  otherwise.request.bandwidth = told.request.bandwidth;
  const std::int64_t before = told.request.bandwidth.value_or(0), after = wanted.request.bandwidth.value_or(0);
  return otherwise != told || (after != before && 20 * std::abs(after - before) >= before);
}

}  // namespace loopback
