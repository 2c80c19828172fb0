// How a router's signalling steers its media.
#pragma once

#include <functional>

#include "loopback/router/media/mediarouter.h"
#include "loopback/router/router.h"

namespace loopback {

/// Everything but who is admitted, which the caller adds.
inline RouterOwner steeringOf(MediaRouter& media) {
  using State = SourceWish::State;
  return {.answer = std::bind_front(&MediaRouter::answer, &media),
          .joined = std::bind_front(&MediaRouter::enter, &media),
          .left = [&media](const std::string& address, const std::string&) { media.leave(address); },
          .sessionEnded = std::bind_front(&MediaRouter::close, &media),
          .show =
              [&media](const std::string& address, const std::string& sourceId, ZarCmcpStreamState state,
                       const std::optional<ZarShowRequest>& request) {
                const bool isOn = state == ZarCmcpStreamState::on, isOff = state == ZarCmcpStreamState::off;
                media.show(address, sourceId, {isOn ? State::On : isOff ? State::Off : State::Auto, request});
              },
          .selectAudio = std::bind_front(&MediaRouter::selectAudio, &media),
          .selectVideo =
              [&media](const std::string& address, const std::vector<ZarCmcpGenerationRequest>& generations) {
                for (const auto& [generation, on, request] : generations)
                  media.showSelected(address, generation, on, request);
              },
          .runsMedia = true};
}

}  // namespace loopback
