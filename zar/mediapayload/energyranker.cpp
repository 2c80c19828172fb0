/*
 * Keeps a short list of raw pointers to the loudest candidates, sorted anew only when one of them
 * updates. An update stores the level, decides whether the candidate competes, and lets it climb
 * past those it beats. The ranker doesn't own its candidates: each holds the ranker and takes
 * itself off the list when destroyed. One mutex per ranker covers the list and the fields of its
 * candidates that change.
 */
#include "zar/mediapayload/energyranker.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "zar/mediapayload/log.h"

using ovra5::Clock;

namespace {

constexpr std::size_t kRanks = 3;
constexpr int kSilence = -127, kAudible = -96;
constexpr std::chrono::milliseconds kStale{500};

}  // namespace

struct ZarEnergyRanker {
  const std::shared_ptr<Clock> clock;
  std::mutex lock{};                                // guards the candidates too
  std::vector<ZarEnergyRankerCandidate*> ranked{};  // the loudest first
};

struct ZarEnergyRankerCandidate {
  ~ZarEnergyRankerCandidate();

  /// Its index in the ranking, or the end of that.
  std::size_t place() const {
    return static_cast<std::size_t>(std::ranges::find(ranker->ranked, this) - ranker->ranked.begin());
  }

  const std::shared_ptr<ZarEnergyRanker> ranker;
  std::string name;
  int energy = kSilence;
  bool active = false;
  Clock::Time updated{};
  std::optional<bool> firstVoiceFlag{};
  bool followsVoiceFlag = false;
};

namespace {

using Candidate = ZarEnergyRankerCandidate;

// The caller holds the lock, as for the other helpers here.
std::optional<unsigned> rankOf(const Candidate& candidate) {
  const std::size_t place = candidate.place();
  return place < candidate.ranker->ranked.size() ? std::optional<unsigned>(place + 1) : std::nullopt;
}

bool beats(const Candidate& candidate, const Candidate& other) {
  // The candidate was updated just now, so the difference is the time since the other was heard.
  // Beyond 500 ms the other loses even if it was louder. At equal levels the one that updates goes
  // ahead.
  if (candidate.updated - other.updated <= kStale) return !other.active || candidate.energy >= other.energy;
  ZAR_LOG(ZarEnergyRankerLog, Debug, "Timeout for candidate %s in ranker %p and rank %zu", other.name.c_str(),
          static_cast<void*>(other.ranker.get()), other.place() + 1);
  return true;
}

// A candidate only climbs. It sinks as others pass it.
void climb(Candidate& candidate) {
  auto& ranked = candidate.ranker->ranked;
  std::size_t place = candidate.place();
  // A newcomer starts at the end, for a moment perhaps as the fourth. With -20, -30 and -40
  // ranked, one at -35 passes -40 and stops below -30; the pop then drops -40. A newcomer that
  // beats nobody drops itself.
  if (place == ranked.size()) ranked.push_back(&candidate);
  for (; place > 0 && beats(candidate, *ranked[place - 1]); --place) std::swap(ranked[place], ranked[place - 1]);
  if (ranked.size() > kRanks) ranked.pop_back();
}

}  // namespace

ZarEnergyRankerCandidate::~ZarEnergyRankerCandidate() {
  // The guard is released before the members go, so the mutex still exists even if this was the
  // ranker's last owner.
  const std::lock_guard guard(ranker->lock);
  if (const auto rank = rankOf(*this))
    ZAR_LOG(ZarEnergyRankerLog, Debug, "Removing candidate %s in ranker %p with energy %d and rank %u", name.c_str(),
            static_cast<void*>(ranker.get()), energy, *rank);
  std::erase(ranker->ranked, this);
}

std::shared_ptr<ZarEnergyRanker> ZarEnergyRankerConstruct(std::shared_ptr<Clock> clock) {
  return std::shared_ptr<ZarEnergyRanker>(new ZarEnergyRanker{std::move(clock)});
}

std::shared_ptr<Candidate> ZarEnergyRankerCandidateConstruct(std::shared_ptr<ZarEnergyRanker> ranker,
                                                             std::string name) {
  return std::shared_ptr<Candidate>(new Candidate{std::move(ranker), std::move(name)});
}

void ZarEnergyRankerCandidateSetName(Candidate& candidate, std::string name) {
  // Another candidate's update may be logging this name on its own thread.
  const std::lock_guard guard(candidate.ranker->lock);
  candidate.name = std::move(name);
}

ZarEnergyRank ZarEnergyRankerCandidateUpdate(Candidate& candidate, int dbfs, bool voice) {
  ZarEnergyRanker& ranker = *candidate.ranker;
  const std::lock_guard guard(ranker.lock);
  if (!candidate.firstVoiceFlag) candidate.firstVoiceFlag = voice;
  // Once set, this stays set. A source at -50 dBFS whose flag has been false so far competes by
  // its level; after the first true it competes only while the flag is true.
  candidate.followsVoiceFlag |= voice != *candidate.firstVoiceFlag;
  candidate.energy = std::clamp(dbfs, kSilence, 0);
  candidate.active = candidate.followsVoiceFlag ? voice : candidate.energy > kAudible;
  // The level, the activity and the time have to be set before the climb, which compares them.
  candidate.updated = ranker.clock->now();

  const auto before = rankOf(candidate);
  // A source that falls silent keeps its rank until others pass it.
  if (candidate.active) climb(candidate);
  const auto rank = rankOf(candidate);
  if (rank != before)
    ZAR_LOG(ZarEnergyRankerLog, Debug, "Updating candidate %s in ranker %p to rank %u with energy %d(dBFS) ",
            candidate.name.c_str(), static_cast<void*>(&ranker), rank.value_or(0), candidate.energy);
  // Only a move made by this update counts as a change. A candidate that another one pushed out
  // finds its rank already gone here, and gets no change reported for that.
  return {rank, rank != before};
}

int ZarEnergyRankerCandidateGetEnergy(const Candidate& candidate) {
  const std::lock_guard guard(candidate.ranker->lock);
  return candidate.energy;
}
