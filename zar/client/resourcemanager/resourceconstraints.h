// All that the solver is given: the sources, the sinks, and how much of the processor and the network they may use.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/processorload/processordescription.h"
#include "zar/records/media/constraints.h"

struct ZarResourceConstraints {
  /// Parts of the CPU distribution.
  struct CpuShares {
    std::uint32_t videoEncoder = 45, videoDecoder = 45, audioEncoder = 5, audioDecoder = 5;
  };

  std::vector<ZarVideoSourceConstraints> videoSourceConstraints{};  ///< by falling preference, as they were added
  std::vector<ZarAudioSourceConstraints> audioSourceConstraints{};
  std::vector<ZarVideoSinkConstraints> videoSinkConstraints{};  ///< by falling preference
  std::optional<std::uint32_t> maxVideoSinkCount{};
  ZarLimit<float> cpuDistribution{};  ///< percent of the machine
  ZarLimit<std::uint32_t> maxVideoSendBitrate{}, maxVideoRecvBitrate{};
  CpuShares cpuShares{};
  bool singleLayer = false;  ///< a call, with no router that could pick among layers
  ovra5::platform::ProcessorDescription processor{};
};

/// 1 to 10.
std::uint32_t ZarVideoSourceConstraintsGetPreference(const ZarVideoSourceConstraints& source);
float ZarVideoSinkConstraintsGetPreference(const ZarVideoSinkConstraints& sink);
std::string ZarVideoSinkConstraintsToString(const ZarVideoSinkConstraints& sink);

/// False, with a warning, for a source that is there already, or isn't.
bool ZarResourceManagerConstraintsAddVideoSourceConstraints(ZarResourceConstraints& constraints,
                                                            ZarVideoSourceConstraints source);
bool ZarResourceManagerConstraintsUpdateVideoSourceConstraints(ZarResourceConstraints& constraints,
                                                               ZarVideoSourceConstraints source);
bool ZarResourceManagerConstraintsRemoveVideoSourceConstraints(ZarResourceConstraints& constraints,
                                                               const std::string& sourceId);

/// True when it took the place of an earlier set of that sink.
bool ZarResourceManagerConstraintsSetVideoSinkConstraints(ZarResourceConstraints& constraints,
                                                          ZarVideoSinkConstraints sink);
bool ZarResourceManagerConstraintsRemoveVideoSinkConstraints(ZarResourceConstraints& constraints,
                                                             const ZarVideoSinkId& sink);

/// The record of this source in a list of records that have a `sourceId`; null when there is none.
template <class List>
auto* ZarFindSource(List& list, const std::string& sourceId) {
  const auto found = std::ranges::find(
      list, sourceId, [](const auto& each) -> auto& { return each.sourceId; });
  return found == list.end() ? nullptr : &*found;
}
