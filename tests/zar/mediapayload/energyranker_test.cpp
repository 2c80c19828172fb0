#include "zar/mediapayload/energyranker.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "tests/kit/manualclock.h"

using namespace std::chrono_literals;

namespace {

class EnergyRanker : public testing::Test {
 protected:
  /// The rank, 0 for none; negative when this update did not change it.
  int say(int who, int dbfs, bool voice = false) {
    auto& candidate = candidates[who];
    if (!candidate) candidate = ZarEnergyRankerCandidateConstruct(ranker);
    const auto [rank, changed] = ZarEnergyRankerCandidateUpdate(*candidate, dbfs, voice);
    return static_cast<int>(rank.value_or(0)) * (changed ? 1 : -1);
  }

  std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  std::shared_ptr<ZarEnergyRanker> ranker = ZarEnergyRankerConstruct(clock);
  std::array<std::shared_ptr<ZarEnergyRankerCandidate>, 4> candidates;
};

TEST_F(EnergyRanker, KeepsTheThreeLoudest) {
  EXPECT_EQ((std::vector{say(0, -20), say(1, -30), say(2, -40), say(3, -50)}), (std::vector{1, 2, 3, 0}));
  EXPECT_EQ((std::vector{say(3, -25), say(2, -40), say(1, -30), say(0, -20)}), (std::vector{2, 0, -3, -1}));
  EXPECT_EQ((std::vector{say(1, 5), say(0, -20), say(3, -25)}), (std::vector{1, -2, -3}));
  EXPECT_EQ(ZarEnergyRankerCandidateGetEnergy(*candidates[1]), 0);
  ranker.reset();
  candidates[1].reset();
  EXPECT_EQ((std::vector{say(3, -25), say(0, -20), say(2, -40)}), (std::vector{-2, -1, 3}));
  EXPECT_EQ(say(2, -20), 1) << "as loud as the first, and heard later";
}

TEST_F(EnergyRanker, WhoIsSilentOrInactiveIsPassed) {
  EXPECT_EQ((std::vector{say(0, -10), say(1, -60), say(2, -96)}), (std::vector{1, 2, 0}));
  clock->advance(500ms);
  EXPECT_EQ(say(1, -60), -2);
  clock->advance(1ms);
  EXPECT_EQ(say(1, -60), 1);
  // Once a source's voice flag has changed, the flags decide who is active, not the levels.
  EXPECT_EQ(say(2, -120, true), 2);
  EXPECT_EQ((std::vector{say(1, -5, true), say(1, -5, false), say(2, -120, true)}), (std::vector{-1, -1, 1}));
}

TEST_F(EnergyRanker, CandidatesComeAndGoOnAnyThread) {
  std::vector<std::jthread> threads;
  for (int who = 0; who < 4; ++who)
    threads.emplace_back([this, who] {
      std::mt19937 random(who);
      for (int i = 0; i < 5000; ++i) {
        EXPECT_LE(std::abs(say(who, -static_cast<int>(random() % 128))), 3);
        if (random() % 8 == 0) candidates[who].reset();
      }
    });
}

}  // namespace
