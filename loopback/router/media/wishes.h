// What receivers want of a source, and what its sender is told because of that.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "zar/mediapayload/connection/showmessage.h"

namespace loopback {

struct SourceWish {
  enum class State { Auto, On, Off };

  State state = State::Auto;
  std::optional<ZarShowRequest> request{};
};

/// One receiver of a picture.
struct Viewer {
  ZarShowRequest request{};
  std::uint32_t bandwidth{};  ///< this picture's part of what the viewer can receive
};

/// How much of `bandwidth` each of a viewer's pictures may use, given their present bit `rates`: an equal part, plus
/// what those that need much less leave over.
std::uint32_t bandwidthPerPicture(std::uint32_t bandwidth, const std::vector<std::uint32_t>& rates);

/// Hidden without viewers. Else the largest size and rate that anybody asks for, where whoever names none wants all,
/// and the bandwidth of the poorest.
ZarShowMessage combineViewers(const std::vector<Viewer>& viewers);

/// Whether the sender has to hear it. The bandwidth alone must have changed by a twentieth: an estimate grows to no
/// more than a fifth above what is sent, so a sender that wasn't told of less would never get more.
bool isWorthSending(const ZarShowMessage& told, const ZarShowMessage& wanted);

}  // namespace loopback
