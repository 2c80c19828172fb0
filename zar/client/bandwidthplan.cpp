#include "zar/client/bandwidthplan.h"

#include <algorithm>
#include <utility>

namespace {

using Rate = std::uint64_t;

// From this quality on a share's text can be read.
constexpr unsigned kReadableQuality = 3;
// A queue shorter than this is no reason to go below an encoder's minimum.
constexpr std::uint32_t kShortCameraQueue = 50;
constexpr std::uint32_t kShortShareQueue = 500;
// So much a share may take of the cameras while a new page waits. On wider lines 40 % are more.
constexpr Rate kWaitingPageRate = 200'000;
// Keeps an idle share's shaper moving, so that its next frame shows as a delay and not as a stall.
constexpr Rate kIdleShareRate = 1000;

Rate percent(Rate rate, Rate share) { return rate * share / 100; }

std::uint32_t narrow(Rate rate) { return std::min<Rate>(rate, std::numeric_limits<std::uint32_t>::max()); }

struct VideoPlan {
  Rate camera{}, share{};
  unsigned shareQuality{};  // known only where both compete
};

// A share gets up to 40 %, by how far its queue lags; cameras keep the rest. On a thin line that would hold up each new
// page for longer than people look at it, so until it has left, the cameras make do with their minimum.
VideoPlan splitVideo(const ZarBandwidthDemand& demand, Rate available, std::uint32_t& memory) {
  const auto& cameras = demand.classes[kZarCameraClass];
  if (!demand.classes[kZarShareClass].senders) return {.camera = cameras.senders ? available : 0};
  if (!cameras.senders) return {.share = available};
  if (available < cameras.minimum) return {.camera = available * 4 / 5, .share = available / 5};

  // Without a delay, the last one is halved each time. After a stall the product overflows, so that fades sooner.
  memory = demand.shareQueueDelay ? demand.shareQueueDelay : memory * 50 / 100;
  const Rate part = memory == 0 ? 0
                    : memory == kZarQueueStalled || demand.shareQuality < kReadableQuality
                        ? 100
                        : ZarReallocationCurve(memory);
  const Rate usual = percent(available - percent(available, 60), part);
  const Rate waiting =
      demand.shareQueueAge < kShortShareQueue ? 0 : std::min(available - cameras.minimum, kWaitingPageRate);
  const Rate share = std::max(usual, waiting);
  return {available - share, share ? share : kIdleShareRate, demand.shareQuality};
}

Rate cameraTarget(const ZarBandwidthDemand& demand, Rate available, VideoPlan& video, ZarBandwidthPlan& plan) {
  const auto& cameras = demand.classes[kZarCameraClass];
  Rate target = cameras.wanted, delay = 0;
  if (cameras.minimum < cameras.wanted) {
    if (demand.cameraFrameRate >= 2 && demand.cameraFrameRate <= 99)
      plan.cameraDelayLevel = std::min(3 * (1000 / demand.cameraFrameRate), 250u);
    const Rate level = plan.cameraDelayLevel.value_or(0);
    delay = demand.cameraQueueDelay;
    if (level < delay) {
      const Rate cut = std::min<Rate>(delay * 100 / (level ? 6 * level : 250), 100);
      target = std::min(percent(video.camera, 100 - cut), cameras.wanted);
    }
  }
  target = std::min(target, video.camera);
  if (delay >= kShortCameraQueue) return target;

  target = std::max(target, cameras.minimum);
  if (demand.classes[kZarShareClass].senders && target && percent(target, 110) < video.camera) {
    video.camera = percent(target, 110);
    video.share = available - video.camera;
  }
  return target;
}

Rate shareTarget(const ZarBandwidthDemand& demand, Rate available, const VideoPlan& video) {
  const auto& shares = demand.classes[kZarShareClass];
  Rate target = std::min(video.shareQuality == 1 ? percent(available, 40) : video.share, shares.wanted);
  if (demand.shareQueueAge > 1000) target = percent(target, 100 - ZarReallocationCurve(demand.shareQueueAge));
  return demand.shareQueueAge < kShortShareQueue ? std::max(target, shares.minimum) : target;
}

}  // namespace

std::optional<ZarDelayTolerance> ZarSourceTypeGetDelayTolerance(ZarSourceType type) {
  switch (type) {
    case ZAR_SOURCETYPE_InteractiveAudio:
      return kZarAudioClass;
    case ZAR_SOURCETYPE_InteractiveVideo:
      return kZarCameraClass;
    case ZAR_SOURCETYPE_NoninteractiveVideo:
      return kZarShareClass;
    default:
      return std::nullopt;
  }
}

std::uint32_t ZarReallocationCurve(std::uint32_t delay) {
  struct Point {
    std::uint32_t x, y;
  };
  static constexpr Point kPoints[]{{1, 5}, {2, 10}, {5, 20}, {30, 30}, {50, 50}, {60, 60}, {90, 75}, {100, 100}};
  const std::uint32_t x = std::min(delay / 10, 100u);
  if (x < 2) return kPoints[0].y;
  const Point* upper = std::ranges::lower_bound(kPoints, x, {}, &Point::x);
  const Point* lower = upper - 1;
  return (x - lower->x) * (upper->y - lower->y) / (upper->x - lower->x) + lower->y;
}

ZarBandwidthPlan ZarPlanBandwidth(const ZarBandwidthDemand& demand) {
  ZarBandwidthPlan plan{.shareDelayMemory = demand.shareDelayMemory};
  Rate available = demand.available;

  if (const auto& audio = demand.classes[kZarAudioClass]; audio.senders) {
    const Rate allocation = std::min(audio.maximum <= available ? audio.maximum : audio.minimum, audio.wanted);
    plan.allocation[kZarAudioClass] = narrow(allocation);
    plan.target[kZarAudioClass] = narrow(audio.wanted);
    available -= std::min(allocation, available);
  }

  VideoPlan video = splitVideo(demand, available, plan.shareDelayMemory);
  if (demand.classes[kZarCameraClass].senders)
    plan.target[kZarCameraClass] = narrow(cameraTarget(demand, available, video, plan));
  if (demand.classes[kZarShareClass].senders)
    plan.target[kZarShareClass] = narrow(shareTarget(demand, available, video));
  plan.allocation[kZarCameraClass] = narrow(video.camera);
  plan.allocation[kZarShareClass] = narrow(video.share);
  return plan;
}

std::vector<std::uint32_t> ZarDivideBitRate(std::span<const ZarSenderDemand> senders, std::uint32_t total,
                                            std::vector<ZarDivisionStep>* steps) {
  Rate maxima = 0, minima = 0, used = 0;
  for (const auto& sender : senders) {
    maxima += sender.maximum;
    minima += sender.minimum;
    used += percent(sender.maximum, sender.utilization());
  }
  if (!maxima) return {};

  std::vector<Rate> shares(senders.size());
  Rate reserve = 0, borrowed = 0, ratio = 0;
  const auto note = [&](ZarDivisionStep::Kind kind, std::size_t i) {
    if (steps) steps->push_back({kind, i, ratio, shares[i], reserve, borrowed});
  };

  // Divide in proportion. What exceeds a maximum goes into the reserve; what is missing to a minimum is borrowed.
  for (std::size_t i = 0; i < senders.size(); ++i) {
    const Rate minimum = senders[i].minimum, maximum = senders[i].maximum;
    ratio = used ? senders[i].utilization() * maximum / used : maximum * 100 / maxima;
    shares[i] = percent(total, ratio);
    note(ZarDivisionStep::Proportional, i);
    if (shares[i] > maximum) {
      reserve += std::exchange(shares[i], maximum) - maximum;
      note(ZarDivisionStep::Capped, i);
    } else if (shares[i] < minimum && minima <= total) {
      borrowed += minimum - std::exchange(shares[i], minimum);
      note(ZarDivisionStep::Raised, i);
    }
  }

  for (std::size_t i = 0; i < senders.size() && borrowed; ++i) {
    if (shares[i] <= senders[i].minimum) continue;
    const Rate given = std::min(borrowed, shares[i] - senders[i].minimum);
    shares[i] -= given;
    borrowed -= given;
    note(ZarDivisionStep::GaveBack, i);
  }

  // The reserve is handed out in order. A sender that stays below its minimum gets 0, and its share goes there.
  for (std::size_t i = 0; i < senders.size(); ++i) {
    const Rate minimum = senders[i].minimum, maximum = senders[i].maximum;
    Rate& share = shares[i];
    note(ZarDivisionStep::Settling, i);
    if (share < maximum && reserve) {
      const Rate taken = std::min(reserve, maximum - share);
      share += taken;
      reserve -= taken;
      note(ZarDivisionStep::ToppedUp, i);
    }
    if (share >= minimum) continue;
    if (minimum - share < 100) {  // lost by rounding
      share = minimum;
      continue;
    }
    reserve += share;
    share = reserve < minimum ? 0 : minimum;
    reserve -= share;
    note(ZarDivisionStep::BelowMinimum, i);
  }
  return {shares.begin(), shares.end()};
}
