// Two applications that do anything at any time, from several threads and from inside their handlers, while the meeting
// changes around them. They use nothing but the exported interface.
//
// A seed settles what each thread does, though not how the threads interleave. For a long run, or one seed many times:
//   STORM_SEED=100 STORM_ROUNDS=500 test_src_ktclientimpl_storm --gtest_filter='Storm*'
//   STORM_SEED=117 STORM_ROUNDS=1 test_src_ktclientimpl_storm --gtest_filter='Storm*' --gtest_repeat=100
// STORM_LOG names a folder that keeps the engine's log.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "loopback/service.h"
#include "loopback/signalling/signalling.h"
#include "loopback/speech/speech.h"
#include "tests/storm/dice.h"

namespace storm {

/// Everything outside the applications. One thread at a time changes it.
class World {
 public:
  World(loopback::Service& service, loopback::Signalling& signalling, std::vector<std::string> people,
        std::chrono::milliseconds pace);
  virtual ~World() = default;

  /// In "room-1", with a camera. Neither minds if it is so already.
  virtual void arrive(const std::string& person) = 0;
  virtual void depart(const std::string& person) = 0;
  virtual void perform(const std::string& person, bool hasCamera, bool shares) = 0;

  virtual void changeDevices(Dice& dice) = 0;
  /// Gives its id.
  virtual std::string plugInCamera() = 0;
  virtual void troubleMedia(Dice& dice) = 0;

  /// Whether an application's stack is still in a meeting, and whether one is still there at all.
  virtual bool hasConnections() = 0;
  virtual bool hasConnectors() = 0;

  loopback::Service& service;
  loopback::Signalling& signalling;
  loopback::Speech speech{service.meetings(), service.tls()};
  const std::vector<std::string> people;  ///< "ada" and "bob" among them
  const std::chrono::milliseconds pace;   ///< the unit of the pauses between actions: some joins must get through
};

/// The body of a test. Each round has a world of its own, which is made and ended on one thread.
void run(unsigned usualRounds, const std::function<std::unique_ptr<World>()>& makeWorld);

}  // namespace storm
