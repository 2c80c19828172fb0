// The three loudest of the audio sources that were heard lately. Every operation may come from any thread.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/timer/clock.h"

struct ZarEnergyRanker;

/// One audio source. It keeps its ranker alive; when it goes, those below it move up.
struct ZarEnergyRankerCandidate;

struct ZarEnergyRank {
  std::optional<unsigned> rank{};  ///< 1, the loudest, to 3
  bool changed = false;            ///< by this update
};

std::shared_ptr<ZarEnergyRanker> ZarEnergyRankerConstruct(std::shared_ptr<ovra5::Clock> clock);
std::shared_ptr<ZarEnergyRankerCandidate> ZarEnergyRankerCandidateConstruct(std::shared_ptr<ZarEnergyRanker> ranker,
                                                                            std::string name = {});
void ZarEnergyRankerCandidateSetName(ZarEnergyRankerCandidate& candidate, std::string name);

/// A source competes while it is above -96 dBFS; once its `voice` flag has changed, and so is seen to mean something,
/// while that flag is set.
ZarEnergyRank ZarEnergyRankerCandidateUpdate(ZarEnergyRankerCandidate& candidate, int dbfs, bool voice);

/// The last level, -127 to 0.
int ZarEnergyRankerCandidateGetEnergy(const ZarEnergyRankerCandidate& candidate);
