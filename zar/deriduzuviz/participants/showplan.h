// What is asked of the sender of a remote picture, given what its streams would like.
#pragma once

#include <chrono>
#include <cstdint>
#include <span>

#include "zar/deriduzuviz/participants/localrenderer.h"
#include "zar/records/media/constraints.h"

/// The most that any of them wants: static before dynamic, and of the static ones the largest sides and the shortest
/// interval.
DarodStreamWish DarodStreamWishesCombine(std::span<const DarodStreamWish> wishes);

struct DarodShowPlan {
  enum class Request { None, Show, Stop, Hide };
  enum class Constraints { Keep, Set, Remove };

  int staticCountChange = 0;
  Request request = Request::None;  ///< `Show` has no parameters: those come from the resource manager
  Constraints constraints = Constraints::Keep;

  bool operator==(const DarodShowPlan&) const = default;
};

/// `whenOff` is the request for a source that nobody wants any more.
DarodShowPlan DarodShowPlanFor(const DarodStreamWish& before, const DarodStreamWish& now,
                               DarodShowPlan::Request whenOff);

/// The resource manager may go down to 320 × 180, and to 15 frames a second for a camera or one for a share.
ZarVideoSinkConstraints DarodVideoSinkConstraintsConstruct(ZarVideoSinkId sink, std::uint32_t width,
                                                           std::uint32_t height, std::chrono::nanoseconds frameInterval,
                                                           bool isCamera);
